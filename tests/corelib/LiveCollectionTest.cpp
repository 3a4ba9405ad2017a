#include "corelib/QxCore.h"
#include "Narrow.h"

#include <functional>
#include <gtest/gtest.h>

using namespace QxCore;

namespace
{

constexpr int LENGTH = 5;

Array makeArray(std::initializer_list<Variant> values)
{
    Array array;
    for (const Variant& value : values)
        array[array.length()] = value;
    return array;
}

std::string textOf(const LiveObject& object)
{
    String text;
    object.toString(text);
    return narrow(text);
}

template<typename T> InterfacePtr<T> own(T* object) { return InterfacePtr<T>::own(object); }

TEST(Collections, ShowTheirLengthAsAProperty)
{
    const auto list = own(new LiveArray(makeArray({1, 2}), "", LENGTH, false));
    int id;
    InfoType type;
    String name;
    Variant value;
    EXPECT_EQ(narrow(list->getClassName()), "Collection");
    EXPECT_EQ(list->getIDForName("length", id, type, LANGUAGE_SCRIPT), 0);
    EXPECT_EQ(id, LENGTH);
    EXPECT_EQ(type, INFO_READWRITE);
    EXPECT_EQ(list->getIDForName("LENGTH", id, type, SELECT_IGNORECASE), 0);
    EXPECT_EQ(list->getIDForName("LENGTH", id, type, LANGUAGE_SCRIPT), ERR_UNDEFINED);
    list->getNameForID(LENGTH, name, LANGUAGE_SCRIPT);
    EXPECT_EQ(narrow(name), "length");
    list->getNameForID(LENGTH, name, SELECT_IGNORECASE);
    EXPECT_EQ(narrow(name), "Length");
    EXPECT_EQ(list->get("length", value, nullptr), 0);
    EXPECT_EQ(value.getInteger(), 2);
    EXPECT_EQ(list->put("length", Variant(1), 0, nullptr), 0);
    EXPECT_EQ(textOf(*list), "1");

    SimpleArray ids;
    list->enumerate(ids, SELECT_READONLY);
    EXPECT_EQ(ids.size(), 0);
    list->enumerate(ids, SELECT_READWRITE);
    EXPECT_EQ(ids.indexOf(LENGTH), 0);
}

TEST(Collections, WithoutAnybodyBehindThemAreEmpty)
{
    const auto list = own(new LiveCollection("List", LENGTH, true));
    unsigned length = 1;
    Variant value;
    Error error;
    EXPECT_EQ(list->getLength(length), 0);
    EXPECT_EQ(length, 0u);
    EXPECT_EQ(list->getByIndex(7, value, &error), ERR_OUTOFRANGE);
    EXPECT_EQ(narrow(error.first()->message), "[7] is out of range");
    EXPECT_EQ(list->getType(LENGTH), INFO_READONLY);
    EXPECT_EQ(list->put(LENGTH, value, nullptr), ERR_READONLY);
    EXPECT_EQ(list->putByIndex(0, value, nullptr), ERR_READONLY);
    EXPECT_EQ(own(new LiveCollection("List", 0, false))->putByIndex(0, value, nullptr),
              ERR_OUTOFRANGE);
}

// Serves two elements that can be written.
class Pair : public LiveComponent
{
public:
    bool isIndexable() const override { return true; }
    int getLength(const LiveObject&, unsigned& length) const override { return length = 2, 0; }
    int putLength(LiveObject&, unsigned) override { return ERR_NOTIMPLEMENTED; }
    int getByIndex(const LiveObject&, unsigned index, Variant& result, Error*) const override
    {
        return index < 2 ? result = values[index], 0 : ERR_OUTOFRANGE;
    }
    int putByIndex(LiveObject&, unsigned index, const Variant& value, Error*) override
    {
        return index < 2 ? values[index] = value, 0 : ERR_OUTOFRANGE;
    }

    Variant values[2];
};

// Serves the same through messages.
struct PairListener : Listener {
    bool notify(Message& received) override
    {
        if (!received.getData())
            return false; // the end of the list
        auto& message = static_cast<LiveMessage&>(received);
        const auto index = static_cast<unsigned>(message.propertyID);
        switch (message.id) {
        case MSG_GETLENGTH:
            message.data.setInteger(2);
            break;
        case MSG_PUTLENGTH:
            message.result = ERR_NOTIMPLEMENTED;
            break;
        case MSG_GETBYINDEX:
            message.result = index < 2 ? 0 : ERR_OUTOFRANGE;
            message.data = values[index & 1];
            break;
        case MSG_PUTBYINDEX:
            message.result = index < 2 ? 0 : ERR_OUTOFRANGE;
            values[index & 1] = message.data;
            break;
        default:
            return false;
        }
        return true;
    }

    Variant values[2];
};

TEST(Collections, AreServedByAComponentOrByListeners)
{
    PairListener listener;
    const auto component = own(new Pair);
    for (const bool byComponent : {true, false}) {
        SCOPED_TRACE(byComponent);
        const auto list = own(new LiveCollection("List", 0, false));
        if (byComponent)
            list->addComponent(*component);
        else
            list->addListener(listener, MSG_ALL);
        unsigned length;
        Variant value;
        EXPECT_EQ(list->getLength(length), 0);
        EXPECT_EQ(length, 2u);
        EXPECT_EQ(list->putLength(3), ERR_NOTIMPLEMENTED);
        EXPECT_EQ(list->putByIndex(1, Variant("x"), nullptr), 0);
        EXPECT_EQ(list->getByIndex(1, value, nullptr), 0);
        EXPECT_EQ(narrow(value), "x");
        EXPECT_EQ(list->getByIndex(2, value, nullptr), ERR_OUTOFRANGE);
        EXPECT_EQ(value.tag(), TYPE_UNDEFINED);
        EXPECT_EQ(list->putByIndex(2, value, nullptr), ERR_OUTOFRANGE);
    }
}

TEST(LiveArrays, ReadAndGrow)
{
    const Array original = makeArray({1, Variant(), "x"});
    const auto list = own(new LiveArray(original, "Collection", 0, false));
    EXPECT_EQ(list->getAs(AS_COLLECTION), static_cast<LiveCollection*>(list.get()));
    EXPECT_EQ(static_cast<Array*>(list->getAs(AS_ARRAY))->length(), 3u);
    EXPECT_EQ(textOf(*list), "1,,x");
    Variant value(1);
    EXPECT_EQ(list->getByIndex(5, value, nullptr), 0);
    EXPECT_EQ(value.tag(), TYPE_UNDEFINED);
    EXPECT_EQ(list->putByIndex(5, Variant(6), nullptr), 0);
    EXPECT_EQ(textOf(*list), "1,,x,,,6");
    EXPECT_EQ(original.length(), 3u);
    list->reset();
    EXPECT_EQ(textOf(*list), "");

    list->putLength(1000);
    EXPECT_EQ(textOf(*list), std::string(999, ','));
    list->putLength(1001);
    EXPECT_EQ(textOf(*list), "[too many elements]");
    list->invalidate();
    EXPECT_EQ(textOf(*list), "[Invalid Object]");
    EXPECT_EQ(list->getByIndex(0, value, nullptr), ERR_INVALIDOBJECT);
    EXPECT_EQ(list->putLength(0), ERR_INVALIDOBJECT);
}

// Empties the list as soon as one of its elements ends.
struct Emptier : Listener {
    explicit Emptier(LiveArray& list) : list(list) {}
    bool notify(Message&) override { return list.putLength(0) != 0; }

    LiveArray& list;
};

TEST(LiveArrays, TakeTheirOwnElementsAgain)
{
    auto* const block = new Variant[2]{"first", "second"};
    const auto array =
        InterfacePtr<LiveArray>::own(new LiveArray(Array(block, 2, true), "Array", 0, false));
    const Array& elements = *static_cast<const Array*>(std::as_const(*array).getAs(AS_ARRAY));
    EXPECT_EQ(array->putByIndex(4, elements[0], nullptr), 0);
    EXPECT_TRUE(elements[4] == Variant("first"));
}

TEST(LiveArrays, MayBeEmptiedByTheElementsThatTheyLetGo)
{
    const std::function<void(LiveArray&)> changes[] = {
        [](LiveArray& list) { list.putByIndex(1, Variant(7), nullptr); },
        [](LiveArray& list) { list.putLength(1); },
        [](LiveArray& list) { list.reset(); },
        [](LiveArray& list) { static_cast<Array*>(list.getAs(AS_ARRAY))->deleteAt(1); },
    };
    for (const unsigned last : {2, 200}) { // 200 is stored sparsely
        for (const auto& change : changes) {
            const auto list = own(new LiveArray(makeArray({"a", Variant(), "c"}), "", 0, false));
            Emptier emptier(*list);
            list->putByIndex(last, Variant("x"), nullptr);
            {
                const auto element = own(new LiveObject("Element", false));
                element->addListener(emptier, MSG_DELETING);
                list->putByIndex(1, Variant(*element, 0), nullptr);
            }
            change(*list);
            EXPECT_EQ(textOf(*list), "");
        }
    }
}

TEST(LiveArrays, ThatHoldEachOtherHaveATextThatEnds)
{
    const auto a = own(new LiveArray("", 0, false)), b = own(new LiveArray("List", 0, false));
    a->putByIndex(0, Variant(*a, 0), nullptr);
    EXPECT_EQ(textOf(*a), "[object Collection]");
    a->putByIndex(0, Variant(*b, 0), nullptr);
    a->putByIndex(1, Variant(*b, 0), nullptr);
    b->putByIndex(0, Variant(*a, 0), nullptr);
    b->putByIndex(1, Variant(*a, 0), nullptr);
    EXPECT_EQ(textOf(*a), "[object Collection],[object Collection],[object Collection],"
                          "[object Collection]");
    a->reset(); // or they keep each other alive
}

TEST(LiveArrays, OfAnyDepthHaveATextThatEnds)
{
    Variant value;
    for (int i = 0; i < 5000; ++i) {
        const auto outer = own(new LiveArray("", 0, false));
        outer->putByIndex(0, value, nullptr);
        value.setLiveObject(*outer, 0);
    }
    EXPECT_EQ(narrow(value), "[object Collection]");
}

} // namespace
