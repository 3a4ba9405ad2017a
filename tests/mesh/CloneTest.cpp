/*
 * Checks what a mesh and its clones have in common and what stays separate. A clone either gets
 * buffers of its own or uses those of the source, and in the second case a change to the clone
 * must first part it from the shared buffer. The tests compare buffer addresses, user counts and
 * corner lists, then call the lower steps directly: cloning by item counts, copying masked
 * elements, and making moved or mirrored buffers. MeshFaults runs on the clones, so a broken
 * structure shows up apart from wrong values.
 */
#include "ErrorLog.h"
#include "MeshFixture.h"

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

// Takes over the reference that Clone returns and reports structural faults at once, so a later
// mismatch in a test is about content.
e3_PTR<TOBJ3D> Clone(TOBJ3D* mesh, uint32_t flags)
{
    e3_PTR<TOBJ3D> clone = e3Take(mesh->Clone(flags));
    EXPECT_EQ(MeshFaults(clone), "");
    return clone;
}

} // namespace

TEST_F(Mesh, ClonesEverythingThatIsItsOwn)
{
    const e3_PTR<MATERIAL3D> material = e3Take(new MATERIAL3D(scene));
    Fill(4, {{0, 1, 2}, {1, 2, 3, 0}});
    mesh->CreateDefTFaces();
    mesh->SetNameW(L"plate");
    mesh->defflags = 3;
    mesh->material = material;
    for (const uint32_t flags : {0u, uint32_t(e3_CLONE_SHARE)}) {
        const e3_PTR<TOBJ3D> clone = Clone(mesh, flags);
        EXPECT_EQ(clone->name, mesh->name);
        EXPECT_EQ(clone->defflags, 3u);
        EXPECT_EQ(clone->material, material);
        // The addresses must be equal in the sharing round and different in the other. The user
        // count of the points buffer tells the same story: 2 when shared, 1 when copied.
        EXPECT_EQ(clone->points == mesh->points, flags == e3_CLONE_SHARE);
        EXPECT_EQ(mesh->GetItem(e3_ITEM_POINTS)->buffer->users, flags ? 2u : 1u);
        EXPECT_EQ(Lists(clone), Lists(mesh));
        // CreateDefTFaces gave the texture corners the same indices as the faces, so the face
        // lists serve as the expected value here.
        EXPECT_EQ(Lists(clone, e3_ITEM_TEXFACES), Lists(mesh));
    }
    EXPECT_EQ(mesh->EvaluateMesh(e3_CLONE_SELF, nullptr), mesh);
    // With e3_CLONE_SELF the mesh itself comes back as the result, and this gives up the reference
    // that came with it.
    mesh->Release();
}

// Whatever is done to a clone that uses the same buffers, the original stays as it was.
TEST_F(Mesh, KeepsItsElementsWhenAClonesChange)
{
    // The lambdas capture nothing, so they convert to plain function pointers, and each gets the
    // mesh to change as its argument.
    const struct {
        const char* name;
        void (*change)(TOBJ3D&);
    } cases[] = {
        {"SetPoint",
         [](TOBJ3D& clone) {
             clone.SetPoint(0, {7, 7, 7});
         }},
        {"Transform",
         [](TOBJ3D& clone) {
             MATRIX3D matrix;
             matrix.SetTranslate(POINT3D(1, 2, 3));
             clone.Transform(&matrix);
         }},
        {"Flip", [](TOBJ3D& clone) { clone.Flip(0x36); }},
        {"OffsetPivotPoint",
         [](TOBJ3D& clone) {
             const POINT3D offset(1, 2, 3);
             clone.OffsetPivotPoint(&offset);
         }},
        {"InvertFaces", [](TOBJ3D& clone) { clone.InvertFaces(nullptr, true); }},
        {"InvertFaces of some",
         [](TOBJ3D& clone) {
             // One byte for each face: the first is chosen, the second is not.
             const uint8_t mask[] = {1, 0};
             clone.InvertFaces(mask, false);
         }},
        {"more points", [](TOBJ3D& clone) { clone.CreatePoints(9, true); }},
        {"other faces", [](TOBJ3D& clone) { clone.CreateFaces(2, 5, true); }},
        {"SetFaceSize", [](TOBJ3D& clone) { clone.SetFaceSize(0, 6); }},
        {"RemoveFaces",
         [](TOBJ3D& clone) {
             const uint8_t mask[] = {1, 0};
             clone.RemoveFaces(mask);
         }},
        {"ConvertToDBLSIDE", [](TOBJ3D& clone) { clone.ConvertToDBLSIDE(); }},
        {"corners of a face", [](TOBJ3D& clone) { (*clone.CreateFace(1, e3_ITEM_FACES))[0] = 3; }},
        {"its end", [](TOBJ3D& clone) { clone.DoneMesh(); }},
    };
    Fill(4, {{0, 1, 2}, {1, 2, 3, 0}});
    mesh->CreateDefTFaces();
    mesh->CreateDefNFaces();
    mesh->CreateFlags();
    // Single values that differ from their neighbours, so that a write through a shared buffer has
    // something to spoil.
    mesh->faceflags[0] = 1;
    mesh->texpoints[1] = {0.25f, 0.25f};
    mesh->normalpoints[1] = {0, 0, 1};
    // Made without sharing, so no change to a later clone can reach this copy. It is the reference
    // for the source.
    const e3_PTR<TOBJ3D> before = Clone(mesh, 0);
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        // A new clone for each row, released at the end of the round, so that each change begins
        // with buffers that are still shared.
        const e3_PTR<TOBJ3D> clone = Clone(mesh, e3_CLONE_SHARE);
        row.change(*clone);
        EXPECT_EQ(MeshFaults(clone), "");
        EXPECT_EQ(MeshFaults(mesh), "");
        // Items with lists hold pointers to corners, which differ between two separate copies even
        // when the corners are equal. They are compared corner by corner, the other items byte by
        // byte.
        for (const MESHITEM& item : before->items)
            if (item.flags & e3_ITEMFLAG_LISTS)
                EXPECT_EQ(Lists(mesh, item.id), Lists(before, item.id)) << item.id;
            else
                EXPECT_FALSE(memcmp(mesh->GetItem(item.id)->buffer->data, item.buffer->data,
                                    item.buffer->allocated))
                    << item.id;
    }
}

TEST_F(Mesh, ClonesOnlyTheItemsWithACount)
{
    Fill(4, {{0, 1, 2}, {1, 2, 3}}, 3);
    mesh->CreateFaceColors();
    mesh->CreateSmGroup();
    mesh->smoothgroups[0] = 5;
    ASSERT_EQ(mesh->items.size(), 4u);
    const e3_PTR<TOBJ3D> clone = e3Take(new TOBJ3D(scene));
    // One count for each item, in the order of mesh->items, hence the check for four. 0xFFFFFFFF
    // takes the points over as the same buffer even without the sharing flag, 2 copies two
    // elements, and 0 leaves the face colors out.
    const uint32_t counts[] = {0xFFFFFFFF, 2, 0, 2};
    EXPECT_TRUE(mesh->_Clone(clone, 0, counts));
    EXPECT_EQ(MeshFaults(clone), "");
    EXPECT_EQ(clone->points, mesh->points);
    EXPECT_EQ(Lists(clone), Lists(mesh));
    EXPECT_EQ(clone->GetItem(e3_ITEM_FACECOLORS), nullptr);
    EXPECT_THAT(Elements<uint32_t>(clone, e3_ITEM_SMOOTHGROUPS), ElementsAre(5, 0));
}

TEST_F(Mesh, CopiesChosenElements)
{
    Fill(5, {{0, 1, 2}, {1, 2, 3, 0}, {4, 3, 2}});
    mesh->CreateFlags();
    std::copy_n(std::array{1u, 2u | e3_FACE_HASHOLES, 4u}.begin(), 3, mesh->faceflags);
    const e3_PTR<TOBJ3D> part = e3Take(new TOBJ3D(scene));
    part->CreatePoints(5, false);
    part->CreateFaces(2, -1, false);
    part->CreateFlags();
    // The mask has a byte for each source face, and the count of 2 passed below is the number of
    // bytes set in it.
    const uint8_t mask[] = {0, 1, 1};
    for (const uint16_t id : {e3_ITEM_FACESIZES, e3_ITEM_FACES, e3_ITEM_FACEFLAGS})
        EXPECT_TRUE(part->_CloneItems(mesh, *mesh->GetItem(id), *part->GetItem(id), 2, mask));
    EXPECT_EQ(MeshFaults(part), "");
    EXPECT_EQ(Lists(part), (CORNERS{{1, 2, 3, 0}, {4, 3, 2}}));
    // The second source face had 2 | e3_FACE_HASHOLES and arrives as plain 2, because copied
    // corners do not include those of worked-in holes.
    EXPECT_THAT(Elements<uint32_t>(part, e3_ITEM_FACEFLAGS), ElementsAre(2, 4));
    mesh->faceflags[1] = 2; // it never had holes
}

TEST_F(Mesh, MirrorsAndMovesBuffers)
{
    Fill(4, {{0, 1, 2}, {1, 2, 3}}, 3);
    mesh->points[1] = {1, 2, 3};
    e3_VBUFFER* const points = mesh->GetItem(e3_ITEM_POINTS)->buffer;
    e3_VBUFFER* const faces = mesh->GetItem(e3_ITEM_FACES)->buffer;
    MATRIX3D matrix;
    matrix.SetTranslate(POINT3D(10, 0, 0));

    MESHITEM item;
    ASSERT_TRUE(mesh->CreateTransformed(&item, points, matrix));
    EXPECT_EQ(item.Elements<POINT3D>()[1], (POINT3D{11, 2, 3}));
    EXPECT_FALSE(mesh->CreateTransformed(&item, faces, matrix));
    ASSERT_TRUE(mesh->CreateSymmetrycal(&item, points, 5 + (1 << 3))); // and exchanges y and z
    // From (1, 2, 3), changing the signs of x and z gives (-1, 2, -3), and exchanging y and z then
    // gives (-1, -3, 2).
    EXPECT_EQ(item.Elements<POINT3D>()[1], (POINT3D{-1, -3, 2}));

    // Each code exchanges two corners of the face {1, 2, 3}: code 1 the first and third, code 2
    // the last two, code 8 the first two. One exchange reverses the direction of the triangle.
    const std::pair<int, std::vector<uint32_t>> codes[] = {
        {1, {3, 2, 1}}, {2, {1, 3, 2}}, {8, {2, 1, 3}}};
    for (const auto& [code, corners] : codes) {
        ASSERT_TRUE(mesh->CreateSymmetrycal(&item, faces, code));
        EXPECT_EQ(std::vector(item.Elements<e3_FACE>()[1], item.Elements<e3_FACE>()[1] + 3),
                  corners);
    }
    // Created just before the failing call, and ElementsAre then demands exactly one text from it.
    const ErrorLog log;
    EXPECT_FALSE(mesh->CreateSymmetrycal(&item, faces, 3));
    EXPECT_THAT(log.texts, ElementsAre(testing::HasSubstr("Assertion failed in file E3GCMeshClone.cpp")));
    mesh->CreateLines(1, 2, false); // has no third corner to exchange
    EXPECT_FALSE(mesh->CreateSymmetrycal(&item, mesh->GetItem(e3_ITEM_LINES)->buffer, 2));
}
