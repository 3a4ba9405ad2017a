#include "Live/QxUnitValueObject.h"

#include "Base/QxErrorCode.h"
#include "Base/QxInitTerm.h"
#include "Values/QxArray.h"
#include "Values/QxUnitConverter.h"
#include "Values/QxUnitValue.h"
#include "Values/QxVariant.h"

#include <cmath>
#include <limits>
#include <utility>

namespace QxCore
{
namespace
{

constexpr double NaN = std::numeric_limits<double>::quiet_NaN();

enum MemberID { ID_TYPE = 1, ID_VALUE, ID_BASEUNIT, ID_CONVERT, ID_AS };

constexpr int READ = MEMBER_PERMANENT | MEMBER_DONTENUM | INFO_READONLY;
constexpr int READWRITE = MEMBER_PERMANENT | MEMBER_DONTENUM | INFO_READWRITE;
constexpr int METHOD = MEMBER_PERMANENT | MEMBER_DONTENUM | INFO_METHOD;

constexpr LivePropertyInfo MEMBERS[] = {
    {"type", ID_TYPE, READ, nullptr},
    {"value", ID_VALUE, READWRITE, nullptr},
    {"baseUnit", ID_BASEUNIT, READWRITE, nullptr},
    {"convert", ID_CONVERT, METHOD, nullptr},
    {"as", ID_AS, METHOD, nullptr},
    {"~", OPERATOR_BITNOT, METHOD, nullptr},
    {"!", OPERATOR_NOT, METHOD, nullptr},
    {"+", OPERATOR_ADD, METHOD, nullptr},
    {"-", OPERATOR_SUBTRACT, METHOD, nullptr},
    {"*", OPERATOR_MULTIPLY, METHOD, nullptr},
    {"/", OPERATOR_DIVIDE, METHOD, nullptr},
    {"%", OPERATOR_REMAINDER, METHOD, nullptr},
    {"<", OPERATOR_LESS, METHOD, nullptr},
    {"<=", OPERATOR_LESSEQUAL, METHOD, nullptr},
    {"==", OPERATOR_EQUAL, METHOD, nullptr},
    {"===", OPERATOR_IDENTICAL, METHOD, nullptr},
    {nullptr, 0, 0, nullptr},
};

constexpr LivePropertyInfo CLASSMEMBERS[] = {
    {"baseUnit", ID_BASEUNIT, READWRITE, nullptr},
    {nullptr, 0, 0, nullptr},
};

// "*" is any type, "?" none.
int findType(const String& name, unsigned& type)
{
    const int code = UnitConverterTable::getTypeID(name, type);
    if (!code)
        return 0;
    type = name == "*" ? UNIT_ANY : UNIT_NONE;
    return name == "*" || name == "?" ? 0 : code;
}

int writeType(unsigned type, String& name)
{
    name = type == UNIT_ANY ? "*" : "?";
    return type == UNIT_ANY || type == UNIT_NONE
               ? 0
               : UnitConverterTable::getTypeName(type, UnitConverter::ABBREVIATION, name);
}

void setUnits(Variant& result, unsigned type, double value)
{
    const UnitValue units(type, value);
    result.setLiveObject(InterfacePtr<LiveObject>::own(new UnitValueObject(&units)).get(), 0);
}

// The answer has the unit of the left operand; with reversed, that is the other one.
void add(const UnitValue& own, double sign, const Variant& other, bool reversed, Variant& result)
{
    const UnitValue* const units = other.getUnitValue();
    UnitValue left(own), right(units ? *units : UnitValue(own.type, other.doGetDouble()));
    const bool isNumber = units || !std::isnan(right.value);
    if (reversed)
        std::swap(left, right);
    UnitValue a, b;
    if (!isNumber) {
        result.setNaN();
    } else if (left.type == right.type) {
        setUnits(result, left.type, left.value + sign * right.value);
    } else if (!left.convertToBase(a) && !right.convertToBase(b) && a.type == b.type) {
        a.value += sign * b.value;
        a.baseType = left.baseType;
        a.baseFactor = left.baseFactor;
        if (a.convert(left.type))
            setUnits(result, left.type, a.value);
        else
            result.setNaN();
    } else {
        result.setNaN();
    }
}

double divide(double a, double b)
{
    constexpr double INFINITE = std::numeric_limits<double>::infinity();
    return b ? a / b : a < 0 ? -INFINITE : INFINITE;
}

// Two unit values give a plain number.
void multiply(const UnitValue& own, int id, const Variant& other, bool reversed, Variant& result)
{
    const UnitValue* const units = other.getUnitValue();
    UnitValue converted(own.type, NaN);
    if (units)
        units->convert(own.type, converted);
    else
        converted.value = other.doGetDouble();
    double a = own.value, b = converted.value;
    if (std::isnan(b)) {
        result.setNaN();
        return;
    }
    if (reversed)
        std::swap(a, b);
    const double number = id == OPERATOR_MULTIPLY ? a * b
                          : id == OPERATOR_DIVIDE ? divide(a, b)
                                                  : std::fmod(a, b);
    if (units)
        result.setDouble(number);
    else
        setUnits(result, own.type, number);
}

int compare(const UnitValue* own, const Variant& other, bool reversed)
{
    if (!own)
        return NOT_COMPARABLE;
    if (const UnitValue* const units = other.getUnitValue())
        return reversed ? units->cmp(*own) : own->cmp(*units);
    const double difference = own->value - other.doGetDouble();
    if (std::isnan(difference))
        return NOT_COMPARABLE;
    const int order = (difference > 0) - (difference < 0);
    return reversed ? -order : order;
}

// The class object: reaches the thread's base unit, and makes the others.
class UnitValueObjectFactory final : public UnitValueObject
{
public:
    UnitValueObjectFactory() : UnitValueObject(nullptr)
    {
        isFactory = true;
        properties.registerProperties(CLASSMEMBERS);
    }
};

} // namespace

UnitValueObject::UnitValueObject(const UnitValue* initial)
    : LiveObject("UnitValue", true), properties(MEMBERS)
{
    propertyManager = &properties;
    if (auto* const value = static_cast<Variant*>(LiveObject::getAs(AS_VALUE)))
        value->setUnitValue(initial ? *initial : UnitValue());
}

UnitValue* UnitValueObject::getUnits() const
{
    const auto* const value = static_cast<const Variant*>(LiveObject::getAs(AS_VALUE));
    return value && value->tag() == TYPE_UNITVALUE ? value->getUnitValue() : nullptr;
}

void* UnitValueObject::getAs(int id)
{
    return id == AS_UNITVALUE         ? getUnits()
           : id == AS_UNITVALUEOBJECT ? this
                                      : LiveObject::getAs(id);
}

const void* UnitValueObject::getAs(int id) const
{
    return id == AS_UNITVALUE         ? getUnits()
           : id == AS_UNITVALUEOBJECT ? this
                                      : LiveObject::getAs(id);
}

int UnitValueObject::clone(LiveObject** out, bool deep) const
{
    *out = new UnitValueObject(nullptr);
    cloneContent(**out, deep);
    return 0;
}

int UnitValueObject::initialize(const Array& args, Error*)
{
    UnitValue units;
    int code = 0;
    if (args.length() == 1) {
        units = args[0].toString();
    } else if (args.length() == 2) {
        code = findType(args[1].toString(), units.type);
        units.value = args[0].doGetDouble();
    } else {
        return 0;
    }
    if (auto* const value = static_cast<Variant*>(LiveObject::getAs(AS_VALUE)))
        value->setUnitValue(units);
    return code;
}

bool UnitValueObject::operator==(const LiveObject& other) const
{
    const UnitValue* const own = getUnits();
    const auto* const units = static_cast<const UnitValue*>(other.getAs(AS_UNITVALUE));
    return own && units && *own == *units && LiveObject::operator==(other);
}

int UnitValueObject::get(int id, Variant& result, Error* error) const
{
    const UnitValue* const own = getUnits();
    int code = 0;
    if (id == ID_TYPE) {
        String name;
        code = writeType(own ? own->type : static_cast<unsigned>(UNIT_NONE), name);
        result.setString(name);
    } else if (id == ID_VALUE) {
        result.setDouble(own ? own->value : NaN);
    } else if (id == ID_BASEUNIT) {
        UnitValue base;
        if (own && !isFactory && own->baseType != UNIT_NONE)
            base = UnitValue(own->baseType, own->baseFactor);
        else
            UnitValue::getBaseUnit(base);
        result.setUnitValue(base);
    } else {
        return LiveObject::get(id, result, error);
    }
    return setError(code, id, error, false);
}

int UnitValueObject::put(int id, const Variant& value, Error* error)
{
    UnitValue* const own = getUnits();
    if (id == ID_TYPE)
        return setError(ERR_READONLY, id, error, false);
    if (id == ID_VALUE) {
        if (own)
            own->value = value.doGetDouble();
        return 0;
    }
    if (id != ID_BASEUNIT)
        return LiveObject::put(id, value, error);
    const UnitValue* const base = value.getUnitValue();
    if (!base && value.tag() != TYPE_NULL)
        return 0;
    if (isFactory) {
        UnitValue::setBaseUnit(base ? *base : UnitValue(UNIT_INCH, 1.0 / 72));
    } else if (own) {
        const UnitValue chosen = base ? *base : UnitValue();
        own->baseType = chosen.type;
        own->baseFactor = chosen.value;
    }
    return 0;
}

int UnitValueObject::call(int id, const Array& args, Variant& result, Error* error)
{
    UnitValue* const own = getUnits();
    const UnitValue units = own ? *own : UnitValue(UNIT_NONE, NaN);
    const bool reversed = args.length() > 1 && args[1].getBool();
    unsigned type;
    switch (id) {
    case ID_CONVERT: {
        const int code = findType(args[0].toString(), type);
        result.setBool(own && !code && own->convert(type));
        return code;
    }
    case ID_AS: {
        const int code = findType(args[0].toString(), type);
        UnitValue converted(UNIT_NONE, NaN);
        if (own && !code)
            own->convert(type, converted);
        result.setDouble(converted.value);
        return code;
    }
    case OPERATOR_BITNOT:
        setUnits(result, units.type, ~Variant(units.value).getInteger());
        return 0;
    case OPERATOR_NOT:
        result.setBool(units.value == 0);
        return 0;
    case OPERATOR_ADD:
    case OPERATOR_SUBTRACT: {
        const double sign = id == OPERATOR_ADD ? 1 : -1;
        if (!args.length())
            setUnits(result, units.type, sign * units.value);
        else if (id == OPERATOR_SUBTRACT || args[0].tag() != TYPE_STRING) // scripts join texts
            add(units, sign, args[0], reversed, result);
        return 0;
    }
    case OPERATOR_MULTIPLY:
    case OPERATOR_DIVIDE:
    case OPERATOR_REMAINDER:
        multiply(units, id, args[0], reversed, result);
        return 0;
    case OPERATOR_LESS:
    case OPERATOR_LESSEQUAL:
    case OPERATOR_EQUAL:
    case OPERATOR_IDENTICAL: {
        const int order = compare(own, args[0], reversed);
        if (order != NOT_COMPARABLE)
            result.setBool(id == OPERATOR_LESS        ? order < 0
                           : id == OPERATOR_LESSEQUAL ? order <= 0
                                                      : order == 0);
        return 0;
    }
    case ID_FUNCTION: {
        if (!isFactory)
            return findType(args[0].toString(), type);
        const auto made = InterfacePtr<LiveObject>::own(new UnitValueObject(nullptr));
        const int code = made->initialize(args, error);
        result.setLiveObject(made.get(), 0);
        return code;
    }
    default:
        return LiveObject::call(id, args, result, error);
    }
}

void UnitValueObject::toString(String& text) const
{
    if (const UnitValue* const own = getUnits())
        own->toString(text);
    else
        text = "Invalid unit value";
}

} // namespace QxCore

void QxUnitValueObjectSetup(bool start)
{
    if (!start)
        return;
    const auto factory =
        QxCore::InterfacePtr<QxCore::LiveObject>::own(new QxCore::UnitValueObjectFactory);
    QxCore::LiveObject::addFactory(*factory, 0xFF0000);
}
