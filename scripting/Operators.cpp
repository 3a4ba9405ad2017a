// Operators: arithmetic, comparisons, and the logical ones.
#include "scripting/DataPool.h"
#include "scripting/Evaluation.h"
#include "scripting/Kernels.h"
#include "scripting/Operands.h"
#include "scripting/Operations.h"

using namespace QxCore;

namespace QxScript
{

namespace
{

String nameOf(int operation) { return DataPool::get().getSymbol(operation); }

void nameBinary(String& text, const jsOpcode& left, int operation, const jsOpcode& right)
{
    left.genName(text);
    text += nameOf(operation);
    right.genName(text);
}

// An operator whose left side failed ends there: the right side doesn't start.
template<class Left> bool hasFailed(const Left& left, const jsRunner& runner)
{
    return Left::OWNS && left->tag == Value::UNDEFINED && runner.status;
}

template<class Kernel, class Left, class Right> class jsOpBinary : public jsOpcode
{
public:
    jsOpBinary(Left left, Right right) : left(std::move(left)), right(std::move(right)) {}

    Value value(jsRunner& runner) const override
    {
        Operated<Left, !Left::OWNS && Right::OWNS> a(left, runner);
        if (Right::OWNS && hasFailed(a, runner))
            return Value();
        const Operated<Right> b(right, runner);
        const Value result = fastResult<Kernel>(a, b);
        if (result.tag != Value::HOLE)
            return result;
        if (runner.status)
            return Value();
        if (Kernel::OPERATION == OP_ADD && a->tag != Value::OBJECT && b->tag != Value::OBJECT &&
            (a->tag == Value::TEXT || b->tag == Value::TEXT))
            return appended(a.give(), b);
        return binary(runner, Kernel::OPERATION, a, b);
    }

    bool getTerms(std::vector<const jsOpcode*>& terms) const override
    {
        if (Kernel::OPERATION != OP_ADD)
            return false;
        if (!left.source->getTerms(terms))
            terms.push_back(left.source.get());
        terms.push_back(right.source.get());
        return true;
    }

    void genName(String& text) const override
    {
        nameBinary(text, *left.source, Kernel::OPERATION, *right.source);
    }

private:
    const Left left;
    const Right right;
};

template<class Kernel, class Left, class Right> class jsOpCompare : public jsOpcode
{
public:
    jsOpCompare(Left left, Right right) : left(std::move(left)), right(std::move(right)) {}

    Value value(jsRunner& runner) const override
    {
        const bool answer = test(runner);
        return runner.status ? Value() : Value(answer);
    }

    bool test(jsRunner& runner) const override
    {
        const Operated<Left, !Left::OWNS && Right::OWNS> a(left, runner);
        if (Right::OWNS && hasFailed(a, runner))
            return false;
        const Operated<Right> b(right, runner);
        if (a->tag == Value::INTEGER && b->tag == Value::INTEGER)
            return Kernel::test(a->asInteger(), b->asInteger());
        if (a->isNumeric() && b->isNumeric())
            return Kernel::test(a->asNumber(), b->asNumber());
        if (runner.status)
            return false;
        if (Kernel::IS_EQUALITY && (a->isNothing() || b->isNothing())) {
            Object* const object = a->isNothing() ? b->getObject() : a->getObject();
            if (!object || !object->hasOperators())
                return (Kernel::IS_STRICT ? Kernel::test(a->tag, b->tag)
                                          : Kernel::test(a->isNothing(), b->isNothing())) &&
                       !runner.status; // an invalid object
        }
        const Owned answer(binary(runner, Kernel::OPERATION, a, b));
        return truthOf(answer) && !runner.status;
    }

    void genName(String& text) const override
    {
        nameBinary(text, *left.source, Kernel::OPERATION, *right.source);
    }

private:
    const Left left;
    const Right right;
};

// `in` and `instanceof`
class jsOpRelation : public jsOpcode
{
public:
    jsOpRelation(int operation, OpPtr left, OpPtr right)
        : operation(operation), left(std::move(left)), right(std::move(right))
    {
    }

    Value value(jsRunner& runner) const override
    {
        const Owned a(left->value(runner));
        if (runner.status)
            return Value();
        const Owned b(right->value(runner));
        return runner.status ? Value() : binary(runner, operation, a, b);
    }

    void genName(String& text) const override { nameBinary(text, *left, operation, *right); }

private:
    const int operation;
    const OpPtr left, right;
};

class jsOpLogAndOr : public jsOpcode
{
public:
    jsOpLogAndOr(bool isOr, OpPtr left, OpPtr right)
        : isOr(isOr), left(std::move(left)), right(std::move(right))
    {
    }

    Value value(jsRunner& runner) const override
    {
        Owned first(left->value(runner));
        return truthOf(first) == isOr || runner.status ? first.give() : right->value(runner);
    }

    bool test(jsRunner& runner) const override
    {
        if (left->test(runner))
            return isOr || right->test(runner);
        return isOr && !runner.status && right->test(runner);
    }

    void genName(String& text) const override
    {
        nameBinary(text, *left, isOr ? OP_OR : OP_AND, *right);
    }

private:
    const bool isOr;
    const OpPtr left, right;
};

class jsOpTernary : public jsOpcode
{
public:
    jsOpTernary(OpPtr condition, OpPtr first, OpPtr second)
        : condition(std::move(condition)), first(std::move(first)), second(std::move(second))
    {
    }

    Value value(jsRunner& runner) const override
    {
        if (condition->test(runner))
            return first->value(runner);
        return runner.status ? Value() : second->value(runner);
    }

private:
    const OpPtr condition, first, second;
};

class jsOpComma : public jsOpcode
{
public:
    explicit jsOpComma(OpList items) : items(std::move(items)) {}

    Value value(jsRunner& runner) const override
    {
        Owned last;
        for (const OpPtr& item : items) {
            last = item ? item->value(runner) : Value();
            if (runner.status)
                return Value();
        }
        return last.give();
    }

private:
    const OpList items;
};

// --- Operators with one operand

class jsOpNot : public jsOpcode
{
public:
    explicit jsOpNot(OpPtr operand) : operand(std::move(operand)) {}

    Value value(jsRunner& runner) const override
    {
        const bool answer = operand->test(runner);
        return runner.status ? Value() : Value(!answer);
    }
    bool test(jsRunner& runner) const override { return !operand->test(runner) && !runner.status; }
    void genName(String& text) const override
    {
        text += '!';
        operand->genName(text);
    }

private:
    const OpPtr operand;
};

class jsOpUnary : public jsOpcode
{
public:
    jsOpUnary(int operation, OpPtr operand) : operation(operation), operand(std::move(operand)) {}

    Value value(jsRunner& runner) const override
    {
        Owned a(operand->value(runner));
        if (operation == OP_COMPLEMENT && a->tag == Value::INTEGER)
            return Value(~a->asInteger());
        if (runner.status)
            return Value();
        if (operation == OP_TYPEOF)
            return jsHelpTypeof(a);
        if (operation == OP_VOID)
            return Value();
        if (a->tag == Value::OBJECT) {
            const Value answer = callOperator(runner, *a->asObject());
            if (answer.tag != Value::HOLE)
                return answer;
            a = runner.engine.toScalar(a.give(), false);
            if (runner.status)
                return Value();
        }
        if (operation == OP_COMPLEMENT)
            return Value(~integerOf(a));
        const double number = numberOf(a);
        return Value::compact(operation == OP_MINUS ? -number : number);
    }

    void genName(String& text) const override
    {
        text += nameOf(operation);
        if (operation == OP_TYPEOF || operation == OP_VOID)
            text += ' ';
        operand->genName(text);
    }

private:
    Value callOperator(jsRunner& runner, Object& object) const
    {
        if (!object.hasOperators())
            return Value::hole();
        const int wanted = operation == OP_PLUS    ? OP_ADD
                           : operation == OP_MINUS ? OP_SUB
                                                   : OP_COMPLEMENT;
        Property* const property = object.findOperator(wanted);
        const Owned function(property ? property->get(*property->owner) : Value());
        if (function->tag != Value::OBJECT || function->asObject()->callKind == Object::NOTCALLABLE)
            return Value::hole();
        const Value answer = function->asObject()->call(Value::object(&object), nullptr, 0);
        return answer.tag == Value::UNDEFINED && !runner.status ? Value::hole() : answer;
    }

    const int operation;
    const OpPtr operand;
};

// `delete` and `typeof` of a name or a member, which need not exist.
class jsOpUnaryRef : public jsOpcode
{
public:
    jsOpUnaryRef(int operation, OpPtr operand) : operation(operation), operand(std::move(operand))
    {
    }

    Value value(jsRunner& runner) const override
    {
        PropRef ref;
        if (!operand->getRef(runner, ref))
            return Value();
        if (operation == OP_DELETE)
            return Value(ref.object->propDelete(ref.id, false));
        const Owned now(ref.object->get(ref.id));
        return runner.status ? Value() : jsHelpTypeof(now);
    }

    void genName(String& text) const override
    {
        text += nameOf(operation);
        text += ' ';
        operand->genName(text);
    }

private:
    const int operation;
    const OpPtr operand;
};

template<template<class, class, class> class Operation, class Kernel>
OpPtr makeForms(OpPtr left, OpPtr right)
{
    return withOperand(std::move(left), [&right](auto a) {
        return withOperand(std::move(right), [&a](auto b) -> OpPtr {
            return std::make_unique<Operation<Kernel, decltype(a), decltype(b)>>(std::move(a),
                                                                                 std::move(b));
        });
    });
}

} // namespace

OpPtr makeBinary(int operation, OpPtr left, OpPtr right)
{
    switch (operation) {
    case OP_AND:
    case OP_OR:
        return std::make_unique<jsOpLogAndOr>(operation == OP_OR, std::move(left),
                                              std::move(right));
    case OP_IN:
    case OP_INSTANCEOF:
        return std::make_unique<jsOpRelation>(operation, std::move(left), std::move(right));
    case OP_LESS:
        return makeForms<jsOpCompare, OrderKernel<OP_LESS>>(std::move(left), std::move(right));
    case OP_LESSEQUAL:
        return makeForms<jsOpCompare, OrderKernel<OP_LESSEQUAL>>(std::move(left), std::move(right));
    case OP_GREATER:
        return makeForms<jsOpCompare, OrderKernel<OP_GREATER>>(std::move(left), std::move(right));
    case OP_GREATEREQUAL:
        return makeForms<jsOpCompare, OrderKernel<OP_GREATEREQUAL>>(std::move(left),
                                                                    std::move(right));
    case OP_EQUAL:
        return makeForms<jsOpCompare, OrderKernel<OP_EQUAL>>(std::move(left), std::move(right));
    case OP_NOTEQUAL:
        return makeForms<jsOpCompare, OrderKernel<OP_NOTEQUAL>>(std::move(left), std::move(right));
    case OP_SAME:
        return makeForms<jsOpCompare, OrderKernel<OP_SAME>>(std::move(left), std::move(right));
    case OP_NOTSAME:
        return makeForms<jsOpCompare, OrderKernel<OP_NOTSAME>>(std::move(left), std::move(right));
    default:
        return withArithmetic(operation, [&left, &right](auto kernel) {
            return makeForms<jsOpBinary, decltype(kernel)>(std::move(left), std::move(right));
        });
    }
}

OpPtr makeUnary(int operation, OpPtr operand)
{
    if (operation == OP_NOT)
        return std::make_unique<jsOpNot>(std::move(operand));
    if ((operation == OP_DELETE || operation == OP_TYPEOF) && operand->isReference())
        return std::make_unique<jsOpUnaryRef>(operation, std::move(operand));
    if (operation == OP_DELETE)
        return makeConstant(Variant(false)); // and the operand doesn't run
    return std::make_unique<jsOpUnary>(operation, std::move(operand));
}

OpPtr makeTernary(OpPtr condition, OpPtr first, OpPtr second)
{
    return std::make_unique<jsOpTernary>(std::move(condition), std::move(first), std::move(second));
}

OpPtr makeComma(OpList items) { return std::make_unique<jsOpComma>(std::move(items)); }

} // namespace QxScript
