// Folders: making them and walking through their entries.
#pragma once

#include "Files/QxFileSpec.h"

namespace QxCore
{

struct FolderData;

// Receives the entries of a folder walk whose names match the mask, letter case ignored. An action
// that answers a code ends the walk.
class FileFilter : public Root
{
public:
    FileFilter(); // "*.*": all
    explicit FileFilter(const String& mask);

    virtual bool test(const FileSpec& entry) const;
    virtual int fileAction(const FileSpec& entry) const;
    virtual int folderAction(const FileSpec& entry) const;

    const String& getMask() const { return mask; }

private:
    String mask; // in upper case
};

class Folder : public Heap
{
public:
    explicit Folder(const FileSpec& folder); // which must outlive this
    Folder(const Folder& other);
    Folder& operator=(const Folder& other);
    ~Folder();

    int create();
    int open(); // a folder is no program: 32
    // depth 0 visits this folder only, a negative one all below it. Hidden entries are left out.
    int iterate(FileFilter& filter, int depth);

private:
    FolderData* data;
};

} // namespace QxCore

// A mask in upper case: "*" takes all up to the last ".", "?" one unit.
bool QxTestMask(const QxCore::String& name, const QxCore::String& mask);
