#include "GCore.h"
#include "TestScene.h"
#include "TestSnapObserver.h"
#include "TestView.h"

#include <gtest/gtest.h>

namespace
{

std::unique_ptr<V4CSnapGeometry> Edge(const POINT3D& start, const POINT3D& end)
{
    auto edge = std::make_unique<V4CSnapGeometry>();
    edge->mStart = start;
    edge->mEnd = end;
    return edge;
}

std::unique_ptr<V4CSnap> Point(float x)
{
    return std::make_unique<V4CFreePoint>(POINT3D(x, 0, 0), nullptr, POINT3D(0, 0, 1), POINT3D());
}

struct Snaps : testing::Test {
    e3_PTR<TestScene> scene{new TestScene};
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);

    void Place(const POINT3D& scale, const POINT3D& offset)
    {
        MATRIX3D matrix;
        matrix.SetScale(scale);
        matrix.Offset(offset);
        node->SetMatrix(&matrix, false);
    }
};

TEST_F(Snaps, AreInTheWorldAndSoAreTheirCopies)
{
    Place({2, 2, 2}, {10, 0, 0});
    const POINT3D up(0, 0, 1), raised(0, 0, 2);

    const V4CFreePoint point({1, 2, 3}, node, up, {0, 0, 0});
    EXPECT_EQ(point.GetSnapPoint(), POINT3D(12, 4, 6));
    EXPECT_EQ(point.mFaceCorner, POINT3D(10, 0, 0));

    auto rim = std::make_unique<V4CSnapGeometry>();
    rim->mKind = V4CSnapGeometry::kCircularArc;
    rim->mNormal = up;
    rim->mRadius = 1;
    rim->mPolyline = {{1, 0, 0}, {0, 1, 0}, {-1, 0, 0}};
    const V4CSnapCirArc& arc = *rim; // what it gives away must not be moved twice
    const V4CEdgeSnap circle(std::move(rim), node, arc.mCenter, arc.mNormal);

    const V4CEdgeEndpointSnap end(Edge({0, 0, 0}, {1, 0, 0}), false, node, up);
    const V4CEdgeMidpointSnap middle(Edge({0, 0, 0}, {1, 0, 0}), node, up);

    const struct {
        const V4CSnap& snap;
        POINT3D at;
    } cases[] = {
        {point, {12, 4, 6}}, {circle, {10, 0, 0}}, {end, {12, 0, 0}}, {middle, {11, 0, 0}}};
    for (const auto& [snap, at] : cases) {
        const std::unique_ptr<V4CSnap> copy = V4CSnap::MakeCopy(snap);
        for (const V4CSnap* one : std::initializer_list<const V4CSnap*>{&snap, copy.get()}) {
            EXPECT_EQ(one->GetSnapPoint(), at);
            EXPECT_EQ(one->mNormal, raised);
            EXPECT_EQ(one->mType, snap.mType);
            EXPECT_EQ(one->mNode, node);
        }
    }
    const auto copy = V4CSnap::MakeCopy(circle);
    EXPECT_NE(copy->mGeometry, circle.mGeometry);
    EXPECT_EQ(copy->mGeometry->mPolyline[1], POINT3D(10, 2, 0));
    EXPECT_EQ(copy->mGeometry->mRadius, 1); // of the mesh
}

TEST_F(Snaps, EndAtTheClipPlane)
{
    TestViewport viewport;
    scene->activeViewport = &viewport;
    scene->clipPlaneNode = scene->CreateChild(0, nullptr, nullptr); // keeps what lies below
    const struct {
        POINT3D start, end, cutStart, cutEnd;
    } cases[] = {
        {{0, 0, -1}, {0, 0, 3}, {0, 0, -1}, {0, 0, 0}},
        {{4, 0, 1}, {0, 0, -3}, {3, 0, 0}, {0, 0, -3}},
        {{900, 0, -1}, {-900, 0, -2}, {900, 0, -1}, {-900, 0, -2}}, // however far out of the view
        {{0, 0, 1}, {0, 0, 3}, {0, 0, 1}, {0, 0, 3}},               // nothing would remain
    };
    for (const auto& [start, end, cutStart, cutEnd] : cases) {
        const V4CEdgeSnap snap(Edge(start, end), node, start, {0, 0, 1});
        EXPECT_EQ(snap.mGeometry->mStart, cutStart);
        EXPECT_EQ(snap.mGeometry->mEnd, cutEnd);
    }
    scene->clipPlaneNode = nullptr;
    scene->activeViewport = nullptr;
}

TEST(SnapObserver, KeepsPicksInOrder)
{
    TestSnapObserver observer;
    for (float x : {1.f, 2.f, 3.f})
        observer.AddSnap(Point(x));
    EXPECT_EQ(observer.GetSnap(0)->GetSnapPoint().x, 1);
    EXPECT_EQ(observer.GetSnap(2)->GetSnapPoint().x, 3);
    EXPECT_EQ(observer.GetSnap(3), nullptr);
    EXPECT_EQ(observer.GetSnap(-1), nullptr);

    observer.mCurrentSnap = Point(7);
    observer.ProcessBackspace();
    EXPECT_EQ(observer.NumberOfSnaps(), 2);
    EXPECT_EQ(observer.mCurrentSnap, nullptr);

    observer.mCurrentSnap = Point(8);
    observer.ResetSnapObserver();
    EXPECT_EQ(observer.NumberOfSnaps(), 0);
    EXPECT_NE(observer.mCurrentSnap, nullptr);
    observer.ProcessBackspace();
    EXPECT_EQ(observer.mCurrentSnap, nullptr);
}

} // namespace
