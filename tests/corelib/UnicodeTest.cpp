/*
 * Checks letter case and character classes of 16-bit units, and the functions that compare,
 * search, copy and read zero-terminated texts of them. Literals of char16_t are passed through
 * units, since the functions take unsigned short. The expected results are exact values rather
 * than signs, so they also hold the places where these functions differ from their counterparts in
 * C.
 */
#include "Text.h"

#include <gtest/gtest.h>

using namespace QxCore;

namespace
{

const unsigned short* units(const char16_t* text)
{
    // Both types are 16 bits wide here, so the literal is used in place, without a copy.
    return reinterpret_cast<const unsigned short*>(text);
}

} // namespace

TEST(Characters, HaveTwoCases)
{
    struct {
        int upper, lower;
    } const pairs[] = {
        {'A', 'a'},       {0x00C9, 0x00E9}, {0x0178, 0x00FF}, {0x0100, 0x0101}, {0x0410, 0x0430},
        {0x0401, 0x0451}, {0x0531, 0x0561}, {0x1F08, 0x1F00}, {0x2160, 0x2170}, {0x24B6, 0x24D0},
        {0x1F88, 0x1F80}, {0xFF21, 0xFF41}, {0x01C4, 0x01C6},
    };
    // Each pair has to convert in both directions, and an upper case letter must stay as it is
    // when raised.
    for (const auto& [upper, lower] : pairs) {
        EXPECT_EQ(UnicodeUtils::towlower(upper), lower) << std::hex << upper;
        EXPECT_EQ(UnicodeUtils::towupper(lower), upper) << std::hex << lower;
        EXPECT_EQ(UnicodeUtils::towupper(upper), upper) << std::hex << upper;
        EXPECT_TRUE(UnicodeUtils::iswupper(upper) && UnicodeUtils::iswlower(lower));
    }
    // One way only, or none.
    EXPECT_EQ(UnicodeUtils::towlower(0x0130), 'i');
    // The micro sign is raised to the Greek capital Mu, whose small letter is a different
    // character, so there is no way back.
    EXPECT_EQ(UnicodeUtils::towupper(0x00B5), 0x039C);
    EXPECT_EQ(UnicodeUtils::towlower(0x2126), 0x03C9);
    EXPECT_EQ(UnicodeUtils::towlower(0x0345), 0x0399);
    // The title case form between 01C4 and 01C6 is left alone in both directions.
    EXPECT_EQ(UnicodeUtils::towupper(0x01C5), 0x01C5);
    EXPECT_EQ(UnicodeUtils::towlower(0x01C5), 0x01C5);
    EXPECT_TRUE(UnicodeUtils::iswlower(0x0130) && UnicodeUtils::iswupper(0x0130));
}

TEST(Characters, HaveClasses)
{
    enum {
        NONE = 0,
        BLANK = 1,
        FORMAT = 2,
        DASH = 4,
        START = 8,
        SYMBOL = 16,
        ALPHA = 32,
        ALNUM = 64
    };
    // Digits and combining marks may continue a symbol but not start one. The ideograph 4E00 and
    // the Hangul syllable AC00 may start one, yet do not count as alphabetic.
    struct {
        int unit, classes;
    } const rows[] = {
        {'a', START | SYMBOL | ALPHA | ALNUM},
        {'5', SYMBOL | ALNUM},
        {'$', START | SYMBOL},
        {'_', START | SYMBOL},
        {'-', DASH},
        {'\t', BLANK},
        {0x0085, NONE},
        {0x00A0, BLANK},
        {0x00AD, FORMAT},
        {0x0300, SYMBOL},
        {0x0345, SYMBOL | ALPHA | ALNUM},
        {0x0800, NONE},
        {0x200B, BLANK},
        {0x2028, NONE},
        {0x2014, DASH},
        {0x24B6, ALPHA | ALNUM},
        {0x3000, BLANK},
        {0x4E00, START | SYMBOL},
        {0x9FA6, NONE},
        {0xAC00, START | SYMBOL},
        {0xD800, NONE},
        {0xFEFF, FORMAT},
        {0xFFFF, NONE},
    };
    for (const auto& [unit, classes] : rows) {
        // Packs the seven answers into one number, so a single comparison also catches a class too
        // many. This needs each function to return exactly 0 or 1.
        const int found =
            UnicodeUtils::isWS(unit) * BLANK | UnicodeUtils::isCf(unit) * FORMAT |
            UnicodeUtils::isPd(unit) * DASH | UnicodeUtils::isSymbolStart(unit) * START |
            UnicodeUtils::isSymbolChar(unit) * SYMBOL | UnicodeUtils::iswalpha(unit) * ALPHA |
            UnicodeUtils::iswalnum(unit) * ALNUM;
        EXPECT_EQ(found, classes) << std::hex << unit;
    }
}

TEST(Units, AreComparedLikeBytesInC)
{
    EXPECT_EQ(strcmp16(units(u"abc"), units(u"abd")), -1);
    // The terminator takes part as 0, giving 0 - 'c', whereas String::cmp returns -1 for the same
    // texts.
    EXPECT_EQ(strcmp16(units(u"ab"), units(u"abc")), -'c');
    // Units are compared unsigned; as a signed short, FFFF would come before 'a'.
    EXPECT_EQ(strcmp16(units(u"\uFFFF"), units(u"a")), 0xFFFF - 'a');
    EXPECT_EQ(stricmp16(units(u"\u00C9t\u00E9"), units(u"\u00E9T\u00C9")), 0);
    EXPECT_EQ(strncmp16(units(u"abc"), units(u"abd"), 2), 0);
    EXPECT_EQ(strncmp16(units(u"a"), units(u"b"), 0), 0);
    EXPECT_EQ(strnicmp16(units(u"ABc"), units(u"abd"), 3), -1);

    // The byte must be read unsigned to equal the unit E9.
    EXPECT_EQ(UnicodeUtils::wcscmpmb(units(u"\u00E9"), "\xE9"), 0);
    EXPECT_EQ(UnicodeUtils::wcsncmpmb(units(u"abX"), "abY", 2), 0);
    EXPECT_EQ(UnicodeUtils::wcsicmpmb(units(u"aBc"), "AbC"), 0);
    // The literal is split because b and c are hex digits and would otherwise be read as part of
    // the escape.
    EXPECT_NE(UnicodeUtils::wcsicmpmb(units(u"\u00C4BC"), "\xE4"
                                                          "bc"),
              0); // of bytes only a to z
    EXPECT_EQ(UnicodeUtils::wcsnicmpmb(units(u"abX"), "ABY", 2), 0);
}

TEST(Units, AreSearchedLikeBytesInC)
{
    const unsigned short* const text = units(u"abcabc");
    EXPECT_EQ(strlen16(text), 6);
    // The last argument is the number of units to look at: the c at place 2 needs 3 of them, and a
    // negative number finds nothing.
    EXPECT_EQ(memchr16(text, 'c', 3), text + 2);
    EXPECT_EQ(memchr16(text, 'c', 2), nullptr);
    EXPECT_EQ(memchr16(text, 'c', -1), nullptr);
    EXPECT_EQ(strchr16(text, 'b'), text + 1);
    // Looking for zero gives null, where strchr in C would return the terminator.
    EXPECT_EQ(strchr16(text, 0), nullptr);
    EXPECT_EQ(strstr16(text, units(u"ca")), text + 2);
    EXPECT_EQ(strstr16(text, units(u"cb")), nullptr);
    EXPECT_EQ(strstr16(text, units(u"")), text);
    EXPECT_EQ(strstr16(units(u""), units(u"a")), nullptr);
    // Holds the six units and their terminator.
    unsigned short copy[7];
    EXPECT_EQ(strcmp16(strcpy16(copy, text), text), 0);
}

TEST(Units, AreReadAsDecimals)
{
    // Leading blanks and one sign are accepted, and reading stops at the first unit that is no
    // digit, so "- 1" gives 0. Large numbers wrap at 32 bits: 4294967298 is 2 more than 2 to the
    // power of 32 and gives 2.
    for (const auto& [text, value] : std::initializer_list<std::pair<const char16_t*, int>>{
             {u"  -42x", -42}, {u"+7", 7}, {u"abc", 0}, {u"", 0}, {u"- 1", 0}, {u"4294967298", 2}})
        EXPECT_EQ(UnicodeUtils::watol(units(text)), value);
}
