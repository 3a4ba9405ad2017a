#include "GCore.h"
#include "MakeMesh.h"
#include "MeasuringView.h"
#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CMeasureMarkup.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

namespace
{

class TestMarkup : public V4CMeasureMarkup
{
public:
    TestMarkup(V4CMeasureCommandState* state, double value, V4EEditType editType,
               const POINT3D& normal = {0, 0, 5})
        : V4CMeasureMarkup(state, {.mNormal = normal,
                                   .mAnchor1 = {-1, 0, 0},
                                   .mDirection1 = {0, 1, 0},
                                   .mAnchor2 = {1, 0, 0},
                                   .mDirection2 = {0, 1, 0},
                                   .mTextDirection = {2, 0, 0},
                                   .mTextVertical = {0, 2, 0},
                                   .mValuePoint = {0, 1, 0},
                                   .mValue = value,
                                   .mEditType = editType})
    {
        refresh();
    }

    int GetAnchors(POINT3D& first, POINT3D& second) const override
    {
        first = mAnchor1;
        second = mAnchor2;
        return 2;
    }
    void GenerateDisplay(bool reversed) override
    {
        builds.push_back(reversed);
        GenerateSprite(GetText().c_str());
        AddLeaderLines(mAnchor1 + mDirection1, mAnchor2 + mDirection2);
        AddText(mValuePoint, GetText().c_str(), reversed);
        EndDisplay();
    }
    std::u16string GetText() const
    {
        char16_t text[TEXTCAPACITY + 1];
        SetupMeasureString(float(mValue), text, TEXTCAPACITY);
        return text;
    }

    using V4CMeasureMarkup::mDirection1;
    using V4CMeasureMarkup::mSprite;
    using V4CMeasureMarkup::mValuePoint;
    std::vector<bool> builds; // reversed or not
};

class MeasureMarkup : public MeasuringView
{
protected:
    int CountChildren() const
    {
        int count = 0;
        for (const e3_NODE* node = scene->firstChild; node; node = node->next)
            ++count;
        return count;
    }
    void LookFrom(float z)
    {
        LookAlong({0, 0, z < 0 ? 1.0f : -1.0f}, {0, 1, 0});
        state.RepaintMarkupProcessing();
    }

    V4CMeasureCommandState state{instance, context, scene};
};

TEST_F(MeasureMarkup, SaysItsValueInTheTextsOfTheHost)
{
    const struct {
        double value;
        const char* point;
        const char16_t* units;
        const char16_t* label; // null: measurements don't stay
        const char16_t* text;
    } cases[] = {{3.14159, ".", u"mm", nullptr, u"3.1416 mm"},
                 {3.14159, ",", u"mm", u"A", u"3,1416 mm A"},
                 {5, "", u"", nullptr, u"5.0000 "},
                 {2000, "", u"mm", u"", u"2000.0000 mm "}};
    for (const auto& [value, point, units, label, text] : cases) {
        state.SetDecimalPointText(point);
        state.SetMarkupUnits(units);
        state.mAddMarkup = label;
        state.SetAddMarkupText(label ? label : u"unseen");
        EXPECT_EQ(TestMarkup(&state, value, V4E_EDIT_INPLANE).GetText(), text);
    }
    const std::u16string tooLong(64, u'm');
    state.SetMarkupUnits(tooLong.c_str());
    EXPECT_EQ(TestMarkup(&state, 1, V4E_EDIT_INPLANE).GetText(), u"1.0000  ");
}

TEST_F(MeasureMarkup, LeavesNothingInTheSceneBehind)
{
    const int before = CountChildren();
    const auto getBounds = [&] {
        BOX3D box;
        scene->GetSceneBounds(true, &box, nullptr);
        return box;
    };
    const BOX3D model = getBounds();
    {
        TestMarkup markup(&state, 10, V4E_EDIT_INPLANE);
        EXPECT_EQ(getBounds(), model) << "it doesn't belong to the model";
        const int with = CountChildren();
        EXPECT_EQ(with, before + 2);
        const e3_PTR<e3_NODE> held = e3Share(markup.mSpriteNode.get()); // by a script
        for (int i = 0; i < 3; ++i)
            markup.refresh();
        EXPECT_EQ(CountChildren(), with);
    }
    EXPECT_EQ(CountChildren(), before);
}

TEST_F(MeasureMarkup, ReadsRightFromBothSides)
{
    state.mMarkups.push_back(std::make_unique<TestMarkup>(&state, 10, V4E_EDIT_INPLANE));
    auto& markup = static_cast<TestMarkup&>(*state.mMarkups[0]);
    const auto sees = [&](bool reversed) {
        return markup.builds.back() == reversed &&
               !(markup.mSprite->spriteFlags & e3_SPRITE_ONTOP) == reversed;
    };
    LookFrom(1);
    LookFrom(1);
    EXPECT_EQ(markup.builds.size(), 1u);
    EXPECT_TRUE(sees(false));
    LookFrom(-1);
    LookFrom(-1);
    EXPECT_EQ(markup.builds.size(), 2u);
    EXPECT_TRUE(sees(true));
    markup.mHighlighted = true;
    markup.refresh();
    EXPECT_TRUE(sees(true));
    LookFrom(1);
    EXPECT_EQ(markup.builds.size(), 4u);
    EXPECT_TRUE(sees(false));
}

// Upright texts are read from below, and don't turn over with each small step of the view.
TEST_F(MeasureMarkup, ReadsRightWhateverSideIsUp)
{
    const auto markup = std::make_shared<TestMarkup>(&state, 10, V4E_EDIT_INPLANE);
    state.mMarkups.push_back(markup);
    for (const float side : {-1.0f, 1.0f}) {
        const struct {
            float degrees; // by which the view has turned
            float x;       // of the text's direction, in the model
        } steps[] = {{0, 1},    {85, 1},   {95, 1},  {110, -1}, {180, -1},
                     {265, -1}, {275, -1}, {290, 1}, {0, 1},    {270, 1}};
        for (const auto& [degrees, x] : steps) {
            const float turn = degrees * std::numbers::pi_v<float> / 180;
            LookAlong({0, 0, -side}, {std::sin(turn), std::cos(turn), 0});
            state.RepaintMarkupProcessing();
            V4CMeasureMarkupDefinition shown;
            markup->GetMarkupDefinition(&shown);
            EXPECT_EQ(shown.textDirection[0], x) << degrees << " from " << side;
            EXPECT_EQ(shown.textVertical[1], x) << degrees << " from " << side;
        }
    }
}

// The middle of the room is behind the eye.
TEST_F(MeasureMarkup, ReadsRightInsideARoom)
{
    const e3_PTR<TOBJ3D> room = MakeCube(scene);
    MATRIX3D place;
    place.SetScale(POINT3D(200, 200, 200));
    place.MoveTo({-100, -100, -5});
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(room);
    node->SetMatrix(&place, false);
    scene->PostProcess(nullptr);
    V4CCameraInfo camera;
    context->GetCamera(camera);
    camera.projection = V4E_PERSPECTIVE;
    camera.fieldOfView = 1;
    context->SetCamera(camera);
    state.mMarkups.push_back(std::make_unique<TestMarkup>(&state, 10, V4E_EDIT_INPLANE));
    state.RepaintMarkupProcessing();
    EXPECT_EQ(static_cast<TestMarkup&>(*state.mMarkups[0]).builds, std::vector<bool>{false});
}

TEST_F(MeasureMarkup, IsHitAtItsTextWhereItIsPainted)
{
    TestMarkup markup(&state, 10, V4E_EDIT_INPLANE);
    scene->CheckLens(nullptr, nullptr);
    const auto hits = [&](float x, float y, uint32_t flags) {
        e3_HITTEST pick;
        pick.flags = flags;
        pick.x = x;
        pick.y = y;
        return scene->GetObjectFromPoint(&pick) && pick.hit.node == markup.mSpriteNode;
    };
    // The text begins at (0, 1) and is 20 pixels high; the first letter is 16 wide.
    EXPECT_TRUE(hits(WIDTH / 2 + 13, HEIGHT / 2 - 100 - 8, e3_HIT_SPRITES));
    EXPECT_TRUE(hits(WIDTH / 2 + 18, HEIGHT / 2 - 100, e3_HIT_SPRITES)) << "between two letters";
    EXPECT_FALSE(hits(WIDTH / 2 + 13, HEIGHT / 2 - 100 - 16, e3_HIT_SPRITES));
    EXPECT_FALSE(hits(WIDTH / 2 + 13, HEIGHT / 2 - 100 - 8, e3_HIT_RENDERABLES));
    LookAlong({0, 0, -1}, {0, 1, 0}, 0.5f);
    EXPECT_TRUE(hits(WIDTH / 2 + 13, HEIGHT / 2 - 50 - 8, e3_HIT_SPRITES));
    EXPECT_FALSE(hits(WIDTH / 2 + 13, HEIGHT / 2 - 50 - 16, e3_HIT_SPRITES));
}

TEST_F(MeasureMarkup, IsHiddenOnlyWhereItsPointsAreCutAway)
{
    state.mLineColor = 0x0000FF;
    const TestMarkup markup(&state, 10, V4E_EDIT_INPLANE);
    const auto isSeen = [&] {
        constexpr uint32_t RED = 0xFF0000FF;
        std::vector<uint32_t> pixels(WIDTH * HEIGHT);
        V4CPixelBuffer picture{WIDTH, HEIGHT, WIDTH * 4, pixels.data()};
        (*host)->RenderToPixelBuffer(picture);
        return std::ranges::count(pixels, RED) > 0;
    };
    EXPECT_TRUE(isSeen());
    scene->clipPlaneNode = scene->CreateChild(0, nullptr, nullptr);
    for (int i = 0; i < 20; ++i) { // planes through both points
        const POINT3D view = POINT3D(0.3f, 0.1f * i - 1, -1).Normalize();
        LookAlong(view, (POINT3D(0, 1, 0) - view * view.y).Normalize());
        MATRIX3D turned;
        turned.Rotate(POINT3D(0.1f * i, 0, 0));
        scene->clipPlaneNode->SetMatrix(&turned, false);
        EXPECT_TRUE(isSeen()) << i;
    }
    MATRIX3D lower;
    lower.MoveTo({0, 0, -0.1f});
    scene->clipPlaneNode->SetMatrix(&lower, false);
    EXPECT_FALSE(isSeen());
    scene->clipPlaneNode = nullptr;
}

TEST_F(MeasureMarkup, TakesItsValueWhereTheMousePoints)
{
    // The measured line leads from (-1, 0, 0) to (1, 0, 0), its dimension lies at y = 1. Those that
    // swing have a normal along the line; this one is turned a little, to be seen from above.
    const POINT3D up(0, 0, 1), along(1, 0, 1e-5f);
    const struct {
        V4EEditType type;
        POINT3D normal, mouse, value, direction; // the mouse in the world
    } cases[] = {
        {V4E_EDIT_INPLANE, up, {1.5f, -0.5f, 0}, {1.5f, -0.5f, 0}, {0, 1, 0}},
        {V4E_EDIT_LIFTED, up, {0.5f, -0.5f, 0}, {0.5f, 0, 0.5f}, {0, 1, 0}},
        {V4E_EDIT_LIFTED, -up, {0.5f, -0.5f, 0}, {0.5f, 0, 0.5f}, {0, 1, 0}},
        {V4E_EDIT_ALONGLINE, up, {1.5f, 0.7f, 0}, {1.5f, 0, 0}, {0, 1, 0}},
        {V4E_EDIT_SWUNG, along, {0.5f, -0.9f, 0}, {0.5f, -0.6f, 0.8f}, {0, -0.6f, 0.8f}},
        {V4E_EDIT_SWUNG, along, {0.5f, 1.6f, 0}, {0.5f, 1, 0}, {0, 1, 0}},
    };
    for (const auto& [type, normal, mouse, value, direction] : cases) {
        SCOPED_TRACE(type);
        TestMarkup markup(&state, 10, type, normal);
        markup.UpdateValuePosition(state.WorldToView(mouse), true);
        EXPECT_LT((markup.mValuePoint - value).Length(), 1e-4f)
            << markup.mValuePoint.x << ' ' << markup.mValuePoint.y << ' ' << markup.mValuePoint.z;
        EXPECT_LT((markup.mDirection1 - direction).Length(), 1e-4f);
        EXPECT_EQ(markup.builds.size(), 2u);
    }
    // Seen from its edge it stays where it is.
    LookAlong({0, 1, 0}, {0, 0, 1});
    TestMarkup markup(&state, 10, V4E_EDIT_INPLANE);
    markup.UpdateValuePosition({100, 100, 0}, true);
    EXPECT_EQ(markup.mValuePoint, POINT3D(0, 1, 0));
    EXPECT_EQ(markup.builds.size(), 1u);
}

TEST(MeasuredBox, LiesInFrontOfAPoint)
{
    const BOX3D box{{0, 0, 0}, {1, 1, 1}};
    EXPECT_FLOAT_EQ(v4c_get_dist_to_front_of_model(box, {0, 0, -1}, {0.5f, 0.5f, 0.25f}), 0.75f);
    EXPECT_FLOAT_EQ(v4c_get_dist_to_front_of_model(box, {0, 0, -1}, {0.5f, 0.5f, 2}), 0);
}

} // namespace
