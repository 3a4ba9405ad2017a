// The forms in which an operation may have its operands. Variables of the running function and
// literals are read in place; everything else is run, and owned. The forms are template arguments
// of the operations, chosen when these are made (withOperand, withTarget).
#pragma once

#include "scripting/Opcode.h"

#include <utility>

namespace QxScript
{

struct SlotOperand {
    static constexpr bool OWNS = false;

    Value get(jsRunner& runner) const { return loaded(runner.slots[slot]); }

    OpPtr source;
    int slot;
};

struct LiteralOperand {
    static constexpr bool OWNS = false;

    Value get(jsRunner&) const { return value; }

    OpPtr source;
    Value value; // the source's
};

struct ThisOperand {
    static constexpr bool OWNS = false;

    Value get(jsRunner& runner) const { return Value::object(runner.thisObject); }

    OpPtr source;
};

struct AnyOperand {
    static constexpr bool OWNS = true;

    Value get(jsRunner& runner) const { return source->value(runner); }

    OpPtr source;
};

// What an operand gave, until the operation is done with it. With KEPT it must stay good while
// scripts run.
template<class Form, bool KEPT = false> class Operated
{
public:
    static constexpr bool OWNS = Form::OWNS || KEPT;

    Operated(const Form& form, jsRunner& runner) : value(form.get(runner))
    {
        if (KEPT && !Form::OWNS)
            value = keep(value);
    }
    Operated(const Operated&) = delete;
    Operated& operator=(const Operated&) = delete;
    ~Operated()
    {
        if (OWNS)
            drop(value);
    }

    Value give() { return OWNS ? std::exchange(value, Value()) : keep(value); }
    operator Value() const { return value; }
    const Value* operator->() const { return &value; }

    Value value;
};

// Calls make with the form of an operand.
template<class Make> auto withOperand(OpPtr source, Make make)
{
    const Operand operand = source->asOperand();
    if (operand.kind == Operand::SLOT)
        return make(SlotOperand{std::move(source), operand.slot});
    if (operand.kind == Operand::LITERAL)
        return make(LiteralOperand{std::move(source), operand.literal});
    return make(AnyOperand{std::move(source)});
}

// The same for an operand that is an object most of the time.
template<class Make> auto withTarget(OpPtr source, Make make)
{
    const Operand operand = source->asOperand();
    if (operand.kind == Operand::SLOT)
        return make(SlotOperand{std::move(source), operand.slot});
    if (operand.kind == Operand::THIS)
        return make(ThisOperand{std::move(source)});
    return make(AnyOperand{std::move(source)});
}

} // namespace QxScript
