#include "common/SearchTable.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

TEST(SearchTable, FindsTheFirstOneAndReadsTheListOnceForManySearches)
{
    constexpr int COUNT = 1000;
    std::vector<std::optional<std::string>> list(COUNT);
    for (int i = 1; i < COUNT; ++i) // the first one has no value
        list[i] = std::to_string(i / 2);
    SearchTable table;
    int reads = 0;
    const auto find = [&](unsigned change, const std::string& value) {
        return table.Find({change}, COUNT, value, [&](int place) {
            ++reads;
            return list[place];
        });
    };
    for (int i = 1; i < COUNT / 2; ++i)
        EXPECT_EQ(find(1, std::to_string(i)), 2 * i);
    EXPECT_EQ(find(1, ""), COUNT);
    EXPECT_LT(reads, 3 * COUNT);

    list[2] = "new";
    EXPECT_EQ(find(2, "new"), 2);
    EXPECT_EQ(find(2, "1"), 3);
}
