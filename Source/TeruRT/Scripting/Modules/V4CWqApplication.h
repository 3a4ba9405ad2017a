// The script class "Runtime", the global object `runtime`: what scripts ask of the host and of the
// navigation, and the receiver of every event that they see. The instance hands events in; the
// built-in navigation acts first where it takes part, then the handlers in the order in which they
// were added.
//
// V4CWqApplication.cpp has the class, V4CWqApplicationEvents.cpp the dispatch. Handlers may do
// anything: end nodes, load, add and remove handlers, cause further events, retire the instance.
#pragma once

#include "common/ChangingList.h"
#include "include/V4CRuntime.h"
#include "Scripting/Modules/V4CWqObject.h"

class V4CWqCameraEvent;
class V4CWqEvent;
class V4CWqEventHandler;
class V4CWqKeyEvent;
class V4CWqMenuEvent;
class V4CWqMouseEvent;
class V4CWqMouseEventHandler;
class V4CWqNode3;
class V4CWqRenderEvent;
class V4CWqResource;
class V4CWqTimeEvent;
class V4CWqToolEvent;
class V4CWqView;

struct V4COverrides;

class V4CWqApplication final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Runtime";
    static V4CWqClass& Class();

    explicit V4CWqApplication(V4CTeruInstance* instance);
    ~V4CWqApplication() override;

    // Sizes are those of the view in pixels; positions and flags as the host's, in the view.
    void MouseEvent(unsigned long width, unsigned long height, long x, long y, unsigned long flags);
    void KeyEvent(unsigned long width, unsigned long height, long key, unsigned long flags);
    void TimeEvent(double time, double delta); // seconds
    void MenuEvent(const wchar_t* name, bool checked);
    void RenderEvent(unsigned long width, unsigned long height); // the view's size was set
    void ToolEvent(unsigned long width, unsigned long height, const wchar_t* name,
                   V4ECustomButtonType type);
    void SetCamera(const V4CCameraInfo& info); // the host or a model has set the view's camera

    bool HasCamera() const { return hasCamera; } // until then there is nothing to navigate

    int GetTimeEventHandlerCount() const;
    void RemoveEndedHandlers();                                          // after a reset
    const QxCore::String& GetCurrentTool() const { return currentTool; } // of the host's tool bar
    V4CWqView* GetView() const { return view.get(); }

private:
    // The kinds of events, in the order in which scripts count the handlers.
    enum Kind { MOUSE, KEY, TIME, MENU, RENDER, TOOL, CAMERA, KINDS };

    // --- What scripts read, write and call
    template<bool V4COverrides::*FLAG> static constexpr Access Overrides();
    template<bool V4COverrides::*FLAG> bool GetOverride() const;
    template<bool V4COverrides::*FLAG> void SetOverride(Loose<bool> on);
    template<V4EMetaKey KEY> Answer<bool> IsKeyDown() const;
    bool ForceUprightCamera() const;
    void SetForceUprightCamera(Loose<bool> on);
    float FramesPerSecond() const;
    QxCore::String RendererName() const;
    void SetRendererByName(QxCore::String name);

    QxCore::ErrorCode AddCustomMenuItem(Loose<QxCore::String> item,
                                        std::optional<Loose<QxCore::String>> label,
                                        std::optional<Loose<QxCore::String>> type,
                                        std::optional<Loose<bool>> checked);
    QxCore::ErrorCode RemoveCustomMenuItem(Loose<QxCore::String> item);
    QxCore::ErrorCode SetCustomMenuItemChecked(Loose<QxCore::String> item, Loose<bool> checked);
    QxCore::ErrorCode AddCustomToolButton(Loose<QxCore::String> tool,
                                          std::optional<Loose<QxCore::String>> label,
                                          std::optional<Loose<QxCore::String>> type);
    QxCore::ErrorCode RemoveCustomToolButton(Loose<QxCore::String> tool);
    QxCore::ErrorCode SetCurrentTool(QxCore::String tool);
    template<bool ENABLE> QxCore::ErrorCode EnableTool(QxCore::String tool);
    Answer<bool> EnableDefaultNavigation(Rest);
    QxCore::ErrorCode Refresh(Rest);
    void SendScript(Rest args);
    QxCore::ErrorCode RunScript(V4CWqResource* resource, Rest);

    int EventHandlerCount() const;
    Answer<QxCore::LiveObject*> GetEventHandler(double number);
    QxCore::ErrorCode AddEventHandler(V4CWqEventHandler* handler, Rest);
    QxCore::ErrorCode RemoveEventHandler(V4CWqEventHandler* handler, Rest);

    ChangingList<V4CWqEventHandler*>& ListFor(const V4CWqEventHandler& handler);

    // --- Dispatch
    void Fire(Kind kind, V4CWqEvent& event);
    V4CWqNode3* HitTest(V4CWqMouseEvent& event, long x, long y, unsigned long flags);

    const QxCore::InterfacePtr<V4CWqView> view;
    QxCore::String currentTool;
    ChangingList<V4CWqEventHandler*> handlers[KINDS]; // one reference on each
    QxCore::InterfacePtr<V4CWqNode3> lastHit;         // under the mouse; null: the background
    double waitingTime = 0;                           // seconds that time handlers haven't heard of
    bool hasCamera = false;
    bool hasCameraEvent = false; // one has been made; the first is that of a new canvas

    // What handlers of each kind receive, made with the first event.
    QxCore::InterfacePtr<V4CWqMouseEvent> mouseEvent;
    QxCore::InterfacePtr<V4CWqKeyEvent> keyEvent;
    QxCore::InterfacePtr<V4CWqTimeEvent> timeEvent;
    QxCore::InterfacePtr<V4CWqMenuEvent> menuEvent;
    QxCore::InterfacePtr<V4CWqRenderEvent> renderEvent;
    QxCore::InterfacePtr<V4CWqToolEvent> toolEvent;
    QxCore::InterfacePtr<V4CWqCameraEvent> cameraEvent;
};
