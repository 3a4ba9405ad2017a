// What the scene knows of the icons of lights and cameras: how a ray hits one, and the room that
// the view keeps for them.
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCIcons.h"
#include "Graph/E3GCLight.h"
#include "Math/E3GCBox.h"
#include "Math/E3GCMatrix3d.h"
#include "Mesh/E3GCRayGeometry.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"
#include "View/E3GCViewport.h"

#include <algorithm>

SCENEBOX::SCENEBOX(const e3_SCENE* scene)
{
    const BOX3D& box = scene->bounds;
    if (box.IsEmpty())
        return;
    const POINT3D extent = box.max - box.min;
    center = (box.min + box.max) / 2;
    size = std::max({extent.x, extent.y, extent.z});
}

POINT3D SCENEBOX::BesideScene(const POINT3D& direction, float distance) const
{
    return center + direction * (0.6f * size * distance);
}

float TSCENE3D::CalcWidgetScaleFactor(e3_VIEWPORT* viewport, const POINT3D& point, float pixels)
{
    POINT3D moved = point;
    viewport->lens->WorldToView(moved);
    moved.x += pixels;
    viewport->lens->ViewToWorld(moved);
    return (moved - point).Length();
}

bool TSCENE3D::SpecHitTest(e3_HITTEST* pick, const MATRIX3D& matrix, const float (*vertices)[3],
                           int, const unsigned char (*faces)[6], int faceCount)
{
    bool isHit = false;
    for (int i = 0; i < faceCount; ++i) {
        TRAYTRI triangle;
        triangle.twosided = 1;
        for (int k = 0; k < 3; ++k) {
            const float(&vertex)[3] = vertices[faces[i][k]];
            triangle.p[k] = matrix.PointTransform(_point3d(vertex[0], vertex[1], vertex[2]));
        }
        _point3d point;
        if (!RayTriIntersect(&pick->ray, &triangle, point))
            continue;
        const double depth = (point - pick->ray.origin).Length();
        if (depth >= pick->hit.depth)
            continue;
        pick->hit.depth = depth;
        pick->hit.kind = e3_HITKIND_ICON;
        pick->hit.index = 1;
        pick->hit.faceData = 0;
        isHit = true;
    }
    return isHit;
}

namespace
{

void SetBox(BOX3D& box, const POINT3D& center, float half)
{
    const POINT3D corner(half, half, half);
    box = {center - corner, center + corner};
}

} // namespace

bool TSCENE3D::GetCameraBounds(const MATRIX3D* matrix, CAMERA3D* camera, BOX3D& box)
{
    POINT3D place;
    camera->GetOrg(&place);
    SetBox(box, matrix ? matrix->PointTransform(place) : place, SCENEBOX(this).size * 0.125f);
    return true;
}

bool TSCENE3D::GetLightBounds(const MATRIX3D* matrix, LIGHT3D* light, BOX3D& box)
{
    const SCENEBOX sceneBox(this);
    if (light->type == LIGHT_INFINITE) {
        POINT3D travel = matrix ? matrix->VectorTransform(light->direction) : light->direction;
        SetBox(box, sceneBox.BesideScene(-travel.Normalize(), render->lightIconScale),
               sceneBox.size * 0.25f);
        return true;
    }
    const float part = light->type == LIGHT_POINT                                      ? 24.0f
                       : light->type == LIGHT_SPOT || light->type == LIGHT_DIRECTIONAL ? 12.0f
                                                                                       : 5.0f;
    SetBox(box, matrix ? matrix->PointTransform(light->position) : light->position,
           sceneBox.size / part);
    return true;
}
