#include "Scene/E3GCSceneGeometry.h"

#include "common/Saturate.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCMatrix3d.h"

#include <algorithm>
#include <cmath>

void GetBoundPoints(const POINT3D* min, const POINT3D* max, POINT3D* corners)
{
    for (int i = 0; i < 8; ++i)
        corners[i] = {i & 1 ? max->x : min->x, i & 2 ? max->y : min->y, i & 4 ? max->z : min->z};
}

void AddBox(BOX3D& bounds, const BOX3D& box, const MATRIX3D* matrix)
{
    if (!matrix || box.IsEmpty()) {
        bounds.Add(box);
        return;
    }
    POINT3D corners[8];
    GetBoundPoints(&box.min, &box.max, corners);
    for (const POINT3D& corner : corners)
        bounds.Add(matrix->PointTransform(corner));
}

void RotatePoints3d(const ANGLEAXISex* rotation, const POINT3D* from, POINT3D* to, int count)
{
    MATRIX3D matrix;
    matrix.SetRotate(*rotation);
    matrix.TransformPoints(from, to, count);
}

namespace
{

// The length of (b - a) x (c - a), which is made a unit vector; 0 for a triangle without area.
double UnitNormal(const POINT3D* a, const POINT3D* b, const POINT3D* c, _point3d& normal)
{
    normal = Cross(_point3d(*b - *a), _point3d(*c - *a));
    const double length = normal.Length();
    normal = length ? normal / length : _point3d(1, 1, 1);
    return length;
}

} // namespace

bool CalcABCD(const POINT3D* a, const POINT3D* b, const POINT3D* c, double& A, double& B, double& C,
              double& D)
{
    _point3d normal;
    const bool hasArea = UnitNormal(a, b, c, normal) != 0;
    A = normal.x;
    B = normal.y;
    C = normal.z;
    D = hasArea ? 0 : 1;
    return hasArea;
}

bool _CalcABCD(const POINT3D* a, const POINT3D* b, const POINT3D* c, double& A, double& B,
               double& C, double& D)
{
    _point3d normal;
    const double length = UnitNormal(a, b, c, normal);
    A = normal.x;
    B = normal.y;
    C = normal.z;
    D = length ? -Dot(*a, Cross(*b, *c)) / length : 1;
    return length != 0;
}

bool CalcABCDf(const POINT3D* a, const POINT3D* b, const POINT3D* c, float& A, float& B, float& C)
{
    _point3d normal;
    const bool hasArea = UnitNormal(a, b, c, normal) != 0;
    A = static_cast<float>(normal.x);
    B = static_cast<float>(normal.y);
    C = static_cast<float>(normal.z);
    return hasArea;
}

bool PointNearLine(const POINT3D& a, const POINT3D& b, const POINT2D& point)
{
    constexpr float AROUND = 3; // pixels around the ends, and around upright and level lines
    constexpr float HALF = 2;   // of the square that a slanted line must cross

    const auto isOutside = [](float value, float end1, float end2) {
        const auto [low, high] = std::minmax({Saturate<int>(end1), Saturate<int>(end2)});
        return !(value > low - AROUND && value < high + AROUND);
    };
    if (isOutside(point.x, a.x, b.x) || isOutside(point.y, a.y, b.y))
        return false;
    if (a.x == b.x)
        return std::fabs(point.x - a.x) <= AROUND;
    if (a.y == b.y)
        return std::fabs(point.y - a.y) <= AROUND;

    const float slope = (b.y - a.y) / (b.x - a.x);
    const auto crossesSide = [&](float side) {
        const float y = a.y + slope * (point.x + side - a.x);
        const float x = a.x + (point.y + side - a.y) / slope;
        return std::fabs(y - point.y) <= HALF || std::fabs(x - point.x) <= HALF;
    };
    return crossesSide(-HALF) || crossesSide(HALF);
}
