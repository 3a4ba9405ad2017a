// A text or byte file. Its encoder turns bytes into texts and back; opening a file to read finds
// the encoding from a mark at its beginning or from its content. Operations answer 0 or a code of
// the error table.
//
// ERR_ENDOFFILE doesn't mean that nothing was read: it also comes with the last text of a file,
// such as a last line without a line end. Line by line:
//
//     for (int code = 0; !code;) {
//         code = file.readln(line);
//         if (!code || !line.isEmpty()) ...
//     }
#pragma once

#include "Files/QxFileSpec.h"

#include <cstdio>

namespace QxCore
{

class Encoder;

struct FileData : Root {
    FileSpecData spec; // with one link resolved
    String encodingName;
    const Encoder* encoder = nullptr; // never null once constructed
    FILE* stream = nullptr;
    bool writing = false;             // the last operation; stdio wants to know when that changes
    int lineFeed = String::LF_SYSTEM; // String::CRLFEncoding
    int error = 0;                    // of resolving the path
};

class File : public Root
{
public:
    explicit File(const FileSpec& spec);
    File(const File& other); // closed
    File& operator=(const File& other);
    ~File() override;

    virtual int getSize(int& size) const;
    virtual int setSize(int size); // the file is closed afterwards
    // "r" to read, "w" to write anew, "e" to edit what is there. The file type and creator have no
    // effect on this platform.
    virtual int open(const String& mode, unsigned type, unsigned creator);
    virtual int close();
    virtual int read(int count, String& out); // characters; below 0: all that is left
    virtual int readln(String& out);
    virtual int getContent(String& out, int maxSize);
    virtual bool eof() const;
    virtual int write(const String& text, bool convertLineFeeds);
    virtual int seek(int offset, int mode); // from the start, from here, or back from the end
    virtual int tell() const;
    virtual int flush();
    virtual int copyTo(const FileSpec& target) const;
    virtual int execute();

    int getLF() const;
    void setLF(int mode);
    const String& getEncoding() const;
    void setEncoding(const String& name);

private:
    FileData* data;
};

} // namespace QxCore

// The name of a stream's encoding, or an empty text. The stream is then behind the mark.
QxCore::String QxDetectEncoding(FILE* stream);
