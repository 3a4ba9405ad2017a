#include "scripting/Runner.h"

#include "Base/QxThread.h"
#include "Base/QxTime.h"
#include "Files/QxFileSpec.h"
#include "scripting/DataPool.h"
#include "scripting/ScopeInfo.h"
#include "scripting/ScriptFunction.h"
#include "scripting/Statements.h"
#include "scripting/WQContext.h"

using namespace QxCore;

namespace QxScript
{

void RuntimeEnv::setError(int code, const String* text)
{
    if (text)
        engine.setError(code, *text, -1, false);
    else
        engine.setError(code);
}

void RuntimeEnv::clearError() { engine.clearError(); }

jsRunner::jsRunner(RealEngine& engine, jsFunction& function, Object& thisObject,
                   Workspace& workspace)
    : RuntimeEnv(engine, function, thisObject, true), workspace(&workspace)
{
    ++workspace.refCount;
    engine.running = this;
    if (engine.watching)
        begin();
}

void jsRunner::releaseWorkspace()
{
    if (slots && workspace->slots == slots)
        workspace->slots = nullptr; // an exception ends the call, and the slots with it
    const ObjectRef held = ObjectRef::own(workspace);
}

// --- The debugger's steps, and the profiler of functions

namespace
{

enum ProfilingLevel { PROFILE_CALLS = 1, PROFILE_CALLTIMES, PROFILE_LINES };

ProfilerData& profileOf(const jsRunner& runner)
{
    const ScopeInfo& info = *runner.function.operation.info;
    return runner.engine.getProfData(runner.function.getScript()->getFileNameID(), info.firstLine,
                                     info.nameID);
}

} // namespace

void jsRunner::begin()
{
    constexpr int STEPS = STEP_STOP | STEP_NOTINTO;
    if (previous && (previous->stepFlags & STEPS) == STEP_STOP) {
        previous->stepFlags = 0;
        stepFlags = STEP_STOP;
    }
    const int level = engine.getProfilingLevel();
    if (level != PROFILE_CALLS && level != PROFILE_CALLTIMES)
        return;
    ++profileOf(*this).count;
    started = Time::getHiResTimer();
}

void jsRunner::end()
{
    if (engine.getProfilingLevel() == PROFILE_CALLTIMES)
        profileOf(*this).time += Time::getHiResTimer() - started;
    if (!previous)
        return;
    if (engine.getError().code() < 0)
        previous->stepFlags = 0;
    else if (stepFlags & STEP_STOP)
        previous->stepFlags = STEP_STOP;
}

// --- Running

Value jsRunner::run()
{
    if (isStackUsed())
        return failTooDeep();
    const int completion = function.operation.complete(*this);
    return completion == FAILED ? Value() : std::exchange(result, Value());
}

Value jsRunner::failTooDeep()
{
    line = previous ? previous->getLine() : -1; // the call is what went too deep
    return fail(ERR_STACKOVERRUN);
}

Workspace& jsRunner::makeWorkspace()
{
    workspace = new Workspace(*this);
    return *workspace;
}

Value jsRunner::fail(int code)
{
    engine.setError(code);
    return Value();
}

Value jsRunner::fail(int code, const String& text)
{
    engine.setError(code, text, -1, false);
    return Value();
}

Value jsRunner::fail(int code, int symbol) { return fail(code, DataPool::get().getSymbol(symbol)); }

bool jsRunner::isInFunction() const
{
    for (const RuntimeEnv* frame = this; frame; frame = frame->previous) {
        if (!frame->isTopLevel())
            return true;
    }
    return false;
}

// --- For people

String jsRunner::getCall() const
{
    String text = DataPool::get().getSymbol(function.getDisplayName());
    if (topLevel) {
        const String& fileName = function.getScript()->getFileName();
        if (!fileName.isEmpty())
            text.print("[%ls]", FileSpec(fileName).getName().units());
    } else {
        const_cast<jsRunner*>(this)->getWorkspace().disasArgs(text);
    }
    text.convertLF(String::LF_LF);
    text.replaceAll('\n', ' ', 0);
    return text;
}

int jsRunner::getArguments(String& name, Array& args) const
{
    name = function.getName();
    args = Array();
    for (int i = 0; !topLevel && i < argumentCount; ++i)
        toVariant(slots[function.operation.variableCount + i], args[i]);
    return function.operation.formalCount;
}

void jsRunner::print(const String& text) const
{
    constexpr int WIDTH = 79;
    int depth = 0;
    for (const RuntimeEnv* frame = this; frame; frame = frame->previous)
        ++depth;
    String line;
    line.print("%3d %ls", depth, text.units());
    if (const unsigned long thread = Thread::getCurrentID())
        line.insert(String().print("{%lu} ", static_cast<unsigned>(thread)), 0);
    line = line.substr(0, WIDTH);
    line += '\n';
    engine.debugPrint(line);
}

} // namespace QxScript
