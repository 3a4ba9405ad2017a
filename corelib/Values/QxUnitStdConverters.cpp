// The units that are always there: pixels, percent and lengths.
#include "Base/QxErrorCode.h"
#include "Base/QxInitTerm.h"
#include "Text/QxString.h"
#include "Values/QxUnitConverter.h"
#include "Values/QxUnitValue.h"

#include <algorithm>
#include <iterator>

namespace QxCore
{
namespace
{

// Null until QxUnitStdConverterSetup(true) makes them, and null again after
// QxUnitStdConverterSetup(false). StdUnitConverters::install dereferences all three, so it must
// run between the two calls.
UnitTypeInfo* pixels = nullptr;
UnitTypeInfo* percent = nullptr;
StdMeterConverter* lengths = nullptr;

struct Length {
    unsigned type;
    const char* singular;
    const char* plural;
    const char* abbreviation;
    // Multiplying by this gives metres, dividing by it leads back. 72 points are 72 *
    // 0.00035277777777777776 = 0.0254 metres, the same as 1 inch.
    double metres;
};

// A search takes the first row that fits, so types and names must not repeat. A unit added
// anywhere before the metre is installed without further code.
constexpr Length LENGTHS[] = {
    {UNIT_INCH, "inch", "inches", "in", 0.0254},
    {UNIT_FOOT, "foot", "feet", "ft", 0.3048},
    {UNIT_YARD, "yard", "yards", "yd", 0.9144},
    {UNIT_MILE, "mile", "miles", "mi", 1609.344},
    {UNIT_CENTIMETER, "centimeter", "centimeters", "cm", 0.01},
    {UNIT_MILLIMETER, "millimeter", "millimeters", "mm", 0.001},
    {UNIT_KILOMETER, "kilometer", "kilometers", "km", 1000},
    {UNIT_TRADITIONALPOINT, "traditional point", "traditional points", "tpt",
     0.00035145980351459805},
    {UNIT_POINT, "point", "points", "pt", 0.00035277777777777776},
    {UNIT_TRADITIONALPICA, "traditional pica", "traditional picas", "tpc", 0.004217517642175176},
    {UNIT_PICA, "pica", "picas", "pc", 0.004233333333333333},
    {UNIT_CICERO, "cicero", "ciceros", "ci", 0.00451104},
    {UNIT_METER, "meter", "meters", "m", 1}, // the base, last
};

// Answers a pointer into the constant table, which stays valid, or null when no row passes the
// test. Callers must check it before they read a factor or a name.
template<typename Test> const Length* findLength(Test test)
{
    const Length* const found = std::find_if(std::begin(LENGTHS), std::end(LENGTHS), test);
    return found == std::end(LENGTHS) ? nullptr : found;
}

const Length* findLength(unsigned type)
{
    return findLength([&](const Length& length) { return length.type == type; });
}

bool isNamed(const String& name, const char* singular, const char* plural, const char* abbreviation)
{
    // ucmp answers 0 for a match, hence the negations.
    return !name.ucmp(plural) || !name.ucmp(singular) || !name.ucmp(abbreviation);
}

// Without a point or zeros that say nothing.
void writeExpression(double value, const char* unit, String& text)
{
    text.print("%lf", value);
    // Infinity and NaN print without a point and are left as they are.
    if (text.find('.') >= 0) {
        int length = text.length();
        // The point stops this loop, so zeros in front of it stay: 12.500000 becomes 12.5, and
        // 100.000000 loses its decimals and then the bare point, which leaves 100.
        while (text[length - 1] == '0')
            --length;
        if (text[length - 1] == '.')
            --length;
        text.adjust(length);
    }
    text += ' ';
    text += unit;
}

int writeName(int form, const char* singular, const char* plural, const char* abbreviation,
              String& name)
{
    switch (form) {
    case UnitConverter::SINGULAR:
        name = singular;
        return 0;
    case UnitConverter::PLURAL:
        name = plural;
        return 0;
    case UnitConverter::ABBREVIATION:
        name = abbreviation;
        return 0;
    // An unknown form leaves name as it was.
    default:
        return ERR_GENERAL;
    }
}

} // namespace

// Pixels and percent have no fixed ratio to another unit, so this refuses every request.
// UnitValue::convert turns to a base unit when the table can't convert.
int UnitTypeInfo::convertValue(unsigned, double, unsigned, double&, Error*) const
{
    return ERR_CANNOTCONVERT;
}

int UnitTypeInfo::parse(const String& unitText, double value, double trailing, unsigned& foundType,
                        double& result) const
{
    // The name is tested before trailing, so a foreign unit gives ERR_CANNOTCONVERT in either
    // case. Both outputs are written only on success.
    if (!isNamed(unitText, singular, plural, abbreviation))
        return ERR_CANNOTCONVERT;
    if (trailing)
        return ERR_SYNTAX;
    foundType = type;
    result = value;
    return 0;
}

int UnitTypeInfo::getUnitExpr(unsigned asked, double value, String& text) const
{
    if (asked != type)
        return ERR_CANNOTCONVERT;
    writeExpression(value, abbreviation, text);
    return 0;
}

int UnitTypeInfo::getTypeID(const String& name, unsigned& found) const
{
    if (!isNamed(name, singular, plural, abbreviation))
        return ERR_CANNOTCONVERT;
    found = type;
    return 0;
}

int UnitTypeInfo::getTypeName(unsigned asked, int form, String& name) const
{
    return asked == type ? writeName(form, singular, plural, abbreviation, name)
                         : static_cast<int>(ERR_CANNOTCONVERT);
}

// Nothing to do, because QxUnitStdConverterSetup owns the converter and deletes it.
void StdMeterConverter::release() const {}

int StdMeterConverter::convertValue(unsigned from, double value, unsigned to, double& result,
                                    Error*) const
{
    // One side is taken to be the metre, as in the tuples that install makes; the row of the other
    // side gives the factor. 3 feet become 3 * 0.3048 = 0.9144 metres, and 0.9144 metres become
    // 0.9144 / 0.9144 = 1 yard.
    const Length* const length = findLength(from == UNIT_METER ? to : from);
    if (!length)
        return ERR_CANNOTCONVERT;
    result = from == UNIT_METER ? value / length->metres : value * length->metres;
    return 0;
}

int StdMeterConverter::parse(const String& unitText, double value, double trailing, unsigned& type,
                             double& result) const
{
    // This sets type before trailing is tested, so ERR_SYNTAX comes back with type already written
    // and result untouched.
    if (const int code = getTypeID(unitText, type))
        return code;
    if (trailing)
        return ERR_SYNTAX;
    result = value;
    return 0;
}

int StdMeterConverter::getUnitExpr(unsigned type, double value, String& text) const
{
    const Length* const length = findLength(type);
    if (!length)
        return ERR_CANNOTCONVERT;
    writeExpression(value, length->abbreviation, text);
    return 0;
}

int StdMeterConverter::getTypeID(const String& name, unsigned& type) const
{
    const Length* const length = findLength([&](const Length& row) {
        return isNamed(name, row.singular, row.plural, row.abbreviation);
    });
    if (!length)
        return ERR_CANNOTCONVERT;
    type = length->type;
    return 0;
}

int StdMeterConverter::getTypeName(unsigned type, int form, String& name) const
{
    const Length* const length = findLength(type);
    return length ? writeName(form, length->singular, length->plural, length->abbreviation, name)
                  : static_cast<int>(ERR_CANNOTCONVERT);
}

int StdUnitConverters::install()
{
    constexpr ConversionTuple PIXELS = {UNIT_PIXEL, UNIT_PIXEL, false};
    constexpr ConversionTuple PERCENT = {UNIT_PERCENT, UNIT_PERCENT, false};
    const ConversionTuple* tuple = &PIXELS;
    // A code other than 0 ends the installation; install itself takes back nothing that it added
    // before.
    if (const int code = UnitConverterTable::add(&tuple, 1, *pixels))
        return code;
    tuple = &PERCENT;
    if (const int code = UnitConverterTable::add(&tuple, 1, *percent))
        return code;
    // 13 rows less the metre make 12 tuples. The loop takes the first 12 rows, which is why the
    // metre must stay last.
    constexpr int COUNT = std::size(LENGTHS) - 1; // all but the base
    ConversionTuple toMetres[COUNT];
    const ConversionTuple* tuples[COUNT];
    for (int i = 0; i < COUNT; ++i) {
        toMetres[i] = {LENGTHS[i].type, UNIT_METER, true};
        tuples[i] = &toMetres[i];
    }
    return UnitConverterTable::add(tuples, COUNT, *lengths);
}

} // namespace QxCore

void QxUnitStdConverterSetup(bool start)
{
    using namespace QxCore;
    if (start) {
        pixels = new UnitTypeInfo(UNIT_PIXEL, "pixel", "pixels", "px");
        percent = new UnitTypeInfo(UNIT_PERCENT, "percent", "percent", "%");
        lengths = new StdMeterConverter;
    } else {
        // delete accepts null, and the pointers are cleared afterwards, so a stop without a start
        // or a second stop changes nothing.
        delete pixels;
        delete percent;
        delete lengths;
        pixels = percent = nullptr;
        lengths = nullptr;
    }
}
