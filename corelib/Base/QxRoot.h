// The roots of the class tree.
#pragma once

#include "Base/QxHeap.h"

namespace QxCore
{

class Root : public Heap
{
public:
    Root() = default;
    Root(const Root&) = default;
    Root& operator=(const Root&) = default;
    virtual ~Root() = default;
};

// Data that is copied along with what it is attached to.
class Cloneable : public Root
{
public:
    virtual void clone(Cloneable** out, bool) const = 0;
};

int getVersion();

} // namespace QxCore
