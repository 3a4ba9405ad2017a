// The view's camera as the host's record, and back.
#include "GCore.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "V4CTeruInstance.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace
{

constexpr double SMALLEST = 1e-6; // field of view and orthographic scale
constexpr double WIDEST = 0.99 * std::numbers::pi;

// What a camera can make of the host's.
double FieldOfView(const V4CCameraInfo& info)
{
    return std::clamp(info.fieldOfView, SMALLEST, WIDEST);
}

CAMERA3D* CameraOf(e3_NODE* node)
{
    return node ? dynamic_cast<CAMERA3D*>(node->CastObject(e3_TYPE_CAMERA)) : nullptr;
}

// A camera that looks along +Y with its up towards -Z is shown upright.
void TurnUpright(MATRIX3D& frame)
{
    const auto isNothing = [](double value) { return std::abs(value) < 1e-8; };
    auto& [x, up, z, eye] = frame.m;
    if (x[0] == 1 && x[1] == 0 && x[2] == 0 && up[0] == 0 && isNothing(up[1]) && up[2] == -1 &&
        z[0] == 0 && z[1] == 1 && isNothing(z[2])) {
        x[0] = -1;
        up[2] = 1;
    }
}

// Where the camera stands, and how far it sees.
void ReadPlace(CAMERA3D& camera, e3_NODE* node, V4CCameraInfo& info)
{
    MATRIX3D view, frame;
    camera.GetWorldToView(node, &view);
    frame.SetM1(MATRIX3D(), view);
    std::memcpy(info.frame, frame.m, sizeof info.frame);

    POINT3D origin, target;
    camera.GetOrg(&origin);
    camera.GetTarget(&target);
    info.targetDistance = (target - origin).Length();

    float farClip = -1, nearClip = -1;
    camera.GetFarNearClip(farClip, nearClip);
    info.farClip = farClip;
    info.nearClip = nearClip;
}

void SetBinding(CAMERA3D& camera, const V4CCameraInfo& info)
{
    const bool isAbsolute = info.binding == V4E_BINDING_ABSOLUTE;
    camera.absoluteBinding = isAbsolute;
    camera.absoluteBindingScale = isAbsolute ? info.bindingReference : 1;
    if (isAbsolute)
        camera.SetFOVBinding(CAMERA_BINDING_WIDTH);
    else if (info.binding >= 0 && info.binding <= CAMERA_BINDING_HEIGHT)
        camera.SetFOVBinding(info.binding);
}

} // namespace

void V4CZQRenderContext::SetCamera(const V4CCameraInfo& info)
{
    e3_NODE* const node = scene ? scene->GetActiveCamera() : nullptr;
    CAMERA3D* const camera = CameraOf(node);
    if (!camera)
        return;
    if (info.clipValid)
        camera->SetFarNearClip(float(info.farClip), float(info.nearClip));
    else
        camera->SetFarNearClip(-1, -1);
    SetBinding(*camera, info);
    if (info.widthInPoints > 0)
        widthInPoints = info.widthInPoints;
    if (info.heightInPoints > 0)
        heightInPoints = info.heightInPoints;

    if (info.projection == V4E_PERSPECTIVE) {
        camera->SetOrtho(false);
        camera->SetFOV(float(FieldOfView(info)));
    } else if (info.projection == V4E_ORTHOGRAPHIC) {
        camera->SetOrtho(true);
        double zoom = 2 * std::max(info.orthographicScale, SMALLEST);
        if (camera->absoluteBinding && widthInPoints > 0)
            zoom /= widthInPoints;
        e3SetFloat(camera, e3_PARAM_CAMERAZOOM, float(zoom));
    }
    if (V4CWqScene* const script = GetWqScene())
        script->UpdateCurrentCamera(info.widthInPoints, info.heightInPoints);

    MATRIX3D frame(&info.frame[0][0], 16);
    TurnUpright(frame);
    const POINT3D origin, target{0, 0, float(info.targetDistance)}, up{0, 1, 0};
    camera->SetOrg(&origin);
    camera->SetTarget(&target);
    camera->SetUp(&up);
    node->SetMatrix(&frame, false);
    if (const V4CTeruInstance* const owner = GetInstance(); owner && owner->GetForceUprightCamera())
        node->SetRoll(0);
    DirtyViews();
}

void V4CZQRenderContext::GetCamera(V4CCameraInfo& info)
{
    e3_NODE* const node = viewport ? viewport->cameraNode.get() : nullptr;
    CAMERA3D* const camera = CameraOf(node);
    if (!camera)
        return;
    ReadPlace(*camera, node, info);
    if (info.farClip == -1 && info.nearClip == -1)
        info.clipValid = false;

    const int binding = camera->GetFOVBinding();
    if (camera->absoluteBinding)
        info.binding = V4E_BINDING_ABSOLUTE;
    else if (binding >= 0 && binding <= CAMERA_BINDING_HEIGHT)
        info.binding = binding;

    info.fieldOfView = camera->GetFOV();
    if (camera->IsOrtho()) {
        info.projection = V4E_ORTHOGRAPHIC;
        info.orthographicScale = e3GetFloat(camera, e3_PARAM_CAMERAZOOM) * 0.5;
        if (camera->absoluteBinding && widthInPoints > 0)
            info.orthographicScale *= widthInPoints;
    } else {
        info.projection = V4E_PERSPECTIVE;
        info.bindingReference = camera->absoluteBinding ? camera->absoluteBindingScale : 0;
    }
}

void V4CZQRenderContext::GetNodeCamera(V4CCameraInfo& info)
{
    auto* const node = static_cast<e3_NODE*>(info.node);
    CAMERA3D* const camera = CameraOf(node);
    if (!camera)
        return;
    ReadPlace(*camera, node, info);
    info.projection = camera->IsOrtho() ? V4E_ORTHOGRAPHIC : V4E_PERSPECTIVE;
    info.fieldOfView = camera->GetFOV();
    info.orthographicScale = e3GetFloat(camera, e3_PARAM_CAMERAZOOM) * 0.5;
    if (const int binding = camera->GetFOVBinding();
        binding >= 0 && binding <= CAMERA_BINDING_HEIGHT)
        info.binding = binding;
    info.bindingReference = 1;
}

// From perspective, the view keeps its size at the target.
void V4CZQRenderContext::SwitchProjection()
{
    e3_NODE* const node = scene->GetActiveCamera();
    CAMERA3D* const camera = CameraOf(node);
    if (!camera)
        return;
    const bool becomesOrtho = !camera->IsOrtho();
    camera->SetOrtho(becomesOrtho);
    if (becomesOrtho) {
        _point3d eye, target, up;
        scene->GetCameraPoints(node, eye, target, up, nullptr);
        const double length = (target - eye).Length();
        const double distance = length > 0 ? length : 1;
        const double size = 2 * distance * std::tan(camera->GetFOV() / 2);
        if (size > 0)
            e3SetFloat(camera, e3_PARAM_CAMERAZOOM, float(2 / size));
    }
    DirtyViews();
}

// The size of what an orthographic camera shows doesn't depend on where it stands.
void V4CZQRenderContext::FitZoom(e3_NODE& node)
{
    CAMERA3D* const camera = CameraOf(scene->GetActiveCamera());
    if (!camera || !camera->IsOrtho())
        return;
    MATRIX3D world;
    node.GetWorldMatrix(&world, 0);
    BOX3D box;
    if (!node.GetBoundingBox(&box, &world, nullptr, e3_FILTER_RENDERABLES))
        return;
    const float diagonal = (box.max - box.min).Length();
    if (diagonal > 0)
        e3SetFloat(camera, e3_PARAM_CAMERAZOOM, 2 / diagonal * 0.8f);
}

void V4CZQRenderContext::GetSuggestedCamera(V4CCameraInfo& info)
{
    if (!scene)
        return;
    e3_ZOOM request;
    request.flags = e3_ZOOM_VISIBLE | e3_ZOOM_NOVIEW | e3_ZOOM_FITGRID;
    scene->Zoom(viewport, &request);
    FitZoom(*scene);
    GetCamera(info);
    info.nearClip = info.farClip = -1;
}

bool V4CTeruInstance::GetStandardCamera(V4CCameraInfo* info)
{
    V4CWqScene* const scene = GetWqScene();
    if (!scene || !info)
        return false;
    POINT3D min, max;
    scene->GetBoundingBox(&min, &max);
    const POINT3D size = max - min;
    const POINT3D centre = min + size * 0.5f;
    const double radius = 0.5 * size.Length();
    const double distance = radius * 1.7 / std::tan(FieldOfView(*info) * 0.5);

    // The rows of the frame; the eye stands at the distance against the direction of view.
    constexpr double h = float(std::numbers::sqrt2 * 0.5);
    static constexpr double VIEWS[][3][3] = {
        {{0, 1, 0}, {0, 0, 1}, {1, 0, 0}},
        {{0, -1, 0}, {0, 0, 1}, {-1, 0, 0}},
        {{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}},
        {{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}},
        {{1, 0, 0}, {0, 0, 1}, {0, -1, 0}},
        {{-1, 0, 0}, {0, 0, 1}, {0, 1, 0}},
        {{h, -h, 0}, {-0.5, -0.5, h}, {-0.5, -0.5, -h}},
    };
    const int id = info->standardView;
    const bool isKnown = id >= 0 && id < int(std::size(VIEWS));
    for (int axis = 0; axis < 3; ++axis) {
        info->frame[axis][axis] = 1;
        info->frame[3][axis] = centre[axis];
        if (!isKnown)
            continue;
        for (int row = 0; row < 3; ++row)
            info->frame[row][axis] = VIEWS[id][row][axis];
        info->frame[3][axis] -= distance * VIEWS[id][2][axis];
    }
    info->frame[3][3] = 1;
    info->orthographicScale = radius > 0 ? 1 / (4 * radius) : 1;
    if (isKnown)
        info->targetDistance = distance;
    return isKnown;
}
