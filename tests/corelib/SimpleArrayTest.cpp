/*
 * Checks the integer array of the core library: copies that share one block of items, places
 * outside the range, resizing and joining. Arrays are built by make and mostly compared as text
 * through shown, while comparing items() tells whether two arrays use the same block. Within a
 * test the steps build on each other, so changing one shifts what later lines expect.
 */
#include "Text.h"

#include <gtest/gtest.h>

using namespace QxCore;

namespace
{

SimpleArray make(std::initializer_list<intptr_t> items)
{
    SimpleArray array;
    for (const intptr_t item : items)
        array.append(item);
    return array;
}

} // namespace

TEST(SimpleArrays, ShareTheirItemsUntilOneChanges)
{
    const SimpleArray first = make({1, 2, 3});
    SimpleArray second = first;
    EXPECT_EQ(second.items(), first.items());
    second.append(4);
    EXPECT_EQ(shown(first), "1 2 3");
    EXPECT_EQ(shown(second), "1 2 3 4");

    // After makeUnique a copy gets a block of its own, yet still compares equal by content.
    second.makeUnique();
    const SimpleArray copy = second;
    EXPECT_NE(copy.items(), second.items());
    EXPECT_TRUE(copy == second);
    EXPECT_FALSE(copy == first);
}

TEST(SimpleArrays, ClampPlaces)
{
    SimpleArray array = make({1, 2, 3});
    array.insert(0, -5);
    array.insert(4, 100);
    EXPECT_EQ(shown(array), "0 1 2 3 4");
    EXPECT_EQ(array.removeAt(10), 4);
    EXPECT_EQ(array.removeAt(-1), 0);
    array.insertGap(1, 2);
    EXPECT_EQ(shown(array), "1 0 0 2 3");
    // A count past the end cuts off the rest and a negative one removes nothing, but in copy below
    // -1 means up to the end.
    array.removeGap(3, 100);
    array.removeGap(2, -1);
    EXPECT_EQ(shown(array), "1 0 0");
    EXPECT_EQ(shown(make({1, 2, 3, 4}).copy(-1, 2)), "1 2");
    EXPECT_EQ(shown(make({1, 2, 3, 4}).copy(2, -1)), "3 4");
    EXPECT_EQ(shown(make({1, 2, 3, 4}).copy(4, 1)), "");
}

TEST(SimpleArrays, ChangeTheirSize)
{
    SimpleArray array = make({1, 2, 3});
    array.setIncrement(0);
    array.setSize(5000);
    EXPECT_EQ(array[4999], 0);
    array.setSize(2);
    array.setSize(4);
    EXPECT_EQ(shown(array), "1 2 0 0");
    array.clear();
    array.setSize(2);
    EXPECT_EQ(shown(array), "0 0");
    array.setSize(0);
    EXPECT_EQ(array.items(), SimpleArray().items());
    EXPECT_EQ(array.removeAt(0), 0);
    array.append(7);
    EXPECT_EQ(array.removeAt(0), 7);
    EXPECT_EQ(array.items(), SimpleArray().items());
}

TEST(SimpleArrays, AreJoined)
{
    SimpleArray array = make({1, 2});
    array += array;
    EXPECT_EQ(shown(array), "1 2 1 2");
    // With false, zeros are left out as well as values already there; with true a zero may enter,
    // but once.
    array.merge(make({0, 3, 2, 3, 0}), false);
    EXPECT_EQ(shown(array), "1 2 1 2 3");
    array.merge(make({0, 0}), true);
    EXPECT_EQ(shown(array), "1 2 1 2 3 0");
    array.remove(2);
    array.remove(9);
    EXPECT_EQ(shown(array), "1 1 2 3 0");
    EXPECT_EQ(array.indexOf(3), 3);
    EXPECT_EQ(array.indexOf(9), -1);

    int sum = 0;
    array.forEach([](int index, intptr_t* item,
                     intptr_t data) { *reinterpret_cast<int*>(data) += index * 10 + int(*item); },
                  reinterpret_cast<intptr_t>(&sum));
    // The zero at index 4 is skipped, or it would add 40.
    EXPECT_EQ(sum, 1 + 11 + 22 + 33);
}

TEST(SimpleArrays, FindIdsWithTheTopBitSet)
{
    SimpleArray ids;
    const unsigned id = 0x80000001;
    ids.append(static_cast<int>(id));
    EXPECT_EQ(ids.indexOf(static_cast<int>(id)), 0);
}
