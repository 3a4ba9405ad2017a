// The one way to walk a list whose members are called back and may change it: listeners, handlers,
// components, children. During a walk a callback may do anything to the list:
//
// - take members off, itself too: who has left isn't visited any more, and nobody is left out;
// - add members: they wait for the next walk;
// - begin another walk over the same list;
// - end the list, with the object that it belongs to: the walk ends there and touches neither.
//
// A list only points at its members. Whoever visits one that may end meanwhile holds it.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <unordered_map>
#include <vector>

// Members are pointers, none null and each listed once, in the order in which they came.
//
//     for (Listener* listener : listeners.Forwards())
//         listener->notify(message);
template<class Member> class ChangingList
{
public:
    class Walk;

    ChangingList() = default;
    ChangingList(const ChangingList&) = delete;
    ChangingList& operator=(const ChangingList&) = delete;
    ~ChangingList()
    {
        for (Walk* walk = walks; walk; walk = walk->outer)
            walk->list = nullptr;
    }

    size_t Size() const { return places.size() - gaps; }
    bool IsEmpty() const { return !Size(); }
    bool Has(Member member) const { return Find(member) < places.size(); }

    bool Add(Member member) // false: it is there already
    {
        if (Has(member))
            return false;
        places.push_back(member);
        try {
            if (index)
                index->emplace(member, places.size() - 1);
            else if (places.size() > LONG)
                MakeIndex();
        } catch (...) {
            places.pop_back();
            throw;
        }
        return true;
    }

    bool Remove(Member member) // false: it isn't there
    {
        const size_t place = Find(member);
        if (place == places.size())
            return false;
        places[place] = nullptr;
        ++gaps;
        if (index)
            index->erase(member);
        CloseGaps();
        return true;
    }

    std::vector<Member> Members() const
    {
        std::vector<Member> members;
        members.reserve(Size());
        std::copy_if(places.begin(), places.end(), std::back_inserter(members),
                     [](Member member) { return member != nullptr; });
        return members;
    }

    Walk Forwards() { return Walk(this, true); }
    Walk Backwards() { return Walk(this, false); }

private:
    using Index = std::unordered_map<Member, size_t>;
    static constexpr size_t LONG = 64; // members from which on an index is quicker than a search

    size_t Find(Member member) const
    {
        if (!index)
            return std::find(places.begin(), places.end(), member) - places.begin();
        const auto found = index->find(member);
        return found == index->end() ? places.size() : found->second;
    }

    void MakeIndex()
    {
        auto made = std::make_unique<Index>();
        for (size_t i = 0; i < places.size(); ++i)
            if (places[i])
                made->emplace(places[i], i);
        index = std::move(made);
    }

    // Places stay as they are during a walk. A long list waits until half of it are gaps.
    void CloseGaps()
    {
        if (walks || (index ? gaps <= places.size() / 2 : !gaps))
            return;
        places.erase(std::remove(places.begin(), places.end(), nullptr), places.end());
        gaps = 0;
        for (size_t i = 0; index && i < places.size(); ++i)
            index->find(places[i])->second = i;
    }

    std::vector<Member> places;   // null where one has left
    std::unique_ptr<Index> index; // of a long list
    size_t gaps = 0;
    Walk* walks = nullptr; // those under way, the innermost first
};

// Only for the head of a range-based for: walks end in the reverse order of their beginning.
template<class Member> class ChangingList<Member>::Walk
{
public:
    Walk(const Walk&) = delete;
    Walk& operator=(const Walk&) = delete;
    ~Walk()
    {
        if (list) {
            list->walks = outer;
            list->CloseGaps();
        }
    }

    struct End {
    };
    class Iterator
    {
    public:
        explicit Iterator(Walk& walk) : walk(walk), member(walk.Next()) {}
        Member operator*() const { return member; }
        void operator++() { member = walk.Next(); }
        bool operator!=(End) const { return member != nullptr; }

    private:
        Walk& walk;
        Member member;
    };

    Iterator begin() { return Iterator(*this); }
    End end() { return {}; }

private:
    friend class ChangingList;

    // Not inline, or compilers warn of a local address that stays behind: ~Walk takes it back.
    [[gnu::noinline]] Walk(ChangingList* list, bool forwards)
        : list(list), outer(list->walks), forwards(forwards), left(list->places.size()),
          size(list->places.size())
    {
        list->walks = this;
    }

    Member Next()
    {
        while (list && left) {
            const size_t place = forwards ? size - left : left - 1;
            --left;
            if (const Member member = list->places[place])
                return member;
        }
        return nullptr;
    }

    ChangingList* list; // null once it has ended
    Walk* outer;
    bool forwards;
    size_t left; // places to look at
    size_t size; // when the walk began
};

// The same for items that are linked by their member `next`, as the children of a node are. A walk
// keeps a Place for each level that it is in; whoever takes an item out of its chain says so first,
// and the places that stand there move on.
template<class Item> class ChangingChain
{
public:
    class Place
    {
    public:
        Place(ChangingChain& chain, Item* first) : item(first), chain(chain), outer(chain.places)
        {
            chain.places = this;
        }
        Place(const Place&) = delete;
        Place& operator=(const Place&) = delete;
        ~Place()
        {
            Place** link = &chain.places;
            while (*link != this)
                link = &(*link)->outer;
            *link = outer;
        }

        Item* Get() const { return hasLeft ? nullptr : item; } // null: gone since the last Advance
        Item* Advance()                                        // to the next item, null at the end
        {
            if (!hasLeft && item)
                item = item->next;
            hasLeft = false;
            return item;
        }

    private:
        friend class ChangingChain;

        Item* item;
        bool hasLeft = false; // then item is the one after
        ChangingChain& chain;
        Place* outer;
    };

    void Leaves(Item* item)
    {
        for (Place* place = places; place; place = place->outer) {
            if (place->item == item) {
                place->item = item->next;
                place->hasLeft = true;
            }
        }
    }

private:
    Place* places = nullptr; // of all walks under way
};
