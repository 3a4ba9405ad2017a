/*
 * Exercises the wide string type, its conversion to and from narrow text, file name patterns and
 * printf-like formatting. Cases run an operation and compare the outcome with literal bytes, texts
 * or return values, so they fix the saved format too. Stream cases write to a memory stream, then
 * read its bytes or rewind and load it.
 */
#include "GermanLocale.h"
#include "Streams.h"

#include <clocale>
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

e3_STRING String(const wchar_t* text)
{
    e3_STRING string;
    string.Set(text);
    return string;
}

std::wstring Format(const wchar_t* format, ...)
{
    va_list args;
    va_start(args, format);
    const std::wstring text = e3Format(format, args);
    va_end(args);
    return text;
}

} // namespace

TEST(String, IsStoredInOneByteACharacterWhereThatIsEnough)
{
    const auto save = [](const wchar_t* text, uint16_t id) {
        const auto stream = NewMemoryStream();
        String(text).Save(stream.get(), id);
        return Bytes(stream.get());
    };
    EXPECT_THAT(save(L"ab", 0), ElementsAre(0, 2, 'a', 'b'));
    // The euro sign does not fit in a byte, so both letters take two, high byte first. The leading
    // word FF FE is -2 when signed: a negative length marks the wide form.
    EXPECT_THAT(save(L"a\u20AC", 0), ElementsAre(0xFF, 0xFE, 0, 'a', 0x20, 0xAC));
    // With an id the text is wrapped in a chunk: the id, then a four-byte size that counts its own
    // header, 2 + 4 + 4 = 10.
    EXPECT_THAT(save(L"ab", 0x101), ElementsAre(1, 1, 0, 0, 0, 10, 0, 2, 'a', 'b'));
    EXPECT_THAT(save(L"", 0), ElementsAre(0, 0));
    // Without an id an empty text still writes its zero length; with one it leaves no chunk at
    // all.
    EXPECT_THAT(save(L"", 0x101), ElementsAre());
}

TEST(String, ComesBackFromAStreamAndLeavesItInStep)
{
    for (const std::wstring& text :
         {std::wstring(L"abc"), std::wstring(L"\u00E9\u20AC\U0001F600"), std::wstring(),
          std::wstring(40000, 'x'), std::wstring(40000, 0x20AC)}) {
        const auto stream = NewMemoryStream();
        String(text.c_str()).Save(stream.get(), 0);
        stream->WriteWord(0x1234);
        stream->Seek(0, e3_SEEK_START);
        e3_STRING loaded = String(L"old");
        loaded.Load(stream.get());
        // The length is a signed 16-bit word, so of 40000 letters only the first 32767 are saved.
        EXPECT_EQ(loaded, String(text.substr(0, 32767).c_str()));
        EXPECT_EQ(stream->ReadWord(), 0x1234);
    }
}

// GTK programs run in any locale; names of files must survive all of them.
TEST(String, KeepsEveryLetterInEveryLocale)
{
    for (const char* locale : {"C", "C.UTF-8"}) {
        // setlocale returns storage that its next call may overwrite, hence the copy.
        const std::string previous = setlocale(LC_ALL, nullptr);
        ASSERT_TRUE(setlocale(LC_ALL, locale));
        for (const char* name : {"plain", "\xC3\xA9.png", "\xE2\x82\xAC"}) {
            e3_STRING string;
            string.Set(name);
            char back[64];
            string.Get(back, 64);
            EXPECT_STREQ(back, name) << "in " << locale;
            EXPECT_EQ(QueryAtoWBufSize(name), string.Length() + 1);
        }
        setlocale(LC_ALL, previous.c_str());
    }
    EXPECT_EQ(e3Wide("caf\xE9"), L"caf\u00E9") << "one byte a letter, as old files have it";
}

TEST(String, ComparesTheOtherTextAgainstItself)
{
    EXPECT_EQ(String(L"a").Compare(String(L"a")), 0);
    // The sign is that of the argument against this string, the reverse of wcscmp.
    EXPECT_GT(String(L"a").Compare(String(L"b")), 0);
    EXPECT_LT(String(L"b").Compare(L"a"), 0);
    EXPECT_EQ(String(L"").Compare(String(L"")), 0);
    // A raw empty text gives -1 even against an empty string, and null gives 0 even against "a".
    EXPECT_EQ(String(L"").Compare(L""), -1);
    EXPECT_EQ(String(L"a").Compare(L""), -1);
    EXPECT_EQ(String(L"a").Compare(nullptr), 0);
    EXPECT_EQ(String(L"a").Compare(String(L"")), 1);
    EXPECT_EQ(String(L"ABC").CompareNoCase(String(L"abc")), 0);
    EXPECT_EQ(my_wcsncasecmp(L"ab", L"AB", 5), 0);
    EXPECT_EQ(my_wcscasecmp(L"abc", L"AB"), 1);
}

TEST(String, CanAppendItself)
{
    e3_STRING text = String(L"ab");
    text.Add(text);
    // The argument points into the string's own buffer, which may move while it grows: abab plus
    // its last ab is ababab.
    text.Add(text.GetBuffer() + 2);
    EXPECT_EQ(text, String(L"ababab"));
    EXPECT_FALSE(text.Add(L'\0'));
    text.Set(text.GetBuffer() + 4);
    EXPECT_EQ(text, String(L"ab"));
}

TEST(String, IsCutToTheCallersBufferAndTerminated)
{
    wchar_t wide[4] = L"###";
    char narrow[4] = "###";
    EXPECT_EQ(String(L"abcdef").Get(wide, 4), 3);
    EXPECT_STREQ(wide, L"abc");
    String(L"abcdef").Get(narrow, 4);
    EXPECT_STREQ(narrow, "abc");
    // The a and the three UTF-8 bytes of the euro sign would fill the buffer and leave no room for
    // the terminator, so the sign is dropped whole. The result is still 4.
    EXPECT_EQ(WtoAex(L"a\u20ACb", narrow, 4), 4);
    EXPECT_STREQ(narrow, "a") << "no part of a letter stays";
    EXPECT_EQ(strcpynW(wide, L"x", 0), nullptr);
    EXPECT_STREQ(wide, L"abc");
    strcpynW(wide, L"xyz", 1);
    EXPECT_STREQ(wide, L"");
}

TEST(FilePattern, MatchesNames)
{
    // Case is ignored, "*.*" also takes names without a dot, and a final dot in the pattern stands
    // for no extension. A "-" at the start of a set and a "[" that is never closed stand for
    // themselves.
    const struct {
        const wchar_t *pattern, *name;
        bool matches;
    } cases[] = {
        {L"*.*", L"name", true},
        {L"*.*", L"a.b.c", true},
        {L"*.TXT", L"a.txt", true},
        {L"*.txt", L"a.b.txt", true},
        {L"*.txt", L"a", false},
        {L"a?c", L"ABC", true},
        {L"a?c", L"ac", false},
        {L"[a-c]x", L"bx", true},
        {L"[a-c]x", L"dx", false},
        {L"[-a]x", L"-x", true},
        {L"name.", L"name", true},
        {L"*.", L"name", true},
        {L"*.", L"a.b", false},
        {L"*", L"", true},
        {L"img*.png", L"img12.png", true},
        {L"img*.png", L"im.png", false},
        {L"", L"", true},
        {L"", L"a", false},
        {L"[a", L"[a", true},

    };
    for (const auto& c : cases)
        EXPECT_EQ(CmpNameExW(c.pattern, c.name), c.matches)
            << e3Narrow(c.pattern) << " on " << e3Narrow(c.name);
    EXPECT_TRUE(CmpPatternAndName(L"*.png;*.jpg", L"a.jpg"));
    EXPECT_TRUE(CmpPatternAndName(L"*.png,*.jpg", L"a.jpg"));
    EXPECT_FALSE(CmpPatternAndName(L"", L"a.jpg"));
}

// Messages name files and objects, whose texts are wide, and must read the same on every desktop.
TEST(Format, TakesWideTextsAndWritesNumbersWithAPoint)
{
    {
        const GermanLocale german;
        ASSERT_TRUE(german.isSet);
        // %s takes wide text and %hs narrow text, and 0.5 keeps its point although German writes a
        // comma.
        EXPECT_EQ(Format(L"%s|%hs|%-4d|%g|%5.2f|%%", L"wide \u20AC", "narrow", 7, 0.5, 1.5),
                  L"wide \u20AC|narrow|7   |0.5| 1.50|%");
    }
    EXPECT_EQ(Format(L"%s", std::wstring(5000, 'x').c_str()).size(), 5000u);
    EXPECT_EQ(Format(L"%.5000s", std::wstring(6000, 'x').c_str()).size(), 5000u);
    wchar_t cut[8];
    // The result counts the letters that were stored, 7 and a terminator in 8, not the 10 that
    // were wanted.
    EXPECT_EQ(e3sprintf(cut, 8, L"%s", L"0123456789"), 7);
    EXPECT_STREQ(cut, L"0123456");
}
