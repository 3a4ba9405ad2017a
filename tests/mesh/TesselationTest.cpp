/*
 * Checks how faces are cut into triangles: that these cover the face, leave holes open, mark the
 * sides on the outline and come out the same for several worker counts. After Tesselate the tests
 * read triangles through GetTriCorner, a position in the face's list, and GetTriPoint, a point
 * index. For a face with holes Tesselate also makes the face's lists longer, so that one list
 * names the corners of all its contours. Corners, Area and OutlineEdges in the fixture reduce a
 * result to values that are easy to compare.
 */
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "TestContext.h"
#include "TestScene.h"

#include <array>
#include <cmath>
#include <gmock/gmock.h>
#include <numbers>

using testing::Each;
using testing::ElementsAre;

namespace
{

using TRIANGLE = std::array<uint32_t, 3>;

class Tesselation : public testing::Test
{
protected:
    // The corners' positions in the lists of their faces.
    static std::vector<TRIANGLE> Corners(const TOBJ3D& mesh)
    {
        std::vector<TRIANGLE> corners;
        for (uint32_t t = 0; t < mesh.tricount; ++t)
            corners.push_back(
                {mesh.GetTriCorner(t, 0), mesh.GetTriCorner(t, 1), mesh.GetTriCorner(t, 2)});
        return corners;
    }

    // Sums half the z of each cross product, which is the area seen along z. It is signed, so a
    // triangle that is turned over subtracts, and tilting a shape by changing its z makes no
    // difference.
    static double Area(const TOBJ3D& mesh)
    {
        double area = 0;
        for (uint32_t t = 0; t < mesh.tricount; ++t) {
            const POINT3D& a = mesh.points[mesh.GetTriPoint(t, 0)];
            area += Cross(_point3d(mesh.points[mesh.GetTriPoint(t, 1)] - a),
                          _point3d(mesh.points[mesh.GetTriPoint(t, 2)] - a))
                        .z /
                    2;
        }
        return area;
    }

    // Each set bit in `flags` is a side on the outline; cuts have none. A square in two triangles
    // has 6 sides, 2 of them from the diagonal, which leaves 4.
    static int OutlineEdges(const TOBJ3D& mesh)
    {
        int edges = 0;
        for (uint32_t t = 0; t < mesh.tricount; ++t)
            edges += std::popcount(uint32_t(mesh.tris[t].flags));
        return edges;
    }

    // A square with a square hole; the hole's corners are 4 to 7.
    e3_PTR<TOBJ3D> MakePlate()
    {
        // The outline runs counterclockwise and the hole clockwise. The area left is 16 - 1 = 15.
        e3_PTR<TOBJ3D> mesh = MakeMesh(scene.get(),
                                       {{0, 0, 0},
                                        {4, 0, 0},
                                        {4, 4, 0},
                                        {0, 4, 0},
                                        {1, 1, 0},
                                        {1, 2, 0},
                                        {2, 2, 0},
                                        {2, 1, 0}},
                                       {{0, 1, 2, 3}, {4, 5, 6, 7}});
        mesh->CreateFlags();
        mesh->faceflags[1] |= e3_FACE_HOLE;
        return mesh;
    }

    RunningEngine engine;
    e3_PTR<TestScene> scene{new TestScene};
};

TEST_F(Tesselation, TakesTrianglesAsTheyAre)
{
    const e3_PTR<TOBJ3D> mesh =
        MakeMesh(scene.get(), {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}}, {{0, 1, 2}, {2, 1, 3}});
    mesh->CreateFlags();
    mesh->faceflags[0] = 5;
    mesh->faceflags[1] = 7;
    EXPECT_EQ(mesh->Tesselate(nullptr), 1);
    ASSERT_EQ(mesh->tricount, 2u);
    EXPECT_FALSE(mesh->tricorners);
    EXPECT_EQ(mesh->tris[0].flags, 5);
    EXPECT_EQ(mesh->tris[1].flags, 7);
    EXPECT_EQ(mesh->tris[1].face, 1u);
}

TEST_F(Tesselation, LeavesAHoleOpenWhereAllFacesAreTriangles)
{
    const e3_PTR<TOBJ3D> mesh =
        MakeMesh(scene.get(), {{0, 0, 0}, {9, 0, 0}, {0, 9, 0}, {1, 1, 0}, {1, 3, 0}, {3, 1, 0}},
                 {{0, 1, 2}, {3, 4, 5}});
    mesh->CreateFlags();
    mesh->faceflags[1] = e3_FACE_HOLE;
    EXPECT_EQ(mesh->Tesselate(nullptr), 1);
    // 6 corners and 1 hole give 6 + 2 - 2 = 6 triangles, since the cut from the outline to the
    // hole is passed twice. Taken as they are, the two faces would give 2.
    EXPECT_EQ(mesh->tricount, 6u);
}

TEST_F(Tesselation, CutsTheQuadsOfSubdivisionsAllAlike)
{
    const e3_PTR<TOBJ3D> mesh = MakeMesh(scene.get(), {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}},
                                         {{0, 1, 2, 3}, {3, 2, 1, 0}});
    mesh->meshopts |= e3_MESHOPT_SUBDIVIDED;
    EXPECT_EQ(mesh->Tesselate(nullptr), 1);
    EXPECT_THAT(Corners(*mesh), ElementsAre(TRIANGLE{0, 1, 2}, TRIANGLE{2, 3, 0}, TRIANGLE{0, 1, 2},
                                            TRIANGLE{2, 3, 0}));
    // Bits 0 and 1: the sides 2-3 and 3-0 lie on the outline, 0-2 is the diagonal.
    EXPECT_EQ(mesh->tris[3].flags, 3);
}

TEST_F(Tesselation, CoversPolygonsOfAnyShape)
{
    struct SHAPE {
        const char* name;
        std::vector<POINT2D> outline;
        double area;
    };
    std::vector<POINT2D> star;
    for (int i = 0; i < 20; ++i) {
        // The radii 4 and 1 alternate, so each of the 20 triangles around the centre has an area
        // of 4 * 1 * sin(pi / 10) / 2. Their sum is the value in the table.
        const double angle = i * std::numbers::pi / 10, radius = i % 2 ? 1 : 4;
        star.emplace_back(float(cos(angle) * radius), float(sin(angle) * radius));
    }
    const SHAPE shapes[] = {
        {"square", {{0, 0}, {2, 0}, {2, 2}, {0, 2}}, 4},
        {"arrow", {{0, 0}, {4, 2}, {0, 4}, {1, 2}}, 6},
        {"corner in a line", {{0, 0}, {1, 0}, {2, 0}, {2, 2}, {0, 2}}, 4},
        {"L", {{0, 0}, {2, 0}, {2, 1}, {1, 1}, {1, 2}, {0, 2}}, 3},
        {"U", {{0, 0}, {3, 0}, {3, 2}, {2, 2}, {2, 1}, {1, 1}, {1, 2}, {0, 2}}, 5},
        {"star", star, 10 * 4 * std::sin(std::numbers::pi / 10)},
    };
    for (const SHAPE& shape : shapes) {
        SCOPED_TRACE(shape.name);
        const uint32_t size = uint32_t(shape.outline.size());
        std::vector<POINT3D> points;
        std::vector<uint32_t> face;
        for (const POINT2D& corner : shape.outline) {
            face.push_back(uint32_t(points.size()));
            points.emplace_back(corner.x, corner.y, corner.x * 0.1f);
        }
        const e3_PTR<TOBJ3D> mesh = MakeMesh(scene.get(), points, {face});
        EXPECT_EQ(mesh->Tesselate(nullptr), 1);
        // A polygon of n corners without holes takes n - 2 triangles, even where a corner lies in
        // a straight line.
        EXPECT_EQ(mesh->tricount, size - 2);
        EXPECT_NEAR(Area(*mesh), shape.area, 1e-5);
        EXPECT_EQ(OutlineEdges(*mesh), int(size));
    }
}

TEST_F(Tesselation, GivesWhatIsNoSurfaceNoTriangles)
{
    // Two corners are too few, 9 is beyond the 3 points, and face 3 loses its list below. These
    // are skipped without an error, and the triangle that remains keeps its face number, 1.
    const e3_PTR<TOBJ3D> mesh = MakeMesh(scene.get(), {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}},
                                         {{0, 1}, {0, 1, 2}, {0, 1, 9}, {0, 1, 2}});
    mesh->faces[3] = nullptr;
    EXPECT_EQ(mesh->Tesselate(nullptr), 1);
    ASSERT_EQ(mesh->tricount, 1u);
    EXPECT_EQ(mesh->tris[0].face, 1u);

    const e3_PTR<TOBJ3D> triangles =
        MakeMesh(scene.get(), {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}, {0, 1, 2}});
    triangles->faces[0] = nullptr;
    EXPECT_EQ(triangles->Tesselate(nullptr), 1);
    EXPECT_EQ(triangles->tricount, 1u);
}

TEST_F(Tesselation, LeavesHolesOpenInAllLists)
{
    const e3_PTR<TOBJ3D> mesh = MakePlate();
    mesh->CreateDefTFaces();
    // The clone shares its buffers with the mesh, so Tesselate has to give the mesh lists of its
    // own before it makes them longer.
    const e3_PTR<TOBJ3D> clone(mesh->Clone(e3_CLONE_SHARE));
    EXPECT_EQ(mesh->Tesselate(nullptr), 1);
    EXPECT_EQ(mesh->tricount, 8u);
    EXPECT_NEAR(Area(*mesh), 15, 1e-6);
    EXPECT_EQ(OutlineEdges(*mesh), 8);
    for (uint32_t t = 0; t < mesh->tricount; ++t) {
        EXPECT_EQ(mesh->tris[t].face, 0u);
        for (int k = 0; k < 3; ++k) {
            // Entries 0 to 3 of the list are the face's own corners, 7 to 10 repeat them and 11 to
            // 14 are those of the hole. The triangles refer to entries from 7 on.
            EXPECT_GE(mesh->GetTriCorner(t, k), 7u);
            EXPECT_EQ(mesh->texfaces[0][mesh->GetTriCorner(t, k)], mesh->GetTriPoint(t, k));
        }
    }
    EXPECT_EQ(std::vector(mesh->faces[0], mesh->faces[0] + 15),
              (std::vector<uint32_t>{0, 1, 2, 3, 2, 4, 4, 0, 1, 2, 3, 4, 5, 6, 7}));
    EXPECT_EQ(clone->faceflags[0], 0u) << "the clone doesn't notice";
    EXPECT_NE(clone->faces[0], mesh->faces[0]);

    // Once more: the lists stay where they are, and follow edited holes.
    const uint32_t* const list = mesh->faces[0];
    // The hole now starts with point 7, which must show up in entry 11, where its corners begin.
    // The old triangles are dropped so that they are made again.
    std::reverse(mesh->faces[1], mesh->faces[1] + 4);
    mesh->DestroyGeometryCache(e3_CACHE_TRIANGLES);
    EXPECT_EQ(mesh->Tesselate(nullptr), 1);
    EXPECT_EQ(mesh->faces[0], list);
    EXPECT_EQ(list[11], 7u);
}

TEST_F(Tesselation, ExtendsListsThatAreAddedToAFaceWithHoles)
{
    const e3_PTR<TOBJ3D> mesh = MakePlate();
    mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES, nullptr, nullptr, nullptr);
    // These lists are created after the face was extended, so the second update has to extend them
    // in the same way, or the corner positions of the triangles wouldn't fit them.
    mesh->CreateDefTFaces();
    mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES, nullptr, nullptr, nullptr);
    ASSERT_EQ(mesh->tricount, 8u);
    for (uint32_t t = 0; t < mesh->tricount; ++t)
        for (int k = 0; k < 3; ++k)
            EXPECT_EQ(mesh->texfaces[0][mesh->GetTriCorner(t, k)], mesh->GetTriPoint(t, k));
}

// Together the contours have more corners than 16 bits can count.
TEST_F(Tesselation, CutsPlatesWithLargeRoundHoles)
{
    // 5 * 14,000 = 70,000 corners exceed 65,535, although each hole alone stays below.
    constexpr int HOLES = 5, CORNERS = 14'000;
    std::vector<POINT3D> points = {{0, 0, 0}, {3 * HOLES, 0, 0}, {3 * HOLES, 3, 0}, {0, 3, 0}};
    FACES faces = {{0, 1, 2, 3}};
    for (int hole = 0; hole < HOLES; ++hole) {
        faces.emplace_back();
        for (int i = 0; i < CORNERS; ++i) {
            const double angle = -2 * std::numbers::pi * i / CORNERS;
            faces.back().push_back(uint32_t(points.size()));
            points.emplace_back(float(hole * 3 + 1.5 + cos(angle)), float(1.5 + sin(angle)), 0);
        }
    }
    const e3_PTR<TOBJ3D> mesh = MakeMesh(scene.get(), points, faces);
    mesh->CreateFlags();
    for (uint32_t face = 1; face < mesh->facecount; ++face)
        mesh->faceflags[face] |= e3_FACE_HOLE;
    EXPECT_EQ(mesh->Tesselate(nullptr), 1);
    // Each hole is a circle of radius 1 in a field of 3 by 3, which leaves 9 - pi.
    EXPECT_NEAR(Area(*mesh), HOLES * (9 - std::numbers::pi), 1e-3);
}

TEST_F(Tesselation, IsTheSameForAnyNumberOfWorkers)
{
    std::vector<POINT3D> points;
    FACES faces;
    for (uint32_t i = 0; i < 3000; ++i) {
        // The shapes stand 4 apart, 100 in a row. Every seventh uses just 3 of its 8 points, so
        // triangles and U shapes are mixed.
        const float x = i % 100 * 4, y = i / 100 * 4;
        const uint32_t first = uint32_t(points.size());
        points.insert(points.end(), {{x, y, 0},
                                     {x + 3, y, 0},
                                     {x + 3, y + 2, 0},
                                     {x + 2, y + 2, 0},
                                     {x + 2, y + 1, 0},
                                     {x + 1, y + 1, 0},
                                     {x + 1, y + 2, 0},
                                     {x, y + 2, 0}});
        faces.push_back({});
        for (uint32_t k = 0; k < (i % 7 ? 8 : 3); ++k)
            faces.back().push_back(first + k);
    }
    faces.push_back({0, 1, 99'999, 2}); // reported, in order
    faces.push_back({0, 1, 88'888, 2});
    const e3_PTR<TOBJ3D> mesh = MakeMesh(scene.get(), points, faces);
    std::vector<TRIANGLE> expected;
    for (const uint32_t workers : {1, 3, 8}) {
        e3SetWorkerCount(workers);
        TestContext context;
        mesh->DestroyGeometryCache(e3_CACHE_TRIANGLES);
        EXPECT_EQ(mesh->Tesselate(&context), 1);
        // One message has to name both bad indices. The context is new for each run, so messages
        // don't add up.
        EXPECT_THAT(context.messages,
                    testing::ElementsAre(testing::AllOf(testing::HasSubstr(L"99999"),
                                                        testing::HasSubstr(L"88888"))));
        const std::vector<TRIANGLE> corners = Corners(*mesh);
        if (expected.empty())
            expected = corners;
        EXPECT_EQ(corners, expected) << workers;
    }
    // The count would outlive the test, and this fixture doesn't reset it.
    e3SetWorkerCount(0);
}

TEST_F(Tesselation, StopsWhenItIsInterrupted)
{
    const e3_PTR<TOBJ3D> mesh = MakePlate();
    TestContext context;
    context.interruptFlags = e3_INTERRUPT_ABORT;
    // -1 tells an interruption from the 1 of a finished run, and no partial triangles stay behind.
    EXPECT_EQ(mesh->Tesselate(&context), -1);
    EXPECT_FALSE(mesh->tris);
}

} // namespace
