// The holder of an instance's script engine: makes the engine, gives scripts their global names and
// the classes that they construct, runs texts for the host, reports errors, and owns the built-in
// navigation.
#pragma once

#include "include/V4CRuntime.h"
#include "scripting/Engine.h"
#include "V4CInstanceObject.h"
#include "V4CString.h"

#include <memory>

class V4COutboundVariant;
class V4CWqGlobalComponent;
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

    bool Init();
    void Stop();  // ends the script that runs, if any, and what scripts have scheduled
    void Poll();  // runs what scripts have scheduled
    void Reset(); // everything of scripts goes; while a script runs, when it has ended
    bool IsBusy() const { return engine && engine->isBusy(); }

    long GetTimeout() const { return timeout; }
    void SetTimeout(long newTimeout);
    void SuspendTimeout(bool suspend); // while the host is asked, or a model is loaded

    long EvalJS(const V4CString& text); // 0, or 1 when it failed
    // When the script has failed, the first answers false and the second the code. The error has
    // been reported then, and cleared, so that handlers and tasks go on. A time-out of 0 means the
    // engine's own.
    bool EvalWithErrorHandling(const V4CString& text, long evalTimeout);
    int CallWithErrorHandling(const QxCore::Variant& function, const QxCore::Array& args,
                              const QxCore::Variant& self);

    bool RunScript(V4CRuntimeStream* stream, bool reset, long runTimeout);
    virtual bool RunStockScript(V4EStockScriptID script, bool reset, long runTimeout) = 0;
    virtual bool EnableDefaultNavigation() = 0;
    V4CWqNavigationEventHandler* GetNavigationEventHandler() const { return navigation.get(); }

    long GetWqScriptEngine(QxCore::Variant& result);   // 0, or 1 when there is none
    V4CRuntimeScriptVariant* GetGlobalScriptContext(); // with a reference for the caller, or null

    bool ExternGet(const QxCore::Variant& object, const char* name, QxCore::Variant& value);
    bool ExternPut(const QxCore::Variant& object, const char* name, V4CRuntimeScriptVariant* value);
    bool ExternConvert(QxCore::Variant& value); // an object becomes its text
    bool ExternCall(V4CRuntimeScriptVariant* thisObject, QxCore::Variant& function, long argc,
                    V4CRuntimeScriptVariant** argv, QxCore::Variant& result);

protected:
    virtual bool InitModules() { return true; }

    std::unique_ptr<V4CWqNavigationEventHandler> navigation;
    std::unique_ptr<QxScript::Engine> engine;

private:
    bool InitGlobalEnvironment();
    void HandleESError();        // tells the host
    bool Finish(bool succeeded); // what every run ends with
    void DropGlobalContext();
    void FinishReset(); // once no script runs

    QxCore::InterfacePtr<V4CWqScriptEngine> scriptEngineObject;
    const QxCore::InterfacePtr<V4CWqGlobalComponent> globalComponent;
    V4COutboundVariant* globalContext = nullptr; // one reference
    long timeout = DEFAULTTIMEOUT;
    bool isResetting = false;
};

// The holder of playback instances. All of them together register the classes that scripts
// construct: the first one adds them, the last one takes them away.
class V4CPlaybackScriptEngine final : public V4CScriptEngine
{
public:
    using V4CScriptEngine::V4CScriptEngine;
    ~V4CPlaybackScriptEngine() override;

    bool EnableDefaultNavigation() override;
    bool RunStockScript(V4EStockScriptID script, bool reset, long runTimeout) override;

protected:
    bool InitModules() override;

private:
    static int mInstanceCount; // holders whose classes are registered
    bool isCounted = false;
};
