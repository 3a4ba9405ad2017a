// Numbers in texts: how scripts read them and write them, to the last digit.
#include "Text/QxString.h"
#include "Text/QxUnicode.h"
#include "Values/QxVariant.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <limits>
#include <string>

namespace QxCore
{

namespace
{

constexpr double NOTANUMBER = std::numeric_limits<double>::quiet_NaN();
constexpr int PREFIXFLAGS = Variant::SCAN_NOOCTAL | Variant::SCAN_NOHEX;

int digitValue(unsigned short unit)
{
    return unit >= '0' && unit <= '9'   ? unit - '0'
           : unit >= 'a' && unit <= 'z' ? unit - 'a' + 10
           : unit >= 'A' && unit <= 'Z' ? unit - 'A' + 10
                                        : 99;
}

// Reads digits. Radix 0 is found out from the prefix and written back.
const unsigned short* scanInt(const unsigned short* units, double& value, int& radix, int flags)
{
    const unsigned short* p = units;
    int detected = 10, digits = 0;
    if (*p == '0') {
        ++p;
        digits = 1;
        detected = flags & Variant::SCAN_NOOCTAL ? 10 : 8;
        if ((*p == 'x' || *p == 'X') && !(flags & Variant::SCAN_NOHEX)) {
            detected = 16;
            ++p;
            digits = 0;
        } else if (*p == '8' || *p == '9') {
            detected = 10;
        }
    }
    if (radix && radix != detected) {
        p = units;
        digits = 0;
    } else {
        radix = detected;
    }

    // Digits beyond 64 bits count as zeros.
    int64_t sum = 0;
    int beyond = 0;
    for (int digit; (digit = digitValue(*p)) < radix; ++p, ++digits) {
        int64_t next;
        if (beyond || __builtin_mul_overflow(sum, radix, &next) ||
            __builtin_add_overflow(next, digit, &next))
            ++beyond;
        else
            sum = next;
    }
    value = digits ? static_cast<double>(sum) * std::pow(radix, beyond) : NOTANUMBER;
    return p;
}

const unsigned short* skipBlanks(const unsigned short* p)
{
    while (UnicodeUtils::isWS(*p))
        ++p;
    return p;
}

// Moves past a sign; false when nothing but blanks follows it.
bool takeSign(const unsigned short*& p, double& sign)
{
    sign = *p == '-' ? -1 : 1;
    if (*p != '-' && *p != '+')
        return true;
    ++p;
    return *p && !UnicodeUtils::isWS(*p);
}

void setRest(String* rest, const String& text, const unsigned short* from)
{
    if (rest)
        *rest = text.substr(static_cast<int>(from - text.units()));
}

bool endsWell(const String& text, const unsigned short* p, int flags)
{
    const bool end = p == text.units() + text.length();
    const int mode = flags & ~PREFIXFLAGS;
    return mode == Variant::SCAN_WHOLE   ? end
           : mode == Variant::SCAN_BLANK ? end || UnicodeUtils::isWS(*p)
                                         : true;
}

// The C library's reading, in the C locale; moves p past what it took.
double scanFraction(const unsigned short*& p)
{
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    std::string bytes;
    for (const unsigned short* from = p; *from < 0x80 && *from && strchr("0123456789.eE+-", *from);
         ++from)
        bytes += static_cast<char>(*from);
    char* end;
    const double value = strtod_l(bytes.c_str(), &end, plain);
    p += end - bytes.c_str();
    return end == bytes.c_str() ? NOTANUMBER : value;
}

} // namespace

double Variant::scanInteger(const String& text, int radix, int flags, String* rest)
{
    const String scanned = text; // rest may be the same string
    const unsigned short* p = skipBlanks(scanned.units());
    if (!*p)
        return p == scanned.units() + scanned.length() ? 0 : NOTANUMBER;
    if (radix && (radix < 2 || radix > 36)) {
        setRest(rest, scanned, scanned.units());
        return NOTANUMBER;
    }
    double sign, value;
    if (!takeSign(p, sign)) {
        if (rest)
            *rest = *p;
        return NOTANUMBER;
    }
    p = scanInt(p, value, radix, flags);
    if (!endsWell(scanned, p, flags))
        value = NOTANUMBER;
    setRest(rest, scanned, p);
    return sign * value;
}

double Variant::scanDouble(const String& text, int flags, String* rest)
{
    if (text.isEmpty())
        return 0;
    const String scanned = text;
    const unsigned short* p = skipBlanks(scanned.units());
    if (!*p) {
        if (rest)
            rest->erase();
        return p == scanned.units() + scanned.length() ? 0 : NOTANUMBER;
    }
    double sign, value;
    if (!takeSign(p, sign)) {
        if (rest)
            *rest = *p;
        return NOTANUMBER;
    }
    if (UnicodeUtils::wcsncmpmb(p, "Infinity", 8) == 0) {
        value = std::numeric_limits<double>::infinity();
        p += 8;
    } else if (UnicodeUtils::wcsncmpmb(p, "NaN", 3) == 0) {
        value = NOTANUMBER;
        p += 3;
    } else {
        int radix = 0;
        const unsigned short* const begin = p;
        p = scanInt(begin, value, radix, flags);
        if (radix != 16 && (*p == '.' || *p == 'e' || *p == 'E')) {
            p = begin;
            value = scanFraction(p);
        }
    }
    if (!endsWell(scanned, p, flags))
        value = NOTANUMBER;
    setRest(rest, scanned, p);
    return value * sign;
}

void printInt(String& out, int value)
{
    char text[12];
    *std::to_chars(text, std::end(text), value).ptr = 0;
    out = text;
}

void printInt(String& out, double value, int radix)
{
    if (!radix)
        radix = 10;
    if (radix < 2 || radix > 36 || !std::isfinite(value)) {
        out = "NaN";
        return;
    }
    std::string digits;
    double rest = std::abs(value);
    do {
        digits += "0123456789abcdefghijklmnopqrstuvwxyz"[static_cast<int>(std::fmod(rest, radix))];
        rest = std::trunc(rest / radix);
    } while (rest > 0);
    if (value < 0)
        digits += '-';
    std::reverse(digits.begin(), digits.end());
    out = digits.c_str();
}

void printDouble(String& out, double value, int radix, int digits, int mode)
{
    constexpr int DEFAULT = 0, FIXED = 1;
    if (std::isnan(value) || std::isinf(value)) {
        out = std::isnan(value) ? "NaN" : value < 0 ? "-Infinity" : "Infinity";
        return;
    }
    if (radix && radix != 10) {
        printInt(out, value, radix);
        return;
    }
    const double size = std::abs(value);
    if (mode == DEFAULT && size < 1e21 && std::trunc(size) == size) {
        if (size < 1e9)
            printInt(out, static_cast<int>(value));
        else
            out.print("%.0f", value);
        return;
    }
    if (mode == FIXED || (mode == DEFAULT && size >= 1e-6 && size < 1e21)) {
        const int integerDigits =
            size >= 1 ? static_cast<int>(std::trunc(std::log10(size))) + 1 : 0;
        // Below 0 the formatter takes its default, which a text without decimals can't have.
        out.print("%.*f", digits ? std::min(digits, 15 - integerDigits) : 0, value);
    } else {
        out.print("%.*e", digits, value);
        out.toLower();
    }

    String exponent;
    if (const int end = out.find('e'); end >= 0) {
        exponent = out.substr(end + 1);
        out.erase(end, -1);
    }
    const int point = out.find('.');
    if (mode == DEFAULT && point >= 0) {
        int end = out.length();
        while (out[end - 1] == '0')
            --end;
        out.erase(end - 1 == point ? point : end, -1);
    } else if (mode != DEFAULT && digits > 0) {
        const int end = (point < 0 ? out.length() : point) + 1 + digits;
        if (point < 0)
            out += '.';
        while (out.length() < end)
            out += '0';
        out.erase(end, -1);
    }
    if (!exponent.isEmpty()) {
        while (exponent.length() > 2 && exponent[1] == '0')
            exponent.erase(1, 1);
        out += 'e';
        out += exponent;
    }
}

} // namespace QxCore
