// What two or three picks on edges measure.
#include <gtest/gtest.h>

#include <chrono>
#include <cmath>

#include "PickingView.h"

namespace
{

using COMMAND = V4CMeasureCommandState;

class EdgeMeasure : public PickingView
{
};

constexpr int NOTHING = -1;
constexpr float DEGREE = 0.0174533f;

TEST_F(EdgeMeasure, MeasuresWhatTheKindsOfEdgesSuggest)
{
    const SNAP edge = Line({0, 0, 0}, {2, 0, 0});
    const auto tilted = [](float degrees) {
        return Line({0, 1, 0},
                    {2 * std::cos(degrees * DEGREE), 1 + 2 * std::sin(degrees * DEGREE), 0});
    };
    const POINT3D along = POINT3D(2, 1, 2) / 3, across = POINT3D(-2, 2, 1) / 3;
    const struct {
        const char* name;
        SNAP first, second;
        int mode;
        int type;
        double value;
    } cases[] = {
        {"the same edge", edge, edge, 0, V4E_MEASURE_DISTANCE, 2},
        {"the same edge, turned", edge, Line({2, 0, 0}, {0, 0, 0}), 1, V4E_MEASURE_DISTANCE, 2},
        {"parallel edges", edge, Line({2, 1, 0}, {0, 1, 0}), 0, V4E_MEASURE_DISTANCE, 1},
        {"almost parallel edges", edge, tilted(0.9f), 0, V4E_MEASURE_DISTANCE,
         std::cos(0.9f * DEGREE)},
        {"parallel edges that don't lie side by side", Line({0, 0, 0}, along * 20),
         Line(across * 10 + along * 50, across * 10 + along * 80), 0, V4E_MEASURE_DISTANCE, 10},
        {"crossing edges as distances", edge, tilted(45), 1, V4E_MEASURE_DISTANCE,
         std::hypot(1 - std::sqrt(0.5), 1 + std::sqrt(0.5))},
        {"a point beside an edge", Point({1, 1, 0}), edge, 0, V4E_MEASURE_DISTANCE, 1},
        {"an edge and a point", edge, Point({0.5f, -1, 0}), 1, V4E_MEASURE_DISTANCE, 1},
        {"a point beyond the edge's end", Point({4, 0, 0}), edge, 0, V4E_MEASURE_DISTANCE, 3},
        {"a point on the edge", Point({0.5f, 0, 0}), edge, 0, NOTHING, 0},
        {"a circle and a point", Circle({0, 3, 0}, 1), Point({0, 1, 0}), 0, V4E_MEASURE_DISTANCE,
         2},
        {"a circle and a point as distances", Circle({0, 3, 0}, 1), Point({0, 1, 0}), 1, NOTHING,
         0},
        {"a circle and an edge", Circle({1, 3, 0}, 1), edge, 0, V4E_MEASURE_DISTANCE, 3},
        {"an edge and a circle", edge, Circle({1, 3, 0}, 1), 1, V4E_MEASURE_DISTANCE, 3},
        {"the same circle", Circle({0, 0, 0}, 1), Circle({0, 0, 0}, 1), 0, V4E_MEASURE_RADIUS, 1},
        {"a ring", Circle({0, 0, 0}, 0.5f), Circle({0, 0, 0}, 1), 0, V4E_MEASURE_DISTANCE, 0.5},
        {"circles side by side", Circle({-1, 0, 0}, 0.5f), Circle({1, 0, 0}, 0.5f), 0,
         V4E_MEASURE_DISTANCE, 2},
        {"the ends of a pipe", Circle({0, 0, 0}, 0.5f), Circle({0, 0, 3}, 0.5f), 0,
         V4E_MEASURE_DISTANCE, 3},
    };
    for (const auto& [name, first, second, mode, type, value] : cases)
        for (const bool preview : {true, false}) {
            SCOPED_TRACE(std::string(name) + (preview ? ", while moving" : ""));
            state.mMode = mode;
            reports.clear();
            Pick(first);
            if (!preview)
                Pick(second);
            state.type_dispatch(second.get(), preview);
            EXPECT_EQ(reports.size(), type == NOTHING ? 0u : 1u);
            if (!reports.empty()) {
                EXPECT_EQ(reports[0].type, type);
                EXPECT_NEAR(reports[0].value, value, 1e-4);
                EXPECT_EQ(reports[0].completed, !preview);
            }
            EXPECT_EQ(state.mMarkups.size(), type != NOTHING && !preview ? 1u : 0u);
            EXPECT_EQ(snaps->NumberOfSnaps(), preview || type == NOTHING ? 1 : 2);
            state.ProcessReset(true);
            state.mMarkups.clear();
            snaps->SetActive(true);
        }
}

TEST_F(EdgeMeasure, KnowsACircleThatIsPickedAgainFarFromTheOrigin)
{
    Pick(Circle({1000, 0, 0}, 100));
    const SNAP again = Circle({1000.0005f, 0, 0}, 100.0002f);
    state.type_dispatch(again.get(), true);
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_EQ(reports[0].type, V4E_MEASURE_RADIUS);
}

TEST_F(EdgeMeasure, MeasuresRadiiByAnEdgeOrByThreePoints)
{
    state.mMode = COMMAND::MODE_CIRCULAR;
    Pick(Circle({0, 0, 0}, 0.5f));
    state.process_circular_mode(nullptr, false); // a click beside the model
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_EQ(reports[0].type, V4E_MEASURE_RADIUS);
    EXPECT_EQ(reports[0].value, 0.5);
    EXPECT_TRUE(reports[0].completed);
    state.ProcessReset(true);
    snaps->SetActive(true);
    reports.clear();

    Pick(Point({0, 0, 0}));
    Pick(Point({1, 0, 0}));
    const SNAP corner = Point({1, 1, 0});
    state.process_circular_mode(corner.get(), true);
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_NEAR(reports[0].value, std::sqrt(0.5), 1e-5);
    EXPECT_FALSE(reports[0].completed);

    const auto start = std::chrono::steady_clock::now();
    const SNAP almostStraight = Point({2, 1e-6f, 0}); // a circle larger than the world
    state.process_circular_mode(almostStraight.get(), true);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
    Pick(Point({3, 0, 0}));
    Pick(Point({4, 0, 0}));
    state.process_circular_mode(nullptr, false); // nothing goes through four points
    EXPECT_EQ(state.mState, COMMAND::IDLE);
    EXPECT_EQ(snaps->NumberOfSnaps(), 0);
}

} // namespace
