// Axis-aligned bounds. An empty box is inside out (min 1e38, max -1e38), so that adding the first
// point needs no special case and adding an empty box changes nothing.
#pragma once

#include "Math/E3GCPoint.h"

struct BOX3D {
    POINT3D min{1e38f, 1e38f, 1e38f};
    POINT3D max{-1e38f, -1e38f, -1e38f};

    constexpr bool operator==(const BOX3D&) const = default;
    constexpr bool IsEmpty() const { return max.x < min.x; }

    constexpr void Add(const POINT3D& p)
    {
        for (int axis = 0; axis < 3; ++axis) {
            if (p[axis] < min[axis])
                min[axis] = p[axis];
            if (p[axis] > max[axis])
                max[axis] = p[axis];
        }
    }

    constexpr void Add(const BOX3D& box)
    {
        for (int axis = 0; axis < 3; ++axis) {
            if (box.min[axis] < min[axis])
                min[axis] = box.min[axis];
            if (box.max[axis] > max[axis])
                max[axis] = box.max[axis];
        }
    }

    constexpr BOX3D& operator+=(const POINT3D& p) { return Add(p), *this; }
    constexpr BOX3D& operator+=(const BOX3D& box) { return Add(box), *this; }
};
