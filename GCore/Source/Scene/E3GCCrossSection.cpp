// Where the clip plane cuts the model: an outline of lines in the world, made by the next frame
// after anything changed that it shows. All cores cut triangles; then the pieces are joined, so
// that the cut of a closed body is a closed line, with the body always on the same hand.
#include "Foundation/E3GCArray3d.h"
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPalette.h"
#include "Graph/E3GCPointer.h"
#include "Mesh/E3GCMesh.h"
#include "Mesh/E3GCRenderVertex.h"
#include "Scene/E3GCCutPlane.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCSceneGeometry.h"
#include "View/E3GCShadow.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <unordered_set>
#include <utility>
#include <vector>

namespace
{

constexpr uint32_t NONE = ~0u;

struct SEGMENT {
    POINT3D from, to;
};

struct BODY {
    e3_PTR<e3_MESH> mesh;
    MATRIX3D world;
    size_t firstSide; // of its points
};

// The meshes that the plane may cut.
struct BODIES {
    const CUTPLANE& plane;
    std::vector<BODY> list = {};
    size_t pointCount = 0;

    bool IsMissed(const BODY& body) const
    {
        BOX3D box;
        if (!body.mesh->GetBoundingBox(&box, nullptr, nullptr))
            return true;
        int below = 0, above = 0;
        POINT3D corners[8];
        GetBoundPoints(&box.min, &box.max, corners);
        for (const POINT3D& corner : corners) {
            const float distance = plane.At(body.world.PointTransform(corner));
            below += distance < 0;
            above += distance > 0;
        }
        return below == 8 || above == 8;
    }
};

int __CreateXSectionProc(e3_NODE* node, const MATRIX3D* objectToWorld, const MATRIX3D*,
                         e3_WORD build)
{
    BODIES& bodies = *reinterpret_cast<BODIES*>(build);
    TSCENE3D* const scene = node->scene;
    e3_OBJECT* const object = node->CastObject(e3_TYPE_RENDERABLE);
    if (!object || node->flags & e3_FLAG_HIDDEN || node == scene->clipPlaneNode ||
        (scene->dropShadow && node == scene->dropShadow->node))
        return 1;
    BODY body{e3Take(object->EvaluateMesh(e3_CLONE_READ, nullptr)),
              objectToWorld ? *objectToWorld : MATRIX3D(), bodies.pointCount};
    e3_MESH* const mesh = body.mesh.get();
    if (!mesh || !mesh->IsTypeOf(e3_TYPE_MESH) || bodies.IsMissed(body))
        return 1;
    if (!mesh->tricount) {
        const E3RESULT result =
            mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES, nullptr, nullptr, nullptr);
        if (result < 0) {
            scene->OnError(result);
            return 0;
        }
    }
    if (mesh->tricount) {
        bodies.pointCount += mesh->pointcount;
        bodies.list.push_back(std::move(body));
    }
    return 1;
}

struct PIECE {
    const BODY* body;
    uint32_t begin, end;
};

// The points or triangles of all bodies, in pieces that cores can share.
std::vector<PIECE> Divide(const std::vector<BODY>& bodies, uint32_t e3_MESH::*count)
{
    std::vector<PIECE> pieces;
    for (const BODY& body : bodies)
        for (uint32_t begin = 0; begin < body.mesh.get()->*count; begin += E3_PIECE)
            pieces.push_back({&body, begin, std::min(body.mesh.get()->*count, begin + E3_PIECE)});
    return pieces;
}

// A corner in the plane is the crossing itself, and crossings are always computed from the side
// that is cut away, so all triangles around one meet in exactly the same point.
bool CutTriangle(const CUTPLANE& plane, const POINT3D (&corners)[3], SEGMENT& cut)
{
    const float distances[] = {plane.At(corners[0]), plane.At(corners[1]), plane.At(corners[2])};
    POINT3D crossings[3];
    int count = 0;
    bool isEntered = false; // the first crossed edge leads to the side that is kept
    for (int k = 0; k < 3; ++k) {
        const int next = (k + 1) % 3;
        if ((distances[k] < 0) == (distances[next] < 0))
            continue;
        const int below = distances[k] < 0 ? k : next, above = k + next - below;
        const float rise = distances[above] - distances[below];
        if (!(rise > 0))
            continue;
        if (!count)
            isEntered = below == k;
        const POINT3D &low = corners[below], &high = corners[above];
        crossings[count++] =
            distances[above] == 0 ? high : low + (high - low) * (-distances[below] / rise);
    }
    if (count != 2 || crossings[0] == crossings[1])
        return false;
    cut = {crossings[isEntered], crossings[!isEntered]};
    return true;
}

std::vector<SEGMENT> Cut(const BODIES& bodies, const CUTPLANE& plane)
{
    std::vector<uint8_t> isCutAway(bodies.pointCount);
    const std::vector<PIECE> points = Divide(bodies.list, &e3_MESH::pointcount);
    e3Parallel(uint32_t(points.size()), 1, [&](uint32_t begin, uint32_t end) {
        for (uint32_t number = begin; number < end; ++number) {
            const PIECE& piece = points[number];
            uint8_t* const own = &isCutAway[piece.body->firstSide];
            for (uint32_t i = piece.begin; i < piece.end; ++i)
                own[i] =
                    plane.At(piece.body->world.PointTransform(piece.body->mesh->points[i])) < 0;
        }
    });

    const std::vector<PIECE> triangles = Divide(bodies.list, &e3_MESH::tricount);
    std::vector<std::vector<SEGMENT>> cuts(triangles.size());
    e3Parallel(uint32_t(triangles.size()), 1, [&](uint32_t begin, uint32_t end) {
        for (uint32_t number = begin; number < end; ++number) {
            const PIECE& piece = triangles[number];
            const e3_MESH& mesh = *piece.body->mesh;
            const uint8_t* const own = &isCutAway[piece.body->firstSide];
            for (uint32_t t = piece.begin; t < piece.end; ++t) {
                const uint32_t a = mesh.GetTriPoint(t, 0), b = mesh.GetTriPoint(t, 1),
                               c = mesh.GetTriPoint(t, 2);
                if (std::max({a, b, c}) >= mesh.pointcount ||
                    (own[a] == own[b] && own[b] == own[c]))
                    continue;
                const MATRIX3D& world = piece.body->world;
                SEGMENT cut;
                if (CutTriangle(plane,
                                {world.PointTransform(mesh.points[a]),
                                 world.PointTransform(mesh.points[b]),
                                 world.PointTransform(mesh.points[c])},
                                cut))
                    cuts[number].push_back(cut);
            }
        }
    });
    std::vector<SEGMENT> all;
    for (const std::vector<SEGMENT>& some : cuts)
        all.insert(all.end(), some.begin(), some.end());
    return all;
}

// Segments that know where they meet.
class OUTLINE
{
public:
    struct LINE {
        uint32_t from, to;
    };

    // Of equal segments, whichever way they run, the first stays.
    explicit OUTLINE(const std::vector<SEGMENT>& segments)
    {
        const e3_PTR<e3_ARRAY3D> set = e3Take(e3_ARRAY3D::Create(nullptr));
        const auto number = [&](const POINT3D& point) {
            const POINT3D place = point + POINT3D(); // -0 becomes 0
            uint32_t index = 0;
            if (!set->Add(&place, index))
                throw std::bad_alloc();
            if (index == points.size())
                points.push_back(place);
            return index;
        };
        std::unordered_set<uint64_t> known;
        for (const SEGMENT& segment : segments) {
            const LINE line{number(segment.from), number(segment.to)};
            const auto [low, high] = std::minmax(line.from, line.to);
            if (known.insert(uint64_t(low) << 32 | high).second)
                lines.push_back(line);
        }
    }

    // Joins loose ends that miss each other by less than the gap: many models have a little space
    // between faces.
    void Join(float gap)
    {
        std::vector<uint32_t> uses(points.size()), same(points.size()), loose;
        for (const LINE& line : lines)
            ++uses[line.from], ++uses[line.to];
        std::iota(same.begin(), same.end(), 0);
        for (const uint32_t point : same)
            if (uses[point] % 2)
                loose.push_back(point);
        // Ends that are near each other are near each other along any direction. This one is
        // square to no plane that people choose.
        const auto along = [&](uint32_t i) { return Dot(points[i], POINT3D(0.36f, 0.48f, 0.8f)); };
        std::sort(loose.begin(), loose.end(),
                  [&](uint32_t a, uint32_t b) { return along(a) < along(b); });
        for (size_t i = 0; i < loose.size(); ++i)
            for (size_t k = i + 1; same[loose[i]] == loose[i] && k < loose.size() &&
                                   along(loose[k]) - along(loose[i]) <= gap;
                 ++k)
                if (same[loose[k]] == loose[k] &&
                    (points[loose[k]] - points[loose[i]]).Length() <= gap) {
                    same[loose[k]] = loose[i];
                    break;
                }
        std::erase_if(lines, [&](LINE& line) {
            line = {same[line.from], same[line.to]};
            return line.from == line.to;
        });
    }

    // Takes out the points within straight stretches. They only tell where the triangles of a flat
    // face meet. What is left aside adds up, or fine arcs would become chords.
    void Straighten(float thickness)
    {
        constexpr uint32_t SEVERAL = NONE - 1;
        std::vector<uint32_t> leaving(points.size(), NONE), reaching(points.size(), NONE);
        for (uint32_t i = 0; i < lines.size(); ++i) {
            leaving[lines[i].from] = leaving[lines[i].from] == NONE ? i : SEVERAL;
            reaching[lines[i].to] = reaching[lines[i].to] == NONE ? i : SEVERAL;
        }
        const auto aside = [&](uint32_t from, uint32_t point, uint32_t to) {
            const POINT3D way = points[to] - points[from], start = points[point] - points[from];
            const float done = Dot(start, way);
            return done > 0 && done < Dot(way, way) ? Cross(start, way).Length() / way.Length()
                                                    : 1e38f;
        };
        std::vector<uint8_t> isWithin(points.size()), isGone(lines.size());
        for (uint32_t point = 0; point < points.size(); ++point)
            isWithin[point] =
                leaving[point] < SEVERAL && reaching[point] < SEVERAL &&
                aside(lines[reaching[point]].from, point, lines[leaving[point]].to) <= thickness;
        for (uint32_t i = 0; i < lines.size(); ++i) {
            if (isWithin[lines[i].from])
                continue;
            float sum = 0;
            for (uint32_t run = i; isWithin[lines[run].to];) {
                const uint32_t next = leaving[lines[run].to];
                sum += aside(lines[run].from, lines[run].to, lines[next].to);
                if (sum <= thickness) {
                    lines[run].to = lines[next].to;
                    isGone[next] = true;
                } else {
                    run = next;
                    sum = 0;
                }
            }
        }
        size_t kept = 0;
        for (size_t i = 0; i < lines.size(); ++i)
            if (!isGone[i])
                lines[kept++] = lines[i];
        lines.resize(kept);
    }

    // The newest line first; only points that lines use.
    bool Store(TOBJ3D& mesh) const
    {
        std::vector<uint32_t> places(points.size(), NONE);
        for (const LINE& line : lines)
            places[line.from] = places[line.to] = 0;
        uint32_t used = 0;
        for (uint32_t& place : places)
            if (place != NONE)
                place = used++;
        if (!used)
            return true;
        if (!mesh.CreatePoints(used, false) || !mesh.CreateLines(uint32_t(lines.size()), 2, false))
            return false;
        for (size_t i = 0; i < points.size(); ++i)
            if (places[i] != NONE)
                mesh.points[places[i]] = points[i];
        for (size_t i = 0; i < lines.size(); ++i) {
            const LINE& line = lines[lines.size() - 1 - i];
            mesh.lines[i][0] = places[line.from];
            mesh.lines[i][1] = places[line.to];
        }
        return true;
    }

private:
    std::vector<POINT3D> points;
    std::vector<LINE> lines;
};

} // namespace

void TSCENE3D::CreateXSection()
{
    if (!crossSectionMaterial) {
        crossSectionMaterial = new MATERIAL3D(nullptr);
        crossSectionMaterial->scene = this;
        e3SetPoint(crossSectionMaterial, e3_PARAM_DIFFUSE,
                   UnpackColor(colors[SCENE_COLOR_XSECTION]));
        crossSectionMaterial->Update(0);
    }
    if (!clipPlaneNode)
        return;
    if (!boundsValid)
        CalcViewVolume(nullptr);

    e3_PTR<TOBJ3D> mesh(new TOBJ3D(nullptr)); // with memory of its own, which ends with it
    mesh->GetArena();
    mesh->flags |= e3_FLAG_AUXILIARY;
    mesh->SetScene(this);
    mesh->material = crossSectionMaterial;
    if (render->switches & RENDER_SWITCH_XSECTIONOUTLINE) {
        const CUTPLANE plane(*this);
        BODIES bodies{plane};
        EnumEx(0, nullptr, __CreateXSectionProc, reinterpret_cast<e3_WORD>(&bodies));
        OUTLINE outline(Cut(bodies, plane));
        outline.Join(10 * plane.thickness);
        outline.Straighten(plane.thickness);
        if (!outline.Store(*mesh))
            OnError(E3_OUTOFMEMORY);
    }
    if (crossSection)
        crossSection->Release();
    crossSection = mesh.release();
}

// Rounding grows with the coordinates.
float TSCENE3D::GetClipPlaneThickness() const
{
    float largest = 0;
    if (!bounds.IsEmpty())
        for (const POINT3D& corner : {bounds.min, bounds.max})
            for (int axis = 0; axis < 3; ++axis)
                if (std::isfinite(corner[axis]))
                    largest = std::max(largest, std::abs(corner[axis]));
    return 1e-6f * largest;
}

bool TSCENE3D::ClipPointByClipPlane(const POINT3D& point)
{
    return clipPlaneNode && CUTPLANE(*this).At(point) >= 0;
}

void TSCENE3D::UpdateXSection()
{
    if (TOBJ3D* const outline = std::exchange(crossSection, nullptr))
        outline->Release();
}

void TSCENE3D::OnModelChanged()
{
    UpdateXSection();
    if (dropShadow)
        dropShadow->valid = false;
}
