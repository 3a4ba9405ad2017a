#include "GCore.h"
#include "RunningEngine.h"
#include "TempFolder.h"

#include <gmock/gmock.h>

TEST(FileIterator, ListsAFolder)
{
    const TempFolder folder;
    folder.Write("a.txt", "12345");
    folder.Write("b.TXT", "");
    folder.Write("c", "");
    std::filesystem::create_directory(folder.path / "sub");
    const auto list = [&](const wchar_t* mask, bool foldersOnly) {
        e3_FILEITERATOR file(folder.path.wstring().c_str(), mask, foldersOnly);
        std::vector<std::wstring> names;
        while (file.GetNext())
            names.push_back(file.GetFileName());
        std::sort(names.begin(), names.end());
        return names;
    };
    EXPECT_THAT(list(L"*.*", false), testing::ElementsAre(L"a.txt", L"b.TXT", L"c", L"sub"));
    EXPECT_THAT(list(L"*.txt", false), testing::ElementsAre(L"a.txt"));
    EXPECT_THAT(list(L"*.*", true), testing::ElementsAre(L"sub"));

    e3_FILEITERATOR file(folder.path.wstring().c_str(), L"*.txt", 0);
    wchar_t path[E3_MAXPATH];
    long time = 0;
    ASSERT_TRUE(file.GetNext());
    EXPECT_EQ(file.GetFileSize(), 5);
    EXPECT_TRUE(file.GetFullFileName(path));
    EXPECT_EQ(path, folder.WideFile(L"a.txt"));
    EXPECT_TRUE(file.GetFileTime(time));
    EXPECT_NEAR(time, ::time(nullptr), 60);

    e3_FILEITERATOR missing(L"/no/such/folder", L"*.*", 0);
    EXPECT_FALSE(missing.GetNext());
    EXPECT_EQ(missing.GetFileName(), nullptr);
}

TEST(Path, ComesApart)
{
    wchar_t text[E3_MAXPATH];
    EXPECT_TRUE(e3GetPathFromFile(L"/usr/lib/x.so", text));
    EXPECT_STREQ(text, L"/usr/lib");
    EXPECT_FALSE(e3GetPathFromFile(L"x.so", text));
    EXPECT_STREQ(text, L"");
    char extension[E3_MAXPATH];
    EXPECT_TRUE(ExtractExtension("a.b.c", extension));
    EXPECT_STREQ(extension, "c");
    EXPECT_FALSE(ExtractExtension(".c", extension));
    EXPECT_TRUE(ExtractFileName(L"a\\b/c.d", text));
    EXPECT_STREQ(text, L"c.d");
    for (const auto& [path, kind] : {std::pair{L"/usr/lib", E3_PATH_ABSOLUTE},
                                     {L"usr/lib", E3_PATH_RELATIVE},
                                     {L"c:\\x", E3_PATH_ABSOLUTE},
                                     {L"c:x", E3_PATH_INVALID},
                                     {L"", E3_PATH_INVALID}})
        EXPECT_EQ(e3IsAbsolutePath(path), kind) << e3Narrow(path);
}

TEST(Path, LeadsFromOneFolderToAnother)
{
    const struct {
        const wchar_t *base, *name, *absolute;
    } cases[] = {
        {L"/a/b", L"../c/d.png", L"/a/c/d.png"},
        {L"/a/b", L"sub\\e.png", L"/a/b/sub/e.png"},
        {L"/a/b/", L"e.png", L"/a/b/e.png"},
        {L"/a", L"../../../x", L"/x"},
    };
    for (const auto& c : cases) {
        wchar_t out[E3_MAXPATH];
        EXPECT_TRUE(e3GetAbsoluteName(c.base, c.name, out));
        EXPECT_STREQ(out, c.absolute);
    }
    wchar_t out[E3_MAXPATH];
    e3GetRelativePath(L"/a/b", L"/a/b/c/d.png", out);
    EXPECT_STREQ(out, L"c/d.png");
    e3GetRelativePath(L"/a/b", L"/a/x/y.png", out);
    EXPECT_STREQ(out, L"../x/y.png");

    // A name that doesn't fit would name another file.
    EXPECT_FALSE(
        e3GetAbsoluteName(std::wstring(200, 'a').c_str(), std::wstring(200, 'b').c_str(), out));
    EXPECT_STREQ(out, L"");
}

TEST(Path, MayBeginWithAFolderOfTheEngine)
{
    const TempFolder plugins;
    plugins.Write("a.txt", "x");
    const RunningEngine engine(plugins.path);
    const std::wstring folder = plugins.path.wstring() + L'/';
    const struct {
        const wchar_t* name;
        bool isExpanded;
        std::wstring path;
    } cases[] = {
        {L"($PLUGINS)a.txt", true, folder + L"a.txt"},
        {L"($plugins)\\a.txt", true, folder + L"a.txt"},
        {L"($APP)a.txt", true, L"a.txt"}, // it has no folder of its own here
        {L"($CDROM)a.txt", false, L""},
        {L"/a.txt", false, L"/a.txt"},
    };
    for (const auto& c : cases) {
        wchar_t out[E3_MAXPATH] = L"#";
        EXPECT_EQ(GetFolder(c.name, out), c.isExpanded) << e3Narrow(c.name);
        EXPECT_EQ(out, c.path);
    }
    EXPECT_TRUE(e3_PTR<e3_STREAM>(
        e3_STREAM::CreateW(nullptr, L"($PLUGINS)a.txt", E3_STREAM_FILE | E3_STREAM_READ)));
}
