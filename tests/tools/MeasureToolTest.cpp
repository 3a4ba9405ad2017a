// Measuring as a user does it: with the mouse, in a model of two boxes of different heights.
#include "GCore.h"
#include "GermanLocale.h"
#include "MakeMesh.h"
#include "MeasuringView.h"
#include "Scripting/Modules/V4CWqApplication.h"
#include "Tools/V4CMeasureEventHandler.h"
#include "Tools/V4CMeasureMarkup.h"
#include "Tools/V4CSnapObserver.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <gtest/gtest.h>
#include <numbers>
#include <utility>

namespace
{

constexpr unsigned long PRESS = V4E_MOUSE_LEFT | V4E_MOUSE_DOWN;

class MeasureTool : public MeasuringView
{
protected:
    explicit MeasureTool(V4ERunTimeType type = V4E_RUNTIME_PLAYBACK) : MeasuringView(type)
    {
        for (int height : {1, 2}) {
            const e3_PTR<TOBJ3D> cube = MakeCube(scene);
            e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
            node->SetObject(cube);
            MATRIX3D place;
            place.SetScale({1, 1, float(height)});
            place.MoveTo({height == 1 ? -1.5f : 0.5f, 0, 0});
            node->SetMatrix(&place, false);
        }
        scene->PostProcess(nullptr);
        scene->CheckLens(nullptr, nullptr);
        (*host)->SetMeasureQuerySettingsHandler(
            [](V4CMeasureSettings* settings, void* test) {
                *settings = static_cast<MeasureTool*>(test)->settings;
                return true;
            },
            this);
        (*host)->SetMeasurePointSelectedEventHandler(
            [](void* test) { ++static_cast<MeasureTool*>(test)->picks; }, this);
        settings.mode = 4;
        settings.units = V4E_UNITS_NONE;
        settings.addLabel = true;
    }

    void Mouse(float x, float y, unsigned long flags) // in the world
    {
        (*host)->MouseEvent(long(WIDTH / 2 + x / PIXEL), long(HEIGHT / 2 - y / PIXEL), flags);
    }
    void Click(float x, float y)
    {
        Mouse(x, y, V4E_MOUSE_MOVE);
        Mouse(x, y, PRESS);
        Mouse(x, y, V4E_MOUSE_UP);
    }
    void Choose(const wchar_t* tool) { (*host)->ToolEvent(tool, V4E_BUTTON_TOOL); }
    bool IsMeasuring() const { return instance->GetMeasureObserver()->IsMeasurementActive(); }
    std::string CurrentTool() const
    {
        return instance->GetWqApplication()->GetCurrentTool().encode(nullptr);
    }
    // The sprites of measurements, the newest last.
    std::vector<V4CMeasureSprite*> Measurements() const
    {
        std::vector<V4CMeasureSprite*> found;
        for (e3_NODE* node = scene->firstChild; node; node = node->next)
            if (auto* const sprite = dynamic_cast<V4CMeasureSprite*>(node->object.get()))
                found.push_back(sprite);
        return found;
    }

    V4CMeasureSettings settings;
    int picks = 0;
};

TEST_F(MeasureTool, MeasuresBetweenTwoClicks)
{
    Choose(L"Measure");
    Click(-1, 0.5f);
    EXPECT_TRUE(IsMeasuring());
    Click(1, 0.5f);
    EXPECT_EQ(picks, 2);
    ASSERT_FALSE(reports.empty());
    EXPECT_TRUE(reports.back().completed);
    EXPECT_FLOAT_EQ(float(reports.back().value), std::sqrt(5.0f));
    EXPECT_EQ(Measurements().size(), 1u);
    Click(0, 0.5f);
    EXPECT_FALSE(IsMeasuring());
    EXPECT_EQ(Measurements().size(), 1u);
    EXPECT_EQ(states, (std::vector<int>{0, 1, 0}));
}

// Whatever the language of the desktop is.
TEST_F(MeasureTool, MeasuresOneEdgeWithAClickBesideTheModel)
{
    const GermanLocale german;
    ASSERT_TRUE(german.isSet);
    scene->unitScale = 1; // metres
    settings.mode = 0;
    settings.units = V4E_UNITS_MILLIMETRES;
    std::copy_n(u"mm", 3, settings.unitsLabel);
    std::strcpy(settings.decimalPoint, ".");
    Choose(L"Measure");
    Click(-1, 0.02f);
    Click(0, -1);
    Click(0, -1);
    EXPECT_EQ(states, (std::vector<int>{0, 1, 0}));
    EXPECT_EQ(picks, 1);
    ASSERT_FALSE(reports.empty());
    EXPECT_TRUE(reports.back().completed);
    EXPECT_EQ(reports.back().type, V4E_MEASURE_DISTANCE);
    EXPECT_EQ(reports.back().value, 1000);
    EXPECT_EQ(reports.back().delta, POINT3D(0, 0, 0));
    EXPECT_EQ(Measurements().size(), 1u);
    ASSERT_FALSE(asked.empty());
    EXPECT_EQ(asked.back(), u"1000.0000 mm ");
}

TEST_F(MeasureTool, ShowsWhatTheNextClickWouldMeasure)
{
    Choose(L"Measure");
    Click(-1, 0.5f);
    for (const float y : {0.4f, 0.5f, 0.6f}) {
        Mouse(1, y, V4E_MOUSE_MOVE);
        EXPECT_EQ(Measurements().size(), 1u);
        EXPECT_FALSE(reports.back().completed);
    }
    Mouse(0, -1, V4E_MOUSE_MOVE); // beside the model
    EXPECT_TRUE(Measurements().empty());
    Mouse(1, 0.5f, V4E_MOUSE_MOVE);
    EXPECT_EQ(Measurements().size(), 1u);
    Mouse(1, 0.5f, PRESS | V4E_MOUSE_SHIFT);
    EXPECT_TRUE(Measurements().empty());
    Mouse(1, 0.5f, V4E_MOUSE_MOVE); // takes the mouse back
    Mouse(1, 0.5f, V4E_MOUSE_MOVE);
    EXPECT_EQ(Measurements().size(), 1u);
    (*host)->KeyEvent(27, 0);
    EXPECT_TRUE(Measurements().empty());
    Click(-1, 0.5f);
    Mouse(1, 0.5f, V4E_MOUSE_MOVE);
    host->Retire(); // takes the preview with it
}

// Cutting a large model anew takes longer than a move of the mouse may.
TEST_F(MeasureTool, LeavesTheSectionAsItIs)
{
    ASSERT_TRUE(scene->CreateClipPlane(0));
    MATRIX3D belowTheTops;
    belowTheTops.SetRotateX(std::numbers::pi);
    belowTheTops.MoveTo({0, 0, 0.5f});
    scene->clipPlaneNode->SetMatrix(&belowTheTops, false);
    Choose(L"Measure");
    Click(-1, 0.5f);
    Mouse(1, 0.4f, V4E_MOUSE_MOVE);
    ASSERT_EQ(Measurements().size(), 1u);
    ASSERT_TRUE(scene->crossSection);
    EXPECT_GT(scene->crossSection->linecount, 0u);
    const uint64_t revision = scene->crossSection->revision;
    Mouse(1, 0.6f, V4E_MOUSE_MOVE);
    EXPECT_TRUE(Measurements()[0]->mTextNode) << "its text is a mesh";
    EXPECT_EQ(scene->crossSection->revision, revision);
}

// A double click measures an edge. Beside one it is a pick like any other, also when the hand
// shakes.
TEST_F(MeasureTool, TakesClicksOnOnePlaceForOne)
{
    settings.mode = 0;
    Choose(L"Measure");
    for (const float x : {-1.0f, -1.0f, -1.01f})
        Click(x, 0.5f);
    EXPECT_TRUE(Measurements().empty());
    EXPECT_EQ(instance->GetSnapObserver()->NumberOfSnaps(), 1);
    Click(-1.2f, 0.5f);
    EXPECT_EQ(Measurements().size(), 1u);
}

TEST_F(MeasureTool, DeletesTheMeasurementThatWasClicked)
{
    Choose(L"Measure");
    Click(-1, 0.5f);
    Click(1, 0.5f);
    Click(0, 0.5f);
    ASSERT_EQ(Measurements().size(), 1u);
    const auto isHighlighted = [&] { return Measurements()[0]->mMarkup->mHighlighted; };
    Mouse(0, -1, V4E_MOUSE_MOVE);
    EXPECT_FALSE(isHighlighted());
    Mouse(0, 0.5f, V4E_MOUSE_MOVE);
    EXPECT_TRUE(isHighlighted());
    Mouse(0, -1, V4E_MOUSE_MOVE);
    EXPECT_FALSE(isHighlighted());
    Click(0, 0.5f);
    Click(0, 0.5f);
    EXPECT_TRUE(isHighlighted());
    (*host)->KeyEvent(127, 0);
    EXPECT_TRUE(Measurements().empty());
    Mouse(0, 0.5f, V4E_MOUSE_MOVE);
}

// A value is painted over the model, also where it lies in a face. The ends of its lines leave the
// corners of the model free.
TEST_F(MeasureTool, FindsValuesAndCornersWhereTheyAreSeen)
{
    settings.mode = 0;
    const POINT3D view = POINT3D(0.2f, 0.3f, -1).Normalize();
    LookAlong(view, (POINT3D(0, 1, 0) - view * view.y).Normalize());
    const auto at = [&](POINT3D place) {
        scene->activeViewport->lens->WorldToView(place);
        return POINT2D{place.x, place.y};
    };
    const auto click = [&](const POINT2D& place) {
        for (const unsigned long flags : {0ul + V4E_MOUSE_MOVE, PRESS, 0ul + V4E_MOUSE_UP})
            (*host)->MouseEvent(std::lround(place.x), std::lround(place.y), flags);
    };
    Choose(L"Measure");
    click(at({-1, 0.02f, 1}));
    click({5, 5});
    click(at({-1.2f, 0.5f, 1}));
    ASSERT_EQ(Measurements().size(), 1u);
    const POINT2D corner = at({-1.5f, 0, 1});
    (*host)->MouseEvent(std::lround(corner.x), std::lround(corner.y), V4E_MOUSE_MOVE);
    EXPECT_TRUE(instance->GetSnapObserver()->mCurrentSnap);
    click(at({-1.1f, 0.55f, 1}));
    (*host)->KeyEvent(127, 0);
    EXPECT_TRUE(Measurements().empty());
}

TEST_F(MeasureTool, LendsTheMouseToTheNavigation)
{
    const struct {
        unsigned long keys;
        const char* tool;
    } cases[] = {{V4E_MOUSE_CONTROL | V4E_MOUSE_SHIFT, "Rotate"},
                 {V4E_MOUSE_SHIFT | V4E_MOUSE_ALT, "Zoom"},
                 {V4E_MOUSE_SHIFT, "Pan"},
                 {V4E_MOUSE_ALT, "Rotate"},
                 {V4E_MOUSE_CONTROL, "Measure"}};
    Choose(L"Measure");
    for (const auto& [keys, tool] : cases) {
        SCOPED_TRACE(keys);
        picks = 0;
        Mouse(-1, 0.5f, PRESS | keys);
        EXPECT_EQ(CurrentTool(), tool);
        const bool isMeasuring = !std::strcmp(tool, "Measure");
        EXPECT_EQ(picks, isMeasuring);
        EXPECT_EQ(instance->GetSnapObserver()->NumberOfSnaps(), isMeasuring);
        Mouse(-1, 0.5f, V4E_MOUSE_MOVE);
        EXPECT_EQ(CurrentTool(), "Measure");
    }
}

class MeasureToolWithoutScripts : public MeasureTool
{
protected:
    MeasureToolWithoutScripts() : MeasureTool(V4E_RUNTIME_NOSCRIPTING) {}
};

TEST_F(MeasureToolWithoutScripts, KeepsTheMouse)
{
    Choose(L"Measure");
    Mouse(-1, 0.5f, V4E_MOUSE_MOVE);
    Mouse(-1, 0.5f, PRESS | V4E_MOUSE_SHIFT); // there is no navigation to lend it to
    EXPECT_EQ(picks, 1);
    Click(1, 0.5f);
    EXPECT_EQ(Measurements().size(), 1u);
}

TEST_F(MeasureTool, MeasuresAnglesAlsoAfterTheViewWasMoved)
{
    settings.mode = 3;
    Choose(L"Measure");
    Mouse(-1, 0.5f, V4E_MOUSE_MOVE);
    Mouse(-1, 0.5f, PRESS | V4E_MOUSE_SHIFT);
    Mouse(-1, 0.5f, V4E_MOUSE_UP);
    Mouse(-1, 0.5f, V4E_MOUSE_MOVE);
    Click(-1, 0.02f); // edges of the lower box
    Click(-1.48f, 0.5f);
    ASSERT_FALSE(reports.empty());
    EXPECT_EQ(reports.back().type, V4E_MEASURE_ANGLE);
    EXPECT_EQ(reports.back().value, 90);
    EXPECT_EQ(std::count_if(reports.begin(), reports.end(), [](auto& r) { return r.completed; }),
              1);
    EXPECT_EQ(Measurements().size(), 1u);
}

TEST_F(MeasureTool, LeavesSavedModelsAsTheyAre)
{
    const auto save = [&](const wchar_t* name) {
        ByteStream file("", name);
        EXPECT_TRUE((*host)->SaveObject(&file, nullptr));
        return file.bytes;
    };
    constexpr const wchar_t* NAMES[] = {L"a.scene", L"a.obj"};
    const std::string before[] = {save(NAMES[0]), save(NAMES[1])};
    Choose(L"Measure");
    Click(-1, 0.5f);
    Click(1, 0.5f);
    Click(0, 0.5f);
    ASSERT_EQ(Measurements().size(), 1u);
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(save(NAMES[i]) == before[i]) << i;
}

// The host hands on an event while it is asked for outlines, or told of a pick.
class InterruptedTool : public MeasureTool
{
protected:
    InterruptedTool()
    {
        (*host)->SetTextOutlineHandler(
            [](const short* text, const short* font, void*& points, void*& steps, void* test) {
                static_cast<InterruptedTool*>(test)->Interrupt();
                return GiveOutlines(text, font, points, steps, static_cast<MeasuringView*>(test));
            },
            this);
        (*host)->SetMeasureStateChangeHandler(
            [](V4EMeasureCommandState, void* test) {
                static_cast<InterruptedTool*>(test)->Interrupt();
            },
            this);
    }

    void Interrupt()
    {
        if (const auto once = std::exchange(interruption, nullptr))
            once();
    }

    std::function<void()> interruption;
};

TEST_F(InterruptedTool, LeavesNothingUnfinishedBehind)
{
    const std::function<void()> interruptions[] = {
        [&] { Mouse(0, -1, V4E_MOUSE_MOVE); },
        [&] { Mouse(1, 0.3f, V4E_MOUSE_MOVE); },
        [&] { Click(0, -1); },
        [&] { (*host)->KeyEvent(27, 0); },
        [&] { Choose(L"Measure"); },
        [&] { Choose(L"Rotate"); },
    };
    const auto countNodes = [&] {
        int count = 0;
        for (const e3_NODE* node = scene->firstChild; node; node = node->next)
            ++count;
        return count;
    };
    const int before = countNodes();
    float x = 0.76f; // for values whose texts are new
    for (const int mode : {3, 4})
        for (const unsigned long event : {0ul + V4E_MOUSE_MOVE, PRESS})
            for (const auto& act : interruptions) {
                settings.mode = mode;
                Choose(L"Measure");
                Click(-1, 0.5f);
                if (mode == 3)
                    Click(-0.8f, 0.3f);
                interruption = act;
                Mouse(x += 0.02f, 0.35f, event);
                EXPECT_FALSE(interruption) << "the host was not asked";
                (*host)->Render();
                Choose(L"Rotate");
                EXPECT_EQ(countNodes(), before);
            }
}

TEST_F(MeasureTool, StartsAnewAfterEscape)
{
    Choose(L"Measure");
    Click(-1, 0.5f);
    (*host)->KeyEvent(27, 0);
    EXPECT_FALSE(IsMeasuring());
    Click(-1, 0.5f);
    Click(1, 0.5f);
    (*host)->KeyEvent(27, 0); // the value stays where it is
    EXPECT_FALSE(IsMeasuring());
    EXPECT_EQ(Measurements().size(), 1u);
    Click(1, 0.25f);
    EXPECT_TRUE(IsMeasuring());
    Choose(L"Rotate");
    EXPECT_FALSE(IsMeasuring());
    (*host)->KeyEvent(27, 0);
}

// Whatever the user does, the picks are those of the measurement that is being made, and nothing
// keeps the tool from being used again.
TEST_F(MeasureTool, KeepsItsPicksThroughAnyPairOfEvents)
{
    constexpr int EVENTS = 7;
    const auto act = [&](int event) {
        switch (event) {
        case 0:
            return Click(-1, 0.5f);
        case 1:
            return Click(1, 0.5f);
        case 2:
            return Click(0, -1); // beside the model
        case 3:
            return Mouse(1, 0.5f, V4E_MOUSE_MOVE);
        case 4:
            return Mouse(1, 0.5f, PRESS | V4E_MOUSE_SHIFT);
        case 5:
            return (*host)->KeyEvent(27, 0);
        default:
            return (*host)->KeyEvent(8, 0);
        }
    };
    V4CSnapObserver* const snaps = instance->GetSnapObserver();
    for (int i = 0; i < 2 * EVENTS * EVENTS; ++i) {
        SCOPED_TRACE(i);
        settings.addLabel = i % 2;
        Choose(L"Measure");
        for (const int event : {i / 2 % EVENTS, i / 2 / EVENTS}) {
            act(event);
            ASSERT_EQ(snaps->NumberOfSnaps() > 0, IsMeasuring());
            ASSERT_LE(snaps->NumberOfSnaps(), 2);
        }
        (*host)->KeyEvent(27, 0);
        Mouse(-1, 0.2f, V4E_MOUSE_MOVE); // takes the mouse back from the navigation
        Mouse(-1, 0.2f, V4E_MOUSE_MOVE);
        ASSERT_TRUE(snaps->mCurrentSnap);
        Click(-1, 0.2f);
        ASSERT_TRUE(IsMeasuring());
        Choose(L"Rotate");
        while (!Measurements().empty())
            Measurements()[0]->mMarkup->mSpriteNode->SetParent(nullptr);
    }
}

TEST_F(MeasureTool, PlacesItsValueThoughAnotherModelComes)
{
    Choose(L"Measure");
    Click(-1, 0.5f);
    Click(1, 0.5f);
    for (const bool isAdded : {true, false}) {
        ByteStream stream("v 0 0 0\nv 8 0 0\nv 0 8 0\nf 1 2 3\n", L"a.obj");
        ASSERT_TRUE((*host)->LoadObject(&stream, isAdded, nullptr));
        Mouse(0, 0.5f, V4E_MOUSE_MOVE);
        EXPECT_TRUE(IsMeasuring());
        EXPECT_EQ(Measurements().size(), 1u);
    }
    Click(0, 0.5f);
    EXPECT_FALSE(IsMeasuring());
    EXPECT_EQ(Measurements().size(), 1u);
}

TEST_F(MeasureTool, IgnoresTextsWithoutAnEnd)
{
    std::fill(std::begin(settings.label), std::end(settings.label), u'x');
    std::fill(std::begin(settings.unitsLabel), std::end(settings.unitsLabel), u'x');
    std::fill(std::begin(settings.decimalPoint), std::end(settings.decimalPoint), 'x');
    settings.units = 99;
    settings.scaleTo = 3;
    Choose(L"Measure");
    Click(-1, 0.5f);
    Click(1, 0.5f);
    ASSERT_FALSE(asked.empty());
    EXPECT_EQ(asked.back(), u"6.7082  ");
}

} // namespace
