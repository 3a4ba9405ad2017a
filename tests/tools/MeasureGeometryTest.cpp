#include "GCore.h"
#include "TestScene.h"
#include "TestView.h"
#include "Tools/V4CMeasureGeometry.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <optional>

namespace
{

constexpr float HALF_TURN = std::numbers::pi_v<float>;

void ExpectNear(const POINT3D& read, const POINT3D& expected)
{
    EXPECT_LT((read - expected).Length(), 1e-5f)
        << read.x << ' ' << read.y << ' ' << read.z << " is not " << expected.x << ' ' << expected.y
        << ' ' << expected.z;
}

TEST(MeasureGeometry, CrossesLinesInThePlane)
{
    const float degree = HALF_TURN / 180 * 1.0001f;
    const struct {
        const char* name;
        POINT3D a0, a1, b0, b1;
        std::optional<POINT3D> crossing;
    } cases[] = {
        {"beyond the segment", {0, 0, 0}, {1, 0, 0}, {5, -1, 0}, {5, 1, 0}, {{5, 0, 0}}},
        {"height of the first line", {0, 0, 5}, {2, 0, 7}, {1, -1, 0}, {1, 1, 0}, {{1, 0, 6}}},
        {"parallel", {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {}},
        {"overlapping", {0, 0, 0}, {2, 0, 0}, {1, 0, 0}, {3, 0, 0}, {}},
        {"end to end", {0, 0, 0}, {2, 0, 0}, {2, 0, 0}, {3, 0, 0}, {{2, 0, 0}}},
        {"end to end, upright", {0, 2, 0}, {0, 0, 0}, {0, 2, 0}, {0, 3, 0}, {{0, 2, 0}}},
        {"apart on one line", {0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {}},
        {"point on a segment", {1, 0, 0}, {1, 0, 0}, {0, 0, 0}, {2, 0, 0}, {{1, 0, 0}}},
        {"segment over a point", {0, 0, 0}, {2, 0, 0}, {1, 0, 0}, {1, 0, 0}, {{1, 0, 0}}},
        {"equal points", {1, 2, 3}, {1, 2, 3}, {1, 2, 3}, {1, 2, 3}, {{1, 2, 3}}},
        {"points of two heights", {1, 2, 3}, {1, 2, 3}, {1, 2, 4}, {1, 2, 4}, {}},
        {"half a degree", {0, 0, 0}, {1, 0.01f, 0}, {0, 0, 0}, {1, 0.02f, 0}, {}},
        {"one degree", {0, 0, 0}, {1, 0, 0}, {0, 0, 0}, {1, std::tan(degree), 0}, {{0, 0, 0}}},
    };
    for (const auto& [name, a0, a1, b0, b1, crossing] : cases) {
        SCOPED_TRACE(name);
        POINT3D out(7, 7, 7);
        EXPECT_EQ(measure::line_line_intersection_2d(a0, a1, b0, b1, &out), crossing.has_value());
        ExpectNear(out, crossing.value_or(POINT3D(7, 7, 7)));
        EXPECT_FALSE(measure::line_line_intersection_2d(a0, a1, b0, b1, nullptr));
    }
}

TEST(MeasureGeometry, MeasuresBetweenPointsAndLines)
{
    const struct {
        POINT3D p, b; // the line starts at the origin
        bool clamp, inside;
        POINT3D foot;
        float distance;
    } cases[] = {
        {{-1, 1, 0}, {2, 0, 0}, true, false, {0, 0, 0}, std::sqrt(2.0f)},
        {{3, 1, 0}, {2, 0, 0}, true, false, {2, 0, 0}, std::sqrt(2.0f)},
        {{3, 1, 0}, {2, 0, 0}, false, true, {3, 0, 0}, 1},
        {{1, 0, 2}, {2, 0, 0}, true, true, {1, 0, 0}, 2},
        {{0, 3, 0}, {0, 0, 0}, true, false, {0, 0, 0}, 3},
        {{0, 3, 0}, {0, 0, 0}, false, true, {0, 0, 0}, 3}, // a line without a direction
    };
    for (const auto& [p, b, clamp, inside, expected, length] : cases) {
        POINT3D foot;
        float distance = 0;
        EXPECT_EQ(measure::point_line_distance(p, {}, b, foot, distance, clamp), inside);
        ExpectNear(foot, expected);
        EXPECT_FLOAT_EQ(distance, length);
    }

    const POINT3D a(2, 0, 0);
    const float root = std::sqrt(10.0f);
    EXPECT_FLOAT_EQ(measure::line_line_perp_distance({}, a, {5, 1, 1}, {5, -1, 1}), root);
    EXPECT_FLOAT_EQ(measure::line_line_perp_distance({}, a, {3, 1, 0}, {5, 1, 0}), root);
    EXPECT_FLOAT_EQ(measure::line_line_perp_distance({}, a, {0, 3, 0}, {0, 3, 0}), 3);

    ExpectNear(measure::perpendicular_point_projection({0, 1, 0}, {2, 0, 0}, {5, 5, 0}), {5, 1, 0});
    ExpectNear(measure::perpendicular_point_projection({0, 1, 0}, {0, 0.0003f, 0}, {5, 5, 0}), {});
}

TEST(MeasureGeometry, MeetsPlanesSegmentsAndCylindersWithRays)
{
    const RAY3D ray{{0, 0, 5}, {0, 0, -1}}, away{{0, 0, 5}, {0, 0, 1}};
    POINT3D hit;
    EXPECT_TRUE(measure::ray_plane_intersect(ray, {0, 0, 1}, {9, 9, 2}, &hit));
    ExpectNear(hit, {0, 0, 2});
    EXPECT_FALSE(measure::ray_plane_intersect(away, {0, 0, 1}, {9, 9, 2}, &hit));
    EXPECT_FALSE(measure::ray_plane_intersect(ray, {1, 0, 0}, {9, 9, 2}, &hit));

    float distance = 0;
    for (const RAY3D& either : {ray, away}) {
        EXPECT_TRUE(measure::ray_line_distance(&either, {1, -1, 0}, {1, 3, 0}, distance, &hit));
        ExpectNear(hit, {1, 0, 0});
        EXPECT_FLOAT_EQ(distance, 1);
    }
    EXPECT_FALSE(measure::ray_line_distance(&ray, {1, 0, 0}, {1, 0, 4}, distance, &hit));
    EXPECT_FLOAT_EQ(measure::seen_distance(ray, 10, {1, -1, 0}, {1, 3, 0}, nullptr), 2);
    EXPECT_EQ(measure::seen_distance(ray, 10, {1, -1, 6}, {1, 3, 6}, nullptr), INFINITY);

    const struct {
        POINT3D origin;
        std::optional<POINT3D> entry;
    } cases[] = {{{-5, 0, 0}, {{-1, 0, 0}}},
                 {{-5, 1, 0}, {{0, 1, 0}}},
                 {{0, 0, 0}, {{-1, 0, 0}}}, // behind the origin
                 {{-5, 1.01f, 0}, {}}};
    for (const auto& [origin, entry] : cases) {
        const bool met =
            measure::ray_intersect_cyl(origin, {1, 0, 0}, {0, 0, 3}, {0, 0, 1}, 1, hit);
        EXPECT_EQ(met, entry.has_value());
        if (entry)
            ExpectNear(hit, *entry);
    }
    EXPECT_FALSE(measure::ray_intersect_cyl({}, {0, 0, 1}, {}, {0, 0, 1}, 1, hit));
}

TEST(MeasureGeometry, FindsCirclesAndAngles)
{
    POINT3D centre, normal, toA, toC;
    ASSERT_TRUE(
        measure::circle_from_3_points({4, 2, 3}, {3, 3, 3}, {2, 2, 3}, centre, normal, toA, toC));
    ExpectNear(centre, {3, 2, 3});
    ExpectNear(normal, {0, 0, 1});
    ExpectNear(toA, {1, 0, 0});
    ExpectNear(toC, {-1, 0, 0});
    EXPECT_FALSE(measure::circle_from_3_points({}, {1, 1, 1}, {2, 2, 2}, centre, normal, toA, toC));
    ExpectNear(normal, {});
    ExpectNear(centre, {3, 2, 3});

    const struct {
        POINT3D u, v;
        float angle;
    } cases[] = {{{1, 0, 0}, {0, 1, 0}, HALF_TURN / 2},
                 {{1, 0, 0}, {0.00005f, 1, 0}, HALF_TURN / 2},
                 {{1, 0, 0}, {-3, 0, 0}, HALF_TURN},
                 {{1, 0, 0}, {-1, 1, 0}, HALF_TURN * 3 / 4},
                 {{2, 0, 0}, {3, 3, 0}, HALF_TURN / 4}};
    for (const auto& [u, v, angle] : cases)
        EXPECT_NEAR(measure::angle_between_vectors(u, v), angle, 2e-6);
}

TEST(MeasureGeometry, AsksTheActiveView)
{
    e3_PTR<TestScene> scene{new TestScene};
    EXPECT_EQ(measure::screen_to_model_distance(8, {1, 2, 3}, scene), 0);
    EXPECT_EQ(measure::get_view_direction(scene, POINT3D()), POINT3D(0, 0, 1));
    {
        TestViewport viewport;
        viewport.testLens.unitsPerPixel = 0.25f;
        scene->activeViewport = &viewport;
        EXPECT_FLOAT_EQ(measure::screen_to_model_distance(8, {1, 2, 3}, scene), 2);
        EXPECT_EQ(measure::get_view_direction(scene, POINT3D()),
                  POINT3D(0, 0, 1)); // the lens has no ray
        scene->activeViewport = nullptr;
    }
}

} // namespace
