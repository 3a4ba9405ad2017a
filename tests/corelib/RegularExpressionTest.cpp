#include "corelib/QxCore.h"

#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <string>
#include <thread>

using namespace QxCore;

namespace
{

// "0-3 1-2 -" for a match of three units, a group that took one and one that took no part.
std::string slots(const RegExp& expression, const String& text, int start = 0)
{
    if (!expression.good())
        return "bad";
    const std::unique_ptr<Capture[]> captures(expression.createCaptureList());
    if (!expression.match(text, start, captures[0]))
        return "no";
    std::string out;
    for (int i = 0; i < expression.getCaptureLength(); ++i) {
        out += i ? " " : "";
        if (captures[i].start < 0)
            out += "-";
        else
            out += std::to_string(captures[i].start) + "-" + std::to_string(captures[i].end);
    }
    return out;
}

struct Case {
    const char* pattern;
    const char* text;
    const char* expected;
    int flags = 0;
    int start = 0;
};

void check(std::initializer_list<Case> cases)
{
    for (const Case& row : cases) {
        const RegExp expression(row.pattern, row.flags);
        EXPECT_EQ(slots(expression, row.text, row.start), row.expected)
            << row.pattern << " on '" << row.text << "'";
    }
}

String repeated(const char* unit, int count)
{
    String text;
    for (int i = 0; i < count; ++i)
        text += unit;
    return text;
}

constexpr int I = RegExp::IGNORE_CASE, M = RegExp::MULTILINE;

} // namespace

TEST(RegularExpression, FindsTheFirstPlaceFromTheStart)
{
    check({
        {"b", "abab", "1-2"},
        {"b", "abab", "3-4", 0, 2},
        {"", "abc", "0-0"},
        {"", "", "0-0"},
        {"x*", "aaa", "0-0"},
        {"a", "a", "no", 0, 1},
        {"", "a", "no", 0, -1},
        {"", "", "no", 0, 1},
    });
    EXPECT_EQ(slots(RegExp(), "abc"), "0-0");
}

TEST(RegularExpression, QuantifiersTakeAsManyOrAsFewAsTheyCan)
{
    check({
        {"a.*c", "abcbc", "0-5"},
        {"a.*?c", "abcbc", "0-3"},
        {"ab+c", "ac abbc", "3-7"},
        {"ab?c", "abbc ac", "5-7"},
        {"ab??", "ab", "0-1"},
        {"a{2}", "aaa", "0-2"},
        {"a{2,}", "a aaaa", "2-6"},
        {"a{1,2}", "aaa", "0-2"},
        {"a{2,1}", "aaa", "0-2"},
        {"a{1,2}?b", "aab", "0-3"},
        {"a{,2}", "aa a{,2}", "3-8"},
        {"a{x", "a{x", "0-3"},
        {"{,*b", "{,,,b", "0-5"},
        {"a{99999999999}", "aaa", "no"},
        {"a{0,99999999999}", "aaa", "0-3"},
        {"(ab)*c", "ababc", "0-5 2-4"},
        {"(a*b)*c", "aabbc", "0-5 3-4"},
        {"(?:ab){2}", "abab", "0-4"},
        {"(a*)*b", "aab", "0-3 2-2"},
        {"..*b", "aabb", "0-4"},
        {"...+", "abc", "0-3"},
        {"a{2}{2}", "aaaaa", "0-4"},
    });
}

TEST(RegularExpression, OnlyWhatHasAGreedIsTriedAgain)
{
    check({
        {"(a|ab)c", "abc", "no"},
        {"(a|ab)c", "abcd", "no"},
        {"(a|ab)(c|bcd)", "abcd", "0-4 0-1 1-4"},
        {"(a+)(ab)", "aaab", "0-4 0-2 2-4"},
        {"(\\w+)\\.(\\w+)", "see x.yz", "4-8 4-5 6-8"},
        {"(a*|b)c", "aac", "0-3 0-2"},
        {"((a+)b|a+)ac", "aaac", "0-4 0-2 -"},
        {"(\\w+,)*end", "a,b,end", "0-7 2-4"},
        {"(?:ab|a+?)+bb", "babb", "1-4"},
        {"(a.+?){1,2}\\b", "baaa", "1-4 1-4"},
    });
}

TEST(RegularExpression, GroupsThatTookNoPartStayUnset)
{
    check({
        {"(a)|b", "b", "0-1 -"},
        {"(|a)", "a", "0-0 0-0"},
        {"a|", "b", "0-0"},
        {"x|y|z", "az", "1-2"},
        {"(?:(a)x)?ab", "ab", "0-2 -"},
        {"(a)*x|ab", "ab", "0-2 -"},
        {"(?:(a)|b)*", "ab", "0-2 -"},
        {"(?:(?:b)+|(a))*", "ab", "0-2 -"},
        {"(?:(a+)|(b+))bc", "bbbc", "0-4 - 0-2"},
        {"((a)(?:b))(c)", "abc", "0-3 0-2 0-1 2-3"},
    });
}

TEST(RegularExpression, ClassesHoldUnitsRangesAndEscapes)
{
    check({
        {"[a-c-e]+", "xa-ecd", "1-5"}, {"[-a]+", "b-a", "1-3"},     {"[a-]+", "b-a", "1-3"},
        {"[\\d-z]+", "y5-z", "1-4"},   {"[a\\-c]+", "b-ac", "1-4"}, {"[a\\x2dc]+", "-abc", "1-4"},
        {"[^ab\\d]", "a5", "no"},      {"[^ab\\d]", "a5c", "2-3"},  {"[^a-z]", "abC", "2-3"},
        {"[^\\d]", "12x", "2-3"},      {"[^\\s]", " x", "1-2"},     {"[^x]", "x", "no"},
        {"[]a", "a]a", "no"},          {"[^]a", "\na ba", "3-5"},   {"[.*(]+", "a.(*", "1-4"},
        {"[\\b]", "a\b", "1-2"},       {"[\\1]", "a\1", "1-2"},     {"\\D\\S\\W", "1a-!", "1-4"},
        {"\\w+", "-a_9Z-", "1-5"},     {"a.c", "a\nc abc", "4-7"},
    });
}

TEST(RegularExpression, EscapesStandForUnits)
{
    check({
        {"\\x4a\\x4A", "JJ", "0-2"},
        {"\\x4", "x4", "0-2"},
        {"\\u004a", "J", "0-1"},
        {"\\u04", "u04", "0-3"},
        {"\\o112", "J", "0-1"},
        {"\\o11", "o11", "0-3"},
        {"\\cA\\ca", "\1\1", "0-2"},
        {"\\t\\n\\r\\f\\v", "\t\n\r\f\v", "0-5"},
        {"\\12", "\n", "0-1"},
        {"\\18", "\0018", "0-2"},
        {"\\0101", "\b1", "0-2"},
        {"\\*\\.\\\\", "*.\\", "0-3"},
        {"a)]}", "a)]}", "0-4"},
        {"(a)\\18", "aa\0018", "1-4 1-2"},
    });
    const unsigned short zero[] = {'a', 0, 'x', 'y'};
    EXPECT_EQ(slots(RegExp("\\0xy", 0), String(zero, 4)), "1-4");
}

TEST(RegularExpression, BackReferencesRepeatWhatTheGroupMatched)
{
    check({
        {"(a+)-\\1", "aa-aa", "0-5 0-2"},
        {"(['\"]).*?\\1", "say 'a\"b'", "4-9 4-5"},
        {"\\1(a)", "a", "0-1 0-1"},
        {"(a)\\1", "aA", "0-2 0-1", I},
        {"(a)\\1", "aA", "no"},
        {"(a)(b)(c)(d)(e)(f)(g)(h)(i)(j)\\10", "abcdefghijj",
         "0-11 0-1 1-2 2-3 3-4 4-5 5-6 6-7 7-8 8-9 9-10"},
    });
}

TEST(RegularExpression, PlacesAndLookAheadTakeNoText)
{
    check({
        {"^b", "ab", "no"},
        {"^b", "a\nb", "2-3", M},
        {"^", "a\nb", "2-2", M, 1},
        {"a$", "a\na", "2-3"},
        {"a$", "a\na", "0-1", M},
        {"^$", "", "0-0"},
        {"\\bfoo\\b", "afoo a foo", "7-10"},
        {"b\\b", "ab", "1-2"},
        {"b\\B", "ab", "no"},
        {" \\b", "ab ", "no"},
        {" \\B", "ab ", "2-3"},
        {"(?=a)a", "a", "0-1"},
        {"(?!a).", "ab", "1-2"},
        {"(?=(a))\\w+", "bab", "1-3 1-2"},
        {"(?!(a)b)a", "abac", "2-3 -"},
        {"a(?!b)", "ab", "no"},
        {"a(?!b)", "a", "0-1"},
    });
}

TEST(RegularExpression, LookAheadTriesAllItsWays)
{
    check({
        {"(?=.*\\d)\\w+", "ab1cd", "0-5"},
        {"(?=.*\\d)\\w+", "abcd", "no"},
        {"^(?=.*[a-z])(?=.*\\d).{4,}$", "x9yz", "0-4"},
        {"(?=(a*)ab)a+", "caaab", "1-4 1-3"},
        {"(?!.*b)a", "abaa", "2-3"},
        {"(?:(?=a*b)\\w)+", "aabaa", "0-3"},
    });
}

TEST(RegularExpression, IgnoresCaseInTextsAndClasses)
{
    check({
        {"aBc", "xAbC", "1-4", I},
        {"aBc", "xAbC", "no"},
        {"[a-c]+", "xABC", "1-4", I},
        {"[XY]+", "axy", "1-3", I},
        {"[^x]", "X", "no", I},
    });
    const unsigned short upper[] = {0xC4, 0x416}, lower[] = {0xE4, 0x436};
    EXPECT_EQ(slots(RegExp(String(upper, 2), I), String(lower, 2)), "0-2");
}

TEST(RegularExpression, RefusesBrokenPatterns)
{
    for (const char* pattern :
         {"(",   "(a",  "(?a)", "(?", "[",    "[a",    "[^",     "a**", "a+?+", "*",
          "a|*", "(+)", "{2}",  "\\", "\\c1", "[\\B]", "\\2(a)", "\\1", "\\0",  "a|(b"}) {
        const RegExp expression(pattern, 0);
        EXPECT_FALSE(expression.good()) << pattern;
        Capture whole;
        EXPECT_FALSE(expression.match("a", 0, whole)) << pattern;
        EXPECT_EQ(whole.start, -1);
    }
}

TEST(RegularExpression, BoundsGroupsAndNesting)
{
    EXPECT_FALSE(RegExp(repeated("(a)", 70000), 0).good());
    EXPECT_EQ(RegExp(repeated("()", 65534), 0).getCaptureLength(), 65535);
    EXPECT_FALSE(RegExp(repeated("(", 200000), 0).good());
    EXPECT_FALSE(RegExp(repeated("(", 200000) + repeated(")", 200000), 0).good());
    EXPECT_FALSE(RegExp(String("a") + repeated("{1}", 200000), 0).good());
    EXPECT_EQ(slots(RegExp(repeated("(?:", 100) + "a" + repeated(")*", 100), 0), "aa"), "0-2");
    EXPECT_EQ(slots(RegExp(repeated("a?", 200000), 0), "aaa"), "0-3");
}

TEST(RegularExpression, AMatchLeavesNoTraceInTheNext)
{
    const RegExp expression("(a|ab)(c|bcd)", 0);
    const RegExp greedy("(a+|ab*)c", 0);
    const std::string fresh = slots(greedy, "abc");
    for (int i = 0; i < 10; ++i) {
        EXPECT_EQ(slots(expression, "abcd"), "0-4 0-1 1-4");
        slots(greedy, "abbbbbbbb");
        EXPECT_EQ(slots(greedy, "abc"), fresh);
    }
}

// Counts the questions, and gives up at one of them.
struct Waiter : RegExp::Patience {
    explicit Waiter(int last) : last(last) {}
    bool lasts() override { return ++questions < last; }

    int questions = 0, last;
};

TEST(RegularExpression, AMatchEndsWhenPatienceDoes)
{
    const RegExp endless("(?:a*)*(?:a*)*(?:a*)*(a*)*b", 0);
    const std::unique_ptr<Capture[]> captures(endless.createCaptureList());
    Waiter three(3), many(1000000);
    EXPECT_FALSE(endless.match(repeated("a", 1000), 0, captures[0], &three));
    EXPECT_EQ(three.questions, 3);
    EXPECT_EQ(captures[1].start, -1);
    EXPECT_TRUE(endless.match("aab", 0, captures[0], &many));
    EXPECT_EQ(captures[0].end, 3);
    EXPECT_EQ(many.questions, 0);
}

TEST(RegularExpression, TheOneWhoIsAskedMayMatchTheSame)
{
    struct Matcher : RegExp::Patience {
        explicit Matcher(const RegExp& same) : same(same) {}
        bool lasts() override { return inner = slots(same, "xababcc"), true; }
        const RegExp& same;
        std::string inner;
    };
    const RegExp expression("(ab)*cc", 0);
    Matcher matcher(expression);
    Capture captures[2];
    EXPECT_TRUE(expression.match(repeated("ab", 300) + "c abcc", 0, captures[0], &matcher));
    EXPECT_EQ(matcher.inner, "1-7 3-5");
    EXPECT_EQ(captures[0].start, 602);
    EXPECT_EQ(captures[1].end, 604);
}

// Lower limits of a quantifier use the repetitions that are known, as the steps show.
TEST(RegularExpression, AFailingSearchTakesStepsWithTheSquareAtTheMost)
{
    for (const char* pattern : {"(ab)*c", "(?:ab)*?c", "(?:a|b)+c", "(a+b)*c"}) {
        Waiter patient(1000000);
        Capture captures[2];
        EXPECT_FALSE(RegExp(pattern, 0).match(repeated("ab", 1000), 0, captures[0], &patient));
        EXPECT_LT(patient.questions, 2000) << pattern;
    }
}

// Only what can change the outcome is tried again.
TEST(RegularExpression, OrdinaryPatternsTakeFewSteps)
{
    const String optional = repeated("[a]?", 40), lazy = repeated("[a]??", 40);
    const struct {
        String pattern, text;
        bool isFound;
    } cases[] = {
        {"^(\"(\\\\.|[^\"\\\\])*?\"|[,:{}a-z])+?$", repeated("{\"tag\":\"title\"},", 1000), true},
        {String("X") + optional + "|Y", "hello, world", false},
        {optional + "Z", "hello, world", false},
        {lazy + "Z", "hello, world", false},
        {String("^(") + optional + ")$", "zzz", false},
    };
    for (const auto& row : cases) {
        const RegExp expression(row.pattern, 0);
        const std::unique_ptr<Capture[]> captures(expression.createCaptureList());
        Waiter patient(1000);
        EXPECT_EQ(expression.match(row.text, 0, captures[0], &patient), row.isFound);
        EXPECT_LT(patient.questions, 50) << row.pattern.encode(Encoder::getUtf8());
    }
}

TEST(RegularExpression, CopiesWorkAloneAndInSeveralThreads)
{
    RegExp copy;
    {
        const RegExp original("(\\w+)=(\\d+)", RegExp::GLOBAL | I);
        copy = original;
    }
    EXPECT_EQ(copy.getFlags(), RegExp::GLOBAL | I);
    EXPECT_TRUE(copy.getPattern() == "(\\w+)=(\\d+)");

    InitTerm::setMT();
    std::string results[4];
    std::vector<std::thread> threads;
    for (std::string& result : results)
        threads.emplace_back([&result, copy] {
            for (int i = 0; i < 200; ++i)
                result = slots(copy, "a = b; size=12");
        });
    for (std::thread& thread : threads)
        thread.join();
    for (const std::string& result : results)
        EXPECT_EQ(result, "7-14 7-11 12-14");
}

// Whatever the pattern, the slots lie inside the text.
TEST(RegularExpression, RandomPatternsAndTextsEndCleanly)
{
    static const char* const pieces[] = {
        "a", "b",     ".", "*",  "+", "?",   "|",   "(",   ")",   "[",   "]",  "^",   "$",
        "-", "{1,2}", "{", "\\", "1", "(?:", "(?=", "(?!", "\\b", "\\w", "*?", "[^a", "\\1"};
    std::mt19937 random(9);
    int good = 0;
    for (int round = 0; round < 20000; ++round) {
        String pattern, text;
        for (int i = random() % 12; i >= 0; --i)
            pattern += pieces[random() % std::size(pieces)];
        for (int i = random() % 10; i > 0; --i)
            text += "ab-\n1"[random() % 5];
        const RegExp expression(pattern, random() % 8);
        if (!expression.good())
            continue;
        ++good;
        const std::unique_ptr<Capture[]> captures(expression.createCaptureList());
        if (!expression.match(text, 0, captures[0]))
            continue;
        for (int i = 0; i < expression.getCaptureLength(); ++i) {
            if (captures[i].start >= 0) {
                ASSERT_LE(captures[i].start, captures[i].end);
                ASSERT_LE(captures[i].end, text.length());
            }
        }
    }
    EXPECT_GT(good, 2000);
}
