// Threads and events.
#pragma once

#include <pthread.h>

#include "Base/QxHeap.h"

namespace QxCore
{

// Made with the object, the thread waits for start. An exception never leaves it: it ends the
// thread and leaves its code in error.
class Thread : public Heap
{
public:
    Thread();
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    void start();

    static unsigned long getCurrentID(); // 0 for the thread that started the library
    static void sleep(unsigned milliseconds);

    int error = 0; // a code of the error table
    bool running = false;

protected:
    ~Thread() = default;
    virtual void run() = 0;

private:
    static void* enter(void* thread);

    pthread_mutex_t* startMutex = nullptr; // held until start
    pthread_t id = 0;
};

// wait returns after the next signal; one that comes while nobody waits is lost.
class Event
{
public:
    Event();
    Event(const Event&) = delete;
    Event& operator=(const Event&) = delete;
    ~Event();

    void wait();
    void signal();

private:
    pthread_mutex_t mutex;
    pthread_cond_t condition;
    bool good;
};

} // namespace QxCore
