// The roll of a camera node: how far its view is turned about the line of sight.
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCNode.h"
#include "Math/E3GCAngleAxis.h"

#include <algorithm>
#include <cmath>

// Where the up point of a view without roll lies: along +Z, or along +Y for a view along Z.
static POINT3D Upright(const POINT3D& direction)
{
    const float least = 0.0001f * std::min(direction.Length(), 1.0f); // tiny models have views, too
    const bool alongZ = std::abs(direction.x) < least && std::abs(direction.y) < least;
    return alongZ ? POINT3D(0, 1, 0) : POINT3D(0, 0, 1);
}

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
    up = eye + Upright(direction) * std::max(direction.Length(), 1.0f);
    turn.SetRotate(ANGLEAXISex(eye, direction, angle));
    toNode.Invert(world);
    up = toNode.PointTransform(turn.PointTransform(up));
    camera->SetUp(&up);
    return false;
}

// The angle from upright to the up point, both seen along the line of sight.
float e3_NODE::GetRoll()
{
    auto* camera = static_cast<e3_CAMERA*>(CastObject(e3_TYPE_CAMERA));
    if (!camera)
        return 0;
    MATRIX3D world;
    POINT3D eye, target, up;
    GetWorldMatrix(&world, e3_WORLD_EXTRA);
    camera->GetCameraPoints(&world, eye, target, up);
    const POINT3D direction = (target - eye).Normalize();
    const POINT3D across = Cross(direction, Upright(direction));
    return std::atan2(Dot(across, up - eye), Dot(Cross(across, direction), up - eye));
}
