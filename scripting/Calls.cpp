// Calls of functions and methods, and `new`. Arguments are evaluated straight into the variables of
// the function that is called.
#include "scripting/DataPool.h"
#include "scripting/Members.h"
#include "scripting/Operations.h"
#include "scripting/ScopeInfo.h"
#include "scripting/ScriptFunction.h"
#include "scripting/Statements.h"
#include "scripting/WQContext.h"

#include <algorithm>

using namespace QxCore;

namespace QxScript
{

// A record that nobody needs any more ends with the call. So does one that only functions made in
// the call and its `arguments` refer to, when nobody but the record refers to these: else every
// call would leave a cycle.
void jsOpFunction::leaveRecord(jsRunner& runner, StackSlots& slots)
{
    const ObjectRef held = ObjectRef::own(std::exchange(runner.workspace, nullptr));
    auto& record = static_cast<Workspace&>(*held);
    int inner = 0;
    for (int i = 0; i < slots.count; ++i) {
        const Object* const object = slots.values[i].getObject();
        inner += object && object->callKind == Object::SCRIPTED && object->refCount == 1 &&
                 static_cast<const jsFunction*>(object)->outer == &record;
    }
    if (const Property* const property = record.own(SYM_ARGUMENTS)) {
        const Object* const object = property->value.getObject();
        inner += object && object->id == ID_ARGUMENTS && object->refCount == 1;
    }
    if (record.refCount - 1 > inner) {
        record.takeOver();
        slots.forget();
        return;
    }
    record.slots = nullptr;
    if (inner)
        record.erase();
}

namespace
{

bool evaluate(jsRunner& runner, const OpList& args, Value* places)
{
    for (const OpPtr& arg : args) {
        if (arg)
            *places = arg->value(runner);
        if (places->tag == Value::UNDEFINED && runner.status)
            return false;
        ++places;
    }
    return !runner.status;
}

[[gnu::always_inline]] inline Value callScripted(jsRunner& runner, jsFunction& function,
                                                 Object& self, const OpList& args)
{
    const jsOpFunction& code = function.operation;
    const int count = static_cast<int>(args.size());
    StackSlots slots(runner.engine, code.variableCount + std::max(code.formalCount, count));
    return slots && evaluate(runner, args, slots.values + code.variableCount)
               ? code.call(function, self, slots, count)
               : Value();
}

// Objects that are no functions may still have something that runs when they are called.
bool isCallable(Object& object)
{
    return object.callKind != Object::NOTCALLABLE || object.getLiveObject() ||
           object.findEmptyMethod();
}

// An error about the function's own expression says more than one about the name in it.
Value reportCallee(jsRunner& runner, const jsOpcode& source, int code)
{
    const int pending = runner.engine.getError().code();
    if (pending && pending != ERR_UNDEFINED)
        return Value();
    String text;
    source.genName(text);
    runner.clearError();
    return runner.fail(code, text);
}

// Without a function object on the way.
Value callLive(jsRunner& runner, const Callee& callee, const OpList& args)
{
    StackSlots values(runner.engine, static_cast<int>(args.size()));
    if (!values || !evaluate(runner, args, values.values))
        return Value();
    const InterfacePtr<LiveObject> live(callee.self->asObject()->getLiveObject());
    if (!live)
        return runner.fail(ERR_INVALIDOBJECT);
    NativeCall pieces(runner.engine, values.count);
    for (int i = 0; i < values.count; ++i) {
        const Object* const object = values.values[i].getObject();
        if (object && object->getClass() != CLASS_FUNCTION && object->getLiveObject())
            pieces.elements()[i].setLiveObject(object->getLiveObject(), 0);
        else
            toVariant(values.values[i], pieces.elements()[i]);
    }
    const Locked locked(live->lock);
    Error error;
    if (const int code = live->call(callee.liveMethod, pieces.args(), pieces.result(), &error))
        runner.engine.setExtError(error, code, callee.symbol);
    return runner.status ? Value() : wrapResult(runner.engine, nullptr, pieces.result());
}

class jsOpCall : public jsOpcode
{
public:
    jsOpCall(OpPtr function, OpList args) : function(std::move(function)), args(std::move(args)) {}

    Value value(jsRunner& runner) const override
    {
        Callee callee;
        function->getCallee(runner, callee);
        if (callee.liveMethod)
            return callLive(runner, callee, args);
        if (callee.function->tag != Value::OBJECT)
            return runner.status ? Value() : reportCallee(runner, *function, ERR_NOTFUNCTION);
        Object& object = *callee.function->asObject();
        const Value self = callee.self->tag == Value::HOLE
                               ? Value::object(runner.engine.getGlobal())
                               : callee.self;
        if (object.callKind == Object::SCRIPTED && self.tag == Value::OBJECT) {
            auto& scripted = static_cast<jsFunction&>(object);
            if (!scripted.operation.info->isTopLevel() && object.getEngine())
                return callScripted(runner, scripted, *self.asObject(), args);
        }
        StackSlots values(runner.engine, static_cast<int>(args.size()));
        if (!values || !evaluate(runner, args, values.values))
            return Value();
        if (!isCallable(object))
            return reportCallee(runner, *function, ERR_NOTFUNCTION);
        Owned answer(object.call(self, values.values, values.count));
        return runner.status ? Value() : answer.give();
    }
    void genName(String& text) const override
    {
        function->genName(text);
        text += "()";
    }

private:
    const OpPtr function;
    const OpList args;
};

class jsOpNew : public jsOpcode
{
public:
    jsOpNew(OpPtr function, OpList args) : function(std::move(function)), args(std::move(args)) {}

    Value value(jsRunner& runner) const override
    {
        Callee callee;
        function->getCallee(runner, callee);
        if (callee.function->tag != Value::OBJECT ||
            callee.function->asObject()->callKind == Object::NOTCALLABLE)
            return reportCallee(runner, *function, ERR_NOCONSTRUCTOR);
        auto& constructor = static_cast<Function&>(*callee.function->asObject());
        if (constructor.callKind == Object::SCRIPTED && constructor.getEngine())
            return construct(runner, static_cast<jsFunction&>(constructor));
        StackSlots values(runner.engine, static_cast<int>(args.size()));
        if (!values || !evaluate(runner, args, values.values))
            return Value();
        NativeCall pieces(runner.engine, values.count);
        for (int i = 0; i < values.count; ++i)
            toVariant(values.values[i], pieces.elements()[i]);
        runner.engine.makeObject(pieces.result(), constructor.nameID, &pieces.args(), &constructor);
        return runner.status ? Value() : wrapResult(runner.engine, nullptr, pieces.result());
    }
    void genName(String& text) const override
    {
        function->genName(text);
        text += "()";
    }

private:
    Value construct(jsRunner& runner, jsFunction& constructor) const
    {
        if (constructor.operation.info->isTopLevel())
            return runner.fail(ERR_NOCONSTRUCTOR, constructor.getName());
        const ObjectRef made = ObjectRef::own(new Object(runner.engine));
        made->nameID = constructor.nameID;
        if (Object* const prototype = constructor.getPrototype())
            made->setProtoProp(prototype);
        const Value answer = callScripted(runner, constructor, *made, args);
        if (answer.tag == Value::OBJECT)
            return answer;
        drop(answer);
        return runner.status ? Value() : Value::share(made.get());
    }

    const OpPtr function;
    const OpList args;
};

} // namespace

OpPtr makeCall(OpPtr function, OpList args)
{
    return std::make_unique<jsOpCall>(std::move(function), std::move(args));
}

OpPtr makeNew(OpPtr function, OpList args)
{
    return std::make_unique<jsOpNew>(std::move(function), std::move(args));
}

} // namespace QxScript
