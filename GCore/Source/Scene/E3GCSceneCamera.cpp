// The cameras of a scene.
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCLight.h"
#include "Scene/E3GCScene.h"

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
    GetCameraPoints(node, preciseEye, preciseTarget, preciseUp, matrix);
    eye = POINT3D(preciseEye);
    target = POINT3D(preciseTarget);
    up = POINT3D(preciseUp);
    return true;
}
