// The straight edge under the cursor, however many pieces it was cut into, or one of its ends.
#include "Scene/E3GCScene.h"
#include "Tools/V4CMeasureGeometry.h"
#include "Tools/V4CSnapFinders.h"

#include <cmath>

namespace v4csnap
{

namespace
{

// Whether two triangles lie in one plane, within 2.6 degrees.
bool AreFlat(const e3_MESH& mesh, int triangle, int other)
{
    const float cosine = Dot(GetMeshFaceNormal(mesh, triangle), GetMeshFaceNormal(mesh, other));
    return std::abs(std::abs(cosine) - 1.0) < 0.001;
}

// Not only a line between two triangles of one plane.
bool IsEdge(const TOBJ3D& mesh, int triangle, int neighbour)
{
    return neighbour < 0 || !AreFlat(mesh, triangle, neighbour);
}

// Of the triangle's edges near the ray, the one nearest to the hit point; 0: none.
int ChooseEdge(const Pick& pick)
{
    int found = 0;
    float nearest = 0;
    for (int edge = 1; edge <= 3; ++edge) {
        const float distance = pick.DistanceTo(edge);
        if ((!found || distance < nearest) && pick.IsNear(edge) &&
            (!pick.onlyClear || pick.IsClear(edge))) {
            found = edge;
            nearest = distance;
        }
    }
    return found;
}

// Of the two faces at an edge, the one that is turned more to the viewer.
POINT3D ChooseNormal(const Pick& pick, int neighbour)
{
    const POINT3D normal = GetMeshFaceNormal(pick.mesh, pick.triangle);
    if (neighbour < 0)
        return normal;
    const POINT3D other = GetMeshFaceNormal(pick.mesh, neighbour);
    const POINT3D view =
        measure::get_view_direction(pick.node->scene, pick.world.PointTransform(pick.point));
    const auto facing = [&](const POINT3D& of) {
        return std::abs(Dot(view, pick.world.VectorTransform(of).Normalize()));
    };
    return facing(other) > facing(normal) ? other : normal;
}

// The end of the straight run of edges that comes from one point through another. The budget bounds
// a run that never ends.
int FindEnd(TOBJ3D& mesh, int vertex, int from, uint32_t& budget)
{
    for (int previous = -1; budget; --budget) {
        const int next = FindColinearEdge(mesh, previous, vertex, from);
        if (next < 0)
            break;
        previous = std::exchange(vertex, next);
    }
    return vertex;
}

} // namespace

int FindColinearEdge(TOBJ3D& mesh, int exclude, int vertex, int from)
{
    constexpr double STRAIGHT = 4e-5; // half a degree: where a fine curve begins, it bends more
    const POINT3D at = GetMeshPoint(mesh, vertex);
    const POINT3D back = (GetMeshPoint(mesh, from) - at).Normalize();
    for (const int triangle : TrianglesAt(mesh, {vertex})) {
        int corner = 0;
        while (GetFaceVertexIndex(mesh, triangle, corner) != vertex)
            ++corner;
        for (int other = 0; other < 3; ++other) {
            const int next = GetFaceVertexIndex(mesh, triangle, other);
            if (next == vertex || next == from || next == exclude)
                continue;
            const POINT3D ahead = (GetMeshPoint(mesh, next) - at).Normalize();
            const int edge = 1 + (other == (corner + 1) % 3 ? corner : other);
            if (std::abs(Dot(back, ahead) + 1.0) < STRAIGHT &&
                IsEdge(mesh, triangle, FindAdjacentTriangle(mesh, triangle, edge)))
                return next;
        }
    }
    return -1;
}

std::unique_ptr<V4CSnap> GetLinearEdgeSnap(const Pick& pick, int& edge)
{
    edge = ChooseEdge(pick);
    if (!edge)
        return nullptr;
    const int neighbour = FindAdjacentTriangle(pick.mesh, pick.triangle, edge);
    if (!IsEdge(pick.mesh, pick.triangle, neighbour))
        return nullptr;
    const POINT3D normal = ChooseNormal(pick, neighbour);

    int from, to;
    GetVertices(pick.mesh, pick.triangle, edge, from, to);
    uint32_t budget = pick.mesh.pointcount;
    const POINT3D start = GetMeshPoint(pick.mesh, FindEnd(pick.mesh, from, to, budget));
    const POINT3D end = GetMeshPoint(pick.mesh, FindEnd(pick.mesh, to, from, budget));
    auto line = std::make_unique<V4CSnapGeometry>();
    line->mStart = start;
    line->mEnd = end;

    const bool isAtStart = pick.DistanceTo(start) <= pick.DistanceTo(end);
    if (pick.observer.mSnapPoints3D && pick.DistanceTo(isAtStart ? start : end) < pick.aperture)
        return std::make_unique<V4CEdgeEndpointSnap>(std::move(line), isAtStart, pick.node, normal);
    POINT3D nearest = start;
    measure::seen_distance(pick.ray, pick.depth, start, end, &nearest);
    return std::make_unique<V4CEdgeSnap>(std::move(line), pick.node, nearest, normal);
}

} // namespace v4csnap
