// The life of an instance, and the operations that it hands on to the view and the scripts.
#include "V4CTeruInstance.h"

#include "Foundation/E3GCError.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scripting/Modules/V4CWqApplication.h"
#include "Scripting/Modules/V4CWqConsole.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "Tools/V4CMeasureEventHandler.h"
#include "Tools/V4CSnapObserver.h"
#include "V4CScriptEngine.h"

#include <algorithm>
#include <new>

namespace
{

constexpr long DONE = 0;
constexpr long REFUSED = 1;
constexpr long NOTAVAILABLE = 2;

// What scripts get of an object that is made on first use.
template<class T> long Hand(T* object, QxCore::Variant& result)
{
    if (!object)
        return 1;
    result.setLiveObject(object, 0);
    return 0;
}

} // namespace

V4CRuntimeInstance* V4CCreateInstanceRT()
{
    try {
        return new V4CTeruInstance;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void V4CRetireInstanceRT(V4CRuntimeInstance* instance)
{
    if (instance)
        static_cast<V4CTeruInstance*>(instance)->Retire();
}

// --- Life

V4CTeruInstance::V4CTeruInstance()
    : record(QxCore::InterfacePtr<V4CInstanceRecord>::own(new V4CInstanceRecord))
{
    record->instance = this;
}

V4CTeruInstance::~V4CTeruInstance()
{
    ShutDown();
    record->instance = nullptr;
}

void V4CTeruInstance::Retire()
{
    if (IsRetired())
        return;
    const Call call(*this);
    record->retired = true;
    callbacks = {};
    if (scriptEngine)
        scriptEngine->Stop();
    if (renderContext)
        renderContext->CloseWindow();
}

// The scripts go before the scene that they see, and the observers, which the view has registered,
// after it.
void V4CTeruInstance::ShutDown()
{
    defaultConsoleObject = debugConsoleObject = {};
    application = {};
    defaultConsole.reset();
    debugConsole.reset();
    scriptEngine.reset();
    renderContext.reset();
    for (V4CSelectObserver* const observer : observers)
        delete observer;
}

V4CTeruInstance::Call* V4CTeruInstance::Call::reporting = nullptr;

V4CTeruInstance::Call::Call(V4CTeruInstance& instance)
    : instance(instance), outer(reporting),
      isReporting(static_cast<bool>(instance.callbacks.onDebugPrint)),
      previousSink(isReporting ? e3SetErrorSink(Report) : nullptr)
{
    if (isReporting)
        reporting = this;
    ++instance.calls;
}

V4CTeruInstance::Call::~Call()
{
    if (!--instance.calls && instance.IsRetired())
        delete &instance;
    if (isReporting)
        e3SetErrorSink(previousSink);
    reporting = outer;
}

void V4CTeruInstance::Call::Report(const char* text)
{
    reporting->instance.DebugPrint(V4CString(text) + "\n");
}

bool V4CTeruInstance::Init(V4ERunTimeType type)
{
    return Serve(false, [&] {
        if (scriptEngine && scriptEngine->IsBusy())
            return false; // a script that runs can't lose its engine
        if (type == V4E_RUNTIME_PLAYBACK) {
            auto made = std::make_unique<V4CPlaybackScriptEngine>(this);
            if (!made->Init())
                return false;
            scriptEngine = std::move(made);
            if (application)
                application->RemoveEndedHandlers();
        }
        SetViewport(nullptr, 0, 0, 10, 10, 10, 10, 0, 0, 0, 0);
        return true;
    });
}

bool V4CTeruInstance::SetViewport(GtkWidget* widget, long x, long y, unsigned long width,
                                  unsigned long height, double widthInPoints, double heightInPoints,
                                  long clipX, long clipY, unsigned long clipWidth,
                                  unsigned long clipHeight)
{
    LimitPlaces({&x, &y, &clipX, &clipY});
    return Serve(false, [&] {
        const int mine = ++viewportsSet;
        if (application) {
            application->RenderEvent(width, height);
            // A handler may have set another one, or retired the instance.
            if (mine != viewportsSet || IsRetired())
                return !IsRetired();
            if (V4CWqScene* const scene = GetWqScene())
                scene->UpdateCurrentCamera(widthInPoints, heightInPoints);
        }
        if (renderContext)
            return renderContext->SetViewport(widget, x, y, width, height, widthInPoints,
                                              heightInPoints, clipX, clipY, clipWidth, clipHeight);
        auto made = std::make_unique<V4CZQRenderContext>(this, widget, x, y, width, height,
                                                         widthInPoints, heightInPoints);
        if (!made->Success())
            return false;
        renderContext = std::move(made);
        GetWqScene(); // sets the scene's defaults, before the host sets anything itself
        return true;
    });
}

void V4CTeruInstance::LimitPlaces(std::initializer_list<long*> places)
{
    constexpr long FARTHEST = 32767;
    for (long* const place : places)
        *place = std::clamp(*place, -FARTHEST, FARTHEST);
}

// --- What others ask of the instance

V4CWqApplication* V4CTeruInstance::GetWqApplication()
{
    if (!application)
        application = V4CNew<V4CWqApplication>(this);
    return application.get();
}

V4CWqScene* V4CTeruInstance::GetWqScene()
{
    return renderContext ? renderContext->GetWqScene() : nullptr;
}

long V4CTeruInstance::GetWqApplication(QxCore::Variant& result)
{
    return Hand(GetWqApplication(), result);
}

long V4CTeruInstance::GetWqDefaultConsole(QxCore::Variant& result)
{
    if (!defaultConsoleObject)
        defaultConsoleObject = V4CNew<V4CWqConsole>(this, GetDefaultConsole());
    return Hand(defaultConsoleObject.get(), result);
}

long V4CTeruInstance::GetWqDebugConsole(QxCore::Variant& result)
{
    if (!debugConsoleObject)
        debugConsoleObject = V4CNew<V4CWqConsole>(this, GetDebugConsole());
    return Hand(debugConsoleObject.get(), result);
}

long V4CTeruInstance::GetWqScene(QxCore::Variant& result)
{
    return renderContext ? renderContext->GetWqScene(result) : -1;
}

V4CConsole* V4CTeruInstance::GetDefaultConsole()
{
    if (!defaultConsole)
        defaultConsole = std::make_unique<V4CDefaultConsole>(this);
    return defaultConsole.get();
}

V4CConsole* V4CTeruInstance::GetDebugConsole()
{
    if (!debugConsole)
        debugConsole = std::make_unique<V4CDebugConsole>(this);
    return debugConsole.get();
}

bool V4CTeruInstance::DirtyViews()
{
    if (!renderContext)
        return false;
    renderContext->DirtyViews();
    return true;
}

bool V4CTeruInstance::SetDriver(const char* id)
{
    return renderContext && renderContext->SetDriver(id);
}

void V4CTeruInstance::RemapMouseCoordinates(long& x, long& y)
{
    if (renderContext)
        renderContext->RemapMouseCoordinates(x, y);
}

void V4CTeruInstance::SetCamera(const V4CCameraInfo& info)
{
    if (renderContext && !overrides.viewChange)
        renderContext->SetCamera(info);
    GetWqApplication()->SetCamera(info);
}

void V4CTeruInstance::GetCamera(V4CCameraInfo& info)
{
    if (renderContext)
        renderContext->GetCamera(info);
}

void V4CTeruInstance::GetSuggestedCamera(V4CCameraInfo& info)
{
    if (renderContext)
        renderContext->GetSuggestedCamera(info);
}

void V4CTeruInstance::alignXS(POINT3D& point, POINT3D& normal)
{
    if (renderContext)
        renderContext->alignXS(point, normal);
}

V4CWqNavigationEventHandler* V4CTeruInstance::GetNavigationEventHandler() const
{
    return scriptEngine ? scriptEngine->GetNavigationEventHandler() : nullptr;
}

// --- Observers

void V4CTeruInstance::AddSelectObserver(V4CSelectObserver* observer)
{
    if (observer)
        observers.push_back(observer);
}

void V4CTeruInstance::RemoveSelectObserver(V4CSelectObserver* observer)
{
    const auto found = std::find(observers.begin(), observers.end(), observer);
    if (found != observers.end())
        observers.erase(found);
}

V4CSnapObserver* V4CTeruInstance::GetSnapObserver() const
{
    for (V4CSelectObserver* const observer : observers) {
        if (observer->IsSnapObserver())
            return static_cast<V4CSnapObserver*>(observer);
    }
    return nullptr;
}

V4CMeasureEventHandler* V4CTeruInstance::GetMeasureObserver() const
{
    for (V4CSelectObserver* const observer : observers) {
        if (observer->IsMeasureObserver())
            return static_cast<V4CMeasureEventHandler*>(observer);
    }
    return nullptr;
}

void V4CTeruInstance::PreRenderEvent()
{
    for (V4CSelectObserver* const observer : observers)
        observer->ProcessPreRepaint();
}

void V4CTeruInstance::PreferencesChangeEvent()
{
    Serve([&] {
        for (V4CSelectObserver* const observer : observers)
            observer->ProcessPreferenceChange();
    });
}

void V4CTeruInstance::MeasureSettingsChangeEvent()
{
    Serve([&] {
        if (V4CMeasureEventHandler* const observer = GetMeasureObserver())
            observer->ProcessMeasureSettingsChange();
    });
}

// --- Parameters that the instance knows itself

long V4CTeruInstance::GetParameter(V4EParameterSelector selector, void* value, void*)
{
    return Serve(NOTAVAILABLE, [&]() -> long {
        // The value of the type that the selector names.
        const auto answer = [value](auto what) {
            if (!value)
                return REFUSED;
            *static_cast<decltype(what)*>(value) = what;
            return DONE;
        };
        V4CWqScene* const scene = GetWqScene();
        switch (selector) {
        case V4E_PARAMETER_LIGHTING: {
            V4CLightingInfo info;
            if (scene)
                scene->GetLightingInfo(&info);
            return answer(info.scheme);
        }
        case V4E_PARAMETER_STANDARDCAMERA:
            return value && GetStandardCamera(static_cast<V4CCameraInfo*>(value)) ? DONE
                                                                                  : NOTAVAILABLE;
        case V4E_PARAMETER_PLAYSTATE:
            return answer(playState);
        case V4E_PARAMETER_ANIMATED: {
            V4CAnimationInfo info;
            return answer(scene && scene->GetAnimationInfo(&info));
        }
        case V4E_PARAMETER_OVERRIDESELECTION:
            return answer(overrides.selection);
        case V4E_PARAMETER_SCRIPTLIGHTCOUNT:
            return answer(scene ? scene->GetLightCount() : 0);
        case V4E_PARAMETER_UNITS: {
            if (!renderContext)
                return answer(static_cast<int>(V4E_UNITS_NONE));
            const V4EUnits units = renderContext->GetUnitsFromFile();
            return answer(static_cast<int>(units == V4E_UNITS_NONE ? V4E_UNITS_METRES : units));
        }
        case V4E_PARAMETER_MEASURING: {
            const V4CMeasureEventHandler* const observer = GetMeasureObserver();
            return value ? answer(observer && observer->IsMeasurementActive()) : DONE;
        }
        case V4E_PARAMETER_ALWAYSTRUE:
            return answer(true);
        case V4E_PARAMETER_UPRIGHTCAMERA:
            return answer(static_cast<int>(forceUprightCamera));
        default:
            return renderContext ? renderContext->GetParameter(selector, value, nullptr)
                                 : NOTAVAILABLE;
        }
    });
}

long V4CTeruInstance::SetParameter(V4EParameterSelector selector, void* value)
{
    return Serve(NOTAVAILABLE, [&]() -> long {
        switch (selector) {
        case V4E_PARAMETER_LIGHTING:
        case V4E_PARAMETER_CAMERA:
        case V4E_PARAMETER_PLAYSTATE:
        case V4E_PARAMETER_UPRIGHTCAMERA:
            if (!value)
                return REFUSED;
            break;
        default:
            return renderContext ? renderContext->SetParameter(selector, value) : NOTAVAILABLE;
        }
        if (selector == V4E_PARAMETER_CAMERA)
            SetCamera(*static_cast<const V4CCameraInfo*>(value));
        else if (selector == V4E_PARAMETER_PLAYSTATE)
            playState = *static_cast<const V4CPlayState*>(value);
        else if (selector == V4E_PARAMETER_UPRIGHTCAMERA)
            forceUprightCamera = *static_cast<const int*>(value) > 0;
        else if (V4CWqScene* const scene = GetWqScene())
            scene->SetLightingScheme(static_cast<V4ELightingScheme>(*static_cast<int*>(value)));
        return DONE;
    });
}
