// Statements as operations, and how the code generator makes them. Like the operations of
// expressions they take over what they are given; a null statement or operation is one that isn't
// there.
#pragma once

#include "scripting/Engine.h"
#include "scripting/Opcode.h"
#include "scripting/ScopeInfo.h"
#include "scripting/ScriptFunction.h"
#include "scripting/WQContext.h"

#include <algorithm>

namespace QxScript
{

class jsOpFunction;

class jsOpStatement : public jsOpcode
{
public:
    struct Breakpoint {
        int line;
        QxCore::String condition;
        Script::BPStatus status;
    };

    virtual int complete(jsRunner& runner) const = 0; // a Completion
    Value value(jsRunner& runner) const override;
    virtual bool takesLabels() const { return false; } // ends jumps to its labels itself
    // The statement that a block consists of; null when it is more, or no block.
    virtual std::unique_ptr<jsOpStatement> takeOnly() { return nullptr; }

    // --- Breakpoints, by lines within the compiled text. A negative line means any.
    virtual const jsOpStatement* findLine(int at) const;
    virtual void getBreakpoints(QxCore::SimpleArray& lines) const;
    const Breakpoint* getBreakpoint(int at) const;
    void setBreakpoint(int at, const QxCore::String* condition, Script::BPStatus status) const;

    int line = -1; // from 0 within the compiled text; -1: none
    std::vector<int> labels;

protected:
    // The statements inside, for the search of lines.
    virtual void getInner(std::vector<const jsOpStatement*>&) const {}

    // What every statement does first. False: it must not run.
    bool enter(jsRunner& runner) const { return enter(runner, line); }
    bool enter(jsRunner& runner, int at) const
    {
        if (runner.line == at || at < 0)
            return true;
        runner.line = at;
        return !(runner.engine.watching || breakpoint) || newLine(runner, at);
    }

    bool isTarget(int label) const; // one of its labels
    bool hasBreakpoint() const { return breakpoint != nullptr; }

private:
    bool newLine(jsRunner& runner, int at) const;

    mutable std::unique_ptr<Breakpoint> breakpoint; // a debugger's, which may come while it runs
};

typedef std::unique_ptr<jsOpStatement> StatementPtr;

class jsOpReturn : public jsOpStatement
{
public:
    explicit jsOpReturn(OpPtr result) : result(std::move(result)) {}

    int complete(jsRunner& runner) const override;
    Value evaluate(jsRunner& runner) const // what it returns; the caller owns it
    {
        return enter(runner) && result ? result->value(runner) : Value();
    }

private:
    const OpPtr result;
};

// A block. Its functions exist before its first statement runs.
class jsOpStatements : public jsOpStatement
{
public:
    int complete(jsRunner& runner) const override;
    void append(StatementPtr statement) { statements.push_back(std::move(statement)); }
    void addFunction(std::unique_ptr<jsOpFunction> function);
    void addFunctionDecl(const jsOpFunction& function); // one inside an expression, which owns it
    bool isEmpty() const { return statements.empty() && functions.empty(); }
    std::unique_ptr<jsOpReturn> takeLastReturn(); // or null
    StatementPtr takeOnly() override;

protected:
    void getInner(std::vector<const jsOpStatement*>& out) const override;

private:
    static constexpr int NOSLOT = -1, UNKNOWN = -2;

    struct Hoisted {
        std::unique_ptr<jsOpFunction> function;
        mutable int slot; // of the variable that it goes to
    };

    void makeFunctions(jsRunner& runner) const;

    std::vector<StatementPtr> statements;
    std::vector<Hoisted> functions;
    std::vector<const jsOpFunction*> expressions;
};

// A script has one for all its import and export declarations. The id OP_MUL ("*") means
// everything.
class jsOpImportExport : public QxCore::Root
{
public:
    void addExport(int id);
    void addImport(int engineName, int id);
    void run(RealEngine& engine) const;

private:
    struct Import {
        int engineName;
        std::vector<int> ids;
    };

    std::vector<int> exports;
    std::vector<Import> imports;
    bool exportsAll = false;
};

// Puts the directives of a function in force while it runs.
class FlagsInForce
{
public:
    FlagsInForce(RealEngine& engine, int directives) : engine(engine), saved(engine.flags)
    {
        engine.flags = engine.baseFlags | directives;
    }
    FlagsInForce(const FlagsInForce&) = delete;
    FlagsInForce& operator=(const FlagsInForce&) = delete;
    ~FlagsInForce() { engine.flags = saved; }

private:
    RealEngine& engine;
    const int saved;
};

// The code of a function, or of a script's top level.
class jsOpFunction : public jsOpStatement
{
public:
    jsOpFunction(const ScopeInfo& info, int endLine);
    ~jsOpFunction() override;

    void setBody(std::unique_ptr<jsOpStatements> block);
    int complete(jsRunner& runner) const override; // of top-level code
    // Runs a function's body over slots that hold the arguments behind its variables. The caller
    // owns the answer.
    //
    // It is a part of its callers, because processors foresee only so many nested returns: deep
    // recursion waits at each native function between a call and the next.
    [[gnu::always_inline]] Value call(jsFunction& function, Object& self, StackSlots& slots,
                                      int count) const
    {
        std::fill(slots.values + constantFrom, slots.values + variableCount, Value::hole());
        jsRunner runner(*function.getEngine(), function, self, slots.values, count);
        if (isStackUsed())
            return runner.failTooDeep();
        Owned answer;
        if (enter(runner) && runner.good()) { // recursion needs no loop to be endless
            const FlagsInForce inForce(runner.engine, directives);
            const int completion = body ? body->complete(runner) : int(NORMAL);
            if (completion == RETURNED)
                answer = std::exchange(runner.result, Value());
            else if (completion == NORMAL && lastReturn)
                answer = lastReturn->evaluate(runner);
            if (runner.engine.watching && !runner.status)
                enter(runner, endLine);
        }
        if (runner.status)
            answer = Value();
        if (runner.workspace)
            leaveRecord(runner, slots);
        return answer.give();
    }
    const jsOpStatement* findLine(int at) const override;

    const QxCore::InterfacePtr<const ScopeInfo> info;
    const int endLine;                                    // of the closing brace
    std::unique_ptr<const jsOpImportExport> importExport; // of a script

    // The record of a call: variables, constants, then arguments.
    const int variableCount; // with the constants
    const int formalCount;
    const int constantFrom; // the first constant
    const int directives;   // EngineFlag

    // Code that runs inside a call can add names to its record. Then nothing that this function or
    // those inside it have found may be remembered.
    mutable bool hasDynamicNames = false;
    mutable bool losesName = false; // a call has given the function's own name another value

protected:
    void getInner(std::vector<const jsOpStatement*>& out) const override;

private:
    static void leaveRecord(jsRunner& runner, StackSlots& slots);
    void declareNames(jsRunner& runner) const;

    std::unique_ptr<jsOpStatements> body;
    // A `return` at the end of a function's body, which is run without a jump.
    std::unique_ptr<jsOpReturn> lastReturn;
};

// --- How statements are made. The line is set afterwards.

StatementPtr makeExpressionStatement(OpPtr expression);
StatementPtr makeIf(OpPtr condition, StatementPtr then, StatementPtr otherwise);
StatementPtr makeWhile(OpPtr condition, StatementPtr body); // without a condition it never ends
StatementPtr makeDo(StatementPtr body, OpPtr condition);
StatementPtr makeFor(OpPtr first, OpPtr condition, OpPtr step, StatementPtr body);
// for (variable = start; variable < limit; variable += increment), where the comparison is one of
// OP_LESS to OP_GREATEREQUAL and the variable a plain name.
StatementPtr makeSimpleFor(OpPtr variable, double start, double increment, OpPtr limit,
                           int comparison, StatementPtr body);
StatementPtr makeForIn(OpPtr variable, OpPtr object, StatementPtr body);

struct SwitchGroup {
    OpList cases; // a null entry is `default`
    StatementPtr statements;
};
StatementPtr makeSwitch(OpPtr discriminant, std::vector<SwitchGroup> groups);
StatementPtr makeBreak(int label); // 0: none
StatementPtr makeContinue(int label);
StatementPtr makeReturn(OpPtr value);
StatementPtr makeThrow(OpPtr value);

struct CatchClause {
    int name;
    OpPtr condition;
    StatementPtr block;
};
StatementPtr makeTry(StatementPtr block, std::vector<CatchClause> clauses, StatementPtr last);
StatementPtr makeWith(OpPtr object, StatementPtr body);
StatementPtr makeDebugger();
StatementPtr makeLabelled(std::vector<int> labels, StatementPtr statement);

// A function as a value. Its block should know of it (addFunctionDecl), for breakpoints.
OpPtr makeFunction(std::unique_ptr<jsOpFunction> function);

} // namespace QxScript
