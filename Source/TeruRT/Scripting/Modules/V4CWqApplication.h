// The script class "Runtime", the global object `runtime`: what scripts ask of the host and of the
// navigation, and the receiver of every event that they see. The instance hands events in; the
// built-in navigation acts first where it takes part, then the handlers in the order in which they
// were added.
//
// V4CWqApplication.cpp has the class, V4CWqApplicationEvents.cpp the dispatch. Handlers may do
// anything: end nodes, load, add and remove handlers, cause further events, retire the instance.
#pragma once

#include "include/V4CRuntime.h"

#include "common/ChangingList.h"
#include "Scripting/Modules/V4CWqObject.h"

class V4CWqEventHandler;
class V4CWqNode3;
class V4CWqView;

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
    // A camera event; the first one also initialises the navigation.
    void SetCamera(const V4CCameraInfo& info);

    int GetTimeEventHandlerCount() const;
    const QxCore::String& GetCurrentTool() const { return currentTool; } // of the host's tool bar
    V4CWqView* GetView() const { return view.get(); }

private:
    const QxCore::InterfacePtr<V4CWqView> view;
    QxCore::String currentTool;
};
