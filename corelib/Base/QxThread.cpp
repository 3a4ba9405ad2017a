#include "Base/QxThread.h"

#include <new>
#include <time.h>
#include <utility>

#include "Base/QxErrorCode.h"
#include "Base/QxInitTerm.h"

namespace QxCore
{

namespace
{

pthread_t mainThread;

} // namespace

// The new thread waits for the mutex that start gives up.
Thread::Thread()
{
    startMutex = new pthread_mutex_t;
    pthread_mutex_init(startMutex, nullptr);
    pthread_mutex_lock(startMutex);
    if (pthread_create(&id, nullptr, enter, this) == 0)
        return;
    pthread_mutex_unlock(startMutex);
    pthread_mutex_destroy(startMutex);
    delete std::exchange(startMutex, nullptr);
    error = ERR_CANNOTEXECUTE;
}

void Thread::start()
{
    if (!error)
        pthread_mutex_unlock(startMutex);
}

void* Thread::enter(void* object)
{
    auto* const thread = static_cast<Thread*>(object);
    thread->running = true;
    pthread_mutex_t* const mutex = thread->startMutex;
    pthread_mutex_lock(mutex);
    pthread_mutex_unlock(mutex);
    pthread_mutex_destroy(mutex);
    delete std::exchange(thread->startMutex, nullptr);
    try {
        thread->run();
    } catch (const std::bad_alloc&) {
        thread->error = ERR_OUTOFMEMORY;
    } catch (...) {
        thread->error = ERR_EXCEPTION;
    }
    thread->running = false;
    return nullptr;
}

unsigned long Thread::getCurrentID()
{
    const pthread_t self = pthread_self();
    return pthread_equal(self, mainThread) ? 0 : self;
}

void Thread::sleep(unsigned milliseconds)
{
    const timespec time = {milliseconds / 1000, milliseconds % 1000 * 1000000L};
    nanosleep(&time, nullptr);
}

Event::Event()
{
    const bool hasCondition = !pthread_cond_init(&condition, nullptr);
    good = !pthread_mutex_init(&mutex, nullptr) && hasCondition;
}

Event::~Event()
{
    if (good) {
        pthread_cond_broadcast(&condition);
        pthread_cond_destroy(&condition);
        pthread_mutex_destroy(&mutex);
    }
}

void Event::wait()
{
    if (good) {
        pthread_mutex_lock(&mutex);
        pthread_cond_wait(&condition, &mutex);
        pthread_mutex_unlock(&mutex);
    }
}

void Event::signal()
{
    if (good)
        pthread_cond_broadcast(&condition);
}

} // namespace QxCore

void QxThreadSetup(bool start)
{
    if (start)
        QxCore::mainThread = pthread_self();
}
