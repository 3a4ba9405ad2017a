// Errors on their way to the frame, the host and the debugger, and the interfaces for a host's
// tools.
#include "common/Meanwhile.h"
#include "scripting/DataPool.h"
#include "scripting/EngineGuard.h"
#include "scripting/HostAPI.h"
#include "scripting/Runner.h"
#include "scripting/ScriptFunction.h"

#include <exception>

using namespace QxCore;

namespace QxScript
{

// --- Errors

void RealEngine::setExtError(const Error& other, int code, const String& text)
{
    if (other.code())
        setError(other);
    else
        setError(code, text, -1, false);
}

void RealEngine::setExtError(const Error& other, int code, int symbol)
{
    setExtError(other, code, DataPool::get().getSymbol(symbol));
}

void RealEngine::setException()
{
    try {
        throw;
    } catch (const std::bad_alloc&) {
        gc();
        setError(ERR_OUTOFMEMORY);
    } catch (const std::exception& exception) {
        setError(ERR_EXCEPTION, exception.what(), -1, false);
    } catch (...) {
        setError(ERR_EXCEPTION, "Unknown", -1, false);
    }
}

void RealEngine::clearError()
{
    Engine::clearError();
    if (running)
        running->status = NORMAL;
}

void RealEngine::restoreError(const Error& saved)
{
    Engine::restoreError(saved);
    if (running)
        running->status = saved.code() ? FAILED : NORMAL;
}

int RealEngine::getRunningLine() const { return running ? running->getLine() : -1; }

const Script* RealEngine::getRunningScript() const
{
    return running ? running->function.getScript() : nullptr;
}

void RealEngine::onRuntimeError()
{
    if (!running)
        return;
    running->status = FAILED;
    budget = 0;
    if (debugMode)
        return;
    const int code = getError().code();
    const bool isCaught = flags & ENGINE_CAUGHT && code > 0 && tryDepth > 0;
    if (getCallback())
        getCallback()->runtimeError(*this);
    if (!isCaught && debugger && getDebugLevel() && code != ERR_HALTED)
        breakpoint(String());
}

// --- The debugger

void RealEngine::breakpoint(const String& condition)
{
    if (!debugger || debugMode)
        return;
    if (!condition.isEmpty()) {
        WQVariant answer;
        debugEval(running ? *running->thisObject : *global, condition, answer);
        if (!answer.getBool())
            return;
    }
    struct Suspension { // the wait for the lock doesn't count either
        explicit Suspension(RealEngine& engine) : engine(engine) { engine.suspendTimeout(true); }
        ~Suspension() { engine.suspendTimeout(false); }
        RealEngine& engine;
    } const suspension(*this);
    const Locked locked(debugger->lock);
    const Meanwhile stopped(debugMode, true);
    noticePending = true;
    Callback* const callback = getCallback();
    if (callback)
        callback->enterDebugMode(*this);
    debugger->enter(*this);
    if (callback) {
        const RuntimeEnv* const frame = running;
        const bool isStepping =
            frame && (frame->stepFlags || (frame->previous && frame->previous->stepFlags));
        callback->leaveDebugMode(*this, isStepping);
    }
}

int RealEngine::debugEval(Object& scope, const String& text, Variant& result)
{
    const Error saved(getError());
    clearError();
    const auto script = InterfacePtr<Script>::own(compileScript(text, nullptr, 0, nullptr));
    if (script) {
        constexpr int TIMEOUT = 1000;
        WQVariant function;
        createScriptlet(function, *script, false);
        struct Unwatched {
            explicit Unwatched(RealEngine& engine)
                : engine(engine), flags(engine.flags), debugLevel(engine.getDebugLevel()),
                  profilingLevel(engine.getProfilingLevel())
            {
                engine.setDebugLevel(0);
                engine.setProfilingLevel(0);
            }
            ~Unwatched()
            {
                engine.flags = flags;
                engine.setDebugLevel(debugLevel);
                engine.setProfilingLevel(profilingLevel);
            }
            RealEngine& engine;
            const int flags, debugLevel, profilingLevel;
        } const meanwhile(*this);
        exec(CODE_CALL, *function.getObject(), scope, Array(), asScript(result), RUN_ERRORRESULT,
             TIMEOUT);
    } else {
        guarded([&] { makeErrorObject(asScript(result)); });
    }
    const int code = getError().code();
    restoreError(saved);
    return code;
}

Workspace* RealEngine::getDebugContext()
{
    const auto* const api = static_cast<DebugAPI*>(debugMode ? findAPI(API_DEBUG) : nullptr);
    RuntimeEnv* const frame = api ? api->getFrame() : nullptr;
    return frame ? &frame->getWorkspace() : nullptr;
}

// --- Interfaces

API* RealEngine::findAPI(int id) const
{
    const auto place = apis.find(id);
    return place == apis.end() ? nullptr : place->second.get();
}

API* RealEngine::makeAPI(int id)
{
    switch (id) {
    case API_DEBUG:
        return new DebugAPI(*this);
    case API_HILITE:
        return new HiliteAPI(*this);
    case API_PARSER:
        return new ParserAPI(*this);
    case API_LIVE:
        return new LiveObjectAPI(*this);
    default:
        return nullptr;
    }
}

API* RealEngine::getAPI(int id)
{
    API* found = nullptr;
    guarded([&] {
        if (!global)
            reset();
        found = findAPI(id);
        if (found)
            return;
        std::unique_ptr<API> made(makeAPI(id));
        if (!made)
            return;
        auto& place = apis[id];
        place = std::move(made);
        found = place.get();
    });
    return found;
}

ClassInfo* RealEngine::getClassInfo(const Variant& object)
{
    Object* const found = object.tag() == TYPE_OBJECT ? searchForObject(object) : nullptr;
    return found ? found->getClassInfo() : nullptr;
}

bool RealEngine::isExported(int id)
{
    if (exportsAll || !global)
        return exportsAll;
    const Property* const property = global->findProperty(id, false);
    return property && property->flags & PROP_EXPORTED;
}

// --- Objects that a host sets aside

bool RealEngine::pushContext(const Variant& object)
{
    WQVariant value(object);
    deRefObject(value, true);
    if (!value.getObject())
        return false;
    contexts.emplace_back(value.getObject());
    return true;
}

bool RealEngine::popContext(Variant* out)
{
    if (contexts.empty())
        return false;
    const ObjectRef object = contexts.back();
    contexts.pop_back();
    if (out)
        out->setObject(object->id, object->getClassName(), object->data);
    return true;
}

} // namespace QxScript
