// How the Runtime object hands events to the navigation and to the handlers of scripts.
#include "Scripting/Modules/V4CWqApplication.h"
#include "Scripting/Modules/V4CWqEventHandlers.h"
#include "Scripting/Modules/V4CWqEvents.h"
#include "Scripting/Modules/V4CWqHitInfo.h"
#include "Scripting/Modules/V4CWqMatrix4x4.h"
#include "Scripting/Modules/V4CWqMesh.h"
#include "Scripting/Modules/V4CWqNavigationEventHandler.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "Scripting/Modules/V4CWqVector3.h"
#include "Scripting/Modules/V4CWqView.h"
#include "V4CScriptEngine.h"
#include "V4CTeruInstance.h"

#include <utility>

using namespace QxCore;

namespace
{

// The object of an event. Scripts get the same one each time, but an event that comes inside a
// handler of its kind has one of its own.
template<class Event> class Current
{
public:
    Current(InterfacePtr<Event>& place, const V4CWqApplication& runtime)
        : place(place), event(std::exchange(place, {}))
    {
        if (!event)
            event = V4CNew<Event>(runtime.GetInstance(), runtime.GetView());
        event->currentTool = runtime.GetCurrentTool();
    }
    Current(const Current&) = delete;
    ~Current() { place = event; }

    Event* operator->() const { return event.get(); }
    Event& operator*() const { return *event; }

private:
    InterfacePtr<Event>& place;
    InterfacePtr<Event> event;
};

// --- What lies under the mouse

// What handlers may wait for: a mesh, or the background. Null when any place will do.
const LiveObject* FindTarget(const V4CWqMouseEventHandler& handler)
{
    LiveObject* const target = handler.target.get();
    const bool counts = dynamic_cast<V4CWqMesh*>(target) || dynamic_cast<V4CWqBackground*>(target);
    return counts ? target : nullptr;
}

bool IsAtOrBelow(const V4CWqNode3& node, const e3_NODE* above)
{
    const e3_NODE* place = node.GetNode();
    while (place && place != above)
        place = place->parent;
    return place;
}

// Whether the mouse is over the target: the mesh, something below it, or with no hit the
// background.
bool IsOver(const LiveObject& target, const V4CWqNode3* hit)
{
    const auto* const mesh = dynamic_cast<const V4CWqMesh*>(&target);
    return mesh && hit ? IsAtOrBelow(*hit, mesh->GetNode()) : !mesh && !hit;
}

// Calls an action with each hit at or below a node, from near to far.
template<class Action> void ForEachHit(const Array& hits, const e3_NODE* node, Action action)
{
    for (unsigned i = 0; i < hits.length(); ++i) {
        const auto* const hit = dynamic_cast<V4CWqHitInfo*>(hits[i].getLiveObject());
        if (hit && hit->GetTarget() && IsAtOrBelow(*hit->GetTarget(), node))
            action(*hit);
    }
}

// The plane of the section goes through the face under the mouse.
void AlignSection(V4CTeruInstance& instance, const V4CWqMouseEvent& event)
{
    if (!event.hits.length())
        return;
    const auto& hit = static_cast<const V4CWqHitInfo&>(*event.hits[0].getLiveObject());
    POINT3D position = hit.GetPosition().Get();
    POINT3D normal = hit.GetSurfaceNormal().Get();
    instance.alignXS(position, normal);
}

// --- Which mouse events a handler hears of

struct MouseNews {
    V4CWqMouseEvent& event;
    unsigned long flags;
    const V4CWqNode3* hit;    // under the mouse
    const V4CWqNode3* before; // and at the event before
};

bool WantsButton(const V4CWqMouseEventHandler& handler, unsigned long flags)
{
    return (handler.onMouseDoubleClick && flags & V4E_MOUSE_DOUBLECLICK) ||
           (handler.onMouseDown && flags & V4E_MOUSE_DOWN) ||
           (handler.onMouseUp && flags & V4E_MOUSE_UP);
}

void FireMoveAt(const LiveObject& target, V4CWqMouseEventHandler& handler, const MouseNews& news)
{
    V4CWqMouseEvent& event = news.event;
    const auto fire = [&](bool isHit, bool isMove, bool isOver, bool isOut) {
        event.isMouseHit = isHit;
        event.isMouseMove = isMove;
        event.isMouseOver = isOver;
        event.isMouseOut = isOut;
        handler.FireEvent(event);
    };
    const bool isOver = IsOver(target, news.hit);
    const bool wasOver = IsOver(target, news.before);
    if (handler.onMouseOut && wasOver && !isOver)
        return fire(false, false, false, true);
    if (handler.onMouseOver && isOver && !wasOver)
        return fire(true, true, true, false);
    if (handler.onMouseMove && isOver)
        return fire(true, true, false, false);
    if (!handler.onMouseHit)
        return;
    const auto* const mesh = dynamic_cast<const V4CWqMesh*>(&target);
    if (!mesh)
        return fire(true, false, false, false);
    ForEachHit(event.hits, mesh->GetNode(), [&](const V4CWqHitInfo&) {
        if (!handler.IsRetired())
            fire(true, false, event.isMouseOver, event.isMouseOut);
    });
}

void FireMouse(V4CWqMouseEventHandler& handler, const MouseNews& news)
{
    const InterfacePtr<const LiveObject> target(FindTarget(handler));
    const bool isMove = news.flags & V4E_MOUSE_MOVE;
    if (!target) {
        if (WantsButton(handler, news.flags) || (handler.onMouseMove && isMove))
            handler.FireEvent(news.event);
    } else if (isMove && (handler.onMouseMove || handler.onMouseOver || handler.onMouseOut ||
                          handler.onMouseHit)) {
        FireMoveAt(*target, handler, news);
    } else if (WantsButton(handler, news.flags) && IsOver(*target, news.hit)) {
        news.event.isMouseHit = true;
        handler.FireEvent(news.event);
    }
}

} // namespace

// --- Dispatch

void V4CWqApplication::Fire(Kind kind, V4CWqEvent& event)
{
    for (V4CWqEventHandler* const handler : handlers[kind].Forwards()) {
        if (IsRetired())
            return;
        handler->FireEvent(event);
    }
}

V4CWqNode3* V4CWqApplication::HitTest(V4CWqMouseEvent& event, long x, long y, unsigned long flags)
{
    event.hits.setLength(0);
    V4CWqScene* const scene = GetInstance()->GetWqScene();
    if (!scene)
        return nullptr;
    bool isWanted = flags & (V4E_MOUSE_DOWN | V4E_MOUSE_UP | V4E_MOUSE_DOUBLECLICK);
    for (V4CWqEventHandler* const handler : handlers[MOUSE].Forwards())
        isWanted |= static_cast<V4CWqMouseEventHandler*>(handler)->reportAllTargets;
    if (!isWanted)
        return nullptr;
    e3_NODE* const nearest = scene->HitTest(x, y);
    event.hits = scene->GetHitInfoArray();
    return V4CWqNode3::GetLiveObjectForNode(nearest, GetInstance());
}

void V4CWqApplication::MouseEvent(unsigned long width, unsigned long height, long x, long y,
                                  unsigned long flags)
{
    V4CTeruInstance& instance = *GetInstance();
    V4CWqNavigationEventHandler* const navigation = instance.GetNavigationEventHandler();
    if (handlers[MOUSE].IsEmpty() && !navigation)
        return;
    const Current<V4CWqMouseEvent> event(mouseEvent, *this);
    event->InitEvent(width, height, x, y, flags);
    const InterfacePtr<V4CWqNode3> hit(HitTest(*event, x, y, flags));
    const InterfacePtr<V4CWqNode3> before = std::exchange(lastHit, hit);
    if (navigation)
        navigation->OnMouseEvent(*event);
    for (V4CWqEventHandler* const handler : handlers[MOUSE].Forwards()) {
        if (IsRetired())
            return;
        const InterfacePtr<V4CWqEventHandler> hold(handler);
        FireMouse(static_cast<V4CWqMouseEventHandler&>(*handler),
                  {*event, flags, hit.get(), before.get()});
        DirtyViews(); // not all that a script may change is announced
    }
    // Only with the press: the release would hit what lies behind the plane.
    if (flags & V4E_MOUSE_DOWN && !currentTool.cmp("_alignToFace"))
        AlignSection(instance, *event);
}

void V4CWqApplication::KeyEvent(unsigned long width, unsigned long height, long key,
                                unsigned long flags)
{
    if (handlers[KEY].IsEmpty())
        return;
    const Current<V4CWqKeyEvent> event(keyEvent, *this);
    event->InitEvent(width, height, key, flags);
    for (V4CWqEventHandler* const handler : handlers[KEY].Forwards()) {
        if (IsRetired())
            return;
        const auto& keys = static_cast<V4CWqKeyEventHandler&>(*handler);
        if (flags & V4E_KEY_DOWN ? keys.onKeyDown : keys.onKeyUp)
            handler->FireEvent(*event);
    }
}

void V4CWqApplication::TimeEvent(double time, double delta)
{
    // While a script runs, the handlers wait: one that opens a message box would open it again and
    // again. They hear of the whole time afterwards.
    waitingTime += delta;
    const V4CScriptEngine* const scripts = GetInstance()->GetScriptEngine();
    if (scripts && scripts->IsBusy())
        return;
    const double whole = std::exchange(waitingTime, 0);
    if (handlers[TIME].IsEmpty())
        return;
    const Current<V4CWqTimeEvent> event(timeEvent, *this);
    event->InitEvent(time, whole);
    Fire(TIME, *event);
}

void V4CWqApplication::MenuEvent(const wchar_t* name, bool checked)
{
    if (handlers[MENU].IsEmpty())
        return;
    const Current<V4CWqMenuEvent> event(menuEvent, *this);
    event->InitEvent(V4CString(name), checked);
    Fire(MENU, *event);
}

void V4CWqApplication::RenderEvent(unsigned long width, unsigned long height)
{
    if (handlers[RENDER].IsEmpty())
        return;
    const Current<V4CWqRenderEvent> event(renderEvent, *this);
    event->InitEvent(width, height);
    Fire(RENDER, *event);
}

void V4CWqApplication::ToolEvent(unsigned long width, unsigned long height, const wchar_t* name,
                                 V4ECustomButtonType type)
{
    const V4CString tool(name);
    if (type == V4E_BUTTON_TOOL)
        currentTool = tool;
    if (handlers[TOOL].IsEmpty())
        return;
    const Current<V4CWqToolEvent> event(toolEvent, *this);
    event->InitEvent(width, height, tool);
    Fire(TOOL, *event);
}

void V4CWqApplication::SetCamera(const V4CCameraInfo& info)
{
    hasCamera = true;
    V4CWqNavigationEventHandler* const navigation = GetInstance()->GetNavigationEventHandler();
    if (handlers[CAMERA].IsEmpty() && !navigation)
        return;
    const Current<V4CWqCameraEvent> event(cameraEvent, *this);
    event->InitEvent(!std::exchange(hasCameraEvent, true), info);
    if (navigation)
        navigation->OnCameraEvent(*event);
    Fire(CAMERA, *event);
}
