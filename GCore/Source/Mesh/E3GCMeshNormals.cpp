// The normals of triangles and of vertices.

#include "Foundation/E3GCWorkers.h"
#include "Math/E3GCMatrix3d.h"
#include "Mesh/E3GCCornerTable.h"
#include "Mesh/E3GCMesh.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace
{

constexpr uint32_t NONE = 0xFFFFFFFF;

template<class Point> bool UnitNormal(const _point3d& n, Point* normal)
{
    const double length = std::sqrt(Dot(n, n));
    *normal = length == 0 ? Point(0, 0, 1) : Point(n / length);
    return length != 0;
}

// Corners in line make triangles without a width, whose own normals are chance: they take that of
// the whole face, or flat faces have dark smears.
void SetNormalsOfFace(TOBJ3D& mesh, const POINT3D* points, uint32_t first, uint32_t end)
{
    const auto measure = [&](uint32_t triangle) {
        constexpr double NARROW = 1e-3; // height by length
        const POINT3D& a = points[mesh.GetTriPoint(triangle, 0)];
        const _point3d ab = points[mesh.GetTriPoint(triangle, 1)] - a,
                       ac = points[mesh.GetTriPoint(triangle, 2)] - a, across = Cross(ab, ac);
        const double least = NARROW * std::max(Dot(ab, ab), Dot(ac, ac));
        return std::pair(across, Dot(across, across) <= least * least);
    };
    _point3d whole;
    bool hasNarrow = false;
    for (uint32_t triangle = first; triangle < end; ++triangle) {
        const auto [across, isNarrow] = measure(triangle);
        UnitNormal(across, &mesh.trinormals[triangle]);
        whole += across;
        hasNarrow |= isNarrow;
    }
    if (!hasNarrow || !(whole.Length() > 0))
        return;
    const POINT3D normal(whole.Normalize());
    for (uint32_t triangle = first; triangle < end; ++triangle)
        if (measure(triangle).second)
            mesh.trinormals[triangle] = normal;
}

// The triangles of a face follow each other. Most faces have one.
void SetTriangleNormals(TOBJ3D& mesh, const POINT3D* points)
{
    const auto beginsFace = [&mesh](uint32_t triangle) {
        return triangle == 0 || mesh.tris[triangle].face != mesh.tris[triangle - 1].face;
    };
    e3Parallel(mesh.tricount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t first = begin, next; first < end; first = next) {
            next = first + 1;
            if (!beginsFace(first)) // it belongs to the piece before
                continue;
            while (next < mesh.tricount && !beginsFace(next))
                ++next;
            if (next - first > 1)
                SetNormalsOfFace(mesh, points, first, next);
            else
                CalcFaceNormal(&points[mesh.GetTriPoint(first, 0)],
                               &points[mesh.GetTriPoint(first, 1)],
                               &points[mesh.GetTriPoint(first, 2)], &mesh.trinormals[first]);
        }
    });
}

e3_LARGEARRAY<uint32_t> FindNormalsOfCorners(const TOBJ3D& mesh)
{
    e3_LARGEARRAY<uint32_t> normals(3 * size_t(mesh.tricount));
    e3Parallel(mesh.tricount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t triangle = begin; triangle < end; ++triangle)
            for (int corner = 0; corner < 3; ++corner)
                normals[3 * triangle + corner] = uint32_t(
                    mesh.rverts[mesh.tris[triangle].rv[corner]].normal - mesh.vnormals.get());
    });
    return normals;
}

// Each vertex normal becomes the sum of its triangles' normals, in the order of the triangles.
void SumNormals(TOBJ3D& mesh)
{
    if (e3WorkerCount() == 1) {
        for (uint32_t triangle = 0; triangle < mesh.tricount; ++triangle)
            for (const uint32_t vertex : mesh.tris[triangle].rv)
                *mesh.rverts[vertex].normal += mesh.trinormals[triangle];
        return;
    }
    if (mesh.meshopts & e3_MESHOPT_MOVING) {
        if (!mesh.normalcorners)
            mesh.normalcorners =
                std::make_shared<e3_CORNERTABLE>(FindNormalsOfCorners(mesh), mesh.vncount);
        e3Parallel(mesh.vncount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
            for (uint32_t normal = begin; normal < end; ++normal)
                for (const uint32_t corner : mesh.normalcorners->At(normal))
                    mesh.vnormals[normal] += mesh.trinormals[corner / 3];
        });
        return;
    }
    const e3_LARGEARRAY<uint32_t> normals = FindNormalsOfCorners(mesh);
    const e3_GATHERING byNormal(normals.data(), uint32_t(normals.size()), mesh.vncount);
    byNormal.Run([&](uint32_t corner, uint32_t normal) {
        mesh.vnormals[normal] += mesh.trinormals[corner / 3];
    });
}

} // namespace

bool CalcFaceNormal(const POINT3D* a, const POINT3D* b, const POINT3D* c, POINT3D* normal)
{
    return UnitNormal(Cross(_point3d(*b - *a), _point3d(*c - *a)), normal);
}

bool CalcFaceNormal(const _point3d* a, const _point3d* b, const _point3d* c, _point3d* normal)
{
    return UnitNormal(Cross(*b - *a, *c - *a), normal);
}

POINT3D TOBJ3D::CalcTriangleNormal(uint32_t triangle, const MATRIX3D* matrix)
{
    POINT3D normal;
    CalcFaceNormal(&points[GetTriPoint(triangle, 0)], &points[GetTriPoint(triangle, 1)],
                   &points[GetTriPoint(triangle, 2)], &normal);
    return matrix ? matrix->GetNormalMatrix().VectorTransform(normal).Normalize() : normal;
}

void TOBJ3D::CalcNormals(uint32_t mode, POINT3D* working, const MATRIX3D* matrix)
{
    if (!pointcount)
        return;
    if (mode & 1) {
        SetTriangleNormals(*this, working);
        cacheflags |= e3_CACHE_TRIANGLENORMALS;
    }
    if (mode & 2 && vnormals) {
        e3Zero(vnormals.get(), vncount * sizeof(POINT3D));
        const bool areStale =
            (meshopts & (e3_MESHOPT_MOVING | e3_MESHOPT_TURNSNORMALS)) == e3_MESHOPT_MOVING;
        if (areStale || !(renderstate & e3_MESHSTATE_STOREDNORMALS))
            SumNormals(*this);
        const MATRIX3D turn = mode & 4 && matrix ? matrix->GetNormalMatrix() : MATRIX3D();
        e3Parallel(vncount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
            for (uint32_t group = begin; group < end; ++group) {
                if (const uint32_t stored = vnlookup && !areStale ? vnlookup[group] : NONE;
                    stored != NONE)
                    vnormals[group] = turn.VectorTransform(normalpoints[stored]);
                vnormals[group].Normalize();
            }
        });
        cacheflags |= e3_CACHE_VERTEXNORMALS;
    }
}
