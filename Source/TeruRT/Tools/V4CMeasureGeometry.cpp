#include "Tools/V4CMeasureGeometry.h"

#include "GCore.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace
{

// Of two directions u and v: uu vv - uv uv is the square of their sine, for lengths of 1. Edges of
// tiny parts are far shorter.
bool AreParallel(float determinant, float uu, float vv)
{
    return !(determinant > 1e-10f * std::min(uu * vv, 1.0f));
}

POINT3D Unit(POINT3D vector) { return vector.Normalize(); }

// Where two collinear segments touch. A stretch that they share is no point.
bool TouchingPoint(const POINT3D& a0, const POINT3D& a1, const POINT3D& b0, const POINT3D& b1,
                   POINT3D& out)
{
    const POINT3D u = a1 - a0, v = b1 - b0, w = a0 - b0;
    const bool aIsPoint = Dot(u, u) == 0, bIsPoint = Dot(v, v) == 0;
    if (aIsPoint || bIsPoint) {
        const bool touch = aIsPoint && bIsPoint ? a0 == b0
                           : aIsPoint           ? inSegment(a0, b0, b1)
                                                : inSegment(b0, a0, a1);
        if (touch)
            out = aIsPoint ? a0 : b0;
        return touch;
    }
    const int axis = v.x != 0 ? 0 : 1;
    const auto [first, last] = std::minmax({w[axis] / v[axis], (a1 - b0)[axis] / v[axis]});
    if (first > 1 || last < 0)
        return false;
    const float start = std::max(first, 0.0f);
    if (start != std::min(last, 1.0f))
        return false;
    out = b0 + v * start;
    return true;
}

} // namespace

// The point lies on the segment's line already, so one coordinate tells.
bool inSegment(const POINT3D& p, const POINT3D& s0, const POINT3D& s1)
{
    const int axis = s0.x != s1.x ? 0 : 1;
    return std::min(s0[axis], s1[axis]) <= p[axis] && p[axis] <= std::max(s0[axis], s1[axis]);
}

namespace measure
{

bool line_line_intersection_2d(const POINT3D& a0, const POINT3D& a1, const POINT3D& b0,
                               const POINT3D& b1, POINT3D* out)
{
    constexpr double SINE_OF_ONE_DEGREE = 0.01745;
    if (!out)
        return false;
    const auto cross = [](const POINT3D& a, const POINT3D& b) { return a.x * b.y - a.y * b.x; };
    const POINT3D u = a1 - a0, v = b1 - b0, w = a0 - b0;
    if (std::abs(cross(Unit(u), Unit(v))) >= SINE_OF_ONE_DEGREE) {
        *out = a0 + u * (cross(v, w) / cross(u, v));
        return true;
    }
    if (cross(u, w) != 0 || cross(v, w) != 0)
        return false;
    return TouchingPoint(a0, a1, b0, b1, *out);
}

bool point_line_distance(const POINT3D& p, const POINT3D& a, const POINT3D& b, POINT3D& foot,
                         float& distance, bool clamp)
{
    const POINT3D v = b - a;
    const float along = Dot(p - a, v), whole = Dot(v, v);
    const bool before = clamp && along <= 0, behind = clamp && whole <= along;
    if (before || whole == 0)
        foot = a;
    else
        foot = behind ? b : a + v * (along / whole);
    distance = (p - foot).Length();
    return !before && !behind;
}

float line_line_perp_distance(const POINT3D& a0, const POINT3D& a1, const POINT3D& b0,
                              const POINT3D& b1)
{
    const POINT3D u = a1 - a0, v = b1 - b0, w = a0 - b0;
    const float uu = Dot(u, u), uv = Dot(u, v), vv = Dot(v, v), uw = Dot(u, w), vw = Dot(v, w);
    const float determinant = uu * vv - uv * uv;
    float s = 0, t = 0;
    if (!AreParallel(determinant, uu, vv)) {
        s = (uv * vw - vv * uw) / determinant;
        t = (uu * vw - uv * uw) / determinant;
    } else if (uv > vv) {
        t = uw / uv;
    } else if (vv > 0) {
        t = vw / vv;
    }
    // Each on its own, so the two aren't always the closest pair.
    return (w + u * std::clamp(s, 0.0f, 1.0f) - v * std::clamp(t, 0.0f, 1.0f)).Length();
}

bool ray_plane_intersect(const RAY3D& ray, const POINT3D& normal, const POINT3D& q, POINT3D* out)
{
    const POINT3D origin(ray.origin), direction(ray.direction);
    const float slope = Dot(normal, direction);
    if (std::abs(slope) < 1e-8)
        return false;
    const POINT3D hit = origin + direction * (-Dot(normal, origin - q) / slope);
    if (Dot(hit - origin, direction) < 0)
        return false;
    if (out)
        *out = hit;
    return true;
}

bool circle_from_3_points(const POINT3D& a, const POINT3D& b, const POINT3D& c, POINT3D& centre,
                          POINT3D& normal, POINT3D& centreToA, POINT3D& centreToC)
{
    normal = Cross(c - b, a - b);
    if (normal.Length() < 1e-8)
        return false;
    normal.Normalize();
    // From the middle of a-b along its bisector to the plane that halves b-c.
    const POINT3D middle = (a + b) * 0.5f, bisector = Cross(a - b, normal), chord = c - b;
    const float slope = Dot(bisector, chord);
    const float t = std::abs(slope) > 1e-8 ? Dot((b + c) * 0.5f - middle, chord) / slope : 0;
    centre = middle + bisector * t;
    centreToA = a - centre;
    centreToC = c - centre;
    return true;
}

float angle_between_vectors(POINT3D u, POINT3D v)
{
    u.Normalize();
    v.Normalize();
    const float cosine = Dot(u, v), sine = Cross(u, v).Length();
    if (std::abs(cosine) < 0.0001)
        return std::numbers::pi_v<float> / 2;
    return std::atan2(sine, cosine);
}

float screen_to_model_distance(float pixels, const POINT3D& p, TSCENE3D* scene)
{
    e3_VIEWPORT* const viewport = scene->activeViewport;
    if (!viewport || !viewport->lens)
        return 0;
    POINT3D beside = p;
    viewport->lens->WorldToView(beside);
    beside.x += pixels;
    viewport->lens->ViewToWorld(beside);
    return (p - beside).Length();
}

POINT3D perpendicular_point_projection(const POINT3D& p, const POINT3D& direction, const POINT3D& q)
{
    const float square = Dot(direction, direction);
    if (square < 1e-7)
        return {};
    return p + direction * (-Dot(direction, p - q) / square);
}

bool ray_line_distance(const RAY3D* ray, const POINT3D& a, const POINT3D& b, float& distance,
                       POINT3D* out)
{
    const POINT3D direction(ray->direction), u = b - a, w = a - POINT3D(ray->origin);
    const float uu = Dot(u, u), ur = Dot(u, direction), rr = Dot(direction, direction);
    const float uw = Dot(u, w), rw = Dot(direction, w);
    const float determinant = uu * rr - ur * ur;
    if (AreParallel(determinant, uu, rr))
        return false;
    const float s = std::clamp((ur * rw - rr * uw) / determinant, 0.0f, 1.0f);
    const float t = (uu * rw - ur * uw) / determinant; // behind the origin too
    if (out)
        *out = a + u * s;
    distance = (w + u * s - direction * t).Length();
    return true;
}

float seen_distance(const RAY3D& ray, double depth, const POINT3D& a, const POINT3D& b,
                    POINT3D* place)
{
    if (depth == 0) {
        float distance;
        return ray_line_distance(&ray, a, b, distance, place) ? distance : INFINITY;
    }
    constexpr double NEAREST = 1e-4; // of the depth of the farther end: the rest isn't seen
    _point3d ends[] = {a - ray.origin, b - ray.origin};
    double depths[] = {Dot(ends[0], ray.direction), Dot(ends[1], ray.direction)};
    const double nearest = NEAREST * std::max(depths[0], depths[1]);
    if (!(nearest > 0))
        return INFINITY;
    for (const int end : {0, 1})
        if (depths[end] < nearest) {
            const double hidden = (nearest - depths[end]) / (depths[1 - end] - depths[end]);
            ends[end] = ends[end] + (ends[1 - end] - ends[end]) * hidden;
            depths[end] = nearest;
        }

    // Both as they are seen at a depth of 1.
    const _point3d from = ends[0] / depths[0] - ray.direction;
    const _point3d way = ends[1] / depths[1] - ray.direction - from;
    const double square = Dot(way, way);
    const double part = square > 0 ? std::clamp(-Dot(from, way) / square, 0.0, 1.0) : 0;
    if (place) { // the half that is nearer to the eye is seen larger
        const double share = part * depths[0] / (part * depths[0] + (1 - part) * depths[1]);
        *place = POINT3D(ray.origin + ends[0] + (ends[1] - ends[0]) * share);
    }
    return float((from + way * part).Length() * depth);
}

bool ray_intersect_cyl(const POINT3D& origin, const POINT3D& direction, const POINT3D& axisPoint,
                       const POINT3D& axisDirection, float radius, POINT3D& out)
{
    const POINT3D fromAxis = origin - axisPoint, across = Cross(direction, axisDirection);
    const float sine = across.Length();
    if (sine < 0.0001f)
        return false;
    const POINT3D normal = Unit(across);
    const float nearest = std::abs(Dot(fromAxis, normal)); // of the ray's line and the axis
    if (nearest > radius)
        return false;
    const float middle = -Dot(Cross(fromAxis, axisDirection), normal) / sine;
    const float halfChord = float(std::sqrt(double(radius * radius - nearest * nearest)));
    const float inward = Dot(direction, Unit(Cross(normal, axisDirection)));
    out = origin + direction * (middle - std::abs(halfChord / inward));
    return true;
}

// From the first corner: far from the origin, the rounding of a sum over places would be all of it.
_point3d polygon_normal(std::span<const POINT3D> corners)
{
    _point3d sum;
    for (size_t i = 2; i < corners.size(); ++i)
        sum += Cross(_point3d(corners[i - 1]) - corners[0], _point3d(corners[i]) - corners[0]);
    return sum;
}

POINT3D get_view_direction(TSCENE3D* scene, const POINT3D& place)
{
    e3_VIEWPORT* const viewport = scene->activeViewport;
    if (!viewport || !viewport->lens)
        return {0, 0, 1};
    RAY3D ray;
    const POINT2D middle = {viewport->left + viewport->width * 0.5f,
                            viewport->top + viewport->height * 0.5f};
    if (!viewport->lens->GetRAY(middle, ray))
        return {0, 0, 1};
    return viewport->lens->IsOrtho() ? POINT3D(ray.direction) : Unit(place - POINT3D(ray.origin));
}

double length_tolerance(double smallest, std::initializer_list<float> extents)
{
    constexpr double PRECISION = 1e-5;
    return std::max(smallest, PRECISION * std::max(extents));
}

} // namespace measure
