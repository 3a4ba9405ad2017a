// Maps ints to pointer-sized values.
#pragma once

#include "Values/QxChainedTable.h"

namespace QxCore
{

struct NumberRecord : Heap {
    NumberRecord* next;
    int key;
    intptr_t value;
};

class SparseArray : public ChainedTable<SparseArray, NumberRecord, int>
{
public:
    SparseArray() = default;
    SparseArray(const SparseArray& other) : ChainedTable() { *this += other; }
    SparseArray& operator=(const SparseArray& other) { return becomeCopyOf(other); }

    void erase() { eraseRecords(); }
    void set(int key, intptr_t value);
    bool hasKey(int key) const;
    intptr_t find(int key) const;      // 0 when absent
    int findKey(intptr_t value) const; // of the first entry that holds it, or -1
    intptr_t remove(int key);          // the value, or 0
    void removeData(intptr_t value);
    void getKeys(SimpleArray& out) const;

private:
    friend ChainedTable;

    NumberRecord*& chainOf(int key) { return order[static_cast<unsigned>(key) % order.size()]; }
    NumberRecord* locate(int key) const;
    void add(const NumberRecord& record) { set(record.key, record.value); }
    void unlink(NumberRecord* record);
    void resize(size_t size);
};

template<class T> class TSparseArray : public SparseArray
{
public:
    T* find(int key) const { return reinterpret_cast<T*>(SparseArray::find(key)); }
    void set(int key, T* value) { SparseArray::set(key, reinterpret_cast<intptr_t>(value)); }
    T* remove(int key) { return reinterpret_cast<T*>(SparseArray::remove(key)); }

    // For forEach: deletes the values of a table that owns them.
    static bool destroy(int, intptr_t* slot, intptr_t)
    {
        delete reinterpret_cast<T*>(*slot);
        *slot = 0;
        return true;
    }
};

} // namespace QxCore
