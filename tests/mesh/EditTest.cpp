/*
 * Changes a mesh in place and checks that what belongs together stays together. An operation on
 * faces has to carry along the texture corners, normals, side flags, colors and materials, and has
 * to drop cached data that no longer fits. The fixture starts with three triangles whose lists are
 * equal in all three kinds, so a list left behind is easy to see. The later tests cover sorting
 * cut triangles by transparency and the questions about subdivision, shaders and visible back
 * sides.
 */
#include "MeshFixture.h"

using testing::Each;
using testing::ElementsAre;

namespace
{

// Three triangles in a row, each with its corners also as texture corners and normals.
class Edited : public Mesh
{
protected:
    Edited()
    {
        Fill(5, {{0, 1, 2}, {1, 2, 3}, {2, 3, 4}});
        mesh->CreateDefTFaces();
        mesh->CreateDefNFaces();
        // The normals get one direction, whatever the triangles look like, so a turned normal
        // shows as a change of sign.
        std::fill_n(mesh->normalpoints, 5, POINT3D(0, 0, 1));
    }

    e3_PTR<MATERIAL3D> Material(bool transparent)
    {
        e3_PTR<MATERIAL3D> material = e3Take(new MATERIAL3D(scene));
        material->transparent = transparent;
        return material;
    }

    // The normal at a corner of a face.
    POINT3D Normal(uint32_t face, int corner)
    {
        return mesh->normalpoints[mesh->normalfaces[face][corner]];
    }
};

} // namespace

TEST_F(Edited, ExchangesAxesAndTextureDirection)
{
    mesh->points[0] = {1, 2, 3};
    mesh->normalpoints[0] = {0, 1, 0};
    mesh->texpoints[0] = {0.25f, 0.25f};
    mesh->cacheflags = e3_CACHE_BOUNDS;
    // Exchanges y and z in points and normals and replaces the second texture coordinate v by 1 -
    // v. Exchanging two axes mirrors the mesh, so the corner lists are reversed to match.
    EXPECT_EQ(mesh->Flip(0x36), 0);
    EXPECT_EQ(mesh->points[0], (POINT3D{1, 3, 2}));
    EXPECT_EQ(mesh->normalpoints[0], (POINT3D{0, 0, 1}));
    EXPECT_EQ(mesh->texpoints[0], (POINT2D{0.25f, 0.75f}));
    EXPECT_EQ(Lists(mesh)[0], (std::vector<uint32_t>{2, 1, 0}));
    EXPECT_EQ(mesh->cacheflags, 0u);
}

TEST_F(Edited, MovesItsPointsButNotItsNormals)
{
    MATRIX3D matrix;
    matrix.SetTranslate(POINT3D(1, 0, 0));
    mesh->cacheflags = e3_CACHE_BOUNDS;
    // Begins to listen just before the call, so that exactly these two messages are expected, the
    // flushed cache ahead of the changed geometry.
    log.Listen(mesh, "mesh");
    EXPECT_TRUE(mesh->Transform(&matrix));
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"mesh", e3_MSG_CACHEFLUSHED, 0},
                                        MESSAGE{"mesh", e3_MSG_GEOMETRY, 0}));
    EXPECT_EQ(mesh->points[0], (POINT3D{1, 0, 0}));
    EXPECT_EQ(mesh->normalpoints[0], (POINT3D{0, 0, 1}));
    EXPECT_EQ(mesh->cacheflags, 0u);

    const POINT3D offset(0, 5, 0);
    // Filled by hand with the point (1, 0, 0), to show that the box moves along with the points to
    // (1, 5, 0).
    mesh->bbox.Add(mesh->points[0]);
    mesh->OffsetPivotPoint(&offset);
    EXPECT_EQ(mesh->points[0], (POINT3D{1, 5, 0}));
    EXPECT_EQ(mesh->bbox.max, (POINT3D{1, 5, 0}));
}

TEST_F(Edited, TurnsAllFacesAround)
{
    mesh->defflags = 5; // the sides 0-1 and 2-0
    EXPECT_TRUE(mesh->InvertFaces(nullptr, true));
    EXPECT_EQ(Lists(mesh), (CORNERS{{2, 1, 0}, {3, 2, 1}, {4, 3, 2}}));
    EXPECT_EQ(Lists(mesh, e3_ITEM_TEXFACES), Lists(mesh));
    // Bit k stands for the side from corner k to the next. In the reversed list the side 0-1
    // becomes side 1 and the side 2-0 stays side 2, so bits 0 and 2 turn into bits 1 and 2, which
    // is 6.
    EXPECT_EQ(mesh->defflags, 6u);
    EXPECT_THAT(Elements<POINT3D>(mesh, e3_ITEM_NORMALPOINTS), Each(POINT3D(0, 0, -1)));
}

TEST_F(Edited, TurnsSingleFacesAround)
{
    const uint8_t mask[] = {0, 1, 0};
    mesh->defflags = 1;
    EXPECT_TRUE(mesh->InvertFaces(mask, true));
    EXPECT_EQ(MeshFaults(mesh), "");
    EXPECT_EQ(Lists(mesh), (CORNERS{{0, 1, 2}, {3, 2, 1}, {2, 3, 4}}));
    // The common flags can no longer describe each face, so the faces get flags of their own. In
    // the turned face side 0 has become side 1, and 1 becomes 2.
    EXPECT_THAT(Elements<uint32_t>(mesh, e3_ITEM_FACEFLAGS), ElementsAre(1, 2, 1));
    EXPECT_EQ(Normal(0, 2), (POINT3D{0, 0, 1}));
    EXPECT_EQ(Normal(1, 0), (POINT3D{0, 0, -1}));
    // The faces shared their normals by index, so turning one face needs separate entries for it.
    // Equal normals are then merged, which leaves one for each direction.
    EXPECT_EQ(mesh->normalcount, 2u); // each stored once
}

TEST_F(Edited, GetsASecondSide)
{
    mesh->CreateFlags();
    // The array is a temporary that lives until the end of this statement, long enough for the
    // copy.
    std::copy_n(std::array{1u, 7u, e3_FACE_HOLE | 7u}.begin(), 3, mesh->faceflags);
    mesh->CreateFaceColors();
    mesh->facecolors[1] = {1, 0, 0};
    // Face i gets its reverse as face i + 3. The flags follow the sides, so 1 becomes 2, while 7
    // has all three sides and stays 7.
    EXPECT_EQ(mesh->ConvertToDBLSIDE(), 1);
    EXPECT_EQ(MeshFaults(mesh), "");
    EXPECT_EQ(Lists(mesh),
              (CORNERS{{0, 1, 2}, {1, 2, 3}, {2, 3, 4}, {2, 1, 0}, {3, 2, 1}, {4, 3, 2}}));
    EXPECT_THAT(Elements<uint32_t>(mesh, e3_ITEM_FACEFLAGS),
                ElementsAre(1, 7, 0x207, 2, 7, 0x207)); // the hole is in both sides
    EXPECT_EQ(mesh->facecolors[4], (POINT3D{1, 0, 0}));
    EXPECT_EQ(Normal(0, 0), (POINT3D{0, 0, 1}));
    EXPECT_EQ(Normal(3, 0), (POINT3D{0, 0, -1}));

    // Holes alone give nothing to make a second side of, so the mesh is left as it is.
    std::fill_n(mesh->faceflags, 6, e3_FACE_HOLE);
    EXPECT_EQ(mesh->ConvertToDBLSIDE(), 0);
    EXPECT_EQ(mesh->facecount, 6u);
}

// Corners at one point share a normal when their smoothing groups say so.
TEST_F(Edited, GetsPointsForItsSecondSideWhenItHasSmoothingGroups)
{
    mesh->CreateSmGroup();
    EXPECT_EQ(mesh->ConvertToDBLSIDE(), 1);
    // The second side uses copies of the five points, each 5 places further on: the reversed face
    // {2, 1, 0} becomes {7, 6, 5}. Otherwise smoothing would mix the opposite normals of both
    // sides. The texture corners need no copies and keep their indices.
    EXPECT_EQ(mesh->pointcount, 10u);
    EXPECT_EQ(mesh->points[9], mesh->points[4]);
    EXPECT_EQ(Lists(mesh)[3], (std::vector<uint32_t>{7, 6, 5}));
    EXPECT_EQ(Lists(mesh, e3_ITEM_TEXFACES)[3], (std::vector<uint32_t>{2, 1, 0}));
}

TEST_F(Edited, LosesChosenFaces)
{
    mesh->CreateFaceColors();
    mesh->facecolors[2] = {1, 0, 0};
    // A changed size resets the corners of the face to 0, in the texture lists too, which is why
    // the face is found as {0, 0, 0, 0} below.
    mesh->SetFaceSize(2, 4);
    const uint8_t none[3] = {};
    const uint8_t mask[] = {0, 1, 0};
    EXPECT_EQ(mesh->RemoveFaces(none), 0u);
    EXPECT_EQ(mesh->RemoveFaces(mask), 1u);
    EXPECT_EQ(MeshFaults(mesh), "");
    EXPECT_EQ(Lists(mesh), (CORNERS{{0, 1, 2}, {0, 0, 0, 0}}));
    EXPECT_EQ(Lists(mesh, e3_ITEM_TEXFACES), Lists(mesh));
    EXPECT_EQ(mesh->facecolors[1], (POINT3D{1, 0, 0}));
    // Two bytes are enough now, since a mask goes by the current faces and only two are left.
    const uint8_t all[] = {1, 1};
    EXPECT_EQ(mesh->RemoveFaces(all), 2u);
    EXPECT_EQ(mesh->facecount, 0u);
    EXPECT_EQ(mesh->RemoveFaces(all), 0u);
}

TEST_F(Edited, LosesTheHolesOfAFaceWithIt)
{
    mesh->CreateFlags();
    mesh->faceflags[1] = e3_FACE_HOLE;
    const uint8_t mask[] = {1, 0, 0};
    // Only face 0 is chosen, but a hole belongs to the face before it, so face 1 goes as well and
    // the result is 2.
    EXPECT_EQ(mesh->RemoveFaces(mask), 2u);
    EXPECT_EQ(Lists(mesh), (CORNERS{{2, 3, 4}}));
}

// Cutting makes the list of a face longer by the corners of its holes. Nobody who copies or
// rewrites corners knows of these, so the face must not promise them any more.
TEST_F(Edited, ForgetsTheHolesThatCuttingHasWorkedIn)
{
    // Each operation copies or rewrites corner lists in its own way, and after each the flag for
    // worked-in holes has to be gone.
    const struct {
        const char* name;
        void (*change)(TOBJ3D&);
    } cases[] = {
        {"Clone", [](TOBJ3D& clone) { clone.UnShareItem(e3_ITEM_FACES, 0xFFFFFFFF); }},
        {"Optimize", [](TOBJ3D& clone) { clone.Optimize(MESH_OPTIMIZE_WELDPOINTS); }},
        {"InvertFaces", [](TOBJ3D& clone) { clone.InvertFaces(nullptr, false); }},
        {"CreateFaces", [](TOBJ3D& clone) { clone.CreateFaces(3, 4, true); }},
        {"SetFaceSize", [](TOBJ3D& clone) { clone.SetFaceSize(0, 4); }},
    };
    // Two points at one place, so that welding finds something to join.
    mesh->points[4] = mesh->points[0];
    mesh->CreateFlags();
    mesh->faceflags[0] = e3_FACE_HASHOLES;
    mesh->faceflags[1] = e3_FACE_HOLE;
    // Adding 0 turns the ids into plain integers, which gives the list one type.
    for (const auto id : {e3_ITEM_FACES + 0, e3_ITEM_TEXFACES + 0, e3_ITEM_NORMALFACES + 0}) {
        constexpr uint32_t LONGER[] = {0, 1, 2, 2, 3, 3, 0, 1, 2, 1, 2, 3};
        e3_FACE& list = mesh->GetItem(static_cast<uint16_t>(id))->Elements<e3_FACE>()[0];
        // Puts a list of twelve corners in place of one with three, while the recorded size of the
        // face stays 3. The memory comes from the arena of the mesh.
        list = static_cast<uint32_t*>(mesh->GetArena()->GetMem(sizeof LONGER));
        std::ranges::copy(LONGER, list);
    }
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const e3_PTR<TOBJ3D> clone = e3Take(mesh->Clone(e3_CLONE_SHARE));
        // Gives the clone a cut triangle, so that its removal can be seen: triangles cut with the
        // holes do not fit the shortened list.
        clone->tris = MakeRArray<RTri>(1);
        row.change(*clone);
        EXPECT_EQ(clone->faceflags[0], 0u);
        EXPECT_EQ(clone->tris, nullptr);
        EXPECT_EQ(MeshFaults(clone), "");
        EXPECT_EQ(mesh->faceflags[0], e3_FACE_HASHOLES);
        // The clone shared the buffers, so this shows that the long list of the source is still
        // whole, up to its twelfth corner.
        EXPECT_EQ(mesh->faces[0][11], 3u);
    }
}

TEST_F(Edited, TurnsFacesOfTwoCornersIntoLines)
{
    const e3_PTR<MATERIAL3D> red = Material(false);
    const e3_PTR<MATERIAL3D> blue = Material(false);
    Fill(5, {{0, 1, 2}, {1, 4}, {0, 1, 2, 3}, {3, 2}});
    mesh->material = red;
    EXPECT_EQ(mesh->ConvertTwoSidedPolygonsToLines(), 2u);
    EXPECT_EQ(Lists(mesh, e3_ITEM_LINES), (CORNERS{{1, 4}, {3, 2}}));
    // There were no face materials, so the lines take the material of the whole mesh.
    EXPECT_THAT(Elements<e3_MATERIAL*>(mesh, e3_ITEM_LINEMATERIALS), Each(red.get()));
    EXPECT_EQ(mesh->ConvertTwoSidedPolygonsToLines(), 0u); // there are lines
    // The faces with two corners are copied into lines but not removed.
    EXPECT_EQ(mesh->facecount, 4u);
}

TEST_F(Edited, DrawsTransparentTrianglesLast)
{
    const e3_PTR<MATERIAL3D> glass = Material(true);
    const e3_PTR<MATERIAL3D> wood = Material(false);
    const auto cut = [&] { // one triangle a face, whose first corner position tells the face too
        mesh->tris = MakeRArray<RTri>(3);
        mesh->tricorners = MakeRArray<uint32_t>(9);
        mesh->tricount = 3;
        std::fill_n(&mesh->tricorners[0], 9, 0);
        for (uint32_t i = 0; i < 3; ++i) {
            mesh->tris[i] = {};
            mesh->tris[i].face = mesh->tricorners[3 * i] = i;
        }
    };
    // Nothing has been cut yet, so there are no triangles to sort.
    EXPECT_FALSE(mesh->SortFaces());
    mesh->material = glass;
    cut();
    // One material for the whole mesh needs no sorting, but firsttransparent is still set: at 0
    // the transparent part begins with the first triangle.
    EXPECT_FALSE(mesh->SortFaces());
    EXPECT_EQ(mesh->firsttransparent, 0);

    mesh->CreateFaceMaterials();
    // Opaque triangles move to the front by exchange, so the order within a group may change:
    // glass, glass, wood becomes 2, 1, 0 and the transparent part begins at 1. The state has one
    // bit for opaque and one for transparent triangles, and -1 means that none is transparent.
    const struct {
        std::array<e3_MATERIAL*, 3> materials;
        std::array<uint32_t, 3> order;
        int first;
        uint32_t state;
    } cases[] = {
        {{wood, glass, wood}, {0, 2, 1}, 2, 0xC0000000},
        {{glass, glass, wood}, {2, 1, 0}, 1, 0xC0000000},
        {{wood, wood, wood}, {0, 1, 2}, -1, 0x40000000},
        {{glass, glass, glass}, {0, 1, 2}, 0, 0x80000000},
        {{nullptr, glass, wood}, {0, 2, 1}, 2, 0xC0000000}, // null: the scene's default material
    };
    for (const auto& row : cases) {
        // Sorting changes the triangles in place, so each row starts from a new cut.
        cut();
        mesh->trinormals = MakeRArray<POINT3D>(3);
        std::ranges::copy(row.materials, mesh->facematerials);
        const uint64_t revision = mesh->revision;
        EXPECT_TRUE(mesh->SortFaces());
        // The revision may change only if triangles have moved, which is not so in the rows with a
        // single kind of material.
        const bool moved = row.order != std::array{0u, 1u, 2u};
        for (uint32_t i = 0; i < 3; ++i) {
            EXPECT_EQ(mesh->tris[i].face, row.order[i]);
            EXPECT_EQ(mesh->tricorners[3 * i], row.order[i]);
        }
        EXPECT_EQ(mesh->firsttransparent, row.first);
        EXPECT_EQ(mesh->renderstate, row.state);
        EXPECT_EQ(mesh->revision != revision, moved);
    }
    mesh->tricorners = nullptr; // its positions meant nothing
}

TEST_F(Edited, TellsWhetherItIsSubdivided)
{
    // The answer is 0 for none, 1 for the whole mesh and 2 for a part of it.
    EXPECT_EQ(mesh->AnySubD(), 0);
    mesh->defflags |= e3_FACE_SUBDIVIDED;
    EXPECT_EQ(mesh->AnySubD(), 1);
    mesh->CreateFlags();
    // Once faces have flags of their own, the common flags no longer decide.
    EXPECT_EQ(mesh->AnySubD(), 0);
    mesh->faceflags[1] = e3_FACE_SUBDIVIDED;
    EXPECT_EQ(mesh->AnySubD(), 2);
    std::fill_n(mesh->faceflags, 3, e3_FACE_SUBDIVIDED);
    EXPECT_EQ(mesh->AnySubD(), 1);
    mesh->CreateLines(1, 2, false);
    // Lines are not subdivided, so beside them even fully subdivided faces are only a part.
    EXPECT_EQ(mesh->AnySubD(), 2);
    scene->sceneFlags |= SCENE_FLAG_NOSUBDIVISION;
    // The flag of the scene overrules whatever the faces say.
    EXPECT_EQ(mesh->AnySubD(), 0);
}

TEST_F(Edited, KeepsAShaderThatItGetsTwice)
{
    struct SHADER final : e3_SHADER {
        void DeleteThis() override { delete this; }
        const char* GetInterfaceName() override { return "kept"; }
        int Attach(e3_MATERIAL*, e3_WORD, e3_WORD) override { return 0; }
    };
    e3_PTR<e3_SHADER> shader = e3Take(new SHADER);
    mesh->SetShaderEx(shader);
    // From here on the mesh alone keeps the shader alive. Setting the same one again must not
    // release it before it is taken, or DeleteThis would destroy it in between.
    shader = nullptr;
    mesh->SetShaderEx(mesh->GetShaderEx());
    EXPECT_STREQ(mesh->GetShaderEx()->GetInterfaceName(), "kept");
}

TEST_F(Edited, ShowsBackSidesOnRequest)
{
    const e3_PTR<MATERIAL3D> material = Material(false);
    mesh->material = material;
    EXPECT_FALSE(mesh->IsShowHidden(nullptr));
    mesh->defflags |= e3_FACE_TWOSIDED;
    EXPECT_TRUE(mesh->IsShowHidden(nullptr));
    // Removes the two-sided flag again, so that only the flag of the material can give the answer.
    mesh->defflags = 7;
    material->flags |= e3_FLAG_ALWAYSSHOWHIDDEN;
    EXPECT_TRUE(mesh->IsShowHidden(nullptr));
    mesh->CreateFaceMaterials();
    // With face materials the material of the mesh no longer counts, but the flag on the mesh
    // itself still does.
    EXPECT_FALSE(mesh->IsShowHidden(nullptr));
    mesh->flags |= e3_FLAG_ALWAYSSHOWHIDDEN;
    EXPECT_TRUE(mesh->IsShowHidden(nullptr));
}
