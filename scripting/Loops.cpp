// Branches, loops and the jumps out of them.
#include "scripting/DataPool.h"
#include "scripting/Evaluation.h"
#include "scripting/Kernels.h"
#include "scripting/Names.h"
#include "scripting/Operands.h"
#include "scripting/Statements.h"

#include <limits>

using namespace QxCore;

namespace QxScript
{

namespace
{

// A block of one statement is that statement.
StatementPtr simplified(StatementPtr statement)
{
    StatementPtr only = statement ? statement->takeOnly() : nullptr;
    return only ? std::move(only) : std::move(statement);
}

class jsOpIf : public jsOpStatement
{
public:
    jsOpIf(OpPtr condition, StatementPtr then, StatementPtr otherwise)
        : condition(std::move(condition)), then(simplified(std::move(then))),
          otherwise(simplified(std::move(otherwise)))
    {
    }

    int complete(jsRunner& runner) const override
    {
        if (!enter(runner))
            return FAILED;
        const jsOpStatement* const branch = condition->test(runner) ? then.get() : otherwise.get();
        if (runner.status)
            return FAILED;
        return branch ? branch->complete(runner) : NORMAL;
    }

protected:
    void getInner(std::vector<const jsOpStatement*>& out) const override
    {
        out = {then.get(), otherwise.get()};
    }

private:
    const OpPtr condition;
    const StatementPtr then, otherwise;
};

class jsOpLoop : public jsOpStatement
{
public:
    explicit jsOpLoop(StatementPtr body) : body(simplified(std::move(body))) {}
    bool takesLabels() const override { return true; }

protected:
    void getInner(std::vector<const jsOpStatement*>& out) const override
    {
        out.push_back(body.get());
    }

    // One round. False: the loop ends with the completion.
    bool runBody(jsRunner& runner, int& completion) const
    {
        if (hasBreakpoint() && !stopAgain(runner)) {
            completion = FAILED;
            return false;
        }
        completion = body ? body->complete(runner) : NORMAL;
        if (completion && !goesOn(runner, completion))
            return false;
        runner.leaveLine(line); // the next round enters its lines again
        return true;
    }

    const StatementPtr body;

private:
    // The breakpoint of a line belongs to its first statement. So when the body shares the loop's
    // line, the loop stops for it in each round.
    bool stopAgain(jsRunner& runner) const
    {
        return !body || !body->findLine(line) || enter(runner);
    }

    bool goesOn(jsRunner& runner, int& completion) const
    {
        const bool isJump = completion == BROKEN || completion == CONTINUED;
        if (!isJump || (runner.label && !isTarget(runner.label)))
            return false;
        const bool isContinue = completion == CONTINUED;
        completion = NORMAL;
        return isContinue;
    }
};

class jsOpDo : public jsOpLoop
{
public:
    jsOpDo(StatementPtr body, OpPtr condition)
        : jsOpLoop(std::move(body)), condition(std::move(condition))
    {
    }

    int complete(jsRunner& runner) const override
    {
        if (!enter(runner))
            return FAILED;
        int completion = NORMAL;
        do {
            if (!runner.good())
                return FAILED;
            if (!runBody(runner, completion))
                return completion;
        } while (condition->test(runner));
        return runner.status;
    }

private:
    const OpPtr condition;
};

// `while` is a `for` with a condition only.
class jsOpFor : public jsOpLoop
{
public:
    jsOpFor(OpPtr first, OpPtr condition, OpPtr step, StatementPtr body)
        : jsOpLoop(std::move(body)), first(std::move(first)), condition(std::move(condition)),
          step(std::move(step))
    {
    }

    int complete(jsRunner& runner) const override
    {
        if (!enter(runner))
            return FAILED;
        if (first)
            first->execute(runner);
        int completion = NORMAL;
        while (!runner.status) {
            if (!runner.good())
                return FAILED;
            if (condition && !condition->test(runner))
                return runner.status;
            if (!runBody(runner, completion))
                return completion;
            if (step)
                step->execute(runner);
        }
        return FAILED;
    }

private:
    const OpPtr first, condition, step;
};

// --- The counting loop. Its variable stays where it is, so what the body assigns counts.

struct CounterSlot {
    Value* find(jsRunner& runner) const { return &runner.slots[slot]; }
    void findOwner(jsRunner&, PropRef&) const {}

    int slot;
};

struct CounterName {
    Value* find(jsRunner& runner) const
    {
        Value* const place = name.find(runner);
        return place && name.isWritable() ? place : nullptr;
    }
    // Only what isn't remembered can be a property of something else than the global object.
    void findOwner(jsRunner& runner, PropRef& owner) const
    {
        if (!name.find(runner))
            name.getRef(runner, owner);
    }

    NameSite name;
};

template<class Counter, class Order, class Limit> class jsOpSimpleFor : public jsOpLoop
{
public:
    jsOpSimpleFor(OpPtr variable, Counter counter, double start, double increment, Limit limit,
                  StatementPtr body)
        : jsOpLoop(std::move(body)), variable(std::move(variable)), counter(counter),
          start(Value::compact(start)), increment(Value::compact(increment)),
          limit(std::move(limit))
    {
    }

    int complete(jsRunner& runner) const override
    {
        if (!enter(runner))
            return FAILED;
        variable->store(runner, start);
        PropRef owner;
        counter.findOwner(runner, owner);
        if (runner.status)
            return FAILED;
        int completion = NORMAL;
        do {
            if (!isWithin(runner))
                return runner.status;
            if (!runBody(runner, completion))
                return completion;
            if (!runner.good())
                return FAILED;
        } while (!isGone(runner, owner) && count(runner));
        return runner.status;
    }

private:
    bool isWithin(jsRunner& runner) const
    {
        const Operated<Limit> last(limit, runner);
        const Value* const at = counter.find(runner);
        if (at && at->tag == Value::INTEGER && last->tag == Value::INTEGER)
            return Order::test(at->asInteger(), last->asInteger());
        if (runner.status)
            return false;
        const Owned now(at ? keep(*at) : variable->value(runner));
        const double a = numberOf(now), b = numberOf(last);
        return !runner.status && Order::test(a, b);
    }

    // The body may delete the variable. As a global one it is undefined then, which is an error; in
    // any other object it comes back as NaN, and the loop ends.
    static bool isGone(jsRunner& runner, const PropRef& owner)
    {
        if (!owner.object || owner.object.get() == runner.engine.getGlobal())
            return false;
        const Property* const property = owner.object->own(owner.id);
        if (!property || !property->isDeleted())
            return false;
        owner.object->write(owner.id, Value(std::numeric_limits<double>::quiet_NaN()));
        return true;
    }

    // False when the variable can't be counted any more.
    bool count(jsRunner& runner) const
    {
        Value next;
        Value* const at = counter.find(runner);
        if (at && at->tag == Value::INTEGER && increment.tag == Value::INTEGER &&
            AddKernel::integers(at->asInteger(), increment.asInteger(), next)) {
            *at = next;
            return true;
        }
        const Owned now(at ? keep(*at) : variable->value(runner));
        const double number = numberOf(now);
        if (runner.status)
            return false;
        variable->store(runner, Value::compact(number + increment.asNumber()));
        if (runner.status || counter.find(runner))
            return !runner.status;
        const Owned stored(variable->value(runner)); // somebody may have refused it
        return !runner.status && numberOf(stored) != number;
    }

    const OpPtr variable;
    const Counter counter;
    const Value start, increment;
    const Limit limit;
};

class jsOpForIn : public jsOpLoop
{
public:
    jsOpForIn(OpPtr variable, OpPtr object, StatementPtr body)
        : jsOpLoop(std::move(body)), variable(std::move(variable)), object(std::move(object))
    {
    }

    int complete(jsRunner& runner) const override
    {
        if (!enter(runner))
            return FAILED;
        const ObjectRef held = jsHelpGetAsObject(runner, *object);
        if (!held)
            return FAILED;
        SimpleArray names; // as they are now
        held->getProperties(names, ENUM_FORIN);
        int completion = NORMAL;
        for (int i = 0; i < names.size(); ++i) {
            variable->store(runner, Value(DataPool::get().getSymbol(static_cast<int>(names[i]))));
            if (runner.status)
                return FAILED;
            if (!runBody(runner, completion))
                return completion;
            if (!runner.good())
                return FAILED;
        }
        return runner.status;
    }

private:
    const OpPtr variable, object;
};

// --- Jumps

class jsOpSwitch : public jsOpStatement
{
public:
    jsOpSwitch(OpPtr discriminant, std::vector<SwitchGroup> groups)
        : discriminant(std::move(discriminant)), groups(std::move(groups))
    {
    }

    int complete(jsRunner& runner) const override
    {
        if (!enter(runner))
            return FAILED;
        const Owned value(discriminant->value(runner));
        if (runner.status)
            return FAILED;
        for (size_t i = find(runner, value); i < groups.size() && !runner.status; ++i) {
            const int completion =
                groups[i].statements ? groups[i].statements->complete(runner) : NORMAL;
            if (completion == BROKEN && (!runner.label || isTarget(runner.label)))
                return NORMAL;
            if (completion)
                return completion;
        }
        return runner.status;
    }
    bool takesLabels() const override { return true; }

protected:
    void getInner(std::vector<const jsOpStatement*>& out) const override
    {
        for (const SwitchGroup& group : groups)
            out.push_back(group.statements.get());
    }

private:
    size_t find(jsRunner& runner, Value value) const
    {
        size_t byDefault = groups.size();
        for (size_t i = 0; i < groups.size(); ++i) {
            for (const OpPtr& each : groups[i].cases) {
                if (!each) {
                    byDefault = i;
                    continue;
                }
                const Owned candidate(each->value(runner));
                if (runner.status || jsHelpSame(value, candidate))
                    return i;
            }
        }
        return byDefault;
    }

    const OpPtr discriminant;
    const std::vector<SwitchGroup> groups;
};

class jsOpBreak : public jsOpStatement
{
public:
    jsOpBreak(int label, int completion) : label(label), completion(completion) {}

    int complete(jsRunner& runner) const override
    {
        if (!enter(runner))
            return FAILED;
        runner.label = label;
        return completion;
    }

private:
    const int label;
    const int completion;
};

template<class Order>
StatementPtr makeCounting(OpPtr variable, double start, double increment, OpPtr limit,
                          StatementPtr body)
{
    const Operand place = variable->asOperand();
    return withOperand(std::move(limit), [&](auto last) -> StatementPtr {
        typedef decltype(last) Limit;
        if (place.kind == Operand::SLOT)
            return std::make_unique<jsOpSimpleFor<CounterSlot, Order, Limit>>(
                std::move(variable), CounterSlot{place.slot}, start, increment, std::move(last),
                std::move(body));
        return std::make_unique<jsOpSimpleFor<CounterName, Order, Limit>>(
            std::move(variable), CounterName{NameSite(place.slot)}, start, increment,
            std::move(last), std::move(body));
    });
}

} // namespace

StatementPtr makeIf(OpPtr condition, StatementPtr then, StatementPtr otherwise)
{
    return std::make_unique<jsOpIf>(std::move(condition), std::move(then), std::move(otherwise));
}

StatementPtr makeWhile(OpPtr condition, StatementPtr body)
{
    return makeFor(nullptr, std::move(condition), nullptr, std::move(body));
}

StatementPtr makeDo(StatementPtr body, OpPtr condition)
{
    return std::make_unique<jsOpDo>(std::move(body), std::move(condition));
}

StatementPtr makeFor(OpPtr first, OpPtr condition, OpPtr step, StatementPtr body)
{
    return std::make_unique<jsOpFor>(std::move(first), std::move(condition), std::move(step),
                                     std::move(body));
}

StatementPtr makeSimpleFor(OpPtr variable, double start, double increment, OpPtr limit,
                           int comparison, StatementPtr body)
{
    switch (comparison) {
    case OP_LESS:
        return makeCounting<OrderKernel<OP_LESS>>(std::move(variable), start, increment,
                                                  std::move(limit), std::move(body));
    case OP_LESSEQUAL:
        return makeCounting<OrderKernel<OP_LESSEQUAL>>(std::move(variable), start, increment,
                                                       std::move(limit), std::move(body));
    case OP_GREATER:
        return makeCounting<OrderKernel<OP_GREATER>>(std::move(variable), start, increment,
                                                     std::move(limit), std::move(body));
    default:
        return makeCounting<OrderKernel<OP_GREATEREQUAL>>(std::move(variable), start, increment,
                                                          std::move(limit), std::move(body));
    }
}

StatementPtr makeForIn(OpPtr variable, OpPtr object, StatementPtr body)
{
    return std::make_unique<jsOpForIn>(std::move(variable), std::move(object), std::move(body));
}

StatementPtr makeSwitch(OpPtr discriminant, std::vector<SwitchGroup> groups)
{
    return std::make_unique<jsOpSwitch>(std::move(discriminant), std::move(groups));
}

StatementPtr makeBreak(int label) { return std::make_unique<jsOpBreak>(label, BROKEN); }

StatementPtr makeContinue(int label) { return std::make_unique<jsOpBreak>(label, CONTINUED); }

int jsOpReturn::complete(jsRunner& runner) const
{
    assign(runner.result, evaluate(runner));
    return runner.status ? FAILED : RETURNED;
}

StatementPtr makeReturn(OpPtr value) { return std::make_unique<jsOpReturn>(std::move(value)); }

} // namespace QxScript
