/*
 * Tests the conversions between a text and its written forms: line ends, URI escapes and quoted
 * literals. They work in place or take what they have read off the front of the text, so the
 * tables check the text afterwards as well as the result. A failed conversion has to leave its
 * source unchanged. The helper shown() writes units that don't print as hex in angle brackets.
 */
#include "Text.h"

#include <gtest/gtest.h>

using namespace QxCore;

TEST(Notations, RewriteLineEnds)
{
    // A carriage return followed by a line feed counts as one line end, so "\r\r\n\n" has three.
    // An unknown kind still finds and counts the line ends but puts nothing in their place.
    struct {
        const char* text;
        String::CRLFEncoding kind;
        int count;
        const char* result;
    } const rows[] = {
        {"a\r\nb\rc", String::LF_LF, 2, "a\nb\nc"},   {"a\nb", String::LF_LF, 1, "a\nb"},
        {"a\nb\r", String::LF_CRLF, 2, "a\r\nb\r\n"}, {"\r\r\n\n", String::LF_CR, 3, "\r\r\r"},
        {"a\rb", String::LF_SYSTEM, 1, "a\nb"},       {"ab", String::LF_CR, 0, "ab"},
        {"a\r\nb", String::CRLFEncoding(7), 1, "ab"},
    };
    for (const auto& row : rows) {
        String text(row.text);
        EXPECT_EQ(text.convertLF(row.kind), row.count);
        EXPECT_EQ(shown(text), shown(row.result));
    }
}

TEST(Notations, EncodeAndDecodeURIs)
{
    String uri = text(u"a b/\u00E9");
    EXPECT_TRUE(uri.encodeURI(""));
    EXPECT_EQ(shown(uri), "a%20b%2F%C3%A9");
    uri = text(u"a b/\u00E9");
    // The argument lists characters that stay as they are; with "" the slash becomes %2F.
    EXPECT_TRUE(uri.encodeURI("/"));
    EXPECT_EQ(shown(uri), "a%20b/%C3%A9");
    EXPECT_TRUE(uri.decodeURI());
    EXPECT_TRUE(uri == text(u"a b/\u00E9"));
    // Half of a surrogate pair has no UTF-8 form, so encoding fails and the text stays.
    uri = text(u"a\xDC00");
    EXPECT_FALSE(uri.encodeURI(""));
    EXPECT_EQ(shown(uri), "a<DC00>");

    // The bytes are read as UTF-8. %FF can't occur there and becomes a question mark, while a
    // properly encoded U+FFFD comes through as itself.
    for (const auto& [encoded, decoded] :
         std::initializer_list<std::pair<const char*, const char*>>{
             {"%FF", "?"}, {"%c3%a9%41", "<E9>A"}, {"%EF%BF%BD", "<FFFD>"}, {"%00", "<0>"}}) {
        uri = encoded;
        EXPECT_TRUE(uri.decodeURI());
        EXPECT_EQ(shown(uri), decoded);
    }
    // "%41%" begins with a valid escape and still isn't changed: decoding is all or nothing.
    for (const char* damaged : {"a%2", "a%G1", "%41%"}) {
        uri = damaged;
        EXPECT_FALSE(uri.decodeURI());
        EXPECT_EQ(shown(uri), damaged);
    }
}

TEST(Notations, QuoteTexts)
{
    const String plain = text(u"a\"b\t\\\u0001\u007F\u00E9");
    EXPECT_EQ(shown(plain.escape(false)), "\"a\\\"b\\t\\\\\\x01\\x7F<E9>\"");
    EXPECT_EQ(shown(plain.escape(true)), "\"a\\\"b\\t\\\\\\x01\\x7F\\u00E9\"");
    String literal = plain.escape(true), back;
    EXPECT_TRUE(literal.parse(back));
    EXPECT_TRUE(back == plain);
    String longText;
    longText.setup('a', 40000);
    // The 40000 letters and the two quotes.
    EXPECT_EQ(longText.escape(false).length(), 40002);
}

TEST(Notations, ReadLiteralsOffTheFront)
{
    // An octal escape takes up to three digits as long as the value fits into a byte: \377 is FF,
    // but \400 is read as \40, a space, followed by 0. Only the digits 0 to 7 count, so \08 is a
    // zero and an 8. An unquoted text ends at the line feed. On failure out holds what was read so
    // far and the text is left whole; \U00110000 fails because code points end at 10FFFF.
    struct {
        const char* text;
        bool good;
        const char* out;
        const char* rest;
    } const rows[] = {
        {"'it\\'s', rest", true, "it's", ", rest"},
        {"'\\101\\x41\\u0041\\U00000041'", true, "AAAA", ""},
        {"\"\\U0001F600\"", true, "<D83D><DE00>", ""},
        {"'\\0\\08\\377\\400\\q'", true, "<0><0>8<FF> 0q", ""},
        {"'a\\\r\nb\\\nc'", true, "abc", ""},
        {"", true, "", ""},
        {"plain", true, "plain", ""},
        {"plain\\", true, "plain", ""},
        {"line\nnext", true, "line", "line<A>next"},
        {"$$$/key=text^C", true, "text<A9>", ""},
        {"$$$/key=text\n", true, "text", "$$$/key=text<A>"},
        {"'abc", false, "abc", "'abc"},
        {"'abc\\", false, "abc", "'abc\\"},
        {"'a\nb'", false, "a", "'a<A>b'"},
        {"'a\\x4'", false, "a", "'a\\x4'"},
        {"'a\\U00110000'", false, "a", "'a\\U00110000'"},
    };
    for (const auto& row : rows) {
        // The old content shows that out is overwritten even if the text is empty.
        String text(row.text), out("old");
        EXPECT_EQ(text.parse(out), row.good) << row.text;
        EXPECT_EQ(shown(out), row.out) << row.text;
        EXPECT_EQ(shown(text), row.rest) << row.text;
    }
}
