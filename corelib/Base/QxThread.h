// Threads and events.
#pragma once

#include "Base/QxHeap.h"

#include <condition_variable>
#include <mutex>
#include <semaphore>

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

    void start() { begin.release(); }

    static unsigned long getCurrentID(); // 0 for the thread that started the library
    static void sleep(unsigned milliseconds);

    int error = 0; // a code of the error table
    bool running = false;

protected:
    ~Thread() = default;
    virtual void run() = 0;

private:
    void enter();

    std::binary_semaphore begin{0};
};

// wait returns after the next signal; one that comes while nobody waits is lost.
class Event
{
public:
    void wait();
    void signal();

private:
    std::mutex mutex;
    std::condition_variable condition;
    unsigned signals = 0;
};

} // namespace QxCore
