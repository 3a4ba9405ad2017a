/*
 * Checks on a real file system that a file is replaced as a whole or not at all. A FileReplacement
 * is made for a name, the new bytes are written to the path it offers, and Commit puts them in
 * place and tells whether that worked, with the reason for a failure in errno. The tests then look
 * at what is left: contents, links, mode, owner and the number of entries in the folder.
 */
#include "common/FileReplacement.h"

#include "TempFolder.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <thread>

namespace
{

bool Replace(const std::string& file, const std::string& content)
{
    FileReplacement replacement(file);
    // The stream is a temporary, so it is flushed and closed at the semicolon. Before that, bytes
    // could still be in its buffer and Commit would miss them.
    std::ofstream(replacement.GetPath(), std::ios::binary) << content;
    return replacement.Commit();
}

size_t Count(const TempFolder& folder)
{
    return size_t(std::distance(std::filesystem::directory_iterator(folder.path), {}));
}

TEST(FileReplacement, KeepsLinksPermissionsOwnersAndDevices)
{
    namespace files = std::filesystem;
    constexpr uid_t SOMEBODY = 1234;
    const TempFolder folder;
    folder.Write("file", "old");
    folder.Write("two names", "old");
    chmod(folder.File("file").c_str(), 0640);
    // Giving a file to somebody else takes privileges, so the result of chown decides which owner
    // is expected below.
    const bool isRoot = !chown(folder.File("file").c_str(), SOMEBODY, SOMEBODY);
    files::create_symlink("file", folder.File("link"));
    files::create_symlink("link", folder.File("far link"));
    files::create_symlink("not yet", folder.File("early link"));
    files::create_hard_link(folder.File("two names"), folder.File("other name"));
    files::create_symlink("/dev/null", folder.File("device"));

    for (const char* name : {"far link", "early link", "two names", "device", "new"})
        EXPECT_TRUE(Replace(folder.File(name), "new")) << name;
    struct stat status;
    ASSERT_EQ(lstat(folder.File("file").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode, S_IFREG | 0640u);
    EXPECT_EQ(status.st_uid, isRoot ? SOMEBODY : getuid());
    for (const char* name : {"file", "not yet", "other name", "new"})
        EXPECT_EQ(folder.Read(name), "new") << name;
    for (const char* name : {"link", "far link", "early link", "device"})
        EXPECT_TRUE(files::is_symlink(folder.File(name))) << name;
    EXPECT_TRUE(files::is_character_file("/dev/null"));
    EXPECT_EQ(Count(folder), 9u); // and nothing beside them
}

TEST(FileReplacement, ChangesNothingUntilAllIsThere)
{
    const TempFolder folder;
    folder.Write("file", "old");
    {
        FileReplacement replacement(folder.File("file"));
        std::ofstream(replacement.GetPath()) << "half";
        replacement.GiveUp();
        EXPECT_FALSE(replacement.Commit());
        const FileReplacement forgotten(folder.File("file"));
    }
    EXPECT_EQ(folder.Read("file"), "old");
    EXPECT_EQ(Count(folder), 1u);
    std::filesystem::create_hard_link(folder.File("file"), folder.File("name"));
    EXPECT_TRUE(Replace(folder.File("name"), "x"));
    EXPECT_EQ(folder.Read("file"), "x");
    // /dev/full fails writes with ENOSPC. Replace has destroyed its FileReplacement before errno
    // is read here, so the destructor must not disturb errno.
    EXPECT_FALSE(Replace("/dev/full", "new"));
    EXPECT_EQ(errno, ENOSPC);
    EXPECT_TRUE(FileReplacement(folder.path).GetPath().empty());
    EXPECT_EQ(errno, EISDIR);
    EXPECT_TRUE(FileReplacement(folder.File("none/file")).GetPath().empty());
    EXPECT_EQ(errno, ENOENT);
}

// Nobody but this thread sees the disk. It takes root to make it.
TEST(FileReplacement, KnowsFullDisksAndMountedFiles)
{
    constexpr int SIZE = 60'000;
    const TempFolder folder;
    bool hasDisk = false;
    std::thread([&] {
        // The order matters: if "/" were still shared when the tmpfs is mounted, the mount would
        // spread to other namespaces.
        hasDisk = !unshare(CLONE_NEWNS) &&
                  !mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) &&
                  !mount("none", folder.path.c_str(), "tmpfs", 0, "size=64k");
        if (!hasDisk)
            return;
        folder.Write("file", "old");
        truncate(folder.File("file").c_str(), SIZE); // takes no room yet
        std::filesystem::create_hard_link(folder.File("file"), folder.File("name"));
        folder.Write("other", std::string(SIZE / 2, 'x'));
        // "other" takes 30,000 bytes of the 64k, so neither one byte less nor one byte more than
        // the old size fits. The hard-linked file must come out of both attempts with its 3
        // letters and 59,997 zeros.
        for (const int size : {SIZE - 1, SIZE + 1}) {
            EXPECT_FALSE(Replace(folder.File("name"), std::string(size, 'x')));
            EXPECT_EQ(errno, ENOSPC);
            EXPECT_EQ(folder.Read("file"), "old" + std::string(SIZE - 3, 0));
        }

        folder.Write("mounted", "");
        mount(folder.File("other").c_str(), folder.File("mounted").c_str(), nullptr, MS_BIND, "");
        // A mount point cannot be renamed over, so the bytes have to reach the file that is
        // mounted there.
        EXPECT_TRUE(Replace(folder.File("mounted"), "new"));
        EXPECT_EQ(folder.Read("other"), "new");
    }).join();
    if (!hasDisk)
        GTEST_SKIP() << "only root may mount";
}

} // namespace
