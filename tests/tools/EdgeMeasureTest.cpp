// What two or three picks on edges measure.
#include "MakeMesh.h"
#include "PickingView.h"
#include "Tools/V4CRadialMarkup.h"

#include <cmath>
#include <gtest/gtest.h>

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
    const SNAP scaled = Circle({0, 0, 0}, 1); // by its node
    scaled->mGeometry->mRadius = 0.5f;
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
        {"crossing edges", edge, tilted(45), 0, V4E_MEASURE_ANGLE, 45},
        {"edges that are just not parallel", edge, tilted(1.1f), 0, V4E_MEASURE_ANGLE, 1.1},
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
        {"a circle and an edge as distances", Circle({0, 3, 0}, 1), edge, 1, V4E_MEASURE_DISTANCE,
         std::sqrt(10)},
        {"a ring as distances", Circle({0, 0, 0}, 0.5f), Circle({0, 0, 0}, 1), 1,
         V4E_MEASURE_DISTANCE, 0},
        {"an edge and a circle", edge, Circle({1, 3, 0}, 1), 1, V4E_MEASURE_DISTANCE, 3},
        {"the same circle", Circle({0, 0, 0}, 1), Circle({0, 0, 0}, 1), 0, V4E_MEASURE_RADIUS, 1},
        {"a circle in a scaled node", scaled, scaled, 0, V4E_MEASURE_RADIUS, 1},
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

// On each face of a box that somebody sees, from its 26 sides: neither mirrored nor upside down.
TEST_F(EdgeMeasure, HasReadableTextOnEachSideOfABox)
{
    for (int side = 0; side < 27; ++side) {
        if (side == 13)
            continue;
        const POINT3D eye = POINT3D(side % 3 - 1, side / 3 % 3 - 1, side / 9 - 1).Normalize();
        POINT3D up = std::abs(eye.z) > 0.9f ? POINT3D(0, 1, 0) : POINT3D(0, 0, 1);
        up = (up - eye * Dot(up, eye)).Normalize();
        LookAlong(-eye, up);
        const POINT3D right = Cross(up, eye);
        for (int face = 0; face < 6; ++face) {
            POINT3D normal, across[2];
            normal[face % 3] = face < 3 ? 1 : -1;
            across[0][(face + 1) % 3] = across[1][(face + 2) % 3] = 1;
            if (Dot(normal, eye) < 0.1f)
                continue;
            for (int edge = 0; edge < 8; ++edge) { // both ways
                const POINT3D& along = across[edge & 1];
                const POINT3D middle = normal + across[~edge & 1] * (edge & 2 ? 1 : -1);
                const POINT3D start = middle - along * (edge & 4 ? 1 : -1);
                const POINT3D end = middle * 2 - start;
                const SNAP straight = Line(start, end), corner = Point(start), other = Point(end);
                straight->mNormal = corner->mNormal = other->mNormal = normal;
                for (const int mode : {V4E_MEASUREMODE_BYPICKS, V4E_MEASUREMODE_POINTS}) {
                    SCOPED_TRACE(testing::Message() << "side " << side << ", face " << face
                                                    << ", edge " << edge << ", mode " << mode);
                    state.mMode = mode;
                    Pick(mode == V4E_MEASUREMODE_POINTS ? corner : straight);
                    if (mode == V4E_MEASUREMODE_POINTS)
                        state.type_dispatch(other.get(), false);
                    else
                        state.process_single_snap(0, 0, false);
                    ASSERT_EQ(state.mMarkups.size(), 1u);
                    V4CMeasureMarkupDefinition shown;
                    state.mMarkups[0]->GetMarkupDefinition(&shown);
                    const auto read = [](const double(&p)[3]) {
                        return POINT3D(_point3d(p[0], p[1], p[2]));
                    };
                    const POINT3D x = read(shown.textDirection), y = read(shown.textVertical);
                    EXPECT_GT(Dot(Cross(x, y), eye), 0.1f) << "mirrored";
                    EXPECT_GT(Dot(x, right), -1e-3f) << "from right to left";
                    state.ProcessReset(false);
                    state.mMarkups.clear();
                    snaps->SetActive(true);
                }
            }
        }
    }
}

// Wherever the edges end. Between edges of one line it runs along them.
TEST_F(EdgeMeasure, HasItsTextAlongTheDimensionLineOfParallelEdges)
{
    const struct {
        SNAP second;
        POINT3D text;
    } cases[] = {{Line({0, 1, 0}, {2, 1, 0}), {0, 1, 0}},
                 {Line({1, 1, 0}, {5, 1, 0}), {0, 1, 0}},
                 {Line({3, 0, 0}, {5, 0, 0}), {1, 0, 0}}};
    for (const auto& [second, text] : cases) {
        Pick(Line({0, 0, 0}, {2, 0, 0}));
        state.type_dispatch(second.get(), false);
        ASSERT_EQ(state.mMarkups.size(), 1u);
        V4CMeasureMarkupDefinition shown;
        state.mMarkups[0]->GetMarkupDefinition(&shown);
        const auto &x = shown.textDirection, &y = shown.textVertical;
        EXPECT_NEAR(x[0] * text.x + x[1] * text.y, 1, 1e-5);
        EXPECT_NEAR(x[0] * y[1] - x[1] * y[0], 1, 1e-5) << "mirrored, or seen from its edge";
        state.ProcessReset(false);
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
    state.mMode = V4E_MEASUREMODE_CIRCLES;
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

    const SNAP almostStraight = Point({2, 1e-6f, 0}); // a circle larger than the world
    state.process_circular_mode(almostStraight.get(), true);
    EXPECT_LT(DivideCircle(state, {}, {0, 0, 1}, {1e6f, 0, 0}).size(), 5000u);
    Pick(Point({3, 0, 0}));
    Pick(Point({4, 0, 0}));
    state.process_circular_mode(nullptr, false); // nothing goes through four points
    EXPECT_EQ(state.mState, COMMAND::IDLE);
    EXPECT_EQ(snaps->NumberOfSnaps(), 0);
}

// In the plane of the circle, 40 pixels outside, half turned from the nearest side of the model.
TEST_F(EdgeMeasure, PutsRadiiOutsideTheirCircles)
{
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    node->SetObject(cube);
    MATRIX3D flat; // 10 x 10 x 1 around the origin
    flat.SetScale({10, 10, 1});
    flat.MoveTo({-5, -5, -0.5f});
    node->SetMatrix(&flat, false);
    scene->PostProcess(nullptr);
    const float part = std::sqrt(0.5f);
    const struct {
        POINT3D view, up, centre, out;
    } cases[] = {
        {{0, 0, -1}, {0, 1, 0}, {-3, 1, 0}, {-part, -part, 0}},
        {{0, 0, -1}, {0, 1, 0}, {3, 1, 0}, {part, part, 0}},
        {{0, 0, -1}, {0, 1, 0}, {1, 3, 0}, {-part, part, 0}},
        {{0, 1, 0}, {0, 0, 1}, {0, 0, 0}, {part, -part, 0}}, // seen from its edge
    };
    for (const auto& [view, up, centre, out] : cases) {
        SCOPED_TRACE(testing::Message() << view.y << ' ' << centre.x << ' ' << centre.y);
        LookAlong(view, up);
        state.mMode = V4E_MEASUREMODE_CIRCLES;
        Pick(Circle(centre, 0.5f, {0, 0, -1}));
        state.process_circular_mode(nullptr, false);
        ASSERT_EQ(state.mMarkups.size(), 1u);
        V4CMeasureMarkupDefinition shown;
        state.mMarkups[0]->GetMarkupDefinition(&shown);
        const auto& value = shown.valuePoint;
        const POINT3D read(_point3d(value[0], value[1], value[2]));
        EXPECT_LT((read - centre - out * 0.9f).Length(), 1e-3f)
            << read.x << ' ' << read.y << ' ' << read.z;
        state.ProcessReset(false);
        state.mMarkups.clear();
        snaps->SetActive(true);
    }
}

// Whoever stands in a building has ends of edges behind the eye.
TEST_F(EdgeMeasure, MeasuresBesideTheViewer)
{
    const auto getShown = [&] {
        V4CMeasureMarkupDefinition shown;
        state.mMarkups.back()->GetMarkupDefinition(&shown);
        state.ProcessReset(true);
        state.mFirstSnap = nullptr;
        return shown;
    };
    const auto measure = [&](const SNAP& first, const SNAP& second) {
        Pick(first);
        Pick(second);
        state.edge_edge(second.get(), false);
        return getShown();
    };
    for (const float aside : {-0.2f, 0.2f}) {
        LookFrom({4, 0.3f, 1.6f}, {1, aside, -0.15f});
        for (const float start : {0.0f, 5.0f}) {
            const auto width =
                measure(Line({start, -2, 0}, {10, -2, 0}), Line({10, 2, 0}, {0, 2, 0}));
            EXPECT_EQ(width.anchor1[0], 10) << "the ends that are seen";
            EXPECT_EQ(width.anchor2[0], 10);
        }
        const float slope = std::tan(30 * DEGREE);
        for (const float start : {1.0f, 3.0f, 6.0f})
            EXPECT_NEAR(measure(Line({start, start * slope, 0}, {9, 9 * slope, 0}),
                                Line({0.5f, -0.5f * slope, 0}, {9, -9 * slope, 0}))
                            .value,
                        60, 1e-3);
        for (const float wall : {-2.0f, 2.0f}) { // what leads away runs towards the middle
            Pick(Line({0, wall, 0}, {10, wall, 0}));
            state.process_single_snap(0, 0, false);
            EXPECT_NEAR(getShown().textDirection[0], wall > 0 ? 1 : -1, 1e-5);
        }
    }
}

} // namespace
