// The edges of a mesh, and which of them are outlines: sharp ones, borders, and those between what
// faces the viewer and what is turned away.

#include "Foundation/E3GCWorkers.h"
#include "Math/E3GCMatrix3d.h"
#include "Mesh/E3GCCornerTable.h"
#include "Mesh/E3GCMesh.h"
#include "Mesh/E3GCVertexColor.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace
{

uint8_t CornerAt(const uint32_t* points, uint32_t point)
{
    return points[0] == point ? 0 : points[1] == point ? 1 : 2;
}

// Finds the edges whose lower point is the one at hand. They come in the order in which the
// triangles name them.
class EDGEFINDER
{
public:
    EDGEFINDER(const TOBJ3D& mesh, const e3_CORNERTABLE& table, bool silhouette)
        : mesh(mesh), table(table), silhouette(silhouette), latest(mesh.pointcount)
    {
    }

    void AddPoint(uint32_t point, std::vector<REdge>& edges)
    {
        first = edges.size();
        for (const uint32_t corner : table.At(point)) {
            // The sides that begin and end here, in their order within the triangle.
            const uint32_t triangle = corner / 3, c = corner % 3, before = c ? c - 1 : 2;
            for (const uint32_t side : {std::min(c, before), std::max(c, before)}) {
                const uint32_t* const ends = &table.points[3 * triangle];
                const uint32_t other = ends[side == c ? (c + 1) % 3 : before];
                const bool isFiledHere = other > point || (other == point && side == c);
                if (isFiledHere && (silhouette || mesh.tris[triangle].flags >> side & 1))
                    AddSide(triangle, point, other, edges);
            }
        }
    }

private:
    void AddSide(uint32_t triangle, uint32_t point, uint32_t other, std::vector<REdge>& edges)
    {
        const uint32_t* const ends = &table.points[3 * triangle];
        const uint32_t place = latest[other];
        if (place >= first && place < edges.size() && HigherPoint(edges[place]) == other) {
            REdge& edge = edges[place];
            if (edge.tri1 != triangle && edge.tri2 == REdge::NoTriangle)
                edge.tri2 = triangle;
            // Silhouettes need all triangles of an edge, others only two.
            if (edge.tri1 == triangle || edge.tri2 == triangle || !silhouette)
                return;
        }
        latest[other] = uint32_t(edges.size());
        edges.push_back(
            {triangle, REdge::NoTriangle, CornerAt(ends, point), CornerAt(ends, other), 0});
    }

    uint32_t HigherPoint(const REdge& edge) const
    {
        return table.points[3 * edge.tri1 + edge.corner2];
    }

    const TOBJ3D& mesh;
    const e3_CORNERTABLE& table;
    const bool silhouette;
    // For each point, the last edge found that leads there. It counts only if it is one of the
    // point at hand, so nobody has to clear it.
    std::vector<uint32_t> latest;
    size_t first = 0; // edge of the point at hand
};

} // namespace

bool TOBJ3D::BuildEdgeList(bool silhouette)
{
    meshopts &= ~e3_MESHOPT_ALLEDGES;
    if (silhouette)
        meshopts |= e3_MESHOPT_ALLEDGES;
    edges.reset();
    edgecount = 0;
    if (!pointcount || !tricount)
        return false;

    const e3_CORNERTABLE table(*this);
    std::vector<std::vector<REdge>> parts((size_t(pointcount) + E3_PIECE - 1) / E3_PIECE);
    e3Parallel(parts.size(), parts.size() / e3WorkerCount() + 1, [&](uint32_t begin, uint32_t end) {
        EDGEFINDER finder(*this, table, silhouette);
        for (uint32_t part = begin; part < end; ++part) {
            parts[part].reserve(4 * E3_PIECE);
            const uint32_t first = part * E3_PIECE;
            for (uint32_t i = 0; i < E3_PIECE && first + i < pointcount; ++i)
                finder.AddPoint(first + i, parts[part]);
        }
    });
    std::vector<size_t> starts{0};
    for (const std::vector<REdge>& part : parts)
        starts.push_back(starts.back() + part.size());
    auto found = MakeRArray<REdge>(starts.back());
    e3Parallel(parts.size(), 1, [&](uint32_t part, uint32_t) {
        std::copy(parts[part].begin(), parts[part].end(), found.get() + starts[part]);
    });
    edges = std::move(found);
    edgecount = uint32_t(starts.back());
    return edgecount > 0;
}

void BuildTriVisibilityInfo(e3_VIEWPORT* viewport, e3_MESH* mesh, const MATRIX3D* world,
                            uint32_t request)
{
    constexpr float EDGEON = 0.001f;
    e3_VIEWDIRECTION view(viewport->lens);
    const bool isObjectSpace = request & e3_CACHE_DRIVERLIGHTS;
    if (isObjectSpace && world)
        view.ToObject(*world);
    e3Parallel(mesh->tricount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t triangle = begin; triangle < end; ++triangle) {
            POINT3D middle = mesh->GetTriMiddle(triangle, mesh->points);
            if (world && !isObjectSpace)
                middle = world->PointTransform(middle);
            const float cosine = Dot(view.From(middle), mesh->trinormals[triangle]);
            uint8_t& flags = mesh->tris[triangle].flags;
            flags &= RTRI_EDGES;
            flags |= cosine > 0 ? RTRI_FACING : 0;
            flags |= std::fabs(cosine) < EDGEON ? RTRI_EDGEON : 0;
        }
    });
}

bool TOBJ3D::CalcEdgeFlags(e3_VIEWPORT* viewport, uint32_t request, const MATRIX3D* world)
{
    constexpr float CREASEANGLE = 45; // degrees, without a scene
    if (!viewport || !trinormals || !edgecount)
        return false;
    const uint32_t wanted = request & ~cacheflags;
    if (wanted & e3_CACHE_SILHOUETTE)
        BuildTriVisibilityInfo(viewport, this, world, request);
    const float angle = scene ? scene->render->outlineAngle : CREASEANGLE;
    const auto crease = float(std::cos(angle * std::numbers::pi / 180));
    const auto isSilhouette = [&](const REdge& edge) {
        const uint8_t a = tris[edge.tri1].flags, b = tris[edge.tri2].flags;
        return (a | b) & RTRI_EDGEON || (a ^ b) & RTRI_FACING;
    };
    e3Parallel(edgecount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i) {
            REdge& edge = edges[i];
            const bool isBorder = edge.tri2 == REdge::NoTriangle;
            const auto mark = [&](uint8_t flag, bool on) {
                edge.flags = on ? edge.flags | flag : edge.flags & ~flag;
            };
            if (wanted & e3_CACHE_CREASES)
                mark(REDGE_CREASE,
                     isBorder || Dot(trinormals[edge.tri1], trinormals[edge.tri2]) <= crease);
            if (wanted & e3_CACHE_SILHOUETTE)
                mark(REDGE_SILHOUETTE, isBorder || isSilhouette(edge));
        }
    });
    return true;
}
