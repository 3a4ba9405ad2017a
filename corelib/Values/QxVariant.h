// The one value type of scripts, live objects and everything between them: a tag and what it calls
// for. Copying copies scalars and texts, adds a reference to objects, and makes a private copy of
// the rest. Values convert between kinds by fixed rules, which scripts see digit by digit.
#pragma once

#include "Base/QxRefcountable.h"
#include "Base/QxRoot.h"

namespace QxCore
{

class Array;
class Encoder;
class Error;
class FileSpec;
class LiveCollection;
class LiveObject;
class RegExp;
class ScriptEngine;
class String;
class StubObject;
class UnitValue;
struct Point;
struct Rect;
template<class T> class THashTable;

enum VariantType : int {
    TYPE_UNDEFINED = 0,
    TYPE_NULL = 1,
    TYPE_BOOL = 2,
    TYPE_NUMBER = 3,
    TYPE_STRING = 4,
    TYPE_OBJECT = 5, // a script object, or only its id, class name and data
    TYPE_LIVEOBJECT = 6,
    TYPE_POINT = 7,
    TYPE_RECT = 8,
    TYPE_ARRAY = 9,
    TYPE_FILESPEC = 10,
    TYPE_REGEXP = 11,
    TYPE_UNITVALUE = 12,
    TYPE_ANY = 126, // only in requests
};

enum VariantAttribute : unsigned short {
    ATTR_NUMCLASS = 0x7F,  // NumClass and the next two
    ATTR_INT = 0x02,       // a 32-bit integer
    ATTR_UNSIGNED = 0x04,  // an unsigned one
    ATTR_COMPUTED = 0x80,  // the class is known
    ATTR_TEXT = 0x100,     // the text is that of the number
    ATTR_HELD = 0x200,     // a script property holds the value; survives every change
    ATTR_LASTING = 0xFE00, // what survives a change
};

// compare answers this for values without an order.
constexpr int NOT_COMPARABLE = 0x7FFFFFFF;

class Variant : public Heap
{
public:
    Variant() = default;
    Variant(bool value);
    Variant(int value);
    Variant(double value);
    Variant(const String& value);
    Variant(const char* value);
    Variant(const char* value, const Encoder* encoder);
    Variant(const unsigned short* value);
    Variant(LiveObject& object, int n);
    Variant(LiveObject* object, int n);                         // null gives null
    Variant(int id, const String& className, Root* objectData); // describes a script object
    Variant(const Point& value);
    Variant(const Rect& value);
    Variant(const FileSpec& value);
    Variant(const RegExp& value);
    Variant(const Array& value);
    Variant(const UnitValue& value);
    Variant(const Variant& other);
    Variant(const Variant* other); // null gives undefined
    Variant(const void*) = delete; // would be taken for a bool
    ~Variant();

    Variant& operator=(const Variant& other);
    void doErase(); // undefined

    void setNull();
    void setBool(bool value);
    void setInteger(int value);
    void setInteger(unsigned value);
    void setDouble(double value);
    void setNaN();
    void setPosInfinity();
    void setNegInfinity();
    void setMinus0();
    void setString(const String& value);
    void setString(const char* value);
    void setString(const char* value, const Encoder* encoder);
    void setString(const unsigned short* value);
    void setPoint(const Point& value);
    void setRect(const Rect& value);
    void setFileSpec(const FileSpec& value);
    void setRegExp(const RegExp& value);
    void setArray(const Array& value);
    void setUnitValue(const UnitValue& value);
    void setObject(int id, const String& className, Root* objectData);
    void setStubObject(StubObject* object); // null gives null
    void setLiveObject(LiveObject& object, int n);
    void setLiveObject(LiveObject* object, int n);
    void setObjectID(int id);
    void setObjectData(Root* objectData);

    VariantType tag() const { return type; }
    double number() const { return payload.number; } // of a TYPE_NUMBER
    VariantType getDataType() const;                 // what an object stands for

    bool getBool() const;
    double doGetDouble() const;
    int getInteger() const;                 // by the rules of scripts
    int getInteger(int min, int max) const; // clamped
    bool doIsNaN() const;
    bool doIsFinite() const;
    bool doIsMinus0() const;
    void doSetNumAttrs() const;
    void setNumAttrs() const;

    // The value's text. The first form keeps it in the value, until that changes or ends, and a
    // script object answers its class name; the others have it answer what it converts to.
    const String& doToString(int radix) const;
    void toString(String& out) const;
    String toString() const;
    const String& getString(int mode, int digits) const; // 0 default, 1 fixed, 2 with exponent

    // What the value holds, or null. No reference is added.
    Point* getPoint() const;
    Rect* getRect() const;
    FileSpec* getFileSpec() const;
    RegExp* getRegExp() const;
    Array* getArray() const;
    bool getArray(Array& out) const;
    UnitValue* getUnitValue() const;
    LiveObject* getLiveObject() const;
    LiveCollection* getLiveCollection() const;
    StubObject* getStubObject() const { return stub; }
    bool getAsLiveObject(InterfacePtr<LiveObject>& out) const; // makes one where there is none
    bool getAsLiveCollection(InterfacePtr<LiveCollection>& out) const;
    int getObjectID() const;
    Root* getObjectData() const;
    bool hasUnassignedObjectData() const;
    ScriptEngine* getVarnelEngine() const;
    void addJSRef() const;

    void convert(VariantType to);
    bool operator==(const Variant& other) const; // never across kinds
    int compare(const Variant& other) const;     // negative, 0, positive, or not comparable
    int validate(VariantType expected) const;    // these answer 0 or a code
    int validate(double min, double max) const;
    int validate(int min, int max) const;
    int validate(unsigned min, unsigned max) const;
    int getObjectProperties(THashTable<Variant>& out, int mask, Error* error) const;
    int setObjectProperties(const THashTable<Variant>& in, Error* error);

    // Numbers in texts. Flags: 0 the number must end the text, 1 blanks may follow, 2 anything;
    // with SCAN_NOOCTAL and SCAN_NOHEX its prefixes don't count. rest receives what follows.
    enum ScanFlag {
        SCAN_WHOLE = 0,
        SCAN_BLANK = 1,
        SCAN_ANY = 2,
        SCAN_NOOCTAL = 0x100,
        SCAN_NOHEX = 0x200,
    };
    static double scanInteger(const String& text, int radix, int flags, String* rest);
    static double scanDouble(const String& text, int flags, String* rest);

    mutable unsigned short attributes = 0;

private:
    union Payload {
        double number;
        bool boolean;
        Root* data;         // not owned
        LiveObject* object; // one reference
        Point* point;       // these are owned
        Rect* rect;
        Array* array;
        FileSpec* fileSpec;
        RegExp* regExp;
        UnitValue* unitValue;
    };

    // What a value holds besides its text; it is given back when another takes its place.
    void give(VariantType to, Payload what, StubObject* newObject = nullptr, int numberClass = 0);
    void begin(VariantType to) { give(to, {0}); }
    template<typename Value> void hold(VariantType to, Value* Payload::*place, const Value& value);
    void setClassified(double value, int numClass);
    String& editText() const;

    StubObject* stub = nullptr;     // of a TYPE_OBJECT that holds one, with a reference
    mutable String* text = nullptr; // owned; null until it is needed
    Payload payload = {0};
    int objectID = 0;
    VariantType type = TYPE_UNDEFINED;
};

// The texts of numbers, as Variant writes them.
void printInt(String& out, int value);
void printInt(String& out, double value, int radix); // only the integer part
void printDouble(String& out, double value, int radix, int digits, int mode);

} // namespace QxCore
