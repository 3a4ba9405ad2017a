// The cameras of a scene: where they stand, and how a person moves them.
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCError.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCLight.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCViewMatrix.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCSceneGeometry.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string>

namespace
{

// One movement of a viewport's camera. Everything is in the world.
class VIEWCHANGE
{
public:
    VIEWCHANGE(TSCENE3D& scene, e3_VIEWPORT& viewport)
        : node(e3Share<e3_NODE>(viewport.cameraNode)),
          camera(static_cast<CAMERA3D*>(node->CastObject(e3_TYPE_CAMERA))), scene(scene),
          lens(*viewport.lens)
    {
        scene.GetCameraPoints(node, eye, target, up, &world);
    }

    void Move(const _point3d& offset)
    {
        MATRIX3D matrix;
        matrix.SetTranslate(offset);
        node->Transform(&matrix, true);
    }

    void Turn(const _point3d& center, const _point3d& axis, double angle)
    {
        MATRIX3D matrix;
        matrix.SetRotate(center, axis, angle);
        node->Transform(&matrix, true);
    }

    // The axis is a direction on the screen.
    void TurnAboutTarget(const _point3d& axis, double angle)
    {
        Turn(target, FromScreen(target, axis), angle);
    }

    void TurnAboutEye(double angle)
    {
        MATRIX3D matrix;
        matrix.SetRotate(eye, FromScreen(eye, {0, 10, 0}), -angle);
        node->Transform(&matrix, false);
    }

    // False when nothing has changed.
    bool Zoom(float factor)
    {
        constexpr float SMALLEST = 1e-18f, LARGEST = 1e18f; // their squares are floats still
        if (camera->IsOrtho()) {
            float before = 0;
            camera->GetParam(e3_PARAM_CAMERAZOOM, reinterpret_cast<e3_WORD>(&before),
                             e3_VALUE_FLOAT);
            float after = before / factor;
            if (!(after > SMALLEST && after < LARGEST))
                return false;
            camera->SetParam(e3_PARAM_CAMERAZOOM, reinterpret_cast<e3_WORD>(&after),
                             e3_VALUE_FLOAT);
            if (factor > 1)
                ComeOut(2 / after);
            return after != before;
        }
        // Rounding takes the direction of view from an eye that is nearer, and the roll from one
        // that is farther.
        const double nearest = std::max<double>(SMALLEST, 1e-4 * target.Length());
        const double farthest = up == eye ? LARGEST : 1e6 * (up - eye).Length();
        const _point3d distance = eye - target;
        const double length = distance.Length() * factor;
        if (length == 0 || (factor < 1 ? length < nearest : length > farthest))
            return false;
        SetEye(target + distance * factor);
        return true;
    }

    void Pan(float x, float y)
    {
        if (lens.IsOrtho()) {
            _point3d shown = eye;
            lens.WorldToView(shown);
            shown.x += x;
            shown.y += y;
            lens.ViewToWorld(shown);
            Move(eye - shown);
            return;
        }
        const double unit =
            (target - eye).Length() * (lens.floatScreen ? 1 : 256) / lens.focalLength;
        _point3d offset;
        lens.viewMatrixInverse.v_Transform(_point3d(x * unit, y * unit, 0), offset);
        const e3_PTR<e3_NODE> followed = e3Share(camera ? camera->GetTargetNode() : nullptr);
        Move(offset);
        if (followed) {
            MATRIX3D matrix;
            matrix.SetTranslate(offset);
            followed->Transform(&matrix, true);
        }
    }

    void Trackball(float x, float y)
    {
        constexpr double PIXELS = 200; // for a radian
        const double angle = GetAngleByXY(-y, -x) + std::numbers::pi / 2;
        TurnAboutTarget({100 * sin(angle), 100 * cos(angle), 0}, std::hypot(x, y) / PIXELS);
    }

    void Turntable(float x, float y)
    {
        constexpr double PIXELS = 200;
        constexpr _point3d X(1, 0, 0), Y(0, 1, 0), Z(0, 0, 1);
        constexpr _point3d UPWARDS[] = {Z, X, X, Z, Y, Y}; // by floorPlane
        if (y != 0)
            TurnAboutTarget({100, 0, 0}, -y / PIXELS);
        if (x != 0)
            Turn(target, scene.floorPlane < std::size(UPWARDS) ? UPWARDS[scene.floorPlane] : Z,
                 -x / PIXELS);
    }

    const e3_PTR<e3_NODE> node; // whoever hears of the movement may remove it
    CAMERA3D* const camera;     // or null
    _point3d eye, target, up;

private:
    // A parallel view from inside the model shows it cut open. Once it spans more, its eye stands
    // as far from the target, or beyond all parts.
    void ComeOut(double span)
    {
        const BOX3D& box = scene.bounds;
        if (box.IsEmpty())
            return;
        const double beyond =
            (_point3d((box.min + box.max) / 2) - target).Length() + (box.max - box.min).Length();
        const _point3d distance = eye - target;
        const double length = distance.Length(), wanted = std::min(span, beyond);
        if (length > 0 && length < wanted)
            SetEye(target + distance * (wanted / length));
    }

    void SetEye(const _point3d& place)
    {
        MATRIX3D toNode;
        toNode.Invert(world);
        const POINT3D newUp(toNode.PointTransform(up + (place - eye)));
        const POINT3D newEye(toNode.PointTransform(place));
        camera->SetUp(&newUp);
        camera->SetOrg(&newEye);
    }

    _point3d FromScreen(const _point3d& at, const _point3d& direction)
    {
        _point3d moved;
        lens.WorldToCamera(&at, &moved);
        moved += direction;
        lens.CameraToWorld(&moved, &moved);
        return moved - at;
    }

    TSCENE3D& scene;
    CAMERATRANSFORM& lens;
    MATRIX3D world;
};

} // namespace

// Anything can be looked from: a light along its direction, other nodes along their y axis.
bool TSCENE3D::GetCameraPoints(e3_NODE* node, _point3d& eye, _point3d& target, _point3d& up,
                               MATRIX3D* matrix)
{
    MATRIX3D world;
    node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
    if (matrix)
        *matrix = world;
    if (auto* camera = static_cast<CAMERA3D*>(node->CastObject(e3_TYPE_CAMERA)))
        return camera->GetCameraPoints(&world, eye, target, up);
    if (auto* light = static_cast<LIGHT3D*>(node->CastObject(e3_TYPE_LIGHT))) {
        eye = world.PointTransform(_point3d(light->position));
        target = world.PointTransform(_point3d(light->position + light->direction));
        up = eye + _point3d(0, 0, 1);
        return true;
    }
    eye = world.PointTransform(_point3d());
    target = world.PointTransform(_point3d(0, 1, 0));
    up = world.PointTransform(_point3d(0, 0, 1));
    return true;
}

bool TSCENE3D::GetCameraPoints(e3_NODE* node, POINT3D& eye, POINT3D& target, POINT3D& up,
                               MATRIX3D* matrix)
{
    _point3d preciseEye, preciseTarget, preciseUp;
    const bool isDone = GetCameraPoints(node, preciseEye, preciseTarget, preciseUp, matrix);
    eye = POINT3D(preciseEye);
    target = POINT3D(preciseTarget);
    up = POINT3D(preciseUp);
    return isDone;
}

e3_NODE* TSCENE3D::GetActiveCamera()
{
    return activeViewport ? activeViewport->cameraNode.get() : nullptr;
}

bool TSCENE3D::SetActiveCamera(e3_NODE* node, e3_VIEWPORT* viewport, bool)
{
    if (!viewport || !node || !node->CastObject(e3_TYPE_CAMERA))
        return false;
    SwitchToCamera(node, viewport, 0);
    return true;
}

void TSCENE3D::SwitchToCamera(e3_NODE* node, e3_VIEWPORT* viewport, int)
{
    if (!viewport)
        return;
    viewport->SetCamera(node);
    UpdateScreen(SCREEN_VIEWCHANGED, viewport);
}

e3_NODE* TSCENE3D::NewCamera(bool makeDefault, bool viewportOwned)
{
    const e3_PTR<CAMERA3D> camera(new CAMERA3D(this));
    e3_NODE* const node =
        CreateChild(viewportOwned ? uint32_t(e3_FLAG_AUXILIARY) : 0, nullptr, nullptr);
    if (!node)
        throw std::bad_alloc();
    node->SetObject(camera.get());
    if (makeDefault)
        MakeDefaultCamera(node, camera.get());
    return node;
}

// --- Where a new camera stands

void TSCENE3D::MakeDefaultCamera(e3_NODE* node, CAMERA3D* camera)
{
    if (!camera)
        camera = static_cast<CAMERA3D*>(node->CastObject(e3_TYPE_CAMERA));
    if (!camera) {
        e3ASSERT("camera");
        return;
    }
    camera->MakeDefault();
    if (!boundsValid)
        CalcViewVolume(nullptr);
    const BOX3D& box = bounds.IsEmpty() ? gridBox : bounds;
    if (box.IsEmpty())
        return;
    const double zoom = std::clamp(render->defaultZoom, 0.1f, 10.0f);
    PlaceCamera(node, camera, box, zoom, viewAngles);
    ZoomTypeSpecific(node);
}

void TSCENE3D::PlaceCamera(e3_NODE* node, CAMERA3D* camera, const BOX3D& box, double zoom,
                           const _point3d& toEye, const _point3d& upwards)
{
    constexpr double ROOM = 1.9;
    constexpr float FOV = std::numbers::pi_v<float> / 6;
    const double size = _point3d(box.max - box.min).Length();
    const double distance = (size > 0 ? size : 1) * ROOM / zoom; // a point can be seen, too
    const _point3d center = (box.min + box.max) / 2;
    const _point3d worldEye = center + toEye * distance;
    MATRIX3D toNode;
    node->GetWorldMatrix(&toNode, e3_WORLD_EXTRA);
    toNode.Invert();
    const POINT3D target(toNode.PointTransform(center));
    const POINT3D eye(toNode.PointTransform(worldEye));
    const POINT3D up(toNode.PointTransform(worldEye + upwards * (distance / 5)));
    camera->SetTarget(&target);
    camera->SetFOV(FOV);
    camera->SetOrg(&eye);
    camera->SetUp(&up);
}

// Angles of 0 look from -x. They turn in the world, whatever the node's matrix.
void TSCENE3D::PlaceCamera(e3_NODE* node, CAMERA3D* camera, const BOX3D& box, double zoom,
                           const POINT3D& angles)
{
    const POINT3D center;
    POINT3D toEye(-1, 0, 0), upwards(0, 0, 1);
    CalcCameraAngles(nullptr, angles, toEye, upwards, &center);
    PlaceCamera(node, camera, box, zoom, toEye, upwards);
}

void TSCENE3D::CalcCameraAngles(CAMERA3D* camera, const POINT3D& angles, POINT3D& eye, POINT3D& up,
                                const POINT3D* center)
{
    POINT3D target;
    if (camera) {
        camera->GetTarget(&target);
        camera->GetOrg(&eye);
        camera->GetUp(&up);
        center = &target;
    }
    const auto turn = [&](const POINT3D& axis, float angle) {
        const ANGLEAXISex rotation(*center, axis, angle);
        RotatePoints3d(&rotation, &eye, &eye, 1);
        RotatePoints3d(&rotation, &up, &up, 1);
    };
    turn({0, 1, 0}, angles.y);
    turn({0, 0, 1}, angles.x);
    if (angles.z != 0)
        turn({0, 1, 0}, angles.z);
}

// --- Views that are moved by hand

bool TSCENE3D::ChangeView(e3_VIEWPORT* viewport, int operation, float a, float b)
{
    if (!viewport)
        viewport = activeViewport;
    if (!viewport || !viewport->cameraNode || !std::isfinite(a) || !std::isfinite(b))
        return false;
    const e3_PTR<e3_VIEWPORT> kept = e3Share(viewport);
    StopAllBKTasks();
    CheckLens(viewport, nullptr); // there may have been movements since the last frame
    VIEWCHANGE change(*this, *viewport);
    bool hasChanged = true;
    switch (operation) {
    case VIEW_TILT:
        change.TurnAboutTarget({10, 0, 0}, a);
        break;
    case VIEW_NOTIFY:
    case 5:
    case 6:
    case 8:
        hasChanged = false;
        break;
    case VIEW_ROLL:
        change.Turn(change.eye, change.target - change.eye, a);
        break;
    case VIEW_DOLLY:
        change.Move((change.target - change.eye).Normalize() * a);
        break;
    case VIEW_TURN:
        change.TurnAboutEye(a);
        break;
    case VIEW_ZOOM:
        if (!change.camera || !(a > 0))
            return false;
        hasChanged = change.Zoom(a);
        break;
    case VIEW_PAN:
        change.Pan(a, b);
        break;
    case VIEW_TRACKBALL:
        change.Trackball(a, b);
        break;
    case VIEW_TURNTABLE:
        change.Turntable(a, b);
        break;
    default:
        return false;
    }
    if (hasChanged)
        UpdateScreen(SCREEN_VIEWCHANGED, viewport);
    if (api)
        api->XForEach(SCENE_BROADCAST_VIEWCHANGED, reinterpret_cast<e3_WORD>(this),
                      reinterpret_cast<e3_WORD>(viewport));
    return true;
}

// --- Camera positions, as directions from the target

bool TSCENE3D::CopyCameraPosition(e3_NODE* cameraNode, CAMERAPOS& position)
{
    POINT3D eye, target, up;
    if (!GetCameraPoints(cameraNode, eye, target, up, nullptr))
        return false;
    position.up = up - target;
    position.org = eye - target;
    if (position.up.Length() == 0 || position.org.Length() == 0)
        return false;
    position.up.Normalize();
    position.org.Normalize();
    return true;
}

bool TSCENE3D::RestoreCameraPosition(e3_NODE* cameraNode, const CAMERAPOS& position)
{
    auto* const camera = static_cast<CAMERA3D*>(cameraNode->CastObject(e3_TYPE_CAMERA));
    POINT3D eye, target, up;
    MATRIX3D toNode;
    if (!camera || position.up.Length() == 0 || position.org.Length() == 0 ||
        !GetCameraPoints(cameraNode, eye, target, up, &toNode))
        return false;
    toNode.Invert();
    up = toNode.PointTransform(target + position.up * (up - target).Length());
    eye = toNode.PointTransform(target + position.org * (eye - target).Length());
    camera->SetUp(&up);
    camera->SetOrg(&eye);
    return true;
}

namespace
{

struct POSITIONVALUE {
    const char* name;
    POINT3D CAMERAPOS::*point;
    float POINT3D::*axis;
};

constexpr POSITIONVALUE POSITIONVALUES[] = {
    {"UpX", &CAMERAPOS::up, &POINT3D::x},   {"UpY", &CAMERAPOS::up, &POINT3D::y},
    {"UpZ", &CAMERAPOS::up, &POINT3D::z},   {"OrgX", &CAMERAPOS::org, &POINT3D::x},
    {"OrgY", &CAMERAPOS::org, &POINT3D::y}, {"OrgZ", &CAMERAPOS::org, &POINT3D::z},
};

// A key is the folder in the settings, or a small number in its place.
std::string GetPositionReg(const char* key)
{
    const auto number = reinterpret_cast<uintptr_t>(key);
    if (number == UINTPTR_MAX)
        return "cameras\\$";
    return number < 0x10000 ? "cameras\\def_F" + std::to_string(number) : key;
}

} // namespace

bool TSCENE3D::CopyCameraPosition(e3_NODE* cameraNode, const char* key)
{
    CAMERAPOS position;
    if (!key || !CopyCameraPosition(cameraNode, position))
        return false;
    for (const auto& [name, point, axis] : POSITIONVALUES)
        api->SetValueF(nullptr, (GetPositionReg(key) + '\\' + name).c_str(), position.*point.*axis);
    return true;
}

bool TSCENE3D::RestoreCameraPosition(e3_NODE* cameraNode, const char* key)
{
    if (!key)
        return false;
    CAMERAPOS position;
    for (const auto& [name, point, axis] : POSITIONVALUES)
        position.*point.*axis =
            api->GetValueF(nullptr, (GetPositionReg(key) + '\\' + name).c_str(), 0);
    return RestoreCameraPosition(cameraNode, position);
}

// --- Standard views

POINT3D TSCENE3D::GetViewportAngles(int view)
{
    constexpr POINT3D SIDES[] = {{0, 0, 0},    {180, 0, 0}, {90, 90, 0},
                                 {90, 270, 0}, {270, 0, 0}, {90, 0, 0}};
    // Views of a corner: eight for each pair of angles, from all sides, then from below.
    constexpr float CORNERS[][2] = {{45, 35.264389f}, {45, 30}, {45, 45},
                                    {70, 20},         {43, 16}, {48, 32}};
    constexpr int FIRSTCORNER = 7, LAST = 54;

    POINT3D degrees;
    if (view >= 1 && view < FIRSTCORNER) {
        degrees = SIDES[view - 1];
    } else if (view >= FIRSTCORNER && view <= LAST) {
        const auto& [turn, rise] = CORNERS[(view - FIRSTCORNER) / 8];
        const int side = (view - FIRSTCORNER) % 8;
        const float turns[] = {360 - turn, turn, 180 - turn, 180 + turn};
        degrees = {turns[side % 4], side < 4 ? rise : 360 - rise, 0};
    }
    const auto radians = [](float v) {
        return static_cast<float>(2.0 * v * std::numbers::pi / 360);
    };
    return {radians(degrees.x), radians(degrees.y), radians(degrees.z)};
}
