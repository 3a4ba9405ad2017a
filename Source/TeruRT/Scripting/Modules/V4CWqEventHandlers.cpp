#include "Scripting/Modules/V4CWqEventHandlers.h"

#include "Scripting/Modules/V4CWqEvents.h"
#include "Scripting/Modules/V4CWqMesh.h"
#include "Scripting/Modules/V4CWqNode3.h"
#include "Scripting/Modules/V4CWqView.h"
#include "V4CScriptEngine.h"
#include "V4CTeruInstance.h"
#include "V4CWqExternalWrapper.h"

using namespace QxCore;

namespace
{

template<class Handler> V4CWqObject* Make() { return new Handler; }

// Calls a function of the host, which finds the handler as the owner of the function.
int CallHost(V4CTeruInstance& instance, V4CWqExternalWrapper& function, V4CWqEventHandler& handler,
             const Array& args)
{
    V4CRuntimeScriptVariant* const previous = function.GetOwner();
    V4CRuntimeScriptVariant* const self = instance.GetRuntimeVariant(Variant(handler, 0));
    function.SetOwner(self);
    self->Release();
    Variant ignored;
    const int code = function.call(ID_FUNCTION, args, ignored, nullptr);
    function.SetOwner(previous);
    if (previous)
        previous->Release();
    return code;
}

} // namespace

V4CWqClass& V4CWqEventHandler::Class()
{
    static constexpr Member ROWS[] = {
        {"onEvent", 0, "Object",
         ReadsAndWrites<&V4CWqEventHandler::onEvent, &V4CWqEventHandler::SetOnEvent>()},
    };
    static V4CWqClass type("EventHandler", ROWS);
    return type;
}

ErrorCode V4CWqEventHandler::SetOnEvent(Variant function)
{
    if (function.tag() != TYPE_OBJECT &&
        !dynamic_cast<V4CWqExternalWrapper*>(function.getLiveObject()))
        return ERR_NOTOBJECT;
    onEvent = function;
    return OK;
}

int V4CWqEventHandler::FireEvent(V4CWqEvent& event)
{
    V4CTeruInstance* const instance = event.GetInstance();
    const InterfacePtr<V4CWqEventHandler> hold(this); // it may take itself away,
    const Variant function = onEvent;                 // or get another function
    Array args;
    args[0].setLiveObject(event, 0);
    if (function.tag() == TYPE_OBJECT)
        return instance->GetScriptEngine()->CallWithErrorHandling(function, args,
                                                                  Variant(*this, 0));
    auto* const host = dynamic_cast<V4CWqExternalWrapper*>(function.getLiveObject());
    return host ? CallHost(*instance, *host, *this, args) : ERR_NOTOBJECT;
}

V4CWqClass& V4CWqMouseEventHandler::Class()
{
    static constexpr Member ROWS[] = {
        {"onMouseClick", 3, "boolean", ReadsAndWrites<&V4CWqMouseEventHandler::onMouseClick>()},
        {"onMouseDoubleClick", 4, "boolean",
         ReadsAndWrites<&V4CWqMouseEventHandler::onMouseDoubleClick>()},
        {"onMouseDown", 5, "boolean", ReadsAndWrites<&V4CWqMouseEventHandler::onMouseDown>()},
        {"onMouseMove", 7, "boolean", ReadsAndWrites<&V4CWqMouseEventHandler::onMouseMove>()},
        {"onMouseUp", 6, "boolean", ReadsAndWrites<&V4CWqMouseEventHandler::onMouseUp>()},
        {"onMouseOver", 8, "boolean", ReadsAndWrites<&V4CWqMouseEventHandler::onMouseOver>()},
        {"onMouseOut", 9, "boolean", ReadsAndWrites<&V4CWqMouseEventHandler::onMouseOut>()},
        {"onMouseHit", 10, "boolean", ReadsAndWrites<&V4CWqMouseEventHandler::onMouseHit>()},
        {"target", 11, "Node3",
         ReadsAndWrites<&V4CWqMouseEventHandler::target, &V4CWqMouseEventHandler::SetTarget>()},
        {"reportAllTargets", 12, "boolean",
         ReadsAndWrites<&V4CWqMouseEventHandler::reportAllTargets>()},
    };
    static V4CWqClass type(mClassName, ROWS, &V4CWqEventHandler::Class(),
                           Make<V4CWqMouseEventHandler>);
    return type;
}

V4CWqMouseEventHandler::V4CWqMouseEventHandler() : V4CWqEventHandler(Class()) {}

V4CWqMouseEventHandler::~V4CWqMouseEventHandler() = default;

ErrorCode V4CWqMouseEventHandler::SetTarget(Variant value)
{
    LiveObject* const object = value.getLiveObject();
    const String name = object ? object->getClassName() : String();
    if (name.cmp(V4CWqMesh::mClassName) && name.cmp(V4CWqNode3::mClassName) &&
        name.cmp(V4CWqBackground::mClassName))
        return ERR_CANNOTCONVERT;
    target = object;
    return OK;
}

V4CWqClass& V4CWqKeyEventHandler::Class()
{
    static constexpr Member ROWS[] = {
        {"onKeyDown", 6, "boolean", ReadsAndWrites<&V4CWqKeyEventHandler::onKeyDown>()},
        {"onKeyUp", 7, "boolean", ReadsAndWrites<&V4CWqKeyEventHandler::onKeyUp>()},
    };
    static V4CWqClass type(mClassName, ROWS, &V4CWqEventHandler::Class(),
                           Make<V4CWqKeyEventHandler>);
    return type;
}

V4CWqKeyEventHandler::V4CWqKeyEventHandler() : V4CWqEventHandler(Class()) {}

// --- Those without rows of their own

template<class Handler> static V4CWqClass& PlainClass()
{
    static V4CWqClass type(Handler::mClassName, &V4CWqEventHandler::Class(), Make<Handler>);
    return type;
}

V4CWqClass& V4CWqTimeEventHandler::Class() { return PlainClass<V4CWqTimeEventHandler>(); }
V4CWqClass& V4CWqMenuEventHandler::Class() { return PlainClass<V4CWqMenuEventHandler>(); }
V4CWqClass& V4CWqRenderEventHandler::Class() { return PlainClass<V4CWqRenderEventHandler>(); }
V4CWqClass& V4CWqToolEventHandler::Class() { return PlainClass<V4CWqToolEventHandler>(); }
V4CWqClass& V4CWqCameraEventHandler::Class() { return PlainClass<V4CWqCameraEventHandler>(); }

V4CWqTimeEventHandler::V4CWqTimeEventHandler() : V4CWqEventHandler(Class()) {}
V4CWqMenuEventHandler::V4CWqMenuEventHandler() : V4CWqEventHandler(Class()) {}
V4CWqRenderEventHandler::V4CWqRenderEventHandler() : V4CWqEventHandler(Class()) {}
V4CWqToolEventHandler::V4CWqToolEventHandler() : V4CWqEventHandler(Class()) {}
V4CWqCameraEventHandler::V4CWqCameraEventHandler() : V4CWqEventHandler(Class()) {}
