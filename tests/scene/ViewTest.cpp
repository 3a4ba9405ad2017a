/*
 * Checks what a viewport shows of a scene and how its camera moves: framing, standard directions,
 * dragging, zooming, clipping and the hand-over between viewports. The fixture places a box of
 * known size around the origin and opens a view on it, so that expected distances can be worked
 * out from the box's diagonal. Most tests change the camera through Zoom or ChangeView, then call
 * Refresh, which updates the lens and reads the camera's points again, and compare those points.
 * Without that step they would compare the points of the previous state.
 */
#include "MakeMesh.h"
#include "TestObject.h"
#include "TestScene.h"

#include <cmath>
#include <functional>
#include <gmock/gmock.h>
#include <limits>
#include <numbers>
#include <span>

namespace
{

// A box of 2 x 4 x 6 around the origin, and a view of it.
class View : public testing::Test
{
protected:
    View()
    {
        const e3_PTR<TestObject> box(new TestObject(e3_TYPE_RENDERABLE, {{-1, -2, -3}, {1, 2, 3}}));
        // The part has to be there before the viewport is made, because a new viewport frames what
        // the scene holds at that moment.
        part = scene->CreateChild(0, nullptr, nullptr);
        part->SetObject(box.get());
        viewport = scene->CreateViewport(nullptr, 400, 200, e3_VIEWPORT_MODEL);
        Refresh();
    }

    // Brings the lens up to date and then copies the camera's points. The copies don't follow
    // later changes, so this is called after each step that is to be checked.
    void Refresh()
    {
        scene->CheckLens(viewport, nullptr);
        scene->GetCameraPoints(viewport->cameraNode, eye, target, up, nullptr);
    }
    CAMERA3D* Camera() const { return static_cast<CAMERA3D*>(viewport->cameraNode->object.get()); }

    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_NODE* part = nullptr;
    e3_VIEWPORT* viewport = nullptr;
    // All three are places in the world. The upward direction is therefore up - eye, not up
    // itself.
    _point3d eye, target, up;
};

// Compares by distance rather than by coordinate. A NaN in either point fails as well, because no
// comparison with it is true.
void ExpectNear(const _point3d& a, const _point3d& b, double error = 1e-4)
{
    EXPECT_LT((a - b).Length(), error)
        << a.x << ", " << a.y << ", " << a.z << " instead of " << b.x << ", " << b.y << ", " << b.z;
}

} // namespace

TEST_F(View, FramesTheSceneThatIsThere)
{
    EXPECT_EQ(scene->activeViewport, viewport);
    ExpectNear(target, {0, 0, 0});
    // The distance is 1.9 times the diagonal of the box: 2, 4 and 6 give the root of 4 + 16 + 36 =
    // 56, so the eye stands about 14.2 units away.
    EXPECT_NEAR((eye - target).Length(), 1.9 * std::sqrt(56), 1e-3);
    for (int k = 0; k < 8; ++k) {
        // The three bits of k choose the signs, so the eight passes visit all corners; k = 5, for
        // example, gives (1, -2, 3).
        POINT3D corner(k & 1 ? 1 : -1, k & 2 ? 2 : -2, k & 4 ? 3 : -3);
        // Replaces the world position with the position in the window, which must lie within its
        // 400 x 200 pixels.
        viewport->lens->WorldToView(corner);
        EXPECT_TRUE(corner.x > 0 && corner.x < 400 && corner.y > 0 && corner.y < 200);
    }
    EXPECT_EQ(viewport->lens->Clip(nullptr, {{-1, -2, -3}, {1, 2, 3}}), 0);
}

TEST_F(View, LooksFromTheDirectionThatIsAskedFor)
{
    // The number of the view is stored in the flags as a multiple of e3_ZOOM_VIEW. The first view
    // comes once more at the end, to show that it doesn't depend on what was shown before.
    struct {
        uint32_t flags;
        _point3d direction; // from the target to the eye
    } const cases[] = {
        {1 * e3_ZOOM_VIEW, {-1, 0, 0}}, {2 * e3_ZOOM_VIEW, {1, 0, 0}},
        {5 * e3_ZOOM_VIEW, {0, 1, 0}},  {6 * e3_ZOOM_VIEW, {0, -1, 0}},
        {3 * e3_ZOOM_VIEW, {0, 0, 1}},  {4 * e3_ZOOM_VIEW, {0, 0, -1}},
        {1 * e3_ZOOM_VIEW, {-1, 0, 0}},
    };
    const _point3d before = eye;
    for (const auto& test : cases) {
        e3_ZOOM request;
        request.flags = test.flags | e3_ZOOM_VISIBLE;
        ASSERT_TRUE(scene->Zoom(viewport, &request));
        Refresh();
        ExpectNear((eye - target).Normalize(), test.direction);
        // Leaves the camera askew on purpose, so that the next direction has to be set from
        // scratch and not relative to the current one.
        scene->ChangeView(nullptr, VIEW_TRACKBALL, 40, 25); // turns the camera's node
    }
    // Without a request, the view returns to the way it was when the viewport was made.
    scene->Zoom(viewport, nullptr);
    Refresh();
    ExpectNear(eye, before);
}

TEST_F(View, KeepsItsRollWhenItMovesToAnotherPart)
{
    auto* const camera = Camera();
    // The eye is a million units away, and the up point lies one unit from it, since 0.6 and 0.8
    // are the sides of a right triangle with hypotenuse 1. Zooming brings the eye close; if the up
    // point didn't move along, up - eye would be almost entirely the long way back along x.
    const POINT3D farEye(-1e6f, 0, 0), above(-1e6f, 0.6f, 0.8f);
    camera->SetOrg(&farEye);
    camera->SetUp(&above);
    e3_ZOOM request;
    request.flags = e3_ZOOM_VISIBLE | e3_ZOOM_NOVIEW | e3_ZOOM_KEEPDIRECTION;
    ASSERT_TRUE(scene->Zoom(viewport, &request));
    Refresh();
    ExpectNear((eye - target).Normalize(), {-1, 0, 0});
    ExpectNear((up - eye).Normalize(), {0, 0.6, 0.8});
}

TEST_F(View, ZoomsToWhatCounts)
{
    // A cube of side 2 around (10, 10, 10), whose diagonal is the root of 12. As its node is
    // hidden, it must not affect a zoom to what is visible.
    const e3_PTR<TestObject> box(new TestObject(e3_TYPE_RENDERABLE, {{9, 9, 9}, {11, 11, 11}}));
    e3_NODE* const hidden = scene->CreateChild(0, nullptr, nullptr);
    hidden->SetObject(box.get());
    hidden->flags |= e3_FLAG_HIDDEN;
    // A scale of 2 halves the distance, from 1.9 to 0.95 diagonals, and a scale of 0 counts as 1
    // instead of dividing by zero.
    struct {
        uint32_t flags;
        e3_NODE* node;
        float scale;
        bool isFramed;
        _point3d target;
        double distance;
    } const cases[] = {
        {e3_ZOOM_VISIBLE | e3_ZOOM_NOVIEW, nullptr, 2, true, {0, 0, 0}, 0.95 * std::sqrt(56)},
        {e3_ZOOM_HIDDEN | e3_ZOOM_NOVIEW, hidden, 1, true, {10, 10, 10}, 1.9 * std::sqrt(12)},
        {e3_ZOOM_HIDDEN | e3_ZOOM_NOVIEW, hidden, 0, true, {10, 10, 10}, 1.9 * std::sqrt(12)},
        {e3_ZOOM_HIDDEN | e3_ZOOM_NOVIEW, part, 1, true, {0, 0, 0}, 1.9 * std::sqrt(56)}, // the
                                                                                          // grid
    };
    for (const auto& test : cases) {
        e3_ZOOM request;
        request.flags = test.flags;
        request.node = test.node;
        request.scale = test.scale;
        // Without a viewport, the request goes to the active one.
        EXPECT_EQ(scene->Zoom(nullptr, &request), test.isFramed);
        Refresh();
        ExpectNear(target, test.target);
        EXPECT_NEAR((eye - target).Length(), test.distance, 1e-3);
    }
}

TEST_F(View, FitsItsWindowFromAfarToo)
{
    constexpr float MARGIN = 20;
    part->SetObject(MakeCube(scene.get()).get());
    for (const bool isOrtho : {false, true}) {
        Camera()->SetOrtho(isOrtho);
        // Starts from a zoom at which the cube is tiny, so that the fit has to bridge a large
        // difference in size.
        e3SetFloat(Camera(), e3_PARAM_CAMERAZOOM, 0.01f);
        e3_ZOOM request;
        request.flags = e3_ZOOM_BESTFIT | e3_ZOOM_VISIBLE | e3_ZOOM_KEEPDIRECTION;
        // With e3_ZOOM_BESTFIT the scale is a margin in pixels. The window is 200 high, so the
        // cube should fill about 180 of them.
        request.scale = MARGIN;
        ASSERT_TRUE(scene->Zoom(viewport, &request));
        Refresh();
        BOX3D shown;
        const auto* const cube = static_cast<e3_MESH*>(part->object.get());
        // Each corner is copied, because WorldToView overwrites its argument and the mesh must
        // stay as it is.
        for (POINT3D corner : std::span(cube->points, cube->pointcount)) {
            viewport->lens->WorldToView(corner);
            shown.Add(corner);
        }
        EXPECT_NEAR(shown.max.y - shown.min.y, 200 - MARGIN, 8) << isOrtho;
    }
}

// Its square is larger than the model.
TEST_F(View, LeavesOutTheSectionWhenItZooms)
{
    e3_ZOOM request;
    request.flags = e3_ZOOM_VISIBLE | e3_ZOOM_NOVIEW;
    request.node = scene.get();
    double distances[2];
    // The first pass measures the scene without a section and then creates one; the second
    // measures with it in place. Equal distances mean that it doesn't count for the whole scene.
    for (double& distance : distances) {
        ASSERT_TRUE(scene->Zoom(nullptr, &request));
        Refresh();
        distance = (eye - target).Length();
        ASSERT_TRUE(scene->CreateClipPlane(0));
    }
    EXPECT_NEAR(distances[0], distances[1], 1e-3);
    // Asked for directly, the section does count, and being larger than the model it needs a
    // greater distance.
    request.node = scene->clipPlaneNode;
    ASSERT_TRUE(scene->Zoom(nullptr, &request));
    Refresh();
    EXPECT_GT((eye - target).Length(), distances[0]);
}

TEST_F(View, MovesAsAPersonDrags)
{
    const double distance = (eye - target).Length();
    const _point3d before = eye;
    // The target is the origin, so a factor of 0.5 halves the position of the eye itself.
    scene->ChangeView(nullptr, VIEW_ZOOM, 0.5f, 0);
    Refresh();
    ExpectNear(eye, before * 0.5);
    // Neither 0 nor NaN may change anything: the eye would fall onto the target or lose its place,
    // and the factor 2 that follows couldn't restore it.
    scene->ChangeView(nullptr, VIEW_ZOOM, 0, 0);
    scene->ChangeView(nullptr, VIEW_ZOOM, std::numeric_limits<float>::quiet_NaN(), 0);
    scene->ChangeView(nullptr, VIEW_ZOOM, 2, 0);
    Refresh();
    ExpectNear(eye, before);

    // A point at the target's depth follows the pointer.
    POINT3D shown;
    viewport->lens->WorldToView(shown);
    scene->ChangeView(nullptr, VIEW_PAN, 30, -20);
    Refresh();
    POINT3D moved;
    viewport->lens->WorldToView(moved);
    EXPECT_NEAR(moved.x - shown.x, 30, 0.01);
    EXPECT_NEAR(moved.y - shown.y, -20, 0.01);
    // Undoes the drag, so that the turns below take place around the origin again.
    scene->ChangeView(nullptr, VIEW_PAN, -30, 20);

    // These operations swing the eye around the target; the distance and the target stay the same
    // whatever the angles are.
    for (const int operation : {VIEW_TRACKBALL, VIEW_TURNTABLE, VIEW_TILT}) {
        scene->ChangeView(nullptr, operation, 40, 25);
        Refresh();
        EXPECT_NEAR((eye - target).Length(), distance, 1e-3);
        ExpectNear(target, {0, 0, 0}, 1e-3);
    }
    // A number that stands for no operation is refused.
    EXPECT_FALSE(scene->ChangeView(nullptr, 11, 1, 1));
}

TEST_F(View, KeepsParametersOfItsHost)
{
    // The viewport doesn't know this number itself and only has to keep the value for whoever set
    // it.
    constexpr int OWN = 12345;
    EXPECT_TRUE(viewport->SetParam(OWN, 5, e3_VALUE_INT));
    EXPECT_EQ(viewport->GetParam(OWN, 0, e3_VALUE_INT), 5u);
}

TEST_F(View, FindsBackHoweverFarAPersonZooms)
{
    // The second case lies far from the origin, where floats are coarser, and the third uses a
    // parallel view.
    const struct {
        POINT3D place;
        bool isOrtho;
    } cases[] = {{{0, 0, 0}, false}, {{1000, 1000, 1000}, false}, {{0, 0, 0}, true}};
    for (const auto& [place, isOrtho] : cases) {
        MATRIX3D matrix;
        matrix.SetTranslate(place);
        part->SetMatrix(&matrix, false);
        Camera()->SetOrtho(isOrtho);
        // Frames the part anew, so that each case starts from a sound view and not from what the
        // last one left behind.
        scene->Zoom(viewport, nullptr);
        Refresh();
        const _point3d direction = (eye - target).Normalize(), roll = (up - eye).Normalize();
        for (const float factor : {1 / 3.0f, 3.0f})
            for (int i = 0; i < 400; ++i)
                scene->ChangeView(nullptr, VIEW_ZOOM, i < 200 ? factor : 1 / factor, 0);
        Refresh();
        ExpectNear(target, place, 1e-3);
        ExpectNear((eye - target).Normalize(), direction, 0.01);
        ExpectNear((up - eye).Normalize(), roll, 0.05);
        // Rules out zero, infinity, NaN and numbers too small for full precision, with which the
        // lens couldn't project.
        EXPECT_TRUE(std::isnormal(viewport->lens->focalLength));
    }
}

// What lies behind the eye isn't painted.
TEST_F(View, ComesOutOfTheModelWhenAParallelViewGetsWider)
{
    Camera()->SetOrtho(true);
    // Half a unit from the centre is inside the box, whose smallest half side is 1.
    const POINT3D inside((eye - target).Normalize() * 0.5 + target);
    Camera()->SetOrg(&inside);
    e3SetFloat(Camera(), e3_PARAM_CAMERAZOOM, 2);
    // In a parallel view the distance doesn't change the size, so widening alone would leave the
    // eye inside. The box is wholly in view only if the eye backs out too.
    scene->ChangeView(viewport, VIEW_ZOOM, 20, 0);
    Refresh();
    EXPECT_EQ(viewport->lens->Clip(nullptr, {{-1, -2, -3}, {1, 2, 3}}), 0);
}

TEST_F(View, MayLoseAnythingToAListenerWhileItMoves)
{
    class LISTENER : public e3_REFTARGET
    {
    public:
        // The listener lives on the stack and must not be deleted by whoever releases it.
        void DeleteThis() override {}
        const char* GetInterfaceName() override { return "listener"; }
        int OnNotify(e3_REFSOURCE*, uint32_t message, e3_WORD) override
        {
            if (message == e3_MSG_MATRIX && remove)
                std::exchange(remove, nullptr)();
            return 0;
        }
        std::function<void()> remove;
    } listener;
    e3_NODE* const followed = scene->CreateChild(0, nullptr, nullptr);
    e3_NODE* const cameraNode = viewport->cameraNode;
    Camera()->SetTargetNode(followed);
    cameraNode->AddRefTarget(&listener);
    // The target node goes first, then the camera's node and finally the viewport itself, each in
    // the middle of a drag. ChangeView must not use what has just gone.
    for (const std::function<void()>& remove :
         {std::function<void()>([&] { scene->RemoveChild(followed); }),
          std::function<void()>([&] { scene->RemoveChild(cameraNode); }),
          std::function<void()>([&] { scene->DeleteViewport(viewport, true); })}) {
        listener.remove = remove;
        EXPECT_TRUE(scene->ChangeView(nullptr, VIEW_PAN, 10, 10));
        // An empty function proves that the message came and the removal really took place during
        // the move.
        EXPECT_FALSE(listener.remove);
    }
}

TEST_F(View, HearsWhenItsCameraMovesAndForgetsItWhenItEnds)
{
    // Set by hand, so that only a message from the camera's node can clear it again.
    viewport->lensValid = true;
    viewport->cameraNode->SetMatrix(nullptr, false);
    MATRIX3D moved;
    moved.SetTranslate(POINT3D(1, 0, 0));
    viewport->cameraNode->SetMatrix(&moved, false);
    EXPECT_FALSE(viewport->lensValid);

    e3_NODE* const other = scene->NewCamera(true, false);
    scene->SetActiveCamera(other, viewport, false);
    e3_NODE* const followed = scene->CreateChild(0, nullptr, nullptr);
    static_cast<CAMERA3D*>(other->object.get())->SetTargetNode(followed);
    // Announces the new target node, so that the viewport also listens to that node.
    static_cast<CAMERA3D*>(other->object.get())->Notify(e3_MSG_PROPERTIES, 0);
    viewport->lensValid = true;
    followed->SetMatrix(&moved, false);
    EXPECT_FALSE(viewport->lensValid);
    scene->RemoveChild(followed);
    // The viewport goes back to its own camera before the other one is removed, so that it isn't
    // left with a node that is gone.
    viewport->SetCamera(viewport->ownCamera);
    scene->RemoveChild(other);
    // This node holds a box and not a camera, so it can't become the active one.
    EXPECT_FALSE(scene->SetActiveCamera(part, viewport, false));
}

TEST_F(View, GivesItsRoleToTheNextOneWhenItEnds)
{
    e3_VIEWPORT* const second =
        scene->CreateViewport(viewport->cameraNode, 10, 10, e3_VIEWPORT_MODE1);
    // A viewport can't take over the role from itself, so nothing changes and the result is 0.
    // Taken from the other one, the role brings the axis setting along.
    EXPECT_EQ(scene->ActivateModelView(second, second), 0);
    viewport->showAxis = 1;
    EXPECT_EQ(scene->ActivateModelView(second, viewport), 1);
    EXPECT_EQ(second->showAxis, 1);
    const int nodes = scene->nodeList->count;
    scene->DeleteViewport(viewport, true);
    EXPECT_EQ(scene->activeViewport, second);
    EXPECT_EQ(scene->nodeList->count, nodes - 1); // its own camera has left
    scene->DeleteViewport(second, true);
    EXPECT_EQ(scene->activeViewport, nullptr);
}

TEST_F(View, ProjectsLinesAndFacesThatReachOutOfIt)
{
    POINT3D a(0, 0, 0), b(0, 1000, 0);
    ASSERT_TRUE(scene->ProjectLine(viewport, &a, &b));
    // The line may leave on the left or on the right, depending on the side from which the view
    // looks. Either border, 0 or 400, gives 0 here.
    EXPECT_NEAR(b.x < 200 ? b.x : 400 - b.x, 0, 0.1); // where the line leaves the view
    // The array has spare room because cutting a face at the borders can add corners. This strip
    // is cut at both ends and still has four.
    POINT3D face[10] = {{0, -1000, -1}, {0, 1000, -1}, {0, 1000, 1}, {0, -1000, 1}};
    EXPECT_EQ(scene->ProjectFace(viewport, face, nullptr, nullptr, 4), 4);
    // All corners lie behind the eye, so nothing of the face remains.
    POINT3D behind[10] = {{-100, 0, 0}, {-100, 1, 0}, {-100, 0, 1}};
    EXPECT_EQ(scene->ProjectFace(viewport, behind, nullptr, nullptr, 3), 0);
    // Five corners are more than the function takes, and it returns 0.
    EXPECT_EQ(scene->ProjectFace(viewport, face, nullptr, nullptr, 5), 0);
}

TEST_F(View, SeesTheGridToo)
{
    EXPECT_EQ(scene->viewBoxCount, 2);
    // The second box belongs to the grid, which lies at the height of the model's bottom.
    EXPECT_EQ(scene->viewBoxes[1].max.z, -3);
    viewport->lensValid = true;
    // Computing the volume again with the same boxes must not invalidate the lens, or each call
    // would cause needless work.
    scene->CalcViewVolume(nullptr);
    EXPECT_TRUE(viewport->lensValid); // nothing has changed
    const float farthest = viewport->lens->farClip;
    scene->_SetGridMode(GRID_MODE_OFF);
    scene->CheckLens(viewport, nullptr);
    EXPECT_EQ(scene->viewBoxCount, 1);
    // Without the grid the far plane can move closer. Showing the axis brings back the same depth
    // as the grid did.
    EXPECT_LT(viewport->lens->farClip, farthest);
    scene->SetParam(SCENE_PARAM_AXIS, true, e3_VALUE_BOOL);
    scene->CheckLens(viewport, nullptr);
    EXPECT_EQ(viewport->lens->farClip, farthest);

    scene->gridBox = BOX3D();
    // A box without any size, and with the part gone nothing else adds to it. The grid still needs
    // an extent, so it gets a width of 0.2.
    const BOX3D point{{1, 2, 3}, {1, 2, 3}};
    scene->RemoveChild(part);
    scene->UpdateGridBBox(&point);
    EXPECT_NEAR(scene->gridBox.max.x - scene->gridBox.min.x, 0.2, 1e-6);
}

TEST_F(View, ShowsTheSameWindowThroughAnotherKindOfCamera)
{
    viewport->lens->windowActive = true;
    viewport->lens->windowOffsetX = 0.5f;
    // Changing the kind of camera changes the projection, but the window's offset has to be
    // carried over.
    Camera()->SetOrtho(true);
    scene->UpdateScreen(SCREEN_VIEWCHANGED, viewport);
    Refresh();
    EXPECT_TRUE(viewport->lens->IsOrtho());
    // The centre has moved from 200 to 300 pixels and is stored in 256ths of a pixel.
    EXPECT_EQ(viewport->lens->centerX, 300 * 256);
}

TEST_F(View, SeesANewPartWhoeverAskedForTheBoundsBefore)
{
    const e3_PTR<TestObject> box(new TestObject(e3_TYPE_RENDERABLE, {{9, 9, 9}, {99, 99, 99}}));
    scene->CreateChild(0, nullptr, nullptr)->SetObject(box.get());
    // Someone else asks for the bounds first and brings them up to date. The view must still
    // notice that they have grown, or the new box would be cut off by the old far plane.
    scene->UpdateBoundingBox(nullptr);
    Refresh();
    EXPECT_GT(viewport->lens->farClip, 99);
}

TEST_F(View, CanBeMovedWhileThereIsNothingToSee)
{
    // Replaces the fixture's scene, so the part belongs to the old one and isn't used here; the
    // viewport is made anew.
    scene = e3Take(new TSCENE3D(nullptr));
    scene->_SetGridMode(GRID_MODE_WIRE);
    viewport = scene->CreateViewport(nullptr, 400, 200, e3_VIEWPORT_MODEL);
    scene->SetViewSize(viewport, 400, 200, true);
    const POINT3D place(0, 0, 50), above(0, 1, 50);
    Camera()->SetOrg(&place);
    Camera()->SetUp(&above);
    Camera()->SetOrtho(true);
    scene->UpdateScreen(SCREEN_VIEWCHANGED, viewport);
    Refresh();
    // There is no box from which to derive the depth, yet the planes must enclose the origin at
    // distance 50 without spreading without limit.
    EXPECT_LT(viewport->lens->nearClip, 50);
    EXPECT_GT(viewport->lens->farClip, 50);
    EXPECT_LT(viewport->lens->farClip, 100);
    // A drag of 100 pixels to the right is one unit here, and the camera moves the opposite way,
    // to x = -1, so that the scene follows the pointer.
    scene->ChangeView(nullptr, VIEW_PAN, 100, 0); // a unit
    Refresh();
    ExpectNear(eye, {-1, 0, 50});
}

TEST_F(View, KeepsAStoredDirectionOfTheCamera)
{
    CAMERAPOS position;
    ASSERT_TRUE(scene->CopyCameraPosition(viewport->cameraNode, position));
    const _point3d before = eye;
    scene->ChangeView(nullptr, VIEW_TURNTABLE, 100, 50);
    ASSERT_TRUE(scene->RestoreCameraPosition(viewport->cameraNode, position));
    Refresh();
    ExpectNear(eye, before, 1e-3);
    // A position that was not filled in is refused, so the camera keeps the view it has.
    EXPECT_FALSE(scene->RestoreCameraPosition(viewport->cameraNode, CAMERAPOS()));
    // An unknown view number gives zero angles, while number 7 gives 315 degrees around x,
    // returned in radians as about 5.498.
    EXPECT_EQ(scene->GetViewportAngles(55), POINT3D());
    EXPECT_NEAR(scene->GetViewportAngles(7).x, 315 * std::numbers::pi / 180, 1e-5);
}
