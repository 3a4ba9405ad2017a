#include "Base/QxThread.h"

#include "Base/QxErrorCode.h"
#include "Base/QxInitTerm.h"

#include <chrono>
#include <new>
#include <pthread.h>
#include <system_error>
#include <thread>

namespace QxCore
{

namespace
{

pthread_t mainThread;

} // namespace

Thread::Thread()
{
    try {
        std::thread([this] { enter(); }).detach();
    } catch (const std::system_error&) {
        error = ERR_CANNOTEXECUTE;
    }
}

void Thread::enter()
{
    running = true;
    begin.acquire();
    try {
        run();
    } catch (const std::bad_alloc&) {
        error = ERR_OUTOFMEMORY;
    } catch (...) {
        error = ERR_EXCEPTION;
    }
    running = false;
}

unsigned long Thread::getCurrentID()
{
    const pthread_t self = pthread_self();
    return pthread_equal(self, mainThread) ? 0 : self;
}

void Thread::sleep(unsigned milliseconds)
{
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

void Event::wait()
{
    std::unique_lock locked(mutex);
    condition.wait(locked, [this, before = signals] { return signals != before; });
}

void Event::signal()
{
    {
        const std::lock_guard locked(mutex);
        ++signals;
    }
    condition.notify_all();
}

} // namespace QxCore

void QxThreadSetup(bool start)
{
    if (start)
        QxCore::mainThread = pthread_self();
}
