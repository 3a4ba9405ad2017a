#include "Scripting/Modules/V4CWqNavigationEventHandler.h"

#include "Animation/E3GCControl.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCNode.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqApplication.h"
#include "Scripting/Modules/V4CWqEvents.h"
#include "V4CTeruInstance.h"
#include "View/E3GCViewport.h"

// A new view begins upright.
void V4CWqNavigationEventHandler::OnCameraEvent(const V4CWqCameraEvent& event)
{
    V4CZQRenderContext* const view = GetInstance()->GetRenderContext();
    if (e3_NODE* const camera = view ? view->GetScene()->GetActiveCamera() : nullptr;
        camera && event.isNewCanvas)
        camera->SetRoll(0);
}

V4CWqNavigationEventHandler::Move
V4CWqNavigationEventHandler::FindMove(const V4CWqMouseEvent& event) const
{
    static constexpr struct {
        const char* name;
        bool V4COverrides::*isOverridden; // whatever the move: the drag is this tool's
        Move left[4];                     // without keys, with shift, with control, with both
        Move right;
        Move both; // buttons
    } TOOLS[] = {
        {"Rotate",
         &V4COverrides::rotateTool,
         {RotateLogic, ZoomLogic, PanLogic, RotateLogic},
         ZoomLogic,
         PanLogic},
        {"Pan", &V4COverrides::panTool, {PanLogic, PanLogic, PanLogic, PanLogic}, nullptr, nullptr},
        {"Zoom",
         &V4COverrides::zoomTool,
         {ZoomLogic, ZoomLogic, ZoomLogic, ZoomLogic},
         nullptr,
         nullptr},
        {"Walk",
         &V4COverrides::walkTool,
         {WalkLogic, StrafeLogic, TiltLogic, StrafeLogic},
         TiltLogic,
         StrafeLogic},
        {"Navigate",
         &V4COverrides::walkTool,
         {WalkLogic, StrafeLogic, TiltLogic, StrafeLogic},
         TiltLogic,
         StrafeLogic},
    };
    const V4COverrides& overrides = GetInstance()->overrides;
    for (const auto& tool : TOOLS) {
        if (event.currentTool.cmp(tool.name))
            continue;
        if (overrides.navTools || overrides.*tool.isOverridden)
            return nullptr;
        if (event.rightButtonDown)
            return event.leftButtonDown ? tool.both : tool.right;
        return tool.left[event.shiftKeyDown + 2 * event.ctrlKeyDown];
    }
    return nullptr;
}

void V4CWqNavigationEventHandler::OnMouseEvent(const V4CWqMouseEvent& event)
{
    V4CTeruInstance& instance = *GetInstance();
    const bool isPress = event.isMouseDown || event.isDoubleClick;
    if (!instance.GetWqApplication()->HasCamera() ||
        !(isPress || event.leftButtonDown || event.rightButtonDown))
        return;
    V4CNavInfo info;
    info.dx = static_cast<float>(event.mouseX - mLastX);
    info.dy = static_cast<float>(event.mouseY - mLastY);
    // Also while a script has the tool, so that nothing jumps when it gives the tool back.
    mLastX = event.mouseX;
    mLastY = event.mouseY;
    const Move move = FindMove(event);
    if (isPress || (info.dx == 0 && info.dy == 0) || !move)
        return;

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
    if (!info.upright)
        info.cameraNode->RemoveController(e3_PROP_TRANSFORM); // or it would take the camera back
    info.scene->GetCameraPoints(info.cameraNode, info.position, info.target, info.up,
                                &info.inverseWorldMatrix);
    info.inverseWorldMatrix.Invert();
    // Several events may come between two frames, and not all changes of a camera are announced.
    info.viewport->lensValid = false;
    info.scene->CheckLens(info.viewport, nullptr);
    move(info);
    DirtyViews();
}
