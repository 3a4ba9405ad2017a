#include "Math/E3GCViewMatrix.h"

#include "Math/E3GCMatrix3d.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using std::numbers::pi;

double GetAngleByXY(double x, double y)
{
    if (x < 0 || y > 0 || (x == 0 && y == 0))
        return p_GetAngleByXY(x, y);
    return x == 0 ? -pi / 2 : -atan(std::fabs(y) / std::fabs(x));
}

double p_GetAngleByXY(double x, double y)
{
    if (x == 0)
        return y == 0 ? 0 : y > 0 ? pi / 2 : 3 * pi / 2;
    const double angle = atan(std::fabs(y) / std::fabs(x));
    if (y > 0)
        return x > 0 ? angle : pi - angle;
    return x > 0 ? 2 * pi - angle : pi + angle;
}

namespace
{

// In the precision of the points, angles included: cameras need doubles, while saved orientations
// were made with floats.
template<class Real, class Point>
void FromUpDir(MATRIX3D& m, const Point& origin, const Point& target, const Point& up)
{
    constexpr Real TINY = static_cast<Real>(1e-20);

    Point d = target - origin;
    if (std::fabs(d.x) < TINY && std::fabs(d.y) < TINY && std::fabs(d.z) < TINY)
        d = Point(0, 0, -1);
    // The squares of a tiny vector vanish, so its length may come out below d.y.
    const Real length = d.Length();
    const Real pitch = std::asin(length > 0 ? std::clamp<Real>(d.y / length, -1, 1) : 0);
    const Real yaw = -static_cast<Real>(GetAngleByXY(d.z, d.x));

    const auto build = [&](Real roll) {
        const Real cy = std::cos(yaw), sy = std::sin(yaw);
        const Real cp = std::cos(pitch), sp = std::sin(pitch);
        const Real cr = std::cos(roll), sr = std::sin(roll);
        const Real rows[12] = {
            cy * cr - sy * sp * sr, cy * sr + sy * sp * cr, -sy * cp, -cp * sr, cp * cr, sp,
            sy * cr + cy * sp * sr, sy * sr - cy * sp * cr, cy * cp,  0,        0,       0,
        };
        m = MATRIX3D(rows, 12);
    };
    build(0);
    if (up == origin)
        return;
    const Point q = m.PointTransform(up);
    build(static_cast<Real>(pi / 2 - GetAngleByXY(q.x, q.y)));
}

} // namespace

void MATRIX3D::_FromUpDir(MATRIX3D& m, const POINT3D& origin, const POINT3D& target,
                          const POINT3D& up)
{
    FromUpDir<float>(m, origin, target, up);
}

void GetMatrixFromUpDir(MATRIX3D& m, const _point3d& origin, const _point3d& target,
                        const _point3d& up)
{
    FromUpDir<double>(m, origin, target, up);
}

void GetMatrixFromUpDir(MATRIX3D& m, const POINT3D& origin, const POINT3D& target,
                        const POINT3D& up)
{
    GetMatrixFromUpDir(m, _point3d(origin), _point3d(target), _point3d(up));
}

void MATRIX3D::SetView(const POINT3D& eye, const POINT3D& target, const POINT3D& up)
{
    MATRIX3D view;
    _FromUpDir(view, POINT3D(), target - eye, up - eye);
    Invert(view);
    Offset(eye);
}

void MATRIX3D::Set3DSCamera(const POINT3D& dir, float roll)
{
    const POINT3D d = POINT3D(dir).Normalize();
    const POINT3D up = d.x != 0 || d.y != 0 ? POINT3D(0, 0, 1) : POINT3D(0, 1, 0);
    const POINT3D a = Cross(up, d).Normalize();
    const POINT3D b = Cross(d, a).Normalize();
    const float rows[12] = {a.x, a.y, a.z, b.x, b.y, b.z, d.x, d.y, d.z, 0, 0, 0};
    SetRotateZ(roll);
    Transform(MATRIX3D(rows, 12));
}
