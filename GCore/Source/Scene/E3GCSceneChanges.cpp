// What a change makes stale, and what is renewed before the next frame.
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCLanguage.h"
#include "Graph/E3GCLightCache.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCObject.h"
#include "Mesh/E3GCMesh.h"
#include "Mesh/E3GCRenderVertex.h"
#include "Scene/E3GCPartList.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCLens.h"
#include "View/E3GCShadow.h"
#include "View/E3GCViewport.h"

namespace
{

bool IsIn(const e3_NODE* node, const e3_NODE* branch)
{
    while (node && node != branch)
        node = node->parent;
    return node;
}

} // namespace

uint32_t TSCENE3D::OnNodeMoved(e3_NODE* node)
{
    uint32_t changes = 0;
    if (node == clipPlaneNode) { // it doesn't cut the shadow
        changes = SCENE_CHANGE_CLIPPLANE;
        UpdateXSection();
        UpdateScreen(SCREEN_VIEW, nullptr); // lenses keep the plane as they see it
    } else if ((clipPlaneNode || dropShadow) && node->CanBeCut()) {
        OnModelChanged();
    }
    switch (node->object ? node->object->GetType() : e3_TYPE_ANY) {
    case e3_TYPE_ANY:
    case e3_TYPE_MESH:
        return changes | SCENE_CHANGE_OBJECT;
    case e3_TYPE_LIGHT:
        return changes | SCENE_CHANGE_LIGHT;
    case e3_TYPE_CAMERA:
        return changes | SCENE_CHANGE_CAMERA;
    case e3_TYPE_BONE:
        return changes | SCENE_CHANGE_BONE;
    default:
        return changes;
    }
}

// Nobody may go on pointing at something that is below the node.
void TSCENE3D::OnDeleteNode(e3_NODE* node)
{
    if (IsIn(currentNode, node))
        currentNode = nullptr;
    StopAllBKTasks();
    if (widgetNodes)
        widgetNodes->DeleteAll();
    const bool changesCut =
        (clipPlaneNode || dropShadow) && (node == clipPlaneNode || node->CanBeCut());
    if (IsIn(clipPlaneNode, node))
        clipPlaneNode = nullptr;
    if (dropShadow && IsIn(dropShadow->node, node))
        dropShadow->node = nullptr;
    for (int i = lights ? lights->count : 0; i-- > 0;)
        if (IsIn(static_cast<e3_NODE*>(lights->At(i)), node))
            lights->AtDelete(i);
    if (changesCut)
        OnModelChanged();
}

void TSCENE3D::DoneSmoothGroups() { FlushGeometryCache(e3_CACHE_RENDERVERTICES); }

// Which angle counts is asked when the normals are made anew.
void TSCENE3D::SetSmooth(float) { DoneSmoothGroups(); }

void TSCENE3D::UpdateObjectsColors() { FlushGeometryCache(e3_CACHE_ONLIGHT); }

void TSCENE3D::ResetObjects(e3_CONTEXT* context)
{
    const bool areShown = render->switches & RENDER_SWITCH_TEXTURES;
    if (areShown && !(sceneFlags & (SCENE_FLAG_TEXTURESLOADED | SCENE_FLAG_DEFAULTMATERIALS)))
        LoadTextures(context, false);
    if (areShown == static_cast<bool>(sceneFlags & SCENE_FLAG_TEXTURESSHOWN) &&
        !(sceneFlags & SCENE_FLAG_MATERIALSSTALE))
        return;
    UpdateMaterials();
    UpdateObjectsColors();
    sceneFlags &= ~(SCENE_FLAG_MATERIALSSTALE | SCENE_FLAG_TEXTURESSHOWN);
    if (areShown)
        sceneFlags |= SCENE_FLAG_TEXTURESSHOWN;
}

void TSCENE3D::SetRenderProcess(int phase, e3_CONTEXT* context)
{
    if (!context || sceneFlags & SCENE_FLAG_QUIET)
        return;
    constexpr int PREPARING = 2082, DRAWING = 2083; // texts
    context->SetStatusText(-1, L"%ls",
                           phase == 1   ? Lstr(PREPARING)
                           : phase == 2 ? Lstr(DRAWING)
                                        : L" ");
}

// --- Lights and sprites

bool TSCENE3D::RecreateLightCache(bool rebuild)
{
    if (spriteNodes)
        spriteNodes->DeleteAll();
    for (LIGHTCACHE* light : e3Each<LIGHTCACHE>(lightCache))
        delete light;
    lightCache->DeleteAll();
    if (rebuild) {
        for (e3_NODE* node : e3Each<e3_NODE>(lights))
            lightCache->Insert(new LIGHTCACHE(node));
        const bool hasScheme = lights->count;
        for (e3_NODE* node : partList->GetLightsAndSprites()) {
            if (!hasScheme && node->CastObject(e3_TYPE_LIGHT))
                lightCache->Insert(new LIGHTCACHE(node));
            if (!node->CastObject(e3_TYPE_SPRITE))
                continue;
            if (!spriteNodes)
                spriteNodes = e3_COLLECTION::Create();
            spriteNodes->Insert(node);
        }
    }
    if (!rebuild || partList->IsCurrent()) // else the next frame looks again
        sceneFlags &= ~SCENE_FLAG_STRUCTURECHANGED;
    return true;
}

bool TSCENE3D::UpdateLightCache(e3_VIEWPORT* viewport)
{
    const bool hasEye = viewport && (viewport->lens || viewport->cameraNode);
    const bool followsEye = lightCache->count && sceneFlags & SCENE_FLAG_HEADLIGHT;
    if (followsEye && !hasEye)
        e3ASSERT("nobody looks, so the head light has no place");
    if (followsEye && hasEye) {
        POINT3D eye, target, up;
        if (viewport->lens)
            eye = viewport->lens->GetOrigin();
        else
            GetCameraPoints(viewport->cameraNode, eye, target, up, nullptr);
        MATRIX3D atEye;
        atEye.SetTranslate(eye);
        static_cast<LIGHTCACHE*>(lightCache->At(0))->node->SetMatrix(&atEye, false);
    }
    for (LIGHTCACHE* light : e3Each<LIGHTCACHE>(lightCache))
        light->Update();
    sceneFlags &= ~SCENE_FLAG_LIGHTSCHANGED;
    return true;
}
