// What the scene's lenses must see, how big the views are, and when they are painted anew.
#include "common/Saturate.h"
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCNode.h"
#include "Images/E3GCSprite.h"
#include "Math/E3GCMatrix3d.h"
#include "Scene/E3GCPartList.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCSceneGeometry.h"
#include "View/E3GCDriver.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <bit>
#include <iterator>

namespace
{

POINT3D Center(const BOX3D& box) { return box.IsEmpty() ? POINT3D() : (box.min + box.max) / 2; }

BOX3D GridBox(const POINT3D& center, const POINT3D& halfSize)
{
    return {center - halfSize, center + halfSize};
}

// The square over which grid and shadow are painted: a face of the box, as large as its largest.
BOX3D FloorOf(const BOX3D& box, int floorPlane)
{
    const POINT3D c = Center(box);
    const float m = Largest(Size(box));
    switch (floorPlane) {
    case 0:
        return GridBox({c.x, c.y, box.min.z}, {m, m, 0});
    case 1:
        return GridBox({c.x, c.y, box.max.z}, {m, m, 0});
    case 4:
        return GridBox({c.x, box.min.y, c.z}, {m, 0, m});
    case 5:
        return GridBox({c.x, box.max.y, c.z}, {m, 0, m});
    }
    return box;
}

// What a lens must see: the parts with some room around them, and the floor if something is shown
// there. Answers how many boxes.
int FindViewBoxes(const TSCENE3D& scene, BOX3D* boxes)
{
    constexpr float MARGIN = 0.55f; // of the size, to each side of the centre
    boxes[0] = GridBox(Center(scene.bounds), Size(scene.bounds) * MARGIN);
    const RENDER& render = *scene.render;
    const bool hasFloor = render.gridMode != GRID_MODE_OFF ||
                          render.switches & RENDER_SWITCH_AXIS || scene.dropShadow;
    if (!hasFloor || scene.gridBox.IsEmpty())
        return 1;
    boxes[1] = FloorOf(scene.gridBox, scene.floorPlane);
    return 2;
}

bool HasViewBoxes(const TSCENE3D& scene, const BOX3D* boxes, int count)
{
    return scene.sceneFlags & SCENE_FLAG_VIEWVOLUMEVALID && count == scene.viewBoxCount &&
           std::equal(boxes, boxes + count, scene.viewBoxes);
}

e3_CAMERA* CameraOf(e3_NODE* node)
{
    return node ? static_cast<e3_CAMERA*>(node->CastObject(e3_TYPE_CAMERA)) : nullptr;
}

e3_LENS* LensOf(e3_VIEWPORT* viewport) { return viewport ? viewport->lens.get() : nullptr; }

e3_PTR<CAMERATRANSFORM> NewLens(e3_NODE* cameraNode)
{
    e3_CAMERA* const camera = CameraOf(cameraNode);
    if (camera && camera->IsOrtho())
        return e3Take(new OLENS);
    return e3Take(new PLENS);
}

} // namespace

// The parts' boxes in the world, not boxes around boxes, which grow with each turned level.
void TSCENE3D::UpdateBoundingBox(e3_CONTEXT*)
{
    if (boundsValid)
        return;
    bounds = partList->GetBounds(e3_FILTER_RENDERABLES | e3_FILTER_BONES | e3_FILTER_HIDDEN);
    boundsValid = partList->IsCurrent();
}

void TSCENE3D::CalcViewVolume(e3_CONTEXT* context)
{
    UpdateBoundingBox(context);
    if (sceneFlags & SCENE_FLAG_STRUCTURECHANGED)
        RecreateLightCache(true);
    sceneFlags = bounds.IsEmpty() ? sceneFlags | SCENE_FLAG_EMPTY : sceneFlags & ~SCENE_FLAG_EMPTY;
    for (e3_NODE* node : e3Each<e3_NODE>(spriteNodes)) {
        BOX3D lines;
        auto* const sprite = static_cast<TSPRITE*>(node->CastObject(e3_TYPE_SPRITE));
        if (sprite && sprite->GetLinesBBox(lines))
            bounds.Add(lines);
    }

    freshViewBoxCount = FindViewBoxes(*this, freshViewBoxes);
    if (HasViewBoxes(*this, freshViewBoxes, freshViewBoxCount))
        return;
    std::copy(std::begin(freshViewBoxes), std::end(freshViewBoxes), viewBoxes);
    viewBoxCount = freshViewBoxCount;
    sceneFlags |= SCENE_FLAG_VIEWVOLUMEVALID;
    for (e3_VIEWPORT* viewport : e3Each<e3_VIEWPORT>(viewports))
        viewport->lensValid = false;
}

void TSCENE3D::UpdateGridBBox(const BOX3D* box)
{
    constexpr float LEAST = 0.1f; // to each side of a point
    BOX3D wanted = box ? *box : bounds;
    if (wanted.IsEmpty() || wanted.min == wanted.max) {
        wanted = BOX3D();
        GetBoundingBox(&wanted, nullptr, nullptr, e3_FILTER_ALL);
    }
    if (wanted.IsEmpty() && !gridBox.IsEmpty())
        return;
    gridBox = wanted;
    if (gridBox.IsEmpty())
        gridBox = {POINT3D(), POINT3D()};
    if (gridBox.min == gridBox.max)
        gridBox = GridBox(gridBox.min, {LEAST, LEAST, LEAST});
}

bool TSCENE3D::GetSceneBounds(bool withHidden, BOX3D* box, e3_CONTEXT*)
{
    BOX3D* const target = box ? box : &bounds;
    *target = partList->GetBounds(e3_FILTER_RENDERABLES | withHidden * e3_FILTER_HIDDEN);
    if (Size(bounds).Length() == 0)
        bounds = *target;
    return !target->IsEmpty();
}

bool TSCENE3D::GetRescaleMatrix(MATRIX3D* matrix, float size, uint32_t rescaleFlags)
{
    constexpr uint32_t TOORIGIN = 1;
    matrix->IdentityMatrix();
    BOX3D box;
    if (!GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES | e3_FILTER_HIDDEN))
        return false;
    const float largest = Largest(Size(box));
    if (!(largest > 0))
        return false;
    if (rescaleFlags & TOORIGIN)
        matrix->Offset(-Center(box));
    const float scale = size / largest;
    matrix->Scale({scale, scale, scale});
    return true;
}

int TSCENE3D::GetVisibleCount()
{
    int count = 0;
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList))
        count += node->object && !(node->flags & e3_FLAG_HIDDEN);
    return count;
}

// --- Lenses

void TSCENE3D::CheckLens(e3_VIEWPORT* viewport, e3_CONTEXT* context)
{
    if (!viewport)
        viewport = activeViewport;
    if (!viewport)
        return;
    BOX3D wanted[std::size(viewBoxes)]; // bounds may have been renewed without them
    if (!boundsValid || !HasViewBoxes(*this, wanted, FindViewBoxes(*this, wanted)))
        CalcViewVolume(context);
    if (viewport->lensValid)
        return;
    e3_CAMERA* const camera = CameraOf(viewport->cameraNode);
    const e3_PTR<CAMERATRANSFORM> before = viewport->lens;
    if (!before || (camera && before->IsOrtho() != camera->IsOrtho())) {
        viewport->lens = NewLens(viewport->cameraNode);
        if (before)
            viewport->lens->ShowSameWindow(*before);
    }
    CalcLens(viewport, context);
    viewport->lensValid = true;
    viewport->dirty |= e3_DIRTY_VIEW;
}

void TSCENE3D::CalcLens(e3_VIEWPORT* viewport, e3_CONTEXT* context)
{
    constexpr double FIXEDDEPTHS = 1 << 28;
    CAMERATRANSFORM& lens = *viewport->lens;
    lens.width = viewport->width;
    lens.height = viewport->height;
    lens.floatScreen = sceneFlags & SCENE_FLAG_FLOATSCREEN;
    lens.depthScale = lens.floatScreen ? 0.8 : FIXEDDEPTHS;
    lens.depthOffset = lens.floatScreen ? 0 : -FIXEDDEPTHS / 2;
    lens.Compute(viewport->cameraNode, context);
}

void TSCENE3D::SetViewSize(e3_VIEWPORT* viewport, int width, int height, bool force)
{
    if (!viewport)
        viewport = activeViewport;
    if (!viewport || (!force && viewport->width == width && viewport->height == height))
        return;
    if (!viewport->lens)
        viewport->lens = NewLens(viewport->cameraNode);
    viewport->width = viewport->lens->width = width;
    viewport->height = viewport->lens->height = height;
    if (!viewport->cameraNode)
        return;
    viewport->lensValid = false;
    if (viewport->driver)
        UpdateScreen(SCREEN_SIZECHANGED, viewport);
}

e3_LENS* TSCENE3D::CreateLens(e3_NODE* cameraNode, int width, int height)
{
    constexpr float NEAREST = 1e-10f; // nothing is too near
    e3_PTR<CAMERATRANSFORM> lens = NewLens(cameraNode);
    cameraNode->Update(0);
    lens->floatScreen = true;
    lens->width = width;
    lens->height = height;
    lens->Compute(cameraNode, nullptr);
    lens->nearClip = NEAREST;
    return lens.release();
}

// --- From the world to the screen

bool TSCENE3D::ProjectLine(e3_VIEWPORT* viewport, POINT3D* a, POINT3D* b)
{
    e3_LENS* const lens = LensOf(viewport ? viewport : activeViewport);
    if (!lens)
        return false;
    RVert ends[2];
    const int outside = lens->WorldToCameraAndClip(a, &ends[0], 1, sizeof(RVert)) |
                        lens->WorldToCameraAndClip(b, &ends[1], 1, sizeof(RVert));
    if (outside && !lens->ClipLine(&ends[0], &ends[1]))
        return false;
    lens->Perspective(ends, 2, sizeof(RVert));
    Unify(&ends[0], a);
    Unify(&ends[1], b);
    return true;
}

int TSCENE3D::ProjectFace(e3_VIEWPORT* viewport, POINT3D* points, POINT3D* pointColors,
                          POINT2D* uvs, int count)
{
    constexpr int MOST = 4;
    e3_LENS* const lens = LensOf(viewport ? viewport : activeViewport);
    if (!lens || count < 3 || count > MOST)
        return 0;
    RVertex corners[MOST], shown[CLIP_MAXVERTICES];
    RVertex* polygon[MOST];
    for (int i = 0; i < count; ++i) {
        RVertex& corner = corners[i];
        lens->WorldToCameraAndClip(&points[i], &corner, 1, sizeof(RVertex));
        if (uvs) {
            corner.u = uvs[i].x;
            corner.v = uvs[i].y;
        }
        if (pointColors) {
            corner.red = Saturate<uint8_t>(pointColors[i].x * 255);
            corner.green = Saturate<uint8_t>(pointColors[i].y * 255);
            corner.blue = Saturate<uint8_t>(pointColors[i].z * 255);
        }
        polygon[i] = &corner;
    }
    const int before = count;
    if (!(uvs ? lens->ClipPlaneT(polygon, count, shown) : lens->ClipPlane(polygon, count, shown)))
        return 0;
    lens->Perspective(shown, count, sizeof(RVertex));
    const bool wasCut =
        count != before || std::any_of(corners, corners + before, [](const RVertex& corner) {
            return corner.clip & CLIP_PLANES;
        });
    for (int i = 0; i < count; ++i) {
        Unify(&shown[i], &points[i]);
        if (pointColors && wasCut)
            pointColors[i] = POINT3D(shown[i].red, shown[i].green, shown[i].blue) / 255;
    }
    return count;
}

void TSCENE3D::Unify(const RVert* vertex, POINT3D* point)
{
    if (sceneFlags & SCENE_FLAG_FLOATSCREEN) {
        *point = *vertex;
        return;
    }
    constexpr float FIXEDPOINT = 256;
    *point = {std::bit_cast<int32_t>(vertex->x) / FIXEDPOINT,
              std::bit_cast<int32_t>(vertex->y) / FIXEDPOINT,
              static_cast<float>(std::bit_cast<int32_t>(vertex->z))};
}

// --- Repaints

void TSCENE3D::UpdateScreen(uint32_t what, e3_VIEWPORT* viewport)
{
    const auto forViews = [&](auto change) {
        if (viewport)
            change(viewport);
        else
            for (e3_VIEWPORT* each : e3Each<e3_VIEWPORT>(viewports))
                change(each);
    };
    constexpr uint32_t ENDSINTERACTION =
        SCREEN_SIZE | SCREEN_CONTENT | SCREEN_VIEW | SCREEN_MATERIALS | SCREEN_OBJECTCOLORS;
    forViews([&](e3_VIEWPORT* view) {
        if (what & SCREEN_SIZE)
            view->sizeChanged = true;
        if (what & SCREEN_CONTENT)
            view->dirty |= e3_DIRTY_CONTENT;
        if (what & SCREEN_VIEW && (viewport || view->driver)) {
            view->lensValid = false;
            view->viewName.Done();
            view->dirty |= e3_DIRTY_VIEW;
        }
        if (what & ENDSINTERACTION)
            view->dirty &= ~e3_DIRTY_INTERACTIVE;
    });
    if (what & SCREEN_VIEW && !viewport)
        std::copy(std::begin(freshViewBoxes), std::end(freshViewBoxes), viewBoxes);
    if (what & SCREEN_INTERACTIVE && viewport)
        viewport->dirty |= e3_DIRTY_INTERACTIVE;
    if (what & SCREEN_REPAINT && driver && driver->widget) {
        if (lockCount)
            sceneFlags |= SCENE_FLAG_REPAINTPENDING;
        else
            forViews([](e3_VIEWPORT* view) { view->Invalidate(); });
    }
    if (what & SCREEN_MATERIALS)
        UpdateMaterials();
    if (what & SCREEN_OBJECTCOLORS || (what & SCREEN_MATERIALS && !(sceneFlags & SCENE_FLAG_GPU)))
        UpdateObjectsColors();
    if (what & SCREEN_NOTIFY)
        Notify(e3_MSG_UPDATESCREEN, 0);
}

void TSCENE3D::OnCameraChanged(e3_CAMERA* camera, e3_NODE* node)
{
    for (e3_VIEWPORT* viewport : e3Each<e3_VIEWPORT>(viewports)) {
        if (!viewport->driver)
            continue;
        if (viewport->cameraNode && viewport->cameraNode->object == camera)
            UpdateScreen(SCREEN_VIEWCHANGED, viewport);
        else if (node && !(node->flags & e3_FLAG_AUXILIARY) && _IsShowLights(viewport))
            UpdateScreen(SCREEN_CHANGED, viewport);
    }
}

// --- The render driver

// Viewports share a driver, and none may keep one that is gone.
bool TSCENE3D::ChooseDriver(_GtkWidget* widget, const char* name)
{
    if (driver) {
        for (e3_VIEWPORT* viewport : e3Each<e3_VIEWPORT>(viewports))
            if (viewport->driver == driver)
                viewport->driver = nullptr;
        RemoveDriver(driver, true);
        driver = nullptr;
    }
    if (!name)
        return false;
    if (!_ChooseDriver(&driver, name, 0)) {
        driver = nullptr;
        api->Message(L"e3_SCENE::ChooseDriver failed, driver name: %s", e3Wide(name).c_str());
        return false;
    }
    if (activeViewport)
        activeViewport->driver = driver;
    driver->Attach(widget, activeViewport, 0, 0);
    if (driver->GetCaps(DRIVER_CAPS_UNUSABLE))
        return false;
    OnDriverChanged();
    LoadTexturesToDriver(true, nullptr);
    UpdateScreen(SCREEN_VIEWCHANGED, nullptr);
    return true;
}

bool TSCENE3D::GPU() { return driver && driver->GetCaps(DRIVER_CAPS_TRANSFORM); }

void TSCENE3D::SetProgressValue(float value)
{
    if (!(sceneFlags & SCENE_FLAG_QUIET))
        api->SetProgressValue(value);
}
