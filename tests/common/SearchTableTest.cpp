/*
 * Checks that SearchTable finds the first place of a value in a list it reads only through a
 * callback. The fixture owns the list, counts the reads and raises a change number with each edit,
 * which tells the table that what it has read may be outdated. A search without a match returns
 * the length of the list.
 */
#include "common/SearchTable.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace
{

// A list of which every value but the first, which is none, stands there twice.
class SearchedList : public testing::Test
{
protected:
    SearchedList()
    {
        // From "1" on, a value v stands at places 2 * v and 2 * v + 1: "1" at 2 and 3, "499" at
        // 998 and 999.
        for (int i = 1; i < COUNT; ++i)
            list[i] = std::to_string(i / 2);
    }
    int Find(const std::string& value)
    {
        return table.Find({}, changes, COUNT, value, [&](int place) {
            ++reads;
            return list[place];
        });
    }
    void Change(int place, const std::string& value)
    {
        list[place] = value;
        ++changes;
    }

    static constexpr int COUNT = 1000;
    std::vector<std::optional<std::string>> list{COUNT};
    unsigned changes = 1;
    SearchTable table;
    int reads = 0;
};

} // namespace

TEST_F(SearchedList, IsReadOnceForManySearches)
{
    for (int i = 1; i < COUNT / 2; ++i)
        EXPECT_EQ(Find(std::to_string(i)), 2 * i);
    EXPECT_EQ(Find(""), COUNT);
    // Scanning the list anew for each of the 499 values would take about 250,000 reads.
    EXPECT_LT(reads, 3 * COUNT);

    Change(2, "new");
    EXPECT_EQ(Find("new"), 2);
    EXPECT_EQ(Find("1"), 3);
}

TEST_F(SearchedList, IsReadOnceWhileItIsRenamedOneByOne)
{
    for (int i = 1; i < COUNT / 2; ++i)
        for (const int place : {2 * i, 2 * i + 1}) {
            ASSERT_EQ(Find(std::to_string(i)), place);
            Change(place, "new");
        }
    EXPECT_LT(reads, 10 * COUNT);
}

TEST_F(SearchedList, FindsTheFirstOneAfterAnyChange)
{
    for (int step = 0; step < 20000; ++step) {
        const std::string wanted = std::to_string(step * 7919 % 50);
        // The plain search is the model. The empty first entry equals no string, and without a
        // match the distance to end() is COUNT, as with Find.
        const auto first = std::find(list.begin(), list.end(), wanted);
        const int found = Find(wanted);
        ASSERT_EQ(found, first - list.begin()) << step;
        // Often changes the very place just found, so that a later search has to move on to the
        // next match.
        if (step % 3)
            Change(step % 5 && found < COUNT ? found : step * 31 % COUNT,
                   std::to_string(step * 104729 % 50));
        if (step % 11 == 0)
            Change(step * 17 % COUNT, std::to_string(step % 50));
    }
}
