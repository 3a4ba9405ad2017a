// The lens of orthographic cameras: a world unit has the same size at any depth, depths are linear,
// and all pick rays are parallel.
#include "Graph/E3GCCamera.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"

#include <algorithm>

void OLENS::Compute(e3_NODE* node, e3_CONTEXT* context)
{
    CAMERATRANSFORM::Compute(node, context);
    if (!camera)
        return;
    const double midX = width * 0.5, midY = height * 0.5;
    const int binding = camera->GetFOVBinding();
    double scale = binding == CAMERA_BINDING_MIN      ? std::min(midX, midY)
                   : binding == CAMERA_BINDING_MAX    ? std::max(midX, midY)
                   : binding == CAMERA_BINDING_HEIGHT ? midY
                                                      : midX; // pixels for a unit
    float zoom = 1;
    camera->GetParam(e3_PARAM_CAMERAZOOM, reinterpret_cast<e3_WORD>(&zoom), e3_VALUE_FLOAT);
    if (zoom > 0)
        scale *= zoom;
    SetProjection(scale);
    key.hfov2 = key.vfov2 = focalLength / (floatScreen ? 1 : FIXEDPOINT);

    if (nearDistance == farDistance)
        farDistance += 10;
    depthFactor = static_cast<float>(depthScale / (farDistance - nearDistance));
    depthBias = static_cast<float>(depthOffset - nearDistance * depthFactor);
    cameraToScreen.SetScale({focalLength, focalLength, depthFactor});
    cameraToScreen.MoveTo({centerX, centerY, depthBias});
    worldToScreen.SetMul(worldToCamera, cameraToScreen);
    screenToWorld.Invert(worldToScreen);
    if (node->scene->clipPlaneNode)
        CalcClipPlane(node->scene);
}

void OLENS::Perspective(RVert* records, int count, int stride)
{
    for (; count > 0; --count, records = NextRecord(records, stride))
        Store(*records, {focalLength * records->x + centerX, focalLength * records->y + centerY,
                         depthFactor * records->z + depthBias});
}

void OLENS::Perspective(RVertex** records, int count)
{
    for (int i = 0; i < count; ++i)
        Perspective(records[i], 1, sizeof(RVertex));
}

void OLENS::Perspective(const POINT3D* points, RVert* out, int count, int stride)
{
    for (int i = 0; i < count; ++i, out = NextRecord(out, stride))
        Store(*out, worldToScreen.PointTransform(points[i]));
}

void OLENS::Perspective(const MATRIX3D* matrix, const POINT3D* points, RVert* out, int count)
{
    MATRIX3D toScreen;
    toScreen.SetMul(*matrix, worldToScreen);
    for (int i = 0; i < count; ++i)
        Store(out[i], toScreen.PointTransform(points[i]));
}

void OLENS::WorldToView(_point3d& point)
{
    const double unit = floatScreen ? 1 : FIXEDPOINT;
    point = worldToScreen.PointTransform(point);
    point.x /= unit;
    point.y /= unit;
}

void OLENS::ViewToWorld(_point3d& point)
{
    const double unit = floatScreen ? 1 : FIXEDPOINT;
    point = screenToWorld.PointTransform(_point3d(point.x * unit, point.y * unit, point.z));
}

// From the plane through the eye, where the depth is 0.
bool OLENS::GetRAY(const POINT2D& point, RAY3D& ray)
{
    ray.origin = {point.x, point.y, depthBias};
    ViewToWorld(ray.origin);
    ray.direction = (target - eye).Normalize();
    return true;
}

bool OLENS::InitHitTest(e3_HITTEST* hit)
{
    RAY3D beside;
    GetRAY({hit->x + LINETOLERANCE, hit->y + LINETOLERANCE}, beside);
    pickTolerance = (beside.origin - hit->ray.origin).Length();
    return true;
}

bool OLENS::HitLine(const MATRIX3D* matrix, const POINT3D* a, const POINT3D* b, e3_HITTEST* hit)
{
    _point3d onLine, onRay;
    return FindOnLine(matrix, a, b, *hit, onLine, onRay) &&
           (onLine - onRay).Length() < pickTolerance && TakeHit(onLine, *hit);
}
