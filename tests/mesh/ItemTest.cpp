/*
 * Checks how a mesh makes, resizes and deletes its items: points, faces, lines and the arrays that
 * run parallel to them. A test fills the mesh, calls its Create, Set or Delete methods, and
 * compares lists, counts and return values. Items that hang on a parent can't be made without it
 * and follow when its count changes. Pointers, counts and the render data made from the items have
 * to change along with them, also when a call fails halfway.
 */
#include "MeshFixture.h"

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

TEST_F(Mesh, StartsEmpty)
{
    EXPECT_EQ(mesh->defflags, 7u);
    EXPECT_EQ(mesh->GetNumberOfPoints(nullptr), 0u);
    EXPECT_EQ(mesh->GetNumberOfFaces(nullptr), 0u);
    EXPECT_EQ(mesh->GetItem(e3_ITEM_POINTS), nullptr);
    EXPECT_EQ(mesh->GetPoint(0), POINT3D());
    EXPECT_FALSE(mesh->SetPoint(0, {1, 1, 1}));
}

TEST_F(Mesh, IsMadeByItsClassName)
{
    const RunningEngine engine;
    const auto made = e3Take(api->CreateExtension("E3_Mesh"));
    ASSERT_TRUE(made);
    EXPECT_TRUE(made->IsTypeOf("e3_renderable"));
    auto* const loose = static_cast<TOBJ3D*>(made.get());
    EXPECT_TRUE(loose->CreatePoints(3, false) &&
                loose->CreateFaces(1, 3, false)); // without a scene
    EXPECT_EQ(MeshFaults(loose), "");
}

TEST_F(Mesh, NeedsTheParentOfAnItem)
{
    // Both items hang on a parent that an empty mesh doesn't have. The failed calls must leave no
    // entry behind, and the error flag below tells a missing item from one with 0 elements.
    EXPECT_FALSE(mesh->CreateFlags());
    EXPECT_FALSE(mesh->CreatePerVertexAlpha());
    EXPECT_THAT(mesh->items, IsEmpty());
    int error = 0;
    EXPECT_EQ(mesh->GetItemCount2(e3_ITEM_FACES, &error), 0u);
    EXPECT_EQ(error, 1);
}

TEST_F(Mesh, KeepsOrClearsTheElementsOfAResizedItem)
{
    mesh->CreatePoints(2, false);
    mesh->points[1] = {1, 2, 3};
    EXPECT_TRUE(mesh->CreatePoints(2, false)); // nothing to do
    EXPECT_EQ(mesh->points[1], (POINT3D{1, 2, 3}));
    EXPECT_TRUE(mesh->CreatePoints(3, true));
    EXPECT_EQ(mesh->points[1], (POINT3D{1, 2, 3}));
    EXPECT_EQ(mesh->points[2], POINT3D());
    // Without keep, a new count clears the old elements too. The equal count above left them
    // alone.
    EXPECT_TRUE(mesh->CreatePoints(4, false));
    EXPECT_THAT(Elements<POINT3D>(mesh, e3_ITEM_POINTS), Each(POINT3D()));
}

TEST_F(Mesh, LetsParallelItemsFollowTheFaces)
{
    Fill(4, {{0, 1, 2}, {1, 2, 3, 0}, {2, 3, 0}});
    mesh->CreateFaceColors();
    mesh->CreateFaceMaterials();
    mesh->CreateTFaces(true, false);
    mesh->facecolors[2] = {1, 0, 0};
    // With -1 each face has its own size, so the two added faces start without corners. The color
    // of face 2 marks that old values survive the resize.
    ASSERT_TRUE(mesh->CreateFaces(5, -1, true));
    EXPECT_EQ(MeshFaults(mesh), "");
    EXPECT_THAT(Elements<POINT3D>(mesh, e3_ITEM_FACECOLORS), SizeIs(5));
    EXPECT_EQ(mesh->facecolors[2], (POINT3D{1, 0, 0}));
    EXPECT_EQ(Lists(mesh), (CORNERS{{0, 1, 2}, {1, 2, 3, 0}, {2, 3, 0}, {}, {}}));
    EXPECT_EQ(Lists(mesh, e3_ITEM_TEXFACES), (CORNERS{{0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0}, {}, {}}));
    ASSERT_TRUE(mesh->CreateFaces(1, -1, true));
    EXPECT_EQ(MeshFaults(mesh), "");
    EXPECT_EQ(mesh->GetItemCount2(e3_ITEM_TEXFACES, nullptr), 1u);
}

TEST_F(Mesh, LetsItemsFollowParallelItems)
{
    Fill(4, {{0, 1, 2}}, 3);
    mesh->CreateFaceColors();
    MESHITEMINFO own;
    own.id = e3_ITEM_OWN;
    own.parentid = e3_ITEM_FACECOLORS;
    own.elemsize = 1;
    // The item hangs on the face colors and these on the faces, so growing from 1 to 5 faces has
    // to be passed on twice.
    ASSERT_TRUE(mesh->CreateItem(&own, false));
    mesh->CreateFaces(5, 3, true);
    EXPECT_THAT(Elements<uint8_t>(mesh, e3_ITEM_OWN), SizeIs(5));
}

TEST_F(Mesh, HasNoPointsWhenMemoryRunsOut)
{
    Fill(3, {{0, 1, 2}}, 3);
    mesh->_CreateFaceItems(e3_ITEM_SOURCEPOINTS);
    // In 32 bits the size would wrap around: 0x15555556 * 12 = 2^32 + 8, which leaves 8 bytes for
    // all the points. After the failure pointer and count are cleared together, even though the
    // old points were to be kept.
    EXPECT_FALSE(mesh->CreatePoints(0x15555556, true)); // 12 bytes each: more than a buffer holds
    EXPECT_EQ(mesh->points, nullptr);
    EXPECT_EQ(mesh->pointcount, 0u);
    EXPECT_EQ(MeshFaults(mesh), "");
    EXPECT_FALSE(mesh->CreateNPoints(0x15555556, false));
    EXPECT_EQ(mesh->GetItem(e3_ITEM_NORMALPOINTS), nullptr);
}

TEST_F(Mesh, HasNoItemsThatAreTooShort)
{
    Fill(3, {{0, 1, 2}}, 3);
    MESHITEMINFO large;
    large.id = e3_ITEM_OWN;
    large.parentid = e3_ITEM_FACES;
    large.elemsize = 0xFFFF;
    ASSERT_TRUE(mesh->CreateItem(&large, false));
    // The item would take 40,000 * 65,535 = 2,621,400,000 bytes. The faces themselves have grown
    // all the same, so false doesn't mean that nothing changed.
    EXPECT_FALSE(mesh->CreateFaces(40'000, 3, true)); // the item can't follow
    EXPECT_EQ(mesh->facecount, 40'000u);
    // The second try would succeed if the first had left a short item behind that passes for a
    // finished one.
    for (int i = 0; i < 2; ++i)
        EXPECT_FALSE(mesh->CreateItem(&large, false));
    EXPECT_EQ(MeshFaults(mesh), "");
}

TEST_F(Mesh, TellsListenersOfDeletedItems)
{
    Fill(3, {{0, 1, 2}}, 3);
    log.Listen(mesh, "mesh");
    EXPECT_TRUE(mesh->DeleteItem(e3_ITEM_POINTS));
    // There is nothing left to delete, so this call sends no message: both of those below come
    // from the first.
    EXPECT_FALSE(mesh->DeleteItem(e3_ITEM_POINTS));
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"mesh", e3_MSG_GEOMETRY, 0xFFFFFFFF},
                                        MESSAGE{"mesh", e3_MSG_CACHEFLUSHED, 0}));
    EXPECT_EQ(mesh->points, nullptr);
    EXPECT_EQ(mesh->facecount, 1u);

    MESHITEMINFO tangents;
    tangents.id = e3_ITEM_TANGENTS;
    tangents.flags = e3_ITEMFLAG_COUNTED;
    tangents.elemsize = sizeof(RTriTangent);
    EXPECT_TRUE(mesh->CreateItem(&tangents, false));
    mesh->cacheflags = e3_CACHE_BOUNDS;
    EXPECT_TRUE(
        mesh->DeleteItem(e3_ITEM_TANGENTS)); // part of the cache, of which nothing else goes
    EXPECT_EQ(mesh->cacheflags, e3_CACHE_BOUNDS);
    mesh->DeleteItem(e3_ITEM_FACES);
    EXPECT_THAT(mesh->items, IsEmpty());
}

TEST_F(Mesh, DropsWhatWasMadeFromChangedItems)
{
    Fill(3, {{0, 1, 2}}, 3);
    // Fills the cache by hand, so that each later step shows just what it drops.
    const auto cache = [&] {
        mesh->tris = MakeRArray<RTri>(1);
        mesh->tricount = 1;
        mesh->pverts = MakeRArray<RVert>(3);
        mesh->rverts = MakeRArray<RNormal>(3);
        mesh->rvcount = 3;
        mesh->cacheflags = e3_CACHE_BOUNDS | e3_CACHE_VERTEXCOLORS;
    };
    cache();
    uint64_t revision = mesh->revision;
    mesh->CreateLineColors(); // fails
    EXPECT_EQ(mesh->revision, revision);
    mesh->CreateLines(1, 2, false); // nothing is made from lines
    EXPECT_NE(mesh->revision, revision);
    EXPECT_TRUE(mesh->tris && mesh->rverts && mesh->pverts);
    // This affects the render vertices alone, so the triangles and pverts stay. A new number of
    // points then drops all three and clears the flags.
    mesh->CreateSmGroup();
    EXPECT_TRUE(mesh->tris && !mesh->rverts && mesh->pverts);
    mesh->CreatePoints(4, true);
    EXPECT_FALSE(mesh->tris || mesh->rverts || mesh->pverts);
    EXPECT_EQ(mesh->cacheflags, 0u);
    cache();
    mesh->CreateFaces(2, 3, true);
    EXPECT_FALSE(mesh->tris || mesh->rverts || mesh->pverts);
}

TEST_F(Mesh, NamesItsItems)
{
    const RunningEngine engine;
    const struct {
        uint16_t id;
        bool known;
        const wchar_t* name;
    } cases[] = {
        {e3_ITEM_POINTS, true, L"Points"},
        {e3_ITEM_LINEMATERIALS, true, L"Line materials"},
        {1003, true, L"Texture coordinates 3"},
        {999, true, L"Texture faces 99"},
        {1101, true, L"Custom channel 1"},
        {40000, true, L"Custom item 40000"},
        {e3_ITEM_FACENORMALS, false, L"Unknown item 104"},
    };
    for (const auto& row : cases) {
        // Filled beforehand, because an unknown id answers false and still has to replace the
        // text.
        wchar_t text[256] = L"before";
        EXPECT_EQ(mesh->GetItemName(row.id, text), row.known) << row.id;
        EXPECT_STREQ(text, row.name);
    }
}

TEST_F(Mesh, TakesOverABufferWithElements)
{
    const e3_PTR<e3_VBUFFER> buffer = e3Take(e3_VBUFFER::Create());
    buffer->elemsize = sizeof(POINT3D);
    buffer->flags = e3_ITEMFLAG_FLOATS;
    buffer->SetSize(2);
    static_cast<POINT3D*>(buffer->data)[1] = {1, 2, 3};

    MESHITEMINFO info;
    info.id = e3_ITEM_POINTS;
    info.flags = e3_ITEMFLAG_COUNTED | e3_ITEMFLAG_FLOATS;
    info.buffer = buffer;
    EXPECT_TRUE(mesh->CreateItem(&info, false));
    EXPECT_EQ(buffer->users, 1u);
    EXPECT_EQ(mesh->GetPoint(1), (POINT3D{1, 2, 3}));
}

// --- Faces and lines

TEST_F(Mesh, GivesFacesOfOneSizeTheirListsAtOnce)
{
    mesh->CreatePoints(8, false);
    ASSERT_TRUE(mesh->CreateFaces(4, 3, false));
    EXPECT_EQ(mesh->fixedfacesize, 3);
    EXPECT_EQ(mesh->GetItem(e3_ITEM_FACESIZES), nullptr);
    EXPECT_THAT(Lists(mesh), Each(ElementsAre(0, 0, 0)));
    EXPECT_EQ(mesh->GetMaxFaceSize(), 3);
    // Sizes have 16 bits, in which 0x10000 would become 0. The call is refused before it changes
    // the size of the existing faces.
    EXPECT_FALSE(mesh->CreateFaces(4, 0x10000, false));
    EXPECT_EQ(mesh->fixedfacesize, 3);
}

TEST_F(Mesh, LetsEachFaceHaveItsOwnSize)
{
    mesh->CreatePoints(8, false);
    // 0 asks for faces of their own sizes, as -1 does, and none has corners until SetFaceSize
    // gives it some.
    ASSERT_TRUE(mesh->CreateFaces(4, 0, false));
    EXPECT_EQ(mesh->fixedfacesize, -1);
    EXPECT_THAT(Lists(mesh), Each(IsEmpty()));
    mesh->CreateTFaces(false, false);
    mesh->CreateNFaces(true, false);
    // The normal faces were made with lists, so the list of face 2 grows to 5 corners as well. The
    // texture faces were made without, so their entry stays null.
    EXPECT_TRUE(mesh->SetFaceSize(2, 5));
    mesh->faces[2][4] = 7;
    EXPECT_TRUE(mesh->SetFaceSize(2, 5)); // nothing to do
    EXPECT_EQ(Lists(mesh), (CORNERS{{}, {}, {0, 0, 0, 0, 7}, {}}));
    EXPECT_EQ(mesh->texfaces[2], nullptr);
    EXPECT_EQ(Lists(mesh, e3_ITEM_NORMALFACES)[2], (std::vector<uint32_t>(5)));
    EXPECT_EQ(mesh->GetMaxFaceSize(), 5);
    // Refused are a face without corners, one with more than 16383, and an index past the last of
    // the 4 faces.
    for (const auto& [face, size] : {std::pair(2, 0), {2, 16384}, {4, 3}})
        EXPECT_FALSE(mesh->SetFaceSize(face, static_cast<uint16_t>(size)));
    EXPECT_TRUE(mesh->SetFaceSize(3, 16383));

    ASSERT_TRUE(mesh->CreateFaces(2, 3, false));
    mesh->faces[1][2] = 7;
    // The larger face needs a longer list, while that of its neighbour, marked with 7, must stay
    // as it was.
    EXPECT_TRUE(mesh->SetFaceSize(0, 5)); // among triangles
    EXPECT_EQ(Lists(mesh), (CORNERS{{0, 0, 0, 0, 0}, {0, 0, 7}}));
}

// Every list has the new length, in texture faces and normal faces too.
TEST_F(Mesh, ChangesTheSizeOfAllFaces)
{
    // before and after are corners per face, with -1 for faces of their own sizes. Kept lists are
    // cut or filled up with 0, so {0, 1, 2} grown to 4 becomes {0, 1, 2, 0}. Lists that aren't
    // kept hold zeros, or nothing when faces have their own sizes.
    const struct {
        const char* name;
        int before, after;
        uint32_t count;
        bool keep;
        CORNERS faces;
    } cases[] = {
        {"larger, cleared", 3, 4, 2, false, {{0, 0, 0, 0}, {0, 0, 0, 0}}},
        {"larger, kept", 3, 4, 2, true, {{0, 1, 2, 0}, {1, 2, 3, 0}}},
        {"smaller, kept", 4, 3, 3, true, {{0, 1, 2}, {1, 2, 3}, {0, 0, 0}}},
        {"fixed to own sizes, kept", 3, -1, 3, true, {{0, 1, 2}, {1, 2, 3}, {}}},
        {"fixed to own sizes, cleared", 3, -1, 2, false, {{}, {}}},
        {"own sizes to fixed", -1, 5, 2, true, {{0, 1, 2, 0, 0}, {1, 2, 3, 0, 0}}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        mesh = e3Take(new TOBJ3D(scene));
        Fill(4, {{0, 1, 2}, {1, 2, 3}}, row.before);
        mesh->CreateNPoints(1, false);
        EXPECT_TRUE(mesh->CreateTFaces(false, false) && mesh->CreateNFaces(true, false));
        ASSERT_TRUE(mesh->CreateFaces(row.count, row.after, row.keep));
        EXPECT_EQ(MeshFaults(mesh), "");
        EXPECT_EQ(Lists(mesh), row.faces);
        EXPECT_EQ(mesh->fixedfacesize, row.after);
        EXPECT_EQ(mesh->GetItem(e3_ITEM_FACESIZES) != nullptr, row.after < 0);
        // These faces were made without lists, and a new size must not give them any.
        EXPECT_THAT(Elements<e3_FACE>(mesh, e3_ITEM_TEXFACES), Each(nullptr));
    }
}

// What runs parallel to deleted faces stays; its lists would be too short for the new ones.
TEST_F(Mesh, MakesNewListsForNewFaces)
{
    Fill(4, {{0, 1, 2}, {1, 2, 3}}, 3);
    mesh->CreateDefTFaces();
    mesh->CreateFaceColors();
    mesh->facecolors[1] = {1, 0, 0};
    mesh->DeleteItem(e3_ITEM_FACES);
    // The texture lists have 3 corners and don't fit faces with 4, so they go. The colors have one
    // value per face and still fit, as there are 2 faces again.
    ASSERT_TRUE(mesh->CreateFaces(2, 4, true));
    EXPECT_EQ(MeshFaults(mesh), "");
    EXPECT_EQ(mesh->texfaces, nullptr);
    EXPECT_EQ(mesh->facecolors[1], (POINT3D{1, 0, 0}));
}

TEST_F(Mesh, HasLinesOfAnyLength)
{
    mesh->CreatePoints(8, false);
    ASSERT_TRUE(mesh->CreateLines(3, -1, false));
    // A line needs at least 2 points, and 3 is past the last line. The limit of 16383 for faces
    // doesn't hold for lines.
    EXPECT_FALSE(mesh->SetLineSize(0, 1) || mesh->SetLineSize(3, 2));
    EXPECT_TRUE(mesh->SetLineSize(1, 3) && mesh->SetLineSize(0, 40000) && mesh->SetLineSize(2, 2));
    // Writing all 40000 entries shows that the list has room for them: the lists of the other two
    // lines must still be 0.
    std::fill_n(mesh->lines[0], 40000, 7);
    EXPECT_EQ(Lists(mesh, e3_ITEM_LINES)[1], (std::vector<uint32_t>(3)));
    EXPECT_EQ(Lists(mesh, e3_ITEM_LINES)[2], (std::vector<uint32_t>(2)));
    EXPECT_TRUE(mesh->CreateLineMaterials() && mesh->CreateLineColors());
    ASSERT_TRUE(mesh->CreateLines(3, 2, true));
    EXPECT_EQ(Lists(mesh, e3_ITEM_LINES), (CORNERS{{7, 7}, {0, 0}, {0, 0}}));
    EXPECT_EQ(mesh->GetItem(e3_ITEM_LINESIZES), nullptr);
}

TEST_F(Mesh, MakesTheListOfASingleFaceOnDemand)
{
    Fill(4, {{0, 1, 2}, {1, 2, 3, 0}});
    mesh->CreateTPoints(1, false);
    mesh->CreateTFaces(false, false);
    // The answer points to the entry in texfaces, not to the list itself. The length of 4 comes
    // from face 1, and a second call keeps the list that is there.
    const e3_FACE* const face = mesh->CreateFace(1, e3_ITEM_TEXFACES);
    ASSERT_EQ(face, mesh->texfaces + 1);
    EXPECT_EQ(Lists(mesh, e3_ITEM_TEXFACES), (CORNERS{{}, {0, 0, 0, 0}}));
    const uint32_t* const list = *face;
    EXPECT_EQ(*mesh->CreateFace(1, e3_ITEM_TEXFACES), list);

    mesh->CreateLines(1, 3, false); // a line has its own size, not that of a face
    mesh->lines[0] = nullptr;
    ASSERT_TRUE(mesh->CreateFace(0, e3_ITEM_LINES));
    EXPECT_EQ(Lists(mesh, e3_ITEM_LINES), (CORNERS{{0, 0, 0}}));
    // Refused are an element past the last face, an item that holds no lists, and one that this
    // mesh doesn't have.
    for (const auto& [element, id] :
         {std::pair(2, e3_ITEM_TEXFACES), {0, e3_ITEM_POINTS}, {0, e3_ITEM_COLORFACES}})
        EXPECT_EQ(mesh->CreateFace(element, id), nullptr);
}

TEST_F(Mesh, CopiesFacesAsTextureNormalAndColorFaces)
{
    EXPECT_FALSE(mesh->CreateTFaces(true, false) || mesh->CreateDefTFaces());
    const CORNERS corners{{0, 1, 2}, {1, 2, 3, 0}};
    Fill(4, {corners[0], corners[1]});
    mesh->CreateNPoints(2, false); // too few: the copied corners need as many as there are points
    mesh->normalpoints[1] = {0, 0, 1};
    EXPECT_TRUE(mesh->CreateDefTFaces() && mesh->CreateDefNFaces() && mesh->CreateDefCFaces());
    for (const int id : {e3_ITEM_TEXFACES + 0, e3_ITEM_NORMALFACES + 0, e3_ITEM_COLORFACES + 0})
        EXPECT_EQ(Lists(mesh, id), corners);
    // The copied corners name the points 0 to 3, so there must be 4 of each. The normals grow from
    // 2 to 4 and keep their values.
    EXPECT_EQ(mesh->texcount, 4u);
    EXPECT_EQ(mesh->normalcount, 4u);
    EXPECT_EQ(mesh->normalpoints[1], (POINT3D{0, 0, 1}));
}

TEST_F(Mesh, FindsTextureChannels)
{
    e3_FACE* faces = nullptr;
    POINT2D* points = nullptr;
    Fill(3, {{0, 1, 2}}, 3);
    // 0 means that there is no texture, 1 that the channel can be used, and -1 that the answer is
    // channel 0 instead.
    EXPECT_EQ(mesh->GetUVChannel(0, &faces, &points), 0);
    mesh->CreateDefTFaces();
    EXPECT_EQ(mesh->GetUVChannel(0, &faces, &points), 1);
    EXPECT_EQ(mesh->GetUVChannel(2, &faces, &points), -1); // channel 0 stands in
    EXPECT_TRUE(faces == mesh->texfaces && points == mesh->texpoints);

    mesh->CreateTPointsEx(2, 2, false); // fewer than the faces of channel 0 may name
    EXPECT_EQ(mesh->GetUVChannel(2, &faces, &points), -1);
    // Three points are enough for the faces of channel 0, so channel 2 now goes with its own
    // points and those faces, until it gets faces too.
    mesh->CreateTPointsEx(2, 3, false);
    EXPECT_EQ(mesh->GetUVChannel(2, &faces, &points), 1);
    EXPECT_TRUE(faces == mesh->texfaces && points != mesh->texpoints);
    mesh->CreateTFacesEx(2, true, false);
    EXPECT_EQ(mesh->GetUVChannel(2, &faces, &points), 1);
    EXPECT_NE(faces, mesh->texfaces);
    EXPECT_FALSE(mesh->CreateTPointsEx(100, 3, false) || mesh->CreateTFacesEx(-1, true, false));
}
