// A shader that a module attaches to a material. The engine only keeps it, saves it by reference
// and tells it when the material has changed; what it draws is its own affair.
#pragma once

#include "Graph/E3GCInterface.h"

class e3_MATERIAL;

class e3_SHADER : public e3_REFSOURCE
{
public:
    virtual int Attach(e3_MATERIAL* material, e3_WORD p1, e3_WORD p2) = 0; // p1 and p2 are 0
};
