// Apart from the rest of the engine's memory, so that programs that only work on arrays can be built
// with it.
#include "Foundation/E3GCMemory.h"
#include "Foundation/E3GCWorkers.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <sys/mman.h>

static constexpr size_t HUGEPAGE = 2 << 20;

void* e3AllocLarge(size_t bytes)
{
    if (bytes < HUGEPAGE)
        return malloc(std::max<size_t>(bytes, 1));
    if (bytes > PTRDIFF_MAX)
        return nullptr;
    bytes = (bytes + HUGEPAGE - 1) / HUGEPAGE * HUGEPAGE;
    void* const memory = aligned_alloc(HUGEPAGE, bytes);
    if (memory)
        madvise(memory, bytes, MADV_HUGEPAGE); // a kernel without them gives small ones
    return memory;
}

void e3Zero(void* memory, size_t bytes)
{
    if (bytes <= HUGEPAGE) {
        memset(memory, 0, bytes);
        return;
    }
    e3Parallel(static_cast<uint32_t>((bytes + HUGEPAGE - 1) / HUGEPAGE), 1,
               [&](uint32_t page, uint32_t) {
                   const size_t begin = page * HUGEPAGE;
                   memset(static_cast<char*>(memory) + begin, 0, std::min(HUGEPAGE, bytes - begin));
               });
}
