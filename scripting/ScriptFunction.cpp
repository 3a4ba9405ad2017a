#include "scripting/ScriptFunction.h"

#include "scripting/DataPool.h"
#include "scripting/Runner.h"
#include "scripting/ScopeInfo.h"
#include "scripting/Statements.h"
#include "scripting/WQContext.h"

#include <algorithm>

using namespace QxCore;

namespace QxScript
{

jsFunction::jsFunction(RealEngine& engine, Script& script, const jsOpFunction& operation,
                       Object* scope, bool isGlobal)
    : Function(engine, operation.info->nameID), operation(operation), script(&script),
      isGlobal(isGlobal)
{
    callKind = SCRIPTED;
    script.addRef();
    const bool isTopLevel = operation.info->isTopLevel();
    if (!nameID) {
        nameID = !isTopLevel ? SYM_ANONYMOUS : engine.running ? SYM_EVALCODE : SYM_TOPLEVEL;
        unsettled = !isTopLevel;
    }
    setLength(operation.formalCount);
    auto* const record = static_cast<Workspace*>(isGlobal ? engine.getGlobal() : scope);
    if (isTopLevel || !record)
        return;
    scopes = record->getScopes();
    if (record != engine.getGlobal()) {
        ++record->refCount;
        outer = record;
    }
}

jsFunction::~jsFunction()
{
    letGo();
    script->release();
}

void jsFunction::letGo()
{
    scopes.clear();
    const ObjectRef held = ObjectRef::own(std::exchange(outer, nullptr));
}

void jsFunction::erase()
{
    Function::erase();
    letGo();
}

void jsFunction::markGC(void (*mark)(Object&)) const
{
    Function::markGC(mark);
    if (outer)
        mark(*outer);
    for (const ObjectRef& scope : scopes)
        mark(*scope);
}

const ScopeInfo* jsFunction::getScopeInfo() const { return operation.info.get(); }

String jsFunction::getSource() { return operation.info->getText(); }

void jsFunction::getScopeChain(TSimpleArray<Object>& chain) const
{
    chain.clear();
    for (const jsFunction* step = this; step;) {
        for (size_t i = step->scopes.size(); i > 0; --i)
            chain.append(step->scopes[i - 1].get());
        if (!step->outer)
            break;
        chain.append(step->outer);
        step = step->outer->getFunction();
    }
}

// --- Calls

// Called by native code, which never sees an exception. fill puts the arguments in place, and done
// sees what has become of them.
template<class Fill, class Done>
Value jsFunction::callGuarded(Value self, int count, Fill fill, Done done)
{
    if (!engine)
        return Value();
    RealEngine& engine = *this->engine;
    try {
        const StackBound bound(StackBound::DEFAULT);
        const ObjectRef held(this), object = ObjectRef::own(engine.makeThis(self));
        if (operation.info->isTopLevel())
            return runTopLevel(*object);
        const int from = operation.variableCount;
        StackSlots slots(engine, from + std::max(operation.formalCount, count));
        if (!slots)
            return Value();
        fill(slots.values + from);
        Owned result(operation.call(*this, *object, slots, count));
        done(slots.values + from);
        return result.give();
    } catch (...) {
        engine.setException();
        return Value();
    }
}

Value jsFunction::call(Value self, const Value* args, int count)
{
    const auto fill = [args, count](Value* places) {
        std::transform(args, args + count, places, keep);
    };
    return callGuarded(self, count, fill, [](const Value*) {});
}

Value jsFunction::runTopLevel(Object& self)
{
    Workspace* record = engine->getDebugContext();
    if (!record && !isGlobal && engine->running)
        record = &engine->running->getWorkspace();
    if (!record)
        record = engine->getGlobal();
    if (!record)
        return Value();
    const ObjectRef held(record);
    if (jsFunction* const caller = record->getFunction()) {
        // The code may add names to the record, so that nothing remembered of names is sure. And
        // when it runs again elsewhere, its functions find other names.
        caller->operation.hasDynamicNames = operation.hasDynamicNames = true;
        engine->nextEpoch();
    }
    jsRunner runner(*engine, *this, self, *record);
    return runner.run();
}

// The caller finds in its array what the function has made of its parameters.
void jsFunction::propCall(Object& self, const Array& args, WQVariant& result)
{
    const int count = static_cast<int>(args.length());
    const auto fill = [&args, count](Value* places) {
        for (int i = 0; i < count; ++i)
            places[i] = fromVariant(args[i]);
    };
    const auto done = [&args, count](const Value* places) {
        for (int i = 0; i < count; ++i)
            toVariant(places[i], const_cast<Variant&>(args[i]));
    };
    const Owned answer(callGuarded(Value::object(&self), count, fill, done));
    toVariant(answer, result);
}

void jsFunction::propCall(const WQVariant&, int, const Array&, WQVariant&)
{
    if (engine)
        engine->setError(ERR_NOTFUNCTION, getName(), -1, false);
}

void jsFunction::propConstruct(Object& self, const Array& args, WQVariant& result, bool)
{
    if (!engine)
        return;
    if (operation.info->isTopLevel()) {
        engine->setError(ERR_NOCONSTRUCTOR, getName(), -1, false);
        return;
    }
    self.setClass(CLASS_OBJECT);
    self.setProtoProp(engine->getProtoChain(this));
    propCall(self, args, result);
}

// --- `arguments`

ArgumentObject::ArgumentObject(Workspace& record) : Object(*record.getEngine()), record(&record)
{
    ++record.refCount;
    id = ID_ARGUMENTS;
    special |= OVERRIDDEN;
}

ArgumentObject::~ArgumentObject() { const ObjectRef held = ObjectRef::own(record); }

void ArgumentObject::erase()
{
    Object::erase();
    const ObjectRef held = ObjectRef::own(std::exchange(record, nullptr));
}

void ArgumentObject::markGC(void (*mark)(Object&)) const
{
    Object::markGC(mark);
    if (record)
        mark(*record);
}

Value ArgumentObject::getRefValue(int index)
{
    return record && index >= 0 && index < record->argumentCount
               ? record->getRefValue(record->firstArgument + index)
               : Value();
}

void ArgumentObject::setRefValue(int index, Value value)
{
    if (record && index >= 0 && index < record->argumentCount)
        record->setRefValue(record->firstArgument + index, value);
    else
        drop(value);
}

Property* ArgumentObject::findProperty(int name, bool includeDeleted)
{
    if (special & INVALID || !record)
        return Object::findProperty(name, includeDeleted);
    if (Property* const property = own(name))
        return property->isDeleted() && !includeDeleted ? nullptr : property;
    unsigned index;
    if (isIndex(name, index))
        return createRefProperty(name, static_cast<int>(std::min(index, 0x7FFFFFFFu)),
                                 PROP_DONTENUM);
    if (name == SYM_CALLEE)
        return append(name, Value::share(record->getFunction()), PROP_DONTENUM);
    if (name == SYM_LENGTH)
        return append(name, Value(record->argumentCount), PROP_DONTENUM);
    return nullptr;
}

void ArgumentObject::addEnumProperties(Object& self, SimpleArray& ids, unsigned request)
{
    Object::addEnumProperties(self, ids, request);
    if (!(request & (ENUM_READONLY | ENUM_WRITABLE)) || request & ENUM_SCRIPTED || !record)
        return;
    ids.append(SYM_LENGTH);
    ids.append(SYM_CALLEE);
    for (int i = 0; i < record->argumentCount; ++i)
        ids.append(integerSymbol(i));
}

} // namespace QxScript
