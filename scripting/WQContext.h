// What the script library knows of a thread.
#pragma once

#include <cstdint>

#include "Base/QxRoot.h"
#include "Values/QxSimpleArray.h"

namespace QxScript
{

class Engine;

class WQContext : public QxCore::Root
{
public:
    static WQContext& get(); // made on first use

    QxCore::TSimpleArray<Engine> engines; // in the order of their creation
    uintptr_t stackBound = 0;             // the lowest address that scripts may reach; 0: not set
    int localizeDepth = 0;                // nested calls of the global function localize
    bool array12 = false;                 // Array.__120__
    bool usDST = false;                   // Date.__usdst__
};

// Sets the thread's stack bound for as long as it lives, unless it is set already.
class StackBound
{
public:
    // bytes as hosts count them; the real budget is larger, because frames are.
    explicit StackBound(int bytes);
    StackBound(const StackBound&) = delete;
    StackBound& operator=(const StackBound&) = delete;
    ~StackBound();

    static constexpr int DEFAULT = 0x100000;

private:
    WQContext* context; // null when somebody else has set it
};

// Whether the stack is used up.
bool isStackUsed();

} // namespace QxScript
