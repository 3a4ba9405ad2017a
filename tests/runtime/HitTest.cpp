// What scripts learn of the nodes under the mouse.
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "TeruRT.h"

TEST(HitOrder, IsByDistance)
{
    int index[] = {0, 1, 2};
    double key[] = {3, 1, 2};
    sortBy(index, key, 3);
    EXPECT_EQ((std::vector(key, key + 3)), (std::vector<double>{1, 2, 3}));
    EXPECT_EQ((std::vector(index, index + 3)), (std::vector{1, 2, 0}));

    // Keys that are equal or no numbers; each keeps its index.
    constexpr int COUNT = 100000;
    std::vector<int> many(COUNT);
    std::vector<double> keys(COUNT), before;
    std::iota(many.begin(), many.end(), 0);
    for (int i = 0; i < COUNT; ++i)
        keys[i] = i % 1000 ? i * 7919 % 50 : NAN;
    before = keys;
    sortBy(many.data(), keys.data(), COUNT);
    EXPECT_TRUE(std::is_sorted(keys.begin(), keys.end()));
    for (int i = 0; i < COUNT; ++i)
        ASSERT_EQ(keys[i], std::isnan(before[many[i]]) ? INFINITY : before[many[i]]);
}
