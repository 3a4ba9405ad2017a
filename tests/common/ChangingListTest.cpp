/*
 * Checks a list and a chain whose members come and go while somebody walks through them. Each
 * member of the small lists has a name and may have a reaction that changes the list in the middle
 * of a walk; the names that were visited form a text to compare. The long list is checked against
 * a plain vector that goes through the same changes, and the chain through places that stand on
 * its items.
 */
#include "common/ChangingList.h"

#include <deque>
#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <vector>

namespace
{

struct Member {
    char name;
    std::function<void()> react;
};

class Walks : public testing::Test
{
protected:
    std::string Walk(bool forwards = true)
    {
        std::string visited;
        for (Member* member : forwards ? list->Forwards() : list->Backwards()) {
            visited += member->name;
            if (member->react)
                member->react();
        }
        return visited;
    }

    void SetUp() override
    {
        for (Member* member : {&a, &b, &c, &d})
            list->Add(member);
    }

    // Held by pointer so that a reaction can end the list during a walk.
    std::unique_ptr<ChangingList<Member*>> list = std::make_unique<ChangingList<Member*>>();
    Member a{'a', {}}, b{'b', {}}, c{'c', {}}, d{'d', {}}, e{'e', {}};
};

TEST_F(Walks, VisitEachMemberOnceInTheOrderOfTheirComing)
{
    EXPECT_FALSE(list->Add(&b));
    EXPECT_EQ(Walk(), "abcd");
    EXPECT_EQ(Walk(false), "dcba");
    EXPECT_TRUE(list->Remove(&b));
    EXPECT_FALSE(list->Remove(&b));
    list->Add(&b);
    EXPECT_EQ(Walk(), "acdb");
    EXPECT_EQ(list->Members(), (std::vector<Member*>{&a, &c, &d, &b}));
}

TEST_F(Walks, SkipWhoHasLeftAndNobodyElse)
{
    b.react = [this] {
        for (Member* gone : {&a, &b, &d})
            list->Remove(gone);
    };
    EXPECT_EQ(Walk(), "abc");
    EXPECT_EQ(Walk(), "c");
    EXPECT_EQ(list->Size(), 1u);
}

TEST_F(Walks, LeaveWhoComesMeanwhileToTheNext)
{
    // Leaving and coming back makes b a newcomer at the end, so this walk does not meet it twice.
    b.react = [this] {
        list->Remove(&b);
        list->Add(&b);
        list->Add(&e);
    };
    EXPECT_EQ(Walk(), "abcd");
    b.react = {};
    EXPECT_EQ(Walk(), "acdbe");
}

// The inner walk sees all four, and c removes itself and a at its turn. The outer walk stands at b
// and goes on with d, as c has left.
TEST_F(Walks, BearAnotherWalkInside)
{
    std::string inner;
    b.react = [&] {
        b.react = {};
        c.react = [this] { list->Remove(&c), list->Remove(&a); };
        inner = Walk();
    };
    EXPECT_EQ(Walk(), "abd");
    EXPECT_EQ(inner, "abcd");
}

TEST_F(Walks, EndWithTheirList)
{
    b.react = [this] {
        b.react = [this] { list.reset(); };
        EXPECT_EQ(Walk(), "ab");
    };
    EXPECT_EQ(Walk(), "ab");
}

// Long lists have an index, which must follow every change.
TEST(LongList, KeepsItsOrderWhileMembersComeAndGo)
{
    std::vector<int> numbers(1000);
    std::vector<int*> expected;
    ChangingList<int*> list;
    for (int& number : numbers)
        list.Add(&number);
    for (int* number : list.Forwards()) {
        const size_t i = number - numbers.data();
        // Only multiples of 3 stay; the others leave while the walk stands on them.
        if (i % 3) {
            EXPECT_TRUE(list.Remove(number));
        } else {
            expected.push_back(number);
        }
    }
    EXPECT_EQ(list.Members(), expected);
    for (int* number : {&numbers[1], &numbers[0], &numbers[2]}) {
        EXPECT_EQ(list.Has(number), number == &numbers[0]);
        if (list.Add(number))
            expected.push_back(number);
    }
    EXPECT_EQ(list.Members(), expected);
    for (int* number : expected)
        EXPECT_TRUE(list.Remove(number));
    EXPECT_TRUE(list.IsEmpty());
}

struct Link {
    char name;
    Link* next;
};

TEST(ChainPlaces, MoveOnWhenTheirItemLeaves)
{
    Link d{'d', nullptr}, c{'c', &d}, b{'b', &c}, a{'a', &b};
    ChangingChain<Link> chain;
    const auto leave = [&](Link& link, Link& previous) {
        // The chain has to hear of it while link.next is still set, since places on this item go
        // on from there.
        chain.Leaves(&link);
        previous.next = link.next;
        link.next = nullptr;
    };
    std::deque<ChangingChain<Link>::Place> places;
    places.emplace_back(chain, &b);
    places.emplace_back(chain, &c);
    leave(b, a);
    EXPECT_EQ(places[0].Get(), nullptr);
    leave(c, a);
    EXPECT_EQ(places[0].Advance(), &d);
    EXPECT_EQ(places[0].Get(), &d);
    places.pop_front();
    leave(d, a);
    EXPECT_EQ(places[0].Advance(), nullptr);
}

} // namespace
