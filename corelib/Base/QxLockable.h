// An object that may have a lock of its own. Whoever calls into it takes the lock when there is
// one; in single-threaded use there never is.
#pragma once

#include "Base/QxLock.h"

namespace QxCore
{

class Lockable
{
public:
    Lockable() = default;
    Lockable(const Lockable&) = delete;
    Lockable& operator=(const Lockable&) = delete;
    ~Lockable() { delete lock; }

    Lock* lock = nullptr;
};

} // namespace QxCore
