#include "Files/QxFileSpec.h"

#include "Base/QxErrorCode.h"
#include "Base/QxLocalContext.h"
#include "Base/QxLock.h"
#include "Files/QxFileOSSpecific.h"

#include <vector>

namespace QxCore
{
namespace
{

TemporaryFile* temporaryFiles = nullptr; // all that live

std::vector<String> splitPath(const String& path)
{
    std::vector<String> parts;
    for (int start = 1, end; start < path.length(); start = end + 1) {
        end = path.find('/', start);
        if (end < 0)
            end = path.length();
        parts.push_back(path.substr(start, end - start));
    }
    return parts;
}

} // namespace

TemporaryFile::TemporaryFile(const String& path) : path(path), next(temporaryFiles)
{
    temporaryFiles = this;
}

TemporaryFile::~TemporaryFile()
{
    const Locked hold(LOCK_FILESPECS);
    TemporaryFile** link = &temporaryFiles;
    while (*link != this)
        link = &(*link)->next;
    *link = next;
    FileSpecData spec;
    spec.path = path;
    FileOSSpecific::remove(spec);
}

bool TemporaryFile::isTaken(const String& path)
{
    for (const TemporaryFile* file = temporaryFiles; file; file = file->next) {
        if (file->path == path)
            return true;
    }
    return false;
}

FileSpec::FileSpec(const String& path) { setPath(path); }

FileSpec::FileSpec(const FileSpec& folder, const String& name) : data(folder.data)
{
    if (data.path.isEmpty() || data.path[data.path.length() - 1] != '/')
        data.path += '/';
    data.path += name;
}

bool FileSpec::operator==(const FileSpec& other) const
{
    return FileOSSpecific::isEqual(data, other.data);
}

bool FileSpec::setPath(const String& text)
{
    constexpr char SCHEME[] = "file://";
    constexpr int SCHEMELENGTH = sizeof SCHEME - 1;
    const bool isURI = !text.ncmp(SCHEME, SCHEMELENGTH);
    data.path = FileOSSpecific::getFullPath(
        FileOSSpecific::uri2path(isURI ? text.substr(SCHEMELENGTH) : text));
    data.temporary = nullptr;
    return true;
}

// The text is a path here, so that "%" stands for itself.
bool FileSpec::changePath(const String& relative)
{
    if (relative.isEmpty())
        return true;
    data.path =
        FileOSSpecific::getFullPath(relative[0] == '/' ? relative : data.path + "/" + relative);
    data.temporary = nullptr;
    return true;
}

bool FileSpec::tempName()
{
    if (!isFolder())
        return false;
    const Locked hold(LOCK_FILESPECS);
    FileSpec entry(*this);
    unsigned number = 0;
    do {
        String name;
        name.print("tmp%08lu", ++number);
        entry = FileSpec(*this, name);
    } while (TemporaryFile::isTaken(entry.data.path) || entry.getAttributes(nullptr, nullptr));
    data.path = entry.data.path;
    data.temporary = InterfacePtr<TemporaryFile>::own(new TemporaryFile(data.path));
    return true;
}

String FileSpec::getAbsoluteURI() const { return FileOSSpecific::path2uri(data.path, true); }

String FileSpec::getRelativeURI(const FileSpec& base) const
{
    const std::vector<String> to = splitPath(FileOSSpecific::path2uri(data.path, false));
    const std::vector<String> from = splitPath(FileOSSpecific::path2uri(base.data.path, false));
    size_t common = 0;
    while (common < to.size() && common < from.size() && to[common] == from[common])
        ++common;
    String uri;
    for (size_t i = common; common && i < from.size(); ++i)
        uri += uri.isEmpty() ? ".." : "/..";
    for (size_t i = common; i < to.size(); ++i) {
        if (!common || !uri.isEmpty())
            uri += '/';
        uri += to[i];
    }
    return uri.isEmpty() ? String(".") : uri;
}

String FileSpec::getRelativeURI() const
{
    FileSpec current(*this);
    current.data = LocalContext::get()->currentDir;
    return getRelativeURI(current);
}

String FileSpec::getName() const
{
    return data.path.substr(data.path.find('/', data.path.length(), true) + 1);
}

String FileSpec::getExtension() const
{
    const String name = getName();
    return name.substr(name.find('.', name.length(), true) + 1);
}

String FileSpec::getRootName() const
{
    const String name = getName();
    return name.substr(0, name.find('.', name.length(), true));
}

String FileSpec::getParent() const
{
    return data.path.substr(0, data.path.find('/', data.path.length(), true));
}

bool FileSpec::getParentSpec(FileSpec& out) const
{
    const String parent = getParent();
    if (parent.isEmpty())
        return false;
    out.data.path = parent;
    out.data.temporary = nullptr;
    return true;
}

int FileSpec::resolve(FileSpec& out) const { return FileOSSpecific::resolveAlias(data, out.data); }

String FileSpec::getResolvedPath() const
{
    FileSpec target(*this);
    return resolve(target) ? String() : target.data.path;
}

bool FileSpec::isFolder() const
{
    return (getAttributes(nullptr, nullptr) & ~FILE_READONLY) == FILE_FOLDER;
}

short FileSpec::getAttributes(int* changed, int* modified) const
{
    return FileOSSpecific::getAttributes(data, changed, modified);
}

bool FileSpec::setAttributes(short attributes)
{
    return FileOSSpecific::setAttributes(data, attributes) != 0;
}

unsigned FileSpec::getType() const
{
    unsigned type, creator;
    FileOSSpecific::getTypeAndCreator(data, type, creator);
    return type;
}

unsigned FileSpec::getCreator() const
{
    unsigned type, creator;
    FileOSSpecific::getTypeAndCreator(data, type, creator);
    return creator;
}

int FileSpec::createAlias(const String& target, bool resolve)
{
    return FileOSSpecific::createAlias(data, target, resolve);
}

bool FileSpec::chooseFile(const String& prompt, bool multiple, const String* filterText,
                          FileFilter* filter)
{
    return FileOSSpecific::chooseFile(prompt, multiple ? 2 : 1, filterText, filter, data);
}

bool FileSpec::chooseSaveFile(const String& prompt, const String* filterText, FileFilter* filter)
{
    return FileOSSpecific::chooseFile(prompt, 3, filterText, filter, data);
}

bool FileSpec::chooseFolder(const String& prompt)
{
    return FileOSSpecific::chooseFolder(prompt, data);
}

} // namespace QxCore
