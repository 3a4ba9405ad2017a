// Encodings in which every byte is a character.
#include "Base/QxErrorCode.h"
#include "Text/QxBuiltinEncoders.h"
#include "Text/QxEncoder.h"

#include <algorithm>
#include <array>

namespace QxCore
{

namespace
{

constexpr unsigned short REPLACEMENT = 0xFFFD;

// The units of the bytes from 0x80 on.
using Table = std::array<unsigned short, 128>;

constexpr unsigned short WINDOWS[32] = {
    0x20AC, 0xFFFD, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0xFFFD, 0x017D, 0xFFFD, 0xFFFD, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0xFFFD, 0x017E, 0x0178,
};

constexpr Table MACROMAN = {
    0x00C4, 0x00C5, 0x00C7, 0x00C9, 0x00D1, 0x00D6, 0x00DC, 0x00E1, 0x00E0, 0x00E2, 0x00E4, 0x00E3,
    0x00E5, 0x00E7, 0x00E9, 0x00E8, 0x00EA, 0x00EB, 0x00ED, 0x00EC, 0x00EE, 0x00EF, 0x00F1, 0x00F3,
    0x00F2, 0x00F4, 0x00F6, 0x00F5, 0x00FA, 0x00F9, 0x00FB, 0x00FC, 0x2020, 0x00B0, 0x00A2, 0x00A3,
    0x00A7, 0x2022, 0x00B6, 0x00DF, 0x00AE, 0x00A9, 0x2122, 0x00B4, 0x00A8, 0x2260, 0x00C6, 0x00D8,
    0x221E, 0x00B1, 0x2264, 0x2265, 0x00A5, 0x00B5, 0x2202, 0x2211, 0x220F, 0x03C0, 0x222B, 0x00AA,
    0x00BA, 0x03A9, 0x00E6, 0x00F8, 0x00BF, 0x00A1, 0x00AC, 0x221A, 0x0192, 0x2248, 0x2206, 0x00AB,
    0x00BB, 0x2026, 0x00A0, 0x00C0, 0x00C3, 0x00D5, 0x0152, 0x0153, 0x2013, 0x2014, 0x201C, 0x201D,
    0x2018, 0x2019, 0x00F7, 0x25CA, 0x00FF, 0x0178, 0x2044, 0x20AC, 0x2039, 0x203A, 0xFB01, 0xFB02,
    0x2021, 0x00B7, 0x201A, 0x201E, 0x2030, 0x00C2, 0x00CA, 0x00C1, 0x00CB, 0x00C8, 0x00CD, 0x00CE,
    0x00CF, 0x00CC, 0x00D3, 0x00D4, 0xF8FF, 0x00D2, 0x00DA, 0x00DB, 0x00D9, 0x0131, 0x02C6, 0x02DC,
    0x00AF, 0x02D8, 0x02D9, 0x02DA, 0x00B8, 0x02DD, 0x02DB, 0x02C7,
};

// Errors don't stop a conversion; the last one is the answer.
class ByteEncoder : public Encoder
{
public:
    explicit ByteEncoder(const char* names) : names(names) {}

    void getEncodings(String& out) const override { out = names; }

    int getUnicodeLength(const char*, int count, int& units) const override
    {
        units = count;
        return 0;
    }

    int getMBCSLength(const unsigned short*, int count, int& bytes) const override
    {
        bytes = count;
        return 0;
    }

    int toUnicode(const char* bytes, int& count, unsigned short* out, int& outCount,
                  bool) const override
    {
        int error = 0;
        count = outCount = std::min(count, outCount);
        for (int i = 0; i < count; ++i)
            out[i] = decode(static_cast<unsigned char>(bytes[i]), error);
        return error;
    }

    int toMBCS(const unsigned short* units, int& count, char* out, int& outCount,
               bool) const override
    {
        int error = 0;
        count = outCount = std::min(count, outCount);
        for (int i = 0; i < count; ++i) {
            const int byte = encode(units[i]);
            out[i] = static_cast<char>(byte < 0 ? '?' : byte);
            if (byte < 0)
                error = ERR_CONVERSION;
        }
        return error;
    }

protected:
    virtual unsigned short decode(unsigned char byte, int& error) const = 0;
    virtual int encode(unsigned short unit) const = 0; // -1: has no byte

private:
    const char* names;
};

class AsciiEncoder final : public ByteEncoder
{
public:
    AsciiEncoder()
        : ByteEncoder("US-ASCII,ASCII,ISO646-US,ISO_646.IRV:1991,ISO-IR-6,ANSI_X3.4-1968,CP367,"
                      "IBM367,US,ISO646.1991-IRV")
    {
    }

private:
    unsigned short decode(unsigned char byte, int& error) const override
    {
        if (byte < 0x80)
            return byte;
        error = ERR_CONVERSION;
        return REPLACEMENT;
    }

    int encode(unsigned short unit) const override { return unit < 0x80 ? unit : -1; }
};

class BinaryEncoder final : public ByteEncoder
{
public:
    BinaryEncoder() : ByteEncoder("BINARY") {}

private:
    unsigned short decode(unsigned char byte, int&) const override { return byte; }
    int encode(unsigned short unit) const override { return unit & 0xFF; }
};

class CP1252Encoder final : public ByteEncoder
{
public:
    CP1252Encoder() : ByteEncoder("CP1252,WINDOWS-1252,MS-ANSI") {}

    static int find(unsigned short unit)
    {
        if (unit < 0x100)
            return unit;
        const auto* const place = std::find(std::begin(WINDOWS), std::end(WINDOWS), unit);
        return unit == REPLACEMENT || place == std::end(WINDOWS)
                   ? -1
                   : 0x80 + static_cast<int>(place - WINDOWS);
    }

private:
    unsigned short decode(unsigned char byte, int&) const override
    {
        return byte >= 0x80 && byte < 0xA0 ? WINDOWS[byte - 0x80] : byte;
    }

    int encode(unsigned short unit) const override { return find(unit); }
};

class ISO88591Encoder final : public ByteEncoder
{
public:
    ISO88591Encoder() : ByteEncoder("ISO-8859-1,ISO-8859-1,ISO-8859-1:1987,ISO-IR-100,LATIN1") {}

private:
    unsigned short decode(unsigned char byte, int& error) const override
    {
        if (byte < 0x80 || byte >= 0xA0)
            return byte;
        error = ERR_CANNOTCONVERT;
        return REPLACEMENT;
    }

    int encode(unsigned short unit) const override
    {
        const int byte = CP1252Encoder::find(unit);
        return byte >= 0x80 && byte < 0xA0 ? -1 : byte;
    }
};

class MacRomanEncoder final : public ByteEncoder
{
public:
    MacRomanEncoder() : ByteEncoder("MACINTOSH,MAC-ROMAN") {}

private:
    unsigned short decode(unsigned char byte, int&) const override
    {
        return byte < 0x80 ? byte : MACROMAN[byte - 0x80];
    }

    int encode(unsigned short unit) const override
    {
        if (unit < 0x80)
            return unit;
        const auto place = std::find(MACROMAN.begin(), MACROMAN.end(), unit);
        return place == MACROMAN.end() ? -1 : 0x80 + static_cast<int>(place - MACROMAN.begin());
    }
};

} // namespace

const Encoder* makeAsciiEncoder() { return new AsciiEncoder; }

const Encoder* makeBinaryEncoder() { return new BinaryEncoder; }

const Encoder* makeMacRomanEncoder() { return new MacRomanEncoder; }

void addWindowsEncoders()
{
    Encoder::add(*new CP1252Encoder);
    Encoder::add(*new ISO88591Encoder);
}

} // namespace QxCore
