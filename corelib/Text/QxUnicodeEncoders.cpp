// UTF-8, and the encodings with 2 and 4 bytes a character.
#include "Base/QxErrorCode.h"
#include "Text/QxBuiltinEncoders.h"
#include "Text/QxEncoder.h"

#include <algorithm>
#include <bit>

namespace QxCore
{

namespace
{

// Written for each input sequence that doesn't decode to a character, so the reader can see where
// something was lost.
constexpr unsigned REPLACEMENT = 0xFFFD;
// Also the highest value a pair of units can express: 0x10000 plus 20 bits.
constexpr unsigned LASTCHARACTER = 0x10FFFF;

bool isHighSurrogate(unsigned unit) { return unit >= 0xD800 && unit < 0xDC00; }

bool isLowSurrogate(unsigned unit) { return unit >= 0xDC00 && unit < 0xE000; }

// Writes a character as one unit or two; answers how many, or 0 without room for them.
int putCharacter(unsigned character, unsigned short* out, int room)
{
    // The room is checked before anything is written, so a pair never ends up half in the output.
    const int needed = character > 0xFFFF ? 2 : 1;
    if (room < needed)
        return 0;
    if (needed == 1) {
        *out = static_cast<unsigned short>(character);
    } else {
        // The 20 bits above 0x10000 are split in two. For 0x1F600 they are 0xF600: the upper ten
        // give 0xD83D, the lower ten 0xDE00. The second unit needs no subtraction, as 0x10000 has
        // no bits in the lower ten.
        out[0] = static_cast<unsigned short>(0xD800 + ((character - 0x10000) >> 10));
        out[1] = static_cast<unsigned short>(0xDC00 + (character & 0x3FF));
    }
    return needed;
}

// Reads a character of one unit or two; answers how many. Half a pair is an error.
int getCharacter(const unsigned short* units, int count, unsigned& character, int& error)
{
    // The count must be at least 1. The error is set on failure but not cleared on success, so
    // callers start with 0.
    character = units[0];
    if (isLowSurrogate(character)) {
        error = ERR_CONVERSION;
    } else if (isHighSurrogate(character)) {
        // A first half at the end of the input may still get its mate with the next call, so it is
        // partial and not wrong.
        if (count < 2)
            error = ERR_PARTIALCHARACTER;
        else if (!isLowSurrogate(units[1]))
            error = ERR_CONVERSION;
        else
            character = 0x10000 + ((character - 0xD800) << 10) + (units[1] - 0xDC00);
        return 2;
    }
    return 1;
}

// It keeps no state between calls and ignores the last argument of both conversions. An unfinished
// character is left unread, and the lowered count tells the caller where to go on.
class UTF8Encoder final : public Encoder
{
public:
    UTF8Encoder() { unitWidth = 0; }

    void getEncodings(String& names) const override
    {
        names = "UTF-8,UTF8,UNICODE-1-1-UTF-8,UNICODE-2-0-UTF-8,UNICODE-2-0-UTF-8";
    }

    int getUnicodeLength(const char* bytes, int count, int& units) const override
    {
        // Only first bytes are looked at here, so damaged sequences are counted by the length they
        // claim.
        units = 0;
        for (int i = 0; i < count;) {
            const int length = sequenceLength(bytes[i]);
            if (length < 1 || length > 4)
                return ERR_CONVERSION;
            // Four bytes hold a character above 0xFFFF, which takes a pair of units.
            units += length == 4 ? 2 : 1;
            i += length;
        }
        return 0;
    }

    int getMBCSLength(const unsigned short* units, int count, int& bytes) const override
    {
        // Three bytes for each unit can exceed an int, so the sum is wider. Each half of a pair
        // counts as 3, which makes 6 where toMBCS writes 4: the result is an upper bound.
        int64_t length = 0;
        for (int i = 0; i < count; ++i)
            length += units[i] < 0x80 ? 1 : units[i] < 0x800 ? 2 : 3;
        bytes = length > 0x7FFFFFF0 ? -1 : static_cast<int>(length);
        return 0;
    }

    int toUnicode(const char* bytes, int& count, unsigned short* out, int& outCount,
                  bool) const override
    {
        int consumed = 0, produced = 0, error = 0;
        while (consumed < count && produced < outCount && !error) {
            // A byte that can't be first has length 0; taking it as 1 lets the loop consume it and
            // move on.
            const int wanted = std::max(sequenceLength(bytes[consumed]), 1);
            int length = 1;
            // This stops at the first byte that doesn't continue the sequence, so that byte is
            // read as the start of the next character. In E2 41 only E2 is bad, and 41 survives.
            while (length < wanted && consumed + length < count &&
                   isContinuation(bytes[consumed + length]))
                ++length;
            // The input ended inside a sequence that was good so far. Its bytes stay unconsumed,
            // for the caller to pass again with the rest.
            if (length < wanted && consumed + length == count) {
                error = ERR_PARTIALCHARACTER;
                break;
            }
            const long character = length == wanted ? decode(bytes + consumed, length) : -1;
            const int units = putCharacter(character < 0 ? REPLACEMENT : unsigned(character),
                                           out + produced, outCount - produced);
            // A pair met a single free unit. An output that is exactly full ends the loop without
            // an error instead.
            if (!units) {
                error = ERR_PARTIALCHARACTER;
                break;
            }
            // The replacement is written and the bad bytes are consumed before the loop ends, so a
            // caller that goes on from the new counts gets past them.
            if (character < 0)
                error = ERR_CONVERSION;
            produced += units;
            consumed += length;
        }
        count = consumed;
        outCount = produced;
        return error;
    }

    int toMBCS(const unsigned short* units, int& count, char* out, int& outCount,
               bool) const override
    {
        int consumed = 0, produced = 0, error = 0;
        while (consumed < count) {
            unsigned character;
            const int read = getCharacter(units + consumed, count - consumed, character, error);
            const int length = character < 0x80      ? 1
                               : character < 0x800   ? 2
                               : character < 0x10000 ? 3
                                                     : 4;
            // A full output is no error here; the count of consumed units shows what is left.
            // Breaking before any write keeps characters whole.
            if (error || length > outCount - produced)
                break;
            if (length == 1) {
                out[produced] = static_cast<char>(character);
            } else {
                // Filled from the last byte back, six bits at a time, until only the bits of the
                // first byte remain. 0x20AC gives AC, then 82, and leaves 2 for the first.
                for (int i = length - 1; i; --i, character >>= 6)
                    out[produced + i] = static_cast<char>(0x80 | (character & 0x3F));
                // The shift puts the length mark into the low byte: C0 for 2, E0 for 3, F0 for 4.
                // The cast drops the bits above it.
                out[produced] = static_cast<char>(0xF00 >> length | character);
            }
            produced += length;
            consumed += read;
        }
        count = consumed;
        outCount = produced;
        return error;
    }

private:
    // By the first byte; 0 for one that can't be first.
    static int sequenceLength(char first)
    {
        // The leading one bits give the length: E2 is 11100010, so 3. A single one marks a
        // continuation byte. Lengths 5 and 6 are still answered, so that toUnicode takes such a
        // sequence as one bad character.
        const int ones = std::countl_one(static_cast<unsigned char>(first));
        return ones == 0 ? 1 : ones == 1 || ones > 6 ? 0 : ones;
    }

    static bool isContinuation(char byte) { return (byte & 0xC0) == 0x80; }

    // -1 for what is no character, or not in its shortest form.
    static long decode(const char* bytes, int length)
    {
        const auto first = static_cast<unsigned char>(*bytes);
        if (length == 1)
            return first < 0x80 ? first : -1;
        // The mask removes the length mark: 1F for 2 bytes, 0F for 3, 07 for 4.
        long character = first & (0x7F >> length);
        for (int i = 1; i < length; ++i)
            character = character << 6 | (bytes[i] & 0x3F);
        // The smallest value that needs each length. C0 80 decodes to 0, which is below 0x80, and
        // is refused. The length is tested first, since the table ends at 4.
        constexpr long shortest[] = {0, 0, 0x80, 0x800, 0x10000};
        return length > 4 || character < shortest[length] || character > long(LASTCHARACTER)
                   ? -1
                   : character;
    }
};

// Characters of Width bytes in a fixed order.
template<int Width> class WideEncoder final : public Encoder
{
public:
    // The names are kept as a pointer, so the text must outlive the encoder.
    WideEncoder(const char* names, std::endian order) : names(names), order(order)
    {
        unitWidth = Width;
    }

    void getEncodings(String& out) const override { out = names; }

    int getUnicodeLength(const char* bytes, int count, int& units) const override
    {
        units = count / Width;
        if (Width == 4)
            for (int i = 0; i + Width <= count; i += Width) {
                const unsigned character = get(bytes + i);
                // Values above the last character count as one unit, because toUnicode replaces
                // them with one.
                units += character > 0xFFFF && character <= LASTCHARACTER;
            }
        return 0;
    }

    int getMBCSLength(const unsigned short*, int count, int& bytes) const override
    {
        // Dividing the limit avoids an overflow in the product. With 4 bytes a pair needs only
        // half of this.
        bytes = count > 0x7FFFFFF0 / Width ? -1 : count * Width;
        return 0;
    }

    int toUnicode(const char* bytes, int& count, unsigned short* out, int& outCount,
                  bool) const override
    {
        int consumed = 0, produced = 0, error = 0;
        // Unlike in UTF-8, a bad character doesn't end the loop: it is replaced, and the error is
        // reported after the rest is converted.
        while (count - consumed >= Width && produced < outCount) {
            unsigned character = get(bytes + consumed);
            if (character > LASTCHARACTER) {
                character = REPLACEMENT;
                error = ERR_CONVERSION;
            }
            const int units = putCharacter(character, out + produced, outCount - produced);
            if (!units)
                break;
            produced += units;
            consumed += Width;
        }
        // A full output is no error for units, but cuts a text of characters.
        if (!error && consumed < count && (count - consumed < Width || Width == 4))
            error = ERR_PARTIALCHARACTER;
        count = consumed;
        outCount = produced;
        return error;
    }

    int toMBCS(const unsigned short* units, int& count, char* out, int& outCount,
               bool) const override
    {
        int consumed = 0, produced = 0, error = 0;
        while (consumed < count && !error) {
            unsigned character = units[consumed];
            // With 2 bytes, units are copied as they are and halves of pairs go unchecked; with 4,
            // each pair becomes one character.
            const int read =
                Width == 4 ? getCharacter(units + consumed, count - consumed, character, error) : 1;
            if (!error && outCount - produced < Width)
                error = ERR_PARTIALCHARACTER;
            if (error)
                break;
            for (int i = 0; i < Width; ++i)
                out[produced + i] = static_cast<char>(character >> shift(i));
            produced += Width;
            consumed += read;
        }
        count = consumed;
        outCount = produced;
        return error;
    }

private:
    // For 4 bytes in big order, byte 0 is shifted by 24 and byte 3 by 0; in little order it is the
    // reverse.
    int shift(int byte) const { return 8 * (order == std::endian::big ? Width - 1 - byte : byte); }

    unsigned get(const char* bytes) const
    {
        unsigned character = 0;
        // Without the cast to unsigned char, a byte from 0x80 up could become negative and set all
        // the bits above it.
        for (int i = 0; i < Width; ++i)
            character |= static_cast<unsigned>(static_cast<unsigned char>(bytes[i])) << shift(i);
        return character;
    }

    const char* names;
    std::endian order;
};

using UCS2Encoder = WideEncoder<2>;
using UCS4Encoder = WideEncoder<4>;

} // namespace

const Encoder* makeUtf8Encoder() { return new UTF8Encoder; }

const Encoder* makeHostEncoder() { return new UCS4Encoder("", std::endian::native); }

void addWideEncoders()
{
    // Names that state no order get the big one. No byte-order mark is looked for; one in the
    // input comes out as a character.
    constexpr auto big = std::endian::big, little = std::endian::little;
    for (const Encoder* encoder : std::initializer_list<const Encoder*>{
             new UCS2Encoder("UCS2,UCS-2,ISO-10646-UCS-2,UTF16,UTF-16,ISO-10646-UTF-16", big),
             new UCS2Encoder("UCS2BE,UCS-2BE,ISO-10646-UCS-2BE,UTF16BE,UTF-16BE,ISO-10646-UTF16BE",
                             big),
             new UCS2Encoder("UCS2LE,UCS-2LE,ISO-10646-UCS-2LE,UTF16LE,UTF-16LE,ISO-10646-UTF16LE",
                             little),
             new UCS4Encoder("UCS4,UCS-4,ISO-10646-UCS-4,UTF-32,UTF32", big),
             new UCS4Encoder("UCS4BE,UCS-4BE,ISO-10646-UCS-4BE,UTF-32BE,UTF32BE", big),
             new UCS4Encoder("UCS4LE,UCS-4LE,ISO-10646-UCS-4LE,UTF-32LE,UTF32LE", little),
         })
        Encoder::add(*encoder);
}

} // namespace QxCore
