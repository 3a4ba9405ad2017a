// Conversions between bytes and the UTF-16 units of String. Encoders are found by name; names that
// none of the built-in ones has go to the platform's converter. No encoder keeps state between
// calls, and all of them live until the library stops.
#pragma once

#include "Text/QxString.h"

#include <climits>

namespace QxCore
{

class Encoder : public Root
{
public:
    // All names, with commas between them.
    virtual void getEncodings(String& names) const = 0;

    // An encoder that this one offers for a name; usually none.
    virtual const Encoder* find(const String& name) const;

    // The length of the result, or -1 when it isn't known. The answers are 0 or a code.
    virtual int getUnicodeLength(const char* bytes, int count, int& units) const;
    virtual int getMBCSLength(const unsigned short* units, int count, int& bytes) const;

    // Appends all that the bytes hold, or so many units. What can't be converted reads as U+FFFD
    // and costs nothing of the text behind it. count goes out as what was consumed; the answer is 0
    // or the last code.
    int decode(const char* bytes, int& count, String& out, int most = INT_MAX) const;

    // count comes in as the input's length and outCount as the room for the output; both go out as
    // what was consumed and produced. The answer is 0 or a code: 37 for what can't be converted, 38
    // for a character that is cut off at the end. Some encoders put a replacement in its place and
    // go on, some stop behind the replacement, and some before what they refuse.
    virtual int toUnicode(const char* bytes, int& count, unsigned short* out, int& outCount,
                          bool continued) const;
    virtual int toMBCS(const unsigned short* units, int& count, char* out, int& outCount,
                       bool continued) const;

    static const Encoder* getAscii();
    static const Encoder* getBinary();
    static const Encoder* getUtf8();
    static const Encoder* getUtf32();   // of the host: 4-byte characters in the machine's order
    static const Encoder* getSystem();  // from LANG
    static const Encoder* getDefault(); // of the calling thread
    static void setDefault(const Encoder& encoder);

    // The library owns what is added, and a new encoder takes over the names of older ones. Names
    // ignore case, '_' counts as '-', and "X-" in front doesn't count.
    static void add(const Encoder& encoder);
    static bool addAlias(const Encoder& encoder, const char* alias); // without owning it
    static bool addAlias(const char* name, const char* alias);
    static const Encoder* get(const unsigned short* name); // null when nobody knows it
    static const Encoder* get(const char* name);

    int unitWidth = 1; // bytes; 0: varies, -1: not known
};

} // namespace QxCore
