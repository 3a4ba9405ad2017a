// The built-in navigation, as somebody with a mouse finds it: press, move, release, and see where
// the camera went. The view is 400 x 300 pixels; the camera starts 10 in front of the origin,
// looking along +Y.
#include "MakeMesh.h"
#include "ScriptedScene.h"

#include <cmath>

namespace
{

constexpr unsigned long LEFT = V4E_MOUSE_LEFT, RIGHT = V4E_MOUSE_RIGHT, BOTH = LEFT | RIGHT;
constexpr unsigned long SHIFT = V4E_MOUSE_SHIFT, CONTROL = V4E_MOUSE_CONTROL;

class Navigation : public ScriptedScene
{
protected:
    // The base has to run first, as it provides the host and scene used here. The viewport's
    // height of 300 pixels enters the distances that the pan tests expect.
    void SetUp() override
    {
        ScriptedScene::SetUp();
        ASSERT_TRUE(host->SetViewport(nullptr, 0, 0, 400, 300, 400, 300, 0, 0, 0, 0));
        ASSERT_TRUE(host->EnableDefaultNavigation());
        const e3_PTR<TOBJ3D> cube = MakeCube(scene);
        scene->CreateChild(0, nullptr, nullptr)->SetObject(cube);
        scene->PostProcess(nullptr);
        Place();
    }

    // The rows are left, up, view direction and position; left instead of right keeps the
    // determinant at 1. With a target distance of 10 the target is the origin, and V4E_BINDING_MIN
    // makes the field of view span the shorter side, the 300 pixels.
    V4CCameraInfo Front() const
    {
        V4CCameraInfo info;
        const double frame[4][4] = {{-1, 0, 0, 0}, {0, 0, 1, 0}, {0, 1, 0, 0}, {0, -10, 0, 1}};
        std::copy(&frame[0][0], &frame[0][0] + 16, &info.frame[0][0]);
        info.fieldOfView = FOV;
        info.binding = V4E_BINDING_MIN;
        info.targetDistance = 10;
        return info;
    }
    void Place(V4CCameraInfo info) { host->SetParameter(V4E_PARAMETER_CAMERA, &info); }
    void Place() { Place(Front()); }

    // Every press starts again at (100, 100). Move adds to that position, so its arguments are
    // steps, while the host is given absolute coordinates.
    void Press(unsigned long flags)
    {
        x = y = 100;
        host->MouseEvent(x, y, flags | V4E_MOUSE_DOWN);
    }
    void Move(unsigned long flags, int dx, int dy)
    {
        host->MouseEvent(x += dx, y += dy, flags | V4E_MOUSE_MOVE);
    }
    // The release carries no button or key flags.
    void Drag(unsigned long flags, int dx, int dy)
    {
        Press(flags);
        Move(flags, dx, dy);
        host->MouseEvent(x, y, V4E_MOUSE_UP);
    }

    POINT3D Eye() { return Points()[0]; }
    POINT3D Target() { return Points()[1]; }

    // 45 degrees in radians.
    static constexpr double FOV = 0.7853982;
    CAMERA3D& Camera() { return *dynamic_cast<CAMERA3D*>(scene->GetActiveCamera()->object.get()); }

private:
    // One call fills the eye, the target and a third point that the tests don't use. Nothing is
    // kept, so Eye and Target show the camera as it is at the moment of asking.
    std::array<POINT3D, 3> Points()
    {
        std::array<POINT3D, 3> points;
        scene->GetCameraPoints(scene->GetActiveCamera(), points[0], points[1], points[2], nullptr);
        return points;
    }

    long x = 0, y = 0;
};

// Compares by distance, with room for the rounding of float sines and matrices; the message adds
// the point that was found.
void ExpectNear(const POINT3D& a, const POINT3D& b, const std::string& what)
{
    EXPECT_LT((a - b).Length(), 2e-3f)
        << what << ": " << testing::PrintToString(std::array{a.x, a.y, a.z});
}

// The same drag of 100 pixels upwards with every tool, button and key.
TEST_F(Navigation, ToolButtonsAndKeysChooseTheMove)
{
    struct Result {
        const char* name;
        POINT3D eye, target;
    };
    // Half the view's height over the tangent of half its angle is about 362 pixels. At distance
    // 10, a pan of 100 pixels is therefore 10 * 100 / 362 = 2.76 units, and the camera goes down
    // when the mouse goes up, so that the scene follows the mouse.
    const float focalLength = 150 / std::tan(FOV / 2);
    const Result still{"still", {0, -10, 0}, {0, 0, 0}};
    // A free rotation turns by 0.005 radians per pixel, so 100 pixels are 0.5, and the eye circles
    // the target at distance 10.
    const Result rotate{"rotate", {0, -10 * std::cos(0.5f), -10 * std::sin(0.5f)}, {0, 0, 0}};
    const Result pan{"pan", {0, -10, -1000 / focalLength}, {0, 0, -1000 / focalLength}};
    const Result zoom{"zoom", {0, -6, 0}, {0, 0, 0}};
    // Walking takes eye and target along by 0.06 per pixel, strafing by 0.03. Tilting leaves the
    // eye where it is and swings the target by 0.0025 radians per pixel.
    const Result walk{"walk", {0, -4, 0}, {0, 6, 0}};
    const Result strafe{"strafe", {0, -10, 3}, {0, 0, 3}};
    const Result tilt{"tilt", {0, -10, 0}, {0, -10 + 10 * std::cos(0.25f), 10 * std::sin(0.25f)}};
    // Shift and Control together cancel out for Rotate, but for Walk they act like Shift alone.
    // Pan and Zoom answer to the left button only. Tool names are case-sensitive: "rotate" moves
    // nothing.
    const struct {
        const wchar_t* tool;
        unsigned long flags;
        const Result& result;
    } CASES[] = {
        {L"Rotate", LEFT, rotate},
        {L"Rotate", LEFT | SHIFT, zoom},
        {L"Rotate", LEFT | CONTROL, pan},
        {L"Rotate", LEFT | SHIFT | CONTROL, rotate},
        {L"Rotate", RIGHT, zoom},
        {L"Rotate", BOTH, pan},
        {L"Rotate", 0, still},
        {L"Pan", LEFT, pan},
        {L"Pan", RIGHT, still},
        {L"Pan", BOTH, still},
        {L"Zoom", LEFT | CONTROL, zoom},
        {L"Zoom", RIGHT, still},
        {L"Walk", LEFT, walk},
        {L"Navigate", LEFT, walk},
        {L"Walk", LEFT | SHIFT, strafe},
        {L"Walk", LEFT | CONTROL, tilt},
        {L"Walk", LEFT | SHIFT | CONTROL, strafe},
        {L"Walk", RIGHT, tilt},
        {L"Walk", BOTH, strafe},
        {L"_no_tool", LEFT, still},
        {L"Measure", LEFT, still},
        {L"rotate", LEFT, still},
    };
    for (const auto& [tool, flags, result] : CASES) {
        // Each case has to start from the front, because the drag before it has moved the camera.
        Place();
        host->ToolEvent(tool, V4E_BUTTON_TOOL);
        Drag(flags, 0, -100);
        const std::string name(tool, tool + wcslen(tool));
        ExpectNear(Eye(), result.eye, name + std::to_string(flags) + " is to " + result.name);
        ExpectNear(Target(), result.target, name + std::to_string(flags) + " target");
    }
}

TEST_F(Navigation, MovesSideways)
{
    // The rates are those of the vertical drag. Zoom ignores sideways movement, and Walk turns the
    // view by 0.25 radians with either button alone: the target goes to x = 10 * sin(0.25) = 2.47
    // while the eye stays.
    const float focalLength = 150 / std::tan(FOV / 2);
    const struct {
        const wchar_t* tool;
        unsigned long flags;
        POINT3D eye, target;
    } CASES[] = {
        {L"Rotate", LEFT, {-10 * std::sin(0.5f), -10 * std::cos(0.5f), 0}, {0, 0, 0}},
        {L"Pan", LEFT, {-1000 / focalLength, -10, 0}, {-1000 / focalLength, 0, 0}},
        {L"Zoom", LEFT, {0, -10, 0}, {0, 0, 0}},
        {L"Walk", LEFT, {0, -10, 0}, {10 * std::sin(0.25f), -10 + 10 * std::cos(0.25f), 0}},
        {L"Walk", RIGHT, {0, -10, 0}, {10 * std::sin(0.25f), -10 + 10 * std::cos(0.25f), 0}},
        {L"Walk", BOTH, {3, -10, 0}, {3, 0, 0}},
    };
    for (const auto& [tool, flags, eye, target] : CASES) {
        Place();
        host->ToolEvent(tool, V4E_BUTTON_TOOL);
        Drag(flags, 100, 0);
        const std::string name(tool, tool + wcslen(tool));
        ExpectNear(Eye(), eye, name);
        ExpectNear(Target(), target, name);
    }
}

TEST_F(Navigation, WalksAsManyMetresInEveryUnit)
{
    host->ToolEvent(L"Walk", V4E_BUTTON_TOOL);
    // A drag of 50 pixels walks 3 metres. With units of half a metre that is 3 / 0.5 = 6 units; a
    // unit of 0 counts as one metre.
    const std::pair<float, float> CASES[] = {{1, 3}, {0.5f, 6}, {0, 3}}; // 0: unknown
    for (const auto& [unit, distance] : CASES) {
        Place();
        scene->unitScale = unit;
        Drag(LEFT, 0, -50);
        ExpectNear(Eye(), {0, distance - 10, 0}, std::to_string(unit));
    }
}

TEST_F(Navigation, MeasuresFromThePress)
{
    host->ToolEvent(L"Walk", V4E_BUTTON_TOOL);
    Press(LEFT);
    Press(LEFT | V4E_MOUSE_DOUBLECLICK);
    Move(LEFT, 0, -50);
    // The mouse hasn't moved since the last event, so the eye must stay at -7. Adding the whole
    // distance from the press to the current camera again would take it to -4.
    Move(LEFT, 0, 0);
    ExpectNear(Eye(), {0, -7, 0}, "half way");
    Move(0, 30, 30); // no button is down
    // A new press measures from where the camera is now, so another 3 units lead from -7 to -4.
    Drag(LEFT, 0, -50);
    ExpectNear(Eye(), {0, -4, 0}, "all the way");
}

TEST_F(Navigation, ScriptsTakeToolsOver)
{
    // An override belongs to the selected tool and not to the resulting move: rotateTool also
    // stops Rotate with Shift, which zooms, while panTool doesn't stop Rotate with Control, which
    // pans. navTools stops Walk as well.
    const struct {
        const wchar_t* tool;
        unsigned long keys;
        bool V4COverrides::*flag;
        bool isStopped;
    } CASES[] = {
        {L"Rotate", 0, &V4COverrides::rotateTool, true},
        {L"Rotate", SHIFT, &V4COverrides::rotateTool, true},
        {L"Rotate", CONTROL, &V4COverrides::panTool, false},
        {L"Pan", 0, &V4COverrides::panTool, true},
        {L"Zoom", 0, &V4COverrides::zoomTool, true},
        {L"Walk", 0, &V4COverrides::walkTool, true},
        {L"Walk", 0, &V4COverrides::navTools, true},
        {L"Walk", 0, &V4COverrides::selection, false},
    };
    for (const auto& [tool, keys, flag, isStopped] : CASES) {
        SCOPED_TRACE(&flag - &CASES[0].flag);
        Place();
        host->ToolEvent(tool, V4E_BUTTON_TOOL);
        instance->overrides.*flag = true;
        // The press has no keys; they come with the move, which is enough for them to count.
        Press(LEFT);
        Move(LEFT | keys, 0, -50);
        // An exact comparison works because a stopped drag doesn't touch the camera at all.
        EXPECT_EQ(Eye() == POINT3D(0, -10, 0), isStopped);
        instance->overrides.*flag = false;
        // The pointer is still 50 pixels from the press. With the override gone, an event without
        // movement must not make up for them.
        const POINT3D before = Eye();
        Move(LEFT | keys, 0, 0); // what was dragged meanwhile is over
        EXPECT_EQ(Eye(), before);
    }
}

TEST_F(Navigation, CanBeEnabledAtAnyTime)
{
    host->ToolEvent(L"Walk", V4E_BUTTON_TOOL);
    // SetUp has enabled the navigation already. Enabling it again succeeds and must not make a
    // drag count twice: 50 pixels still walk 3 units and not 6.
    EXPECT_EQ(host.Value("runtime.enableDefaultNavigation()"), L"true");
    Drag(LEFT, 0, -50);
    ExpectNear(Eye(), {0, -7, 0}, "eye");
}

TEST_F(Navigation, WaitsForACamera)
{
    // A second host, in which no camera is ever placed. The drag would walk if there were one;
    // here the active camera's node must keep its matrix exactly, hence the tolerance of 0.
    TestHost other;
    TSCENE3D* const empty =
        static_cast<V4CTeruInstance*>(other.instance)->GetRenderContext()->GetScene();
    other->SetViewport(nullptr, 0, 0, 400, 300, 400, 300, 0, 0, 0, 0);
    other->EnableDefaultNavigation();
    other->ToolEvent(L"Walk", V4E_BUTTON_TOOL);
    MATRIX3D before, after;
    empty->GetActiveCamera()->GetMatrix(&before, false);
    other->MouseEvent(10, 10, LEFT | V4E_MOUSE_DOWN);
    other->MouseEvent(50, 50, LEFT | V4E_MOUSE_MOVE);
    empty->GetActiveCamera()->GetMatrix(&after, false);
    EXPECT_TRUE(before.Equal(after, 0));
}

// --- The upright orbit

class Orbit : public Navigation
{
protected:
    // Upright mode is switched on after the base has placed the camera, so each test starts level
    // at the front.
    void SetUp() override
    {
        Navigation::SetUp();
        instance->SetForceUprightCamera(true);
        host->ToolEvent(L"Rotate", V4E_BUTTON_TOOL);
    }
};

TEST_F(Orbit, KeepsTheDistanceAndTheHorizon)
{
    // The orbit turns by 0.015 radians per pixel, three times the free rotation: 1.5 around and
    // 0.45 up. The height is 10 * sin(0.45) = 4.35, and x is -10 * cos(0.45) * sin(1.5) = -8.98.
    Drag(LEFT, 100, 30);
    ExpectNear(Eye(), {-8.9819f, -0.6370f, 4.3497f}, "eye");
    ExpectNear(Target(), {0, 0, 0}, "target");
    EXPECT_NEAR(scene->GetActiveCamera()->GetRoll(), 0, 1e-5);
}

TEST_F(Orbit, StopsBeforeThePoles)
{
    // 1000 pixels would be 15 radians, but the height stops at 0.999 of a quarter turn, 1.5692255.
    // The camera isn't placed again in between, so the second drag goes from one pole to the
    // other.
    for (const int way : {1, -1}) {
        Drag(LEFT, 0, way * 1000);
        ExpectNear(Eye(), {0, -10 * std::cos(1.5692255f), way * 10 * std::sin(1.5692255f)}, "pole");
    }
}

// The picture doesn't jump when the drag begins.
TEST_F(Orbit, LeavesAViewFromAboveOrBelowSmoothly)
{
    for (const int side : {1, -1}) {
        V4CCameraInfo info = Front();
        const double frame[4][4] = {
            {-side * 1., 0, 0, 0}, {0, 1, 0, 0}, {0, 0, -side * 1., 0}, {0, 0, side * 10., 1}};
        // The camera looks straight down from z = 10, or straight up from -10, with +Y as up in
        // both. The eye then leaves the pole towards -Y or +Y, whichever keeps the picture's up
        // direction, by 40 * 0.015 = 0.6 radians counted from the pole itself.
        std::copy(&frame[0][0], &frame[0][0] + 16, &info.frame[0][0]);
        Place(info);
        Drag(LEFT, 0, side * -40);
        ExpectNear(Eye(), {0, side * -10 * std::sin(0.6f), side * 10 * std::cos(0.6f)}, "eye");
    }
}

// --- What depends on the camera

TEST_F(Navigation, ZoomsAndPansOrthographicViews)
{
    V4CCameraInfo info = Front();
    info.projection = V4E_ORTHOGRAPHIC;
    info.orthographicScale = 0.5;
    Place(info);
    // Given a known start, so that the zoom can be seen to scale it along with the camera's own
    // zoom.
    Camera().absoluteBindingScale = 1;
    host->ToolEvent(L"Zoom", V4E_BUTTON_TOOL);
    // 75 pixels, a quarter of the view's height, scale by e; downwards that is a factor of exp(-1)
    // = 0.368. The eye stays, as moving it wouldn't change the size of an orthographic picture.
    Drag(LEFT, 0, 75);
    EXPECT_NEAR(Camera().zoom, std::exp(-1), 1e-5);
    EXPECT_NEAR(Camera().absoluteBindingScale, std::exp(-1), 1e-5);
    ExpectNear(Eye(), {0, -10, 0}, "zoom");

    Drag(LEFT, 0, -75); // the view is 2 high again
    host->ToolEvent(L"Pan", V4E_BUTTON_TOOL);
    // With 2 units over 300 pixels, 150 pixels are 1 unit and 75 are 0.5, whatever the distance to
    // the target.
    Drag(LEFT, 150, -75);
    ExpectNear(Eye(), {-1, -10, -0.5f}, "pan");
}

TEST_F(Navigation, PanTakesTheFollowedNodeAlong)
{
    e3_NODE* const followed = scene->CreateChild(0, nullptr, nullptr);
    Camera().SetTargetNode(followed);
    host->ToolEvent(L"Pan", V4E_BUTTON_TOOL);
    Drag(LEFT, 50, 0);
    MATRIX3D matrix;
    followed->GetMatrix(&matrix, false);
    // 50 pixels are about 1.38 units. The followed node starts at x = 0 like the eye, so equal
    // values mean that both were shifted by the same amount.
    EXPECT_LT(matrix.m[3][0], -1);
    EXPECT_NEAR(matrix.m[3][0], Eye().x, 1e-5);
}

TEST_F(Navigation, TakesAnAnimatedCameraOverWhenItMoves)
{
    e3_NODE* const node = scene->GetActiveCamera();
    ASSERT_TRUE(node->AddController(e3_PROP_TRANSFORM));
    host->ToolEvent(L"Walk", V4E_BUTTON_TOOL);
    // Moving the mouse with no button down must leave the animation in place; the drag below is
    // what removes it.
    Move(0, 10, 10);
    EXPECT_TRUE(node->GetController(e3_PROP_TRANSFORM));
    Drag(LEFT, 0, -100);
    EXPECT_FALSE(node->GetController(e3_PROP_TRANSFORM));
    // A frame after the drag must not bring the animated position back.
    host->Render();
    ExpectNear(Eye(), {0, -4, 0}, "eye");
}

} // namespace
