#include "scripting/classes/Number.h"

#include "common/Saturate.h"
#include "scripting/Engine.h"
#include "scripting/Object.h"

#include <cmath>
#include <limits>

using namespace QxCore;

namespace QxScript
{

namespace
{

constexpr int MOSTDIGITS = 100;

enum NumberForm { FORM_FIXED = 1, FORM_EXPONENT = 2 }; // of Variant::getString

// --- Number

void makeNumber(Arguments& a)
{
    if (a.code == CODE_CTOR) {
        a.object()->getValue().setDouble(a.count() ? a.arg(0).doGetDouble() : 0);
        return;
    }
    if (!a.count()) {
        a.result->setInteger(0);
        return;
    }
    const Variant& value = a.arg(0);
    if (value.tag() == TYPE_NUMBER) { // its text has fewer digits
        *a.result = value;
        return;
    }
    // Whole numbers may have words behind them: "12 apples" is 12.
    const double whole = Variant::scanInteger(value.toString(), 10, 1, nullptr);
    a.result->setDouble(std::isnan(whole) ? value.doGetDouble() : whole);
}

void writeNumber(Arguments& a)
{
    const int radix = a.arg(0).getInteger();
    a.result->setString(a.object()->getValue().doToString(radix ? radix : 10));
}

Value quickWrite(RealEngine&, Value self, const Value* args, int count)
{
    const Owned number(unwrapped(self, CLASS_NUMBER));
    if (!number->isNumeric() || (count && args->tag != Value::INTEGER))
        return Value::hole();
    const int radix = count ? args->asInteger() : 0;
    return radix ? Value(Variant(number->asNumber()).doToString(radix)) : textOf(number);
}

// Whether the number of digits that a script asks for is in range; else the engine has an error.
bool checkDigits(Arguments& a, int least)
{
    const int digits = a.arg(0).getInteger();
    if (digits >= least && digits <= MOSTDIGITS)
        return true;
    a.engine->setError(ERR_OUTOFRANGE, a.arg(0).toString(), -1, false);
    return false;
}

void writeFixed(Arguments& a)
{
    const int decimals = a.arg(0).getInteger();
    if (decimals < 0)
        a.result->setString("0");
    else if (checkDigits(a, 0))
        a.result->setString(a.object()->getValue().getString(FORM_FIXED, decimals));
}

Value quickFixed(RealEngine&, Value self, const Value* args, int count)
{
    const Owned number(unwrapped(self, CLASS_NUMBER));
    const bool isPlain = number->isNumeric() && (!count || args->tag == Value::INTEGER);
    const int decimals = count ? args->asInteger() : 0;
    return isPlain && decimals >= 0 && decimals <= MOSTDIGITS
               ? Value(Variant(number->asNumber()).getString(FORM_FIXED, decimals))
               : Value::hole();
}

void writeExponential(Arguments& a)
{
    if (checkDigits(a, 0))
        a.result->setString(a.object()->getValue().getString(FORM_EXPONENT, a.arg(0).getInteger()));
}

void writePrecise(Arguments& a)
{
    if (!checkDigits(a, 1))
        return;
    const int digits = a.arg(0).getInteger();
    const WQVariant& value = a.object()->getValue();
    const double size = std::fabs(value.doGetDouble());
    // Digits before the point; below 1 minus the zeros behind it. 0 and what isn't finite have
    // none.
    const int whole = size > 0 && std::isfinite(size)
                          ? Saturate<int>(std::trunc(std::log10(size))) + (size >= 1)
                          : digits;
    a.result->setString(whole > digits ? value.getString(FORM_EXPONENT, digits - 1)
                                       : value.getString(FORM_FIXED, digits - whole));
}

void copyValue(Arguments& a) { *a.result = a.object()->getValue(); }

Value quickValue(RealEngine&, Value self, const Value*, int)
{
    return unwrapped(self, CLASS_NUMBER);
}

void writeNumberSource(Arguments& a)
{
    a.result->setString(String("(new Number(") + a.object()->getValue().toString() + "))");
}

constexpr PropEntry NUMBERROWS[] = {
    {"Number", 1, CONSTRUCTOR | PROP_ARGSTONUMBERS, makeNumber, "Number,what:any"},
    {"MIN_VALUE", fourChars("minv"), CONSTANT, nullptr, "number"},
    {"MAX_VALUE", fourChars("maxv"), CONSTANT, nullptr, "number"},
    {"NaN", fourChars("nanv"), CONSTANT, nullptr, "number"},
    {"NEGATIVE_INFINITY", fourChars("ninf"), CONSTANT, nullptr, "number"},
    {"POSITIVE_INFINITY", fourChars("pinf"), CONSTANT, nullptr, "number"},
    {"toSource", 0, METHOD, writeNumberSource, "number"},
    {"toString", 0, METHOD, writeNumber, "number"},
    {"toLocaleString", 1, METHOD, writeNumber, "number,decimals:number"},
    {"toFixed", 1, METHOD, writeFixed, "number,decimals:number"},
    {"toExponential", 1, METHOD, writeExponential, "number,decimals:number"},
    {"toPrecision", 1, METHOD, writePrecise, "number,decimals:number"},
    {"valueOf", 0, METHOD, copyValue, "number"},
    {},
};

const QuickEntry QUICKNUMBERS[] = {
    {"toFixed", quickFixed}, {"toString", quickWrite}, {"valueOf", quickValue}, {}};

// --- Boolean

void makeBoolean(Arguments& a)
{
    const bool value = a.arg(0).getBool();
    if (a.code == CODE_CTOR)
        a.object()->getValue().setBool(value);
    else
        a.result->setBool(value);
}

void writeBoolean(Arguments& a) { a.result->setString(a.object()->getValue().toString()); }

void writeBooleanSource(Arguments& a)
{
    a.result->setString(String("(new Boolean(") + a.object()->getValue().toString() + "))");
}

constexpr PropEntry BOOLEANROWS[] = {
    {"Boolean", 1, CONSTRUCTOR, makeBoolean, "Boolean,obj:any"},
    {"toSource", 0, METHOD, writeBooleanSource, "string"},
    {"toString", 0, METHOD, writeBoolean, "string"},
    {"valueOf", 0, METHOD, copyValue, "boolean"},
    {},
};

} // namespace

jsNumberClass::jsNumberClass()
{
    registerProperties(0, NUMBERROWS, "Number");
    registerQuick(QUICKNUMBERS, "Number");
}

void jsNumberClass::get(Arguments& a)
{
    using Limits = std::numeric_limits<double>;
    switch (a.code) {
    case fourChars("minv"):
        return a.result->setDouble(Limits::min());
    case fourChars("maxv"):
        return a.result->setDouble(Limits::max());
    case fourChars("nanv"):
        return a.result->setNaN();
    case fourChars("ninf"):
        return a.result->setNegInfinity();
    case fourChars("pinf"):
        return a.result->setPosInfinity();
    }
}

jsBooleanClass::jsBooleanClass() { registerProperties(0, BOOLEANROWS, "Boolean"); }

} // namespace QxScript
