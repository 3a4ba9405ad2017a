#include "ModelFixture.h"
#include "TempFolder.h"

namespace
{

struct WRITECASE {
    const char* ending;
    int mostPictures; // of a model that keeps them
    bool keepsViews;
};

void PrintTo(const WRITECASE& format, std::ostream* out) { *out << format.ending; }

class WrittenModel : public ModelTest, public testing::WithParamInterface<WRITECASE>
{
protected:
    struct CONTENT {
        BOX3D box;
        uint32_t triangles = 0;
        int pictures = 0, cameras = 0, lights = 0;
    };

    CONTENT GetContent()
    {
        CONTENT content;
        for (TOBJ3D* const mesh : GetMeshes()) {
            mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES, nullptr, nullptr, nullptr);
            content.triangles += mesh->tricount;
        }
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList)) {
            content.cameras += node->CastObject(e3_TYPE_CAMERA) != nullptr;
            content.lights += node->CastObject(e3_TYPE_LIGHT) != nullptr;
        }
        scene->GetBoundingBox(&content.box, nullptr, nullptr, e3_FILTER_RENDERABLES);
        content.pictures = scene->pictures ? scene->pictures->count : 0;
        return content;
    }

    // Saves the scene and loads it into a new one.
    void PassThroughFile()
    {
        const std::string name = std::string("model.") + GetParam().ending;
        const FILETYPE* const type = e3GetFileFormat_ByName(e3Wide(name.c_str()).c_str(), nullptr);
        ASSERT_TRUE(type);
        ASSERT_TRUE(scene->SaveA(folder.File(name).c_str(), &type->e3_type, &context, SAVE_ALL));
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(folder.File(name)));
        EXPECT_THAT(context.messages, testing::IsEmpty());
    }

    TempFolder folder;
};

TEST_P(WrittenModel, IsTheSameWhenItComesBack)
{
    for (const char* const file :
         {"glTF2/BoxTextured-glTF-Binary/BoxTextured.glb", "Collada/duck.dae", "OBJ/spider.obj"}) {
        SCOPED_TRACE(file);
        scene.reset(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load("/usr/share/assimp/models/" + std::string(file)));
        const CONTENT before = GetContent();
        PassThroughFile();
        const CONTENT after = GetContent();
        EXPECT_EQ(after.triangles, before.triangles);
        EXPECT_NEAR((after.box.min - before.box.min).Length(), 0, 1e-3f);
        EXPECT_NEAR((after.box.max - before.box.max).Length(), 0, 1e-3f);
        EXPECT_EQ(after.pictures, before.pictures <= GetParam().mostPictures ? before.pictures : 0);
        EXPECT_EQ(after.cameras, GetParam().keepsViews ? before.cameras : 0);
        EXPECT_EQ(after.lights, GetParam().keepsViews ? before.lights : 0);
    }
}

TEST_P(WrittenModel, KeepsATextureThatCameFromNoFile)
{
    ASSERT_TRUE(Load("/usr/share/assimp/models/glTF2/BoxTextured-glTF-Binary/BoxTextured.glb"));
    const e3_PTR<TPicture> made(new TPicture(16, 8, false));
    made->Clear(0x204060);
    for (MATERIAL3D* const material : e3Each<MATERIAL3D>(scene->materials))
        if (material->maps[MAP_DIFFUSE].picture)
            scene->ReplaceTexture2(material, made, MAP_DIFFUSE);
    PassThroughFile();
    if (!GetParam().mostPictures)
        return;
    ASSERT_EQ(GetContent().pictures, 1);
    auto* const kept = static_cast<TPicture*>(scene->pictures->At(0));
    EXPECT_EQ(kept->width, 16);
    EXPECT_EQ(kept->GetTexel(3, 3), 0x204060u);
}

using FullDisk = ModelTest;

// The materials of an OBJ lie in a file of their own.
TEST_F(FullDisk, LeavesTheOlderMaterialsOfAModel)
{
    const TempFolder folder;
    folder.Write("model.mtl", "old");
    std::filesystem::create_symlink("/dev/full", folder.File("model.obj"));
    ASSERT_TRUE(Load("/usr/share/assimp/models/OBJ/box.obj"));
    const e3_PTR<e3_STREAM> file(
        new E3_FILESTREAM(folder.WideFile(L"model.obj").c_str(),
                          E3_STREAM_FILE | E3_STREAM_WRITE | E3_STREAM_SILENT));
    FILETYPE* const type = e3GetFileFormat_ByName(L"model.obj", nullptr);
    EXPECT_FALSE(type->Func3d(E3_FORMATOP_SAVESCENE, file, scene, &context));
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(L"the disk is full")));
    EXPECT_EQ(folder.Read("model.mtl"), "old");
}

INSTANTIATE_TEST_SUITE_P(Formats, WrittenModel,
                         testing::Values(WRITECASE{"glb", 10, false}, WRITECASE{"dae", 10, true},
                                         WRITECASE{"obj", 10, false}, WRITECASE{"stl", 0, false},
                                         WRITECASE{"ply", 1, false}),
                         [](const auto& info) { return info.param.ending; });

} // namespace
