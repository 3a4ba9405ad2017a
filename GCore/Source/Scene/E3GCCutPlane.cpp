#include "Scene/E3GCCutPlane.h"

#include "Graph/E3GCNode.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCHitTest.h"

CUTPLANE::CUTPLANE(const TSCENE3D& scene)
{
    MATRIX3D place;
    scene.clipPlaneNode->GetWorldMatrix(&place, e3_WORLD_EXTRA);
    const auto& [x, y, z, origin] = place.m;
    const _point3d down = Cross(_point3d(y[0], y[1], y[2]), _point3d(x[0], x[1], x[2])).Normalize();
    normal = POINT3D(down);
    d = static_cast<float>(-Dot(down, _point3d(origin[0], origin[1], origin[2])));
    thickness = scene.GetClipPlaneThickness();
}

bool CUTPLANE::TakesAll(const BOX3D& box, const MATRIX3D& world) const
{
    constexpr float ROUNDING = 1.0001f;
    const POINT3D middle = (box.min + box.max) * 0.5f, half = (box.max - box.min) * 0.5f;
    float reach = 0; // of the box from its middle towards the plane
    for (int axis = 0; axis < 3; ++axis) {
        POINT3D edge;
        edge[axis] = half[axis];
        reach += std::abs(Dot(world.VectorTransform(edge), normal));
    }
    return At(world.PointTransform(middle)) + reach * ROUNDING < -thickness;
}

bool CUTPLANE::IsBefore(const RAY3D& ray, bool isParallel) const
{
    return isParallel ? Dot(normal, POINT3D(ray.direction)) > 0 : At(POINT3D(ray.origin)) < 0;
}
