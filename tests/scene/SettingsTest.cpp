#include "RunningEngine.h"
#include "Streams.h"
#include "TestScene.h"

#include <gmock/gmock.h>
#include <numbers>

using testing::HasSubstr;

namespace
{

class Settings : public testing::Test
{
protected:
    e3_WORD Set(int id, e3_WORD value) { return scene->SetParam(id, value, e3_VALUE_INT); }
    e3_WORD Get(int id) { return scene->GetParam(id, 0, e3_VALUE_INT); }
    e3_WORD SetText(int id, const wchar_t* text)
    {
        return scene->SetParam(id, reinterpret_cast<e3_WORD>(text), e3_VALUE_STRINGW);
    }
    e3_WORD SetText(int id, const char* text)
    {
        return scene->SetParam(id, reinterpret_cast<e3_WORD>(text), e3_VALUE_STRINGA);
    }
    std::wstring GetText(int id)
    {
        wchar_t text[260] = L"?";
        EXPECT_EQ(scene->GetParam(id, reinterpret_cast<e3_WORD>(text), e3_VALUE_STRINGW), 1u);
        return text;
    }
    bool TakeRepaint() { return !std::exchange(scene->updates, {}).empty(); }

    RunningEngine engine;
    e3_PTR<TestScene> scene{new TestScene};
};

} // namespace

TEST_F(Settings, AreKeptAndRepaint)
{
    const struct {
        int id;
        e3_WORD value, answer;
        bool repaints, repaintsAgain; // when it is set once more
    } cases[] = {
        {SCENE_PARAM_FILEKIND, 2, 1, false, false},
        {SCENE_PARAM_FLOORPLANE, 4, 4, true, false},
        {SCENE_PARAM_OPTION1035, 1, 1, false, false},
        {SCENE_PARAM_RENDERTYPE, RENDER_MODE_WIREFRAME, 1, true, false},
        {SCENE_PARAM_OWNLIGHTS, 1, 1, true, false},
        {SCENE_PARAM_LIGHTSCHEME, LIGHT_SCHEME_HEADLAMP, 1, true, false},
        {SCENE_PARAM_LIGHTSCHEME, uint32_t(LIGHT_SCHEME_NONE), 1, true, false},
        {SCENE_PARAM_GRIDMODE, GRID_MODE_SOLID, 1, true, false},
        {SCENE_PARAM_GRIDSIZE, 12, 1, true, true},
        {SCENE_PARAM_TRANSPARENCY, 0, 1, true, true},
        {SCENE_PARAM_DEFAULTMATERIALS, 1, 1, true, false},
        {SCENE_PARAM_TEXTURES, 0, 1, true, false},
        {SCENE_PARAM_FOG, 1, 1, false, false},
        {SCENE_PARAM_SHOWHIDDEN, 0, 1, true, false},
        {SCENE_PARAM_CLIPPLANE, 1, 1, true, false},
        {SCENE_PARAM_VALUE1068, uint32_t(-7), 1, false, false},
        {SCENE_PARAM_SHADOWRADIUS, 7, 1, false, false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.id);
        TakeRepaint();
        EXPECT_EQ(Set(test.id, test.value), test.answer);
        EXPECT_EQ(TakeRepaint(), test.repaints);
        EXPECT_EQ(Get(test.id), test.value);
        EXPECT_EQ(Set(test.id, test.value), test.answer);
        EXPECT_EQ(TakeRepaint(), test.repaintsAgain);
    }
    EXPECT_TRUE(scene->render->switches & RENDER_SWITCH_NOTRANSPARENCY);
    EXPECT_TRUE(scene->clipPlaneNode);
    Set(SCENE_PARAM_CLIPPLANE, 0);
    EXPECT_FALSE(scene->clipPlaneNode);
}

TEST_F(Settings, ThatAreFloatsAndColorsTravelBehindPointers)
{
    e3SetFloat(scene.get(), SCENE_PARAM_SMOOTHANGLE, std::numbers::pi_v<float> / 4);
    EXPECT_EQ(e3GetFloat(scene.get(), SCENE_PARAM_SMOOTHANGLE), 45) << "degrees";
    EXPECT_FLOAT_EQ(e3GetFloat(scene.get(), SCENE_PARAM_SMOOTHRADIANS),
                    std::numbers::pi_v<float> / 4);
    e3SetFloat(scene.get(), SCENE_PARAM_EXTRACOLORAMOUNT + 3, 0.25f);
    EXPECT_EQ(scene->render->extraColorAmounts[3], 0.25f);

    EXPECT_EQ(e3GetPoint(scene.get(), SCENE_PARAM_COLOR), POINT3D(50, 50, 50) / 255);
    e3SetPoint(scene.get(), int(SCENE_PARAM_COLOR) + SCENE_COLOR_TEXT, {1, 0.5f, 2});
    EXPECT_EQ(scene->GetColor(SCENE_COLOR_TEXT), 0xFF7FFFu) << "too bright stays in its own byte";
    e3SetPoint(scene.get(), SCENE_COLOR_EXTRA, {1, 0, 0});
    EXPECT_EQ(scene->render->extraColors[0], 0xFFu);
}

TEST_F(Settings, DescribeTheSceneAndNotWhatIsMergedIntoIt)
{
    wchar_t left[CREATESCENESTRUCT::TEXTSIZE] = L"";
    const std::wstring tooLong(1000, L'x');
    EXPECT_EQ(SetText(SCENE_PARAM_CALLERTEXTW, L"nobody asked"), 0u);
    scene->callerText = left;
    EXPECT_EQ(SetText(SCENE_PARAM_CALLERTEXTW, tooLong.c_str()), 1u);
    EXPECT_EQ(left, tooLong.substr(0, std::size(left) - 1));

    EXPECT_EQ(SetText(SCENE_PARAM_FORMATNAMEA, "Bricks"), 1u);
    EXPECT_EQ(SetText(SCENE_PARAM_NOTEW, L"from a "), 1u);
    EXPECT_EQ(SetText(SCENE_PARAM_APPENDNOTEA, "kiln"), 1u);
    EXPECT_EQ(SetText(SCENE_PARAM_APPENDNOTEA, static_cast<char*>(nullptr)), 0u);

    scene->sceneFlags |= SCENE_FLAG_LOADING;
    EXPECT_EQ(SetText(SCENE_PARAM_FORMATNAMEW, L"Tiles"), 1u);
    EXPECT_EQ(SetText(SCENE_PARAM_NOTEW, L"other"), 0u);
    EXPECT_EQ(Set(SCENE_PARAM_FLOORPLANE, 4), 4u);
    EXPECT_EQ(Get(SCENE_PARAM_FLOORPLANE), 0u);
    EXPECT_EQ(GetText(SCENE_PARAM_FORMATNAMEW), L"Bricks");
    EXPECT_EQ(scene->loaderNote.Compare(L"from a kiln"), 0);
}

TEST_F(Settings, ReachTheDropShadowThatIsShown)
{
    scene->ShowDropShadow(true);
    e3_SHADOW* shadow = scene->dropShadow;
    shadow->valid = true;
    Set(SCENE_PARAM_SHADOWRADIUS, 3);
    EXPECT_FALSE(shadow->valid);
    scene->SetParam(SCENE_PARAM_SHADOWSHOWHIDDEN, true, e3_VALUE_BOOL);
    EXPECT_EQ(shadow->node->flags & (e3_FLAG_ALWAYSSHOWHIDDEN | e3_FLAG_NEVERSHOWHIDDEN),
              e3_FLAG_ALWAYSSHOWHIDDEN);
    e3SetFloat(scene.get(), SCENE_PARAM_SHADOWOPACITY, 0.25f);
    EXPECT_EQ(shadow->node->opacity, 0.25f);

    scene->gridBox = {{0, 0, 0}, {1, 1, 1}};
    Set(SCENE_PARAM_FLOORPLANE, 4);
    BOX3D box;
    scene->dropShadow->node->object->GetBoundingBox(&box, nullptr, nullptr);
    EXPECT_EQ(box.min.y, box.max.y) << "it lies on the new floor";
}

TEST_F(Settings, AreDescribedToEditors)
{
    const e3_PTR<e3_XMLNODE> document(
        static_cast<e3_XMLNODE*>(api->CreateExtension(E3_XMLDOCUMENT)));
    ASSERT_EQ(scene->QueryInfo(document.get(), 0), 1);
    const e3_PTR<e3_STREAM> stream = NewMemoryStream();
    document->SaveText(stream.get());
    const std::vector<uint8_t> bytes = Bytes(stream.get());
    const std::string text(bytes.begin(), bytes.end());
    for (const char* part : {
             R"(<Category name="Drop shadow">)",
             R"(<Enum name="2048" value="2048")",
             R"(<Enum value="14" name="Shaded illustration" group="14")",
             R"(<Group id="15" name="Hidden wireframe">)",
             R"(name="Background" type="color" default="3289650" prop="1500")",
             R"(<Name>Collapse</Name>)",
         })
        EXPECT_THAT(text, HasSubstr(part));
    EXPECT_THAT(text, HasSubstr(R"(type="int" default="8" min="1" max=")" +
                                std::to_string(RENDER_MODE_COUNT - 1) + R"(" prop="1039")"));
}
