// How a drag of the mouse moves the camera. The engine turns, pans and zooms; what is here keeps
// the camera upright: the orbit around the target, and walking on the floor, which is the world's
// x-y plane.
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCNode.h"
#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqNavigationEventHandler.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace
{

constexpr _point3d UPWARDS(0, 0, 1);

// The eye moves on a sphere around the target, but not over its poles.
void Orbit(const V4CNavInfo& info)
{
    constexpr double TURN = 6, RISE = 4.5; // radians for a drag across the whole view
    constexpr double STEEPEST = 0.999 * std::numbers::pi / 2;
    if (!info.camera)
        return;
    const _point3d offset = info.position - info.target;
    const double distance = offset.Length();
    const double across = std::hypot(offset.x, offset.y);
    _point3d side = offset;
    if (across < 1e-6 * distance) // from straight above or below: keep the top of the picture there
        side = offset.z > 0 ? info.position - info.up : info.up - info.position;

    const double azimuth = std::atan2(side.y, side.x) - TURN * info.dx / info.canvasWidth;
    const double elevation = std::clamp(
        std::atan2(offset.z, across) + RISE * info.dy / info.canvasHeight, -STEEPEST, STEEPEST);
    const _point3d direction(std::cos(azimuth) * std::cos(elevation),
                             std::sin(azimuth) * std::cos(elevation), std::sin(elevation));
    const POINT3D eye(info.inverseWorldMatrix.PointTransform(info.target + direction * distance));
    info.camera->SetOrg(&eye);
    info.cameraNode->SetRoll(0);
}

// --- Walking

constexpr double TURNSPEED = 0.0025; // radians a pixel

void Slide(const V4CNavInfo& info, const _point3d& direction, double metres)
{
    const double unit = info.scene->unitScale ? info.scene->unitScale : 1; // metres
    MATRIX3D matrix;
    matrix.SetTranslate(direction * (metres / unit));
    info.cameraNode->Transform(&matrix, true);
}

void Turn(const V4CNavInfo& info, const _point3d& axis, double pixels)
{
    MATRIX3D matrix;
    matrix.SetRotate(info.position, axis, pixels * TURNSPEED);
    info.cameraNode->Transform(&matrix, true);
}

_point3d Left(const V4CNavInfo& info)
{
    return Cross((info.position - info.target).Normalize(), UPWARDS).Normalize();
}

} // namespace

void V4CWqNavigationEventHandler::RotateLogic(const V4CNavInfo& info)
{
    if (info.upright)
        Orbit(info);
    else
        info.scene->ChangeView(info.viewport, VIEW_TRACKBALL, info.dx, info.dy);
}

void V4CWqNavigationEventHandler::PanLogic(const V4CNavInfo& info)
{
    info.scene->ChangeView(info.viewport, VIEW_PAN, info.dx, info.dy);
}

void V4CWqNavigationEventHandler::ZoomLogic(const V4CNavInfo& info)
{
    if (!info.camera)
        return;
    if (info.camera->IsOrtho()) {
        constexpr double RATE = 4; // a drag over the whole height: e to this power
        const double factor = std::exp(RATE * info.dy / info.canvasHeight);
        if (info.scene->ChangeView(info.viewport, VIEW_ZOOM, static_cast<float>(factor), 0))
            info.camera->absoluteBindingScale /= factor;
        return;
    }
    constexpr float TWICE = 150; // pixels for twice the distance
    const float factor = 1 + std::abs(info.dy) / TWICE;
    info.scene->ChangeView(info.viewport, VIEW_ZOOM, info.dy > 0 ? factor : 1 / factor, 0);
}

void V4CWqNavigationEventHandler::WalkLogic(const V4CNavInfo& info)
{
    constexpr double SPEED = 0.06; // metres a pixel
    const _point3d backwards(info.position.x - info.target.x, info.position.y - info.target.y, 0);
    if (const double length = backwards.Length(); length > 0)
        Slide(info, backwards / length, info.dy * SPEED);
    Turn(info, UPWARDS, -info.dx);
    info.cameraNode->SetRoll(0);
}

void V4CWqNavigationEventHandler::StrafeLogic(const V4CNavInfo& info)
{
    constexpr double SPEED = 0.03;
    Slide(info, Left(info), -info.dx * SPEED);
    Slide(info, UPWARDS, -info.dy * SPEED);
    info.cameraNode->SetRoll(0);
}

void V4CWqNavigationEventHandler::TiltLogic(const V4CNavInfo& info)
{
    Turn(info, Left(info), info.dy);
    Turn(info, UPWARDS, -info.dx);
    info.cameraNode->SetRoll(0);
}
