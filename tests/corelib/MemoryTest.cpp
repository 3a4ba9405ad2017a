/*
 * Tests the heap, its cache of small blocks and its handling of allocators, and then the reference
 * counts and values that are built on it. The fixture's allocator notes the sizes requested, the
 * blocks freed and the flushes, so a test can tell whether a request reached it or was met from
 * the cache. Two tests run in a child process, because they change allocator state for good or
 * shut the library down, and report through the exit code.
 */
#include "corelib/Base/QxLocalContext.h"
#include "TestAllocator.h"

#include <gtest/gtest.h>
#include <limits>
#include <vector>

using namespace QxCore;

namespace
{

class Memory : public AllocatorTest
{
protected:
    // Blocks waiting in the cache aren't included, only those handed out.
    int counted() const
    {
        int count, size;
        Heap::getMemoryStatistics(count, size);
        return count;
    }
};

} // namespace

TEST_F(Memory, BlocksAreRoundedWithTheirHeader)
{
    // Eight bytes of header are added and the sum is rounded up to a multiple of 16: 9 + 8 = 17
    // becomes 32, and 313 + 8 = 321 becomes 336.
    for (const auto& [asked, got] : std::vector<std::pair<size_t, size_t>>{
             {0, 16}, {8, 16}, {9, 32}, {312, 320}, {313, 336}}) {
        void* const block = Heap::operator new(asked);
        EXPECT_EQ(allocator().sizes.back(), got) << asked;
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 8, 0u);
        Heap::operator delete(block);
    }
    // Adding the header and rounding up would wrap round to a tiny size, so the request must be
    // refused before that. The next one comes to 0x100000000, which no longer fits into 32 bits.
    EXPECT_THROW(Heap::operator new(std::numeric_limits<size_t>::max() - 8), std::bad_alloc);
    EXPECT_THROW(Heap::operator new(0xFFFFFFF0u), std::bad_alloc);
}

TEST_F(Memory, SmallBlocksWaitInTheCacheUpToTheirShare)
{
    Heap::setCacheSize(102400);
    const int before = counted();
    // The 20 block sizes from 16 to 320 share the cache equally, 102400 / 20 = 5120 bytes each.
    // That holds 320 blocks of 16 bytes or 16 blocks of 320. A request for 313 needs 336 bytes,
    // which is too large to be cached.
    for (const auto& [size, kept] :
         std::vector<std::pair<int, int>>{{8, 320}, {312, 16}, {313, 0}}) {
        std::vector<void*> blocks;
        // One block more than the largest share, so that even the smallest size overflows once.
        for (int i = 0; i < 321; ++i)
            blocks.push_back(Heap::operator new(size));
        allocator().freed = 0;
        for (void* block : blocks)
            Heap::operator delete(block);
        EXPECT_EQ(allocator().freed, 321 - kept) << size;
        EXPECT_EQ(counted(), before);
    }
    allocator().sizes.clear();
    Heap::operator delete(Heap::operator new(8));
    // The block came from the cache, so the allocator wasn't asked.
    EXPECT_TRUE(allocator().sizes.empty());

    allocator().freed = 0;
    Heap::flushCache();
    // The 320 small and 16 large blocks kept above.
    EXPECT_EQ(allocator().freed, 336);
    EXPECT_EQ(counted(), before);
}

TEST_F(Memory, ANegativeCacheSizeTurnsTheCacheOff)
{
    Heap::setCacheSize(-5);
    EXPECT_EQ(Heap::getCacheSize(), 0);
    allocator().freed = 0;
    Heap::operator delete(Heap::operator new(8));
    EXPECT_EQ(allocator().freed, 1);
}

TEST_F(Memory, ResizingKeepsTheContentAndTheCounts)
{
    // Unlike realloc, a null block isn't allocated.
    EXPECT_EQ(Heap::reAlloc(nullptr, 100), nullptr);
    int before, size, grown;
    auto* block = static_cast<char*>(Heap::operator new(20));
    Heap::getMemoryStatistics(before, size);
    block[19] = 'x';
    // 20 bytes already take up 32 with header and rounding, and 24 + 8 is 32 too, so the block
    // stays in place.
    EXPECT_EQ(Heap::reAlloc(block, 24), block);
    block = static_cast<char*>(Heap::reAlloc(block, 1000));
    EXPECT_EQ(block[19], 'x');
    Heap::getMemoryStatistics(before, grown);
    // 1000 + 8 is already a multiple of 16, so the statistics grow by the rounded sizes and not by
    // those asked for.
    EXPECT_EQ(grown - size, 1008 - 32);
    Heap::operator delete(block);
}

TEST_F(Memory, AFailureIsFlushedOnceThenThrown)
{
    auto* const block = static_cast<char*>(Heap::operator new(20));
    *block = 'x';
    allocator().refusals = 1;
    EXPECT_THROW(Heap::operator new(8), std::bad_alloc);
    EXPECT_THROW(Heap::reAlloc(block, 1000), std::bad_alloc);
    // One flush for each of the two failed requests.
    EXPECT_EQ(allocator().flushes, 2);
    // A failed resize leaves the old block valid, and it is still the caller's to delete.
    EXPECT_EQ(*block, 'x');

    allocator().helpful = true;
    EXPECT_NO_THROW(Heap::operator delete(Heap::operator new(8)));
    allocator().helpful = false;
    Heap::operator delete(block);
}

// Runs in a process of its own, since registered allocators stay.
TEST_F(Memory, BlocksReturnToTheAllocatorThatMadeThem)
{
    const auto fillTheTable = [] {
        TestAllocator others[10];
        void* const block = Heap::operator new(8);
        // With the fixture's allocator these nine fill the table, so the tenth is refused and the
        // ninth stays current. Each exit code names the step that failed.
        for (int i = 0; i < 9; ++i)
            if (!Allocator::set(&others[i]))
                exit(1);
        if (Allocator::set(&others[9]) || Allocator::get() != &others[8])
            exit(2);
        // An allocator already in the table can be made current again even when the table is full.
        if (!Allocator::set(&others[0]) || Allocator::get() != &others[0])
            exit(3);
        // The block was made before the others were set, so it has to go back to the fixture's
        // allocator although others[0] is current.
        Heap::operator delete(block);
        _exit(others[0].freed == 0 && allocator().freed == 1 ? 0 : 4);
    };
    EXPECT_EXIT(fillTheTable(), ::testing::ExitedWithCode(0), "");
}

TEST_F(Memory, AnAllocatorThatWasReplacedMayGo)
{
    const auto end = [] {
        {
            auto* const own = new TestAllocator;
            Heap::setCacheSize(102400);
            Allocator::set(own);
            Heap::operator delete(Heap::operator new(8));
            // Replacing the allocator has to give it back the block that waits in the cache, hence
            // the freed count of 1.
            Allocator::set(nullptr);
            // A mark that any later flush would change. Shutting the library down must not touch
            // an allocator that has been replaced.
            own->flushes = -1000;
            own->refusals = 1;
            const int freed = own->freed;
            InitTerm::exit();
            _exit(own->flushes != -1000 || own->freed != freed || freed != 1);
        }
    };
    EXPECT_EXIT(end(), ::testing::ExitedWithCode(0), "");
}

TEST_F(Memory, TheLastReferenceDeletes)
{
    struct Counted : Refcountable {
        explicit Counted(bool& alive) : alive(alive) { alive = true; }
        ~Counted() override { alive = false; }
        bool& alive;
    };
    bool alive = false;
    auto* const object = new Counted(alive);
    {
        const InterfacePtr<Counted> holder(object);
        InterfacePtr<Counted> second;
        second = holder;
        // Assigning a pointer to itself must neither drop the object nor add to the count: the
        // creator, holder and second make 3.
        second = second;
        EXPECT_EQ(object->refCount, 3);
    }
    EXPECT_TRUE(alive);
    object->release();
    EXPECT_FALSE(alive);
}

TEST_F(Memory, ValuesTextsAndArraysLeaveNothingBehind)
{
    // Comes before the first count, so that its own effect on the heap isn't taken for a leak.
    LocalContext::get()->mbcsAlloc(0);
    int count, size, countAfter, sizeAfter;
    Heap::getMemoryStatistics(count, size);
    for (int i = 0; i < 250000; ++i) {
        Array array;
        array[0] = Variant("text");
        array[1] = i;
        Variant value(array);
        // The element lies in the array that value itself holds. The temporary copies it before
        // the assignment lets go of the array.
        value = Variant((*value.getArray())[1]);
        value.toString();
    }
    Heap::getMemoryStatistics(countAfter, sizeAfter);
    EXPECT_EQ(countAfter, count);
    EXPECT_EQ(sizeAfter, size);
}
