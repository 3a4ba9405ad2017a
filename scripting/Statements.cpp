// Statements in general, blocks, and the code of functions.
#include "scripting/Statements.h"

#include "scripting/DataPool.h"
#include "scripting/Evaluation.h"
#include "scripting/ScriptFunction.h"

#include <algorithm>

using namespace QxCore;

namespace QxScript
{

// --- Lines and breakpoints

Value jsOpStatement::value(jsRunner& runner) const
{
    // The completion is dropped here, so a caller that must know of a jump has to use complete()
    // instead.
    complete(runner);
    return Value();
}

bool jsOpStatement::isTarget(int label) const
{
    for (const int each : labels) {
        if (each == label)
            return true;
    }
    return false;
}

// Searches depth first: the statement itself, then what getInner() lists, in that order. With a
// negative line the first statement that has any line is the answer, so the outermost one wins.
const jsOpStatement* jsOpStatement::findLine(int at) const
{
    if (at >= 0 ? line == at : line >= 0)
        return this;
    std::vector<const jsOpStatement*> inner;
    getInner(inner);
    // Entries can be null: jsOpFunction lists its body and its last return even when it has none.
    for (const jsOpStatement* const statement : inner) {
        const jsOpStatement* const found = statement ? statement->findLine(at) : nullptr;
        if (found)
            return found;
    }
    return nullptr;
}

// Takes the same path as findLine(), so the lines come in the order of the tree and aren't sorted.
// The breakpoint's own line is reported, since for a function it can be the closing brace instead
// of `line`.
void jsOpStatement::getBreakpoints(SimpleArray& lines) const
{
    if (breakpoint)
        lines.append(breakpoint->line);
    std::vector<const jsOpStatement*> inner;
    getInner(inner);
    for (const jsOpStatement* const statement : inner) {
        if (statement)
            statement->getBreakpoints(lines);
    }
}

// The line has to match too, because a function is entered at two lines, its own and endLine, but
// holds one breakpoint.
const jsOpStatement::Breakpoint* jsOpStatement::getBreakpoint(int at) const
{
    return breakpoint && breakpoint->line == at ? breakpoint.get() : nullptr;
}

// A statement has room for one breakpoint, and a new one replaces the old. It is const because a
// debugger may set it on code that is running; the member is mutable for that.
void jsOpStatement::setBreakpoint(int at, const String* condition, Script::BPStatus status) const
{
    if (status == Script::BP_NONE)
        breakpoint.reset();
    else
        breakpoint.reset(new Breakpoint{at, condition ? *condition : String(), status});
}

namespace
{

enum ProfilingLevel { PROFILE_LINES = 3, PROFILE_LINETIMES };

void traceLine(const jsRunner& runner, int line)
{
    const String& source = runner.function.getScript()->getSource();
    int from = 0, end = source.find('\n');
    for (int i = 0; i < line; ++i) {
        from = end < 0 ? source.length() : end + 1;
        end = source.find('\n', from);
    }
    const String text = source.substr(from, end < 0 ? -1 : end - from);
    runner.print(String().print("%3d %ls", line, text.units()));
}

} // namespace

// What a line means to the profiler, the trace and the debugger.
bool jsOpStatement::newLine(jsRunner& runner, int at) const
{
    RealEngine& engine = runner.engine;
    const int level = engine.getProfilingLevel();
    if (level >= PROFILE_LINES) {
        ProfilerData& data = engine.getProfData(runner.function.getScript()->getFileNameID(), at,
                                                runner.function.getScopeInfo()->nameID);
        ++data.count;
        if (level == PROFILE_LINETIMES)
            engine.setProfData(&data);
    }
    if (engine.flags & ENGINE_TRACE)
        traceLine(runner, at);

    const bool isStep = runner.stepFlags & RuntimeEnv::STEP_STOP;
    // Without a reason to stop, only the runner's status decides whether the statement may run.
    if (!isStep && !getBreakpoint(at))
        return !runner.status;
    // Copied, because the reset of a BP_ONCE breakpoint below destroys the original before it is
    // used.
    const String condition = breakpoint ? breakpoint->condition : String();
    // Cleared before the call, so that a step asked for while the engine is stopped stays set for
    // the next line.
    runner.stepFlags &= ~RuntimeEnv::STEP_STOP;
    if (breakpoint && breakpoint->status & Script::BP_ONCE)
        breakpoint.reset();
    engine.breakpoint(condition);
    // Read after the stop, so a status set during it keeps the statement from running.
    return !runner.status;
}

// --- Blocks

void jsOpStatements::addFunction(std::unique_ptr<jsOpFunction> function)
{
    functions.push_back({std::move(function), UNKNOWN});
}

// Kept for the search of lines alone: makeFunctions() doesn't create these. The pointer isn't
// owned, so the expression must live as long as the block.
void jsOpStatements::addFunctionDecl(const jsOpFunction& function)
{
    expressions.push_back(&function);
}

void jsOpStatements::getInner(std::vector<const jsOpStatement*>& out) const
{
    for (const StatementPtr& statement : statements)
        out.push_back(statement.get());
    for (const Hoisted& each : functions)
        out.push_back(each.function.get());
    for (const jsOpFunction* const function : expressions)
        out.push_back(function);
}

std::unique_ptr<jsOpReturn> jsOpStatements::takeLastReturn()
{
    auto* const last =
        statements.empty() ? nullptr : dynamic_cast<jsOpReturn*>(statements.back().get());
    if (!last)
        return nullptr;
    // Released before the pop, or pop_back() would delete the statement that is being handed out.
    statements.back().release();
    statements.pop_back();
    return std::unique_ptr<jsOpReturn>(last);
}

// Functions or labels would be lost with the block, so a block that has any stays whole. After a
// successful call a null entry remains in `statements`; the block must then be thrown away, as
// complete() would dereference it.
StatementPtr jsOpStatements::takeOnly()
{
    return statements.size() == 1 && functions.empty() && expressions.empty() && labels.empty()
               ? std::move(statements.front())
               : nullptr;
}

// Makes new function objects on each run of the block, with the current record as their scope.
void jsOpStatements::makeFunctions(jsRunner& runner) const
{
    Workspace& record = runner.getWorkspace();
    for (const Hoisted& each : functions) {
        const int name = each.function->info->nameID;
        const Value made = Value::object(new jsFunction(runner.engine, *runner.function.getScript(),
                                                        *each.function, &record, false));
        // The place is looked up on the first run and then remembered as an index, not as a
        // pointer, since each call has slots of its own. Top-level code has no slot for it and
        // gets NOSLOT.
        if (each.slot == UNKNOWN) {
            const Value* const place = runner.topLevel ? nullptr : record.findSlot(name);
            each.slot = place ? static_cast<int>(place - record.slots) : NOSLOT;
        }
        // Without a slot the function is written by name. It can be deleted again only if
        // top-level code made it while another runner was there before.
        if (each.slot >= 0)
            assign(runner.slots[each.slot], made);
        else
            record.write(name, made, runner.topLevel && runner.previous ? 0 : PROP_DONTDELETE);
    }
}

int jsOpStatements::complete(jsRunner& runner) const
{
    if (!functions.empty())
        makeFunctions(runner);
    for (const StatementPtr& statement : statements) {
        // Any completion but NORMAL leaves the block at once and goes to the statement around it,
        // which may be the target of the jump.
        if (const int completion = statement->complete(runner))
            return completion;
        // A normal completion isn't enough to go on: the runner can have turned bad meanwhile.
        if (!runner.good())
            return FAILED;
    }
    return NORMAL;
}

// --- Functions

jsOpFunction::jsOpFunction(const ScopeInfo& info, int endLine)
    : info(&info), endLine(endLine), variableCount(info.variableCount + info.constantCount),
      formalCount(info.argumentCount), constantFrom(info.variableCount),
      directives(info.flags & SCOPE_DIRECTIVES)
{
}

jsOpFunction::~jsOpFunction() = default;

void jsOpFunction::setBody(std::unique_ptr<jsOpStatements> block)
{
    body = std::move(block);
    // Top-level code keeps its return in the block, because complete() never looks at lastReturn;
    // only call() does.
    if (!body || info->isTopLevel())
        return;
    lastReturn = body->takeLastReturn();
    // For a body of just `return a;` nothing is left, so call() finds no body, takes that as
    // NORMAL and evaluates lastReturn directly.
    if (body->isEmpty())
        body.reset();
}

void jsOpFunction::getInner(std::vector<const jsOpStatement*>& out) const
{
    // Overwrites the list where the other versions append, so it must be passed in empty.
    out = {body.get(), lastReturn.get()};
}

const jsOpStatement* jsOpFunction::findLine(int at) const
{
    // A statement on the line of the closing brace comes first: it runs first.
    const jsOpStatement* const found = jsOpStatement::findLine(at);
    // The function itself stands for its closing brace, where call() and complete() enter it a
    // second time. A negative line means any and must not match endLine.
    return !found && at >= 0 && at == endLine ? this : found;
}

// The variables of a script are properties of the record that it runs in.
void jsOpFunction::declareNames(jsRunner& runner) const
{
    Workspace& record = runner.getWorkspace();
    const int flags = record.id == ID_GLOBAL ? PROP_DONTDELETE : 0;
    SimpleArray names;
    info->names.getKeys(names);
    std::vector<std::pair<int, int>> ordered; // variables, then constants, as they were declared
    for (int i = 0; i < names.size(); ++i) {
        const int id = static_cast<int>(names[i]);
        ordered.emplace_back(static_cast<int>(info->names.find(id)), id);
    }
    // Pairs compare by their first member, the code: (2, b) and (0, a) come out as a, then b.
    std::sort(ordered.begin(), ordered.end());
    for (const auto& [code, id] : ordered) {
        // A name that the record already has keeps its value, so declaring it again doesn't reset
        // it.
        if (!record.propHasProperty(id, false))
            record.append(id, Value(), flags);
    }
}

int jsOpFunction::complete(jsRunner& runner) const
{
    if (!enter(runner))
        return FAILED;
    // Restores the engine's flags on every way out of this function.
    const FlagsInForce inForce(runner.engine, directives);
    declareNames(runner);
    if (importExport)
        importExport->run(runner.engine);
    const int completion = body ? body->complete(runner) : NORMAL;
    // The answer of enter() is ignored, as the completion is already settled by now.
    if (runner.engine.watching && completion != FAILED)
        enter(runner, endLine);
    return completion;
}

// --- Small statements

namespace
{

class jsOpExprStatement : public jsOpStatement
{
public:
    explicit jsOpExprStatement(OpPtr expression) : expression(std::move(expression)) {}

    int complete(jsRunner& runner) const override
    {
        if (!enter(runner))
            return FAILED;
        // Only top-level code has a use for the value, as the script's result; inside a function
        // the expression is run for its effects.
        if (!runner.topLevel)
            return expression->execute(runner);
        // The result before goes first: while it shares a text, that can't grow in place.
        assign(runner.result, Value());
        assign(runner.result, expression->value(runner));
        return runner.status;
    }

private:
    const OpPtr expression;
};

class jsOpDebugger : public jsOpStatement
{
public:
    int complete(jsRunner& runner) const override
    {
        // The line is entered first, so a breakpoint or step on it is handled before the
        // statement's own stop.
        if (!enter(runner))
            return FAILED;
        if (runner.engine.getDebugLevel())
            runner.engine.breakpoint(String());
        return NORMAL;
    }
};

// A statement that isn't a loop, but can be left by its label.
class jsOpLabelled : public jsOpStatement
{
public:
    explicit jsOpLabelled(StatementPtr statement) : statement(std::move(statement)) {}

    int complete(jsRunner& runner) const override
    {
        const int completion = statement->complete(runner);
        // In `a: { break a; }` the block ends as BROKEN with the label a, which becomes NORMAL
        // here. A jump to a label that isn't listed passes on outwards.
        return (completion == BROKEN || completion == CONTINUED) && isTarget(runner.label)
                   ? NORMAL
                   : completion;
    }

protected:
    void getInner(std::vector<const jsOpStatement*>& out) const override
    {
        // Without this, lines and breakpoints inside the labelled statement couldn't be found.
        out.push_back(statement.get());
    }

private:
    const StatementPtr statement;
};

} // namespace

StatementPtr makeExpressionStatement(OpPtr expression)
{
    return std::make_unique<jsOpExprStatement>(std::move(expression));
}

StatementPtr makeDebugger() { return std::make_unique<jsOpDebugger>(); }

// The statement must not be null. One that handles labels itself gets them directly, any other is
// wrapped first. The labels replace earlier ones, so all of a loop's labels belong in one call.
StatementPtr makeLabelled(std::vector<int> labels, StatementPtr statement)
{
    if (!statement->takesLabels())
        statement = std::make_unique<jsOpLabelled>(std::move(statement));
    statement->labels = std::move(labels);
    return statement;
}

} // namespace QxScript
