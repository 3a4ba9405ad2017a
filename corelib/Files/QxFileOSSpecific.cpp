#include "Files/QxFileOSSpecific.h"

#include "Base/QxErrorCode.h"
#include "Base/QxInitTerm.h"
#include "Base/QxLocalContext.h"
#include "Files/QxFile.h"
#include "Text/QxEncoder.h"
#include "common/FileReplacement.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <new>
#include <string>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace QxCore
{
namespace
{

constexpr unsigned NOTYPE = 0x3F3F3F3F; // "????"
constexpr char URICHARACTERS[] = "-_.!~*'();/?:@&=+$,#";

struct Places : Heap {
    String physicalHome; // both end with "/", or are empty when there is no home
    String logicalHome;  // as the environment has it, maybe through links
    String startupCurrent;
    String startup; // the host's folder, when it told
};

Places* places = nullptr;

// A path for the system, in a buffer of its own.
class NativePath
{
public:
    explicit NativePath(const String& path)
    {
        const char* encoded;
        int length;
        usable = !path.encode(encoded, length, Encoder::getSystem());
        bytes.assign(encoded, length);
        usable = usable && bytes.find('\0') == std::string::npos;
        errno = EINVAL; // what the caller reports for an unusable path
    }

    explicit operator bool() const { return usable; }
    const char* get() const { return bytes.c_str(); }
    size_t length() const { return bytes.size(); }

private:
    std::string bytes;
    bool usable;
};

String fromSystem(const char* path) { return String(path, Encoder::getSystem()); }

int codeOf(bool ok)
{
    if (ok)
        return 0;
    switch (errno) {
    case EACCES:
        return ERR_PERMISSION;
    case ENOENT:
        return ERR_NOFILE;
    case EEXIST:
        return ERR_FILEEXISTS;
    default:
        return ERR_IO;
    }
}

bool beginsWith(const String& text, const String& start)
{
    return !start.isEmpty() && !text.ncmp(start, start.length());
}

void collapseSlashes(String& path)
{
    while (path.replaceAll("//", "/", 0) > 0) {
    }
}

// Applies the parts of path to base. Above the root is the root.
String joinPaths(const String& base, const String& path)
{
    String full(base);
    for (int start = 0, end; start < path.length(); start = end + 1) {
        end = path.find('/', start);
        if (end < 0)
            end = path.length();
        const String part = path.substr(start, end - start);
        if (part == "..") {
            full.adjust(std::max(0, full.find('/', full.length(), true)));
        } else if (!part.isEmpty() && !(part == ".")) {
            if (full.isEmpty() || full[full.length() - 1] != '/')
                full += '/';
            full += part;
        }
    }
    return full.isEmpty() ? String("/") : full;
}

// A folder as the system reports it, but below the home folder as the environment names that.
String folderFromSystem(const char* folder)
{
    String path = fromSystem(folder);
    if (places && beginsWith(path, places->physicalHome)) {
        path = places->logicalHome + path.substr(places->physicalHome.length());
        collapseSlashes(path);
    }
    return path;
}

// Where relative paths begin: without links, so that ".." leads where the system would go.
String currentFolder()
{
    const String& path = LocalContext::get()->currentDir.path;
    const NativePath native(path);
    char real[PATH_MAX];
    return native && realpath(native.get(), real) ? folderFromSystem(real) : path;
}

// What stands behind the last "/", and what stands before it.
String nameOf(const String& path) { return path.substr(path.find('/', path.length(), true) + 1); }

String folderOf(const String& path) { return path.substr(0, path.find('/', path.length(), true)); }

} // namespace

FolderData::~FolderData()
{
    if (listing)
        closedir(listing);
}

const char* FileOSSpecific::getFileSystemName() { return "Unix"; }

char FileOSSpecific::getPathSeparator() { return '/'; }

bool FileOSSpecific::isEqual(const FileSpecData& a, const FileSpecData& b)
{
    return a.path == b.path && static_cast<bool>(a.temporary) == static_cast<bool>(b.temporary);
}

bool FileOSSpecific::isSameFile(const FileSpecData& a, const FileSpecData& b)
{
    const NativePath first(a.path), second(b.path);
    struct stat one, other;
    return first && second && !stat(first.get(), &one) && !stat(second.get(), &other) &&
           one.st_dev == other.st_dev && one.st_ino == other.st_ino;
}

String FileOSSpecific::getFullPath(const String& path)
{
    const String full = path[0] == '~' ? uri2path(path) : path;
    if (full[0] == '/')
        return joinPaths(String(), full);
    const String folder = full.isEmpty() ? full : currentFolder();
    return folder.isEmpty() ? path : joinPaths(folder, full);
}

String FileOSSpecific::path2uri(const String& path, bool abbreviateHome)
{
    String uri(path);
    if (abbreviateHome) {
        for (const String* const home : {&places->physicalHome, &places->logicalHome}) {
            if (beginsWith(uri, *home)) {
                uri = String("~") + uri.substr(home->length() - 1);
                break;
            }
        }
    }
    collapseSlashes(uri);
    uri.encodeURI(URICHARACTERS);
    return uri;
}

String FileOSSpecific::uri2path(const String& uri)
{
    String path(uri);
    if (!path.isEmpty() && path[0] == '~')
        path = places->logicalHome + path.substr(1);
    collapseSlashes(path);
    if (path.length() > 1 && path[path.length() - 1] == '/')
        path.adjust(path.length() - 1);
    path.decodeURI();
    return path;
}

short FileOSSpecific::getAttributes(const FileSpecData& spec, int* changed, int* modified)
{
    const NativePath path(spec.path);
    struct stat status = {};
    const bool exists = path && !lstat(path.get(), &status) &&
                        (S_ISLNK(status.st_mode) || !stat(path.get(), &status));
    if (changed)
        *changed = exists ? static_cast<int>(status.st_ctime) : 0;
    if (modified)
        *modified = exists ? static_cast<int>(status.st_mtime) : 0;
    if (!exists)
        return 0;
    const int kind = S_ISLNK(status.st_mode)   ? FILE_LINK
                     : S_ISDIR(status.st_mode) ? FILE_FOLDER
                     : S_ISBLK(status.st_mode) ? FILE_DEVICE
                                               : FILE_FILE;
    return static_cast<short>(status.st_mode & 0222 ? kind : kind | FILE_READONLY);
}

int FileOSSpecific::setAttributes(const FileSpecData& spec, short attributes)
{
    const NativePath path(spec.path);
    struct stat status;
    if (!path || stat(path.get(), &status))
        return codeOf(false);
    const mode_t mode = status.st_mode & 07777;
    return codeOf(!chmod(path.get(), attributes & FILE_READONLY ? mode & ~0220 : mode | 0220));
}

int FileOSSpecific::getTypeAndCreator(const FileSpecData&, unsigned& type, unsigned& creator)
{
    type = creator = NOTYPE;
    return 0;
}

int FileOSSpecific::setTypeAndCreator(const FileSpecData&, unsigned, unsigned) { return 0; }

int FileOSSpecific::open(FileData& file, const char* mode)
{
    const NativePath path(file.spec.path);
    struct stat status;
    if (path && !stat(path.get(), &status) && S_ISDIR(status.st_mode))
        return ERR_NOFILE;
    file.stream = path ? fopen(path.get(), mode) : nullptr;
    return file.stream ? 0 : errno == ENOENT ? ERR_NOFILE : ERR_IO;
}

int FileOSSpecific::setSize(const FileSpecData& spec, int size)
{
    const NativePath path(spec.path);
    return codeOf(path && !truncate(path.get(), size));
}

int FileOSSpecific::replace(const FileSpecData& target, FILE* content)
{
    const NativePath path(target.path);
    if (!path)
        return ERR_NOFILE;
    FileReplacement file(path.get());
    FILE* const copy = file.GetPath().empty() ? nullptr : fopen(file.GetPath().c_str(), "wb");
    if (!copy)
        return errno == ENOENT || errno == EISDIR ? ERR_NOFILE : ERR_IO;
    std::vector<char> block(0x10000);
    bool isWhole = true;
    while (const size_t got = isWhole ? fread(block.data(), 1, block.size(), content) : 0)
        isWhole = fwrite(block.data(), 1, got, copy) == got;
    isWhole = !fclose(copy) && isWhole && !ferror(content);
    return isWhole && file.Commit() ? 0 : ERR_IO;
}

int FileOSSpecific::getFirstFile(FolderData& folder, String& name)
{
    const NativePath path(folder.folder->getPath());
    folder.listing = path ? opendir(path.get()) : nullptr;
    return folder.listing ? getNextFile(folder, name) : codeOf(false);
}

int FileOSSpecific::getNextFile(FolderData& folder, String& name)
{
    while (folder.listing) {
        const dirent* const entry = readdir(folder.listing);
        if (!entry) {
            closedir(folder.listing);
            folder.listing = nullptr;
        } else if (entry->d_name[0] != '.' &&
                   !name.decode(entry->d_name, -1, Encoder::getSystem())) {
            return 0; // a name that can't be read would lead to another entry, or back to the
                      // folder
        }
    }
    return ERR_NOFILE;
}

int FileOSSpecific::setCurrentDir(const FileSpecData& folder)
{
    const NativePath path(folder.path);
    const int code = codeOf(path && !chdir(path.get()));
    if (!code)
        LocalContext::get()->currentDir = folder;
    return code;
}

int FileOSSpecific::getCurrentDir(FileSpecData& out)
{
    char buffer[PATH_MAX];
    if (!getcwd(buffer, sizeof buffer))
        return codeOf(false);
    out.path = folderFromSystem(buffer);
    out.temporary = nullptr;
    return 0;
}

int FileOSSpecific::getSpecialDir(int id, FileSpecData& out)
{
    if (id < DIR_STARTUP || id > DIR_HOME)
        return ERR_CANNOTEXECUTE;
    if (id == DIR_HOME) {
        out.path = places->logicalHome;
    } else if (id >= DIR_SYSTEM) {
        out.path = id == DIR_SYSTEM ? "/usr/bin" : "/var/tmp";
    } else {
        char program[PATH_MAX];
        const ssize_t length = readlink("/proc/self/exe", program, sizeof program - 1);
        program[std::max<ssize_t>(length, 0)] = 0;
        const String path = fromSystem(program);
        out.path = path.find('/', path.length(), true) > 0 ? folderOf(path)
                   : places->startup.isEmpty()             ? places->startupCurrent
                                                           : places->startup;
    }
    out.temporary = nullptr;
    return 0;
}

int FileOSSpecific::makeDir(const FileSpecData& spec)
{
    const NativePath path(spec.path);
    return codeOf(path && !mkdir(path.get(), 0775));
}

int FileOSSpecific::removeDir(const FileSpecData& spec)
{
    const int kind = getAttributes(spec, nullptr, nullptr) & ~FILE_READONLY;
    if (kind == FILE_LINK)
        return remove(spec);
    if (kind != FILE_FOLDER)
        return kind ? ERR_PERMISSION : ERR_NOFILE;
    const NativePath path(spec.path);
    return codeOf(path && !rmdir(path.get()));
}

int FileOSSpecific::remove(const FileSpecData& spec)
{
    const NativePath path(spec.path);
    return codeOf(path && !::remove(path.get()));
}

int FileOSSpecific::rename(FileSpecData& spec, const String& newName)
{
    const int slash = spec.path.find('/', spec.path.length(), true);
    return moveTo(spec, spec.path.substr(0, slash + 1) + newName);
}

int FileOSSpecific::move(FileSpecData& spec, const String& folder)
{
    String path = getFullPath(folder);
    if (path.isEmpty() || path[path.length() - 1] != '/')
        path += '/';
    return moveTo(spec, path + nameOf(spec.path));
}

int FileOSSpecific::moveTo(FileSpecData& spec, const String& path)
{
    FileSpecData target;
    target.path = path;
    if (getAttributes(target, nullptr, nullptr))
        return ERR_FILEEXISTS;
    const NativePath from(spec.path), to(path);
    const int code = codeOf(from && to && !::rename(from.get(), to.get()));
    if (!code)
        spec = target;
    return code;
}

int FileOSSpecific::createAlias(const FileSpecData& link, const String& target, bool)
{
    constexpr size_t MAXLENGTH = 2047;
    try {
        const NativePath from(link.path), to(getFullPath(target));
        if (from.length() > MAXLENGTH || to.length() > MAXLENGTH)
            return ERR_IO;
        return codeOf(from && to && !symlink(to.get(), from.get()));
    } catch (const std::bad_alloc&) {
        return ERR_OUTOFMEMORY;
    }
}

int FileOSSpecific::resolveAlias(const FileSpecData& from, FileSpecData& to)
{
    const NativePath path(from.path);
    if (!path)
        return ERR_IO;
    char target[PATH_MAX];
    const ssize_t length = readlink(path.get(), target, sizeof target - 1);
    if (length < 0) {
        if (errno != EINVAL && errno != ENOENT)
            return codeOf(false);
        to = from;
        return 0;
    }
    target[length] = 0;
    String text = fromSystem(target);
    if (text[0] == '~' && (text.length() == 1 || text[1] == '/'))
        text = places->physicalHome + text.substr(2);
    to.path = text[0] == '/' ? text : joinPaths(folderOf(from.path), text);
    to.temporary = nullptr;
    return 0;
}

// A host may ignore the signals of its children, and loses their results with them. So the program
// is the child of a process that doesn't, and whose own end sends no signal.
int FileOSSpecific::run(const FileSpecData& program)
{
    const NativePath path(program.path);
    if (!path)
        return ERR_CANNOTEXECUTE;
    char* const arguments[] = {const_cast<char*>(path.get()), nullptr};
    const auto process = static_cast<pid_t>(syscall(SYS_clone, 0, 0, 0, 0, 0));
    int status;
    if (process == 0) {
        signal(SIGCHLD, SIG_DFL);
        const pid_t child = vfork();
        if (child == 0) {
            execve(path.get(), arguments, environ);
            _exit(127);
        }
        while (child > 0 && waitpid(child, &status, 0) < 0 && errno == EINTR) {
        }
        _exit(child < 0 || !WIFEXITED(status) || WEXITSTATUS(status));
    }
    if (process < 0)
        return ERR_CANNOTEXECUTE;
    while (waitpid(process, &status, __WALL) < 0) {
        if (errno != EINTR)
            return ERR_CANNOTEXECUTE;
    }
    return WIFEXITED(status) && !WEXITSTATUS(status) ? 0 : ERR_CANNOTEXECUTE;
}

bool FileOSSpecific::chooseFile(const String&, int, const String*, FileFilter*, FileSpecData&)
{
    return false;
}

bool FileOSSpecific::chooseFolder(const String&, FileSpecData&) { return false; }

} // namespace QxCore

using namespace QxCore;

void QxFileOSSpecificSetup(bool start)
{
    if (!start) {
        delete places;
        places = nullptr;
        return;
    }
    auto* const found = new Places;
    if (const char* const home = getenv("HOME"); home && *home) {
        char physical[PATH_MAX];
        found->logicalHome = fromSystem(home) + "/";
        found->physicalHome =
            realpath(home, physical) ? fromSystem(physical) + "/" : found->logicalHome;
        collapseSlashes(found->logicalHome);
        collapseSlashes(found->physicalHome);
    }
    places = found;
    FileSpecData& current = LocalContext::get()->currentDir;
    FileOSSpecific::getCurrentDir(current);
    places->startupCurrent = current.path;
}

void QxFileOSSpecificSetStartup(const char* path)
{
    if (path)
        places->startup = folderOf(FileOSSpecific::getFullPath(fromSystem(path)));
}
