#include "scripting/WQContext.h"

#include "Base/QxContext.h"

#include <algorithm>
#include <pthread.h>

using namespace QxCore;

namespace QxScript
{

constinit thread_local uintptr_t gStackBound = 0;

namespace
{

// A frame takes as many times more than when the limits were chosen.
#ifdef __SANITIZE_ADDRESS__
constexpr uintptr_t GROWTH = 16;
#else
constexpr uintptr_t GROWTH = 4;
#endif

// What native code below the deepest script call may need.
constexpr uintptr_t RESERVE = 128 * 1024;

uintptr_t lowestAddress()
{
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0)
        return 0;
    void* lowest = nullptr;
    size_t size;
    pthread_attr_getstack(&attributes, &lowest, &size);
    pthread_attr_destroy(&attributes);
    return reinterpret_cast<uintptr_t>(lowest);
}

} // namespace

WQContext& WQContext::get()
{
    Context* const context = Context::get();
    if (!context->scriptContext)
        context->scriptContext = new WQContext;
    return *static_cast<WQContext*>(context->scriptContext);
}

void StackBound::set(int bytes)
{
    static thread_local const uintptr_t lowest = lowestAddress();
    const auto here = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    const uintptr_t room = std::min(here, bytes * GROWTH);
    gStackBound = std::max(here - room, lowest + RESERVE);
}

} // namespace QxScript
