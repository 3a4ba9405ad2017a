// Which snap a hit gets: a circular edge before a straight one, and else a free point.
#include "Tools/V4CSnapFinders.h"

#include "Graph/E3GCObject.h"

namespace
{

using v4csnap::Pick;

struct Found {
    std::unique_ptr<V4CSnap> snap;
    float distance = 1e38f; // of its edge from the point under the cursor
};

Found FindEdge(const Pick& pick)
{
    const V4CSnapObserver& observer = pick.observer;
    std::unique_ptr<V4CSnap> snap;
    int edge = 0;
    if (observer.mSnapArcs3D)
        snap = v4csnap::GetCircularEdgeSnap(pick, edge);
    if (!snap && observer.mSnapEdges3D)
        snap = v4csnap::GetLinearEdgeSnap(pick, edge);
    if (!snap)
        return {};
    return {std::move(snap), pick.DistanceTo(edge)};
}

bool IsSameKind(const V4CSnap& a, const V4CSnap& b)
{
    return a.mGeometry->mKind == b.mGeometry->mKind;
}

// The ray may have hit a triangle beside the one that has the edge: beyond a line in the face, or
// at the same corner. Nearer edges there win over what was found, if they are of the same kind.
void FindNearerBeside(const Pick& pick, Found& best)
{
    constexpr size_t MANY = 64;
    std::vector<int> triangles;
    for (int edge = 1; edge <= 3; ++edge)
        if (pick.IsNear(edge))
            triangles.push_back(v4csnap::FindAdjacentTriangle(pick.mesh, pick.triangle, edge));
    for (int corner = 0; corner < 3; ++corner) {
        const int point = v4csnap::GetFaceVertexIndex(pick.mesh, pick.triangle, corner);
        if (v4csnap::RayPointDistance(pick.ray, v4csnap::GetMeshPoint(pick.mesh, point)) >=
            pick.aperture)
            continue;
        const std::vector<int> around = v4csnap::TrianglesAt(pick.mesh, point);
        if (around.size() <= MANY) // or each of them would look at all others
            triangles.insert(triangles.end(), around.begin(), around.end());
    }

    Pick beside = pick;
    beside.onlyClear = true; // or round surfaces would snap everywhere
    const auto isNearer = [&](float distance) { return distance < 0.999f * best.distance; };
    const auto isPromising = [&](int edge) {
        return isNearer(beside.DistanceTo(edge)) && beside.IsNear(edge) && beside.IsClear(edge);
    };
    for (const int triangle : triangles) {
        beside.triangle = triangle;
        if (triangle < 0 || triangle == pick.triangle ||
            !(isPromising(1) || isPromising(2) || isPromising(3)))
            continue;
        Found found = FindEdge(beside);
        if (isNearer(found.distance) && (!best.snap || IsSameKind(*found.snap, *best.snap)))
            best = std::move(found);
    }
}

} // namespace

std::unique_ptr<V4CSnap> V4CSnap::InferenceTest(const RAY3D* ray, float tolerance,
                                                const e3_HITTESTITEM* hit, e3_NODE* node,
                                                V4CSnapObserver* observer, bool freePointsOnly)
{
    MATRIX3D world, inverse;
    node->GetWorldMatrix(&world, 0);
    inverse.Invert(world);
    RAY3D local{inverse.PointTransform(ray->origin), {}};
    local.direction = inverse.PointTransform(ray->origin + ray->direction) - local.origin;
    const double scale = local.direction.Length();
    local.direction.Normalize();
    const POINT3D point = inverse.PointTransform(hit->point);

    const e3_PTR<e3_MESH> shown(node->object ? node->object->EvaluateMesh(e3_CLONE_SELF, nullptr)
                                             : nullptr);
    auto* const mesh = dynamic_cast<TOBJ3D*>(shown.get());
    const bool isTriangle =
        mesh && hit->kind == e3_HITKIND_MESHTRIANGLE && uint32_t(hit->index) < mesh->tricount;
    if (!isTriangle) // a line, or the box of a part
        return std::make_unique<V4CFreePoint>(point, node, -POINT3D(local.direction), POINT3D());

    if (!freePointsOnly && observer->mSnap3D) {
        const Pick pick{*observer, node, *mesh, world, local, tolerance * scale, point, hit->index};
        Found found = FindEdge(pick);
        FindNearerBeside(pick, found);
        if (found.snap)
            return std::move(found.snap);
    }
    return std::make_unique<V4CFreePoint>(point, node,
                                          v4csnap::GetMeshFaceNormal(*mesh, hit->index),
                                          v4csnap::GetPoint(*mesh, hit->index, 0));
}
