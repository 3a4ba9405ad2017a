// Smoothing and edge lists in their straightforward form: every corner is compared with every
// other one at its point, every edge with all earlier ones. The mesh must give the same.
#pragma once

#include "GCore.h"

#include <algorithm>
#include <array>
#include <vector>

namespace plain
{

// Stands for no stored normal, no link, no vertex yet or no second triangle.
constexpr uint32_t NONE = 0xFFFFFFFF;

// Compared member by member, so the order of vertices and normals and the exact values of the
// floats must agree, too.
struct VERTICES {
    std::vector<std::array<uint32_t, 3>> triangles;      // the render vertices of the corners
    std::vector<std::pair<uint32_t, uint32_t>> vertices; // point and vertex normal
    std::vector<POINT3D> normals;

    bool operator==(const VERTICES&) const = default;
};

// The link is an index into the corners of the same point. A corner without one leads its group.
struct CORNER {
    uint32_t triangle, corner, stored;
    uint32_t link = NONE; // another corner of the point
    uint32_t vertex = NONE;
};

// Corners of one face are smooth in every mode. Groups need a common bit: 6 and 3 share the 2.
// Stored normals are compared only if both corners have one, else the angle between the triangles
// decides.
inline bool IsSmooth(const TOBJ3D& mesh, const CORNER& a, const CORNER& b, int mode, float cosine)
{
    const uint32_t faceA = mesh.tris[a.triangle].face, faceB = mesh.tris[b.triangle].face;
    if (faceA == faceB || mode == TOBJ3D::SMOOTH_ALL)
        return true;
    if (mode == TOBJ3D::SMOOTH_GROUPS)
        return mesh.smoothgroups[faceA] & mesh.smoothgroups[faceB];
    if (mode == TOBJ3D::SMOOTH_NORMALS && a.stored != NONE && b.stored != NONE)
        return mesh.normalpoints[a.stored] == mesh.normalpoints[b.stored];
    return Dot(mesh.trinormals[a.triangle], mesh.trinormals[b.triangle]) >= cosine;
}

// Collects the corners at each point, joins smooth ones into groups, and gives a group one normal
// and a vertex for each of its materials. The normals are summed up at the end, when the vertices
// of the triangles are known.
inline VERTICES Smooth(const TOBJ3D& mesh, int mode, float cosine)
{
    std::vector<std::vector<CORNER>> points(mesh.pointcount); // the last corner first
    // Going backwards decides which corner leads a group, and with it the numbers of vertices and
    // normals.
    for (uint32_t t = mesh.tricount; t-- > 0;)
        for (uint32_t c = 3; c-- > 0;) {
            uint32_t stored = NONE;
            if (mode == TOBJ3D::SMOOTH_NORMALS && mesh.normalfaces[mesh.tris[t].face])
                stored = mesh.normalfaces[mesh.tris[t].face][mesh.GetTriCorner(t, c)];
            // An index beyond the normals counts as no normal.
            points[mesh.GetTriPoint(t, c)].push_back(
                {t, c, stored < mesh.normalcount ? stored : NONE});
        }

    VERTICES result;
    result.triangles.resize(mesh.tricount);
    std::vector<uint32_t> lookup;
    for (uint32_t point = 0; point < mesh.pointcount; ++point) {
        std::vector<CORNER>& corners = points[point];
        // Pairs that are both linked already are left alone. If 2 is smooth with 0 and with 1, but
        // 0 not with 1, then 2 links to 0 and 1 links to 2.
        for (uint32_t a = 0; a < corners.size(); ++a)
            for (uint32_t b = a + 1; b < corners.size(); ++b)
                if ((corners[a].link == NONE || corners[b].link == NONE) &&
                    IsSmooth(mesh, corners[a], corners[b], mode, cosine))
                    (corners[b].link == NONE ? corners[b].link = a : corners[a].link = b);
        // Shortens the chains until each link names the leader: in that example 1 now links to 0,
        // and the three share a normal.
        for (CORNER& corner : corners)
            while (corner.link != NONE && corners[corner.link].link != NONE)
                corner.link = corners[corner.link].link;

        const auto material = [&](const CORNER& corner) {
            return mesh.GetFaceMaterial(mesh.tris[corner.triangle].face);
        };
        for (uint32_t first = 0; first < corners.size(); ++first) {
            if (corners[first].link != NONE)
                continue;
            // Corners that have a vertex are left out, so each pass takes the next material of the
            // group.
            const auto isMember = [&](uint32_t i) {
                return (i == first || corners[i].link == first) && corners[i].vertex == NONE;
            };
            for (uint32_t a = first; a < corners.size(); ++a) {
                if (!isMember(a))
                    continue;
                for (uint32_t b = a; b < corners.size(); ++b)
                    if (isMember(b) && material(corners[b]) == material(corners[a])) {
                        corners[b].vertex = uint32_t(result.vertices.size());
                        result.triangles[corners[b].triangle][corners[b].corner] =
                            corners[b].vertex;
                    }
                // Comes after the loop, which used the size as the number of this vertex. The
                // normal is numbered in the same way by the lookup, which grows only when the
                // group is done.
                result.vertices.emplace_back(point, lookup.size());
            }
            lookup.push_back(corners[first].stored);
        }
    }

    result.normals.resize(lookup.size());
    for (uint32_t t = 0; t < mesh.tricount; ++t)
        for (const uint32_t vertex : result.triangles[t])
            result.normals[result.vertices[vertex].second] += mesh.trinormals[t];
    // A stored normal of the leader replaces the sum of the triangle normals.
    for (size_t i = 0; i < lookup.size(); ++i) {
        if (lookup[i] != NONE)
            result.normals[i] = mesh.normalpoints[lookup[i]];
        result.normals[i].Normalize();
    }
    return result;
}

// The same of what the mesh has made.
inline VERTICES VerticesOf(const TOBJ3D& mesh)
{
    VERTICES result;
    for (uint32_t t = 0; t < mesh.tricount; ++t)
        result.triangles.push_back(std::to_array(mesh.tris[t].rv));
    for (uint32_t i = 0; i < mesh.rvcount; ++i)
        result.vertices.emplace_back(mesh.rverts[i].point,
                                     mesh.rverts[i].normal - mesh.vnormals.get());
    result.normals.assign(mesh.vnormals.get(), mesh.vnormals.get() + mesh.vncount);
    return result;
}

// The second triangle stays NONE at an open edge.
struct EDGE {
    uint32_t lower, higher;
    uint32_t tri1, tri2 = NONE;

    auto operator<=>(const EDGE&) const = default;
};

// For a silhouette, hidden edges count as well, and a third triangle at an edge begins a new one:
// triangles 0, 1 and 2 give the pairs 0, 1 and 2, NONE. Otherwise only the first pair remains.
inline std::vector<EDGE> Edges(const TOBJ3D& mesh, bool silhouette)
{
    std::vector<std::vector<EDGE>> points(mesh.pointcount); // by the lower point
    for (uint32_t t = 0; t < mesh.tricount; ++t)
        for (int k = 0; k < 3; ++k) {
            // Bit k shows the edge that begins at corner k: with flags 5 the edges 0 and 2 are
            // taken and 1 is skipped.
            if (!silhouette && !(mesh.tris[t].flags >> k & 1))
                continue;
            const auto [lower, higher] =
                std::minmax({mesh.GetTriPoint(t, k), mesh.GetTriPoint(t, (k + 1) % 3)});
            // Tells whether the edge accounts for this triangle, and enters it as the second one
            // if that place is free.
            const auto takes = [&](EDGE& edge) {
                if (edge.higher != higher)
                    return false;
                if (edge.tri1 != t && edge.tri2 == NONE)
                    edge.tri2 = t;
                return edge.tri1 == t || edge.tri2 == t || !silhouette;
            };
            // The search stops at the first edge that takes the triangle, so it is entered only
            // once.
            if (std::none_of(points[lower].begin(), points[lower].end(), takes))
                points[lower].push_back({lower, higher, t});
        }
    std::vector<EDGE> edges;
    for (const std::vector<EDGE>& point : points)
        edges.insert(edges.end(), point.begin(), point.end());
    return edges;
}

// Keeps the corners in the order of the mesh, so the lists agree only if its first corner is at
// the lower point.
inline std::vector<EDGE> EdgesOf(const TOBJ3D& mesh)
{
    std::vector<EDGE> edges;
    for (uint32_t i = 0; i < mesh.edgecount; ++i) {
        const REdge& edge = mesh.edges[i];
        edges.push_back({mesh.GetTriPoint(edge.tri1, edge.corner1),
                         mesh.GetTriPoint(edge.tri1, edge.corner2), edge.tri1, edge.tri2});
    }
    return edges;
}

} // namespace plain
