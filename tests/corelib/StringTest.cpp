/*
 * Pins down how strings of 16-bit units share their storage, take bytes, grow, compare, search and
 * edit themselves. Results are made readable by shown, which writes units outside printable ASCII
 * as hex codes, so embedded zeros become visible in the expected text. Where sharing matters, the
 * units() pointers are compared instead of the content. Tables of rows cover ordering, searching,
 * replacing and letter case; other tests lead one string through a chain of edits, where each
 * result is the input of the next.
 */
#include "Text.h"

#include <gtest/gtest.h>

using namespace QxCore;

namespace
{

String repeated(unsigned short unit, int count)
{
    String text;
    text.setup(unit, count);
    return text;
}

// Taken with its length of 5, this keeps its zeros; taken without one, it ends at the first zero
// and gives "a".
const unsigned short WITHZERO[] = {'a', 0, 'b', 0, 0};

} // namespace

TEST(Strings, ShareTheirUnitsUntilOneChanges)
{
    const String first("abc");
    String second(first);
    EXPECT_EQ(second.units(), first.units());
    // A part that covers the whole text is no new block but the shared one.
    EXPECT_EQ(first.substr(0, 100).units(), first.units());
    second.set(1, 'x');
    EXPECT_EQ(shown(first), "abc");
    EXPECT_EQ(shown(second), "axc");

    String alone(first);
    // A string made unique hands out separate blocks, both to the copy constructor and to
    // assignment.
    alone.makeUnique();
    const String copy(alone);
    EXPECT_NE(copy.units(), alone.units());
    second = alone;
    EXPECT_NE(second.units(), alone.units());
    EXPECT_TRUE(second == first);
}

TEST(Strings, WithoutUnitsAreOne)
{
    // Strings without units use one common block, however they became empty, so comparing pointers
    // is enough here.
    const unsigned short* const empty = String().units();
    EXPECT_EQ(String("").units(), empty);
    EXPECT_EQ(String(static_cast<const char*>(nullptr)).units(), empty);
    EXPECT_EQ(String(static_cast<const unsigned short*>(nullptr), 5).units(), empty);
    // The first unit here is a zero, which makes the string empty in spite of the length 3.
    EXPECT_EQ(String(WITHZERO + 1, 3).units(), empty);
    EXPECT_EQ(String::emptyString().units(), empty);
    String text("abc");
    text.erase(0, 3);
    EXPECT_EQ(text.units(), empty);
}

TEST(Strings, TakeBytesUnitsAndSingleCharacters)
{
    // The byte has to become unit E9; widened as a signed char it would be FFE9.
    EXPECT_EQ(shown("caf\xE9"), "caf<E9>");
    EXPECT_EQ(shown(String(WITHZERO, 5)), "a<0>b<0><0>");
    EXPECT_EQ(shown(String(WITHZERO)), "a");
    String text("old");
    EXPECT_EQ(shown(text = '\xE9'), "<E9>");
    EXPECT_EQ(shown(text = static_cast<unsigned short>(0x20AC)), "<20AC>");
    // Assigning a zero character empties the string, while appending a zero unit below adds it to
    // the content.
    EXPECT_EQ(shown(text = '\0'), "");
    EXPECT_EQ(shown(text = "new"), "new");
    EXPECT_EQ(shown(text = static_cast<const char*>(nullptr)), "");
    text += '\xE9';
    text += static_cast<unsigned short>(0);
    text += "x";
    EXPECT_EQ(shown(text + "y" + String("z")), "<E9><0>xyz");
}

TEST(Strings, GrowAndShrinkWithTheirContent)
{
    String text;
    for (int i = 0; i < 100000; ++i)
        text += static_cast<unsigned short>('a' + i % 26);
    EXPECT_EQ(text.length(), 100000);
    // 99999 % 26 is 3, so the last unit is a 'd'.
    EXPECT_EQ(text[99999], 'a' + 99999 % 26);
    text.adjust(5);
    EXPECT_EQ(shown(text), "abcde");
    text.adjust(7);
    EXPECT_EQ(shown(text), "abcde<0><0>");
    text.setup('a', 100000);
    // The units gained by growing must be zero, not the old 'a's left behind the cut.
    text.adjust(5);
    text.adjust(100000);
    EXPECT_EQ(text[99999], 0);
    text.clear();
    EXPECT_TRUE(text.isEmpty() && !*text.units());
    // The largest int as a length has to end in bad_alloc, and the string cleared before must
    // still be empty afterwards.
    EXPECT_THROW(text.adjust(0x7FFFFFFF), std::bad_alloc);
    EXPECT_THROW(text.setup('a', 0x7FFFFFFF), std::bad_alloc);
    EXPECT_TRUE(text.isEmpty());
}

TEST(Strings, TakeThemselvesAsArgument)
{
    // Here the argument lies in the very buffer that is being changed, so it must be read before
    // that buffer is moved, overwritten or freed.
    String text("abc");
    text += text;
    EXPECT_EQ(shown(text), "abcabc");
    // Offset 4 of "abcabc" points at "bc", which is appended.
    text += text.units() + 4;
    EXPECT_EQ(shown(text), "abcabcbc");
    text.insert(text, 1);
    EXPECT_EQ(shown(text), "aabcabcbcbcabcbc");
    text = "aba";
    // Both letters a of "aba" become "aba". Inserted text is not searched again, or this would not
    // end.
    EXPECT_EQ(text.replaceAll("a", text, 0), 2);
    EXPECT_EQ(shown(text), "abababa");
    EXPECT_EQ(text.replace(text, text, 0), 0);
    EXPECT_EQ(shown(text), "abababa");
    text = text.units() + 4;
    EXPECT_EQ(shown(text), "aba");
}

TEST(Strings, AreOrderedByTheirUnits)
{
    // Where two units differ, the result is their difference, as 32 for 'a' against 'A'. Where one
    // text ends first, it is 1 or -1, not the value of the next unit.
    struct {
        const char* a;
        const char* b;
        int cmp, ucmp;
    } const rows[] = {
        {"abc", "abc", 0, 0},  {"abc", "abd", -1, -1},       {"abc", "ab", 1, 1},
        {"ab", "abc", -1, -1}, {"abc", "ABC", 'a' - 'A', 0}, {"", "", 0, 0},
        {"", "a", -1, -1},
    };
    for (const auto& [first, second, cmp, ucmp] : rows) {
        // A String, a byte text and a unit pointer as argument have to give the same result.
        const String a(first), b(second);
        EXPECT_EQ(a.cmp(b), cmp);
        EXPECT_EQ(a.cmp(second), cmp);
        EXPECT_EQ(a.cmp(b.units()), cmp);
        EXPECT_EQ(a.ucmp(b), ucmp);
        EXPECT_EQ(a.ucmp(second), ucmp);
        EXPECT_EQ(a.ucmp(b.units()), ucmp);
        EXPECT_EQ(a == b, cmp == 0);
    }
    const String a("abX");
    EXPECT_EQ(a.ncmp("abY", 2), 0);
    EXPECT_EQ(a.ncmp("abY", 3), -1);
    EXPECT_EQ(a.ncmp(String("z"), 0), 0);
    EXPECT_EQ(a.nucmp("ABY", 2), 0);
    EXPECT_EQ(a.nucmp("AB", 3), 1);
    EXPECT_EQ(text(u"\u00E9").ucmp(text(u"\u00C9")), 0);
    // Zeros at the end count: "a<0>b" is not equal to the same text with two more zeros.
    EXPECT_FALSE(String(WITHZERO, 3) == String(WITHZERO, 5));
}

TEST(Strings, FindUnitsAndTexts)
{
    const String text("abcabc");
    // The start is the place where a match may begin, so "bc" backward from 3 skips the one at 4
    // and finds 1. Forward, a negative start means 0. Backward, a negative start or one past the
    // end means the last possible place. An empty pattern is found at the start itself as long as
    // that is at most the length 6.
    struct {
        const char* pattern;
        int start;
        bool backward;
        int place;
    } const rows[] = {
        {"c", 0, false, 2},       {"c", 3, false, 5}, {"c", -9, false, 2},  {"c", 6, false, -1},
        {"c", 9, true, 5},        {"c", 4, true, 2},  {"a", -5, true, 3},   {"bc", 2, false, 4},
        {"bc", -1, true, 4},      {"bc", 3, true, 1}, {"cab", 0, false, 2}, {"x", 0, false, -1},
        {"abcabcd", 0, true, -1}, {"", 2, false, 2},  {"", 7, false, -1},   {"", 99, true, 6},
    };
    for (const auto& row : rows)
        EXPECT_EQ(text.find(row.pattern, row.start, row.backward), row.place)
            << row.pattern << " from " << row.start;

    const auto unit = [](char c) { return static_cast<unsigned short>(c); };
    EXPECT_EQ(text.find(unit('b'), 2, false), 4);
    EXPECT_EQ(text.find(unit('b'), 99, true), 4);
    // A single unit differs from a text here, for which a negative start searches backward from
    // the end.
    EXPECT_EQ(text.find(unit('b'), -5, true), -1); // looks at the first unit only
    EXPECT_EQ(text.find(unit('a'), -5, true), 0);
    EXPECT_EQ(text.find(unit('\0'), 6, true), 6); // or at the end
    // A null pattern counts as found at 0, although the search starts at 3.
    EXPECT_EQ(text.find(static_cast<const unsigned short*>(nullptr), 3), 0);

    EXPECT_EQ(text.findAny("cb", 2), 2);
    EXPECT_EQ(text.findAny("xyz", 0), -1);
    // With no units to look for, the start comes back unchanged, even past the end; a negative
    // start finds nothing and is not clamped.
    EXPECT_EQ(text.findAny("", 7), 7);
    EXPECT_EQ(text.findAny("a", 7), -1);
    EXPECT_EQ(text.findAny("a", -1), -1);
}

TEST(Strings, AreEdited)
{
    String text("abcdef");
    const String before = text;
    // A place before the start or at the end erases nothing, and the unchanged pointer shows that
    // not even a copy was made.
    text.erase(-1, 3);
    text.erase(6, 1);
    EXPECT_EQ(text.units(), before.units());
    text.erase(1, 2);
    EXPECT_EQ(shown(text), "adef");
    // A count of -1 erases up to the end.
    text.erase(2, -1);
    EXPECT_EQ(shown(text), "ad");
    text.insert("xy", 1);
    // Insertion places are clamped: -4 puts the bracket in front, 99 puts the other one at the
    // end.
    text.insert("[", -4);
    text.insert("]", 99);
    text.insert(static_cast<unsigned short>('|'), 2);
    text.insert("", 1);
    EXPECT_EQ(shown(text), "[a|xyd]");
    // Setting a unit past the end is ignored and does not lengthen the text.
    text.set(9, 'z');
    EXPECT_EQ(shown(before), "abcdef");

    EXPECT_EQ(shown(before.substr(2, 100)), "cdef");
    // The start moves up to 0 without shortening the count, so two units are returned.
    EXPECT_EQ(shown(before.substr(-3, 2)), "ab");
    EXPECT_EQ(shown(before.substr(6, 1)), "");
}

TEST(Strings, ReplaceOneOrAll)
{
    struct {
        const char* text;
        const char* pattern;
        const char* replacement;
        int start, count;
        const char* result;
    } const rows[] = {
        {"aaa", "a", "aa", 0, 3, "aaaaaa"}, {"aaa", "a", "", 1, 2, "a"},
        {"abab", "ab", "x", 0, 2, "xx"},    {"abab", "ab", "ba", -4, 2, "baba"},
        {"abc", "", "x", 0, 0, "abc"},      {"aaaa", "aa", "b", 1, 1, "aba"},
        {"aaa", "aaa", "", 0, 1, ""},
    };
    // The result is the number of replacements. In "aaaa" from 1, the match at 1 takes two units
    // and the single one left cannot match again, so the count is 1 and the text "aba".
    for (const auto& row : rows) {
        String text(row.text);
        EXPECT_EQ(text.replaceAll(row.pattern, row.replacement, row.start), row.count) << row.text;
        EXPECT_EQ(shown(text), row.result);
    }
    String text("abcb");
    const String before = text;
    // A single replacement returns its place: 1 in "abcb", then 5 in "aXYZcb", then -1 as no b is
    // left.
    EXPECT_EQ(text.replace("b", "XYZ", 0), 1);
    EXPECT_EQ(text.replace("b", "", 2), 5);
    EXPECT_EQ(text.replace("b", "c", 0), -1);
    EXPECT_EQ(shown(text), "aXYZc");
    EXPECT_EQ(shown(before), "abcb");
    text = before;
    const unsigned short b = 'b', x = 'x';
    EXPECT_EQ(text.replace(b, x, 2), 3);
    EXPECT_EQ(text.replaceAll(b, x, 0), 1);
    EXPECT_EQ(shown(text), "axcx");
}

TEST(Strings, AreTakenApart)
{
    String text(" a , b");
    // The part before the separator is returned without its outer blanks, and the text keeps what
    // follows, blanks included. An empty separator changes nothing; a missing one hands over the
    // whole text and leaves it empty.
    EXPECT_EQ(shown(text.split(',')), "a");
    EXPECT_EQ(shown(text), " b");
    EXPECT_EQ(shown(text.split("")), "");
    EXPECT_EQ(shown(text), " b");
    EXPECT_EQ(shown(text.split("::")), "b");
    EXPECT_EQ(shown(text), "");
    text = "key::";
    EXPECT_EQ(shown(text.split("::")), "key");
    EXPECT_EQ(shown(text), "");

    for (const auto& [blanks, bare] : std::initializer_list<std::pair<const char*, const char*>>{
             {"\t  x \n", "x"}, {"   ", ""}, {"a b", "a b"}, {"", ""}, {"\x7F", "<7F>"}}) {
        text = blanks;
        text.strip();
        EXPECT_EQ(shown(text), bare);
    }
}

TEST(Strings, ChangeTheirCase)
{
    struct {
        const char* text;
        const char* lower;
        const char* upper;
        const char* mixed;
    } const rows[] = {
        {"hello world;good.day", "hello world;good.day", "HELLO WORLD;GOOD.DAY",
         "Hello World;Good.Day"},
        {"1st PLACE", "1st place", "1ST PLACE", "1st Place"},
        {"\xC9"
         "COLE",
         "<E9>cole", "<C9>COLE", "<C9>cole"},
        {"12", "12", "12", "12"},
    };
    for (const auto& row : rows) {
        String text(row.text);
        // The return value tells whether anything changed, which the row shows by its text
        // differing from the expected one.
        EXPECT_EQ(text.toLower(), shown(row.text) != row.lower);
        EXPECT_EQ(shown(text), row.lower);
        text = row.text;
        EXPECT_EQ(text.toUpper(), shown(row.text) != row.upper);
        EXPECT_EQ(shown(text), row.upper);
        text = row.text;
        // A letter is raised at the start and after a blank, semicolon or full stop, the others
        // are lowered. In "1st PLACE" the digit takes the first position, so the s stays small.
        EXPECT_EQ(text.toMixed(), shown(row.text) != row.mixed);
        EXPECT_EQ(shown(text), row.mixed);
    }
    // The copy shares its units with the original, so changing its case must first separate the
    // two.
    const String sharp = repeated('a', 300);
    String copy = sharp;
    copy.toUpper();
    EXPECT_EQ(sharp[299], 'a');
    EXPECT_EQ(copy[299], 'A');
}
