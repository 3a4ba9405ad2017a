// Maps ints to pointer-sized values. The order in which entries are listed is part of what scripts
// see: bucket by bucket, the newest first in each. The table never owns its values.
#pragma once

#include "Values/QxSimpleArray.h"

#include <vector>

namespace QxCore
{

class SparseArray : public Root
{
public:
    SparseArray() = default;
    SparseArray(const SparseArray& other);
    ~SparseArray() override;
    SparseArray& operator=(const SparseArray& other);
    SparseArray& operator+=(const SparseArray& other);
    bool operator==(const SparseArray& other) const; // also the same order

    int count() const { return entries; }
    void erase();
    void set(int key, intptr_t value);
    bool hasKey(int key) const;
    intptr_t find(int key) const;      // 0 when absent
    int findKey(intptr_t value) const; // of the first entry that holds it, or -1
    intptr_t remove(int key);          // the value, or 0
    void removeData(intptr_t value);
    void getKeys(SimpleArray& out) const;
    void getData(SimpleArray& out) const; // each value once, without 0

    // Entries for which the function answers false are removed.
    void forEach(bool (*function)(int key, intptr_t* value, intptr_t data), intptr_t data);

private:
    struct Record : Heap {
        Record* next;
        int key;
        intptr_t value;
    };

    template<typename Visit> void visit(Visit function) const;
    Record*& bucketOf(int key) { return buckets[static_cast<unsigned>(key) % buckets.size()]; }
    Record* locate(int key) const;
    void unlink(Record* record); // and frees it
    void resize(size_t size);
    void shrink();

    int entries = 0;
    std::vector<Record*> buckets; // the first of each chain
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
