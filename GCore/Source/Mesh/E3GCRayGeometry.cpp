#include "Mesh/E3GCRayGeometry.h"

#include "Math/E3GCBox.h"
#include "Math/E3GCMatrix3d.h"
#include "View/E3GCHitTest.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace
{

constexpr double NEAREST = 1e-6;     // what begins closer to the eye is not hit
constexpr double DEGENERATE = 1e-34; // square of an area

// Whether the ray comes from a side that can be hit; -d when it comes from the front.
bool IsFacing(double towardsNormal, const TRAYTRI& triangle)
{
    return triangle.twosided ? towardsNormal != 0 : towardsNormal < 0;
}

// Where the ray meets the plane of a triangle that can be hit.
bool MeetPlane(const RAY3D& ray, const TRAYTRI& triangle, _point3d& point)
{
    const _point3d &origin = triangle.p[0], e1 = triangle.p[1] - origin,
                   e2 = triangle.p[2] - origin;
    const _point3d normal = Cross(e1, e2);
    const double square = Dot(normal, normal), facing = Dot(normal, ray.direction);
    if (!IsFacing(facing, triangle) || !(square > DEGENERATE))
        return false;
    const double distance = Dot(origin - ray.origin, normal) / facing;
    if (!(distance >= NEAREST))
        return false;
    point = ray.origin + ray.direction * distance;
    return true;
}

// An edge belongs to both of its triangles, which get opposite numbers for it, to the last bit. So
// no ray slips through between them.
bool IsThrough(const RAY3D& ray, const TRAYTRI& triangle)
{
    const _point3d a = triangle.p[0] - ray.origin, b = triangle.p[1] - ray.origin,
                   c = triangle.p[2] - ray.origin;
    const double ab = Dot(Cross(a, b), ray.direction), bc = Dot(Cross(b, c), ray.direction),
                 ca = Dot(Cross(c, a), ray.direction);
    return (ab >= 0 && bc >= 0 && ca >= 0) || (ab <= 0 && bc <= 0 && ca <= 0);
}

} // namespace

bool box_tri_test(double min, double max, double origin, double direction, double& near,
                  double& far)
{
    if (direction == 0)
        return origin >= min && origin <= max;
    const auto [first, second] =
        std::minmax({(min - origin) / direction, (max - origin) / direction});
    near = std::max(near, first);
    far = std::min(far, second);
    return true;
}

bool BoxIntRay(const POINT3D& min, const POINT3D& max, const RAY3D& ray, _point3d& hit)
{
    double near = -1e20, far = 1e20;
    for (int axis = 0; axis < 3; ++axis)
        if (!box_tri_test(min[axis], max[axis], ray.origin[axis], ray.direction[axis], near, far))
            return false;
    if (near > far)
        return false;
    hit = ray.origin + ray.direction * near;
    return true;
}

float GetScale(const MATRIX3D& world)
{
    const auto scale = static_cast<float>(std::cbrt(std::fabs(world.Det())));
    return std::isfinite(scale) && scale > 0 ? scale : 1;
}

bool RayTriIntersect(const RAY3D* ray, const TRAYTRI* triangle, _point3d& hit)
{
    return MeetPlane(*ray, *triangle, hit) && IsThrough(*ray, *triangle);
}

bool RayTriIntersect2(const RAY3D* ray, const TRAYTRI* triangle, _point3d& hit, float tolerance,
                      float& distance)
{
    distance = 0;
    _point3d point;
    if (!MeetPlane(*ray, *triangle, point))
        return false;
    BOX3D box;
    for (const _point3d& corner : triangle->p)
        box += POINT3D(corner);
    const POINT3D margin(tolerance, tolerance, tolerance);
    _point3d entry;
    if (!BoxIntRay(box.min - margin, box.max + margin, *ray, entry))
        return false;
    if (IsThrough(*ray, *triangle)) {
        hit = point;
        return true;
    }
    // 0 says that no edge was found.
    if (PointTriangleDistance(point, POINT3D(ray->origin), triangle, hit, distance))
        distance = std::max(distance, std::numeric_limits<float>::min());
    return false;
}

bool PointTriangleDistance(const _point3d& point, const POINT3D& origin, const TRAYTRI* triangle,
                           _point3d& closest, float& distance)
{
    POINT3D best;
    float least = 0;
    for (int i = 0; i < 3; ++i) {
        POINT3D onEdge;
        float length;
        if (!LineLineDistance3D(POINT3D(point), origin, POINT3D(triangle->p[i]),
                                POINT3D(triangle->p[(i + 1) % 3]), onEdge, length))
            return false;
        if (i == 0 || length < least) {
            best = onEdge;
            least = length;
        }
    }
    closest = best;
    distance = least;
    return true;
}

bool LineLineDistance3D(const POINT3D& p0, const POINT3D& p1, const POINT3D& q0, const POINT3D& q1,
                        POINT3D& closest, float& distance)
{
    constexpr float PARALLEL = 1e-7f; // also between the edges of parts that are far smaller than 1

    const POINT3D u = p1 - p0, v = q1 - q0, w = p0 - q0;
    const float a = Dot(u, u), b = Dot(u, v), c = Dot(v, v), d = Dot(u, w), e = Dot(v, w);
    const float det = a * c - b * b;

    // The places on both segments as fractions s and t; where one would lie outside, the other is
    // found anew from the end.
    float s = 0.5f, sRange = 1, t = 0.5f, tRange = 1;
    if (det > PARALLEL * std::min(a * c, 1.0f)) {
        s = b * e - c * d;
        t = a * e - b * d;
        sRange = tRange = det;
        if (s < 0) {
            s = 0;
            t = e;
            tRange = c;
        } else if (s > sRange) {
            s = sRange;
            t = e + b;
            tRange = c;
        }
    }
    if (t < 0 || t > tRange) {
        const float toEnd = t < 0 ? -d : b - d;
        t = t < 0 ? 0 : tRange;
        if (toEnd < 0) {
            s = 0;
        } else if (toEnd > a) {
            s = sRange;
        } else {
            s = toEnd;
            sRange = a;
        }
    }
    const float onP = s == 0 ? 0 : s / sRange, onQ = t == 0 ? 0 : t / tRange; // ranges may be 0
    closest = q0 + v * onQ;
    distance = (w + u * onP - v * onQ).Length();
    return true;
}
