// The settings of a view that hosts read and write by a selector.
#include "ViewFixture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <tuple>

namespace
{

class Parameters : public View
{
protected:
    template<class T> T Get(V4EParameterSelector selector, T value = {})
    {
        EXPECT_EQ((*host)->GetParameter(selector, &value, nullptr), 0) << selector;
        return value;
    }
    template<class T> void Set(V4EParameterSelector selector, T value)
    {
        EXPECT_EQ((*host)->SetParameter(selector, &value), 0) << selector;
    }
    bool TakeDirty()
    {
        const bool isDirty = Get<bool>(V4E_PARAMETER_VIEWSDIRTY);
        Set(V4E_PARAMETER_VIEWSDIRTY, false);
        return isDirty;
    }
    TSCENE3D* Scene() { return Context()->GetScene(); }
    float Zoom()
    {
        return e3GetFloat(Scene()->GetActiveCamera()->CastObject(e3_TYPE_CAMERA),
                          e3_PARAM_CAMERAZOOM);
    }
};

TEST_F(Parameters, ColorsAreThoseOfTheScene)
{
    const std::tuple<V4EParameterSelector, int, bool> CASES[] = {
        {V4E_PARAMETER_BACKGROUND, 0, true},
        {V4E_PARAMETER_ILLUSTRATIONLINES, 31, false},
        {V4E_PARAMETER_SELECTIONTINT, 33, false},
        {V4E_PARAMETER_SELECTIONBOX, 4, true},
    };
    for (const auto& [selector, entry, isDirty] : CASES) {
        TakeDirty();
        Set(selector, std::array{1.0, 0.5, 0.0});
        EXPECT_EQ(TakeDirty(), isDirty) << selector;
        EXPECT_EQ(Scene()->GetColor(entry), 0x0080FFu) << selector;
        EXPECT_EQ((Get<std::array<double, 3>>(selector)), (std::array{1.0, 128 / 255.0, 0.0}));
    }
    EXPECT_EQ(Scene()->GetColor(32), 0x0080FFu); // the other end of the background
}

TEST_F(Parameters, TellWhenAScriptHasChangedWhatIsSeen)
{
    Scene()->AddRange(L"clip");
    host->Run("t = scene.createSquareMesh(1, 1).material.diffuseTexture;"
              "keys = new KeyEventHandler; keys.onEvent = function (e) { view = e.canvas };"
              "runtime.addEventHandler(keys)");
    (*host)->KeyEvent('a', V4E_KEY_DOWN);
    for (const auto& [change, isSeen] :
         {std::pair("t.uOffset = 0.5", true),
          {"t.clampU = true", true},
          {"t.uOffset", false},
          {"view.setCamera(view.getCamera())", true},
          {"scene.activateAnimation(scene.animations.getByIndex(0))", true}}) {
        TakeDirty();
        EXPECT_EQ(host->Run(change), L"");
        EXPECT_EQ(TakeDirty(), isSeen) << change;
    }
}

TEST_F(Parameters, ARenderModeBringsItsOwnSettings)
{
    // Entries of the colour table, and T for transparency, A for the angle of lines.
    const char* const CASES[] = {"",        "3 18 ", "3 18 T", "3 18 T", "5 ", "5 ",
                                 "2 ",      "2 ",    "",       "T",      "2 ", "2 T",
                                 "29 30 A", "31 A",  "31 A",   "29 30 A"};
    for (int mode = 0; mode < int(RENDER_MODE_COUNT); ++mode) {
        SCOPED_TRACE(mode);
        for (int i = 0; i < SCENE_COLOR_COUNT; ++i)
            Scene()->SetColor(i, 0x777777);
        e3SetFloat(Scene(), SCENE_PARAM_TRANSPARENCYFACTOR, 0.125f);
        e3SetFloat(Scene(), SCENE_PARAM_OUTLINEANGLE, 0.125f);
        V4CRenderModeInfo info{mode, {1, 0, 0}, {0, 0, 1}, 0.25, 0, 0.5};
        TakeDirty();
        Set(V4E_PARAMETER_RENDERMODE, info);
        std::string changed;
        for (int i = 0; i < SCENE_COLOR_COUNT; ++i)
            if (Scene()->GetColor(i) != 0x777777)
                changed += std::to_string(i) + ' ';
        EXPECT_EQ(TakeDirty(), !changed.empty());
        if (e3GetFloat(Scene(), SCENE_PARAM_TRANSPARENCYFACTOR) != 0.125f)
            changed += 'T';
        if (e3GetFloat(Scene(), SCENE_PARAM_OUTLINEANGLE) != 0.125f)
            changed += 'A';
        if (mode < int(std::size(CASES))) {
            EXPECT_EQ(changed, CASES[mode]);
        }

        const V4CRenderModeInfo read =
            Get(V4E_PARAMETER_RENDERMODE, V4CRenderModeInfo{-1, {9}, {9}, 9, 9, 9});
        EXPECT_EQ(read.mode, mode);
        EXPECT_EQ(read.spare, -1);
        EXPECT_EQ(read.firstColor[0], isdigit(changed[0]) ? 1 : 9);
        EXPECT_EQ(read.transparency, changed.ends_with('T') ? 0.25 : 9);
        EXPECT_EQ(read.lineAngle, changed.ends_with('A') ? 0.5 : 9);
    }
}

TEST_F(Parameters, SwitchesAndNumbers)
{
    for (const bool on : {true, false}) {
        Set(V4E_PARAMETER_DOUBLESIDED, on);
        EXPECT_EQ(Get<bool>(V4E_PARAMETER_DOUBLESIDED), on);
        Set(V4E_PARAMETER_RENDEROPTION, on ? 5 : 0);
        EXPECT_EQ(Get<int>(V4E_PARAMETER_RENDEROPTION), on);
        EXPECT_EQ(Scene()->render->drawOptions & 1, on);
    }
    Scene()->unitScale = 0.5f;
    EXPECT_EQ(Get<double>(V4E_PARAMETER_UNITSCALE), 0.5);
    EXPECT_EQ((*host)->GetParameter(V4E_PARAMETER_UNITSCALE, nullptr, nullptr), 0);
    EXPECT_EQ((*host)->GetParameter(V4E_PARAMETER_FACECROSSSECTION, nullptr, nullptr), 0);
}

TEST_F(Parameters, TheHostsButtonHasTwoPictures)
{
    const auto hasBoth = [&] { return Get<bool>(V4E_PARAMETER_HASTOOLTOGGLE); };
    uint32_t pixel = ~0u;
    V4CPixelBuffer picture{1, 1, 4, &pixel};
    e3_NODE* nodes[2];
    for (int i = 0; i < 2; ++i) {
        EXPECT_FALSE(hasBoth());
        char name[][16] = {"ToolToggleUp", "ToolToggleDown"};
        (*host)->SetSpriteFromPixelBuffer(name[i], picture);
        nodes[i] = static_cast<e3_NODE*>(Scene()->nodeList->At(Scene()->nodeList->count - 1));
    }
    EXPECT_TRUE(hasBoth());
    const std::tuple<int, bool, bool> CASES[] = {
        {1, true, false}, {2, false, true}, {3, false, true}, {0, false, false}};
    for (const auto& [shown, up, down] : CASES) {
        Set(V4E_PARAMETER_TOOLTOGGLE, shown);
        EXPECT_EQ(!(nodes[0]->flags & e3_FLAG_HIDDEN), up) << shown;
        EXPECT_EQ(!(nodes[1]->flags & e3_FLAG_HIDDEN), down) << shown;
    }
    (*host)->SetViewport(nullptr, 0, 0, 200, 100, 200, 100, 0, 0, 0, 0);
    Set(V4E_PARAMETER_TOOLTOGGLEPLACE, std::array{100, 25});
    for (e3_NODE* const node : nodes) {
        const auto& place = static_cast<TSPRITE*>(node->object.get())->labelPosition;
        EXPECT_EQ(place.x, 0.5f);
        EXPECT_EQ(place.y, 0.25f);
    }
}

TEST_F(Parameters, OthersAreNotAvailable)
{
    char room[4096];
    std::fill(std::begin(room), std::end(room), 'x');
    for (const int selector : {22, 23, 27, 29, -1})
        EXPECT_EQ((*host)->GetParameter(V4EParameterSelector(selector), room, nullptr), 2)
            << selector;
    for (const int selector : {1, 11, 12, 13, 14, 16, 17, 19, 20, 21, 24, 25, 29, -1})
        EXPECT_EQ((*host)->SetParameter(V4EParameterSelector(selector), room), 2) << selector;
    EXPECT_EQ((*host)->GetParameter(V4E_PARAMETER_BACKGROUND, nullptr, nullptr), 2);
    EXPECT_EQ((*host)->SetParameter(V4E_PARAMETER_BACKGROUND, nullptr), 2);
    EXPECT_TRUE(std::all_of(std::begin(room), std::end(room), [](char c) { return c == 'x'; }));
}

TEST_F(Parameters, SwitchingTheProjectionKeepsTheSizeAtTheTarget)
{
    V4CCameraInfo camera;
    camera.targetDistance = 5;
    camera.fieldOfView = 2 * std::atan(0.5);
    Context()->SetCamera(camera);
    EXPECT_EQ((*host)->SetParameter(V4E_PARAMETER_SWITCHPROJECTION, nullptr), 0);
    V4CCameraInfo seen = Get<V4CCameraInfo>(V4E_PARAMETER_CAMERA);
    EXPECT_EQ(seen.projection, V4E_ORTHOGRAPHIC);
    EXPECT_NEAR(1 / seen.orthographicScale, 5, 1e-5); // the view shows 5 units

    // The record of a node's camera can be applied.
    seen = {};
    seen.node = Scene()->GetActiveCamera();
    seen = Get(V4E_PARAMETER_NODECAMERA, seen);
    const float zoom = Zoom();
    Context()->SetCamera(seen);
    EXPECT_EQ(Zoom(), zoom);
    EXPECT_NEAR(Get<V4CCameraInfo>(V4E_PARAMETER_CAMERA).targetDistance, 5, 1e-5);

    EXPECT_EQ((*host)->SetParameter(V4E_PARAMETER_SWITCHPROJECTION, nullptr), 0);
    EXPECT_EQ(Get<V4CCameraInfo>(V4E_PARAMETER_CAMERA).projection, V4E_PERSPECTIVE);
    EXPECT_EQ(Zoom(), zoom);

    V4CCameraInfo none;
    none.targetDistance = 77;
    none.node = Scene()->CreateChild(0, nullptr, nullptr);
    EXPECT_EQ(Get(V4E_PARAMETER_NODECAMERA, none).targetDistance, 77);
}

TEST_F(Parameters, TheSuggestedCameraShowsAllInEveryProjection)
{
    AddCube();
    const float diagonal = std::sqrt(3.0f);
    for (const int projection : {V4E_PERSPECTIVE, V4E_ORTHOGRAPHIC}) {
        V4CCameraInfo camera;
        camera.projection = projection;
        camera.orthographicScale = 50; // only a corner of it
        Context()->SetCamera(camera);
        camera = Get<V4CCameraInfo>(V4E_PARAMETER_SUGGESTEDCAMERA);
        const double shown = projection == V4E_ORTHOGRAPHIC
                                 ? 1 / camera.orthographicScale
                                 : 2 * camera.targetDistance * std::tan(camera.fieldOfView / 2);
        EXPECT_GT(shown, diagonal);
        EXPECT_LT(shown, 1.5 * diagonal);
    }
}

TEST_F(Parameters, ClipDistancesFollowTheModelUnlessTheHostSetsThem)
{
    V4CCameraInfo camera;
    camera.nearClip = 2;
    camera.farClip = 3;
    for (const bool isSet : {true, false}) {
        camera.clipValid = isSet;
        Context()->SetCamera(camera);
        const auto* const set = static_cast<CAMERA3D*>(Scene()->GetActiveCamera()->object.get());
        EXPECT_EQ(set->nearClip == 2, isSet);
    }
}

// As narrow as a camera gets.
TEST_F(Parameters, AStandardViewNeedsNoFieldOfView)
{
    AddCube();
    V4CCameraInfo camera;
    camera.standardView = V4E_VIEW_TOP;
    camera.fieldOfView = 0;
    camera = Get(V4E_PARAMETER_STANDARDCAMERA, camera);
    EXPECT_EQ(camera.frame[3][0], 0.5);
    EXPECT_TRUE(std::isfinite(camera.targetDistance));
}

} // namespace
