/*
 * Implements a vector whose copies share one counted block until one of them is changed. Methods
 * that alter items or settings first get a private block, through unique or through setSize, and
 * only then write. Arrays without items start on one static block, whose extra count makes it look
 * shared, so that it is replaced and not written to.
 */
#include "Values/QxSimpleArray.h"

#include "Base/QxAtomic.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <unordered_set>

namespace QxCore
{

// Every empty array shares it. Its own count is never given back, so it is never freed.
SimpleArray::Block SimpleArray::empty = {1, 0, 0, 8, false, {0}};

size_t SimpleArray::bytes(int capacity)
{
    // At least one slot, as Block declares. With 8-byte items the header takes 24 bytes, so a
    // capacity of 8 needs 24 + 64 = 88.
    return offsetof(Block, items) + std::max(capacity, 1) * sizeof(intptr_t);
}

SimpleArray::Block* SimpleArray::allocate(int capacity, const Block& like)
{
    auto* made = static_cast<Block*>(Heap::operator new(bytes(capacity)));
    made->count = 1;
    // A smaller capacity cuts the items off. Slots beyond size stay uninitialised until setSize
    // fills them.
    made->size = std::min(like.size, capacity);
    made->capacity = capacity;
    made->increment = like.increment;
    made->noShare = like.noShare;
    std::copy(like.items, like.items + made->size, made->items);
    return made;
}

void SimpleArray::release()
{
    if (dropShare(block->count) == 0)
        Heap::operator delete(block);
}

SimpleArray::SimpleArray() : block(&empty) { addShare(block->count); }

SimpleArray::SimpleArray(const SimpleArray& other) : block(other.block)
{
    addShare(block->count);
    // The share just taken makes the count at least 2, so unique really copies. The flag goes
    // along, and copies of the copy are separate too.
    if (block->noShare)
        unique();
}

SimpleArray::~SimpleArray() { release(); }

SimpleArray& SimpleArray::operator=(const SimpleArray& other)
{
    // Covers assignment to itself as well.
    if (block != other.block) {
        addShare(other.block->count);
        release();
        block = other.block;
        if (block->noShare)
            unique();
    }
    return *this;
}

bool SimpleArray::operator==(const SimpleArray& other) const
{
    return block == other.block ||
           std::equal(items(), items() + size(), other.items(), other.items() + other.size());
}

void SimpleArray::unique()
{
    // The static block counts 1 for itself and 1 for each array on it, so it doesn't pass as
    // private here.
    if (block->count < 2)
        return;
    // Allocated before the old share is given back, so a failure leaves the array as it was.
    Block* const own = allocate(block->capacity, *block);
    release();
    block = own;
}

void SimpleArray::makeUnique()
{
    unique();
    // Set only after unique, or other arrays on the block would get the flag too.
    block->noShare = true;
}

intptr_t* SimpleArray::edit()
{
    unique();
    return block->items;
}

void SimpleArray::setIncrement(int step)
{
    unique();
    block->increment = std::max(step, 1);
}

void SimpleArray::clear()
{
    // Returning early spares an empty array a private block.
    if (!size())
        return;
    unique();
    std::fill_n(block->items, size(), 0);
    block->size = 0;
}

void SimpleArray::setSize(int size)
{
    if (size <= 0) {
        // Unlike clear, this gives up the block, and with it the increment that was set.
        release();
        block = &empty;
        addShare(block->count);
        return;
    }
    if (size == block->size)
        return;
    // Rounds up to a multiple of the increment: size 9 by 8 gives (9 + 7) / 8 * 8 = 16. In 64 bits
    // the sum can't overflow before it is capped.
    const int64_t step = block->increment;
    const int capacity = static_cast<int>(
        std::min<int64_t>((size + step - 1) / step * step, std::numeric_limits<int>::max()));
    // A shared block can't be reallocated under its other holders, so the items are copied to a
    // new one.
    if (block->count >= 2) {
        Block* const own = allocate(capacity, *block);
        release();
        block = own;
    } else if (capacity > block->capacity || capacity < block->capacity / 2) {
        // Room that halves or doubles at the most once for a run of appends.
        const int room = capacity > block->capacity
                             ? std::max(capacity, block->capacity + block->capacity / 2)
                             : capacity;
        // From capacity 24, a 25th item rounds to 32, but half as much again gives 36. From 36,
        // size 17 rounds to 24 and keeps the block, while size 16 falls below 18 and shrinks it to
        // 16.
        try {
            block = static_cast<Block*>(Heap::reAlloc(block, bytes(room)));
            block->capacity = room;
        } catch (const std::bad_alloc&) {
            // Failing to shrink does no harm, as the old block still holds the items. Failing to
            // grow must reach the caller.
            if (size > block->capacity)
                throw;
        }
    }
    // Slots gained by growing hold leftovers, and the header promises zeros.
    if (size > block->size)
        std::fill(block->items + block->size, block->items + size, 0);
    block->size = size;
}

int SimpleArray::indexOf(intptr_t value) const
{
    const intptr_t* const end = items() + size();
    const intptr_t* const found = std::find(items(), end, value);
    return found == end ? -1 : static_cast<int>(found - items());
}

SimpleArray SimpleArray::copy(int start, int count) const
{
    start = std::clamp(start, 0, size());
    const int rest = size() - start;
    // With 5 items, start 3 and count 9 give the last 2.
    count = count < 0 ? rest : std::min(count, rest);
    SimpleArray part;
    if (count) {
        part.setSize(count);
        std::copy_n(items() + start, count, part.block->items);
    }
    return part;
}

void SimpleArray::insertGap(int index, int count)
{
    if (count <= 0)
        return;
    const int before = size();
    // Checked before adding: a sum that wrapped below 0 would make setSize empty the array.
    if (count > std::numeric_limits<int>::max() - before)
        throw std::bad_alloc();
    index = std::clamp(index, 0, before);
    setSize(before + count);
    intptr_t* const place = block->items + index;
    // The ranges may overlap, hence memmove. A gap of 2 at 1 turns 1 2 3 into 1 0 0 2 3.
    memmove(place + count, place, (before - index) * sizeof *place);
    std::fill_n(place, count, 0);
}

void SimpleArray::insert(intptr_t value, int index)
{
    index = std::clamp(index, 0, size());
    insertGap(index, 1);
    block->items[index] = value;
}

void SimpleArray::append(intptr_t value)
{
    setSize(size() + 1);
    block->items[size() - 1] = value;
}

void SimpleArray::remove(intptr_t value)
{
    const int index = indexOf(value);
    if (index >= 0)
        removeAt(index);
}

intptr_t SimpleArray::removeAt(int index)
{
    if (!size())
        return 0;
    // An index beyond the end removes the last item, and a negative one the first.
    index = std::clamp(index, 0, size() - 1);
    const intptr_t item = block->items[index];
    removeGap(index, 1);
    return item;
}

void SimpleArray::removeGap(int index, int count)
{
    index = std::clamp(index, 0, size());
    count = std::min(count, size() - index);
    if (count <= 0)
        return;
    // The items move before setSize runs, so the block must be private already.
    unique();
    intptr_t* const place = block->items + index;
    // Removing 2 at 1 from 1 2 3 4 5 moves the last two down and leaves 1 4 5.
    memmove(place, place + count, (size() - index - count) * sizeof *place);
    setSize(size() - count);
}

SimpleArray& SimpleArray::operator+=(const SimpleArray& other)
{
    const SimpleArray added = other; // other may be this array
    const int before = size();
    if (added.size()) {
        // When other is this array, the share held by added makes setSize build a new block, so
        // the source items stay valid.
        setSize(before + added.size());
        std::copy_n(added.items(), added.size(), block->items + before);
    }
    return *this;
}

void SimpleArray::merge(const SimpleArray& other, bool withNull)
{
    const SimpleArray added = other;
    // Holds the array's own items and those added on the way: 1 2 merged with 2 3 3 gives 1 2 3.
    // Duplicates that were there before stay.
    std::unordered_set<intptr_t> known(items(), items() + size());
    for (int i = 0; i < added.size(); ++i)
        if ((withNull || added[i]) && known.insert(added[i]).second)
            append(added[i]);
}

void SimpleArray::forEach(void (*function)(int index, intptr_t* item, intptr_t data),
                          intptr_t data) const
{
    for (int i = 0; i < size(); ++i)
        if (block->items[i])
            function(i, &block->items[i], data);
}

} // namespace QxCore
