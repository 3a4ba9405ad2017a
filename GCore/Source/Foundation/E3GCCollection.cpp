/*
 * Keeps pointers in one block of memory that can have free slots at both ends. Insertions go
 * through AtInsert, which asks MakeRoom for space when the list is full; removals close the hole
 * in DeleteRange. When the front gives way, items moves forward within room, and limit counts the
 * slots from items on, so items + limit stays the end of the block. The sorted list replaces
 * IndexOf and Insert with a binary search and inherits the rest.
 */
#include "Foundation/E3GCCollection.h"

#include "Foundation/E3GCError.h"
#include "Foundation/E3GCString.h"
#include "Graph/E3GCGeneric.h"

#include <algorithm>
#include <memory>
#include <new>
#include <utility>

namespace
{

constexpr int MAXITEMS = 0xFFFFFFF;

bool ReportIndex(int index)
{
    e3Error("Invalid index[%d] in access to collection", index);
    return false;
}

} // namespace

e3_COLLECTION* e3_COLLECTION::Create(int limit, int delta)
{
    auto* collection = new (std::nothrow) e3_COLLECTION(limit, delta);
    // No items although a limit was asked for means that the constructor got no memory. With a
    // limit of 0 and a delta above 0 the first insertion allocates.
    if (collection && limit && !collection->items) {
        collection->Release();
        return nullptr;
    }
    return collection;
}

e3_COLLECTION::e3_COLLECTION(int limit, int delta) : delta(delta)
{
    if (limit > 0 && (items = room = new (std::nothrow) void*[limit]()))
        this->limit = limit;
}

e3_COLLECTION::~e3_COLLECTION()
{
    e3_COLLECTION::FreeAll();
    // room is what new answered; items may lie further on and must not be deleted.
    delete[] room;
}

void e3_COLLECTION::DeleteThis() { delete this; }

void* e3_COLLECTION::At(int index)
{
    // ReportIndex answers false, so a bad index is reported and then ends in null.
    return e3_COLLECTION::IsIndexValid(index) || ReportIndex(index) ? items[index] : nullptr;
}

bool e3_COLLECTION::AtDelete(int index)
{
    if (!IsIndexValid(index))
        return ReportIndex(index);
    DeleteRange(index, 1);
    return true;
}

void e3_COLLECTION::DeleteRange(int first, int number)
{
    void** const hole = items + first;
    // With 10 items and index 2 to go, two pointers move up by one instead of seven moving down.
    // items follows them, and limit shrinks because the slot in front no longer counts.
    if (first < count - first - number) {
        std::move_backward(items, hole, hole + number);
        items += number;
        limit -= number;
    } else {
        std::move(hole + number, items + count, hole);
    }
    count -= number;
}

bool e3_COLLECTION::AtFree(int index)
{
    if (!IsIndexValid(index))
        return false;
    if (freeItem)
        freeItem(items[index]);
    return AtDelete(index);
}

// Half as much again, so that filling a long list costs time in step with its length. So does one
// that is filled behind and emptied in front.
bool e3_COLLECTION::MakeRoom()
{
    const int free = static_cast<int>(items - room);
    // Slots free in front are used again before more are allocated. A list that can grow waits
    // until they exceed half its limit, or a queue would move all its items again and again for a
    // few slots. A list of fixed size takes what there is.
    if (free && (!delta || free > limit / 2)) {
        std::move(items, items + count, room);
        items = room;
        limit += free;
        return true;
    }
    // A limit of 32 with a delta of 16 grows to 48, 72 and 108. With a delta of 0 wanted stays at
    // limit, and the full list is reported.
    const int step = delta > 0 ? std::max(delta, limit / 2) : 0;
    const int wanted = limit > MAXITEMS - step ? MAXITEMS : limit + step;
    if (wanted <= count) {
        e3Error("To many items[%d] in collection", wanted);
        return false;
    }
    auto* larger = new (std::nothrow) void*[wanted]();
    if (!larger)
        return false;
    std::copy(items, items + count, larger);
    delete[] room;
    items = room = larger;
    limit = wanted;
    return true;
}

bool e3_COLLECTION::AtInsert(int index, void* item)
{
    if (index < 0 || index > count)
        return ReportIndex(index);
    if (count == limit && !MakeRoom())
        return false;
    std::move_backward(items + index, items + count, items + count + 1);
    items[index] = item;
    ++count;
    return true;
}

bool e3_COLLECTION::AtPut(int index, void* item)
{
    if (!IsIndexValid(index))
        return ReportIndex(index);
    items[index] = item;
    return true;
}

bool e3_COLLECTION::DeleteItem(void* item)
{
    // IndexOf is virtual: a sorted list looks for the item with its compare function, not by
    // address.
    const int index = IndexOf(item);
    return index >= 0 && AtDelete(index);
}

void e3_COLLECTION::DeleteAll() { count = 0; }

int e3_COLLECTION::IndexOf(void* item)
{
    void** const found = std::find(items, items + count, item);
    return found == items + count ? -1 : static_cast<int>(found - items);
}

int e3_COLLECTION::Insert(void* item) { return AtInsert(count, item) ? count - 1 : -1; }

void e3_COLLECTION::Swap(int a, int b)
{
    if (IsIndexValid(a) && IsIndexValid(b))
        std::swap(items[a], items[b]);
}

bool e3_COLLECTION::IsIndexValid(int index) { return index >= 0 && index < count; }

void e3_COLLECTION::FreeAll()
{
    if (freeItem)
        std::for_each(items, items + count, freeItem);
    count = 0;
}

bool e3_COLLECTION::FreeItem(void* item)
{
    // The item leaves the list first, so freeItem runs when this entry is gone.
    if (!DeleteItem(item))
        return false;
    if (freeItem)
        freeItem(item);
    return true;
}

void* e3_COLLECTION::GetByNameA(const char* name)
{
    return name ? GetByNameW(e3Wide(name).c_str()) : nullptr;
}

void* e3_COLLECTION::GetByNameW(const wchar_t* name)
{
    // The cast checks nothing: these lookups are for lists whose items are all e3_GENERIC.
    for (int i = 0; name && i < count; ++i)
        if (static_cast<e3_GENERIC*>(items[i])->name.Compare(name) == 0)
            return items[i];
    return nullptr;
}

e3_SORTEDCOLLECTION* e3_SORTEDCOLLECTION::Create(COMPARE compare, int, int)
{
    return new (std::nothrow) e3_SORTEDCOLLECTION(compare);
}

e3_SORTEDCOLLECTION::e3_SORTEDCOLLECTION(COMPARE compare) : e3_COLLECTION(32, 16), compare(compare)
{
}

int e3_SORTEDCOLLECTION::IndexOf(void* key)
{
    int position;
    return Search(key, position) ? position : -1;
}

int e3_SORTEDCOLLECTION::Insert(void* item)
{
    int position;
    // With duplicates on, a new item goes in front of its equals, because Search stops at the
    // first of them.
    if (Search(item, position) && !duplicates)
        return -1;
    return AtInsert(position, item) ? position : -1;
}

bool e3_SORTEDCOLLECTION::Search(void* key, int& position)
{
    // Halves the range at each step, so the items must already be in the order of compare under
    // the current parameter. Among 1, 3, 3, 5 a search for 3 gives position 1 and true, one for 4
    // gives position 3 and false.
    position = static_cast<int>(
        std::partition_point(items, items + count,
                             [&](void* item) { return compare(item, key, parameter) < 0; }) -
        items);
    return position < count && compare(items[position], key, parameter) == 0;
}

bool e3_SORTEDCOLLECTION::EnableDuplicates(bool on) { return std::exchange(duplicates, on); }
