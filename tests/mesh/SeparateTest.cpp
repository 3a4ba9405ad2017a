#include "MeshFixture.h"

#include "RunningEngine.h"

namespace
{

class MeshSeparate : public Mesh
{
protected:
    std::vector<e3_PTR<TOBJ3D>> Separate(uint32_t mode)
    {
        std::vector<e3_PTR<TOBJ3D>> parts;
        const auto list = e3Take(mesh->Separate(mode));
        for (int i = 0; list && i < list->count; ++i) {
            parts.push_back(e3Take(static_cast<TOBJ3D*>(list->items[i])));
            EXPECT_EQ(MeshFaults(parts.back()), "");
        }
        return parts;
    }

    RunningEngine engine;
};

} // namespace

TEST_F(MeshSeparate, MakesAMeshOfWhateverSharesNoPoint)
{
    Fill(14, {{0, 1, 2}, {3, 4, 5, 6}, {2, 7, 8}, {9, 10, 11}});
    mesh->SetNameW(L"Box");
    mesh->CreateFlags();
    mesh->faceflags[3] = e3_FACE_HOLE; // of the face before it
    mesh->CreateLines(2, 2, false);
    mesh->lines[0][0] = 12;
    mesh->lines[0][1] = 13;
    mesh->lines[1][0] = 3;
    mesh->lines[1][1] = 4;
    const auto parts = Separate(e3_SEPARATE_PARTS);
    ASSERT_EQ(parts.size(), 3u);
    EXPECT_EQ(Lists(parts[0]), (CORNERS{{0, 1, 2}, {2, 3, 4}, {5, 6, 7}}));
    EXPECT_EQ(parts[0]->points[4].x, 8);
    EXPECT_EQ(parts[0]->linecount, 0u);
    EXPECT_EQ(Lists(parts[1]), (CORNERS{{0, 1, 2, 3}}));
    EXPECT_EQ(Lists(parts[1], e3_ITEM_LINES), (CORNERS{{0, 1}}));
    EXPECT_EQ(parts[2]->facecount, 0u);
    EXPECT_EQ(parts[2]->points[1].x, 13);
    EXPECT_EQ(parts[2]->name.Compare(L"Box_mesh_003"), 0);
    EXPECT_EQ(mesh->facecount, 4u);
}

TEST_F(MeshSeparate, TakesIndicesThatLeadNowhereForTheFirstPoint)
{
    Fill(7, {{0, 1, 2}, {2, 3, 4}, {5, 5, 6}});
    mesh->faces[0][2] = 7;
    mesh->faces[2][1] = 0xFFFFFFFF;
    const auto parts = Separate(e3_SEPARATE_PARTS);
    ASSERT_EQ(parts.size(), 2u);
    EXPECT_EQ(Lists(parts[0]), (CORNERS{{0, 1, 0}, {2, 0, 3}}));
    EXPECT_EQ(Lists(parts[1]), (CORNERS{{0, 1, 2}}));
    mesh->faces[0][2] = mesh->faces[2][1] = 0;
}

TEST_F(MeshSeparate, MakesAMeshOfEachMaterial)
{
    const e3_PTR<MATERIAL3D> wood(new MATERIAL3D(scene));
    const e3_PTR<MATERIAL3D> steel(new MATERIAL3D(scene));
    wood->SetNameW(L"wood");
    steel->SetNameW(L"steel");
    Fill(5, {{0, 1, 2}, {1, 2, 3}, {2, 3, 4}}, 3);
    mesh->CreateFaceMaterials();
    std::ranges::fill_n(mesh->facematerials, 3, wood.get());
    EXPECT_TRUE(Separate(e3_SEPARATE_MATERIALS).empty());
    EXPECT_TRUE(Separate(e3_SEPARATE_PARTS).empty());
    EXPECT_TRUE(Separate(3).empty());

    mesh->facematerials[1] = steel;
    const auto parts = Separate(e3_SEPARATE_MATERIALS);
    ASSERT_EQ(parts.size(), 2u);
    EXPECT_EQ(parts[0]->name.Compare(L"wood"), 0);
    EXPECT_EQ(Lists(parts[0]), (CORNERS{{0, 1, 2}, {2, 3, 4}}));
    EXPECT_EQ(parts[0]->GetFaceMaterial(1), wood);
    EXPECT_EQ(Lists(parts[1]), (CORNERS{{0, 1, 2}}));
    EXPECT_EQ(parts[1]->GetFaceMaterial(0), steel);
    EXPECT_EQ(parts[1]->points[0].x, 1);
}
