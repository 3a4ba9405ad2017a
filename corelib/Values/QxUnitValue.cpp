/*
 * Converts and compares numbers with units by asking UnitConverterTable first and, where that
 * fails, by going through a base unit. The base is the value's own or else the one in the thread's
 * LocalContext, so results can change with setBaseUnit. The table's conversions answer 0 for
 * success, while UnitValue::convert answers true. Comparing values of different types brings both
 * to their base first.
 */
#include "Values/QxUnitValue.h"

#include "Base/QxLocalContext.h"
#include "Values/QxUnitConverter.h"
#include "Values/QxVariant.h"

#include <algorithm>
#include <cmath>

namespace QxCore
{
namespace
{

int order(double a, double b)
{
    // With NaN both comparisons are false and the difference would be 0, as if equal, so it is
    // caught first. 2 against 3 gives 0 - 1 = -1.
    return std::isnan(a) || std::isnan(b) ? NOT_COMPARABLE : (a > b) - (a < b);
}

// One base unit: of the value itself, or else of the thread.
UnitValue baseOf(const UnitValue& value)
{
    if (value.baseType != UNIT_NONE)
        return UnitValue(value.baseType, value.baseFactor);
    UnitValue base;
    UnitValue::getBaseUnit(base);
    return base;
}

} // namespace

UnitValue::UnitValue(const String& text) { UnitConverterTable::parse(text, *this); }

UnitValue& UnitValue::operator=(const String& text)
{
    // A failed parse also drops the old number and base.
    if (UnitConverterTable::parse(text, *this))
        *this = UnitValue();
    return *this;
}

void UnitValue::getBaseUnit(UnitValue& result)
{
    const LocalContext* const context = LocalContext::get();
    result.type = static_cast<unsigned>(context->baseUnit);
    result.value = context->baseFactor;
}

void UnitValue::setBaseUnit(const UnitValue& base)
{
    LocalContext* const context = LocalContext::get();
    context->baseUnit = static_cast<int>(base.type);
    context->baseFactor = base.value;
}

bool UnitValue::convert(unsigned to, UnitValue& result) const
{
    double number;
    if (UnitConverterTable::convert(*this, to, number, nullptr)) {
        // With a base of 1/72 inch, 36 pixels are 36 / 72 = 0.5 inch, which then converts to the
        // target. The other way, 0.5 inch is divided by 1/72 and gives 36 pixels.
        const UnitValue base = baseOf(*this);
        const UnitValue inBase(base.type, base.value * value);
        unsigned ignored;
        if (UnitConverterTable::convert(inBase, to, number, nullptr)) {
            if (!UnitConverterTable::findBase(to, ignored) ||
                UnitConverterTable::convert(*this, base.type, number, nullptr))
                return false;
            number /= base.value;
        }
    }
    // Percent counts hundredths of one base unit. Both tests must come before result is written,
    // because result may be this very value.
    if (type != to && type == UNIT_PERCENT)
        number /= 100;
    if (type != to && to == UNIT_PERCENT)
        number *= 100;
    result.type = to;
    result.value = number;
    return true;
}

bool UnitValue::convert(unsigned to) { return convert(to, *this); }

int UnitValue::convertToBase(UnitValue& result) const
{
    if (!UnitConverterTable::convertToBase(*this, result, nullptr))
        return 0;
    const UnitValue base = baseOf(*this);
    const double number = base.value * value;
    return UnitConverterTable::convertToBase(
        UnitValue(base.type, type == UNIT_PERCENT ? number / 100 : number), result, nullptr);
}

int UnitValue::convertToBase() { return convertToBase(*this); }

int UnitValue::cmp(const UnitValue& other) const
{
    if (type == other.type)
        return order(value, other.value);
    UnitValue a, b;
    if (convertToBase(a) || other.convertToBase(b) || a.type != b.type)
        return NOT_COMPARABLE;
    // What the conversions rounded is no difference: 1 inch is 2.54 cm.
    const double rounding = 1e-14 * std::max(std::abs(a.value), std::abs(b.value));
    // For two zeros the tolerance is 0 and this test fails, but order still answers 0.
    return std::abs(a.value - b.value) < rounding ? 0 : order(a.value, b.value);
}

bool UnitValue::operator==(const UnitValue& other) const
{
    return type == other.type ? value == other.value : !cmp(other);
}

bool UnitValue::operator<(const UnitValue& other) const
{
    return type == other.type ? value < other.value : type < other.type;
}

void UnitValue::toString(String& text) const
{
    if (!UnitConverterTable::getUnitExpr(*this, text))
        text.print("UnitValue %f", value);
}

} // namespace QxCore
