// The scene as a file for the host, and the steps that clean models up.
#include "Rendering/V4CReduceOptions.h"
#include "ViewFixture.h"

#include <fstream>
#include <gmock/gmock.h>
#include <iterator>
#include <strings.h>

using testing::ElementsAre;

namespace
{

using Change = void (*)(V4CConversionSettings& settings);

class Saving : public View
{
protected:
    Saving() { LoadTriangle(); }

    // From (0, 0, 0) to (8, 0, 4).
    void LoadTriangle()
    {
        ByteStream model("v 0 0 0\nv 8 0 0\nv 0 4 0\nf 1 2 3\n", L"a.obj");
        EXPECT_TRUE((*host)->LoadObject(&model, false, nullptr));
    }
    static TSCENE3D* Scene(const TestHost& host)
    {
        return static_cast<V4CTeruInstance*>(host.instance)->GetRenderContext()->GetScene();
    }
    static BOX3D Bounds(const TestHost& host)
    {
        BOX3D box;
        Scene(host)->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES);
        return box;
    }
    bool Save(const wchar_t* name, V4CConversionSettings* settings = nullptr)
    {
        ByteStream file("", name);
        return (*host)->SaveObject(&file, settings);
    }
};

// --- Files

// A host that saves needs no stream that can read, and hears of long work all the same.
TEST_F(Saving, OnlyWrites)
{
    class Target : public ByteStream
    {
    public:
        using ByteStream::ByteStream;
        int Read(void*, int) override { return -1; }
        int Write(const void* buffer, int length) override
        {
            timesAsked += !length;
            return ByteStream::Write(buffer, length);
        }
        int timesAsked = 0;
    };
    constexpr int ROWS = 50'000;
    std::string ribbon = "v 0 0 0\nv 0 1 0\n";
    for (int i = 1; i < ROWS; ++i) {
        const std::string x = std::to_string(i);
        ribbon += "v " + x + " 0 0\nv " + x + " 1 0\nf -4 -2 -1 -3\n";
    }
    ByteStream model(ribbon, L"a.obj");
    ASSERT_TRUE((*host)->LoadObject(&model, false, nullptr));
    Target file("", L"a.dae");
    EXPECT_TRUE((*host)->SaveObject(&file, nullptr));
    EXPECT_GT(file.timesAsked, 0);
}

TEST_F(Saving, WritesTheModelTransformed)
{
    const std::tuple<const char*, Change, POINT3D, POINT3D> CASES[] = {
        {"nothing", [](auto&) {}, {0, 0, 0}, {8, 0, 4}},
        {"offset", [](auto& s) { s.offset[0] = 10; }, {10, 0, 0}, {18, 0, 4}},
        {"centre", [](auto& s) { s.centre = true, s.offset[0] = 10; }, {-4, 0, -2}, {4, 0, 2}},
        {"rotation", [](auto& s) { s.rotation[2] = 90; }, {0, 0, 0}, {0, 8, 4}},
        {"factors",
         [](auto& s) { s.transformKind = 0, s.scale[0] = 2, s.scale[2] = 0.5; },
         {0, 0, 0},
         {16, 0, 2}},
        {"size of a flat model",
         [](auto& s) { s.transformKind = 1, s.scale[0] = 1, s.scale[1] = 5, s.scale[2] = 2; },
         {0, 0, 0},
         {1, 0, 2}},
    };
    for (const auto& [name, change, min, max] : CASES) {
        SCOPED_TRACE(name);
        host = std::make_unique<TestHost>();
        LoadTriangle();
        V4CConversionSettings settings;
        change(settings);
        ByteStream file("", L"a.obj");
        ASSERT_TRUE((*host)->SaveObject(&file, &settings));
        EXPECT_EQ(file.references, 1);

        file.position = 0;
        TestHost reader;
        ASSERT_TRUE(reader->LoadObject(&file, false, nullptr));
        Scene(*host)->SetTime(0, e3_ANIMATE_CLIPTIME); // as with each frame
        for (const TestHost* const shown : {&reader, host.get()}) {
            EXPECT_LT((Bounds(*shown).min - min).Length(), 1e-4);
            EXPECT_LT((Bounds(*shown).max - max).Length(), 1e-4);
        }
    }
}

// Of two parts one is animated, which moves in another way.
TEST_F(Saving, TransformsTheModelOnceHoweverOftenTheDiskWasFull)
{
    class FullDisk : public ByteStream
    {
    public:
        using ByteStream::ByteStream;
        int Write(const void*, int) override { return 0; }
    };
    LoadTriangle();
    TSCENE3D* const scene = Scene(*host);
    auto* const controller =
        static_cast<e3_CONTROL*>(scene->lastChild->GetController(e3_PROP_TRANSFORM));
    static_cast<TPosKey*>(controller->AddPositionKey(0, nullptr))->position = {1, 0, 0};
    V4CConversionSettings settings;
    settings.transformKind = 0;
    settings.scale[0] = 2;
    settings.offset[1] = 3;
    settings.unitScale = 0.5;
    const auto check = [&](const POINT3D& min, const POINT3D& max, float unit) {
        scene->SetTime(0, e3_ANIMATE_CLIPTIME); // as with each frame
        EXPECT_LT((Bounds(*host).min - min).Length(), 1e-4);
        EXPECT_LT((Bounds(*host).max - max).Length(), 1e-4);
        EXPECT_EQ(scene->unitScale, unit);
    };
    const float unit = scene->unitScale;
    for (int i = 0; i < 2; ++i) {
        FullDisk file("", L"a.glb");
        EXPECT_FALSE((*host)->SaveObject(&file, &settings));
        check({0, 0, 0}, {9, 4, 4}, unit);
    }
    EXPECT_TRUE(Save(L"a.glb", &settings));
    check({0, 3, 0}, {18, 7, 4}, 0.5);
}

// Twice, which doesn't make the tree deeper.
TEST_F(Saving, MovesWhatIsAnimated)
{
    TSCENE3D* const scene = Scene(*host);
    e3_NODE* const part = scene->lastChild;
    auto* const controller = static_cast<e3_CONTROL*>(part->GetController(e3_PROP_TRANSFORM));
    static_cast<TPosKey*>(controller->AddPositionKey(0, nullptr))->position = {1, 0, 0};
    static_cast<TRotKey*>(controller->AddRotationKey(0, nullptr))->InitQ(QUAT(0, 0, 1, 0));
    scene->SetTime(0, e3_ANIMATE_CLIPTIME);
    V4CConversionSettings settings;
    settings.transformKind = 0;
    settings.scale[0] = 2;
    settings.offset[1] = 3;
    for (const auto& [min, max] : {std::pair(POINT3D(-14, -1, 0), POINT3D(2, 3, 0)),
                                   {POINT3D(-28, 2, 0), POINT3D(4, 6, 0)}}) {
        ASSERT_TRUE(Save(L"a.glb", &settings));
        scene->SetTime(0, e3_ANIMATE_CLIPTIME);
        EXPECT_LT((Bounds(*host).min - min).Length(), 1e-4);
        EXPECT_LT((Bounds(*host).max - max).Length(), 1e-4);
        EXPECT_EQ(part->parent->parent, scene);
    }
}

TEST_F(Saving, MovesSkinsOnlyByTheirBones)
{
    std::ifstream file("/usr/share/assimp/models/glTF2/simple_skin/simple_skin.gltf");
    ByteStream model({std::istreambuf_iterator<char>(file), {}}, L"skin.gltf");
    host = std::make_unique<TestHost>();
    ASSERT_TRUE((*host)->LoadObject(&model, false, nullptr));
    const BOX3D before = Bounds(*host);
    V4CConversionSettings settings;
    settings.offset[0] = 10;
    ASSERT_TRUE(Save(L"a.glb", &settings));
    EXPECT_LT((Bounds(*host).min - before.min - POINT3D(10, 0, 0)).Length(), 1e-4);
    EXPECT_LT((Bounds(*host).max - before.max - POINT3D(10, 0, 0)).Length(), 1e-4);
}

TEST_F(Saving, LeavesTheUnitUnlessAnotherOneIsAskedFor)
{
    TSCENE3D* const scene = Scene(*host);
    scene->unitScale = 0.001f;
    V4CConversionSettings settings;
    for (const double unit : {settings.unitScale, -5.0, HUGE_VAL}) {
        settings.unitScale = unit;
        EXPECT_TRUE(Save(L"a.glb", &settings));
        EXPECT_EQ(scene->unitScale, 0.001f) << unit;
    }
    settings.unitScale = 1;
    for (const float unit : {0.001f, 0.0f}) { // 0: the model has none
        scene->unitScale = unit;
        EXPECT_TRUE(Save(L"a.glb", &settings));
        EXPECT_EQ(scene->unitScale, 1) << unit;
    }
}

TEST_F(Saving, RefusesToMoveTheModelNowhere)
{
    V4CConversionSettings settings;
    settings.offset[0] = NAN;
    EXPECT_FALSE(Save(L"a.glb", &settings));
    EXPECT_EQ(Bounds(*host).max, POINT3D(8, 0, 4));
}

TEST_F(Saving, RefusesWhatCantBeWritten)
{
    EXPECT_FALSE(Save(L""));
    EXPECT_FALSE(Save(L"a.unknown"));
    EXPECT_FALSE(Save(L"a.png")); // no scene
    EXPECT_FALSE(Save(L"a.fbx")); // can only be read

    V4CConversionSettings settings;
    settings.size += 8;
    EXPECT_TRUE(Save(L"a.obj", &settings));
    EXPECT_NE(host->reported.find(L"V4CConversionSettings"), std::wstring::npos);
    settings.size = 8;
    EXPECT_FALSE(Save(L"a.obj", &settings));
}

TEST_F(Saving, TellsWhyAFormatFails)
{
    static constexpr e3_GUID FORMAT{7, 7, 7, {}};
    e3_PLUGIN module([](e3_WORD, e3_WORD, e3_WORD) -> e3_WORD { return 0; });
    FILETYPE* const type =
        api->RegisterType(L"tst", L"Test", 0, E3_FORMAT_SCENE | E3_FORMAT_WRITE, &FORMAT);
    type->plugin = &module;
    type->func = [](e3_WORD, e3_WORD, e3_WORD, e3_WORD context) -> e3_WORD {
        reinterpret_cast<e3_CONTEXT*>(context)->Message(nullptr, L"EHDEVERROR=-12");
        return 0;
    };
    V4CConversionSettings settings;
    settings.status = 4;
    EXPECT_FALSE(Save(L"a.tst", &settings));
    EXPECT_EQ(settings.status, 5);
    EXPECT_FALSE(Save(L"a.tst"));
}

// --- Conversion, by extensions that write down what they are asked

std::vector<std::string> calls;

template<class... T> int Log(const char* name, T... values)
{
    std::string text = name;
    ((text += ' ' + std::to_string(values)), ...);
    calls.push_back(text);
    return 1;
}

struct Tools final : V4CCADTools {
    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override { return "CADTools"; }
    int RunCountStep(e3_SCENE*, int count, int) override { return Log("count", count); }
    int RunFinalStep(e3_SCENE*) override { return Log("final"); }
    int RunLevelStep(e3_SCENE*, int level) override
    {
        Log("level", level);
        return level != failingLevel;
    }
    int RunFloatStep(e3_SCENE*, e3_CONTEXT*, float value) override { return Log("float", value); }
    int ReduceMeshes(e3_SCENE*, float fraction, ReduceOptions* options, int) override
    {
        return Log("reduce", fraction, options->options[ReduceOptions::KEEPTEXTURECOORDINATES],
                   options->options[ReduceOptions::KEEPVERTEXCOLORS]);
    }
    int ProcessAnimation(e3_SCENE*, e3_CONTEXT*, float, float length, int, int argument, int, int,
                         int) override
    {
        return Log("animation", length, argument);
    }

    inline static int failingLevel = 0;
};

// Lists all nodes.
struct Scan final : V4CSceneScan {
    ~Scan() override
    {
        if (items)
            items->Release();
    }
    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override { return "KFSAVE"; }
    int Prepare(e3_CONTEXT*) override
    {
        EXPECT_EQ(options, 64u);
        items = e3_COLLECTION::Create();
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
            entries.push_back({flags, node});
        for (Item& entry : entries)
            items->Insert(&entry);
        return 1;
    }

    std::vector<Item> entries;
    inline static uint8_t flags = 0;
};

e3_WORD Make(e3_WORD message, e3_WORD name, e3_WORD)
{
    if (message != E3DLL_CREATEEXTENSION)
        return 0;
    if (!strcasecmp(reinterpret_cast<const char*>(name), "CADTools"))
        return reinterpret_cast<e3_WORD>(static_cast<e3_EXTENSION*>(new Tools));
    if (!strcasecmp(reinterpret_cast<const char*>(name), "KFSAVE"))
        return reinterpret_cast<e3_WORD>(static_cast<e3_EXTENSION*>(new Scan));
    return 0;
}

TEST_F(Saving, ConvertsByTheToolsThatThereAre)
{
    V4CConversionSettings settings;
    EXPECT_TRUE((*host)->ConvertObject(nullptr));
    api->AddNotifyCALLBACK(Make);
    EXPECT_FALSE((*host)->ConvertObject(nullptr));

    settings.reduceMeshes = settings.runFloatStep = settings.runCountStep = true;
    settings.levelStep1 = settings.levelStep2 = settings.runFinalStep = true;
    settings.reduction = 25;
    settings.floatStepValue = 0.5;
    settings.countStepValue = 3;
    settings.animationMode = 1;
    settings.animationStepArgument = 7;
    settings.rescaleAnimation = true;
    settings.rescaleType = 1;
    settings.rescalePercent = 50;
    TSCENE3D* const scene = Scene(*host);
    scene->AddRange(L"one");
    scene->AddRange(L"two");
    const int ranges = scene->ranges->count;
    for (const bool fails : {true, false}) {
        calls.clear();
        Tools::failingLevel = fails ? 2 : 0;
        EXPECT_EQ((*host)->ConvertObject(&settings), !fails);
        EXPECT_EQ(scene->ranges->count, fails ? ranges : 1);
        if (fails)
            EXPECT_THAT(calls, ElementsAre("reduce 0.250000 0 0", "float 0.500000", "count 3",
                                           "level 1", "level 2"));
        else
            EXPECT_THAT(calls, ElementsAre("reduce 0.250000 0 0", "float 0.500000", "count 3",
                                           "level 1", "level 2", "animation 1.000000 7", "final"));
    }
    api->RemoveNotifyCALLBACK(Make);
}

TEST_F(Saving, ReductionKeepsWhatTheModelUses)
{
    api->AddNotifyCALLBACK(Make);
    TSCENE3D* const scene = Scene(*host);
    const auto add = [&](bool hasTexture, bool hasColors) {
        const e3_PTR<TOBJ3D> mesh = MakeCube(scene);
        scene->CreateChild(0, nullptr, nullptr)->SetObject(mesh);
        mesh->CreateTPoints(1, false);
        mesh->CreateTFaces(true, false);
        if (hasColors) {
            mesh->CreateCPoints(1, false);
            mesh->CreateCFaces(true, false);
        }
        MATERIAL3D* const material = scene->CreateMaterial(0);
        if (hasTexture)
            material->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_FILEA), e3_WORD("a.png"),
                               e3_VALUE_STRINGA);
        mesh->CreateFaceMaterials();
        mesh->facematerials[5] = material;
        return material;
    };
    const auto keeps = [&](bool textures, bool colors) {
        ReduceOptions options;
        options.adjust_for_scene(scene);
        return options.options[ReduceOptions::KEEPTEXTURECOORDINATES] == textures &&
               options.options[ReduceOptions::KEEPVERTEXCOLORS] == colors;
    };
    add(false, false);
    EXPECT_TRUE(keeps(false, false));
    MATERIAL3D* const material = add(true, false);
    EXPECT_TRUE(keeps(true, false));
    material->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_SOURCE), 1, e3_VALUE_INT);
    EXPECT_TRUE(keeps(false, false)); // the map has other coordinates
    material->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_SOURCE), 0, e3_VALUE_INT);
    add(false, true);
    EXPECT_TRUE(keeps(true, true)); // of different meshes
    Scan::flags = V4CSceneScan::LEAVEOUT;
    EXPECT_TRUE(keeps(false, false));
    Scan::flags = 0;
    api->RemoveNotifyCALLBACK(Make);
}

} // namespace
