// The drop shadow: a square below the model and its picture, made anew when it doesn't match.
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Images/E3GCPicture.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCShadow.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace
{

int GetInt(e3_SCENE* scene, int id, int value)
{
    return static_cast<int>(scene->GetParam(id, value, e3_VALUE_INT));
}

float GetOpacity(e3_SCENE* scene) { return e3GetFloat(scene, SCENE_PARAM_SHADOWOPACITY, 0.6f); }

TPicture* NewPicture(int edge)
{
    auto* const picture = new TPicture(edge, edge, true);
    picture->flags |= e3_PICTURE_USEALPHA;
    return picture;
}

void SetPicture(MATERIAL3D* material, TPicture* picture)
{
    material->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_PICTURE),
                       reinterpret_cast<e3_WORD>(picture), e3_VALUE_OBJECT);
}

} // namespace

int GetEdgeSize(e3_SCENE* scene)
{
    const int edge = std::clamp(GetInt(scene, SCENE_PARAM_SHADOWSIZE, 512), 64, 2048);
    return static_cast<int>(std::bit_ceil(static_cast<unsigned>(edge)));
}

bool TSCENE3D::CreateShadow()
{
    dropShadow = new e3_SHADOW;
    const e3_PTR<TOBJ3D> mesh(new TOBJ3D(this));
    MATERIAL3D* const material = CreateMaterial(e3_FLAG_AUXILIARY | e3_FLAG_NOTSAVED);
    e3_NODE* const node = CreateChild(e3_FLAG_AUXILIARY | e3_FLAG_NOTSAVED | e3_FLAG_NOTPICKABLE |
                                          e3_FLAG_LAYER | e3_FLAG_NOTINBOUNDS,
                                      nullptr, nullptr);
    dropShadow->material = material;
    dropShadow->node = node;
    dropShadow->picture = NewPicture(GetEdgeSize(this));

    for (int id : {e3_PARAM_AMBIENT, e3_PARAM_DIFFUSE, e3_PARAM_SPECULAR, e3_PARAM_EMISSIVE})
        e3SetPoint(material, id, {});
    SetPicture(material, dropShadow->picture);
    const int mapFlags = e3MapParam(MAP_DIFFUSE, MAPPARAM_FLAGS);
    material->SetParam(
        mapFlags, material->GetParam(mapFlags, 0, e3_VALUE_INT) | MAPFLAG_CLAMPU | MAPFLAG_CLAMPV,
        e3_VALUE_INT);
    material->Update(0);

    constexpr POINT2D UVS[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    mesh->CreatePoints(4, true);
    mesh->CreateTPoints(4, true);
    mesh->CreateFaces(1, 4, true);
    mesh->CreateTFaces(true, true);
    std::copy(std::begin(UVS), std::end(UVS), mesh->texpoints);
    for (uint32_t i = 0; i < 4; ++i)
        mesh->faces[0][i] = mesh->texfaces[0][i] = i;
    if (floorPlane == 4)
        mesh->InvertFaces(nullptr, false);
    mesh->SetMaterial(material);

    node->SetObject(mesh.get());
    node->SetNameA("Drop Shadow");
    node->wireColor = 0;
    node->opacity = GetOpacity(this);
    node->renderMode = RENDER_MODE_SOLID;
    node->flags |= GetInt(this, SCENE_PARAM_SHADOWSHOWHIDDEN, 0) ? e3_FLAG_ALWAYSSHOWHIDDEN
                                                                 : e3_FLAG_NEVERSHOWHIDDEN;
    UpdateShadowSize();
    if (postProcessed)
        mesh->PostProcess(nullptr, GetContext(nullptr));
    return true;
}

bool TSCENE3D::DoneShadow()
{
    if (!dropShadow) {
        e3ASSERT("there is no drop shadow");
        return true;
    }
    if (dropShadow->node)
        RemoveChild(dropShadow->node);
    DeleteMaterial(dropShadow->material);
    dropShadow->picture->Release();
    delete dropShadow;
    dropShadow = nullptr;
    return true;
}

void TSCENE3D::ShowDropShadow(bool show)
{
    if (show && sceneFlags & SCENE_FLAG_OUTOFMEMORY)
        return;
    if (show)
        render->switches |= RENDER_SWITCH_DROPSHADOW;
    else
        render->switches &= ~RENDER_SWITCH_DROPSHADOW;
    if (show == static_cast<bool>(dropShadow))
        return;
    if (show)
        CreateShadow();
    else
        DoneShadow();
    UpdateScreen(SCREEN_CHANGED, nullptr);
}

// The square is half as wide again as the model, and lies a little below it.
void TSCENE3D::UpdateShadowSize()
{
    dropShadow->valid = false;
    const bool isZUp = floorPlane == 0 || floorPlane == 1;
    if (!dropShadow->node || (!isZUp && floorPlane != 4 && floorPlane != 5))
        return;
    const BOX3D box = gridBox.IsEmpty() ? BOX3D{{}, {}} : gridBox;
    const int across = 0, along = isZUp ? 1 : 2, up = isZUp ? 2 : 1;
    const POINT3D size = box.max - box.min, center = (box.min + box.max) / 2;
    const float side = 1.5f * std::max(size[across], size[along]), below = 0.005f * size.x;
    const bool isUpsideDown = floorPlane & 1;

    auto* const mesh = static_cast<TOBJ3D*>(dropShadow->node->object.get());
    for (int i = 0; i < 4; ++i) {
        POINT3D& corner = mesh->points[i];
        corner[across] = center[across] + (i == 1 || i == 2 ? side : -side) / 2;
        corner[along] = center[along] + (i >= 2 ? side : -side) / 2;
        corner[up] = isUpsideDown ? box.max[up] + below : box.min[up] - below;
    }
    mesh->Update(e3_CHANGE_POINTS);

    // Without a size nothing falls into the picture.
    MATRIX3D& m = dropShadow->projection;
    std::fill_n(&m.m[0][0], 16, 0);
    m.m[3][3] = 1;
    m.m[3][0] = m.m[3][1] = -1;
    if (side > 0) {
        m.m[across][0] = dropShadow->picture->width / double(side);
        m.m[along][1] = dropShadow->picture->height / double(side);
        m.m[3][0] = (side / 2 - center[across]) * m.m[across][0];
        m.m[3][1] = (side / 2 - center[along]) * m.m[along][1];
    }
}

bool TSCENE3D::CheckDropShadowValidity(e3_CONTEXT* context)
{
    if (!dropShadow || !dropShadow->node ||
        (dropShadow->valid && dropShadow->colorStamp == colors[SCENE_COLOR_DROPSHADOW]))
        return false;
    UpdateShadowPicture(context);
    return true;
}

void TSCENE3D::UpdateShadowPicture(e3_CONTEXT* context)
{
    constexpr int STATUS = -1;
    wchar_t status[128] = {};
    if (context) {
        context->GetStatusText(STATUS, status, std::size(status));
        context->SetStatusText(STATUS, L"Shadow Updating");
    }
    const int edge = GetEdgeSize(this);
    if (edge != dropShadow->picture->width) {
        dropShadow->picture->Release();
        dropShadow->picture = NewPicture(edge);
        UpdateShadowSize();
    }
    TPicture* const picture = dropShadow->picture;
    const uint32_t color = colors[SCENE_COLOR_DROPSHADOW];
    picture->Clear(0);
    dropShadow->colorStamp = color;
    dropShadow->node->opacity = GetOpacity(this);

    e3_ShadowRender shadowRender(dropShadow);
    EnumEx(0, nullptr, ShadowEnumProc, reinterpret_cast<e3_WORD>(&shadowRender));
    shadowRender.Finish();
    fastblur(picture, GetInt(this, SCENE_PARAM_SHADOWRADIUS, 10),
             (color & 0xFF) << 16 | (color & 0xFF00) | (color >> 16 & 0xFF));
    if (sceneFlags & SCENE_FLAG_POSTPROCESSED)
        ReplaceTexture2(dropShadow->material, picture, MAP_DIFFUSE);
    else
        SetPicture(dropShadow->material, picture);
    dropShadow->valid = true; // last: making the triangles of a mesh may have cleared it
    if (context)
        context->SetStatusText(STATUS, L"%ls", status);
}
