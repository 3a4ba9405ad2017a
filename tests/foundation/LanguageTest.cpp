#include "GCore.h"
#include "TempFolder.h"

#include <gmock/gmock.h>

namespace
{

// Makes a file the engine's table of texts.
class Language
{
public:
    explicit Language(const std::string& content)
    {
        folder.Write("language.ln", content);
        g_app_name = L"Viewer";
        isLoaded = InitLangEx(folder.WideFile(L"language.ln").c_str(), nullptr);
    }
    ~Language() { DoneLang(nullptr); }

    bool isLoaded;

private:
    TempFolder folder;
};

std::string Utf16(const std::u16string& text)
{
    return "\xFF\xFE" + std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2);
}

} // namespace

TEST(Language, ReadsItsTexts)
{
    const Language language(
        "; comment 5 = \"no\"\n10 = \"Open\"\r\n12=\"A\\tB\\n\"\n13 = \"$APP_NAME$ \\\"x\\\"\"\n");
    EXPECT_TRUE(language.isLoaded);
    EXPECT_STREQ(Lstr(10), L"Open");
    EXPECT_STREQ(Lstr(11), L"$$$$$$");
    EXPECT_STREQ(Lstr(12), L"A\tB\r\n");
    EXPECT_STREQ(Lstr(13), L"Viewer \"x\"");
    EXPECT_STREQ(LstrEx(5, L"missing"), L"missing");
}

TEST(Language, ReadsWideFiles)
{
    const Language language(Utf16(u"$ comment\r\n10 = \"caf\u00E9 \u20AC $APP_NAME$ 5$\"\r\n"));
    EXPECT_STREQ(Lstr(10), L"caf\u00E9 \u20AC Viewer 5$");
}

TEST(Language, DropsDollarsOnlyBesideTheApplicationsName)
{
    const Language plain("10 = \"5$\"");
    EXPECT_STREQ(Lstr(10), L"5$");
    const wchar_t* const held = Lstr(10);
    const Language named("10 = \"$APP_NAME$ 5$\"");
    EXPECT_STREQ(Lstr(10), L"Viewer 5");
    EXPECT_STREQ(held, L"5$") << "texts stay until the engine stops";
}

TEST(Language, KeepsWhatComesBeforeAMistake)
{
    for (const char* rest :
         {"11 \"x\"", "11 = x", "11 = \"open\n12 = \"x\"", "11 = \"x", "11", "11 = \"\\"}) {
        const Language language(std::string("10 = \"Open\"\n") + rest);
        EXPECT_STREQ(Lstr(10), L"Open") << rest;
        EXPECT_STREQ(Lstr(12), L"$$$$$$") << rest;
    }
    EXPECT_FALSE(Language("").isLoaded);
}

// Anybody can edit the file, and no text of it may read arguments that nobody gave.
TEST(Language, FormatsOnlyWithTheArgumentsThatThereAre)
{
    wchar_t text[256];
    {
        const Language language("34 = \"no %s\"\n35 = \"%d %s %n\"\n");
        Lsprintf(text, 34, L"module");
        EXPECT_STREQ(text, L"no module");
        Lsprintf(text, 35, L"module");
        EXPECT_STREQ(text, L"%d %s %n");
        EXPECT_EQ(Lsprintf(text, 36, L"module"), 0);
        EXPECT_STREQ(text, L"");
    }
    const Language units("2241 = \" KB\"");
    e3FormatSize(1500 * 1024, text);
    EXPECT_STREQ(text, L"1 500 KB");
    e3FormatSize(1, text);
    EXPECT_STREQ(text, L"1 KB");
}
