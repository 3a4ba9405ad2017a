#include "Faces.h"
#include "modules/polygon_tesselator/GluPolygon.h"

#include <cmath>

std::vector<uint32_t> CutLargeFace(std::span<const POINT3D> outline)
{
    std::vector<GluPolygon::CORNER> corners;
    for (const POINT3D& place : outline) {
        if (!std::isfinite(place.x + place.y + place.z))
            return {};
        corners.push_back({place.x, place.y, place.z});
    }
    GluPolygon polygon;
    const std::span<const uint32_t> cut = polygon.Cut(corners, {{uint32_t(corners.size())}}, {});
    return {cut.begin(), cut.end()};
}
