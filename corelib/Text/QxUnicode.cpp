/*
 * Classifies and case-maps UTF-16 units, and compares, searches and copies texts that end with a 0
 * unit. The class tests, except for the one for dashes, look up one attribute byte per unit, which
 * holds four flags and a case class. The case mappings turn that class into a distance to add or
 * go to a table of pairs. The comparisons share one template and differ in the mapping they give
 * it, so ignoring case means comparing upper-case forms. Nothing here keeps state; all tables are
 * constant.
 */
#include "Text/QxUnicode.h"

#include "Text/QxUnicodeTables.h"

#include <algorithm>
#include <iterator>

namespace QxCore
{

namespace
{

// The upper four bits are independent flags; the lower four hold one number, the case class, where
// 0 means that the unit has no case.
enum Attribute {
    SYMBOLCHAR = 0x80,
    SYMBOLSTART = 0x40,
    FORMAT = 0x20,
    WHITESPACE = 0x10,
    CASECLASS = 0x0F,
    SPECIAL = 15, // the mapping stands in a table of its own
};

// Without a table every unit may start a name.
struct Range {
    // Both ends are included. A table is indexed by the distance from first, so it needs last -
    // first + 1 entries: 1970 for the range from 0x0000 to 0x07B1.
    unsigned short first, last;
    const unsigned char* attributes;
};

// Must stay in ascending order without overlap, since attributes stops at the first range that
// ends at or behind the unit.
constexpr Range RANGES[] = {
    {0x0000, 0x07B1, ATTRIBUTES_0000}, {0x0901, 0x1974, ATTRIBUTES_0901},
    {0x1D00, 0x2183, ATTRIBUTES_1D00}, {0x24B6, 0x24E9, ATTRIBUTES_24B6},
    {0x3000, 0x31FF, ATTRIBUTES_3000}, {0x3400, 0x4DB5, nullptr},
    {0x4E00, 0x9FA5, nullptr},         {0xA000, 0xA48C, nullptr},
    {0xAC00, 0xD7A3, nullptr},         {0xF900, 0xFFFF, ATTRIBUTES_F900},
};

// By case class: 1 to 7 are upper case, 8 to 14 lower case.
constexpr int DELTAS[] = {0, 1, -8, 16, 26, 32, 48, 80, -1, 8, -16, -26, -32, -48, -80, 0};

// Must stay sorted for the binary search in isPd.
constexpr unsigned short DASHES[] = {
    0x002D, 0x058A, 0x1806, 0x2010, 0x2011, 0x2012, 0x2013, 0x2014, 0x2015,
    0x301C, 0x3030, 0x30A0, 0xFE31, 0xFE32, 0xFE58, 0xFE63, 0xFF0D,
};

int attributes(unsigned short unit)
{
    // A unit in a gap meets the next range and lies before its start: 0x0800 stops at the range
    // from 0x0901 and gets 0. Units of a range without a table get the two name flags and no case.
    for (const Range& range : RANGES)
        if (unit <= range.last)
            return unit < range.first  ? 0
                   : !range.attributes ? SYMBOLSTART | SYMBOLCHAR
                                       : range.attributes[unit - range.first];
    return 0;
}

template<size_t N> unsigned short special(const unsigned short (&table)[N][2], unsigned short unit)
{
    for (const auto& pair : table)
        if (pair[0] == unit)
            return pair[1];
    // A unit without an entry maps to itself.
    return unit;
}

unsigned short same(unsigned short unit) { return unit; }

unsigned short upperByte(unsigned short unit)
{
    return unit >= 'a' && unit <= 'z' ? unit - 32 : unit;
}

// Returns the difference of the first two mapped units that differ, or 0. The end of b needs no
// test of its own, as its 0 differs from any unit of a that goes on. With n of 0 or less nothing
// is read.
template<typename Char, typename Map, typename MapOther>
int compare(const unsigned short* a, const Char* b, int n, Map map, MapOther mapOther)
{
    for (; n > 0; --n, ++a, ++b) {
        // Makes a byte such as 0xE9 count as 233 even where char is signed.
        const unsigned short other = static_cast<std::make_unsigned_t<Char>>(*b);
        const int difference = map(*a) - mapOther(other);
        if (difference || !*a)
            return difference;
    }
    return 0;
}

// The limit for comparisons that are to stop at the end of the text alone.
constexpr int ALL = 0x7FFFFFFF;

} // namespace

int UnicodeUtils::watol(const unsigned short* text)
{
    while (isWS(*text))
        ++text;
    const bool negative = *text == '-';
    if (negative || *text == '+')
        ++text;
    // Unsigned, so that too many digits wrap in a defined way: 4294967295 gives -1. A text without
    // digits gives 0.
    unsigned value = 0;
    for (; *text >= '0' && *text <= '9'; ++text)
        value = value * 10 + (*text - '0');
    return static_cast<int>(negative ? 0 - value : value);
}

int UnicodeUtils::wcscmpmb(const unsigned short* text, const char* bytes)
{
    return wcsncmpmb(text, bytes, ALL);
}

int UnicodeUtils::wcsncmpmb(const unsigned short* text, const char* bytes, int n)
{
    return compare(text, bytes, n, same, same);
}

int UnicodeUtils::wcsicmpmb(const unsigned short* text, const char* bytes)
{
    return wcsnicmpmb(text, bytes, ALL);
}

int UnicodeUtils::wcsnicmpmb(const unsigned short* text, const char* bytes, int n)
{
    return compare(text, bytes, n, towupper, upperByte);
}

bool UnicodeUtils::isWS(unsigned short unit) { return attributes(unit) & WHITESPACE; }

bool UnicodeUtils::isCf(unsigned short unit) { return attributes(unit) & FORMAT; }

bool UnicodeUtils::isPd(unsigned short unit)
{
    return std::binary_search(std::begin(DASHES), std::end(DASHES), unit);
}

bool UnicodeUtils::isSymbolStart(unsigned short unit) { return attributes(unit) & SYMBOLSTART; }

bool UnicodeUtils::isSymbolChar(unsigned short unit) { return attributes(unit) & SYMBOLCHAR; }

// SPECIAL is 15 and so counts as lower case here, while iswupper accepts it too.
bool UnicodeUtils::iswlower(unsigned short unit) { return (attributes(unit) & CASECLASS) >= 8; }

bool UnicodeUtils::iswupper(unsigned short unit)
{
    const int caseClass = attributes(unit) & CASECLASS;
    return (caseClass >= 1 && caseClass <= 7) || caseClass == SPECIAL;
}

// True for any case class but 0. A unit such as U+4E00 may start a name and yet is not alpha.
bool UnicodeUtils::iswalpha(unsigned short unit) { return attributes(unit) & CASECLASS; }

bool UnicodeUtils::iswalnum(unsigned short unit)
{
    return (unit >= '0' && unit <= '9') || iswalpha(unit);
}

unsigned short UnicodeUtils::towlower(unsigned short unit)
{
    if (unit < 0x80)
        return unit >= 'A' && unit <= 'Z' ? unit + 32 : unit;
    const int caseClass = attributes(unit) & CASECLASS;
    // Must come before the use of DELTAS, whose entry for SPECIAL is 0 and would leave the unit as
    // it is.
    if (caseClass == SPECIAL)
        return special(TOLOWER, unit);
    // Classes from 8 on are lower case already. Class 5 adds 32, the distance from U+0391 to
    // U+03B1, and class 12 takes it off again in towupper; each upper class has its counterpart 7
    // places higher.
    return static_cast<unsigned short>(caseClass < 8 ? unit + DELTAS[caseClass] : unit);
}

unsigned short UnicodeUtils::towupper(unsigned short unit)
{
    if (unit < 0x80)
        return upperByte(unit);
    const int caseClass = attributes(unit) & CASECLASS;
    if (caseClass == SPECIAL)
        return special(TOUPPER, unit);
    return static_cast<unsigned short>(caseClass >= 8 ? unit + DELTAS[caseClass] : unit);
}

} // namespace QxCore

using QxCore::UnicodeUtils;

const unsigned short* memchr16(const unsigned short* text, unsigned short unit, int n)
{
    // A negative n is taken as 0 to keep the range valid. A 0 unit does not stop this search.
    const unsigned short* const found = std::find(text, text + std::max(n, 0), unit);
    return n > 0 && found != text + n ? found : nullptr;
}

int strcmp16(const unsigned short* a, const unsigned short* b)
{
    return strncmp16(a, b, QxCore::ALL);
}

int stricmp16(const unsigned short* a, const unsigned short* b)
{
    return strnicmp16(a, b, QxCore::ALL);
}

int strncmp16(const unsigned short* a, const unsigned short* b, int n)
{
    return QxCore::compare(a, b, n, QxCore::same, QxCore::same);
}

int strnicmp16(const unsigned short* a, const unsigned short* b, int n)
{
    return QxCore::compare(a, b, n, UnicodeUtils::towupper, UnicodeUtils::towupper);
}

const unsigned short* strstr16(const unsigned short* text, const unsigned short* pattern)
{
    // An empty pattern is found at the start, even in an empty text.
    if (!*pattern)
        return text;
    const unsigned short* const end = text + strlen16(text);
    const unsigned short* const found =
        std::search(text, end, pattern, pattern + strlen16(pattern));
    return found == end ? nullptr : found;
}

int strlen16(const unsigned short* text)
{
    int length = 0;
    while (text[length])
        ++length;
    return length;
}

unsigned short* strcpy16(unsigned short* to, const unsigned short* from)
{
    // The 0 is copied too, so the target needs room for one unit more than the length, and it must
    // not overlap the source.
    std::copy_n(from, strlen16(from) + 1, to);
    return to;
}

const unsigned short* strchr16(const unsigned short* text, unsigned short unit)
{
    for (; *text; ++text)
        if (*text == unit)
            return text;
    return nullptr;
}
