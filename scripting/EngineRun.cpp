// Runs: everything that a host has the engine do with scripts goes through exec.
#include "Base/QxContext.h"
#include "common/Meanwhile.h"
#include "Live/QxLiveObject.h"
#include "scripting/DataPool.h"
#include "scripting/EngineGuard.h"
#include "scripting/Runner.h"
#include "scripting/ScriptFunction.h"
#include "scripting/WQContext.h"
#include "Text/QxLocalizer.h"

using namespace QxCore;

namespace QxScript
{

namespace
{

constexpr int TICKUNIT = 50; // of time-outs and delays in a tick

} // namespace

// Runs may nest: a script calls the host, which calls the engine again. Each puts back what it has
// changed, whatever happens.
class RealEngine::Run
{
public:
    Run(RealEngine& engine, int timeout)
        : engine(engine), context(*Context::get()), previous(context.engine),
          localizer(engine.getLocalizer() ? Localizer::set(engine.getLocalizer()) : nullptr),
          deadline(engine.deadline), suspensions(std::exchange(engine.suspensions, 0)),
          suspendedAt(engine.suspendedAt), bound(engine.stackLimit)
    {
        context.engine = &engine;
        ++engine.depth;
        const bool isTopLevel = !engine.running || suspensions;
        if (!timeout && isTopLevel)
            timeout = engine.defaultTimeout;
        if (timeout > 0)
            engine.deadline = getTicks() + timeout / TICKUNIT;
        else if (isTopLevel || timeout < 0)
            engine.deadline = 0;
        engine.budget = 0;
    }
    Run(const Run&) = delete;
    Run& operator=(const Run&) = delete;
    ~Run()
    {
        --engine.depth;
        engine.deadline = deadline;
        engine.suspensions = suspensions;
        engine.suspendedAt = suspendedAt;
        if (engine.getLocalizer())
            Localizer::set(localizer);
        context.engine = previous;
    }

private:
    RealEngine& engine;
    Context& context;
    ScriptEngine* const previous;
    const Localizer* const localizer;
    const long long deadline;
    const int suspensions;
    const long long suspendedAt;
    const StackBound bound;
};

void RealEngine::exec(int operation, Object& target, Object& self, const Array& args,
                      WQVariant& result, int runFlags, int timeout)
{
    if (!global) {
        result.doErase();
        setError(ERR_GENERAL, "Engine not initialized", -1, false);
        return;
    }
    bool wantsMemory = false;
    {
        const Run run(*this, timeout);
        const ObjectRef heldTarget(&target), heldSelf(&self);
        const int isNested = running != nullptr;
        if (getCallback())
            getCallback()->engineNotify(*this, CODE_START, isNested);
        try {
            perform(operation, target, self, args, result, runFlags);
        } catch (...) {
            setException();
        }
        if (operation == CODE_CALL && getProfilingLevel())
            setProfData(nullptr);
        if (getCallback())
            getCallback()->engineNotify(*this, fourChars("stop"), isNested);

        for (unsigned i = 0; i < args.length(); ++i) {
            auto& each = const_cast<WQVariant&>(asScript(args[i]));
            if (each.getObject())
                each.doClearObjectPtr();
        }
        if (LiveObject* const live = result.getLiveObject())
            result.setLiveObject(live, 0);
        if (debugger && noticePending && !running) {
            const Locked locked(debugger->lock);
            debugger->notice(*this);
            noticePending = false;
        }
        const int code = getError().code();
        wantsMemory = code == ERR_OUTOFMEMORY && Allocator::get()->throwsOutOfMemory;
        if (code && runFlags & RUN_ERRORRESULT) {
            if (runFlags & RUN_TEXTRESULT) {
                String text;
                getError().getFullText(text);
                result.setString(text);
            } else {
                guarded([&] { makeErrorObject(result); });
            }
        }
    }
    if (resetWanted && !running && !depth)
        reset();
    if (wantsMemory)
        throw std::bad_alloc();
}

void RealEngine::perform(int operation, Object& target, Object& self, const Array& args,
                         WQVariant& result, int runFlags)
{
    switch (operation) {
    case CODE_GET: {
        const Owned value(target.get(DataPool::get().add(args[0])));
        toVariant(value, result);
        break;
    }
    case CODE_PUT:
        target.propPut(DataPool::get().add(args[0]), result, true, 0);
        break;
    case CODE_CALL:
    case CODE_START:
        result.doErase();
        target.propCall(self, args, result);
        break;
    default:
        break;
    }
    if (getError().code()) {
        result.doErase();
        return;
    }
    if (runFlags)
        deRefObject(result, true);
    if (!result.getObject() || !(runFlags & (RUN_TEXTRESULT | RUN_PLAINRESULT)))
        return;
    const ObjectRef object(result.getObject());
    const Meanwhile asThis(defaultThis, object.get());
    object->getDefaultValue(result, runFlags & RUN_TEXTRESULT);
    if (result.getObject())
        setError(ERR_VALUEEXPECTED);
}

void RealEngine::debugPrint(const String& text)
{
    const Owned helper(global ? global->get(SYM_DOLLAR) : Value());
    if (helper->tag != Value::OBJECT)
        return;
    const Owned write(helper->asObject()->get(DataPool::get().add("write")));
    if (write->tag != Value::OBJECT)
        return;
    const Owned line{Value(text)};
    drop(write->asObject()->call(helper, &line.value, 1));
}

// --- Values and calls

ObjectRef RealEngine::resolveObject(const Variant& value, bool isNeeded)
{
    WQVariant copy(value);
    deRefObject(copy, true);
    if (isNeeded && !copy.getObject())
        setError(ERR_NOTOBJECT, value.toString(), -1, false);
    return ObjectRef(copy.getObject());
}

template<typename Use>
bool RealEngine::useMember(const Variant& object, const Variant& name, Use use)
{
    bool isObject = false;
    return guarded([&] {
               if (!global)
                   reset();
               const ObjectRef target = resolveObject(object, false);
               isObject = target.get();
               if (!isObject)
                   return;
               Array args;
               args[0] = name;
               use(*target, args);
           }) &&
           isObject;
}

bool RealEngine::get(const Variant& object, const Variant& name, Variant& result, int runFlags)
{
    result.doErase();
    return useMember(object, name, [&](Object& target, const Array& args) {
        exec(CODE_GET, target, target, args, asScript(result), runFlags, 0);
    });
}

bool RealEngine::put(const Variant& object, const Variant& name, const Variant& value, int runFlags)
{
    return useMember(object, name, [&](Object& target, const Array& args) {
        WQVariant stored(value);
        deRefObject(stored, true);
        exec(CODE_PUT, target, target, args, stored, runFlags & RUN_STOPPED, 0);
    });
}

bool RealEngine::call(const Variant& object, const String& method, const Array& args,
                      Variant* result, int runFlags)
{
    if (result)
        result->doErase();
    return guarded([&] {
        if (!global)
            reset();
        const ObjectRef self = resolveObject(object, true);
        if (!self)
            return;
        const Owned function(self->get(DataPool::get().add(method)));
        if (function->tag != Value::OBJECT) {
            setError(ERR_NOTFUNCTION, method, -1, false);
            return;
        }
        WQVariant ignored;
        resolve(args);
        exec(CODE_CALL, *function->asObject(), *self, args, result ? asScript(*result) : ignored,
             runFlags, 0);
    });
}

bool RealEngine::call(const Variant& function, const Array& args, Variant* result, int runFlags,
                      const Variant* self)
{
    if (result)
        result->doErase();
    return guarded([&] {
        if (!global)
            reset();
        const ObjectRef target = resolveObject(function, true);
        if (!target)
            return;
        resolve(args);
        const ObjectRef object = self      ? resolveObject(*self, true)
                                 : running ? ObjectRef(running->thisObject)
                                           : ObjectRef(global);
        if (!object)
            return;
        WQVariant ignored;
        exec(CODE_CALL, *target, *object, args, result ? asScript(*result) : ignored, runFlags, 0);
    });
}

Script* RealEngine::compile(const String& text, const String* fileName, int firstLine)
{
    if (!global)
        reset();
    return compileScript(text, fileName, firstLine, nullptr);
}

bool RealEngine::eval(const String& text, Variant* result, int timeout, int runFlags,
                      const Variant* self, const String* fileName, int firstLine)
{
    if (result)
        result->doErase();
    if (!global)
        reset();
    if (text.isEmpty())
        return true;
    const auto script =
        InterfacePtr<Script>::own(compileScript(text, fileName, firstLine, nullptr));
    if (!script)
        return !getError().code(); // there may be nothing to run
    return eval(*script, result, timeout, runFlags, self);
}

bool RealEngine::eval(Script& script, Variant* result, int timeout, int runFlags,
                      const Variant* self)
{
    if (result)
        result->doErase();
    return guarded([&] {
        if (!global)
            reset();
        const ObjectRef object = self          ? resolveObject(*self, true)
                                 : defaultThis ? ObjectRef(defaultThis)
                                 : running     ? ObjectRef(running->thisObject)
                                               : ObjectRef(global);
        if (!object)
            return;
        WQVariant function;
        createScriptlet(function, script, runFlags & RUN_GLOBAL);
        if (runFlags & RUN_STOPPED && debugger && getDebugLevel() > 1)
            script.setBreakpoint(-1, String(),
                                 Script::BPStatus(Script::BP_ENABLED | Script::BP_ONCE));
        WQVariant ignored;
        exec(CODE_CALL, *function.getObject(), *object, Array(),
             result ? asScript(*result) : ignored, runFlags, timeout);
        if (result && runFlags & RUN_NORESULT)
            result->doErase();
    });
}

void RealEngine::fillArray(const Variant& array, Array& out, unsigned start, unsigned count)
{
    out.setLength(0);
    guarded([&] {
        WQVariant copy(array);
        deRefObject(copy, false);
        const ObjectRef object(copy.getObject());
        if (!object)
            return;
        const uint64_t last = std::min<uint64_t>(uint64_t(start) + count, object->getLength());
        for (uint64_t at = start; at < last; ++at) {
            Value element;
            object->readElement(static_cast<unsigned>(at), element);
            const Owned held(element);
            Variant& place = out[out.length()];
            toVariant(element, place);
            if (LiveObject* const live = place.getLiveObject())
                place.setLiveObject(live, 0);
        }
    });
}

} // namespace QxScript
