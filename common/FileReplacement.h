// New content for a file, which stays as it was until all of the new one is there.
//
//     FileReplacement file("model.glb");
//     if (Write(file.GetPath()) && file.Commit())
//
// The file keeps its links, its permissions and its owner. What would become another file if a new
// one took its place gets a copy instead: a device, a file of several names or of somebody else,
// and one in a folder that takes no others.
#pragma once

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

class FileReplacement
{
public:
    explicit FileReplacement(const std::string& file) : target(file)
    {
        exists = !stat(target.c_str(), &before);
        if (exists && S_ISDIR(before.st_mode))
            errno = EISDIR;
        else if (!exists || !access(target.c_str(), W_OK))
            Create();
    }
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;
    ~FileReplacement() { GiveUp(); }

    // An empty file to be written. Without a name there can be no new content, and errno tells why.
    const std::string& GetPath() const { return path; }

    // False, with errno, when the old content had to stay.
    bool Commit()
    {
        if (path.empty() || !Flush())
            return false;
        // A file can't be renamed to one that is mounted by itself, as in containers.
        if (isCopied || (exists && chmod(path.c_str(), before.st_mode & 07777)) ||
            rename(path.c_str(), target.c_str()))
            return Copy();
        path.clear();
        return true;
    }

    // The new content is incomplete: Commit will fail.
    void GiveUp()
    {
        if (!path.empty())
            unlink(path.c_str());
        path.clear();
    }

private:
    void Create()
    {
        char place[PATH_MAX]; // where links lead
        if (exists && realpath(target.c_str(), place))
            target = place;
        const bool leadsNowhere = !exists && readlink(target.c_str(), place, sizeof place) > 0;
        const bool isPlain = !exists || (S_ISREG(before.st_mode) && before.st_nlink == 1);
        int file = isPlain ? CreateIn(target.substr(0, target.rfind('/') + 1)) : -1;
        isCopied =
            leadsNowhere || (exists && (file < 0 || fchown(file, before.st_uid, before.st_gid)));
        if (isCopied && file < 0) {
            const char* const folder = getenv("TMPDIR");
            file = CreateIn(std::string(folder && *folder ? folder : "/tmp") + '/');
        }
        if (file >= 0)
            close(file);
    }

    // The name has its own length, so that it fits wherever the target's does. Until the new
    // content is in place, nobody else reads what may be secret.
    int CreateIn(const std::string& folder)
    {
        for (int i = 0;; ++i) {
            path = folder + ".new-" + std::to_string(getpid()) + '-' + std::to_string(i);
            const int file =
                open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, exists ? 0600 : 0666);
            if (file >= 0 || errno != EEXIST) {
                if (file < 0)
                    path.clear();
                return file;
            }
        }
    }

    // What the disk only promises to write may be missing after a power failure, with the old file.
    bool Flush() const
    {
        const int file = exists ? open(path.c_str(), O_RDONLY | O_CLOEXEC) : -1;
        return !exists || (file >= 0 && !(fsync(file) | close(file)));
    }

    // The old content only goes once there is room for the new one.
    bool Copy()
    {
        const bool isFile = exists && S_ISREG(before.st_mode);
        FILE* const from = fopen(path.c_str(), "rb");
        FILE* const to = from ? fopen(target.c_str(), isFile ? "r+b" : "wb") : nullptr;
        bool isWhole = to && (!isFile || Resize(fileno(to), fileno(from)));
        char block[64 * 1024];
        while (const size_t count = isWhole ? fread(block, 1, sizeof block, from) : 0)
            isWhole = fwrite(block, 1, count, to) == count;
        isWhole = isWhole && !ferror(from) && !fflush(to) && !(isFile && fsync(fileno(to)));
        isWhole = !(to && fclose(to)) && isWhole;
        const int failure = errno;
        if (from)
            fclose(from);
        if (isWhole)
            GiveUp();
        errno = failure;
        return isWhole;
    }

    bool Resize(int file, int model) const
    {
        struct stat wanted;
        if (fstat(model, &wanted))
            return false;
        const int failure = wanted.st_size ? posix_fallocate(file, 0, wanted.st_size) : 0;
        if (ftruncate(file, failure ? before.st_size : wanted.st_size))
            return false;
        errno = failure;
        return !failure;
    }

    std::string target, path;
    struct stat before = {};
    bool exists = false;
    bool isCopied = false;
};
