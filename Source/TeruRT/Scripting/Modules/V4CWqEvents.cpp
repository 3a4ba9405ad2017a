#include "Scripting/Modules/V4CWqEvents.h"

#include "Scripting/Modules/V4CWqMatrix4x4.h"
#include "Scripting/Modules/V4CWqView.h"
#include "V4CTeruInstance.h"

#include <iterator>

using namespace QxCore;

V4CWqEvent::V4CWqEvent(V4CWqClass& type, V4CTeruInstance* instance, V4CWqView* canvas)
    : V4CWqObject(type, instance), canvas(canvas)
{
}

V4CWqEvent::~V4CWqEvent() = default;

// --- Mouse

V4CWqClass& V4CWqMouseEvent::Class()
{
    static constexpr Member ROWS[] = {
        {"canvas", 18, "Canvas", Reads<&V4CWqMouseEvent::canvas>()},
        {"canvasPixelHeight", 19, "number", Reads<&V4CWqMouseEvent::canvasPixelHeight>()},
        {"canvasPixelWidth", 20, "number", Reads<&V4CWqMouseEvent::canvasPixelWidth>()},
        {"ctrlKeyDown", 13, "boolean", Reads<&V4CWqMouseEvent::ctrlKeyDown>()},
        {"currentTool", 0, "string", Reads<&V4CWqMouseEvent::currentTool>()},
        {"hits", 4, "number", Reads<&V4CWqMouseEvent::hits>()},
        {"isDoubleClick", 5, "boolean", Reads<&V4CWqMouseEvent::isDoubleClick>()},
        {"isMouseDown", 6, "boolean", Reads<&V4CWqMouseEvent::isMouseDown>()},
        {"isMouseHit", 7, "boolean", Reads<&V4CWqMouseEvent::isMouseHit>()},
        {"isMouseMove", 8, "boolean", Reads<&V4CWqMouseEvent::isMouseMove>()},
        {"isMouseOut", 9, "boolean", Reads<&V4CWqMouseEvent::isMouseOut>()},
        {"isMouseOver", 10, "boolean", Reads<&V4CWqMouseEvent::isMouseOver>()},
        {"isMouseUp", 11, "boolean", Reads<&V4CWqMouseEvent::isMouseUp>()},
        {"leftButtonDown", 1, "boolean", Reads<&V4CWqMouseEvent::leftButtonDown>()},
        {"middleButtonDown", 2, "boolean", Reads<&V4CWqMouseEvent::middleButtonDown>()},
        {"mouseX", 21, "number", Reads<&V4CWqMouseEvent::mouseX>()},
        {"mouseY", 22, "number", Reads<&V4CWqMouseEvent::mouseY>()},
        {"rightButtonDown", 3, "boolean", Reads<&V4CWqMouseEvent::rightButtonDown>()},
        {"shiftKeyDown", 14, "boolean", Reads<&V4CWqMouseEvent::shiftKeyDown>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqMouseEvent::V4CWqMouseEvent(V4CTeruInstance* instance, V4CWqView* canvas)
    : V4CWqEvent(Class(), instance, canvas)
{
}

void V4CWqMouseEvent::InitEvent(unsigned width, unsigned height, long x, long y,
                                unsigned long flags)
{
    canvasPixelWidth = width;
    canvasPixelHeight = height;
    mouseX = static_cast<double>(x);
    mouseY = static_cast<double>(y);
    leftButtonDown = flags & V4E_MOUSE_LEFT;
    middleButtonDown = flags & V4E_MOUSE_MIDDLE;
    rightButtonDown = flags & V4E_MOUSE_RIGHT;
    ctrlKeyDown = flags & V4E_MOUSE_CONTROL;
    shiftKeyDown = flags & V4E_MOUSE_SHIFT;
    isDoubleClick = flags & V4E_MOUSE_DOUBLECLICK;
    isMouseDown = flags & V4E_MOUSE_DOWN;
    isMouseUp = flags & V4E_MOUSE_UP;
    isMouseMove = flags & V4E_MOUSE_MOVE;
    isMouseHit = isMouseOver = isMouseOut = false;
}

// --- Key

V4CWqClass& V4CWqKeyEvent::Class()
{
    static constexpr Member ROWS[] = {
        {"canvas", 0, "Canvas", Reads<&V4CWqKeyEvent::canvas>()},
        {"canvasPixelWidth", 2, "number", Reads<&V4CWqKeyEvent::canvasPixelWidth>()},
        {"canvasPixelHeight", 1, "number", Reads<&V4CWqKeyEvent::canvasPixelHeight>()},
        {"ctrlKeyDown", 4, "boolean", Reads<&V4CWqKeyEvent::ctrlKeyDown>()},
        {"currentTool", 3, "string", Reads<&V4CWqKeyEvent::currentTool>()},
        {"shiftKeyDown", 6, "boolean", Reads<&V4CWqKeyEvent::shiftKeyDown>()},
        {"characterCode", 5, "number", Reads<&V4CWqKeyEvent::characterCode>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqKeyEvent::V4CWqKeyEvent(V4CTeruInstance* instance, V4CWqView* canvas)
    : V4CWqEvent(Class(), instance, canvas)
{
}

void V4CWqKeyEvent::InitEvent(unsigned width, unsigned height, long key, unsigned long flags)
{
    canvasPixelWidth = width;
    canvasPixelHeight = height;
    characterCode = static_cast<int>(key);
    ctrlKeyDown = flags & V4E_KEY_CONTROL;
    shiftKeyDown = flags & V4E_KEY_SHIFT;
}

// --- Time

V4CWqClass& V4CWqTimeEvent::Class()
{
    static constexpr Member ROWS[] = {
        {"deltaTime", 0, "number", Reads<&V4CWqTimeEvent::deltaTime>()},
        {"time", 2, "number", Reads<&V4CWqTimeEvent::time>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqTimeEvent::V4CWqTimeEvent(V4CTeruInstance* instance, V4CWqView* canvas)
    : V4CWqEvent(Class(), instance, canvas)
{
}

void V4CWqTimeEvent::InitEvent(double newTime, double newDelta)
{
    time = newTime;
    deltaTime = newDelta;
}

// --- Menu

V4CWqClass& V4CWqMenuEvent::Class()
{
    static constexpr Member ROWS[] = {
        {"canvas", 0, "Canvas", Reads<&V4CWqMenuEvent::canvas>()},
        {"currentTool", 1, "string", Reads<&V4CWqMenuEvent::currentTool>()},
        {"menuItemChecked", 2, "boolean", Reads<&V4CWqMenuEvent::menuItemChecked>()},
        {"menuItemName", 3, "string", Reads<&V4CWqMenuEvent::menuItemName>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqMenuEvent::V4CWqMenuEvent(V4CTeruInstance* instance, V4CWqView* canvas)
    : V4CWqEvent(Class(), instance, canvas)
{
}

void V4CWqMenuEvent::InitEvent(const String& name, bool checked)
{
    menuItemName = name;
    menuItemChecked = checked;
}

// --- Render

V4CWqClass& V4CWqRenderEvent::Class()
{
    static constexpr Member ROWS[] = {
        {"canvas", 1, "Canvas", Reads<&V4CWqRenderEvent::canvas>()},
        {"canvasPixelHeight", 2, "number", Reads<&V4CWqRenderEvent::canvasPixelHeight>()},
        {"canvasPixelWidth", 3, "number", Reads<&V4CWqRenderEvent::canvasPixelWidth>()},
        {"currentTool", 0, "string", Reads<&V4CWqRenderEvent::currentTool>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqRenderEvent::V4CWqRenderEvent(V4CTeruInstance* instance, V4CWqView* canvas)
    : V4CWqEvent(Class(), instance, canvas)
{
}

void V4CWqRenderEvent::InitEvent(unsigned width, unsigned height)
{
    canvasPixelWidth = width;
    canvasPixelHeight = height;
}

// --- Tool

V4CWqClass& V4CWqToolEvent::Class()
{
    static constexpr Member ROWS[] = {
        {"canvas", 0, "Canvas", Reads<&V4CWqToolEvent::canvas>()},
        {"canvasPixelHeight", 1, "number", Reads<&V4CWqToolEvent::canvasPixelHeight>()},
        {"canvasPixelWidth", 2, "number", Reads<&V4CWqToolEvent::canvasPixelWidth>()},
        {"currentTool", 3, "string", Reads<&V4CWqToolEvent::currentTool>()},
        {"toolName", 4, "string", Reads<&V4CWqToolEvent::toolName>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqToolEvent::V4CWqToolEvent(V4CTeruInstance* instance, V4CWqView* canvas)
    : V4CWqEvent(Class(), instance, canvas)
{
}

void V4CWqToolEvent::InitEvent(unsigned width, unsigned height, const String& name)
{
    canvasPixelWidth = width;
    canvasPixelHeight = height;
    toolName = name;
}

// --- Camera

V4CWqClass& V4CWqCameraEvent::Class()
{
    static constexpr Member ROWS[] = {
        {"binding", 0, "string", Reads<&V4CWqCameraEvent::binding>()},
        {"canvas", 1, "number", Reads<&V4CWqCameraEvent::canvas>()},
        {"currentTool", 2, "string", Reads<&V4CWqCameraEvent::currentTool>()},
        {"far", 3, "number", Reads<&V4CWqCameraEvent::Info<&V4CCameraInfo::farClip>>()},
        {"fov", 4, "number", Reads<&V4CWqCameraEvent::Info<&V4CCameraInfo::fieldOfView>>()},
        {"isNewCanvas", 5, "number", Reads<&V4CWqCameraEvent::isNewCanvas>()},
        {"near", 6, "number", Reads<&V4CWqCameraEvent::Info<&V4CCameraInfo::nearClip>>()},
        {"projectionType", 7, "string", Reads<&V4CWqCameraEvent::projectionType>()},
        {"targetDistance", 8, "Object",
         Reads<&V4CWqCameraEvent::Info<&V4CCameraInfo::targetDistance>>()},
        {"transform", 9, "Object", Reads<&V4CWqCameraEvent::transform>()},
        {"viewPlaneSize", 11, "number",
         Reads<&V4CWqCameraEvent::Info<&V4CCameraInfo::orthographicScale>>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqCameraEvent::V4CWqCameraEvent(V4CTeruInstance* instance, V4CWqView* canvas)
    : V4CWqEvent(Class(), instance, canvas)
{
}

V4CWqCameraEvent::~V4CWqCameraEvent() = default;

void V4CWqCameraEvent::InitEvent(bool newCanvas, const V4CCameraInfo& newInfo)
{
    static constexpr const char* BINDINGS[] = {"min", "max", "horizontal", "vertical"};
    static constexpr const char* PROJECTIONS[] = {"perspective", "orthographic"};
    const auto name = [](String& text, const auto& names, int value) {
        if (value >= 0 && value < std::ssize(names))
            text = names[value];
    };
    isNewCanvas = newCanvas;
    info = newInfo;
    name(binding, BINDINGS, info.binding);
    name(projectionType, PROJECTIONS, info.projection);
    transform = V4CNew<V4CWqMatrix4x4StandAlone>(MATRIX3D(info.frame[0], 16)).get();
}
