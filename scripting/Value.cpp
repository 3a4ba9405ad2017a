/*
 * Converts script values to numbers, integers, texts, truth values and Variants, and counts the
 * references of those that own something. A Value is a tag with a small payload; what has no tag
 * of its own travels in a counted box around a Variant. Functions that return a Value hand the
 * caller a reference to drop, while arguments are only borrowed, except the left side of
 * appended(). Objects are first reduced by primitiveOf(), and the result goes through the same
 * conversion again.
 */
#include "scripting/Value.h"

#include "Base/QxRefcountable.h"
#include "common/LowBits.h"
#include "scripting/Object.h"
#include "scripting/SymbolID.h"
#include "scripting/WQVariant.h"

#include <memory>

using namespace QxCore;

namespace QxScript
{

// The content is const because several Values can share one box.
struct ValueBox : Refcountable {
    explicit ValueBox(const Variant& value) : value(value) {}

    const WQVariant value;
};

namespace
{

// Valid for the tag BOXED alone, and the reference lasts only as long as the box.
const Variant& boxed(Value value) { return static_cast<ValueBox*>(value.pointer)->value; }

// Texts that are needed again and again. Made on first use, and kept.
struct Texts {
    Texts()
    {
        for (int unit = 0; unit < 256; ++unit) {
            String text;
            text.setup(static_cast<unsigned short>(unit), 1);
            characters[unit] = Value(text);
        }
    }

    Value characters[256];
    const Value empty{String()}, undefined{String("undefined")}, null{String("null")};
    const Value yes{String("true")}, no{String("false")};
};

const Texts& texts()
{
    // Never deleted, so the texts stay usable while other static objects are destroyed at exit.
    static const Texts* const made = new Texts;
    return *made;
}

Value textOfInteger(int value)
{
    if (value >= 0 && value < 10)
        return keep(texts().characters['0' + value]);
    // Room for the longest case, -2147483648: ten digits and the sign.
    unsigned short digits[11];
    unsigned short* first = std::end(digits);
    // Negated as unsigned, since -value would overflow for the smallest int. For -42 `rest` is 42;
    // the digits are written from the back, 2 then 4, and the sign last.
    unsigned rest = value < 0 ? 0u - value : value;
    do
        *--first = '0' + rest % 10;
    while (rest /= 10);
    if (value < 0)
        *--first = '-';
    return Value(String(first, static_cast<int>(std::end(digits) - first)));
}

} // namespace

// --- References

Value keepOther(Value value)
{
    // A text's String lies in the pointer field itself, so a second owner needs a String of its
    // own, made by copying. Any other tag is taken for BOXED without a check; callers must have
    // dealt with the rest.
    if (value.tag == Value::TEXT)
        return Value(value.asText());
    static_cast<ValueBox*>(value.pointer)->addRef();
    return value;
}

void dropOther(Value value)
{
    // Ends the String in place, without freeing memory for the Value itself. The Value must not be
    // used afterwards.
    if (value.tag == Value::TEXT)
        reinterpret_cast<String*>(&value.pointer)->~String();
    else
        static_cast<ValueBox*>(value.pointer)->release();
}

// --- Between Values and Variants

void toVariant(Value value, Variant& out)
{
    switch (value.tag) {
    case Value::INTEGER:
        out.setInteger(value.asInteger());
        break;
    case Value::NUMBER:
        out.setDouble(value.number);
        break;
    case Value::BOOLEAN:
        out.setBool(value.integer);
        break;
    case Value::NUL:
        out.setNull();
        break;
    case Value::TEXT:
        out.setString(value.asText());
        break;
    case Value::OBJECT:
        out.setStubObject(value.asObject());
        break;
    case Value::BOXED:
        out = boxed(value);
        break;
    // Whatever has no case above, undefined included, leaves the Variant erased.
    default:
        out.doErase();
        break;
    }
}

Value fromVariant(const Variant& value)
{
    switch (value.tag()) {
    case TYPE_UNDEFINED:
        return Value();
    case TYPE_NULL:
        return Value::null();
    case TYPE_BOOL:
        return Value(value.getBool());
    case TYPE_NUMBER:
        return Value::compact(value.number());
    case TYPE_STRING:
        return Value(value.doToString(10));
    case TYPE_OBJECT:
        // An object that yields no script Object can't have the tag OBJECT, so it falls through
        // and is boxed whole.
        if (Object* const object = asScript(value).getObject())
            return Value::share(object);
        [[fallthrough]];
    default:
        return Value(Value::BOXED, static_cast<void*>(new ValueBox(value)));
    }
}

// --- Conversions

Value primitiveOf(Value value, bool preferText)
{
    // The result can still be an object. numberOf() and textOf() check for that and answer NaN or
    // "undefined", where another round could go on forever.
    return value.tag == Value::OBJECT ? value.asObject()->getDefaultValue(preferText) : keep(value);
}

double numberOf(Value value)
{
    switch (value.tag) {
    case Value::INTEGER:
    // A boolean keeps 0 or 1 in the integer field, so both tags are read alike.
    case Value::BOOLEAN:
        return value.asInteger();
    case Value::NUMBER:
        return value.number;
    case Value::NUL:
        return 0;
    case Value::TEXT:
        return Variant::scanDouble(value.asText(), Variant::SCAN_BLANK | Variant::SCAN_NOOCTAL,
                                   nullptr);
    case Value::OBJECT: {
        const Owned primitive(primitiveOf(value, false));
        return primitive->tag == Value::OBJECT ? NAN : numberOf(primitive);
    }
    case Value::BOXED:
        return boxed(value).doGetDouble();
    default:
        return NAN;
    }
}

int integerOf(Value value)
{
    // Integers skip the conversion. An object goes through numberOf() and so through its
    // getDefaultValue().
    if (value.tag == Value::INTEGER)
        return value.asInteger();
    return value.tag == Value::NUMBER ? LowBits(value.number, 0) : LowBits(numberOf(value), -1);
}

Value textOf(Value value)
{
    switch (value.tag) {
    case Value::INTEGER:
        return textOfInteger(value.asInteger());
    case Value::NUMBER:
        return Value(Variant(value.number).doToString(10));
    case Value::BOOLEAN:
        return keep(value.integer ? texts().yes : texts().no);
    case Value::NUL:
        return keep(texts().null);
    case Value::TEXT:
        return keep(value);
    case Value::OBJECT: {
        const Owned primitive(primitiveOf(value, true));
        return primitive->tag == Value::OBJECT ? keep(texts().undefined) : textOf(primitive);
    }
    case Value::BOXED:
        return Value(boxed(value).toString());
    default:
        return keep(texts().undefined);
    }
}

bool truthOf(Value value)
{
    switch (value.tag) {
    case Value::INTEGER:
    case Value::BOOLEAN:
        return value.asInteger();
    case Value::NUMBER:
        // The second test is false for NaN alone, which differs from itself; so 0, -0 and NaN all
        // count as false.
        return value.number != 0 && value.number == value.number;
    case Value::TEXT:
        return !value.asText().isEmpty();
    case Value::OBJECT:
        // True without asking for the primitive value, so even an object that wraps false is true.
        return true;
    case Value::BOXED:
        return boxed(value).getBool();
    default:
        return false;
    }
}

Value appended(Value left, Value right)
{
    // Takes over `left` and doesn't copy it, so a text with no other owner can grow in place. Any
    // other value is converted, then dropped by `old`: 1 and "a" give "1", then "1a".
    Owned text(left.tag == Value::TEXT ? left : Value());
    if (left.tag != Value::TEXT) {
        const Owned old(left);
        text = textOf(left);
    }
    extend(text.value, right);
    return text.give();
}

void extend(Value& text, Value right)
{
    // `text` must already have the tag TEXT; its pointer field is used as a String unchecked, and
    // the appended String stays in that field.
    auto& string = *reinterpret_cast<String*>(&text.pointer);
    if (right.tag == Value::TEXT) {
        string += right.asText();
    } else {
        const Owned more(textOf(right));
        string += more->asText();
    }
}

Value textOfUnit(unsigned short unit)
{
    return unit < 256 ? keep(texts().characters[unit]) : Value(String(&unit, 1));
}

// Gives 0 for what has no class here: undefined, null, objects and boxed values.
int classOfPrimitive(Value value)
{
    switch (value.tag) {
    case Value::INTEGER:
    case Value::NUMBER:
        return CLASS_NUMBER;
    case Value::BOOLEAN:
        return CLASS_BOOLEAN;
    case Value::TEXT:
        return CLASS_STRING;
    default:
        return 0;
    }
}

// The hole says that the class doesn't match, which undefined couldn't say clearly. For
// CLASS_NUMBER, 5 gives 5, a Number object gives the value inside it, and "5" gives the hole.
Value unwrapped(Value value, int classID)
{
    if (Object* const object = value.getObject())
        return object->getClass() == classID ? fromVariant(object->getValue()) : Value::hole();
    return classOfPrimitive(value) == classID ? keep(value) : Value::hole();
}

} // namespace QxScript
