/*
 * Tests how a mesh is split into several, by connected parts or by material, with each result also
 * checked for faults. The fixture's Separate turns the returned list into a vector of meshes, and
 * the first tests compare corners, points and names with values worked out by hand. The last one
 * fills a large mesh at random and compares each part with a copy of the same faces and lines made
 * by CopyMeshItems.
 */
#include "common/Random15.h"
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
        // A null list gives an empty vector, which is how the tests see that nothing was split.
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
    // Faces 0 and 2 meet at point 2. Face 3 shares no point with them, but as a hole it goes with
    // face 2, so the first part takes points 0, 1, 2 and 7 to 11, renumbered 0 to 7.
    Fill(14, {{0, 1, 2}, {3, 4, 5, 6}, {2, 7, 8}, {9, 10, 11}});
    mesh->SetNameW(L"Box");
    mesh->CreateFlags();
    mesh->faceflags[3] = e3_FACE_HOLE; // of the face before it
    mesh->CreateLines(2, 2, false);
    // This line touches no face and becomes a part of its own; the next one joins two corners of
    // face 1 and goes with that face.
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
    // With 7 points, 7 is the first index out of range. Both bad indices count as point 0, which
    // connects faces 0 and 2; their points 0, 1, 5 and 6 are renumbered 0 to 3.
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
    // With one material and one connected piece there is nothing to split either way.
    EXPECT_TRUE(Separate(e3_SEPARATE_MATERIALS).empty());
    EXPECT_TRUE(Separate(e3_SEPARATE_PARTS).empty());
    EXPECT_TRUE(Separate(3).empty());

    // Wood keeps faces 0 and 2 with all five points; steel gets face 1, whose points 1, 2 and 3
    // become 0, 1 and 2. Those three points end up in both meshes.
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

// As if each material had been looked for alone.
TEST_F(MeshSeparate, KeepsAllThatBelongsToTheFacesOfEachMaterial)
{
    constexpr uint32_t FACES = 300, MATERIALS = 11;
    Random15 random;
    const auto fill = [&](int id) {
        const MESHITEM& item = *mesh->GetItem(static_cast<uint16_t>(id));
        const uint32_t count = mesh->GetItemCount2(item.refid, nullptr);
        item.VisitIndices(0, item.buffer->count,
                          [&](uint32_t, uint32_t, uint32_t& index) { index = random() % count; });
    };
    const auto material = [&] {
        return static_cast<e3_MATERIAL*>(scene->materials->items[random() % MATERIALS]);
    };
    for (uint32_t i = 0; i < MATERIALS; ++i)
        scene->CreateMaterial(0);
    mesh->CreatePoints(200, false);
    mesh->CreateTPoints(50, false);
    for (uint32_t i = 0; i < 200; ++i)
        mesh->points[i] = {float(random() % 9), float(random() % 9), 0};
    for (uint32_t i = 0; i < 50; ++i)
        mesh->texpoints[i] = {float(random() % 5), float(random() % 5)};
    mesh->CreateFaces(FACES, -1, false);
    for (uint32_t i = 0; i < FACES; ++i)
        mesh->SetFaceSize(i, uint16_t(3 + random() % 3));
    mesh->CreateLines(FACES, 2, false);
    mesh->CreateTFaces(true, false);
    mesh->CreateFaceMaterials();
    mesh->CreateLineMaterials();
    for (const int id : {e3_ITEM_FACES, e3_ITEM_LINES, e3_ITEM_TEXFACES})
        fill(id);
    std::generate_n(mesh->facematerials, FACES, material);
    std::generate_n(mesh->linematerials, FACES, material);

    const auto parts = Separate(e3_SEPARATE_MATERIALS);
    ASSERT_EQ(parts.size(), MATERIALS);
    for (const e3_PTR<TOBJ3D>& part : parts) {
        // The masks pick faces and lines by the part's own material, so the check doesn't depend
        // on the order of the parts.
        std::vector<uint8_t> faces(FACES), lines(FACES);
        for (uint32_t i = 0; i < FACES; ++i) {
            faces[i] = mesh->facematerials[i] == part->material;
            lines[i] = mesh->linematerials[i] == part->material;
        }
        const e3_PTR<TOBJ3D> alone(new TOBJ3D(scene));
        ASSERT_TRUE(mesh->CopyMeshItems(alone, faces.data(), lines.data(), 3));
        alone->SetMaterial(part->material);
        EXPECT_EQ(CompareMesh(part, alone, 0), 0);
    }
}
