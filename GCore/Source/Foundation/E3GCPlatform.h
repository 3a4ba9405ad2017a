// Files, folders, file names, modules and the clock. The separator is "/". Texts that go into a
// caller's buffer fit E3_MAXPATH characters: a name that doesn't fit is an error, never cut, since
// a cut name is the name of another file.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

struct _GtkWidget;
struct tagRECT;

constexpr int E3_MAXPATH = 260;

// Lists a folder: files and folders, or only folders, without "." and "..". The mask is "*.*" for
// everything or "*.ext" for one extension, in exactly these letters.
class e3_FILEITERATOR
{
public:
    e3_FILEITERATOR(const wchar_t* folder, const wchar_t* mask, uint32_t foldersOnly);
    ~e3_FILEITERATOR();

    bool GetNext();
    const wchar_t* GetFileName();          // empty before the first; null without a folder
    bool GetFullFileName(wchar_t* buffer); // false when the name doesn't fit
    bool IsFolder();
    bool GetFileTime(long& time); // seconds
    int GetFileSize();
    bool IsReadOnly();

private:
    struct LISTING;
    std::unique_ptr<LISTING> listing; // null: the folder can't be read
};

// --- Parts of a name. These look for the last separator ("\" counts too) or dot after the first
// character; without one they answer false and leave the output empty or the path as it is.
bool ExtractExtension(const char* name, char* extension);
bool ExtractFileName(const char* path, char* name);
bool ExtractFileName(const wchar_t* path, wchar_t* name);
bool FileMaskTest(const char* name, const char* mask);
int RemoveFileName(char* path); // keeps the separator, and answers where it is
int RemoveFileName(wchar_t* path);

// These know only "/".
bool e3GetPathFromFile(const wchar_t* path, wchar_t* folder);
bool e3GetPathFromFile(const char* path, char* folder);
void AddSlash(wchar_t* path); // unless it is there or the path is empty
void AddSlashA(char* path);

enum : int {
    E3_PATH_INVALID = 0,
    E3_PATH_ABSOLUTE = 1,
    E3_PATH_RELATIVE = 2,
};
int e3IsAbsolutePath(const wchar_t* path);

// The name below the base folder, where "../" goes up and "\" is read as "/"; and back. Without a
// common folder the relative path is the name itself.
std::wstring e3AbsoluteName(const wchar_t* base, const wchar_t* name);
bool e3GetAbsoluteName(const wchar_t* base, const wchar_t* name, wchar_t* out);
bool e3GetRelativePath(const wchar_t* base, const wchar_t* name, wchar_t* out);

// Expands "($PLUGINS)" and "($APP)" in front of a name to those folders. False when the name has no
// such beginning, or one that leads nowhere here ("($CDROM)", which leaves out empty).
bool GetFolder(const wchar_t* name, wchar_t* out);

// --- Files

bool e3CopyFile(const wchar_t* source, const wchar_t* target); // true when every byte arrived
bool e3IsFileExist(const wchar_t* name);                       // and can be read
bool e3IsFolderExist(const wchar_t* name);                     // not known here: true
bool e3DeleteFile(const wchar_t* name);

// Not available here: these answer false and write nothing.
bool e3GetTempFileName(const wchar_t* folder, const wchar_t* pattern, int unique, wchar_t* out);
bool e3GetTempPath(int size, wchar_t* out);
bool e3GetFileTime(const wchar_t* name, long& time);
bool e3GetShortPathName(const wchar_t* name, char* out, int size);
bool IsFolder(const wchar_t* name);
void e3_GetSystemTimeAsFileTime(long* time);
void e3FormatTime(const long& time, wchar_t* out);
int e3InvalidateRect(_GtkWidget* widget, const tagRECT* rect, int flag);

// --- Modules and time
void* e3_LoadLibrary(const wchar_t* name, bool);
bool e3_FreeLibrary(void* module);
void* e3_GetProcAddress(void* module, const char* name);
uint32_t e3GetTickCount(); // whole seconds
