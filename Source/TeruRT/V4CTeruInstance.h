// The runtime instance: what a host makes, one for each view, and drives through the operations of
// V4CRuntimeInstance. It owns the consoles, the script engine's holder, the render context and the
// input observers, keeps the host's callbacks, and holds the animation clock.
//
// All work happens inside the host's calls, and any callback may call back, load, or retire the
// instance. So every operation of the host runs through Serve: it counts the calls that the
// instance is in, lets no exception out, and deletes a retired instance when the outermost call
// returns. From its retirement on no callback is called and no script runs.
//
// Its operations are in several files: V4CTeruInstance.cpp (life, what others ask of it,
// parameters), V4CHostOperations.cpp (what the view or the script engine does),
// V4CHostCallbacks.cpp, V4CAnimationClock.cpp, V4CInputRouting.cpp, V4CTextOutlines.cpp,
// V4CStandardCamera.cpp and V4CScriptValues.cpp.
#pragma once

#include "include/V4CRuntime.h"
#include "Math/E3GCPoint.h"
#include "V4CConsole.h"
#include "V4CHostCall.h"
#include "V4CInstanceObject.h"
#include "V4CString.h"
#include "Values/QxVariant.h"

#include <initializer_list>
#include <memory>
#include <vector>

class e3_NODE;
class V4CMeasureEventHandler;
class V4CScriptEngine;
class V4CSelectObserver;
class V4CSnapObserver;
class V4CWqApplication;
class V4CWqConsole;
class V4CWqNavigationEventHandler;
class V4CWqScene;
class V4CZQRenderContext;

// What scripts have taken over from the runtime (properties of the object "runtime").
struct V4COverrides {
    bool viewChange = false; // the host's SetCamera leaves the camera alone
    bool navTools = false;   // so do all navigation tools
    bool rotateTool = false;
    bool panTool = false;
    bool walkTool = false;
    bool zoomTool = false;
    bool selection = false; // only told to the host
};

class V4CTeruInstance final : public V4CRuntimeInstance
{
public:
    V4CTeruInstance();
    ~V4CTeruInstance() override;

    bool Success() const { return true; }
    // The host gives the instance up: deletes it, or ends what must not go on and leaves the rest
    // to the outermost call.
    void Retire();

    // --- The host's operations, described in the public header
    bool Init(V4ERunTimeType type) override;
    void Render() override;
    bool TimeStep(unsigned long milliseconds) override;
    long EvalJS(const wchar_t* script) override;
    long EvalJS(const char* script) override;
    void SetApplicationScriptHandler(V4CTextHandler handler, void* clientData) override
    {
        Set(callbacks.onHostScript, handler, clientData);
    }
    void SetApplicationCurrentToolHandler(V4CCurrentToolHandler handler, void* clientData) override
    {
        Set(callbacks.onCurrentTool, handler, clientData);
    }
    void SetApplicationEnableToolHandler(V4CEnableToolHandler handler, void* clientData) override
    {
        Set(callbacks.onEnableTool, handler, clientData);
    }
    void SetApplicationPrintHandler(V4CTextHandler handler, void* clientData) override
    {
        Set(callbacks.onPrint, handler, clientData);
    }
    void SetApplicationDebugPrintHandler(V4CTextHandler handler, void* clientData) override
    {
        Set(callbacks.onDebugPrint, handler, clientData);
    }
    void SetApplicationResourceRequestHandler(V4CResourceHandler handler, void* clientData) override
    {
        Set(callbacks.onResource, handler, clientData);
    }
    void SetApplicationMenuItemHandler(V4CMenuItemHandler handler, void* clientData) override
    {
        Set(callbacks.onMenuItem, handler, clientData);
    }
    void SetApplicationMenuItemCheckedHandler(V4CMenuItemCheckedHandler handler,
                                              void* clientData) override
    {
        Set(callbacks.onMenuItemChecked, handler, clientData);
    }
    void SetApplicationToolButtonHandler(V4CToolButtonHandler handler, void* clientData) override
    {
        Set(callbacks.onToolButton, handler, clientData);
    }
    void SetApplicationMetaKeyStateHandler(V4CMetaKeyStateHandler handler,
                                           void* clientData) override
    {
        Set(callbacks.onMetaKeyState, handler, clientData);
    }
    void SetApplicationParameterHandler(V4CParameterHandler handler, void* clientData) override
    {
        Set(callbacks.onParameter, handler, clientData);
    }
    void SetTextOutlineHandler(V4CTextOutlineHandler handler, void* clientData) override
    {
        Set(callbacks.onTextOutline, handler, clientData);
    }
    void MenuEvent(const wchar_t* name, bool checked) override;
    void ToolEvent(const wchar_t* name, V4ECustomButtonType type) override;
    void MouseEvent(long x, long y, unsigned long flags) override;
    void KeyEvent(long key, unsigned long flags) override;
    bool LoadObject(V4CRuntimeStream* stream, bool add, V4CConversionSettings* settings) override;
    bool SaveObject(V4CRuntimeStream* stream, V4CConversionSettings* settings) override;
    bool ConvertObject(V4CConversionSettings* settings) override;
    bool RunScript(V4CRuntimeStream* stream, bool reset, long timeout) override;
    void HandleUpdateDisplay() override;
    void ResetScriptEngine() override;
    bool SetViewport(GtkWidget* widget, long x, long y, unsigned long width, unsigned long height,
                     double widthInPoints, double heightInPoints, long clipX, long clipY,
                     unsigned long clipWidth, unsigned long clipHeight) override;
    void RenderToPixelBuffer(V4CPixelBuffer& buffer) override;
    void CapturePixelBuffer(V4CPixelBuffer& buffer) override;
    bool EnableDefaultNavigation() override;
    bool RunStockScript(V4EStockScriptID script, bool reset, long timeout) override;
    V4CRuntimeScriptVariant* GetGlobalScriptContext() override;
    void SetApplicationScriptEventHandler(V4CScriptEventHandler handler, void* clientData) override
    {
        Set(callbacks.onScriptEvent, handler, clientData);
    }
    unsigned long GetRendererCount() override;
    long GetRendererInfo(unsigned long index, V4CRendererInfo& info) override;
    long SetCurrentRenderer(unsigned long index) override;
    void GetCurrentRendererInfo(V4CRendererInfo& info) override;
    void GetDefaultRendererInfo(V4CRendererInfo& info) override;
    long GetParameter(V4EParameterSelector selector, void* value, void* extra) override;
    long SetParameter(V4EParameterSelector selector, void* value) override;
    long GetNumChildren(void* node) override;
    void* GetNthChild(void* node, long n) override;
    void* GetNodeByName(const char* name) override;
    void* GetParent(void* node) override;
    long GetNodeParam(void* node, V4ENodeParam param, void* value) override;
    long SetNodeParam(void* node, V4ENodeParam param, void* value, bool recursive) override;
    long SetNodeChangeHandler(V4CNodeChangeHandler handler, void* clientData) override;
    void* GetSelectedNode(long x, long y) override;
    bool ZoomToNode(void* node) override;
    long GetNumChildrenFiltered(void* node, V4ENodeFilter filter) override;
    void* GetNthChildFiltered(void* node, long n, V4ENodeFilter filter) override;
    void MeasureSettingsChangeEvent() override;
    void PreferencesChangeEvent() override;
    void SetMeasurePointSelectedEventHandler(V4CMeasurePointHandler handler,
                                             void* clientData) override
    {
        Set(callbacks.onMeasurePoint, handler, clientData);
    }
    void SetMeasureUpdateEventHandler(V4CMeasureUpdateHandler handler, void* clientData) override
    {
        Set(callbacks.onMeasureUpdate, handler, clientData);
    }
    void SetApplicationPreferenceQueryHandler(V4CPreferenceHandler handler,
                                              void* clientData) override
    {
        Set(callbacks.onPreference, handler, clientData);
    }
    void SetMeasureQuerySettingsHandler(V4CMeasureSettingsHandler handler,
                                        void* clientData) override
    {
        Set(callbacks.onMeasureSettings, handler, clientData);
    }
    void SetMeasureStateChangeHandler(V4CMeasureStateHandler handler, void* clientData) override
    {
        Set(callbacks.onMeasureState, handler, clientData);
    }
    void HideViewport(GtkWidget* widget) override;
    bool SupportsTransform2D() override;
    void SetSpriteFromPixelBuffer(char* name, V4CPixelBuffer& buffer) override;
    void* GetSceneRoot() override;
    bool IsNodeTypeOf(void* node, V4ENodeFilter filter) override;
    long GetNumNodes() override;
    void* GetNthNode(long index) override;

    // --- Cameras. The first also tells the scripts and the navigation.
    void SetCamera(const V4CCameraInfo& info);
    void GetCamera(V4CCameraInfo& info);
    void GetSuggestedCamera(V4CCameraInfo& info);
    // Fills in the record's standard view, and needs its field of view. False for an unknown one.
    bool GetStandardCamera(V4CCameraInfo* info);
    void alignXS(POINT3D& point, POINT3D& normal); // turns the section to a point of a surface
    bool GetForceUprightCamera() const { return forceUprightCamera; }
    void SetForceUprightCamera(bool on) { forceUprightCamera = on; }

    // --- Text as outlines. The second appends x, y pairs and, for each contour, the index of its
    // first point, with 0x8000 for those that the host has flagged.
    unsigned GetTextOutlines(const short* text, const short* font, void*& points,
                             void*& operations);
    bool GetTextVectors(const short* text, const short* font, std::vector<double>& coordinates,
                        std::vector<short>& contourStarts);

    // --- What scripts see; made on first use. The forms with a variant answer 0, or 1 (the scene:
    // -1) when there is none.
    V4CWqApplication* GetWqApplication();
    V4CWqScene* GetWqScene();
    long GetWqApplication(QxCore::Variant& result);
    long GetWqDefaultConsole(QxCore::Variant& result);
    long GetWqDebugConsole(QxCore::Variant& result);
    long GetWqScene(QxCore::Variant& result);
    V4CConsole* GetDefaultConsole();
    V4CConsole* GetDebugConsole();

    // --- The view, where there is one
    V4CZQRenderContext* GetRenderContext() const { return renderContext.get(); }
    bool DirtyViews(); // the host shall render again; false without a view
    bool SetDriver(const char* id);
    void RemapMouseCoordinates(long& x, long& y); // from the host's widget to the view
    bool LoadObject(e3_NODE** node, V4CRuntimeStream* stream, bool add,
                    V4CConversionSettings* settings);

    // --- Scripts
    V4CScriptEngine* GetScriptEngine() const { return scriptEngine.get(); }
    V4CWqNavigationEventHandler* GetNavigationEventHandler() const; // null without one
    V4COverrides overrides;

    // --- Observers hear of all input, in the order of their registration. The list owns them.
    void AddSelectObserver(V4CSelectObserver* observer);
    void RemoveSelectObserver(V4CSelectObserver* observer); // doesn't delete it
    V4CSnapObserver* GetSnapObserver() const;               // null without one
    V4CMeasureEventHandler* GetMeasureObserver() const;
    void PreRenderEvent(); // before each frame

    // --- What the host is told and asked. Without a callback they answer what the comment says.
    void SendHostScript(const V4CString& script);
    void DefaultPrint(const V4CString& text);
    void DebugPrint(const V4CString& text);
    V4CRuntimeStream* GetResourceStream(const V4CString& name); // null; else with a reference
    bool AddRemoveMenuItem(bool add, const V4CString& menu, const V4CString& item,
                           const V4CString& label, const V4CString& type, bool checked); // true
    bool SetCustomMenuItemChecked(const V4CString& menu, const V4CString& item,
                                  bool checked); // true
    bool AddRemoveCustomToolButton(bool add, const V4CString& bar, const V4CString& tool,
                                   const V4CString& label, const V4CString& type,
                                   long position);              // true
    bool EnableDisableTool(bool enable, const V4CString& tool); // true
    bool SetCurrentTool(const V4CString& tool);                 // true
    bool GetMetaKeyState(V4EMetaKey key, bool& down);           // false
    void ParameterChanged(V4EParameterSelector selector);
    bool ScriptEngineEventNotify(V4EScriptEvent event, void* data); // false
    bool GetPreference(const wchar_t* section, const wchar_t* key, V4EPreferenceType type,
                       double* real, unsigned long* integer, const wchar_t* text); // false
    void MeasurePointSelected();
    void MeasureStateChanged(V4EMeasureCommandState state);
    void SendUpdateEvent(V4EMeasureType type, double value, double x, double y, double z, double x2,
                         double y2, double z2, bool completed);
    bool QueryMeasureSettings(V4CMeasureSettings* settings); // false

    // --- Values between host and scripts
    // What scripts see of a host's value. The owner is the host object that it was read from, which
    // is `this` when scripts call the value.
    void SetQxCoreVariant(QxCore::Variant& out, V4CRuntimeScriptVariant* value,
                          V4CRuntimeScriptVariant* owner);
    // What the host sees of a script's value; the caller has a reference.
    V4CRuntimeScriptVariant* GetRuntimeVariant(const QxCore::Variant& value);
    bool ExternGet(const QxCore::Variant& object, const char* name, QxCore::Variant& value);
    bool ExternPut(const QxCore::Variant& object, const char* name, V4CRuntimeScriptVariant* value);
    bool ExternConvert(QxCore::Variant& value); // an object becomes its text
    bool ExternCall(V4CRuntimeScriptVariant* thisObject, QxCore::Variant& function, long argc,
                    V4CRuntimeScriptVariant** argv, QxCore::Variant& result);

    // A script's time-out stands still while the host is asked, or a model is loaded.
    class Pause
    {
    public:
        explicit Pause(const V4CTeruInstance& instance);
        Pause(const Pause&) = delete;
        ~Pause();

    private:
        const QxCore::InterfacePtr<V4CInstanceRecord> record;
    };

    const QxCore::InterfacePtr<V4CInstanceRecord>& GetRecord() const { return record; }
    bool IsRetired() const { return record->retired; }

    // Runs a host operation; a failure is the answer to an exception or on a retired instance.
    template<class Answer, class Body> Answer Serve(Answer failure, Body body)
    {
        const Call call(*this);
        if (IsRetired())
            return failure;
        try {
            return body();
        } catch (...) {
            return failure;
        }
    }
    template<class Body> void Serve(Body body)
    {
        Serve(false, [&] {
            body();
            return true;
        });
    }

private:
    // Counts a call, and lets the outermost one delete a retired instance. Meanwhile the engine
    // reports to the host's debug print, if there is one, in place of opening a box.
    class Call
    {
    public:
        explicit Call(V4CTeruInstance& instance);
        Call(const Call&) = delete;
        ~Call();

    private:
        static void Report(const char* text);

        static Call* reporting; // the innermost one whose host wants to hear of it

        V4CTeruInstance& instance;
        Call* const outer; // the one that was reporting before
        const bool isReporting;
        void (*const previousSink)(const char* text);
    };

    template<class Callback, class... Arguments>
    auto Ask(const Callback& callback, Arguments&&... arguments) const
    {
        const Pause pause(*this);
        return callback(std::forward<Arguments>(arguments)...);
    }

    // A retired instance stays silent.
    template<class Handler>
    void Set(V4CHostCallback<Handler>& callback, Handler handler, void* clientData)
    {
        if (!IsRetired())
            callback = {clientData, handler};
    }

    // What the view or the script engine does for the host. Without it the answer is "missing".
    template<class Answer, class Body> Answer InView(Answer missing, Body body)
    {
        return Serve(missing,
                     [&]() -> Answer { return renderContext ? body(*renderContext) : missing; });
    }
    template<class Answer, class Body> Answer InScripts(Answer missing, Body body)
    {
        return Serve(missing,
                     [&]() -> Answer { return scriptEngine ? body(*scriptEngine) : missing; });
    }

    // Pixels, as far as the window system has any: it ends the host where their sums overflow.
    static void LimitPlaces(std::initializer_list<long*> places);

    void ShutDown();
    void MoveAnimation(double delta); // seconds

    const QxCore::InterfacePtr<V4CInstanceRecord> record;
    int calls = 0;

    std::unique_ptr<V4CDefaultConsole> defaultConsole;
    std::unique_ptr<V4CDebugConsole> debugConsole;
    std::vector<V4CSelectObserver*> observers; // owned
    std::unique_ptr<V4CScriptEngine> scriptEngine;
    std::unique_ptr<V4CZQRenderContext> renderContext;
    QxCore::InterfacePtr<V4CWqApplication> application;
    QxCore::InterfacePtr<V4CWqConsole> defaultConsoleObject;
    QxCore::InterfacePtr<V4CWqConsole> debugConsoleObject;

    struct Callbacks {
        V4CHostCallback<V4CCurrentToolHandler> onCurrentTool;
        V4CHostCallback<V4CEnableToolHandler> onEnableTool;
        V4CHostCallback<V4CTextHandler> onHostScript;
        V4CHostCallback<V4CTextHandler> onPrint;
        V4CHostCallback<V4CTextHandler> onDebugPrint;
        V4CHostCallback<V4CResourceHandler> onResource;
        V4CHostCallback<V4CMenuItemHandler> onMenuItem;
        V4CHostCallback<V4CMenuItemCheckedHandler> onMenuItemChecked;
        V4CHostCallback<V4CParameterHandler> onParameter;
        V4CHostCallback<V4CToolButtonHandler> onToolButton;
        V4CHostCallback<V4CMetaKeyStateHandler> onMetaKeyState;
        V4CHostCallback<V4CScriptEventHandler> onScriptEvent;
        V4CHostCallback<V4CTextOutlineHandler> onTextOutline;
        V4CHostCallback<V4CMeasurePointHandler> onMeasurePoint;
        V4CHostCallback<V4CMeasureStateHandler> onMeasureState;
        V4CHostCallback<V4CMeasureUpdateHandler> onMeasureUpdate;
        V4CHostCallback<V4CMeasureSettingsHandler> onMeasureSettings;
        V4CHostCallback<V4CPreferenceHandler> onPreference;
    } callbacks;

    // The animation clock, in seconds.
    double totalTime = 0; // since the first TimeStep
    bool clockStarted = false;
    uint32_t lastHostTime = 0; // milliseconds
    V4CPlayState playState;
    int playDirection = 1; // or -1, in ping-pong
    double animationTime = 0;

    bool forceUprightCamera = false;
    int viewportsSet = 0; // the newest SetViewport wins over those around it
};
