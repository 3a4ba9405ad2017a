// Geometry that pick tests share.
#include "View/E3GCHitTest.h"

#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>
#include <numbers>

e3_PICKCONE::e3_PICKCONE(const e3_HITTEST& pick)
{
    constexpr float PIXELS = 4; // more than any lens allows
    for (const POINT2D& corner : {POINT2D(-PIXELS, -PIXELS), POINT2D(PIXELS, -PIXELS),
                                  POINT2D(-PIXELS, PIXELS), POINT2D(PIXELS, PIXELS)}) {
        RAY3D beside;
        pick.viewport->lens->GetRAY({pick.x + corner.x, pick.y + corner.y}, beside);
        start = std::max(start, (beside.origin - pick.ray.origin).Length());
        growth = std::max(growth, (beside.direction - pick.ray.direction).Length());
    }
}

bool LineToLineDistance(const _point3d& p1, const _point3d& p2, const _point3d& p3,
                        const _point3d& p4, _point3d* pa, _point3d* pb, double* mua, double* mub)
{
    constexpr double EPSILON = 1e-10;
    const auto isZero = [](const _point3d& v) {
        return std::abs(v.x) < EPSILON && std::abs(v.y) < EPSILON && std::abs(v.z) < EPSILON;
    };
    const _point3d p13 = p1 - p3, p43 = p4 - p3, p21 = p2 - p1;
    if (isZero(p43) || isZero(p21))
        return false;
    const double d1343 = Dot(p13, p43), d4321 = Dot(p43, p21), d1321 = Dot(p13, p21);
    const double d4343 = Dot(p43, p43), d2121 = Dot(p21, p21);
    const double denominator = d2121 * d4343 - d4321 * d4321;
    if (!(std::abs(denominator) >= EPSILON)) // parallel
        return false;
    *mua = (d1343 * d4321 - d1321 * d4343) / denominator;
    *mub = (d1343 + d4321 * *mua) / d4343;
    *pa = p1 + p21 * *mua;
    *pb = p3 + p43 * *mub;
    return true;
}

double NormalizeAngle(double angle)
{
    constexpr double TURN = 2 * std::numbers::pi;
    if (angle >= 0 && angle <= TURN)
        return angle;
    const double rest = std::fmod(angle, TURN);
    return rest < 0 ? rest + TURN : rest;
}
