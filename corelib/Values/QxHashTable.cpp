#include "Values/QxHashTable.h"

#include "Text/QxUnicode.h"

#include <algorithm>
#include <memory>
#include <unordered_set>

namespace QxCore
{

namespace
{

constexpr size_t FIRSTCHAINS = 16;
constexpr int SPARSE = 30, CROWDED = 50; // entries for a hundred chains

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
    for (Record* record : order)
        while (record) {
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
    return std::equal(order.begin(), order.end(), other.order.begin(), other.order.end(),
                      [](const Record* a, const Record* b) {
                          for (; a && b; a = a->next, b = b->next)
                              if (!(a->key == b->key) || a->value != b->value)
                                  return false;
                          return !a && !b;
                      });
}

void HashTable::erase()
{
    visit([](Record* record) { delete record; });
    order.clear();
    index.clear();
    entries = 0;
}

HashTable::Record* HashTable::locate(const String& key, unsigned textHash, bool ignoreCase) const
{
    Record* record = index.empty() ? nullptr : index[textHash % index.size()];
    for (; record; record = record->nextSame)
        if (record->textHash == textHash &&
            (ignoreCase ? record->key.ucmp(key) == 0 : record->key == key))
            return record;
    return nullptr;
}

void HashTable::link(Record* record)
{
    Record*& head = order[record->hash % order.size()];
    record->previous = nullptr;
    record->next = head;
    if (head)
        head->previous = record;
    head = record;
    Record*& first = index[record->textHash % index.size()];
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
        order[record->hash % order.size()] = record->next;
    Record** same = &index[record->textHash % index.size()];
    while (*same != record)
        same = &(*same)->nextSame;
    *same = record->nextSame;
    delete record;
    --entries;
}

void HashTable::resize(size_t size)
{
    std::vector<Record*> old(size), same(size);
    order.swap(old);
    index.swap(same);
    for (Record* record : old)
        while (record) {
            Record* const next = record->next;
            link(record);
            record = next;
        }
}

void HashTable::shrink()
{
    if (order.empty() || entries * size_t(100) / order.size() >= SPARSE)
        return;
    try {
        resize(order.size() / 2);
    } catch (const std::bad_alloc&) {
        // It keeps its buckets.
    }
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
    std::unique_ptr<Record> record(
        new Record{{}, key, nullptr, nullptr, nullptr, orderHash(key), textHash, value});
    if (order.empty())
        resize(FIRSTCHAINS);
    else if (entries * size_t(100) / order.size() > CROWDED)
        resize(order.size() * 2);
    link(record.get());
    ++entries;
    return record.release()->key;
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
    for (const Record* record : order)
        for (; record; record = record->next)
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
    std::unordered_set<intptr_t> known = {0};
    visit([&](Record* record) {
        if (known.insert(record->value).second)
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
