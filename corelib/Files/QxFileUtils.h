// The thread's current folder, the special folders, and operations on what a specification names.
#pragma once

#include "Text/QxString.h"

namespace QxCore
{

class FileSpec;

class FileUtils
{
public:
    static const char* getFileSystem();
    static char getPathSeparator();
    static int getSystemLF(); // String::CRLFEncoding

    static int getCurrentDir(FileSpec& out);
    static int setCurrentDir(const FileSpec& folder); // also the process's
    static int getSpecialDir(int id, FileSpec& out);  // FileOSSpecific::SpecialDir
    static int getStartupDir(FileSpec& out);
    static int getSystemDir(FileSpec& out);
    static int getTrashDir(FileSpec& out);
    static int getTempDir(FileSpec& out);
    static int getAppDataDir(FileSpec& out);
    static int getUserDataDir(FileSpec& out);

    static int rename(FileSpec& spec, const String& newName); // in its folder
    static int move(FileSpec& spec, const String& folder);    // keeps the name
    static int remove(FileSpec& spec);                        // a folder must be empty
};

} // namespace QxCore
