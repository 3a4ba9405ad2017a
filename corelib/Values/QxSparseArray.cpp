#include "Values/QxSparseArray.h"

namespace QxCore
{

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

SparseArray& SparseArray::operator+=(const SparseArray& other)
{
    for (int i = 0; this != &other && i < other.buckets.size(); ++i)
        for (Record* record = other.bucket(i); record; record = record->next)
            set(record->key, record->value);
    return *this;
}

bool SparseArray::operator==(const SparseArray& other) const
{
    if (buckets.size() != other.buckets.size())
        return false;
    for (int i = 0; i < buckets.size(); ++i) {
        Record* a = bucket(i);
        Record* b = other.bucket(i);
        for (; a && b; a = a->next, b = b->next)
            if (a->key != b->key || a->value != b->value)
                return false;
        if (a || b)
            return false;
    }
    return true;
}

void SparseArray::erase()
{
    for (int i = 0; i < buckets.size(); ++i)
        for (Record* record = bucket(i); record;) {
            Record* const next = record->next;
            delete record;
            record = next;
        }
    buckets.setSize(0);
    entries = 0;
}

SparseArray::Record* SparseArray::locate(int key) const
{
    Record* record = buckets.size() ? bucket(indexOf(key)) : nullptr;
    while (record && record->key != key)
        record = record->next;
    return record;
}

void SparseArray::resize(int size)
{
    const SimpleArray old = buckets;
    buckets.setSize(0);
    buckets.setSize(size);
    intptr_t* const heads = buckets.edit();
    for (int i = 0; i < old.size(); ++i)
        for (auto* record = reinterpret_cast<Record*>(old[i]); record;) {
            Record* const next = record->next;
            const int index = static_cast<unsigned>(record->key) % size;
            record->next = reinterpret_cast<Record*>(heads[index]);
            heads[index] = reinterpret_cast<intptr_t>(record);
            record = next;
        }
}

void SparseArray::grow()
{
    if (!buckets.size())
        resize(16);
    else if (int64_t(entries) * 100 / buckets.size() > 50)
        resize(buckets.size() * 2);
}

void SparseArray::shrink()
{
    if (buckets.size() && int64_t(entries) * 100 / buckets.size() < 30)
        resize(buckets.size() / 2);
}

void SparseArray::set(int key, intptr_t value)
{
    if (Record* record = locate(key)) {
        record->value = value;
        return;
    }
    grow();
    auto* record = new Record;
    intptr_t* const head = buckets.edit() + indexOf(key);
    record->next = reinterpret_cast<Record*>(*head);
    record->key = key;
    record->value = value;
    *head = reinterpret_cast<intptr_t>(record);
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
    for (int i = 0; i < buckets.size(); ++i)
        for (Record* record = bucket(i); record; record = record->next)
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
    auto** link = reinterpret_cast<Record**>(buckets.edit() + indexOf(record->key));
    while (*link != record)
        link = &(*link)->next;
    *link = record->next;
    delete record;
    --entries;
}

void SparseArray::removeData(intptr_t value)
{
    SimpleArray keys;
    for (int i = 0; i < buckets.size(); ++i)
        for (Record* record = bucket(i); record; record = record->next)
            if (record->value == value)
                keys.append(record->key);
    for (int i = 0; i < keys.size(); ++i)
        remove(static_cast<int>(keys[i]));
}

void SparseArray::getKeys(SimpleArray& out) const
{
    out.setSize(0);
    for (int i = 0; i < buckets.size(); ++i)
        for (Record* record = bucket(i); record; record = record->next)
            out.append(record->key);
}

void SparseArray::getData(SimpleArray& out) const
{
    out.setSize(0);
    for (int i = 0; i < buckets.size(); ++i)
        for (Record* record = bucket(i); record; record = record->next)
            if (record->value && out.indexOf(record->value) < 0)
                out.append(record->value);
}

void SparseArray::forEach(bool (*function)(int key, intptr_t* value, intptr_t data), intptr_t data)
{
    const int before = entries;
    for (int i = 0; i < buckets.size(); ++i)
        for (Record* record = bucket(i); record;) {
            Record* const next = record->next;
            if (!function(record->key, &record->value, data))
                unlink(record);
            record = next;
        }
    if (entries != before)
        shrink();
}

} // namespace QxCore
