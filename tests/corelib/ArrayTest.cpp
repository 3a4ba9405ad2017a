/*
 * Holds Array to its rules: a list with unsigned places, which may have gaps, and whose copies
 * share their elements until one is written. The tests build arrays with list() or by writing
 * through operator[], change them, and compare them as text through shown(), where "-" stands for
 * a place without an element. Where sharing or gaps matter they read through const arrays, because
 * the writable operator[] is the one that may separate or extend an array. One test runs random
 * changes against a std::map as its model.
 */
#include "Text.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <map>
#include <random>

using namespace QxCore;

namespace
{

// An element whose text empties the array that holds it.
class Emptying : public LiveObject
{
public:
    explicit Emptying(Array& array) : LiveObject("Emptying", true), array(array) {}
    void toString(String& text) const override
    {
        // Runs while the array is being turned into text, so the caller's elements go away in the
        // middle of its loop.
        array.setLength(0);
        text = "empty";
    }

private:
    Array& array;
};

} // namespace

TEST(Arrays, GrowWhereTheyAreWritten)
{
    Array array;
    array[5] = 7;
    EXPECT_EQ(shown(array), "- - - - - 7");
    const Array& read = array;
    EXPECT_EQ(read[0].tag(), TYPE_UNDEFINED);
    EXPECT_EQ(read[99].tag(), TYPE_UNDEFINED);
    // The place is beyond the range of a signed int, so places and lengths have to stay unsigned
    // throughout.
    array[4000000000u] = 8;
    EXPECT_EQ(array.length(), 4000000001u);
    EXPECT_EQ(read[4000000000u].getInteger(), 8);
    EXPECT_EQ(read[5].getInteger(), 7);
    EXPECT_FALSE(array.isDefined(3999999999u));
    // The length would be this place plus one, which wraps to 0 in 32 bits. The length must
    // therefore stay as it was.
    array[0xFFFFFFFF] = 9; // has no length behind it
    EXPECT_EQ(array.length(), 4000000001u);
}

TEST(Arrays, ShareTheirElementsUntilOneChanges)
{
    for (const unsigned far : {3u, 500u}) {
        Array first = list({1, 2});
        first[far] = 3;
        Array second = first;
        // Equal addresses show the sharing. The casts pick the reading operator[]; the writing one
        // could separate the two arrays before they are compared.
        EXPECT_EQ(&static_cast<const Array&>(second)[0], &static_cast<const Array&>(first)[0]);
        second[0] = 9;
        EXPECT_EQ(static_cast<const Array&>(first)[0].getInteger(), 1);
        EXPECT_EQ(second.length(), far + 1);
        // After makeUnique even a later copy gets elements of its own: equal in value, but at
        // another address.
        second.makeUnique();
        const Array copy = second;
        EXPECT_NE(&copy[0], &static_cast<const Array&>(second)[0]);
        EXPECT_TRUE(copy == second);
    }
}

// The arguments of a call: only copies may outlive it.
TEST(Arrays, ThatShowABlockGiveCopiesTheirOwnValues)
{
    Array kept, assigned;
    Variant held;
    {
        const Variant block[] = {1, "two"};
        const Array view(block, 2);
        // The view shows the block itself without copying it. Assignment, a Variant and the copy
        // constructor must each take the values over, as the block is gone when they are read
        // below.
        EXPECT_EQ(&view[1], block + 1);
        EXPECT_TRUE(view.isDefined(1) && !view.isDefined(2));
        assigned = view;
        held.setArray(view);
        Array changed(block, 2);
        changed[0] = 5;
        EXPECT_EQ(shown(changed), "5 two");
        EXPECT_EQ(block[0].getInteger(), 1);
        kept = Array(view);
    }
    EXPECT_EQ(shown(kept), "1 two");
    EXPECT_EQ(shown(assigned), "1 two");
    EXPECT_EQ(shown(held.toString()), "[1,two]");

    Array owner;
    owner.setStaticData(new Variant[2]{1, 2}, 2, true);
    const Array copy = owner;
    // The owner lets go of its block, and the copy must still have both values.
    owner.setStaticData(nullptr, 0);
    EXPECT_EQ(shown(copy), "1 2");
    EXPECT_EQ(owner.length(), 0u);
}

TEST(Arrays, ChangeTheirLength)
{
    for (const unsigned far : {20u, 500u}) {
        Array array = list({0});
        array[2] = 2;
        array[far] = 3;
        array.setLength(2);
        EXPECT_EQ(shown(array), "0 -");
        // Growing defines only the new last place, with the value undefined. Places 1 to 3 remain
        // gaps, which is something else.
        array.setLength(5);
        EXPECT_EQ(shown(array), "0 - - - undefined");
        array.setLength(0);
        EXPECT_TRUE(array == Array());
    }
}

TEST(Arrays, OpenAndCloseGaps)
{
    Array array = list({0, 1, 2, 3});
    // Places 2 and 3 move to 5 and 6. Removing four places from 1 on then takes out the 1 and the
    // three gaps.
    array.insertAt(2, 3);
    EXPECT_EQ(shown(array), "0 1 - - - 2 3");
    array.removeAt(1, 4);
    EXPECT_EQ(shown(array), "0 2 3");
    array.deleteAt(1);
    array.deleteAt(9);
    EXPECT_EQ(shown(array), "0 - 3");
    // 1 + 0xFFFFFFFF wraps to 0 in 32 bits, so the count has to be limited to what is left behind
    // place 1.
    array.removeAt(1, 0xFFFFFFFF);
    EXPECT_EQ(shown(array), "0");
    array.removeAt(5, 1);
    array.removeAt(0, 1);
    EXPECT_TRUE(array == Array());

    array = list({0, 1, 2});
    array.insertAt(1, 100);
    EXPECT_EQ(array.length(), 103u);
    EXPECT_EQ(array[101].getInteger(), 1);
    EXPECT_EQ(array[102].getInteger(), 2);
    // The 2 stands at 102 and would move past the greatest place, while the length stops at
    // 0xFFFFFFFF. The 1 at 101 lies before the gap and stays.
    array.insertAt(102, 0xFFFFFFFF); // the last one falls off
    EXPECT_EQ(array.length(), 0xFFFFFFFF);
    EXPECT_EQ(array[101].getInteger(), 1);
    array.removeAt(1, 100);
    EXPECT_EQ(array.length(), 0xFFFFFFFF - 100);
    EXPECT_EQ(array[1].getInteger(), 1);

    // What lies behind the last element counts, too.
    Array sparse = list({0});
    sparse[5] = 5;
    sparse[200] = 0;
    // Deleting empties a place but keeps the length of 201; removing ten places brings it to 191.
    sparse.deleteAt(200);
    sparse.removeAt(150, 10);
    EXPECT_EQ(sparse.length(), 191u);
}

// However elements lie in memory, an array is a map from places to values.
TEST(Arrays, KeepEachElementAtItsPlaceThroughAnyChange)
{
    // The fixed seed lets a failing sequence come back in the next run.
    std::mt19937 random(7);
    for (int round = 0; round < 300; ++round) {
        Array array;
        std::map<unsigned, int> expected;
        unsigned length = 0;
        for (int step = 0; step < 60; ++step) {
            // Three of four places lie below 30, so that changes meet often; the others reach up
            // to 1999.
            const unsigned index = random() % (random() % 4 ? 30 : 2000), count = random() % 300;
            std::map<unsigned, int> moved;
            switch (random() % 6) {
            // Four of the six values end up here. The continue belongs to the step loop and skips
            // the exchange of expected for moved, which is empty in this case.
            default:
                array[index] = step;
                expected[index] = step;
                length = std::max(length, index + 1);
                continue;
            case 1:
                array.insertAt(index, count);
                // An insertion into an empty array does nothing. In any other array it adds to the
                // length even behind the end: with length 6, inserting 3 at 10 gives 9.
                if (!length)
                    continue;
                for (const auto& [place, value] : expected)
                    moved[place < index ? place : place + count] = value;
                length += count;
                break;
            case 2: {
                array.removeAt(index, count);
                // With length 20, removing 10 places at 15 ends at 20, so only 5 go.
                const unsigned end = std::min(index + count, length);
                if (index >= length)
                    continue;
                for (const auto& [place, value] : expected) {
                    if (place < index || place >= end)
                        moved[place < index ? place : place - (end - index)] = value;
                }
                length -= end - index;
                break;
            }
            }
            expected = moved;
        }
        ASSERT_EQ(array.length(), length);
        const Array copy = array;
        for (unsigned i = 0; i < length; ++i) {
            ASSERT_EQ(copy.isDefined(i), expected.count(i) > 0) << i;
            // A gap reads as 0. The model is asked with count first, since expected[i] alone would
            // add the missing place to it.
            ASSERT_EQ(copy[i].getInteger(), expected.count(i) ? expected[i] : 0) << i;
        }
    }
}

TEST(Arrays, MayBeInEachOtherToAnyDepth)
{
    Array deep, same;
    // The two are built apart, so the comparison cannot stop at shared elements and has to go down
    // all 100,000 levels. Recursion could use up the stack there, as it could when the arrays are
    // destroyed.
    for (int i = 0; i < 100000; ++i)
        for (Array* array : {&deep, &same})
            *array = list({*array});
    EXPECT_TRUE(deep == same);
    deep[1] = 1;
    EXPECT_FALSE(deep == same);
}

TEST(Arrays, AreEqualElementByElement)
{
    Array a = list({1, "x"}), b = list({1, "x"});
    EXPECT_TRUE(a == b);
    b.deleteAt(0);
    EXPECT_FALSE(a == b);
    a.deleteAt(0);
    EXPECT_TRUE(a == b);
    // Going through the gap place by place would take four billion steps, yet a single element in
    // it, as at 70, must be noticed.
    a[4000000000u] = b[4000000000u] = 1;
    EXPECT_TRUE(a == b);
    b[70] = 1;
    EXPECT_FALSE(a == b);
}

TEST(Arrays, HaveATextThatEnds)
{
    String text;
    list({1, Variant(), 3}).toString(text);
    EXPECT_EQ(shown(text), "1,,3");
    Array longOne;
    longOne.setLength(1001);
    longOne.toString(text);
    EXPECT_EQ(shown(text), "[too many elements]");

    Array changing = list({1});
    auto* const emptying = new Emptying(changing);
    changing[1] = Variant(emptying, 0);
    changing[2] = 3;
    // Gives up the test's own hold; from here on the object lives through the Variants that refer
    // to it.
    emptying->release();
    // Keeps the elements, so that the array can be filled again after its own text has emptied it.
    const Array whole = changing;
    changing.toString(text);
    EXPECT_EQ(shown(text), "1,empty,3");
    EXPECT_EQ(changing.length(), 0u);
    changing = whole;
    EXPECT_EQ(shown(static_cast<const Array&>(changing)[1].toString()), "empty");

    // A live array can hold itself.
    auto* const live = new LiveArray("List", 0, false);
    Variant value(live, 0);
    live->putByIndex(0, 1, nullptr);
    live->putByIndex(1, value, nullptr);
    value.getArray()->toString(text);
    EXPECT_EQ(shown(text), "1,[this]");
    // The list holds a reference to itself, and emptying it breaks that circle so that it can be
    // freed.
    live->putLength(0);
    live->release();

    Variant deep;
    for (int i = 0; i < 1000; ++i)
        deep = Variant(list({deep}));
    // Each level adds two brackets, so the full text would have at least 2000 characters; the
    // depth must be limited.
    EXPECT_LT(deep.toString().length(), 1000);
}

TEST(Arrays, ReadTheirElementsFromATextAndAddThem)
{
    Array array = list({1});
    EXPECT_TRUE(array.parse(" 2, \"three\", [4, 5] ", LANGUAGE_SCRIPT));
    EXPECT_EQ(shown(array), "1 2 three [4,5]");
    EXPECT_FALSE(array.parse("", LANGUAGE_SCRIPT));
    String nested;
    // Only opening brackets, 200,000 deep: parse has to refuse them rather than follow them down.
    nested.setup('[', 200000);
    EXPECT_FALSE(array.parse(nested, LANGUAGE_SCRIPT));
}
