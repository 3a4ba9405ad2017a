// Maps texts to pointer-sized values, minding letter case or not at each call. Scripts see the
// order in which entries are listed: bucket by bucket, the newest first in each, where a bucket is
// chosen by the first five characters. Look-ups go through a second chain by the whole text, so
// that names which differ only at their end are found as fast as others. The table never owns its
// values.
#pragma once

#include "Text/QxString.h"
#include "Values/QxSimpleArray.h"

#include <vector>

namespace QxCore
{

class HashTable : public Root
{
public:
    HashTable() = default;
    HashTable(const HashTable& other);
    ~HashTable() override;
    HashTable& operator=(const HashTable& other);
    HashTable& operator+=(const HashTable& other);
    bool operator==(const HashTable& other) const; // also the same order

    int count() const { return entries; }
    void erase();

    // Answers the stored key. When case is ignored, an entry takes the new key's spelling.
    const String& set(const String& key, intptr_t value, bool ignoreCase);
    bool hasKey(const String& key, bool ignoreCase) const;
    intptr_t find(const String& key, bool ignoreCase) const; // 0 when absent
    const String* findKey(intptr_t value) const; // of the first entry that holds it, or null
    intptr_t remove(const String& key, bool ignoreCase); // the value, or 0
    void removeData(intptr_t value);
    void getKeys(TSimpleArray<const String>& out) const; // valid until the table changes
    void getData(SimpleArray& out) const;                // each value once, without 0

    // Entries for which the function answers false are removed.
    void forEach(bool (*function)(const String& key, intptr_t* value, intptr_t data),
                 intptr_t data);

private:
    struct Record : Heap {
        String key;
        Record* next; // in the order that scripts see
        Record* previous;
        Record* nextSame; // with the same text hash, and others
        unsigned hash;    // of the first characters
        unsigned textHash;
        intptr_t value;
    };

    template<typename Visit> void visit(Visit function) const;
    Record* locate(const String& key, unsigned textHash, bool ignoreCase) const;
    void link(Record* record);
    void unlink(Record* record); // and frees it
    void resize(size_t size);
    void shrink();

    int entries = 0;
    std::vector<Record*> order; // the first of each chain
    std::vector<Record*> index; // of the same size
};

template<class T> class THashTable : public HashTable
{
public:
    T* find(const String& key, bool ignoreCase) const
    {
        return reinterpret_cast<T*>(HashTable::find(key, ignoreCase));
    }
    const String& set(const String& key, T* value, bool ignoreCase)
    {
        return HashTable::set(key, reinterpret_cast<intptr_t>(value), ignoreCase);
    }
    T* remove(const String& key, bool ignoreCase)
    {
        return reinterpret_cast<T*>(HashTable::remove(key, ignoreCase));
    }

    // For forEach: deletes the values of a table that owns them.
    static bool destroy(const String&, intptr_t* slot, intptr_t)
    {
        delete reinterpret_cast<T*>(*slot);
        *slot = 0;
        return true;
    }
};

} // namespace QxCore
