/*
 * Checks measures with units from three sides: reading and printing their texts, converting and
 * comparing them in C++, and the object that scripts use. Small helpers turn results into text or
 * a plain number so that tables of cases can compare them. Pixels are measured by a base unit that
 * outlasts a single UnitValue: normally 72 px make an inch. A test that changes it must put it
 * back, or the pixel results of later tests change too.
 */
#include "Text.h"

#include <cmath>
#include <gtest/gtest.h>

using namespace QxCore;

namespace
{

std::string textOf(const UnitValue& value)
{
    String text;
    value.toString(text);
    return shown(text);
}

double converted(double number, unsigned from, unsigned to)
{
    // A failed conversion comes back as NAN, which equals no number, so a comparison with an
    // expected value then fails.
    UnitValue result;
    return UnitValue(from, number).convert(to, result) ? result.value : NAN;
}

// What "object operator operand" gives; with reversed, the object stands on the right.
Variant operate(const char* object, int id, const Variant& operand, bool reversed = false)
{
    const UnitValue units{String(object)};
    const auto left = InterfacePtr<UnitValueObject>::own(new UnitValueObject(&units));
    // This text stays when the operator writes no result. The tables expect "nothing" for such
    // operands, although the call itself still returns 0.
    Variant result("nothing");
    EXPECT_EQ(left->call(id, list({operand, reversed}), result, nullptr), 0);
    return result;
}

Variant units(const char* text) { return UnitValue(String(text)); }

std::string get(LiveObject& object, const char* name)
{
    Variant value;
    EXPECT_EQ(object.get(name, value, nullptr), 0);
    return shown(value.toString());
}

} // namespace

TEST(UnitValues, ReadTheirTexts)
{
    // Unit names are read in singular or plural and in either case, with blanks around them. After
    // the unit a 0 is accepted but a 2 is a syntax error, while a missing or unknown unit cannot
    // be converted.
    struct {
        const char* text;
        int code;
        const char* result;
    } const cases[] = {
        {"12pt", 0, "12 pt"},         {" 12 Points ", 0, "12 pt"},
        {"3 cm 0", 0, "3 cm"},        {"0.5mm", 0, "0.5 mm"},
        {"100 inches", 0, "100 in"},  {"7 PX", 0, "7 px"},
        {"50%", 0, "50 %"},           {"3 traditional picas", 0, "3 tpc"},
        {"3 cm 2", ERR_SYNTAX, ""},   {"5 furlongs", ERR_CANNOTCONVERT, ""},
        {"7", ERR_CANNOTCONVERT, ""}, {"", ERR_CANNOTCONVERT, ""},
    };
    for (const auto& [text, code, result] : cases) {
        UnitValue value;
        EXPECT_EQ(UnitConverterTable::parse(text, value), code) << text;
        if (!code) {
            EXPECT_EQ(textOf(value), result) << text;
        }
    }
    EXPECT_TRUE(std::isnan(UnitValue(String("pt")).value));
    EXPECT_EQ(textOf(UnitValue(UNIT_NONE, 2)), "UnitValue 2.000000");
}

TEST(UnitValues, ConvertThroughTheirBase)
{
    EXPECT_DOUBLE_EQ(converted(1, UNIT_INCH, UNIT_CENTIMETER), 2.54);
    EXPECT_DOUBLE_EQ(converted(1, UNIT_METER, UNIT_INCH), 1 / 0.0254);
    EXPECT_NEAR(converted(1, UNIT_POINT, UNIT_TRADITIONALPOINT), 1.00375, 1e-5);
    EXPECT_EQ(converted(5, UNIT_NONE, UNIT_CENTIMETER), 5);
    EXPECT_DOUBLE_EQ(converted(72, UNIT_PIXEL, UNIT_CENTIMETER), 2.54);
    EXPECT_DOUBLE_EQ(converted(1, UNIT_INCH, UNIT_PIXEL), 72);

    // A percentage needs something to be a part of: 50 % of 10 in is 5 in.
    UnitValue half(UNIT_PERCENT, 50);
    half.baseType = UNIT_INCH;
    half.baseFactor = 10;
    EXPECT_TRUE(half.convert(UNIT_INCH));
    EXPECT_EQ(textOf(half), "5 in");

    // Saved first, as the new base unit holds for later conversions too. With 2 mm to the pixel,
    // 10 px are 20 mm, thus 2 cm.
    UnitValue previous;
    UnitValue::getBaseUnit(previous);
    UnitValue::setBaseUnit(UnitValue(UNIT_MILLIMETER, 2));
    EXPECT_DOUBLE_EQ(converted(10, UNIT_PIXEL, UNIT_CENTIMETER), 2);
    UnitValue::setBaseUnit(previous);

    unsigned base = 0;
    EXPECT_EQ(UnitConverterTable::findBase(UNIT_METER, base), 0);
    EXPECT_EQ(base, UNIT_METER);
    EXPECT_EQ(UnitConverterTable::findBase(UNIT_PIXEL, base), ERR_CANNOTCONVERT);
    double number;
    EXPECT_EQ(UnitConverterTable::convert(half, UNIT_ANY, number, nullptr), ERR_CANNOTCONVERT);
}

TEST(UnitValues, CompareWhatTheyMeasure)
{
    const UnitValue inch(UNIT_INCH, 1);
    EXPECT_EQ(inch.cmp(UnitValue(UNIT_CENTIMETER, 2.54)), 0);
    EXPECT_EQ(inch.cmp(UnitValue(UNIT_PIXEL, 10)), 1);
    // A number without a unit counts like pixels here: 72 of them make the inch.
    EXPECT_EQ(inch.cmp(UnitValue(UNIT_NONE, 72)), 0);
    EXPECT_FALSE(UnitValue(UNIT_INCH, NAN) == UnitValue(UNIT_INCH, NAN));
    EXPECT_EQ(inch.cmp(UnitValue("in")), NOT_COMPARABLE); // a unit without a number
    EXPECT_EQ(inch.cmp(UnitValue("cm")), NOT_COMPARABLE);
    // Two infinities are equal, though their difference would be NaN.
    EXPECT_EQ(UnitValue(UNIT_INCH, INFINITY).cmp(UnitValue(UNIT_INCH, INFINITY)), 0);
}

TEST(UnitValueObjects, CalculateWithUnits)
{
    // The left operand gives the result its unit, so reversing 2.54 cm + 1 in changes 5.08 cm to 2
    // in. A plain number counts in the unit of the object, unlike in cmp: 1.5 in is less than 2.
    // Dividing one length by another leaves a number without a unit, since 3 in / 2.54 cm is 3.
    struct {
        const char* object;
        int id;
        Variant operand;
        bool reversed;
        const char* result;
    } const cases[] = {
        {"1 in", OPERATOR_ADD, units("2.54 cm"), false, "2 in"},
        {"2.54 cm", OPERATOR_ADD, units("1 in"), false, "5.08 cm"},
        {"2.54 cm", OPERATOR_ADD, units("1 in"), true, "2 in"},
        {"1 in", OPERATOR_ADD, 1, false, "2 in"},
        {"1 in", OPERATOR_SUBTRACT, 10, true, "9 in"},
        {"1 in", OPERATOR_ADD, " long", false, "nothing"},
        {"1 in", OPERATOR_SUBTRACT, "long", false, "NaN"},
        {"1 in", OPERATOR_MULTIPLY, 3, false, "3 in"},
        {"3 in", OPERATOR_DIVIDE, units("1 in"), false, "3"},
        {"3 in", OPERATOR_DIVIDE, units("2.54 cm"), false, "3"},
        {"1 in", OPERATOR_LESS, units("3 cm"), false, "true"},
        {"1 in", OPERATOR_LESS, units("3 cm"), true, "false"},
        {"1 in", OPERATOR_EQUAL, units("2.54 cm"), false, "true"},
        {"1.5 in", OPERATOR_EQUAL, 1, false, "false"},
        {"1.5 in", OPERATOR_LESS, 2, false, "true"},
        {"1.5 in", OPERATOR_LESSEQUAL, "x", false, "nothing"},
        {"2 in", OPERATOR_NOT, {}, false, "false"},
        {"5 in", OPERATOR_BITNOT, {}, false, "-6 in"},
    };
    for (const auto& [object, id, operand, reversed, result] : cases)
        EXPECT_EQ(shown(operate(object, id, operand, reversed).toString()), result)
            << object << " " << std::hex << id << " " << shown(operand.toString());
    // Division by zero is no error; the infinite result keeps its unit.
    const Variant infinite = operate("1 in", OPERATOR_DIVIDE, 0);
    EXPECT_EQ(infinite.getUnitValue()->type, UNIT_INCH);
    EXPECT_EQ(infinite.getUnitValue()->value, INFINITY);
}

TEST(UnitValueObjects, AreMadeAndConvertedByScripts)
{
    LiveObject* made = nullptr;
    ASSERT_EQ(LiveObject::create(&made, "UnitValue", LANGUAGE_SCRIPT), 0);
    const auto object = InterfacePtr<LiveObject>::own(made);
    EXPECT_EQ(object->initialize(list({"12 pt"}), nullptr), 0);
    EXPECT_EQ(get(*object, "type") + " " + get(*object, "value"), "pt 12");
    // The same object may be initialized again. A failure leaves the type "?", not the earlier pt,
    // and the next call recovers from it.
    EXPECT_EQ(object->initialize(list({3, "parsec"}), nullptr), ERR_CANNOTCONVERT);
    EXPECT_EQ(get(*object, "type"), "?");
    EXPECT_EQ(object->initialize(list({1, "Inches"}), nullptr), 0);

    Variant result;
    // This returns the number and leaves the object in inches, while convert changes the object
    // itself. A failed convert must leave it at 1 in, or the next one could not give 2.54.
    EXPECT_EQ(object->call("as", list({"cm"}), result, nullptr), 0);
    EXPECT_DOUBLE_EQ(result.doGetDouble(), 2.54);
    EXPECT_EQ(get(*object, "type"), "in");
    EXPECT_EQ(object->call("convert", list({"parsec"}), result, nullptr), ERR_CANNOTCONVERT);
    EXPECT_FALSE(result.getBool());
    EXPECT_EQ(object->call("convert", list({"cm"}), result, nullptr), 0);
    EXPECT_EQ(get(*object, "value") + get(*object, "type"), "2.54cm");

    Error error;
    EXPECT_EQ(object->put("type", "mm", -1, &error), ERR_READONLY);
    EXPECT_EQ(object->put("baseUnit", units("2 mm"), -1, nullptr), 0);
    EXPECT_EQ(get(*object, "baseUnit"), "2 mm");
    EXPECT_EQ(object->put("baseUnit", Variant(static_cast<LiveObject*>(nullptr), 0), -1, nullptr),
              0);
}

TEST(UnitValueObjects, ReachTheThreadsBaseUnitThroughTheirClass)
{
    LiveObject* const factory = LiveObject::getFactory("UnitValue", LANGUAGE_SCRIPT);
    ASSERT_TRUE(factory);
    const std::string before = get(*factory, "baseUnit");
    // Put on the class, the base unit also reaches conversions that involve no script object.
    EXPECT_EQ(factory->put("baseUnit", units("2 mm"), -1, nullptr), 0);
    EXPECT_DOUBLE_EQ(converted(10, UNIT_PIXEL, UNIT_CENTIMETER), 2);
    // After a null the base unit reads as it did before the test.
    Variant null;
    null.setNull();
    EXPECT_EQ(factory->put("baseUnit", null, -1, nullptr), 0);
    EXPECT_EQ(get(*factory, "baseUnit"), before);
    Variant made;
    EXPECT_EQ(factory->call(ID_FUNCTION, list({"3 cm"}), made, nullptr), 0);
    EXPECT_EQ(shown(made.toString()), "3 cm");
}
