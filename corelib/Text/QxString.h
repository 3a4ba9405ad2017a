// The text type of scripts and of the runtime: UTF-16 units in a block that copies share until one
// of them changes. Characters outside the first plane take two units, and no operation here treats
// them specially. A text may hold units of value 0; operations that take a pointer stop at the
// first one. The longest text has about 2^30 units; a longer one throws bad_alloc.
//
// Plain char texts are widened byte by byte, unless an encoder is given.
#pragma once

#include "Base/QxAtomic.h"
#include "Base/QxRoot.h"

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace QxCore
{

class Array;
class Encoder;

class String : public Heap
{
public:
    enum CRLFEncoding : int {
        LF_SYSTEM = 0,
        LF_CRLF = 1,
        LF_CR = 2,
        LF_LF = 3,
    };

    String() : String(&empty) {}
    String(const String& other) : String(other.block)
    {
        if (block->noShare)
            unique();
    }
    String(String&& other) noexcept : String() { swap(other); }
    String(const char* bytes);
    String(const char* bytes, const Encoder* encoder);   // null: the thread's default
    String(const unsigned short* units, int count = -1); // below 0: up to the 0
    String(const unsigned* characters, int count = -1);  // 4-byte characters, as the host has them
    ~String() { release(); }

    static const String& emptyString();

    String& operator=(const String& other)
    {
        if (block != other.block)
            String(other).swap(*this);
        return *this;
    }
    String& operator=(String&& other) noexcept
    {
        swap(other);
        return *this;
    }
    String& operator=(char byte); // 0 empties it
    String& operator=(unsigned short unit);
    String& operator=(const char* bytes);
    String& operator=(const unsigned short* units);
    String& operator=(const unsigned* characters);

    int length() const { return block->length; }
    bool isEmpty() const { return !block->length; }
    const unsigned short* units() const { return block->units; } // ends with a 0
    unsigned short operator[](int index) const { return block->units[index]; }

    // --- The block
    void adjust(int length); // keeps what fits; new units are 0
    void unique();           // a block of its own
    void makeUnique();       // and of every later copy as well
    unsigned short* edit();  // private units to write to
    void clear();            // keeps the allocation
    void erase();
    void erase(int start, int count); // count below 0: to the end
    void setup(unsigned short unit, int count);
    void set(int index, unsigned short unit);
    void add(const unsigned short* units, int count);

    // --- Comparison. Results are differences of units, else 1 or -1 for the longer text. The forms
    // with u map to upper case, those with n look at so many units at the most.
    bool operator==(const String& other) const;
    int cmp(const char* other) const;
    int cmp(const unsigned short* other) const;
    int cmp(const String& other) const;
    int ucmp(const char* other) const;
    int ucmp(const unsigned short* other) const;
    int ucmp(const String& other) const;
    int ncmp(const char* other, int count) const;
    int ncmp(const unsigned short* other, int count) const;
    int ncmp(const String& other, int count) const;
    int nucmp(const char* other, int count) const;
    int nucmp(const unsigned short* other, int count) const;
    int nucmp(const String& other, int count) const;

    // --- Search, from start on or back from it. -1 when not found.
    int find(unsigned short unit, int start = 0, bool backward = false) const;
    int find(const String& pattern, int start = 0, bool backward = false) const;
    int find(const unsigned short* pattern, int start = 0, bool backward = false) const;
    int find(const char* pattern, int start = 0, bool backward = false) const;
    int findAny(const String& set, int start) const; // an empty set is found at start
    int findAny(const unsigned short* set, int start) const;
    int findAny(const char* set, int start) const;

    // --- Editing. Places beyond the end mean the end.
    void insert(const String& text, int position);
    void insert(unsigned short unit, int position);
    void insert(const unsigned short* text, int position);
    void insert(const char* text, int position);
    int replace(const String& pattern, const String& replacement, int start); // its place, or -1
    int replace(unsigned short a, unsigned short b, int start);
    int replaceAll(const String& pattern, const String& replacement, int start); // how many
    int replaceAll(unsigned short a, unsigned short b, int start);
    String substr(int start, int count = -1) const; // count below 0: to the end

    // Takes the text before the separator, and the separator, off the front; answers that text
    // without blanks around it. Without a separator in the text that is all of it.
    String split(char separator);
    String split(unsigned short separator);
    String split(const String& separator);
    String split(const unsigned short* separator) { return split(String(separator)); }
    String split(const char* separator) { return split(String(separator)); }

    bool toLower(); // these answer whether anything changed
    bool toUpper();
    bool toMixed(); // words begin with a capital
    void strip();   // blanks and control characters at both ends

    String& operator+=(char byte);
    String& operator+=(unsigned short unit);
    String& operator+=(const char* bytes);
    String& operator+=(const unsigned short* units);
    String& operator+=(const String& other);
    template<typename Text> String operator+(const Text& text) const
    {
        String sum(*this);
        sum += text;
        return sum;
    }

    // --- Bytes. The answers are 0 or a code of the error table; what was converted stays. An
    // encoded text is valid until the thread encodes another one, and ends with four zeros.
    int decode(const char* bytes, int count, const Encoder* encoder);
    int decode(const unsigned* characters);
    int encode(const char*& out, int& bytes, const Encoder* encoder) const;
    const char* encode(const Encoder* encoder) const;
    const unsigned* encodeUtf32() const; // 4-byte characters, for the host
    static int getEncodedLength();       // bytes of the text that this thread encoded last

    // --- Formatting, with rules of its own: integers need l for more than 16 bits (but not d), %s
    // takes bytes and %ls units, numbers are written with a point and at most 14 decimals, and
    // widths may be *.
    String& print(const char* format, ...);
    String& print(const unsigned short* format, ...);
    String& vprint(const char* format, va_list args);
    String& vprint(const unsigned short* format, va_list args);

    // --- Notations
    int convertLF(CRLFEncoding kind); // the number of line ends
    bool encodeURI(const unsigned short* keep);
    bool encodeURI(const char* keep) { return encodeURI(String(keep).units()); }
    bool decodeURI();                  // false, and unchanged, for a damaged one
    String escape(bool unicode) const; // as a quoted literal
    bool parse(String& out);           // reads a literal off the front
    void localize(const Array* args);

private:
    // The static block of all empty texts has a count that never reaches 0.
    struct Block {
        int length;
        int capacity; // units without the 0 at the end
        int count;
        bool noShare;
        unsigned short units[1];
    };

    static Block empty;

    explicit String(Block* shared) : block(shared) { addShare(block->count); }
    static Block* allocate(int64_t length);
    static void free(Block* block);
    void release()
    {
        if (!dropShare(block->count))
            free(block);
    }
    void swap(String& other) noexcept { std::swap(block, other.block); }
    unsigned short* resize(int64_t length);
    void reallocate(int64_t length);
    bool overlaps(const unsigned short* text) const;

    Block* block;
};

} // namespace QxCore
