// Angles between edges and at picked points: which picks measure one, and how it is shown.
#include "PickingView.h"
#include "Tools/V4CAngularMarkup.h"

#include <gtest/gtest.h>

namespace
{

using COMMAND = V4CMeasureCommandState;

void ExpectNear(const POINT3D& read, const POINT3D& expected)
{
    EXPECT_LT((read - expected).Length(), 1e-3f)
        << read.x << ' ' << read.y << ' ' << read.z << " is not " << expected.x << ' ' << expected.y
        << ' ' << expected.z;
}

class AngleMeasure : public PickingView
{
protected:
    AngleMeasure() { state.mMode = V4E_MEASUREMODE_ANGLES; }

    void Click(const SNAP& snap)
    {
        snaps->AddSnap(snap->Copy());
        state.ProcessSelection(snap.get());
    }
    void StartAnew()
    {
        state.ProcessReset(true);
        state.mMarkups.clear();
        snaps->SetActive(true);
        reports.clear();
        asked.clear();
    }
    static std::vector<std::vector<POINT3D>> Lines(V4CMeasureMarkup&& markup)
    {
        markup.refresh();
        std::vector<std::vector<POINT3D>> lines;
        const auto* const sprite =
            static_cast<TSPRITE*>(markup.mSpriteNode->CastObject(e3_TYPE_SPRITE));
        for (const E3MLINE* const line : e3Each<E3MLINE>(sprite->lines)) {
            lines.emplace_back();
            for (int i = 0; i < line->CountVertices(); ++i)
                lines.back().push_back(*line->GetVertex(i));
        }
        return lines;
    }
};

constexpr int NOTHING = -1;

TEST_F(AngleMeasure, DependsOnWhatIsPicked)
{
    const SNAP edge = Line({0, 0, 0}, {2, 0, 0}), upright = Line({0, 0, 0}, {0, 3, 0});
    const SNAP skew = Line({1, 1, 1}, {1, 2, 1});
    const SNAP a = Point({2, 0, 0}), b = Point({0, 0, 0}), c = Point({0, 3, 0});
    const SNAP rim = Circle({0, 0, 0}, 1);
    const struct {
        const char* name;
        std::vector<SNAP> picked;
        SNAP next;
        int onMove, onClick; // what the host hears
        int picksAfterClick;
    } cases[] = {
        {"edge, edge", {edge}, upright, V4E_MEASURE_ANGLE, V4E_MEASURE_ANGLE, 2},
        {"edge, same edge", {edge}, edge, NOTHING, NOTHING, 1},
        {"edge, same edge turned", {edge}, Line({2, 0, 0}, {0, 0, 0}), NOTHING, NOTHING, 1},
        {"edge, skew edge", {edge}, skew, V4E_MEASURE_CURSOR, NOTHING, 1},
        {"edge, point", {edge}, a, V4E_MEASURE_CURSOR, NOTHING, 1},
        {"edge, rim", {edge}, rim, V4E_MEASURE_CURSOR, NOTHING, 1},
        {"point, edge", {a}, edge, V4E_MEASURE_CURSOR, NOTHING, 1},
        {"point, point", {a}, b, V4E_MEASURE_CURSOR, NOTHING, 2},
        {"point, same point", {a}, a, V4E_MEASURE_CURSOR, NOTHING, 1},
        {"points, edge", {a, b}, edge, NOTHING, NOTHING, 2},
        {"points, point", {a, b}, c, V4E_MEASURE_ANGLE, V4E_MEASURE_ANGLE, 3},
        {"points, vertex again", {a, b}, b, NOTHING, NOTHING, 3},
        {"rim, points", {rim, a}, c, V4E_MEASURE_ANGLE, V4E_MEASURE_ANGLE, 3},
    };
    for (const auto& [name, picked, next, onMove, onClick, picksAfterClick] : cases)
        for (const bool isClick : {false, true}) {
            SCOPED_TRACE(std::string(name) + (isClick ? ", clicked" : ", while moving"));
            for (const SNAP& pick : picked)
                Click(pick);
            ASSERT_TRUE(reports.empty());
            isClick ? Click(next) : state.ProcessMove(next.get());
            const int expected = isClick ? onClick : onMove;
            EXPECT_EQ(reports.size(), expected == NOTHING ? 0u : 1u);
            if (!reports.empty()) {
                EXPECT_EQ(reports[0].type, expected);
                EXPECT_EQ(reports[0].completed, isClick);
            }
            const bool isComplete = isClick && onClick != NOTHING;
            EXPECT_EQ(state.mState, isComplete ? COMMAND::PLACING : COMMAND::PICKING);
            EXPECT_EQ(state.mMarkups.size(), isComplete ? 1u : 0u);
            EXPECT_EQ(snaps->NumberOfSnaps(), isClick ? picksAfterClick : int(picked.size()));
            StartAnew();
        }
}

TEST_F(AngleMeasure, StandsBetweenItsLegs)
{
    const SNAP edge = Line({0, 0, 0}, {2, 0, 0});
    const struct {
        const char* name;
        std::vector<SNAP> picks;
        float degrees;
        POINT3D anchor1, anchor2, value;
    } cases[] = {
        {"edges that meet",
         {edge, Line({0, 0, 0}, {0, 3, 0})},
         90,
         {2, 0, 0},
         {0, 2, 0},
         {1, 1, 0}},
        {"edges apart", {edge, Line({0, 1, 0}, {0, 4, 0})}, 90, {2, 0, 0}, {0, 3, 0}, {1, 1.5f, 0}},
        {"an obtuse angle",
         {Line({2, 0, 0}, {0, 0, 0}), Line({-1, 1, 0}, {0, 0, 0})},
         135,
         {1.4142f, 0, 0},
         {-1, 1, 0},
         {0.2071f, 0.5f, 0}},
        {"almost parallel edges", // the value moves aside by 20 pixels
         {edge, Line({0, 0, 0}, {2, 0.1f, 0})},
         2.862405f,
         {2, 0, 0},
         {1.9975f, 0.0999f, 0},
         {1.9988f, 0.2499f, 0}},
        {"points",
         {Point({2, 0, 0}), Point({0, 0, 0}), Point({0, 3, 0})},
         90,
         {2, 0, 0},
         {0, 3, 0},
         {1.1094f, 1.6641f, 0}},
        {"points on a line",
         {Point({2, 0, 0}), Point({0, 0, 0}), Point({-3, 0, 0})},
         180,
         {2, 0, 0},
         {-3, 0, 0},
         {-2, 0, 0}},
    };
    for (const auto& [name, picks, degrees, anchor1, anchor2, value] : cases) {
        SCOPED_TRACE(name);
        for (const SNAP& pick : picks)
            Click(pick);
        ASSERT_EQ(state.mMarkups.size(), 1u);
        V4CMeasureMarkupDefinition shown;
        state.mMarkups[0]->GetMarkupDefinition(&shown);
        const auto read = [](const double(&p)[3]) { return POINT3D(_point3d(p[0], p[1], p[2])); };
        EXPECT_FLOAT_EQ(float(shown.value), degrees);
        ExpectNear(read(shown.anchor1), anchor1);
        ExpectNear(read(shown.anchor2), anchor2);
        ExpectNear(read(shown.valuePoint), value);
        ExpectNear(read(shown.normal), {0, 0, 1}); // towards the viewer
        ExpectNear(read(shown.textDirection), {1, 0, 0});
        ExpectNear(read(shown.textVertical), {0, 1, 0});
        ASSERT_EQ(reports.size(), 1u);
        EXPECT_FLOAT_EQ(float(reports[0].value), degrees);
        ExpectNear(reports[0].point, anchor1 + POINT3D(0, 10 * PIXEL, 0));
        POINT3D delta = picks.front()->GetSnapPoint() - picks.back()->GetSnapPoint();
        ExpectNear(reports[0].delta, (delta.ABS)());
        StartAnew();
    }
}

// They cross on the screen all the same.
TEST_F(AngleMeasure, IsZeroBetweenParallelEdgesInPerspective)
{
    V4CCameraInfo camera;
    context->GetCamera(camera);
    camera.projection = V4E_PERSPECTIVE;
    camera.fieldOfView = 0.5;
    context->SetCamera(camera);
    scene->CheckLens(nullptr, nullptr);
    for (const bool stays : {false, true}) {
        SCOPED_TRACE(stays);
        state.mAddMarkup = stays;
        Click(Line({-1, 1, 0}, {-1, 1, 10}));
        Click(Line({1, 1, 0}, {1, 1, 10}));
        EXPECT_EQ(state.mState, stays ? COMMAND::PLACING : COMMAND::IDLE);
        EXPECT_EQ(snaps->NumberOfSnaps(), stays ? 2 : 0);
        EXPECT_EQ(state.mMarkups.size(), stays ? 1u : 0u);
    }
    ASSERT_FALSE(asked.empty());
    EXPECT_EQ(asked.back(), u"0.0000 Deg ");
}

TEST_F(AngleMeasure, IsShownByAnArcThroughItsValue)
{
    const POINT3D normal(0, 0, 1), right(1, 0, 0), up(0, 1, 0);
    const auto draw = [&](const POINT3D& anchor1, const POINT3D& direction1, const POINT3D& anchor2,
                          const POINT3D& direction2, const POINT3D& value, double degrees) {
        return Lines(V4CAngularMarkup(
            &state, {normal, anchor1, direction1, anchor2, direction2, right, up, value, degrees}));
    };
    const struct {
        const char* name;
        POINT3D anchor1, direction1, anchor2, direction2, value;
        double degrees;
        POINT3D start, middle, end;
        size_t steps;
    } arcs[] = {
        {"a right angle",
         {5, 0, 0},
         right,
         {0, 5, 0},
         up,
         {7.0711f, 7.0711f, 0},
         90,
         {10, 0, 0},
         {7.0711f, 7.0711f, 0},
         {0, 10, 0},
         27},
        {"a small one",
         {5, 0, 0},
         right,
         {0, 5, 0},
         up,
         {0.6f, 0.8f, 0},
         90,
         {1, 0, 0},
         {0.7071f, 0.7071f, 0},
         {0, 1, 0},
         26},
        {"long edges",
         {1000, 0, 0},
         right,
         {0, 1000, 0},
         up,
         {600, 800, 0},
         90,
         {1000, 0, 0},
         {707.1068f, 707.1068f, 0},
         {0, 1000, 0},
         31},
        {"a straight one",
         {0, 5, 0},
         up,
         {0, -5, 0},
         -up,
         {-10, 0, 0},
         180,
         {0, 10, 0},
         {-10, 0, 0},
         {0, -10, 0},
         28},
        {"a straight one on the other side",
         {0, 5, 0},
         up,
         {0, -5, 0},
         -up,
         {10, 0, 0},
         180,
         {0, 10, 0},
         {10, 0, 0},
         {0, -10, 0},
         28},
    };
    for (const auto& arc : arcs) {
        SCOPED_TRACE(arc.name);
        const auto lines =
            draw(arc.anchor1, arc.direction1, arc.anchor2, arc.direction2, arc.value, arc.degrees);
        ASSERT_EQ(lines.size(), 5u); // two leader lines, and the arc between its arrowheads
        EXPECT_EQ(lines[3].size(), arc.steps);
        const float size = arc.start.Length();
        ExpectNear(lines[0][1] / size, arc.start / size);
        ExpectNear(lines[1][1] / size, arc.end / size);
        ExpectNear(lines[2][0] / size, arc.start / size);
        ExpectNear(lines[4][1] / size, arc.end / size);
        if (arc.steps % 2 == 0)
            ExpectNear(lines[3][arc.steps / 2] / size, arc.middle / size);
    }
    EXPECT_EQ(draw({5, 0, 0}, right, {0, 5, 0}, up, {8, -1, 0}, 90).size(), 6u)
        << "a line leads to a value beside the arc";
    asked.clear();
    EXPECT_EQ(draw({5, 0, 0}, right, {5, 1, 0}, right, {8, 0.5f, 0}, 0.001).size(), 2u);
    EXPECT_EQ(asked, std::vector<std::u16string>{u"0.0010 Deg "}) << "parallel legs have no arc";
}

} // namespace
