// What a pick ray hits of a mesh: the elements that its render mode shows. Many elements are
// searched through a tree, with the answer of a scan of all of them, bit for bit. Picking makes no
// triangles: a surface that was never drawn isn't hit.
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Math/E3GCBoxTree.h"
#include "Math/E3GCMatrix3d.h"
#include "Mesh/E3GCMesh.h"
#include "Mesh/E3GCRayGeometry.h"
#include "Scene/E3GCCutPlane.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCSceneGeometry.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <ranges>

// Each kind of elements has a tree once somebody looks for them.
struct MESHTREE {
    enum KIND { TRIANGLES, EDGES, ALLEDGES, LINES, POINTS, KINDS };

    explicit MESHTREE(uint64_t revision) : revision(revision) {}

    // Null for a few elements, which are scanned.
    template<class Bounds>
    static const BOXTREE* Get(std::shared_ptr<MESHTREE>& trees, const TOBJ3D& mesh, KIND kind,
                              uint32_t count, const Bounds& bounds)
    {
        constexpr uint32_t FEW = 32;
        constexpr uint32_t GRAIN = 4;
        if (count < FEW)
            return nullptr;
        if (!trees || trees->revision != mesh.revision)
            trees = std::make_shared<MESHTREE>(mesh.revision);
        std::unique_ptr<const BOXTREE>& tree = trees->kinds[kind];
        if (!tree)
            tree = std::make_unique<const BOXTREE>(count, bounds, GRAIN);
        return tree.get();
    }

private:
    const uint64_t revision;
    std::unique_ptr<const BOXTREE> kinds[KINDS];
};

namespace
{

// What the section takes away can't be hit.
bool IsKept(const CUTPLANE* section, const POINT3D& point)
{
    return !section || section->At(point) >= 0;
}

BOX3D Bounds(const TOBJ3D& mesh, uint32_t triangle)
{
    const POINT3D& a = mesh.points[mesh.GetTriPoint(triangle, 0)];
    const POINT3D& b = mesh.points[mesh.GetTriPoint(triangle, 1)];
    const POINT3D& c = mesh.points[mesh.GetTriPoint(triangle, 2)];
    return BOXTREE::Join(BOXTREE::Join({a, a}, {b, b}), {c, c});
}

// With a tolerance, a triangle that the ray misses by less is hit too: the smallest miss wins, then
// the smallest depth, then the lowest index. The miss goes on from mesh to mesh. It is counted in
// steps, or rounding would choose between the upper and the lower edge of a wall seen from above.
class TRIANGLEPICK
{
public:
    TRIANGLEPICK(TOBJ3D& mesh, e3_HITTEST& pick, const MATRIX3D& world, const CUTPLANE* section,
                 bool isTwosided)
        : mesh(mesh), pick(pick), world(world), section(section), ray(pick.localRay),
          isTwosided(isTwosided),
          isOpened(mesh.scene->showsAllBacks ||
                   (section && section->IsBefore(pick.ray, pick.viewport->lens->IsOrtho()))),
          isTolerant(pick.flags & e3_HIT_TOLERANCE), scale(GetScale(world)),
          tolerance(pick.tolerance / scale), miss(isTolerant ? pick.missDistance : 0)
    {
        double largest = 0;
        for (int axis = 0; axis < 3; ++axis) {
            inverse[axis] = ray.direction[axis] == 0 ? 1e300 : 1 / ray.direction[axis];
            largest = std::max({largest, std::fabs(ray.origin[axis]),
                                std::fabs(static_cast<double>(mesh.bbox.min[axis])),
                                std::fabs(static_cast<double>(mesh.bbox.max[axis]))});
        }
        rounding = std::ldexp(largest, isTolerant ? -16 : -30);
    }

    bool Scan()
    {
        for (uint32_t triangle = 0; triangle < mesh.tricount; ++triangle)
            Visit(triangle);
        return winner >= 0;
    }

    bool Search(const BOXTREE& tree)
    {
        // At t along the ray the depth is at least t * stretch - shift, whatever the matrix. So
        // nothing behind the best hit needs a visit.
        _point3d along;
        world.v_Transform(ray.direction, along);
        const double stretch = along.Length();
        const double shift = (world.PointTransform(ray.origin) - pick.ray.origin).Length();
        const auto visit = [this](uint32_t triangle) { Visit(triangle); };

        // First what the ray goes through; only if there is nothing, what it passes.
        tree.Search(
            [&](const BOX3D& box) {
                const double end = (pick.hit.depth + shift) * (1 + 1e-6) / stretch + rounding;
                return Enter(box, 2 * rounding, miss == 0 && end >= 0 ? end : 1e300);
            },
            visit);
        if (miss != 0)
            tree.Search(
                [&](const BOX3D& box) {
                    const double within = std::min(tolerance, miss / scale) + 2 * rounding;
                    const double radius = (_point3d(box.max) - _point3d(box.min)).Length() / 2;
                    const double off = DistanceTo((_point3d(box.min) + _point3d(box.max)) / 2);
                    const bool isOut = off > within + radius * (1 + 1e-6) ||
                                       Enter(box, within, 1e300) == BOXTREE::OUT;
                    return isOut ? BOXTREE::OUT : off;
                },
                visit);
        return winner >= 0;
    }

private:
    struct CANDIDATE {
        float miss = 0; // in the world
        double depth = 0;
        POINT3D point;
    };

    void Visit(uint32_t triangle)
    {
        CANDIDATE found;
        if (!Try(triangle, found) || found.miss > miss)
            return;
        const bool isLower = found.depth == pick.hit.depth && static_cast<int>(triangle) < winner;
        if ((found.miss < miss || found.depth < pick.hit.depth || isLower) &&
            IsKept(section, found.point))
            Record(triangle, found);
    }

    TRAYTRI Corners(uint32_t triangle) const
    {
        TRAYTRI corners;
        for (int k = 0; k < 3; ++k)
            corners.p[k] = mesh.points[mesh.GetTriPoint(triangle, k)];
        const e3_MATERIAL* const material = mesh.GetFaceMaterial(mesh.tris[triangle].face);
        corners.twosided = isTwosided && (isOpened || !material || !material->IsOneSided());
        return corners;
    }

    // Rounding lets thin triangles claim hits far outside them, and a face that is seen edge-on
    // can give a distance that is not a number. So a hit must lie in the triangle's bounds, and the
    // edge that the ray passes must be as near as it says.
    bool Try(uint32_t triangle, CANDIDATE& found) const
    {
        const TRAYTRI corners = Corners(triangle);
        _point3d point;
        float beside = 0;
        bool isInside = isTolerant ? RayTriIntersect2(&ray, &corners, point, tolerance, beside)
                                   : RayTriIntersect(&ray, &corners, point);
        if (isInside && !Contains(Bounds(mesh, triangle), point)) {
            isInside = false;
            if (isTolerant)
                PointTriangleDistance(point, POINT3D(ray.origin), &corners, point, beside);
        }
        if (!isInside &&
            !(beside > 0 && beside <= tolerance && DistanceTo(point) <= beside + rounding))
            return false;
        if (beside > 0) {
            const float step = pick.tolerance / 64;
            found.miss = std::ceil(beside * scale / step) * step;
        }
        point = world.PointTransform(point);
        found.point = POINT3D(point);
        found.depth = (pick.ray.origin - point).Length();
        if (isTolerant)
            found.depth = static_cast<float>(found.depth);
        return found.depth < e3_NOHIT; // false for no number
    }

    void Record(uint32_t triangle, const CANDIDATE& found)
    {
        winner = static_cast<int>(triangle);
        miss = found.miss;
        if (isTolerant)
            pick.missDistance = miss;
        pick.hit.index = winner;
        pick.hit.kind = e3_HITKIND_MESHTRIANGLE;
        pick.hit.depth = found.depth;
        pick.hit.point = found.point;
        const uint32_t face = mesh.tris[triangle].face;
        pick.hit.faceData = reinterpret_cast<e3_WORD>(mesh.facematerials ? mesh.facematerials[face]
                                                                         : mesh.material);
        TRAYTRI corners = Corners(triangle);
        world.TransformPoints(corners.p, 3);
        if (world.IsFlipped()) // its outside stays outside
            std::swap(corners.p[0], corners.p[2]);
        _point3d normal;
        CalcFaceNormal(&corners.p[0], &corners.p[1], &corners.p[2], &normal);
        pick.hit.normal = POINT3D(normal);
    }

    bool Contains(const BOX3D& box, const _point3d& p) const
    {
        for (int axis = 0; axis < 3; ++axis)
            if (!(p[axis] >= box.min[axis] - rounding && p[axis] <= box.max[axis] + rounding))
                return false;
        return true;
    }

    double DistanceTo(const _point3d& p) const // from the ray
    {
        const _point3d v = p - ray.origin;
        const bool isBehind = Dot(v, ray.direction) < 0;
        return isBehind ? v.Length() : Cross(v, ray.direction).Length();
    }

    // Where the ray enters a widened box, if that is before the end and the section leaves it.
    double Enter(const BOX3D& box, double widen, double end) const
    {
        if (section && section->TakesAll(box, world))
            return BOXTREE::OUT;
        double start = 0;
        for (int axis = 0; axis < 3; ++axis) {
            const double a = (box.min[axis] - widen - ray.origin[axis]) * inverse[axis];
            const double b = (box.max[axis] + widen - ray.origin[axis]) * inverse[axis];
            start = std::max(start, std::min(a, b));
            end = std::min(end, std::max(a, b));
        }
        return start <= end ? start : BOXTREE::OUT;
    }

    TOBJ3D& mesh;
    e3_HITTEST& pick;
    const MATRIX3D& world;
    const CUTPLANE* const section;
    const RAY3D ray;
    const bool isTwosided;
    const bool isOpened; // one looks through the section into what it has cut open
    const bool isTolerant;
    const float scale;
    const float tolerance; // in the mesh's units
    float miss;            // in the world
    _point3d inverse;      // of the ray's direction
    double rounding = 0;   // of coordinates as large as these
    int winner = -1;
};

// Whether a box of an object is near enough for the lens.
class LENSREACH
{
public:
    LENSREACH(const e3_HITTEST& pick, const MATRIX3D& world)
        : cone(pick), ray(pick.ray), world(world)
    {
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 3; ++column)
                stretch += world.m[row][column] * world.m[row][column];
        stretch = std::sqrt(stretch);
    }

    bool Meets(const BOX3D& box) const
    {
        const double radius = (_point3d(box.max) - _point3d(box.min)).Length() / 2 * stretch;
        const _point3d way =
            world.PointTransform((_point3d(box.min) + _point3d(box.max)) / 2) - ray.origin;
        const double off = Cross(way, ray.direction).Length();
        return !(off > radius + cone.RadiusAt(way.Length() + radius));
    }

private:
    const e3_PICKCONE cone;
    const RAY3D& ray;
    const MATRIX3D world;
    double stretch = 0; // no length grows more through the matrix
};

// Points, edges and lines are hit when the lens says so. It is asked about all that may be near
// enough, in their order.
class LENSPICK
{
public:
    LENSPICK(TOBJ3D& mesh, std::shared_ptr<MESHTREE>& trees, e3_HITTEST& pick,
             const MATRIX3D* world, const CUTPLANE* section)
        : mesh(mesh), trees(trees), pick(pick), world(world), section(section)
    {
    }

    bool Points()
    {
        const auto bounds = [this](uint32_t i) { return BOX3D{mesh.points[i], mesh.points[i]}; };
        return Ask(MESHTREE::POINTS, mesh.pointcount, bounds, [this](uint32_t i) {
            const e3_HITTESTITEM before = pick.hit;
            if (pick.viewport->lens->HitPoint(world, &mesh.points[i], &pick))
                Record(e3_HITKIND_MESHPOINT, i, before);
        });
    }

    bool Edges()
    {
        const auto end = [this](const REdge& edge, int corner) -> const POINT3D& {
            return mesh.points[mesh.GetTriPoint(edge.tri1, corner)];
        };
        const auto bounds = [&](uint32_t i) {
            const POINT3D &a = end(mesh.edges[i], mesh.edges[i].corner1),
                          &b = end(mesh.edges[i], mesh.edges[i].corner2);
            return BOXTREE::Join({a, a}, {b, b});
        };
        const bool isAll = mesh.meshopts & e3_MESHOPT_ALLEDGES;
        return Ask(isAll ? MESHTREE::ALLEDGES : MESHTREE::EDGES, mesh.edgecount, bounds,
                   [&](uint32_t i) {
                       const REdge& edge = mesh.edges[i];
                       HitLine(end(edge, edge.corner1), end(edge, edge.corner2),
                               e3_HITKIND_MESHTRIANGLE, edge.tri1);
                   });
    }

    // Whoever made the mesh may have named points that aren't there.
    bool Lines()
    {
        const auto exists = [this](uint32_t point) { return point < mesh.pointcount; };
        const auto corners = [this](uint32_t i) {
            return std::span(mesh.lines[i], mesh.lines[i] ? mesh.GetLineSize(i) : 0);
        };
        const auto bounds = [&](uint32_t i) {
            BOX3D box;
            for (const uint32_t point : corners(i) | std::views::filter(exists))
                box = BOXTREE::Join(box, {mesh.points[point], mesh.points[point]});
            return box;
        };
        return Ask(MESHTREE::LINES, mesh.linecount, bounds, [&](uint32_t i) {
            const std::span<const uint32_t> line = corners(i);
            for (size_t k = 1; k < line.size(); ++k)
                if (exists(line[k - 1]) && exists(line[k]))
                    HitLine(mesh.points[line[k - 1]], mesh.points[line[k]], e3_HITKIND_MESHLINE, i);
        });
    }

    bool BoxEdges()
    {
        constexpr int EDGES[12][2] = {{2, 3}, {3, 1}, {1, 0}, {0, 2}, {4, 5}, {5, 7},
                                      {7, 6}, {6, 4}, {0, 4}, {2, 6}, {3, 7}, {1, 5}};
        POINT3D corners[8];
        GetBoundPoints(&mesh.bbox.min, &mesh.bbox.max, corners);
        isHit = false;
        for (const auto& [from, to] : EDGES)
            HitLine(corners[from], corners[to], e3_HITKIND_OBJECT, 0);
        return isHit;
    }

private:
    template<class Bounds, class Visit>
    bool Ask(MESHTREE::KIND kind, uint32_t count, const Bounds& bounds, const Visit& visit)
    {
        isHit = false;
        const BOXTREE* const tree = MESHTREE::Get(trees, mesh, kind, count, bounds);
        if (!tree) {
            for (uint32_t i = 0; i < count; ++i)
                visit(i);
            return isHit;
        }
        const LENSREACH reach(pick, world ? *world : MATRIX3D());
        std::vector<uint32_t> near;
        tree->Search([&](const BOX3D& box) { return reach.Meets(box) ? 0 : BOXTREE::OUT; },
                     [&](uint32_t i) { near.push_back(i); });
        std::ranges::sort(near);
        std::ranges::for_each(near, visit);
        return isHit;
    }

    void HitLine(const POINT3D& a, const POINT3D& b, e3_HITKIND kind, uint32_t index)
    {
        const e3_HITTESTITEM before = pick.hit;
        if (pick.viewport->lens->HitLine(world, &a, &b, &pick))
            Record(kind, index, before);
    }

    // What the lens has written counts only where the section leaves something.
    void Record(e3_HITKIND kind, uint32_t index, const e3_HITTESTITEM& before)
    {
        if (!IsKept(section, pick.hit.point)) {
            pick.hit = before;
            return;
        }
        pick.hit.index = static_cast<int>(index);
        pick.hit.kind = kind;
        isHit = true;
    }

    TOBJ3D& mesh;
    std::shared_ptr<MESHTREE>& trees;
    e3_HITTEST& pick;
    const MATRIX3D* const world;
    const CUTPLANE* const section;
    bool isHit = false;
};

} // namespace

const BOXTREE* TOBJ3D::GetTriangleTree()
{
    return MESHTREE::Get(tree, *this, MESHTREE::TRIANGLES, tricount,
                         [this](uint32_t i) { return Bounds(*this, i); });
}

bool TOBJ3D::HitTest(e3_HITTEST* pick, const MATRIX3D* world)
{
    if (!pointcount)
        return false;
    if (!(cacheflags & e3_CACHE_BOUNDS))
        CalcBoundingBox();
    const MATRIX3D toWorld = world ? *world : MATRIX3D();
    const float within = pick->flags & e3_HIT_TOLERANCE ? pick->tolerance / GetScale(toWorld) : 0;
    const POINT3D margin(within, within, within);
    const uint32_t shows = e3GetRenderMode(GetRenderType(pick->viewport, pick->testNode)).shows;
    // Points and lines are hit beside the ray, too, and the box of a line may have no width.
    const bool asksLens =
        !(shows & RENDER_SHOWS_BOXFACES) && (linecount || !(shows & RENDER_SHOWS_FACES));
    _point3d entry;
    if (!BoxIntRay(bbox.min - margin, bbox.max + margin, pick->localRay, entry) &&
        !(asksLens && LENSREACH(*pick, toWorld).Meets(bbox)))
        return false;

    std::optional<CUTPLANE> cut;
    if (const TSCENE3D* const scene = pick->testNode ? pick->testNode->scene : nullptr;
        scene && scene->clipPlaneNode)
        cut.emplace(*scene);
    const CUTPLANE* const section = cut ? &*cut : nullptr;
    LENSPICK besides(*this, tree, *pick, world, section);
    bool isHit = false;
    if (shows & RENDER_SHOWS_BOXFACES) {
        const _point3d point = toWorld.PointTransform(entry);
        const double depth = (point - pick->ray.origin).Length();
        if (!(depth < pick->hit.depth))
            return false;
        pick->hit.index = 0;
        pick->hit.kind = e3_HITKIND_OBJECT;
        pick->hit.depth = depth;
        pick->hit.point = POINT3D(point);
        pick->hit.normal = {};
        pick->hit.faceData = reinterpret_cast<e3_WORD>(material);
        return true;
    }
    if (shows & RENDER_SHOWS_BOX)
        return besides.BoxEdges();
    if (shows & RENDER_SHOWS_FACES && tricount) {
        TRIANGLEPICK triangles(*this, *pick, toWorld, section,
                               pick->showHidden || IsShowHidden(pick->testNode));
        const BOXTREE* const found = GetTriangleTree();
        isHit = found ? triangles.Search(*found) : triangles.Scan();
    } else if (shows & RENDER_SHOWS_POINTS) {
        isHit = besides.Points();
    } else if (shows & RENDER_SHOWS_EDGES && !(shows & RENDER_SHOWS_FACES)) {
        isHit = besides.Edges();
    }
    return besides.Lines() || isHit;
}
