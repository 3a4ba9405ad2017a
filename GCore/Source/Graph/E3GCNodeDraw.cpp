// A node's bounds, its part in a frame, and picking.
#include "Animation/E3GCControl.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCIcons.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCObject.h"
#include "Graph/E3GCTreeWalk.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCSceneGeometry.h"
#include "View/E3GCClip.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"
#include "View/E3GCShadow.h"
#include "View/E3GCViewport.h"
#include "View/E3GCWidget.h"

#include <algorithm>

namespace
{

struct KIND {
    uint32_t bit;
    e3_TYPE type;
};

constexpr KIND FILTERKINDS[] = {
    {e3_FILTER_RENDERABLES, e3_TYPE_RENDERABLE}, {e3_FILTER_LIGHTS, e3_TYPE_LIGHT},
    {e3_FILTER_CAMERAS, e3_TYPE_CAMERA},         {e3_FILTER_BONES, e3_TYPE_BONE},
    {e3_FILTER_SPRITES, e3_TYPE_SPRITE},
};

constexpr KIND PICKKINDS[] = {
    {e3_HIT_RENDERABLES, e3_TYPE_RENDERABLE},
    {e3_HIT_LIGHTS, e3_TYPE_LIGHT},
    {e3_HIT_CAMERAS, e3_TYPE_CAMERA},
    {e3_HIT_BONES, e3_TYPE_BONE},
};

// Whether a node's object counts in a bounding box.
bool Filter(e3_NODE* node, uint32_t filter)
{
    if ((node->flags & e3_FLAG_HIDDEN) && !(filter & e3_FILTER_HIDDEN))
        return false;
    if (!node->object)
        return filter & e3_FILTER_EMPTY;
    return (filter & e3_FILTER_ALL) == e3_FILTER_ALL ||
           std::any_of(std::begin(FILTERKINDS), std::end(FILTERKINDS), [=](const KIND& kind) {
               return (filter & kind.bit) && node->object->IsTypeOf(kind.type);
           });
}

bool CanPick(e3_NODE* node, uint32_t pickFlags)
{
    return node->object && !(node->flags & (e3_FLAG_HIDDEN | e3_FLAG_NOTPICKABLE)) &&
           std::none_of(std::begin(PICKKINDS), std::end(PICKKINDS), [=](const KIND& kind) {
               return !(pickFlags & kind.bit) && node->object->IsTypeOf(kind.type);
           });
}

// A node's own payload object, as the cached bounds count it.
void AddObjectBounds(e3_NODE* node, e3_CONTEXT* context)
{
    BOX3D box;
    if (!(node->CastObject(e3_TYPE_RENDERABLE) || node->CastObject(e3_TYPE_BONE)) ||
        !node->object->GetBoundingBox(&box, nullptr, context))
        return;
    if ((node->flags & e3_FLAG_RESTISWORLD) && node->restMatrix) {
        MATRIX3D world, toNode;
        node->GetWorldMatrix(&world, 0);
        toNode.SetM1(*node->restMatrix, world);
        AddBox(node->bounds, box, &toNode);
    } else {
        AddBox(node->bounds, box, node->extraMatrix.get());
    }
}

// The clip result of a node's object. The clip plane cuts everything but itself and the shadow.
int ClipObject(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix, const BOX3D& box)
{
    if (node->CastObject(e3_TYPE_LIGHT))
        return CLIP_PARTLY;
    const TSCENE3D* scene = node->scene;
    const bool cut = scene->clipPlaneNode && scene->clipPlaneNode != node &&
                     node->CastObject(e3_TYPE_RENDERABLE) &&
                     !(scene->dropShadow && scene->dropShadow->node == node);
    auto* lens = static_cast<CAMERATRANSFORM*>(viewport->lens);
    lens->userPlaneOn = cut;
    const int result = lens->Clip(matrix, box);
    lens->userPlaneOn = false;
    return result;
}

// The pick ray in the space of an object. False for an object that is squeezed to nothing, as
// animations hide things.
bool ToLocal(const RAY3D& ray, const MATRIX3D* matrix, RAY3D& local)
{
    local = ray;
    if (!matrix)
        return true;
    MATRIX3D inverse;
    if (!GetInverse(*matrix, inverse))
        return false;
    local.origin = inverse.PointTransform(ray.origin);
    local.direction = inverse.PointTransform(ray.origin + ray.direction) - local.origin;
    local.direction.Normalize();
    return true;
}

} // namespace

bool e3_NODE::GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT* context,
                             uint32_t filter)
{
    *box = BOX3D();
    WalkTree(
        this, matrix, [](e3_NODE*) -> e3_NODE* { return nullptr; },
        [&](const TreeLevel& level) {
            BOX3D part;
            if (level.answersItself) {
                if (level.node->GetBoundingBox(&part, level.parent, context, filter))
                    box->Add(part);
                return false;
            }
            if (level.node->object && !(level.node->flags & e3_FLAG_NOTINBOUNDS) &&
                Filter(level.node, filter) &&
                level.node->object->GetBoundingBox(&part, level.object, context))
                box->Add(part);
            return true;
        },
        [](const TreeLevel&) { return true; });
    return !box->IsEmpty();
}

// Only the branches that have changed are visited. A child that is left out of the bounds keeps its
// own as they are.
void e3_NODE::UpdateBoundingBox(e3_CONTEXT* context)
{
    const auto counts = [this](e3_NODE* node) {
        return node == this || !(node->flags & e3_FLAG_NOTINBOUNDS);
    };
    WalkTree(
        this,
        [&](e3_NODE* node) {
            if (node != this && HasOwnOperations(node) && counts(node))
                node->UpdateBoundingBox(context);
            return counts(node) && !node->boundsValid;
        },
        [&](e3_NODE* node) {
            if (!counts(node) || node->boundsValid)
                return;
            node->bounds = BOX3D();
            AddObjectBounds(node, context);
            for (e3_NODE* child = node->firstChild; child; child = child->next) {
                if (!(child->flags & e3_FLAG_NOTINBOUNDS))
                    AddBox(node->bounds, child->bounds, child->localMatrix.get());
            }
            node->boundsValid = true;
        });
}

BOX3D e3_NODE::GetTightBounds(e3_CONTEXT* context)
{
    constexpr uint32_t COUNTED = e3_FILTER_HIDDEN | e3_FILTER_RENDERABLES | e3_FILTER_BONES;
    MATRIX3D toOwn;
    BOX3D box;
    if ((!localMatrix || GetInverse(*localMatrix, toOwn)) &&
        GetBoundingBox(&box, &toOwn, context, COUNTED))
        return box;
    UpdateBoundingBox(context);
    return bounds;
}

E3RESULT e3_NODE::Draw(e3_VIEWPORT* viewport, const MATRIX3D* matrix, e3_CONTEXT* context)
{
    E3RESULT result = 1;
    WalkTree(
        this, matrix, [](e3_NODE* node) { return node->ChooseChild(false); },
        [](const TreeLevel& level) { return !level.answersItself; },
        [&](const TreeLevel& level) {
            result = level.answersItself ? level.node->Draw(viewport, level.parent, context)
                                         : level.node->DrawObject(viewport, level, context);
            return result >= 0;
        });
    return result;
}

E3RESULT e3_NODE::DrawObject(e3_VIEWPORT* viewport, const TreeLevel& level, e3_CONTEXT* context)
{
    const bool sprite = CastObject(e3_TYPE_SPRITE);
    BOX3D box;
    if (scene && object && !sprite && !(flags & e3_FLAG_HIDDEN) &&
        object->GetBoundingBox(&box, nullptr, context)) {
        const int clipResult = ClipObject(viewport, this, level.object, box);
        if (!(clipResult & CLIP_OUTSIDE)) {
            const E3RESULT result =
                scene->AddObjectToRenderQueue(this, object, level.object, clipResult);
            if (result < 0)
                return result;
        }
    }
    if ((flags & e3_FLAG_SELECTED) && !sprite)
        DrawSelection(viewport, level.parent, level.object, level.children, context);
    return 1;
}

E3RESULT e3_NODE::ChildsDraw(e3_VIEWPORT* viewport, const MATRIX3D* matrix, e3_CONTEXT* context)
{
    e3_NODE* only = ChooseChild(false);
    for (e3_NODE* child = only ? only : firstChild; child; child = only ? nullptr : child->next) {
        const E3RESULT result = child->Draw(viewport, matrix, context);
        if (result < 0)
            return result;
    }
    return 1;
}

void e3_NODE::DrawSelection(e3_VIEWPORT* viewport, const MATRIX3D*, const MATRIX3D* objectMatrix,
                            const MATRIX3D* childMatrix, e3_CONTEXT* context)
{
    if (!scene || viewport->cameraNode == this)
        return;
    const uint32_t options = scene->render->drawOptions;
    if (options & RENDER_DRAW_BOX) {
        const uint32_t color = scene->colors[SCENE_COLOR_SELECTION];
        BOX3D box;
        if (object && this != scene->clipPlaneNode &&
            object->GetBoundingBox(&box, nullptr, context) && !box.IsEmpty())
            viewport->PaintBOX(objectMatrix, box, color, e3_PAINTBOX_EDGES);
        if (firstChild)
            scene->PaintParentBox(viewport, childMatrix ? *childMatrix : MATRIX3D(),
                                  GetTightBounds(context), color);
    }
    const bool widgets = scene->widgetState && scene->widgetState->mode != WIDGET_MODE_NONE;
    if (!widgets && scene->_IsShowNodeAxis(viewport)) {
        DrawAxis(viewport, childMatrix, 0);
        if (extraMatrix)
            DrawAxis(viewport, objectMatrix, e3_PAINTAXIS_BOX);
    }
    if (options & RENDER_DRAW_MOTION) {
        if (e3_BASECONTROL* controller = GetController(e3_PROP_TRANSFORM))
            scene->PaintMotion(viewport, this, static_cast<e3_CONTROL*>(controller));
    }
}

void e3_NODE::DrawAxis(e3_VIEWPORT* viewport, const MATRIX3D* matrix, uint32_t axisFlags)
{
    const float size = scene ? 0.3f * SCENEBOX(scene).size : 0;
    viewport->PaintAxis(matrix, size, axisFlags);
}

void e3_NODE::HitTest(e3_HITTEST* pick, const MATRIX3D* matrix)
{
    if (pick->flags & e3_HIT_LABELONLY)
        return;
    const e3_NODE* camera = pick->viewport ? pick->viewport->cameraNode.get() : nullptr;
    WalkTree(
        this, matrix, [](e3_NODE* node) { return node->ChooseChild(true); },
        [&](const TreeLevel& level) {
            e3_NODE* node = level.node;
            if (node == camera)
                return false;
            if (level.answersItself) {
                node->HitTest(pick, level.parent);
                return false;
            }
            node->HitObject(pick, level.object);
            return true;
        },
        [](const TreeLevel&) { return true; });
}

void e3_NODE::HitObject(e3_HITTEST* pick, const MATRIX3D* matrix)
{
    if (!CanPick(this, pick->flags) || !ToLocal(pick->ray, matrix, pick->localRay))
        return;
    pick->testNode = this;
    pick->showHidden = scene && scene->_IsShowHidden(pick->viewport, this);
    if (!object->HitTest(pick, matrix))
        return;
    if (pick->hits && (pick->flags & e3_HIT_COLLECT))
        AddZListItem(pick, this);
    else
        pick->hit.node = this;
}

void e3_NODE::ChildsHitTest(e3_HITTEST* pick, const MATRIX3D* matrix)
{
    e3_NODE* only = ChooseChild(true);
    for (e3_NODE* child = only ? only : firstChild; child; child = only ? nullptr : child->next)
        child->HitTest(pick, matrix);
}

e3_NODE* e3_NODE::ChooseChild(bool) { return nullptr; }

void AddZListItem(e3_HITTEST* pick, e3_NODE* node)
{
    pick->hit.node = node;
    pick->hits->Insert(new e3_HITTESTITEM(pick->hit));
    pick->hit = e3_HITTESTITEM();
    pick->missDistance = e3_HITTEST().missDistance;
}
