// Which snap a hit gets: a circular edge before a straight one, and else a free point.
#include "Tools/V4CSnapFinders.h"

#include "Graph/E3GCObject.h"

namespace
{

using v4csnap::Pick;

std::unique_ptr<V4CSnap> FindEdge(const Pick& pick)
{
    const V4CSnapObserver& observer = pick.observer;
    std::unique_ptr<V4CSnap> found;
    if (observer.mSnapArcs3D)
        found = v4csnap::GetCircularEdgeSnap(pick);
    if (!found && observer.mSnapEdges3D)
        found = v4csnap::GetLinearEdgeSnap(pick);
    return found;
}

// The ray may have hit a triangle beside the one that has the edge: beyond a line in the face, or
// at the same corner.
std::unique_ptr<V4CSnap> FindEdgeBeside(const Pick& pick)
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
    for (const int triangle : triangles) {
        beside.triangle = triangle;
        if (triangle < 0 || triangle == pick.triangle)
            continue;
        if (std::unique_ptr<V4CSnap> found = FindEdge(beside))
            return found;
    }
    return nullptr;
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
        std::unique_ptr<V4CSnap> found = FindEdge(pick);
        if (!found)
            found = FindEdgeBeside(pick);
        if (found)
            return found;
    }
    return std::make_unique<V4CFreePoint>(point, node,
                                          v4csnap::GetMeshFaceNormal(*mesh, hit->index),
                                          v4csnap::GetPoint(*mesh, hit->index, 0));
}
