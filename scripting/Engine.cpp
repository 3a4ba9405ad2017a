// What every engine has: its place among the engines of the thread, and the one pending error.
#include "scripting/Engine.h"

#include "Base/QxAtomic.h"
#include "Base/QxContext.h"
#include "Base/QxErrorCode.h"
#include "Base/QxInitTerm.h"
#include "Base/QxOSSpecific.h"
#include "Live/QxLiveObject.h"
#include "scripting/DataPool.h"
#include "scripting/WQContext.h"
#include "Text/QxLocalizer.h"

#include <algorithm>
#include <utility>

using namespace QxCore;

namespace QxScript
{

namespace
{

int idCount = 0;

} // namespace

Engine::Engine() : id(QxAtomicInc(&idCount)) { WQContext::get().engines.append(this); }

Engine::~Engine()
{
    WQContext::get().engines.remove(this);
    if (ownsClient)
        delete client;
}

int Engine::clone(Engine** out) const
{
    Engine* const made = createEngine();
    made->errorInfo = errorInfo;
    made->callback = callback;
    made->localizer = localizer;
    made->error = error;
    made->baseFlags = baseFlags;
    made->debugLevel = debugLevel;
    made->profilingLevel = profilingLevel;
    made->client = client;
    *out = made;
    return 0;
}

// --- The engines of this thread

Engine* Engine::findEngine(const String& name)
{
    const TSimpleArray<Engine>& engines = WQContext::get().engines;
    for (int i = 0; i < engines.size(); ++i) {
        if (engines[i]->name == name)
            return engines[i];
    }
    return nullptr;
}

void Engine::getAll(TSimpleArray<Engine>& engines) { engines = WQContext::get().engines; }

void Engine::gcAll()
{
    const TSimpleArray<Engine> engines = WQContext::get().engines;
    for (int i = 0; i < engines.size(); ++i) {
        const Locked locked(engines[i]->lock);
        engines[i]->gc();
    }
}

void Engine::invalidateClassAll(const String& className)
{
    const TSimpleArray<Engine> engines = WQContext::get().engines;
    for (int i = 0; i < engines.size(); ++i)
        engines[i]->invalidateClass(className);
}

Engine* Engine::getCurrent() { return static_cast<Engine*>(Context::get()->engine); }

bool Engine::setName(const String& newName)
{
    if (findEngine(newName))
        return false;
    name = newName;
    return true;
}

void Engine::setDebugLevel(int level)
{
    debugLevel = std::clamp(level, 0, 2);
    levelsChanged();
}

void Engine::setProfilingLevel(int level)
{
    profilingLevel = std::clamp(level, 0, 4);
    levelsChanged();
}

// --- Errors

void Engine::clearError() { error.erase(); }

void Engine::restoreError(const Error& saved) { error = saved; }

// The first error of a run counts, until one comes that ends it.
bool Engine::admits(int code)
{
    if (code < 0 && error.code() > 0)
        error.erase();
    return code && !error.code();
}

void Engine::complete(const String& source, int line, int start, int column, int length)
{
    const Script* const script = getRunningScript();
    error.setMoreInfo(source.isEmpty() && script ? script->getSource() : source,
                      line < 0 ? getRunningLine() : line, start, column,
                      static_cast<unsigned short>(length));
    if (script && error.first() && error.first()->fileName.isEmpty())
        error.setFileName(script->getFileName());
    onRuntimeError();
}

void Engine::setError(int code, const String& text, int line, bool isMessage)
{
    // The text of an error may be looked for with this engine's help. What goes wrong then doesn't
    // count.
    if (isRecording || !admits(code))
        return;
    isRecording = true;
    const Localizer* const before = localizer ? Localizer::set(localizer) : nullptr;
    error.push(code, text, nullptr, !isMessage);
    if (localizer)
        Localizer::set(before);
    isRecording = false;
    complete(String(), line, 0, 0, 0);
}

void Engine::setError(int code) { setError(code, String(), -1, false); }

void Engine::setError(int code, const LiveObject& object, int member, bool numeric, int line)
{
    String text;
    if (const int other = object.getErrorText(text, code, member, numeric))
        setError(other);
    else
        setError(code, text, line, true);
}

void Engine::setError(const RuntimeError& record)
{
    if (!admits(record.code))
        return;
    error.push(record.code, record.message, nullptr, false);
    complete(record.source, record.line, record.start, record.column, record.length);
}

void Engine::setError(const Error& other)
{
    const ErrorInfo* const entry = other.first();
    if (!entry || !entry->code || (error.code() && entry->code > 0))
        return;
    error = other;
    complete(entry->source, entry->line, entry->offset, entry->column, entry->length);
}

const RuntimeError& Engine::getErrorInfo() const
{
    errorInfo = RuntimeError();
    if (const ErrorInfo* const entry = error.first()) {
        errorInfo.source = entry->source;
        errorInfo.line = entry->line;
        errorInfo.start = entry->offset;
        errorInfo.code = entry->code;
        errorInfo.column = static_cast<unsigned short>(entry->column);
        errorInfo.length = entry->length;
    }
    error.getFullText(errorInfo.message);
    return errorInfo;
}

// --- Start and stop

void InitTerm::init()
{
    static bool isStarted = false;
    if (std::exchange(isStarted, true))
        return;
    constexpr int VERSIONBITS = 0x7FFFFFFF;
    if ((Engine::getVersion() & VERSIONBITS) != (QxCore::getVersion() & VERSIONBITS))
        Dialogs::alert("Varnel version does not match QxCore version!");
    QxCore::InitTerm::init();
    WqDataPoolSetup(true);
    WqRunEngineSetup(true);
    WqJSEngineSetup(true);
}

void InitTerm::exit()
{
    static bool isStopped = false;
    if (std::exchange(isStopped, true))
        return;
    WqJSEngineSetup(false);
    WqRunEngineSetup(false);
    WqDataPoolSetup(false);
}

} // namespace QxScript
