// Cuts flat polygons with holes into triangles. The engine creates it under the class name
// "polygon_tesselator".
#include "Foundation/E3GCModule.h"
#include "GCore.h"
#include "GluPolygon.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace
{

constexpr const char* CLASSNAME = "polygon_tesselator";

class PolygonTesselator final : public e3_TESSELATOR
{
public:
    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override { return CLASSNAME; }

    E3RESULT Tesselate(const _point2d* points, const uint32_t* sizes, uint32_t holes,
                       uint32_t* triangleCount, e3_TRIANGLE** list) override
    {
        *triangleCount = 0;
        *list = nullptr;
        const std::span contours(sizes, size_t(holes) + 1);
        const std::span flat(points, std::accumulate(contours.begin(), contours.end(), size_t(0)));
        if (!std::ranges::all_of(flat, [](const _point2d& point) {
                return std::isfinite(point.x) && std::isfinite(point.y);
            }))
            return 0;
        try {
            std::vector<GluPolygon::CORNER> corners;
            corners.reserve(flat.size());
            for (const _point2d& point : flat)
                corners.push_back({point.x, point.y, 0});
            const double up = IsClockwise(flat.first(sizes[0])) ? -1 : 1;
            const std::span<const uint32_t> cut = polygon.Cut(corners, contours, {0, 0, up});
            triangles.resize(cut.size() / 3);
            for (size_t i = 0; i < triangles.size(); ++i) {
                std::copy_n(&cut[3 * i], 3, triangles[i].vertices);
                triangles[i].next = i + 1 < triangles.size() ? &triangles[i + 1] : nullptr;
            }
        } catch (const std::bad_alloc&) {
            return E3_OUTOFMEMORY;
        }
        if (triangles.empty())
            return 0;
        *triangleCount = static_cast<uint32_t>(triangles.size());
        *list = triangles.data();
        return 1;
    }

private:
    // The triangles turn the same way as the outline.
    static bool IsClockwise(std::span<const _point2d> outline)
    {
        double area = 0;
        for (size_t i = 0; i < outline.size(); ++i) {
            const _point2d &a = outline[i], &b = outline[(i + 1) % outline.size()];
            area += a.x * b.y - b.x * a.y;
        }
        return area < 0;
    }

    GluPolygon polygon;
    std::vector<e3_TRIANGLE> triangles;
};

} // namespace

const E3MODULE e3_module = {.classes = {{CLASSNAME, L"Polygon tesselator", 0,
                                         []() -> e3_EXTENSION* { return new PolygonTesselator; }}}};
