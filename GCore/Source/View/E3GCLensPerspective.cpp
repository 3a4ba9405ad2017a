// The lens of cameras that see in perspective: depths are linear in 1 / z, and the side planes go
// through the eye.
#include "Graph/E3GCCamera.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"

#include <cmath>

void PLENS::Compute(e3_NODE* node, e3_CONTEXT* context)
{
    CAMERATRANSFORM::Compute(node, context);
    if (!camera)
        return;
    const double halfWidth = width / 2.0, halfHeight = height / 2.0;
    tanHalfFov = tan(camera->GetFOV() / 2.0);
    const int binding = camera->GetFOVBinding();
    const bool bindsHeight = binding == CAMERA_BINDING_HEIGHT ||
                             (binding == CAMERA_BINDING_MIN && halfWidth >= halfHeight) ||
                             (binding == CAMERA_BINDING_MAX && halfWidth <= halfHeight);
    const double bound = bindsHeight ? halfHeight : halfWidth;
    const double distance = bound / tanHalfFov; // of the screen, in pixels
    hfov2D = atan(halfWidth / distance);
    vfov2D = atan(halfHeight / distance);
    key.hfov2 = static_cast<float>(hfov2D);
    key.vfov2 = static_cast<float>(vfov2D);
    SetProjection(distance);

    if (nearDistance == farDistance)
        farDistance += 10;
    depthFactor = static_cast<float>(depthScale / (1 / farDistance - 1 / nearDistance));
    depthBias = static_cast<float>(depthOffset - depthFactor / nearDistance);
    if (node->scene->clipPlaneNode)
        CalcClipPlane(node->scene);
}

void PLENS::Perspective(RVert* records, int count, int stride)
{
    for (; count > 0; --count, records = NextRecord(records, stride))
        Store(*records, {focalLength * records->x / records->z + centerX,
                         focalLength * records->y / records->z + centerY,
                         depthFactor / records->z + depthBias});
}

void PLENS::Perspective(RVertex** records, int count)
{
    for (int i = 0; i < count; ++i)
        Perspective(records[i], 1, sizeof(RVertex));
}

void PLENS::Perspective(const POINT3D* points, RVert* out, int count, int stride)
{
    for (int i = 0; i < count; ++i, out = NextRecord(out, stride)) {
        WorldToCamera(&points[i], out);
        Perspective(out, 1, stride);
    }
}

void PLENS::Perspective(const MATRIX3D* matrix, const POINT3D* points, RVert* out, int count)
{
    MATRIX3D toScreen;
    toScreen.SetMul(*matrix, worldToCamera);
    toScreen.Scale({focalLength, focalLength, 1});
    const matrix3d fast(toScreen);
    for (int i = 0; i < count; ++i) {
        POINT3D p;
        fast.p_Transform(points[i], p);
        Store(out[i], {p.x / p.z + centerX, p.y / p.z + centerY, depthFactor / p.z + depthBias});
    }
}

void PLENS::WorldToView(_point3d& point)
{
    const _point3d p = worldToCamera.PointTransform(point);
    if (p.z == 0) {
        point = {};
        return;
    }
    const double unit = floatScreen ? 1 : FIXEDPOINT;
    point = {(p.x * focalLength / p.z + centerX) / unit, (p.y * focalLength / p.z + centerY) / unit,
             depthFactor / p.z + depthBias};
}

void PLENS::ViewToWorld(_point3d& point)
{
    const double unit = floatScreen ? 1 : FIXEDPOINT;
    const double shown = point.z - depthBias;
    const double depth = shown == 0 ? 0 : depthFactor / shown;
    point = cameraToWorld.PointTransform(_point3d((point.x * unit - centerX) / focalLength * depth,
                                                  (point.y * unit - centerY) / focalLength * depth,
                                                  depth));
}

double PLENS::GetHFov2() { return hfov2D; }

double PLENS::GetVFov2() { return vfov2D; }

bool PLENS::GetRAY(const POINT2D& point, RAY3D& ray)
{
    const double unit = floatScreen ? 1 : FIXEDPOINT;
    ray.origin = eye;
    cameraToWorld.v_Transform(_point3d((point.x * unit - centerX) / focalLength,
                                       (point.y * unit - centerY) / focalLength, 1),
                              ray.direction);
    ray.direction.Normalize();
    return true;
}

bool PLENS::InitHitTest(e3_HITTEST* hit)
{
    RAY3D beside;
    GetRAY({hit->x + LINETOLERANCE, hit->y + LINETOLERANCE}, beside);
    pickCosTolerance = Dot(hit->ray.direction, beside.direction);
    return true;
}

bool PLENS::HitLine(const MATRIX3D* matrix, const POINT3D* a, const POINT3D* b, e3_HITTEST* hit)
{
    _point3d onLine, onRay;
    return FindOnLine(matrix, a, b, *hit, onLine, onRay) &&
           Dot((onLine - hit->ray.origin).Normalize(), hit->ray.direction) >= pickCosTolerance &&
           TakeHit(onLine, *hit);
}
