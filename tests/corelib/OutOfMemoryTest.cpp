// What is changed when memory ends stays as it was.
#include "TestAllocator.h"

using namespace QxCore;

namespace
{

class OutOfMemory : public AllocatorTest
{
};

TEST_F(OutOfMemory, TextsStay)
{
    const String piece("b"), longer(std::string(500, 'x').c_str());
    const auto check = [](String text, auto change) {
        const String before(text.units());
        failEverywhere([&] { change(text); }, [&] { EXPECT_TRUE(text == before); });
        EXPECT_FALSE(text == before);
    };
    String text("abc");
    text += 'd'; // room for more
    check(text, [&](String& changed) { changed.replace(piece, longer, 0); });
    check(text, [&](String& changed) { changed.replaceAll(piece, longer, 0); });
    check(text, [&](String& changed) { changed.insert(longer, 1); });
    check(text, [&](String& changed) { changed += longer; });
    check(text, [&](String& changed) { changed = "another"; });
    check(text, [&](String& changed) { changed.print("%ls-%ls", text.units(), longer.units()); });
}

TEST_F(OutOfMemory, TablesKeepTheirEntries)
{
    const String key("key10");
    for (int count = 0; count < 20; ++count) { // also when they grow
        SparseArray numbers;
        HashTable names;
        String name;
        for (int i = 0; i < count; ++i) {
            numbers.set(i, i + 1);
            names.set(name.print("name%d", i), i + 1, false);
        }
        const auto check = [&] {
            EXPECT_EQ(numbers.count(), count);
            EXPECT_EQ(names.count(), count);
            for (int i = 0; i < count; ++i) {
                EXPECT_EQ(numbers.find(i), i + 1);
                EXPECT_EQ(names.find(name.print("name%d", i), false), i + 1);
            }
        };
        failEverywhere([&] { numbers.set(100, 1); }, check);
        numbers.remove(100);
        failEverywhere([&] { names.set(key, 1, false); }, check);
        EXPECT_EQ(names.find(key, false), 1);
    }
}

// A host's ordinary work with an object: whichever request fails, the object can still be used, and
// nothing is left behind.
TEST_F(OutOfMemory, LiveObjectsStayUsable)
{
    struct Quiet : Listener {
        bool notify(Message&) override { return false; }
    };
    const String names[] = {"first", "second"}, longer(std::string(400, 'x').c_str());
    int count, size, countAfter, sizeAfter;
    const auto work = [&] {
        Quiet listener;
        const auto object = InterfacePtr<LiveObject>::own(new LiveObject("Object", true));
        object->addListener(listener, MSG_INVALIDATED);
        for (int i = 0; i < 20; ++i)
            object->put(i % 2 ? longer.substr(i) : names[i / 2 % 2], Variant(longer), 0, nullptr);
        Array values;
        values[3] = Variant(object.get(), 0);
        values[200] = Variant(values);
        Variant copy(values);
        copy.toString();
        LiveObject* clone = nullptr;
        object->clone(&clone, true);
        if (clone)
            clone->release();
        object->parse("{a: [1, {b: 2}], c: 'text'}", LANGUAGE_SCRIPT);
        object->invalidate();
        object->revalidate();
        Variant value;
        object->deleteDynamicProperties(true);
        EXPECT_TRUE(object->get(names[0], value, nullptr));
        object->removeListener(listener, MSG_INVALIDATED);
    };
    work();
    Heap::getMemoryStatistics(count, size);
    const auto check = [&] {
        Heap::getMemoryStatistics(countAfter, sizeAfter);
        EXPECT_EQ(countAfter, count);
    };
    for (int granted = 0; granted < 400 && !HasFailure(); ++granted) {
        allocator().refusals = 1;
        allocator().grants = granted;
        try {
            work();
        } catch (const std::bad_alloc&) {
        }
        allocator().refusals = allocator().grants = 0;
        check();
    }
}

TEST_F(OutOfMemory, ArraysKeepTheirElements)
{
    const Variant blocks[] = {1, "two", 3};
    const Variant value("a text that takes some memory");
    const auto check = [&](auto change) {
        for (const bool isShared : {false, true}) {
            Array array(blocks, 3), other;
            if (isShared)
                other = array;
            failEverywhere([&] { change(array); },
                           [&] {
                               EXPECT_EQ(array.length(), 3u);
                               EXPECT_TRUE(array[1] == Variant("two"));
                               EXPECT_TRUE(array[2] == Variant(3));
                           });
        }
    };
    check([&](Array& array) { array.insertAt(1, 500); });
    check([&](Array& array) { array.removeAt(0, 1); });
    check([&](Array& array) { array.setLength(1); });
}

} // namespace
