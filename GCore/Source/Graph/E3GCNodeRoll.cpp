// The roll of a camera node: how far its view is turned about the line of sight.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "Graph/E3GCCamera.h"
#include "Graph/E3GCNode.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCViewMatrix.h"
#include "Scene/E3GCScene.h"

// Upright means that the up point lies above the eye: along +Z, or along +Y for a view along Z.
bool e3_NODE::SetRoll(float angle)
{
    auto* camera = static_cast<e3_CAMERA*>(CastObject(e3_TYPE_CAMERA));
    if (!camera)
        return false;
    MATRIX3D world, toNode, turn;
    POINT3D eye, target, up;
    GetWorldMatrix(&world, e3_WORLD_EXTRA);
    camera->GetCameraPoints(&world, eye, target, up);
    const POINT3D direction = target - eye;
    const float distance = std::max(direction.Length(), 1.0f);
    const bool alongZ = std::abs(direction.x) < 0.0001f && std::abs(direction.y) < 0.0001f;
    up = eye + (alongZ ? POINT3D(0, distance, 0) : POINT3D(0, 0, distance));
    turn.SetRotate(ANGLEAXISex(eye, direction, angle));
    toNode.Invert(world);
    up = toNode.PointTransform(turn.PointTransform(up));
    camera->SetUp(&up);
    return false;
}

float e3_NODE::GetRoll()
{
    if (!scene)
        return 0;
    MATRIX3D world, view, turn;
    POINT3D eye, target, up;
    scene->GetCameraPoints(this, eye, target, up, &world);
    GetMatrixFromUpDir(turn, POINT3D(), target - eye, up - eye);
    view.SetTranslate(-eye);
    view.Transform(turn);
    const POINT3D z = view.PointTransform(world.PointTransform(POINT3D(0, 0, 1)));
    const double angle = z.x == 0 && z.z == 0 ? GetAngleByXY(0, z.y) : GetAngleByXY(z.x, z.z);
    return static_cast<float>(angle + std::numbers::pi / 2 - 2 * std::numbers::pi);
}
