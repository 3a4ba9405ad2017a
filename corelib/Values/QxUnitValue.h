// A number with a unit of measurement, such as 12 pt or 50 %. Pixels, percent and numbers without a
// unit convert through a base: the value's own, or else the thread's.
#pragma once

#include "Base/QxHeap.h"
#include "Live/QxLiveTypes.h"

namespace QxCore
{

class String;

// Types are four characters; old ones begin with 0x81 and end with 0x8C.
enum UnitType : unsigned {
    UNIT_NONE = fourChars("NoTp"),
    UNIT_ANY = fourChars("****"),
    UNIT_PIXEL = 0x8150588C,
    UNIT_PERCENT = 0x81504E8C,
    UNIT_INCH = fourChars("inch"),
    UNIT_FOOT = fourChars("feet"),
    UNIT_YARD = fourChars("yard"),
    UNIT_MILE = fourChars("mile"),
    UNIT_CENTIMETER = fourChars("cmtr"),
    UNIT_MILLIMETER = 0x814D4D8C,
    UNIT_METER = fourChars("metr"),
    UNIT_KILOMETER = fourChars("kmtr"),
    UNIT_TRADITIONALPOINT = 0x8150548C,
    UNIT_POINT = 0x8150538C,
    UNIT_TRADITIONALPICA = 0x8150438C,
    UNIT_PICA = 0x8153508C,
    UNIT_CICERO = 0x8143528C,
};

class UnitValue : public Heap
{
public:
    UnitValue() = default;
    explicit UnitValue(unsigned type) : type(type) {}
    UnitValue(unsigned type, double value) : value(value), type(type) {}
    explicit UnitValue(const String& text); // empty when the text can't be read
    UnitValue& operator=(const String& text);

    // The thread's base unit: 1/72 inch until somebody sets another.
    static void getBaseUnit(UnitValue& result);
    static void setBaseUnit(const UnitValue& base);

    bool convert(unsigned to, UnitValue& result) const;
    bool convert(unsigned to);
    int convertToBase(UnitValue& result) const; // such as the metre for all lengths
    int convertToBase();

    int cmp(const UnitValue& other) const; // -1, 0, 1 or NOT_COMPARABLE
    bool operator==(const UnitValue& other) const;
    bool operator<(const UnitValue& other) const; // by type, then by number
    void toString(String& text) const;

    double value = 0;
    double baseFactor = 0; // the size of one base unit of this value's own base
    unsigned type = UNIT_NONE;
    unsigned baseType = UNIT_NONE; // none: the thread's base applies
};

} // namespace QxCore
