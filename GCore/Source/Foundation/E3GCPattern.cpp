// Patterns of file names.
#include "Foundation/E3GCString.h"

#include <cwchar>
#include <cwctype>
#include <string>

namespace
{

bool SameLetter(wchar_t a, wchar_t b) { return towupper(a) == towupper(b); }

// The set that opens at p: whether it holds the character; moves p past its end.
bool InSet(const wchar_t*& p, wchar_t character)
{
    const wint_t c = towupper(character);
    bool found = false;
    for (++p; *p != ']'; ++p) {
        const wint_t first = towupper(*p);
        if (p[1] == '-' && p[2] != ']') {
            found |= first <= c && c <= towupper(p[2]);
            p += 2;
        } else {
            found |= first == c;
        }
    }
    ++p;
    return found;
}

// Whether "*.EXT" decides the match: neither the extension nor what follows the name's first dot
// leaves room for another reading.
bool IsPlainExtension(const wchar_t* extension, const wchar_t* afterDot)
{
    return *extension && !wcspbrk(extension, L"*?[") && !wcschr(afterDot, '.');
}

} // namespace

bool CmpNameExW(const wchar_t* pattern, const wchar_t* name)
{
    // Where to go on after a mismatch: behind the last star, one character further into the name.
    // An earlier star needs no other try.
    const wchar_t* starPattern = nullptr;
    const wchar_t* starName = nullptr;
    const auto retry = [&] {
        if (!starPattern || !*starName || !*++starName)
            return false;
        pattern = starPattern;
        name = starName;
        return true;
    };

    for (;;) {
        if (*pattern == '*') {
            const wchar_t* const rest = pattern + 1;
            const wchar_t* const dot = wcschr(name, '.');
            if (!*rest || !wcscmp(rest, L".*"))
                return true;
            const bool endsInDot = !wcscmp(rest, L".");
            if (endsInDot || (*rest == '.' && dot && IsPlainExtension(rest + 1, dot + 1))) {
                if (endsInDot ? !dot || !dot[1] : !my_wcscasecmp(rest + 1, dot + 1))
                    return true;
                if (!retry())
                    return false;
            } else if (*name) {
                starPattern = pattern = rest;
                starName = name;
            } else if (!retry()) {
                return false;
            }
            continue;
        }

        const wchar_t* next = pattern + 1;
        bool match;
        if (*pattern == '?')
            match = *name;
        else if (*pattern == '[' && wcschr(pattern, ']'))
            match = InSet(next = pattern, *name) && *name;
        else if (!*pattern && !*name)
            return true;
        else
            match = *pattern && (SameLetter(*pattern, *name) || (*pattern == '.' && !*name));
        if (match) {
            pattern = next;
            name += *name != 0;
        } else if (!retry()) {
            return false;
        }
    }
}

bool CmpPatternAndName(const wchar_t* patterns, const wchar_t* name)
{
    if (!patterns || !name)
        return false;
    while (*patterns) {
        const size_t length = wcscspn(patterns, L";,");
        if (length && CmpNameExW(std::wstring(patterns, length).c_str(), name))
            return true;
        patterns += length;
        patterns += *patterns != 0;
    }
    return false;
}
