// Numbers, texts and truth of values, the conversions between kinds, order and equality.
#include "Base/QxError.h"
#include "Base/QxErrorCode.h"
#include "Base/QxOSSpecific.h"
#include "common/LowBits.h"
#include "common/Saturate.h"
#include "Files/QxFileSpec.h"
#include "Live/QxLiveArray.h"
#include "Live/QxStubObject.h"
#include "Live/QxUnitValueObject.h"
#include "RegExp/QxRegExp.h"
#include "Values/QxArray.h"
#include "Values/QxHashTable.h"
#include "Values/QxPoint.h"
#include "Values/QxUnitValue.h"
#include "Values/QxVariant.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace QxCore
{

namespace
{

constexpr int DEFAULTDIGITS = 15;
constexpr int MAXDIGITS = 100;

// An object's value may be an object again, even the same one.
constexpr int MAXSTEPS = 50;

// What an object stands for: asks until the answer is no object any more. Script objects are asked
// only on request. Undefined when there is no end to it.
Variant primitive(Variant value, bool scriptObjects)
{
    for (int step = 0; step < MAXSTEPS; ++step) {
        Variant answer;
        if (value.tag() == TYPE_LIVEOBJECT) {
            LiveObject* const object = value.getLiveObject();
            const Locked locked(object->lock);
            object->valueOf(answer);
        } else if (scriptObjects && value.getStubObject()) {
            if (!value.getStubObject()->getDefaultValue(answer, false))
                answer.setInteger(value.getObjectID());
        } else {
            return value;
        }
        value = answer;
    }
    return Variant();
}

} // namespace

// --- Numbers

double Variant::doGetDouble() const
{
    switch (type) {
    case TYPE_NULL:
        return 0;
    case TYPE_BOOL:
        return payload.boolean;
    case TYPE_NUMBER:
        return payload.number;
    case TYPE_STRING:
    case TYPE_FILESPEC:
    case TYPE_REGEXP:
        return scanDouble(doToString(10), SCAN_BLANK | SCAN_NOOCTAL, nullptr);
    case TYPE_OBJECT:
        if (!stub)
            return objectID;
        [[fallthrough]];
    case TYPE_LIVEOBJECT:
        return primitive(*this, true).doGetDouble();
    case TYPE_UNITVALUE:
        return payload.unitValue->value;
    default:
        return std::numeric_limits<double>::quiet_NaN();
    }
}

int Variant::getInteger() const
{
    switch (type) {
    case TYPE_OBJECT:
        return getObjectID();
    case TYPE_LIVEOBJECT:
        return primitive(*this, false).getInteger();
    case TYPE_NUMBER:
        return LowBits(payload.number, 0);
    default:
        return LowBits(doGetDouble(), -1);
    }
}

int Variant::getInteger(int min, int max) const
{
    if (type == TYPE_OBJECT || type == TYPE_LIVEOBJECT)
        return getObjectID();
    return std::max(std::min(Saturate<int>(doGetDouble()), max), min);
}

bool Variant::doIsNaN() const { return std::isnan(doGetDouble()); }

bool Variant::doIsFinite() const { return std::isfinite(doGetDouble()); }

bool Variant::doIsMinus0() const { return OSSpecific::getNumClass(doGetDouble()) == NUM_MINUS0; }

void Variant::doSetNumAttrs() const
{
    attributes = (attributes & ~ATTR_NUMCLASS) | OSSpecific::getNumClass(payload.number);
}

// Negative zero counts as the integer 0 here.
void Variant::setNumAttrs() const
{
    if (type != TYPE_NUMBER)
        return;
    const double value = payload.number;
    if (!(attributes & ATTR_COMPUTED) && std::trunc(value) == value) {
        int numClass = 0;
        if (value >= std::numeric_limits<int>::min() && value <= std::numeric_limits<int>::max())
            numClass = ATTR_INT;
        if (value >= 0 && value <= std::numeric_limits<unsigned>::max())
            numClass |= ATTR_UNSIGNED;
        if (numClass)
            attributes |= numClass | NUM_FINITE;
    }
    attributes |= ATTR_COMPUTED;
    if (!(attributes & ATTR_NUMCLASS))
        doSetNumAttrs();
}

bool Variant::getBool() const
{
    switch (type) {
    case TYPE_BOOL:
        return payload.boolean;
    case TYPE_NUMBER:
        return payload.number != 0 && !std::isnan(payload.number);
    case TYPE_STRING:
        return !text->isEmpty();
    case TYPE_OBJECT:
    case TYPE_LIVEOBJECT:
        return true;
    case TYPE_UNITVALUE:
        return payload.unitValue->value != 0;
    case TYPE_REGEXP:
        return payload.regExp->getPattern().cmp("true") == 0;
    default:
        return false;
    }
}

// --- Texts

const String& Variant::doToString(int radix) const
{
    String& out = editText();
    switch (type) {
    case TYPE_UNDEFINED:
        out = "undefined";
        break;
    case TYPE_NULL:
        out = "null";
        break;
    case TYPE_BOOL:
        out = payload.boolean ? "true" : "false";
        break;
    case TYPE_NUMBER: {
        const bool isDefault = radix == 10 || radix == 0;
        if (isDefault && attributes & ATTR_TEXT)
            break;
        setNumAttrs();
        if (isDefault && attributes & ATTR_INT)
            printInt(out, static_cast<int>(payload.number));
        else
            printDouble(out, payload.number, radix, DEFAULTDIGITS, 0);
        attributes = isDefault ? attributes | ATTR_TEXT : attributes & ~ATTR_TEXT;
        break;
    }
    case TYPE_OBJECT:
        if (stub)
            stub->getClassName(out);
        break;
    case TYPE_LIVEOBJECT:
        return editText() = toString();
    case TYPE_POINT:
        out.print("%ld:%ld", Saturate<int>(payload.point->x), Saturate<int>(payload.point->y));
        break;
    case TYPE_RECT: {
        const Rect& rect = *payload.rect;
        out.print("%ld:%ld-%ld:%ld", Saturate<int>(rect.left), Saturate<int>(rect.top),
                  Saturate<int>(rect.right), Saturate<int>(rect.bottom));
        break;
    }
    case TYPE_ARRAY:
        payload.array->toString(out);
        out.insert("[", 0);
        out += ']';
        break;
    case TYPE_FILESPEC:
        out = "[object File]";
        break;
    case TYPE_REGEXP:
        out = payload.regExp->getPattern();
        break;
    case TYPE_UNITVALUE:
        payload.unitValue->toString(out);
        break;
    default:
        break;
    }
    return out;
}

void Variant::toString(String& out) const { out = toString(); }

// An object that is asked for its text may run a script, which may even end this value.
String Variant::toString() const
{
    if (type == TYPE_OBJECT && stub) {
        const Variant held(*this);
        Variant value;
        held.stub->getDefaultValue(value, true);
        return value.doToString(10);
    }
    if (type == TYPE_LIVEOBJECT) {
        const InterfacePtr<LiveObject> object(payload.object);
        const Locked locked(object->lock);
        String answer;
        object->toString(answer);
        return answer;
    }
    return doToString(10);
}

const String& Variant::getString(int mode, int digits) const
{
    if (type != TYPE_NUMBER)
        return doToString(10);
    attributes &= ~ATTR_TEXT;
    printDouble(editText(), payload.number, 10, std::clamp(digits, 0, MAXDIGITS),
                std::clamp(mode, 0, 2));
    return *text;
}

// --- Other kinds

void Variant::convert(VariantType to)
{
    if (type == to)
        return;
    Variant made;
    const Array* const array = type == TYPE_ARRAY ? payload.array : nullptr;
    switch (to) {
    case TYPE_UNDEFINED:
        break;
    case TYPE_BOOL:
        made.setBool(getBool());
        break;
    case TYPE_NUMBER:
        made.setDouble(doGetDouble());
        break;
    case TYPE_STRING:
        doToString(10);
        begin(TYPE_STRING);
        return;
    case TYPE_LIVEOBJECT:
        if (type == TYPE_POINT || type == TYPE_RECT)
            convert(TYPE_ARRAY);
        made.setNull();
        if (type == TYPE_ARRAY)
            made.setLiveObject(
                InterfacePtr<LiveObject>::own(new LiveArray(*payload.array, "", 0, false)).get(),
                0);
        else if (type == TYPE_UNITVALUE)
            made.setLiveObject(
                InterfacePtr<LiveObject>::own(new UnitValueObject(payload.unitValue)).get(), 0);
        break;
    case TYPE_POINT:
        made.setPoint(array ? Point((*array)[0].getInteger(), (*array)[1].getInteger()) : Point());
        break;
    case TYPE_RECT:
        made.setRect(array ? Rect((*array)[0].getInteger(), (*array)[1].getInteger(),
                                  (*array)[2].getInteger(), (*array)[3].getInteger())
                           : Rect());
        break;
    case TYPE_ARRAY: {
        if (type == TYPE_LIVEOBJECT) {
            if (const Array* const own = getArray())
                made.setArray(*own);
            else
                made.setNull();
            break;
        }
        Array elements;
        if (type == TYPE_POINT) {
            elements[0] = payload.point->x;
            elements[1] = payload.point->y;
        } else if (type == TYPE_RECT) {
            elements[0] = payload.rect->left;
            elements[1] = payload.rect->top;
            elements[2] = payload.rect->right;
            elements[3] = payload.rect->bottom;
        } else if (type != TYPE_UNDEFINED) {
            elements.parse(doToString(10), LANGUAGE_SCRIPT);
        }
        made.setArray(elements);
        break;
    }
    case TYPE_FILESPEC: {
        const FileSpec* const own = getFileSpec();
        made.setFileSpec(own ? *own : FileSpec(doToString(10)));
        break;
    }
    case TYPE_REGEXP: {
        const RegExp* const own = getRegExp();
        made.setRegExp(own ? *own : RegExp(doToString(10), 0));
        break;
    }
    case TYPE_UNITVALUE: {
        const UnitValue* const own = getUnitValue();
        made.setUnitValue(own                   ? *own
                          : type == TYPE_STRING ? UnitValue(*text)
                                                : UnitValue(UNIT_NONE, doGetDouble()));
        break;
    }
    case TYPE_NULL:
    case TYPE_OBJECT:
        made.setNull();
        break;
    default:
        made.begin(to);
        break;
    }
    *this = made;
}

// --- Order and equality

bool Variant::operator==(const Variant& other) const
{
    if (type != other.type)
        return false;
    switch (type) {
    case TYPE_BOOL:
        return payload.boolean == other.payload.boolean;
    case TYPE_NUMBER:
        return payload.number == other.payload.number;
    case TYPE_STRING:
        return *text == *other.text;
    case TYPE_OBJECT: {
        if (stub && other.stub)
            return stub == other.stub;
        return getObjectID() == other.getObjectID() && doToString(10) == other.doToString(10);
    }
    case TYPE_LIVEOBJECT:
        return *payload.object == *other.payload.object;
    case TYPE_POINT:
        return *payload.point == *other.payload.point;
    case TYPE_RECT:
        return *payload.rect == *other.payload.rect;
    case TYPE_ARRAY:
        return *payload.array == *other.payload.array;
    case TYPE_FILESPEC:
        return *payload.fileSpec == *other.payload.fileSpec;
    case TYPE_REGEXP:
        return payload.regExp->getPattern() == other.payload.regExp->getPattern();
    case TYPE_UNITVALUE:
        return payload.unitValue->cmp(*other.payload.unitValue) == 0;
    default:
        return true;
    }
}

int Variant::compare(const Variant& other) const
{
    if (type == other.type) {
        switch (type) {
        case TYPE_UNDEFINED:
        case TYPE_NULL:
            return 0;
        case TYPE_STRING:
            return text->cmp(*other.text);
        case TYPE_POINT:
            return payload.point->cmp(*other.payload.point);
        case TYPE_RECT:
            return payload.rect->cmp(*other.payload.rect);
        case TYPE_REGEXP:
            return payload.regExp->getPattern().cmp(other.payload.regExp->getPattern());
        case TYPE_UNITVALUE:
            return payload.unitValue->cmp(*other.payload.unitValue);
        case TYPE_FILESPEC:
            if (*payload.fileSpec == *other.payload.fileSpec)
                return 0;
            return payload.fileSpec->getResolvedPath().cmp(
                other.payload.fileSpec->getResolvedPath());
        default:
            break;
        }
    }
    if (type == TYPE_UNDEFINED)
        return -1;
    if (other.type == TYPE_UNDEFINED)
        return 1;
    if (type >= TYPE_STRING && other.type >= TYPE_STRING)
        return doToString(10).cmp(other.doToString(10));
    const double a = doGetDouble(), b = other.doGetDouble();
    if (std::isnan(a) || std::isnan(b))
        return NOT_COMPARABLE;
    return a < b ? -1 : a > b;
}

int Variant::validate(VariantType expected) const
{
    return getDataType() == expected ? 0 : ERR_TYPEMISMATCH;
}

int Variant::validate(double min, double max) const
{
    if (type != TYPE_NUMBER)
        return ERR_TYPEMISMATCH;
    return payload.number >= min && payload.number <= max ? 0 : ERR_OUTOFRANGE;
}

int Variant::validate(int min, int max) const
{
    setNumAttrs();
    if (type != TYPE_NUMBER || !(attributes & ATTR_INT))
        return ERR_TYPEMISMATCH;
    return validate(static_cast<double>(min), static_cast<double>(max));
}

int Variant::validate(unsigned min, unsigned max) const
{
    setNumAttrs();
    if (type != TYPE_NUMBER || !(attributes & ATTR_UNSIGNED))
        return ERR_TYPEMISMATCH;
    return validate(static_cast<double>(min), static_cast<double>(max));
}

// --- The properties of an object

int Variant::getObjectProperties(THashTable<Variant>& out, int mask, Error* error) const
{
    if (type == TYPE_OBJECT && stub)
        return stub->getObjectProperties(out, mask, error);
    if (type != TYPE_LIVEOBJECT) {
        if (error)
            error->push(ERR_NOTOBJECT, toString(), nullptr, true);
        return ERR_NOTOBJECT;
    }
    const InterfacePtr<LiveObject> object(payload.object);
    SimpleArray ids;
    int code = object->enumerate(ids, mask);
    for (int i = 0; !code && i < ids.size(); ++i) {
        const int id = static_cast<int>(ids[i]);
        String name;
        code = object->getNameForID(id, name, mask);
        if (code)
            break;
        Variant value;
        code = object->get(id, value, error);
        if (code)
            return code; // recorded already
        delete out.remove(name, false);
        out.set(name, new Variant(value), false);
    }
    if (code && error)
        error->push(code, nullptr);
    return code;
}

// All are written, whatever becomes of one; the answer is the last failure.
int Variant::setObjectProperties(const THashTable<Variant>& in, Error* error)
{
    if (type == TYPE_OBJECT && stub)
        return stub->setObjectProperties(in, error);
    if (type != TYPE_LIVEOBJECT) {
        if (error)
            error->push(ERR_NOTOBJECT, toString(), nullptr, true);
        return ERR_NOTOBJECT;
    }
    const InterfacePtr<LiveObject> object(payload.object);
    const THashTable<Variant> values(in); // a listener may change the table
    TSimpleArray<const String> names;
    values.getKeys(names);
    int code = 0;
    for (int i = 0; i < names.size(); ++i)
        if (const int failure = object->put(*names[i], *values.find(*names[i], false), 0, error))
            code = failure;
    return code;
}

} // namespace QxCore
