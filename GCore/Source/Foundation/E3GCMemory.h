// The engine's memory: blocks behind handles, whose sizes can be asked for (pictures and streams
// hand them to each other), arenas, whose pieces are freed all at once (meshes and scenes), and
// arrays of millions of elements.
#pragma once

#include "Graph/E3GCInterface.h"

#include <cstdlib>
#include <memory>
#include <new>
#include <utility>
#include <vector>

// A handle is the address of its block. What can't be had is reported and answered with null.
void* e3_MEM_Alloc(uint32_t bytes, bool zero);
bool e3_MEM_Free(void* handle);
void* e3_MEM_Lock(void* handle);
bool e3_MEM_Unlock(void* handle);
void* e3_MEM_Resize(void* handle, uint32_t bytes); // null leaves the old block as it was
uint32_t e3_MEM_Size(void* handle);                // 0 for an unknown one

// Memory for the C library's free. New memory is slow to touch, page by page, so from 2 MB on it
// comes in huge pages. Null when there is none.
void* e3AllocLarge(size_t bytes);

// Fills memory with zeros, all cores together where it is large.
void e3Zero(void* memory, size_t bytes);

// Begins to load what will be read soon. A loop over many objects that lie apart mostly waits for
// them, unless it asks for each a few rounds ahead. Null is allowed.
inline void e3Prefetch(const void* start, size_t bytes)
{
    constexpr size_t LINE = 64;
    for (size_t i = 0; i < bytes; i += LINE)
        __builtin_prefetch(static_cast<const char*>(start) + i);
}

// A vector over such memory, in which new elements without a value hold anything: whoever fills
// them, on many cores, touches them first. It throws when memory ends, like any vector.
template<class T> struct e3_LARGEALLOCATOR {
    using value_type = T;

    e3_LARGEALLOCATOR() = default;
    template<class U> e3_LARGEALLOCATOR(const e3_LARGEALLOCATOR<U>&) {}

    T* allocate(size_t count)
    {
        void* const memory =
            count > SIZE_MAX / sizeof(T) ? nullptr : e3AllocLarge(count * sizeof(T));
        return memory ? static_cast<T*>(memory) : throw std::bad_alloc();
    }
    void deallocate(T* memory, size_t) { free(memory); }

    template<class U> void construct(U* place) { new (place) U; }
    template<class U, class... Values> void construct(U* place, Values&&... values)
    {
        new (place) U(std::forward<Values>(values)...);
    }

    bool operator==(const e3_LARGEALLOCATOR&) const = default;
};
template<class T> using e3_LARGEARRAY = std::vector<T, e3_LARGEALLOCATOR<T>>;

// An arena. Pieces are aligned to 16 bytes.
class e3_MEM : public e3_interface
{
public:
    static e3_MEM* Create(); // blocks of 65000 bytes

    virtual void* GetMem(uint32_t bytes) = 0;          // null for 0 bytes
    virtual void* GetMemZ(uint32_t bytes) = 0;         // zeroed
    virtual wchar_t* NewStrW(const wchar_t* text) = 0; // null for a null or empty text
    virtual char* NewStrA(const char* text) = 0;
    virtual void ReleaseMem() = 0; // all pieces at once
};

class TMemoryManager : public e3_MEM
{
public:
    TMemoryManager(bool zeroBlocks, uint32_t blockSize);

    void DeleteThis() override;
    void* GetMem(uint32_t bytes) override;
    void* GetMemZ(uint32_t bytes) override;
    wchar_t* NewStrW(const wchar_t* text) override;
    char* NewStrA(const char* text) override;
    void ReleaseMem() override;

    uint32_t GetPos() const { return used; } // bytes asked for since the last ReleaseMem
    void ClearAll();                         // zeroes every block

private:
    struct BLOCK {
        std::unique_ptr<unsigned char[], decltype(&free)> data;
        uint32_t size;
    };

    const bool zeroBlocks;
    const uint32_t capacity; // of a usual block
    std::vector<BLOCK> blocks;
    unsigned char* next = nullptr; // the free bytes of the last usual block
    uint32_t left = 0;
    uint32_t used = 0;
};

// The C library's heap as an object, for modules.
class E3_HEAP : public e3_interface
{
public:
    void DeleteThis() override;
    virtual void* Alloc(int bytes);
    virtual void* ReAlloc(void* block, int bytes);
    virtual bool Free(void* block);
    virtual int GetSize(void* block); // not known: -1
};

// Marks what only one thread at a time may do. Workers leave all that to the host's thread, so
// these do nothing here.
class CCritSec
{
public:
    void Enter() {}
    void Leave() {}
};

namespace TeruGCore
{
inline CCritSec lockTesselate; // around the tesselation of polygons
inline CCritSec lockBase;
inline CCritSec lockTMP;
inline CCritSec lockQUEUE;
} // namespace TeruGCore
using TeruGCore::lockBase;
using TeruGCore::lockQUEUE;
using TeruGCore::lockTesselate;
using TeruGCore::lockTMP;

// Shows that a long operation runs, where the platform has a way to show it.
class TWaiting
{
public:
    TWaiting() {}
    ~TWaiting() {}
};
