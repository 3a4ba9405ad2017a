// The clip plane: a node with a translucent square that people move and turn like any other. What
// lies in front of the square, along its z axis, is cut away.
#include "Foundation/E3CApi.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPalette.h"
#include "Graph/E3GCPointer.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCRenderSpec.h"

#include <algorithm>

namespace
{

float GetSetting(const char* name, float value)
{
    return api ? api->GetValueF(nullptr, name, value) : value;
}

// How the last clip plane was turned, in radians.
POINT3D GetStoredAngles()
{
    return {GetSetting("XSection\\X", 0), GetSetting("XSection\\Y", 0),
            GetSetting("XSection\\Z", 0)};
}

} // namespace

bool TSCENE3D::CreateClipPlane(uint32_t createFlags)
{
    if (clipPlaneNode)
        return true;
    const bool isShapedByCaller = createFlags & 1;
    if (!boundsValid)
        CalcViewVolume(nullptr);
    const BOX3D model = bounds.IsEmpty() ? BOX3D{{}, {}} : bounds;

    if (!clipPlaneMaterial) {
        clipPlaneMaterial = CreateMaterial(e3_FLAG_AUXILIARY);
        e3SetPoint(clipPlaneMaterial, e3_PARAM_AMBIENT, {});
        e3SetPoint(clipPlaneMaterial, e3_PARAM_SPECULAR, {});
        e3SetPoint(clipPlaneMaterial, e3_PARAM_EMISSIVE,
                   UnpackColor(colors[SCENE_COLOR_CLIPPLANE]));
        clipPlaneMaterial->Update(0);
    }
    const e3_PTR<TOBJ3D> square(new TOBJ3D(this));
    square->flags |= e3_FLAG_AUXILIARY;
    square->material = clipPlaneMaterial;
    if (!square->CreatePoints(4, true) || !square->CreateFaces(1, 4, true))
        return false;
    for (uint32_t i = 0; i < 4; ++i)
        square->faces[0][i] = i;
    if (!isShapedByCaller) {
        const POINT3D size = model.max - model.min;
        const float half = 1.2f * std::max({size.x, size.y, size.z});
        const POINT3D corners[] = {
            {-half, half, 0}, {half, half, 0}, {half, -half, 0}, {-half, -half, 0}};
        std::copy(std::begin(corners), std::end(corners), square->points);
        square->PostProcess(nullptr, nullptr);
    }

    clipPlaneNode =
        CreateChild(e3_FLAG_AUXILIARY | e3_FLAG_NOTSAVED | e3_FLAG_NOTINBOUNDS, nullptr, nullptr);
    if (!clipPlaneNode)
        return false;
    clipPlaneNode->SetNameW(L"Clip Plane");
    clipPlaneNode->flags |= e3_FLAG_ALWAYSSHOWHIDDEN;
    clipPlaneNode->opacity = GetSetting("XSection\\Opacity", 0.4f);
    clipPlaneNode->wireColor = colors[SCENE_COLOR_XSECTION];
    clipPlaneNode->renderMode = RENDER_MODE_SOLID_WIREFRAME;
    clipPlaneNode->SetObject(square.get());

    MATRIX3D place;
    place.Rotate(GetStoredAngles());
    place.MoveTo((model.min + model.max) / 2);
    clipPlaneNode->SetMatrix(&place, false);
    UpdateScreen(SCREEN_VIEW, nullptr); // lenses keep the plane as they see it
    return true;
}

bool TSCENE3D::DoneClipPlane()
{
    if (!clipPlaneNode)
        return false;
    StoreClipPlanePosition();
    if (selection->IndexOf(clipPlaneNode) >= 0)
        SelectNode(clipPlaneNode, SELECT_KEEP);
    RemoveChild(clipPlaneNode);
    clipPlaneNode = nullptr;
    UpdateScreen(SCREEN_VIEW, nullptr);
    return true;
}

// The next clip plane is turned like this one, but lies in the middle of its model.
void TSCENE3D::StoreClipPlanePosition()
{
    MATRIX3D place;
    POINT3D angles;
    clipPlaneNode->GetMatrix(&place, false);
    place.GetRotate(angles);
    if (!api || (angles - GetStoredAngles()).Length() <= 0.0001)
        return;
    api->SetValueF(nullptr, "XSection\\X", angles.x);
    api->SetValueF(nullptr, "XSection\\Y", angles.y);
    api->SetValueF(nullptr, "XSection\\Z", angles.z);
}
