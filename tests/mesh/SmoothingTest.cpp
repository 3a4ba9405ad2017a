/*
 * Checks which corners share a normal, how many normals and render vertices that makes, and how
 * triangles are joined into edges. The steps build on each other: MakeNormals cuts the faces into
 * triangles and computes a normal for each, then Smooth groups the corners by the chosen mode and
 * computes the normals of the vertices. Random meshes are compared with the reference code in
 * namespace plain, the others with counts worked out by hand.
 */
#include "common/Random15.h"
#include "MakeMesh.h"
#include "PlainMesh.h"
#include "RunningEngine.h"
#include "TestScene.h"

#include <cmath>
#include <gmock/gmock.h>
#include <numbers>

using testing::ElementsAre;

namespace
{

class Smoothing : public testing::Test
{
protected:
    // Some tests change the worker count, which would outlive them. Resetting it here also works
    // after a failed ASSERT, and while `engine` still exists.
    ~Smoothing() override { e3SetWorkerCount(0); }

    // tricount is known after Tesselate, so the array is allocated between the two calls. The 1
    // asks CalcNormals for triangle normals, the 2 in Smooth for those of the vertices.
    static void MakeNormals(TOBJ3D& mesh)
    {
        mesh.Tesselate(nullptr);
        mesh.trinormals = MakeRArray<POINT3D>(mesh.tricount);
        mesh.CalcNormals(1, mesh.points, nullptr);
    }

    static void Smooth(TOBJ3D& mesh, TOBJ3D::SMOOTH_MODE mode, double degrees = 35)
    {
        const auto cosine = float(std::cos(degrees * std::numbers::pi / 180));
        EXPECT_EQ(mesh.ConstructSmoothGroups(cosine, mode, nullptr), 1);
        mesh.CalcNormals(2, mesh.points, nullptr);
    }

    // Two quads that meet at a right angle.
    e3_PTR<TOBJ3D> MakeBend()
    {
        // Six points, two of them on the shared edge. A sharp edge gives 4 + 4 = 8 normals, a
        // smooth one 6.
        e3_PTR<TOBJ3D> mesh = MakeMesh(
            scene.get(), {{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}, {0, 1, 1}, {0, 0, 1}},
            {{3, 2, 1, 0}, {0, 1, 4, 5}});
        MakeNormals(*mesh);
        return mesh;
    }

    RunningEngine engine;
    e3_PTR<TestScene> scene{new TestScene};
};

// Few points, many triangles, all values by chance: corners that coincide, edges of many triangles,
// normals that don't exist.
TEST_F(Smoothing, AndEdgesAreThoseOfThePlainComparisonOfAll)
{
    for (uint32_t seed = 0; seed < 40; ++seed) {
        SCOPED_TRACE(seed);
        e3SetWorkerCount(1 + seed % 8);
        Random15 random(seed);
        const e3_PTR<TOBJ3D> mesh(new TOBJ3D(scene.get()));
        // Seeds 0, 10, 20 and 30 make large meshes with 20,000 faces; the rest have 40 points and
        // at most 2000 faces.
        const uint32_t points = seed % 10 ? 40 : 9000;
        const uint32_t faces = seed % 10 ? 1 + random() % 2000 : 20'000;
        mesh->CreatePoints(points, false);
        mesh->CreateNPoints(40, false);
        mesh->CreateFaces(faces, 3, false);
        mesh->CreateNFaces(true, false);
        mesh->CreateSmGroup();
        // There are 5 * 5 * 3 = 75 positions, so points often coincide.
        for (uint32_t i = 0; i < points; ++i)
            mesh->points[i] = POINT3D(random() % 5, random() % 5, random() % 3);
        for (uint32_t i = 0; i < 40; ++i)
            mesh->normalpoints[i] = POINT3D(random() % 2, random() % 2, 1);
        for (uint32_t face = 0; face < faces; ++face) {
            for (int k = 0; k < 3; ++k) {
                mesh->faces[face][k] = random() % points;
                // 40 is one past the last normal, for corners whose normal doesn't exist.
                mesh->normalfaces[face][k] = random() % 41;
            }
            // Each of the 8 bits is set with a chance of 1 in 8, so a face has one group on
            // average and some have none.
            mesh->smoothgroups[face] = random() & random() & random() & 0xFF;
        }
        MATERIAL3D* const materials[] = {new MATERIAL3D(scene.get()), new MATERIAL3D(scene.get())};
        if (seed % 2) {
            mesh->CreateFaceMaterials();
            for (uint32_t face = 0; face < faces; ++face)
                mesh->facematerials[face] = materials[random() % 2];
        }
        MakeNormals(*mesh);
        // MakeNormals calls Tesselate, which writes these flags, so random ones have to come after
        // it.
        for (uint32_t t = 0; t < mesh->tricount; ++t)
            mesh->tris[t].flags = random() % 8;
        for (int mode = TOBJ3D::SMOOTH_ANGLE; mode <= TOBJ3D::SMOOTH_ALL; ++mode) {
            const float cosine = random() % 100 * 0.01f;
            mesh->ConstructSmoothGroups(cosine, TOBJ3D::SMOOTH_MODE(mode), nullptr);
            mesh->CalcNormals(2, mesh->points, nullptr);
            ASSERT_TRUE(plain::VerticesOf(*mesh) == plain::Smooth(*mesh, mode, cosine)) << mode;
        }
        for (const bool silhouette : {false, true}) {
            mesh->BuildEdgeList(silhouette);
            ASSERT_TRUE(plain::EdgesOf(*mesh) == plain::Edges(*mesh, silhouette)) << silhouette;
        }
        for (MATERIAL3D* material : materials)
            material->Release();
    }
}

TEST_F(Smoothing, GivesACubeThreeNormalsAtEachCorner)
{
    const e3_PTR<TOBJ3D> cube = MakeCube(scene.get());
    MakeNormals(*cube);
    Smooth(*cube, TOBJ3D::SMOOTH_ANGLE);
    // 8 corners times 3 sides. The two triangles of a side have equal normals, so each vertex
    // normal must be that of its triangle.
    EXPECT_EQ(cube->rvcount, 24u);
    EXPECT_EQ(cube->vncount, 24u);
    for (uint32_t t = 0; t < cube->tricount; ++t)
        for (const uint32_t vertex : cube->tris[t].rv)
            EXPECT_EQ(*cube->rverts[vertex].normal, cube->trinormals[t]);
    Smooth(*cube, TOBJ3D::SMOOTH_ALL);
    EXPECT_EQ(cube->vncount, 8u);
    Smooth(*cube, TOBJ3D::SMOOTH_MODE(4)); // only within a face
    EXPECT_EQ(cube->vncount, 24u);
}

TEST_F(Smoothing, JoinsFacesThatShareAGroup)
{
    const e3_PTR<TOBJ3D> mesh = MakeBend();
    mesh->CreateSmGroup();
    MakeNormals(*mesh);
    // The groups are bit masks: 1 & 2 is 0 and leaves the edge sharp, while 1 & 3 is 1 and joins
    // the faces.
    mesh->smoothgroups[0] = 1;
    mesh->smoothgroups[1] = 2;
    Smooth(*mesh, TOBJ3D::SMOOTH_GROUPS);
    EXPECT_EQ(mesh->vncount, 8u);
    mesh->smoothgroups[1] = 3;
    Smooth(*mesh, TOBJ3D::SMOOTH_GROUPS);
    EXPECT_EQ(mesh->vncount, 6u);
}

TEST_F(Smoothing, TakesTheNormalsThatTheMeshBrings)
{
    const e3_PTR<TOBJ3D> mesh = MakeBend();
    const POINT3D normal(0.6f, 0, 0.8f);
    mesh->CreateNPoints(2, false);
    mesh->normalpoints[0] = mesh->normalpoints[1] = normal;
    mesh->CreateNFaces(true, false);
    std::fill_n(mesh->normalfaces[1], 4, 1); // equal to 0
    MakeNormals(*mesh);
    Smooth(*mesh, TOBJ3D::SMOOTH_NORMALS);
    EXPECT_EQ(mesh->vncount, 6u);
    EXPECT_TRUE(mesh->renderstate & e3_MESHSTATE_STOREDNORMALS);
    EXPECT_EQ(mesh->vnormals[0], normal);

    MATRIX3D turn;
    // Normals need the inverse transpose: (0.6, 0, 0.8) becomes (1.2, 0, 0.8) by the scale and (0,
    // 1.2, 0.8) by the turn, hence 1.5. Moved like a point, it would give 0.3 / 0.8.
    turn.SetScale(POINT3D(0.5f, 1, 1)); // the faces become steeper
    turn.RotateZ(std::numbers::pi / 2);
    mesh->CalcNormals(2 | 4, mesh->points, &turn);
    EXPECT_NEAR(mesh->vnormals[0].y / mesh->vnormals[0].z, 1.5, 1e-6);

    // This is the corner of face 0 at point 0. The right angle exceeds 35 degrees, so the faces
    // part there but stay joined at point 1, which makes one normal more than before.
    mesh->normalfaces[0][3] = 2; // there is no such normal: the angle decides
    Smooth(*mesh, TOBJ3D::SMOOTH_NORMALS);
    EXPECT_EQ(mesh->vncount, 7u);
    EXPECT_FALSE(mesh->renderstate & e3_MESHSTATE_STOREDNORMALS);
}

TEST_F(Smoothing, SplitsRenderVerticesByMaterialButNotTheirNormals)
{
    const e3_PTR<TOBJ3D> mesh = MakeBend();
    const e3_PTR<MATERIAL3D> a(new MATERIAL3D(scene.get())), b(new MATERIAL3D(scene.get()));
    mesh->CreateFaceMaterials();
    mesh->facematerials[0] = a.get();
    mesh->facematerials[1] = b.get();
    MakeNormals(*mesh);
    Smooth(*mesh, TOBJ3D::SMOOTH_ALL);
    EXPECT_EQ(mesh->vncount, 6u);
    EXPECT_EQ(mesh->rvcount, 8u);
    // Compares pointers: both render vertices use the same stored normal, not two equal ones.
    EXPECT_EQ(mesh->rverts[0].normal, mesh->rverts[1].normal);
}

TEST_F(Smoothing, GivesTrianglesWithoutAreaANormalToo)
{
    POINT3D normal;
    const POINT3D line[] = {{0, 0, 0}, {1, 1, 0}, {2, 2, 0}};
    EXPECT_FALSE(CalcFaceNormal(&line[0], &line[1], &line[2], &normal));
    EXPECT_EQ(normal, POINT3D(0, 0, 1));
    const _point3d corner[] = {{0, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    _point3d exact;
    EXPECT_TRUE(CalcFaceNormal(&corner[0], &corner[1], &corner[2], &exact));
    EXPECT_EQ(exact, _point3d(1, 0, 0));
}

// As walls have them where others meet them. Rounding bends their triangles in all directions.
TEST_F(Smoothing, OfAFlatFaceIsEvenHoweverManyCornersLieInLine)
{
    constexpr uint32_t SIDE = 2000; // corners
    const POINT3D across(0.8f, 0.6f, 0), up(0, 0, 1), corners[] = {{}, across, across + up, up};
    std::vector<POINT3D> points;
    FACES faces(1);
    for (uint32_t i = 0; i < 4 * SIDE; ++i) {
        // Corner 2500, for example, lies on side 1, a quarter of the way from `across` to `across
        // + up`: (0.8, 0.6, 0.25).
        const POINT3D &from = corners[i / SIDE], &to = corners[(i / SIDE + 1) % 4];
        points.push_back(from + (to - from) * (float(i % SIDE) / SIDE));
        faces[0].push_back(i);
    }
    e3SetWorkerCount(4);
    const e3_PTR<TOBJ3D> wall = MakeMesh(scene.get(), points, faces);
    MakeNormals(*wall);
    // 8000 corners make at most 7998 triangles, and a few may be missing. The expected normal is
    // the cross product of `across` and `up`.
    ASSERT_GT(wall->tricount, 4 * SIDE - 100);
    for (uint32_t i = 0; i < wall->tricount; ++i)
        ASSERT_LT((wall->trinormals[i] - POINT3D(0.6f, -0.8f, 0)).Length(), 0.01f) << i;
}

// Comparing them all would take seconds.
TEST_F(Smoothing, LeavesVeryManyTrianglesAlongOneEdgeSharp)
{
    constexpr uint32_t COUNT = 20'000;
    std::vector<POINT3D> points{{0, 0, 0}, {0, 0, 1}};
    FACES faces;
    for (uint32_t i = 0; i < COUNT; ++i) {
        // Neighbours differ by 360 / 20,000 = 0.018 degrees, far below 35, so comparing angles
        // would join them. More than two normals per triangle show that they stayed apart along
        // the shared edge.
        const double angle = 2 * std::numbers::pi * i / COUNT;
        points.emplace_back(cos(angle), sin(angle), 0.5);
        faces.push_back({0, 1, i + 2});
    }
    const e3_PTR<TOBJ3D> book = MakeMesh(scene.get(), points, faces);
    MakeNormals(*book);
    Smooth(*book, TOBJ3D::SMOOTH_ANGLE);
    EXPECT_GT(book->vncount, 2 * COUNT);
}

TEST_F(Smoothing, AngleOfTheMeshIsAtMostHalfATurn)
{
    const e3_PTR<TOBJ3D> mesh(new TOBJ3D(scene.get()));
    // 4 radians are more than pi and get cut to it. The negative angle below takes the flag away
    // but leaves the cosine at -1.
    mesh->SetSmooth(4);
    EXPECT_FLOAT_EQ(mesh->smoothangle, std::numbers::pi_v<float>);
    EXPECT_EQ(mesh->smoothcos, -1);
    EXPECT_TRUE(mesh->renderstate & e3_MESHSTATE_OWNANGLE);
    mesh->SetSmooth(-1);
    EXPECT_FALSE(mesh->renderstate & e3_MESHSTATE_OWNANGLE);
    EXPECT_EQ(mesh->smoothcos, -1);
}

TEST_F(Smoothing, BecomesGroupsForOtherFormats)
{
    const e3_PTR<TOBJ3D> mesh = MakeBend();
    // There are no groups before Smooth has run. Afterwards the array has a mask for each of the 4
    // triangles, two per quad.
    EXPECT_EQ(mesh->Generate3DSSmGroup(0), nullptr);
    Smooth(*mesh, TOBJ3D::SMOOTH_ANGLE);
    const std::unique_ptr<uint32_t[]> sharp = mesh->Generate3DSSmGroup(0);
    EXPECT_THAT(std::vector(&sharp[0], &sharp[4]), ElementsAre(1, 1, 2, 2));
    Smooth(*mesh, TOBJ3D::SMOOTH_ALL);
    const std::unique_ptr<uint32_t[]> smooth = mesh->Generate3DSSmGroup(0);
    EXPECT_THAT(std::vector(&smooth[0], &smooth[4]), ElementsAre(1, 1, 1, 1));
}

// A silhouette needs every triangle of an edge, the list of visible edges only two.
TEST_F(Smoothing, EdgesKeepOrLeaveOutThirdTriangles)
{
    const e3_PTR<TOBJ3D> mesh =
        MakeMesh(scene.get(), {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, -1, 0}},
                 {{0, 1, 2}, {0, 1, 3}, {0, 1, 4}});
    EXPECT_FALSE(mesh->BuildEdgeList(false));
    EXPECT_FALSE(mesh->edges);
    mesh->Tesselate(nullptr);
    EXPECT_TRUE(mesh->BuildEdgeList(false));
    // Three triangles have 9 sides, and counting the shared one once leaves 7. The silhouette list
    // holds one more entry for that edge, because of the third triangle.
    EXPECT_EQ(mesh->edgecount, 7u);
    EXPECT_TRUE(mesh->BuildEdgeList(true));
    EXPECT_EQ(mesh->edgecount, 8u);
    // 6 lacks bit 0, the side from corner 0 to corner 1, so triangle 2 takes the place of triangle
    // 1 at the shared edge.
    mesh->tris[1].flags = 6; // hides the shared edge of this one only
    EXPECT_TRUE(mesh->BuildEdgeList(false));
    EXPECT_EQ(mesh->edges[0].tri2, 2u);
}

} // namespace
