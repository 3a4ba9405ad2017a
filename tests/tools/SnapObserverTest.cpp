// Snapping in a view, as the user's mouse and keys reach it.
#include "Animation/E3GCSkin.h"
#include "MakeParts.h"
#include "MeasuringView.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Scripting/Modules/V4CWqNode3.h"
#include "Tools/V4CSnapObserver.h"

#include <gtest/gtest.h>

namespace
{

class SnapView : public MeasuringView
{
protected:
    SnapView()
    {
        LookAlong({0, 0, -1}, {0, 1, 0}, 0.25f); // 25 pixels to a unit: plates are seen whole
    }

    V4CSnapObserver& Observer() { return *instance->GetSnapObserver(); }

    e3_NODE* Add(const e3_PTR<TOBJ3D>& mesh, float z = 0)
    {
        e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
        node->SetObject(mesh);
        MATRIX3D place;
        place.Offset(POINT3D(0, 0, z));
        node->SetMatrix(&place, false);
        scene->PostProcess(nullptr);
        (*host)->Render();
        return node;
    }

    void MeasureBelow(float z) // what is above is cut away
    {
        scene->render->switches |= RENDER_SWITCH_XSECTIONOUTLINE;
        ASSERT_TRUE(scene->CreateClipPlane(0));
        MATRIX3D plane;
        plane.Offset(POINT3D(0, 0, z));
        scene->clipPlaneNode->SetMatrix(&plane, false);
        scene->CreateXSection();
        (*host)->ToolEvent(L"Measure", V4E_BUTTON_TOOL);
    }

    int Hints() // lines; -1 without a group for them
    {
        const auto* const group = context->GetTransientGraphics()->GetItemGroup("snap item");
        return group ? int(group->items.size()) : -1;
    }

    const V4CSnap* PointAt(POINT3D place, unsigned long flags = V4E_MOUSE_MOVE)
    {
        scene->activeViewport->lens->WorldToView(place);
        (*host)->MouseEvent(std::lround(place.x), std::lround(place.y), flags);
        return Observer().mCurrentSnap.get();
    }
};

const POINT3D ONRIM(1, 0, 1); // of the hole in a plate

TEST_F(SnapView, FollowsTheMouseWhileMeasuring)
{
    e3_NODE* const plate = Add(MakePlate(scene, 1, 24));
    EXPECT_EQ(PointAt(ONRIM), nullptr);
    (*host)->ToolEvent(L"Measure", V4E_BUTTON_TOOL);

    const V4CSnap* const rim = PointAt(ONRIM);
    ASSERT_TRUE(rim);
    EXPECT_EQ(rim->mGeometry->mKind, V4CSnapGeometry::kCircularArc);
    EXPECT_EQ(rim->mColor, 0x0000FFul);
    EXPECT_EQ(Observer().GetHitNode(), plate);
    EXPECT_EQ(Observer().NumberOfSnaps(), 0);
    EXPECT_EQ(Hints(), 24 + 2 + 4); // its edges, a cross in the middle, a square around it

    const V4CSnap* const point = PointAt(ONRIM, V4E_MOUSE_DOWN | V4E_MOUSE_CONTROL);
    ASSERT_TRUE(point);
    EXPECT_EQ(point->mType, V4CSnap::kFreePoint);
    ASSERT_EQ(Observer().NumberOfSnaps(), 1);
    EXPECT_EQ(Hints(), 0);
    EXPECT_EQ(Observer().GetSnap(0)->GetSnapPoint(), point->GetSnapPoint());

    EXPECT_EQ(PointAt(POINT3D(0, 0, 1)), nullptr); // through the hole
    EXPECT_EQ(Observer().GetHitNode(), nullptr);

    PointAt(ONRIM);
    (*host)->KeyEvent(27, 0);
    EXPECT_EQ(Observer().mCurrentSnap, nullptr);
    EXPECT_EQ(Observer().NumberOfSnaps(), 0);

    PointAt(ONRIM);
    (*host)->ToolEvent(L"Rotate", V4E_BUTTON_TOOL);
    EXPECT_EQ(Observer().mCurrentSnap, nullptr);
    EXPECT_EQ(Observer().GetHitNode(), nullptr);
    EXPECT_EQ(Hints(), -1);
}

TEST_F(SnapView, FindsTheEdgesOfSkinsWhereBonesHaveMovedThem)
{
    e3_NODE* const plate = Add(MakePlate(scene, 1, 24));
    e3_NODE* const bone = scene->CreateChild(0, nullptr, "e3_bone");
    ASSERT_TRUE(plate->AddModifier("e3_skin"));
    auto* const skin = static_cast<e3_SKIN*>(plate->object.get());
    for (uint32_t point = 0; point < skin->GetNumberOfPoints(nullptr); ++point)
        skin->AddVertexWeight(point, bone, 1);
    skin->Fix();
    MATRIX3D place;
    bone->SetRestMatrix(&place);
    place.Offset(POINT3D(3, 0, 0));
    bone->SetMatrix(&place, false);
    (*host)->Render();
    (*host)->ToolEvent(L"Measure", V4E_BUTTON_TOOL);

    const V4CSnap* const rim = PointAt(ONRIM + POINT3D(3, 0, 0));
    ASSERT_TRUE(rim);
    ASSERT_EQ(rim->mGeometry->mKind, V4CSnapGeometry::kCircularArc);
    EXPECT_NEAR(rim->mGeometry->mCenter.x, 3, 1e-3);
}

TEST_F(SnapView, SeesThroughWhatCannotBeHit)
{
    e3_NODE* const behind = Add(MakePlate(scene, 1, 24), -3);
    e3_NODE* const front = Add(MakePlate(scene, 2, 24));
    (*host)->ToolEvent(L"Measure", V4E_BUTTON_TOOL);
    const POINT3D place(3, 0, 1);
    PointAt(place);
    EXPECT_EQ(Observer().GetHitNode(), front);

    front->flags |= e3_FLAG_AUXILIARY; // what tools draw is hit, but not snapped to
    EXPECT_EQ(PointAt(place), nullptr);
    EXPECT_EQ(Observer().GetHitNode(), front);
    front->flags &= ~e3_FLAG_AUXILIARY;

    front->SetParam(e3_PARAM_VISIBLE, false, e3_VALUE_BOOL);
    PointAt(place);
    EXPECT_EQ(Observer().GetHitNode(), behind);
    front->SetParam(e3_PARAM_VISIBLE, true, e3_VALUE_BOOL);
    V4CWqNode3::GetLiveObjectForNode(front, instance)
        ->put(QxCore::String("hitEnabled"), QxCore::Variant(false), -1, nullptr);
    PointAt(place);
    EXPECT_EQ(Observer().GetHitNode(), behind);
}

// What is seen at the cursor, or nearest to it, counts, whichever part was loaded first. The plane
// of a section hides nothing.
TEST_F(SnapView, MeasuresTheEdgeThatIsSeenNearestToTheCursor)
{
    struct Slab {
        float left, front, right, back, leftHeight, rightHeight;
    };
    const struct {
        const char* name;
        Slab slabs[2];
        POINT3D at;
        float length;
    } cases[] = {
        {"a higher part beside", {{-4, -3, 0, 3, 0, 0}, {0.6f, -2, 3, 2, 3, 3}}, {0, 0.1f, 0}, 6},
        {"a lath under a board",
         {{-4, -3, 0, 3, 4, 0}, {-4, -2, -0.2f, 2, 3.9f, 0.1f}},
         {0.2f, 0.3f, 0},
         6},
        {"a step on a floor", {{-4, -4, 1, 4, 0, 0}, {-3, -2, 0.2f, 2, 1, 1}}, {0.4f, 0, 0}, 4},
        {"an edge that a lid hides",
         {{-4, -4, 0, 4, 0, 0}, {-0.3f, -2, 3, 2, 1, 1}},
         {-0.4f, 0, 0},
         4},
    };
    for (const auto& [name, slabs, at, length] : cases)
        for (const int order : {0, 1, 2, 3}) {
            SCOPED_TRACE(testing::Message() << name << ' ' << order);
            e3_NODE* nodes[2];
            for (const int i : {order % 2, 1 - order % 2}) {
                const auto& [left, front, right, back, leftHeight, rightHeight] = slabs[i];
                nodes[i] = Add(MakeMesh(scene,
                                        {{left, front, leftHeight},
                                         {right, front, rightHeight},
                                         {right, back, rightHeight},
                                         {left, back, leftHeight}},
                                        {{0, 1, 2, 3}}));
            }
            if (order < 2)
                (*host)->ToolEvent(L"Measure", V4E_BUTTON_TOOL);
            else
                MeasureBelow(6);
            const V4CSnap* const edge = PointAt(at);
            ASSERT_TRUE(edge && edge->mGeometry);
            const V4CSnapGeometry& line = *edge->mGeometry;
            EXPECT_NEAR((line.mEnd - line.mStart).Length(), length, 1e-5);
            scene->DoneClipPlane();
            for (e3_NODE* const node : nodes)
                node->parent->RemoveChild(node);
        }
}

TEST_F(SnapView, FindsFreePointsOnWhatIsUnderTheCursor)
{
    for (const bool isPostFirst : {false, true}) {
        if (isPostFirst)
            Add(MakeCylinder(scene, 1, Evenly(12)), 2);
        Add(MakePlate(scene, 0.1f, 8));
        if (!isPostFirst)
            Add(MakeCylinder(scene, 1, Evenly(12)), 2);
        (*host)->ToolEvent(L"Measure", V4E_BUTTON_TOOL);
        const V4CSnap* const point =
            PointAt(POINT3D(1.2f, 0, 1), V4E_MOUSE_MOVE | V4E_MOUSE_CONTROL);
        ASSERT_TRUE(point);
        EXPECT_NEAR(point->GetSnapPoint().z, 1, 1e-5);
        while (scene->lastChild->object && scene->lastChild->object->GetType() == e3_TYPE_MESH)
            scene->RemoveChild(scene->lastChild);
    }
}

// What lies behind the eye isn't near the cursor, neither of a mesh nor of the outline of its
// section.
TEST_F(SnapView, FindsWhatIsSeenOfARoom)
{
    std::vector<POINT3D> corners;
    for (int i = 0; i < 8; ++i)
        corners.emplace_back(i & 1 ? 10 : 0, i & 2 ? 1 : -1, i & 4 ? 2.5f : 0);
    Add(MakeMesh(
        scene, corners,
        {{1, 3, 2, 0}, {6, 7, 5, 4}, {4, 5, 1, 0}, {3, 7, 6, 2}, {2, 6, 4, 0}, {5, 7, 3, 1}}));
    (*host)->ToolEvent(L"Measure", V4E_BUTTON_TOOL);
    for (const bool isCut : {false, true}) {
        if (isCut)
            MeasureBelow(1);
        LookFrom({3, 0.3f, 1.6f}, {1, 0.1f, -0.2f});
        int edges = 0;
        for (int x = 5; x < WIDTH; x += 10)
            for (int y = 5; y < HEIGHT; y += 10) {
                (*host)->MouseEvent(x, y, V4E_MOUSE_MOVE);
                const V4CSnap* const snap = Observer().mCurrentSnap.get();
                if (!snap || !snap->mGeometry)
                    continue;
                ++edges;
                POINT3D seen = snap->GetSnapPoint();
                EXPECT_GT(seen.x, 3);
                scene->activeViewport->lens->WorldToView(seen);
                EXPECT_LT(std::hypot(seen.x - float(x), seen.y - float(y)), 30) << x << ' ' << y;
            }
        EXPECT_GT(edges, 100);
    }
}

// Where a floor is seen through the back of a ceiling.
TEST_F(SnapView, PassesEdgesOfFacesThatAreSeenFromTheOtherSideOnly)
{
    MATERIAL3D* const material = scene->CreateMaterial(0);
    const e3_PTR<TOBJ3D> room = MakeMesh(scene,
                                         {{-4, -4, 0},
                                          {4, -4, 0},
                                          {4, 4, 0},
                                          {-4, 4, 0},
                                          {-2, -2, 1},
                                          {2, -2, 1},
                                          {2, 2, 1},
                                          {-2, 2, 1}},
                                         {{0, 1, 2, 3}, {7, 6, 5, 4}});
    room->SetMaterial(material);
    Add(room);
    (*host)->ToolEvent(L"Measure", V4E_BUTTON_TOOL);
    for (const bool isOneSided : {false, true}) {
        material->flags = isOneSided * e3_FLAG_NEVERSHOWHIDDEN;
        for (const float x : {1.9f, 2.1f}) {
            const V4CSnap* const snap = PointAt({x, 0, 1});
            EXPECT_EQ(snap && snap->mGeometry, !isOneSided) << x;
        }
        const V4CSnap* const edge = PointAt({3.9f, 0, 0});
        EXPECT_TRUE(edge && edge->mGeometry);
    }
    MeasureBelow(2); // one looks into what is cut open
    const V4CSnap* const edge = PointAt({1.9f, 0, 1});
    EXPECT_TRUE(edge && edge->mGeometry && edge->mGeometry->mStart.z == 1);
}

// Each setting is a word of its own. What the host doesn't know stays.
TEST_F(SnapView, TakesTheSettingsOfTheHost)
{
    struct Settings {
        int questions = 0;
        bool isKnown = true;
    } settings;
    (*host)->SetApplicationPreferenceQueryHandler(
        [](const wchar_t* section, const wchar_t* key, V4EPreferenceType type, double* real,
           unsigned long* integer, const wchar_t*, void* data) {
            auto& settings = *static_cast<Settings*>(data);
            const std::wstring name(key);
            if (std::wstring(section) != L"Measuring" || name == L"LineColor3D")
                return false;
            ++settings.questions;
            if (type == V4E_PREFERENCE_COLOR)
                std::copy_n(std::initializer_list<double>{0.5, 1, -7}.begin(), 3, real);
            else
                *integer = type == V4E_PREFERENCE_INTEGER ? 33 : name == L"SnapSil3D";
            return settings.isKnown;
        },
        &settings);
    (*host)->ToolEvent(L"Measure", V4E_BUTTON_TOOL);
    (*host)->ToolEvent(L"Measure", V4E_BUTTON_TOOL);
    EXPECT_EQ(settings.questions, 7);
    EXPECT_EQ(Observer().mTolerance3D, 33);
    EXPECT_EQ(Observer().mHintColor, 0x00FF7Fu);
    EXPECT_TRUE(Observer().mSnapSil3D);
    EXPECT_FALSE(Observer().mSnap3D || Observer().mSnapPoints3D || Observer().mSnapEdges3D ||
                 Observer().mSnapArcs3D);

    settings.isKnown = false;
    (*host)->PreferencesChangeEvent();
    EXPECT_EQ(settings.questions, 14);
    EXPECT_EQ(Observer().mTolerance3D, 33);
    (*host)->ToolEvent(L"Rotate", V4E_BUTTON_TOOL);
    (*host)->PreferencesChangeEvent();
    EXPECT_EQ(settings.questions, 14);
    (*host)->ToolEvent(L"Measure", V4E_BUTTON_TOOL);
    EXPECT_EQ(settings.questions, 21);
}

// A section through a plate with a round hole, and through its straight sides.
TEST_F(SnapView, PrefersTheOutlineOfTheSection)
{
    Add(MakePlate(scene, 1, 24), -3);
    e3_NODE* const plate = Add(MakePlate(scene, 1, 24));
    MeasureBelow(0.5f);

    const V4CSnap* const hole = PointAt(POINT3D(1.05f, 0, 0.5f));
    ASSERT_TRUE(hole);
    ASSERT_EQ(hole->mGeometry->mKind, V4CSnapGeometry::kCircularArc);
    EXPECT_NEAR(hole->mGeometry->mRadius, 1, 1e-5);
    EXPECT_LT((hole->mGeometry->mCenter - POINT3D(0, 0, 0.5f)).Length(), 1e-5);
    EXPECT_EQ(hole->mGeometry->mPolyline.size(), 25u);
    EXPECT_EQ(hole->mNode, nullptr);
    EXPECT_EQ(Observer().GetHitNode(), nullptr);

    const V4CSnap* const side = PointAt(POINT3D(4.95f, 1, 0.5f));
    ASSERT_TRUE(side);
    EXPECT_EQ(side->mType, V4CSnap::kEdge);
    EXPECT_NEAR((side->mGeometry->mEnd - side->mGeometry->mStart).Length(), 10, 1e-5);
    EXPECT_NEAR(std::abs(side->mNormal.z), 1, 1e-6);

    const V4CSnap* const corner = PointAt(POINT3D(4.95f, 4.95f, 0.5f));
    ASSERT_TRUE(corner);
    EXPECT_EQ(corner->mType, V4CSnap::kEdgeEndpoint);
    EXPECT_LT((corner->GetSnapPoint() - POINT3D(5, 5, 0.5f)).Length(), 1e-5);

    const V4CSnap* const floor = PointAt(POINT3D(3, 0, 0.5f)); // through the cut-away half
    ASSERT_TRUE(floor);
    EXPECT_EQ(floor->mNode, plate);
}

// Both ends of a short edge are near the cursor.
TEST_F(SnapView, FindsTheCornerThatIsNearest)
{
    constexpr int SIDES = 4;
    Add(MakeCylinder(scene, 0.3, Evenly(SIDES)));
    (*host)->ToolEvent(L"Measure", V4E_BUTTON_TOOL);
    for (const double height : {1.0, 0.5}) {
        if (height < 1)
            MeasureBelow(float(height));
        for (const double place : Evenly(SIDES)) {
            const V4CSnap* const found = PointAt(OnCircle(0.25, place, height));
            ASSERT_TRUE(found);
            EXPECT_LT((found->GetSnapPoint() - OnCircle(0.3, place, height)).Length(), 1e-5)
                << place << ' ' << height;
        }
    }
}

TEST_F(SnapView, TellsTheSidesOfASectionFromItsRoundedCorners)
{
    constexpr int EDGES = 20;
    Add(MakeRounded(scene, EDGES));
    MeasureBelow(0.5f);
    const V4CSnap* const side = PointAt(POINT3D(0.5f, 5, 0.5f));
    ASSERT_TRUE(side);
    ASSERT_EQ(side->mGeometry->mKind, V4CSnapGeometry::kLinear);
    EXPECT_NEAR((side->mGeometry->mEnd - side->mGeometry->mStart).Length(), 6, 1e-5);
    for (int i = 0; i < EDGES; ++i) {
        const V4CSnap* const corner =
            PointAt(OnCircle(2.02, (i + 0.5) / EDGES / 4, 0.5) + POINT3D(3, 3, 0));
        ASSERT_TRUE(corner);
        ASSERT_EQ(corner->mGeometry->mKind, V4CSnapGeometry::kCircularArc) << i;
        EXPECT_NEAR(corner->mGeometry->mRadius, 2, 1e-4);
        EXPECT_EQ(corner->mGeometry->mPolyline.size(), EDGES + 1u);
    }
}

} // namespace
