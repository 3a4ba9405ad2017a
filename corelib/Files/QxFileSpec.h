// The name of a file or folder: an absolute path without "." and "..". It is made from paths, also
// relative to the thread's current folder or to "~", and from file:// URIs. Every text that sets a
// path is read as a URI: "%20" is a blank.
#pragma once

#include "Base/QxRefcountable.h"
#include "Text/QxString.h"

namespace QxCore
{

class FileFilter;

// Shared by all copies of a temporary specification; the last one removes the file.
class TemporaryFile : public Refcountable
{
public:
    explicit TemporaryFile(const String& path);
    ~TemporaryFile() override;

    static bool isTaken(const String& path); // the file need not exist yet

private:
    const String path;
    TemporaryFile* next;
};

struct FileSpecData : Root {
    String path;
    InterfacePtr<TemporaryFile> temporary;
};

// Attribute words: one kind, or 0 when nothing exists, and FILE_READONLY.
enum FileAttribute : short {
    FILE_FOLDER = 2,
    FILE_DEVICE = 3,
    FILE_FILE = 4,
    FILE_LINK = 8,
    FILE_READONLY = 32, // nobody may write it
};

class FileSpec : public Heap
{
public:
    explicit FileSpec(const String& path);
    FileSpec(const FileSpec& folder, const String& name); // the name is taken as it is
    FileSpec(const FileSpec& other) = default;
    FileSpec& operator=(const FileSpec& other) = default;
    bool operator==(const FileSpec& other) const;

    bool setPath(const String& text);
    bool changePath(const String& relative);
    // A name in this folder that nothing has yet; the file goes with the last copy of this.
    bool tempName();

    const String& getPath() const { return data.path; }
    String getAbsoluteURI() const; // with "~" for the home folder
    String getRelativeURI(const FileSpec& base) const;
    String getRelativeURI() const; // to the thread's current folder
    String getName() const;
    String getExtension() const; // without a ".", the whole name
    String getRootName() const;
    String getParent() const; // empty below the root
    bool getParentSpec(FileSpec& out) const;
    int resolve(FileSpec& out) const; // the target of a link, or a copy
    String getResolvedPath() const;
    bool isFolder() const;

    // Times in seconds since 1970: of the last change of status and of content. May be null.
    short getAttributes(int* changed, int* modified) const;
    bool setAttributes(short attributes); // true when it failed
    unsigned getType() const;
    unsigned getCreator() const;
    int createAlias(const String& target, bool resolve);

    // Dialogs, which this platform doesn't have: false.
    bool chooseFile(const String& prompt, bool multiple, const String* filterText,
                    FileFilter* filter);
    bool chooseSaveFile(const String& prompt, const String* filterText, FileFilter* filter);
    bool chooseFolder(const String& prompt);

    FileSpecData data;
};

} // namespace QxCore
