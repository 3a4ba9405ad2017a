// A camera's points as matrices: what lenses look through, where the icon stands, and the mending
// of up points that give no direction.
#include "Foundation/E3CContext.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCNode.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCMatrix3d.h"
#include "Math/E3GCViewMatrix.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace
{

constexpr double PI = std::numbers::pi;

// The eye moves to the origin before the world turns.
template<typename Point>
void WorldToView(const Point& eye, const Point& look, const Point& top, MATRIX3D* matrix)
{
    MATRIX3D rotation;
    GetMatrixFromUpDir(rotation, Point(), look - eye, top - eye);
    matrix->SetTranslate(-eye);
    matrix->Transform(rotation);
}

POINT3D Direction(const POINT3D& from, const POINT3D& to)
{
    POINT3D direction = to - from;
    direction.Normalize();
    direction.Round(0.000001f);
    return direction;
}

} // namespace

void CAMERA3D::GetWorldToView(const POINT3D& eye, const POINT3D& look, const POINT3D& top,
                              MATRIX3D* matrix)
{
    WorldToView(eye, look, top, matrix);
}

void CAMERA3D::GetWorldToView(const _point3d& eye, const _point3d& look, const _point3d& top,
                              MATRIX3D* matrix)
{
    WorldToView(eye, look, top, matrix);
}

void CAMERA3D::GetWorldToView(e3_NODE* node, MATRIX3D* matrix)
{
    if (!matrix)
        return;
    POINT3D eye, look, top;
    if (scene) {
        scene->GetCameraPoints(node, eye, look, top, nullptr);
    } else {
        MATRIX3D world;
        if (node)
            node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
        GetCameraPoints(&world, eye, look, top);
    }
    GetWorldToView(eye, look, top, matrix);
}

bool CAMERA3D::GetCameraPoints(const MATRIX3D* matrix, POINT3D& eye, POINT3D& look, POINT3D& top)
{
    const MATRIX3D place = matrix ? *matrix : MATRIX3D();
    eye = place.PointTransform(origin);
    top = place.PointTransform(up);
    look = targetNode ? targetNode.GetPlace() : place.PointTransform(target);
    return true;
}

bool CAMERA3D::GetCameraPoints(const MATRIX3D* matrix, _point3d& eye, _point3d& look, _point3d& top)
{
    const MATRIX3D place = matrix ? *matrix : MATRIX3D();
    eye = place.PointTransform(_point3d(origin));
    top = place.PointTransform(_point3d(up));
    look = targetNode ? _point3d(targetNode.GetPlace()) : place.PointTransform(_point3d(target));
    return true;
}

// The model of the icon looks along +y with its top towards +z.
void CAMERA3D::GetCameraMatrix(e3_VIEWPORT* viewport, const MATRIX3D* matrix, MATRIX3D& out)
{
    POINT3D eye, look, top;
    GetCameraPoints(matrix, eye, look, top);
    float size = TSCENE3D::CalcWidgetScaleFactor(viewport, eye, 10) * 4;
    if (scene)
        size *= scene->exportScale;
    out.SetScale({size, size, size});
    out.Rotate(POINT3D(static_cast<float>(PI / 2), 0, static_cast<float>(PI)));
    MATRIX3D view, viewToWorld;
    GetMatrixFromUpDir(view, POINT3D(), look - eye, top - eye);
    viewToWorld.Invert(view);
    out.Transform(viewToWorld);
    out.Offset(eye);
}

bool CAMERA3D::PostProcess(e3_NODE* node, e3_CONTEXT* context)
{
    if (up != target && up != origin && Direction(origin, up) != Direction(origin, target))
        return true;
    if (context) {
        wchar_t nodeName[256] = L"";
        if (node)
            node->GetNameW(nodeName, 255);
        context->Message(nullptr,
                         L"Camera \"%s\" is invalid: Up camera point lies on Org->Target vector",
                         nodeName);
    }
    const float distance = (target - origin).Length();
    if (distance == 0) {
        if (context)
            context->Message(nullptr, L"Second point are invalid: zero length direction vector");
        return true;
    }

    // The view takes some roll all the same; its up direction becomes the camera's.
    MATRIX3D world, view, viewToWorld, worldToNode;
    if (node)
        node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
    _point3d eye, look, top;
    GetCameraPoints(&world, eye, look, top);
    GetWorldToView(eye, look, top, &view);
    viewToWorld.Invert(view);
    worldToNode.Invert(world);
    _point3d below = view.PointTransform(eye);
    below.y -= distance;
    POINT3D down = POINT3D(worldToNode.PointTransform(viewToWorld.PointTransform(below))) - origin;
    up = origin - down.Normalize() * distance;
    if (context)
        context->Message(nullptr, L"Camera 'Up' point was replaced");
    return true;
}

void CAMERA3D::CheckUP()
{
    const float upLength = (up - origin).Length();
    if (targetNode || upLength == 0)
        return;
    const float lookLength = (target - origin).Length();
    POINT3D look = target - origin, top = up - origin;
    float cosine = Dot(look.Normalize(), top.Normalize());
    if (!(cosine < 0.9f))
        return;
    cosine = std::max(cosine, -1.0f); // opposite directions may come out just below
    const float angle = static_cast<float>(PI - static_cast<float>(std::acos(double(cosine))));
    MATRIX3D turn;
    turn.SetRotate(ANGLEAXISex(POINT3D(), look, angle));
    const POINT3D turned = origin + turn.PointTransform(up - origin) * (lookLength / upLength);
    SetUp(&turned);
}
