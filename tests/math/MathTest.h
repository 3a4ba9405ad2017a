// Comparisons within a tolerance.
#pragma once

#include "GCore.h"

#include <array>
#include <gmock/gmock.h>
#include <numbers>

using std::numbers::pi;

inline MATRIX3D Rows(const std::array<double, 16>& rows) { return MATRIX3D(rows.data(), 16); }

inline void EXPECT_POINT(const POINT3D& point, const POINT3D& expected, double tolerance)
{
    for (int axis = 0; axis < 3; ++axis)
        EXPECT_NEAR(point[axis], expected[axis], tolerance) << "on axis " << axis;
}

inline void EXPECT_MATRIX(const MATRIX3D& matrix, const MATRIX3D& expected, double tolerance)
{
    for (int i = 0; i < 16; ++i)
        EXPECT_NEAR(matrix.m[i / 4][i % 4], expected.m[i / 4][i % 4], tolerance)
            << "row " << i / 4 << ", column " << i % 4;
}

inline void EXPECT_QUAT(const QUAT& q, const QUAT& expected, double tolerance)
{
    EXPECT_NEAR(q.x, expected.x, tolerance);
    EXPECT_NEAR(q.y, expected.y, tolerance);
    EXPECT_NEAR(q.z, expected.z, tolerance);
    EXPECT_NEAR(q.w, expected.w, tolerance);
}
