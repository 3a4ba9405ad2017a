#include "Mesh/E3GCCornerTable.h"

#include "Mesh/E3GCMesh.h"

#include <algorithm>
#include <numeric>

e3_GATHERING::e3_GATHERING(const uint32_t* numbers, uint32_t count, uint32_t limit)
    : numbers(numbers), count(count), limit(limit),
      bounds((size_t(count) + E3_PIECE - 1) / E3_PIECE)
{
    e3Parallel(count, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        const auto [lowest, highest] = std::minmax_element(numbers + begin, numbers + end);
        bounds[begin / E3_PIECE] = {*lowest, *highest};
    });
}

namespace
{

e3_LARGEARRAY<uint32_t> CornerPoints(const e3_MESH& mesh)
{
    e3_LARGEARRAY<uint32_t> points(3 * size_t(mesh.tricount));
    e3Parallel(mesh.tricount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t triangle = begin; triangle < end; ++triangle)
            for (int corner = 0; corner < 3; ++corner)
                points[3 * triangle + corner] = mesh.GetTriPoint(triangle, corner);
    });
    return points;
}

} // namespace

e3_CORNERTABLE::e3_CORNERTABLE(const e3_MESH& mesh)
    : e3_CORNERTABLE(CornerPoints(mesh), mesh.pointcount)
{
}

e3_CORNERTABLE::e3_CORNERTABLE(e3_LARGEARRAY<uint32_t> cornerPoints, uint32_t pointCount)
    : points(std::move(cornerPoints)), starts(size_t(pointCount) + 2, 0), corners(points.size())
{
    // While the corners are filed, each start runs to the next one: so all stand one place later.
    const e3_GATHERING byPoint(points.data(), uint32_t(points.size()), pointCount);
    byPoint.Run([&](uint32_t, uint32_t point) { ++starts[point + 2]; });
    std::partial_sum(starts.begin(), starts.end(), starts.begin());
    byPoint.Run([&](uint32_t corner, uint32_t point) { corners[starts[point + 1]++] = corner; });
}
