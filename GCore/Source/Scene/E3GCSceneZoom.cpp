// Moves a viewport's camera so that a part of the scene fills the view.
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCFileType.h"
#include "Foundation/E3GCGuid.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCSprite.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCZoom.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

namespace
{

constexpr int LASTVIEW = 54;

// What belongs to no bounds, such as the section's plane, counts only when it is wanted itself.
int MarkToZoom(e3_NODE* node, e3_WORD wanted)
{
    if (!(node->flags & e3_FLAG_NOTINBOUNDS) || node == reinterpret_cast<e3_NODE*>(wanted))
        node->flags |= e3_FLAG_ZOOM;
    return 1;
}

bool Counts(const e3_NODE* node, const e3_ZOOM& request)
{
    return request.flags & (node->flags & e3_FLAG_HIDDEN ? e3_ZOOM_HIDDEN : e3_ZOOM_VISIBLE);
}

// What a best fit looks at: points in the world, and sprites, which keep their size on the screen.
struct FITTED {
    std::vector<POINT3D> points;
    std::vector<TSPRITE*> sprites;
};

struct SCREENBOX {
    double minX = 1e30, minY = 1e30, maxX = -1e30, maxY = -1e30;

    void Add(double x, double y)
    {
        minX = std::min(minX, x);
        minY = std::min(minY, y);
        maxX = std::max(maxX, x);
        maxY = std::max(maxY, y);
    }
    bool IsEmpty() const { return !(maxX >= minX && maxY >= minY); }
};

FITTED Collect(const e3_COLLECTION* nodes, uint32_t zoomFlags)
{
    FITTED fitted;
    for (e3_NODE* node : e3Each<e3_NODE>(nodes)) {
        if (!node->object || node->flags & e3_FLAG_NOTINBOUNDS ||
            (node->flags & e3_FLAG_HIDDEN && !(zoomFlags & e3_ZOOM_HIDDEN)))
            continue;
        if (auto* sprite = static_cast<TSPRITE*>(node->CastObject(e3_TYPE_SPRITE))) {
            fitted.sprites.push_back(sprite);
        } else if (node->CastObject(e3_TYPE_RENDERABLE)) {
            const e3_PTR<e3_MESH> mesh(node->object->EvaluateMesh(e3_CLONE_READ, nullptr));
            if (!mesh)
                continue;
            MATRIX3D world;
            node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
            const auto* const evaluated = static_cast<const TOBJ3D*>(mesh.get());
            for (uint32_t i = 0; i < evaluated->pointcount; ++i)
                fitted.points.push_back(world.PointTransform(evaluated->points[i]));
        }
    }
    return fitted;
}

SCREENBOX Measure(const FITTED& fitted, e3_VIEWPORT* viewport)
{
    SCREENBOX extent;
    for (TSPRITE* sprite : fitted.sprites) {
        sprite->Update(viewport);
        if (sprite->labelPlaced)
            for (const POINT3D& corner : sprite->labelScreenQuad)
                extent.Add(corner.x, corner.y);
    }
    for (POINT3D point : fitted.points) {
        viewport->lens->WorldToView(point);
        extent.Add(point.x, point.y);
    }
    return extent;
}

} // namespace

bool TSCENE3D::Zoom(e3_VIEWPORT* viewport, e3_ZOOM* request)
{
    if (!viewport)
        viewport = activeViewport;
    if (!viewport || !viewport->cameraNode)
        return false;
    e3_NODE* const cameraNode = viewport->cameraNode;
    const bool isBestFit = request && request->flags & e3_ZOOM_BESTFIT;
    if (!request || !(request->flags & ~e3_ZOOM_BESTFIT)) {
        MakeDefaultCamera(cameraNode, nullptr);
        UpdateScreen(SCREEN_VIEWCHANGED, viewport);
        if (isBestFit)
            ZoomBestFit(viewport, request);
        return true;
    }
    auto* const camera = static_cast<CAMERA3D*>(cameraNode->CastObject(e3_TYPE_CAMERA));
    BOX3D box = BoundsToZoom(*request);
    if (!camera || box.IsEmpty())
        return false;
    if (!isBestFit && std::isfinite(request->scale) && request->scale > 0 && request->scale != 1) {
        const POINT3D center = (box.min + box.max) / 2,
                      half = (box.max - box.min) / (2 * request->scale);
        box = {center - half, center + half};
    }

    const int view = request->flags & e3_ZOOM_NOVIEW
                         ? 0
                         : static_cast<int>((request->flags & e3_ZOOM_VIEWMASK) / e3_ZOOM_VIEW);
    const bool isStandard = view >= 1 && view <= LASTVIEW;
    const bool hasAngles = request->flags & e3_ZOOM_ANGLES;
    const bool keepsDirection =
        !hasAngles && !isStandard &&
        (request->flags & e3_ZOOM_KEEPDIRECTION || !(request->flags & e3_ZOOM_NOVIEW));
    _point3d eye, target, up;
    GetCameraPoints(cameraNode, eye, target, up, nullptr);
    if (!(request->flags & e3_ZOOM_KEEPDIRECTION))
        cameraNode->SetMatrix(nullptr, false);
    if (keepsDirection && eye != target)
        PlaceCamera(cameraNode, camera, box, 1, (eye - target).Normalize(), (up - eye).Normalize());
    else
        PlaceCamera(cameraNode, camera, box, 1,
                    hasAngles    ? request->angles
                    : isStandard ? GetViewportAngles(view)
                                 : viewAngles);
    camera->Update(0);
    UpdateScreen(SCREEN_VIEWCHANGED, viewport);

    if (request->flags & e3_ZOOM_FITGRID) {
        UpdateGridBBox(&box);
        if (dropShadow)
            UpdateShadowSize();
        sceneFlags &= ~SCENE_FLAG_VIEWVOLUMEVALID;
    }
    if (isBestFit)
        ZoomBestFit(viewport, request);
    return true;
}

// The box of the wanted nodes, which stay marked; without any, that of the grid.
BOX3D TSCENE3D::BoundsToZoom(const e3_ZOOM& request)
{
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList))
        node->flags &= ~e3_FLAG_ZOOM;
    if (request.node)
        request.node->Enum(e3_ENUM_SELF, MarkToZoom, reinterpret_cast<e3_WORD>(request.node));
    else
        for (e3_NODE* node : e3Each<e3_NODE>(nodeList))
            if (!(node->flags & e3_FLAG_NOTINBOUNDS))
                node->flags |= e3_FLAG_ZOOM;

    BOX3D all;
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList)) {
        if (!(node->flags & e3_FLAG_ZOOM) || !Counts(node, request) ||
            !(node->CastObject(e3_TYPE_RENDERABLE) || node->CastObject(e3_TYPE_BONE)))
            continue;
        MATRIX3D world;
        node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
        BOX3D box;
        if (node->object->GetBoundingBox(&box, &world, nullptr))
            all.Add(box);
    }
    return all.IsEmpty() ? gridBox : all;
}

// Measures on the screen and moves nearer, a larger part of the way each time; the last pass only
// centres.
bool TSCENE3D::ZoomBestFit(e3_VIEWPORT* viewport, e3_ZOOM* request)
{
    constexpr int PASSES = 5;
    const FITTED fitted = Collect(nodeList, request->flags);
    if (fitted.points.empty() && fitted.sprites.empty())
        return true;

    const double margin = std::isfinite(request->scale) ? request->scale : 0;
    for (int pass = 0; pass < PASSES; ++pass) {
        CheckLens(viewport, nullptr);
        const SCREENBOX extent = Measure(fitted, viewport);
        if (extent.IsEmpty())
            return true;
        ChangeView(viewport, VIEW_PAN,
                   static_cast<float>((viewport->width - extent.maxX - extent.minX) / 2),
                   static_cast<float>((viewport->height - extent.maxY - extent.minY) / 2));
        if (pass == PASSES - 1)
            return true;

        const double factor = std::min((viewport->width - margin) / (extent.maxX - extent.minX),
                                       (viewport->height - margin) / (extent.maxY - extent.minY));
        auto* const camera =
            static_cast<CAMERA3D*>(viewport->cameraNode->CastObject(e3_TYPE_CAMERA));
        if (!camera || !std::isfinite(factor) || !(factor > 0))
            return true;
        if (viewport->lens->IsOrtho()) {
            float zoom = 0;
            camera->GetParam(e3_PARAM_CAMERAZOOM, reinterpret_cast<e3_WORD>(&zoom), e3_VALUE_FLOAT);
            zoom *= static_cast<float>(factor);
            camera->SetParam(e3_PARAM_CAMERAZOOM, reinterpret_cast<e3_WORD>(&zoom), e3_VALUE_FLOAT);
            return true;
        }
        // Zooming scales the distance to the target.
        const double share = (pass + 1.0) / PASSES;
        ChangeView(viewport, VIEW_ZOOM, static_cast<float>(1 - share * (1 - 1 / factor)), 0);
        UpdateScreen(SCREEN_VIEW, nullptr);
    }
    return true;
}

bool TSCENE3D::ZoomTypeSpecific(e3_NODE* cameraNode)
{
    if (!cameraNode || !fileType || !api)
        return false;
    const char* name = "defcamera";
    char folder[256] = "";
    return api->GetValuePath(&fileType->e3_type, &name, folder) &&
           RestoreCameraPosition(cameraNode, (std::string(folder) + name).c_str());
}
