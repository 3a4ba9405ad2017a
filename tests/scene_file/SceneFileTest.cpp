// A scene survives its file: what was saved is seen again, and a damaged file does no harm.
#include "ErrorLog.h"
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TempFolder.h"
#include "TestContext.h"

#include <gmock/gmock.h>
#include <set>

namespace
{

class SavedScene : public testing::Test
{
protected:
    SavedScene() { context.settings["txt\\enable"] = context.settings["txt\\in3d"] = L"1"; }

    std::vector<uint8_t> Save(TSCENE3D* scene)
    {
        const e3_PTR<e3_STREAM> stream = NewMemoryStream();
        FILETYPE* const type = GetFileINFO(&IID_FT_SCENE, 0);
        EXPECT_TRUE(type && type->Func3d(E3_FORMATOP_SAVESCENE, stream, scene, &context));
        return Bytes(stream);
    }

    e3_PTR<TSCENE3D> Load(std::vector<uint8_t> file)
    {
        const e3_PTR<e3_STREAM> stream(
            e3_STREAM::CreateFromMemory(file.data(), static_cast<uint32_t>(file.size())));
        CREATESCENESTRUCT info;
        info.context = &context;
        TSCENE3D* scene = nullptr;
        TSCENE3D::Create(stream, nullptr, &scene, 0, &info);
        return e3Take(scene);
    }

    std::vector<unsigned char> Paint(TSCENE3D* scene)
    {
        EXPECT_TRUE(scene->ChooseDriver(nullptr, E3_DEFAULTDRIVER));
        e3_BMPEXPORT request;
        request.width = 160;
        request.height = 120;
        EXPECT_TRUE(scene->GetThumbnailImage(&request, nullptr));
        const e3_PTR<TPicture> picture(request.picture);
        scene->ChooseDriver(nullptr, nullptr);
        std::vector<unsigned char> pixels;
        for (int y = 0; picture && y < picture->height; ++y) {
            const unsigned char* const row = picture->GetScanLine(y);
            pixels.insert(pixels.end(), row, row + picture->width * picture->header->bits / 8);
        }
        return pixels;
    }

    // Two cubes, one within the other's space; one has a texture, the other is translucent.
    e3_PTR<TSCENE3D> MakeModel()
    {
        e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
        const e3_PTR<TPicture> picture(new TPicture(16, 16, false));
        for (int y = 0; y < 16; ++y)
            for (int x = 0; x < 16 * 3; ++x)
                picture->GetScanLine(y)[x] = static_cast<unsigned char>(x * y);
        e3_NODE* const outer = scene->CreateChild(0, nullptr, nullptr);
        e3_NODE* const inner = outer->CreateChild(0, nullptr, nullptr);
        outer->SetNameW(L"outer");
        MATRIX3D place;
        place.SetTranslate(POINT3D(1.5f, 0, 0.25f));
        outer->SetMatrix(&place, false);
        place.Rotate(POINT3D(0.3f, 0.2f, 0.1f));
        inner->SetMatrix(&place, false);
        for (e3_NODE* node : {outer, inner}) {
            MATERIAL3D* const material = scene->CreateMaterial(0);
            material->diffuse = {0.9f, node == outer ? 0.2f : 0.8f, 0.3f};
            material->opacity = node == outer ? 1 : 0.5f;
            const e3_PTR<TOBJ3D> cube = MakeCube(scene);
            if (node == outer) {
                cube->CreateTPoints(4, true);
                cube->CreateTFaces(true, true);
                const POINT2D corners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
                std::copy(std::begin(corners), std::end(corners), cube->texpoints);
                for (int face = 0; face < 6; ++face)
                    for (uint32_t corner = 0; corner < 4; ++corner)
                        cube->texfaces[face][corner] = corner;
                material->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_PICTURE),
                                   reinterpret_cast<e3_WORD>(picture.get()), e3_VALUE_OBJECT);
            }
            material->Update(0);
            cube->SetMaterial(material);
            node->SetObject(cube);
        }
        scene->PostProcess(&context);
        scene->SetLight(scene->render->lightScheme);
        scene->CreateViewport(nullptr, 160, 120, e3_VIEWPORT_MODEL);
        return scene;
    }

    TestContext context;
    ErrorLog errors;
    RunningEngine engine;
};

} // namespace

// What is selected is nothing that a file keeps.
TEST_F(SavedScene, GivesTheSamePicture)
{
    const std::pair<const char*, void (*)(TSCENE3D*)> looks[] = {
        {"model", [](TSCENE3D*) {}},
        {"view",
         [](TSCENE3D* scene) { scene->activeViewport->renderType = RENDER_MODE_SOLID_WIREFRAME; }},
        {"section",
         [](TSCENE3D* scene) {
             scene->SetParam(SCENE_PARAM_CLIPPLANE, true, e3_VALUE_BOOL);
             MATRIX3D turn;
             turn.Rotate(POINT3D(0.5f, 0.3f, 1));
             scene->clipPlaneNode->Transform(&turn, false);
         }},
        {"shadow", [](TSCENE3D* scene) { scene->ShowDropShadow(true); }},
        {"lights",
         [](TSCENE3D* scene) {
             scene->SetParam(SCENE_PARAM_LIGHTSCHEME, LIGHT_SCHEME_DAY, e3_VALUE_INT);
             scene->SetLightScaleFactor(0.5f);
         }},
        {"colours",
         [](TSCENE3D* scene) {
             scene->SetParam(int(SCENE_PARAM_COLOR) + SCENE_COLOR_BACKGROUND, 0x4080FF,
                             e3_VALUE_INT);
         }},
    };
    for (const auto& [name, show] : looks) {
        SCOPED_TRACE(name);
        context.settings["viewports"] = name == std::string("model") ? L"0" : L"1";
        const e3_PTR<TSCENE3D> scene = MakeModel();
        show(scene);
        const std::vector<unsigned char> before = Paint(scene);
        EXPECT_GT(std::set(before.begin(), before.end()).size(), 50u)
            << "there is something to see";
        scene->SelectNode(scene->firstChild, SELECT_ON);
        const e3_PTR<TSCENE3D> loaded = Load(Save(scene));
        ASSERT_TRUE(loaded);
        const std::vector<unsigned char> after = Paint(loaded);
        ASSERT_EQ(before.size(), after.size());
        int different = 0;
        for (size_t i = 0; i < before.size(); ++i)
            different += before[i] != after[i];
        EXPECT_EQ(different, 0);
    }
    EXPECT_THAT(errors.texts, testing::IsEmpty());
    EXPECT_THAT(context.messages, testing::IsEmpty());
}

TEST_F(SavedScene, CanHoldAPartOfTheModel)
{
    const TempFolder folder;
    const e3_PTR<TSCENE3D> scene = MakeModel();
    e3_NODE* const inner = scene->firstChild->firstChild;
    MATRIX3D place, placeAfter;
    inner->GetWorldMatrix(&place, 0);
    scene->CreateLayer(0)->Add(scene->firstChild);
    scene->SelectNode(inner, SELECT_ON);
    const std::vector<uint8_t> before = Save(scene);
    ASSERT_TRUE(scene->SaveA(folder.File("part").c_str(), &IID_FT_SCENE, &context, SAVE_SELECTED));
    EXPECT_TRUE(Save(scene) == before);

    const std::string file = folder.Read("part");
    const e3_PTR<TSCENE3D> loaded = Load({file.begin(), file.end()});
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->GetNumberOfObjects(e3_TYPE_MESH), 1);
    ASSERT_TRUE(loaded->firstChild->CastObject(e3_TYPE_MESH));
    loaded->firstChild->GetWorldMatrix(&placeAfter, 0);
    EXPECT_TRUE(placeAfter.Equal(place, 0));
    EXPECT_THAT(errors.texts, testing::IsEmpty());
}

TEST_F(SavedScene, BringsOnlyItsModelIntoAnotherScene)
{
    const e3_PTR<TSCENE3D> saved = MakeModel(), scene = MakeModel();
    scene->SetNameW(L"mine");
    saved->SetNameW(L"other");
    saved->SetParam(SCENE_PARAM_RENDERTYPE, RENDER_MODE_WIREFRAME, e3_VALUE_INT);
    saved->SetParam(SCENE_PARAM_COLOR, 0x4080FF, e3_VALUE_INT);
    scene->SetParam(SCENE_PARAM_CLIPPLANE, true, e3_VALUE_BOOL);
    MATRIX3D place, placeAfter;
    scene->clipPlaneNode->GetMatrix(&place, false);
    e3_VIEWPORT* const view = scene->activeViewport;
    for (const bool hasSection : {false, true}) {
        saved->SetParam(SCENE_PARAM_CLIPPLANE, hasSection, e3_VALUE_BOOL);
        std::vector<uint8_t> file = Save(saved);
        const e3_PTR<e3_STREAM> stream(
            e3_STREAM::CreateFromMemory(file.data(), static_cast<uint32_t>(file.size())));
        const e3_NODE* const loaded = scene->LoadObjectEx(stream, &context, LOF_MERGE, nullptr);
        ASSERT_TRUE(loaded);
        EXPECT_EQ(e3Narrow(loaded->name.GetBuffer()), "outer");
        EXPECT_EQ(e3Narrow(scene->name.GetBuffer()), "mine");
        EXPECT_EQ(scene->render->renderType, RENDER_MODE_SOLID);
        EXPECT_NE(scene->GetColor(SCENE_COLOR_BACKGROUND), 0x4080FFu);
        EXPECT_TRUE(scene->GetParam(SCENE_PARAM_CLIPPLANE, 0, e3_VALUE_BOOL));
        scene->clipPlaneNode->GetMatrix(&placeAfter, false);
        EXPECT_TRUE(placeAfter.Equal(place, 0));
        EXPECT_EQ(scene->activeViewport, view);
        EXPECT_EQ(scene->viewports->count, 1);
    }
}

// Both are animated, in clips of one name and in another one.
TEST_F(SavedScene, GoesOnInTheUnitLightAndClipsOfAnotherScene)
{
    const auto getPlace = [](e3_NODE* node) {
        MATRIX3D place;
        node->GetWorldMatrix(&place, 0);
        return place.PointTransform(POINT3D());
    };
    const auto make = [&](float unit, float distance, const wchar_t* otherClip) {
        e3_PTR<TSCENE3D> scene = MakeModel();
        scene->unitScale = unit;
        scene->constantAmbient = POINT3D(unit, 0, 0);
        for (const wchar_t* const name : {L"both", otherClip}) {
            e3_MAINRANGE* const clip = scene->AddRange(name);
            auto* const control =
                static_cast<e3_CONTROL*>(scene->firstChild->AddController(e3_PROP_TRANSFORM));
            control->ActivateRange(control->AddRange(clip));
            for (const float time : {0.f, distance}) {
                const POINT3D place(name == otherClip ? -time : time, 0, 0);
                static_cast<e3_POSITIONKEY*>(control->AddPositionKey(time, nullptr))
                    ->SetPosition(&place);
            }
            clip->end = distance;
        }
        scene->ActivateRange(scene->GetRange(L"both"));
        return scene;
    };
    const e3_PTR<TSCENE3D> saved = make(1, 4, L"its"), scene = make(0.01f, 2, L"own");
    saved->ActivateRange(saved->GetRange(L"its"));
    std::vector<uint8_t> file = Save(saved);
    for (const uint32_t merges : {0u, uint32_t(LOF_MERGE)}) {
        const e3_PTR<e3_STREAM> stream(
            e3_STREAM::CreateFromMemory(file.data(), static_cast<uint32_t>(file.size())));
        e3_NODE* const loaded = scene->LoadObjectEx(stream, &context, merges, &IID_FT_SCENE);
        ASSERT_TRUE(loaded && loaded->firstChild);
        EXPECT_EQ(scene->unitScale, 0.01f);
        EXPECT_EQ(scene->constantAmbient, POINT3D(0.01f, 0, 0));
        EXPECT_EQ(scene->ranges->count, 3);
        EXPECT_EQ(scene->GetRange(L"both")->end, 4);
        for (const float time : {0.f, 1.f, 3.f}) {
            scene->SetTime(time, 1);
            EXPECT_NEAR(getPlace(loaded->firstChild).x, 100 * time, 1e-3f);
            EXPECT_NEAR(getPlace(scene->firstChild).x, std::min(time, 2.f), 1e-3f);
        }
    }
    EXPECT_THAT(context.messages, testing::IsEmpty());
}

TEST_F(SavedScene, LeavesNothingInASceneWhenItIsStopped)
{
    class StoppedStream : public E3_MEMSTREAM
    {
    public:
        StoppedStream(std::vector<uint8_t>& file, int end, e3_CONTEXT& reader)
            : E3_MEMSTREAM(file.data(), static_cast<int>(file.size())), end(end), reader(reader)
        {
        }
        int Read(void* buffer, int count) override
        {
            if (GetPos() >= end)
                reader.Interrupt(e3_INTERRUPT_STOP);
            return E3_MEMSTREAM::Read(buffer, count);
        }

    private:
        const int end;
        e3_CONTEXT& reader;
    };
    const e3_PTR<TSCENE3D> saved = MakeModel(), scene = MakeModel();
    saved->SetNameW(L"other");
    saved->SetParam(SCENE_PARAM_SHADOWRADIUS, 20, e3_VALUE_INT);
    saved->AddRange(L"clip");
    scene->SetNameW(L"mine");
    std::vector<uint8_t> file = Save(saved);
    const std::vector<uint8_t> before = Save(scene);
    for (const int part : {1, 2, 3}) {
        const int end = static_cast<int>(file.size()) * part / 4;
        const e3_PTR<e3_STREAM> stream(new StoppedStream(file, end, context));
        EXPECT_FALSE(scene->LoadObjectEx(stream, &context, LOF_MERGE, &IID_FT_SCENE));
        context.interruptFlags = 0;
        EXPECT_TRUE(Save(scene) == before) << part;
    }
}

TEST_F(SavedScene, DoesNoHarmWhenItsFileIsDamaged)
{
    context.settings["viewports"] = L"1";
    const std::vector<uint8_t> file = Save(MakeModel().get());
    for (size_t i = 1; i < file.size(); i += 7) {
        Load({file.begin(), file.begin() + static_cast<std::ptrdiff_t>(i)});
        std::vector<uint8_t> damaged = file;
        damaged[i] ^= 0xFF;
        Load(damaged);
    }
}
