/*
 * Checks the tables that map integers and names to values, and the geometry of points and
 * rectangles. The keys helpers write down a table's keys in listing order, because that order is
 * itself part of the expected behaviour: it follows from the buckets, from newer entries going in
 * front and from resizing. Other tests fill tables with many entries and then thin them out by
 * value or by a callback, so the expected counts depend on the steps before.
 */
#include "Text.h"

#include <gtest/gtest.h>

using namespace QxCore;

namespace
{

std::string keys(const SparseArray& table)
{
    SimpleArray found;
    table.getKeys(found);
    return shown(found);
}

std::string keys(const HashTable& table)
{
    TSimpleArray<const String> found;
    table.getKeys(found);
    std::string out;
    for (int i = 0; i < found.size(); ++i) {
        out += i ? " " : "";
        out += shown(*found[i]);
    }
    return out;
}

} // namespace

// Scripts see this order.
TEST(SparseArrays, ListTheirBucketsNewestFirst)
{
    SparseArray table;
    EXPECT_EQ(table.find(5), 0);
    EXPECT_EQ(table.remove(5), 0);
    table.set(0, 100);
    table.set(16, 116);
    // Both keys fall into the first of 16 buckets, where the newer one goes in front.
    EXPECT_EQ(keys(table), "16 0");
    for (int key = 1; key <= 8; ++key)
        table.set(key, key + 100);
    EXPECT_EQ(keys(table), "0 1 2 3 4 5 6 7 8 16"); // the tenth one doubled the buckets
    // The key -1 lands in the last bucket and is therefore listed last.
    table.set(-1, 7);
    EXPECT_EQ(keys(table), "0 1 2 3 4 5 6 7 8 16 -1");

    // Below a load of 30 % they are halved again: once at 9 entries, once at 4.
    for (int key = 1; key <= 6; ++key)
        EXPECT_EQ(table.remove(key), key + 100);
    EXPECT_EQ(keys(table), "16 0 7 8 -1");
    table.remove(7);
    // Four entries left in 16 buckets are 25 %, so 8 remain. The old buckets are emptied in order
    // and each entry goes in front: 16, 0 and 8 are moved in turn and listed as 8 0 16.
    EXPECT_EQ(keys(table), "8 0 16 -1");
}

TEST(SparseArrays, MapIntsToValues)
{
    SparseArray table;
    for (int i = 0; i < 1000; ++i)
        table.set(i * 7919, i);
    // Replaces the value 1, so the count stays at 1000 and the value 5 now belongs to the keys
    // 7919 and 5 * 7919.
    table.set(7919, 5);
    EXPECT_EQ(table.count(), 1000);
    EXPECT_TRUE(table.hasKey(0) && !table.hasKey(1));
    EXPECT_EQ(table.find(7919 * 999), 999);
    EXPECT_EQ(table.findKey(999), 7919 * 999);
    EXPECT_EQ(table.findKey(1000), -1);

    SparseArray copy = table;
    copy = copy;
    EXPECT_EQ(copy.count(), 1000);
    copy.removeData(5); // two keys hold it
    EXPECT_EQ(copy.count(), 998);
    SimpleArray values;
    copy.getData(values);
    EXPECT_EQ(values.size(), 997); // each once, without 0

    // The callback may change a value through its pointer, and its result decides whether the
    // entry stays: here key 0 alone survives, with the value 1.
    copy.forEach([](int key, intptr_t* value, intptr_t) { return *value = 1, key == 0; }, 0);
    EXPECT_EQ(keys(copy), "0");
    EXPECT_EQ(copy.find(0), 1);
    // Joining overwrites keys that exist already, so key 0 gets back its 0.
    copy += table;
    EXPECT_EQ(copy.find(0), 0);
}

TEST(SparseArrays, AreEqualInTheSameOrder)
{
    SparseArray a, b;
    a.set(0, 1);
    a.set(16, 2);
    b.set(16, 2);
    b.set(0, 1);
    // Keys 0 and 16 share a bucket, and filling it in the other order makes tables of equal
    // content unequal.
    EXPECT_FALSE(a == b);
    b.erase();
    b.set(0, 1);
    b.set(16, 2);
    EXPECT_TRUE(a == b);
    b.set(16, 3);
    EXPECT_FALSE(a == b);
}

TEST(HashTables, MindLetterCaseOrNot)
{
    HashTable table;
    EXPECT_EQ(table.find("name", true), 0);
    // The last argument tells whether letter case is ignored; set returns the key as it is now
    // stored.
    EXPECT_EQ(shown(table.set("name", 1, false)), "name");
    EXPECT_EQ(table.find("Name", false), 0);
    EXPECT_EQ(table.find("NAME", true), 1);
    EXPECT_EQ(shown(table.set("Name", 2, true)), "Name"); // takes the new spelling
    EXPECT_EQ(table.count(), 1);
    EXPECT_FALSE(table.hasKey("name", false));
    // Minding the case, this finds no "name" and adds a second entry beside "Name".
    table.set("name", 3, false);
    EXPECT_EQ(keys(table), "name Name");
    EXPECT_EQ(shown(*table.findKey(2)), "Name");
    EXPECT_EQ(table.findKey(9), nullptr);
    // Both spellings match, and the newer entry in front is the one removed.
    EXPECT_EQ(table.remove("NAME", true), 3);
    EXPECT_EQ(table.remove("name", false), 0);
    EXPECT_EQ(table.remove("Name", false), 2);
    EXPECT_EQ(table.count(), 0);
    table.set(text(u"\u00C9t\u00E9"), 4, false);
    EXPECT_EQ(table.find(text(u"\u00E9T\u00C9"), true), 4);
}

// The order goes by the first five characters, the speed by all of them.
TEST(HashTables, KeepNamesThatDifferAtTheirEnd)
{
    HashTable table;
    String name;
    // The names agree in their first five characters, "item0". If these alone chose the bucket,
    // one chain would hold all 20000, and filling it would take some 200 million comparisons.
    for (int i = 0; i < 20000; ++i)
        table.set(name.print("item%08d", i), i + 1, false);
    for (int i = 0; i < 20000; i += 999)
        EXPECT_EQ(table.find(name.print("ITEM%08d", i), true), i + 1);
    HashTable copy(table);
    EXPECT_EQ(copy.count(), 20000);
    // Keeps the values 1, 2 and 3; removing the value 2 then leaves two entries.
    copy.forEach([](const String&, intptr_t* value, intptr_t last) { return *value < last; }, 4);
    EXPECT_EQ(copy.count(), 3);
    copy.removeData(2);
    EXPECT_EQ(copy.count(), 2);
    EXPECT_FALSE(copy == table);
    // Adding a table to itself must not lose or change entries while it is being read.
    copy += copy;
    EXPECT_EQ(copy.find("item00000002", false), 3);

    HashTable order;
    for (const char* key : {"item1", "item2", "a", "item12", "item11"})
        order.set(key, 1, false);
    // The three names beginning with "item1" stay together, newest first.
    EXPECT_EQ(keys(order), "item2 a item11 item12 item1");
}

TEST(HashTables, OfOwnedValuesDeleteThemOnRequest)
{
    struct Counted : Root {
        explicit Counted(int& alive) : alive(alive) { ++alive; }
        ~Counted() override { --alive; }
        int& alive;
    };
    int alive = 0;
    THashTable<Counted> names;
    TSparseArray<Counted> ids;
    names.set("a", new Counted(alive), false);
    ids.set(1, new Counted(alive));
    // Passed to forEach, destroy deletes each value and also lets its entry go, so the lookup
    // below finds nothing.
    names.forEach(THashTable<Counted>::destroy, 0);
    ids.forEach(TSparseArray<Counted>::destroy, 0);
    EXPECT_EQ(alive, 0);
    EXPECT_EQ(names.find("a", false), nullptr);
}

TEST(Rectangles, AreOrderedByTheFirstCornerThatDiffers)
{
    // The sign is 1 when the argument is the greater one. The second coordinate decides first: (1,
    // 3) against (2, 2) gives -1, although 1 is less than 2.
    EXPECT_EQ(Point(1, 1).cmp(Point(2, 2)), 1);
    EXPECT_EQ(Point(2, 2).cmp(Point(1, 1)), -1);
    EXPECT_EQ(Point(1, 3).cmp(Point(2, 2)), -1);
    EXPECT_EQ(Point(1, 3).cmp(Point(1, 3)), 0);
    const Rect rect(1, 2, 3, 4);
    EXPECT_EQ(rect.cmp(rect), 0);
    EXPECT_EQ(rect.cmp(Rect(2, 3, 0, 0)), 1);
    EXPECT_EQ(rect.cmp(Rect(1, 2, 4, 5)), 1);
    EXPECT_EQ(rect.cmp(Rect(1, 2, 4, 3)), -1);
}

TEST(Rectangles, MoveAndCombine)
{
    Rect rect(Point(1, 2), Point(3, 4));
    rect.moveTo(10, 20);
    EXPECT_EQ(rect, Rect(10, 20, 12, 22));
    // Near 1e17 neighbouring doubles are 16 apart, so moving by a difference would lose the 0.1.
    // The size has to be taken first and added to the new corner.
    Rect far(1e17, -1e17, 1e17, -1e17);
    far.moveTo(0.1, 0.2);
    EXPECT_EQ(far, Rect(0.1, 0.2, 0.1, 0.2));
    rect.moveBy(-1, 1);
    rect.inset(0.5, 0);
    EXPECT_EQ(rect, Rect(9.5, 21, 10.5, 23));
    EXPECT_TRUE(rect.isInside(9.5, 23));
    EXPECT_FALSE(rect.isInside(9.4, 23));
    // The argument is what must lie inside the object, and edges belong to the inside.
    EXPECT_TRUE(Rect(0, 0, 20, 30).isInside(rect));
    EXPECT_FALSE(rect.isInside(Rect(10, 22, 11, 22)));

    // The last one is empty because its right edge 0 lies left of its left edge 1.
    const Rect a(0, 0, 2, 2), b(1, 1, 3, 3), none(1, 0, 0, 1);
    EXPECT_TRUE(rect.combine(a, b));
    EXPECT_EQ(rect, Rect(0, 0, 3, 3));
    EXPECT_TRUE(rect.intersect(a, b));
    EXPECT_EQ(rect, Rect(1, 1, 2, 2));
    EXPECT_FALSE(rect.intersect(a, Rect(5, 5, 6, 6)));
    EXPECT_FALSE(rect.combine(a, none)); // an empty one wins
    EXPECT_EQ(rect, none);
}
