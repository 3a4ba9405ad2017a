// Snaps to the outline that the scene's clip plane cuts out of the model: to its arcs, and to its
// straight runs and their ends.
#include "Mesh/E3GCCornerTable.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"
#include "Tools/V4CMeasureGeometry.h"
#include "Tools/V4CSnapFinders.h"
#include "Tools/V4CZQSnapObserver.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>

namespace
{

constexpr uint32_t NONE = ~0u;
constexpr size_t FEWEST_POINTS = 8; // of an arc

// The lines of the outline as segments between points, an end of one after the other.
class OUTLINE
{
public:
    explicit OUTLINE(const e3_MESH& mesh) : mesh(mesh), ends(Ends(mesh), mesh.pointcount) {}

    uint32_t SegmentCount() const { return uint32_t(ends.points.size() / 2); }
    uint32_t Start(uint32_t segment) const { return ends.points[2 * segment]; }
    uint32_t End(uint32_t segment) const { return ends.points[2 * segment + 1]; }
    uint32_t Across(uint32_t segment, uint32_t point) const // its other end
    {
        return Start(segment) == point ? End(segment) : Start(segment);
    }
    const POINT3D& At(uint32_t point) const { return mesh.points[point]; }

    // The first of the other segments at a point that fits, or none.
    template<class Fits> uint32_t Next(uint32_t point, uint32_t segment, const Fits& fits) const
    {
        for (const uint32_t end : ends.At(point))
            if (end / 2 != segment && fits(end / 2))
                return end / 2;
        return NONE;
    }

private:
    static e3_LARGEARRAY<uint32_t> Ends(const e3_MESH& mesh)
    {
        e3_LARGEARRAY<uint32_t> points;
        for (uint32_t line = 0; line < mesh.linecount; ++line)
            for (uint32_t k = 0; k + 1 < mesh.GetLineSize(line); ++k)
                points.insert(points.end(), {mesh.lines[line][k], mesh.lines[line][k + 1]});
        return points;
    }

    const e3_MESH& mesh;
    const e3_CORNERTABLE ends;
};

// Whether the outline bends at b as the arc does. On a circle that is large enough lies also a
// short arc with the straight line beside it.
bool BendsLike(const V4CSnapCirArc& arc, const POINT3D& a, const POINT3D& b, const POINT3D& c)
{
    const POINT3D u = b - a, v = c - b;
    const float bend = 2 * Cross(u, v).Length() / (u.Length() * v.Length() * (c - a).Length());
    return std::abs(bend * arc.mRadius - 1) < 0.5f;
}

// What of the outline goes on from a segment as an arc, first from one of its ends.
std::vector<POINT3D> GrowArc(const OUTLINE& outline, uint32_t seed, uint32_t end,
                             const POINT3D& normal)
{
    V4CSnapCirArc arc;
    std::vector<POINT3D>& points = arc.mPolyline;
    const uint32_t ends[] = {end, outline.Across(seed, end)};
    points = {outline.At(ends[1]), outline.At(ends[0])};
    for (const uint32_t from : ends) {
        bool isRound = false;
        size_t fitted = 0; // the circle is found anew when the arc has grown by an eighth
        for (uint32_t point = from, segment = seed; points.size() <= outline.SegmentCount();) {
            if (points.size() > 2 && points.size() >= fitted + fitted / 8) {
                // All points of a regular outline but the closing one give no new circle.
                isRound = v4csnap::InterpolateCircularPolyline(arc, &normal) || isRound;
                fitted = points.size();
            }
            segment = outline.Next(point, segment, [](uint32_t) { return true; });
            if (segment == NONE || segment == seed)
                break;
            point = outline.Across(segment, point);
            const POINT3D &next = outline.At(point), &last = points.back();
            if (isRound ? !arc.IsOnCircle(next) || !BendsLike(arc, points.end()[-2], last, next)
                        : points.size() >= FEWEST_POINTS - 1)
                break;
            points.push_back(next);
        }
        std::ranges::reverse(points);
        if (points.front() == points.back())
            break; // all around
    }
    return std::move(points);
}

// The arc through a segment, or null where the outline isn't round. At an arc's end, only one way
// to grow it begins along the arc.
std::unique_ptr<V4CSnapCirArc> FindArc(const OUTLINE& outline, uint32_t seed, const POINT3D& normal)
{
    auto arc = std::make_unique<V4CSnapCirArc>();
    arc->mKind = V4CSnapGeometry::kCircularArc;
    for (const uint32_t end : {outline.End(seed), outline.Start(seed)})
        if (auto points = GrowArc(outline, seed, end, normal);
            points.size() > arc->mPolyline.size())
            arc->mPolyline = std::move(points);
    const bool isArc = arc->mPolyline.size() >= FEWEST_POINTS &&
                       v4csnap::InterpolateCircularPolyline(*arc, &normal) &&
                       std::ranges::all_of(arc->mPolyline, [&](const POINT3D& point) {
                           return arc->IsOnCircle(point);
                       });
    return isArc ? std::move(arc) : nullptr;
}

// The last point of the straight run that goes on from a segment's end.
uint32_t FindEnd(const OUTLINE& outline, uint32_t segment, uint32_t point)
{
    const POINT3D back = outline.At(outline.Across(segment, point));
    const POINT3D direction = (outline.At(point) - back).Normalize();
    for (uint32_t budget = outline.SegmentCount(); budget; --budget) {
        segment = outline.Next(point, segment, [&](uint32_t next) {
            const POINT3D ahead =
                (outline.At(outline.Across(next, point)) - outline.At(point)).Normalize();
            return Dot(ahead, direction) > 0 && Cross(ahead, direction).Length() < 1e-4;
        });
        if (segment == NONE)
            break;
        point = outline.Across(segment, point);
    }
    return point;
}

POINT3D PlaneNormal(e3_NODE& clipPlane)
{
    MATRIX3D world;
    clipPlane.GetWorldMatrix(&world, e3_WORLD_EXTRA);
    return Cross(world.VectorTransform(POINT3D(1, 0, 0)), world.VectorTransform(POINT3D(0, 1, 0)))
        .Normalize();
}

} // namespace

std::unique_ptr<V4CSnap> V4CZQSnapObserver::HitTestXSection(float x, float y) const
{
    RAY3D ray;
    if (!mScene->crossSection || !mScene->clipPlaneNode ||
        !mScene->activeViewport->lens->GetRAY({x, y}, ray))
        return nullptr;
    const auto reach = [&](const POINT3D& at) {
        return measure::screen_to_model_distance(float(mTolerance3D), at, mScene);
    };
    const bool isFromEye = !mScene->activeViewport->lens->IsOrtho();
    const OUTLINE outline(*mScene->crossSection);
    uint32_t seed = NONE;
    float nearest = INFINITY;
    POINT3D cursor;
    for (uint32_t segment = 0; segment < outline.SegmentCount(); ++segment) {
        POINT3D point;
        const float distance =
            measure::seen_distance(ray, isFromEye, outline.At(outline.Start(segment)),
                                   outline.At(outline.End(segment)), &point);
        if (distance < nearest) {
            seed = segment;
            nearest = distance;
            cursor = point;
        }
    }
    if (seed == NONE || PixelsBetween(cursor, {x, y}) >= mTolerance3D)
        return nullptr;

    const POINT3D normal = PlaneNormal(*mScene->clipPlaneNode);
    if (std::unique_ptr<V4CSnapCirArc> arc = FindArc(outline, seed, normal))
        return std::make_unique<V4CEdgeSnap>(std::move(arc), nullptr, cursor, normal);

    auto run = std::make_unique<V4CSnapGeometry>();
    run->mStart = outline.At(FindEnd(outline, seed, outline.Start(seed)));
    run->mEnd = outline.At(FindEnd(outline, seed, outline.End(seed)));
    const bool isAtStart = (cursor - run->mStart).Length() <= (cursor - run->mEnd).Length();
    const POINT3D corner = isAtStart ? run->mStart : run->mEnd;
    if ((cursor - corner).Length() < reach(corner))
        return std::make_unique<V4CEdgeEndpointSnap>(std::move(run), isAtStart, nullptr, normal);
    return std::make_unique<V4CEdgeSnap>(std::move(run), nullptr, cursor, normal);
}
