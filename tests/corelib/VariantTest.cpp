/*
 * Checks the Variant value type with tables of cases and through its ownership of what it holds.
 * The tables cover the text, number, integer and truth of values, then conversion in place, order,
 * equality and validation. The ownership tests use small classes that count their instances, write
 * back into their holder on destruction, or record reference counts and finalization, so that a
 * wrong order of taking and releasing shows. These objects start with one reference, that of their
 * maker, which the tests have to take into account.
 */
#include "Text.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>

using namespace QxCore;

namespace
{

constexpr double INF = std::numeric_limits<double>::infinity();
constexpr double NONE = std::numeric_limits<double>::quiet_NaN();

// A live object that says what it is worth: a number, or itself without an end.
class Worth : public LiveObject
{
public:
    explicit Worth(double value) : LiveObject("Worth", true), value(value) { ++alive; }
    ~Worth() override { --alive; }

    void valueOf(Variant& result) const override
    {
        // NaN stands for "no number": the object then gives itself as its value, and the reader
        // has to stop there instead of asking again without end.
        if (std::isnan(value))
            result.setLiveObject(const_cast<Worth*>(this), 0);
        else
            result.setDouble(value);
    }
    void toString(String& text) const override { text = "worth"; }

    double value;
    static inline int alive = 0;
};

// Writes into the value that held it when it ends.
class Successor : public LiveObject
{
public:
    explicit Successor(Variant& holder) : LiveObject("Successor", true), holder(holder) {}
    // Runs inside the assignment that drops the last reference, thus while the holder is being
    // changed. The holder must outlive this object.
    ~Successor() override { holder.setArray(list({"next"})); }

private:
    Variant& holder;
};

// A script object, as the engine has them.
class Script : public StubObject
{
public:
    // Records the call instead of deleting, since the tests keep these objects on the stack.
    void finalize() override { finalized = true; }
    LiveObject* getLiveObject() const override { return live; }
    void getClassName(String& name) const override { name = "Script"; }
    void setData(Root* newData) override { data = newData; }
    void setID(int newID) override { id = newID; }
    // The two answers differ so that a test can see whether a text or a number was asked for.
    bool getDefaultValue(Variant& value, bool preferString) override
    {
        if (preferString)
            value.setString("default");
        else
            value.setInteger(42);
        return true;
    }
    ScriptEngine* getVarnelEngine() const override { return nullptr; }
    bool getArray(Array&) const override { return false; }
    // A code of its own, to show that a Variant passes the call on and returns the answer
    // unchanged.
    int getObjectProperties(THashTable<Variant>&, int, Error*) const override { return 7; }
    int setObjectProperties(const THashTable<Variant>&, Error*) override { return 8; }

    LiveObject* live = nullptr;
    bool finalized = false;
};

Variant holding(Script& script)
{
    Variant value;
    value.setStubObject(&script);
    return value;
}

} // namespace

TEST(Variants, ConvertByFixedRules)
{
    // Integers drop the fraction and keep the low 32 bits: 4294967297.5 becomes 4294967297 -
    // 4294967296 = 1, and 2147483648 becomes INT32_MIN. The number 1e19 is beyond signed 64 bits
    // and gives 0, while the text "1e19" gives -1, the low 32 bits of the largest signed 64-bit
    // integer. Coordinates are clamped instead: 1e10 becomes 2147483647. A text is true unless it
    // is empty, even "false", but the expression "12" is false.
    const struct {
        Variant value;
        const char* text;
        double number;
        int integer;
        bool truth;
    } rows[] = {
        {Variant(), "undefined", NONE, 0, false},
        {Variant(true), "true", 1, 1, true},
        {Variant(5), "5", 5, 5, true},
        {Variant(-0.0), "0", 0, 0, false},
        {Variant(NONE), "NaN", NONE, 0, false},
        {Variant(INF), "Infinity", INF, 0, true},
        {Variant(-3.9), "-3.9", -3.9, -3, true},
        {Variant(2147483648.0), "2147483648", 2147483648.0, INT32_MIN, true},
        {Variant(4294967297.5), "4294967297.5", 4294967297.5, 1, true},
        {Variant(1e19), "10000000000000000000", 1e19, 0, true},
        {Variant("1e19"), "1e19", 1e19, -1, true},
        {Variant("-1e19"), "-1e19", -1e19, 0, true},
        {Variant(" 12 "), " 12 ", 12, 12, true},
        {Variant("12abc"), "12abc", NONE, 0, true},
        {Variant("false"), "false", NONE, 0, true},
        {Variant(""), "", 0, 0, false},
        {Variant(Point(1.9, -2)), "1:-2", NONE, 0, false},
        {Variant(Rect(1, 2, 3, 1e10)), "1:2-3:2147483647", NONE, 0, false},
        {Variant(list({true, Variant(), "a"})), "[true,,a]", NONE, 0, false},
        {Variant(RegExp("true", 0)), "true", NONE, 0, true},
        {Variant(RegExp("12", 0)), "12", 12, 12, false},
        {Variant(9, "Class", nullptr), "Class", 9, 9, true},
    };
    for (const auto& [value, text, number, integer, truth] : rows) {
        EXPECT_EQ(shown(value.toString()), text);
        EXPECT_EQ(value.getInteger(), integer) << text;
        EXPECT_EQ(value.getBool(), truth) << text;
        // NaN equals nothing, itself included, so it needs a check of its own.
        if (std::isnan(number))
            EXPECT_TRUE(value.doIsNaN()) << text;
        else
            EXPECT_EQ(value.doGetDouble(), number) << text;
    }
    Variant null;
    null.setNull();
    EXPECT_EQ(shown(null.toString()), "null");
    EXPECT_EQ(null.doGetDouble(), 0);
    EXPECT_FALSE(null.getBool());
}

TEST(Variants, ClampIntegers)
{
    // With a range, infinity goes to the nearer end instead of to 0, and fractions are cut, so 7.9
    // gives 7.
    const std::pair<Variant, int> rows[] = {
        {INF, 10}, {-INF, 0}, {12.7, 10}, {-3.9, 0}, {7.9, 7}, {NONE, 0}, {"8", 8}, {Variant(), 0},
    };
    for (const auto& [value, expected] : rows)
        EXPECT_EQ(value.getInteger(0, 10), expected) << shown(value.toString());
    // In a reversed range the first bound wins: 5 gives 3, not 1.
    EXPECT_EQ(Variant(5).getInteger(3, 1), 3);
    EXPECT_EQ(Variant(99, "Class", nullptr).getInteger(0, 10), 99); // an id
}

TEST(Variants, ClassifyTheirNumbers)
{
    constexpr int NATURAL = ATTR_INT | ATTR_UNSIGNED;
    // ATTR_INT and ATTR_UNSIGNED tell which 32-bit types can hold the number: 5 fits both, -5 the
    // signed one, 3e9 the unsigned one, 5e9 and 0.5 neither. Here -0.0 is classified like a plain
    // 0; setMinus0 is what marks it.
    struct {
        double value;
        int attributes;
    } const rows[] = {
        {5, NATURAL | NUM_FINITE}, {-5, ATTR_INT | int(NUM_FINITE)},
        {0.5, NUM_FINITE},         {3e9, ATTR_UNSIGNED | int(NUM_FINITE)},
        {5e9, NUM_FINITE},         {-0.0, NATURAL | NUM_FINITE},
        {NONE, NUM_NAN},           {INF, NUM_POSINFINITY},
        {-INF, NUM_NEGINFINITY},
    };
    for (const auto& [number, attributes] : rows) {
        const Variant value(number);
        // Fills in the attributes of a const value; ATTR_COMPUTED records that this was done.
        // Integers get theirs on construction, without that mark.
        value.setNumAttrs();
        EXPECT_EQ(value.attributes, ATTR_COMPUTED | attributes) << number;
    }
    EXPECT_EQ(Variant(5).attributes, NATURAL);
    EXPECT_EQ(Variant(-5).attributes, ATTR_INT);
    Variant value;
    value.setInteger(3000000000u);
    EXPECT_EQ(value.attributes, ATTR_UNSIGNED);
    value.setMinus0();
    EXPECT_EQ(value.attributes, ATTR_COMPUTED | int(NUM_MINUS0));
    EXPECT_TRUE(value.doIsMinus0() && value == Variant(0) && value.compare(0) == 0);
    value.setNaN();
    EXPECT_EQ(value.attributes, ATTR_COMPUTED | int(NUM_NAN));
}

TEST(Variants, TakeValuesFromInsideThemselves)
{
    // The sources below lie within the value that is assigned to, so they have to be copied or
    // held before the old content goes. The steps peel [7,[inner]] to [inner] and then to inner.
    Variant value(list({7, list({"inner"})}));
    value = Variant(value);
    value = (*value.getArray())[1];
    EXPECT_EQ(shown(value.toString()), "[inner]");
    value.setArray(*value.getArray());
    value = (*value.getArray())[0];
    EXPECT_EQ(shown(value.toString()), "inner");
    value.setString(value.doToString(10));
    value = *&value;
    EXPECT_EQ(shown(value.toString()), "inner");
    value.setPoint(Point(1, 2));
    value.setPoint(*value.getPoint());
    EXPECT_EQ(shown(value.toString()), "1:2");
}

TEST(Variants, KeepTheirTextUntilTheyChange)
{
    Variant value(10);
    EXPECT_EQ(shown(value.doToString(10)), "10");
    // Text in another base or format must not be handed out later as the plain one: after "a" and
    // "10.00", base 10 gives "10" again.
    EXPECT_EQ(shown(value.doToString(16)), "a");
    EXPECT_EQ(shown(value.doToString(0)), "10");
    EXPECT_EQ(shown(value.getString(1, 2)), "10.00");
    EXPECT_EQ(shown(value.doToString(10)), "10");
    value = 11;
    EXPECT_EQ(shown(value.doToString(10)), "11");
    value = Variant("text");
    value.setBool(false);
    EXPECT_EQ(shown(value.getString(1, 2)), "false");
}

TEST(Variants, ShareLiveObjects)
{
    auto* const object = new Worth(7.5);
    Variant value(object, 3);
    object->release();
    const Variant copy = value;
    EXPECT_EQ(object->refCount, 2);
    // If value were the single owner, releasing the old object before taking the new one would
    // destroy it. The count must stay at 2 while the id changes.
    value.setLiveObject(object, 4); // the one that it holds
    EXPECT_EQ(object->refCount, 2);
    EXPECT_EQ(value.getObjectID(), 4);
    EXPECT_EQ(value.doGetDouble(), 7.5);
    EXPECT_EQ(value.getInteger(), 7);
    // With a range the id is returned, neither the 7.5 of the object nor a clamped number.
    EXPECT_EQ(value.getInteger(0, 2), 4);
    EXPECT_EQ(shown(value.toString()), "worth");
    EXPECT_EQ(value.getDataType(), TYPE_LIVEOBJECT);
    InterfacePtr<LiveObject> held;
    EXPECT_TRUE(value.getAsLiveObject(held));
    EXPECT_EQ(object->refCount, 3);
    held = nullptr;
    // The copy still holds the object, which is also why the bare pointer may be used further
    // down.
    value.doErase();
    EXPECT_EQ(Worth::alive, 1);
    EXPECT_EQ(value.tag(), TYPE_UNDEFINED);
    EXPECT_EQ(Variant(static_cast<LiveObject*>(nullptr), 0).tag(), TYPE_NULL);

    // One that answers itself has no value.
    object->value = NONE;
    EXPECT_TRUE(copy.doIsNaN());
    EXPECT_EQ(copy.getInteger(), 0);
}

TEST(Variants, MayBeWrittenByWhatTheyLetGo)
{
    Variant value;
    auto* const object = new Successor(value);
    value.setLiveObject(object, 0);
    // Makes value the only owner, so the next assignment ends the object. Its destructor writes
    // the array after the 5 has been stored; releasing first and storing then would overwrite the
    // array.
    object->release();
    value.setDouble(5);
    EXPECT_EQ(shown(value.toString()), "[next]");
}

TEST(Variants, CountTheReferencesOfScriptObjects)
{
    Script script;
    {
        Variant value = holding(script);
        Variant property;
        // The mark belongs to the variable and survives assignment. An object in a marked value is
        // counted in held as well as in refCount.
        property.attributes |= ATTR_HELD; // a script property
        property = value;
        EXPECT_EQ(script.refCount, 3); // of its maker, value and property
        EXPECT_EQ(script.held, 1u);
        property = property;
        property.setStubObject(&script); // which it holds already
        EXPECT_EQ(script.refCount, 3);
        EXPECT_EQ(script.held, 1u);
        value.setStubObject(nullptr);
        EXPECT_EQ(value.tag(), TYPE_NULL);
        EXPECT_EQ(script.refCount, 2);
        property.addJSRef();
        EXPECT_EQ(script.refCount, 3);
        EXPECT_EQ(script.held, 2u);
        script.held = 0xFFFFFFFF; // the count is full; the upper bits are the engine's
        // The full count stays as it is instead of wrapping to 0, but refCount still grows, so two
        // are subtracted below.
        property.addJSRef();
        EXPECT_EQ(script.held, 0xFFFFFFFF);
        script.held = 1;
        script.refCount -= 2; // what addJSRef added

        // This names the class without using the default value, which toString and doGetDouble ask
        // for.
        EXPECT_EQ(shown(property.doToString(10)), "Script");
        EXPECT_EQ(shown(property.toString()), "default");
        EXPECT_EQ(property.doGetDouble(), 42);
        property.setObjectID(-5);
        EXPECT_EQ(property.getInteger(), 0);
        property.setObjectID(-11);
        EXPECT_EQ(property.getInteger(), -11);
        THashTable<Variant> table;
        EXPECT_EQ(property.getObjectProperties(table, 0, nullptr), 7);
        EXPECT_EQ(property.setObjectProperties(table, nullptr), 8);
        // Now property has the last reference, so the end of the block must finalize the object
        // and bring held from 1 to 0.
        --script.refCount; // its maker goes
    }
    EXPECT_TRUE(script.finalized);
    EXPECT_EQ(script.held, 0u);
}

TEST(Variants, KnowWhatScriptObjectsStandFor)
{
    Script script;
    RegExp expression("x", 0);
    Variant value = holding(script);
    EXPECT_EQ(value.getDataType(), TYPE_OBJECT);
    // The value takes the type of the live object behind the script object, for validate too: it
    // is an array now and no longer passes as TYPE_OBJECT.
    script.live = new LiveArray(list({1, 2}), "List", 0, false);
    EXPECT_EQ(value.getDataType(), TYPE_ARRAY);
    EXPECT_EQ(value.getArray()->length(), 2u);
    EXPECT_EQ(value.validate(TYPE_ARRAY), 0);
    EXPECT_EQ(value.validate(TYPE_OBJECT), ERR_TYPEMISMATCH);
    script.live->release();
    // The script object has a bare pointer, which would dangle after the release.
    script.live = nullptr;

    value.setObjectData(&expression);
    EXPECT_EQ(value.getObjectData(), &expression);
    EXPECT_EQ(value.getRegExp(), nullptr); // only of the class "RegExp"
    EXPECT_FALSE(value.hasUnassignedObjectData());
    // Here the data comes with a class name but no script object, and therefore counts as
    // unassigned.
    value.setObject(1, "RegExp", &expression);
    EXPECT_TRUE(value.hasUnassignedObjectData());
}

TEST(Variants, ConvertInPlace)
{
    // What cannot become an object turns to null, while a failed point or rectangle gets zeros: 5
    // gives 0:0. A point takes its coordinates from two elements and cuts 3.7 to 3; a text is
    // split at its comma.
    const struct {
        Variant from;
        VariantType to;
        const char* text;
        VariantType result;
    } rows[] = {
        {5, TYPE_STRING, "5", TYPE_STRING},
        {"5.5", TYPE_NUMBER, "5.5", TYPE_NUMBER},
        {"", TYPE_BOOL, "false", TYPE_BOOL},
        {5, TYPE_OBJECT, "null", TYPE_NULL},
        {"a", TYPE_LIVEOBJECT, "null", TYPE_NULL},
        {Point(3, 4), TYPE_ARRAY, "[3,4]", TYPE_ARRAY},
        {list({3.7, 4}), TYPE_POINT, "3:4", TYPE_POINT},
        {5, TYPE_POINT, "0:0", TYPE_POINT},
        {Rect(1, 2, 3, 4), TYPE_ARRAY, "[1,2,3,4]", TYPE_ARRAY},
        {list({1, 2, 3, 4}), TYPE_RECT, "1:2-3:4", TYPE_RECT},
        {Point(3, 4), TYPE_RECT, "0:0-0:0", TYPE_RECT},
        {"1,2", TYPE_ARRAY, "[1,2]", TYPE_ARRAY},
        {Variant(), TYPE_ARRAY, "[]", TYPE_ARRAY},
        {"a+", TYPE_REGEXP, "a+", TYPE_REGEXP},
        {Point(3, 4), TYPE_ANY, "3:4", TYPE_ANY},
    };
    for (const auto& row : rows) {
        Variant value = row.from;
        value.convert(row.to);
        EXPECT_EQ(value.tag(), row.result);
        if (row.to != TYPE_ANY) {
            EXPECT_EQ(shown(value.toString()), row.text);
        }
    }
    Variant value(Point(3, 4));
    value.convert(TYPE_LIVEOBJECT);
    ASSERT_EQ(value.tag(), TYPE_LIVEOBJECT);
    EXPECT_EQ(value.getLiveObject()->refCount, 1);
    value.convert(TYPE_ARRAY);
    EXPECT_EQ(shown(value.toString()), "[3,4]");
    // The maker and the Variant each count a reference; the release leaves the object to the
    // value. A Worth is no array, so the conversion gives null and frees it.
    value = Variant(new Worth(1), 0);
    value.getLiveObject()->release();
    value.convert(TYPE_ARRAY);
    EXPECT_EQ(value.tag(), TYPE_NULL);
    EXPECT_EQ(Worth::alive, 0);
}

TEST(Variants, HoldFileSpecifications)
{
    Variant value("/data/some%20file");
    value.convert(TYPE_FILESPEC);
    EXPECT_EQ(shown(value.getFileSpec()->getPath()), "/data/some file");
    EXPECT_EQ(shown(value.toString()), "[object File]");
    EXPECT_TRUE(value.doIsNaN());
    EXPECT_FALSE(value.getBool());
    // Paths are compared in simplified form: the step "/./" makes no difference.
    const Variant same(FileSpec("/data/./some file")), other(FileSpec("/data/other"));
    EXPECT_TRUE(value == same);
    EXPECT_EQ(value.compare(same), 0);
    EXPECT_FALSE(value == other);
    EXPECT_NE(value.compare(other), 0);

    FileWrapper wrapper(*same.getFileSpec());
    // The class name "File" lets the wrapper count as a file specification even before it is
    // converted to one.
    value.setObject(1, "File", &wrapper);
    EXPECT_EQ(value.getDataType(), TYPE_FILESPEC);
    value.convert(TYPE_FILESPEC);
    EXPECT_TRUE(value == same);
}

TEST(Variants, HoldUnitValues)
{
    Variant value("2.50 cm");
    value.convert(TYPE_UNITVALUE);
    EXPECT_EQ(shown(value.toString()), "2.5 cm");
    EXPECT_EQ(value.doGetDouble(), 2.5);
    EXPECT_TRUE(value.getBool());
    EXPECT_FALSE(Variant(UnitValue(UNIT_INCH, 0)).getBool());
    const Variant inch(UnitValue(UNIT_INCH, 1));
    EXPECT_TRUE(inch == Variant(UnitValue("25.4 mm")));
    // Between two unit values the measure counts, 2.5 cm against 2.54 cm; against a plain 2 it is
    // the bare 2.5.
    EXPECT_EQ(value.compare(inch), -1);
    EXPECT_EQ(value.compare(2), 1); // by their numbers

    value.convert(TYPE_LIVEOBJECT);
    EXPECT_EQ(value.tag(), TYPE_LIVEOBJECT);
    EXPECT_EQ(value.validate(TYPE_UNITVALUE), 0);
    EXPECT_EQ(value.validate(TYPE_NUMBER), ERR_TYPEMISMATCH);
    value.convert(TYPE_UNITVALUE);
    EXPECT_EQ(shown(value.toString()), "2.5 cm");
    value = 7;
    value.convert(TYPE_UNITVALUE);
    EXPECT_EQ(value.getUnitValue()->type, UNIT_NONE);
    EXPECT_EQ(value.getInteger(), 7);
}

TEST(Variants, HaveAnOrder)
{
    Variant null;
    null.setNull();
    // A number on one side makes the comparison numeric, so "10" is above 9. Two texts compare by
    // characters and may give their difference, '1' - '9' = -8, rather than -1. Null counts as 0,
    // undefined comes before the number and the text shown here, and NaN has no order.
    const struct {
        Variant a, b;
        int order;
    } rows[] = {
        {1, 2, -1},
        {INF, INF, 0},
        {-INF, INF, -1},
        {INF, 5, 1},
        {NONE, 1, NOT_COMPARABLE},
        {"b", "a", 1},
        {"10", 9, 1},
        {"10", "9", '1' - '9'},
        {"x", 9, NOT_COMPARABLE},
        {Variant(), 5, -1},
        {"a", Variant(), 1},
        {Variant(), Variant(), 0},
        {null, 0, 0},
        {true, null, 1},
        {Point(1, 1), Point(2, 2), 1},
        {RegExp("a", 0), RegExp("b", 0), -1},
        {list({1}), list({2}), -1},
        {Point(1, 1), "1:1", 0},
    };
    for (const auto& row : rows)
        EXPECT_EQ(row.a.compare(row.b), row.order)
            << shown(row.a.toString()) << " and " << shown(row.b.toString());
}

TEST(Variants, AreEqualWithinTheirKind)
{
    EXPECT_TRUE(Variant() == Variant());
    // Unlike compare, which reads "10" as a number beside 9, equality does not convert.
    EXPECT_FALSE(Variant(1) == Variant(true));
    EXPECT_FALSE(Variant(NONE) == Variant(NONE));
    EXPECT_TRUE(Variant("a") == Variant("a"));
    EXPECT_TRUE(Variant(Point(1, 2)) == Variant(Point(1, 2)));
    EXPECT_TRUE(Variant(list({1, "a"})) == Variant(list({1, "a"})));
    EXPECT_FALSE(Variant(list({1, "a"})) == Variant(list({1, "b"})));
    // The second argument of the expressions plays no part in their equality.
    EXPECT_TRUE(Variant(RegExp("a", 0)) == Variant(RegExp("a", 2)));
    EXPECT_TRUE(Variant(1, "A", nullptr) == Variant(1, "A", nullptr));
    EXPECT_FALSE(Variant(1, "A", nullptr) == Variant(1, "B", nullptr));
    Script a, b;
    EXPECT_TRUE(holding(a) == holding(a));
    EXPECT_FALSE(holding(a) == holding(b));
}

TEST(Variants, AreValidated)
{
    const Variant large(2147483648.0);
    // The type of the bounds chooses the check: 2147483648 is an unsigned integer but not a signed
    // one, which is a wrong type and not a range error. NaN passes as a number and fails by its
    // range.
    EXPECT_EQ(large.validate(0u, 4294967295u), 0);
    EXPECT_EQ(large.validate(0, 2147483647), ERR_TYPEMISMATCH);
    EXPECT_EQ(Variant(0.5).validate(0, 1), ERR_TYPEMISMATCH);
    EXPECT_EQ(Variant(5).validate(0, 4), ERR_OUTOFRANGE);
    EXPECT_EQ(Variant("5").validate(0.0, 9.0), ERR_TYPEMISMATCH);
    EXPECT_EQ(Variant(NONE).validate(0.0, 1.0), ERR_OUTOFRANGE);
    EXPECT_EQ(Variant(0.5).validate(0.0, 1.0), 0);
}

TEST(Variants, HandOverThePropertiesOfObjects)
{
    LiveObject* const from = new LiveObject("From", true);
    LiveObject* const to = new LiveObject("To", true);
    EXPECT_EQ(from->put("one", 1, 0, nullptr), 0);
    EXPECT_EQ(from->put("two", "text", 0, nullptr), 0);
    THashTable<Variant> table;
    // An entry that already exists under a name is replaced, so the table ends with two entries
    // and not three.
    table.set("one", new Variant("old"), false);
    Error error;
    EXPECT_EQ(
        Variant(from, 0).getObjectProperties(table, LANGUAGE_SCRIPT | SELECT_READWRITE, &error), 0);
    EXPECT_EQ(table.count(), 2);
    Variant target(to, 0), value;
    EXPECT_EQ(target.setObjectProperties(table, &error), 0);
    EXPECT_EQ(to->get("two", value, nullptr), 0);
    EXPECT_EQ(shown(value.toString()), "text");
    EXPECT_EQ(error.code(), 0);

    EXPECT_EQ(Variant("abc").getObjectProperties(table, 0, &error), ERR_NOTOBJECT);
    EXPECT_EQ(shown(error.first()->message), "abc is not an object");
    EXPECT_EQ(value.setObjectProperties(table, nullptr), ERR_NOTOBJECT);
    table.forEach(THashTable<Variant>::destroy, 0);
    from->release();
    // This gives back the maker's reference; target has its own, so the object lives until the
    // function ends.
    to->release();
}
