#include "GCore.h"
#include "MeasuringView.h"
#include "TestSnapObserver.h"
#include "Tools/V4CMeasureCommandState.h"

#include <gtest/gtest.h>

namespace
{

class TestSnap : public V4CSnap
{
public:
    TestSnap(V4CSnapType type, const POINT3D& point)
        : V4CSnap(type, nullptr, nullptr, {0, 0, 1}), point(point)
    {
    }
    POINT3D GetSnapPoint() const override { return point; }
    std::unique_ptr<V4CSnap> Copy() const override
    {
        return std::make_unique<TestSnap>(mType, point);
    }
    void Draw(const char*, V4CTransientGraphics*, TSCENE3D*, bool) const override {}

    const POINT3D point;
};

class TestObserver : public TestSnapObserver
{
public:
    using TestSnapObserver::TestSnapObserver;

    void SetMarkupSelectEnable(bool enable) override { findsMarkups = enable; }
    bool IsActive() const { return mActive; }

    bool findsMarkups = true;
};

class TestMarkup : public V4CMeasureMarkup
{
public:
    explicit TestMarkup(V4CMeasureCommandState* state)
        : V4CMeasureMarkup(state, {.mNormal = {0, 0, 1},
                                   .mTextDirection = {1, 0, 0},
                                   .mTextVertical = {0, 1, 0},
                                   .mValue = 1})
    {
        refresh();
    }
    void GenerateDisplay(bool) override { GenerateSprite(u""); }

    using V4CMeasureMarkup::mValuePoint;
};

class MeasureState : public MeasuringView
{
protected:
    MeasureState() : snaps(new TestObserver(instance))
    {
        V4CSnapObserver* const replaced = instance->GetSnapObserver();
        instance->RemoveSelectObserver(replaced);
        delete replaced;
        instance->AddSelectObserver(snaps);
        snaps->SetActive(true);
    }

    TestMarkup* StartPlacing()
    {
        auto markup = std::make_unique<TestMarkup>(&state);
        TestMarkup* const added = markup.get();
        state.ShowMarkup(std::move(markup), false);
        return added;
    }

    V4CMeasureCommandState state{instance, context, scene};
    TestObserver* const snaps; // the instance has it
    TestSnap point{V4CSnap::kFreePoint, {1, 0.5f, 0}};
    TestSnap edge{V4CSnap::kEdge, {1, 0.5f, 0}};
};

TEST_F(MeasureState, TellsTheHostWhatItsFirstPickWas)
{
    const struct {
        int mode;
        std::vector<int> point, edge;
    } cases[] = {{V4E_MEASUREMODE_BYPICKS, {1}, {1}},
                 {V4E_MEASUREMODE_EDGES, {1}, {1}},
                 {V4E_MEASUREMODE_CIRCLES, {6}, {}},
                 {V4E_MEASUREMODE_ANGLES, {3}, {2}},
                 {V4E_MEASUREMODE_POINTS, {1}, {1}}};
    for (const auto& [mode, forPoint, forEdge] : cases) {
        SCOPED_TRACE(mode);
        state.mMode = mode;
        for (const auto& [snap, expected] : {std::pair(&point, forPoint), {&edge, forEdge}}) {
            states.clear();
            state.ProcessSelection(snap);
            EXPECT_EQ(states, expected);
            EXPECT_EQ(state.mState, V4CMeasureCommandState::PICKING);
            EXPECT_FALSE(snaps->findsMarkups);
            state.ProcessReset(false);
        }
    }
}

TEST_F(MeasureState, ForgetsItsPicksOnAReset)
{
    state.ProcessMove(&point);
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_EQ(reports[0].type, V4E_MEASURE_CURSOR);
    EXPECT_EQ(reports[0].value, 0);
    EXPECT_EQ(reports[0].point, point.point);
    state.ProcessSelection(10, 10);
    EXPECT_EQ(state.mState, V4CMeasureCommandState::IDLE);

    state.ProcessSelection(&point);
    snaps->mSnaps.push_back(point.Copy());
    ASSERT_TRUE(state.mFirstSnap);
    state.ProcessReset(false);
    EXPECT_EQ(state.mState, V4CMeasureCommandState::IDLE);
    EXPECT_FALSE(state.mFirstSnap);
    EXPECT_EQ(snaps->NumberOfSnaps(), 0);
    EXPECT_TRUE(snaps->findsMarkups);
    EXPECT_EQ(states.back(), V4E_MEASURESTATE_RESET);
}

TEST_F(MeasureState, PlacesTheValueWithTheNextClick)
{
    const TestMarkup* markup = StartPlacing();
    EXPECT_FALSE(snaps->IsActive());
    state.ProcessMove(WIDTH / 2 + 50, HEIGHT / 2);
    EXPECT_LT((markup->mValuePoint - POINT3D(0.5f, 0, 0)).Length(), 1e-4f);
    state.ProcessSelection(&point);
    EXPECT_LT((markup->mValuePoint - point.point).Length(), 1e-4f);
    EXPECT_EQ(state.mState, V4CMeasureCommandState::IDLE);
    EXPECT_TRUE(snaps->IsActive());
    EXPECT_EQ(state.FindMeasureMarkup(markup->mSpriteNode).get(), markup);

    StartPlacing();
    state.ProcessReset(true); // another tool takes the unfinished one away
    ASSERT_EQ(state.mMarkups.size(), 1u);
    EXPECT_EQ(state.mMarkups[0].get(), markup);
    state.RemoveMeasureMarkup(state.mMarkups[0]);
    EXPECT_TRUE(state.mMarkups.empty());
}

TEST_F(MeasureState, SurvivesAModelThatGoesWhileTheValueIsPlaced)
{
    StartPlacing();
    while (scene->firstChild)
        scene->firstChild->SetParent(nullptr);
    state.ProcessMove(100, 100);
    state.RepaintMarkupProcessing();
    state.ProcessSelection(100, 100);
    EXPECT_EQ(state.mState, V4CMeasureCommandState::IDLE);
}

TEST_F(MeasureState, IgnoresTextsThatAreTooLong)
{
    state.SetDegreesString(std::u16string(64, u'x').c_str());
    EXPECT_EQ(std::u16string(state.mDegreesString), u"Deg");
    state.SetDegreesString(std::u16string(63, u'x').c_str());
    EXPECT_EQ(std::u16string(state.mDegreesString), std::u16string(63, u'x'));
    state.SetDecimalPointText("\xE9");
    EXPECT_EQ(std::u16string(state.mDecimalPointText), u"\u00E9");
}

} // namespace
