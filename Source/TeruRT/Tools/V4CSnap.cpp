/*
 * Holds what the user can snap to, in world coordinates. The constructors take geometry, points
 * and normals in the coordinates of the node's mesh and convert them once, cutting straight edges
 * at the clip plane; copies take over the converted values as they are. End and middle points are
 * computed from the stored edge on request, so they belong to its visible part. GetPlaneNormal
 * derives a common normal from two directions or, failing that, from the picks.
 */
#include "Tools/V4CSnap.h"

#include "Scene/E3GCScene.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

namespace
{

MATRIX3D WorldMatrix(e3_NODE* node)
{
    MATRIX3D world;
    if (node)
        node->GetWorldMatrix(&world, 0);
    return world;
}

// Takes away what the scene's clip plane hides. An edge that is hidden altogether stays whole.
void CutByClipPlane(POINT3D& start, POINT3D& end, TSCENE3D* scene)
{
    if (!scene || !scene->clipPlaneNode || !scene->activeViewport || !scene->activeViewport->lens)
        return;
    CAMERATRANSFORM* const lens = scene->activeViewport->lens;
    const PLANE3D* const plane = lens->CalcClipPlane(scene);
    POINT3D inCamera[2];
    lens->WorldToCamera(&start, &inCamera[0]);
    lens->WorldToCamera(&end, &inCamera[1]);
    const float atStart = plane->Distance(inCamera[0]), atEnd = plane->Distance(inCamera[1]);
    // A distance below 0 is hidden. With equal signs there is nothing to cut, and the division
    // below is spared a divisor of 0.
    if ((atStart < 0) == (atEnd < 0))
        return;
    // Distances of -1 and 3 give -1 / -4, so the start moves a quarter of the way to the end. The
    // distances are taken in camera space, but their ratio holds for the same line in the world.
    const POINT3D crossing = start + (end - start) * (atStart / (atStart - atEnd));
    (atStart < 0 ? start : end) = crossing;
}

// The radius of an arc stays in the units of the mesh.
void MoveToWorld(V4CSnapGeometry& geometry, const MATRIX3D& world, TSCENE3D* scene)
{
    geometry.mStart = world.PointTransform(geometry.mStart);
    geometry.mEnd = world.PointTransform(geometry.mEnd);
    geometry.mNormal = world.VectorTransform(geometry.mNormal);
    geometry.mCenter = world.PointTransform(geometry.mCenter);
    for (POINT3D& point : geometry.mPolyline)
        point = world.PointTransform(point);
    // Has to follow the transforms, since the cut expects world points. Arcs aren't cut.
    if (geometry.mKind == V4CSnapGeometry::kLinear)
        CutByClipPlane(geometry.mStart, geometry.mEnd, scene);
}

bool IsLinear(const V4CSnapGeometry* geometry)
{
    return geometry && geometry->mKind == V4CSnapGeometry::kLinear;
}

} // namespace

V4CSnap::V4CSnap(V4CSnapType type, std::unique_ptr<V4CSnapGeometry> geometry, e3_NODE* node,
                 const POINT3D& normal)
    : mType(type), mGeometry(std::move(geometry)), mNode(node),
      mNormal(WorldMatrix(node).VectorTransform(normal))
{
    // Tests the member, because the parameter was emptied by the move. Without a node the geometry
    // stays as it was given.
    if (mGeometry && node)
        MoveToWorld(*mGeometry, WorldMatrix(node), node->scene);
}

// Copies the geometry itself, so that each snap owns its own. It is in world coordinates already
// and must not go through MoveToWorld again. The Copy methods of the derived classes rely on this
// constructor.
V4CSnap::V4CSnap(const V4CSnap& other)
    : mType(other.mType),
      mGeometry(other.mGeometry ? std::make_unique<V4CSnapGeometry>(*other.mGeometry) : nullptr),
      mNode(other.mNode), mColor(other.mColor), mNormal(other.mNormal)
{
}

V4CEdgeSnap::V4CEdgeSnap(std::unique_ptr<V4CSnapGeometry> geometry, e3_NODE* node, POINT3D point,
                         const POINT3D& normal)
    : V4CSnap(kEdge, std::move(geometry), node, normal),
      mPoint(WorldMatrix(node).PointTransform(point))
{
}

std::unique_ptr<V4CSnap> V4CEdgeSnap::Copy() const { return std::make_unique<V4CEdgeSnap>(*this); }

V4CEdgeEndpointSnap::V4CEdgeEndpointSnap(std::unique_ptr<V4CSnapGeometry> geometry, bool firstEnd,
                                         e3_NODE* node, const POINT3D& normal)
    : V4CSnap(kEdgeEndpoint, std::move(geometry), node, normal), mFirstEnd(firstEnd)
{
}

// Gives the end of the edge as it was cut by the clip plane. Without a straight edge the result is
// a default point, so callers should use it for linear geometry only.
POINT3D V4CEdgeEndpointSnap::GetSnapPoint() const
{
    if (!IsLinear(mGeometry.get()))
        return POINT3D();
    return mFirstEnd ? mGeometry->mStart : mGeometry->mEnd;
}

std::unique_ptr<V4CSnap> V4CEdgeEndpointSnap::Copy() const
{
    return std::make_unique<V4CEdgeEndpointSnap>(*this);
}

// Has no geometry, so the base class converts only the normal, and both points are converted here.
V4CFreePoint::V4CFreePoint(const POINT3D& point, e3_NODE* node, const POINT3D& normal,
                           const POINT3D& faceCorner)
    : V4CSnap(kFreePoint, nullptr, node, normal), mPoint(WorldMatrix(node).PointTransform(point)),
      mFaceCorner(WorldMatrix(node).PointTransform(faceCorner))
{
}

std::unique_ptr<V4CSnap> V4CFreePoint::Copy() const
{
    return std::make_unique<V4CFreePoint>(*this);
}

V4CEdgeMidpointSnap::V4CEdgeMidpointSnap(std::unique_ptr<V4CSnapGeometry> geometry, e3_NODE* node,
                                         const POINT3D& normal)
    : V4CSnap(kEdgeEndpoint, std::move(geometry), node, normal)
{
}

// The middle of what the clip plane left of the edge, not of the whole edge in the mesh.
POINT3D V4CEdgeMidpointSnap::GetSnapPoint() const
{
    if (!IsLinear(mGeometry.get()))
        return POINT3D();
    return mGeometry->mStart + (mGeometry->mEnd - mGeometry->mStart) * 0.5f;
}

std::unique_ptr<V4CSnap> V4CEdgeMidpointSnap::Copy() const
{
    return std::make_unique<V4CEdgeMidpointSnap>(*this);
}

V4CSilhoutteEdgeSnap::V4CSilhoutteEdgeSnap(std::unique_ptr<V4CSnapGeometry> geometry, e3_NODE* node,
                                           const POINT3D& normal)
    : V4CSnap(kEdge, std::move(geometry), node, normal)
{
}

std::unique_ptr<V4CSnap> V4CSilhoutteEdgeSnap::Copy() const
{
    return std::make_unique<V4CSilhoutteEdgeSnap>(*this);
}

POINT3D GetPlaneNormal(const POINT3D& a, const POINT3D& b,
                       std::initializer_list<const V4CSnap*> picks)
{
    // The length of the cross product is the sine of the angle only for unit vectors, so a and b
    // should be normalized.
    constexpr float STRAIGHT = 1e-5f; // sine
    POINT3D normal = Cross(a, b);
    if (normal.Length() < STRAIGHT) {
        // Parallel directions span no plane, so the mean direction of the picked surfaces serves
        // instead: normals (0, 0, 1) and (0, 1, 0) give (0, 0.71, 0.71).
        normal = {};
        for (const V4CSnap* const pick : picks)
            normal += pick->mNormal;
    }
    return normal.Normalize();
}
