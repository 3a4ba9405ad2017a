// The holder of an instance's script engine: makes the engine, gives scripts their global names and
// the classes that they construct, runs texts for the host, reports errors, and owns the built-in
// navigation.
#pragma once

#include "include/V4CRuntime.h"

#include "scripting/Engine.h"
#include "Scripting/Modules/V4CWqGlobalComponent.h"
#include "V4CInstanceObject.h"
#include "V4CString.h"

#include <memory>

class V4COutboundVariant;
class V4CWqNavigationEventHandler;
class V4CWqScriptEngine;

class V4CScriptEngine : public V4CInstanceObject
{
public:
    // In units of which 2500 are a second, as the engine counts them.
    static constexpr long DEFAULTTIMEOUT = 3000;

    explicit V4CScriptEngine(V4CTeruInstance* instance);
    V4CScriptEngine(const V4CScriptEngine&) = delete;
    virtual ~V4CScriptEngine();

    virtual bool Init();
    virtual void ShutDown();
    void Poll();  // runs what scripts have scheduled
    void Reset(); // everything of scripts goes; while a script runs, when it has ended
    bool IsBusy() const { return engine && engine->isBusy(); }

    long GetTimeout() const { return timeout; }
    void SetTimeout(long newTimeout);
    void SuspendTimeout(bool suspend); // while the host is asked, or a model is loaded

    long EvalJS(const V4CString& text); // 0, or 1 when it failed
    // Reports and clears an error, so that handlers and tasks go on. False when it failed.
    bool EvalWithErrorHandling(const V4CString& text, long timeout);
    void HandleESError();
    // Calls a function of a script, such as a handler's onEvent, likewise.
    bool CallWithErrorHandling(const QxCore::Variant& function, const QxCore::Array& args);

    virtual bool RunScript(V4CRuntimeStream* stream, bool reset, long timeout);
    virtual bool RunStockScript(V4EStockScriptID script, bool reset, long timeout) = 0;
    virtual bool EnableDefaultNavigation() = 0;
    V4CWqNavigationEventHandler* GetNavigationEventHandler() const { return navigation.get(); }

    long GetWqScriptEngine(QxCore::Variant& result);   // 0, or 1 when there is none
    V4CRuntimeScriptVariant* GetGlobalScriptContext(); // with a reference for the caller, or null

    bool ExternGet(const QxCore::Variant& object, const char* name, QxCore::Variant& value);
    bool ExternPut(const QxCore::Variant& object, const char* name, V4CRuntimeScriptVariant* value);
    bool ExternCall(V4CRuntimeScriptVariant* thisObject, QxCore::Variant& function, long argc,
                    V4CRuntimeScriptVariant** argv, QxCore::Variant& result);

protected:
    virtual bool InitModules() { return true; }
    virtual bool InitGlobalEnvironment();

    std::unique_ptr<V4CWqNavigationEventHandler> navigation;
    std::unique_ptr<QxScript::Engine> engine;

private:
    class V4CScriptEngineCallback;

    void DropScriptObjects();

    std::unique_ptr<V4CScriptEngineCallback> callback;
    QxCore::InterfacePtr<V4CWqScriptEngine> scriptEngineObject;
    V4CWqGlobalComponent globalComponent;
    V4COutboundVariant* globalContext = nullptr; // one reference
    long timeout = DEFAULTTIMEOUT;
    bool resetWaits = false; // for the end of the script that runs
};

// The holder of playback instances. All of them together register the classes that scripts
// construct: the first one adds them, the last one takes them away.
class V4CPlaybackScriptEngine final : public V4CScriptEngine
{
public:
    using V4CScriptEngine::V4CScriptEngine;
    ~V4CPlaybackScriptEngine() override;

    bool EnableDefaultNavigation() override;
    bool RunStockScript(V4EStockScriptID script, bool reset, long timeout) override;

protected:
    bool InitModules() override;

private:
    static int mInstanceCount; // holders whose classes are registered
    bool isCounted = false;
};
