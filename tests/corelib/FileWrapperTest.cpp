// Files and folders as scripts use them, through their wrapper.
#include "TempFolder.h"
#include "Text.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <string>

using namespace QxCore;

namespace
{

String path(const TempFolder& folder, const char* name) { return folder.File(name).c_str(); }

// Works in a folder for as long as it lives.
class Visit
{
public:
    explicit Visit(const String& folder) : before(FileWrapper::getCurrentDir())
    {
        EXPECT_TRUE(FileWrapper(folder).setCurrentDir());
    }
    ~Visit()
    {
        before->setCurrentDir();
        delete before;
    }

private:
    FileWrapper* before;
};

} // namespace

TEST(FileWrapper, ReadsLinesAndUnitsInEveryEncoding)
{
    using namespace std::string_literals;
    const TempFolder folder;
    struct {
        const char* encoding;
        std::string content;
        const char* lines;
    } const cases[] = {
        {"KOI8-R", "\xC1\n\nbcdefgh\r\nij\n", "<430>||bcdefgh|ij|"}, // the platform's converter
        {"EUC-JP", "\xA4\xA2 a\n\xA4\xA4\n", "<3042> a|<3044>|"},
        {"UTF-16LE", "a\0\n\0=\xD8\0\xDE\n\0"s, "a|<D83D><DE00>|"},
        {"US-ASCII", "a\xE9z\nb\n", "a<FFFD>z|b|"},
    };
    for (const auto& [encoding, content, expected] : cases) {
        folder.Write("f", content);
        FileWrapper file(path(folder, "f"));
        file.setEncoding(encoding);
        ASSERT_TRUE(file.open("r", nullptr, nullptr));
        std::string lines;
        for (String line; file.readln(line) && lines.size() < 100;)
            lines += shown(line) + "|";
        EXPECT_EQ(lines, expected) << encoding;
        EXPECT_TRUE(file.eof());
        EXPECT_EQ(file.getSize(), static_cast<int>(content.size()));
        EXPECT_TRUE(file.eof()) << "measuring moved the file";

        std::string units;
        ASSERT_TRUE(file.seek(0, 0));
        for (int unit; (unit = file.readch()) >= 0 && units.size() < 100;) {
            const auto one = static_cast<unsigned short>(unit);
            units += unit == '\n' ? "|" : shown(String(&one, 1));
        }
        EXPECT_EQ(units, expected) << encoding;
    }
}

TEST(FileWrapper, ReadsAnEmptyFileWithoutAnError)
{
    const TempFolder folder;
    folder.Write("empty", "");
    FileWrapper file(path(folder, "empty"));
    String text;
    ASSERT_TRUE(file.open("r", nullptr, nullptr));
    EXPECT_TRUE(file.read(10, text));
    EXPECT_TRUE(text.isEmpty());
    EXPECT_TRUE(file.eof());
}

TEST(FileWrapper, ResolvesLinksAsTheSystemDoes)
{
    const TempFolder folder;
    std::filesystem::create_directories(folder.path / "real/inner");
    std::filesystem::create_directory_symlink("real/inner", folder.path / "link");
    const Visit visit(path(folder, "link"));
    EXPECT_EQ(shown(FileWrapper("../x").getPath()), folder.File("real/x"));
    EXPECT_EQ(shown(FileWrapper().getPath()), folder.File("real/inner/tmp00000001"));
    if (std::filesystem::is_symlink("/bin")) {
        EXPECT_EQ(shown(FileWrapper("/bin").getResolvedPath()),
                  std::filesystem::canonical("/bin").string());
    }
}

TEST(FileWrapper, ListsOnlyWhatCanBeNamed)
{
    const TempFolder folder;
    folder.Write("a", "");
    folder.Write("a\xC3", ""); // not UTF-8: as a text it would be "a", the next one empty
    folder.Write("\x82", "");
    TSimpleArray<FileWrapper> found;
    EXPECT_TRUE(FileWrapper(path(folder, "")).getFiles(found, nullptr));
    EXPECT_EQ(found.size(), 1);
    for (int i = 0; i < found.size(); ++i) {
        EXPECT_EQ(shown(found[i]->getPath()), folder.File("a"));
        delete found[i];
    }
}
