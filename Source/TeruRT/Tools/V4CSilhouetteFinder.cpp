// The outline of a surface as the pick ray sees it. On a smooth one it crosses triangles, where the
// normals turn away from the eye; on a sharp fold it follows their edges.
#include "Graph/E3GCNode.h"
#include "Scene/E3GCScene.h"
#include "Tools/V4CMeasureGeometry.h"
#include "Tools/V4CSnapFinders.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <set>

namespace v4csnap
{

namespace
{

// Bounds the time spent on a large mesh; a longer outline is cut off there.
constexpr int LONGEST_WALK = 512; // triangles or edges, to each side

using Points = std::vector<POINT3D>;

float Facing(const Pick& pick, const POINT3D& normal) // below 0: to the eye
{
    return Dot(normal, POINT3D(pick.ray.direction));
}

// The outline enters and leaves a triangle through two edges, or not at all.
bool CrossesEdge(const Pick& pick, int triangle, int edge)
{
    // Edges count from 1 and corners from 0: edge 3 runs from corner 2 to corner 0, hence the
    // remainder.
    return (Facing(pick, GetNormal(pick.mesh, triangle, edge - 1)) < 0) !=
           (Facing(pick, GetNormal(pick.mesh, triangle, edge % 3)) < 0);
}

// Where the normal between two corners is square to the ray.
POINT3D GetSilhouettePoint(const Pick& pick, int triangle, int edge)
{
    const float from = Facing(pick, GetNormal(pick.mesh, triangle, edge - 1));
    const float to = Facing(pick, GetNormal(pick.mesh, triangle, edge % 3));
    const POINT3D start = GetPoint(pick.mesh, triangle, edge - 1);
    // Facings of -0.2 and 0.6 give -0.2 / -0.8, a quarter of the way. Call this just for edges
    // that CrossesEdge accepts: one facing is then below 0 and the other isn't, so the divisor
    // can't be 0.
    return start + (GetPoint(pick.mesh, triangle, edge % 3) - start) * (from / (from - to));
}

// From the triangle that was hit, out through one of its edges.
Points WalkAcross(const Pick& pick, int edge, std::set<int>& visited)
{
    Points points{GetSilhouettePoint(pick, pick.triangle, edge)};
    int triangle = pick.triangle;
    for (int step = 0; step < LONGEST_WALK; ++step) {
        int entry;
        triangle = FindAdjacentTriangle(pick.mesh, triangle, edge, &entry);
        // Ends at a border of the mesh, or at a triangle already walked through, which is how a
        // closed outline stops.
        if (triangle < 0 || !visited.insert(triangle).second)
            break;
        edge = 1;
        // Looks for the way out, which is the crossed edge other than the one just entered by.
        // There may be none when the two triangles have different normals at their common edge.
        while (edge <= 3 && (edge == entry || !CrossesEdge(pick, triangle, edge)))
            ++edge;
        if (edge > 3)
            break;
        points.push_back(GetSilhouettePoint(pick, triangle, edge));
    }
    return points;
}

Points FindCrossingSilhouettePoints(const Pick& pick)
{
    // Shared by both branches: if the first goes all the way round, the second stops after its
    // starting point instead of collecting the outline twice.
    std::set<int> visited{pick.triangle};
    Points points;
    for (int edge = 1; edge <= 3; ++edge) {
        if (!CrossesEdge(pick, pick.triangle, edge))
            continue;
        const Points branch = WalkAcross(pick, edge, visited);
        // Each branch runs outwards from the hit triangle. Turning the first around before the
        // second is added gives one line from end to end; on the first pass there is nothing to
        // reverse yet.
        std::ranges::reverse(points);
        points.insert(points.end(), branch.begin(), branch.end());
    }
    return points;
}

// A fold of more than 150 degrees that parts what is seen from what isn't.
bool IsSilhouetteEdge(const Pick& pick, int triangle, int edge)
{
    const int other = FindAdjacentTriangle(pick.mesh, triangle, edge);
    if (other < 0)
        return false;
    const POINT3D a = GetMeshFaceNormal(pick.mesh, triangle);
    const POINT3D b = GetMeshFaceNormal(pick.mesh, other);
    // The cosine of 150 degrees is -0.866. The facings must also differ in sign, so a fold with
    // both sides towards the eye, or both away, doesn't count.
    return Dot(a, b) <= -0.866 && (Facing(pick, a) < 0) != (Facing(pick, b) < 0);
}

Points FindSilhouetteEdgePoints(const Pick& pick, int edge)
{
    int from, to;
    GetVertices(pick.mesh, pick.triangle, edge, from, to);
    std::set<int> visited{from, to};
    // Finds a point not yet on the chain that a silhouette edge joins to this one, or gives -1. It
    // sees visited by reference, so points added during the walk are excluded at once.
    const auto next = [&](int point) {
        for (const int triangle : TrianglesAt(pick.mesh, {point}))
            for (int side = 1; side <= 3; ++side) {
                int a, b;
                GetVertices(pick.mesh, triangle, side, a, b);
                const int across = a == point ? b : a;
                if ((a == point || b == point) && !visited.contains(across) &&
                    IsSilhouetteEdge(pick, triangle, side))
                    return across;
            }
        return -1;
    };
    std::vector<int> chain{from, to};
    // The chain grows at its back. Reversing it after each round lets the second one extend the
    // other end, and the second reversal restores the order.
    for (int end = 0; end < 2; ++end) {
        for (int step = 0; step < LONGEST_WALK; ++step) {
            const int point = next(chain.back());
            if (point < 0)
                break;
            visited.insert(point);
            chain.push_back(point);
        }
        std::ranges::reverse(chain);
    }
    Points points;
    for (const int point : chain)
        points.push_back(GetMeshPoint(pick.mesh, point));
    return points;
}

// The last but one isn't looked at, and up to four are always taken for a line.
bool IsLinear(const Points& points)
{
    if (points.size() <= 4)
        return true;
    double sum = 0;
    for (size_t i = 1; i + 2 < points.size(); ++i) {
        POINT3D foot;
        float distance;
        measure::point_line_distance(points[i], points.front(), points.back(), foot, distance,
                                     true);
        sum += distance;
    }
    // Compares the mean distance from the line between the ends with 5% of its length. Six points
    // whose ends are 10 apart have three distances; 0.3, 0.4 and 0.5 average 0.4, which is within
    // 0.5.
    return sum / double(points.size() - 3) <= (points.back() - points.front()).Length() * 0.05f;
}

std::unique_ptr<V4CSnapGeometry> MakeSnapGeometry(const Points& points)
{
    if (points.size() < 2)
        return nullptr;
    // An arc is tried first, as a flat one could also pass for a line. If that fails, a new object
    // is made for the line, so nothing of the attempt is left in it.
    auto geometry = std::make_unique<V4CSnapGeometry>();
    geometry->mKind = V4CSnapGeometry::kCircularArc;
    geometry->mPolyline = points;
    if (InterpolateCircularPolyline(*geometry, nullptr))
        return geometry;
    if (!IsLinear(points))
        return nullptr;
    geometry = std::make_unique<V4CSnapGeometry>();
    geometry->mStart = points.front();
    geometry->mEnd = points.back();
    return geometry;
}

POINT3D NearestToRay(const Pick& pick, const Points& points)
{
    // Needs at least one point; MakeSnapGeometry has refused shorter lists before this is called.
    // The first point is the fallback when no segment comes nearer.
    POINT3D nearest = points.front();
    float least = RayPointDistance(pick.ray, nearest);
    for (size_t i = 1; i < points.size(); ++i) {
        float distance;
        POINT3D point;
        if (measure::ray_line_distance(&pick.ray, points[i - 1], points[i], distance, &point) &&
            distance < least) {
            least = distance;
            nearest = point;
        }
    }
    return nearest;
}

} // namespace

std::unique_ptr<V4CSnap> GetSilhouetteSnap(const Pick& pick)
{
    const TSCENE3D* const scene = pick.node->scene;
    // Facing uses the direction of the one pick ray for the whole surface, which holds only where
    // all view rays are parallel.
    if (!scene || !scene->activeViewport || !scene->activeViewport->lens->IsOrtho())
        return nullptr;
    Points points = FindCrossingSilhouettePoints(pick);
    // Folds are tried only if no triangle crossing was found, and the first edge near the pick
    // that gives points ends the search.
    for (int edge = 1; edge <= 3 && points.empty(); ++edge)
        if (pick.IsNear(edge) && IsSilhouetteEdge(pick, pick.triangle, edge))
            points = FindSilhouetteEdgePoints(pick, edge);
    std::unique_ptr<V4CSnapGeometry> geometry = MakeSnapGeometry(points);
    if (!geometry)
        return nullptr;
    // Points and normal are still in the coordinates of the mesh; the snap's constructor moves
    // them to the world.
    return std::make_unique<V4CEdgeSnap>(std::move(geometry), pick.node, NearestToRay(pick, points),
                                         GetMeshFaceNormal(pick.mesh, pick.triangle));
}

} // namespace v4csnap
