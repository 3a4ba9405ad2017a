// What the scene needs of the undo manager, an extension of the class "UNDOMGR" that a host's
// module may bring. What is recorded between OpenGroup and CloseGroup is undone in one step.
#pragma once

#include "Graph/E3GCInterface.h"

class e3_NODE;
class MATERIAL3D;

class e3_UNDOMANAGER : public e3_EXTENSION
{
public:
    static constexpr int OLDEST = 4; // interface version

    virtual bool OpenGroup() = 0;
    virtual bool AddedNode(e3_NODE* node, uint32_t flags) = 0; // false: it can't be recorded
    virtual bool AddedMaterial(MATERIAL3D* material) = 0;
    virtual bool CloseGroup(const char* name) = 0; // null: the group is dropped
};
