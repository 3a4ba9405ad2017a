// What the engine computes with: a tag and 8 bytes, plain data that travels in registers. Numbers
// are 32-bit integers or doubles, a text is its String's one pointer. Handlers, live objects and
// hosts see Variants instead; toVariant and fromVariant convert.
//
// A Value doesn't count its references. Whoever receives one from a function owns it and ends it
// with drop, or gives it on; parameters stay the caller's unless a comment says "takes over". Owned
// is the holder for temporaries.
#pragma once

#include "Live/QxStubObject.h"
#include "Text/QxString.h"

#include <cmath>
#include <cstdint>
#include <new>
#include <utility>

namespace QxCore
{
class Variant;
}

namespace QxScript
{

class Object;
struct ValueBox;

struct Value {
    // As wide as the rest: a processor waits when it reads back more than was written.
    enum Tag : uint64_t {
        INTEGER, // never -0
        NUMBER,
        BOOLEAN,
        UNDEFINED,
        NUL,
        HOLE, // no value at all: a missing element, or a quick handler that leaves the call to
              // others
        TEXT, // these and those below hold a reference
        OBJECT,
        BOXED, // what only the core library knows: a description of an object, a file, a unit value
    };

    Value() : integer(0), tag(UNDEFINED) {}
    Value(Tag tag, int64_t integer) : integer(integer), tag(tag) {}
    Value(Tag tag, void* pointer) : pointer(pointer), tag(tag) {}
    Value(bool value) : integer(value), tag(BOOLEAN) {}
    Value(int value) : integer(value), tag(INTEGER) {}
    Value(double value) : number(value), tag(NUMBER) {}
    Value(const QxCore::String& value) : tag(TEXT) { new (&pointer) QxCore::String(value); }
    Value(const char*) = delete; // would be taken for a bool
    static Value null() { return Value(NUL, int64_t(0)); }
    static Value hole() { return Value(HOLE, int64_t(0)); }
    static Value object(Object* object); // takes over a reference
    static Value share(Object* object);  // adds one

    // A whole number becomes an INTEGER.
    static Value compact(double value)
    {
        const int whole =
            value > -2147483649.0 && value < 2147483648.0 ? static_cast<int>(value) : 0;
        return whole == value && (whole || !std::signbit(value)) ? Value(whole) : Value(value);
    }

    bool isNumeric() const { return tag <= NUMBER; }
    bool isNothing() const { return tag == UNDEFINED || tag == NUL; }
    bool isCounted() const { return tag >= TEXT; }
    int asInteger() const { return static_cast<int>(integer); }
    double asNumber() const { return tag == INTEGER ? static_cast<int>(integer) : number; }
    const QxCore::String& asText() const
    {
        return *reinterpret_cast<const QxCore::String*>(&pointer);
    }
    Object* asObject() const; // of an OBJECT
    Object* getObject() const { return tag == OBJECT ? asObject() : nullptr; }

    union {
        double number;
        int64_t integer;
        void* pointer;
    };
    Tag tag;
};

static_assert(sizeof(QxCore::String) == sizeof(void*), "a text lies in a Value as one pointer");

// A Value from memory that may have been written just before. The processor waits when the two
// parts are read as one.
inline Value loaded(const Value& place) { return Value(place.tag, place.integer); }

// --- References

Value keepOther(Value value); // texts and boxes
void dropOther(Value value);

// The same value with a reference more.
inline Value keep(Value value)
{
    if (!value.isCounted())
        return value;
    if (value.tag != Value::OBJECT)
        return keepOther(value);
    ++static_cast<QxCore::StubObject*>(value.pointer)->refCount;
    return value;
}

inline void drop(Value value)
{
    if (!value.isCounted())
        return;
    if (value.tag != Value::OBJECT) {
        dropOther(value);
        return;
    }
    auto* const object = static_cast<QxCore::StubObject*>(value.pointer);
    if (--object->refCount == 0)
        object->finalize();
}

// Takes over value. It is in place before the old one ends, which may run scripts.
inline void assign(Value& place, Value value)
{
    const Value old = place;
    place = value;
    drop(old);
}

class Owned
{
public:
    Owned() = default;
    explicit Owned(Value value) : value(value) {}
    Owned(const Owned&) = delete;
    Owned& operator=(const Owned&) = delete;
    ~Owned() { drop(value); }

    void operator=(Value other) { assign(value, other); } // takes over other
    Value give() { return std::exchange(value, Value()); }
    operator Value() const { return value; }
    const Value* operator->() const { return &value; }

    Value value;
};

// --- Conversions. Those of objects run scripts, which may fail: then the engine has an error, and
// the answer is undefined or NaN.

void toVariant(Value value, QxCore::Variant& out);
Value fromVariant(const QxCore::Variant& value);

Value primitiveOf(Value value, bool preferText); // of an object; others as they are
double numberOf(Value value);
int integerOf(Value value); // 32 bits, by the rules of scripts
Value textOf(Value value);  // a TEXT
bool truthOf(Value value);

// The text of left, which it takes over, with that of right behind it. Nothing is copied when
// nobody else has left.
Value appended(Value left, Value right);

// The same for a TEXT that stays where it is. When memory ends, it keeps what it had.
void extend(Value& text, Value right);

Value textOfUnit(unsigned short unit);

// The class of a primitive's wrapper object; 0 for others.
int classOfPrimitive(Value value);

// The number, boolean or text that a value of this class is or, as a wrapper object, holds. A hole
// for others.
Value unwrapped(Value value, int classID);

} // namespace QxScript
