#include "Base/QxLock.h"

#include <utility>

#include "Base/QxInitTerm.h"

namespace QxCore
{

Lock* gQxLocks = nullptr;

Lock::Lock()
{
    pthread_mutexattr_t recursive;
    pthread_mutexattr_init(&recursive);
    pthread_mutexattr_settype(&recursive, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutex_init(&mutex, &recursive);
    pthread_mutexattr_destroy(&recursive);
}

Lock::~Lock() { pthread_mutex_destroy(&mutex); }

void Lock::acquire() { pthread_mutex_lock(&mutex); }

void Lock::release() { pthread_mutex_unlock(&mutex); }

} // namespace QxCore

void QxLocksSetup(bool start)
{
    if (!start)
        delete[] std::exchange(QxCore::gQxLocks, nullptr);
}
