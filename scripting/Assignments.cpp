// Assignments, compound ones, "++" and "--". The value is evaluated before the object and the index
// that it goes to.
#include "scripting/DataPool.h"
#include "scripting/Kernels.h"
#include "scripting/Names.h"
#include "scripting/Operands.h"
#include "scripting/Operations.h"

using namespace QxCore;

namespace QxScript
{

namespace
{

class jsOpAssign : public jsOpcode
{
public:
    jsOpAssign(OpPtr target, OpPtr source) : target(std::move(target)), source(std::move(source)) {}

    Value value(jsRunner& runner) const override
    {
        Owned result(source->value(runner));
        if (result->tag == Value::UNDEFINED && runner.status)
            return Value();
        target->store(runner, keep(result));
        return runner.status ? Value() : result.give();
    }
    int execute(jsRunner& runner) const override
    {
        const Value result = source->value(runner);
        if (result.tag != Value::UNDEFINED || !runner.status)
            target->store(runner, result);
        return runner.status;
    }
    void genName(String& text) const override
    {
        target->genName(text);
        text += '=';
        source->genName(text);
    }

protected:
    const OpPtr target, source;
};

// A variable of the running function takes the value in place.
class jsOpLocalAssign : public jsOpcode
{
public:
    jsOpLocalAssign(OpPtr target, int slot, OpPtr source)
        : target(std::move(target)), source(std::move(source)), slot(slot)
    {
    }

    Value value(jsRunner& runner) const override
    {
        jsOpLocalAssign::execute(runner);
        return runner.status ? Value() : keep(runner.slots[slot]);
    }
    int execute(jsRunner& runner) const override
    {
        const Value result = source->value(runner);
        if (result.tag == Value::OBJECT && result.asObject()->unsettled)
            target->store(runner, result);
        else if (result.tag != Value::UNDEFINED || !runner.status)
            assign(runner.slots[slot], result);
        return runner.status;
    }
    void genName(String& text) const override
    {
        target->genName(text);
        text += '=';
        source->genName(text);
    }

protected:
    const OpPtr target, source;

private:
    const int slot;
};

class jsOpConstAssign : public jsOpcode
{
public:
    jsOpConstAssign(int slot, int id, OpPtr source) : slot(slot), id(id), source(std::move(source))
    {
    }

    Value value(jsRunner& runner) const override
    {
        Owned result(source->value(runner));
        if (runner.status)
            return Value();
        settle(result, id);
        if (slot >= 0 && runner.slots[slot].tag == Value::HOLE)
            runner.slots[slot] = keep(result);
        else
            runner.getWorkspace().setConst(id, slot, keep(result));
        return runner.status ? Value() : result.give();
    }
    void genName(String& text) const override
    {
        text += "const ";
        text += DataPool::get().getSymbol(id);
        text += '=';
        source->genName(text);
    }

private:
    const int slot;
    const int id;
    const OpPtr source;
};

// A `var` or `const` statement has no value.
class jsOpDeclaration : public jsOpcode
{
public:
    explicit jsOpDeclaration(OpPtr assignment) : assignment(std::move(assignment)) {}

    Value value(jsRunner& runner) const override
    {
        assignment->execute(runner);
        return Value();
    }
    int execute(jsRunner& runner) const override { return assignment->execute(runner); }
    void genName(String& text) const override { assignment->genName(text); }

private:
    const OpPtr assignment;
};

// --- Compound assignments

// Appends in place, where nothing is copied when nobody else has the text. False when another one
// has come to the place since old was read there.
bool grow(Value& place, Owned& old, Value tail)
{
    if (place.tag != Value::TEXT || place.pointer != old->pointer)
        return false;
    old = Value();
    extend(place, tail);
    return true;
}

// To members, and to names that must be looked for. What is missing counts as undefined.
template<class Kernel, class Right>
Value updateRef(jsRunner& runner, const jsOpcode& target, const Right& right)
{
    PropRef ref;
    if (!target.getRef(runner, ref))
        return Value();
    Value* place = ref.object->place(ref.id);
    Owned old(place ? keep(*place) : ref.object->get(ref.id));
    if (runner.status)
        return Value();
    const Operated<Right> b(right, runner);
    if (runner.status)
        return Value();
    if (Right::OWNS) // scripts may have run
        place = ref.object->place(ref.id);
    Owned result(fastResult<Kernel>(old, b));
    if (result->tag != Value::HOLE) {
        if (place) {
            assign(*place, result);
            return result;
        }
    } else if (Kernel::OPERATION == OP_ADD && old->tag == Value::TEXT && b->tag != Value::OBJECT) {
        if (place && grow(*place, old, b))
            return keep(*place);
        result = appended(old.give(), b);
    } else {
        result = binary(runner, Kernel::OPERATION, old, b);
    }
    if (runner.status)
        return Value();
    jsHelpStore(runner, ref, keep(result));
    return runner.status ? Value() : result.give();
}

// To names whose place is known. The right side may run scripts, which may change the variable: its
// place is looked up again, and a text is owned meanwhile.

struct SlotPlace {
    Value* find(jsRunner& runner) const { return &runner.slots[slot]; }

    int slot;
};

struct NamePlace {
    Value* find(jsRunner& runner) const
    {
        Value* const place = name.find(runner);
        return place && name.isWritable() && place->tag != Value::HOLE ? place : nullptr;
    }

    NameSite name;
};

// Of an object that a variable or `this` leads to, maybe over others.
class MemberPlace
{
public:
    explicit MemberPlace(const Operand& member) : first(getFirst(member)), name(first.slot)
    {
        for (Operand at = member; at.kind == Operand::MEMBER; at = at.object->asOperand())
            path.insert(path.begin(), at.slot);
    }

    Value* find(jsRunner& runner) const
    {
        Object* object = runner.thisObject;
        if (first.kind != Operand::THIS) {
            const Value* const variable =
                first.kind == Operand::SLOT ? &runner.slots[first.slot] : name.find(runner);
            object = variable ? variable->getObject() : nullptr;
        }
        Value* at = nullptr;
        for (const int id : path) {
            at = object ? object->place(id) : nullptr;
            object = at ? at->getObject() : nullptr;
        }
        return at;
    }

private:
    static Operand getFirst(const Operand& place)
    {
        return place.kind == Operand::MEMBER ? getFirst(place.object->asOperand()) : place;
    }

    const Operand first;
    const NameSite name; // if that is one
    std::vector<int> path;
};

// s = s + a + b: as with "+=", a text grows in place.
template<class Assign, class Place> class jsOpAppend : public Assign
{
public:
    template<class... Parts>
    jsOpAppend(Place place, std::vector<const jsOpcode*> terms, Parts... parts)
        : Assign(std::move(parts)...), place(place), terms(std::move(terms))
    {
    }

    Value value(jsRunner& runner) const override
    {
        Owned sum;
        if (wasText && append(runner, sum))
            return sum.give();
        const Value other = Assign::value(runner);
        wasText = other.tag == Value::TEXT;
        return other;
    }
    int execute(jsRunner& runner) const override
    {
        drop(value(runner));
        return runner.status;
    }

private:
    // False when the place has no text. After an error there is no sum.
    bool append(jsRunner& runner, Owned& result) const
    {
        Value* at = place.find(runner);
        if (!at || at->tag != Value::TEXT)
            return false;
        Owned sum(keep(*at)), tail{Value(String())};
        for (const jsOpcode* const term : terms) {
            const Owned added(term->value(runner));
            if (runner.status)
                return true;
            if (sum->tag == Value::TEXT && added->tag != Value::OBJECT) {
                tail = appended(tail.give(), added);
                continue;
            }
            // Objects may have an operator, which sees what there is so far.
            if (sum->tag == Value::TEXT) {
                sum = appended(sum.give(), tail);
                tail = Value(String());
            }
            sum = binary(runner, OP_ADD, sum, added);
            if (runner.status)
                return true;
        }
        at = place.find(runner);
        if (at && sum->tag == Value::TEXT && grow(*at, sum, tail)) {
            result = keep(*at);
            return true;
        }
        if (sum->tag == Value::TEXT)
            sum = appended(sum.give(), tail);
        this->target->store(runner, keep(sum));
        if (!runner.status)
            result = sum.give();
        return true;
    }

    const Place place;
    const std::vector<const jsOpcode*> terms; // the source's
    mutable bool wasText = false;             // the last sum: numbers needn't look for the place
};

template<class Kernel, class Place, class Right> class jsOpUpdate : public jsOpcode
{
public:
    jsOpUpdate(OpPtr target, Place place, Right right)
        : target(std::move(target)), place(place), right(std::move(right))
    {
    }

    Value value(jsRunner& runner) const override
    {
        Owned stored;
        const Value* const at = update(runner, &stored);
        return runner.status ? Value() : at ? keep(*at) : stored.give();
    }
    int execute(jsRunner& runner) const override
    {
        update(runner, nullptr);
        return runner.status;
    }
    void genName(String& text) const override
    {
        target->genName(text);
        text += DataPool::get().getSymbol(Kernel::OPERATION);
        text += '=';
        right.source->genName(text);
    }

private:
    // Where the new value is. Null when it went a longer way; then stored, if given, receives it.
    const Value* update(jsRunner& runner, Owned* stored) const
    {
        Value* at = place.find(runner);
        if (!at)
            return updateSlowly(runner, stored);
        if (at->isNumeric()) {
            const Value old = *at;
            const Operated<Right> b(right, runner);
            if (Right::OWNS && !(at = place.find(runner)))
                return storeSlowly(runner, old, b, stored);
            const Value result = fastResult<Kernel>(old, b);
            if (result.tag == Value::HOLE)
                return runner.status ? nullptr : finish(runner, at, old, b, stored);
            assign(*at, result);
            return at;
        }
        Owned old(keep(*at));
        const Operated<Right> b(right, runner);
        if (runner.status)
            return nullptr;
        if (Right::OWNS && !(at = place.find(runner)))
            return storeSlowly(runner, old, b, stored);
        if (Kernel::OPERATION == OP_ADD && old->tag == Value::TEXT && b->tag != Value::OBJECT) {
            if (!grow(*at, old, b))
                assign(*at, appended(old.give(), b));
            return at;
        }
        return finish(runner, at, old, b, stored);
    }

    // The operators of objects run scripts, too.
    const Value* finish(jsRunner& runner, Value* at, Value old, Value b, Owned* stored) const
    {
        if (old.tag == Value::OBJECT || b.tag == Value::OBJECT)
            return storeSlowly(runner, old, b, stored);
        const Value result = binary(runner, Kernel::OPERATION, old, b);
        assign(*at, result);
        return at;
    }

    const Value* storeSlowly(jsRunner& runner, Value old, Value b, Owned* stored) const
    {
        Owned result(binary(runner, Kernel::OPERATION, old, b));
        if (runner.status)
            return nullptr;
        if (stored)
            *stored = keep(result);
        target->store(runner, result.give());
        return nullptr;
    }

    const Value* updateSlowly(jsRunner& runner, Owned* stored) const
    {
        Owned result(updateRef<Kernel>(runner, *target, right));
        if (stored)
            *stored = result.give();
        return nullptr;
    }

    const OpPtr target;
    const Place place;
    const Right right;
};

template<class Kernel, class Right> class jsOpRefUpdate : public jsOpcode
{
public:
    jsOpRefUpdate(OpPtr target, Right right) : target(std::move(target)), right(std::move(right)) {}

    Value value(jsRunner& runner) const override
    {
        return updateRef<Kernel>(runner, *target, right);
    }
    void genName(String& text) const override
    {
        target->genName(text);
        text += DataPool::get().getSymbol(Kernel::OPERATION);
        text += '=';
        right.source->genName(text);
    }

private:
    const OpPtr target;
    const Right right;
};

// --- "++" and "--"

class jsOpIncDec : public jsOpcode
{
public:
    jsOpIncDec(OpPtr target, int delta, bool isPostfix)
        : target(std::move(target)), delta(delta), isPostfix(isPostfix)
    {
    }

    Value value(jsRunner& runner) const override
    {
        PropRef ref;
        if (!target->getRef(runner, ref))
            return Value();
        Value* const place = ref.object->place(ref.id);
        Value counted;
        if (place && place->tag == Value::INTEGER &&
            AddKernel::integers(place->asInteger(), delta, counted)) {
            const Value before = std::exchange(*place, counted);
            return isPostfix ? before : counted;
        }
        Owned old;
        if (!ref.object->read(ref.id, old.value)) {
            // Nothing is made here: only a variable must exist.
            return target->asOperand().kind == Operand::NAME ? runner.fail(ERR_UNDEFINED, ref.id)
                                                             : Value(NAN);
        }
        const double number = numberOf(old);
        if (runner.status)
            return Value();
        const Value result = Value::compact(number + delta);
        ref.object->write(ref.id, result);
        return runner.unlessFailed(isPostfix ? Value::compact(number) : result);
    }
    void genName(String& text) const override
    {
        const char* const sign = delta > 0 ? "++" : "--";
        if (!isPostfix)
            text += sign;
        target->genName(text);
        if (isPostfix)
            text += sign;
    }

protected:
    const OpPtr target;
    const int delta;
    const bool isPostfix;
};

// Of a variable: numbers are counted in place.
template<class Place> class jsOpCount : public jsOpIncDec
{
public:
    jsOpCount(OpPtr target, Place place, int delta, bool isPostfix)
        : jsOpIncDec(std::move(target), delta, isPostfix), place(place)
    {
    }

    Value value(jsRunner& runner) const override
    {
        Value* const at = place.find(runner);
        if (!at || !at->isNumeric())
            return jsOpIncDec::value(runner);
        const Value old = *at;
        if (old.tag != Value::INTEGER || !AddKernel::integers(old.asInteger(), delta, *at))
            *at = Value::compact(old.asNumber() + delta);
        return isPostfix ? old : *at;
    }

private:
    const Place place;
};

OpPtr makeCompound(OpPtr target, int operation, OpPtr value)
{
    const Operand place = target->asOperand();
    return withArithmetic(operation, [&](auto kernel) {
        typedef decltype(kernel) Kernel;
        return withOperand(std::move(value), [&](auto right) -> OpPtr {
            typedef decltype(right) Right;
            if (place.kind != Operand::SLOT && place.kind != Operand::NAME)
                return std::make_unique<jsOpRefUpdate<Kernel, Right>>(std::move(target),
                                                                      std::move(right));
            if (place.kind == Operand::SLOT)
                return std::make_unique<jsOpUpdate<Kernel, SlotPlace, Right>>(
                    std::move(target), SlotPlace{place.slot}, std::move(right));
            return std::make_unique<jsOpUpdate<Kernel, NamePlace, Right>>(
                std::move(target), NamePlace{NameSite(place.slot)}, std::move(right));
        });
    });
}

// Whether both name the same place, and reading it has no other effect.
bool isSamePlace(const Operand& a, const Operand& b)
{
    if (a.kind != b.kind || a.slot != b.slot)
        return false;
    if (a.kind == Operand::MEMBER)
        return isSamePlace(a.object->asOperand(), b.object->asOperand());
    return a.kind != Operand::ANY && a.kind != Operand::LITERAL;
}

// What value adds to the place that it goes to; nothing when it is no such sum.
std::vector<const jsOpcode*> getAdded(const Operand& place, const jsOpcode& value)
{
    std::vector<const jsOpcode*> terms;
    if (place.kind == Operand::ANY || !value.getTerms(terms))
        return {};
    const bool isCounting = terms.size() == 2 && terms[1]->asOperand().literal.isNumeric();
    if (isCounting || !isSamePlace(place, terms[0]->asOperand()))
        return {};
    terms.erase(terms.begin());
    return terms;
}

OpPtr makePlainAssign(OpPtr target, OpPtr value)
{
    const Operand place = target->asOperand();
    std::vector<const jsOpcode*> added = getAdded(place, *value);
    if (place.kind == Operand::SLOT) {
        if (added.empty())
            return std::make_unique<jsOpLocalAssign>(std::move(target), place.slot,
                                                     std::move(value));
        return std::make_unique<jsOpAppend<jsOpLocalAssign, SlotPlace>>(
            SlotPlace{place.slot}, std::move(added), std::move(target), place.slot,
            std::move(value));
    }
    if (added.empty())
        return std::make_unique<jsOpAssign>(std::move(target), std::move(value));
    if (place.kind == Operand::MEMBER)
        return std::make_unique<jsOpAppend<jsOpAssign, MemberPlace>>(
            MemberPlace(place), std::move(added), std::move(target), std::move(value));
    return std::make_unique<jsOpAppend<jsOpAssign, NamePlace>>(
        NamePlace{NameSite(place.slot)}, std::move(added), std::move(target), std::move(value));
}

} // namespace

OpPtr makeAssign(OpPtr target, int operation, OpPtr value, bool isDeclaration)
{
    OpPtr made = operation == OP_ASSIGN
                     ? makePlainAssign(std::move(target), std::move(value))
                     : makeCompound(std::move(target), operation, std::move(value));
    return isDeclaration ? std::make_unique<jsOpDeclaration>(std::move(made)) : std::move(made);
}

OpPtr makeConstAssign(int slot, int id, OpPtr value, bool isDeclaration)
{
    OpPtr made = std::make_unique<jsOpConstAssign>(slot, id, std::move(value));
    return isDeclaration ? std::make_unique<jsOpDeclaration>(std::move(made)) : std::move(made);
}

OpPtr makeIncDec(OpPtr target, int delta, bool isPostfix)
{
    const Operand place = target->asOperand();
    if (place.kind == Operand::SLOT)
        return std::make_unique<jsOpCount<SlotPlace>>(std::move(target), SlotPlace{place.slot},
                                                      delta, isPostfix);
    if (place.kind == Operand::NAME)
        return std::make_unique<jsOpCount<NamePlace>>(
            std::move(target), NamePlace{NameSite(place.slot)}, delta, isPostfix);
    return std::make_unique<jsOpIncDec>(std::move(target), delta, isPostfix);
}

} // namespace QxScript
