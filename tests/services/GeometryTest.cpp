#include "RunningEngine.h"
#include "TempFolder.h"
#include "TestContext.h"

#include <cmath>
#include <gmock/gmock.h>
#include <numbers>
#include <numeric>
#include <random>

using testing::ElementsAre;

namespace
{

struct TRIANGLES {
    E3RESULT result;
    std::vector<e3_TRIANGLE> list;
    std::vector<std::wstring> messages;
};

TRIANGLES Triangulate(std::vector<POINT3D> points, std::vector<uint32_t> indices,
                      std::vector<uint32_t> sizes, uint32_t flags = 0)
{
    TestContext context;
    uint32_t count = 99;
    e3_TRIANGLE* list = nullptr;
    TRIANGLES answer;
    answer.result = api->Triangulate(points.data(), points.size(), indices.data(), sizes.data(),
                                     sizes.size(), flags, &count, &list, &context);
    for (; list; list = list->next)
        answer.list.push_back(*list);
    EXPECT_EQ(answer.list.size(), count);
    answer.messages = context.messages;
    return answer;
}

double Area(const std::vector<POINT3D>& points, const std::vector<e3_TRIANGLE>& list)
{
    double area = 0;
    for (const e3_TRIANGLE& t : list) {
        const POINT3D &a = points[t.vertices[0]], &b = points[t.vertices[1]],
                      &c = points[t.vertices[2]];
        area += Cross(b - a, c - a).Length() / 2;
    }
    return area;
}

int OutlineEdges(const std::vector<e3_TRIANGLE>& list)
{
    int edges = 0;
    for (const e3_TRIANGLE& t : list)
        edges += __builtin_popcount(t.edges);
    return edges;
}

class Geometry : public testing::Test
{
protected:
    RunningEngine engine;
};

// A tesselator that finds one triangle in everything.
class FeebleTesselator : public e3_TESSELATOR
{
public:
    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override { return "polygon_tesselator"; }
    E3RESULT Tesselate(const _point2d*, const uint32_t*, uint32_t, uint32_t* count,
                       e3_TRIANGLE** list) override
    {
        ++calls;
        *count = 1;
        *list = &only;
        return answer;
    }

    inline static int calls;
    inline static E3RESULT answer;
    e3_TRIANGLE only{{0, 1, 2}};
};

e3_WORD MakeFeebleTesselator(e3_WORD message, e3_WORD, e3_WORD)
{
    return message == E3DLL_CREATEEXTENSION
               ? reinterpret_cast<e3_WORD>(static_cast<e3_EXTENSION*>(new FeebleTesselator))
               : e3_WORD(0);
}

} // namespace

TEST_F(Geometry, CutsPolygonsIntoTriangles)
{
    const std::vector<POINT3D> square = {{9, 9, 9}, {0, 0, 5}, {1, 0, 5}, {1, 1, 5}, {0, 1, 5}};
    const TRIANGLES two = Triangulate(square, {1, 2, 3, 4}, {4});
    EXPECT_EQ(two.result, 1);
    EXPECT_EQ(two.list.size(), 2u);
    EXPECT_EQ(OutlineEdges(two.list), 4);
    EXPECT_NEAR(Area(square, two.list), 1, 1e-6);
    for (const e3_TRIANGLE& t :
         Triangulate(square, {1, 2, 3, 4}, {4}, E3_TRIANGULATE_POSITIONS).list)
        EXPECT_THAT(t.vertices, testing::Each(testing::Lt(4u)));

    // A star, in a slanted plane, with more points on its edges.
    std::vector<POINT3D> star;
    std::vector<uint32_t> indices;
    for (int i = 0; i < 40; ++i) {
        const double angle = i * std::numbers::pi / 20, radius = i % 2 ? 1 : 3;
        const POINT3D p(radius * cos(angle), radius * sin(angle), radius * cos(angle));
        if (i) {
            indices.push_back(star.size());
            star.push_back((star.back() + p) * 0.5f);
        }
        indices.push_back(star.size());
        star.push_back(p);
    }
    const TRIANGLES cut = Triangulate(star, indices, {uint32_t(indices.size())});
    EXPECT_EQ(cut.list.size(), indices.size() - 2);
    EXPECT_NEAR(Area(star, cut.list), 20 * 3 * sin(std::numbers::pi / 20) * sqrt(2), 1e-3);
    EXPECT_THAT(cut.messages, ElementsAre());
}

// A polygon that turns left as often as right shows how it lies only by its area.
TEST_F(Geometry, CutsStarsFromAllSides)
{
    std::mt19937 generator(1);
    std::uniform_real_distribution<float> angle(-3, 3);
    for (int turn = 0; turn < 100; ++turn) {
        MATRIX3D place;
        place.SetRotate(POINT3D(angle(generator), angle(generator), angle(generator)));
        std::vector<POINT3D> star;
        for (int i = 0; i < 10; ++i) {
            const double direction = i * std::numbers::pi / 5, radius = i % 2 ? 1 : 5;
            star.push_back(
                place.PointTransform(POINT3D(radius * cos(direction), radius * sin(direction), 0)));
        }
        const TRIANGLES cut = Triangulate(star, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, {10});
        EXPECT_NEAR(Area(star, cut.list), 25 * sin(std::numbers::pi / 5), 1e-3);
    }
}

// Files close polygons by their first corner, give triangles four corners, and lead into holes and
// back.
TEST_F(Geometry, MarksAllEdgesOfPolygonsThatComeToAPointAgain)
{
    const std::vector<POINT3D> points = {{0, 0, 0}, {6, 0, 0}, {6, 5, 0}, {0, 5, 0},
                                         {2, 2, 0}, {2, 3, 0}, {4, 3, 0}, {4, 2, 0}};
    const struct {
        std::vector<uint32_t> corners;
        int edges;
    } cases[] = {
        {{0, 1, 2, 3, 0}, 4},
        {{0, 1, 2, 2}, 3},
        {{0, 1, 2, 3, 0, 4, 5, 6, 7, 4}, 10}, // the way into the hole is an edge of two triangles
        {{4, 7, 6, 5, 4, 3, 0, 1}, 8},        // two that share a corner
    };
    for (const auto& c : cases) {
        const TRIANGLES cut = Triangulate(points, c.corners, {uint32_t(c.corners.size())});
        EXPECT_EQ(OutlineEdges(cut.list), c.edges) << c.corners.size();
        EXPECT_THAT(cut.messages, ElementsAre());
    }
}

TEST_F(Geometry, CountsNoTrianglesWithoutAPlaceForThem)
{
    _point2d square[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    uint32_t size = 4, count = 99;
    EXPECT_EQ(api->Triangulate2d(square, &size, 1, &count, nullptr, nullptr), 1);
    EXPECT_EQ(count, 0u);
}

TEST_F(Geometry, LeavesHolesOpen)
{
    const std::vector<POINT3D> points = {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0},
                                         {1, 1, 0}, {1, 3, 0}, {3, 3, 0}, {3, 1, 0}};
    const TRIANGLES ring = Triangulate(points, {0, 1, 2, 3, 4, 5, 6, 7}, {4, 4});
    EXPECT_EQ(ring.list.size(), 8u);
    EXPECT_NEAR(Area(points, ring.list), 12, 1e-5);
    EXPECT_EQ(OutlineEdges(ring.list), 8);
}

// Polygons of models are rarely quite flat.
TEST_F(Geometry, CoversBentPolygonsWhole)
{
    const std::vector<POINT3D> bent = {{0, 0, 0}, {29, 8, 22}, {-4, 35, 32}, {-34, 19, 9}};
    const POINT3D outline = Cross(bent[1], bent[2]) + Cross(bent[2], bent[3]);
    const double covered = Area(bent, Triangulate(bent, {0, 1, 2, 3}, {4}).list);
    EXPECT_NEAR(covered, outline.Length() / 2, 0.05 * covered);
}

// A corner that is given twice has no triangle. Looking for it from other sides would take long.
TEST(Tesselator, IsAskedOnceForAClosedContour)
{
    const TempFolder noModules;
    const RunningEngine engine(noModules.path);
    api->AddNotifyCALLBACK(MakeFeebleTesselator);
    FeebleTesselator::calls = 0;
    FeebleTesselator::answer = 1;
    const std::vector<POINT3D> corners = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}};
    EXPECT_EQ(Triangulate(corners, {0, 1, 1, 2, 0}, {5}).list.size(), 1u);
    EXPECT_EQ(FeebleTesselator::calls, 1);
}

// Damaged models have them; careless ones cross themselves and repeat corners.
TEST_F(Geometry, SurvivesAnyCorners)
{
    const float huge = 3e38f, infinite = std::numeric_limits<float>::infinity(),
                unknown = std::numeric_limits<float>::quiet_NaN();
    for (const float bad : {huge, infinite, unknown}) {
        Triangulate({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0.5f, bad, 0}, {0, 1, 0}}, {0, 1, 2, 3, 4},
                    {5});
        _point2d flat[] = {{0, 0}, {1, 0}, {1, 1}, {0.5, bad}, {0, 1}};
        uint32_t size = 5, count;
        e3_TRIANGLE* triangles;
        api->Triangulate2d(flat, &size, 1, &count, &triangles, nullptr);
    }
    std::mt19937 random(1);
    for (int i = 0; i < 500; ++i) {
        std::vector<POINT3D> corners(24);
        for (POINT3D& corner : corners)
            corner = POINT3D(random() % 4, random() % 4, random() % 3) * (i % 2 ? 0.1f : 1e15f);
        std::vector<uint32_t> indices(24);
        std::iota(indices.begin(), indices.end(), 0);
        Triangulate(corners, indices, i % 3 ? std::vector<uint32_t>{24} : std::vector{12u, 12u});
    }
}

TEST_F(Geometry, ComplainsBrieflyHoweverManyCornersThereAre)
{
    std::vector<uint32_t> corners(1000);
    for (uint32_t i = 0; i < 1000; ++i)
        corners[i] = i % 4; // twice around a square leaves nothing of it
    const TRIANGLES none =
        Triangulate({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, corners, {1000});
    ASSERT_EQ(none.messages.size(), 1u);
    EXPECT_LT(std::ranges::count(none.messages[0], L'\n'), 20);
}

TEST_F(Geometry, AnswersForPolygonsThatAreNone)
{
    const std::vector<POINT3D> line = {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {0, 1, 0}};
    const TRIANGLES flat = Triangulate(line, {0, 1, 2, 3}, {4});
    EXPECT_EQ(flat.result, 0);
    EXPECT_EQ(flat.messages.size(), 1u);
    EXPECT_EQ(Triangulate(line, {0, 1, 5}, {3}).result, E3_NOTFOUND);
    EXPECT_THAT(Triangulate(line, {0, 1, 5}, {3}).messages, ElementsAre(testing::HasSubstr(L"5")));
    EXPECT_EQ(Triangulate(line, {0, 1}, {2}).result, E3_NOTFOUND);

    // Repeated points hide the plane of what remains.
    const TRIANGLES corner = Triangulate(line, {0, 0, 1, 1, 4, 4}, {6});
    EXPECT_EQ(corner.result, 1);
    ASSERT_EQ(corner.list.size(), 1u);
    EXPECT_THAT(corner.list[0].vertices, ElementsAre(0, 1, 4));
    EXPECT_EQ(corner.list[0].edges, 7);
    const TRIANGLES positions =
        Triangulate(line, {0, 0, 1, 1, 4, 4}, {6}, E3_TRIANGULATE_POSITIONS);
    EXPECT_THAT(positions.list[0].vertices, ElementsAre(0, 2, 4));
}

TEST(Tesselator, IsAskedAgainFromOtherViewsWhenTrianglesAreMissing)
{
    const TempFolder noModules;
    const RunningEngine engine(noModules.path);
    api->AddNotifyCALLBACK(MakeFeebleTesselator);
    FeebleTesselator::calls = 0;
    FeebleTesselator::answer = 1;
    const std::vector<POINT3D> square = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
    const TRIANGLES partial = Triangulate(square, {0, 1, 2, 3}, {4});
    EXPECT_EQ(partial.result, 1);
    EXPECT_EQ(partial.list.size(), 1u);
    EXPECT_EQ(FeebleTesselator::calls, 41);
    EXPECT_THAT(partial.messages, ElementsAre(testing::HasSubstr(L"vertices: 4 triangles 1")));

    FeebleTesselator::answer = E3_OUTOFMEMORY;
    const TRIANGLES none = Triangulate(square, {0, 1, 2, 3}, {4});
    EXPECT_EQ(none.result, E3_OUTOFMEMORY);
    EXPECT_TRUE(none.list.empty());
}

TEST(Tesselator, IsNotLookedForAgainWhenThereIsNone)
{
    const TempFolder noModules;
    const RunningEngine engine(noModules.path);
    const std::vector<POINT3D> corners = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}};
    const TRIANGLES first = Triangulate(corners, {0, 1, 2}, {3});
    EXPECT_EQ(first.result, E3_FAILED);
    EXPECT_EQ(first.messages.size(), 1u);
    const TRIANGLES second = Triangulate(corners, {0, 1, 2}, {3});
    EXPECT_EQ(second.result, E3_FAILED);
    EXPECT_TRUE(second.messages.empty());
}

TEST_F(Geometry, WeighsThePointsOfATriangle)
{
    const POINT3D a(1, 0, 0), b(0, 2, 0), c(0, 0, 3);
    const auto near = [](const POINT3D& p, const POINT3D& q) { return (p - q).Length() < 1e-6f; };
    EXPECT_TRUE(near(api->BaryCoords(a, a, b, c), {1, 0, 0}));
    EXPECT_TRUE(near(api->BaryCoords(b, a, b, c), {0, 1, 0}));
    EXPECT_TRUE(near(api->BaryCoords((a + b + c) / 3, a, b, c), {1 / 3.f, 1 / 3.f, 1 / 3.f}));

    float x = 7, y = 7, z = 7, d = 7;
    const POINT3D plane[3] = {{0, 0, 2}, {1, 0, 2}, {0, 1, 2}},
                  line[3] = {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}};
    api->FaceABCD(&line[0], &line[1], &line[2], x, y, z, d);
    EXPECT_EQ(d, 7) << "unchanged";
    api->FaceABCD(&plane[0], &plane[1], &plane[2], x, y, z, d);
    EXPECT_EQ(POINT4D(x, y, z, d), POINT4D(0, 0, 1, -2));
    EXPECT_FALSE(api->FaceNormal(&line[0], &line[1], &line[2], x, y, z));
    EXPECT_EQ(POINT3D(x, y, z), POINT3D(1, 1, 1));
}

TEST_F(Geometry, TellsWhetherTriangleAndBoxOverlap)
{
    const BOX3D box{{0, 0, 0}, {1, 1, 1}};
    const struct {
        POINT3D triangle[3];
        bool overlaps;
    } cases[] = {
        {{{0.5f, 0.5f, 0.5f}, {9, 9, 9}, {9, 9, 8}}, true},
        {{{-5, 0.5f, 0.5f}, {5, 0.5f, 0.5f}, {5, 0.6f, 0.5f}}, true}, // passes through
        {{{-1, -1, 1}, {3, -1, 1}, {-1, 3, 1}}, true},                // touches a side
        {{{-1, -1, 1.1f}, {3, -1, 1.1f}, {-1, 3, 1.1f}}, false},
        {{{2.1f, 0, 0}, {0, 2.1f, 0}, {1.1f, 1.1f, 5}}, false}, // passes an edge
        {{{3.1f, 0, 0}, {0, 3.1f, 0}, {0, 0, 3.1f}}, false},    // passes a corner
        {{{2.9f, 0, 0}, {0, 2.9f, 0}, {0, 0, 2.9f}}, true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(api->TriBoxOverlap(c.triangle, &box), c.overlaps) << &c - cases;
}

// --- Welded points

TEST(PointSet, GivesEqualPointsTheSameIndex)
{
    const e3_PTR<e3_ARRAY3D> set(e3_ARRAY3D::Create(nullptr));
    const auto add = [&](POINT3D point) {
        uint32_t index = 99;
        EXPECT_EQ(set->Add(&point, index)->point, point);
        return index;
    };
    EXPECT_EQ(add({1, 2, 3}), 0u);
    EXPECT_EQ(add({4, 5, 6}), 1u);
    EXPECT_EQ(add({1, 2, 3}), 0u);
    EXPECT_EQ(add({0, 0, 0}), 2u);
    EXPECT_EQ(add({-0.0f, 0, 0}), 3u) << "its bits differ";
    EXPECT_EQ(set->GetCount(), 4u);
    EXPECT_TRUE(set->EnableCompacting(false)) << "too late";
    EXPECT_EQ(add({1, 2, 3}), 0u);

    const e3_PTR<e3_ARRAY2D> plane(e3_ARRAY2D::Create(nullptr)), list(e3_ARRAY2D::Create(nullptr));
    uint32_t index;
    for (const auto& [x, expected] : {std::pair{1.0f, 0u}, {2.0f, 1u}, {1.0f, 0u}}) {
        const POINT2D corner(x, 1);
        plane->Add(&corner, index);
        EXPECT_EQ(index, expected);
    }
    EXPECT_EQ(plane->GetRoot()->next->point, POINT2D(2, 1));
    EXPECT_EQ(plane->GetRoot()->next->next, nullptr);

    list->EnableCompacting(false);
    const POINT2D point(1, 1);
    list->Add(&point, index);
    list->Add(&point, index);
    EXPECT_EQ(index, 1u);
    EXPECT_EQ(list->GetRoot()->next->next, nullptr);
}

TEST(PointSet, StaysFastForAGridOfWholeNumbers)
{
    const e3_PTR<e3_ARRAY3D> set(e3_ARRAY3D::Create(nullptr));
    for (int round = 0; round < 2; ++round)
        for (uint32_t i = 0; i < 250 * 250; ++i) {
            const POINT3D point(i % 250, i / 250, 0);
            uint32_t index;
            set->Add(&point, index);
            ASSERT_EQ(index, i);
        }
    EXPECT_EQ(set->GetCount(), 62500u);
}

TEST(Line, IsNearAPointOnScreen)
{
    const struct {
        POINT3D a, b;
        POINT2D point;
        bool isNear;
    } cases[] = {
        {{10, 10, 0}, {10, 50, 0}, {12.5f, 30}, true},
        {{10, 10, 0}, {10, 50, 0}, {14, 30}, false},
        {{10, 10, 0}, {50, 50, 0}, {31, 30}, true},
        {{10, 10, 0}, {50, 50, 0}, {36, 30}, false},
        {{10, 10, 0}, {50, 50, 0}, {60, 60}, false},
        {{-3e38f, 0, 0}, {3e38f, 1, 0}, {30, 0}, true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(PointNearLine(c.a, c.b, c.point), c.isNear) << &c - cases;
}
