// The library's vector of pointer-sized items, for lists of pointers and of ids. Copies share one
// block until one of them changes. Ids go through int both ways, so that one with its top bit set
// is found again.
#pragma once

#include "Base/QxRoot.h"

#include <cstdint>

namespace QxCore
{

class SimpleArray
{
public:
    SimpleArray();
    SimpleArray(const SimpleArray& other);
    ~SimpleArray();
    SimpleArray& operator=(const SimpleArray& other);
    bool operator==(const SimpleArray& other) const;

    int size() const { return block->size; }
    intptr_t operator[](int index) const { return block->items[index]; }
    const intptr_t* items() const { return block->items; }
    intptr_t* edit(); // private items to write to

    void setIncrement(int step); // by which it grows
    void clear();                // keeps the allocation
    void setSize(int size);      // new items are 0
    void unique();               // a block of its own
    void makeUnique();           // and of every later copy as well

    int indexOf(intptr_t value) const;            // -1 when absent
    SimpleArray copy(int start, int count) const; // count below 0: to the end

    // Places are clamped to the array.
    void insertGap(int index, int count);
    void insert(intptr_t value, int index);
    void append(intptr_t value);
    void remove(intptr_t value); // the first one
    intptr_t removeAt(int index);
    void removeGap(int index, int count);

    SimpleArray& operator+=(const SimpleArray& other);
    void merge(const SimpleArray& other, bool withNull); // what isn't there yet

    // For every item but 0.
    void forEach(void (*function)(int index, intptr_t* item, intptr_t data), intptr_t data) const;

private:
    struct Block {
        int count;
        int size;
        int capacity;
        int increment;
        bool noShare;
        intptr_t items[1];
    };

    static Block empty;

    static Block* allocate(int capacity, const Block& like);
    static size_t bytes(int capacity);
    void release();

    Block* block;
};

// Pointers to one type.
template<class T> class TSimpleArray : public SimpleArray
{
public:
    T* operator[](int index) const { return reinterpret_cast<T*>(SimpleArray::operator[](index)); }
    int indexOf(T* item) const { return SimpleArray::indexOf(reinterpret_cast<intptr_t>(item)); }
    void append(T* item) { SimpleArray::append(reinterpret_cast<intptr_t>(item)); }
    void insert(T* item, int index)
    {
        SimpleArray::insert(reinterpret_cast<intptr_t>(item), index);
    }
    void remove(T* item) { SimpleArray::remove(reinterpret_cast<intptr_t>(item)); }
    T* removeAt(int index) { return reinterpret_cast<T*>(SimpleArray::removeAt(index)); }
};

} // namespace QxCore
