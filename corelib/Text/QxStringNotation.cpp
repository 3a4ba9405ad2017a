// Texts in other notations: line ends, URIs, and quoted literals.
#include "Base/QxOSSpecific.h"
#include "Text/QxEncoder.h"
#include "Text/QxLocalizer.h"
#include "Text/QxString.h"
#include "Text/QxUnicode.h"

#include <string>

namespace QxCore
{

namespace
{

int hexDigit(unsigned unit)
{
    return unit >= '0' && unit <= '9'   ? unit - '0'
           : unit >= 'a' && unit <= 'f' ? unit - 'a' + 10
           : unit >= 'A' && unit <= 'F' ? unit - 'A' + 10
                                        : -1;
}

// Exactly so many digits; -1 when one of them is none.
long hexNumber(const unsigned short* units, int count)
{
    long value = 0;
    for (int i = 0; i < count; ++i) {
        const int digit = hexDigit(units[i]); // the 0 at the end of a text is no digit
        // Stopping at the first bad unit also keeps the loop from reading beyond the end of a text
        // that is too short.
        if (digit < 0)
            return -1;
        value = value << 4 | digit;
    }
    return value;
}

// The end of the text counts too, so a backslash in the last place adds nothing in parse.
bool isLineEnd(unsigned unit)
{
    return unit == '\r' || unit == '\n' || !unit || unit == 0x2028 || unit == 0x2029;
}

// How a unit stands in a literal; 0 for itself.
char escapeLetter(unsigned unit)
{
    switch (unit) {
    case '\b':
        return 'b';
    case '\t':
        return 't';
    case '\n':
        return 'n';
    case '\f':
        return 'f';
    case '\r':
        return 'r';
    case '\\':
        return '\\';
    case '"':
        return '"';
    }
    return 0;
}

// The unit of an escape letter that has nothing behind it.
unsigned short simpleEscape(unsigned short letter)
{
    switch (letter) {
    case 'b':
        return '\b';
    case 'f':
        return '\f';
    case 'n':
        return '\n';
    case 'r':
        return '\r';
    case 't':
        return '\t';
    case 'v':
        return '\v';
    }
    // Any other letter stands for itself, among them the quotes and the backslash.
    return letter;
}

} // namespace

// Gives every line end the wanted form and returns how many there are, changed or not. "a\r\nb\nc"
// becomes "a\nb\nc" with LF_LF, and the result is 2.
int String::convertLF(CRLFEncoding kind)
{
    if (kind == LF_SYSTEM)
        kind = static_cast<CRLFEncoding>(OSSpecific::getSystemLF());
    // Any other kind removes the line ends.
    const char* const end = kind == LF_CRLF ? "\r\n"
                            : kind == LF_CR ? "\r"
                            : kind == LF_LF ? "\n"
                                            : "";
    int count = 0, begin = 0;
    bool changed = false;
    String result;
    for (int i = 0; i < length(); ++i) {
        const unsigned short unit = (*this)[i];
        if (unit != '\r' && unit != '\n')
            continue;
        // At the last unit this reads the 0 behind the text, which is no line feed.
        const bool pair = unit == '\r' && (*this)[i + 1] == '\n';
        changed |= kind != (pair ? LF_CRLF : unit == '\r' ? LF_CR : LF_LF);
        // Copies what stands between the previous line end and this one; begin then moves behind
        // the line end, and i skips the second unit of a pair.
        result.add(units() + begin, i - begin);
        result += end;
        i += pair;
        begin = i + 1;
        ++count;
    }
    // When each line end already has the wanted form, the string is left untouched.
    if (changed) {
        result.add(units() + begin, length() - begin);
        *this = result;
    }
    return count;
}

// Escapes the UTF-8 bytes, not the units: U+00E9 becomes %C3%A9. Letters and digits of ASCII stay,
// and so do the ASCII characters in keep, which may be null. If encoding fails, the text is
// unchanged.
bool String::encodeURI(const unsigned short* keep)
{
    const char* bytes;
    int count;
    if (encode(bytes, count, Encoder::getUtf8()))
        return false;
    std::string result;
    for (int i = 0; i < count; ++i) {
        const auto byte = static_cast<unsigned char>(bytes[i]);
        const bool plain = (byte >= '0' && byte <= '9') || (byte >= 'a' && byte <= 'z') ||
                           (byte >= 'A' && byte <= 'Z');
        if (plain || (byte && byte < 0x80 && keep && strchr16(keep, byte))) {
            result += static_cast<char>(byte);
        } else {
            result += '%';
            result += "0123456789ABCDEF"[byte >> 4];
            result += "0123456789ABCDEF"[byte & 15];
        }
    }
    *this = result.c_str();
    return true;
}

bool String::decodeURI()
{
    String result;
    // Bytes of neighbouring escapes are gathered here, because one character may take several of
    // them. %C3 alone is no character, but %C3%A9 is.
    std::string run;
    const auto flush = [&] {
        if (run.empty())
            return;
        // Bytes that are not valid UTF-8 do not fail the call; they leave question marks, at least
        // one if nothing could be decoded.
        String text;
        if (text.decode(run.data(), static_cast<int>(run.size()), Encoder::getUtf8()))
            text.replaceAll(static_cast<unsigned short>(0xFFFD), static_cast<unsigned short>('?'),
                            0);
        result += text.isEmpty() ? String("?") : text;
        run.clear();
    };
    for (int i = 0; i < length(); ++i) {
        if ((*this)[i] == '%') {
            const long byte = hexNumber(units() + i + 1, 2);
            // A % without two hex digits fails the call, and the text stays as it was because
            // result is still apart.
            if (byte < 0)
                return false;
            run += static_cast<char>(byte);
            i += 2;
        } else {
            // The pending bytes come before this unit and must go out first.
            flush();
            result += (*this)[i];
        }
    }
    // A text that ends with an escape still has bytes waiting.
    flush();
    *this = result;
    return true;
}

String String::escape(bool unicode) const
{
    String result("\"");
    for (int i = 0; i < length(); ++i) {
        const unsigned short unit = (*this)[i];
        if (const char letter = escapeLetter(unit)) {
            result += '\\';
            result += letter;
        } else if (unit < 0x20 || unit == 0x7F || (unicode && unit > 0x7F)) {
            String code;
            result += code.print(unit > 0x7F ? "\\u%04X" : "\\x%02X", unit);
        } else {
            result += unit;
        }
    }
    result += '"';
    return result;
}

// Reads one literal, quoted or not, from the start of the text into out. With a separate out, this
// string keeps what follows the literal. On false, out holds what was read up to the fault.
bool String::parse(String& out)
{
    const String text = *this; // out may be this string
    out.erase();
    if (text.isEmpty())
        return true;
    const unsigned short* p = text.units();
    const unsigned short* const end = p + text.length();
    // Without a quote, 0 takes its place, and the literal runs to a line end or the end of the
    // text.
    const unsigned short quote = *p == '"' || *p == '\'' ? *p++ : 0;
    for (; p < end && *p != quote && !isLineEnd(*p); ++p) {
        if (*p != '\\') {
            out += *p;
            continue;
        }
        const unsigned short letter = *++p;
        const int digits = letter == 'x' || letter == 'X' ? 2
                           : letter == 'u'                ? 4
                           : letter == 'U'                ? 8
                                                          : 0;
        if (digits) {
            const long character = hexNumber(p + 1, digits);
            // Rejects bad digits, which give -1, and values beyond the last Unicode character.
            if (character < 0 || character > 0x10FFFF)
                return false;
            const unsigned characters[] = {static_cast<unsigned>(character)};
            // Goes through UTF-32 so that a character beyond the first plane becomes two units:
            // \U0001F600 gives D83D DE00.
            out += String(characters, 1);
            // Leaves p on the last digit; the loop steps over it.
            p += digits;
        } else if (letter >= '0' && letter <= '7') {
            unsigned short value = letter - '0';
            // A first digit up to 3 allows two more, a higher one only one, so the value stays
            // within 255. \101 gives 1, 8 and 65, while \477 gives 39 and then a plain 7.
            for (int more = letter <= '3' ? 2 : 1; more && p[1] >= '0' && p[1] <= '7'; --more)
                value = value * 8 + (*++p - '0');
            out += value;
        } else if (!isLineEnd(letter)) {
            out += simpleEscape(letter);
        } else if (letter == '\r' && p[1] == '\n') {
            ++p; // the text goes on in the next line
        }
    }
    if (quote && (p >= end || *p != quote))
        return false;
    if (quote)
        ++p;
    // An unquoted literal that stops at a line end does not shorten this string.
    if (quote || p >= end)
        *this = text.substr(static_cast<int>(p - text.units()));
    // A value that begins with $$$ is handed to the localizer, which works on out.
    if (out.ncmp("$$$", 3) == 0)
        Localizer::getZString(out);
    return true;
}

void String::localize(const Array* args) { *this = Localizer::localize(*this, args); }

} // namespace QxCore
