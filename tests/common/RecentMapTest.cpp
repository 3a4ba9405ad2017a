/*
 * Fills a map that has two places and checks that both Add and Find count as use when one must go.
 */
#include "common/RecentMap.h"

#include <gtest/gtest.h>
#include <string>

TEST(RecentMap, GivesUpWhatWasUsedLongestAgo)
{
    RecentMap<std::string, int> map(2);
    map.Add("a", 1);
    map.Add("b", 2);
    ASSERT_TRUE(map.Find("a"));
    map.Add("a", 3); // takes no further place
    EXPECT_EQ(*map.Find("b"), 2);
    // "b" was found after "a" was last added, so "a" has to make room.
    map.Add("c", 4);
    EXPECT_FALSE(map.Find("a"));
    EXPECT_EQ(*map.Find("b"), 2);
    EXPECT_EQ(*map.Find("c"), 4);
}
