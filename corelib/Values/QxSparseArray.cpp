/*
 * Maps ints to values through singly linked chains, picked by the remainder of the key. Changes go
 * through set and remove, which find the record with locate and then alter its chain; the
 * ChainedTable base holds the vector and the count. New records go to the head of their chain, so
 * the order of entries depends on the history of the table.
 */
#include "Values/QxSparseArray.h"

#include <memory>

namespace QxCore
{

NumberRecord* SparseArray::locate(int key) const
{
    NumberRecord* record =
        order.empty() ? nullptr : order[static_cast<unsigned>(key) % order.size()];
    while (record && record->key != key)
        record = record->next;
    return record;
}

void SparseArray::resize(size_t size)
{
    std::vector<NumberRecord*> old(size);
    order.swap(old);
    for (NumberRecord* record : old)
        while (record) {
            // Saved first, because moving the record overwrites its link. The new vector is
            // already in place, so chainOf picks by the new size.
            NumberRecord* const next = record->next;
            NumberRecord*& head = chainOf(record->key);
            record->next = head;
            head = record;
            record = next;
        }
}

void SparseArray::set(int key, intptr_t value)
{
    if (NumberRecord* record = locate(key)) {
        record->value = value;
        return;
    }
    // Made before the table changes, and owned here until it is linked, so that a failure loses
    // nothing.
    auto record = std::make_unique<NumberRecord>();
    makeRoom();
    // Taken only after makeRoom, since a new vector would leave this reference dangling.
    NumberRecord*& head = chainOf(key);
    record->next = head;
    record->key = key;
    record->value = value;
    head = record.release();
    ++entries;
}

bool SparseArray::hasKey(int key) const { return locate(key); }

intptr_t SparseArray::find(int key) const
{
    const NumberRecord* record = locate(key);
    return record ? record->value : 0;
}

int SparseArray::findKey(intptr_t value) const
{
    const NumberRecord* const record = findValue(value);
    // -1 may also be a real key, so it doesn't prove that the value is absent.
    return record ? record->key : -1;
}

intptr_t SparseArray::remove(int key) { return take(locate(key)); }

void SparseArray::unlink(NumberRecord* record)
{
    // Walks the links and not the records, so the head needs no case of its own. The record must
    // be in the chain.
    NumberRecord** link = &chainOf(record->key);
    while (*link != record)
        link = &(*link)->next;
    *link = record->next;
    delete record;
    --entries;
}

// One after the other, since the order also depends on when a table shrinks.
void SparseArray::removeData(intptr_t value)
{
    // Keys are gathered first, because remove deletes records that the visit would still stand on.
    std::vector<int> keys;
    visit([&](NumberRecord* record) {
        if (record->value == value)
            keys.push_back(record->key);
    });
    for (const int key : keys)
        remove(key);
}

void SparseArray::getKeys(SimpleArray& out) const
{
    out.setSize(0);
    visit([&](NumberRecord* record) { out.append(record->key); });
}

} // namespace QxCore
