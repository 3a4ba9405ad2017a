// Character knowledge: 16-bit texts that end with a 0 unit, and the classes and case mappings of
// UTF-16 units by the Unicode 4.0 database. Units outside the first plane have no class.
#pragma once

namespace QxCore
{

class UnicodeUtils
{
public:
    static int watol(const unsigned short* text); // blanks, a sign and digits; wraps

    // Against bytes, which count as 0 to 255. The forms with i map the units to upper case, and of
    // the bytes only a to z.
    static int wcscmpmb(const unsigned short* text, const char* bytes);
    static int wcsncmpmb(const unsigned short* text, const char* bytes, int n);
    static int wcsicmpmb(const unsigned short* text, const char* bytes);
    static int wcsnicmpmb(const unsigned short* text, const char* bytes, int n);

    static bool isWS(unsigned short unit);          // white space
    static bool isCf(unsigned short unit);          // format characters
    static bool isPd(unsigned short unit);          // dashes
    static bool isSymbolStart(unsigned short unit); // of script names
    static bool isSymbolChar(unsigned short unit);
    static bool iswlower(unsigned short unit);
    static bool iswupper(unsigned short unit);
    static bool iswalpha(unsigned short unit); // has two cases
    static bool iswalnum(unsigned short unit);
    static unsigned short towlower(unsigned short unit);
    static unsigned short towupper(unsigned short unit);
};

inline bool isDigit(unsigned unit) { return unit >= '0' && unit <= '9'; }

} // namespace QxCore

// As in the C library. The results of comparisons are differences of units.
const unsigned short* memchr16(const unsigned short* text, unsigned short unit, int n);
int strcmp16(const unsigned short* a, const unsigned short* b);
int stricmp16(const unsigned short* a, const unsigned short* b);
int strncmp16(const unsigned short* a, const unsigned short* b, int n);
int strnicmp16(const unsigned short* a, const unsigned short* b, int n);
const unsigned short* strstr16(const unsigned short* text, const unsigned short* pattern);
int strlen16(const unsigned short* text);
unsigned short* strcpy16(unsigned short* to, const unsigned short* from);
const unsigned short* strchr16(const unsigned short* text, unsigned short unit); // never the end
