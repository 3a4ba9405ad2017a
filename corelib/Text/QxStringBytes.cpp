// Texts from bytes and back.
#include "Base/QxLocalContext.h"
#include "Text/QxEncoder.h"
#include "Text/QxString.h"

#include <cstring>
#include <limits>
#include <new>

namespace QxCore
{

namespace
{

constexpr int CHUNK = 2048;

// The bytes of so many 4-byte characters.
int byteCount(size_t characters)
{
    // The test divides the limit rather than multiplying the count, so it cannot overflow itself.
    // The most that passes is 536870911 characters, or 2147483644 bytes.
    if (characters > std::numeric_limits<int>::max() / sizeof(unsigned))
        throw std::bad_alloc();
    return static_cast<int>(characters * sizeof(unsigned));
}

} // namespace

String::String(const char* bytes, const Encoder* encoder) : String() { decode(bytes, -1, encoder); }

String::String(const unsigned* characters, int count) : String()
{
    // A negative count means that the characters end with a 0. Null leaves the text empty,
    // whatever the count.
    if (characters && count < 0)
        decode(characters);
    else if (characters)
        decode(reinterpret_cast<const char*>(characters), byteCount(count), Encoder::getUtf32());
}

String& String::operator=(const unsigned* characters)
{
    decode(characters);
    return *this;
}

// Measures first and converts straight into a buffer of that size. When measuring fails or yields
// nothing, or the conversion reports an error, the encoder's own decode starts over from the first
// byte. The text is built in result, so this string keeps its old value until the end.
int String::decode(const char* bytes, int count, const Encoder* encoder)
{
    // A negative count stops at the first zero byte, so bytes that contain zeros, such as UTF-32,
    // need their count given.
    if (bytes && count < 0)
        count = static_cast<int>(strlen(bytes));
    if (!bytes || !count) {
        erase();
        return 0;
    }
    if (!encoder)
        encoder = Encoder::getDefault();
    int units, used = count;
    String result;
    int error = encoder->getUnicodeLength(bytes, count, units);
    const bool isMeasured = !error && units > 0;
    if (isMeasured) {
        result.adjust(units);
        error = encoder->toUnicode(bytes, used, result.edit(), units, false);
        result.adjust(units);
    }
    if (!isMeasured || error) {
        result.erase();
        used = count;
        error = encoder->decode(bytes, used, result);
    }
    *this = result;
    return error;
}

int String::decode(const unsigned* characters)
{
    size_t count = 0;
    while (characters && characters[count])
        ++count;
    return decode(reinterpret_cast<const char*>(characters), byteCount(count), Encoder::getUtf32());
}

// The result lies in the buffer of the LocalContext, which the next encode on that context fills
// anew. A caller who needs it longer must copy it.
int String::encode(const char*& out, int& bytes, const Encoder* encoder) const
{
    if (!encoder)
        encoder = Encoder::getDefault();
    LocalContext* const context = LocalContext::get();
    int error = 0;
    bytes = 0;
    if (isEmpty()) {
        context->mbcsAlloc(0);
    } else if (encoder->getMBCSLength(units(), length(), bytes); bytes > 0) {
        int count = length();
        char* const buffer = context->mbcsAlloc(bytes);
        error = encoder->toMBCS(units(), count, buffer, bytes, false);
        // Four zero bytes end the text even for an encoder with 4-byte characters, which
        // encodeUtf32 relies on. They are not counted in bytes.
        memset(buffer + bytes, 0, 4);
    } else {
        bytes = 0;
        // Without a known length the text goes through chunk piece by piece. toMBCS turns part
        // from the units left into the units taken: if it takes 2048 of 3000, the next round
        // starts at 2048 with 952 left. A round that takes nothing ends the loop, which would
        // otherwise run forever.
        for (int done = 0;;) {
            char chunk[CHUNK];
            int part = length() - done, produced = CHUNK;
            error = encoder->toMBCS(units() + done, part, chunk, produced, done > 0);
            memcpy(context->mbcsAppend(bytes, produced), chunk, produced);
            bytes += produced;
            done += part;
            if (error || !part || done >= length())
                break;
        }
    }
    context->encodedLength = bytes;
    out = context->buffer;
    return error;
}

const char* String::encode(const Encoder* encoder) const
{
    const char* out;
    int bytes;
    encode(out, bytes, encoder);
    return out;
}

const unsigned* String::encodeUtf32() const
{
    return reinterpret_cast<const unsigned*>(encode(Encoder::getUtf32()));
}

int String::getEncodedLength() { return LocalContext::get()->encodedLength; }

} // namespace QxCore
