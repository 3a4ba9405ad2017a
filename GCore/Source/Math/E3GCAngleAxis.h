// Rotations by an angle (radians) about an axis, and the choice of Euler angles that continue a
// track without a jump. MATRIX3D::SetRotate turns in the sense of SetRotateX, SetRotateY and
// SetRotateZ, while the constructors here read a quaternion the other way round:
// SetRotate(ANGLEAXIS(m)) is the inverse rotation of m.
#pragma once

#include "Math/E3GCPoint.h"

class MATRIX3D;
struct QUAT;

struct ANGLEAXIS {
    POINT3D axis;
    float angle = 0;

    constexpr ANGLEAXIS() = default;
    constexpr ANGLEAXIS(const POINT3D& axis, float angle) : axis(axis), angle(angle) {}

    // No rotation gives the axis (1, 0, 0) and the angle 0.
    explicit ANGLEAXIS(const QUAT& q);
    explicit ANGLEAXIS(const MATRIX3D& m);
    explicit ANGLEAXIS(const POINT3D& euler); // through QUAT(euler), which negates the Y angle

    constexpr bool operator==(const ANGLEAXIS&) const = default;
};

// About the line through center along axis.
struct ANGLEAXISex {
    POINT3D center;
    POINT3D axis;
    float angle = 0;

    constexpr ANGLEAXISex() = default;
    constexpr ANGLEAXISex(const POINT3D& center, const POINT3D& axis, float angle)
        : center(center), axis(axis), angle(angle)
    {
    }

    constexpr bool operator==(const ANGLEAXISex&) const = default;
};

// Among the angle triples that describe the rotation of m, the one nearest to ref. The flag has no
// effect.
POINT3D GetRightAngle(const MATRIX3D& m, POINT3D ref, bool flag);

// The steps of GetRightAngle.
double nearest(double v, double step);                    // the nearest multiple of step
void GetRange(float a, float b, float* out, int& n);      // up to eight angles near a
float dist(const POINT3D& a, const POINT3D& b);           // sum of the absolute differences
bool pc(const POINT3D& a, const POINT3D& b);              // no coordinate differs by more than 1e8
bool CompareMatrix(const MATRIX3D& a, const MATRIX3D& b); // pc of the images of the unit points
