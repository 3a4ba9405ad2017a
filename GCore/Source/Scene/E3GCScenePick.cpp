// What lies under a point of the screen.
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCNode.h"
#include "Scene/E3GCPartList.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCSceneGeometry.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"
#include "View/E3GCWidget.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace
{

// Nodes of a group are picked together: the outermost group of all.
e3_NODE* GroupOf(e3_NODE* node)
{
    e3_NODE* group = node;
    for (; node; node = node->parent)
        if (node->flags & e3_FLAG_PICKGROUP)
            group = node;
    return group;
}

// The world length of so many pixels where the ray passes the middle of the scene. From inside,
// the middle may lie anywhere, and what is seen lies around it.
float WorldTolerance(const TSCENE3D& scene, const e3_HITTEST& pick)
{
    const BOX3D& box = scene.bounds;
    if (box.IsEmpty())
        return pick.tolerance;
    const _point3d half = (box.max - box.min) / 2;
    const _point3d toCenter = (box.min + box.max) / 2 - pick.ray.origin;
    const bool isInside = std::abs(toCenter.x) <= half.x && std::abs(toCenter.y) <= half.y &&
                          std::abs(toCenter.z) <= half.z;
    const double along =
        std::max(Dot(toCenter, pick.ray.direction), isInside ? half.Length() / 2 : 0);
    const POINT3D nearest(pick.ray.origin + pick.ray.direction * along);
    return TSCENE3D::CalcWidgetScaleFactor(pick.viewport, nearest, pick.tolerance);
}

} // namespace

e3_NODE* TSCENE3D::GetObjectFromPoint(e3_HITTEST* pick)
{
    pick->hit = {};
    pick->missDistance = e3_HITTEST().missDistance;
    if (!pick->viewport)
        pick->viewport = activeViewport;
    if (!pick->viewport)
        return nullptr;
    _ActivateViewport(pick->viewport);
    CheckLens(pick->viewport, nullptr);
    e3_LENS* const lens = pick->viewport->lens;
    if (!lens->GetRAY({pick->x, pick->y}, pick->ray))
        return nullptr;
    if (pick->flags & e3_HIT_TOLERANCE)
        pick->tolerance = WorldTolerance(*this, *pick);
    if (!lens->InitHitTest(pick))
        return nullptr;

    const bool collects = pick->hits && pick->flags & e3_HIT_COLLECT;
    if (pick->flags & e3_HIT_TREE) {
        partList->HitTest(pick);
        if (collects && pick->hits->count)
            pick->hit = *static_cast<e3_HITTESTITEM*>(pick->hits->At(0));
    }
    if (e3_NODE* const group = GroupOf(pick->hit.node); group != pick->hit.node) {
        pick->hit.node = group;
        pick->hit.index = 0;
        pick->hit.kind = e3_HITKIND_OBJECT;
    }
    if (pick->flags & e3_HIT_WIDGETS && HitWidgets(pick) && collects) {
        for (e3_HITTESTITEM* item : e3Each<e3_HITTESTITEM>(pick->hits))
            delete item;
        pick->hits->DeleteAll();
    }
    return pick->hit.node;
}

// A widget wins over everything behind it, and the clip plane doesn't cut it.
bool TSCENE3D::HitWidgets(e3_HITTEST* pick)
{
    if (!widgetState || !widgetState->mode)
        return false;
    e3_NODE* const plane = std::exchange(clipPlaneNode, nullptr);
    bool isHit = false;
    for (e3_NODE* node : e3Each<e3_NODE>(selection)) {
        if (node == pick->viewport->cameraNode)
            continue;
        isHit = HitWidget(node, pick);
        if (isHit)
            pick->hit.node = node;
        if (isHit || IsOnlyOneWidget())
            break;
    }
    clipPlaneNode = plane;
    return isHit;
}

bool TSCENE3D::PInLine(e3_LENS* lens, const POINT3D* a, const POINT3D* b, const POINT2D& point,
                       float& depth)
{
    if (!PointNearLine(*a, *b, point))
        return false;
    const float dx = b->x - a->x, dy = b->y - a->y;
    const float share = std::fabs(dx) > std::fabs(dy) ? (point.x - a->x) / dx
                        : dy != 0                     ? (point.y - a->y) / dy
                                                      : 0;
    const float z = a->z + share * (b->z - a->z);
    if (!(z < depth))
        return false;
    if (clipPlaneNode) {
        POINT3D place(point.x, point.y, z);
        lens->ViewToWorld(place);
        if (!ClipPointByClipPlane(place))
            return false;
    }
    depth = z;
    return true;
}
