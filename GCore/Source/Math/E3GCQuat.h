// Rotation quaternions. The matrix of a quaternion is what MATRIX3D::SetRotate builds: a turn by
// angle a about the unit axis u, in the sense of SetRotateX, SetRotateY and SetRotateZ, is
// (-u sin(a/2), cos(a/2)). a * b is the matrix of a times the matrix of b: a turns first.
#pragma once

#include "Math/E3GCPoint.h"

struct ANGLEAXIS;
class MATRIX3D;

struct QUAT {
    // Not the identity, which is (0, 0, 0, 1).
    float x = 0, y = 0, z = 1, w = 0;

    constexpr QUAT() = default;
    constexpr QUAT(float x, float y, float z, float w) : x(x), y(y), z(z), w(w) {}

    explicit QUAT(const POINT3D& euler); // radians about X, Y and Z, with the Y angle negated
    explicit QUAT(const MATRIX3D& m);    // the rotation part of m
    explicit QUAT(const ANGLEAXIS& r);   // the length of the axis doesn't matter

    // From a (t = 0) to b (t = 1) along the sphere, with spin extra whole turns of the rotation.
    QUAT(float t, const QUAT& a, const QUAT& b, int spin);

    constexpr bool operator==(const QUAT&) const = default;

    float Length() const;
    void Normalize(); // zero stays zero, as in Invert
    void Invert();
    void Flip(); // exchanges the Y and Z axes of the rotation

    // order: an engine order code, see E3GCEuler.h. The components are read in the opposite sense
    // to MATRIX3D::GetEulerAngles: these are the angles of the inverse rotation.
    POINT3D GetEulerAngles(int order) const;
};

QUAT operator*(const QUAT& a, const QUAT& b);
QUAT operator/(const QUAT& a, const QUAT& b); // a times the inverse of b, normalised
QUAT Qt_Scale(QUAT q, double s);
