#include "X3dShape.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numbers>

namespace
{

// On a circle about Y, which begins at the back and goes round to the left, seen from above.
POINT3D OnCircle(uint32_t step, float radius, float height)
{
    const float angle = 2 * std::numbers::pi_v<float> * float(step % X3DSTEPS) / X3DSTEPS;
    return {-radius * std::sin(angle), height, -radius * std::cos(angle)};
}

void AddDisk(X3DSHAPE& shape, float radius, float height, bool isUp)
{
    std::vector<POINT3D> outline;
    std::vector<POINT2D> picture;
    for (uint32_t i = 0; i < X3DSTEPS; ++i) {
        const POINT3D point = OnCircle(isUp ? i : X3DSTEPS - i, 1, height);
        outline.push_back({radius * point.x, height, radius * point.z});
        picture.emplace_back((1 + point.x) / 2, (isUp ? 1 - point.z : 1 + point.z) / 2);
    }
    shape.AddOutline(outline, picture);
}

void AddBox(X3DSHAPE& shape, const pugi::xml_node& from)
{
    const POINT3D size = ReadPoint(from.attribute("size"), {2, 2, 2}) * 0.5f;
    constexpr struct {
        POINT3D right, up, out;
    } SIDES[] = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}},  {{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}},
                 {{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}, {{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}},
                 {{1, 0, 0}, {0, 0, -1}, {0, 1, 0}}, {{1, 0, 0}, {0, 0, 1}, {0, -1, 0}}};
    for (const auto& [right, up, out] : SIDES)
        shape.AddGrid(2, 2, [&](uint32_t column, uint32_t row) {
            const POINT3D corner =
                out + right * (2 * float(column) - 1) + up * (2 * float(row) - 1);
            return POINT3D(size.x * corner.x, size.y * corner.y, size.z * corner.z);
        });
}

void AddSphere(X3DSHAPE& shape, const pugi::xml_node& from)
{
    const float radius = from.attribute("radius").as_float(1);
    constexpr uint32_t ROWS = X3DSTEPS / 2;
    shape.AddGrid(X3DSTEPS + 1, ROWS + 1, [&](uint32_t column, uint32_t row) {
        const float angle = std::numbers::pi_v<float> * float(row) / ROWS; // from below
        const float around = row % ROWS ? radius * std::sin(angle) : 0;
        return OnCircle(column, around, -radius * std::cos(angle));
    });
}

// Cylinders, and cones, whose top is a point.
void AddColumn(X3DSHAPE& shape, const pugi::xml_node& from, float bottom, float top)
{
    const float height = from.attribute("height").as_float(2) / 2;
    if (from.attribute("side").as_bool(true))
        shape.AddGrid(X3DSTEPS + 1, 2, [&](uint32_t column, uint32_t row) {
            return row ? OnCircle(column, top, height) : OnCircle(column, bottom, -height);
        });
    if (from.attribute("bottom").as_bool(true))
        AddDisk(shape, bottom, -height, false);
    if (top > 0 && from.attribute("top").as_bool(true))
        AddDisk(shape, top, height, true);
}

void AddCylinder(X3DSHAPE& shape, const pugi::xml_node& from)
{
    const float radius = from.attribute("radius").as_float(1);
    AddColumn(shape, from, radius, radius);
}

void AddCone(X3DSHAPE& shape, const pugi::xml_node& from)
{
    AddColumn(shape, from, from.attribute("bottomRadius").as_float(1), 0);
}

void AddElevation(X3DSHAPE& shape, const pugi::xml_node& from)
{
    const auto columns = from.attribute("xDimension").as_uint(),
               rows = from.attribute("zDimension").as_uint();
    const float across = from.attribute("xSpacing").as_float(1),
                along = from.attribute("zSpacing").as_float(1);
    const std::vector<float> heights = ReadNumbers<float>(from.attribute("height"));
    if (columns < 2 || rows < 2 || heights.size() / columns < rows)
        return;
    // Its rows come towards those who look from above.
    shape.AddGrid(columns, rows, [&](uint32_t column, uint32_t row) {
        return POINT3D(across * float(column), heights[size_t(row) * columns + column],
                       along * float(row));
    });
    for (const auto& [begin, end] : shape.runs)
        std::reverse(&shape.points.indices[begin], &shape.points.indices[begin] + (end - begin));
}

float GetLength(const POINT3D& v) { return std::sqrt(Dot(v, v)); }

// The axes in which an outline stands at each point of the way that it goes.
struct AXES {
    POINT3D x, y, z;
};

std::vector<AXES> GetAxes(const std::vector<POINT3D>& way)
{
    const size_t last = way.size() - 1;
    const bool isClosed = way[0] == way[last];
    std::vector<AXES> axes(way.size());
    POINT3D side; // the last one that was known
    for (size_t i = 0; i <= last; ++i) {
        const POINT3D& before = i ? way[i - 1] : isClosed ? way[last - 1] : way[0];
        const POINT3D& next = i < last ? way[i + 1] : isClosed ? way[1] : way[last];
        axes[i].y = next - before;
        axes[i].z = Cross(next - way[i], before - way[i]);
        const float bend = GetLength(axes[i].z);
        if (bend <= 1e-6f * Dot(axes[i].y, axes[i].y)) // straight on
            axes[i].z = side;
        else
            side = axes[i].z = axes[i].z * ((Dot(axes[i].z, side) < 0 ? -1 : 1) / bend);
        axes[i].y *= 1 / std::max(GetLength(axes[i].y), FLT_MIN);
    }
    const auto known = std::ranges::find_if(axes, [](const AXES& a) { return a.z != POINT3D(); });
    POINT3D first = known == axes.end() ? POINT3D() : known->z;
    if (known == axes.end()) { // a straight way turns them as it turns Y
        const POINT3D& y = axes[0].y;
        first = y.y > -1 ? POINT3D(-y.x * y.z / (1 + y.y), -y.z, 1 - y.z * y.z / (1 + y.y))
                         : POINT3D(0, 0, -1);
    }
    for (AXES& each : axes) {
        if (each.z == POINT3D())
            each.z = first;
        each.x = Cross(each.y, each.z);
    }
    return axes;
}

void AddExtrusion(X3DSHAPE& shape, const pugi::xml_node& from)
{
    std::vector<POINT2D> outline = ReadPlaces(from.attribute("crossSection"));
    std::vector<POINT3D> way = ReadPoints(from.attribute("spine"));
    if (outline.empty())
        outline = {{1, 1}, {1, -1}, {-1, -1}, {-1, 1}, {1, 1}};
    if (way.empty())
        way = {{0, 0, 0}, {0, 1, 0}};
    if (outline.size() < 2 || way.size() < 2)
        return;
    const std::vector<POINT2D> scales = ReadPlaces(from.attribute("scale"));
    const std::vector<aiMatrix4x4> turns = ReadTurns(from.attribute("orientation"));
    const std::vector<AXES> axes = GetAxes(way);
    std::vector<std::vector<POINT3D>> rows(way.size());
    for (size_t i = 0; i < way.size(); ++i) // the last scale and turn stand for all that follow
        for (const POINT2D& point : outline) {
            const POINT2D scale =
                scales.empty() ? POINT2D(1, 1) : scales[std::min(i, scales.size() - 1)];
            aiVector3D at(point.x * scale.x, 0, point.y * scale.y);
            at *= turns.empty() ? aiMatrix4x4() : turns[std::min(i, turns.size() - 1)];
            rows[i].push_back(way[i] + axes[i].x * at.x + axes[i].y * at.y + axes[i].z * at.z);
        }
    shape.AddGrid(uint32_t(outline.size()), uint32_t(way.size()),
                  [&](uint32_t column, uint32_t row) { return rows[row][column]; });

    if (outline.front() == outline.back()) { // a face closes by itself
        outline.pop_back();
        rows.front().pop_back();
        rows.back().pop_back();
    }
    if (from.attribute("endCap").as_bool(true))
        shape.AddOutline(rows.back(), outline);
    std::ranges::reverse(rows.front());
    std::ranges::reverse(outline);
    if (from.attribute("beginCap").as_bool(true))
        shape.AddOutline(rows.front(), outline);
}

constexpr struct {
    std::string_view name;
    void (*add)(X3DSHAPE& shape, const pugi::xml_node& from);
} SOLIDS[] = {
    {"Box", AddBox},
    {"Cone", AddCone},
    {"Cylinder", AddCylinder},
    {"ElevationGrid", AddElevation},
    {"Extrusion", AddExtrusion},
    {"Sphere", AddSphere},
};

} // namespace

bool AddX3dSolid(X3DSHAPE& shape, const pugi::xml_node& from)
{
    const auto solid = std::ranges::find(SOLIDS, std::string_view(from.name()),
                                         [](const auto& row) { return row.name; });
    if (solid != std::end(SOLIDS))
        solid->add(shape, from);
    return solid != std::end(SOLIDS);
}
