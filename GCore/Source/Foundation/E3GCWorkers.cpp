#include "Foundation/E3GCWorkers.h"

#include <algorithm>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace
{

thread_local uint32_t workerNumber = 0;
thread_local bool isInLoop = false;

struct LOOP {
    uint32_t count = 0, piece = 1;
    const std::function<void(uint32_t, uint32_t)>* body = nullptr;
    uint32_t next = 0;            // the first element that nobody has taken
    uint32_t busy = 0;            // pieces in work
    std::exception_ptr failure{}; // of the first body that failed
};

class WORKERS
{
public:
    ~WORKERS() { End(); }

    uint32_t Count() const { return count; }

    void SetCount(uint32_t newCount)
    {
        End();
        count = newCount ? newCount : Cores();
    }

    // Waits for the pieces, not for the threads: one that wakes too late to get a piece isn't
    // missed.
    void Run(uint32_t length, uint32_t piece, const std::function<void(uint32_t, uint32_t)>& body)
    {
        const std::lock_guard turn(oneLoop);
        std::unique_lock hold(lock);
        Start();
        loop = {length, piece, &body};
        wake.notify_all();
        isInLoop = true;
        TakePieces(hold);
        isInLoop = false;
        done.wait(hold, [this] { return !loop.busy; });
        if (const std::exception_ptr failure = std::exchange(loop, {}).failure)
            std::rethrow_exception(failure);
    }

    void End()
    {
        const std::lock_guard turn(oneLoop);
        {
            const std::lock_guard hold(lock);
            isEnding = true;
        }
        wake.notify_all();
        for (std::thread& thread : threads)
            thread.join();
        threads.clear();
        isEnding = false;
    }

private:
    static uint32_t Cores() { return std::max(std::thread::hardware_concurrency(), 1u); }

    // Where the system refuses a thread, or memory for it, those that exist do the work.
    void Start()
    {
        try {
            while (threads.size() + 1 < count)
                threads.emplace_back(&WORKERS::Serve, this, threads.size() + 1);
        } catch (const std::exception&) {
        }
    }

    void Serve(uint32_t number)
    {
        workerNumber = number;
        isInLoop = true;
        for (std::unique_lock hold(lock);;) {
            wake.wait(hold, [this] { return isEnding || loop.next < loop.count; });
            if (isEnding)
                return;
            TakePieces(hold);
        }
    }

    void TakePieces(std::unique_lock<std::mutex>& hold)
    {
        while (loop.next < loop.count) {
            const uint32_t begin = loop.next,
                           end = begin + std::min(loop.piece, loop.count - begin);
            const auto& body = *loop.body;
            loop.next = end;
            ++loop.busy;
            hold.unlock();
            std::exception_ptr failure;
            try {
                body(begin, end);
            } catch (...) {
                failure = std::current_exception();
            }
            hold.lock();
            --loop.busy;
            if (failure) {
                loop.next = loop.count;
                if (!loop.failure)
                    loop.failure = failure;
            }
        }
        if (!loop.busy)
            done.notify_one();
    }

    std::mutex oneLoop; // held while a loop runs: another thread of the host waits for its turn
    std::mutex lock;    // of what follows
    std::condition_variable wake, done;
    LOOP loop;
    bool isEnding = false;
    uint32_t count = Cores();
    std::vector<std::thread> threads; // one less than count, since the caller works too
};

WORKERS workers;

} // namespace

void e3RunLoop(uint32_t count, uint32_t piece, const std::function<void(uint32_t, uint32_t)>& body)
{
    piece = std::max(piece, 1u);
    if (count > piece && !isInLoop && workers.Count() > 1)
        return workers.Run(count, piece, body);
    for (uint32_t begin = 0; begin < count;) {
        const uint32_t end = begin + std::min(piece, count - begin);
        body(begin, end);
        begin = end;
    }
}

uint32_t e3WorkerNumber() { return workerNumber; }

uint32_t e3WorkerCount() { return workers.Count(); }

void e3SetWorkerCount(uint32_t count) { workers.SetCount(count); }

void e3EndWorkers() { workers.End(); }
