// The data of a script object that stands for a file or a folder: one specification, the file or
// folder made for it when it is needed, and the text of the last error. Operations that answer a
// bool leave that text empty on success.
#pragma once

#include "Files/QxFileSpec.h"
#include "Values/QxSimpleArray.h"

namespace QxCore
{

struct FileWrapperData;

class FileWrapper : public Cloneable
{
public:
    FileWrapper();                            // a temporary file in the current folder
    explicit FileWrapper(const String& path); // so does an empty path
    explicit FileWrapper(const FileSpec& spec);
    FileWrapper(const FileWrapper& other);
    FileWrapper& operator=(const FileWrapper& other);
    ~FileWrapper() override;

    void clone(Cloneable** out, bool deep) const override;

    static void encode(const String& text, String& out); // as a URI
    static void decode(const String& text, String& out);
    static const char* getFileSystem();
    static int getSystemLF();

    // New wrappers, or null.
    static FileWrapper* getCurrentDir();
    static FileWrapper* getSpecialDir(int id);
    static FileWrapper* getStartupDir();
    static FileWrapper* getSystemDir();
    static FileWrapper* getTrashDir();
    static FileWrapper* getTempDir();

    bool checkError(int code) const; // whether it is 0; keeps its message
    const String& getError() const;
    void setError(const String& text);

    FileSpec& getFileSpec() const;
    String getPath() const;
    String getAbsoluteURI() const;
    String getRelativeURI() const;
    String getRelativeURI(const FileWrapper& base) const;
    String getResolvedPath() const;
    int getAttributes(int* changed, int* modified) const;
    bool setAttributes(int attributes); // true when it worked
    String getType() const;
    String getCreator() const;

    bool setCurrentDir();
    bool remove();
    bool makeDir();
    bool createAlias(const String& target, bool resolve);
    bool rename(const String& newName); // a name with "/" also moves it
    bool copy(const String& target) const;
    bool execute();
    bool getFiles(TSimpleArray<FileWrapper>& out, const String* mask); // which the caller deletes

    bool open(const String& mode, const String* type, const String* creator);
    bool close();
    bool read(int count, String& out);
    int readch();             // a unit, or -1
    bool readln(String& out); // false also with a last line that has no line end
    bool write(const String& text, bool convertLineFeeds);
    bool seek(int offset, int mode);
    int tell(); // -1 when closed
    bool eof();
    bool flush();
    int getSize(); // -1 when it can't be measured
    bool setSize(int size);
    int getLF();
    void setLF(int mode);
    String getEncoding();
    void setEncoding(const String& name);

private:
    void toFile();
    void toFolder();

    FileWrapperData* data;
};

} // namespace QxCore
