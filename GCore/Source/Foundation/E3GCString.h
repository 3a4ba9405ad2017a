// Engine texts: e3_STRING for names and file names, conversions between wide and multibyte text,
// and the one formatter that every engine message goes through. Wide texts have 4-byte characters.
//
// Multibyte text is read in the current locale; what the locale refuses counts as UTF-8, and what
// is not UTF-8 either is taken byte by byte. So file names survive in the "C" locale too.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <string>

class e3_STREAM;

class e3_STRING
{
public:
    void Done(); // empties it
    int Length() const;
    const wchar_t* GetBuffer() const; // null when empty
    wchar_t* GetBuffer();

    // These answer false when memory runs out, and then leave the text as it was. Null is empty.
    bool Set(const e3_STRING& other);
    bool Set(const wchar_t* other);
    bool Set(const char* other);
    bool Add(const e3_STRING& other);
    bool Add(const wchar_t* other);
    bool Add(const char* other);
    bool Add(wchar_t character); // false for 0, too
    bool ReAlloc(int length);    // keeps what fits; the caller writes the rest

    bool operator==(const e3_STRING& other) const = default;

    // 0 means equal. The sign is that of the other text against this one, except that an empty
    // string answers -1 and an empty other one 1. Two empty strings are equal.
    int Compare(const e3_STRING& other) const;
    // The same with a plain text, which an empty string never equals; null equals all others.
    int Compare(const wchar_t* other) const;
    int CompareNoCase(const e3_STRING& other) const;

    // At most max - 1 characters and a terminator. Both answer 0 when empty.
    int Get(wchar_t* buffer, int max) const; // else the length of the copy
    int Get(char* buffer, int max) const;    // else max
    wchar_t* NewStr() const;                 // for delete[]; null when empty

    int ToInt(bool* bad) const;
    double ToFloat(bool* bad) const;
    bool IsNumeric() const; // only digits

    // A 16-bit length and one byte a character, or the negated length and 16 bits a character when
    // one is above 255. An empty text writes nothing with a chunk id, and a 0 without. Texts end
    // after 32767 characters.
    bool Save(e3_STREAM* stream, uint16_t id) const;
    bool Load(e3_STREAM* stream);

private:
    std::wstring text;
};

// Conversions into strings, for everything inside the engine.
std::wstring e3Wide(const char* text);
std::string e3Narrow(const wchar_t* text);

// Conversions into buffers; the result is cut to fit and always terminated.
void AtoW(const char* source, wchar_t* result); // room for 1024 characters
void WtoA(const wchar_t* source, char* result); // room for 1024 bytes
bool AtoWex(const char* source, wchar_t* result, int max);
int WtoAex(const wchar_t* source, char* result, int max); // answers max, or 0 without a text
int QueryAtoWBufSize(const char* text);                   // with the terminator
int QueryWtoABufSize(const wchar_t* text);

// Copies for delete[]; null for a null or empty text.
wchar_t* NewStr(const wchar_t* text);
char* NewStr(const char* text);
wchar_t* NewStrW(const char* text);
char* NewStrA(const wchar_t* text);

int e3wcscmp(const wchar_t* a, const wchar_t* b); // -1, 0 or 1, like the next two
int my_wcscasecmp(const wchar_t* a, const wchar_t* b);
int my_wcsncasecmp(const wchar_t* a, const wchar_t* b, int count);
wchar_t* strcpyW(wchar_t* result, const wchar_t* source);
wchar_t* strcpynW(wchar_t* result, const wchar_t* source, int max); // always terminates
char* strcpynA(char* result, const char* source, int max);
wchar_t* strcatW(wchar_t* result, const wchar_t* source);
void AllTrim(char* text); // blanks and tabs at both ends

// Formats as printf does, with the engine's conventions: %s takes wide text and %hs narrow text,
// numbers are written as in the "C" locale, and %n does nothing.
std::wstring e3Format(const wchar_t* format, va_list args);
std::string e3Format(const char* format, va_list args); // here %s is narrow
int e3vsprintf(wchar_t* buffer, uint32_t max, const wchar_t* format, va_list args);
int e3sprintf(wchar_t* buffer, uint32_t max, const wchar_t* format, ...); // answers the length

// File name patterns with *, ? and [a-z] sets, ignoring case. "*.*" matches every name, and a dot
// also the end of a name. The second takes a list of patterns with ; or , between them.
bool CmpNameExW(const wchar_t* pattern, const wchar_t* name);
bool CmpPatternAndName(const wchar_t* patterns, const wchar_t* name);
