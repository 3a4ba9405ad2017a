// Apart from the rest of the engine's memory, so that programs that only work on arrays can be built
// with it.
#include "Foundation/E3GCMemory.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <sys/mman.h>

void* e3AllocLarge(size_t bytes)
{
    constexpr size_t HUGEPAGE = 2 << 20;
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
