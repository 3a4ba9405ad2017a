// Multibyte text to wide text and back.
#include "Foundation/E3GCString.h"

#include <climits>
#include <cstring>
#include <cwchar>

namespace
{

constexpr int BUFFERSIZE = 1024;

// Decodes one UTF-8 character and moves past it; -1 when there is none.
long NextCharacter(const unsigned char*& p)
{
    if (*p < 0x80)
        return *p++;
    const int length = *p >= 0xF0 ? 4 : *p >= 0xE0 ? 3 : 2;
    // 0x80 to 0xBF can't begin a character, 0xC0 and 0xC1 would only begin overlong forms, and
    // above 0xF4 lies nothing up to 0x10FFFF.
    if (*p < 0xC2 || *p > 0xF4)
        return -1;
    // Keeps the payload of the first byte: 5, 4 or 3 bits for lengths 2, 3 and 4. The bytes E2 82
    // AC give 0x2, then 0x82, then 0x20AC.
    long character = *p & (0x7F >> length);
    for (int i = 1; i < length; ++i) {
        // The terminator fails this test too, so a character cut off by the end of the text is
        // never read past it.
        if ((p[i] & 0xC0) != 0x80)
            return -1;
        character = character << 6 | (p[i] & 0x3F);
    }
    // The smallest character that needs each length; smaller ones are overlong forms. Surrogate
    // halves are refused as well.
    constexpr long first[] = {0, 0, 0x80, 0x800, 0x10000};
    if (character < first[length] || character > 0x10FFFF || (character & ~0x7FFL) == 0xD800)
        return -1;
    p += length;
    return character;
}

bool FromUtf8(const char* text, std::wstring& out)
{
    out.clear();
    for (auto* p = reinterpret_cast<const unsigned char*>(text); *p;) {
        const long character = NextCharacter(p);
        if (character < 0)
            return false;
        out += static_cast<wchar_t>(character);
    }
    return true;
}

void AppendUtf8(std::string& out, uint32_t character)
{
    if (character > 0x10FFFF)
        character = 0xFFFD;
    if (character < 0x80) {
        out += static_cast<char>(character);
        return;
    }
    const int extra = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    // The shift yields the length mark 0xC0, 0xE0 or 0xF0 for 1, 2 or 3 extra bytes.
    out += static_cast<char>((0xFF00 >> (extra + 1) & 0xFF) | character >> 6 * extra);
    for (int i = extra - 1; i >= 0; --i)
        out += static_cast<char>(0x80 | (character >> 6 * i & 0x3F));
}

} // namespace

std::wstring e3Wide(const char* text)
{
    if (!text || !*text)
        return {};
    mbstate_t state{};
    const char* rest = text;
    // The first call only counts, without the terminator, and finds out whether the locale accepts
    // the whole text. The second starts afresh and fills exactly that many characters.
    const size_t length = mbsrtowcs(nullptr, &rest, 0, &state);
    std::wstring out;
    if (length != static_cast<size_t>(-1)) {
        out.resize(length);
        rest = text;
        state = {};
        mbsrtowcs(out.data(), &rest, length, &state);
    } else if (!FromUtf8(text, out)) {
        // FromUtf8 may have left the characters before the bad byte in out.
        out.clear();
        for (; *text; ++text)
            out += static_cast<unsigned char>(*text);
    }
    return out;
}

std::string e3Narrow(const wchar_t* text)
{
    if (!text || !*text)
        return {};
    mbstate_t state{};
    const wchar_t* rest = text;
    const size_t length = wcsrtombs(nullptr, &rest, 0, &state);
    std::string out;
    if (length != static_cast<size_t>(-1)) {
        out.resize(length);
        rest = text;
        state = {};
        wcsrtombs(out.data(), &rest, length, &state);
    } else {
        // One character that the locale can't express puts the whole text into UTF-8, so the two
        // encodings never mix.
        for (; *text; ++text)
            AppendUtf8(out, static_cast<uint32_t>(*text));
    }
    return out;
}

void AtoW(const char* source, wchar_t* result) { AtoWex(source, result, BUFFERSIZE); }

void WtoA(const wchar_t* source, char* result) { WtoAex(source, result, BUFFERSIZE); }

bool AtoWex(const char* source, wchar_t* result, int max)
{
    return source && strcpynW(result, e3Wide(source).c_str(), max);
}

int WtoAex(const wchar_t* source, char* result, int max)
{
    if (!source || !result || max <= 0)
        return 0;
    std::string text = e3Narrow(source);
    if (text.size() >= static_cast<size_t>(max)) {
        // text[end] is the first byte to go. With max 3, the bytes 61 C3 A9 step back from A9 to
        // C3, and only 61 stays.
        size_t end = max - 1;
        while (end && (text[end] & 0xC0) == 0x80) // inside a UTF-8 character
            --end;
        text.resize(end);
    }
    strcpy(result, text.c_str());
    return max;
}

// Does the whole conversion just to measure it; a null text needs 1, for the terminator.
int QueryAtoWBufSize(const char* text) { return static_cast<int>(e3Wide(text).size()) + 1; }

int QueryWtoABufSize(const wchar_t* text) { return static_cast<int>(e3Narrow(text).size()) + 1; }
