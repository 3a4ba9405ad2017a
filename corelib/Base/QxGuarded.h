// Turns exceptions into codes, for the operations that never let one out.
#pragma once

#include "Base/QxErrorCode.h"

#include <new>

namespace QxCore
{

// What body answers, or the code of the exception that it threw.
template<typename Body> int guarded(Body body)
{
    try {
        return body();
    } catch (const std::bad_alloc&) {
        return ERR_OUTOFMEMORY;
    } catch (...) {
        return ERR_EXCEPTION;
    }
}

} // namespace QxCore
