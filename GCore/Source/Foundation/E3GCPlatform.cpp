/*
 * Implements folder listing, work on names, file copies, modules and the clock with POSIX calls
 * and std::filesystem. Wide names are narrowed with e3Narrow for the system. The functions on
 * names work on the text alone and don't ask the disk; longer names are built as a std::wstring
 * and handed out through Fits, which guards the caller's buffer. A folder iterator keeps its state
 * in LISTING: GetNext moves it on, and the other methods answer from the entry where it stopped.
 */
#include "Foundation/E3GCPlatform.h"

#include "Foundation/E3CApi.h"
#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCString.h"
#include "common/FileReplacement.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <cwchar>
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <limits>
#include <sys/stat.h>
#include <unistd.h>

namespace files = std::filesystem;

// GetNext fills status before it accepts an entry, so name and status belong together after it has
// answered true.
struct e3_FILEITERATOR::LISTING {
    DIR* directory;
    std::string folder; // with a slash at the end
    std::string mask;
    bool foldersOnly;
    std::wstring name; // of the current entry; empty before the first
    struct stat status;
};

namespace
{

// The place of the last of these characters after the first one, or 0.
template<typename Char> size_t FindLast(const Char* text, const Char* characters)
{
    // Place 0 and no place give the same answer, so a character at the very start doesn't count:
    // "a.b" gives 1, ".profile" gives 0.
    const size_t place = std::basic_string_view<Char>(text).find_last_of(characters);
    return place == std::basic_string_view<Char>::npos ? 0 : place;
}

// out needs room for E3_MAXPATH characters. The end mark takes one of them, so a path of 259 fits
// and one of 260 leaves out empty.
bool Fits(const std::wstring& path, wchar_t* out)
{
    const bool fits = path.size() < E3_MAXPATH;
    wcscpy(out, fits ? path.c_str() : L"");
    return fits;
}

std::wstring WithSlash(std::wstring path)
{
    // An empty path stays empty: a slash would turn it into the root.
    if (!path.empty() && path.back() != '/')
        path += '/';
    return path;
}

} // namespace

e3_FILEITERATOR::e3_FILEITERATOR(const wchar_t* folder, const wchar_t* mask, uint32_t foldersOnly)
{
    const std::string path = e3Narrow(WithSlash(folder ? folder : L"").c_str());
    if (DIR* directory = opendir(path.c_str()))
        listing.reset(new LISTING{directory, path, e3Narrow(mask), foldersOnly != 0, {}, {}});
}

e3_FILEITERATOR::~e3_FILEITERATOR()
{
    if (listing)
        closedir(listing->directory);
}

bool e3_FILEITERATOR::GetNext()
{
    // stat follows links, so a link is judged by its target, and an entry whose stat fails, such
    // as a link to nothing, is passed over.
    while (const dirent* entry = listing ? readdir(listing->directory) : nullptr) {
        const char* const name = entry->d_name;
        if (!strcmp(name, ".") || !strcmp(name, "..") ||
            stat((listing->folder + name).c_str(), &listing->status))
            continue;
        if (listing->foldersOnly ? S_ISDIR(listing->status.st_mode)
                                 : FileMaskTest(name, listing->mask.c_str())) {
            listing->name = e3Wide(name);
            return true;
        }
    }
    return false;
}

const wchar_t* e3_FILEITERATOR::GetFileName() { return listing ? listing->name.c_str() : nullptr; }

bool e3_FILEITERATOR::GetFullFileName(wchar_t* buffer)
{
    if (!listing)
        return false;
    return Fits(listing->name.empty() ? L"" : e3Wide(listing->folder.c_str()) + listing->name,
                buffer);
}

bool e3_FILEITERATOR::IsFolder()
{
    return listing && !listing->name.empty() && S_ISDIR(listing->status.st_mode);
}

bool e3_FILEITERATOR::GetFileTime(long& time)
{
    if (!listing || listing->name.empty())
        return false;
    time = listing->status.st_mtime;
    return true;
}

int e3_FILEITERATOR::GetFileSize()
{
    if (!listing || listing->name.empty())
        return 0;
    // A size beyond an int is held at the maximum: 3 GB answers 2147483647.
    return static_cast<int>(
        std::min<off_t>(listing->status.st_size, std::numeric_limits<int>::max()));
}

bool e3_FILEITERATOR::IsReadOnly() { return false; }

bool ExtractExtension(const char* name, char* extension)
{
    const size_t dot = FindLast(name, ".");
    strcpy(extension, dot ? name + dot + 1 : "");
    return dot;
}

bool FileMaskTest(const char* name, const char* mask)
{
    const size_t dot = FindLast(name, "."), maskDot = FindLast(mask, ".");
    // "*.*" also takes names without a dot. Otherwise both texts are compared from their last dot
    // on, so "a.b.txt" fits "*.txt".
    return !strcmp(mask, "*.*") || (dot && maskDot && !strcmp(name + dot, mask + maskDot));
}

int RemoveFileName(char* path)
{
    const size_t place = FindLast(path, "\\/");
    if (place)
        path[place + 1] = 0;
    return static_cast<int>(place);
}

int RemoveFileName(wchar_t* path)
{
    const size_t place = FindLast(path, L"\\/");
    if (place)
        path[place + 1] = 0;
    return static_cast<int>(place);
}

bool ExtractFileName(const char* path, char* name)
{
    const size_t place = FindLast(path, "\\/");
    strcpy(name, place ? path + place + 1 : "");
    return place;
}

bool ExtractFileName(const wchar_t* path, wchar_t* name)
{
    const size_t place = FindLast(path, L"\\/");
    wcscpy(name, place ? path + place + 1 : L"");
    return place;
}

bool e3GetPathFromFile(const wchar_t* path, wchar_t* folder)
{
    const size_t place = path ? FindLast(path, L"/") : 0;
    // The separator is left out: "/a/b.txt" gives "/a". A move, unlike a copy, allows path and
    // folder to be the same buffer.
    wmemmove(folder, place ? path : L"", place);
    folder[place] = 0;
    return place;
}

bool e3GetPathFromFile(const char* path, char* folder)
{
    const size_t place = path ? FindLast(path, "/") : 0;
    memmove(folder, place ? path : "", place);
    folder[place] = 0;
    return place;
}

void AddSlash(wchar_t* path)
{
    const size_t length = wcslen(path);
    if (length && path[length - 1] != '/')
        wcscpy(path + length, L"/");
}

void AddSlashA(char* path)
{
    const size_t length = strlen(path);
    if (length && path[length - 1] != '/')
        strcpy(path + length, "/");
}

int e3IsAbsolutePath(const wchar_t* path)
{
    if (!path || !*path)
        return E3_PATH_INVALID;
    path += wcsspn(path, L" ");
    if (wcslen(path) < 3)
        return E3_PATH_RELATIVE;
    if (const wchar_t* colon = wcschr(path, ':'))
        return !colon[1] || colon[1] == '\\' || colon[1] == '/' ? E3_PATH_ABSOLUTE
                                                                : E3_PATH_INVALID;
    return *path == '\\' || *path == '/' ? E3_PATH_ABSOLUTE : E3_PATH_RELATIVE;
}

std::wstring e3AbsoluteName(const wchar_t* base, const wchar_t* name)
{
    if (!name || !*name)
        return {};
    std::wstring rest = name;
    std::replace(rest.begin(), rest.end(), L'\\', L'/');
    std::wstring path = WithSlash(base ? base : L"");
    size_t start = 0;
    // Each leading "../" takes one folder off the base: in "/a/b/" the search starts at the b,
    // finds the slash at 2 and leaves "/a/". Where nothing can be taken off, as in "/", the step
    // is dropped and path stays.
    for (; rest.compare(start, 3, L"../") == 0; start += 3) {
        const size_t above =
            path.size() < 2 ? std::wstring::npos : path.rfind('/', path.size() - 2);
        if (above != std::wstring::npos)
            path.resize(above + 1);
    }
    return path + rest.substr(start);
}

bool e3GetAbsoluteName(const wchar_t* base, const wchar_t* name, wchar_t* out)
{
    return Fits(e3AbsoluteName(base, name), out) && *out;
}

bool e3GetRelativePath(const wchar_t* base, const wchar_t* name, wchar_t* out)
{
    if (!base || !*base) {
        Fits(name, out);
        return false;
    }
    const std::wstring folder = WithSlash(base), path = name;
    // The place of the first difference. For the base "/a/b" and the name "/a/c/x", folder is
    // "/a/b/" and common is 3; the one slash left in folder gives one "../", so the result is
    // "../c/x".
    const size_t common =
        std::mismatch(folder.begin(), folder.end(), path.begin(), path.end()).first -
        folder.begin();
    // The shared part has to end in a slash, or substr would cut a folder's name apart.
    if (!common || folder[common - 1] != '/')
        return Fits(path, out);
    std::wstring relative;
    for (auto i = std::count(folder.begin() + common, folder.end(), L'/'); i > 0; --i)
        relative += L"../";
    return Fits(relative + path.substr(common), out);
}

bool GetFolder(const wchar_t* name, wchar_t* out)
{
    // Gives the text behind the prefix, without a backslash that follows it, or null when name
    // begins otherwise: "($APP)\x.dll" gives "x.dll". out is already cleared when this reads name,
    // so the two must be different buffers.
    const auto rest = [name](const wchar_t* prefix) -> const wchar_t* {
        const int length = static_cast<int>(wcslen(prefix));
        if (my_wcsncasecmp(name, prefix, length))
            return nullptr;
        return name + length + (name[length] == '\\');
    };
    constexpr int APPLICATIONFOLDER = 1;
    *out = 0;
    if (rest(L"($CDROM)"))
        return false;
    // Without api this stays empty, WithSlash adds nothing, and the rest of the name comes out
    // alone.
    std::wstring folder;
    const wchar_t* file = rest(L"($PLUGINS)");
    if (file) {
        if (api && api->pluginFolder.Length())
            folder = api->pluginFolder.GetBuffer();
    } else if ((file = rest(L"($APP)"))) {
        wchar_t application[E3_MAXPATH] = L"";
        if (api)
            api->GetSpecialFolderW(APPLICATIONFOLDER, application, E3_MAXPATH);
        folder = application;
    } else {
        Fits(name, out);
        return false;
    }
    return Fits(WithSlash(folder) + file, out);
}

bool e3CopyFile(const wchar_t* source, const wchar_t* target)
{
    if (!source || !target)
        return false;
    const std::string from = e3Narrow(source), to = e3Narrow(target);
    std::error_code error;
    // A file copied onto itself is done already. If the two can't be compared, perhaps because the
    // target doesn't exist yet, the answer is false and the copy goes on.
    if (files::equivalent(from, to, error))
        return true;
    // The bytes go to the path that FileReplacement gives, and Commit is reached only after
    // copy_file has succeeded.
    FileReplacement copy(to);
    return !copy.GetPath().empty() &&
           files::copy_file(from, copy.GetPath(), files::copy_options::overwrite_existing, error) &&
           copy.Commit();
}

bool e3IsFileExist(const wchar_t* name)
{
    FILE* const file = name ? fopen(e3Narrow(name).c_str(), "r") : nullptr;
    return file && !fclose(file);
}

bool e3IsFolderExist(const wchar_t*) { return true; }

bool e3DeleteFile(const wchar_t* name) { return name && !remove(e3Narrow(name).c_str()); }

bool e3GetTempFileName(const wchar_t*, const wchar_t*, int, wchar_t*) { return false; }

bool e3GetTempPath(int, wchar_t*) { return false; }

bool e3GetFileTime(const wchar_t*, long&) { return false; }

bool e3GetShortPathName(const wchar_t*, char*, int) { return false; }

bool IsFolder(const wchar_t*) { return false; }

void e3_GetSystemTimeAsFileTime(long*) {}

void e3FormatTime(const long&, wchar_t*) {}

int e3InvalidateRect(_GtkWidget*, const tagRECT*, int) { return 0; }

void* e3_LoadLibrary(const wchar_t* name, bool)
{
    // RTLD_NOW looks up the functions a module needs at once, so a missing one fails here and not
    // in a later call.
    return name ? dlopen(e3Narrow(name).c_str(), RTLD_NOW) : nullptr;
}

bool e3_FreeLibrary(void* module) { return module && !dlclose(module); }

void* e3_GetProcAddress(void* module, const char* name)
{
    return module && name ? dlsym(module, name) : nullptr;
}

uint32_t e3GetTickCount() { return static_cast<uint32_t>(time(nullptr)); }
