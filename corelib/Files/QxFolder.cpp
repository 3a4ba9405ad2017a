#include "Files/QxFolder.h"

#include "Base/QxErrorCode.h"
#include "Files/QxFileOSSpecific.h"

namespace QxCore
{

FileFilter::FileFilter() : mask("*.*") {}

FileFilter::FileFilter(const String& text) : mask(text) { mask.toUpper(); }

bool FileFilter::test(const FileSpec&) const { return true; }

int FileFilter::fileAction(const FileSpec&) const { return 0; }

int FileFilter::folderAction(const FileSpec&) const { return 0; }

Folder::Folder(const FileSpec& folder) : data(new FolderData(folder)) {}

Folder::Folder(const Folder& other) : Folder(*other.data->folder) {}

Folder& Folder::operator=(const Folder& other)
{
    data->folder = other.data->folder;
    return *this;
}

Folder::~Folder() { delete data; }

int Folder::create() { return FileOSSpecific::makeDir(data->folder->data); }

int Folder::open() { return FileOSSpecific::run(data->folder->data); }

int Folder::iterate(FileFilter& filter, int depth)
{
    FileSpec target(*data->folder);
    if (const int code = data->folder->resolve(target))
        return code;
    target.data.temporary = nullptr; // its entries aren't
    FolderData listing(target);
    String name;
    int code = FileOSSpecific::getFirstFile(listing, name);
    for (; !code; code = FileOSSpecific::getNextFile(listing, name)) {
        if (!QxTestMask(name, filter.getMask()))
            continue;
        const FileSpec entry(target, name);
        if (!filter.test(entry))
            continue;
        const bool isFolder = entry.isFolder();
        int result = isFolder ? filter.folderAction(entry) : filter.fileAction(entry);
        if (!result && isFolder && depth)
            result = Folder(entry).iterate(filter, depth - 1);
        if (result)
            return result == ERR_NOFILE ? 0 : result;
    }
    return code == ERR_NOFILE ? 0 : code;
}

} // namespace QxCore

// What is left of the mask where the comparison ends may be one "." and any wildcards.
bool QxTestMask(const QxCore::String& name, const QxCore::String& mask)
{
    QxCore::String upper(name);
    upper.toUpper();
    const unsigned short* n = upper.units();
    const unsigned short* const nameEnd = n + upper.length();
    const unsigned short* m = mask.units();
    const unsigned short* const maskEnd = m + mask.length();
    while (n < nameEnd && m < maskEnd) {
        if (*m == '*') {
            if (*++m != '.') {
                n = nameEnd;
                break;
            }
            if (*++m == '*')
                return true;
            const unsigned short* extension = nameEnd;
            while (extension > n && extension[-1] != '.')
                --extension;
            if (extension == n)
                break;
            n = extension;
        } else if (*m == '?' || *m == *n) {
            ++m;
            ++n;
        } else {
            break;
        }
    }
    if (*m == '.')
        ++m;
    while (*m == '*' || *m == '?')
        ++m;
    return n == nameEnd && m == maskEnd;
}
