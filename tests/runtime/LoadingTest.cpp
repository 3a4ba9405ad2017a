// Models that the host hands over as streams.
#include "Rendering/V4CZQCrossOverStream.h"
#include "ViewFixture.h"

#include <cmath>
#include <tuple>

namespace
{

const std::string TRIANGLE = "v 0 0 0\nv 8 0 0\nv 0 8 0\nf 1 2 3\n";

// A node that moves, with a triangle, and one that stands still.
const std::string ARM =
    R"({"asset":{"version":"2.0"},"scene":0,"scenes":[{"nodes":[0,1]}],
    "nodes":[{"name":"Arm","mesh":0},{"name":"Base","mesh":0,"translation":[5,0,0]}],
    "meshes":[{"primitives":[{"attributes":{"POSITION":2}}]}],
    "buffers":[{"byteLength":68,"uri":"data:application/octet-stream;base64,)"
    "AAAAAAAAAD8AAAAAAAAAAAAAAAAAAEBAAACAPwAAAAAAAAAAAAAAAAAAAAAA"
    "AABAAAAAAAAAAAAAAAAAAAAAQAAAAAA="
    R"("}],
    "bufferViews":[{"buffer":0,"byteLength":68}],
    "accessors":[{"bufferView":0,"componentType":5126,"count":2,"type":"SCALAR"},
        {"bufferView":0,"byteOffset":8,"componentType":5126,"count":2,"type":"VEC3"},
        {"bufferView":0,"byteOffset":32,"componentType":5126,"count":3,"type":"VEC3"}],
    "animations":[{"name":"Wave","samplers":[{"input":0,"output":1}],
        "channels":[{"sampler":0,"target":{"node":0,"path":"translation"}}]}]})";

// A host that has a few bytes at hand, and room for as many.
class Trickle : public ByteStream
{
public:
    using ByteStream::ByteStream;

    int Read(void* buffer, int length) override
    {
        return ByteStream::Read(buffer, std::min(length, PIECE));
    }
    int Write(const void* buffer, int length) override
    {
        return ByteStream::Write(buffer, std::min(length, PIECE));
    }

private:
    static constexpr int PIECE = 7;
};

class Loading : public View
{
protected:
    bool Load(const std::string& bytes, const wchar_t* name, bool add = false,
              V4CConversionSettings* settings = nullptr)
    {
        ByteStream stream(bytes, name);
        const bool isLoaded = (*host)->LoadObject(&stream, add, settings);
        EXPECT_EQ(stream.references, 1);
        return isLoaded;
    }
    V4CCameraInfo Camera()
    {
        V4CCameraInfo info;
        Context()->GetCamera(info);
        return info;
    }
    TSCENE3D* Scene() { return Context()->GetScene(); }
};

TEST_F(Loading, ShowsTheWholeModelUnlessItIsAdded)
{
    const V4CCameraInfo before = Camera();
    EXPECT_EQ(before.farClip, -1); // it follows the model, however large or tiny one is
    ASSERT_TRUE(Load(TRIANGLE, L"a.obj", true));
    EXPECT_EQ(Camera().targetDistance, before.targetDistance);
    const long nodes = (*host)->GetNumNodes();
    ASSERT_TRUE(Load(TRIANGLE, L"a.obj"));
    EXPECT_NE(Camera().targetDistance, before.targetDistance);
    EXPECT_GT((*host)->GetNumNodes(), nodes); // what was there stays

    double width, height;
    Context()->GetViewportSizeInPoints(width, height);
    EXPECT_EQ(width, 10);

    GtkWidget* const content = gtk_fixed_new();
    GtkWidget* const window = NewWindow(content);
    ASSERT_TRUE(Show(content));
    EXPECT_GT(Colors(content), 1u);
    gtk_widget_destroy(window);
}

TEST_F(Loading, GoesOnWhenAScriptHasEmptiedTheLists)
{
    ASSERT_TRUE(Load(TRIANGLE, L"a.obj"));
    host->Run("for (l in {nodes: 0, materials: 0, animations: 0}) scene[l].removeAll()");
    for (const bool add : {false, true, false}) {
        ASSERT_TRUE(Load(TRIANGLE, L"a.obj", add));
        EXPECT_TRUE(Scene()->defaultMaterial);
        EXPECT_EQ(Scene()->materials->At(0), Scene()->defaultMaterial);
    }
}

TEST_F(Loading, TellsWhatCameIn)
{
    V4CConversionSettings settings;
    EXPECT_FALSE(Load("no model", L"a.unknown", false, &settings));
    EXPECT_EQ(settings.status, 0);
    EXPECT_TRUE(Load("no model", L"a.obj", false, &settings));
    EXPECT_EQ(settings.status, 2);
    settings.status = 0;
    EXPECT_TRUE(Load(TRIANGLE, L"a.obj", false, &settings));
    EXPECT_EQ(settings.status, 0);
    EXPECT_TRUE(Load("Dear Sir, this is a letter.\n", L"a.obj", true, &settings)); // beside one
    EXPECT_EQ(settings.status, 2);
}

TEST_F(Loading, ReadsAStreamFromItsStartEachTime)
{
    ByteStream stream(ARM); // without a name, only its content tells the format
    EXPECT_TRUE((*host)->LoadObject(&stream, false, nullptr));
    EXPECT_TRUE((*host)->LoadObject(&stream, true, nullptr));
}

TEST_F(Loading, TakesAndGivesModelsInPieces)
{
    Trickle stream(ARM), pieces("", L"a.glb");
    ASSERT_TRUE((*host)->LoadObject(&stream, false, nullptr));
    EXPECT_TRUE((*host)->GetNodeByName("Arm"));
    ByteStream whole("", L"a.glb");
    EXPECT_TRUE((*host)->SaveObject(&whole, nullptr));
    EXPECT_TRUE((*host)->SaveObject(&pieces, nullptr));
    EXPECT_EQ(pieces.bytes, whole.bytes);
}

TEST_F(Loading, RefusesAnotherLoadInsideAndSurvivesTheEndOfTheInstance)
{
    ByteStream stream(TRIANGLE, L"a.obj"), inner(TRIANGLE, L"a.obj");
    stream.onRead = [&] { EXPECT_FALSE((*host)->LoadObject(&inner, false, nullptr)); };
    EXPECT_TRUE((*host)->LoadObject(&stream, false, nullptr));

    ByteStream last(TRIANGLE, L"a.obj");
    last.onRead = [&] { host->Retire(); };
    host->instance->LoadObject(&last, false, nullptr);
    EXPECT_EQ(last.references, 1);
}

TEST_F(Loading, ErrorsOfTheStreamEndTheLoad)
{
    ByteStream stream(TRIANGLE, L"a.obj");
    stream.onRead = [] { throw 1; };
    EXPECT_FALSE((*host)->LoadObject(&stream, false, nullptr));
    EXPECT_EQ(stream.references, 1);
    EXPECT_TRUE(Load(TRIANGLE, L"a.obj"));
}

TEST_F(Loading, EveryNodeExceptTheViewsCameraCanBeAnimated)
{
    ASSERT_TRUE(Load(ARM, L"arm.gltf"));
    for (e3_NODE* const node : e3Each<e3_NODE>(Scene()->nodeList)) {
        auto* const controller = static_cast<e3_CONTROL*>(node->GetController(e3_PROP_TRANSFORM));
        EXPECT_EQ(!controller, node == Scene()->GetActiveCamera());
        MATRIX3D own, kept;
        if (controller && !controller->activeRange && controller->GetLocalMatrix(&kept)) {
            node->GetMatrix(&own, false);
            EXPECT_TRUE(own.Equal(kept, 0));
        }
    }
    const e3_MAINRANGE* const wave = Scene()->GetRange(L"Wave");
    ASSERT_TRUE(wave);
    EXPECT_EQ(wave->start, 0);
    EXPECT_EQ(wave->end, 0.5f);
}

TEST_F(Loading, AnAnimatedModelGetsARootToBeTransformedBy)
{
    using Change = void (*)(V4CConversionSettings&);
    constexpr std::tuple<const char*, Change, bool> CASES[] = {
        {"nothing", [](auto&) {}, false},
        {"centre", [](auto& s) { s.centre = true; }, true},
        {"offset", [](auto& s) { s.offset[1] = -1; }, true},
        {"rotation", [](auto& s) { s.rotation[2] = 90; }, true},
        {"tiny scale", [](auto& s) { s.transformKind = 0, s.scale[0] = 1.000009; }, false},
        {"scale", [](auto& s) { s.transformKind = 0, s.scale[0] = 1.00002; }, true},
        {"unused scale", [](auto& s) { s.transformKind = 2, s.scale[0] = 2; }, false},
        {"no animation", [](auto& s) { s.centre = true, s.animationMode = 0; }, false},
    };
    for (const auto& [name, change, hasRoot] : CASES) {
        SCOPED_TRACE(name);
        V4CConversionSettings settings;
        settings.animationMode = 2;
        change(settings);
        e3_NODE* const node = Scene()->CreateChild(0, nullptr, nullptr);
        node->AddController(e3_PROP_TRANSFORM)->AddRange(nullptr);
        e3_NODE* const skin = Scene()->CreateChild(0, nullptr, nullptr);
        skin->SetObject(e3_PTR<e3_OBJECT>(new e3_SKIN).get());
        Context()->AddAnimationRootNode(&settings);
        EXPECT_EQ(node->parent != Scene(), hasRoot);
        EXPECT_EQ(skin->parent, Scene()) << "its bones move it";
        Scene()->RemoveChild(skin);
        EXPECT_EQ(Scene()->GetActiveCamera()->parent, Scene());
        Scene()->RemoveChild(hasRoot ? node->parent : node);
    }
}

TEST_F(Loading, AnAnimatedModelMovesBesideOneThatStandsStill)
{
    ASSERT_TRUE(Load(TRIANGLE, L"a.obj"));
    ASSERT_TRUE(Load(ARM, L"arm.gltf", true));
    bool isAnimated = false;
    (*host)->GetParameter(V4E_PARAMETER_ANIMATED, &isAnimated, nullptr);
    EXPECT_TRUE(isAnimated);
    EXPECT_EQ(host->Value("scene.animations.getByIndex(0).length"), L"0"); // the still one's
}

TEST_F(Loading, LightsOfTheModelShineAlsoWhenTheyWereChosenBefore)
{
    std::string lit = ARM;
    lit.replace(lit.find("\"scenes\""), 0,
                R"("extensionsUsed":["KHR_lights_punctual"],"extensions":{"KHR_lights_punctual":
                {"lights":[{"type":"directional","color":[1,0,0]}]}},)");
    lit.replace(lit.find("\"name\":\"Base\""), 0,
                R"("extensions":{"KHR_lights_punctual":{"light":0}},)");
    const auto paint = [&](bool isChosenFirst) {
        host = std::make_unique<TestHost>();
        int ofFile = V4E_LIGHTING_FILE;
        if (isChosenFirst)
            (*host)->SetParameter(V4E_PARAMETER_LIGHTING, &ofFile);
        EXPECT_TRUE(Load(lit, L"lit.gltf"));
        if (!isChosenFirst)
            (*host)->SetParameter(V4E_PARAMETER_LIGHTING, &ofFile);
        std::vector<uint32_t> pixels(32 * 32);
        V4CPixelBuffer buffer{32, 32, 32 * 4, pixels.data()};
        (*host)->RenderToPixelBuffer(buffer);
        return pixels;
    };
    EXPECT_EQ(paint(true), paint(false));
}

TEST_F(Loading, KnowsTheUnitOfTheModel)
{
    const std::pair<float, V4EUnits> CASES[] = {
        {0.3048f, V4E_UNITS_FEET},
        {0.31f, V4E_UNITS_FEET},
        {0.33f, V4E_UNITS_NONE},
        {1609.344f, V4E_UNITS_MILES},
        {1000, V4E_UNITS_KILOMETRES},
        {0, V4E_UNITS_NONE},
        {2, V4E_UNITS_NONE},
        {NAN, V4E_UNITS_NONE},
        {0.0003527f, V4E_UNITS_POINTS},
        {0.0254f, V4E_UNITS_INCHES},
        {0.001f, V4E_UNITS_MILLIMETRES},
        {0.01f, V4E_UNITS_CENTIMETRES},
        {0.00423f, V4E_UNITS_PICAS},
        {0.9144f, V4E_UNITS_YARDS},
        {1, V4E_UNITS_METRES},
    };
    for (const auto& [scale, unit] : CASES) {
        Scene()->unitScale = scale;
        EXPECT_EQ(Context()->GetUnitsFromFile(), unit) << scale;
    }
}

} // namespace
