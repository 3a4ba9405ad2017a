#include "Scene/E3GCCutPlane.h"

#include "Graph/E3GCNode.h"
#include "Scene/E3GCScene.h"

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
