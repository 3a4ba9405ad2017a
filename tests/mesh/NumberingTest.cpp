/*
 * Compares e3Number with a plain numbering made by a map, over lists of points, corners and words
 * and for several numbers of workers. A record is numbered by the first appearance of its bits, so
 * the result must not depend on how the work is divided. A last test shows that bits count, and
 * not the values of floats.
 */
#include "common/Random15.h"
#include "GCore.h"

#include <array>
#include <gmock/gmock.h>
#include <map>

namespace
{

// The numbers that a search through all earlier elements gives.
template<class Record> std::vector<uint32_t> PlainNumbers(const std::vector<Record>& records)
{
    using WORDS = std::array<uint32_t, sizeof(Record) / sizeof(uint32_t)>;
    std::map<WORDS, uint32_t> known;
    std::vector<uint32_t> numbers;
    // The size is taken before the record goes in, so a new one gets the next free number and a
    // known one keeps its own: a, b, a gives 0, 1, 0.
    for (const Record& record : records)
        numbers.push_back(known.emplace(std::bit_cast<WORDS>(record), known.size()).first->second);
    return numbers;
}

template<class Record> void ExpectPlainNumbers(const std::vector<Record>& records)
{
    const std::vector<uint32_t> expected = PlainNumbers(records);
    for (const uint32_t workers : {1, 2, 5, 8}) {
        e3SetWorkerCount(workers);
        const e3_NUMBERING numbering = e3Number(records.data(), uint32_t(records.size()));
        ASSERT_TRUE(std::ranges::equal(numbering.numbers, expected)) << workers;
        // The way back: the record that a number names as its first must have that number.
        for (uint32_t number = 0; number < numbering.firsts.size(); ++number)
            ASSERT_EQ(numbering.numbers[numbering.firsts[number]], number);
    }
    e3SetWorkerCount(0);
}

TEST(Numbering, FollowsTheFirstAppearanceWhateverTheNumberOfWorkers)
{
    Random15 random;
    std::vector<POINT3D> points;
    std::vector<POINT2D> corners;
    std::vector<uint32_t> words;
    // Corners come again 300 records later: i = 0 and i = 300 both give (0, 0).
    for (int i = 0; i < 200'000; ++i) {
        points.emplace_back(random() % 50, random() % 50, random() % 50 * 0.01f);
        corners.emplace_back(i % 300, i / 600);
        words.push_back(random());
    }
    ExpectPlainNumbers(points);
    ExpectPlainNumbers(corners);
    ExpectPlainNumbers(words);
    ExpectPlainNumbers(std::vector<POINT3D>());
}

TEST(Numbering, TellsZerosOfDifferentSignApart)
{
    const POINT3D points[] = {{0, 0, 0}, {0, -0.f, 0}, {0, 0, 0}};
    EXPECT_THAT(e3Number(points, 3).numbers, testing::ElementsAre(0, 1, 0));
}

} // namespace
