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
    // Counters that tell whether the list is as it was at the last search.
    using State = std::array<unsigned, 3>;

    // The place of the first one, or count. valueAt(place) answers an optional value.
    template<class Value, class ValueAt>
    int Find(const State& now, int count, const Value& wanted, ValueAt valueAt)
    {
        const std::hash<std::optional<Value>> hash;
        int place = 0;
        if (std::exchange(state, now) != now) {
            places.clear();
        } else {
            if (places.empty())
                for (int i = 0; i < count; ++i)
                    places.emplace(hash(valueAt(i)), i);
            const auto found = places.find(hash(wanted));
            place = found == places.end() ? count : found->second;
        }
        while (place < count && valueAt(place) != wanted)
            ++place;
        return place;
    }

private:
    State state{};
    std::unordered_map<size_t, int> places; // by hash
};
