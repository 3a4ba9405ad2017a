#include "scripting/Workspace.h"

#include "scripting/DataPool.h"
#include "scripting/Runner.h"
#include "scripting/ScopeInfo.h"
#include "scripting/ScriptFunction.h"
#include "scripting/Statements.h"

#include <algorithm>

using namespace QxCore;

namespace QxScript
{

Workspace::Workspace(RealEngine& engine) : Object(engine) { isPrototype = true; }

Workspace::Workspace(jsRunner& runner)
    : Object(runner.engine), slots(runner.slots),
      firstArgument(runner.function.operation.variableCount), argumentCount(runner.argumentCount),
      function(&runner.function)
{
    slotCount = firstArgument + std::max(runner.function.operation.formalCount, argumentCount);
    id = ID_RECORD;
    special |= OVERRIDDEN;
    ++function->refCount;
}

Workspace::~Workspace()
{
    freeSlots();
    const ObjectRef held = ObjectRef::own(std::exchange(function, nullptr));
}

void Workspace::erase()
{
    scopes.clear();
    freeSlots();
    Object::erase();
    const ObjectRef held = ObjectRef::own(std::exchange(function, nullptr));
}

void Workspace::markGC(void (*mark)(Object&)) const
{
    Object::markGC(mark);
    if (function)
        mark(*function);
    for (const ObjectRef& scope : scopes)
        mark(*scope);
    for (int i = 0; ownsSlots && i < slotCount; ++i) {
        if (slots[i].tag == Value::OBJECT)
            mark(*slots[i].asObject());
    }
}

void Workspace::freeSlots()
{
    Value* const old = std::exchange(slots, nullptr);
    if (!std::exchange(ownsSlots, false))
        return;
    for (int i = 0; i < slotCount; ++i)
        drop(old[i]);
    Heap::operator delete(old);
}

void Workspace::takeOver()
{
    const Value* const old = std::exchange(slots, nullptr); // without memory it has no values
    auto* const copy =
        static_cast<Value*>(Heap::operator new(sizeof(Value) * std::max(slotCount, 1)));
    std::copy_n(old, slotCount, copy);
    slots = copy;
    ownsSlots = true;
}

// --- Scopes of `with` and `catch`

void Workspace::pushScope(Object& object) { scopes.emplace_back(&object); }

void Workspace::popScope() { scopes.pop_back(); }

// --- Names

Value* Workspace::findSlot(int name, bool* isConstant)
{
    const ScopeInfo* const info = function && slots ? function->getScopeInfo() : nullptr;
    const int code = info ? static_cast<int>(info->names.find(name)) : 0;
    if (!code)
        return nullptr;
    const int kind = code & NAME_KINDMASK, index = code & NAME_INDEXMASK;
    if (isConstant)
        *isConstant = kind == NAME_CONSTANT;
    return &slots[index + (kind == NAME_ARGUMENT   ? firstArgument
                           : kind == NAME_CONSTANT ? info->variableCount
                                                   : 0)];
}

Value Workspace::getRefValue(int slot)
{
    return slots && slots[slot].tag != Value::HOLE ? keep(slots[slot]) : Value();
}

void Workspace::setRefValue(int slot, Value value)
{
    if (slots)
        assign(slots[slot], value);
    else
        drop(value);
}

Property* Workspace::findProperty(int name, bool includeDeleted)
{
    Property* const property = Object::findProperty(name, includeDeleted);
    if (property || !function || special & INVALID)
        return property;
    bool isConstant = false;
    if (const Value* const slot = findSlot(name, &isConstant))
        return createRefProperty(name, static_cast<int>(slot - slots),
                                 PROP_DONTDELETE | (isConstant ? PROP_READONLY : 0));
    if (name == SYM_ARGUMENTS)
        return append(name, Value::object(new ArgumentObject(*this)), PROP_DONTDELETE);
    if (name == SYM_CALLEE || (name && name == function->getScopeInfo()->nameID))
        return append(name, Value::share(function), PROP_DONTENUM | PROP_DONTDELETE);
    return nullptr;
}

bool Workspace::searchForProperty(int name, PropRef& ref)
{
    ref.id = name;
    ref.inherited = true;
    const auto isIn = [&](Object* object) {
        if (!object->propHasProperty(name, false))
            return false;
        ref.object = object;
        return true;
    };
    for (size_t i = scopes.size(); i > 0; --i) {
        if (isIn(scopes[i - 1].get()))
            return true;
    }
    if (isIn(this))
        return true;
    for (const jsFunction* step = function; step;) {
        for (size_t i = step->scopes.size(); i > 0; --i) {
            if (isIn(step->scopes[i - 1].get()))
                return true;
        }
        if (!step->outer)
            break;
        if (isIn(step->outer))
            return true;
        step = step->outer->function;
    }
    Object* const global = engine->getGlobal();
    if (global != this && isIn(global))
        return true;
    ref.object = global;
    return false;
}

bool Workspace::searchForLocalProperty(int name, PropRef& ref)
{
    ref.id = name;
    ref.inherited = true;
    for (size_t i = scopes.size(); i > 0; --i) {
        if (scopes[i - 1]->propHasProperty(name, false)) {
            ref.object = scopes[i - 1];
            return true;
        }
    }
    ref.object = ObjectRef(this);
    if (!propHasProperty(name, true)) {
        const auto* const runner = static_cast<const jsRunner*>(engine->running);
        const bool isDeletable = runner && runner->isTopLevel() && runner->isInFunction();
        append(name, Value(), isDeletable ? 0 : PROP_DONTDELETE);
    }
    return true;
}

void Workspace::setConst(int name, int slot, Value value)
{
    Owned held(value);
    if (slot >= 0) {
        if (slots[slot].tag == Value::HOLE)
            slots[slot] = held.give();
        else
            engine->setError(ERR_REDECLARED, DataPool::get().getSymbol(name), -1, false);
        return;
    }
    PropRef ref;
    searchForLocalProperty(name, ref);
    Property* const property = ref.find();
    if (!property || property->flags & PROP_READONLY) {
        engine->setError(ERR_REDECLARED, DataPool::get().getSymbol(name), -1, false);
        return;
    }
    property->put(*ref.object, held.give());
    if (Property* const stored = ref.find()) // a handler may have deleted it
        stored->owner->setFlags(*stored, stored->flags | PROP_READONLY | PROP_DONTDELETE);
}

// --- For people and tools

void Workspace::disasArgs(String& text) const
{
    text += '(';
    for (int i = 0; slots && i < argumentCount; ++i) {
        if (i)
            text += ',';
        const Value value = slots[firstArgument + i];
        const Owned itsText(textOf(value));
        String shown = itsText->asText();
        if (value.tag == Value::TEXT) {
            shown.replaceAll("\"", "\\\"", 0);
            shown.insert("\"", 0);
            shown += '"';
        }
        text += shown;
    }
    text += ')';
}

void Workspace::addEnumProperties(Object& self, SimpleArray& ids, unsigned request)
{
    if (!function) {
        Object::addEnumProperties(self, ids, request);
        return;
    }
    SimpleArray names;
    function->getScopeInfo()->names.getKeys(names);
    for (int i = 0; i < names.size(); ++i) {
        const int name = static_cast<int>(names[i]);
        const Owned value(get(name));
        const bool isMethod = value->tag == Value::OBJECT && value->asObject()->asFunction();
        if (request & (isMethod ? ENUM_METHODS : ENUM_READONLY | ENUM_WRITABLE))
            ids.append(name);
    }
    if (request & (ENUM_READONLY | ENUM_WRITABLE) && !(request & ENUM_SCRIPTED)) {
        ids.append(SYM_ARGUMENTS);
        ids.append(SYM_CALLEE);
    }
}

} // namespace QxScript
