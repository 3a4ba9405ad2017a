// What a scene shows: its colours, and the switches that viewports and nodes override.
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCObject.h"
#include "Graph/E3GCPalette.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCViewport.h"

namespace
{

bool IsExtra(int index) { return index >= SCENE_COLOR_EXTRA && index < SCENE_COLOR_EXTRA + 4; }

void SetMaterialColor(MATERIAL3D* material, int id, POINT3D color)
{
    material->SetParam(id, reinterpret_cast<e3_WORD>(&color), e3_VALUE_POINT3D);
}

} // namespace

bool TSCENE3D::SetColor(int index, uint32_t color)
{
    if (IsExtra(index))
        render->extraColors[index - SCENE_COLOR_EXTRA] = color;
    if (index < 0 || index >= SCENE_COLOR_COUNT)
        return false;
    colors[index] = color;
    if (index == SCENE_COLOR_WIREFRAME)
        SetWireColor(color);
    if (index == SCENE_COLOR_CLIPPLANE || index == SCENE_COLOR_XSECTION)
        SetColors(); // of the plane that is there
    return true;
}

uint32_t TSCENE3D::GetColor(int index)
{
    if (IsExtra(index))
        return render->extraColors[index - SCENE_COLOR_EXTRA];
    return index >= 0 && index < SCENE_COLOR_COUNT ? colors[index] : 0xFFFFFFFF;
}

void TSCENE3D::SetWireColor(uint32_t color)
{
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList))
        if (node != clipPlaneNode && node->CastObject(e3_TYPE_RENDERABLE))
            node->wireColor = color;
}

void TSCENE3D::SetColors()
{
    UpdateScreen(SCREEN_CONTENT, nullptr);
    if (render->switches & RENDER_SWITCH_HIGHLIGHTS)
        UpdateObjectsColors();
    if (clipPlaneMaterial) {
        for (const int id : {e3_PARAM_DIFFUSE, e3_PARAM_AMBIENT, e3_PARAM_SPECULAR})
            SetMaterialColor(clipPlaneMaterial, id, POINT3D());
        SetMaterialColor(clipPlaneMaterial, e3_PARAM_EMISSIVE,
                         UnpackColor(colors[SCENE_COLOR_CLIPPLANE]));
        clipPlaneMaterial->Update(0);
    }
    if (crossSectionMaterial) {
        SetMaterialColor(crossSectionMaterial, e3_PARAM_DIFFUSE,
                         UnpackColor(colors[SCENE_COLOR_XSECTION]));
        crossSectionMaterial->Update(0);
    }
    if (sceneFlags & SCENE_FLAG_DEFAULTMATERIALS)
        for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials)) {
            material->SetDefault();
            material->Update(0);
        }
}

void TSCENE3D::SetShowLights(bool show)
{
    render->switches =
        show ? render->switches | RENDER_SWITCH_LIGHTS : render->switches & ~RENDER_SWITCH_LIGHTS;
}

void TSCENE3D::UpdateShowTextures()
{
    UpdateObjectsColors();
    UpdateMaterials();
}

// The view must hold a grid that is shown.
void TSCENE3D::_SetGridMode(int mode)
{
    if ((render->gridMode == GRID_MODE_OFF) != (mode == GRID_MODE_OFF)) {
        sceneFlags &= ~SCENE_FLAG_VIEWVOLUMEVALID;
        UpdateScreen(SCREEN_VIEW, nullptr);
    } else {
        UpdateScreen(SCREEN_CHANGED, nullptr);
    }
    render->gridMode = mode;
}

// --- The viewport's own setting, where it has one

bool TSCENE3D::_IsShowSprites(e3_VIEWPORT* viewport)
{
    return viewport->showSprites >= 0 ? viewport->showSprites
                                      : render->switches & RENDER_SWITCH_SPRITES;
}

bool TSCENE3D::_IsShowAxis(e3_VIEWPORT* viewport)
{
    return viewport->showAxis >= 0 ? viewport->showAxis : render->switches & RENDER_SWITCH_AXIS;
}

bool TSCENE3D::_IsShowNodeAxis(e3_VIEWPORT* viewport)
{
    return viewport->showNodeAxis >= 0 ? viewport->showNodeAxis : render->showNodeAxis;
}

bool TSCENE3D::_IsShowLights(e3_VIEWPORT* viewport)
{
    return viewport->showLights >= 0 ? viewport->showLights
                                     : render->switches & RENDER_SWITCH_LIGHTS;
}

bool TSCENE3D::_IsShowBones(e3_VIEWPORT* viewport)
{
    return viewport->showBones >= 0 ? viewport->showBones : render->switches & RENDER_SWITCH_BONES;
}

bool TSCENE3D::_IsShowBounds(e3_VIEWPORT* viewport)
{
    return viewport->showBounds >= 0 ? viewport->showBounds
                                     : render->switches & RENDER_SWITCH_BOUNDS;
}

bool TSCENE3D::_IsShowHidden(e3_VIEWPORT* viewport, e3_NODE* node)
{
    for (const e3_GENERIC* part : {static_cast<e3_GENERIC*>(node),
                                   static_cast<e3_GENERIC*>(node ? node->object.get() : nullptr)}) {
        if (part && part->flags & e3_FLAG_ALWAYSSHOWHIDDEN)
            return true;
        if (part && part->flags & e3_FLAG_NEVERSHOWHIDDEN)
            return false;
    }
    return viewport && viewport->showHidden >= 0 ? viewport->showHidden
                                                 : render->switches2 & RENDER_SWITCH2_SHOWHIDDEN;
}
