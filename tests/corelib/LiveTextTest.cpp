/*
 * Tests how live objects are made, copied and read from texts in a notation close to JSON. A Shape
 * is registered as a prototype, and the library makes further objects by calling the constructor
 * id on it. The Factories fixture removes that prototype at the end of each test and then expects
 * no Shape to be left, so a reference lost in creating or parsing shows up as a failure. For
 * parsing, tables of texts go through the parser and write() turns the result back into text,
 * which lets a whole tree be compared as one string.
 */
#include "corelib/QxCore.h"
#include "Narrow.h"

#include <gtest/gtest.h>
#include <memory>
#include <random>

using namespace QxCore;

namespace
{

// Registration, lookup and parsing have to use matching masks; asking for the same name with
// 0x20000 finds nothing.
constexpr int MASK = LANGUAGE_SCRIPT;

// A class that scripts can construct.
class Shape : public LiveObject
{
public:
    // Passing true lets the object take on properties it doesn't have yet. An object made with
    // false refuses them, as the "Fixed" one in FillAnObject does with ERR_NOMEMBER.
    explicit Shape(const char* className = "Shape") : LiveObject(className, true) { ++alive; }
    ~Shape() override { --alive; }

    using LiveObject::call;
    // Creation ends here: the registered prototype is called with ID_CONSTRUCTOR and returns the
    // new object in result. Any other id is left to the base class.
    int call(int id, const Array& args, Variant& result, Error* error) override
    {
        if (id != ID_CONSTRUCTOR)
            return LiveObject::call(id, args, result, error);
        if (!code) {
            // The new object starts with one reference and result adds its own. Releasing the
            // first leaves result as the sole owner; without that the object would outlive its
            // users and alive would never return to 0.
            LiveObject* const made = new Shape;
            result.setLiveObject(made, 0);
            made->release();
        }
        return code;
    }

    // What the constructor call returns. If it isn't 0, no object is made and result stays as it
    // was.
    int code = 0;
    // Counts prototypes as well as the objects made from them.
    static inline int alive = 0;
};

class Factories : public testing::Test
{
protected:
    // Hands the prototype over: after the release only the registration keeps it alive, so
    // removing or replacing the factory destroys it. The caller may still use its pointer until
    // then.
    void add(Shape* prototype, int mask = MASK)
    {
        EXPECT_EQ(LiveObject::addFactory(*prototype, mask), 0);
        prototype->release();
    }
    // Runs after each test, whether or not "Shape" is still registered, because removing an
    // unknown name does no harm.
    ~Factories() override
    {
        LiveObject::removeFactory("Shape");
        EXPECT_EQ(Shape::alive, 0);
    }
};

TEST_F(Factories, MakeObjectsByNameAndById)
{
    LiveObject* made = nullptr;
    // Nothing is registered yet, so creation fails and leaves the pointer null.
    EXPECT_EQ(LiveObject::create(&made, "Shape", MASK), ERR_NOCONSTRUCTOR);
    EXPECT_EQ(made, nullptr);

    auto* const first = new Shape;
    // The object id is a second key, under which the prototype can be found as well as by its
    // name.
    first->setObjectID(4711);
    add(first);
    EXPECT_EQ(LiveObject::getFactory("Shape", MASK), first);
    EXPECT_EQ(LiveObject::getFactory("Shape", 0x20000), nullptr);
    // Names are compared with their case.
    EXPECT_EQ(LiveObject::getFactory("shape", MASK), nullptr);
    EXPECT_EQ(LiveObject::create(&made, 4711, MASK), 0);
    ASSERT_NE(made, nullptr);
    EXPECT_NE(dynamic_cast<Shape*>(made), nullptr);
    // The caller receives exactly one reference, so a single release destroys the object.
    EXPECT_EQ(made->refCount, 1);
    made->release();

    add(new Shape); // takes the place of the first
    // Registering the same name again let go of the first prototype, and the object made from it
    // was released above, so only the new prototype is left.
    EXPECT_EQ(Shape::alive, 1);
    // The id belonged to the first prototype and went with it; the second was never given one.
    EXPECT_EQ(LiveObject::getFactory(4711, MASK), nullptr);
    LiveObject::removeFactory("Shape");
    LiveObject::removeFactory("Shape");
    EXPECT_EQ(LiveObject::getFactory("Shape", MASK), nullptr);
    // Left registered on purpose, so that the fixture's destructor has something to remove.
    add(new Shape);
}

TEST_F(Factories, PassTheConstructorsFailureOn)
{
    auto* const prototype = new Shape;
    // The prototype's own code decides, since the constructor call is made on it.
    prototype->code = ERR_BADARGUMENTLIST;
    add(prototype);
    LiveObject* made = nullptr;
    EXPECT_EQ(LiveObject::create(&made, "Shape", MASK), ERR_BADARGUMENTLIST);
    EXPECT_EQ(made, nullptr);
}

TEST(Clones, HaveTheClassTheComponentsAndTheProperties)
{
    const auto source = InterfacePtr<LiveObject>::own(new LiveObject("Plain", true));
    const auto component = InterfacePtr<LiveComponent>::own(new LiveComponent);
    source->addComponent(*component);
    source->put("a", Variant(1), 0, nullptr);
    source->put("b", Variant("two"), 0, nullptr);
    static_cast<Variant*>(source->getAs(AS_VALUE))->setInteger(9);

    // A deep copy takes the properties along and a shallow one doesn't. Class name, components and
    // the AS_VALUE variant come with both.
    for (const bool deep : {true, false}) {
        LiveObject* made = nullptr;
        ASSERT_EQ(source->clone(&made, deep), 0);
        const auto copy = InterfacePtr<LiveObject>::own(made);
        EXPECT_EQ(narrow(copy->getClassName()), "Plain");
        // One reference each from the local pointer, the source and the copy. The component is
        // therefore shared, not duplicated, and the count falls back to 2 when the copy goes at
        // the end of the round.
        EXPECT_EQ(component->refCount, 3);
        EXPECT_EQ(static_cast<Variant*>(copy->getAs(AS_VALUE))->getInteger(), 9);
        Variant value;
        EXPECT_EQ(copy->get("b", value, nullptr), deep ? 0 : ERR_UNDEFINED);
        // Writing to the copy must not reach the source, which still has "two" below. In the
        // shallow round this put creates the property.
        copy->put("b", Variant("three"), 0, nullptr);
        source->get("b", value, nullptr);
        EXPECT_EQ(narrow(value), "two");
        int id;
        InfoType type;
        ASSERT_EQ(copy->getIDForName("b", id, type, MASK), 0);
        // The property's entry has to name the copy as its owner, not the source it was copied
        // from.
        EXPECT_EQ(copy->findProperty(id)->owner, copy.get());
    }

    source->invalidate();
    // Starts out non-null to show that a failing clone clears the pointer.
    LiveObject* made = source.get();
    EXPECT_EQ(source->clone(&made, true), ERR_INVALIDOBJECT);
    EXPECT_EQ(made, nullptr);
}

// A value in the form that is read, with the properties in their order.
std::string write(const Variant& value)
{
    // Arrays and objects call write() again for their members, so [1, [2, 'x']] comes out as
    // [1,[2,'x']].
    if (const Array* array = value.getArray()) {
        std::string out = "[";
        for (unsigned i = 0; i < array->length(); ++i)
            out.append(i ? "," : "").append(write((*array)[i]));
        return out + "]";
    }
    if (const LiveObject* object = value.getLiveObject()) {
        std::string out = narrow(object->getClassName()) + "{";
        SimpleArray ids;
        // The ids come in the order in which the properties were added, and the expected strings
        // rely on that.
        object->enumerate(ids, SELECT_READWRITE | MASK);
        for (int i = 0; i < ids.size(); ++i) {
            String name;
            Variant member;
            object->getNameForID(static_cast<int>(ids[i]), name, MASK);
            object->get(static_cast<int>(ids[i]), member, nullptr);
            out.append(i ? "," : "").append(narrow(name)).append(":").append(write(member));
        }
        return out + "}";
    }
    // Only strings get quotes, which tells '2' from 2. Their content isn't escaped, so the output
    // is for comparing and not for parsing again.
    return value.tag() == TYPE_STRING ? std::string("'").append(narrow(value)).append("'")
                                      : narrow(value);
}

TEST_F(Factories, ReadValuesFromTexts)
{
    add(new Shape);
    // The parser takes one value off the front, along with a following comma and the blanks around
    // it: " true , x" leaves "x". An unquoted word that is no number isn't an error but gives NaN,
    // as "abc" does. A name before a brace selects the factory, which is why Shape is registered
    // first.
    const struct {
        const char* text;
        const char* expected;
        const char* rest = "";
    } cases[] = {
        {"null", "null"},
        {" true , x", "true", "x"},
        {"false", "false"},
        {"-1.5, 2", "-1.5", "2"},
        {"12ab 34", "NaN"},
        {"abc", "NaN"},
        {"'it\\'s, {', 1", "'it's, {'", "1"},
        {"\"a\\tb\"", "'a\tb'"},
        {"[]", "[]"},
        {"[1, [2, 'x'], {a: 3}]", "[1,[2,'x'],Object{a:3}]"},
        {"{}", "Object{}"},
        {"{a: 1, b: 'x', c: [1, 2], d: {e: true}}", "Object{a:1,b:'x',c:[1,2],d:Object{e:true}}"},
        {"{ a : 1 , b : true }, next", "Object{a:1,b:true}", "next"},
        {"{'a b': 1, \"c:d\": 2}", "Object{a b:1,c:d:2}"},
        {"{a: 1, a: 2}", "Object{a:2}"},
        {"Shape {a: '}'}", "Shape{a:'}'}"},
        {"Shape{}", "Shape{}"},
    };
    for (const auto& row : cases) {
        String text(row.text);
        Variant value;
        EXPECT_EQ(QxLiveObjectParseValue(nullptr, text, value, MASK), 0) << row.text;
        EXPECT_EQ(write(value), row.expected) << row.text;
        EXPECT_EQ(narrow(text), row.rest) << row.text;
    }
}

TEST_F(Factories, RefuseDamagedTexts)
{
    // Apart from the last row the texts break the notation: a bracket or quote is left open, a key
    // is missing or malformed, or something other than a comma follows a value. "Nobody {}" is
    // well formed but names a class without a factory, hence the other code.
    const struct {
        const char* text;
        int code;
    } cases[] = {
        {"", ERR_SYNTAX},         {"  ", ERR_SYNTAX},
        {"{", ERR_SYNTAX},        {"[1", ERR_SYNTAX},
        {"{a: '}", ERR_SYNTAX},   {"{1x: 2}", ERR_SYNTAX},
        {"{: 2}", ERR_SYNTAX},    {"{a}", ERR_SYNTAX},
        {"{a: }", ERR_SYNTAX},    {"{'a' b: 1}", ERR_SYNTAX},
        {"'a' b, 1", ERR_SYNTAX}, {"'a", ERR_SYNTAX},
        {"['a' b]", ERR_SYNTAX},  {"Nobody {}", ERR_NOCONSTRUCTOR},
    };
    for (const auto& row : cases) {
        String text(row.text);
        Variant value;
        EXPECT_EQ(QxLiveObjectParseValue(nullptr, text, value, MASK), row.code) << row.text;
        // A failed read leaves no half-built value behind.
        EXPECT_EQ(value.tag(), TYPE_UNDEFINED) << row.text;
    }
}

TEST(ObjectTexts, FillAnObject)
{
    const auto object = InterfacePtr<LiveObject>::own(new LiveObject("", true));
    // The braces are optional, and whatever follows the closing one is ignored. __class__ names
    // the object instead of becoming a property.
    EXPECT_EQ(object->parse("{__class__: 'Thing', a: 1}, junk", MASK), 0);
    // The object has its name by now, so the second __class__ changes nothing.
    EXPECT_EQ(object->parse("b: 2, __class__: 'Other'", MASK), 0);
    EXPECT_EQ(object->parse("c: 3, 1: 4, d: 5", MASK), ERR_SYNTAX); // what was read stays
    EXPECT_EQ(write(Variant(*object, 0)), "Thing{a:1,b:2,c:3}");

    const auto fixed = InterfacePtr<LiveObject>::own(new LiveObject("Fixed", false));
    EXPECT_EQ(fixed->parse("{a: 1}", MASK), ERR_NOMEMBER);
}

TEST(ObjectTexts, MakeAnObject)
{
    // Members may go on after a closed brace, as in "{a: 1}, b: 2". A text like "nothing" succeeds
    // without making an object, so a result of 0 doesn't promise a non-null pointer.
    const struct {
        const char* text;
        int code;
        const char* expected;
    } cases[] = {
        {"a: 1", 0, "Object{a:1}"},
        {"{a: 1}, b: 2", 0, "Object{a:1,b:2}"},
        {"nothing", 0, "null"},
        {"'{'", ERR_NOCONSTRUCTOR, "null"},
        {"Nobody {}", ERR_NOCONSTRUCTOR, "null"},
        {"{a: 1", ERR_SYNTAX, "null"},
    };
    for (const auto& row : cases) {
        LiveObject* made = nullptr;
        EXPECT_EQ(LiveObject::parseNew(row.text, made, MASK), row.code) << row.text;
        EXPECT_EQ(write(Variant(made, 0)), row.expected) << row.text;
        if (made)
            made->release();
    }
}

String repeated(const char* unit, int count)
{
    String text;
    for (int i = 0; i < count; ++i)
        text += unit;
    return text;
}

TEST(ObjectTexts, NestOnlySoDeep)
{
    Variant value;
    // A hundred levels must still be read; the limit lies somewhere between that and the 20000
    // refused below.
    String fine = repeated("[", 100) + repeated("]", 100);
    EXPECT_EQ(QxLiveObjectParseValue(nullptr, fine, value, MASK), 0);
    for (const char* open : {"[", "{a:"}) {
        const char* const close = *open == '[' ? "]" : "}";
        String text = repeated(open, 200000);
        EXPECT_EQ(QxLiveObjectParseValue(nullptr, text, value, MASK), ERR_SYNTAX);
        // Each bracket is closed here, so it is the depth that gets refused and not a missing end.
        // Parsing calls itself for each level and must stop before the stack runs out.
        text = repeated(open, 20000) + repeated(close, 20000);
        EXPECT_EQ(QxLiveObjectParseValue(nullptr, text, value, MASK), ERR_SYNTAX);
        EXPECT_FALSE(Array().parse(repeated(open, 200000), MASK));
    }
}

TEST(ObjectTexts, MadeOfAnythingEndCleanly)
{
    const char* const pieces[] = {"{",     "}",      "[",         "]",     ":",  ",",
                                  "'",     "\"",     "\\",        "\\u12", " ",  "a",
                                  "1e999", "Object", "__class__", "null",  "\n", "$$$/x="};
    // The fixed seed gives the same texts in every run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 20000; ++round) {
        String text;
        for (int i = random() % 30; i > 0; --i)
            text += pieces[random() % std::size(pieces)];
        Variant value;
        LiveObject* made = nullptr;
        LiveObject::parseNew(text, made, MASK);
        if (made)
            made->release();
        const int before = text.length();
        const bool read = !QxLiveObjectParseValue(nullptr, text, value, MASK);
        // A successful read always takes something off the text and a failed one never shortens
        // it. A caller that reads value after value relies on this to come to an end.
        EXPECT_EQ(text.length() < before, read);
        // Walks through whatever was read, to touch every member of it.
        write(value);
    }
}

} // namespace
