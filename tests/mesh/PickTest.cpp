/*
 * Shoots rays at meshes and checks what HitTest reports: whether something was hit, its kind and
 * index, its depth, point and normal. The fixture owns a scene, a viewport and a node whose render
 * mode decides what can be hit. Tests either give a ray directly or set up a lens with Look and
 * take the ray through a point's place on the screen with Point. Pick then brings the mesh's
 * caches up to date, carries the ray into the space of the mesh and makes the call. The harder
 * cases are compared with a plain scan that must agree to the last bit.
 */
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "TestScene.h"
#include "TestView.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace
{

class MeshPick : public testing::Test
{
protected:
    MeshPick() { node = scene->CreateChild(0, nullptr, nullptr); }

    // Goes on with what other meshes gave.
    bool Pick(TOBJ3D& mesh, e3_HITTEST& pick, const MATRIX3D& world)
    {
        // The triangles and bounds have to be up to date before the test. Edges are not asked for
        // here: tests that need them do so before they pick.
        mesh.UpdateGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_BOUNDS, nullptr, nullptr, nullptr);
        MATRIX3D back;
        back.Invert(world);
        pick.viewport = &viewport;
        pick.testNode = node;
        // The ray is carried into the mesh by the inverse of its matrix. A matrix that scales
        // changes the length of the direction, hence the new normalizing. The hit found so far
        // stays in the pick, so a later mesh has to be nearer.
        pick.localRay = {back.PointTransform(pick.ray.origin), {}};
        back.v_Transform(pick.ray.direction, pick.localRay.direction);
        pick.localRay.direction.Normalize();
        return mesh.HitTest(&pick, &world);
    }

    // A real lens, with the y axis up.
    void Look(const e3_PTR<CAMERATRANSFORM>& lens, const POINT3D& from, const POINT3D& at)
    {
        const e3_PTR<e3_NODE> eye = e3Share(scene->CreateChild(0, nullptr, nullptr));
        const e3_PTR<CAMERA3D> camera(new CAMERA3D(scene.get()));
        eye->SetObject(camera);
        // The camera takes a point above the eye here, not a direction.
        const POINT3D up = from + POINT3D(0, 1, 0);
        camera->SetOrg(&from);
        camera->SetTarget(&at);
        camera->SetUp(&up);
        lens->width = lens->height = 400;
        // Comes after the camera and the size are set, as the lens is computed from both.
        lens->Compute(eye, nullptr);
        viewport.lens = lens;
    }

    // Makes a pick for the place on the screen where the given point is seen. The position has to
    // be in the pick before the lens prepares the test. Needs a lens from Look.
    e3_HITTEST Point(POINT3D place)
    {
        viewport.lens->WorldToView(place);
        e3_HITTEST pick;
        pick.x = place.x;
        pick.y = place.y;
        viewport.lens->GetRAY({pick.x, pick.y}, pick.ray);
        viewport.lens->InitHitTest(&pick);
        return pick;
    }

    // Comes first, so that it is there before the scene is made and outlives it.
    RunningEngine engine;
    e3_PTR<TestScene> scene{new TestScene};
    TestViewport viewport;
    e3_NODE* node = nullptr;
};

// Long, thin, tiny and doubled triangles, as many models have them.
TEST_F(MeshPick, SearchFindsWhatAScanFinds)
{
    // Whole and parts hold the same triangles. The parts, tried one after the other with one pick,
    // give the answer that the search in the whole mesh has to match.
    constexpr uint32_t PART = 16; // so few are scanned
    std::mt19937 random(3);
    const auto number = [&](float from, float to) {
        return from + (to - from) * float(random() / 4294967296.0);
    };
    std::vector<POINT3D> points;
    FACES faces;
    for (uint32_t i = 0; i < 600; ++i) {
        const POINT3D at(number(-3, 3), number(-3, 3), number(-3, 3));
        // Most triangles are of size 1. Those with i = 5, 15, 25 are tiny and those with i = 0,
        // 10, 20 are large.
        const float size = i % 5 ? 1.f : i % 10 ? 0.001f : 6.f;
        for (int k = 0; k < 3; ++k) {
            // The same corner of the triangle before: for i = 7 the corners copy points 18, 19 and
            // 20, which doubles triangle 6. For i = 0 the three corners fall together into a
            // triangle without area.
            const POINT3D before = i ? points[points.size() - 3] : at;
            const POINT3D away(number(-size, size), number(-size, size),
                               i % 3 ? number(-size, size) : 0);
            points.push_back(i % 7 ? at + away : before);
        }
        faces.push_back({3 * i, 3 * i + 1, 3 * i + 2});
    }
    const e3_PTR<TOBJ3D> whole = MakeMesh(scene.get(), points, faces);
    std::vector<e3_PTR<TOBJ3D>> parts;
    for (size_t first = 0; first < faces.size(); first += PART)
        parts.push_back(MakeMesh(
            scene.get(), points,
            {faces.begin() + first, faces.begin() + std::min(first + PART, faces.size())}));
    int hits = 0, passed = 0;
    for (int i = 0; i < 400; ++i) {
        MATRIX3D world;
        world.SetRotate(POINT3D(number(0, 6), number(0, 6), 0));
        // Odd rays meet a mirrored mesh, even ones get a tolerance below.
        world.Scale(POINT3D(i % 2 ? -2 : 2, 2, 2)); // mirrored, too
        e3_HITTEST pick;
        pick.showHidden = i % 3;
        pick.ray.origin = _point3d(number(-20, 20), number(-20, 20), 20);
        pick.ray.direction =
            (_point3d(number(-9, 9), number(-9, 9), 0) - pick.ray.origin).Normalize();
        if (i % 2 == 0) {
            pick.flags = e3_HIT_TOLERANCE;
            pick.tolerance = 1;
        }
        // Copied before the first pick, so that the scan starts without a hit.
        e3_HITTEST scanned = pick;
        const bool isHit = Pick(*whole, pick, world);
        bool isExpected = false;
        int index = -1;
        for (size_t part = 0; part < parts.size(); ++part)
            if (Pick(*parts[part], scanned, world)) {
                isExpected = true;
                // A part counts its faces from 0: index 3 in part 2 is face 35 of the whole mesh.
                // The index is kept from the last part that was nearer.
                index = int(part * PART) + scanned.hit.index;
            }
        ASSERT_EQ(isHit, isExpected) << "ray " << i;
        if (!isHit)
            continue;
        // Doubled triangles are equally deep, so this also demands that the search chooses the
        // same one of them as the scan.
        ASSERT_EQ(pick.hit.index, index) << "ray " << i;
        ASSERT_EQ(pick.hit.depth, scanned.hit.depth);
        ASSERT_EQ(pick.hit.point, scanned.hit.point);
        ASSERT_EQ(pick.missDistance, scanned.missDistance);
        ++hits;
        // Counts the hits that exist only because of the tolerance, to be sure that such rays
        // occur at all.
        passed += i % 2 == 0 && pick.missDistance > 0;
    }
    // A mesh that changes is searched anew.
    e3_HITTEST down;
    down.showHidden = true;
    // Starts 20 above the middle of triangle 1 and looks straight down. Hidden sides count, as the
    // triangle may face either way.
    down.ray = {_point3d(whole->GetTriMiddle(1, whole->points)) + _point3d(0, 0, 20), {0, 0, -1}};
    // A second pick without a hit: the first will hold one, and could refuse a farther triangle
    // for that reason alone.
    e3_HITTEST again = down;
    EXPECT_TRUE(Pick(*whole, down, MATRIX3D()));
    for (uint32_t i = 0; i < whole->pointcount; ++i)
        whole->points[i].z += 100;
    // The points were written directly, so the mesh has to be told before the next pick. They are
    // now above the start of the ray, and only an outdated search could still find something.
    whole->Update(e3_CHANGE_POINTS);
    EXPECT_FALSE(Pick(*whole, again, MATRIX3D()));

    // Without enough hits the comparison above would prove little.
    EXPECT_GT(hits, 100);
    EXPECT_GT(passed, 5) << "some rays pass a triangle within the tolerance";
}

TEST_F(MeshPick, TellsWhatWasHit)
{
    const e3_PTR<TOBJ3D> cube = MakeCube(scene.get());
    e3_HITTEST pick;
    pick.ray = {{0.25, 0.5, 5}, {0, 0, -1}};
    ASSERT_TRUE(Pick(*cube, pick, MATRIX3D()));
    EXPECT_EQ(pick.hit.kind, e3_HITKIND_MESHTRIANGLE);
    EXPECT_EQ(pick.hit.point, POINT3D(0.25f, 0.5f, 1));
    EXPECT_EQ(pick.hit.normal, POINT3D(0, 0, 1));
    // The ray starts at z = 5 and meets the top at z = 1.
    EXPECT_EQ(pick.hit.depth, 4);

    MATRIX3D further;
    further.Offset(POINT3D(0, 0, -1));
    // The cube is one unit lower and its top 5 away, but the pick still holds the hit at depth 4.
    EXPECT_FALSE(Pick(*cube, pick, further)) << "something nearer was hit before";
    pick = {};
    pick.ray = {{0.25, 0.5, 0.5}, {0, 0, 1}};
    // The ray meets the top from behind, which counts only when hidden sides are shown.
    EXPECT_FALSE(Pick(*cube, pick, MATRIX3D())) << "from inside a face is turned away";
    pick.showHidden = true;
    EXPECT_TRUE(Pick(*cube, pick, MATRIX3D()));

    MATRIX3D mirror;
    // Mirroring turns the order of the corners round. The test has to make up for it, or the top
    // would seem to face away.
    mirror.Scale(POINT3D(-1, 1, 1));
    pick = {};
    pick.ray = {{-0.25, 0.5, 5}, {0, 0, -1}};
    ASSERT_TRUE(Pick(*cube, pick, mirror));
    EXPECT_EQ(pick.hit.point, POINT3D(-0.25f, 0.5f, 1)) << "its outside stays outside";
    EXPECT_EQ(pick.hit.normal, POINT3D(0, 0, 1));
}

TEST_F(MeshPick, HitsWhatTheRenderModeShows)
{
    const e3_PTR<TOBJ3D> mesh = MakeMesh(
        scene.get(), {{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}, {3, 0, 0}, {3, 2, 0}, {4, 3, 0}},
        {{0, 1, 2, 3}});
    mesh->CreateLines(3, 2, false);
    mesh->lines[0] = nullptr; // files can hold such lines
    mesh->lines[2][1] = 0xFFFFFFFF;
    mesh->lines[1][0] = 4;
    mesh->lines[1][1] = 5;

    const POINT3D from(2, 1, 9);
    Look(e3Take(new PLENS), from, {2, 1, 0});

    constexpr int NOTHING = -1;
    const POINT3D onFace(1.2f, 0.5f, 0), onLine(3, 1, 0), onCorner(2, 2, 0), onSide(2, 1, 0),
        onBound(4, 1, 0);
    const struct {
        RENDER_MODE mode;
        POINT3D point;
        int kind, index;
    } cases[] = {
        {RENDER_MODE_SOLID, onFace, e3_HITKIND_MESHTRIANGLE, 0},
        {RENDER_MODE_SOLID, onLine, e3_HITKIND_MESHLINE, 1},
        {RENDER_MODE_SOLID, onBound, NOTHING, 0},
        {RENDER_MODE_WIREFRAME, onFace, NOTHING, 0},
        {RENDER_MODE_WIREFRAME, onSide, e3_HITKIND_MESHTRIANGLE, 0},
        {RENDER_MODE_VERTICES, onSide, NOTHING, 0},
        {RENDER_MODE_VERTICES, onCorner, e3_HITKIND_MESHPOINT, 2},
        {RENDER_MODE_VERTICES, onLine, e3_HITKIND_MESHLINE, 1},
        {RENDER_MODE_BOUNDING_BOX, onLine, NOTHING, 0},
        {RENDER_MODE_BOUNDING_BOX, onBound, e3_HITKIND_OBJECT, 0},
        {RENDER_MODE_TRANSPARENT_BOUNDING_BOX, onLine, e3_HITKIND_OBJECT, 0},
    };
    // Wireframe picks need the edges, which Pick does not ask for.
    mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_EDGES, nullptr, nullptr, nullptr);
    for (const auto& test : cases) {
        // Names the row of the table if a check fails.
        SCOPED_TRACE(testing::Message() << &test - cases);
        node->renderMode = test.mode;
        e3_HITTEST pick = Point(test.point);
        ASSERT_EQ(Pick(*mesh, pick, MATRIX3D()), test.kind != NOTHING);
        if (test.kind == NOTHING)
            continue;
        EXPECT_EQ(pick.hit.kind, test.kind);
        EXPECT_EQ(pick.hit.index, test.index);
        EXPECT_NEAR(pick.hit.depth, (test.point - from).Length(), 0.05);
    }
}

TEST_F(MeshPick, AsksTheLensAboutAllThatIsNear)
{
    constexpr uint32_t POINTS = 900;
    std::mt19937 random(5);
    const auto number = [&](float size) { return size * float(random() / 4294967296.0); };
    std::vector<POINT3D> points;
    FACES faces;
    // A heap has 30 points, each a tiny step from the one before. As 30 can be divided by 3, no
    // triangle reaches from one heap to the next.
    for (uint32_t i = 0; i < POINTS; ++i) {
        // In heaps that are smaller than a pixel.
        const POINT3D near = i % 30 ? points.back() : POINT3D(number(9), number(9), number(9));
        points.push_back(near + POINT3D(number(0.001f), number(0.001f), number(0.001f)));
        if (i % 3 == 2)
            faces.push_back({i - 2, i - 1, i});
    }
    points.insert(points.end(), {{-99, -99, -99}, {99, 99, 99}}); // all rays meet the bounds
    const e3_PTR<TOBJ3D> mesh = MakeMesh(scene.get(), points, faces);
    mesh->CreateLines(POINTS / 3, 3, false);
    for (uint32_t i = 0; i < POINTS; ++i)
        mesh->lines[i / 3][i % 3] = POINTS - 1 - i;
    MATRIX3D world;
    world.SetRotate(POINT3D(1, 2, 0));
    // Mirrored and stretched unevenly, so distances in the mesh are not those in the world.
    world.Scale(POINT3D(1, -2, 0.5f));

    int hits = 0;
    for (const e3_PTR<CAMERATRANSFORM>& lens :
         {e3_PTR<CAMERATRANSFORM>(new PLENS), e3_PTR<CAMERATRANSFORM>(new OLENS)})
        for (const RENDER_MODE mode : {RENDER_MODE_VERTICES, RENDER_MODE_WIREFRAME}) {
            node->renderMode = mode;
            Look(lens, {3, 4, 40}, {2, 3, 0});
            mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_EDGES, nullptr, nullptr,
                                      nullptr);
            for (uint32_t i = 0; i < POINTS; i += 3) {
                const float off = i % 2 ? 0.02f : 0.3f; // right there, or some pixels beside
                const POINT3D aside(number(off), number(off), 0);
                // The scan gets its own copy of the fresh pick, and its own viewport, as it does
                // not go through Pick.
                e3_HITTEST pick = Point(world.PointTransform(points[i]) + aside), scan = pick;
                scan.viewport = &viewport;
                // The lens keeps the best hit in the scan and tells whether this line has become
                // it. Only then are kind and index taken over.
                const auto hitLine = [&](uint32_t a, uint32_t b, int kind, uint32_t index) {
                    if (lens->HitLine(&world, &points[a], &points[b], &scan)) {
                        scan.hit.kind = uint16_t(kind);
                        scan.hit.index = int(index);
                    }
                };
                // The scan goes through points or edges first and through lines last, each by
                // rising index. Where two are equally good, the mesh must decide as this order
                // does.
                for (uint32_t k = 0; mode == RENDER_MODE_VERTICES && k < POINTS; ++k)
                    if (lens->HitPoint(&world, &points[k], &scan)) {
                        scan.hit.kind = e3_HITKIND_MESHPOINT;
                        scan.hit.index = int(k);
                    }
                for (uint32_t k = 0; mode == RENDER_MODE_WIREFRAME && k < mesh->edgecount; ++k) {
                    const REdge& edge = mesh->edges[k];
                    hitLine(mesh->GetTriPoint(edge.tri1, edge.corner1),
                            mesh->GetTriPoint(edge.tri1, edge.corner2), e3_HITKIND_MESHTRIANGLE,
                            edge.tri1);
                }
                for (uint32_t k = 0; k < POINTS; ++k)
                    if (k % 3)
                        hitLine(mesh->lines[k / 3][k % 3 - 1], mesh->lines[k / 3][k % 3],
                                e3_HITKIND_MESHLINE, k / 3);
                ASSERT_EQ(Pick(*mesh, pick, world), scan.hit.index >= 0) << i;
                ASSERT_EQ(pick.hit.kind, scan.hit.kind) << i;
                ASSERT_EQ(pick.hit.index, scan.hit.index) << i;
                ASSERT_EQ(pick.hit.depth, scan.hit.depth) << i;
                hits += pick.hit.index >= 0;
            }
        }
    EXPECT_GT(hits, 100);
}

// Somebody who points at the middle of a face points at the line between its triangles, and not at
// the floor behind it.
TEST_F(MeshPick, HitsEdgesExactlyWhenItIsTolerant)
{
    const e3_PTR<TOBJ3D> mesh =
        MakeMesh(scene.get(),
                 {{0, 0, 1}, {1, 0, 1}, {1, 1, 1}, {0, 1, 1}, {-5, -5, 0}, {5, -5, 0}, {0, 9, 0}},
                 {{0, 1, 2, 3}, {4, 5, 6}});
    // At 0.5 the ray goes through the middle of the upper face, where its two triangles meet, and
    // at 1.0 through its outer side. Both times the hit must be at z = 1 and not on the floor at z
    // = 0.
    for (const double x : {0.5, 1.0}) {
        e3_HITTEST pick;
        pick.flags = e3_HIT_TOLERANCE;
        pick.tolerance = 0.01f;
        pick.ray = {{x, 0.5, 5}, {0, 0, -1}};
        ASSERT_TRUE(Pick(*mesh, pick, MATRIX3D()));
        EXPECT_EQ(pick.hit.point, POINT3D(float(x), 0.5f, 1));

        MATRIX3D nowhere;
        nowhere.m[3][2] = NAN;
        // The old hit is cleared, so that only the matrix can be the reason for finding nothing.
        pick.hit = {};
        pick.missDistance = 1e22f;
        EXPECT_FALSE(mesh->HitTest(&pick, &nowhere));
    }
}

// The upper and the lower edge of a wall are equally near to a ray along it.
TEST_F(MeshPick, PassesTheEdgeThatIsSeen)
{
    for (int i = 0; i < 100; ++i) {
        // The tolerance, the start of the ray and the permitted error shrink with the part.
        const float size = i % 2 ? 1 : 1e-3f; // a tiny part, seen from near by
        MATRIX3D world, back;
        world.SetRotate(POINT3D(0.7f, 0.4f, i * 0.1f));
        back.Invert(world);
        const e3_PTR<TOBJ3D> house = MakeCube(scene.get());
        for (uint32_t k = 0; k < house->pointcount; ++k) {
            // Heights at x = 1 stay and those at x = 0 rise by 0.6, so the roof falls towards the
            // wall that the ray passes.
            house->points[k].z -= 0.6f * (house->points[k].x - 1); // its roof is slanted
            // Turned back here and turned forward again by the world matrix, so the house stands
            // upright in the world while its own coordinates are askew.
            house->points[k] = back.PointTransform(house->points[k] * size);
        }
        e3_HITTEST pick;
        pick.flags = e3_HIT_TOLERANCE;
        pick.tolerance = 0.2f * size;
        pick.showHidden = true;
        // Passes the wall at x = 1 at a distance of 0.11, within the tolerance of 0.2. Its upper
        // and lower edges are equally far from the ray, and the upper one, seen first, has to win.
        pick.ray = {_point3d(1.11, 0.3, 5) * size, {0, 0, -1}};
        ASSERT_TRUE(Pick(*house, pick, world));
        EXPECT_LT((pick.hit.point - POINT3D(1, 0.3f, 1) * size).Length(), 1e-4f * size) << i;
    }
}

TEST_F(MeshPick, FindsNoGapBetweenTriangles)
{
    const e3_PTR<TOBJ3D> cube = MakeCube(scene.get());
    std::mt19937 random(5);
    const auto number = [&] { return random() / 4294967296.0; };
    int missed = 0;
    for (int i = 0; i < 1000; ++i) {
        // The targets lie on the two diagonals of the top, one of which divides it into triangles.
        // No tolerance is set that could hide a gap.
        const double x = number(), y = i % 2 ? x : 1 - x; // one of the two is an edge
        e3_HITTEST pick;
        pick.ray.origin = {5 * number(), 5 * number(), 2 + number()};
        pick.ray.direction = (_point3d(x, y, 1) - pick.ray.origin).Normalize();
        // A hit at another height counts as missed, too: the ray would have slipped through the
        // top and met another side.
        missed += !Pick(*cube, pick, MATRIX3D()) || std::abs(pick.hit.point.z - 1) > 1e-5;
    }
    EXPECT_EQ(missed, 0);
}

// Floors above each other, of which the section takes the upper half.
TEST_F(MeshPick, GoesThroughWhatIsCutAway)
{
    ASSERT_TRUE(scene->CreateClipPlane(0));
    for (const uint32_t floors : {4, 40}) // few triangles are scanned, many are searched
        for (const uint32_t flags : {0u, uint32_t(e3_HIT_TOLERANCE)}) {
            std::vector<POINT3D> points;
            FACES faces;
            for (uint32_t i = 0; i < floors; ++i) {
                for (const auto& [x, y] : {std::pair(0, 0), {1, 0}, {1, 1}, {0, 1}})
                    points.emplace_back(x, y, i);
                faces.push_back({4 * i, 4 * i + 1, 4 * i + 2, 4 * i + 3});
            }
            MATRIX3D place;
            // Halfway between two floors: with 4 of them the cut is at 1.5. The ray from above has
            // to pass floors 3 and 2 and stop at floor 1.
            place.Offset(POINT3D(0, 0, floors / 2 - 0.5f));
            scene->clipPlaneNode->SetMatrix(&place, false);
            e3_HITTEST pick;
            pick.flags = flags;
            pick.tolerance = 0.1f;
            pick.ray = {{0.3, 0.6, 50}, {0, 0, -1}};
            ASSERT_TRUE(Pick(*MakeMesh(scene.get(), points, faces), pick, MATRIX3D()));
            EXPECT_EQ(pick.hit.point.z, floors / 2 - 1);
        }
}

// The box around a line along an axis has no width: no ray meets it.
TEST_F(MeshPick, HitsPointsAndLinesBesideTheirBoxUnlessTheyAreCutAway)
{
    const e3_PTR<TOBJ3D> line(new CheckedMesh(scene.get()));
    line->CreatePoints(3, false);
    line->CreateLines(1, 3, false);
    for (uint32_t i = 0; i < 3; ++i) {
        line->points[i] = POINT3D(float(i) - 1, 0.37f, 0);
        line->lines[0][i] = i;
    }
    Look(e3Take(new PLENS), {0, 0, 9}, {});
    ASSERT_TRUE(scene->CreateClipPlane(0));
    for (const float height : {1.f, -1.f}) // it takes what is above
        for (const RENDER_MODE mode :
             {RENDER_MODE_SOLID, RENDER_MODE_VERTICES, RENDER_MODE_BOUNDING_BOX}) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << ", cut at " << height);
            MATRIX3D place;
            // The line lies at z = 0. A cut at 1 leaves it alone and a cut at -1 takes it away,
            // after which the pick must still be without a hit.
            place.Offset(POINT3D(0, 0, height));
            scene->clipPlaneNode->SetMatrix(&place, false);
            node->renderMode = mode;
            // Almost on the middle point of the line, so that it can be hit as a line, as a point
            // and by its bounds.
            const POINT3D middle(0.003f, 0.37f, 0);
            e3_HITTEST pick = Point(middle);
            ASSERT_EQ(Pick(*line, pick, MATRIX3D()), height > 0);
            if (height > 0)
                EXPECT_LT((pick.hit.point - middle).Length(), 0.05f);
            else
                EXPECT_EQ(pick.hit.depth, e3_NOHIT);
        }
}

} // namespace
