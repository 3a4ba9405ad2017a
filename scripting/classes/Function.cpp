#include "scripting/classes/Function.h"

#include "scripting/DataPool.h"
#include "scripting/Runner.h"
#include "scripting/ScopeInfo.h"
#include "scripting/ScriptFunction.h"

#include <cmath>

using namespace QxCore;

namespace QxScript
{

namespace
{

constexpr unsigned MOSTARGUMENTS = 1000000;

// --- Construction

void Function_ctor(Arguments& a)
{
    String parameters;
    const unsigned count = a.count();
    for (unsigned i = 0; i + 1 < count; ++i) {
        if (i)
            parameters += ',';
        parameters += a.arg(i).toString();
    }
    const String body = count ? a.arg(count - 1).toString() : String();
    RealEngine& engine = a.realEngine();
    const auto script =
        InterfacePtr<Script>::own(engine.compileScript(body, nullptr, 0, &parameters));
    if (script)
        engine.createScriptlet(a.answer(), *script, false);
}

// --- Calls

// The this-object that a caller asks for. A hole after an error.
Value getThis(Arguments& a)
{
    const Owned value(fromVariant(a.arg(0)));
    if (value->tag != Value::BOXED)
        return Value::object(a.realEngine().makeThis(value));
    a.engine->setError(ERR_NOTOBJECT, a.arg(0).toString(), -1, false);
    return Value::hole();
}

void callWith(Arguments& a, Value self, const Array& args)
{
    if (self.tag == Value::OBJECT)
        a.object()->propCall(*self.asObject(), args, a.answer());
}

void call(Arguments& a)
{
    const Owned object(getThis(a));
    Array args;
    for (unsigned i = 1; i < a.count(); ++i)
        args[i - 1] = a.arg(i);
    callWith(a, object, args);
}

void apply(Arguments& a)
{
    const Owned object(getThis(a));
    Array args;
    if (Object* const list = asScript(a.arg(1)).getObject()) {
        Value found;
        const bool hasLength = list->read(SYM_LENGTH, found);
        const Owned length(found);
        const double count = std::trunc(numberOf(length));
        if (!hasLength) {
            a.engine->setError(ERR_BADARGUMENT, a.arg(1).toString(), -1, false);
        } else if (count > MOSTARGUMENTS) {
            a.engine->setError(ERR_OUTOFRANGE, Variant(count).toString(), -1, false);
            return;
        }
        for (unsigned i = 0; hasLength && i < count; ++i) {
            Value element;
            list->readElement(i, element);
            const Owned held(element);
            toVariant(element, args[i]);
        }
    }
    callWith(a, object, args);
}

// Functions written in script take Values as they are.
bool isQuick(Value function, const Value* args, int count)
{
    const Object* const object = function.getObject();
    return object && object->callKind == Object::SCRIPTED && count && args->tag != Value::BOXED;
}

Value quickCall(RealEngine&, Value self, const Value* args, int count)
{
    return isQuick(self, args, count) ? self.asObject()->call(args[0], args + 1, count - 1)
                                      : Value::hole();
}

Value quickApply(RealEngine& engine, Value self, const Value* args, int count)
{
    Object* const list = count > 1 ? args[1].getObject() : nullptr;
    if (!list || !isQuick(self, args, count) || !(list->isArray() || list->id == ID_ARGUMENTS))
        return Value::hole();
    const Owned length(list->isArray() ? Value::compact(list->getLength()) : list->get(SYM_LENGTH));
    if (length->tag != Value::INTEGER || length->asInteger() < 0 ||
        length->asInteger() > static_cast<int>(MOSTARGUMENTS))
        return Value::hole();
    const StackSlots passed(engine, length->asInteger());
    if (!passed)
        return Value();
    for (int i = 0; i < passed.count; ++i)
        list->readElement(i, passed.values[i]);
    return self.asObject()->call(args[0], passed.values, passed.count);
}

// --- Texts

String sourceOf(Object& object)
{
    const Function* const function = object.asFunction(); // the prototype is none
    if (!function)
        return String();
    if (const ScopeInfo* const info = function->getScopeInfo())
        return info->getText();
    return String().print("function %ls() {\n    [native code]\n}\n", function->getName().units());
}

void toString(Arguments& a)
{
    constexpr char NAMELESS[] = "function(";
    constexpr int LENGTH = sizeof(NAMELESS) - 1;
    String text = sourceOf(*a.object());
    if (text.ncmp(NAMELESS, LENGTH) == 0)
        text.insert(" ", LENGTH - 1);
    text.insert("\n", 0);
    if (text[text.length() - 1] != '\n')
        text += '\n';
    a.result->setString(text);
}

void toSource(Arguments& a)
{
    String text = sourceOf(*a.object());
    while (text.replaceAll("    ", " ", 0)) {
    }
    text.replaceAll('\n', ' ', 0);
    text.insert("(", 0);
    text += ')';
    a.result->setString(text);
}

// --- Properties

void arguments(Arguments& a)
{
    RuntimeEnv* const frame = a.realEngine().running;
    a.result->setNull();
    if (!frame || frame->isTopLevel() || &frame->function != a.object())
        return;
    const Owned value(frame->getWorkspace().get(SYM_ARGUMENTS));
    toVariant(value, *a.result);
}

void length(Arguments& a) { a.result->setInteger(a.object()->getLength()); }

void name(Arguments& a)
{
    const int id = a.object()->nameID;
    a.result->setString(DataPool::get().getSymbol(id ? id : int(SYM_ANONYMOUS)));
}

void nop(Arguments& a) { a.result->doErase(); }

const PropEntry rows[] = {
    {"", 0, CONSTRUCTOR, nop, ""},
    {"Function", 1, CONSTRUCTOR, Function_ctor, "Function,args:string,body:string"},
    {"apply", 2, METHOD, apply, "unknown,self:object,args:Array"},
    {"call", 1, METHOD, call, "unknown,self:object,args:any"},
    {"toSource", 0, METHOD, toSource, "string"},
    {"toString", 0, METHOD, toString, "string"},
    {"arguments", 0, PROPERTY, arguments, "Object"},
    {"length", 0, READONLY, length, "number"},
    {"arity", 0, READONLY, length, "number"},
    {"name", 0, READONLY, name, "string"},
    {},
};

const QuickEntry quickRows[] = {{"apply", quickApply, true}, {"call", quickCall, true}, {}};

} // namespace

jsFunctionClass::jsFunctionClass()
{
    registerProperties(0, rows, "Function");
    registerQuick(quickRows, "Function");
}

} // namespace QxScript
