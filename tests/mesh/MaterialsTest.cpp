#include "MeshFixture.h"

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

// Two triangles and a line, in a scene that has two materials besides its default one.
class Coloured : public Mesh
{
protected:
    Coloured()
    {
        glass->transparent = true;
        Fill(4, {{0, 1, 2}, {1, 2, 3}}, 3);
        mesh->CreateLines(1, 2, false);
        mesh->material = red;
    }

    std::vector<void*> Used()
    {
        const e3_PTR<e3_COLLECTION> list = e3Take(e3_COLLECTION::Create());
        mesh->GetUsedMaterialsList(list, 0);
        return std::vector<void*>(list->items, list->items + list->count);
    }

    MATERIAL3D* const grey = scene->defaultMaterial;
    MATERIAL3D* const red = scene->CreateMaterial(0);
    MATERIAL3D* const glass = scene->CreateMaterial(0);
};

} // namespace

TEST_F(Coloured, UsesOneMaterialForAll)
{
    EXPECT_EQ(mesh->GetMaterial(), red);
    EXPECT_EQ(mesh->IsMaterialUsed(red, 1), 3u);
    EXPECT_EQ(mesh->IsMaterialUsed(grey, 0), 0u);
    EXPECT_THAT(Used(), ElementsAre(red));
    EXPECT_THAT((e3Take(new TOBJ3D(scene))->GetMaterial()), nullptr);
}

TEST_F(Coloured, HasMaterialsOfSingleFacesAndLines)
{
    mesh->CreateFaceMaterials();
    mesh->CreateLineMaterials();
    EXPECT_EQ(mesh->GetFaceMaterial(0), grey); // nobody has said which
    EXPECT_THAT(Used(), IsEmpty());
    mesh->facematerials[0] = glass;
    mesh->facematerials[1] = mesh->linematerials[0] = red;
    EXPECT_EQ(mesh->GetMaterial(), glass);
    EXPECT_EQ(mesh->IsMaterialUsed(red, 1), 2u);
    EXPECT_THAT(Used(), ElementsAre(red, glass));
    mesh->UpdateMaterialsList();
    ASSERT_EQ(mesh->usedmaterials->count, 2);
    EXPECT_EQ(mesh->usedmaterials->items[0], glass);

    EXPECT_EQ(mesh->SetMaterial(nullptr), E3_NOTFOUND);
    const uint64_t revision = mesh->revision;
    EXPECT_EQ(mesh->SetMaterial(grey), 1);
    EXPECT_NE(mesh->revision, revision);
    EXPECT_THAT(Used(), ElementsAre(grey));
    EXPECT_EQ(mesh->GetItem(e3_ITEM_FACEMATERIALS), nullptr);
}

TEST_F(Coloured, ReplacesMaterialsThatTheSceneDoesntHave)
{
    const e3_PTR<MATERIAL3D> strange = e3Take(new MATERIAL3D(scene));
    e3_MATERIAL* entries[] = {nullptr, red, red, strange, reinterpret_cast<e3_MATERIAL*>(5)};
    EXPECT_FALSE(mesh->CheckMaterials(entries, 5));
    EXPECT_THAT(entries, ElementsAre(grey, red, red, grey, grey));
    EXPECT_TRUE(mesh->CheckMaterials(entries, 5));
}

TEST_F(Coloured, TintsItsMaterialsForAWhile)
{
    POINT3D color(1, 0, 0);
    MixColors(color, 0x0000FF00, 0.5f);
    EXPECT_EQ(color, (POINT3D{0.5f, 0.5f, 0}));

    scene->render->colors[SCENE_COLOR_TINT] = 0xFF0000; // blue
    red->diffuse = {1, 0, 0};
    red->emissive = {0, 0, 0};
    mesh->UpdateMaterialsList();
    mesh->FixMaterialsForCAD(e3_CACHE_TINTSELECTED);
    EXPECT_FLOAT_EQ(red->diffuse.z, 0.7f);
    EXPECT_FLOAT_EQ(red->emissive.z, 0.1f);
    mesh->FixMaterialsForCAD(0);
    EXPECT_EQ(red->diffuse, (POINT3D{1, 0, 0}));
    mesh->FixMaterialsForCAD(e3_CACHE_TINTCAD); // diffuse becomes white by 0.4
    EXPECT_FLOAT_EQ(red->diffuse.y, 0.4f);
    mesh->FixMaterialsForCAD(0);
}

TEST_F(Coloured, JoinsEqualMaterialsAndKeepsThoseOfLines)
{
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_FACEMATERIALS), 0);
    mesh->CreateFaceMaterials();
    mesh->facematerials[0] = glass;
    mesh->facematerials[1] = grey;
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_FACEMATERIALS), 0);
    mesh->facematerials[1] = glass;
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_FACEMATERIALS), 1);
    EXPECT_EQ(mesh->material, glass);
    EXPECT_EQ(mesh->GetItem(e3_ITEM_FACEMATERIALS), nullptr);
    EXPECT_EQ(mesh->GetLineMaterial(0), red);

    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_LINEMATERIALS), 0); // differs from that of the faces
    mesh->linematerials[0] = glass;
    EXPECT_EQ(mesh->Optimize(MESH_OPTIMIZE_LINEMATERIALS), 1);
    EXPECT_EQ(mesh->GetItem(e3_ITEM_LINEMATERIALS), nullptr);
}

// What a finished mesh consists of after a load that left much open.
TEST_F(Coloured, IsFinishedAfterALoad)
{
    Fill(5, {{0, 1, 2}, {3, 4}, {1, 2, 3}});
    mesh->DeleteItem(e3_ITEM_LINES);
    mesh->CreateFlags();
    std::fill_n(mesh->faceflags, 3, 3u);
    mesh->CreateFaceMaterials();
    mesh->points[4] = {1e21f, std::nanf(""), 1e20f};
    mesh->material = nullptr;
    TestContext context;
    EXPECT_TRUE(mesh->PostProcess(nullptr, &context));
    EXPECT_EQ(mesh->postProcessed, 1u);
    EXPECT_EQ(mesh->material, grey);
    EXPECT_EQ(mesh->defflags, 3u);
    EXPECT_EQ(mesh->points[4], (POINT3D{0, 0, 1e20f}));
    EXPECT_EQ(Lists(mesh, e3_ITEM_LINES), (CORNERS{{3, 4}}));
    EXPECT_EQ(mesh->fixedlinesize, 2);
    EXPECT_EQ(mesh->bbox.max, (POINT3D{3, 0, 1e20f}));
    for (const auto id : {e3_ITEM_FACEMATERIALS, e3_ITEM_FACEFLAGS, e3_ITEM_LINESIZES})
        EXPECT_EQ(mesh->GetItem(id), nullptr) << id;
}
