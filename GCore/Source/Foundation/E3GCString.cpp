/*
 * Keeps a text as a std::wstring and copies, compares, parses and stores it. Set, Add and ReAlloc
 * make their changes through TryChange, which turns a failed allocation into false; narrow text
 * passes through e3Wide first. Save writes a signed 16-bit length whose sign tells Load which of
 * two encodings follows, and ToUnits and FromUnits convert for the wider one. The free functions
 * at the end work on plain terminated buffers, and several methods rely on them.
 */
#include "Foundation/E3GCString.h"

#include "Foundation/E3GCStream.h"

#include <algorithm>
#include <cstring>
#include <cwchar>
#include <cwctype>
#include <limits>
#include <new>

namespace
{

// The largest length that stays positive in the signed 16-bit field; negated lengths keep to the
// same limit.
constexpr int MAXSTORED = 32767;

// A std::wstring keeps its old value when an assignment, append or resize throws, so nothing has
// to be restored here.
template<typename Change> bool TryChange(Change change)
{
    try {
        change();
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

// Stored texts have 16 bits a character; those beyond take two.
std::u16string ToUnits(const std::wstring& text)
{
    std::u16string units;
    for (const wchar_t character : text) {
        const auto code = static_cast<uint32_t>(character);
        // 0xD7C0 is 0xD800 less 0x10000 >> 10, so one addition also takes off the offset: 0x1F600
        // gives 0xD7C0 + 0x7D = 0xD83D and 0xDC00 + 0x200 = 0xDE00.
        if (code > 0xFFFF && code <= 0x10FFFF) {
            units += static_cast<char16_t>(0xD7C0 + (code >> 10));
            units += static_cast<char16_t>(0xDC00 + (code & 0x3FF));
        } else {
            units += static_cast<char16_t>(code);
        }
    }
    return units;
}

std::wstring FromUnits(const std::u16string& units)
{
    std::wstring text;
    for (const char16_t unit : units) {
        // A second half joins only a first half right before it, which it replaces by the whole
        // character; a lone half stays as it is.
        const bool isSecond = unit >= 0xDC00 && unit < 0xE000 && !text.empty() &&
                              text.back() >= 0xD800 && text.back() < 0xDC00;
        if (isSecond)
            text.back() = static_cast<wchar_t>((text.back() - 0xD7C0) * 0x400 + (unit - 0xDC00));
        else
            text += static_cast<wchar_t>(unit);
    }
    return text;
}

} // namespace

// Swapping with a temporary gives the memory back, which clear() need not do.
void e3_STRING::Done() { std::wstring().swap(text); }

int e3_STRING::Length() const { return static_cast<int>(text.size()); }

const wchar_t* e3_STRING::GetBuffer() const { return text.empty() ? nullptr : text.c_str(); }

wchar_t* e3_STRING::GetBuffer() { return text.empty() ? nullptr : text.data(); }

bool e3_STRING::Set(const e3_STRING& other)
{
    return TryChange([&] { text = other.text; });
}

bool e3_STRING::Set(const wchar_t* other)
{
    // The new string is complete before the old one goes, so the argument may point into this very
    // text.
    return TryChange([&] { text = other ? std::wstring(other) : std::wstring(); });
}

bool e3_STRING::Set(const char* other)
{
    return TryChange([&] { text = e3Wide(other); });
}

bool e3_STRING::Add(const e3_STRING& other)
{
    return TryChange([&] { text += other.text; });
}

bool e3_STRING::Add(const wchar_t* other)
{
    return !other || TryChange([&] { text += other; });
}

bool e3_STRING::Add(const char* other)
{
    return TryChange([&] { text += e3Wide(other); });
}

bool e3_STRING::Add(wchar_t character)
{
    return character && TryChange([&] { text += character; });
}

bool e3_STRING::ReAlloc(int length)
{
    // Added characters are zeros and count in Length at once, even if the caller then writes a
    // shorter text.
    return length >= 0 && TryChange([&] { text.resize(length); });
}

int e3_STRING::Compare(const e3_STRING& other) const
{
    if (text.empty() || other.text.empty())
        return text.empty() == other.text.empty() ? 0 : text.empty() ? -1 : 1;
    // The other text goes first, which gives the sign its direction: "a" compared with "b" answers
    // 1.
    return e3wcscmp(other.text.c_str(), text.c_str());
}

int e3_STRING::Compare(const wchar_t* other) const
{
    return text.empty() ? -1 : other ? e3wcscmp(other, text.c_str()) : 0;
}

int e3_STRING::CompareNoCase(const e3_STRING& other) const
{
    if (text.empty() || other.text.empty())
        return Compare(other);
    return my_wcscasecmp(other.text.c_str(), text.c_str());
}

int e3_STRING::Get(wchar_t* buffer, int max) const
{
    if (!buffer || max <= 0)
        return 0;
    // GetBuffer() would be null for an empty text, and strcpynW would then leave the buffer
    // unterminated.
    strcpynW(buffer, text.c_str(), max);
    return std::min(Length(), max - 1);
}

int e3_STRING::Get(char* buffer, int max) const
{
    // WtoAex doesn't touch the buffer when the source is null, as it is for an empty text.
    if (buffer && max > 0)
        *buffer = 0;
    return WtoAex(GetBuffer(), buffer, max);
}

wchar_t* e3_STRING::NewStr() const { return ::NewStr(GetBuffer()); }

// Only an empty text counts as bad: "12abc" gives 12 and "abc" gives 0, both with bad false.
int e3_STRING::ToInt(bool* bad) const
{
    *bad = text.empty();
    // Where long is wider than int, clamping turns 3000000000 into 2147483647 instead of letting
    // the cast wrap it.
    return static_cast<int>(std::clamp<long>(wcstol(text.c_str(), nullptr, 10),
                                             std::numeric_limits<int>::min(),
                                             std::numeric_limits<int>::max()));
}

double e3_STRING::ToFloat(bool* bad) const
{
    // Made once and kept; with it the decimal separator is a dot, whatever locale is set.
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    *bad = text.empty();
    return wcstod_l(text.c_str(), nullptr, plain);
}

bool e3_STRING::IsNumeric() const
{
    return !text.empty() && text.find_first_not_of(L"0123456789") == std::wstring::npos;
}

bool e3_STRING::Save(e3_STREAM* stream, uint16_t id) const
{
    const int length = std::min(Length(), MAXSTORED);
    // Without an id Load reads a length in any case, so a 0 must be there; with an id the absent
    // chunk stands for the empty text.
    if (!length) {
        if (!id)
            stream->WriteWord(0);
        return false;
    }
    if (id)
        stream->NewChunk(id);
    const auto begin = text.begin(), end = begin + length;
    if (std::all_of(begin, end, [](wchar_t c) { return c >= 0 && c <= 0xFF; })) {
        const std::string bytes(begin, end);
        stream->WriteWord(static_cast<uint16_t>(length));
        stream->Write(bytes.data(), length);
    } else {
        // Pairs can push the units past the limit again. If the first unit to go is a second half,
        // its first half goes too, which leaves 32766.
        std::u16string units = ToUnits(std::wstring(begin, end));
        if (units.size() > MAXSTORED) // not between the halves of a character
            units.resize(MAXSTORED - (units[MAXSTORED] >= 0xDC00 && units[MAXSTORED] < 0xE000));
        const int count = static_cast<int>(units.size());
        // 3 units are stored as 0xFFFD, which Load reads back as -3.
        stream->WriteWord(static_cast<uint16_t>(-count));
        stream->_WriteData(units.data(), count, sizeof units[0]);
    }
    if (id)
        stream->CloseChunk();
    return true;
}

// What a damaged file doesn't deliver arrives as zeros, where the text ends.
bool e3_STRING::Load(e3_STREAM* stream)
{
    // The position must be at the length, so a text saved with an id needs its chunk opened first.
    const int length = static_cast<int16_t>(stream->ReadWord());
    std::wstring loaded;
    if (length > 0) {
        std::string bytes(length, 0);
        stream->Read(bytes.data(), length);
        for (const char c : bytes)
            loaded += static_cast<unsigned char>(c);
    } else if (length < 0) {
        std::u16string units(-length, 0);
        stream->_ReadData(units.data(), -length, sizeof units[0]);
        loaded = FromUnits(units);
    }
    // Ends the text at its first zero, so that Length agrees with the terminated text.
    loaded.resize(wcslen(loaded.c_str()));
    text.swap(loaded);
    return true;
}

wchar_t* NewStr(const wchar_t* text)
{
    if (!text || !*text)
        return nullptr;
    const size_t size = wcslen(text) + 1;
    auto* copy = new (std::nothrow) wchar_t[size];
    return copy ? wmemcpy(copy, text, size) : nullptr;
}

char* NewStr(const char* text)
{
    if (!text || !*text)
        return nullptr;
    const size_t size = strlen(text) + 1;
    auto* copy = new (std::nothrow) char[size];
    return copy ? static_cast<char*>(memcpy(copy, text, size)) : nullptr;
}

wchar_t* NewStrW(const char* text) { return NewStr(e3Wide(text).c_str()); }

char* NewStrA(const wchar_t* text) { return NewStr(e3Narrow(text).c_str()); }

int e3wcscmp(const wchar_t* a, const wchar_t* b)
{
    // Testing *a is enough: if b ends first, the characters differ.
    while (*a && *a == *b)
        ++a, ++b;
    return (*a > *b) - (*a < *b);
}

int my_wcscasecmp(const wchar_t* a, const wchar_t* b)
{
    return my_wcsncasecmp(a, b, std::numeric_limits<int>::max());
}

int my_wcsncasecmp(const wchar_t* a, const wchar_t* b, int count)
{
    for (; count > 0; ++a, ++b, --count) {
        const wint_t ca = towlower(*a), cb = towlower(*b);
        if (ca != cb)
            return ca > cb ? 1 : -1;
        if (!ca)
            break;
    }
    return 0;
}

wchar_t* strcpyW(wchar_t* result, const wchar_t* source)
{
    return result ? wcscpy(result, source ? source : L"") : nullptr;
}

wchar_t* strcpynW(wchar_t* result, const wchar_t* source, int max)
{
    if (!result || !source || max <= 0)
        return nullptr;
    // Looks at no more than max - 1 characters, so a longer source needs no terminator; the move
    // allows overlapping buffers.
    const size_t length = wcsnlen(source, max - 1);
    wmemmove(result, source, length);
    result[length] = 0;
    return result;
}

char* strcpynA(char* result, const char* source, int max)
{
    if (!result || !source || max <= 0)
        return nullptr;
    const size_t length = strnlen(source, max - 1);
    memmove(result, source, length);
    result[length] = 0;
    return result;
}

wchar_t* strcatW(wchar_t* result, const wchar_t* source)
{
    return source ? wcscat(result, source) : nullptr;
}

void AllTrim(char* text)
{
    std::string all = text;
    // For a text of blanks only the search answers npos, and npos + 1 is 0, so everything is
    // erased.
    all.erase(all.find_last_not_of(" \t") + 1);
    all.erase(0, all.find_first_not_of(" \t"));
    strcpy(text, all.c_str());
}
