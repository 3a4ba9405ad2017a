// What perspective and orthographic lenses share: the way into camera space, outcodes, and the near
// and far distances that the scene's extent gives.
#include "View/E3GCLens.h"

#include "common/Saturate.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCLight.h"
#include "Math/E3GCBox.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "Scene/E3GCSceneGeometry.h"
#include "View/E3GCHitTest.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace
{

// An automatic near distance is never less than this share of the far one: depths would get coarse.
// Whoever stands in a room of a large site still sees its walls.
constexpr double NEARSHARE = 1.0 / 10'000;

// What the view must hold, in camera space. Boxes behind the eye don't count.
class EXTENT
{
public:
    explicit EXTENT(const MATRIX3D& worldToCamera) : worldToCamera(worldToCamera) {}

    void Include(const BOX3D& box)
    {
        BOX3D seen;
        AddBox(seen, box, &worldToCamera);
        const bool isInFront = seen.max.z > 0;
        if (bounds.max.z > 0) {
            if (isInFront)
                bounds.Add(seen);
        } else if (isInFront || bounds.IsEmpty()) {
            bounds = seen;
        }
    }

    const BOX3D& Bounds() const { return bounds; }

private:
    const MATRIX3D& worldToCamera;
    BOX3D bounds;
};

// Cameras and lights have icons, which are drawn outside of the scene's own bounds.
bool GetIconBounds(e3_NODE* node, BOX3D& box)
{
    auto* const camera = static_cast<CAMERA3D*>(node->CastObject(e3_TYPE_CAMERA));
    auto* const light = static_cast<LIGHT3D*>(node->CastObject(e3_TYPE_LIGHT));
    if (!light && (!camera || node->flags & e3_FLAG_AUXILIARY))
        return false;
    MATRIX3D world;
    node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
    return camera ? node->scene->GetCameraBounds(&world, camera, box)
                  : node->scene->GetLightBounds(&world, light, box);
}

// Collects the outcodes of points into a clip result.
class CLIPRESULT
{
public:
    void Add(int code)
    {
        all &= code;
        any |= code;
    }
    int Answer() const { return !any ? 0 : all ? CLIP_OUTSIDE : any | CLIP_PARTLY; }

private:
    int all = CLIP_PLANES;
    int any = 0;
};

} // namespace

int CAMERATRANSFORM::Clip(const POINT3D& point)
{
    int code = (point.z < nearClip ? CLIP_NEAR : 0) | (point.z > farClip ? CLIP_FAR : 0);
    for (int k = 0; k < 4; ++k)
        if (sidePlanes[k].Distance(point) < 0)
            code |= CLIP_SIDE0 << k;
    if (userPlaneOn && userPlane.Distance(point) < 0)
        code |= CLIP_USERPLANE;
    return code;
}

int CAMERATRANSFORM::ClipPoints(const MATRIX3D* matrix, const POINT3D* points, int count)
{
    MATRIX3D toCamera = matrix ? *matrix : MATRIX3D();
    toCamera.Transform(worldToCamera);
    CLIPRESULT result;
    for (int i = 0; i < count; ++i)
        result.Add(Clip(toCamera.PointTransform(points[i])));
    return result.Answer();
}

int CAMERATRANSFORM::Clip(const MATRIX3D* matrix, const BOX3D& box)
{
    POINT3D corners[8];
    GetBoundPoints(&box.min, &box.max, corners);
    return ClipPoints(matrix, corners, 8);
}

void CAMERATRANSFORM::WorldToCamera(const POINT3D* in, POINT3D* out)
{
    *out = worldToCamera.PointTransform(*in);
}

void CAMERATRANSFORM::CameraToWorld(const POINT3D* in, POINT3D* out)
{
    *out = cameraToWorld.PointTransform(*in);
}

void CAMERATRANSFORM::WorldToCamera(const _point3d* in, _point3d* out)
{
    *out = worldToCamera.PointTransform(*in);
}

void CAMERATRANSFORM::CameraToWorld(const _point3d* in, _point3d* out)
{
    *out = cameraToWorld.PointTransform(*in);
}

int CAMERATRANSFORM::WorldToCameraAndClip(const POINT3D* points, RVert* out, int count, int stride)
{
    return XToCameraAndClip(&worldToCamera, points, out, count, stride);
}

int CAMERATRANSFORM::LocalToCameraAndClip(const MATRIX3D* matrix, const POINT3D* points, RVert* out,
                                          int count, int stride)
{
    if (!matrix)
        return XToCameraAndClip(&worldToCamera, points, out, count, stride);
    MATRIX3D toCamera;
    toCamera.SetMul(*matrix, worldToCamera);
    return XToCameraAndClip(&toCamera, points, out, count, stride);
}

int CAMERATRANSFORM::XToCameraAndClip(const MATRIX3D* matrix, const POINT3D* points, RVert* out,
                                      int count, int stride)
{
    CLIPRESULT result;
    for (int i = 0; i < count; ++i, out = NextRecord(out, stride)) {
        static_cast<POINT3D&>(*out) = matrix->PointTransform(points[i]);
        const int code = Clip(*out) & CLIP_PLANES;
        out->clip = static_cast<uint8_t>(code | (out->clip & CLIP_CALLER));
        result.Add(code);
    }
    return result.Answer();
}

POINT3D CAMERATRANSFORM::GetDirectionVector() { return POINT3D(target - eye); }

POINT3D CAMERATRANSFORM::GetOrigin() { return POINT3D(eye); }

bool CAMERATRANSFORM::HitPoint(const MATRIX3D* matrix, const POINT3D* point, e3_HITTEST* hit)
{
    constexpr float REACH = 2; // pixels to each side
    const POINT3D place = matrix ? matrix->PointTransform(*point) : *point;
    RVert record;
    if (WorldToCameraAndClip(&place, &record, 1, sizeof record) & CLIP_OUTSIDE)
        return false;
    POINT3D onScreen = place;
    WorldToView(onScreen);
    if (!(std::abs(hit->x - onScreen.x) < REACH && std::abs(hit->y - onScreen.y) < REACH))
        return false;
    const double depth = (_point3d(place) - hit->ray.origin).Length();
    if (!(depth < hit->hit.depth))
        return false;
    hit->hit.depth = depth;
    hit->hit.point = place;
    hit->hit.normal = {};
    return true;
}

// The plane's node spans it with its x and y axes, and its normal is y x x: its square may have no
// size yet.
const PLANE3D* CAMERATRANSFORM::CalcClipPlane(TSCENE3D* scene)
{
    if (!scene->clipPlaneNode)
        return &userPlane;
    MATRIX3D toCamera;
    scene->clipPlaneNode->GetWorldMatrix(&toCamera, e3_WORLD_EXTRA);
    toCamera.Transform(worldToCamera);
    toCamera.NoScale();
    const POINT3D x = toCamera.VectorTransform(POINT3D(1, 0, 0));
    const POINT3D y = toCamera.VectorTransform(POINT3D(0, 1, 0));
    if (_CalcABCDf(y, x, POINT3D(), userPlane.abc, userPlane.d))
        userPlane.d = -Dot(userPlane.abc, toCamera.PointTransform(POINT3D()));
    return &userPlane;
}

void CAMERATRANSFORM::Compute(e3_NODE* node, e3_CONTEXT* context)
{
    width = std::max(width, 1);
    height = std::max(height, 1);
    key.widthF = static_cast<float>(width);
    key.heightF = static_cast<float>(height);
    cameraNode = node;
    camera = node ? static_cast<e3_CAMERA*>(node->CastObject(e3_TYPE_CAMERA)) : nullptr;
    if (!camera)
        return; // the last view stays

    _point3d up;
    node->scene->GetCameraPoints(node, eye, target, up, nullptr);
    camera->GetWorldToView(eye, target, up, &viewMatrix);
    worldToCamera = viewMatrix;
    worldToCamera.Scale({-1, -1, 1});
    viewMatrixInverse.Invert(viewMatrix);
    cameraToWorld.Invert(worldToCamera);

    camera->GetFarNearClip(farClip, nearClip);
    if (farClip > 0 && farClip > nearClip) {
        if (!IsOrtho() && nearClip <= 0)
            nearClip = static_cast<float>(farClip * NEARSHARE);
        farDistance = farClip;
        nearDistance = nearClip;
    } else {
        FitDistances(context);
    }
    depthRange = static_cast<float>(farDistance - nearDistance);

    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column)
            key.worldToCameraF[row][column] = static_cast<float>(worldToCamera.m[row][column]);
    key.worldToCameraF[0][3] = static_cast<float>(nearDistance);
    key.worldToCameraF[1][3] = static_cast<float>(farDistance);
    key.worldToCameraF[2][3] = IsOrtho() ? 1.0f : 0.0f;
}

// Near and far distance around all that can be seen.
void CAMERATRANSFORM::FitDistances(e3_CONTEXT* context)
{
    TSCENE3D* scene = cameraNode->scene;
    if (!scene->viewBoxCount &&
        !(scene->boundsValid && scene->sceneFlags & SCENE_FLAG_VIEWVOLUMEVALID))
        scene->CalcViewVolume(context);
    if (scene->viewBoxCount) {
        EXTENT extent(worldToCamera);
        for (int i = 0; i < scene->viewBoxCount; ++i)
            extent.Include(scene->viewBoxes[i]);
        if (scene->render->switches & RENDER_SWITCH_LIGHTS)
            for (e3_NODE* node : e3Each<e3_NODE>(scene->nodeList))
                if (BOX3D icon; GetIconBounds(node, icon))
                    extent.Include(icon);
        if (e3_NODE* plane = scene->clipPlaneNode; plane && plane->object) {
            MATRIX3D world;
            plane->GetWorldMatrix(&world, e3_WORLD_EXTRA);
            BOX3D box;
            if (plane->object->GetBoundingBox(&box, &world, context))
                extent.Include(box);
        }

        const BOX3D& bounds = extent.Bounds();
        nearDistance = bounds.min.z;
        farDistance = bounds.max.z;
        double across = std::max(bounds.max.x - bounds.min.x, bounds.max.y - bounds.min.y);
        if (across == 0) // a single point, or nothing yet
            across = farDistance;
        if (farDistance - nearDistance < across / 10) { // a flat scene
            farDistance += across / 20;
            nearDistance -= across / 20;
        }
    }
    if (!(farDistance > 0)) { // nothing in front of the eye
        farDistance = farClip = 1;
        nearDistance = nearClip = 0.001f;
        return;
    }
    farClip = static_cast<float>(farDistance);
    nearClip = static_cast<float>(farDistance * NEARSHARE);
    if (nearDistance < nearClip)
        nearDistance = nearClip;
    else
        nearClip = static_cast<float>(nearDistance);
}

void CAMERATRANSFORM::SetProjection(double pixels)
{
    const float unit = floatScreen ? 1 : FIXEDPOINT;
    focalLength = static_cast<float>(pixels) * unit;
    centerX = width * 0.5f * unit;
    centerY = height * 0.5f * unit;
    if (windowActive) {
        centerX += windowOffsetX * width * 0.5f * unit;
        centerY += windowOffsetY * height * 0.5f * unit;
        focalLength *= windowScaleX;
    }

    // What the edges of the screen show, at depth 1 or, when orthographic, everywhere.
    const float left = centerX / focalLength, right = width * unit / focalLength - left;
    const float top = centerY / focalLength, bottom = height * unit / focalLength - top;
    const auto plane = [this](float x, float y, float edge) {
        return IsOrtho() ? PLANE3D{{x, y, 0}, edge} : PLANE3D{POINT3D(x, y, edge).Normalize()};
    };
    sidePlanes[0] = plane(1, 0, left);
    sidePlanes[1] = plane(-1, 0, right);
    sidePlanes[2] = plane(0, 1, top);
    sidePlanes[3] = plane(0, -1, bottom);
}

void CAMERATRANSFORM::ShowSameWindow(const CAMERATRANSFORM& other)
{
    windowActive = other.windowActive;
    windowOffsetX = other.windowOffsetX;
    windowOffsetY = other.windowOffsetY;
    windowScaleX = other.windowScaleX;
    windowScaleY = other.windowScaleY;
}

void CAMERATRANSFORM::Store(RVert& record, const POINT3D& projected) const
{
    if (floatScreen) {
        static_cast<POINT3D&>(record) = projected;
        return;
    }
    record.x = std::bit_cast<float>(Saturate<int32_t>(projected.x));
    record.y = std::bit_cast<float>(Saturate<int32_t>(projected.y));
    record.z = std::bit_cast<float>(Saturate<int32_t>(projected.z));
}

void CAMERATRANSFORM::WorldToView(POINT3D& point)
{
    _point3d precise = point;
    WorldToView(precise);
    point = POINT3D(precise);
}

void CAMERATRANSFORM::ViewToWorld(POINT3D& point)
{
    _point3d precise = point;
    ViewToWorld(precise);
    point = POINT3D(precise);
}

bool CAMERATRANSFORM::FindOnLine(const MATRIX3D* matrix, const POINT3D* a, const POINT3D* b,
                                 const e3_HITTEST& hit, _point3d& onLine, _point3d& onRay)
{
    if (!a || !b)
        return false;
    const _point3d from = matrix ? matrix->PointTransform(_point3d(*a)) : *a;
    const _point3d to = matrix ? matrix->PointTransform(_point3d(*b)) : *b;
    double alongLine = 0, alongRay = 0;
    return LineToLineDistance(from, to, hit.ray.origin, hit.ray.origin + hit.ray.direction, &onLine,
                              &onRay, &alongLine, &alongRay) &&
           alongLine >= 0 && alongLine <= 1 && alongRay >= 0 &&
           static_cast<float>((onLine - hit.ray.origin).Length()) < hit.hit.depth;
}

bool CAMERATRANSFORM::TakeHit(const _point3d& onLine, e3_HITTEST& hit)
{
    hit.hit.point = POINT3D(onLine);
    hit.hit.normal = {};
    hit.hit.depth = static_cast<float>((onLine - hit.ray.origin).Length());
    return true;
}
