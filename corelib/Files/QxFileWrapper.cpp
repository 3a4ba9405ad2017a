#include "Files/QxFileWrapper.h"

#include "Base/QxError.h"
#include "Base/QxErrorCode.h"
#include "Files/QxFile.h"
#include "Files/QxFileOSSpecific.h"
#include "Files/QxFileUtils.h"
#include "Files/QxFolder.h"

namespace QxCore
{

// At most one of file and folder is there.
struct FileWrapperData : Root {
    explicit FileWrapperData(const FileSpec& spec) : spec(spec) {}
    FileWrapperData(const FileWrapperData&) = delete;
    FileWrapperData& operator=(const FileWrapperData&) = delete;
    ~FileWrapperData() override { forget(); }

    void forget()
    {
        delete file;
        delete folder;
        file = nullptr;
        folder = nullptr;
    }

    // What is still to be written can fail, which would go unnoticed when the file is forgotten.
    int writeAll() const
    {
        const int code = file ? file->flush() : 0;
        return code == ERR_NOTOPEN ? 0 : code;
    }

    FileSpec spec;
    File* file = nullptr;
    Folder* folder = nullptr;
    String error;
};

namespace
{

constexpr char URICHARACTERS[] = "-_.!~*'();/?:@&=+$,#";

class FolderFilter final : public FileFilter
{
public:
    FolderFilter(TSimpleArray<FileWrapper>& out, const String& mask) : FileFilter(mask), out(out) {}

    int fileAction(const FileSpec& entry) const override
    {
        out.append(new FileWrapper(entry));
        return 0;
    }
    int folderAction(const FileSpec& entry) const override { return fileAction(entry); }

private:
    TSimpleArray<FileWrapper>& out;
};

// File types are four characters, the first in the most significant byte.
unsigned fourByteConstant(const String* text)
{
    unsigned code = 0;
    for (int i = 0; text && text->length() >= 4 && i < 4; ++i)
        code = code << 8 | ((*text)[i] & 0xFF);
    return code;
}

String fourCharacters(unsigned code)
{
    if (!code)
        return "????";
    String text;
    for (int shift = 24; shift >= 0; shift -= 8)
        text += static_cast<unsigned short>(code >> shift & 0xFF);
    return text;
}

FileSpec specFor(const String& path)
{
    FileSpec spec(path);
    if (path.isEmpty()) {
        FileUtils::getCurrentDir(spec);
        spec.resolve(spec); // a link to a folder has no entries of its own
        spec.tempName();
    }
    return spec;
}

} // namespace

FileWrapper::FileWrapper() : FileWrapper(String()) {}

FileWrapper::FileWrapper(const String& path) : FileWrapper(specFor(path)) {}

FileWrapper::FileWrapper(const FileSpec& spec) : data(new FileWrapperData(spec)) {}

FileWrapper::FileWrapper(const FileWrapper& other) : FileWrapper(other.data->spec)
{
    data->error = other.data->error;
}

FileWrapper& FileWrapper::operator=(const FileWrapper& other)
{
    if (this != &other) {
        data->forget();
        data->spec = other.data->spec;
        data->error = other.data->error;
        if (other.data->file)
            data->file = new File(*other.data->file);
        else if (other.data->folder)
            data->folder = new Folder(data->spec);
    }
    return *this;
}

FileWrapper::~FileWrapper() { delete data; }

void FileWrapper::clone(Cloneable** out, bool) const { *out = new FileWrapper(data->spec); }

void FileWrapper::encode(const String& text, String& out)
{
    out = text;
    if (!out.encodeURI(URICHARACTERS))
        out.erase();
}

void FileWrapper::decode(const String& text, String& out)
{
    out = text;
    if (!out.decodeURI())
        out.erase();
}

const char* FileWrapper::getFileSystem() { return FileUtils::getFileSystem(); }

int FileWrapper::getSystemLF() { return FileUtils::getSystemLF(); }

FileWrapper* FileWrapper::getCurrentDir()
{
    FileSpec folder{String()};
    return FileUtils::getCurrentDir(folder) ? nullptr : new FileWrapper(folder);
}

FileWrapper* FileWrapper::getSpecialDir(int id)
{
    FileSpec folder{String()};
    return FileUtils::getSpecialDir(id, folder) ? nullptr : new FileWrapper(folder);
}

FileWrapper* FileWrapper::getStartupDir() { return getSpecialDir(FileOSSpecific::DIR_STARTUP); }

FileWrapper* FileWrapper::getSystemDir() { return getSpecialDir(FileOSSpecific::DIR_SYSTEM); }

FileWrapper* FileWrapper::getTrashDir() { return getSpecialDir(FileOSSpecific::DIR_TRASH); }

FileWrapper* FileWrapper::getTempDir() { return getSpecialDir(FileOSSpecific::DIR_TEMP); }

bool FileWrapper::checkError(int code) const
{
    if (code)
        QxGetErrorMsg(code, data->error);
    else
        data->error.erase();
    return !code;
}

const String& FileWrapper::getError() const { return data->error; }

void FileWrapper::setError(const String& text) { data->error = text; }

FileSpec& FileWrapper::getFileSpec() const { return data->spec; }

String FileWrapper::getPath() const { return data->spec.getPath(); }

String FileWrapper::getAbsoluteURI() const { return data->spec.getAbsoluteURI(); }

String FileWrapper::getRelativeURI() const { return data->spec.getRelativeURI(); }

String FileWrapper::getRelativeURI(const FileWrapper& base) const
{
    return data->spec.getRelativeURI(base.data->spec);
}

String FileWrapper::getResolvedPath() const { return data->spec.getResolvedPath(); }

int FileWrapper::getAttributes(int* changed, int* modified) const
{
    return data->spec.getAttributes(changed, modified);
}

bool FileWrapper::setAttributes(int attributes)
{
    return !data->spec.setAttributes(static_cast<short>(attributes));
}

String FileWrapper::getType() const
{
    FileSpec target(data->spec);
    return fourCharacters(data->spec.resolve(target) ? 0 : target.getType());
}

String FileWrapper::getCreator() const
{
    FileSpec target(data->spec);
    return fourCharacters(data->spec.resolve(target) ? 0 : target.getCreator());
}

bool FileWrapper::setCurrentDir() { return checkError(FileUtils::setCurrentDir(data->spec)); }

bool FileWrapper::remove() { return checkError(FileUtils::remove(data->spec)); }

bool FileWrapper::makeDir()
{
    toFolder();
    return checkError(data->folder->create());
}

bool FileWrapper::createAlias(const String& target, bool resolve)
{
    int code = data->writeAll();
    if (!code)
        code = data->spec.createAlias(target, resolve);
    if (!code)
        data->forget();
    return checkError(code);
}

bool FileWrapper::rename(const String& newName)
{
    int code = data->writeAll();
    if (!code)
        code = newName.find('/') < 0
                   ? FileUtils::rename(data->spec, newName)
                   : FileOSSpecific::moveTo(data->spec.data, FileSpec(newName).getPath());
    if (!code)
        data->forget(); // they have the old path
    return checkError(code);
}

bool FileWrapper::copy(const String& target) const
{
    const_cast<FileWrapper*>(this)->toFile();
    return checkError(data->file->copyTo(FileSpec(target)));
}

bool FileWrapper::execute()
{
    if (data->spec.isFolder()) {
        toFolder();
        return checkError(data->folder->open());
    }
    toFile();
    return checkError(data->file->execute());
}

bool FileWrapper::getFiles(TSimpleArray<FileWrapper>& out, const String* mask)
{
    out.clear();
    data->error.erase();
    if (!data->spec.isFolder()) {
        data->error = "NoDir=Not a directory";
        return false;
    }
    toFolder();
    FolderFilter filter(out, mask ? *mask : String("*"));
    if (data->folder->iterate(filter, 0))
        data->error = "IO=I/O error";
    return data->error.isEmpty();
}

// The path is taken apart once more, but not read as a URI again: a file may be called "a%20b".
bool FileWrapper::open(const String& mode, const String* type, const String* creator)
{
    toFile();
    const int code = data->file->open(mode, fourByteConstant(type), fourByteConstant(creator));
    if (!code)
        data->spec.data.path = FileOSSpecific::getFullPath(data->spec.getPath());
    return checkError(code);
}

bool FileWrapper::close()
{
    toFile();
    return checkError(data->file->close());
}

bool FileWrapper::read(int count, String& out)
{
    toFile();
    return checkError(data->file->read(count, out));
}

int FileWrapper::readch()
{
    String text;
    return read(1, text) && !text.isEmpty() ? text[0] : -1;
}

bool FileWrapper::readln(String& out)
{
    toFile();
    return checkError(data->file->readln(out));
}

bool FileWrapper::write(const String& text, bool convertLineFeeds)
{
    toFile();
    return checkError(data->file->write(text, convertLineFeeds));
}

bool FileWrapper::seek(int offset, int mode)
{
    toFile();
    return checkError(data->file->seek(offset, mode));
}

int FileWrapper::tell()
{
    toFile();
    return data->file->tell();
}

bool FileWrapper::eof()
{
    toFile();
    return data->file->eof();
}

bool FileWrapper::flush()
{
    toFile();
    return checkError(data->file->flush());
}

int FileWrapper::getSize()
{
    toFile();
    int size;
    return checkError(data->file->getSize(size)) ? size : -1;
}

bool FileWrapper::setSize(int size)
{
    toFile();
    return checkError(data->file->setSize(size));
}

int FileWrapper::getLF()
{
    toFile();
    return data->file->getLF();
}

void FileWrapper::setLF(int mode)
{
    toFile();
    data->file->setLF(mode);
}

String FileWrapper::getEncoding()
{
    toFile();
    return data->file->getEncoding();
}

void FileWrapper::setEncoding(const String& name)
{
    toFile();
    data->file->setEncoding(name);
}

void FileWrapper::toFile()
{
    if (!data->file) {
        data->forget();
        data->file = new File(data->spec);
    }
}

void FileWrapper::toFolder()
{
    if (!data->folder) {
        data->forget();
        data->folder = new Folder(data->spec);
    }
}

} // namespace QxCore
