/*
 * Tests the engine's subdivision surfaces, through e3_SUBD objects and through single sdDOBJ
 * passes over a mesh. The largest test builds the same result with PLAINPASS, a slow reference
 * whose points and faces must match exactly, in value and in order. The other tests use small
 * cages whose counts and positions can be worked out by hand, and cover levels, textures, odd
 * faces, skins, drawing, separating and saving. Where a test writes to a cage after its mesh
 * exists, it sends Notify before it asks the same object for the result again, because the mesh is
 * kept between calls.
 */
#include "ErrorLog.h"
#include "MakeMesh.h"
#include "MeshCheck.h"
#include "NativeFile.h"
#include "RunningEngine.h"
#include "TestContext.h"
#include "TestDriver.h"
#include "TestScene.h"
#include "TestView.h"

#include <cmath>
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

// The same pass in the plainest way: chains with the newest in front, and searches.
struct PLAINPASS {
    // The smaller point number goes into low, so that both directions along an edge find the same
    // entry. The face that creates the edge is first; second is another face at it, or -1 at a
    // border. The index is that of its new point and stays 0 until the edge points are laid out.
    struct EDGE {
        uint32_t low, high, first;
        int second;
        uint32_t index;
    };

    // Does one pass over the cage. The new points come in three blocks: the old points moved, then
    // one for each edge, then one for each face, so the centre of face f is at points + edges + f.
    // The steps build on each other: the search for second faces needs complete facesOf lists, and
    // the new faces need the index of each edge. Corners must be valid indices into from, and a
    // face needs at least one, since its size is a divisor.
    PLAINPASS(const std::vector<POINT3D>& from, const FACES& cage)
    {
        std::vector<POINT3D> centers;
        std::vector<std::vector<uint32_t>> facesOf(from.size());
        std::vector<std::vector<EDGE*>> edgesOf(from.size()), chains(from.size());
        std::vector<std::unique_ptr<EDGE>> edges;
        for (uint32_t f = 0; f < cage.size(); ++f) {
            POINT3D sum;
            for (const uint32_t corner : cage[f]) {
                sum += from[corner];
                // Inserting in front puts the newest face first. This order matters for the values
                // too: the sums further down add floats in it, and another order could round
                // differently and break the exact comparison.
                facesOf[corner].insert(facesOf[corner].begin(), f);
            }
            centers.push_back(sum / float(cage[f].size()));
        }
        const auto next = [](const std::vector<uint32_t>& face, size_t c) {
            return face[(c + 1) % face.size()];
        };
        std::vector<std::vector<EDGE*>> sides(cage.size());
        for (uint32_t f = 0; f < cage.size(); ++f)
            for (size_t c = 0; c < cage[f].size(); ++c) {
                const auto [low, high] = std::minmax({cage[f][c], next(cage[f], c)});
                EDGE* edge = nullptr;
                for (EDGE* known : chains[low])
                    if (known->high == high)
                        edge = known;
                if (!edge) {
                    int second = -1;
                    // Looks for another face at the edge, newest first, and keeps the first hit.
                    // In the large test the edge 0-1 lies in faces 0, 1 and 80: face 0 creates it
                    // and 80 is found first, so face 1 has no influence on the edge's new point.
                    for (const uint32_t other : facesOf[low])
                        for (size_t k = 0; second < 0 && other != f && k < cage[other].size(); ++k)
                            if (std::minmax({cage[other][k], next(cage[other], k)}) ==
                                std::pair(low, high))
                                second = int(other);
                    edges.emplace_back(new EDGE{low, high, f, second, 0});
                    edge = edges.back().get();
                    // An edge is filed once in chains, under its low point, which sets the order
                    // of the new edge points. It goes into edgesOf under both ends, because both
                    // need it for their sums.
                    for (auto* chain : {&chains[low], &edgesOf[low], &edgesOf[high]})
                        chain->insert(chain->begin(), edge);
                }
                sides[f].push_back(edge);
            }

        const auto middle = [&](const EDGE* edge) {
            return (from[edge->low] + from[edge->high]) / 2;
        };
        for (uint32_t i = 0; i < from.size(); ++i) {
            POINT3D faceSum, middleSum, borderSum;
            float borders = 0;
            for (const uint32_t f : facesOf[i])
                faceSum += centers[f];
            for (const EDGE* edge : edgesOf[i]) {
                middleSum += middle(edge);
                if (edge->second < 0) {
                    borderSum += middle(edge);
                    ++borders;
                }
            }
            const float nf = float(facesOf[i].size()), ne = float(edgesOf[i].size());
            // A point without edges stays put, which also avoids a division by zero. More edges
            // than faces means a border, where only the middles of border edges and the point
            // itself are averaged. The rest get the Catmull-Clark weights: for corner (0, 0, 0) of
            // a unit cube, ne = 3 cancels the old point, and x becomes 1 / 3 / 3 + 0.5 / 3 * 2 / 3
            // = 2/9.
            points.push_back(ne == 0   ? from[i]
                             : ne > nf ? (borderSum + from[i]) / (borders + 1)
                                       : faceSum / nf / ne + middleSum / ne * 2 / ne +
                                             from[i] * (ne - 3) / ne);
        }
        for (const std::vector<EDGE*>& chain : chains)
            for (EDGE* edge : chain) {
                // Taken before the push, the size is the index that the new point will get. A
                // border edge uses its middle; another edge uses the mean of its two ends and two
                // face centres.
                edge->index = uint32_t(points.size());
                points.push_back(
                    edge->second < 0
                        ? middle(edge)
                        : (middle(edge) * 2 + centers[edge->first] + centers[edge->second]) / 4);
            }
        for (uint32_t f = 0; f < cage.size(); ++f) {
            // A face of n corners becomes n quads: the corner, the edge point after it, the
            // centre, and the edge point before it, which for corner 0 is on the last side. The
            // centre is pushed only after these quads, so points.size() is already its index.
            for (size_t c = 0; c < cage[f].size(); ++c)
                faces.push_back({cage[f][c], sides[f][c]->index, uint32_t(points.size()),
                                 sides[f][(c ? c : cage[f].size()) - 1]->index});
            points.push_back(centers[f]);
        }
    }

    std::vector<POINT3D> points;
    FACES faces;
};

std::vector<POINT3D> Points(const TOBJ3D& mesh)
{
    return {mesh.points, mesh.points + mesh.pointcount};
}

FACES Faces(const TOBJ3D& mesh)
{
    FACES faces;
    for (uint32_t f = 0; f < mesh.facecount; ++f)
        faces.emplace_back(mesh.faces[f], mesh.faces[f] + mesh.GetFaceSize(f));
    return faces;
}

class Subdivision : public testing::Test
{
protected:
    // A refused level marks the test as failed but does not stop it, so the caller still gets an
    // object.
    e3_PTR<e3_SUBD> Over(e3_OBJECT* cage, int level)
    {
        e3_PTR<e3_SUBD> smooth(new e3_SUBD);
        smooth->SetScene(scene);
        smooth->SetSource(0, cage);
        EXPECT_TRUE(smooth->SetParam(e3_PARAM_SUBDLEVEL, level, e3_VALUE_INT));
        return smooth;
    }
    static e3_PTR<TOBJ3D> Mesh(e3_OBJECT* object)
    {
        return e3Take(static_cast<TOBJ3D*>(object->EvaluateMesh(e3_CLONE_SELF, nullptr)));
    }

    // Members are built in this order and destroyed in reverse. The engine therefore runs before
    // the scene is made and until its pointer is released, and the cube can be made in the scene.
    RunningEngine engine;
    TestContext context;
    e3_PTR<TestScene> scene{new TestScene};
    e3_PTR<TOBJ3D> cube = MakeCube(scene);
};

// Triangles around a tip, quads below them, a border, and a point without faces.
TEST_F(Subdivision, GivesThePointsAndFacesOfThePlainWay)
{
    // Points 0 to 39 are the ring below the tip, 40 to 79 the border ring, 80 is the tip and 81
    // has no face. The scattered positions make it unlikely that a wrong neighbour still gives the
    // right sum.
    constexpr uint32_t SIDES = 40;
    std::vector<POINT3D> points;
    FACES faces;
    for (uint32_t i = 0; i < 2 * SIDES + 2; ++i)
        points.emplace_back(std::sin(float(i)), std::cos(i * 1.7f), i * 0.01f);
    for (uint32_t i = 0; i < SIDES; ++i) {
        const uint32_t next = (i + 1) % SIDES;
        faces.push_back({i, next, 2 * SIDES});
        faces.push_back({i, SIDES + i, SIDES + next, next});
    }
    faces.push_back({0, 1, 5}); // a third face at an edge
    const e3_PTR<TOBJ3D> cage = MakeMesh(scene, points, faces);
    constexpr uint32_t NORMALS =
        e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES | e3_CACHE_VERTEXNORMALS;
    std::vector<std::vector<POINT3D>> normals;
    // The result must not depend on the number of workers. Both rounds are held against the plain
    // way, and their normals are kept to be compared with each other after the loop.
    for (const uint32_t cores : {1, 8}) {
        e3SetWorkerCount(cores);
        const e3_PTR<e3_SUBD> smooth = Over(cage, 3);
        const e3_PTR<TOBJ3D> mesh = Mesh(smooth);
        const auto plain = [&](std::vector<POINT3D> from) {
            PLAINPASS pass(from, faces);
            // The constructor has already done the first pass, so two more make the three of level
            // 3.
            for (int level = 1; level < 3; ++level)
                pass = PLAINPASS(pass.points, pass.faces);
            return pass;
        };
        PLAINPASS expected = plain(points);
        EXPECT_EQ(Points(*mesh), expected.points);
        EXPECT_EQ(Faces(*mesh), expected.faces);
        EXPECT_EQ(MeshFaults(mesh), "");
        mesh->UpdateGeometryCache(NORMALS, nullptr, nullptr, nullptr);

        // Points that move keep the mesh, and give what a new one would have.
        std::vector<POINT3D> moved = points;
        for (POINT3D& point : moved)
            point = {point.z, point.x * 2, point.y};
        std::ranges::copy(moved, cage->points);
        cage->Notify(e3_MSG_GEOMETRY, 0);
        EXPECT_EQ(Mesh(smooth).get(), mesh.get());
        EXPECT_EQ(Points(*mesh), plain(moved).points);
        mesh->UpdateGeometryCache(NORMALS, nullptr, nullptr, nullptr);
        normals.emplace_back(mesh->vnormals.get(), mesh->vnormals.get() + mesh->vncount);
        // Both rounds share the cage, so it gets its first points back before the next round puts
        // a new e3_SUBD over it.
        std::ranges::copy(points, cage->points);
    }
    EXPECT_EQ(normals[0], normals[1]);
    e3SetWorkerCount(0);
}

TEST_F(Subdivision, RoundsACube)
{
    const e3_PTR<e3_SUBD> smooth = Over(cube, 1);
    BOX3D box;
    // The order of these calls matters. Nothing has asked for the mesh yet, so the box is the
    // cage's and point 0 reads as zero; after the counts below the same point reads 2/9.
    EXPECT_TRUE(smooth->GetBoundingBox(&box, nullptr, nullptr)); // the cage's
    EXPECT_EQ(box.max, POINT3D(1, 1, 1));
    EXPECT_EQ(smooth->GetPoint(0), POINT3D());
    // The cube's 8 corners, 12 edges and 6 faces give 26 points, and 6 faces with 4 corners give
    // 24 quads. Level 2 adds 48 edges and 24 faces to the 26, which makes 98.
    EXPECT_EQ(smooth->GetNumberOfPoints(nullptr), 26u);
    EXPECT_EQ(smooth->GetNumberOfFaces(nullptr), 24u);
    EXPECT_NEAR(smooth->GetPoint(0).x, 2 / 9.0, 1e-6);
    smooth->SetParam(e3_PARAM_SUBDLEVEL, 2, e3_VALUE_INT);
    EXPECT_EQ(smooth->GetNumberOfPoints(nullptr), 98u);
    const ErrorLog errors;
    // A level outside 1 to 16 must leave the 2 set before in place.
    for (const int level : {0, 17, -1}) {
        smooth->SetParam(e3_PARAM_SUBDLEVEL, level, e3_VALUE_INT);
        EXPECT_EQ(smooth->GetParam(e3_PARAM_SUBDLEVEL, 0, e3_VALUE_INT), 2u);
    }

    // It has no end at the highest level: the passes stop while there is room.
    smooth->SetParam(e3_PARAM_SUBDLEVEL, 16, e3_VALUE_INT);
    // Sixteen passes would give 6 * 4^16 faces, about 25.8 billion, more than 32 bits can count.
    // Nine passes give 1,572,864 and ten give 6,291,456, so a stop after either fits both bounds.
    EXPECT_GT(smooth->GetNumberOfFaces(nullptr), 1'000'000u);
    EXPECT_LT(smooth->GetNumberOfFaces(nullptr), 10'000'000u);
}

TEST_F(Subdivision, DividesTexturesAndMaterials)
{
    const e3_PTR<TOBJ3D> quads = MakeMesh(
        scene, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {2, 0, 0}}, {{0, 1, 2, 3}, {1, 4, 2}});
    const e3_PTR<MATERIAL3D> material(new MATERIAL3D(scene));
    quads->CreateFaceMaterials();
    quads->facematerials[1] = material;
    quads->CreateTPoints(4, false);
    quads->texpoints[1] = {1, 0};
    quads->texpoints[2] = {1, 1};
    quads->texpoints[3] = {0, 1};
    quads->CreateTFaces(true, false);
    for (uint32_t c = 0; c < 4; ++c)
        quads->texfaces[0][c] = c;
    // There are only four texture points, so the triangle has an index out of range. It must come
    // out without texture faces, while the quad beside it keeps its own.
    quads->texfaces[1][0] = 99; // not there
    const e3_PTR<TOBJ3D> target(new TOBJ3D(scene));
    sdDOBJ pass(quads);
    ASSERT_TRUE(pass.PrepareData() && pass.MakeMesh(target));
    // The quad gives faces 0 to 3 and the triangle 4 to 6, so the material begins at face 4.
    EXPECT_EQ(target->facecount, 7u);
    EXPECT_EQ(target->facematerials[3], nullptr);
    EXPECT_EQ(target->facematerials[4], material.get());
    EXPECT_EQ(target->texcount, 4u + 2 + 2 * 7);
    std::vector<POINT2D> corners;
    for (uint32_t c = 0; c < 4; ++c)
        corners.push_back(target->texpoints[target->texfaces[1][c]]);
    // New face 1 belongs to corner 1 of the quad: the corner, the middle of side 1-2, the centre,
    // and the middle of side 0-1.
    EXPECT_THAT(corners, ElementsAre(POINT2D(1, 0), POINT2D(1, 0.5f), POINT2D(0.5f, 0.5f),
                                     POINT2D(0.5f, 0)));
    EXPECT_EQ(target->texfaces[4], nullptr);
}

TEST_F(Subdivision, LeavesOutFacesThatItCannotDivide)
{
    // Only the last face gets divided. The others have five corners, two corners, and a point 77
    // that does not exist. The x values start at 1, so that a stray point at the origin would pull
    // the box's minimum to 0.
    const e3_PTR<TOBJ3D> mesh =
        MakeMesh(scene, {{1, 0, 0}, {2, 0, 0}, {2, 1, 0}, {1, 1, 0}, {1, 2, 0}},
                 {{0, 1, 2, 4, 3}, {0, 1}, {0, 1, 77}, {0, 1, 2, 3}});
    const e3_PTR<TOBJ3D> target(new TOBJ3D(scene));
    sdDOBJ pass(mesh);
    ASSERT_TRUE(pass.PrepareData() && pass.MakeMesh(target));
    EXPECT_EQ(target->facecount, 4u);
    EXPECT_EQ(target->points[4], POINT3D(1, 2, 0));
    // The 5 points and the quad's 4 edge points come first, so the centres start at index 9. Face
    // 0 still has its centre there although it gives no new faces.
    EXPECT_EQ(target->points[5 + 4], POINT3D(7, 4, 0) / 5) << "the middle of the five corners";
    target->CalcBoundingBox();
    EXPECT_EQ(target->bbox.min, POINT3D(1, 0, 0)); // their points lie among the others
    EXPECT_EQ(target->bbox.max, POINT3D(2, 2, 0));
}

// A morph under a skin under a subdivision.
TEST_F(Subdivision, FollowsASkin)
{
    e3_NODE* const bone = scene->CreateChild(0, nullptr, "e3_bone");
    const MATRIX3D rest;
    bone->SetRestMatrix(&rest);
    const e3_PTR<e3_SKIN> skin(new e3_SKIN);
    skin->SetScene(scene);
    skin->SetSource(0, cube);
    // Full weight on one bone moves the skin as a rigid whole. Smoothing keeps the cube's middle,
    // so the expected centre is 0.5 plus the bone's shift.
    for (uint32_t vertex = 0; vertex < 8; ++vertex)
        skin->AddVertexWeight(vertex, bone, 1);
    skin->Fix();
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(Over(skin, 2).get());
    const auto center = [&] {
        BOX3D box;
        EXPECT_TRUE(node->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_ALL));
        return (box.min + box.max) / 2;
    };
    const e3_PTR<TOBJ3D> mesh = Mesh(node->object);
    MATRIX3D matrix;
    for (int frame = 1; frame < 4; ++frame) {
        matrix.SetTranslate(POINT3D(float(frame), 0, 0));
        bone->SetMatrix(&matrix, false);
        EXPECT_NEAR(center().x, frame + 0.5, 1e-5);
    }
    for (uint32_t i = 0; i < 8; ++i)
        cube->points[i].z += 5;
    cube->Update(e3_CHANGE_POINTS);
    cube->Notify(e3_MSG_GEOMETRY, 0);
    EXPECT_NEAR(center().z, 5.5, 1e-5);
    EXPECT_EQ(Mesh(node->object).get(), mesh.get());

    // New materials are announced with the same message as moved points, so moving the points of
    // the kept mesh is not enough here.
    MATERIAL3D* const material = scene->CreateMaterial(0);
    cube->CreateFaceMaterials();
    std::fill_n(cube->facematerials, 6, material);
    cube->Notify(e3_MSG_GEOMETRY, 0);
    EXPECT_TRUE(Mesh(node->object)->IsMaterialUsed(material, 0));
}

TEST_F(Subdivision, ShowsTheCageOfASelectedNode)
{
    const e3_PTR<TestDriver> driver(new TestDriver);
    TestViewport viewport;
    viewport.driver = driver.get();
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    const e3_PTR<e3_SUBD> smooth = Over(cube, 1);
    node->SetObject(smooth);
    const uint32_t color = node->wireColor;
    const auto pointsDrawn = [&](uint32_t nodeFlags, RENDER_PASS pass, uint16_t options) {
        node->flags = nodeFlags;
        scene->render->drawOptions = options;
        driver->calls.clear();
        RENDER_SPEC spec;
        spec.mode = RENDER_MODE_BOUNDING_BOX;
        spec.pass = pass;
        smooth->Render(&viewport, node, nullptr, spec, nullptr);
        return std::ranges::count(driver->calls, "DrawMeshPoints");
    };
    constexpr uint16_t CAGES = RENDER_DRAW_CONTROLMESH;
    // The cage's points are drawn only for a selected node, in the main pass, with the option set.
    // Each of the next three lines takes one of these away.
    EXPECT_EQ(pointsDrawn(e3_FLAG_SELECTED, RENDER_PASS_MAIN, CAGES), 1);
    EXPECT_EQ(pointsDrawn(0, RENDER_PASS_MAIN, CAGES), 0);
    EXPECT_EQ(pointsDrawn(e3_FLAG_SELECTED, RENDER_PASS_SORTED, CAGES), 0);
    EXPECT_EQ(pointsDrawn(e3_FLAG_SELECTED, RENDER_PASS_MAIN, 0), 0);
    EXPECT_EQ(node->wireColor, color);
}

TEST_F(Subdivision, SeparatesItsCage)
{
    const e3_PTR<TOBJ3D> parts =
        MakeMesh(scene, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {5, 0, 0}, {6, 0, 0}, {5, 1, 0}},
                 {{0, 1, 2}, {3, 4, 5}});
    // The pointer to the subdivision is a temporary that goes at the end of this statement, so the
    // parts are examined without it.
    const e3_PTR<e3_COLLECTION> made(Over(parts, 3)->Separate(1));
    ASSERT_TRUE(made);
    EXPECT_EQ(made->count, 2);
    for (e3_SUBD* part : e3Each<e3_SUBD>(made)) {
        const e3_PTR<e3_SUBD> held(part);
        EXPECT_EQ(part->GetParam(e3_PARAM_SUBDLEVEL, 0, e3_VALUE_INT), 3u);
        EXPECT_EQ(part->GetSource(0)->GetNumberOfPoints(nullptr), 3u);
    }
}

TEST_F(Subdivision, ComesBackFromAFile)
{
    for (const int level : {2, 3}) {
        const e3_PTR<e3_NODE> node(e3_NODE::Create(scene));
        node->SetObject(Over(cube, level).get());
        const std::vector<uint8_t> file = SaveTree(node);
        const e3_PTR<e3_REFSOURCE> loaded = LoadTree(file, scene, &context);
        auto* const smooth =
            dynamic_cast<e3_SUBD*>(dynamic_cast<e3_NODE*>(loaded.get())->object.get());
        ASSERT_TRUE(smooth);
        EXPECT_EQ(smooth->GetParam(e3_PARAM_SUBDLEVEL, 0, e3_VALUE_INT), e3_WORD(level));
        // Each level multiplies the faces by four: 6 * 16 = 96 and 6 * 64 = 384. The count shows
        // that the cage came back along with the level.
        EXPECT_EQ(smooth->GetNumberOfFaces(nullptr), level == 2 ? 96u : 384u);
    }
}

} // namespace
