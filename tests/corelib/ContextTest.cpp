/*
 * Tests what the library sets up around its values: start and stop, the environment, time, and
 * what belongs to a thread. Environment changes a variable for a scope, and the tests that stop
 * the library or need a fresh start run in a child process, so the others keep a working one. The
 * context tests use new threads, because a context is made on first use in each thread and goes
 * away with it. Locks and events are checked with a second thread that has to wait for the first.
 */
#include "corelib/Base/QxLocalContext.h"
#include "Text.h"

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <gtest/gtest.h>
#include <limits>
#include <string>
#include <thread>
#include <time.h>

using namespace QxCore;

namespace
{

// The library is ready before anybody's static objects, and still there when they end.
const Variant early = Variant("made before main");

// Sets an environment variable for a scope; null removes it.
class Environment
{
public:
    Environment(const char* name, const char* value) : name(name)
    {
        // The old value is copied, because setenv may invalidate the pointer from getenv. wasSet
        // keeps apart a variable that was empty and one that was missing, which has to be removed
        // again.
        if (const char* before = getenv(name))
            previous = before, wasSet = true;
        set(value);
    }
    ~Environment() { set(wasSet ? previous.c_str() : nullptr); }

private:
    void set(const char* value)
    {
        value ? setenv(name, value, 1) : unsetenv(name);
        // The C library keeps the zone it has read; without this call a new TZ might not reach its
        // time functions.
        tzset();
    }

    const char* name;
    std::string previous;
    bool wasSet = false;
};

} // namespace

TEST(Startup, HappensOnceAndBeforeStaticObjects)
{
    EXPECT_EQ(shown(early.toString()), "made before main");
    const Encoder* const system = Encoder::getSystem();
    // A second init must change nothing: replacing the encoder would leave the pointers others
    // hold behind.
    InitTerm::init();
    EXPECT_EQ(Encoder::getSystem(), system);
    EXPECT_EQ(getVersion(), 198175);
}

TEST(Startup, StopsOnceAndLeavesNothingToAllocateWith)
{
    // The exit code names the step that failed: 1 for shrinking, 2 for growing, 3 for a new block.
    // 0 is reached only through the last catch. _exit ends the child without running static
    // destructors.
    const auto stop = [] {
        auto* const block = static_cast<char*>(Heap::operator new(8));
        // Stopping twice has to be harmless. A block from before can still be shrunk in place and
        // deleted, but growing it from 8 to 100 bytes needs new memory and must throw.
        InitTerm::exit();
        InitTerm::exit();
        if (Heap::reAlloc(block, 4) != block)
            _exit(1);
        try {
            Heap::reAlloc(block, 100);
            _exit(2);
        } catch (const std::bad_alloc&) {
        }
        Heap::operator delete(block);
        try {
            Heap::operator new(8);
        } catch (const std::bad_alloc&) {
            _exit(0);
        }
        _exit(3);
    };
    EXPECT_EXIT(stop(), ::testing::ExitedWithCode(0), "");
}

// Each row runs in a new process, which chooses its encoder while it starts.
TEST(Startup, TakesTheSystemEncoderFromTheEnvironment)
{
    // In this style the child starts the program again and inherits LANG. A mere fork would bring
    // along the encoder that this process has already chosen.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    struct {
        const char* lang;
        const char* encoder;
    } const rows[] = {
        {nullptr, "ISO-8859-1"},
        {"en_US.UTF-8", "UTF-8"},
        {"C", "US-ASCII"},
        {"de_DE.UTF-8@euro", "UTF-8"},
        {"ja_JP.eucJP", "EUCJP"},
        {"", "US-ASCII"},
        {"de_DE.ISO8859-15", "ISO8859-15"},
        {"xx.nonsense", "US-ASCII"},
    };
    for (const auto& row : rows) {
        const Environment lang("LANG", row.lang);
        const auto check = [&] {
            String names;
            Encoder::getSystem()->getEncodings(names);
            // The first of the names, which are separated by commas, must be the expected one; cmp
            // gives 0 for equal texts. The default must be the system's encoder as well, or the
            // exit code is 1.
            exit(names.split(',').cmp(row.encoder) ||
                 Encoder::getDefault() != Encoder::getSystem());
        };
        EXPECT_EXIT(check(), ::testing::ExitedWithCode(0), "") << row.encoder;
    }
    GTEST_FLAG_SET(death_test_style, "fast");
}

TEST(Environment, NamesTheLocaleAndTheEncoding)
{
    // The locale ends at the dot, and the encoding lies between the dot and an "@". Without a dot,
    // or with one at the very start, both functions give the whole text. A missing variable and an
    // empty one share the locale but not the encoding.
    struct {
        const char* lang;
        const char* locale;
        const char* encoding;
    } const rows[] = {
        {nullptr, "en_US", "ISO-8859-1"},
        {"", "en_US", ""},
        {"C", "C", "C"},
        {"de_DE.ISO8859-1", "de_DE", "ISO8859-1"},
        {"de_DE.UTF-8@euro", "de_DE", "UTF-8"},
        {".UTF-8", ".UTF-8", ".UTF-8"},
    };
    for (const auto& row : rows) {
        const Environment lang("LANG", row.lang);
        EXPECT_EQ(shown(OSSpecific::getLocale()), row.locale);
        EXPECT_EQ(shown(OSSpecific::getSystemEncoding()), row.encoding);
    }
}

TEST(Environment, ClassifiesNumbers)
{
    const double infinity = std::numeric_limits<double>::infinity();
    // -0.0 compares equal to 0.0, so the two classes can only be told apart by the sign. The sign
    // of a NaN makes no difference.
    for (const auto& [number, expected] :
         std::initializer_list<std::pair<double, int>>{{0.0, 1},
                                                       {-0.0, 64},
                                                       {5e-324, 1},
                                                       {-1e308, 1},
                                                       {infinity, 16},
                                                       {-infinity, 32},
                                                       {std::nan(""), 8},
                                                       {-std::nan(""), 8}})
        EXPECT_EQ(OSSpecific::getNumClass(number), expected) << number;
}

TEST(Environment, HasNoDialogs)
{
    // Starts with a number, so that the null can only come from prompt.
    Variant answer(5);
    Dialogs::prompt("text", "preset", answer);
    EXPECT_EQ(answer.tag(), TYPE_NULL);
    EXPECT_FALSE(Dialogs::confirm("text", true));
}

TEST(Time, KnowsDaylightSaving)
{
    // POSIX counts zones westwards, so CET-1 is one hour ahead of UTC. Summer time runs from the
    // last Sunday of March to the last one of October.
    const Environment zone("TZ", "CET-1CEST,M3.5.0,M10.5.0/3");
    // UTC minus local time in milliseconds, and that of winter time whenever the test runs.
    EXPECT_EQ(Time::getTimeZoneOffset(), -3600000);
    EXPECT_TRUE(Time::isDST(1593561600000.0));  // July 2020
    EXPECT_FALSE(Time::isDST(1577836800000.0)); // January 2020
    EXPECT_TRUE(Time::isDST(4118083200000.0));  // July 2100: more seconds than 32 bits hold
    // Neither number fits an integer type, and C++ leaves such a conversion undefined, so they
    // must be sorted out before it.
    EXPECT_FALSE(Time::isDST(std::nan("")));
    EXPECT_FALSE(Time::isDST(1e300));
}

TEST(Time, TicksInWholeSeconds)
{
    // There are 50 ticks to a second. The product exceeds 32 bits and wraps, but the unsigned
    // differences below remain right: 0, or 50 if a second has just begun.
    const auto before = static_cast<unsigned>(time(nullptr)) * 50;
    const unsigned ticks = Time::getTicks();
    EXPECT_LE(ticks - before, 50u);
    EXPECT_EQ((ticks - before) % 50, 0u);
    EXPECT_NEAR(Time::getUTCTime(), time(nullptr) * 1000.0, 2000);
}

TEST(Contexts, BelongToTheirThread)
{
    int count, size, countAfter, sizeAfter;
    // Makes this thread's context before the first count, or its memory would look like a leak of
    // the other thread.
    Context* const own = Context::get();
    EXPECT_EQ(Context::get(), own);
    Heap::getMemoryStatistics(count, size);
    std::thread([&] {
        EXPECT_EQ(LocalContext::getMemCache(), nullptr);
        EXPECT_NE(Context::get(), own);
        EXPECT_NE(LocalContext::getMemCache(), nullptr);
        // Applies to this thread alone, as the last check shows. The conversion after it makes the
        // thread use its context, and the equal counts after the join show that all of it was
        // given back.
        Encoder::setDefault(*Encoder::getBinary());
        String("text").encode(nullptr);
    }).join();
    Heap::getMemoryStatistics(countAfter, sizeAfter);
    EXPECT_EQ(countAfter, count);
    EXPECT_EQ(sizeAfter, size);
    EXPECT_NE(Encoder::getDefault(), Encoder::getBinary());
}

TEST(Contexts, ConvertInABufferThatShrinksAgain)
{
    // A new thread brings a context whose buffer nobody has used, so its capacities are known.
    std::thread([] {
        LocalContext* const context = LocalContext::get();
        // Four zero bytes follow the requested room, enough to end a text of 4-byte characters.
        // Hence 0 gives a capacity of 4, 20000 gives 20004, and 10 brings it down to 14.
        EXPECT_EQ(*reinterpret_cast<int*>(context->mbcsAlloc(0)), 0);
        EXPECT_EQ(context->bufferCapacity, 4);
        EXPECT_EQ(*reinterpret_cast<int*>(context->mbcsAlloc(20000) + 20000), 0);
        EXPECT_EQ(context->bufferCapacity, 20004);
        context->mbcsAlloc(10);
        EXPECT_EQ(context->bufferCapacity, 14);
    }).join();
}

TEST(Threads, StartOnRequestAndKeepTheirExceptions)
{
    class Worker final : public Thread
    {
    public:
        explicit Worker(int fault) : fault(fault) {}
        ~Worker() = default;

        unsigned long id = 0;

    private:
        void run() override
        {
            id = getCurrentID();
            if (fault == 1)
                throw std::bad_alloc();
            if (fault == 2)
                throw 5;
        }

        int fault;
    };
    EXPECT_EQ(Thread::getCurrentID(), 0u);
    // In the order of the faults: a run that returns, one that throws bad_alloc, and one that
    // throws anything else.
    const int errors[] = {0, -28, -29};
    for (int fault = 0; fault < 3; ++fault) {
        Worker worker(fault);
        Thread::sleep(5);
        // Making the object must not start it; run would have set the id during the pause.
        EXPECT_EQ(worker.id, 0u);
        worker.start();
        for (int i = 0; i < 60000 && (worker.running || !worker.id); ++i)
            Thread::sleep(1);
        EXPECT_NE(worker.id, 0u);
        EXPECT_EQ(worker.error, errors[fault]);
    }
}

TEST(Threads, WaitForLocksAndEvents)
{
    InitTerm::setMT();
    Lock* const table = gQxLocks;
    InitTerm::setMT();
    EXPECT_EQ(gQxLocks, table);
    EXPECT_EQ(Context::get()->locks, table);

    int steps = 0;
    std::thread other;
    {
        const Locked outer(LOCK_SYMBOLS), inner(LOCK_SYMBOLS); // a thread may take it again
        other = std::thread([&] {
            const Locked locked(LOCK_SYMBOLS);
            ++steps;
        });
        Thread::sleep(20);
        // The other thread has had 20 ms to get past the lock, and must still be waiting because
        // both holds are in place.
        EXPECT_EQ(steps, 0);
    }
    other.join();
    EXPECT_EQ(steps, 1);

    Event event;
    std::atomic<bool> woken = false;
    other = std::thread([&] {
        event.wait();
        woken = true;
    });
    while (!woken) {
        event.signal(); // lost while nobody waits
        Thread::sleep(1);
    }
    other.join();
}
