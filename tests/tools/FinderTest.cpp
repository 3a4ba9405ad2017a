#include "MakeParts.h"
#include "RunningEngine.h"
#include "TestScene.h"
#include "TestSnapObserver.h"
#include "TestView.h"
#include "Tools/V4CSnapFinders.h"

#include <gtest/gtest.h>

namespace
{

// Sees the node of a pick as its ray does.
class Viewer : public TestSnapObserver
{
public:
    bool IsHidden(const POINT3D& place) const override
    {
        e3_HITTEST exact;
        exact.viewport = pick.viewport;
        exact.testNode = pick.testNode;
        exact.ray = {_point3d(place) - pick.ray.direction * 50, pick.ray.direction};
        return Hit(exact) && exact.hit.depth < 50 * (1 - 1e-4);
    }
    static bool Hit(e3_HITTEST& pick)
    {
        MATRIX3D world, back;
        pick.testNode->GetWorldMatrix(&world, 0);
        back.Invert(world);
        pick.localRay = {back.PointTransform(pick.ray.origin), {}};
        back.v_Transform(pick.ray.direction, pick.localRay.direction);
        pick.localRay.direction.Normalize();
        return pick.testNode->object->HitTest(&pick, &world);
    }

    e3_HITTEST pick;
};

class Finders : public testing::Test
{
protected:
    Finders()
    {
        node = scene->CreateChild(0, nullptr, nullptr);
        scene->activeViewport = &viewport;
    }
    ~Finders() override { scene->activeViewport = nullptr; }

    void Show(const e3_PTR<TOBJ3D>& mesh, const MATRIX3D& world = {})
    {
        node->SetObject(mesh);
        node->SetMatrix(&world, false);
        mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_BOUNDS, nullptr, nullptr, nullptr);
    }

    // What the cursor catches where somebody looks along a direction. Everything is in the world.
    std::unique_ptr<V4CSnap> Snap(const POINT3D& at, POINT3D direction, float aperture = 0.1f)
    {
        e3_HITTEST& pick = observer.pick = {};
        pick.viewport = &viewport;
        pick.testNode = node;
        pick.flags = e3_HIT_TOLERANCE;
        pick.tolerance = aperture;
        pick.ray = {_point3d(at) - _point3d(direction.Normalize()) * 50, direction};
        if (!Viewer::Hit(pick))
            return nullptr;
        return V4CSnap::InferenceTest(&pick.ray, aperture, &pick.hit, node, &observer, onlyPoints);
    }

    static std::string Describe(const V4CSnap* snap)
    {
        if (!snap)
            return "nothing";
        if (!snap->mGeometry)
            return "point";
        if (snap->mGeometry->mKind == V4CSnapGeometry::kCircularArc)
            return "circle";
        return snap->mType == V4CSnap::kEdge ? "edge" : "end";
    }

    RunningEngine engine;
    e3_PTR<TestScene> scene{new TestScene};
    TestViewport viewport;
    e3_NODE* node = nullptr;
    Viewer observer;
    bool onlyPoints = false;
};

// From above and from aside, near each edge of its rim, a hole is a circle.
TEST_F(Finders, CatchRimsAtEachOfTheirEdges)
{
    for (const int segments : {8, 12, 24, 200})
        for (const POINT3D& offset : {POINT3D(), POINT3D(3, 7, 2), POINT3D(100, 200, 300)}) {
            Show(MakePlate(scene, 1, segments, offset));
            const POINT3D center = offset + POINT3D(0, 0, 1);
            for (int i = 0; i < segments; ++i)
                for (const float beside : {0.99f, 1.02f}) {
                    const POINT3D a = OnCircle(1, double(i) / segments, 0);
                    const POINT3D b = OnCircle(1, (i + 1.0) / segments, 0);
                    const POINT3D at = center + (a * 0.6f + b * 0.4f) * beside;
                    const auto snap = Snap(at, POINT3D(0.1f, 0.2f, -1), 0.05f);
                    ASSERT_EQ(Describe(snap.get()), "circle") << segments << ' ' << i;
                    EXPECT_NEAR(snap->mGeometry->mRadius, 1, offset.x > 10 ? 1e-4 : 1e-5);
                    const POINT3D off = snap->GetSnapPoint() - center;
                    EXPECT_LT(std::hypot(off.x, off.y), offset.x > 10 ? 1e-4 : 1e-5);
                    EXPECT_TRUE(std::abs(off.z) < 1e-4 || beside < 1) << "the lower rim is seen";
                }
        }
}

// Triangles of files often fan out from a point of the rim.
TEST_F(Finders, CatchTheRimOfAFan)
{
    constexpr int SEGMENTS = 400;
    std::vector<POINT3D> points;
    std::vector<std::vector<uint32_t>> triangles;
    for (uint32_t i = 0; i < SEGMENTS; ++i) {
        points.push_back(OnCircle(2, double(i) / SEGMENTS, 0));
        if (i > 1)
            triangles.push_back({0, i - 1, i});
    }
    Show(MakeMesh(scene, points, triangles));
    for (int i = 0; i < SEGMENTS; i += 7) {
        const auto snap = Snap(OnCircle(1.99, (i + 0.5) / SEGMENTS, 0), {0, 0, -1}, 0.02f);
        ASSERT_EQ(Describe(snap.get()), "circle") << i;
        EXPECT_EQ(snap->mGeometry->mPolyline.size(), SEGMENTS + 1u) << i;
        EXPECT_NEAR(snap->mGeometry->mRadius, 2, 1e-4);
    }
}

TEST(CircleFit, TakesClosedRimsAndArcs)
{
    const struct {
        const char* name;
        int segments, points; // of a whole turn; those that are given
        bool isCircle;
    } cases[] = {{"a rim", 24, 25, true},
                 {"points all around that don't close", 24, 24, false},
                 {"an arc", 24, 8, true},
                 {"a nut", 6, 7, false}};
    for (const auto& [name, segments, points, isCircle] : cases) {
        SCOPED_TRACE(name);
        V4CSnapCirArc arc;
        for (int i = 0; i < points; ++i)
            arc.mPolyline.push_back(OnCircle(3, double(i % segments) / segments, 2));
        ASSERT_EQ(v4csnap::InterpolateCircularPolyline(arc, nullptr), isCircle);
        EXPECT_NEAR(arc.mRadius, isCircle ? 3 : 0, 1e-5);
    }
}

TEST_F(Finders, KeepTheSidesOfANutStraight)
{
    Show(MakeCylinder(scene, 1, Evenly(6)));
    for (int i = 0; i < 6; ++i) {
        const POINT3D a = OnCircle(1, i / 6.0, 1), b = OnCircle(1, (i + 1) / 6.0, 1);
        const auto snap = Snap((a + b) * 0.5f, POINT3D(0, 0, -1));
        ASSERT_EQ(Describe(snap.get()), "edge");
        EXPECT_NEAR((snap->mGeometry->mEnd - snap->mGeometry->mStart).Length(), 1, 1e-6);
    }
}

TEST_F(Finders, SeeChangesOfTheMesh)
{
    const e3_PTR<TOBJ3D> plate = MakePlate(scene, 1, 24);
    Show(plate);
    const POINT3D rim = OnCircle(1.01, 0.4 / 24, 1);
    EXPECT_NEAR(Snap(rim, POINT3D(0, 0, -1))->mGeometry->mRadius, 1, 1e-5);
    for (uint32_t i = 0; i < plate->pointcount; ++i)
        plate->points[i] *= 0.5f;
    plate->Update(e3_CHANGE_POINTS);
    Show(plate);
    EXPECT_NEAR(Snap(rim * 0.5f, POINT3D(0, 0, -1))->mGeometry->mRadius, 0.5, 1e-5);
    Show(MakePlate(scene, 2, 8)); // with fewer points
    EXPECT_NEAR(Snap(POINT3D(1.7f, 0.75f, 1), POINT3D(0, 0, -1))->mGeometry->mRadius, 2, 1e-5);
}

// The mesh may have changed since the hit.
TEST_F(Finders, TakeAPointWhereTheTriangleHasGone)
{
    const e3_PTR<TOBJ3D> plate = MakePlate(scene, 1, 24);
    Show(plate);
    const RAY3D ray{{0, 0, 50}, {0, 0, -1}};
    e3_HITTESTITEM hit;
    hit.kind = e3_HITKIND_MESHTRIANGLE;
    for (const int triangle : {int(plate->tricount), -1}) {
        hit.index = triangle;
        const auto snap = V4CSnap::InferenceTest(&ray, 0.1f, &hit, node, &observer, false);
        EXPECT_EQ(Describe(snap.get()), "point");
        EXPECT_EQ(v4csnap::GetPoint(*plate, triangle, 1), plate->points[0]);
    }
}

// As cutting leaves them: edges of any length.
TEST_F(Finders, CatchUnevenRims)
{
    std::vector<double> places;
    for (int i = 0; i < 24; ++i)
        places.push_back((i + (i * 7 % 5) * 0.12) / 24);
    Show(MakeCylinder(scene, 2, places));
    for (int i = 0; i < 24; ++i) {
        const double middle = (places[i] + (i < 23 ? places[i + 1] : 1 + places[0])) / 2;
        const auto snap = Snap(OnCircle(1.97, middle, 1), POINT3D(0, 0, -1));
        ASSERT_EQ(Describe(snap.get()), "circle") << i;
        EXPECT_NEAR(snap->mGeometry->mRadius, 2, 1e-5);
    }
}

// However finely a corner is rounded, it doesn't belong to the side.
TEST_F(Finders, TellSidesFromRoundedCorners)
{
    for (const int edges : {8, 20})
        for (const double growth : {1.0, 1.3}) {
            SCOPED_TRACE(testing::Message() << edges << " edges, growth " << growth);
            Show(MakeRounded(scene, edges, growth));
            const auto side = Snap(POINT3D(0.5f, 4.98f, 1), POINT3D(0, 0, -1));
            ASSERT_EQ(Describe(side.get()), "edge");
            EXPECT_NEAR((side->mGeometry->mEnd - side->mGeometry->mStart).Length(), 6, 1e-5);
            for (int i = 0; i < edges; ++i) {
                const auto turns = [&](int point) {
                    return std::pow(double(point) / edges, growth) / 4;
                };
                const POINT3D middle = OnCircle(1.98, (turns(i) + turns(i + 1)) / 2, 1);
                const auto corner = Snap(middle + POINT3D(3, 3, 0), POINT3D(0, 0, -1), 0.05f);
                ASSERT_EQ(Describe(corner.get()), "circle") << i;
                EXPECT_NEAR(corner->mGeometry->mRadius, 2, 1e-3);
            }
        }
}

// The ring is narrower than the cursor reaches, and its rims have edges of other lengths.
TEST_F(Finders, CatchTheNearerRimOfANarrowRing)
{
    constexpr uint32_t SIDES = 16; // of the hole
    std::vector<POINT3D> points;
    FACES faces;
    for (uint32_t i = 0; i < SIDES; ++i) {
        const double turns = (i + (i * 7 % 5) * 0.12) / SIDES;
        const double after = (i + 1 + ((i + 1) % SIDES * 7 % 5) * 0.12) / SIDES;
        points.insert(points.end(), {OnCircle(1.2, turns, 0), OnCircle(2, turns, 0),
                                     OnCircle(2, (turns + after) / 2, 0)});
        const uint32_t a = 3 * i, b = 3 * ((i + 1) % SIDES);
        faces.insert(faces.end(), {{a, a + 1, b + 1}, {a, b + 1, b}, {a + 1, a + 2, b + 1}});
    }
    Show(MakeMesh(scene, points, faces));
    for (int i = 0; i < 40; ++i)
        for (const auto& [at, radius] : {std::pair(1.27, 1.2), {1.93, 2}}) {
            const auto snap = Snap(OnCircle(at, i / 40.0, 0), POINT3D(0, 0, -1), 1);
            ASSERT_EQ(Describe(snap.get()), "circle") << i;
            EXPECT_NEAR(snap->mGeometry->mRadius, radius, 1e-3) << i;
        }
}

// A fine grid with a rib that touches nothing, as parts are that were joined into one mesh.
TEST_F(Finders, CatchEdgesBeyondManyTrianglesAndOnOtherPieces)
{
    constexpr uint32_t SIDE = 40;
    std::vector<POINT3D> points;
    FACES faces;
    for (uint32_t i = 0; i <= SIDE; ++i)
        for (uint32_t k = 0; k <= SIDE; ++k) {
            points.emplace_back(i * 0.25f, k * 0.25f, 0);
            const uint32_t at = i * (SIDE + 1) + k;
            if (i < SIDE && k < SIDE)
                faces.push_back({at, at + SIDE + 1, at + SIDE + 2, at + 1});
        }
    const auto rib = uint32_t(points.size());
    points.insert(points.end(), {{5, 2, 1}, {6, 2, 1}, {6, 8, 1}, {5, 8, 1}});
    faces.push_back({rib, rib + 1, rib + 2, rib + 3});
    Show(MakeMesh(scene, points, faces));
    for (const auto& [x, length] : {std::pair(0.8f, 10), {4.2f, 6}, {6.8f, 6}, {3, 0}}) {
        const auto snap = Snap(POINT3D(x, 4.1f, 0), POINT3D(0, 0, -1), 1);
        ASSERT_EQ(Describe(snap.get()), length ? "edge" : "point") << x;
        const V4CSnapGeometry line = length ? *snap->mGeometry : V4CSnapGeometry();
        EXPECT_NEAR((line.mEnd - line.mStart).Length(), length, 1e-5);
    }
}

TEST_F(Finders, TellArcsFromEdgesThatHardlyBend)
{
    for (const auto& [height, found] : {std::pair(0.3f, "circle"), {0.003f, "edge"}}) {
        std::vector<POINT3D> points;
        FACES faces;
        const auto bend = [height = height](float x) { return height * (1 - x * x / 25); };
        for (uint32_t i = 0; i <= 8; ++i) {
            const float x = i * 1.25f - 5;
            points.insert(points.end(), {{x, bend(x), 0}, {x, bend(x) + 2, 0}});
            if (i)
                faces.push_back({2 * i - 2, 2 * i, 2 * i + 1, 2 * i - 1});
        }
        Show(MakeMesh(scene, points, faces));
        const auto snap = Snap(POINT3D(0.7f, bend(0.7f) + 0.03f, 0), POINT3D(0, 0, -1));
        EXPECT_EQ(Describe(snap.get()), found);
    }
}

TEST_F(Finders, MeasureNodesAsTheyAreShown)
{
    MATRIX3D turned;
    turned.SetScale(POINT3D(2, 2, 2));
    turned.Rotate(POINT3D(0.5f, 0.7f, 0.9f));
    turned.Offset(POINT3D(10, 20, 30));
    MATRIX3D mirrored, tiny, squeezed;
    mirrored.SetScale(POINT3D(-1, 1, 1));
    tiny.SetScale(POINT3D(0.001f, 0.001f, 0.001f));
    squeezed.SetScale(POINT3D(1, 0.5f, 1));
    const struct {
        const char* name;
        MATRIX3D world;
        float scale;
        const char* found;
    } cases[] = {{"turned", turned, 2, "circle"},
                 {"mirrored", mirrored, 1, "circle"},
                 {"tiny", tiny, 0.001f, "circle"},
                 {"squeezed", squeezed, 1, "edge"}}; // an ellipse
    for (const auto& [name, world, scale, found] : cases) {
        SCOPED_TRACE(name);
        Show(MakePlate(scene, 1, 24), world);
        const POINT3D at = world.PointTransform(OnCircle(1.01, 0.4 / 24, 1));
        const auto snap = Snap(at, world.VectorTransform(POINT3D(0, 0, -1)), 0.05f * scale);
        ASSERT_EQ(Describe(snap.get()), found);
        if (snap->mGeometry->mKind == V4CSnapGeometry::kCircularArc) {
            const float radius =
                (snap->mGeometry->mPolyline[0] - snap->mGeometry->mCenter).Length();
            EXPECT_NEAR(radius / scale, 1, 1e-5);
        }
    }
}

TEST_F(Finders, CatchStraightEdgesWhole)
{
    Show(MakeBar(scene, 80));
    for (const float x : {0.5f, 40.5f, 70.3f}) {
        const auto snap = Snap(POINT3D(x, 0.02f, 2), POINT3D(0.1f, 0, -1));
        ASSERT_EQ(Describe(snap.get()), "edge");
        const auto [start, end] = std::minmax(snap->mGeometry->mStart.x, snap->mGeometry->mEnd.x);
        EXPECT_EQ(start, 0);
        EXPECT_EQ(end, 80);
        EXPECT_NEAR(snap->GetSnapPoint().x, x, 0.01);
    }
    const auto end = Snap(POINT3D(79.96f, 0.02f, 2), POINT3D(0, 0, -1));
    ASSERT_EQ(Describe(end.get()), "end");
    EXPECT_EQ(end->GetSnapPoint(), POINT3D(80, 0, 2));
}

TEST_F(Finders, FollowTheSettings)
{
    const auto find = [&](const POINT3D& at) {
        return Describe(Snap(at, POINT3D(0, 0, -1)).get());
    };
    const POINT3D rim = OnCircle(1.01, 0.4 / 24, 1), edge(0, 4.99f, 1), corner(4.99f, 4.99f, 1);
    Show(MakePlate(scene, 1, 24));
    EXPECT_EQ(find(rim) + ' ' + find(edge) + ' ' + find(corner), "circle edge end");
    EXPECT_EQ(find(POINT3D(0, 3, 1)), "point"); // on a line between triangles of one plane
    EXPECT_EQ(find(POINT3D(0, 0, 1)), "nothing");

    observer.mSnapPoints3D = false;
    EXPECT_EQ(find(corner), "edge");
    observer.mSnapArcs3D = false;
    EXPECT_EQ(find(rim), "edge");
    observer.mSnapEdges3D = false;
    EXPECT_EQ(find(rim) + ' ' + find(edge), "point point");
    observer.mSnapArcs3D = true;
    EXPECT_EQ(find(rim), "circle");
    onlyPoints = true;
    EXPECT_EQ(find(rim), "point");
    onlyPoints = false;
    observer.mSnap3D = false;
    EXPECT_EQ(find(rim), "point");
}

// The normals of an open tube turn from the eye between two of its corners.
TEST_F(Finders, CatchTheSidesOfTubesSeenFromAside)
{
    constexpr uint32_t N = 24;
    std::vector<POINT3D> points;
    FACES faces;
    for (uint32_t i = 0; i < 2 * N; ++i)
        points.push_back(OnCircle(1, (i % N + 0.5) / N, i / N));
    for (uint32_t i = 0; i < N; ++i)
        faces.push_back({i, (i + 1) % N, (i + 1) % N + N, i + N});
    const e3_PTR<TOBJ3D> tube = MakeMesh(scene, points, faces);
    tube->CreateNPoints(2 * N, false);
    for (uint32_t i = 0; i < 2 * N; ++i)
        tube->normalpoints[i] = points[i] - POINT3D(0, 0, points[i].z);
    Show(tube);
    const int triangle = 2 * (N / 4 - 1); // at its left side, seen along x
    const v4csnap::Pick pick{observer, node, *tube,   {}, {{-9, 0.98, 0.5}, {1, 0, 0}},
                             0.1,      {},   triangle};
    const std::unique_ptr<V4CSnap> snap = v4csnap::GetSilhouetteSnap(pick);
    ASSERT_EQ(Describe(snap.get()), "edge");
    for (const auto& [end, z] : {std::pair(snap->mGeometry->mStart, 0), {snap->mGeometry->mEnd, 1}})
        EXPECT_LT(std::min((end - POINT3D(0, 0.99144f, z)).Length(),
                           (end - POINT3D(0, 0.99144f, 1 - z)).Length()),
                  1e-5f);
    EXPECT_NEAR(snap->GetSnapPoint().z, 0.5, 1e-5);
}

} // namespace
