// The border between the engine and its host: no exception crosses it, unless the host's allocator
// asks for the want of memory.
#pragma once

#include "Base/QxAllocator.h"
#include "Base/QxErrorCode.h"
#include "scripting/RealEngine.h"

#include <new>

namespace QxScript
{

template<typename Body> bool RealEngine::guarded(Body body)
{
    try {
        body();
    } catch (...) {
        setException();
        if (getError().code() == QxCore::ERR_OUTOFMEMORY &&
            QxCore::Allocator::get()->throwsOutOfMemory)
            throw std::bad_alloc();
    }
    return !getError().code();
}

} // namespace QxScript
