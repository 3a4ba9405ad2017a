// Locks. The library runs single-threaded until somebody calls InitTerm::setMT; then there is a
// table of locks, and what is done under a slot of that table takes the lock.
#pragma once

#include "Base/QxAtomic.h"
#include "Base/QxRoot.h"

#include <mutex>

namespace QxCore
{

// Recursive: a thread may take a lock that it has.
class Lock : public Root
{
public:
    void acquire() { mutex.lock(); }
    void release() { mutex.unlock(); }

private:
    std::recursive_mutex mutex;
};

enum LockSlot {
    LOCK_ALLOCATORS = 0,
    LOCK_ICONV = 1,
    LOCK_LISTENERS = 2,
    LOCK_FILESPECS = 3,
    LOCK_ENCODERS = 5,
    LOCK_FACTORIES = 6, // and the unit converters, and the random numbers of scripts
    LOCK_SYMBOLS = 9,
    LOCK_COUNT = 12,
};

// Holds a lock for a scope; null means there is nothing to lock.
class Locked
{
public:
    explicit Locked(Lock* lock) : lock(lock)
    {
        if (lock)
            lock->acquire();
    }
    explicit Locked(LockSlot slot) : Locked(gQxLocks ? gQxLocks + slot : nullptr) {}
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;
    ~Locked()
    {
        if (lock)
            lock->release();
    }

private:
    Lock* lock;
};

} // namespace QxCore
