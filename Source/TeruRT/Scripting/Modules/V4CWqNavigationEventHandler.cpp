#include "Scripting/Modules/V4CWqNavigationEventHandler.h"

#include "Animation/E3GCControl.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCNode.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqEvents.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "V4CTeruInstance.h"
#include "View/E3GCViewport.h"

V4CWqNavigationEventHandler::V4CWqNavigationEventHandler(V4CTeruInstance* instance)
    : V4CInstanceObject(instance)
{
}

void V4CWqNavigationEventHandler::SetTool(const QxCore::String& name)
{
    static constexpr struct {
        const char* name;
        Tool tool;
    } TOOLS[] = {
        {"_no_tool", TOOL_NONE}, {"Rotate", TOOL_ROTATE}, {"Pan", TOOL_PAN},
        {"Zoom", TOOL_ZOOM},     {"Walk", TOOL_WALK},     {"Navigate", TOOL_WALK},
    };
    mTool = TOOL_OTHER;
    for (const auto& known : TOOLS)
        if (!name.cmp(known.name))
            mTool = known.tool;
}

void V4CWqNavigationEventHandler::OnToolEvent(const V4CWqToolEvent& event)
{
    SetTool(event.toolName);
}

void V4CWqNavigationEventHandler::OnCameraEvent(const V4CWqCameraEvent& event)
{
    if (!event.isNewCanvas)
        return;
    mInitialized = true;
    mLastX = mLastY = 0;
    V4CZQRenderContext* const view = GetInstance()->GetRenderContext();
    if (e3_NODE* const camera = view ? view->GetScene()->GetActiveCamera() : nullptr)
        camera->SetRoll(0);
}

V4CWqNavigationEventHandler::Move
V4CWqNavigationEventHandler::FindMove(const V4CWqMouseEvent& event) const
{
    constexpr int LEFT = 1, RIGHT = 2, BOTH = 3;
    static constexpr struct {
        Tool tool;
        int buttons;
        Move moves[4]; // without keys, with shift, with control, with both
    } ROWS[] = {
        {TOOL_ROTATE, LEFT, {RotateLogic, ZoomLogic, PanLogic, RotateLogic}},
        {TOOL_ROTATE, RIGHT, {ZoomLogic, ZoomLogic, ZoomLogic, ZoomLogic}},
        {TOOL_ROTATE, BOTH, {PanLogic, PanLogic, PanLogic, PanLogic}},
        {TOOL_PAN, LEFT, {PanLogic, PanLogic, PanLogic, PanLogic}},
        {TOOL_ZOOM, LEFT, {ZoomLogic, ZoomLogic, ZoomLogic, ZoomLogic}},
        {TOOL_WALK, LEFT, {WalkLogic, StrafeLogic, TiltLogic, StrafeLogic}},
        {TOOL_WALK, RIGHT, {TiltLogic, TiltLogic, TiltLogic, TiltLogic}},
        {TOOL_WALK, BOTH, {StrafeLogic, StrafeLogic, StrafeLogic, StrafeLogic}},
    };
    const int buttons = event.leftButtonDown * LEFT + event.rightButtonDown * RIGHT;
    const int keys = event.shiftKeyDown + 2 * event.ctrlKeyDown;
    for (const auto& row : ROWS)
        if (row.tool == mTool && row.buttons == buttons)
            return row.moves[keys];
    return nullptr;
}

// The tool decides, not the move: dragging with shift in the rotate tool zooms, but that is the
// rotate tool's.
bool V4CWqNavigationEventHandler::IsOverridden() const
{
    const V4COverrides& overrides = GetInstance()->overrides;
    switch (mTool) {
    case TOOL_ROTATE:
        return overrides.navTools || overrides.rotateTool;
    case TOOL_PAN:
        return overrides.navTools || overrides.panTool;
    case TOOL_ZOOM:
        return overrides.navTools || overrides.zoomTool;
    case TOOL_WALK:
        return overrides.navTools || overrides.walkTool;
    default:
        return true;
    }
}

void V4CWqNavigationEventHandler::OnMouseEvent(const V4CWqMouseEvent& event)
{
    const bool isPress = event.isMouseDown || event.isDoubleClick;
    if (!mInitialized || !(isPress || event.leftButtonDown || event.rightButtonDown))
        return;
    V4CNavInfo info;
    info.dx = static_cast<float>(event.mouseX - mLastX);
    info.dy = static_cast<float>(event.mouseY - mLastY);
    // Also while a script has the tool, so that nothing jumps when it gives the tool back.
    mLastX = event.mouseX;
    mLastY = event.mouseY;
    if (isPress || (info.dx == 0 && info.dy == 0) || IsOverridden())
        return;
    const Move move = FindMove(event);
    if (!move)
        return;

    V4CTeruInstance& instance = *GetInstance();
    V4CZQRenderContext* const view = instance.GetRenderContext();
    info.scene = view ? view->GetScene() : nullptr;
    info.cameraNode = info.scene ? info.scene->GetActiveCamera() : nullptr;
    info.canvasWidth = event.canvasPixelWidth;
    info.canvasHeight = event.canvasPixelHeight;
    if (!info.cameraNode || !info.canvasWidth || !info.canvasHeight)
        return;
    info.viewport = info.scene->activeViewport;
    info.camera = dynamic_cast<CAMERA3D*>(info.cameraNode->CastObject(e3_TYPE_CAMERA));
    info.upright = instance.GetForceUprightCamera();
    info.lengthUnits = instance.GetWqScene()->GetLengthUnits();
    if (!info.upright)
        info.cameraNode->RemoveController(e3_PROP_TRANSFORM); // or it would take the camera back
    info.scene->GetCameraPoints(info.cameraNode, info.position, info.target, info.up,
                                &info.inverseWorldMatrix);
    info.inverseWorldMatrix.Invert();
    // Several events may come between two frames, and not all changes of a camera are announced.
    info.viewport->lensValid = false;
    info.scene->CheckLens(info.viewport, nullptr);
    move(info);
}
