// `throw`, `try` and `with`. Errors travel as the engine's pending error; `try` turns that into a
// value and back.
#include "common/Meanwhile.h"
#include "scripting/Evaluation.h"
#include "scripting/Statements.h"

using namespace QxCore;

namespace QxScript
{

namespace
{

// What comes from a place goes on as if it had been thrown there.
int throwValue(jsRunner& runner, Value value, const ErrorInfo* from = nullptr)
{
    const String text = jsHelpGetErrorText(value);
    if (from) {
        Error error(ERR_UNCAUGHT, text, true);
        error.setMoreInfo(from->source, from->line, from->offset, from->column, from->length);
        error.setFileName(from->fileName);
        runner.engine.setError(error);
    } else {
        runner.fail(ERR_UNCAUGHT, text);
    }
    const ErrorInfo* const entry = runner.engine.getError().first();
    if (entry && entry->code == ERR_UNCAUGHT)
        toVariant(value, entry->getErrorData());
    return FAILED;
}

class jsOpThrow : public jsOpStatement
{
public:
    explicit jsOpThrow(OpPtr thrown) : thrown(std::move(thrown)) {}

    int complete(jsRunner& runner) const override
    {
        if (!enter(runner))
            return FAILED;
        const Owned value(thrown->value(runner));
        return runner.status ? FAILED : throwValue(runner, value);
    }

private:
    const OpPtr thrown;
};

// Names that hide those of the function, for as long as this lives.
class PushedScope
{
public:
    PushedScope(jsRunner& runner, Object& object) : record(&runner.getWorkspace())
    {
        record->pushScope(object);
    }
    PushedScope(const PushedScope&) = delete;
    PushedScope& operator=(const PushedScope&) = delete;
    ~PushedScope() { record->popScope(); }

private:
    Workspace* const record;
};

class jsOpTry : public jsOpStatement
{
public:
    jsOpTry(StatementPtr block, std::vector<CatchClause> clauses, StatementPtr last)
        : block(std::move(block)), clauses(std::move(clauses)), last(std::move(last))
    {
    }

    int complete(jsRunner& runner) const override
    {
        if (!enter(runner))
            return FAILED;
        Owned thrown;
        Error caught;
        bool isUnhandled = false;
        int completion = runBlock(runner);
        if (completion == FAILED) {
            if (!take(runner, thrown, caught))
                return FAILED;
            isUnhandled = !handle(runner, thrown, completion);
        }
        if (!last)
            return isUnhandled ? throwValue(runner, thrown, caught.first()) : completion;
        if (completion == FAILED && !isUnhandled) {
            if (!take(runner, thrown, caught))
                return FAILED;
            isUnhandled = true;
        }
        // What the block has left waits until the last one is done.
        const int label = runner.label;
        Owned result(std::exchange(runner.result, Value()));
        if (const int itsOwn = last->complete(runner))
            return itsOwn;
        runner.label = label;
        assign(runner.result, result.give());
        return isUnhandled ? throwValue(runner, thrown, caught.first()) : completion;
    }

protected:
    void getInner(std::vector<const jsOpStatement*>& out) const override
    {
        out.push_back(block.get());
        for (const CatchClause& clause : clauses)
            out.push_back(clause.block.get());
        out.push_back(last.get());
    }

private:
    int runBlock(jsRunner& runner) const
    {
        int& depth = runner.engine.tryDepth;
        const Meanwhile inside(depth, depth + 1);
        return block ? block->complete(runner) : NORMAL;
    }

    // The pending error, and its value. False for those that end every script.
    static bool take(jsRunner& runner, Owned& thrown, Error& caught)
    {
        RealEngine& engine = runner.engine;
        caught = engine.getError();
        const ErrorInfo* const entry = caught.first();
        if (!entry || entry->code < 0)
            return false;
        WQVariant value;
        if (entry->code == ERR_UNCAUGHT) {
            value = entry->getErrorData();
            engine.deRefObject(value, true);
        } else {
            engine.makeErrorObject(value);
        }
        thrown = fromVariant(value);
        runner.clearError();
        return true;
    }

    // False when no clause wants the value.
    bool handle(jsRunner& runner, Value thrown, int& completion) const
    {
        completion = NORMAL;
        if (clauses.empty())
            return false;
        const ObjectRef scope = ObjectRef::own(new Object(runner.engine));
        const PushedScope pushed(runner, *scope);
        for (const CatchClause& clause : clauses) {
            scope->write(clause.name, keep(thrown));
            const bool isMeant = !clause.condition || clause.condition->test(runner);
            if (runner.status) {
                completion = FAILED;
                return true;
            }
            if (isMeant) {
                completion = clause.block ? clause.block->complete(runner) : NORMAL;
                return true;
            }
            scope->propDelete(clause.name, true);
        }
        return false;
    }

    const StatementPtr block;
    const std::vector<CatchClause> clauses;
    const StatementPtr last;
};

class jsOpWith : public jsOpStatement
{
public:
    jsOpWith(OpPtr object, StatementPtr body) : object(std::move(object)), body(std::move(body)) {}

    int complete(jsRunner& runner) const override
    {
        if (!enter(runner))
            return FAILED;
        const ObjectRef scope = jsHelpGetAsObject(runner, *object);
        if (!scope)
            return FAILED;
        const PushedScope pushed(runner, *scope);
        return body ? body->complete(runner) : NORMAL;
    }

protected:
    void getInner(std::vector<const jsOpStatement*>& out) const override
    {
        out.push_back(body.get());
    }

private:
    const OpPtr object;
    const StatementPtr body;
};

} // namespace

StatementPtr makeThrow(OpPtr value) { return std::make_unique<jsOpThrow>(std::move(value)); }

StatementPtr makeTry(StatementPtr block, std::vector<CatchClause> clauses, StatementPtr last)
{
    return std::make_unique<jsOpTry>(std::move(block), std::move(clauses), std::move(last));
}

StatementPtr makeWith(OpPtr object, StatementPtr body)
{
    return std::make_unique<jsOpWith>(std::move(object), std::move(body));
}

} // namespace QxScript
