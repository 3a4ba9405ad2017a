#include "Math/E3GCPoint.h"

#include "common/Saturate.h"
#include "Foundation/E3GCStream.h"
#include "Math/E3GCMatrix3d.h"
#include "Math/E3GCQuat.h"
#include "Math/E3GCViewMatrix.h"

#include <cmath>
#include <numbers>

using std::numbers::pi;

// --- Single precision: squares are summed in float, so that equal vectors have equal lengths on
// every path that compares them.

namespace
{

float SquaredLength(const POINT3D& p) { return p.x * p.x + p.y * p.y + p.z * p.z; }
double SquaredLength(const _point3d& p) { return p.x * p.x + p.y * p.y + p.z * p.z; }

template<class Point, class Real> void LimitEach(Point& p, Real min, Real max)
{
    for (int axis = 0; axis < 3; ++axis)
        p[axis] = p[axis] < min ? min : p[axis] > max ? max : p[axis];
}

template<class Point> Point& AbsEach(Point& p)
{
    for (int axis = 0; axis < 3; ++axis)
        if (p[axis] < 0)
            p[axis] = -p[axis];
    return p;
}

// A direction of length 1 is left bit for bit as it is.
template<class Point> Point& NormalizeEach(Point& p)
{
    if (SquaredLength(p) == 1)
        return p;
    const auto length = p.Length();
    return p = length == 0 ? Point(0, 0, 1) : p / length;
}

} // namespace

float POINT3D::Length() const
{
    return static_cast<float>(sqrt(static_cast<double>(SquaredLength(*this))));
}

double _point3d::Length() const { return sqrt(SquaredLength(*this)); }

POINT3D& POINT3D::Normalize() { return NormalizeEach(*this); }
_point3d& _point3d::Normalize() { return NormalizeEach(*this); }
void POINT3D::Limit(float min, float max) { LimitEach(*this, min, max); }
void _point3d::Limit(double min, double max) { LimitEach(*this, min, max); }
POINT3D& POINT3D::ABS() { return AbsEach(*this); }
_point3d& _point3d::ABS() { return AbsEach(*this); }

void _round(double& v, double step)
{
    if (!(step > 0))
        return;
    v = v > 0 ? floor(v / step + 0.5) * step : -floor(-v / step + 0.5) * step;
}

void _round(float& v, float step)
{
    double wide = v;
    _round(wide, static_cast<double>(step));
    v = static_cast<float>(wide);
}

void POINT3D::Round(float step)
{
    for (int axis = 0; axis < 3; ++axis)
        _round((*this)[axis], step);
}

void _point3d::Round(double step)
{
    for (int axis = 0; axis < 3; ++axis)
        _round((*this)[axis], step);
}

void POINT3D::Swap(int mode)
{
    constexpr int ORDERS[][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};
    if (mode < 0 || mode >= static_cast<int>(std::size(ORDERS)))
        return;
    const auto& order = ORDERS[mode];
    const POINT3D old = *this;
    *this = {old[order[0]], old[order[1]], old[order[2]]};
}

POINT3D::POINT3D(const QUAT& q)
{
    MATRIX3D rotation;
    rotation.SetRotate(q);
    rotation.GetRotate(*this);
}

int POINT3D::Save(e3_STREAM* stream, unsigned short id) const
{
    if (id)
        stream->NewChunk(id);
    const bool isWritten = stream->_WriteData(&x, 3, sizeof x);
    if (id)
        stream->CloseChunk();
    return isWritten ? 1 : E3_FAILED;
}

int POINT3D::Load(e3_STREAM* stream) { return stream->_ReadData(&x, 3, sizeof x) ? 1 : E3_FAILED; }

// --- Packed normals. Angles are rounded to a ten-thousandth first, so that noise in the last bits
// doesn't change the packed value.

unsigned int POINT3D::EncodeNormal(unsigned int steps) const
{
    constexpr double GRAIN = 0.0001;

    const _point3d d(*this);
    double azimuth = p_GetAngleByXY(d.x, d.y);
    double polar = p_GetAngleByXY(d.z, sqrt(d.x * d.x + d.y * d.y));
    const auto unwind = [](double& angle) {
        if (angle >= 2 * pi)
            angle -= 2 * pi;
    };
    unwind(polar);
    unwind(azimuth);
    _round(azimuth, GRAIN);
    _round(polar, GRAIN);
    unwind(polar);
    unwind(azimuth);
    if (sin(polar) == 0)
        azimuth = 0;
    const auto a = Saturate<uint32_t>(azimuth / (2 * pi) * steps + 0.5);
    const auto p = Saturate<uint32_t>(polar / pi * steps + 0.5);
    return (a & 0xFFFF) | p << 16;
}

void POINT3D::DecodeNormal(unsigned int packed, unsigned int steps)
{
    const double azimuth = (packed & 0xFFFF) / static_cast<double>(steps) * 2 * pi;
    const double polar = (packed >> 16) / static_cast<double>(steps) * pi;
    *this = POINT3D(_point3d(cos(azimuth) * sin(polar), sin(azimuth) * sin(polar), cos(polar)));
}
