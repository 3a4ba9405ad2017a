// Finds what has a value, such as a name, in a long list that somebody searches again and again. It
// remembers where the first one of each value stands. The table is made by the second search after
// a change: a single one is done sooner without.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <unordered_map>
#include <utility>

class SearchTable
{
public:
    // Counters that tell whether the list has the same entries as at the last search.
    using State = std::array<unsigned, 2>;

    // The place of the first one, or count. valueAt(place) answers an optional value; changes
    // counts how often any value has changed.
    template<class Value, class ValueAt>
    int Find(const State& now, unsigned changes, int count, const Value& wanted, ValueAt valueAt)
    {
        const auto hashAt = [&](int at) { return std::hash<std::optional<Value>>()(valueAt(at)); };
        const size_t hash = std::hash<std::optional<Value>>()(wanted);
        const bool isSameList = std::exchange(state, now) == now;
        const unsigned changed = changes - std::exchange(valueChanges, changes);
        // Lists are often renamed one by one. If one value has changed, and what was found last has
        // another one now, there is no other to look for.
        const bool isKnown =
            isSameList &&
            (!changed || (changed == 1 && found < count && hashAt(found) != foundHash));
        int place = 0;
        if (!isKnown) {
            places.clear();
        } else {
            if (places.empty())
                for (int i = 0; i < count; ++i)
                    places.emplace(hashAt(i), i);
            else if (changed)
                if (int& first = places.emplace(hashAt(found), found).first->second; found < first)
                    first = found;
            const auto known = places.find(hash);
            while (known != places.end() && known->second < count && hashAt(known->second) != hash)
                ++known->second;
            place = known == places.end() ? count : known->second;
        }
        while (place < count && valueAt(place) != wanted)
            ++place;
        found = place;
        foundHash = hash;
        return place;
    }

private:
    State state{};
    unsigned valueChanges = 0;
    int found = 0; // by the last search
    size_t foundHash = 0;
    std::unordered_map<size_t, int> places; // by hash; none is before its place
};
