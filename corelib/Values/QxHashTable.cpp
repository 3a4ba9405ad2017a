/*
 * Keeps each record in two chains at once: a doubly linked one in order, which settles the
 * sequence of entries, and a singly linked one in index, through which look-ups go. Both vectors
 * have the same size, and link, unlink and resize must change them together. Walking, counting and
 * growing lean on the ChainedTable base, which works back through those three private methods.
 */
#include "Values/QxHashTable.h"

#include "Text/QxUnicode.h"

#include <memory>

namespace QxCore
{

namespace
{

// The hash that decides the order: of at most five characters, without regard to case.
unsigned orderHash(const String& key)
{
    // "ab" and "AB" both give 2 * 65 + 66 = 196. Keys that share their first five characters share
    // a chain.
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
        // Plain letters are raised here without a call, 'a' (97) to 65. The result must agree with
        // ucmp, or look-ups that ignore case would miss entries.
        const unsigned short unit = key[i];
        const unsigned upper = unit < 0x80 ? (unit >= 'a' && unit <= 'z' ? unit - 32u : unit)
                                           : UnicodeUtils::towupper(unit);
        hash = (hash ^ upper) * 16777619u;
    }
    // The shift binds first: high bits are mixed into the low ones, which weigh most in the
    // remainder that picks a chain.
    return hash ^ hash >> 15;
}

} // namespace

void HashTable::erase()
{
    eraseRecords();
    index.clear();
}

TextRecord* HashTable::locate(const String& key, unsigned textHash, bool ignoreCase) const
{
    // The test for an empty index also avoids a remainder by zero.
    TextRecord* record = index.empty() ? nullptr : index[textHash % index.size()];
    // Other hashes share the chain, so the stored hash is compared first and spares most text
    // comparisons.
    for (; record; record = record->nextSame)
        if (record->textHash == textHash &&
            (ignoreCase ? record->key.ucmp(key) == 0 : record->key == key))
            return record;
    return nullptr;
}

// Needs both hashes set and both vectors non-empty. The caller counts the entry, since resize
// links records that are already counted.
void HashTable::link(TextRecord* record)
{
    TextRecord*& head = order[record->hash % order.size()];
    record->previous = nullptr;
    record->next = head;
    if (head)
        head->previous = record;
    head = record;
    TextRecord*& first = index[record->textHash % index.size()];
    record->nextSame = first;
    first = record;
}

void HashTable::unlink(TextRecord* record)
{
    if (record->next)
        record->next->previous = record->previous;
    if (record->previous)
        record->previous->next = record->next;
    else
        order[record->hash % order.size()] = record->next;
    // This chain has no back links, so it is walked from its head. The record must be in it, or
    // the walk would run off the end.
    TextRecord** same = &index[record->textHash % index.size()];
    while (*same != record)
        same = &(*same)->nextSame;
    *same = record->nextSame;
    delete record;
    --entries;
}

void HashTable::resize(size_t size)
{
    // Both vectors are allocated before anything changes, so a failure leaves the table whole.
    std::vector<TextRecord*> old(size), same(size);
    order.swap(old);
    index.swap(same);
    for (TextRecord* record : old)
        while (record) {
            // link overwrites next, so it is saved first. Records that stay together in a chain
            // come out in reverse order.
            TextRecord* const next = record->next;
            link(record);
            record = next;
        }
}

const String& HashTable::set(const String& key, intptr_t value, bool ignoreCase)
{
    const unsigned textHash = wholeHash(key);
    if (TextRecord* record = locate(key, textHash, ignoreCase)) {
        record->value = value;
        // Both hashes ignore case, so the record may stay in its chains under the new spelling.
        if (ignoreCase)
            record->key = key;
        return record->key;
    }
    std::unique_ptr<TextRecord> record(
        new TextRecord{{}, key, nullptr, nullptr, nullptr, orderHash(key), textHash, value});
    // Must precede link, which divides by the sizes of the vectors; they are 0 in a new table.
    makeRoom();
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
    const TextRecord* record = locate(key, wholeHash(key), ignoreCase);
    // A stored 0 looks like a missing key; hasKey tells them apart.
    return record ? record->value : 0;
}

const String* HashTable::findKey(intptr_t value) const
{
    const TextRecord* const record = findValue(value);
    return record ? &record->key : nullptr;
}

intptr_t HashTable::remove(const String& key, bool ignoreCase)
{
    return take(locate(key, wholeHash(key), ignoreCase));
}

void HashTable::removeData(intptr_t value)
{
    keepIf([value](TextRecord* record) { return record->value != value; });
}

void HashTable::getKeys(TSimpleArray<const String>& out) const
{
    out.setSize(0);
    visit([&](TextRecord* record) { out.append(&record->key); });
}

} // namespace QxCore
