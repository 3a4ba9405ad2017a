/*
 * Tests numbers in both directions: scanning integers and decimals from text, and writing doubles
 * in the default, fixed, exponent and radix forms. The tables hold the limits at which the form or
 * the result changes, such as the last value written without an exponent. The last test repeats
 * some of it under a German locale, since the C library's decimal sign depends on the locale and
 * that of scripts must not.
 */
#include "GermanLocale.h"
#include "Text.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>
#include <string>

using namespace QxCore;

namespace
{

constexpr double INF = std::numeric_limits<double>::infinity();
constexpr double NONE = std::numeric_limits<double>::quiet_NaN();

// NaN is never equal to itself, so it needs a check of its own.
void expectSame(double found, double expected, const std::string& where)
{
    if (std::isnan(expected))
        EXPECT_TRUE(std::isnan(found)) << where << " gives " << found;
    else
        EXPECT_EQ(found, expected) << where;
}

std::string printed(double value, int mode, int digits)
{
    return shown(Variant(value).getString(mode, digits));
}

} // namespace

TEST(NumberTexts, ReadIntegers)
{
    constexpr int NOOCTAL = Variant::SCAN_NOOCTAL, NOHEX = Variant::SCAN_NOHEX;
    // Radix 0 takes the base from the prefix: "0x1A" is 26 and "012" is 10. "09" can't be octal
    // and is read as 9, but "019" stops after the 1. With flags 0 nothing but the number may stand
    // there, with 1 a blank may follow it, and with 2 anything may. A radix outside 2 to 36 gives
    // NaN and takes nothing. 9007199254740993 is 2^53 + 1, which a double can't hold, and becomes
    // 2^53.
    struct {
        const char* text;
        int radix, flags;
        double value;
        const char* rest = "old"; // stays when nothing is written
    } const rows[] = {
        {"  -17", 10, 0, -17, ""},
        {"-", 10, 0, NONE, ""},
        {"- 1", 10, 2, NONE, " "},
        {"", 10, 0, 0},
        {" \t", 10, 0, 0},
        {"0x1A", 0, 2, 26, ""},
        {"0x1A", 0, 2 | NOHEX, 0, "x1A"},
        {"0x1A", 16, 2, 26, ""},
        {"1A", 16, 2, 26, ""},
        {"1:", 16, 2, 1, ":"},
        {"0x", 0, 2, NONE, ""},
        {"012", 0, 2, 10, ""},
        {"012", 0, 2 | NOOCTAL, 12, ""},
        {"012", 10, 2, 12, ""},
        {"09", 0, 2, 9, ""},
        {"019", 0, 2, 1, "9"},
        {"12", 37, 2, NONE, "12"},
        {"12", 1, 2, NONE, "12"},
        {"z", 36, 0, 35, ""},
        {"99999999999999999999", 10, 0, 1e20, ""},
        {"9007199254740993", 10, 0, 9007199254740992, ""},
        {"12 34", 10, 1, 12, " 34"},
        {"12 34", 10, 0, NONE, " 34"},
        {"x", 10, 2, NONE, "x"},
    };
    for (const auto& row : rows) {
        String rest("old");
        expectSame(Variant::scanInteger(row.text, row.radix, row.flags, &rest), row.value,
                   row.text);
        EXPECT_EQ(shown(rest), row.rest) << row.text;
    }
}

TEST(NumberTexts, ReadDecimals)
{
    // An empty or blank text is 0 and not NaN. Of the names only "Infinity" is read, and "inf"
    // isn't. A sign may stand before a hex number, but a fraction may not follow it.
    struct {
        const char* text;
        double value;
    } const rows[] = {
        {" 12 ", 12},   {"12 x", 12},  {"12x", NONE},       {"0x1F", 31},        {"010", 10},
        {"1e3", 1000},  {".5", 0.5},   {"5.", 5},           {"-Infinity", -INF}, {"+NaN", NONE},
        {"inf", NONE},  {"0x", NONE},  {"-0x10", -16},      {"0x1.5", NONE},     {"", 0},
        {" \n", 0},     {"1,5", NONE}, {"1e", NONE},        {"1.5e-7", 1.5e-7},  {".", NONE},
        {"1e999", INF}, {"0.1", 0.1},  {"Infinityx", NONE}, {"-.5e1", -5},       {"1.5.5", NONE},
        {"0e5", 0},     {"08.5", 8.5}, {"--1", NONE},
    };
    // With these flags text after a blank is ignored, as in "12 x", and a leading zero doesn't
    // mean octal, so "010" is 10.
    const int flags = Variant::SCAN_BLANK | Variant::SCAN_NOOCTAL;
    for (const auto& row : rows)
        expectSame(Variant::scanDouble(row.text, flags, nullptr), row.value, row.text);

    String rest("1.5e3px");
    // The same string is the source and receives the remainder, so it must not be overwritten
    // before the scan is done.
    EXPECT_EQ(Variant::scanDouble(rest, Variant::SCAN_ANY, &rest), 1500);
    EXPECT_EQ(shown(rest), "px");
    // A zero unit doesn't end the text. If it did, only the blank would be left and the result
    // would be 0.
    const unsigned short withZero[] = {' ', 0, '1'};
    expectSame(Variant::scanDouble(String(withZero, 3), flags, nullptr), NONE, "a zero unit");

    // No digit of a long fraction is lost.
    String third("0.");
    for (int i = 0; i < 5000; ++i)
        third += '3';
    // Compared exactly, so the 5000 digits must round to the very same double.
    EXPECT_EQ(Variant::scanDouble(third, 0, nullptr), 1.0 / 3);
}

// Scripts see every digit.
TEST(NumberTexts, AreWrittenInTheirDefaultForm)
{
    // At most 15 digits are written, and a zero before the point counts as one: 1/3 has 14 threes,
    // while 1.79769313486232e+308 has all 15. Exponents start at 1e21 and below 1e-6. Negative
    // zero loses its sign.
    struct {
        double value;
        const char* text;
    } const rows[] = {
        {0, "0"},
        {-0.0, "0"},
        {0.1, "0.1"},
        {1.0 / 3, "0.33333333333333"},
        {2.0 / 3, "0.66666666666667"},
        {123.456, "123.456"},
        {1.5, "1.5"},
        {-0.25, "-0.25"},
        {1e-6, "0.000001"},
        {1.5e-7, "1.5e-7"},
        {5e-7, "5e-7"},
        {999999999, "999999999"},
        {-2147483648.0, "-2147483648"},
        {3000000000, "3000000000"},
        {1e20, "100000000000000000000"},
        {1e21, "1e+21"},
        {1.7976931348623157e308, "1.79769313486232e+308"},
        {5e-324, "4.94065645841247e-324"},
        {NONE, "NaN"},
        {INF, "Infinity"},
        {-INF, "-Infinity"},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(shown(Variant(row.value).toString()), row.text);
        // Mode 0 with 15 digits has to give the same text as toString().
        EXPECT_EQ(printed(row.value, 0, 15), row.text);
    }
}

TEST(NumberTexts, AreWrittenWithFixedDigitsOrExponents)
{
    constexpr int FIXED = 1, EXPONENT = 2;
    // Digits beyond the fifteenth are filled up with zeros instead of showing the binary
    // remainder: 0.1 with 20 digits ends in zeros, and 123456789012345.678 is rounded to a whole
    // number first. The last row shows that an unknown mode is written with an exponent and that a
    // negative digit count acts as 0.
    struct {
        double value;
        int mode, digits;
        const char* text;
    } const rows[] = {
        {1.5, FIXED, 2, "1.50"},
        {2, FIXED, 2, "2.00"},
        {1.005, FIXED, 0, "1"},
        {1e16, FIXED, 0, "10000000000000000"},
        {0.1, FIXED, 20, "0.10000000000000000000"},
        {123456789012345.678, FIXED, 3, "123456789012346.000"},
        {12345, EXPONENT, 2, "1.23e+4"},
        {1.5, EXPONENT, 2, "1.50e+0"},
        {1.5e-100, EXPONENT, 0, "2e-100"},
        {0, EXPONENT, 1, "0.0e+0"},
        {1.5, 9, -3, "2e+0"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(printed(row.value, row.mode, row.digits), row.text);
}

TEST(NumberTexts, AreWrittenInAnyRadix)
{
    // The fraction is cut off and not rounded, so 255.9 is ff, and -0.5 keeps its sign as "-0". A
    // radix outside 2 to 36 gives NaN.
    struct {
        double value;
        int radix;
        const char* text;
    } const rows[] = {
        {255, 2, "11111111"}, {255.9, 16, "ff"},     {-0.5, 16, "-0"},
        {35, 36, "z"},        {5, 1, "NaN"},         {5, 37, "NaN"},
        {-255, 16, "-ff"},    {INF, 16, "Infinity"}, {0, 2, "0"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(shown(Variant(row.value).doToString(row.radix)), row.text);
    // The largest double lies just below 2^1024 and so needs 1024 binary digits, the longest
    // result there can be.
    EXPECT_EQ(Variant(std::numeric_limits<double>::max()).doToString(2).length(), 1024);
}

// The toolkit sets the host's locale.
TEST(NumberTexts, AreTheSameInEveryLocale)
{
    // Stays set until the end of the test, so all the conversions below run under it.
    const GermanLocale german;
    ASSERT_TRUE(german.isSet);
    // Makes sure that the C library really writes a comma now; otherwise the checks below would
    // pass without proving anything.
    ASSERT_EQ(std::to_string(0.5).substr(0, 3), "0,5");
    EXPECT_EQ(shown(Variant(0.5).toString()), "0.5");
    EXPECT_EQ(shown(Variant(2.0 / 3).toString()), "0.66666666666667");
    EXPECT_EQ(shown(Variant(1.5e-7).toString()), "1.5e-7");
    EXPECT_EQ(Variant("1.5").doGetDouble(), 1.5);
    // The comma isn't accepted in reading either, even though the locale uses it.
    EXPECT_TRUE(std::isnan(Variant("1,5").doGetDouble()));
    EXPECT_EQ(shown(String().print("%.2f|%g|%e", 0.5, 0.5, 0.5)), "0.50|0.5|5.000000e-01");
}
