/*
 * Runs e3Parallel, which cuts a range into pieces of a given size and hands them to worker
 * threads, with 1, 2 and 8 workers. Pieces may run at the same time, so shared counters are
 * atomic. The totals are read right after the call, which must therefore return only when its
 * pieces are done.
 */
#include "RunningEngine.h"

#include <atomic>
#include <gmock/gmock.h>
#include <stdexcept>
#include <thread>

namespace
{

class Workers : public testing::TestWithParam<uint32_t>
{
protected:
    Workers() { e3SetWorkerCount(GetParam()); }
    ~Workers() override { e3SetWorkerCount(0); }
};

INSTANTIATE_TEST_SUITE_P(Threads, Workers, testing::Values(1, 2, 8));

} // namespace

TEST_P(Workers, TakeEachPieceOnce)
{
    for (const uint32_t count : {0u, 1u, 99u, 100u, 101u, 12345u}) {
        std::vector<std::atomic<int>> visits(count);
        e3Parallel(count, 100, [&](uint32_t begin, uint32_t end) {
            EXPECT_EQ(begin % 100, 0u);
            // The last piece may be short: 101 items in pieces of 100 give 0 to 100 and 100 to
            // 101.
            EXPECT_EQ(end, std::min(begin + 100, count));
            for (uint32_t i = begin; i < end; ++i)
                ++visits[i];
        });
        EXPECT_EQ(std::count(visits.begin(), visits.end(), 1), count);
    }
}

TEST_P(Workers, HaveNumbersOfTheirOwn)
{
    std::vector<std::atomic<int>> inside(GetParam());
    e3Parallel(1000, 1, [&](uint32_t, uint32_t) {
        const uint32_t worker = e3WorkerNumber();
        ASSERT_LT(worker, e3WorkerCount());
        // Each number has a slot that is raised on entry and lowered on exit, so a 2 means it was
        // in use twice at once. The yield gives other threads a chance to collide.
        EXPECT_EQ(++inside[worker], 1) << "two threads with one number";
        std::this_thread::yield();
        --inside[worker];
    });
    EXPECT_EQ(e3WorkerNumber(), 0u);
}

TEST_P(Workers, KeepALoopInsideALoopOnItsThread)
{
    std::atomic<int> sum = 0;
    e3Parallel(50, 1, [&](uint32_t, uint32_t) {
        const auto thread = std::this_thread::get_id();
        e3Parallel(50, 1, [&](uint32_t begin, uint32_t) {
            EXPECT_EQ(std::this_thread::get_id(), thread);
            sum += static_cast<int>(begin);
        });
    });
    // Each of the 50 outer pieces adds 0 + 1 + ... + 49 = 1225.
    EXPECT_EQ(sum, 50 * 1225);
}

TEST_P(Workers, HandExceptionsToTheCaller)
{
    const auto fail = [](uint32_t begin, uint32_t) {
        if (begin >= 30)
            throw std::runtime_error("no more");
    };
    EXPECT_THROW(e3Parallel(1000, 1, fail), std::runtime_error);
    // A plain int is enough here, since 30 items in pieces of 30 make a single piece.
    int pieces = 0;
    e3Parallel(30, 30, [&](uint32_t, uint32_t) { ++pieces; });
    EXPECT_EQ(pieces, 1) << "the next loop works again";
}

TEST_P(Workers, ServeSeveralThreadsOfTheHostInTurn)
{
    std::atomic<int> sum = 0;
    const auto run = [&] {
        for (int i = 0; i < 100; ++i)
            e3Parallel(16, 1, [&](uint32_t, uint32_t) { ++sum; });
    };
    std::thread other(run);
    run();
    other.join();
    // Two threads run 100 loops of 16 pieces each.
    EXPECT_EQ(sum, 3200);
}

TEST_P(Workers, EndWithTheEngineAndStartAgain)
{
    std::atomic<int> sum = 0;
    const auto count = [&](uint32_t, uint32_t) { ++sum; };
    {
        const RunningEngine engine;
        e3Parallel(100, 1, count);
    }
    e3Parallel(100, 1, count);
    EXPECT_EQ(sum, 200);
}
