// Which snap a hit gets: a circular edge before a straight one, and else a free point.
#include "Graph/E3GCObject.h"
#include "Scene/E3GCScene.h"
#include "Tools/V4CSnapFinders.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace
{

using v4csnap::Pick;

struct Found {
    std::unique_ptr<V4CSnap> snap;
    float distance = 1e38f; // of its edge from the ray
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
    POINT3D place;
    const float distance = snap ? pick.DistanceTo(edge, &place) : 0;
    if (!snap || observer.IsHidden(pick.world.PointTransform(place)))
        return {};
    return {std::move(snap), distance};
}

bool IsSameKind(const V4CSnap& a, const V4CSnap& b)
{
    return a.mGeometry->mKind == b.mGeometry->mKind;
}

// Other edges of the mesh may be seen nearer to the cursor: beyond a line in the face, or on a
// piece that touches nothing. They win over what was found, if they are of the same kind. Of those
// that are equally near, such as the upper and the lower edge of a wall, the first one is seen.
void FindNearerBeside(const Pick& pick, Found& best)
{
    constexpr size_t MOSTEDGES = 400; // where very many are near, none is far from the cursor
    constexpr int MOSTTRIES = 64;
    struct Edge {
        float distance;
        double depth;
        int triangle, edge;
    };
    const auto isNearer = [&](float distance) { return distance < 0.999f * best.distance; };
    Pick beside = pick;
    beside.onlyClear = true; // or round surfaces would snap everywhere
    std::vector<Edge> edges;
    for (const int triangle : v4csnap::TrianglesNear(pick)) {
        beside.triangle = triangle;
        if (!beside.IsSeen())
            continue;
        for (int edge = 1; edge <= 3; ++edge) {
            POINT3D place;
            const float distance = beside.DistanceTo(edge, &place);
            if (distance < pick.aperture && isNearer(distance))
                edges.push_back({distance, (place - pick.ray.origin).Length(), triangle, edge});
        }
    }
    const size_t count = std::min(edges.size(), MOSTEDGES);
    std::ranges::partial_sort(edges, edges.begin() + count, {}, [&](const Edge& edge) {
        constexpr int STEPS = 64;
        return std::pair(std::ceil(edge.distance / pick.aperture * STEPS), edge.depth);
    });
    edges.resize(count);

    int tries = 0;
    for (const auto& [distance, depth, triangle, edge] : edges) {
        beside.triangle = triangle;
        if (!isNearer(distance) || !beside.IsClear(edge))
            continue;
        if (++tries > MOSTTRIES)
            return;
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
        const e3_VIEWPORT* const view = node->scene ? node->scene->activeViewport : nullptr;
        const bool isFromEye = view && view->lens && !view->lens->IsOrtho();
        const double depth = isFromEye ? Dot(point - local.origin, local.direction) : 0;
        const Pick pick{*observer,         node,  *mesh,      world, local,
                        tolerance * scale, point, hit->index, depth};
        Found found = FindEdge(pick);
        FindNearerBeside(pick, found);
        if (found.snap)
            return std::move(found.snap);
    }
    return std::make_unique<V4CFreePoint>(point, node,
                                          v4csnap::GetMeshFaceNormal(*mesh, hit->index),
                                          v4csnap::GetPoint(*mesh, hit->index, 0));
}
