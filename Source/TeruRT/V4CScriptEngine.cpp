#include "V4CScriptEngine.h"

#include "scripting/HostAPI.h"
#include "Scripting/Modules/V4CWqApplication.h"
#include "Scripting/Modules/V4CWqBillboard.h"
#include "Scripting/Modules/V4CWqColor.h"
#include "Scripting/Modules/V4CWqEventHandlers.h"
#include "Scripting/Modules/V4CWqGlobalComponent.h"
#include "Scripting/Modules/V4CWqImage.h"
#include "Scripting/Modules/V4CWqMatrix4x4.h"
#include "Scripting/Modules/V4CWqNavigationEventHandler.h"
#include "Scripting/Modules/V4CWqQuaternion.h"
#include "Scripting/Modules/V4CWqResource.h"
#include "Scripting/Modules/V4CWqScriptEngine.h"
#include "Scripting/Modules/V4CWqVector3.h"
#include "V4COutboundVariant.h"
#include "V4CTeruInstance.h"

#include <algorithm>
#include <climits>
#include <string>

using QxCore::Variant;

static int ToInt(long value) { return static_cast<int>(std::clamp<long>(value, INT_MIN, INT_MAX)); }

V4CScriptEngine::V4CScriptEngine(V4CTeruInstance* instance)
    : V4CInstanceObject(instance), globalComponent(V4CNew<V4CWqGlobalComponent>(instance))
{
}

V4CScriptEngine::~V4CScriptEngine()
{
    DropGlobalContext();
    if (engine)
        engine->reset();
}

bool V4CScriptEngine::Init()
{
    engine.reset(QxScript::Engine::createEngine());
    if (!engine)
        return false;
    engine->client = GetInstance()->GetRecord().get(); // objects of scripts find the instance by it
    SetTimeout(timeout);
    return InitModules() && InitGlobalEnvironment();
}

bool V4CScriptEngine::InitGlobalEnvironment()
{
    const auto* const live =
        static_cast<QxScript::LiveObjectAPI*>(engine->getAPI(QxScript::API_LIVE));
    QxCore::LiveObject* const global = live ? live->getGlobalObject() : nullptr;
    return global && !global->addComponent(*globalComponent);
}

void V4CScriptEngine::Stop()
{
    if (engine)
        engine->stop();
}

void V4CScriptEngine::Poll()
{
    if (!engine || engine->isBusy())
        return;
    engine->poll();
    Finish(!engine->getError().code());
}

void V4CScriptEngine::Reset()
{
    DropGlobalContext();
    if (engine)
        engine->reset();
    isResetting = true;
    FinishReset();
}

void V4CScriptEngine::FinishReset()
{
    if (!isResetting || IsBusy())
        return;
    isResetting = false;
    GetInstance()->GetWqApplication()->RemoveEndedHandlers();
}

void V4CScriptEngine::SetTimeout(long newTimeout)
{
    timeout = newTimeout;
    if (engine)
        engine->setTimeout(ToInt(timeout));
}

void V4CScriptEngine::SuspendTimeout(bool suspend)
{
    if (engine)
        engine->suspendTimeout(suspend);
}

// --- Running scripts

bool V4CScriptEngine::Finish(bool succeeded)
{
    // What has run may have retired the instance; then the scripts around it must end as well.
    if (IsRetired()) {
        engine->stop();
        return false;
    }
    if (!succeeded)
        HandleESError();
    engine->clearError();
    FinishReset();
    return succeeded;
}

void V4CScriptEngine::HandleESError()
{
    const QxScript::RuntimeError& error = engine->getErrorInfo();
    char place[64];
    snprintf(place, sizeof place, "Line: %d: Code: %d(0x%x): ", error.line + 1, error.code,
             static_cast<unsigned>(error.code));
    const V4CString report = V4CString(place) + error.message + "\n";
    V4CTeruInstance* const instance = GetInstance();
    instance->DebugPrint(report);
    std::string text = report.forHost();
    instance->ScriptEngineEventNotify(V4E_SCRIPT_ERROR, text.data());
}

bool V4CScriptEngine::EvalWithErrorHandling(const V4CString& text, long evalTimeout)
{
    engine->clearError();
    return Finish(engine->eval(text, nullptr, ToInt(evalTimeout), 0, nullptr, nullptr, 0));
}

int V4CScriptEngine::CallWithErrorHandling(const Variant& function, const QxCore::Array& args,
                                           const Variant& self)
{
    engine->clearError();
    engine->call(function, args, nullptr, 0, &self);
    const int code = engine->getError().code();
    Finish(!code);
    return code;
}

long V4CScriptEngine::EvalJS(const V4CString& text)
{
    return text.isEmpty() || EvalWithErrorHandling(text, 0) ? 0 : 1;
}

bool V4CScriptEngine::RunScript(V4CRuntimeStream* stream, bool reset, long runTimeout)
{
    if (reset) {
        if (IsBusy())
            return false;
        Reset();
    }
    if (!stream)
        return true;
    std::string bytes;
    char buffer[1024];
    int count;
    while ((count = stream->Read(buffer, sizeof buffer)) > 0 &&
           count <= static_cast<int>(sizeof buffer) && !IsRetired())
        bytes.append(buffer, count);
    if (IsRetired())
        return false;
    return EvalWithErrorHandling(V4CString::fromHost(bytes.c_str()),
                                 runTimeout ? runTimeout : timeout);
}

// --- Values for the host

long V4CScriptEngine::GetWqScriptEngine(Variant& result)
{
    if (!scriptEngineObject)
        scriptEngineObject = V4CNew<V4CWqScriptEngine>(GetInstance());
    result.setLiveObject(scriptEngineObject.get(), 0);
    return 0;
}

V4CRuntimeScriptVariant* V4CScriptEngine::GetGlobalScriptContext()
{
    if (!globalContext) {
        Variant global(-1, QxCore::String(), nullptr); // describes the global object
        if (!engine->findObject(global, false))
            return nullptr;
        auto* const made = new V4COutboundVariant(GetInstance(), global);
        if (IsBusy())
            return made; // a reset may be waiting for the end of the script
        globalContext = made;
    }
    globalContext->AddRef();
    return globalContext;
}

void V4CScriptEngine::DropGlobalContext()
{
    if (globalContext)
        globalContext->Release();
    globalContext = nullptr;
}

bool V4CScriptEngine::ExternGet(const Variant& object, const char* name, Variant& value)
{
    return Finish(engine->get(object, Variant(V4CString::fromHost(name)), value, 0));
}

bool V4CScriptEngine::ExternPut(const Variant& object, const char* name,
                                V4CRuntimeScriptVariant* value)
{
    Variant stored;
    GetInstance()->SetQxCoreVariant(stored, value, nullptr);
    return Finish(engine->put(object, Variant(V4CString::fromHost(name)), stored, 0));
}

bool V4CScriptEngine::ExternConvert(Variant& value)
{
    return Finish(engine->convertToScalar(value, true));
}

bool V4CScriptEngine::ExternCall(V4CRuntimeScriptVariant* thisObject, Variant& function, long argc,
                                 V4CRuntimeScriptVariant** argv, Variant& result)
{
    V4CTeruInstance* const instance = GetInstance();
    QxCore::Array args;
    for (long i = 0; i < argc; ++i)
        instance->SetQxCoreVariant(args[static_cast<unsigned>(i)], argv[i], nullptr);
    Variant self;
    if (thisObject)
        instance->SetQxCoreVariant(self, thisObject, nullptr);
    return Finish(engine->call(function, args, &result, 0, thisObject ? &self : nullptr));
}

// --- The holder of playback instances

int V4CPlaybackScriptEngine::mInstanceCount = 0;

namespace
{

using Classes = V4CWqClass& (*)();

// What scripts construct with `new`.
constexpr Classes CLASSES[] = {
    V4CWqToolEventHandler::Class,
    V4CWqRenderEventHandler::Class,
    V4CWqMenuEventHandler::Class,
    V4CWqKeyEventHandler::Class,
    V4CWqMouseEventHandler::Class,
    V4CWqTimeEventHandler::Class,
    V4CWqCameraEventHandler::Class,
    V4CWqBillboard::Class,
    V4CWqColor::Class,
    V4CWqVector3::Class,
    V4CWqMatrix4x4::Class,
    V4CWqQuaternion::Class,
    V4CWqImage::Class,
    V4CWqResource::Class,
};

void RemoveClasses()
{
    for (const Classes type : CLASSES)
        type().Setup(false);
}

} // namespace

V4CPlaybackScriptEngine::~V4CPlaybackScriptEngine()
{
    if (isCounted && !--mInstanceCount)
        RemoveClasses();
}

bool V4CPlaybackScriptEngine::InitModules()
{
    if (!mInstanceCount) {
        for (const Classes type : CLASSES) {
            if (type().Setup(true)) {
                RemoveClasses();
                return false;
            }
        }
    }
    isCounted = true;
    ++mInstanceCount;
    return true;
}

bool V4CPlaybackScriptEngine::EnableDefaultNavigation()
{
    navigation = std::make_unique<V4CWqNavigationEventHandler>(GetInstance());
    return true;
}

bool V4CPlaybackScriptEngine::RunStockScript(V4EStockScriptID, bool reset, long)
{
    if (reset) {
        if (IsBusy())
            return false;
        Reset();
    }
    return EnableDefaultNavigation();
}
