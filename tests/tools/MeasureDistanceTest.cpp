#include "GCore.h"
#include "MeasuringView.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Tools/V4CDistanceMarkup.h"
#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CRadialMarkup.h"

#include <gtest/gtest.h>

namespace
{

void ExpectNear(const POINT3D& read, const POINT3D& expected)
{
    EXPECT_LT((read - expected).Length(), 1e-4f)
        << read.x << ' ' << read.y << ' ' << read.z << " is not " << expected.x << ' ' << expected.y
        << ' ' << expected.z;
}

class MeasureDistance : public MeasuringView
{
protected:
    void Pick(const V4CSnap& first, const V4CSnap& second, bool preview)
    {
        state.mFirstSnap = V4CSnap::MakeCopy(first);
        const auto snap = V4CSnap::MakeCopy(second);
        state.type_dispatch(snap.get(), preview);
    }
    static std::vector<std::pair<POINT3D, POINT3D>> Lines(V4CMeasureMarkup&& markup)
    {
        markup.refresh();
        std::vector<std::pair<POINT3D, POINT3D>> lines;
        const auto* const sprite =
            static_cast<TSPRITE*>(markup.mSpriteNode->CastObject(e3_TYPE_SPRITE));
        for (const E3MLINE* const line : e3Each<E3MLINE>(sprite->lines))
            lines.emplace_back(*line->GetVertex(0), *line->GetVertex(1));
        return lines;
    }

    V4CMeasureCommandState state{instance, context, scene};
    V4CFreePoint low{{1, 0, 0}, nullptr, {0, 0, 1}, {}};
    V4CFreePoint high{{0, 1, 1}, nullptr, {0, 0, 1}, {}};
};

TEST_F(MeasureDistance, IsShownInTheUnitsOfTheHost)
{
    const struct {
        float metres; // a unit of the model; 0: unknown
        int units;
        double numerator, denominator;
        float distance, shown;
    } cases[] = {{1, V4E_UNITS_MILLIMETRES, 0, 1, 1.5f, 1500},
                 {0.0254f, V4E_UNITS_POINTS, 0, 1, 2, 144},
                 {1609.344f, V4E_UNITS_YARDS, 1e-7, 1, 1, 1760},
                 {0, V4E_UNITS_MILLIMETRES, 0, 1, 1.5f, 1.5f},
                 {1, V4E_UNITS_NONE, 0, 1, 1.5f, 1.5f},
                 {1, 99, 0, 1, 1.5f, 1.5f},
                 {1, V4E_UNITS_MILLIMETRES, 100, 1, 2.5f, 250},
                 {1, V4E_UNITS_CENTIMETRES, 100, 0, 2.5f, 250}};
    for (const auto& [metres, units, numerator, denominator, distance, shown] : cases) {
        scene->unitScale = metres;
        state.mUnits = units;
        state.mScaleNumerator = numerator;
        state.mScaleDenominator = denominator;
        EXPECT_FLOAT_EQ(state.process_distance_units(distance), shown);
    }
}

TEST_F(MeasureDistance, IsReportedAndStaysOnlyWhenTheHostWantsIt)
{
    const float distance = std::sqrt(3.0f);
    Pick(low, high, true);
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_EQ(reports[0].type, V4E_MEASURE_DISTANCE);
    EXPECT_FLOAT_EQ(float(reports[0].value), distance);
    EXPECT_EQ(reports[0].delta, POINT3D(1, 1, 1));
    ExpectNear(reports[0].point, {1, 10 * PIXEL, 0});
    EXPECT_FALSE(reports[0].completed);
    EXPECT_TRUE(state.mMarkups.empty());

    Pick(low, high, false);
    EXPECT_EQ(reports.size(), 1u);
    EXPECT_FALSE(state.mFirstSnap);

    state.mAddMarkup = true;
    Pick(low, high, false);
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_TRUE(reports[1].completed);
    EXPECT_EQ(state.mState, V4CMeasureCommandState::PLACING);
    ASSERT_EQ(state.mMarkups.size(), 1u);
}

TEST_F(MeasureDistance, ReadsFromLeftToRightAlongTheMeasuredLine)
{
    state.mAddMarkup = true;
    state.mMode = V4E_MEASUREMODE_POINTS;
    for (const bool swapped : {false, true}) {
        Pick(swapped ? high : low, swapped ? low : high, false);
        V4CMeasureMarkupDefinition markup;
        state.mMarkups.back()->GetMarkupDefinition(&markup);
        const auto& x = markup.textDirection;
        const auto& y = markup.textVertical;
        const float part = std::sqrt(1 / 3.0f);
        ExpectNear(POINT3D(_point3d(x[0], x[1], x[2])), {part, -part, -part});
        EXPECT_GT(y[1], 0);
        EXPECT_GT(x[0] * y[1] - x[1] * y[0], 0) << "mirrored";
    }
}

TEST_F(MeasureDistance, PreviewReadsAcrossTheView)
{
    context->GetTransientGraphics()->AddTransientGroup("measurement");
    Pick(high, low, true);
    V4CMeasureMarkupDefinition markup;
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (auto* const sprite = dynamic_cast<V4CMeasureSprite*>(node->object.get()))
            sprite->mMarkup->GetMarkupDefinition(&markup);
    context->GetTransientGraphics()->DeleteTransientGroup("measurement");
    const auto& x = markup.textDirection;
    ExpectNear(POINT3D(_point3d(x[0], x[1], x[2])), {1, 0, 0});
}

TEST_F(MeasureDistance, DrawsItsLinesToTheValue)
{
    const POINT3D a(0, 0, 0), b(2, 0, 0), up(0, 1, 0), right(1, 0, 0), normal(0, 0, 1);
    const auto point = [&](const POINT3D& value) {
        return Lines(V4CPointPointMarkup(&state, {normal, a, {}, b, {}, right, up, value, 2}));
    };
    using LINES = std::vector<std::pair<POINT3D, POINT3D>>;
    EXPECT_EQ(point({1, 0, 0}), (LINES{{a, b}}));
    EXPECT_EQ(point({-1, 0, 0}), (LINES{{a, b}, {a, {-1, 0, 0}}}));
    EXPECT_EQ(point({3, 0, 0}), (LINES{{a, b}, {b, {3, 0, 0}}}));

    const auto linear = [&](const POINT3D& value) {
        return Lines(V4CLinearMarkup(&state, {normal, a, up, b, up, right, up, value, 2}));
    };
    const POINT3D aUp(0, 3, 0), bUp(2, 3, 0);
    EXPECT_EQ(linear({1, 3, 0}), (LINES{{a, aUp}, {b, bUp}, {aUp, bUp}}));
    EXPECT_EQ(linear({5, 3, 0}), (LINES{{a, aUp}, {b, bUp}, {aUp, bUp}, {bUp, {5, 3, 0}}}));

    const auto radial = [&](const POINT3D& value, bool drawCircle) {
        return Lines(
            V4CRadialMarkup(&state, {normal, a, right, {}, {}, right, up, value, 1}, drawCircle));
    };
    for (const float y : {3.0f, 0.5f}) { // outside and inside
        const LINES lines = radial({0, y, 0}, false);
        ASSERT_EQ(lines.size(), 2u);
        EXPECT_EQ(lines[0], std::pair(up, POINT3D(0, y, 0)));
        EXPECT_EQ(lines[1].first, POINT3D(0, y, 0));
        ExpectNear(lines[1].second, {40 * PIXEL, y, 0}); // where the text begins
    }
    EXPECT_EQ(radial({0, 3, 0}, true).size(), 3u);
}

} // namespace
