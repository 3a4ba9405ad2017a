#include "Tools/V4CTesselator.h"

#include <cmath>
#include <gtest/gtest.h>
#include <vector>

namespace
{

using Contour = std::vector<std::pair<double, double>>;

struct Polygon {
    explicit Polygon(const std::vector<Contour>& contours) : vertices(1)
    {
        for (const Contour& contour : contours) {
            sizes.push_back(int(contour.size()));
            for (const auto& [x, y] : contour)
                vertices.push_back({x, y});
        }
        triangles.resize(vertices.size() + 2 * contours.size());
    }

    int Triangulate()
    {
        return v4c_char_tesselator::triangulate_polygon(
            int(sizes.size()), sizes.data(), reinterpret_cast<const double(*)[2]>(vertices.data()),
            reinterpret_cast<int(*)[3]>(triangles.data()));
    }
    double Area(int triangle) const
    {
        const auto& [a, b, c] = triangles[triangle].corners;
        const Point &p = vertices[a], &q = vertices[b], &r = vertices[c];
        return ((q.x - p.x) * (r.y - p.y) - (q.y - p.y) * (r.x - p.x)) / 2;
    }

    struct Point {
        double x, y;
    };
    struct Triangle {
        int corners[3];
    };
    std::vector<int> sizes;
    std::vector<Point> vertices;
    std::vector<Triangle> triangles;
};

Contour Star(int points, double inner)
{
    Contour star;
    for (int i = 0; i < points; ++i) {
        const double angle = 2 * M_PI * i / points, radius = i % 2 ? inner : 1;
        star.emplace_back(radius * std::cos(angle), radius * std::sin(angle));
    }
    return star;
}

const Contour SQUARE = {{0, 0}, {4, 0}, {4, 4}, {0, 4}};
const Contour HOLE = {{1, 1}, {1, 3}, {3, 3}, {3, 1}};

// The edges are inserted in another order each time, so each polygon is tried often.
TEST(Tesselator, CoversPolygonsInEveryOrder)
{
    const double starArea = 20 * std::sin(2 * M_PI / 40) * 0.5;
    const struct {
        const char* name;
        std::vector<Contour> contours;
        int triangles;
        double area;
    } cases[] = {
        {"square", {SQUARE}, 2, 16},
        {"square with a hole", {SQUARE, HOLE}, 8, 12},
        {"U", {{{0, 0}, {3, 0}, {3, 3}, {2, 3}, {2, 1}, {1, 1}, {1, 3}, {0, 3}}}, 6, 7},
        {"star", {Star(40, 0.5)}, 38, starArea},
        {"two holes",
         {{{0, 0}, {7, 0}, {7, 4}, {0, 4}}, HOLE, {{4, 1}, {4, 3}, {6, 3}, {6, 1}}},
         14,
         20},
    };
    for (const auto& [name, contours, count, area] : cases) {
        SCOPED_TRACE(name);
        for (int order = 0; order < 200; ++order) {
            Polygon polygon(contours);
            ASSERT_EQ(polygon.Triangulate(), count);
            double sum = 0;
            for (int i = 0; i < count; ++i) {
                ASSERT_GT(polygon.Area(i), 0) << i;
                sum += polygon.Area(i);
            }
            ASSERT_NEAR(sum, area, 1e-9);
        }
    }
}

TEST(Tesselator, TellsWhatIsInside)
{
    ASSERT_EQ(Polygon({SQUARE, HOLE}).Triangulate(), 8);
    const struct {
        double point[2];
        bool inside;
    } cases[] = {
        {{0.5, 0.5}, true}, {{3.5, 2}, true}, {{2, 2}, false}, {{5, 5}, false}, {{1, 2}, false}};
    for (const auto& [point, inside] : cases)
        EXPECT_EQ(v4c_char_tesselator::is_point_inside_polygon(point), inside) << point[0];
}

TEST(Tesselator, RefusesWhatItCannotCover)
{
    EXPECT_EQ(Polygon({Star(1999, 0.9)}).Triangulate(), 1997);
    const std::vector<Contour> refused[] = {
        {},
        {Star(2000, 0.9)},
        {{{0, 0}, {1, 1}}},
        {SQUARE, {{1, 1}}},
        {{{0, 4}, {4, 4}, {4, 0}, {0, 0}}}, // clockwise
    };
    for (const std::vector<Contour>& contours : refused)
        EXPECT_EQ(Polygon(contours).Triangulate(), 0) << &contours - refused;
    // These may be covered somehow, but must come to an end within the tables.
    for (int order = 0; order < 100; ++order) {
        Polygon({SQUARE, {{3, 1}, {3, 3}, {5, 3}, {5, 1}}}).Triangulate();
        Polygon({{{0, 0}, {1, 0}, {2, 0}}}).Triangulate();
        Polygon({{{0, 0}, {4, 4}, {4, 0}, {0, 4}}}).Triangulate();
        Polygon({{{0, 0}, {4, 0}, {4, 0}, {4, 4}, {0, 4}}}).Triangulate();
    }
}

} // namespace
