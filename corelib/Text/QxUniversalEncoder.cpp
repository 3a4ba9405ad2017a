/*
 * Wraps a pair of iconv converters, one for each direction, as an encoder. The factory opens both
 * and hands them to the object, which closes them at its end. Both conversions go through one
 * helper that works in bytes, while the callers count 16-bit units on one side, so each method
 * scales the counts before and after. Converters remember their state between calls, so the pieces
 * of a text must come in order, with the first not marked as continued.
 */
#include "Text/QxUniversalEncoder.h"

#include "Base/QxErrorCode.h"
#include "Base/QxLock.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <string>

namespace QxCore
{

namespace
{

// With its order in the name, the converter neither writes nor expects a byte-order mark.
constexpr const char* UNITS = std::endian::native == std::endian::little ? "UTF-16LE" : "UTF-16BE";

const iconv_t NONE = reinterpret_cast<iconv_t>(-1);

// Room that is kept for what a converter writes behind its last character.
constexpr size_t ENDING = 8;

int convert(iconv_t converter, const char* in, size_t& inLeft, char* out, size_t& outLeft,
            bool continued)
{
    // The methods are const but change the converter's state, so the lock covers the whole
    // sequence of calls.
    const Locked locked(LOCK_ICONV);
    // Drops whatever state an earlier text left behind.
    if (!continued)
        iconv(converter, nullptr, nullptr, nullptr, nullptr);
    char* from = const_cast<char*>(in);
    // Of 100 free bytes iconv sees 92, and the last 8 stay for the ending. With 32 or fewer, all
    // are offered.
    const size_t kept = outLeft > 4 * ENDING ? ENDING : 0;
    outLeft -= kept;
    const size_t result = iconv(converter, &from, &inLeft, &out, &outLeft);
    // Saved at once, before another call can change it.
    const int error = errno;
    outLeft += kept;
    // A full output is no error. The ending isn't written on this way out, so a continued call
    // finds the state intact.
    if (result == static_cast<size_t>(-1))
        return error == E2BIG ? 0 : error == EINVAL ? ERR_PARTIALCHARACTER : ERR_CONVERSION;
    // All is read: what the converter still holds, such as the way back to its first state, belongs
    // to the result.
    iconv(converter, nullptr, nullptr, &out, &outLeft);
    return 0;
}

} // namespace

const Encoder* UniversalEncoder::create(const String& name)
{
    if (name.isEmpty() || name.find(',') >= 0) // commas separate names
        return nullptr;
    const Locked locked(LOCK_ICONV);
    std::string plain;
    for (int i = 0; i < name.length(); ++i)
        plain += name[i] < 0x80 ? static_cast<char>(name[i]) : '?';
    for (const std::string& tried : {plain, "X-" + plain}) {
        // The target comes first in iconv_open, so the two calls differ in the order of names.
        const iconv_t toUnits = iconv_open(UNITS, tried.c_str());
        const iconv_t toBytes = iconv_open(tried.c_str(), UNITS);
        if (toUnits != NONE && toBytes != NONE)
            return new UniversalEncoder(name, toUnits, toBytes);
        // If just one direction opened, it is closed before the next name is tried.
        if (toUnits != NONE)
            iconv_close(toUnits);
        if (toBytes != NONE)
            iconv_close(toBytes);
    }
    return nullptr;
}

UniversalEncoder::UniversalEncoder(const String& name, iconv_t toUnits, iconv_t toBytes)
    : name(name), toUnits(toUnits), toBytes(toBytes)
{
    unitWidth = -1;
}

UniversalEncoder::~UniversalEncoder()
{
    const Locked locked(LOCK_ICONV);
    iconv_close(toUnits);
    iconv_close(toBytes);
}

void UniversalEncoder::getEncodings(String& names) const { names = name; }

int UniversalEncoder::toUnicode(const char* bytes, int& count, unsigned short* out, int& outCount,
                                bool continued) const
{
    size_t inLeft = count, outLeft = size_t(outCount) * 2;
    const int error =
        convert(toUnits, bytes, inLeft, reinterpret_cast<char*>(out), outLeft, continued);
    count -= static_cast<int>(inLeft);
    // Rounded up, so that a unit with only one byte written isn't counted. With room for 10 units
    // and 14 bytes left, 3 were produced.
    outCount -= static_cast<int>((outLeft + 1) / 2);
    return error;
}

int UniversalEncoder::toMBCS(const unsigned short* units, int& count, char* out, int& outCount,
                             bool continued) const
{
    size_t inLeft = size_t(count) * 2, outLeft = outCount;
    const int error =
        convert(toBytes, reinterpret_cast<const char*>(units), inLeft, out, outLeft, continued);
    // Unread bytes go back to units: of 10 units with 4 bytes left, 8 were consumed.
    count -= static_cast<int>(inLeft / 2);
    outCount -= static_cast<int>(outLeft);
    return error;
}

} // namespace QxCore
