// The scene's own chunks.
#include "RunningEngine.h"
#include "Streams.h"
#include "TestContext.h"

#include <algorithm>
#include <gmock/gmock.h>

namespace
{

class SceneChunks : public testing::Test
{
protected:
    e3_PTR<e3_STREAM> Save(TSCENE3D* scene)
    {
        e3_PTR<e3_STREAM> stream = NewMemoryStream();
        stream->NewChunk(1);
        EXPECT_GT(scene->Save(stream, &context), 0);
        stream->CloseChunk();
        return stream;
    }

    // Into a scene of its own, with new objects in the places of the saved ones.
    e3_PTR<TSCENE3D> Load(const e3_PTR<e3_STREAM>& saved)
    {
        e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
        std::vector<uint8_t> bytes = Bytes(saved);
        const e3_PTR<e3_STREAM> stream(
            e3_STREAM::CreateFromMemory(bytes.data(), static_cast<uint32_t>(bytes.size())));
        stream->SetObjectTable(e3_PTR<e3_COLLECTION>(e3_COLLECTION::Create()).get());
        for (e3_REFSOURCE* object : e3Each<e3_REFSOURCE>(saved->GetObjectTable())) {
            e3_EXTENSION* const made = api->CreateExtension(object->GetInterfaceName());
            if (auto* const element = dynamic_cast<e3_GENERIC*>(made))
                element->SetScene(scene);
            stream->GetObjectTable()->Insert(dynamic_cast<e3_REFSOURCE*>(made));
        }
        stream->OpenChunk(nullptr);
        EXPECT_GT(scene->Load(stream, &context), 0);
        stream->CloseChunk();
        return scene;
    }

    RunningEngine engine;
    TestContext context;
};

} // namespace

TEST_F(SceneChunks, KeepTheirStoredForm)
{
    const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
    scene->CreateViewport(nullptr, 64, 48, e3_VIEWPORT_MODEL);
    scene->floorPlane = 4;
    const e3_PTR<e3_STREAM> saved = Save(scene);
    const std::vector<uint8_t> bytes = Bytes(saved);
    const std::vector<uint8_t> parts[] = {{0x10, 0x1F, 0, 0, 0, 8, 0, 4},
                                          {0x10, 1, 0, 0, 0, 0x12, 0x3E, 0x4C, 0xCC, 0xCD, 0x3E,
                                           0x4C, 0xCC, 0xCD, 0x3E, 0x4C, 0xCC, 0xCD}};
    for (const std::vector<uint8_t>& part : parts)
        EXPECT_NE(std::search(bytes.begin(), bytes.end(), part.begin(), part.end()), bytes.end());

    const e3_PTR<TSCENE3D> loaded = Load(saved);
    EXPECT_EQ(loaded->floorPlane, 4);
    EXPECT_EQ(loaded->constantAmbient, scene->constantAmbient);
    EXPECT_EQ(loaded->materials->count, 1);
    ASSERT_EQ(loaded->viewports->count, 1);
    ASSERT_TRUE(loaded->activeViewport);
    EXPECT_EQ(loaded->activeViewport->cameraNode, loaded->firstChild);
}

TEST_F(SceneChunks, KeepViewsAndSettings)
{
    context.settings["viewports"] = L"1";
    const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
    scene->CreateViewport(nullptr, 64, 48, e3_VIEWPORT_MODEL);
    e3_VIEWPORT* const view = scene->CreateViewport(nullptr, 20, 10, e3_VIEWPORT_MODE2);
    view->showBones = 1;
    view->gridMode = 0;
    view->viewName.Set(L"second");
    view->AddStep(-1)->object = e3Share<e3_REFSOURCE>(scene->CreateChild(0, nullptr, nullptr));
    scene->ActivateViewport(view);
    scene->AddRange(L"walk");
    scene->CreateLayer(0);
    scene->value1068 = 0;
    scene->render->lightScheme = LIGHT_SCHEME_NONE;
    scene->render->switches |= RENDER_SWITCH_BONES | RENDER_SWITCH_CLIPPLANE;
    scene->render->switches &= ~RENDER_SWITCH_TEXTURES;
    scene->CreateClipPlane(0);
    MATRIX3D place;
    place.SetTranslate(POINT3D(1, 2, 3));
    scene->clipPlaneNode->SetMatrix(&place, false);

    const e3_PTR<TSCENE3D> loaded = Load(Save(scene));
    ASSERT_EQ(loaded->viewports->count, 2);
    e3_VIEWPORT* const second = static_cast<e3_VIEWPORT*>(loaded->viewports->At(1));
    EXPECT_EQ(loaded->activeViewport, second);
    EXPECT_EQ(second->mode, e3_VIEWPORT_MODE2);
    EXPECT_EQ(second->showBones, 1);
    EXPECT_EQ(second->gridMode, 0);
    EXPECT_EQ(second->showAxis, -1);
    EXPECT_EQ(second->viewName.Compare(L"second"), 0);
    ASSERT_EQ(second->steps->count, 1);
    EXPECT_TRUE(static_cast<e3_VIEWPORTSTEP*>(second->steps->At(0))->object);
    ASSERT_TRUE(loaded->mainRange);
    EXPECT_EQ(loaded->mainRange->name.Compare(L"walk"), 0);
    EXPECT_EQ(loaded->layers->count, 1);
    EXPECT_EQ(loaded->value1068, 0);
    EXPECT_EQ(loaded->render->lightScheme, LIGHT_SCHEME_NONE);
    EXPECT_EQ(loaded->render->switches, scene->render->switches);
    ASSERT_TRUE(loaded->clipPlaneNode);
    loaded->clipPlaneNode->GetMatrix(&place, false);
    EXPECT_EQ(place.m[3][1], 2);
}
