// The allocator of all library objects: a class that derives from Heap is made and freed here.
// Small blocks wait in a cache of their thread for the next use, everything else comes from the
// current Allocator. A failed allocation is the one condition that travels as an exception
// (bad_alloc).
//
// Blocks are aligned to 8 bytes only, so no member may need more (long double, vector types).
#pragma once

#include <cstddef>
#include <new>

namespace QxCore
{

class Heap
{
public:
    static constexpr size_t ALIGNMENT = 8;

    static void* operator new(size_t size);
    static void* operator new(size_t size, const char* file, int line);
    static void* operator new[](size_t size) { return operator new(size); }
    static void* operator new[](size_t size, const char* file, int line)
    {
        return operator new(size, file, line);
    }
    static void* operator new(size_t, void* place) { return place; }
    static void* operator new(size_t, std::align_val_t) = delete;
    static void operator delete(void* block);
    static void operator delete[](void* block) { operator delete(block); }
    static void operator delete(void* block, const char*, int) { operator delete(block); }

    // Null stays null. When it throws, the old block is still valid.
    static void* reAlloc(void* block, size_t size);

    // The blocks that are in use, and their bytes. Cached blocks don't count.
    static void getMemoryStatistics(int& count, int& size);

    // The calling thread's cache, in bytes; 0 turns it off.
    static int getCacheSize();
    static void setCacheSize(int bytes);
    static void flushCache();
};

} // namespace QxCore
