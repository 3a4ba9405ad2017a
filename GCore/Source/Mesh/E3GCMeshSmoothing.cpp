// Which triangle corners at a point share a normal, and so look like one smooth surface.
//
// A group of corners that share one has a render vertex for each material in it. Groups and render
// vertices are numbered point by point, and at a point from the last triangle to the first.

#include "Foundation/E3CApi.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCWorkers.h"
#include "Mesh/E3GCCornerTable.h"
#include "Mesh/E3GCMesh.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>

namespace
{

constexpr uint32_t NONE = 0xFFFFFFFF;

// The number of the normal that the mesh has for a corner, right or wrong; NONE without one.
uint32_t StoredNormal(const TOBJ3D& mesh, uint32_t corner)
{
    const uint32_t triangle = corner / 3;
    const e3_FACE list = mesh.normalfaces ? mesh.normalfaces[mesh.tris[triangle].face] : nullptr;
    return list ? list[mesh.GetTriCorner(triangle, corner % 3)] : NONE;
}

void ReportWrongNormals(const TOBJ3D& mesh)
{
    const auto isWrong = [&](uint32_t corner) {
        const uint32_t triangle = corner / 3;
        return mesh.normalfaces && mesh.normalfaces[mesh.tris[triangle].face] &&
               StoredNormal(mesh, corner) >= mesh.normalcount;
    };
    std::atomic<bool> anyWrong = false;
    e3Parallel(3 * mesh.tricount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t corner = begin; corner < end; ++corner)
            if (isWrong(corner))
                anyWrong = true;
    });
    for (uint32_t corner = 0; anyWrong && corner < 3 * mesh.tricount; ++corner)
        if (isWrong(corner))
            api->Message(L"error:Invalid normal index: %d, valid range from 0 to %d",
                         StoredNormal(mesh, corner), mesh.normalcount);
}

// Finds the groups of the corners at one point.
class SMOOTHER
{
public:
    struct CORNER {
        POINT3D normal; // of its triangle
        uint32_t id, face;
        uint32_t stored; // normal point, or NONE
        uint32_t link;   // to another corner, at last to the first one of the group; NONE: it is
                         // that
        uint32_t free;   // the next one without a link
        uint32_t group;
    };

    SMOOTHER(const TOBJ3D& mesh, TOBJ3D::SMOOTH_MODE mode, float cosine)
        : mesh(mesh), mode(mode), cosine(cosine)
    {
    }

    // Answers the number of groups.
    uint32_t Group(std::span<const uint32_t> ids)
    {
        corners.clear();
        while (!ids.empty()) {
            const uint32_t id = ids.back();
            ids = ids.first(ids.size() - 1);
            uint32_t stored = mode == TOBJ3D::SMOOTH_NORMALS ? StoredNormal(mesh, id) : NONE;
            if (stored >= mesh.normalcount)
                stored = NONE;
            corners.push_back({mesh.trinormals[id / 3], id, mesh.tris[id / 3].face, stored, NONE,
                               uint32_t(corners.size() + 1), 0});
        }
        Link();
        // A link may lead forward once. From there it leads back, to a corner that is done.
        uint32_t groups = 0;
        for (CORNER& corner : corners) {
            while (corner.link != NONE && corners[corner.link].link != NONE)
                corner.link = corners[corner.link].link;
            corner.group = corner.link == NONE ? groups++ : corners[corner.link].group;
        }
        return groups;
    }

    std::vector<CORNER> corners; // the last one of the point first

private:
    // Each corner in turn takes along all later ones that are smooth with it and still free. A free
    // one first looks for a later one that was taken, and joins that. Only free ones are looked at
    // again: a thousand smooth triangles around a point cost a thousand comparisons. Where very
    // many meet sharply, those that are still free after so many turns stay so.
    void Link()
    {
        constexpr uint32_t MOST = 1000;
        const uint32_t count = uint32_t(corners.size());
        uint32_t firstFree = 0, freeCount = count;
        for (uint32_t a = 0; firstFree < count && a < MOST; ++a) {
            if (firstFree == a) {
                firstFree = corners[a].free;
                if (--freeCount < count - a - 1)
                    JoinLater(a);
            }
            for (uint32_t* place = &firstFree; *place < count;) {
                CORNER& b = corners[*place];
                if (IsSmooth(corners[a], b)) {
                    b.link = a;
                    *place = b.free;
                    --freeCount;
                } else {
                    place = &b.free;
                }
            }
        }
    }

    void JoinLater(uint32_t a)
    {
        for (uint32_t b = a + 1; b < corners.size(); ++b)
            if (corners[b].link != NONE && IsSmooth(corners[a], corners[b])) {
                corners[a].link = b;
                return;
            }
    }

    bool IsSmooth(const CORNER& a, const CORNER& b) const
    {
        if (a.face == b.face)
            return true;
        switch (mode) {
        case TOBJ3D::SMOOTH_NORMALS:
            if (a.stored != NONE && b.stored != NONE)
                return a.stored == b.stored ||
                       mesh.normalpoints[a.stored] == mesh.normalpoints[b.stored];
            [[fallthrough]];
        case TOBJ3D::SMOOTH_ANGLE:
            return Dot(a.normal, b.normal) >= cosine;
        case TOBJ3D::SMOOTH_GROUPS:
            return mesh.smoothgroups[a.face] & mesh.smoothgroups[b.face];
        case TOBJ3D::SMOOTH_ALL:
            return true;
        }
        return false;
    }

    const TOBJ3D& mesh;
    const TOBJ3D::SMOOTH_MODE mode;
    const float cosine;
};

// The groups and render vertices of a piece of the points, numbered from 0.
struct PART {
    struct VERTEX {
        uint32_t point, group;
        const e3_MATERIAL* material;
    };
    std::vector<uint32_t> stored; // of each group: the normal point of its first corner, or NONE
    std::vector<VERTEX> vertices;
    uint32_t firstGroup = 0, firstVertex = 0; // among those of all pieces

    void AddPoint(TOBJ3D& mesh, uint32_t point, std::vector<SMOOTHER::CORNER>& corners,
                  uint32_t groupCount)
    {
        const uint32_t first = uint32_t(stored.size());
        stored.resize(first + groupCount);
        for (size_t i = corners.size(); i-- > 0;)
            stored[first + corners[i].group] = corners[i].stored;

        size_t start = vertices.size();
        if (!mesh.facematerials) {
            for (uint32_t group = 0; group < groupCount; ++group)
                vertices.push_back({point, first + group, nullptr});
            for (const SMOOTHER::CORNER& corner : corners)
                mesh.tris[corner.id / 3].rv[corner.id % 3] = uint32_t(start + corner.group);
            return;
        }
        // The render vertices of a group follow each other.
        std::sort(corners.begin(), corners.end(), [](const auto& a, const auto& b) {
            return a.group != b.group ? a.group < b.group : a.id > b.id;
        });
        for (const SMOOTHER::CORNER& corner : corners) {
            const VERTEX wanted{point, first + corner.group, mesh.facematerials[corner.face]};
            if (start < vertices.size() && vertices[start].group != wanted.group)
                start = vertices.size();
            size_t place = start;
            while (place < vertices.size() && vertices[place].material != wanted.material)
                ++place;
            if (place == vertices.size())
                vertices.push_back(wanted);
            mesh.tris[corner.id / 3].rv[corner.id % 3] = uint32_t(place);
        }
    }
};

std::vector<PART> FindParts(TOBJ3D& mesh, const e3_CORNERTABLE& table, TOBJ3D::SMOOTH_MODE mode,
                            float cosine)
{
    std::vector<PART> parts((size_t(mesh.pointcount) + E3_PIECE - 1) / E3_PIECE);
    e3Parallel(mesh.pointcount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        PART part;
        part.stored.reserve(E3_PIECE);
        part.vertices.reserve(E3_PIECE);
        SMOOTHER smoother(mesh, mode, cosine);
        for (uint32_t point = begin; point < end; ++point) {
            const uint32_t groups = smoother.Group(table.At(point));
            part.AddPoint(mesh, point, smoother.corners, groups);
        }
        parts[begin / E3_PIECE] = std::move(part);
    });
    return parts;
}

// Puts the parts' groups and vertices behind each other.
void JoinParts(TOBJ3D& mesh, const e3_CORNERTABLE& table, std::vector<PART>& parts)
{
    uint32_t groups = 0, vertices = 0;
    for (PART& part : parts) {
        part.firstGroup = groups;
        part.firstVertex = vertices;
        groups += uint32_t(part.stored.size());
        vertices += uint32_t(part.vertices.size());
    }
    mesh.vnormals = MakeRArray<POINT3D>(groups);
    mesh.vnlookup = MakeRArray<uint32_t>(groups);
    mesh.rverts = MakeRArray<RNormal>(vertices);
    mesh.vncount = groups;
    mesh.rvcount = vertices;
    std::atomic<bool> allStored = true;
    e3Parallel(parts.size(), 1, [&](uint32_t i, uint32_t) {
        const PART& part = parts[i];
        std::copy(part.stored.begin(), part.stored.end(), &mesh.vnlookup[part.firstGroup]);
        if (std::find(part.stored.begin(), part.stored.end(), NONE) != part.stored.end())
            allStored = false;
        RNormal* out = &mesh.rverts[part.firstVertex];
        for (const PART::VERTEX& vertex : part.vertices)
            *out++ = {&mesh.vnormals[part.firstGroup + vertex.group], vertex.point};
    });
    e3Parallel(mesh.tricount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t triangle = begin; triangle < end; ++triangle)
            for (int corner = 0; corner < 3; ++corner)
                mesh.tris[triangle].rv[corner] +=
                    parts[table.points[3 * triangle + corner] / E3_PIECE].firstVertex;
    });
    mesh.renderstate &= ~e3_MESHSTATE_STOREDNORMALS;
    if (allStored)
        mesh.renderstate |= e3_MESHSTATE_STOREDNORMALS;
}

// Without faces each point is a vertex, with its own normal.
void TakePoints(TOBJ3D& mesh)
{
    mesh.vncount = mesh.rvcount = mesh.pointcount;
    mesh.vnormals = MakeRArray<POINT3D>(mesh.vncount);
    mesh.vnlookup = MakeRArray<uint32_t>(mesh.vncount);
    mesh.rverts = MakeRArray<RNormal>(mesh.rvcount);
    for (uint32_t i = 0; i < mesh.pointcount; ++i) {
        mesh.vnlookup[i] = i;
        mesh.rverts[i] = {&mesh.vnormals[i], i};
    }
    mesh.renderstate |= e3_MESHSTATE_STOREDNORMALS;
}

} // namespace

E3RESULT TOBJ3D::ConstructSmoothGroups(float cosine, SMOOTH_MODE mode, e3_CONTEXT* context)
{
    const auto isInterrupted = [&] {
        return context && context->interruptFlags & e3_INTERRUPT_ABORT;
    };
    DeleteItem(e3_ITEM_TANGENTS);
    vnlookup.reset();
    if (!pointcount || !(facecount || HasLitPoints()))
        return 1;
    if (isInterrupted())
        return -1;
    revision = NewRevision();
    try {
        if (!facecount) {
            TakePoints(*this);
            return 1;
        }
        const e3_CORNERTABLE table(*this);
        if (mode == SMOOTH_NORMALS)
            ReportWrongNormals(*this);
        std::vector<PART> parts = FindParts(*this, table, mode, cosine);
        if (isInterrupted())
            return -1;
        JoinParts(*this, table, parts);
        return 1;
    } catch (const std::bad_alloc&) {
        DestroyGeometryCache(e3_CACHE_RENDERVERTICES);
        return E3_OUTOFMEMORY;
    }
}

void TOBJ3D::SetSmooth(float angle)
{
    renderstate &= ~e3_MESHSTATE_OWNANGLE;
    if (angle >= 0) {
        smoothangle = float(std::min<double>(angle, std::numbers::pi));
        smoothcos = float(std::cos(double(smoothangle)));
        renderstate |= e3_MESHSTATE_OWNANGLE;
    }
    if (postProcessed)
        FlushGeometryCache(e3_CACHE_RENDERVERTICES);
}
