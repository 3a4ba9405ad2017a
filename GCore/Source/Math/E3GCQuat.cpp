#include "Math/E3GCQuat.h"

#include "Math/E3GCAffine.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCEuler.h"
#include "Math/E3GCMatrix3d.h"

#include <cmath>
#include <numbers>

namespace
{

float SquaredLength(const QUAT& q) { return q.w * q.w + q.x * q.x + q.y * q.y + q.z * q.z; }

} // namespace

QUAT::QUAT(const MATRIX3D& m)
{
    const HQUAT q = Qt_FromMatrix(m.m);
    *this = {static_cast<float>(q.x), static_cast<float>(q.y), static_cast<float>(q.z),
             static_cast<float>(q.w)};
}

QUAT::QUAT(const POINT3D& euler)
{
    MATRIX3D rotation;
    rotation.SetRotate(POINT3D(euler.x, -euler.y, euler.z));
    *this = QUAT(rotation);
}

QUAT::QUAT(const ANGLEAXIS& r)
{
    MATRIX3D rotation;
    rotation.SetRotate(r);
    *this = QUAT(rotation);
}

// Each spin lengthens the way from a to b by half a turn of the quaternion, a whole one of the
// rotation.
QUAT::QUAT(float t, const QUAT& a, const QUAT& b, int spin)
{
    constexpr double NEARLYEQUAL = 0.001;

    double cosine = a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
    const bool isOpposite = cosine < 0;
    cosine = std::fmin(std::fabs(cosine), 1);
    const bool isNear = 1 - cosine < NEARLYEQUAL;
    float first = 1 - t, second = t;
    if (!isNear) {
        const double theta = acos(cosine);
        const double phi = theta + spin * std::numbers::pi;
        first = static_cast<float>(sin(theta - t * phi) / sin(theta));
        second = static_cast<float>(sin(t * phi) / sin(theta));
    }
    if (isOpposite)
        second = -second;
    const auto mix = [&](float from, float to) {
        const float part = second * to;
        return static_cast<float>(static_cast<double>(first) * from + part);
    };
    *this = {mix(a.x, b.x), mix(a.y, b.y), mix(a.z, b.z), mix(a.w, b.w)};
    if (isNear) // the straight way between them runs inside the sphere of rotations
        Normalize();
}

float QUAT::Length() const
{
    return static_cast<float>(sqrt(static_cast<double>(SquaredLength(*this))));
}

void QUAT::Normalize()
{
    const float length = Length();
    if (length != 0)
        *this = {x / length, y / length, z / length, w / length};
}

void QUAT::Invert()
{
    const double square = SquaredLength(*this);
    if (square > 0)
        *this = Qt_Scale(QUAT(-x, -y, -z, w), 1 / square);
}

void QUAT::Flip()
{
    MATRIX3D rotation;
    rotation.SetRotate(*this);
    rotation.Flip();
    rotation.GetRotate(*this);
}

POINT3D QUAT::GetEulerAngles(int order) const
{
    const EULERANGLES angles = Eul_FromQuat({x, y, z, w}, convEulTypes(order));
    return POINT3D(_point3d(angles.x, angles.y, angles.z));
}

QUAT operator*(const QUAT& a, const QUAT& b)
{
    return {a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y,
            a.w * b.y + a.y * b.w + a.z * b.x - a.x * b.z,
            a.w * b.z + a.z * b.w + a.x * b.y - a.y * b.x,
            a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z};
}

QUAT operator/(const QUAT& a, const QUAT& b)
{
    const float square = SquaredLength(b);
    QUAT quotient = a * QUAT(-b.x, -b.y, -b.z, b.w);
    if (square != 0)
        quotient = {quotient.x / square, quotient.y / square, quotient.z / square,
                    quotient.w / square};
    quotient.Normalize();
    return quotient;
}

QUAT Qt_Scale(QUAT q, double s)
{
    return {static_cast<float>(q.x * s), static_cast<float>(q.y * s), static_cast<float>(q.z * s),
            static_cast<float>(q.w * s)};
}
