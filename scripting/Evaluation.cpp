#include "scripting/Evaluation.h"

#include "scripting/DataPool.h"
#include "scripting/Members.h"
#include "scripting/ScriptFunction.h"

#include <cmath>

using namespace QxCore;

namespace QxScript
{

// --- Comparing

bool jsHelpSame(Value a, Value b)
{
    if (a.isNumeric() && b.isNumeric())
        return a.asNumber() == b.asNumber();
    if (a.tag != b.tag)
        return false;
    switch (a.tag) {
    case Value::BOOLEAN:
        return a.integer == b.integer;
    case Value::TEXT:
        return a.asText() == b.asText();
    case Value::OBJECT:
        return a.pointer == b.pointer;
    default:
        return a.isNothing();
    }
}

bool jsHelpEqual(Value a, Value b)
{
    if (a.isNothing() || b.isNothing())
        return a.isNothing() && b.isNothing();
    if (a.tag == b.tag || (a.isNumeric() && b.isNumeric()))
        return jsHelpSame(a, b);
    if (a.tag == Value::BOOLEAN)
        return jsHelpEqual(Value(a.asInteger()), b);
    if (b.tag == Value::BOOLEAN)
        return jsHelpEqual(a, Value(b.asInteger()));
    if (a.tag == Value::OBJECT || b.tag == Value::OBJECT) {
        const Value object = a.tag == Value::OBJECT ? a : b, other = a.tag == Value::OBJECT ? b : a;
        if (other.tag == Value::BOXED)
            return false;
        const Owned primitive(primitiveOf(object, object.asObject()->getClass() == CLASS_DATE));
        return primitive->tag != Value::OBJECT && primitive->tag != Value::HOLE &&
               jsHelpEqual(primitive, other);
    }
    return a.tag != Value::BOXED && b.tag != Value::BOXED && numberOf(a) == numberOf(b);
}

int jsHelpCompare(Value a, Value b)
{
    if (a.tag == Value::TEXT && b.tag == Value::TEXT)
        return a.asText().cmp(b.asText());
    if (a.tag == Value::BOXED || b.tag == Value::BOXED) {
        WQVariant left(a);
        return left.compare(WQVariant(b));
    }
    const double x = numberOf(a), y = numberOf(b);
    return x < y ? -1 : x > y ? 1 : x == y ? 0 : NOT_COMPARABLE;
}

Value jsHelpTypeof(Value value)
{
    int name = SYM_UNDEFINED;
    switch (value.tag) {
    case Value::INTEGER:
    case Value::NUMBER:
        name = SYM_NUMBER;
        break;
    case Value::BOOLEAN:
        name = KW_BOOLEAN;
        break;
    case Value::NUL:
        name = SYM_OBJECT;
        break;
    case Value::TEXT:
        name = SYM_STRING;
        break;
    case Value::OBJECT: {
        Object& object = *value.asObject();
        const bool isFunction = object.callKind != Object::NOTCALLABLE ||
                                object.getClass() == CLASS_FUNCTION ||
                                object.getClass() == CLASS_REGEXP;
        name = isFunction ? KW_FUNCTION : SYM_OBJECT;
        break;
    }
    default:
        break;
    }
    return Value(DataPool::get().getSymbol(name));
}

// --- Objects and places

Object* jsHelpGetAsObject(jsRunner& runner, Value value)
{
    if (value.tag == Value::OBJECT) {
        ++value.asObject()->refCount;
        return value.asObject();
    }
    if (classOfPrimitive(value))
        return runner.engine.makeThis(value);
    const Owned text(textOf(value));
    runner.fail(ERR_NOTOBJECT, text->asText());
    return nullptr;
}

ObjectRef jsHelpGetAsObject(jsRunner& runner, const jsOpcode& operation)
{
    const Owned value(operation.value(runner));
    return ObjectRef::own(runner.status ? nullptr : jsHelpGetAsObject(runner, value));
}

void settle(Object& object, int id)
{
    object.setAutostore(object, nullptr);
    if (object.callKind == Object::SCRIPTED && object.nameID == SYM_ANONYMOUS) {
        auto& function = static_cast<Function&>(object);
        if (function.getDisplayName() == SYM_ANONYMOUS)
            function.setDisplayName(id);
    }
    object.unsettled = false;
}

void jsHelpStore(jsRunner& runner, Object& object, int id, Value value)
{
    settle(value, id);
    if (runner.engine.flags & ENGINE_STRICT) {
        const Owned held(value);
        const Property* const property = object.propHasProperty(id, false);
        if (property && property->flags & PROP_READONLY)
            runner.fail(ERR_READONLY, id);
        else
            object.write(id, keep(value));
        return;
    }
    object.write(id, value);
}

void jsHelpStore(jsRunner& runner, const PropRef& ref, Value value)
{
    jsHelpStore(runner, *ref.object, ref.id, value);
}

String jsHelpGetErrorText(Value value)
{
    constexpr char PREFIX[] = "Error: ";
    constexpr int LENGTH = sizeof(PREFIX) - 1;
    const Owned text(textOf(value));
    const String& all = text->asText();
    const bool isPrefixed = value.tag == Value::OBJECT && all.ncmp(PREFIX, LENGTH) == 0;
    return isPrefixed ? all.substr(LENGTH) : all;
}

// --- Operators

namespace
{

// Four operators are the opposite of another one when an object defines them.
struct Overload {
    int operation;
    bool negates;
};

Overload overloadOf(int operation)
{
    switch (operation) {
    case OP_GREATER:
        return {OP_LESSEQUAL, true};
    case OP_GREATEREQUAL:
        return {OP_LESS, true};
    case OP_NOTEQUAL:
        return {OP_EQUAL, true};
    case OP_NOTSAME:
        return {OP_SAME, true};
    default:
        return {operation, false};
    }
}

// Calls the operator that one of the objects defines. A hole when there is none, or when it leaves
// the matter to the built-in one.
Value callOperator(jsRunner& runner, int operation, Value left, Value right)
{
    if (operation == OP_IN || operation == OP_INSTANCEOF)
        return Value::hole();
    const Overload overload = overloadOf(operation);
    for (const bool isReversed : {false, true}) {
        const Value owner = isReversed ? right : left;
        if (owner.tag != Value::OBJECT || !owner.asObject()->hasOperators())
            continue;
        Property* const property = owner.asObject()->findOperator(overload.operation);
        if (!property)
            continue;
        const Owned function(property->get(*property->owner));
        if (function->tag != Value::OBJECT || function->asObject()->callKind == Object::NOTCALLABLE)
            return Value::hole();
        const Value args[] = {isReversed ? left : right, Value(isReversed)};
        Owned answer(function->asObject()->call(owner, args, 2));
        if (runner.status)
            return Value();
        if (answer->tag == Value::UNDEFINED)
            return Value::hole();
        return overload.negates ? Value(!truthOf(answer)) : answer.give();
    }
    return runner.status ? Value() : Value::hole();
}

bool isInstance(Value left, Value right)
{
    if (left.tag != Value::OBJECT || right.tag != Value::OBJECT)
        return false;
    const Owned prototype(right.asObject()->get(SYM_PROTOTYPE));
    if (prototype->tag != Value::OBJECT)
        return false;
    if (left.asObject()->getLiveObject())
        return left.asObject()->nameID == right.asObject()->nameID;
    const Object* const above = left.asObject()->getProtoProp();
    return above && prototype->asObject()->isPrototypeOf(*above);
}

Value compared(int operation, int order)
{
    if (order == NOT_COMPARABLE)
        return Value(false);
    switch (operation) {
    case OP_LESS:
        return Value(order < 0);
    case OP_LESSEQUAL:
        return Value(order <= 0);
    case OP_GREATER:
        return Value(order > 0);
    default:
        return Value(order >= 0);
    }
}

double remainderOf(double a, double b)
{
    if (b == 0 || std::isnan(a) || std::isnan(b) || std::isinf(a))
        return NAN;
    return std::isinf(b) ? a : std::fmod(a, b);
}

Value builtIn(int operation, Value left, Value right)
{
    switch (operation) {
    case OP_LESS:
    case OP_LESSEQUAL:
    case OP_GREATER:
    case OP_GREATEREQUAL:
        return compared(operation, jsHelpCompare(left, right));
    case OP_ADD:
        if (left.tag == Value::TEXT || right.tag == Value::TEXT)
            return appended(keep(left), right);
        return Value::compact(numberOf(left) + numberOf(right));
    case OP_SUB:
        return Value::compact(numberOf(left) - numberOf(right));
    case OP_MUL:
        return Value::compact(numberOf(left) * numberOf(right));
    case OP_DIV:
        return Value::compact(numberOf(left) / numberOf(right));
    case OP_MOD:
        return Value::compact(remainderOf(numberOf(left), numberOf(right)));
    default:
        break;
    }
    const bool isShift = operation >= OP_SHL && operation <= OP_USHR;
    const unsigned a = isShift && !std::isfinite(numberOf(left)) ? 0 : integerOf(left);
    const unsigned b = integerOf(right);
    switch (operation) {
    case OP_SHL:
        return Value(static_cast<int>(a << (b & 31)));
    case OP_SHR:
        return Value(static_cast<int>(a) >> (b & 31));
    case OP_USHR:
        return Value::compact(a >> (b & 31));
    case OP_BITAND:
        return Value(static_cast<int>(a & b));
    case OP_BITOR:
        return Value(static_cast<int>(a | b));
    default:
        return Value(static_cast<int>(a ^ b));
    }
}

} // namespace

Value binary(jsRunner& runner, int operation, Value left, Value right)
{
    const bool hasObject = left.tag == Value::OBJECT || right.tag == Value::OBJECT;
    if (hasObject) {
        const Value answer = callOperator(runner, operation, left, right);
        if (answer.tag != Value::HOLE)
            return answer;
    }
    switch (operation) {
    case OP_EQUAL:
        return Value(jsHelpEqual(left, right));
    case OP_NOTEQUAL:
        return Value(!jsHelpEqual(left, right));
    case OP_SAME:
        return Value(jsHelpSame(left, right));
    case OP_NOTSAME:
        return Value(!jsHelpSame(left, right));
    case OP_INSTANCEOF:
        return Value(isInstance(left, right));
    case OP_IN: {
        if (right.tag != Value::OBJECT) {
            const Owned text(textOf(right));
            return runner.fail(ERR_NOTOBJECT, text->asText());
        }
        const int id = symbolOf(left);
        return runner.unlessFailed(Value(right.asObject()->has(id)));
    }
    default:
        break;
    }
    if (!hasObject)
        return builtIn(operation, left, right);
    const auto toPrimitive = [&runner, operation](Value value) {
        const bool preferText = operation == OP_ADD && value.tag == Value::OBJECT &&
                                value.asObject()->getClass() == CLASS_DATE;
        return runner.engine.toScalar(keep(value), preferText);
    };
    const Owned a(toPrimitive(left));
    if (runner.status)
        return Value();
    const Owned b(toPrimitive(right));
    return runner.status ? Value() : builtIn(operation, a, b);
}

} // namespace QxScript
