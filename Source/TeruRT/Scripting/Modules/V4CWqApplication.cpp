#include "Scripting/Modules/V4CWqApplication.h"

#include "Rendering/V4CRenderers.h"
#include "Scripting/Modules/V4CWqEventHandlers.h"
#include "Scripting/Modules/V4CWqEvents.h"
#include "Scripting/Modules/V4CWqNode3.h"
#include "Scripting/Modules/V4CWqResource.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "Scripting/Modules/V4CWqView.h"
#include "V4CTeruInstance.h"

using namespace QxCore;

namespace
{

constexpr double VERSION = 7.07;
constexpr int VIEWCOUNT = 1;
constexpr char BUTTONTYPEPUSH[] = "push button";
constexpr char BUTTONTYPETOOL[] = "tool button";
constexpr char MENUITEMCHECKED[] = "checked";
constexpr char MENUITEMDEFAULT[] = "default";
constexpr char TOOLMEASURE[] = "Measure";
constexpr char TOOLPAN[] = "Pan";
constexpr char TOOLROTATE[] = "Rotate";
constexpr char TOOLWALK[] = "Walk";
constexpr char TOOLZOOM[] = "Zoom";

V4CString GetDriverName(V4CTeruInstance& instance)
{
    V4CString name;
    if (V4CWqScene* const scene = instance.GetWqScene())
        scene->GetDriverName(name);
    return name;
}

String TextOf(const std::optional<Loose<String>>& text) { return text ? text->value : String(); }

ErrorCode Report(bool isDone) { return isDone ? OK : ERR_GENERAL; }

} // namespace

template<bool V4COverrides::*FLAG> constexpr Access V4CWqApplication::Overrides()
{
    return ReadsAndWrites<&V4CWqApplication::GetOverride<FLAG>,
                          &V4CWqApplication::SetOverride<FLAG>>();
}

V4CWqClass& V4CWqApplication::Class()
{
    using Self = V4CWqApplication;
    static constexpr Member ROWS[] = {
        {"addCustomMenuItem", 1, "undefined,item:string,label:string,type:string,checked:boolean",
         Calls<&Self::AddCustomMenuItem>()},
        {"addCustomToolButton", 2, "undefined,tool:string,label:string,type:string",
         Calls<&Self::AddCustomToolButton>()},
        {"addEventHandler", 3, "undefined,what:Object", Calls<&Self::AddEventHandler>()},
        {"disableTool", 4, "undefined,item:string", Calls<&Self::EnableTool<false>>()},
        {"enableDefaultNavigation", 5, "boolean", Calls<&Self::EnableDefaultNavigation>()},
        {"enableTool", 6, "undefined,item:string", Calls<&Self::EnableTool<true>>()},
        {"getEventHandler", 7, "handler:Object,index:number", Calls<&Self::GetEventHandler>()},
        {"getRendererName", 8, "string", Calls<&Self::RendererName>()},
        {"refresh", 18, "undefined", Calls<&Self::Refresh>()},
        {"removeCustomMenuItem", 19, "undefined,item:string", Calls<&Self::RemoveCustomMenuItem>()},
        {"removeCustomToolButton", 20, "undefined,tool:string",
         Calls<&Self::RemoveCustomToolButton>()},
        {"removeEventHandler", 21, "undefined,what:Object", Calls<&Self::RemoveEventHandler>()},
        {"runScript", 22, "Object,resource:Resource", Calls<&Self::RunScript>()},
        {"sendScript", 0, "script:string", Calls<&Self::SendScript>()},
        {"setCurrentTool", 24, "undefined,item:string", Calls<&Self::SetCurrentTool>()},
        {"setCustomMenuItemChecked", 25, "undefined,item:string,checked:boolean",
         Calls<&Self::SetCustomMenuItemChecked>()},
        {"setRendererByName", 23, "string", Calls<&Self::SetRendererByName>()},
        {"controlKeyDown", 32, "boolean", Reads<&Self::IsKeyDown<V4E_METAKEY_CONTROL>>()},
        {"ctrlKeyDown", 32, "boolean", Reads<&Self::IsKeyDown<V4E_METAKEY_CONTROL>>()},
        {"eventHandlerCount", 28, "number", Reads<&Self::EventHandlerCount>()},
        {"forceUprightCamera", 29, "boolean",
         ReadsAndWrites<&Self::ForceUprightCamera, &Self::SetForceUprightCamera>()},
        {"fps", 30, "number", Reads<&Self::FramesPerSecond>()},
        {"metaKey1Down", 34, "boolean", Reads<&Self::IsKeyDown<V4E_METAKEY_SHIFT>>()},
        {"metaKey2Down", 35, "boolean", Reads<&Self::IsKeyDown<V4E_METAKEY_CONTROL>>()},
        {"overrideNavTools", 12, "boolean", Overrides<&V4COverrides::navTools>()},
        {"overrideRotateTool", 13, "boolean", Overrides<&V4COverrides::rotateTool>()},
        {"overridePanTool", 14, "boolean", Overrides<&V4COverrides::panTool>()},
        {"overrideWalkTool", 16, "boolean", Overrides<&V4COverrides::walkTool>()},
        {"overrideZoomTool", 15, "boolean", Overrides<&V4COverrides::zoomTool>()},
        {"overrideViewChange", 11, "boolean", Overrides<&V4COverrides::viewChange>()},
        {"overrideSelection", 17, "boolean", Overrides<&V4COverrides::selection>()},
        {"rendererName", 31, "string", Reads<&Self::RendererName>()},
        {"shiftKeyDown", 33, "boolean", Reads<&Self::IsKeyDown<V4E_METAKEY_SHIFT>>()},
        {"version", 36, "number", Is<VERSION>()},
        {"viewCount", 37, "number", Is<VIEWCOUNT>()},
        {"BUTTON_TYPE_PUSH", 38, "string", Is<BUTTONTYPEPUSH>()},
        {"BUTTON_TYPE_TOOL", 39, "string", Is<BUTTONTYPETOOL>()},
        {"MENU_ITEM_TYPE_CHECKED", 40, "string", Is<MENUITEMCHECKED>()},
        {"MENU_ITEM_TYPE_DEFAULT", 41, "string", Is<MENUITEMDEFAULT>()},
        {"TOOL_NAME_MEASURE", 42, "string", Is<TOOLMEASURE>()},
        {"TOOL_NAME_PAN", 43, "string", Is<TOOLPAN>()},
        {"TOOL_NAME_ROTATE", 44, "string", Is<TOOLROTATE>()},
        {"TOOL_NAME_WALK", 45, "string", Is<TOOLWALK>()},
        {"TOOL_NAME_ZOOM", 46, "string", Is<TOOLZOOM>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqApplication::V4CWqApplication(V4CTeruInstance* instance)
    : V4CWqObject(Class(), instance), view(V4CNew<V4CWqView>(instance))
{
}

V4CWqApplication::~V4CWqApplication()
{
    for (const auto& list : handlers) {
        for (V4CWqEventHandler* const handler : list.Members())
            handler->release();
    }
}

// --- Navigation, keys and renderers

template<bool V4COverrides::*FLAG> bool V4CWqApplication::GetOverride() const
{
    return GetInstance()->overrides.*FLAG;
}

template<bool V4COverrides::*FLAG> void V4CWqApplication::SetOverride(Loose<bool> on)
{
    GetInstance()->overrides.*FLAG = on.value;
}

bool V4CWqApplication::ForceUprightCamera() const { return GetInstance()->GetForceUprightCamera(); }

void V4CWqApplication::SetForceUprightCamera(Loose<bool> on)
{
    GetInstance()->SetForceUprightCamera(on.value);
}

Answer<bool> V4CWqApplication::EnableDefaultNavigation(Rest)
{
    if (!GetInstance()->EnableDefaultNavigation())
        return ERR_GENERAL;
    return true;
}

template<V4EMetaKey KEY> Answer<bool> V4CWqApplication::IsKeyDown() const
{
    bool isDown = false;
    if (!GetInstance()->GetMetaKeyState(KEY, isDown))
        return ERR_NOTIMPLEMENTED;
    return isDown;
}

float V4CWqApplication::FramesPerSecond() const
{
    V4CWqScene* const scene = GetInstance()->GetWqScene();
    return scene ? scene->GetRenderFPS() : 0;
}

String V4CWqApplication::RendererName() const
{
    const String driver = GetDriverName(*GetInstance());
    for (const RENDERER& renderer : RENDERERS) {
        if (!driver.cmp(renderer.driver))
            return renderer.name;
    }
    return driver;
}

void V4CWqApplication::SetRendererByName(String name)
{
    if (name == GetDriverName(*GetInstance()))
        return;
    for (const RENDERER& renderer : RENDERERS) {
        if (!name.cmp(renderer.name)) {
            GetInstance()->SetDriver(renderer.driver);
            return;
        }
    }
}

ErrorCode V4CWqApplication::Refresh(Rest) { return Report(GetInstance()->DirtyViews()); }

// --- The host's menu, tools and scripts

ErrorCode V4CWqApplication::AddCustomMenuItem(Loose<String> item,
                                              std::optional<Loose<String>> label,
                                              std::optional<Loose<String>> type,
                                              std::optional<Loose<bool>> checked)
{
    return Report(GetInstance()->AddRemoveMenuItem(true, "", item.value, TextOf(label),
                                                   TextOf(type), checked && checked->value));
}

ErrorCode V4CWqApplication::RemoveCustomMenuItem(Loose<String> item)
{
    return Report(GetInstance()->AddRemoveMenuItem(false, "", item.value, "", "", false));
}

ErrorCode V4CWqApplication::SetCustomMenuItemChecked(Loose<String> item, Loose<bool> checked)
{
    return Report(GetInstance()->SetCustomMenuItemChecked("", item.value, checked.value));
}

ErrorCode V4CWqApplication::AddCustomToolButton(Loose<String> tool,
                                                std::optional<Loose<String>> label,
                                                std::optional<Loose<String>> type)
{
    return Report(GetInstance()->AddRemoveCustomToolButton(true, "", tool.value, TextOf(label),
                                                           TextOf(type), -1));
}

ErrorCode V4CWqApplication::RemoveCustomToolButton(Loose<String> tool)
{
    return Report(GetInstance()->AddRemoveCustomToolButton(false, "", tool.value, "", "", -1));
}

ErrorCode V4CWqApplication::SetCurrentTool(String tool)
{
    return Report(GetInstance()->SetCurrentTool(tool));
}

template<bool ENABLE> ErrorCode V4CWqApplication::EnableTool(String tool)
{
    return Report(GetInstance()->EnableDisableTool(ENABLE, tool));
}

void V4CWqApplication::SendScript(Rest args) { GetInstance()->SendHostScript(args[0].toString()); }

ErrorCode V4CWqApplication::RunScript(V4CWqResource* resource, Rest)
{
    constexpr long TIMEOUT = 600000;
    V4CRuntimeStream* const stream = resource->GetStream();
    return Report(stream && GetInstance()->RunScript(stream, false, TIMEOUT));
}

// --- Handlers

namespace
{

constexpr const char* HANDLERCLASSES[] = {
    V4CWqMouseEventHandler::mClassName,  V4CWqKeyEventHandler::mClassName,
    V4CWqTimeEventHandler::mClassName,   V4CWqMenuEventHandler::mClassName,
    V4CWqRenderEventHandler::mClassName, V4CWqToolEventHandler::mClassName,
    V4CWqCameraEventHandler::mClassName,
};

} // namespace

ChangingList<V4CWqEventHandler*>& V4CWqApplication::ListFor(const V4CWqEventHandler& handler)
{
    static_assert(std::size(HANDLERCLASSES) == KINDS);
    int kind = 0;
    while (handler.getClassName().cmp(HANDLERCLASSES[kind]))
        ++kind;
    return handlers[kind];
}

int V4CWqApplication::GetTimeEventHandlerCount() const
{
    return static_cast<int>(handlers[TIME].Size());
}

void V4CWqApplication::RemoveEndedHandlers()
{
    for (const auto& list : handlers)
        for (V4CWqEventHandler* const handler : list.Members())
            if (handler->HasEnded())
                RemoveEventHandler(handler, {});
}

int V4CWqApplication::EventHandlerCount() const
{
    size_t count = 0;
    for (const auto& list : handlers)
        count += list.Size();
    return static_cast<int>(count);
}

Answer<LiveObject*> V4CWqApplication::GetEventHandler(double number)
{
    const int index = Variant(number).getInteger();
    if (index < 0)
        return ERR_OUTOFRANGE;
    size_t place = index;
    for (const auto& list : handlers) {
        if (place < list.Size())
            return list.Members()[place];
        place -= list.Size();
    }
    return ERR_OUTOFRANGE;
}

ErrorCode V4CWqApplication::AddEventHandler(V4CWqEventHandler* handler, Rest)
{
    auto& list = ListFor(*handler);
    if (list.Add(handler))
        handler->addRef();
    if (&list == &handlers[TIME] && list.Size() == 1)
        GetInstance()->ParameterChanged(V4E_PARAMETER_ANIMATED);
    return OK;
}

ErrorCode V4CWqApplication::RemoveEventHandler(V4CWqEventHandler* handler, Rest)
{
    auto& list = ListFor(*handler);
    if (list.Remove(handler))
        handler->release();
    if (&list == &handlers[TIME] && list.IsEmpty())
        GetInstance()->ParameterChanged(V4E_PARAMETER_ANIMATED);
    return OK;
}
