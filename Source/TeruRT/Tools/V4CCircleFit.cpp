// The circle that lies nearest to some points.
#include "Tools/V4CMeasureGeometry.h"
#include "Tools/V4CSnapFinders.h"

#include <cmath>

namespace v4csnap
{

namespace
{

// Means of products of the points' offsets x and y from their middle, and of z = x^2 + y^2.
struct MOMENTS {
    explicit MOMENTS(const std::vector<_point2d>& points)
    {
        const double share = 1.0 / double(points.size());
        for (const _point2d& point : points)
            middle = middle + point * share;
        for (const _point2d& point : points) {
            const _point2d at = point - middle;
            const double square = at.x * at.x + at.y * at.y;
            xx += at.x * at.x * share;
            yy += at.y * at.y * share;
            xy += at.x * at.y * share;
            xz += at.x * square * share;
            yz += at.y * square * share;
            zz += square * square * share;
        }
    }

    _point2d middle;
    double xx = 0, yy = 0, xy = 0, xz = 0, yz = 0, zz = 0;
};

// Solves (a - l) x + c y = xz, c x + (b - l) y = yz for the offset of the centre. The l that fits
// best is a root of a polynomial of the fourth degree, and z itself for points on a circle.
bool FindCentre(const MOMENTS& m, _point2d& centre)
{
    const double z = m.xx + m.yy;
    const double a = 3 * m.xx + m.yy, b = m.xx + 3 * m.yy, c = 2 * m.xy;
    const double a2 = (a * b - m.zz - c * c) / (z * z);
    const double a1 = ((a + b) * m.zz - 2 * (m.xz * m.xz + m.yz * m.yz)) / (z * z * z);
    const double a0 =
        (m.zz * (c * c - a * b) + 2 * (m.xz * m.xz * b + m.yz * m.yz * a) - 4 * m.xz * m.yz * c) /
        (z * z * z * z);
    double root = 1; // of x^4 - 4 x^3 + a2 x^2 + a1 x + a0
    for (int step = 0; step < 5; ++step)
        root -= ((((root - 4) * root + a2) * root + a1) * root + a0) /
                (((4 * root - 12) * root + 2 * a2) * root + a1);

    const double l = root * z, determinant = (a - l) * (b - l) - c * c;
    if (!(std::abs(determinant) >= 1e-8) || !(std::abs(a - l) >= 1e-8))
        return false;
    const double y = (m.yz * (a - l) - c * m.xz) / determinant;
    centre = m.middle + _point2d((m.xz - c * y) / (a - l), y);
    return true;
}

} // namespace

bool InterpolateCircularPolyline(V4CSnapCirArc& arc, const POINT3D* planeNormal)
{
    const std::vector<POINT3D>& points = arc.mPolyline;
    if (points.size() <= 2)
        return false;
    _point3d normal = planeNormal ? _point3d(*planeNormal) : measure::polygon_normal(points);
    if (!(normal.Length() >= 1e-8))
        return false;
    normal.Normalize();

    // The axes of the plane: u leads from the middle to the point that is farthest from it.
    _point3d middle;
    for (const POINT3D& point : points)
        middle += _point3d(point) / double(points.size());
    std::vector<_point3d> offsets;
    _point3d u = points[0] - middle;
    double farthest = u.Length();
    for (const POINT3D& point : points) {
        const _point3d offset = point - middle;
        offsets.push_back(offset - normal * Dot(normal, offset));
        if (offsets.back().Length() > farthest) {
            u = offsets.back();
            farthest = u.Length();
        }
    }
    const _point3d v = Cross(normal, u);
    if (!(Dot(u, u) >= 1e-9) || !(Dot(v, v) >= 1e-9))
        return false;
    std::vector<_point2d> flat;
    for (const _point3d& offset : offsets)
        flat.emplace_back(Dot(offset, u) / Dot(u, u), Dot(offset, v) / Dot(v, v));

    // A closed rim fits well, but so would the six edges of a nut. Points on a line have no spread
    // between the axes.
    constexpr size_t FEWEST_POINTS_OF_A_RIM = 9;
    const bool isClosed = (points.front() - points.back()).Length() <= farthest / 1000;
    const MOMENTS moments(flat);
    if (isClosed ? points.size() < FEWEST_POINTS_OF_A_RIM
                 : std::abs(moments.xy) * double(points.size()) < 1e-8)
        return false;
    _point2d centre;
    if (!FindCentre(moments, centre))
        return false;
    arc.mNormal = POINT3D(normal);
    arc.mCenter = POINT3D(middle + u * centre.x + v * centre.y);
    arc.mRadius = (arc.mCenter - points[0]).Length();
    return true;
}

} // namespace v4csnap
