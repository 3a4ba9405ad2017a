#include "corelib/Files/QxFileOSSpecific.h"
#include "TempFolder.h"
#include "Text.h"

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <gtest/gtest.h>
#include <set>
#include <string>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace QxCore;

namespace
{

String path(const TempFolder& folder, const char* name) { return folder.File(name).c_str(); }

std::string shownAt(const TempFolder& folder, const String& path)
{
    const std::string text = shown(path), start = folder.path.string();
    return text.compare(0, start.size(), start) ? text : "~~" + text.substr(start.size());
}

std::string readLines(File& file)
{
    std::string out;
    String line;
    int code;
    while (!(code = file.readln(line)))
        out += shown(line) + "|";
    return out + shown(line) + ":" + std::to_string(code);
}

// Notes the names of all entries.
class NamingFilter final : public FileFilter
{
public:
    using FileFilter::FileFilter;
    int fileAction(const FileSpec& entry) const override { return note(entry, ""); }
    int folderAction(const FileSpec& entry) const override { return note(entry, "/"); }

    mutable std::set<std::string> names;

private:
    int note(const FileSpec& entry, const char* mark) const
    {
        names.insert(shown(entry.getName()) + mark);
        return 0;
    }
};

} // namespace

TEST(FileNames, AreAbsoluteAndNormal)
{
    const TempFolder folder;
    const FileSpec current(String(folder.path.c_str()));
    FileSpec before(current);
    FileUtils::getCurrentDir(before);
    ASSERT_EQ(FileUtils::setCurrentDir(current), 0);
    struct {
        const char* text;
        const char* path;
    } const cases[] = {
        {"file:///usr/My%20File.txt", "/usr/My File.txt"},
        {"a/../b", "~~/b"},
        {"x/./y/../z", "~~/x/z"},
        {"/a/b/../c/", "/a/c"},
        {"/a//b", "/a/b"},
        {"/..", "/"},
        {"dir /f", "~~/dir /f"},
        {"100%", "~~/100%"},
    };
    for (const auto& [text, path] : cases)
        EXPECT_EQ(shownAt(folder, FileSpec(String(text)).getPath()), path) << text;
    EXPECT_EQ(std::filesystem::current_path(), std::filesystem::canonical(folder.path));

    FileSpec spec(String("/x/z"));
    EXPECT_TRUE(spec.changePath("../y"));
    EXPECT_EQ(shown(spec.getPath()), "/x/y");
    EXPECT_TRUE(spec.changePath("100%20"));
    EXPECT_EQ(shown(spec.getPath()), "/x/y/100%20");
    EXPECT_EQ(FileUtils::setCurrentDir(before), 0);
}

TEST(FileNames, ComeApart)
{
    const FileSpec file(String("/a/b/t.tar.gz")), readme(String("/readme"));
    EXPECT_EQ(shown(file.getName()), "t.tar.gz");
    EXPECT_EQ(shown(file.getExtension()), "gz");
    EXPECT_EQ(shown(file.getRootName()), "t.tar");
    EXPECT_EQ(shown(file.getParent()), "/a/b");
    EXPECT_EQ(shown(readme.getExtension()), "readme");
    EXPECT_EQ(shown(readme.getRootName()), "readme");
    FileSpec parent(file);
    EXPECT_FALSE(readme.getParentSpec(parent));

    struct {
        const char* base;
        const char* uri;
    } const cases[] = {
        {"/a/x", "../b/t.tar.gz"}, {"/a/b", "t.tar.gz"},   {"/q", "/a/b/t.tar.gz"},
        {"/a/b/t.tar.gz", "."},    {"/", "/a/b/t.tar.gz"},
    };
    for (const auto& [base, uri] : cases)
        EXPECT_EQ(shown(file.getRelativeURI(FileSpec(String(base)))), uri) << base;

    FileSpec home(file);
    ASSERT_EQ(FileUtils::getSpecialDir(FileOSSpecific::DIR_HOME, home), 0);
    const FileSpec inside(home, "a b");
    EXPECT_EQ(shown(inside.getAbsoluteURI()), "~/a%20b");
    EXPECT_TRUE(FileSpec(inside.getAbsoluteURI()) == inside);
    EXPECT_EQ(FileUtils::getSpecialDir(10, home), ERR_CANNOTEXECUTE);
}

TEST(FileNames, OfTemporaryFilesLastAsLongAsTheirCopies)
{
    const TempFolder folder;
    folder.Write("tmp00000001", "");
    const FileSpec here(String(folder.path.c_str()));
    FileSpec first(here), second(here);
    ASSERT_TRUE(first.tempName());
    ASSERT_TRUE(second.tempName());
    EXPECT_EQ(shown(first.getName()), "tmp00000002");
    EXPECT_EQ(shown(second.getName()), "tmp00000003"); // though the first isn't there yet
    folder.Write("tmp00000002", "data");
    {
        const Variant copy(first);
    }
    EXPECT_EQ(folder.Read("tmp00000002"), "data");
    first = here;
    EXPECT_FALSE(std::filesystem::exists(folder.File("tmp00000002")));
    EXPECT_FALSE(FileSpec(String("/nowhere")).tempName());
}

TEST(Files, FindTheirEncoding)
{
    const TempFolder folder;
    using namespace std::string_literals;
    struct {
        std::string content;
        const char* encoding;
        const char* text;
    } const cases[] = {
        {"\xEF\xBB\xBF"s + "aé", "UTF8", "a<E9>"},   {"\0\0\xFE\xFF\0\0\0a"s, "UCS-4BE", "a"},
        {"\xFF\xFE\0\0a\0\0\0"s, "UCS-4LE", "a"},    {"\xFE\xFF\0a\0b"s, "UCS-2BE", "ab"},
        {"\xFF\xFE"s + "a\0"s, "UCS-2LE", "a"},      {"\0a\0b"s, "UCS-2BE", "ab"},
        {"plain é\r\nx", "UTF-8", "plain <E9><A>x"},
    };
    for (const auto& [content, encoding, text] : cases) {
        folder.Write("f", content);
        File file{FileSpec(path(folder, "f"))};
        EXPECT_EQ(file.open("r", 0, 0), 0);
        EXPECT_EQ(shown(file.getEncoding()), encoding);
        String read;
        file.read(-1, read);
        EXPECT_EQ(shown(read), text);
    }
    folder.Write("f", "é\xFF");
    FILE* const damaged = fopen(folder.File("f").c_str(), "rb");
    EXPECT_EQ(shown(QxDetectEncoding(damaged)), "");
    fclose(damaged);
}

TEST(Files, ReadCharactersAndLines)
{
    const TempFolder folder;
    folder.Write("ends", "a\r\nb\rc\n\rd");
    File ends{FileSpec(path(folder, "ends"))};
    EXPECT_EQ(ends.open("r", 0, 0), 0);
    EXPECT_EQ(readLines(ends), "a|b|c|d:51");
    EXPECT_EQ(ends.seek(0, 0), 0);
    std::string units;
    String unit;
    while (ends.read(1, unit), !unit.isEmpty())
        units += shown(unit);
    EXPECT_EQ(units, "a<A>b<A>c<A>d");

    // Lines longer than any block, with a line end and a wide character at every place in it.
    for (const int length : {126, 127, 128, 8191, 8192, 9000, 30000}) {
        const std::string line(length, 'x');
        folder.Write("long", line + "\r\n" + line + "é😀\r\nend");
        File file{FileSpec(path(folder, "long"))};
        EXPECT_EQ(file.open("r", 0, 0), 0);
        file.setEncoding("UTF-8");
        EXPECT_EQ(readLines(file), line + "|" + line + "<E9><D83D><DE00>|end:51") << length;
    }

    String text;
    EXPECT_EQ(ends.seek(0, 2), 0);
    EXPECT_EQ(ends.read(5, text), ERR_ENDOFFILE);
    EXPECT_EQ(ends.seek(5, 2), 0);
    EXPECT_EQ(ends.read(50, text), 0); // more than is left
    EXPECT_EQ(shown(text), "<A>c<A><A>d");
    EXPECT_EQ(ends.seek(-1, 0), ERR_IO);
    EXPECT_EQ(ends.seek(11, 0), ERR_IO);
    EXPECT_EQ(ends.getContent(text, 5), ERR_IO);
    EXPECT_EQ(text.length(), 0);
}

TEST(Files, LoseNothingButWhatCantBeDecoded)
{
    const TempFolder folder;
    std::string japanese = "\x1B$B";
    for (int i = 0; i < 100; ++i)
        japanese += "$\""; // needs the state that the first bytes have set
    const struct {
        const char* encoding;
        std::string bytes, line;
    } cases[] = {
        {"UTF-8", "caf\xE9", "caf<FFFD>"},
        {"SHIFT_JIS", "\x82 text", "<FFFD> text"},
        {"ISO-2022-JP", japanese + "\x1B(B", ""},
    };
    for (const auto& row : cases) {
        folder.Write("text", row.bytes + "\nnext\n");
        File file{FileSpec(path(folder, "text"))};
        file.setEncoding(row.encoding);
        String line, whole;
        EXPECT_EQ(file.open("r", 0, 0), 0);
        file.readln(line);
        if (row.line.empty())
            EXPECT_EQ(line.length(), 100);
        else
            EXPECT_EQ(shown(line), row.line);
        file.readln(line);
        EXPECT_EQ(shown(line), "next") << row.encoding;
        file.close();
        file.getContent(whole, 1000);
        EXPECT_EQ(shown(whole.substr(whole.length() - 6)), "<A>next<A>") << row.encoding;
        if (row.line.empty()) // single characters would need the state, too
            continue;
        file.open("r", 0, 0);
        String units, unit;
        while (file.read(1, unit), !unit.isEmpty())
            units += unit;
        EXPECT_TRUE(units == whole) << row.encoding;
    }
}

TEST(Files, WriteAndEdit)
{
    const TempFolder folder;
    File file{FileSpec(path(folder, "f"))};
    String text;
    EXPECT_EQ(file.read(1, text), ERR_NOTOPEN);
    EXPECT_EQ(file.open("r", 0, 0), ERR_NOFILE);
    EXPECT_EQ(file.open("write", 0, 0), 0);
    file.setLF(String::LF_CRLF);
    EXPECT_EQ(file.write("one\ntwo", true), 0);
    EXPECT_EQ(file.close(), 0);
    EXPECT_EQ(folder.Read("f"), "one\r\ntwo");

    int size = 0;
    EXPECT_EQ(file.getSize(size), 0);
    EXPECT_EQ(size, 8);
    EXPECT_EQ(file.open("e", 0, 0), 0);
    EXPECT_EQ(file.readln(text), 0);
    EXPECT_EQ(file.write("2", false), 0);
    EXPECT_EQ(file.read(1, text), 0);
    EXPECT_EQ(shown(text), "w");
    EXPECT_EQ(file.close(), 0);
    EXPECT_EQ(folder.Read("f"), "one\r\n2wo");

    EXPECT_EQ(file.open("w", 0, 0), 0);
    EXPECT_EQ(file.getSize(size), 0);
    EXPECT_EQ(size, 0);
    EXPECT_EQ(file.open("x", 0, 0), 0); // does nothing
    EXPECT_EQ(file.setSize(3), 0);
    EXPECT_EQ(folder.Read("f"), std::string(3, '\0'));
}

TEST(Files, NeverLoseDataSilently)
{
    const TempFolder folder;
    folder.Write("f", "old");
    folder.Write("g", "other");
    const FileSpec spec(path(folder, "f"));
    EXPECT_EQ(File(spec).copyTo(spec), 0);
    EXPECT_EQ(folder.Read("f"), "old");
    EXPECT_EQ(File(spec).copyTo(FileSpec(path(folder, "h"))), 0);
    EXPECT_EQ(folder.Read("h"), "old");

    FileSpec renamed(spec);
    EXPECT_EQ(FileUtils::rename(renamed, "g"), ERR_FILEEXISTS);
    EXPECT_EQ(FileUtils::rename(renamed, "..%2Fg2"), ERR_IO);
    EXPECT_TRUE(renamed == spec);
    EXPECT_EQ(folder.Read("g"), "other");
    EXPECT_EQ(FileUtils::rename(renamed, "new%20name"), 0);
    EXPECT_EQ(folder.Read("new name"), "old");

    File full{FileSpec(String("/dev/full"))};
    ASSERT_EQ(full.open("w", 0, 0), 0);
    EXPECT_EQ(full.write("text", false), 0); // still in the buffer
    EXPECT_EQ(full.close(), ERR_IO);

    const unsigned short withZero[] = {'/', 't', 'm', 'p', 0, 'x'};
    FileSpec odd(spec);
    odd.data.path = String(withZero, 6);
    EXPECT_EQ(odd.getAttributes(nullptr, nullptr), 0);
}

// A disk that is full: here, files have a limit.
TEST(Files, StayAsTheyWereWhenACopyFails)
{
    const auto copy = [] {
        const TempFolder folder;
        signal(SIGXFSZ, SIG_IGN);
        const rlimit limit{2000, RLIM_INFINITY};
        folder.Write("source", std::string(300000, 's'));
        folder.Write("target", "precious");
        chmod(folder.File("target").c_str(), 0640);
        setrlimit(RLIMIT_FSIZE, &limit);
        int failures = 0;
        for (const char* source : {"source", "/proc/self/mem"})
            for (const char* target : {"target", "new"})
                failures += File(FileSpec((*source == '/' ? source : folder.File(source)).c_str()))
                                .copyTo(FileSpec(path(folder, target))) != 0;
        const auto entries = std::distance(std::filesystem::directory_iterator(folder.path), {});
        const bool stays = folder.Read("target") == "precious";

        folder.Write("short", "other");
        const int code =
            File(FileSpec(path(folder, "short"))).copyTo(FileSpec(path(folder, "target")));
        struct stat status;
        stat(folder.File("target").c_str(), &status);
        const bool isReplaced = !code && folder.Read("target") == "other";

        FileWrapper file(path(folder, "short"));
        String text;
        text.setup('x', 3000);
        const bool isHeard =
            file.open("w", nullptr, nullptr) && file.write(text, false) && !file.rename("renamed");
        fprintf(stderr, "%d %d %d %d %o %d", failures, int(entries), stays, isReplaced,
                status.st_mode & 0777, isHeard);
        std::filesystem::remove_all(folder.path);
        _exit(0);
    };
    EXPECT_EXIT(copy(), testing::ExitedWithCode(0), "^4 2 1 1 640 1$");
}

TEST(Files, ShowTheAttributesOfTheSystem)
{
    const TempFolder folder;
    folder.Write("f", "");
    chmod(folder.File("f").c_str(), 0644);
    const struct {
        String path;
        int attributes;
    } cases[] = {
        {path(folder, ""), FILE_FOLDER},
        {path(folder, "f"), FILE_FILE},
        {path(folder, "none"), 0},
    };
    for (const auto& [path, attributes] : cases) {
        int changed = 1, modified = 1;
        EXPECT_EQ(FileSpec(path).getAttributes(&changed, &modified), attributes) << shown(path);
        EXPECT_NEAR(modified, attributes ? time(nullptr) : 0, 60);
    }
    FileSpec file(path(folder, "f"));
    for (const auto& [attributes, mode] : {std::pair{int(FILE_READONLY), 0444u}, {0, 0664u}}) {
        EXPECT_FALSE(file.setAttributes(static_cast<short>(attributes)));
        EXPECT_EQ(file.getAttributes(nullptr, nullptr), FILE_FILE | attributes);
        struct stat status;
        EXPECT_EQ(stat(folder.File("f").c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 0777, mode);
    }
    EXPECT_TRUE(FileSpec(path(folder, "none")).setAttributes(0)) << "there is nothing to change";

    FileSpec program(file);
    ASSERT_EQ(FileUtils::getSpecialDir(FileOSSpecific::DIR_STARTUP, program), 0);
    EXPECT_EQ(shown(program.getPath()),
              std::filesystem::canonical("/proc/self/exe").parent_path().string());
}

TEST(Folders, ListWhatMatches)
{
    struct {
        const char* name;
        const char* mask;
        bool matches;
    } const cases[] = {
        {"abc", "*", true},         {"abc", "*.*", true},  {"report.final.doc", "*.DOC", true},
        {"abc", "A*", true},        {"abc", "A*C", false}, {"abc", "ABC?", true},
        {"abc.x", "ABC.*", true},   {"ac", "A?C", false},  {"abc", "", false},
        {"readme", "*.TXT", false}, {"", "", true},        {"abc", "ABC.", true},
    };
    for (const auto& [name, mask, matches] : cases)
        EXPECT_EQ(QxTestMask(name, mask), matches) << name << " " << mask;

    const TempFolder folder;
    for (const char* name : {"a.txt", "b.TXT", "c", ".hidden.txt"})
        folder.Write(name, "");
    std::filesystem::create_directory(folder.path / "d.txt");
    folder.Write("d.txt/e.txt", "");
    const FileSpec here(String(folder.path.c_str()));
    using Names = std::set<std::string>;
    NamingFilter flat("*.txt"), deep("*.txt");
    EXPECT_EQ(Folder(here).iterate(flat, 0), 0);
    EXPECT_EQ(flat.names, (Names{"a.txt", "b.TXT", "d.txt/"}));
    EXPECT_EQ(Folder(here).iterate(deep, -1), 0);
    EXPECT_EQ(deep.names, (Names{"a.txt", "b.TXT", "d.txt/", "e.txt"}));
    EXPECT_EQ(Folder(FileSpec(here, "c")).iterate(flat, 0), ERR_IO);
    EXPECT_EQ(Folder(FileSpec(here, "none")).iterate(flat, 0), 0);
    FileSpec inner(here, "d.txt");
    EXPECT_NE(FileUtils::remove(inner), 0); // isn't empty
}

TEST(FileWrappers, KeepTheNameOfTheirFile)
{
    const TempFolder folder;
    folder.Write("a%20b", "raw");
    folder.Write("a b", "other");
    FileWrapper file(path(folder, "a%2520b"));
    String text;
    EXPECT_TRUE(file.open("r", nullptr, nullptr));
    EXPECT_TRUE(file.read(3, text));
    EXPECT_EQ(shown(text), "raw");
    EXPECT_TRUE(file.close());
    EXPECT_TRUE(file.remove());
    EXPECT_EQ(folder.Read("a b"), "other");
    EXPECT_FALSE(file.open("r", nullptr, nullptr));
    EXPECT_EQ(shown(file.getError()), "File or folder does not exist");
    EXPECT_EQ(shown(file.getType()), "????");

    FileWrapper moved(path(folder, "a%20b"));
    ASSERT_TRUE(FileWrapper(path(folder, "sub")).makeDir());
    EXPECT_TRUE(moved.rename(path(folder, "sub/c")));
    EXPECT_EQ(folder.Read("sub/c"), "other");

    TSimpleArray<FileWrapper> found;
    EXPECT_FALSE(moved.getFiles(found, nullptr));
    EXPECT_EQ(shown(moved.getError()), "NoDir=Not a directory");
    EXPECT_TRUE(FileWrapper(path(folder, "sub")).getFiles(found, nullptr));
    ASSERT_EQ(found.size(), 1);
    EXPECT_EQ(shownAt(folder, found[0]->getPath()), "~~/sub/c");
    delete found[0];
}

TEST(FileWrappers, RemoveUnnamedFiles)
{
    const TempFolder folder;
    FileSpec before(String("/"));
    FileUtils::getCurrentDir(before);
    ASSERT_EQ(FileUtils::setCurrentDir(FileSpec(String(folder.path.c_str()))), 0);
    {
        FileWrapper file;
        EXPECT_TRUE(file.open("w", nullptr, nullptr));
        EXPECT_TRUE(file.write("x", false));
        EXPECT_TRUE(file.close());
        EXPECT_EQ(folder.Read("tmp00000001"), "x");
    }
    EXPECT_TRUE(std::filesystem::is_empty(folder.path));
    EXPECT_EQ(FileUtils::setCurrentDir(before), 0);
}

TEST(Links, LeadToFiles)
{
    const TempFolder folder;
    folder.Write("t", "data");
    const FileSpec link(path(folder, "l"));
    EXPECT_EQ(FileSpec(link).createAlias(path(folder, "t"), false), 0);
    EXPECT_EQ(shownAt(folder, link.getResolvedPath()), "~~/t");
    EXPECT_EQ(link.getAttributes(nullptr, nullptr) & ~FILE_READONLY, FILE_LINK);
    String text;
    EXPECT_EQ(File(link).getContent(text, 100), 0);
    EXPECT_EQ(shown(text), "data");

    const FileSpec toLink(path(folder, "ll"));
    std::filesystem::create_symlink("l", folder.path / "ll");
    EXPECT_EQ(File(toLink).getContent(text, 100), 0);
    EXPECT_EQ(shown(text), "data");
}

TEST(Programs, RunWithoutAShell)
{
    const TempFolder folder;
    folder.Write("a; touch evil", "#!/bin/sh\nexit 0\n");
    folder.Write("fails", "#!/bin/sh\nexit 3\n");
    for (const char* name : {"a; touch evil", "fails"})
        chmod(folder.File(name).c_str(), 0755);
    EXPECT_EQ(File(FileSpec(path(folder, "a; touch evil"))).execute(), 0);
    EXPECT_EQ(File(FileSpec(path(folder, "fails"))).execute(), ERR_CANNOTEXECUTE);
    EXPECT_EQ(Folder(FileSpec(String("/tmp"))).open(), ERR_CANNOTEXECUTE);

    // A host may have the system clear its ended children away.
    const auto before = signal(SIGCHLD, SIG_IGN);
    EXPECT_EQ(File(FileSpec(path(folder, "a; touch evil"))).execute(), 0);
    EXPECT_EQ(File(FileSpec(path(folder, "fails"))).execute(), ERR_CANNOTEXECUTE);
    signal(SIGCHLD, before);
}
