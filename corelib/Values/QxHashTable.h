// Maps texts to pointer-sized values, minding letter case or not at each call. The first five
// characters choose the chain, and so the order. Look-ups go through a second chain by the whole
// text, so that names which differ only at their end are found as fast as others.
#pragma once

#include "Text/QxString.h"
#include "Values/QxChainedTable.h"

namespace QxCore
{

struct TextRecord : Heap {
    String key;
    TextRecord* next; // in the order that scripts see
    TextRecord* previous;
    TextRecord* nextSame; // with the same text hash, and others
    unsigned hash;        // of the first characters
    unsigned textHash;
    intptr_t value;
};

class HashTable : public ChainedTable<HashTable, TextRecord, const String&>
{
public:
    HashTable() = default;
    HashTable(const HashTable& other) : ChainedTable() { *this += other; }
    HashTable& operator=(const HashTable& other) { return becomeCopyOf(other); }

    void erase();

    // Answers the stored key. When case is ignored, an entry takes the new key's spelling.
    const String& set(const String& key, intptr_t value, bool ignoreCase);
    bool hasKey(const String& key, bool ignoreCase) const;
    intptr_t find(const String& key, bool ignoreCase) const; // 0 when absent
    const String* findKey(intptr_t value) const; // of the first entry that holds it, or null
    intptr_t remove(const String& key, bool ignoreCase); // the value, or 0
    void removeData(intptr_t value);
    void getKeys(TSimpleArray<const String>& out) const; // valid until the table changes

private:
    friend ChainedTable;

    TextRecord* locate(const String& key, unsigned textHash, bool ignoreCase) const;
    void add(const TextRecord& record) { set(record.key, record.value, false); }
    void link(TextRecord* record);
    void unlink(TextRecord* record);
    void resize(size_t size);

    std::vector<TextRecord*> index; // the chains of look-ups, as many as of the others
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
