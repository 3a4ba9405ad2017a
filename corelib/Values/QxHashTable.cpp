#include "Values/QxHashTable.h"

#include <initializer_list>

#include "Text/QxUnicode.h"

namespace QxCore
{

namespace
{

// The hash that decides the order: of at most five characters, without regard to case.
unsigned orderHash(const String& key)
{
    unsigned hash = 0;
    for (int i = 0; i < key.length() && i < 5; ++i)
        hash = 2 * hash + UnicodeUtils::towupper(key[i]);
    return hash;
}

// Of the whole text, also without regard to case, so that one chain serves both kinds of look-up.
unsigned wholeHash(const String& key)
{
    unsigned hash = 2166136261u;
    for (int i = 0; i < key.length(); ++i) {
        const unsigned short unit = key[i];
        const unsigned upper = unit < 0x80 ? (unit >= 'a' && unit <= 'z' ? unit - 32u : unit)
                                           : UnicodeUtils::towupper(unit);
        hash = (hash ^ upper) * 16777619u;
    }
    return hash ^ hash >> 15;
}

} // namespace

HashTable::HashTable(const HashTable& other) : Root() { *this += other; }

HashTable::~HashTable() { erase(); }

HashTable& HashTable::operator=(const HashTable& other)
{
    if (this != &other) {
        erase();
        *this += other;
    }
    return *this;
}

// Calls the function for every record in order; it may free the record.
template<typename Visit> void HashTable::visit(Visit function) const
{
    for (int i = 0; i < bucketCount; ++i)
        for (Record* record = order[i]; record;) {
            Record* const next = record->next;
            function(record);
            record = next;
        }
}

HashTable& HashTable::operator+=(const HashTable& other)
{
    if (this != &other)
        other.visit([this](Record* record) { set(record->key, record->value, false); });
    return *this;
}

bool HashTable::operator==(const HashTable& other) const
{
    if (bucketCount != other.bucketCount)
        return false;
    for (int i = 0; i < bucketCount; ++i) {
        Record* a = order[i];
        Record* b = other.order[i];
        for (; a && b; a = a->next, b = b->next)
            if (!(a->key == b->key) || a->value != b->value)
                return false;
        if (a || b)
            return false;
    }
    return true;
}

void HashTable::erase()
{
    visit([](Record* record) { delete record; });
    order.setSize(0);
    index.setSize(0);
    entries = bucketCount = 0;
}

HashTable::Record* HashTable::locate(const String& key, unsigned textHash, bool ignoreCase) const
{
    Record* record = bucketCount ? index[textHash % bucketCount] : nullptr;
    for (; record; record = record->nextSame)
        if (record->textHash == textHash &&
            (ignoreCase ? record->key.ucmp(key) == 0 : record->key == key))
            return record;
    return nullptr;
}

void HashTable::link(Record* record)
{
    auto* const heads = reinterpret_cast<Record**>(order.edit());
    auto* const same = reinterpret_cast<Record**>(index.edit());
    Record*& head = heads[record->hash % bucketCount];
    record->previous = nullptr;
    record->next = head;
    if (head)
        head->previous = record;
    head = record;
    Record*& first = same[record->textHash % bucketCount];
    record->nextSame = first;
    first = record;
}

void HashTable::unlink(Record* record)
{
    if (record->next)
        record->next->previous = record->previous;
    if (record->previous)
        record->previous->next = record->next;
    else
        reinterpret_cast<Record**>(order.edit())[record->hash % bucketCount] = record->next;
    Record** same = reinterpret_cast<Record**>(index.edit()) + record->textHash % bucketCount;
    while (*same != record)
        same = &(*same)->nextSame;
    *same = record->nextSame;
    delete record;
    --entries;
}

void HashTable::resize(int size)
{
    const TSimpleArray<Record> old = order;
    const int oldCount = bucketCount;
    for (TSimpleArray<Record>* heads : {&order, &index}) {
        heads->setSize(0);
        heads->setSize(size);
    }
    bucketCount = size;
    for (int i = 0; i < oldCount; ++i)
        for (Record* record = old[i]; record;) {
            Record* const next = record->next;
            link(record);
            record = next;
        }
}

void HashTable::shrink()
{
    if (bucketCount && int64_t(entries) * 100 / bucketCount < 30)
        resize(bucketCount / 2);
}

const String& HashTable::set(const String& key, intptr_t value, bool ignoreCase)
{
    const unsigned textHash = wholeHash(key);
    if (Record* record = locate(key, textHash, ignoreCase)) {
        record->value = value;
        if (ignoreCase)
            record->key = key;
        return record->key;
    }
    if (!bucketCount)
        resize(16);
    else if (int64_t(entries) * 100 / bucketCount > 50)
        resize(bucketCount * 2);
    auto* record = new Record{{}, key, nullptr, nullptr, nullptr, orderHash(key), textHash, value};
    link(record);
    ++entries;
    return record->key;
}

bool HashTable::hasKey(const String& key, bool ignoreCase) const
{
    return locate(key, wholeHash(key), ignoreCase);
}

intptr_t HashTable::find(const String& key, bool ignoreCase) const
{
    const Record* record = locate(key, wholeHash(key), ignoreCase);
    return record ? record->value : 0;
}

const String* HashTable::findKey(intptr_t value) const
{
    for (int i = 0; i < bucketCount; ++i)
        for (const Record* record = order[i]; record; record = record->next)
            if (record->value == value)
                return &record->key;
    return nullptr;
}

intptr_t HashTable::remove(const String& key, bool ignoreCase)
{
    Record* const record = locate(key, wholeHash(key), ignoreCase);
    if (!record)
        return 0;
    const intptr_t value = record->value;
    unlink(record);
    shrink();
    return value;
}

void HashTable::removeData(intptr_t value)
{
    const int before = entries;
    visit([&](Record* record) {
        if (record->value == value)
            unlink(record);
    });
    if (entries != before)
        shrink();
}

void HashTable::getKeys(TSimpleArray<const String>& out) const
{
    out.setSize(0);
    visit([&](Record* record) { out.append(&record->key); });
}

void HashTable::getData(SimpleArray& out) const
{
    out.setSize(0);
    visit([&](Record* record) {
        if (record->value && out.indexOf(record->value) < 0)
            out.append(record->value);
    });
}

void HashTable::forEach(bool (*function)(const String& key, intptr_t* value, intptr_t data),
                        intptr_t data)
{
    const int before = entries;
    visit([&](Record* record) {
        if (!function(record->key, &record->value, data))
            unlink(record);
    });
    if (entries != before)
        shrink();
}

} // namespace QxCore
