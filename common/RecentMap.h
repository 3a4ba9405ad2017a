// A cache with a bound: when it is full, the entry that was used longest ago makes room. For up to
// some thousand entries, since it looks at all of them then.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <map>
#include <utility>

template<class Key, class Value> class RecentMap
{
public:
    explicit RecentMap(size_t limit) : limit(limit) {}

    Value* Find(const Key& key) // null without one; counts as a use
    {
        const auto found = entries.find(key);
        if (found == entries.end())
            return nullptr;
        found->second.lastUse = ++uses;
        return &found->second.value;
    }

    // In place of an entry with that key. Others stay where they are in memory.
    Value& Add(const Key& key, Value value)
    {
        if (entries.size() >= limit && !entries.contains(key))
            entries.erase(
                std::min_element(entries.begin(), entries.end(), [](const auto& a, const auto& b) {
                    return a.second.lastUse < b.second.lastUse;
                }));
        return entries.insert_or_assign(key, Entry{std::move(value), ++uses}).first->second.value;
    }

private:
    struct Entry {
        Value value;
        uint64_t lastUse;
    };

    const size_t limit; // at least 1
    uint64_t uses = 0;
    std::map<Key, Entry> entries;
};
