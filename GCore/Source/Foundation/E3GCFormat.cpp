// The engine's formatter. It walks the format itself, because the C library's wide printf reads %s
// as narrow text, gives up on characters that the locale refuses, and says nothing useful about a
// buffer that is too small.
#include "Foundation/E3GCString.h"

#include <algorithm>
#include <clocale>
#include <cstddef>
#include <cstdio>
#include <cwchar>

namespace
{

constexpr int MAXWIDTH = 4096;
constexpr int MAXTEXT = 1 << 30; // characters that a precision can ask for

// Numbers are always written with a point.
class PlainNumbers
{
public:
    PlainNumbers() : previous(uselocale(Plain())) {}
    ~PlainNumbers() { uselocale(previous); }

private:
    static locale_t Plain()
    {
        static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
        return plain;
    }

    locale_t previous;
};

template<typename Char> class Formatter
{
public:
    using String = std::basic_string<Char>;

    Formatter(const Char* format, va_list args) : p(format) { va_copy(rest, args); }
    ~Formatter() { va_end(rest); }

    String Run()
    {
        while (*p) {
            if (*p != '%')
                out += *p++;
            else if (p[1] == '%')
                out += *p, p += 2;
            else
                ++p, Convert();
        }
        return std::move(out);
    }

private:
    int Number(int most)
    {
        long long value = 0;
        if (*p == '*') {
            ++p;
            value = va_arg(rest, int);
        }
        for (; *p >= '0' && *p <= '9'; ++p)
            value = std::min<long long>(value * 10 + static_cast<int>(*p - '0'), most);
        return static_cast<int>(std::clamp<long long>(value, -most, most));
    }

    void Convert()
    {
        flags.clear();
        for (; *p == '-' || *p == '+' || *p == ' ' || *p == '#' || *p == '0'; ++p)
            flags += static_cast<char>(*p);
        width = Number(MAXWIDTH);
        if (width < 0) {
            flags += '-';
            width = -width;
        }
        precision = -1;
        if (*p == '.') {
            ++p;
            precision = std::max(Number(MAXTEXT), -1);
        }
        size.clear();
        for (; *p == 'h' || *p == 'l' || *p == 'z' || *p == 't' || *p == 'j' || *p == 'L'; ++p)
            size += static_cast<char>(*p);
        if (!*p)
            return;
        const Char kind = *p++;
        switch (kind) {
        case 's':
        case 'S':
            Text(size == "l" || kind == 'S' || (size.empty() && sizeof(Char) > 1));
            break;
        case 'c':
        case 'C':
            Pad(String(1, static_cast<Char>(va_arg(rest, int))));
            break;
        case 'd':
        case 'i':
            Integer(kind, Signed());
            break;
        case 'u':
        case 'x':
        case 'X':
        case 'o':
            Integer(kind, Unsigned());
            break;
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G':
        case 'a':
        case 'A':
            if (size == "L")
                Print("L", kind, va_arg(rest, long double));
            else
                Print("", kind, va_arg(rest, double));
            break;
        case 'p':
            Print("", kind, va_arg(rest, void*));
            break;
        case 'n':
            va_arg(rest, void*);
            break;
        default:
            out += kind;
        }
    }

    long long Signed()
    {
        if (size == "ll" || size == "j" || size == "L")
            return va_arg(rest, long long);
        if (size == "l" || size == "z" || size == "t")
            return va_arg(rest, ptrdiff_t);
        const int value = va_arg(rest, int);
        return size == "hh"  ? static_cast<signed char>(value)
               : size == "h" ? static_cast<short>(value)
                             : value;
    }

    unsigned long long Unsigned()
    {
        const long long value = Signed();
        return size.empty()   ? static_cast<unsigned>(value)
               : size == "h"  ? static_cast<unsigned short>(value)
               : size == "hh" ? static_cast<unsigned char>(value)
                              : static_cast<unsigned long long>(value);
    }

    template<typename Value> void Integer(Char kind, Value value) { Print("ll", kind, value); }

    // One number by the C library; the width and precision are bounded, so the size is as well.
    template<typename Value> void Print(const char* modifier, Char kind, Value value)
    {
        std::string format = "%" + flags;
        if (width)
            format += std::to_string(width);
        if (precision >= 0)
            format.append(1, '.').append(std::to_string(std::min(precision, MAXWIDTH)));
        format += modifier;
        format += static_cast<char>(kind);
        const PlainNumbers numbers;
        const int length = snprintf(nullptr, 0, format.c_str(), value);
        std::string text(std::max(length, 0) + 1, 0);
        snprintf(text.data(), text.size(), format.c_str(), value);
        text.pop_back();
        out.append(text.begin(), text.end());
    }

    void Text(bool wide)
    {
        String text;
        if (wide) {
            const auto* argument = va_arg(rest, const wchar_t*);
            Assign(text, argument ? argument : L"(null)");
        } else {
            const auto* argument = va_arg(rest, const char*);
            Assign(text, argument ? argument : "(null)");
        }
        if (precision >= 0 && text.size() > static_cast<size_t>(precision))
            text.resize(precision);
        Pad(text);
    }

    static void Assign(std::wstring& text, const wchar_t* source) { text = source; }
    static void Assign(std::wstring& text, const char* source) { text = e3Wide(source); }
    static void Assign(std::string& text, const wchar_t* source) { text = e3Narrow(source); }
    static void Assign(std::string& text, const char* source) { text = source; }

    void Pad(const String& text)
    {
        const size_t blanks = std::max<size_t>(width, text.size()) - text.size();
        const bool left = flags.find('-') != std::string::npos;
        out.append(left ? 0 : blanks, ' ').append(text).append(left ? blanks : 0, ' ');
    }

    const Char* p;
    va_list rest;
    String out;

    // Of the conversion at hand.
    std::string flags, size;
    int width = 0, precision = -1;
};

} // namespace

std::wstring e3Format(const wchar_t* format, va_list args)
{
    return Formatter<wchar_t>(format, args).Run();
}

std::string e3Format(const char* format, va_list args)
{
    return Formatter<char>(format, args).Run();
}

int e3vsprintf(wchar_t* buffer, uint32_t max, const wchar_t* format, va_list args)
{
    if (!buffer || !max)
        return 0;
    const std::wstring text = e3Format(format, args);
    const size_t length = std::min<size_t>(text.size(), max - 1);
    wmemcpy(buffer, text.c_str(), length);
    buffer[length] = 0;
    return static_cast<int>(length);
}

int e3sprintf(wchar_t* buffer, uint32_t max, const wchar_t* format, ...)
{
    va_list args;
    va_start(args, format);
    const int length = e3vsprintf(buffer, max, format, args);
    va_end(args);
    return length;
}
