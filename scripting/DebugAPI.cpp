// What a host's debugger sees of an engine, and the commands that it gives.
#include "scripting/DataPool.h"
#include "scripting/HostAPI.h"
#include "scripting/Reflection.h"
#include "scripting/Runner.h"
#include "scripting/ScriptFunction.h"

#include <memory>
#include <unordered_set>

using namespace QxCore;

namespace QxScript
{

// --- State and commands

char DebugAPI::getDebugState() const
{
    if (!engine.debugMode)
        return RUNNING;
    const int code = engine.getError().code();
    return !code ? STOPPED : code > 0 || code == ERR_HALTED ? ONERROR : ONFATAL;
}

bool DebugAPI::isCommandEnabled(Cmd command) const
{
    const char state = getDebugState();
    switch (command) {
    case HALT:
        return true;
    case BREAK:
        return state == RUNNING;
    case STEPOUT:
    case STEPOVER:
    case RUN:
    case STEP:
        return state == STOPPED || state == ONERROR;
    default:
        return false;
    }
}

void DebugAPI::command(Cmd command, bool clearError)
{
    if (!engine.getDebugger() || !isCommandEnabled(command))
        return;
    if (command == HALT) {
        engine.setError(ERR_HALTED);
    } else {
        contextLevel = 0;
        if (RuntimeEnv* const frame = engine.running) {
            if (clearError && command != BREAK)
                engine.clearError();
            constexpr short STOP = RuntimeEnv::STEP_STOP;
            constexpr short OVER = STOP | RuntimeEnv::STEP_NOTINTO;
            if (command != STEPOUT)
                frame->stepFlags = command == RUN ? short(0) : command == STEPOVER ? OVER : STOP;
            else if (frame->previous)
                frame->previous->stepFlags = STOP;
        }
    }
    if (command != BREAK)
        engine.debugMode = false;
}

void DebugAPI::debugBreak(const String& condition) const
{
    if (engine.getDebugLevel() > 0)
        engine.breakpoint(condition);
}

bool DebugAPI::eval(const String& text, Variant& result)
{
    const RuntimeEnv* const frame = getFrame();
    if (!engine.getGlobal())
        engine.reset();
    return engine.debugEval(frame ? *frame->thisObject : *engine.getGlobal(), text, result) == 0;
}

// --- Frames

RuntimeEnv* DebugAPI::getFrame() const
{
    RuntimeEnv* frame = engine.running;
    for (int i = 0; i < contextLevel && frame && frame->previous; ++i)
        frame = frame->previous;
    return frame;
}

Script* DebugAPI::getScript() const
{
    const RuntimeEnv* const frame = getFrame();
    Script* const script = frame ? frame->function.getScript() : nullptr;
    if (script)
        script->addRef();
    return script;
}

int DebugAPI::getSourceLine() const
{
    const RuntimeEnv* const frame = getFrame();
    return frame ? frame->getLine() + frame->function.getScript()->getFirstLineNumber() : -1;
}

String DebugAPI::getStackTrace(int skip, int count) const
{
    String trace;
    const RuntimeEnv* frame = engine.running;
    for (; frame && skip > 0; --skip)
        frame = frame->previous;
    do {
        if (!frame)
            break;
        String call = frame->getCall();
        call += '\n';
        trace.insert(call, 0);
        frame = frame->previous;
    } while (--count > 0);
    return trace;
}

int DebugAPI::getContextInfo(int level, String& name, Array& args) const
{
    const RuntimeEnv* frame = engine.running;
    for (; frame && level > 0; --level)
        frame = frame->previous;
    if (frame)
        return frame->getArguments(name, args);
    name.erase();
    args.setLength(0);
    return -1;
}

int DebugAPI::getStackDepth() const
{
    int depth = 0;
    for (const RuntimeEnv* frame = engine.running; frame; frame = frame->previous)
        ++depth;
    return depth;
}

// --- Properties

ObjectRef DebugAPI::findObject(const Variant& value) const
{
    if (value.tag() == TYPE_UNDEFINED) {
        RuntimeEnv* const frame = getFrame();
        return ObjectRef(frame ? &frame->getWorkspace() : nullptr);
    }
    WQVariant copy(value);
    engine.deRefObject(copy, true);
    return ObjectRef(copy.getObject());
}

bool DebugAPI::watchpoint(const Variant& object, const Variant& name, WatchAction action)
{
    const ObjectRef found = findObject(object);
    Property* const property =
        found ? found->propHasProperty(DataPool::get().add(name), true) : nullptr;
    if (!property)
        return false;
    if (action == WATCH_QUERY)
        return property->flags & PROP_WATCHPOINT;
    if (action == WATCH_SET && !(property->flags & PROP_METHOD))
        found->setFlags(*property, property->flags | PROP_WATCHPOINT);
    else if (action == WATCH_CLEAR)
        found->setFlags(*property, property->flags & ~PROP_WATCHPOINT);
    return true;
}

bool DebugAPI::getWatchpointInfo(Variant& object, Variant& name, Variant& value)
{
    if (!watchProperty) {
        object.doErase();
        name.doErase();
        value.doErase();
        return false;
    }
    int id;
    watchProperty->getData(object, id, value);
    DataPool::get().getValue(id, name);
    return true;
}

bool DebugAPI::getProperties(const Variant& object, THashTable<Variant>& result, bool natives,
                             bool inherited)
{
    constexpr unsigned ALL =
        ENUM_METHODS | ENUM_READONLY | ENUM_WRITABLE | ENUM_HIDDEN | ENUM_OWN | ENUM_SCRIPTED;
    const unsigned flags = ALL & ~(natives ? ENUM_SCRIPTED : 0u) & ~(inherited ? ENUM_OWN : 0u);
    return getProperties(object, result, static_cast<int>(flags));
}

bool DebugAPI::getProperties(const Variant& object, THashTable<Variant>& result, int flags)
{
    constexpr int LANGUAGES = 0xFF0000;
    ObjectRef step = findObject(object);
    std::unordered_set<int> seen; // an object's own properties hide inherited ones
    while (step) {
        const auto info = InterfacePtr<ClassInfo>::own(step->getClassInfo());
        SimpleArray ids;
        info->enumerate(ids, (flags & ~LANGUAGES) | LANGUAGE_SCRIPT);
        for (int i = 0; i < ids.size(); ++i) {
            const int id = static_cast<int>(ids[i]);
            auto value = std::make_unique<WQVariant>();
            if (!step->propGet(id, *value) || !seen.insert(id).second)
                continue;
            const String name = DataPool::get().getSymbol(id);
            delete result.find(name, false);
            result.set(name, value.release(), false);
        }
        if (flags & static_cast<int>(ENUM_OWN))
            break;
        step = ObjectRef(step->getProtoProp());
    }
    return true;
}

bool DebugAPI::isReadOnly(const Variant& object, const String& name)
{
    const ObjectRef found = findObject(object);
    const Property* const property =
        found ? found->propHasProperty(DataPool::get().add(name), false) : nullptr;
    return property && property->flags & PROP_READONLY;
}

// --- The profiler

void DebugAPI::getProfilerData(TSimpleArray<ProfilerData>* out, bool clear)
{
    if (!engine.profile)
        return;
    if (out) {
        out->clear();
        for (const ProfilerData* data = engine.profile.get(); data; data = data->next.get()) {
            auto* const copy = new ProfilerData;
            copy->time = data->time;
            copy->fileID = data->fileID;
            copy->nameID = data->nameID;
            copy->line = data->line;
            copy->count = data->count;
            out->insert(copy, 0); // the engine's newest comes first
        }
    }
    if (clear)
        engine.eraseProfData();
}

} // namespace QxScript
