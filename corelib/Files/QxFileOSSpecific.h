// The only place where paths, files and folders meet the operating system. Paths reach it in the
// system's encoding; one that can't be expressed in it names nothing. Operations answer 0 or a code
// of the error table.
#pragma once

#include "Files/QxFileSpec.h"

#include <cstdio>
#include <dirent.h>
#include <string>

namespace QxCore
{

class FileFilter;
struct FileData;

struct FolderData : Root {
    explicit FolderData(const FileSpec& folder) : folder(&folder) {}
    FolderData(const FolderData&) = delete;
    FolderData& operator=(const FolderData&) = delete;
    ~FolderData() override;

    const FileSpec* folder;
    DIR* listing = nullptr;
};

class FileOSSpecific
{
public:
    enum SpecialDir {
        DIR_STARTUP = 1, // where the program is; 2 is the same
        DIR_SYSTEM = 3,
        DIR_TRASH = 4,
        DIR_TEMP = 5,
        DIR_APPDATA = 6,
        DIR_USERDATA = 7,
        DIR_HOME = 9,
    };

    static const char* getFileSystemName();
    static char getPathSeparator();
    static bool isEqual(const FileSpecData& a, const FileSpecData& b);
    static bool isSameFile(const FileSpecData& a, const FileSpecData& b); // by whatever names

    static String getFullPath(const String& path); // absolute, without "." and ".."
    static String path2uri(const String& path, bool abbreviateHome);
    static String uri2path(const String& uri);

    static short getAttributes(const FileSpecData& spec, int* changed, int* modified);
    static int setAttributes(const FileSpecData& spec, short attributes);
    static int getTypeAndCreator(const FileSpecData& spec, unsigned& type, unsigned& creator);
    static int setTypeAndCreator(const FileSpecData& spec, unsigned type, unsigned creator);

    static int open(FileData& file, const char* mode);
    static int setSize(const FileSpecData& spec, int size);
    // Gives a file all that the stream still has. Until then the file stays as it was.
    static int replace(const FileSpecData& target, FILE* content);
    static int getFirstFile(FolderData& folder, String& name);
    static int getNextFile(FolderData& folder, String& name);

    static int setCurrentDir(const FileSpecData& folder);
    static int getCurrentDir(FileSpecData& out);
    static int getSpecialDir(int id, FileSpecData& out);
    static int makeDir(const FileSpecData& spec);
    static int removeDir(const FileSpecData& spec);
    static int remove(const FileSpecData& spec);
    // These never replace anything. What they are given then names the file at its new place.
    static int rename(FileSpecData& spec, const String& newName);
    static int move(FileSpecData& spec, const String& folder);
    static int moveTo(FileSpecData& spec, const String& path);
    static int createAlias(const FileSpecData& link, const String& target, bool resolve);
    static int resolveAlias(const FileSpecData& from, FileSpecData& to); // one link
    static int run(const FileSpecData& program); // waits for its end; no shell reads the path

    // There are no dialogs here: false.
    static bool chooseFile(const String& prompt, int mode, const String* filterText,
                           FileFilter* filter, FileSpecData& out);
    static bool chooseFolder(const String& prompt, FileSpecData& out);
};

} // namespace QxCore

void QxFileOSSpecificSetStartup(const char* path); // the host's own file name
