// Which format a file has: by the rules that the formats bring, by the file's name, and by a hint.
//
// The rules are texts such as
//
//     #signature { "GIF", 0x38 } #antisignature { $seek -4 $filesize }
//
// A character in single quotes or a number 0x.. tests the byte at the position, a text in double
// quotes the bytes from there, $filesize four little-endian bytes against the size of the file. A
// comma moves one byte on, and $seek to a position, from the end when it is negative. The last rule
// that matches decides.
#pragma once

#include <cstdint>

class e3_STREAM;
struct FILETYPE;

enum FTINFO_FLAG : uint32_t {
    FTINFO_READCONTENT = 0x80000000, // a file given by its name is opened
    FTINFO_TRYNAME = 0x40000000,     // without a hint, the stream's file name gives one
    FTINFO_ALLOWFOLDERS = 0x20000000,
    FTINFO_CHECKCAPABILITY = 0x10000000, // together: only formats that can be read or written
    FTINFO_READORWRITE = 0x08000000,
};

// What to look for; no record means any format that can be read or written.
struct FTINFO {
    uint32_t kind = 0;         // E3_FORMAT_KIND; 0: any
    FILETYPE* after = nullptr; // goes on behind this one
    FILETYPE* hint = nullptr;
    uint32_t flags = 0;

    bool Ok(const FILETYPE* type) const;
};

// The stream must be at its start, and is there again afterwards.
FILETYPE* e3GetFileFormat(e3_STREAM* stream, FTINFO* query);
FILETYPE* e3GetFileFormat(const wchar_t* fileName, FTINFO* query);
FILETYPE* e3GetFileFormat_ByName(const wchar_t* fileName, FTINFO* query);
FILETYPE* GetFileTypeByExt(const wchar_t* name, const wchar_t* extension, FTINFO* query);
FILETYPE* GetFileTypeByExt(const char* name, const char* extension, FTINFO* query);

// Where the name and its extension begin in a path; the extension may be empty.
bool SplitNameEx(const wchar_t* path, const wchar_t** name, const wchar_t** extension);

// One file under test, with its first bytes at hand for the rules of all formats.
struct detTYPE {
    explicit detTYPE(e3_STREAM* stream);
    ~detTYPE(); // leaves the stream at its start

    int Analyze(const char* rules); // 1 signature, -1 antisignature, 0 none

private:
    bool GetID(); // the next token; false at the end
    bool checksignature();
    uint8_t Get(int position);

    uint8_t head[64] = {};
    int fileSize;
    int headSize;
    e3_STREAM* stream;
    const char* cursor = nullptr;
    char token[64] = {};
};

// Classes of characters in the rules.
enum SPECCHAR : int {
    SPECCHAR_END = -1,
    SPECCHAR_WORD = 0,
    SPECCHAR_BLANK = 1,
    SPECCHAR_TOKEN = 2, // a token by itself, like the next
    SPECCHAR_RULE = 3,
};
SPECCHAR SpecChar(char character);
