// What tables have in common whose entries scripts can list: records in chains. The order is part
// of what scripts see: chain by chain, the newest first in each. A table never owns its values.
#pragma once

#include "Values/QxSimpleArray.h"

#include <algorithm>
#include <new>
#include <unordered_set>
#include <vector>

namespace QxCore
{

// A Record has a key, a value and the next one of its chain. The Table that derives from this class
// adds a copy of a record, unlinks and frees one, and resizes: spreads all over so many chains.
template<class Table, class Record, class Key> class ChainedTable : public Root
{
public:
    ~ChainedTable() override
    {
        visit([](Record* record) { delete record; });
    }
    ChainedTable(const ChainedTable&) = delete;

    Table& operator+=(const Table& other)
    {
        if (&table() != &other)
            other.visit([this](Record* record) { table().add(*record); });
        return table();
    }
    bool operator==(const ChainedTable& other) const // also the same order
    {
        return std::equal(order.begin(), order.end(), other.order.begin(), other.order.end(),
                          [](const Record* a, const Record* b) {
                              for (; a && b; a = a->next, b = b->next)
                                  if (!(a->key == b->key) || a->value != b->value)
                                      return false;
                              return !a && !b;
                          });
    }

    int count() const { return entries; }

    void getData(SimpleArray& out) const // each value once, without 0
    {
        out.setSize(0);
        std::unordered_set<intptr_t> known = {0};
        visit([&](Record* record) {
            if (known.insert(record->value).second)
                out.append(record->value);
        });
    }

    // Entries for which the function answers false are removed.
    void forEach(bool (*function)(Key key, intptr_t* value, intptr_t data), intptr_t data)
    {
        keepIf([&](Record* record) { return function(record->key, &record->value, data); });
    }

protected:
    ChainedTable() = default;

    // Calls the function for every record in order; it may free the record.
    template<typename Visit> void visit(Visit function) const
    {
        for (Record* record : order)
            while (record) {
                Record* const next = record->next;
                function(record);
                record = next;
            }
    }

    template<typename Keeps> void keepIf(Keeps keeps)
    {
        const int before = entries;
        visit([&](Record* record) {
            if (!keeps(record))
                table().unlink(record);
        });
        if (entries != before)
            shrink();
    }

    const Record* findValue(intptr_t value) const // the first entry that holds it, or null
    {
        for (const Record* record : order)
            for (; record; record = record->next)
                if (record->value == value)
                    return record;
        return nullptr;
    }

    intptr_t take(Record* record) // its value; 0 for null
    {
        if (!record)
            return 0;
        const intptr_t value = record->value;
        table().unlink(record);
        shrink();
        return value;
    }

    Table& becomeCopyOf(const Table& other)
    {
        if (&table() != &other) {
            table().erase();
            *this += other;
        }
        return table();
    }

    void eraseRecords()
    {
        visit([](Record* record) { delete record; });
        order.clear();
        entries = 0;
    }

    void makeRoom() // for one more
    {
        constexpr size_t FIRSTCHAINS = 16;
        constexpr int CROWDED = 50; // entries for a hundred chains
        if (order.empty())
            table().resize(FIRSTCHAINS);
        else if (entries * size_t(100) / order.size() > CROWDED)
            table().resize(order.size() * 2);
    }

    void shrink()
    {
        constexpr int SPARSE = 30; // entries for a hundred chains
        if (order.empty() || entries * size_t(100) / order.size() >= SPARSE)
            return;
        try {
            table().resize(order.size() / 2);
        } catch (const std::bad_alloc&) {
            // It keeps its chains.
        }
    }

    int entries = 0;
    std::vector<Record*> order; // the first of each chain

private:
    Table& table() { return static_cast<Table&>(*this); }
};

} // namespace QxCore
