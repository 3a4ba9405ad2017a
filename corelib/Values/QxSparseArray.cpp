#include "Values/QxSparseArray.h"

#include <algorithm>
#include <memory>
#include <unordered_set>

namespace QxCore
{

namespace
{

constexpr size_t FIRSTCHAINS = 16;
constexpr int SPARSE = 30, CROWDED = 50; // entries for a hundred chains

} // namespace

SparseArray::SparseArray(const SparseArray& other) : Root() { *this += other; }

SparseArray::~SparseArray() { erase(); }

SparseArray& SparseArray::operator=(const SparseArray& other)
{
    if (this != &other) {
        erase();
        *this += other;
    }
    return *this;
}

// Calls the function for every record in order; it may free the record.
template<typename Visit> void SparseArray::visit(Visit function) const
{
    for (Record* record : buckets)
        while (record) {
            Record* const next = record->next;
            function(record);
            record = next;
        }
}

SparseArray& SparseArray::operator+=(const SparseArray& other)
{
    if (this != &other)
        other.visit([this](Record* record) { set(record->key, record->value); });
    return *this;
}

bool SparseArray::operator==(const SparseArray& other) const
{
    return std::equal(buckets.begin(), buckets.end(), other.buckets.begin(), other.buckets.end(),
                      [](const Record* a, const Record* b) {
                          for (; a && b; a = a->next, b = b->next)
                              if (a->key != b->key || a->value != b->value)
                                  return false;
                          return !a && !b;
                      });
}

void SparseArray::erase()
{
    visit([](Record* record) { delete record; });
    buckets.clear();
    entries = 0;
}

SparseArray::Record* SparseArray::locate(int key) const
{
    Record* record =
        buckets.empty() ? nullptr : buckets[static_cast<unsigned>(key) % buckets.size()];
    while (record && record->key != key)
        record = record->next;
    return record;
}

void SparseArray::resize(size_t size)
{
    std::vector<Record*> old(size);
    buckets.swap(old);
    for (Record* record : old)
        while (record) {
            Record* const next = record->next;
            Record*& head = bucketOf(record->key);
            record->next = head;
            head = record;
            record = next;
        }
}

void SparseArray::shrink()
{
    if (buckets.empty() || entries * size_t(100) / buckets.size() >= SPARSE)
        return;
    try {
        resize(buckets.size() / 2);
    } catch (const std::bad_alloc&) {
        // It keeps its buckets.
    }
}

void SparseArray::set(int key, intptr_t value)
{
    if (Record* record = locate(key)) {
        record->value = value;
        return;
    }
    auto record = std::make_unique<Record>();
    if (buckets.empty())
        resize(FIRSTCHAINS);
    else if (entries * size_t(100) / buckets.size() > CROWDED)
        resize(buckets.size() * 2);
    Record*& head = bucketOf(key);
    record->next = head;
    record->key = key;
    record->value = value;
    head = record.release();
    ++entries;
}

bool SparseArray::hasKey(int key) const { return locate(key); }

intptr_t SparseArray::find(int key) const
{
    const Record* record = locate(key);
    return record ? record->value : 0;
}

int SparseArray::findKey(intptr_t value) const
{
    for (const Record* record : buckets)
        for (; record; record = record->next)
            if (record->value == value)
                return record->key;
    return -1;
}

intptr_t SparseArray::remove(int key)
{
    Record* const found = locate(key);
    if (!found)
        return 0;
    const intptr_t value = found->value;
    unlink(found);
    shrink();
    return value;
}

void SparseArray::unlink(Record* record)
{
    Record** link = &bucketOf(record->key);
    while (*link != record)
        link = &(*link)->next;
    *link = record->next;
    delete record;
    --entries;
}

void SparseArray::removeData(intptr_t value)
{
    std::vector<int> keys;
    visit([&](Record* record) {
        if (record->value == value)
            keys.push_back(record->key);
    });
    for (const int key : keys)
        remove(key);
}

void SparseArray::getKeys(SimpleArray& out) const
{
    out.setSize(0);
    visit([&](Record* record) { out.append(record->key); });
}

void SparseArray::getData(SimpleArray& out) const
{
    out.setSize(0);
    std::unordered_set<intptr_t> known = {0};
    visit([&](Record* record) {
        if (known.insert(record->value).second)
            out.append(record->value);
    });
}

void SparseArray::forEach(bool (*function)(int key, intptr_t* value, intptr_t data), intptr_t data)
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
