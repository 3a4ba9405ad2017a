// The library's own printf. Scripts see its numbers digit by digit, so it follows its own rules and
// not those of the platform or of a locale.
#include "Text/QxString.h"
#include "Text/QxUnicode.h"

#include <algorithm>
#include <charconv>
#include <iterator>

namespace QxCore
{

namespace
{

constexpr int MAXDECIMALS = 14;

// No more significant characters of a binary number are shown; the rest reads as zeros.
constexpr int MAXDIGITS = 17;

constexpr int DEFAULTDECIMALS = 6;

// The largest number has 309 digits before the point.
constexpr int MAXNUMBERTEXT = 340;

// Walks through the format once, taking arguments from rest in the order of the conversions.
// convert reads the flags and sizes into the fields at the end of the class, field makes the text
// from them, and append pads it. An object is used up by one run.
class Formatter
{
public:
    // The list is copied so that reading arguments here does not move the caller's list; the copy
    // needs the va_end in the destructor.
    Formatter(const unsigned short* format, va_list args) : p(format) { va_copy(rest, args); }
    ~Formatter() { va_end(rest); }

    String run()
    {
        while (*p) {
            const unsigned short* const end = strchr16(p, '%');
            if (!end) {
                out += p;
                break;
            }
            out.add(p, static_cast<int>(end - p));
            p = end + 1;
            // A lone % at the very end of the format is dropped.
            if (*p)
                convert();
        }
        return out;
    }

private:
    int number()
    {
        // With * the number comes from the arguments, so a width and a precision stand before the
        // value there. A negative precision counts as none.
        if (*p == '*') {
            ++p;
            return va_arg(rest, int);
        }
        int value = 0;
        // The cap is applied at each digit, so the next step reaches at most 167772159 and cannot
        // overflow an int.
        for (; *p >= '0' && *p <= '9'; ++p)
            value = std::min(value * 10 + (*p - '0'), 0xFFFFFF);
        return value;
    }

    // The order is fixed: - and +, then 0, width, precision, size and kind. From %-8.3lf come
    // left, width 8, precision 3, size l and kind f. Every field is set anew, or the previous
    // conversion would leak into this one.
    void convert()
    {
        left = false;
        sign = 0;
        for (; *p == '-' || *p == '+'; ++p) {
            if (*p == '-')
                left = true;
            else
                sign = '+';
        }
        pad = ' ';
        if (*p == '0') {
            pad = '0';
            ++p;
        }
        width = number();
        precision = -1;
        // A point without digits gives precision 0, which differs from the -1 of no point at all.
        if (*p == '.') {
            ++p;
            precision = number();
        }
        size = 0;
        if (*p == 'l' || *p == 'L' || *p == 'h' || *p == 'H')
            size = static_cast<char>(*p++);
        if (*p)
            field(*p++);
    }

    void field(unsigned short kind)
    {
        String text;
        switch (kind) {
        case 'd':
        case 'D': {
            const int value = va_arg(rest, int);
            // The subtraction is done unsigned because the smallest int has no positive
            // counterpart: -2147483648 gives the magnitude 2147483648.
            const unsigned magnitude = value < 0 ? 0u - static_cast<unsigned>(value) : value;
            if (value < 0 || sign)
                text += value < 0 ? '-' : sign;
            text += digits(magnitude, 10, false);
            break;
        }
        case 'u':
        case 'U':
            text = digits(integer(), 10, false);
            break;
        case 'x':
        case 'X':
            text = digits(integer(), 16, kind == 'X');
            break;
        case 'o':
        case 'O':
            text = digits(integer(), 8, false);
            break;
        case 'b':
        case 'B':
            text = digits(integer(), 2, false);
            break;
        case 'p':
        case 'P':
            size = 'l';
            width = 8;
            text = digits(integer(), 16, kind == 'P');
            break;
        case 'c':
        case 'C': {
            const int value = va_arg(rest, int);
            const char byte[] = {static_cast<char>(value), 0};
            // With l the value is taken as a unit as it stands; otherwise it is one byte in the
            // default encoding.
            if (size == 'l')
                text += static_cast<unsigned short>(value);
            else
                text.decode(byte, 1, nullptr);
            // Blanks even after a 0 flag, since zeros are meant for numbers.
            pad = ' ';
            break;
        }
        case 's':
            text = string();
            pad = ' ';
            break;
        case 'S':
            break;
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G':
        case 'n':
        case 'N':
            text = real(kind);
            break;
        default:
            // An unknown kind stands for itself, takes no argument and is not padded. This is how
            // %% becomes a single %.
            out += kind;
            return;
        }
        append(text);
    }

    // Without l only 16 bits count.
    unsigned integer()
    {
        // Without l, 0x12345 is shown as 2345 by x.
        const unsigned value = va_arg(rest, unsigned);
        return size == 'l' ? value : value & 0xFFFF;
    }

    static String digits(unsigned value, int radix, bool capitals)
    {
        // Room for the 32 binary digits of the largest value and the 0, which to_chars does not
        // write.
        char text[33];
        *std::to_chars(text, std::end(text), value, radix).ptr = 0;
        String out(text);
        if (capitals)
            out.toUpper();
        return out;
    }

    String string()
    {
        String text;
        if (size == 'l') {
            const auto* const units = va_arg(rest, const unsigned short*);
            text = units ? String(units) : String("(null)");
        } else {
            const auto* const bytes = va_arg(rest, const char*);
            text = bytes ? String(bytes, nullptr) : String("(null)");
        }
        // The precision counts units of the decoded text, not bytes, and cuts "(null)" as well:
        // %.3s gives "(nu". The argument is read up to its end before the cut, so a precision does
        // not replace the ending 0.
        return precision >= 0 ? text.substr(0, precision) : text;
    }

    String real(unsigned short kind)
    {
        // With L the argument is the address of a long double, not the number itself.
        const double value = size == 'L' ? static_cast<double>(*va_arg(rest, const long double*))
                                         : va_arg(rest, double);
        const bool scientific = kind == 'e' || kind == 'E', general = kind == 'g' || kind == 'G';
        // The g kinds use 6 digits whatever precision is given. For the others a larger precision
        // is cut to 14.
        const int decimals =
            precision < 0 || general ? DEFAULTDECIMALS : std::min(precision, MAXDECIMALS);
        // A sign, 309 digits, the point and 14 decimals make 325 characters, so the longest number
        // fits with its 0.
        char text[MAXNUMBERTEXT];
        char* const end = std::to_chars(text, text + sizeof text - 1, value,
                                        scientific ? std::chars_format::scientific
                                        : general  ? std::chars_format::general
                                                   : std::chars_format::fixed,
                                        decimals)
                              .ptr;
        *end = 0;
        String out;
        // to_chars writes a minus but no plus.
        if (sign && *text != '-')
            out += sign;
        out += text;
        // Starts behind the first 17 characters, the point included and a minus not counted. 2 to
        // the power of 70 is 1180591620717411303424 and comes out as
        // 1180591620717411300000.000000.
        if (kind == 'f')
            for (int i = MAXDIGITS + (*text == '-'); i < out.length(); ++i)
                if (out[i] != '.')
                    out.set(i, '0');
        // Capital kinds have codes below 'a'; this also turns the exponent letter, inf and nan
        // into capitals.
        if (kind < 'a')
            out.toUpper();
        return out;
    }

    void append(String text)
    {
        // A text as long as the width or longer goes out whole; the width does not cut.
        const int missing = width - text.length();
        if (missing <= 0) {
            out += text;
            return;
        }
        String blanks;
        blanks.setup(static_cast<unsigned char>(pad), missing);
        if (pad == '0') {
            // Zeros belong between sign and digits: -42 in width 6 sends out the minus first and
            // then 00042, not 000-42.
            if (text.length() && (text[0] == '-' || text[0] == '+')) {
                out += text[0];
                text.erase(0, 1);
            }
            // Zeros behind the digits would change the number, so the 0 flag overrides the minus
            // flag.
            left = false;
        }
        if (left)
            text += blanks;
        else
            text.insert(blanks, 0);
        out += text;
    }

    const unsigned short* p;
    va_list rest;
    String out;

    // Of the conversion at hand.
    bool left = false;
    char sign = 0, pad = ' ', size = 0;
    int width = 0, precision = -1;
};

} // namespace

String& String::vprint(const unsigned short* format, va_list args)
{
    // The new text is complete before it is assigned, so the format and the arguments may point
    // into this string. A null format empties it.
    return *this = format ? Formatter(format, args).run() : String();
}

String& String::vprint(const char* format, va_list args)
{
    // The temporary String lives until the call returns, so its units stay valid while they are
    // read.
    return vprint(String(format).units(), args);
}

String& String::print(const unsigned short* format, ...)
{
    va_list args;
    va_start(args, format);
    vprint(format, args);
    va_end(args);
    return *this;
}

String& String::print(const char* format, ...)
{
    va_list args;
    va_start(args, format);
    vprint(format, args);
    va_end(args);
    return *this;
}

} // namespace QxCore
