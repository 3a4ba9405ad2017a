// What the script library knows of a thread, and how far its scripts may go down the stack.
#pragma once

#include "Base/QxRoot.h"
#include "Values/QxSimpleArray.h"

#include <cstdint>

namespace QxScript
{

class Engine;

class WQContext : public QxCore::Root
{
public:
    static WQContext& get(); // made on first use

    QxCore::TSimpleArray<Engine> engines; // in the order of their creation
    int localizeDepth = 0;                // nested calls of the global function localize
    bool array12 = false;                 // Array.__120__
    bool usDST = false;                   // Date.__usdst__
};

// The lowest address that this thread's scripts may reach; 0: not set. Calls test it all the time,
// so it isn't behind the context.
extern constinit thread_local uintptr_t gStackBound
    __attribute__((tls_model("initial-exec"), visibility("hidden")));

inline bool isStackUsed()
{
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) <= gStackBound;
}

// Sets the thread's stack bound for as long as this lives, unless it is set already.
class StackBound
{
public:
    static constexpr int DEFAULT = 0x100000;

    // bytes is what hosts count in; the room is larger, because frames are.
    explicit StackBound(int bytes) : isMine(!gStackBound)
    {
        if (isMine)
            set(bytes);
    }
    StackBound(const StackBound&) = delete;
    StackBound& operator=(const StackBound&) = delete;
    ~StackBound()
    {
        if (isMine)
            gStackBound = 0;
    }

private:
    static void set(int bytes);

    const bool isMine;
};

} // namespace QxScript
