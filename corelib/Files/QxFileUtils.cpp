#include "Files/QxFileUtils.h"

#include "Base/QxErrorCode.h"
#include "Base/QxLocalContext.h"
#include "Files/QxFileOSSpecific.h"

namespace QxCore
{

const char* FileUtils::getFileSystem() { return FileOSSpecific::getFileSystemName(); }

char FileUtils::getPathSeparator() { return FileOSSpecific::getPathSeparator(); }

int FileUtils::getSystemLF()
{
    static const int mode = [] {
        String text("\n");
        text.convertLF(String::LF_SYSTEM);
        return text.length() == 2 ? String::LF_CRLF
               : text[0] == '\n'  ? String::LF_LF
                                  : String::LF_CR;
    }();
    return mode;
}

int FileUtils::getCurrentDir(FileSpec& out)
{
    out.data = LocalContext::get()->currentDir;
    return 0;
}

int FileUtils::setCurrentDir(const FileSpec& folder)
{
    return FileOSSpecific::setCurrentDir(folder.data);
}

int FileUtils::getSpecialDir(int id, FileSpec& out)
{
    return FileOSSpecific::getSpecialDir(id, out.data);
}

int FileUtils::getStartupDir(FileSpec& out)
{
    return getSpecialDir(FileOSSpecific::DIR_STARTUP, out);
}

int FileUtils::getSystemDir(FileSpec& out)
{
    return getSpecialDir(FileOSSpecific::DIR_SYSTEM, out);
}

int FileUtils::getTrashDir(FileSpec& out) { return getSpecialDir(FileOSSpecific::DIR_TRASH, out); }

int FileUtils::getTempDir(FileSpec& out) { return getSpecialDir(FileOSSpecific::DIR_TEMP, out); }

int FileUtils::getAppDataDir(FileSpec& out)
{
    return getSpecialDir(FileOSSpecific::DIR_APPDATA, out);
}

int FileUtils::getUserDataDir(FileSpec& out)
{
    return getSpecialDir(FileOSSpecific::DIR_USERDATA, out);
}

int FileUtils::rename(FileSpec& spec, const String& newName)
{
    String name(newName);
    name.decodeURI();
    if (name.find('/') >= 0) // would move the file
        return ERR_IO;
    return FileOSSpecific::rename(spec.data, name);
}

int FileUtils::move(FileSpec& spec, const String& folder)
{
    return FileOSSpecific::move(spec.data, FileOSSpecific::uri2path(folder));
}

int FileUtils::remove(FileSpec& spec)
{
    if (!spec.getAttributes(nullptr, nullptr))
        return ERR_NOFILE;
    return spec.isFolder() ? FileOSSpecific::removeDir(spec.data)
                           : FileOSSpecific::remove(spec.data);
}

} // namespace QxCore
