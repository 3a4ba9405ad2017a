// Names, `this` and constants.
#include "scripting/Names.h"

#include "scripting/CompiledScript.h"
#include "scripting/DataPool.h"
#include "scripting/Operands.h"
#include "scripting/Operations.h"
#include "scripting/ScopeInfo.h"
#include "scripting/Statements.h"

using namespace QxCore;

namespace QxScript
{

// --- Free names

bool NameSite::remember(jsRunner& runner, Property* where, int howDeep, int which) const
{
    // Setting the epoch is what makes isKnown true; the other fields count only while it matches
    // the engine's. The result is always true, so that search can end with a condition and this
    // call joined by &&.
    epoch = runner.engine.getEpoch();
    property = where;
    depth = howDeep;
    slot = which;
    return true;
}

// Looks for the name as Workspace::searchForProperty does, but only where the answer stays true as
// long as the epoch.
bool NameSite::search(jsRunner& runner) const
{
    // Forgets the old answer first: a search that gives up below must not leave a depth or
    // property that find or read would still use.
    epoch = 0;
    depth = 0;
    property = nullptr;
    Workspace* const global = runner.engine.getGlobal();
    // With scopes open, or at a top level whose workspace is not the global object, the name could
    // be found in a nearer place, so nothing is remembered.
    if (runner.workspace &&
        (runner.workspace->hasScopes() || (runner.topLevel && runner.workspace != global)))
        return false;
    if (!runner.topLevel) {
        const jsFunction* step = &runner.function;
        const ScopeInfo& info = *step->operation.info;
        // Zero means that the function has no such name. A constant is not remembered, so its
        // reads and stores take the slow way.
        if (const int code = static_cast<int>(info.names.find(id))) {
            const int index = code & NAME_INDEXMASK;
            const int kind = code & NAME_KINDMASK;
            return kind != NAME_CONSTANT &&
                   remember(runner, nullptr, OWNSLOT,
                            kind == NAME_ARGUMENT ? step->operation.variableCount + index : index);
        }
        const auto& script = static_cast<const jsScript&>(*step->getScript());
        // What may appear in a nearer record while the epoch stays the same rules out remembering,
        // as does a name that the object prototype has itself.
        if (step->operation.hasDynamicNames || script.function->hasDynamicNames ||
            id == SYM_ARGUMENTS || runner.engine.getObjectPrototype()->own(id))
            return false;
        // The function itself has no slot. OWNNAME makes find return null, and read then shares
        // the running function; once losesName is set, the slow way decides.
        if (id == SYM_CALLEE || id == info.nameID)
            return !step->operation.losesName && remember(runner, nullptr, OWNNAME, 0);
        // Goes outwards through the records that enclose the function. Depth 0 is the record right
        // outside, and find follows the same chain again from the running function: for depth 1 it
        // steps out once more. So another closure of the same code reaches its own record.
        int howDeep = 0;
        for (; step->scopes.empty() && step->outer; ++howDeep) {
            Workspace& record = *step->outer;
            step = record.getFunction();
            if (!step || step->operation.hasDynamicNames)
                return false;
            bool isConstant = false;
            // The slot is kept as an index, not as a pointer, because the next call may have
            // another record with the same layout.
            if (const Value* const place = record.findSlot(id, &isConstant))
                return !isConstant &&
                       remember(runner, nullptr, howDeep, static_cast<int>(place - record.slots));
            // An enclosing function's own name is in no slot of its record, so the walk must stop
            // here instead of going on to a global property of that name.
            if (id == step->operation.info->nameID)
                return false;
        }
        // The walk also ends at a function that was made inside scopes; these may have the name
        // and are asked each time.
        if (!step->scopes.empty())
            return false;
    }
    // A missing global is not remembered, so it is found as soon as it exists. A property that is
    // HARDWRITE but not HARDREAD is remembered: reads stay fast, and isWritable sends stores to
    // storeSlowly.
    Property* const found = global->own(id);
    return found && !(found->flags & HARDREAD) && remember(runner, found, 0, 0);
}

void NameSite::getRef(jsRunner& runner, PropRef& ref) const
{
    runner.getWorkspace().searchForProperty(id, ref);
    if (ref.object->id != ID_RECORD)
        return;
    // A function's own name may get another value here, but only in this call.
    const jsFunction* const function = static_cast<Workspace&>(*ref.object).getFunction();
    if (function && !function->operation.losesName &&
        (id == SYM_CALLEE || id == function->operation.info->nameID)) {
        // Sites may have remembered OWNNAME for this function. The new epoch makes them search
        // again, and search now refuses because of the flag. As the flag stays set, this happens
        // once per operation.
        function->operation.losesName = true;
        runner.engine.nextEpoch();
    }
}

Value NameSite::readSlowly(jsRunner& runner, bool mayBeMissing) const
{
    // After an earlier failure nothing more is looked up, and the host is not asked.
    if (runner.status)
        return Value();
    PropRef ref;
    Value result;
    if (runner.getWorkspace().searchForProperty(id, ref) && ref.object->read(id, result))
        return runner.unlessFailed(result);
    if (runner.status || mayBeMissing)
        return Value();
    // Before the name becomes an error the host may supply a value. It is appended to the object
    // where the search ended, so the next read finds it there.
    if (Callback* const callback = runner.engine.getCallback()) {
        WQVariant name, answer;
        DataPool::get().getValue(id, name);
        if (callback->undefinedError(runner.engine, WQVariant(ref.object.get()), name, answer) &&
            answer.tag() != TYPE_UNDEFINED) {
            const Value kept = wrapResult(runner.engine, nullptr, answer);
            // Two owners need two shares: append takes over the one from keep, the caller gets the
            // other.
            ref.object->append(id, keep(kept), 0);
            return kept;
        }
    }
    return runner.fail(ERR_UNDEFINED, id);
}

void NameSite::storeSlowly(jsRunner& runner, Value value) const
{
    Owned held(value);
    PropRef ref;
    getRef(runner, ref);
    jsHelpStore(runner, ref, held.give());
}

// The this-object of such a call is the global one, unless a `with` knows the name. What is
// remembered is never in a `with`.
void NameSite::getCallee(jsRunner& runner, Callee& callee) const
{
    const bool hasScopes =
        !isKnown(runner) &&
        (!runner.function.scopes.empty() || (runner.workspace && runner.workspace->hasScopes()));
    if (!hasScopes) {
        // A missing name is no error here: the callee stays empty, and it is left to the caller to
        // deal with that.
        callee.function.value = read(runner, true);
        return;
    }
    PropRef ref;
    if (runner.getWorkspace().searchForProperty(id, ref))
        callee.function = ref.object->get(id);
    // A record only holds variables and must not become the this-object; self is then left as it
    // was.
    if (ref.object->id != ID_RECORD)
        callee.self = Value::share(ref.object.get());
}

namespace
{

// Each place in the script where a free name stands has its own NameSite, so the first use
// searches and later ones go straight to the place while the epoch lasts.
class jsOpVariable : public jsOpcode
{
public:
    explicit jsOpVariable(int id) : name(id) {}

    Value value(jsRunner& runner) const override { return name.read(runner); }
    void genName(String& text) const override { text += DataPool::get().getSymbol(name.id); }
    Operand asOperand() const override { return {Operand::NAME, name.id, {}}; }
    bool isReference() const override { return true; }
    void store(jsRunner& runner, Value value) const override { name.store(runner, value); }
    void getCallee(jsRunner& runner, Callee& callee) const override
    {
        name.getCallee(runner, callee);
    }
    bool getRef(jsRunner& runner, PropRef& ref) const override
    {
        name.getRef(runner, ref);
        return true;
    }

private:
    const NameSite name;
};

// A variable or an argument of the running function.
class jsOpLocalVariable : public jsOpcode
{
public:
    jsOpLocalVariable(int slot, int id) : slot(slot), id(id) {}

    Value value(jsRunner& runner) const override { return keep(runner.slots[slot]); }
    bool test(jsRunner& runner) const override { return truthOf(runner.slots[slot]); }
    void genName(String& text) const override { text += DataPool::get().getSymbol(id); }
    Operand asOperand() const override { return {Operand::SLOT, slot, {}}; }
    bool isReference() const override { return true; }
    void getCallee(jsRunner& runner, Callee& callee) const override
    {
        // Unlike jsOpcode::getCallee this leaves self alone, so a called variable does not become
        // its own this-object.
        callee.function = value(runner);
    }
    void store(jsRunner& runner, Value value) const override
    {
        settle(value, id);
        assign(runner.slots[slot], value);
    }
    bool getRef(jsRunner& runner, PropRef& ref) const override
    {
        // A reference needs an object and an id, so the slot is reached through the function's
        // record by name.
        ref.object = ObjectRef(&runner.getWorkspace());
        ref.id = id;
        return true;
    }

protected:
    const int slot;
    const int id;
};

// A constant in a slot. The slot can hold HOLE, which must not get out to the script, so whatever
// would read the slot directly is overridden.
class jsOpConstVariable : public jsOpLocalVariable
{
public:
    using jsOpLocalVariable::jsOpLocalVariable;

    Value value(jsRunner& runner) const override
    {
        const Owned now(jsOpLocalVariable::value(runner));
        return now->tag == Value::HOLE ? Value() : keep(now);
    }
    // Back to the general test, which goes through value; the one of the base class would look at
    // a HOLE.
    bool test(jsRunner& runner) const override { return jsOpcode::test(runner); }
    Operand asOperand() const override { return {}; }
    void store(jsRunner& runner, Value value) const override
    {
        // The value was handed over, so it is released even though it is not stored. Outside
        // strict mode the assignment is silently ignored.
        drop(value);
        if (runner.engine.flags & ENGINE_STRICT)
            runner.fail(ERR_READONLY, id);
    }
};

// A variable that is found in the function's record by its name: at the top level, and where `with`
// or `catch` may have another one.
class jsOpNamedVariable : public jsOpcode
{
public:
    explicit jsOpNamedVariable(int id) : name(id) {}

    Value value(jsRunner& runner) const override
    {
        // The remembered place is tried first. If there is none, or it holds HOLE, the record is
        // searched by name; a missing name does not go to the host as in NameSite::readSlowly.
        const Value* const place = name.find(runner);
        if (place && place->tag != Value::HOLE)
            return keep(*place);
        PropRef ref;
        runner.getWorkspace().searchForLocalProperty(name.id, ref);
        return runner.unlessFailed(ref.object->get(name.id));
    }
    void genName(String& text) const override { text += DataPool::get().getSymbol(name.id); }
    Operand asOperand() const override { return {Operand::NAME, name.id, {}}; }
    bool isReference() const override { return true; }
    void getCallee(jsRunner& runner, Callee& callee) const override
    {
        name.getCallee(runner, callee);
    }
    void store(jsRunner& runner, Value value) const override
    {
        // The order matters: isWritable looks at the property that find has just brought up to
        // date. Without this check name.store could end in NameSite::storeSlowly, which searches
        // with searchForProperty instead of searchForLocalProperty.
        if (name.find(runner) && name.isWritable()) {
            name.store(runner, value);
            return;
        }
        Owned held(value);
        PropRef ref;
        getRef(runner, ref);
        jsHelpStore(runner, ref, held.give());
    }
    bool getRef(jsRunner& runner, PropRef& ref) const override
    {
        return runner.getWorkspace().searchForLocalProperty(name.id, ref);
    }

private:
    const NameSite name;
};

class jsOpThis : public jsOpcode
{
public:
    Value value(jsRunner& runner) const override { return Value::share(runner.thisObject); }
    bool test(jsRunner&) const override { return true; }
    void genName(String& text) const override { text += "this"; }
    Operand asOperand() const override { return {Operand::THIS, 0, {}}; }
};

class jsOpConstant : public jsOpcode
{
public:
    // Converted once, when the operation is made; each evaluation then only hands out another
    // share.
    explicit jsOpConstant(const Variant& constant) : constant(fromVariant(constant)) {}

    Value value(jsRunner&) const override { return keep(constant); }
    bool test(jsRunner&) const override { return truthOf(constant); }
    int execute(jsRunner&) const override { return NORMAL; }
    void genName(String& text) const override
    {
        const Owned itsText(textOf(constant));
        // Texts are shown in quotes, other constants bare: the text abc gives "abc", the number 5
        // gives 5.
        const char* const quote = constant->tag == Value::TEXT ? "\"" : "";
        text += quote;
        text += itsText->asText();
        text += quote;
    }
    Operand asOperand() const override { return {Operand::LITERAL, 0, constant}; }

private:
    const Owned constant;
};

} // namespace

OpPtr makeConstant(const Variant& value) { return std::make_unique<jsOpConstant>(value); }

OpPtr makeThis() { return std::make_unique<jsOpThis>(); }

OpPtr makeVariable(int id) { return std::make_unique<jsOpVariable>(id); }

OpPtr makeLocalVariable(int slot, int id, bool isConstant)
{
    // A negative slot means that the variable has to be found by name, and isConstant is then not
    // looked at. Slot 0 is an ordinary slot.
    if (slot < 0)
        return std::make_unique<jsOpNamedVariable>(id);
    if (isConstant)
        return std::make_unique<jsOpConstVariable>(slot, id);
    return std::make_unique<jsOpLocalVariable>(slot, id);
}

// --- What all operations share

bool jsOpcode::test(jsRunner& runner) const
{
    const Owned answer(value(runner));
    // A failed evaluation counts as false, whatever value it left.
    return truthOf(answer) && !runner.status;
}

// Any other value that is called is its own this-object.
void jsOpcode::getCallee(jsRunner& runner, Callee& callee) const
{
    callee.function = value(runner);
    // Function and this-object are owned separately, hence the second share.
    callee.self = keep(callee.function);
}

bool jsOpcode::getRef(jsRunner& runner, PropRef&) const
{
    // The default for operations that are no reference, such as constants; false tells the caller
    // that the reference was not filled in.
    runner.fail(ERR_CANNOTASSIGN);
    return false;
}

void jsOpcode::store(jsRunner& runner, Value value) const
{
    drop(value);
    runner.fail(ERR_CANNOTASSIGN);
}

int jsOpcode::run(jsRunner& runner, WQVariant& result) const
{
    const Owned answer(value(runner));
    // The result is filled in even after a failure, so the returned status must be checked first.
    toVariant(answer, result);
    return runner.status;
}

} // namespace QxScript
