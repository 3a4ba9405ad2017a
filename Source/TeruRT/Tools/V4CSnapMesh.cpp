// What the finders ask of a mesh.
#include "Graph/E3GCMaterial.h"
#include "Math/E3GCBoxTree.h"
#include "Scene/E3GCCutPlane.h"
#include "Scene/E3GCScene.h"
#include "Tools/V4CMeasureGeometry.h"
#include "Tools/V4CSnapFinders.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace v4csnap
{

namespace
{

bool Contains(const BOX3D& box, const POINT3D& p)
{
    return box.min.x <= p.x && p.x <= box.max.x && box.min.y <= p.y && p.y <= box.max.y &&
           box.min.z <= p.z && p.z <= box.max.z;
}

} // namespace

float Pick::DistanceTo(int edge, POINT3D* place) const
{
    int from, to;
    GetVertices(mesh, triangle, edge, from, to);
    return measure::seen_distance(ray, depth, GetMeshPoint(mesh, from), GetMeshPoint(mesh, to),
                                  place);
}

float Pick::DistanceTo(const POINT3D& place) const
{
    const double scale = depth > 0 ? Dot(place - ray.origin, ray.direction) / depth : 1;
    return scale > 0 ? float(RayPointDistance(ray, place) / scale) : INFINITY;
}

bool Pick::IsClear(int edge) const
{
    int from, to;
    GetVertices(mesh, triangle, edge, from, to);
    return FindAdjacentTriangle(mesh, triangle, edge) < 0 ||
           observer.GetAnalysis(mesh).is_featured_edge(from, to);
}

bool Pick::IsSeen() const
{
    const e3_MATERIAL* const material = mesh.GetFaceMaterial(mesh.tris[triangle].face);
    if (!material || !material->IsOneSided() ||
        Dot(GetMeshFaceNormal(mesh, triangle), POINT3D(ray.direction)) > 0)
        return true;
    const TSCENE3D* const scene = node->scene; // one may look into what its section has opened
    const RAY3D seen{world.PointTransform(ray.origin),
                     world.VectorTransform(POINT3D(ray.direction))};
    return scene && (scene->showsAllBacks ||
                     (scene->clipPlaneNode && CUTPLANE(*scene).IsBefore(seen, depth == 0)));
}

int GetFaceVertexIndex(const e3_MESH& mesh, int triangle, int corner)
{
    return uint32_t(triangle) < mesh.tricount ? int(mesh.GetTriPoint(triangle, corner)) : 0;
}

void GetVertices(const e3_MESH& mesh, int triangle, int edge, int& from, int& to)
{
    from = GetFaceVertexIndex(mesh, triangle, edge - 1);
    to = GetFaceVertexIndex(mesh, triangle, edge % 3);
}

POINT3D GetMeshPoint(const e3_MESH& mesh, int point)
{
    if (!mesh.pointcount)
        return POINT3D();
    return mesh.points[uint32_t(point) < mesh.pointcount ? point : 0];
}

POINT3D GetPoint(const e3_MESH& mesh, int triangle, int corner)
{
    return GetMeshPoint(mesh, GetFaceVertexIndex(mesh, triangle, corner));
}

POINT3D GetNormal(const e3_MESH& mesh, int triangle, int corner)
{
    if (mesh.rverts && uint32_t(triangle) < mesh.tricount)
        return *mesh.rverts[mesh.tris[triangle].rv[corner]].normal;
    const uint32_t point = GetFaceVertexIndex(mesh, triangle, corner);
    return point < mesh.normalcount ? mesh.normalpoints[point] : -GetMeshFaceNormal(mesh, triangle);
}

POINT3D GetMeshFaceNormal(const e3_MESH& mesh, int triangle)
{
    const POINT3D middle = GetPoint(mesh, triangle, 1);
    return Cross(GetPoint(mesh, triangle, 0) - middle, GetPoint(mesh, triangle, 2) - middle)
        .Normalize();
}

std::vector<int> TrianglesAt(TOBJ3D& mesh, std::initializer_list<int> points)
{
    std::vector<int> found;
    const auto visit = [&](uint32_t triangle) {
        const uint32_t corners[] = {mesh.GetTriPoint(triangle, 0), mesh.GetTriPoint(triangle, 1),
                                    mesh.GetTriPoint(triangle, 2)};
        if (std::ranges::all_of(points, [&](uint32_t point) {
                return std::ranges::find(corners, point) != std::end(corners);
            }))
            found.push_back(int(triangle));
    };
    const auto test = [&](const BOX3D& box) {
        const bool hasAll = std::ranges::all_of(
            points, [&](int point) { return Contains(box, GetMeshPoint(mesh, point)); });
        return hasAll ? 0 : BOXTREE::OUT;
    };
    if (const BOXTREE* const tree = mesh.GetTriangleTree())
        tree->Search(test, visit);
    else
        for (uint32_t triangle = 0; triangle < mesh.tricount; ++triangle)
            visit(triangle);
    std::ranges::sort(found);
    return found;
}

std::vector<int> TrianglesNear(const Pick& pick)
{
    constexpr size_t MOST = 4000;
    std::vector<int> found;
    const BOXTREE* const tree = pick.mesh.GetTriangleTree();
    if (!tree) {
        found.resize(pick.mesh.tricount);
        std::iota(found.begin(), found.end(), 0);
        return found;
    }
    tree->Search(
        [&](const BOX3D& box) {
            const POINT3D middle = (box.min + box.max) * 0.5f;
            const double off = RayPointDistance(pick.ray, middle);
            const double radius = (box.max - box.min).Length() * 0.5;
            const double farthest = Dot(middle - pick.ray.origin, pick.ray.direction) + radius;
            const double within = pick.aperture * (pick.depth > 0 ? farthest / pick.depth : 1);
            return found.size() < MOST && within > 0 && off < within + radius ? off : BOXTREE::OUT;
        },
        [&](uint32_t triangle) { found.push_back(int(triangle)); });
    return found;
}

int FindAdjacentTriangle(TOBJ3D& mesh, int triangle, int edge, int* neighbourEdge)
{
    int from, to;
    GetVertices(mesh, triangle, edge, from, to);
    for (const int other : TrianglesAt(mesh, {from, to}))
        for (int otherEdge = 1; otherEdge <= 3 && other != triangle; ++otherEdge) {
            int a, b;
            GetVertices(mesh, other, otherEdge, a, b);
            if ((a != from || b != to) && (a != to || b != from))
                continue;
            if (neighbourEdge)
                *neighbourEdge = otherEdge;
            return other;
        }
    return -1;
}

float RayPointDistance(const RAY3D& ray, const POINT3D& point)
{
    const POINT3D origin(ray.origin);
    return (point - measure::perpendicular_point_projection(origin, POINT3D(ray.direction), point))
        .Length();
}

} // namespace v4csnap
