// The node that a camera or a light is turned to. It isn't counted: the owner listens for its end,
// and tells a scene that asks that the node is needed.
#pragma once

#include "Graph/E3GCInterface.h"

class e3_NODE;
struct POINT3D;

class e3_TARGETNODE
{
public:
    bool Set(e3_REFTARGET* owner, e3_NODE* newNode); // whether it is another one
    // What the owner answers to the messages of its sources.
    int OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD parameter);
    POINT3D GetPlace() const; // in the world

    operator e3_NODE*() const { return node; }

private:
    e3_NODE* node = nullptr;
};
