// What scripts call on the scene, and what the rest of the runtime asks of it.
#include "Animation/E3GCControl.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCCamera.h"
#include "Graph/E3GCLight.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCPalette.h"
#include "Mesh/E3GCMesh.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scene/E3GCScenePostProcess.h"
#include "Scripting/Modules/V4CWqApplication.h"
#include "Scripting/Modules/V4CWqBoundingBox.h"
#include "Scripting/Modules/V4CWqCollection.h"
#include "Scripting/Modules/V4CWqColor.h"
#include "Scripting/Modules/V4CWqImage.h"
#include "Scripting/Modules/V4CWqMainAnimation.h"
#include "Scripting/Modules/V4CWqNode3.h"
#include "Scripting/Modules/V4CWqResource.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "V4CTeruInstance.h"
#include "View/E3GCDriver.h"
#include "View/E3GCViewport.h"

#include <algorithm>

using namespace QxCore;

// --- Animation

// The length settles a range that hasn't been set yet.
bool V4CWqScene::GetAnimationInfo(V4CAnimationInfo* info)
{
    GetAnimationLength();
    const e3_MAINRANGE* const range = scene ? scene->activeRange : nullptr;
    const bool isSet = range && range->HasTimes();
    if (isSet)
        *info = {range->time, range->start, range->end, range->fps};
    V4CTeruInstance* const instance = GetInstance();
    return (isSet && range->start != range->end) ||
           (instance && instance->GetWqApplication()->GetTimeEventHandlerCount());
}

bool V4CWqScene::SetAnimationCurrentTime(double time)
{
    if (!scene || !scene->activeRange)
        return false;
    scene->activeRange->time = static_cast<float>(time);
    return true;
}

float V4CWqScene::GetAnimationLength() { return scene ? scene->GetAnimLength() : 0; }

ErrorCode V4CWqScene::ActivateAnimation(V4CWqMainAnimation* animation)
{
    e3_MAINRANGE* const range = animation->GetMainRange();
    if (!range)
        return ERR_INVALIDOBJECT;
    scene->ActivateRange(range);
    return OK;
}

void V4CWqScene::ResetAnimation(Rest)
{
    constexpr uint32_t ANIMATE = 2;
    scene->SetTime(0, ANIMATE);
}

// --- Lights

// Scripts make nodes by the thousand, so a scene that is ready isn't gone through for each.
static void PostProcess(TSCENE3D& scene, e3_NODE& node)
{
    if (scene.sceneFlags & SCENE_FLAG_POSTPROCESSED)
        e3PostProcess(&node, nullptr);
    else
        scene.PostProcess(nullptr);
}

int V4CWqScene::GetLightCount() const { return lights->GetCount(); }

void V4CWqScene::GetLightingInfo(V4CLightingInfo* info) const
{
    info->lightCount = GetLightCount();
    info->scheme = lightingScheme ? lightingScheme : V4E_LIGHTING_NONE;
}

// The render settings keep the scheme, so that the scene has the same light after it has loaded
// something.
void V4CWqScene::SetLightingScheme(V4ELightingScheme scheme)
{
    const bool isKnown = scheme && scheme >= V4E_LIGHTING_FILE && scheme <= V4E_LIGHTING_HEADLAMP;
    lightingScheme = isKnown ? scheme : V4E_LIGHTING_NONE;
    if (!scene)
        return;
    const bool isOfFile = lightingScheme == V4E_LIGHTING_FILE;
    // What lights a file that has no lights.
    const int own = isOfFile ? LIGHT_SCHEME_WHITE : static_cast<int>(lightingScheme);
    if (scene->render)
        scene->render->lightScheme = own;
    scene->SetParam(SCENE_PARAM_OWNLIGHTS, isOfFile, e3_VALUE_BOOL);
    if (!isOfFile)
        scene->SetLightScheme(own);
    UpdateCollections();
    scene->CalcViewVolume(nullptr);
}

LiveObject* V4CWqScene::CreateLight(Rest)
{
    e3_NODE* const node = scene->CreateChild(0, nullptr, "e3_light");
    auto* const light = static_cast<LIGHT3D*>(node ? node->CastObject(e3_TYPE_LIGHT) : nullptr);
    if (!light)
        throw std::bad_alloc();
    PostProcess(*scene, *node);
    light->type = LIGHT_INFINITE;
    light->direction = {0, 0, 1};
    e3SetPoint(light, e3_PARAM_LIGHTCOLOR, {1, 1, 1});
    light->Update(0);
    // Others have shone for want of such a light.
    if (lightingScheme == V4E_LIGHTING_FILE && scene->lights->count)
        scene->SetLight(scene->render->lightScheme);
    UpdateCollections();
    UpdateScreen(SCREEN_ALL);
    return V4CWqNode3::GetLiveObjectForNode(node, GetInstance());
}

// --- View and camera

void V4CWqScene::UpdateScreen(unsigned flags)
{
    constexpr unsigned RENEWED = SCREEN_MATERIALS | SCREEN_OBJECTCOLORS;
    if (!scene)
        return;
    if (flags & RENEWED) // once before the next frame, however much scripts change until then
        scene->sceneFlags |= SCENE_FLAG_MATERIALSSTALE;
    scene->UpdateScreen(flags & ~RENEWED, nullptr);
}

float V4CWqScene::GetRenderFPS() { return scene ? scene->GetRenderFPS() : 0; }

void V4CWqScene::GetDriverName(V4CString& name)
{
    const e3_VIEWPORT* const viewport = GetActiveE3Viewport();
    if (viewport && viewport->driver)
        name = V4CString(viewport->driver->GetInterfaceName());
}

void V4CWqScene::UpdateCurrentCamera(double widthInPoints, double heightInPoints)
{
    lastCanvasWidth = widthInPoints;
    lastCanvasHeight = heightInPoints;
    if (GetActiveE3Camera())
        UpdateScreen(SCREEN_VIEWCHANGED);
}

e3_NODE* V4CWqScene::GetActiveE3CameraNode()
{
    return scene && scene->activeViewport ? scene->GetActiveCamera() : nullptr;
}

e3_CAMERA* V4CWqScene::GetActiveE3Camera()
{
    e3_NODE* const node = GetActiveE3CameraNode();
    return static_cast<e3_CAMERA*>(node ? node->CastObject(e3_TYPE_CAMERA) : nullptr);
}

e3_VIEWPORT* V4CWqScene::GetActiveE3Viewport() { return scene ? scene->activeViewport : nullptr; }

bool V4CWqScene::GetCameraPoints(e3_NODE* node, _point3d& eye, _point3d& target, _point3d& up,
                                 MATRIX3D* matrix)
{
    return scene && scene->GetCameraPoints(node, eye, target, up, matrix);
}

V4CWqNode3* V4CWqScene::GetCamera()
{
    return GetActiveE3Camera()
               ? V4CWqNode3::GetLiveObjectForNode(GetActiveE3CameraNode(), GetInstance())
               : nullptr;
}

ErrorCode V4CWqScene::SetCamera(V4CWqNode3* camera)
{
    if (!scene || !camera->GetNode())
        return ERR_INVALIDOBJECT;
    scene->SetActiveCamera(camera->GetNode(), scene->activeViewport, true);
    return OK;
}

BOX3D V4CWqScene::GetBounds()
{
    BOX3D box;
    const bool isFilled =
        scene && scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES);
    return isFilled ? box : BOX3D{{0, 0, 0}, {0, 0, 0}};
}

void V4CWqScene::GetBoundingBox(POINT3D* min, POINT3D* max)
{
    const BOX3D box = GetBounds();
    *min = box.min;
    *max = box.max;
}

InterfacePtr<LiveObject> V4CWqScene::ComputeBoundingBox(Rest)
{
    return V4CNew<V4CWqBoundingBox>(GetBounds()).get();
}

// --- Background

InterfacePtr<V4CWqColor> V4CWqScene::GetBackgroundColor() const
{
    const POINT3D color = UnpackColor(scene ? scene->GetColor(SCENE_COLOR_BACKGROUND) : 0);
    return V4CNew<V4CWqColorStandAlone>(color.x, color.y, color.z).get();
}

int V4CWqScene::SetBackgroundColor(const Array& args)
{
    if (!scene)
        return ERR_INVALIDOBJECT;
    if (args.length() < 1 || args.length() > 2)
        return ERR_BADARGUMENTLIST;
    if (!args[0].getLiveObject()) { // no colour means no background
        SetBackgroundImage(nullptr);
        scene->SetColor(SCENE_COLOR_BACKGROUND, 0);
        return 0;
    }
    V4CWqColor *first, *second;
    if (!Read(args[0], first) || !Read(args[args.length() - 1], second))
        return ERR_BADARGUMENTLIST;
    scene->SetColor(SCENE_COLOR_BACKGROUND, first->getColorRef());
    scene->SetColor(SCENE_COLOR_GRADIENT, second->getColorRef());
    if (V4CTeruInstance* const instance = GetInstance())
        instance->ParameterChanged(V4E_PARAMETER_BACKGROUND);
    return 0;
}

void V4CWqScene::SetBackgroundImage(V4CWqImage* image)
{
    if (scene && (image || backgroundImage))
        scene->SetBKImage(scene->activeViewport, image ? image->GetPicture() : nullptr);
    backgroundImage = image;
}

// --- New nodes

Answer<LiveObject*> V4CWqScene::AddModel(V4CWqResource* resource, std::optional<Loose<bool>> add,
                                         Rest)
{
    V4CTeruInstance* const instance = GetInstance();
    V4CRuntimeStream* const stream = resource->GetStream();
    e3_NODE* node = nullptr;
    const bool isLoaded =
        stream && instance && instance->LoadObject(&node, stream, add && add->value, nullptr);
    if (IsGone()) // the stream is the host's, which may have given the instance up
        return ERR_INVALIDOBJECT;
    UpdateCollections();
    if (!isLoaded)
        return ERR_GENERAL;
    return V4CWqNode3::GetLiveObjectForNode(node, instance);
}

// The engine makes the plane's node, or has it already.
Answer<LiveObject*> V4CWqScene::CreateClippingPlane()
{
    scene->SetParam(SCENE_PARAM_CLIPPLANE, true, e3_VALUE_BOOL);
    scene->sceneFlags &= ~SCENE_FLAG_POSTPROCESSED;
    scene->PostProcess(nullptr);
    e3_NODE* const node = scene->clipPlaneNode;
    if (!node)
        return ERR_CANNOTEXECUTE;
    if (!node->name.Compare(L"Clip Plane"))
        node->SetNameA("Clipping Plane");
    UpdateCollections();
    return V4CWqNode3::GetLiveObjectForNode(node, GetInstance());
}

void V4CWqScene::RemoveClippingPlane(e3_NODE* node)
{
    if (!scene || node != scene->clipPlaneNode)
        return;
    // The host's record of the section must not stay on.
    V4CZQRenderContext* const view = GetInstance()->GetRenderContext();
    V4CCrossSectionInfo section;
    view->GetCrossSection(section);
    section.on = false;
    view->SetCrossSection(section);
}

static MATERIAL3D* MakeSquareMaterial(TSCENE3D& scene)
{
    MATERIAL3D* const material = scene.CreateMaterial(0);
    constexpr int PHONG = 2;
    e3SetPoint(material, e3_PARAM_DIFFUSE, {1, 1, 1});
    e3SetPoint(material, e3_PARAM_AMBIENT, {0.2f, 0.2f, 0.2f});
    e3SetPoint(material, e3_PARAM_EMISSIVE, {0, 0, 0});
    e3SetPoint(material, e3_PARAM_SPECULAR, {1, 1, 1});
    material->SetParam(e3_PARAM_SHADINGMODEL, PHONG, e3_VALUE_INT);
    e3SetFloat(material, e3_PARAM_SPECULARSTRENGTH, 0.5f);
    material->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_FLAGS), 0, e3_VALUE_INT);
    return material;
}

static bool MakeSquare(e3_MESH& mesh, float width, float height)
{
    constexpr uint32_t TRIANGLES[][3] = {{0, 1, 2}, {2, 3, 0}};
    if (!mesh.CreatePoints(4, true) || !mesh.CreateTPoints(4, true) ||
        !mesh.CreateFaces(2, 3, false))
        return false;
    for (int i = 0; i < 4; ++i) {
        const bool isRight = i >= 2, isTop = i == 0 || i == 3;
        mesh.points[i] = {isRight ? width / 2 : -width / 2, isTop ? height / 2 : -height / 2, 0};
        mesh.texpoints[i] = {isRight ? 1.0f : 0, isTop ? 1.0f : 0};
    }
    for (int face = 0; face < 2; ++face)
        std::copy_n(TRIANGLES[face], 3, &mesh.faces[face][0]);
    return mesh.CreateDefTFaces();
}

LiveObject* V4CWqScene::CreateSquareMesh(Loose<double> width, Loose<double> height,
                                         std::optional<Loose<String>> name)
{
    e3_NODE* const node = scene->CreateChild(0, nullptr, "e3_mesh");
    auto* const mesh = static_cast<e3_MESH*>(node ? node->CastObject(e3_TYPE_MESH) : nullptr);
    if (!mesh || !MakeSquare(*mesh, float(width.value), float(height.value)))
        throw std::bad_alloc();
    mesh->SetMaterial(MakeSquareMaterial(*scene));
    node->SetNameW(name ? V4CString(name->value).getWBuffer() : L"");
    mesh->Update(e3_CHANGE_MATERIALS);
    UpdateCollections();
    PostProcess(*scene, *node);
    return V4CWqNode3::GetLiveObjectForNode(node, GetInstance());
}
