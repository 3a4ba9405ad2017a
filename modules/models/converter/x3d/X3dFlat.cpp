#include "Math/E3GCBox.h"
#include "X3dShape.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numbers>

namespace
{

using PLACES = std::vector<POINT2D>;

constexpr float TURN = 2 * std::numbers::pi_v<float>;

// Round to the left. Its ends are one point when it goes all the way.
PLACES GetArc(float radius, float begin, float end)
{
    constexpr float NOTHING = 1e-4f; // what rounding leaves of an angle
    const float angle = end - begin;
    const bool isWhole = std::abs(angle) < NOTHING || std::abs(angle) > TURN - NOTHING;
    const float way = isWhole ? TURN : angle < 0 ? angle + TURN : angle;
    PLACES arc;
    for (uint32_t i = 0; i <= X3DSTEPS; ++i) {
        const float at = begin + way * float(i) / X3DSTEPS;
        arc.emplace_back(radius * std::cos(at), radius * std::sin(at));
    }
    if (isWhole)
        arc.back() = arc.front();
    return arc;
}

PLACES ReadArc(const pugi::xml_node& from)
{
    return GetArc(from.attribute("radius").as_float(1), from.attribute("startAngle").as_float(0),
                  from.attribute("endAngle").as_float(TURN / 4));
}

PLACES ReadClosedArc(const pugi::xml_node& from)
{
    PLACES outline = ReadArc(from);
    if (outline.front() == outline.back())
        outline.pop_back();
    else if (!strstr(from.attribute("closureType").value(), "CHORD"))
        outline.emplace_back(0, 0);
    return outline;
}

PLACES ReadCircle(const pugi::xml_node& from)
{
    return GetArc(from.attribute("radius").as_float(1), 0, TURN);
}

// A strip between two circles, of which the inner one may be a point.
PLACES ReadDisk(const pugi::xml_node& from)
{
    const PLACES inner = GetArc(from.attribute("innerRadius").as_float(0), 0, TURN),
                 outer = GetArc(from.attribute("outerRadius").as_float(1), 0, TURN);
    PLACES strip;
    for (size_t i = 0; i < outer.size(); ++i)
        strip.insert(strip.end(), {inner[i], outer[i]});
    return strip;
}

PLACES ReadRectangle(const pugi::xml_node& from)
{
    const POINT2D size = ReadPlace(from.attribute("size"), {2, 2});
    const float x = size.x / 2, y = size.y / 2;
    return {{-x, -y}, {x, -y}, {x, y}, {-x, y}};
}

constexpr struct {
    std::string_view name;
    X3DSHAPE::KIND kind;
    PLACES (*read)(const pugi::xml_node& from);
} FLATS[] = {
    {"Arc2D", X3DSHAPE::LINE, ReadArc},
    {"ArcClose2D", X3DSHAPE::FACE, ReadClosedArc},
    {"Circle2D", X3DSHAPE::LINE, ReadCircle},
    {"Disk2D", X3DSHAPE::STRIP, ReadDisk},
    {"Polyline2D", X3DSHAPE::LINE,
     [](auto& from) { return ReadPlaces(from.attribute("lineSegments")); }},
    {"Polypoint2D", X3DSHAPE::POINTS,
     [](auto& from) { return ReadPlaces(from.attribute("point")); }},
    {"Rectangle2D", X3DSHAPE::FACE, ReadRectangle},
    {"TriangleSet2D", X3DSHAPE::TRIANGLES,
     [](auto& from) { return ReadPlaces(from.attribute("vertices")); }},
};

} // namespace

// Flat shapes lie at z = 0. A picture covers the box around them.
bool AddX3dFlat(X3DSHAPE& shape, const pugi::xml_node& from)
{
    const auto flat = std::ranges::find(FLATS, std::string_view(from.name()),
                                        [](const auto& row) { return row.name; });
    if (flat == std::end(FLATS))
        return false;
    shape.kind = flat->kind;
    std::vector<POINT3D> points;
    BOX3D box;
    for (const POINT2D& place : flat->read(from)) {
        points.emplace_back(place.x, place.y, 0);
        box.Add(points.back());
    }
    const POINT3D size = box.max - box.min;
    PLACES picture;
    for (const POINT3D& point : points)
        picture.emplace_back((point.x - box.min.x) / std::max(size.x, FLT_MIN),
                             (point.y - box.min.y) / std::max(size.y, FLT_MIN));
    shape.AddOutline(points, picture);
    return true;
}
