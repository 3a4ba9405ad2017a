// What all readers of meshes do with faces.
#pragma once

#include "Foundation/E3GCMemory.h"
#include "Keep.h"
#include "Math/E3GCMatrix3d.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

constexpr size_t MOSTCORNERS = 16383; // of a face of the engine

// Into triangles: numbers of the outline's points. None when it can't be cut.
std::vector<uint32_t> CutLargeFace(std::span<const POINT3D> outline);

// Equal places are known by their bits. A zero may have come as -0, or as what rounding leaves of
// it, as at the seams of cylinders and the poles of balls.
inline POINT3D WithCleanZeros(POINT3D point)
{
    constexpr float NOTHING = 1e-12f; // beside the point's largest number, or 1 near the origin
    const auto& [x, y, z] = point;
    const float largest = std::max({std::abs(x), std::abs(y), std::abs(z)});
    const float least = NOTHING * std::clamp(largest, 1.f, 1e6f); // it may be infinite
    for (float* const number : {&point.x, &point.y, &point.z})
        if (std::abs(*number) <= least)
            *number = 0;
    return point;
}

// Maps have larger numbers, of which floats keep only metres.
constexpr double FAR = 1e5;

// The points of a mesh. If they lie far away, they are told from one amid them, where its node
// stands then.
inline e3_LARGEARRAY<POINT3D> BringNear(const auto& from, MATRIX3D& place)
{
    if (from.empty())
        return {};
    auto origin = from[from.size() / 2];
    const bool isFar = std::max({std::abs(origin.x), std::abs(origin.y), std::abs(origin.z)}) > FAR;
    for (int i = 0; i < 3; ++i)
        place.m[3][i] = origin[i] = isFar && std::isfinite(origin[i]) ? std::round(origin[i]) : 0;
    e3_LARGEARRAY<POINT3D> points(from.size());
    std::ranges::transform(from, points.begin(), [&](const auto& point) {
        const auto at = point - origin;
        return WithCleanZeros({float(at.x), float(at.y), float(at.z)});
    });
    return points;
}

// In how many places the corners lie, at most 3: a face needs as many. place(corner) numbers them.
template<class Place> int CountPlaces(std::span<const uint32_t> corners, const Place& place)
{
    if (corners.empty())
        return 0;
    const uint32_t first = place(corners[0]);
    uint32_t second = first;
    for (const uint32_t corner : corners) {
        const uint32_t next = place(corner);
        if (second == first)
            second = next;
        else if (next != first && next != second)
            return 3;
    }
    return second == first ? 1 : 2;
}

// Values of faces; one that all have is kept once.
inline std::span<const uint32_t> KeepValues(e3_LARGEARRAY<uint32_t>&& values)
{
    if (!values.empty() && std::ranges::all_of(values, [&](uint32_t v) { return v == values[0]; }))
        values.resize(1);
    return Keep(std::move(values));
}
