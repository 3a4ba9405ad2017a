// The scene's viewports: making, ending and activating them.
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCNode.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCZoom.h"
#include "View/E3GCLayer.h"
#include "View/E3GCViewport.h"

#include <unordered_set>

e3_VIEWPORT* TSCENE3D::CreateViewport(e3_NODE* cameraNode, int width, int height,
                                      e3_VIEWPORT_MODE mode)
{
    auto* const viewport = new e3_VIEWPORT;
    viewports->Insert(viewport);
    if (cameraNode) {
        viewport->SetCamera(cameraNode);
    } else {
        const bool isEmpty = !GetVisibleCount();
        cameraNode = NewCamera(isEmpty, true);
        cameraNode->flags |= e3_FLAG_AUXILIARY;
        viewport->ownCamera = e3Share(cameraNode);
        viewport->SetCamera(cameraNode);
        if (!isEmpty) {
            SetViewSize(viewport, width, height, true);
            e3_ZOOM request;
            request.flags = e3_ZOOM_FITGRID | e3_ZOOM_NOVIEW | e3_ZOOM_VISIBLE;
            Zoom(viewport, &request);
        }
    }
    viewport->gpuTransform = sceneFlags & SCENE_FLAG_GPU;
    viewport->mode = mode;
    if (!activeViewport && mode == e3_VIEWPORT_MODEL)
        activeViewport = viewport;
    Notify(e3_MSG_VIEWPORTCREATED, reinterpret_cast<e3_WORD>(viewport));
    return viewport;
}

bool TSCENE3D::DeleteViewport(e3_VIEWPORT* viewport, bool detachCameras)
{
    if (viewports->IndexOf(viewport) < 0)
        return true;
    viewports->DeleteItem(viewport);
    if (activeViewport == viewport)
        activeViewport = viewports->count ? static_cast<e3_VIEWPORT*>(viewports->At(0)) : nullptr;
    Notify(e3_MSG_VIEWPORTDELETED, reinterpret_cast<e3_WORD>(viewport));
    if (detachCameras)
        for (e3_NODE* camera : {viewport->cameraNode, viewport->ownCamera})
            if (camera && camera->flags & e3_FLAG_AUXILIARY && camera->parent)
                camera->SetParent(nullptr);
    viewport->Release();
    return true;
}

bool TSCENE3D::ActivateViewport(e3_VIEWPORT* viewport)
{
    activeViewport = viewport;
    return true;
}

void TSCENE3D::_ActivateViewport(e3_VIEWPORT* viewport)
{
    if (!viewport)
        viewport = activeViewport;
    if (viewport)
        driver = viewport->driver;
}

namespace
{

void CopyCamera(e3_NODE* from, e3_NODE* to)
{
    MATRIX3D matrix;
    from->GetWorldMatrix(&matrix, 0);
    to->SetWorldMatrix(&matrix, false);
    if (from->extraMatrix)
        to->SetMatrix(from->extraMatrix.get(), true);
    auto* const source = static_cast<e3_CAMERA*>(from->CastObject(e3_TYPE_CAMERA));
    auto* const target = static_cast<e3_CAMERA*>(to->CastObject(e3_TYPE_CAMERA));
    if (!source || !target)
        return;
    POINT3D point;
    source->GetOrg(&point);
    target->SetOrg(&point);
    source->GetTarget(&point);
    target->SetTarget(&point);
    source->GetUp(&point);
    target->SetUp(&point);
    target->SetAspect(source->GetAspect());
    target->SetFOV(source->GetFOV());
    target->SetFOVBinding(source->GetFOVBinding());
    float farDistance = 0, nearDistance = 0;
    source->GetFarNearClip(farDistance, nearDistance);
    target->SetFarNearClip(farDistance, nearDistance);
    float zoom = 1;
    source->GetParam(e3_PARAM_CAMERAZOOM, reinterpret_cast<e3_WORD>(&zoom), e3_VALUE_FLOAT);
    target->SetParam(e3_PARAM_CAMERAZOOM, reinterpret_cast<e3_WORD>(&zoom), e3_VALUE_FLOAT);
    target->SetOrtho(source->IsOrtho());
}

} // namespace

// Gives a view the look of another one; with its layer, the nodes follow it too.
E3RESULT TSCENE3D::ActivateModelView(e3_VIEWPORT* target, e3_VIEWPORT* source)
{
    if (!target || !source)
        return E3_NOTFOUND;
    if (target == source)
        return 0;
    if (source->layer) {
        const e3_COLLECTION* const list = source->layer->members;
        const std::unordered_set<void*> members(list->items, list->items + list->count);
        for (e3_NODE* node : e3Each<e3_NODE>(nodeList)) {
            const bool isVisible = members.count(node);
            if (!(node->flags & e3_FLAG_AUXILIARY) &&
                isVisible == static_cast<bool>(node->flags & e3_FLAG_HIDDEN))
                node->SetParam(e3_PARAM_VISIBLE, isVisible, e3_VALUE_BOOL);
        }
    }
    target->renderType = source->renderType;
    for (int e3_VIEWPORT::*const display :
         {&e3_VIEWPORT::showHidden, &e3_VIEWPORT::gridMode, &e3_VIEWPORT::showBounds,
          &e3_VIEWPORT::showLights, &e3_VIEWPORT::extraSwitch1, &e3_VIEWPORT::showBones,
          &e3_VIEWPORT::showSprites, &e3_VIEWPORT::extraSwitch2, &e3_VIEWPORT::showAxis,
          &e3_VIEWPORT::showNodeAxis})
        target->*display = source->*display;
    if (source->cameraNode && target->cameraNode)
        CopyCamera(source->cameraNode, target->cameraNode);
    UpdateScreen(SCREEN_VIEWCHANGED, source->layer ? nullptr : target);
    return 1;
}
