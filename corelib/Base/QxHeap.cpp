/*
 * Hands out blocks with an 8-byte header in front, which holds the rounded size and the index of
 * the allocator that made the block. Allocation takes a block from the thread's cache for that
 * size if there is one, and otherwise asks the current allocator. Deletion puts it into the cache
 * while there is room, or else returns it to its own allocator. The first allocation starts the
 * library through InitTerm::init; once gExitDone is set, operator new throws and operator delete
 * does nothing.
 */
#include "Base/QxHeap.h"

#include "Base/QxAllocator.h"
#include "Base/QxInitTerm.h"
#include "Base/QxLocalContext.h"
#include "Base/QxLock.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <iterator>
#include <limits>

namespace QxCore
{

namespace
{

constexpr int ALLOCATORS = 11; // the default one and ten others
constexpr uint32_t UNIT = 16;

// In front of every block. While a block waits in a cache, the first 8 bytes behind the header link
// it to the next one.
struct Header {
    uint32_t size; // with this header, a multiple of 16; the allocator's index in the low 4 bits
    uint32_t reserved;
};

Allocator* gQxAllocators[ALLOCATORS];
int gQxAllocatorIndex = 0;
// Tells QxAllocatorSetup which allocators still have blocks to come back.
int blocksOut[ALLOCATORS]; // of each allocator, cached ones too

// Blocks in use, and their bytes. Not exact while several threads allocate.
int gQxTotalCount = 0;
int64_t totalSize = 0;

// Lives outside the heap, which it serves.
class DefaultAllocator final : public Allocator
{
public:
    static void* operator new(size_t size) { return malloc(size); }
    static void operator delete(void* allocator) { free(allocator); }

    using Allocator::allocMem;
    void* allocMem(size_t size) override { return malloc(size); }
    void freeMem(void* block) override { free(block); }
    void* reallocMem(void* block, size_t size) override { return realloc(block, size); }
};

uint32_t roundedSize(size_t size)
{
    // The bound keeps the size with its header and rounding within 32 bits.
    if (size > std::numeric_limits<int>::max())
        throw std::bad_alloc();
    // 24 bytes give 24 + 8 + 15 = 47, rounded down to 32; 25 bytes give 48. Even 0 bytes give 16,
    // which leaves the 8 bytes for the link of a cached block.
    return (static_cast<uint32_t>(size) + sizeof(Header) + UNIT - 1) & ~(UNIT - 1);
}

Header* headerOf(void* block) { return static_cast<Header*>(block) - 1; }

uint32_t sizeOf(const Header* header) { return header->size & ~(UNIT - 1); }

void giveBack(Header* header)
{
    // Read before freeMem, since the header goes with the block.
    const uint32_t index = header->size & (UNIT - 1);
    gQxAllocators[index]->freeMem(header);
    dropShare(blocksOut[index]);
}

// The cache entry of a size, or null.
LocalContext::CacheEntry* cacheFor(uint32_t size)
{
    // Size 16 is class 0, 17 to 32 would be class 1; subtracting 1 keeps 32 out of class 2.
    const uint32_t sizeClass = (size - 1) / UNIT;
    if (sizeClass >= LocalContext::CACHECLASSES)
        return nullptr;
    LocalContext::CacheEntry* const cache = LocalContext::getMemCache();
    return cache ? cache + sizeClass : nullptr;
}

// An allocator that can't deliver gives back what it can, and is asked once more.
template<typename Ask> Header* askTwice(Allocator* allocator, Ask ask)
{
    void* block = ask();
    if (!block) {
        allocator->flush();
        block = ask();
    }
    if (!block)
        throw std::bad_alloc();
    return static_cast<Header*>(block);
}

void* allocate(size_t bytes, const char* file, int line)
{
    if (!gQxAllocators[0])
        InitTerm::init();
    if (gExitDone)
        throw std::bad_alloc();
    const uint32_t size = roundedSize(bytes);
    Header* header;
    LocalContext::CacheEntry* const entry = cacheFor(size);
    if (entry && entry->count) {
        // A cached block still has its header, so size and allocator needn't be written again, and
        // blocksOut has counted it all along.
        void* const block = entry->first;
        entry->first = *static_cast<void**>(block);
        --entry->count;
        header = headerOf(block);
    } else {
        const int index = gQxAllocatorIndex;
        Allocator* const allocator = gQxAllocators[index];
        header = askTwice(allocator, [&] {
            return file ? allocator->allocMem(size, file, line) : allocator->allocMem(size);
        });
        // Size 32 from allocator 3 gives 35. Sizes are multiples of 16 and the index is at most
        // 10, so the two don't overlap.
        header->size = size | index;
        addShare(blocksOut[index]);
    }
    ++gQxTotalCount;
    totalSize += size;
    return header + 1;
}

} // namespace

void* Heap::operator new(size_t size) { return allocate(size, nullptr, 0); }

void* Heap::operator new(size_t size, const char* file, int line)
{
    return allocate(size, file, line);
}

void Heap::operator delete(void* block)
{
    if (!block || gExitDone)
        return;
    Header* const header = headerOf(block);
    const uint32_t size = sizeOf(header);
    // A block that goes into the cache leaves these totals but stays in blocksOut.
    --gQxTotalCount;
    totalSize -= size;
    LocalContext::CacheEntry* const entry = cacheFor(size);
    if (entry && entry->count < entry->limit) {
        *static_cast<void**>(block) = entry->first;
        entry->first = block;
        ++entry->count;
    } else {
        giveBack(header);
    }
}

void* Heap::reAlloc(void* block, size_t bytes)
{
    // Unlike realloc, this makes no new block for null; callers use operator new for that.
    if (!block)
        return nullptr;
    Header* header = headerOf(block);
    const uint32_t before = sizeOf(header), size = roundedSize(bytes);
    // Going from 20 to 24 bytes changes nothing, since both are rounded to 32. After the exit a
    // smaller size keeps the block as it is, and a larger one throws.
    if (size == before || (gExitDone && size < before))
        return block;
    if (gExitDone)
        throw std::bad_alloc();
    // The block stays with the allocator that made it, even if another is current by now.
    const uint32_t index = header->size & (UNIT - 1);
    Allocator* const allocator = gQxAllocators[index];
    header = askTwice(allocator, [&] { return allocator->reallocMem(header, size); });
    // The header moved along with the contents and still has the old size.
    header->size = size | index;
    totalSize += int64_t(size) - before;
    return header + 1;
}

void Heap::getMemoryStatistics(int& count, int& size)
{
    count = gQxTotalCount;
    size = static_cast<int>(totalSize);
}

int Heap::getCacheSize() { return LocalContext::get()->cacheSize; }

void Heap::setCacheSize(int bytes)
{
    LocalContext* const context = LocalContext::get();
    // Must come before setupCache, which overwrites the lists and would lose the blocks in them.
    context->flushCache();
    context->setupCache(std::max(bytes, 0));
}

void Heap::flushCache() { LocalContext::get()->flushCache(); }

void LocalContext::flushCache()
{
    for (CacheEntry& entry : cache) {
        void* block = entry.first;
        // The entry is emptied before its blocks go back, so it never points to one that is gone.
        entry.first = nullptr;
        entry.count = 0;
        while (block) {
            // The link lies in the block itself and must be read before giveBack.
            void* const next = *static_cast<void**>(block);
            giveBack(headerOf(block));
            block = next;
        }
    }
}

// Every class gets an equal share of the bytes.
void LocalContext::setupCache(int bytes)
{
    cacheSize = bytes;
    // With a share of 1600 bytes, the class of 16 bytes keeps up to 100 blocks and that of 32
    // bytes up to 50. With 0 bytes every limit is 0.
    for (int i = 0; i < CACHECLASSES; ++i)
        cache[i] = {bytes / CACHECLASSES / static_cast<int>(UNIT * (i + 1)), 0, nullptr};
}

void* Allocator::allocMem(size_t size, const char*, int) { return allocMem(size); }

// By default there is nothing to give back, and askTwice simply asks again.
void Allocator::flush() {}

Allocator* Allocator::get()
{
    const Locked locked(LOCK_ALLOCATORS);
    return gQxAllocators[gQxAllocatorIndex];
}

bool Allocator::set(Allocator* allocator)
{
    // Cached blocks came from earlier allocators and would be handed out again in place of new
    // ones. Asking getMemCache first avoids making a context just for this.
    if (LocalContext::getMemCache())
        Heap::flushCache();
    const Locked locked(LOCK_ALLOCATORS);
    if (!allocator) {
        gQxAllocatorIndex = 0;
        return true;
    }
    Allocator** const others = gQxAllocators + 1;
    // An allocator that is registered already gets its old place again, because the headers of its
    // blocks hold that index. A new one takes the first free place.
    Allocator** place = std::find(others, std::end(gQxAllocators), allocator);
    if (place == std::end(gQxAllocators))
        place = std::find(others, std::end(gQxAllocators), nullptr);
    if (place == std::end(gQxAllocators))
        return false;
    *place = allocator;
    gQxAllocatorIndex = static_cast<int>(place - gQxAllocators);
    return true;
}

} // namespace QxCore

void QxAllocatorSetup(bool start)
{
    using namespace QxCore;
    if (start) {
        gQxAllocators[0] = new DefaultAllocator;
        gQxAllocatorIndex = 0;
        return;
    }
    for (int i = 0; i < ALLOCATORS; ++i)
        if (i == gQxAllocatorIndex || blocksOut[i] > 0) // the others may be gone
            gQxAllocators[i]->flush();
    delete static_cast<DefaultAllocator*>(gQxAllocators[0]);
    // Null makes the next allocation call InitTerm::init again.
    gQxAllocators[0] = nullptr;
}
