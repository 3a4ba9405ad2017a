/*
 * Checks the containers and memory functions of the foundation. The lists hold pointers, mostly
 * into one static array whose elements equal their indexes, so contents can be compared as plain
 * numbers. Expected failures are caught in an ErrorLog, which has to exist before the calls that
 * report. The memory tests look at sizes, alignment, contents and what happens when a request
 * cannot be met.
 */
#include "ErrorLog.h"
#include "GCore.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

int values[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};

int CompareInts(void* item, void* key, e3_WORD)
{
    return *static_cast<int*>(item) - *static_cast<int*>(key);
}

std::vector<int> Content(e3_COLLECTION* list)
{
    std::vector<int> content;
    for (int i = 0; i < list->count; ++i)
        content.push_back(*static_cast<int*>(list->At(i)));
    return content;
}

} // namespace

TEST(Collection, KeepsItsItemsInOrder)
{
    const e3_PTR<e3_COLLECTION> list(e3_COLLECTION::Create(2, 2));
    // Each insert returns its index: 1, 3 and 5 go to 0, 1 and 2. The third exceeds the initial
    // size of 2, so the list must grow.
    for (int i : {1, 3, 5})
        EXPECT_EQ(list->Insert(&values[i]), i / 2);
    list->AtInsert(1, &values[2]);
    list->Swap(0, 3);
    EXPECT_THAT(Content(list.get()), ElementsAre(5, 2, 3, 1));
    EXPECT_TRUE(list->DeleteItem(&values[2]));
    EXPECT_FALSE(list->DeleteItem(&values[9]));
    EXPECT_THAT(Content(list.get()), ElementsAre(5, 3, 1));
}

TEST(Collection, MayBeFilledBehindAndEmptiedInFront)
{
    // A vector repeats each step for comparison. At 8 items a run of 2 to 5 is taken out from
    // index 0, 1 or 2, at most up to index 6, so something remains behind it. With delta 0 the
    // list cannot grow and has to reuse the room set free.
    for (const int delta : {0, 4}) {
        const e3_PTR<e3_COLLECTION> list(e3_COLLECTION::Create(8, delta));
        std::vector<int> expected;
        for (int i = 0; i < 1000; ++i) {
            expected.push_back(i % 10);
            ASSERT_EQ(list->Insert(&values[i % 10]), int(expected.size()) - 1);
            if (expected.size() == 8) {
                const int first = i % 3, number = 2 + i % 4;
                list->DeleteRange(first, number);
                expected.erase(expected.begin() + first, expected.begin() + first + number);
            }
            ASSERT_EQ(Content(list.get()), expected);
        }
    }
}

TEST(Collection, ReportsWhatItCannotDo)
{
    const ErrorLog log;
    const e3_PTR<e3_COLLECTION> list(e3_COLLECTION::Create(2, 0));
    list->Insert(&values[0]);
    list->Insert(&values[1]);
    EXPECT_EQ(list->At(-1), nullptr);
    EXPECT_EQ(list->At(2), nullptr);
    // Growth by 0 keeps the list at its 2 places: the insert is refused and the count stays.
    EXPECT_FALSE(list->AtInsert(2, &values[2]));
    EXPECT_EQ(list->count, 2);
    EXPECT_THAT(log.texts, ElementsAre("Invalid index[-1] in access to collection",
                                       "Invalid index[2] in access to collection",
                                       "To many items[2] in collection"));
}

TEST(Collection, FreesItsItemsWhenItOwnsThem)
{
    // Static, so that the lambda can use it without a capture, and therefore cleared in case the
    // test runs again in the same process.
    static std::vector<int> freed;
    freed.clear();
    {
        const e3_PTR<e3_COLLECTION> list(e3_COLLECTION::Create(4, 4));
        list->freeItem = [](void* item) { freed.push_back(*static_cast<int*>(item)); };
        for (int i = 0; i < 4; ++i)
            list->Insert(&values[i]);
        // This hands item 1 to freeItem, while AtDelete takes out item 0 without freeing it. The
        // end of the list frees the remaining 2 and 3.
        list->AtFree(1);
        list->AtDelete(0);
        EXPECT_THAT(freed, ElementsAre(1));
    }
    EXPECT_THAT(freed, ElementsAre(1, 2, 3));
}

TEST(SortedCollection, InsertsInFrontOfEqualItems)
{
    const e3_PTR<e3_SORTEDCOLLECTION> list(e3_SORTEDCOLLECTION::Create(CompareInts, 0, 0));
    int position = 9;
    EXPECT_FALSE(list->Search(&values[3], position));
    EXPECT_EQ(position, 0);
    for (int i : {5, 3, 1})
        list->Insert(&values[i]);
    // Equal in value but at another address, so the two threes can be told apart. Refused at first
    // with -1, it goes in front of its equal once duplicates are allowed; EnableDuplicates returns
    // the former setting.
    int three = 3;
    EXPECT_EQ(list->Insert(&three), -1);
    EXPECT_FALSE(list->EnableDuplicates(true));
    EXPECT_EQ(list->Insert(&three), 1);
    EXPECT_THAT(Content(list.get()), ElementsAre(1, 3, 3, 5));
    EXPECT_TRUE(list->Search(&values[3], position));
    EXPECT_EQ(position, 1);
    EXPECT_EQ(list->At(1), &three);
}

TEST(Stack, GivesBackWhatCameLast)
{
    const e3_PTR<e3_STACK> stack(e3_STACK::Create(8));
    // The stack has to copy the bytes, since i is a new variable on each turn.
    for (int i : {1, 2, 3})
        stack->Push(&i, sizeof i);
    EXPECT_EQ(stack->GetSize(), 12);
    for (int expected : {3, 2, 1}) {
        int value = 0;
        EXPECT_TRUE(stack->Pop(&value, sizeof value));
        EXPECT_EQ(value, expected);
    }
    int untouched = 7;
    EXPECT_TRUE(stack->IsEmpty());
    EXPECT_FALSE(stack->Pop(&untouched, sizeof untouched));
    EXPECT_EQ(untouched, 7);
}

TEST(InfoList, HasOneValueForEachKey)
{
    const e3_PTR<e3_INFO_LIST> list(e3_INFO_LIST::Create());
    EXPECT_TRUE(list->SetInfoA("Author", "A"));
    EXPECT_TRUE(list->_SetInfo(L"Title", L"T", 0));
    // The key exists already in other letter case, so this returns false and replaces the value,
    // while the key keeps its first spelling.
    EXPECT_FALSE(list->SetInfoW(L"AUTHOR", L"B"));
    ASSERT_EQ(list->entries->count, 2);
    const auto* const author = static_cast<e3_INFO*>(list->entries->At(1));
    EXPECT_STREQ(author->key, L"Author");
    EXPECT_STREQ(author->value, L"B");
}

TEST(Memory, KnowsTheSizesOfItsBlocks)
{
    void* const block = e3_MEM_Alloc(100, true);
    EXPECT_EQ(e3_MEM_Size(block), 100u);
    static_cast<char*>(block)[99] = 'x';
    void* const larger = e3_MEM_Resize(block, 300);
    EXPECT_EQ(e3_MEM_Size(larger), 300u);
    EXPECT_EQ(static_cast<char*>(larger)[99], 'x');
    e3_MEM_Free(larger);
    EXPECT_EQ(e3_MEM_Size(larger), 0u);
}

TEST(Memory, LeavesTheOldBlockWhenThereIsNoMore)
{
    const ErrorLog log;
    void* const block = e3_MEM_Alloc(16, true);
    // On success the old block is gone and the new one is freed; on failure the old one stays
    // valid and is still the caller's to free.
    if (void* const huge = e3_MEM_Resize(block, 0xFFFFFFFF)) // a large machine may have it
        e3_MEM_Free(huge);
    else {
        EXPECT_EQ(e3_MEM_Size(block), 16u);
        EXPECT_EQ(log.texts.size(), 1u);
        e3_MEM_Free(block);
    }
}

TEST(Memory, OfLargeArraysStartsAtAHugePage)
{
    constexpr size_t HUGEPAGE = 2 << 20;
    e3_LARGEARRAY<double> array;
    // 300000 doubles take 2400000 bytes, more than the 2097152 of a huge page, so the contents
    // must survive the change of memory.
    for (int i = 0; i < 300000; ++i) // through both kinds of memory
        array.push_back(i);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(array.data()) % HUGEPAGE, 0u);
    array.resize(500000);
    EXPECT_EQ(array[299999], 299999);
    EXPECT_EQ(e3AllocLarge(SIZE_MAX), nullptr);

    const e3_PTR<e3_MEM> arena(e3_MEM::Create());
    EXPECT_EQ(reinterpret_cast<uintptr_t>(arena->GetMem(3 << 20)) % HUGEPAGE, 0u);
}

TEST(Memory, IsZeroedToItsEndAndNoFurther)
{
    for (const size_t size : {size_t(5), size_t(2) << 20, (size_t(5) << 20) + 3}) {
        // The extra byte at the end shows a write past the size.
        std::vector<char> memory(size + 1, 'x');
        e3Zero(memory.data(), size);
        EXPECT_EQ(std::ranges::count(memory, 0), ptrdiff_t(size));
        EXPECT_EQ(memory.back(), 'x');
    }
}

TEST(Arena, AlignsPiecesAndTakesAnySize)
{
    const e3_PTR<TMemoryManager> arena(new TMemoryManager(false, 64));
    // 5000 bytes exceed the block size of 64, and sizes that are no multiple of 16 make padding
    // necessary. It is not counted: 1 + 40 + 40 + 3 + 5000 + 7 = 5091.
    for (const uint32_t size : {1u, 40u, 40u, 3u, 5000u, 7u}) {
        auto* const piece = static_cast<char*>(arena->GetMem(size));
        ASSERT_NE(piece, nullptr);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(piece) % 16, 0u);
        memset(piece, 0xAB, size);
    }
    EXPECT_EQ(arena->GetPos(), 5091u) << "counts the bytes that were asked for";
    EXPECT_EQ(arena->GetMem(0), nullptr);
    const auto* const zeroed = static_cast<char*>(arena->GetMemZ(20));
    EXPECT_EQ(std::count(zeroed, zeroed + 20, 0), 20);
    EXPECT_STREQ(arena->NewStrW(std::wstring(100, 'x').c_str()), std::wstring(100, 'x').c_str());
    EXPECT_EQ(arena->NewStrA(""), nullptr);
    // Ends the life of the pieces given out so far; the arena itself can be used again.
    arena->ReleaseMem();
    EXPECT_EQ(arena->GetPos(), 0u);
    EXPECT_NE(arena->GetMem(10), nullptr);
}
