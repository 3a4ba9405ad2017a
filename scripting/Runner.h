// The frame of a running call. Frames lie on the native stack, and their variables on the engine's
// stack of values; together they mirror the nesting of calls.
//
// A failed operation answers undefined or false and leaves FAILED in the frame's status. So only
// code that meets one of these looks at the status.
#pragma once

#include "scripting/RealEngine.h"
#include "scripting/SymbolID.h"
#include "scripting/Workspace.h"

namespace QxScript
{

class jsOpFunction;

// How a statement ended. What isn't NORMAL ends those around it, too.
enum Completion : int {
    NORMAL = 0,
    BROKEN = KW_BREAK,       // on the way to the frame's label
    CONTINUED = KW_CONTINUE, // the same
    RETURNED = KW_RETURN,    // the frame's result is the function's
    FAILED = CLASS_ERROR,    // the engine has an error
};

class RuntimeEnv
{
public:
    enum StepFlag : short {
        STEP_STOP = 2,    // at the next line
        STEP_NOTINTO = 4, // but not in functions called from here
    };

    RuntimeEnv(const RuntimeEnv&) = delete;
    RuntimeEnv& operator=(const RuntimeEnv&) = delete;

    virtual QxCore::String getCall() const = 0; // for stack traces, in one line
    virtual int getLine() const = 0;
    // The number of declared parameters.
    virtual int getArguments(QxCore::String& name, QxCore::Array& args) const = 0;
    virtual Workspace& getWorkspace() = 0; // made on first use

    void setError(int code, const QxCore::String* text);
    void clearError();
    bool isTopLevel() const { return topLevel; }

    RuntimeEnv* const previous;
    jsFunction& function;
    RealEngine& engine;
    Object* const thisObject;
    int status = NORMAL; // or FAILED
    short stepFlags = 0;
    const bool topLevel; // a script's own code rather than a function's

protected:
    RuntimeEnv(RealEngine& engine, jsFunction& function, Object& thisObject, bool topLevel)
        : previous(engine.running), function(function), engine(engine), thisObject(&thisObject),
          topLevel(topLevel)
    {
    }
    ~RuntimeEnv() = default;
};

class jsRunner final : public RuntimeEnv
{
public:
    // For a function. slots are its variables and arguments, filled in.
    jsRunner(RealEngine& engine, jsFunction& function, Object& thisObject, Value* slots,
             int argumentCount)
        : RuntimeEnv(engine, function, thisObject, false), slots(slots),
          argumentCount(argumentCount)
    {
        engine.running = this;
        if (engine.watching)
            begin();
    }
    // For top-level code, which runs in a record that is there.
    jsRunner(RealEngine& engine, jsFunction& function, Object& thisObject, Workspace& workspace);
    ~jsRunner()
    {
        drop(result);
        engine.running = previous;
        if (previous && status)
            previous->status = status;
        if (engine.watching)
            end();
        if (workspace)
            releaseWorkspace();
    }

    // Runs top-level code; the caller owns the answer. Errors stay with the engine.
    Value run();
    Value failTooDeep();

    QxCore::String getCall() const override;
    int getLine() const override { return line < -1 ? -2 - line : line; }
    int getArguments(QxCore::String& name, QxCore::Array& args) const override;
    Workspace& getWorkspace() override { return workspace ? *workspace : makeWorkspace(); }
    void print(const QxCore::String& text) const; // a line of the trace
    bool isInFunction() const;                    // this frame, or one that called it
    // What runs now is on this line, but the next statement there enters it anew.
    void leaveLine(int at) { line = -2 - at; }

    // Records an error and answers undefined.
    Value fail(int code);
    Value fail(int code, const QxCore::String& text);
    Value fail(int code, int symbol);
    // What something that may have failed has given nevertheless. Takes over value.
    Value unlessFailed(Value value)
    {
        if (!status)
            return value;
        drop(value);
        return Value();
    }

    // The cooperative check, made after each statement and in each round of a loop: false when the
    // script must end. Every so often it looks at the clock and collects.
    bool good() { return --engine.budget > 0 || engine.attend(); }

    Value* slots = nullptr;
    Workspace* workspace = nullptr; // one reference, of a function's frame
    Value result;                   // what `return` gives, or the last expression of the top level
    int line = -1;                  // that was entered last; -1: none, below: leaveLine
    int label = 0; // where a BROKEN or CONTINUED is going; 0 the innermost loop
    int argumentCount = 0;

private:
    Workspace& makeWorkspace();
    void begin();
    void end();
    void releaseWorkspace();

    long long started = 0; // for the profiler
};

} // namespace QxScript
