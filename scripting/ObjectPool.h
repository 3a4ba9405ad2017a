// Where script objects and their properties come from: blocks of a few sizes, cut from large pieces
// that are never given back. It belongs to the process, because a host may hold an object longer
// than its engine lives.
#pragma once

#include "Base/QxHeap.h"
#include "Base/QxLock.h"

namespace QxScript
{

class ObjectPool
{
public:
    static void* allocate(size_t size)
    {
        const size_t units = (size + UNIT - 1) / UNIT;
        if (!POOLED || units >= SIZES)
            return QxCore::Heap::operator new(size);
        const QxCore::Locked locked(QxCore::LOCK_ALLOCATORS);
        Block*& first = free[units];
        if (!first)
            return cut(units);
        Block* const block = first;
        first = block->next;
        return block;
    }

    static void release(void* memory, size_t size)
    {
        const size_t units = (size + UNIT - 1) / UNIT;
        if (!POOLED || units >= SIZES) {
            QxCore::Heap::operator delete(memory);
            return;
        }
        const QxCore::Locked locked(QxCore::LOCK_ALLOCATORS);
        auto* const block = static_cast<Block*>(memory);
        block->next = free[units];
        free[units] = block;
    }

private:
    struct Block {
        Block* next;
    };

// The address sanitizer sees the use of a freed block only when the heap knows of it.
#ifdef __SANITIZE_ADDRESS__
    static constexpr bool POOLED = false;
#else
    static constexpr bool POOLED = true;
#endif
    static constexpr size_t UNIT = 8;
    static constexpr size_t SIZES = 64;
    static constexpr size_t PIECE = 1 << 16;

    static void* cut(size_t units);

    static Block* free[SIZES];
    static char* next; // of the piece that is being cut
    static char* end;
};

} // namespace QxScript
