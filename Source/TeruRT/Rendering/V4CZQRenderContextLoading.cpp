// The host's model comes into the scene, and is made ready for animation and scripts.
#include "Animation/E3GCControl.h"
#include "Animation/E3GCSkin.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCFileFormat.h"
#include "Foundation/E3GCFileType.h"
#include "Rendering/V4CFormatOptions.h"
#include "Rendering/V4CZQCrossOverStream.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqScene.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace
{

constexpr int NOTHINGTOSHOW = 2; // status of the settings

void SetOptions(V4CFormatOptions options, const V4CConversionSettings& settings)
{
    const double surface = std::max(0.001, settings.surfaceTolerance);
    const double normal = std::max(1.001, settings.normalTolerance);
    options.Set("surtol", surface);
    options.Set("nortol", normal);
    options.Set("hidden", settings.hidden);
    options.Set("makehiddenvisible", settings.makeHiddenVisible);
    options.Set("sheetbody", settings.sheetBody);
    options.Set("wireframe", settings.wireframe);
    options.Set("group", settings.group);
    options.Set("chord", surface);
    options.Set("angletol", normal);
    options.Set("aspect", settings.aspect);
    options.Set("triangle", settings.triangle);
    options.Set("solids", settings.solids);
    options.Set("text", settings.text);
    options.Set("extrefs", settings.externalReferences);
    options.Set("LoadLod", 2);
}

bool AsksForTransform(const V4CConversionSettings& settings)
{
    const auto isOther = [](const double(&values)[3], double neutral) {
        return std::any_of(std::begin(values), std::end(values),
                           [=](double value) { return std::abs(value - neutral) > 1e-5; });
    };
    const bool hasScale = settings.transformKind == 0 || settings.transformKind == 1;
    return settings.centre || (hasScale && isOther(settings.scale, 1)) ||
           isOther(settings.rotation, 0) || isOther(settings.offset, 0);
}

// Whether something that can be seen has come in. Some readers make nodes of any text.
bool HasLoadedObjects(const TSCENE3D& scene, uint32_t after)
{
    for (e3_NODE* const node : e3Each<e3_NODE>(scene.nodeList))
        if (node->listNumber > after && node->CastObject(e3_TYPE_RENDERABLE))
            return true;
    return false;
}

// Without keys, a controller moves its node to its own matrix with the next change of time.
void TakeMatrix(e3_CONTROL* controller, e3_NODE* node)
{
    MATRIX3D matrix;
    node->GetMatrix(&matrix, false);
    controller->SetLocalMatrix(&matrix);
}

} // namespace

bool V4CZQRenderContext::LoadObject(e3_NODE** node, V4CRuntimeStream* source, bool add,
                                    V4CConversionSettings* settings)
{
    return WorkOnModel([&] {
        if (source->GetSize() > std::numeric_limits<int>::max()) {
            e3Error("No model can be loaded that is larger than 2 GB.");
            return false; // the engine couldn't address it
        }
        const auto stream = e3Take(new V4CZQCrossOverStream(GetInstance(), source));
        stream->Seek(0, e3_SEEK_START); // it may have been loaded before
        FTINFO query;
        query.kind = E3_FORMAT_SCENE;
        query.flags =
            FTINFO_READCONTENT | FTINFO_TRYNAME | FTINFO_CHECKCAPABILITY | FTINFO_READORWRITE;
        FILETYPE* const type = e3GetFileFormat(stream, &query);
        if (!type)
            return false;

        const e3_PTR<e3_CONTEXT> operation = e3Take(api->CreateContext(0, 0));
        if (settings)
            SetOptions({*operation, stream->_GetFileName()}, *settings);
        const uint32_t flags = add ? LOF_NOPOSTPROCESS : LOF_NOPOSTPROCESS | LOF_MERGE;
        const uint32_t lastNumber = scene->lastListNumber;
        e3_NODE* const loaded = scene->LoadObject(stream, operation, flags, type);
        if (settings && !HasLoadedObjects(*scene, lastNumber))
            settings->status = NOTHINGTOSHOW;
        if (loaded) {
            AddAnimationRootNode(settings);
            if (node)
                *node = loaded;
            scene->PostProcess(operation);
            PostProcessScene();
            if (!add)
                ShowAll();
            DirtyViews();
        }
        if (V4CWqScene* const script = GetWqScene())
            script->UpdateCollections();
        return true;
    });
}

void V4CZQRenderContext::ShowAll()
{
    V4CCameraInfo camera;
    GetSuggestedCamera(camera);
    GetViewportSizeInPoints(camera.widthInPoints, camera.heightInPoints);
    SetCamera(camera);
}

// What is animated can't be moved by its own matrix, so a common parent takes the transform. The
// engine's own nodes, such as the view's camera, stay where the engine looks for them.
void V4CZQRenderContext::AddAnimationRootNode(V4CConversionSettings* settings)
{
    const bool keepsAnimation =
        settings && (settings->animationMode == 1 || settings->animationMode == 2);
    if (!keepsAnimation || !AsksForTransform(*settings))
        return;
    bool isAnimated = false;
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList)) {
        const e3_CONTROL* const controller = node->parent == scene ? TransformOf(node) : nullptr;
        isAnimated |= controller && controller->activeRange;
    }
    if (!isAnimated)
        return;
    const e3_PTR<e3_NODE> root = e3Take(new e3_NODE(scene));
    root->SetParent(scene);
    for (e3_NODE *child = scene->firstChild, *next = nullptr; child; child = next) {
        next = child->next;
        if (child != root && !(child->flags & e3_FLAG_AUXILIARY) && !IsMovedByBones(*child))
            child->SetParent(root);
    }
}

e3_CONTROL* V4CZQRenderContext::TransformOf(e3_NODE* node)
{
    return static_cast<e3_CONTROL*>(node->GetController(e3_PROP_TRANSFORM));
}

bool V4CZQRenderContext::IsMovedByBones(const e3_NODE& node)
{
    return dynamic_cast<e3_SKIN*>(node.object.get());
}

void V4CZQRenderContext::MoveUnkeyedController(e3_NODE& node)
{
    if (e3_CONTROL* const controller = TransformOf(&node); controller && !controller->Animatable())
        TakeMatrix(controller, &node);
}

void V4CZQRenderContext::PostProcessScene()
{
    CreateTMControllers();
    // The clip of a model that stands still has no keys. It gives way to the first one that has.
    e3_MAINRANGE* moving = nullptr;
    for (e3_MAINRANGE* const range : e3Each<e3_MAINRANGE>(scene->ranges)) {
        const bool hasKeys = scene->GetTimeRange(range->start, range->end, range);
        if (hasKeys && (!moving || range == scene->activeRange))
            moving = range;
    }
    if (moving && moving != scene->activeRange)
        scene->ActivateRange(moving);
    if (scene->render->switches & RENDER_SWITCH_OWNLIGHTS) // the model may have brought some
        scene->SetLight(scene->render->lightScheme);
}

void V4CZQRenderContext::CreateTMControllers()
{
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (node != cameraNode && !TransformOf(node))
            if (e3_BASECONTROL* const made = node->AddController(e3_PROP_TRANSFORM))
                TakeMatrix(static_cast<e3_CONTROL*>(made), node);
}

void V4CZQRenderContext::UpdateTMControllers()
{
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (e3_CONTROL* const controller = TransformOf(node))
            TakeMatrix(controller, node);
}

// --- The scene as scripts see it

V4CWqScene* V4CZQRenderContext::GetWqScene()
{
    if (!scriptScene && scene)
        scriptScene = new V4CWqScene(GetInstance(), scene);
    return scriptScene;
}

int V4CZQRenderContext::GetWqScene(QxCore::Variant& result)
{
    V4CWqScene* const script = GetWqScene();
    if (!script)
        return 1;
    result.setLiveObject(script, 0);
    return 0;
}

// --- Units

V4EUnits V4CZQRenderContext::GetUnitsFromFile()
{
    static constexpr struct {
        V4EUnits unit;
        double metres;
    } UNITS[] = {
        {V4E_UNITS_MILES, 1609},        {V4E_UNITS_POINTS, 0.0003527}, {V4E_UNITS_INCHES, 0.0254},
        {V4E_UNITS_MILLIMETRES, 0.001}, {V4E_UNITS_CENTIMETRES, 0.01}, {V4E_UNITS_PICAS, 0.00423},
        {V4E_UNITS_FEET, 0.3048},       {V4E_UNITS_YARDS, 0.9144},     {V4E_UNITS_METRES, 1},
        {V4E_UNITS_KILOMETRES, 1000},
    };
    const double scale = scene ? e3GetFloat(scene, SCENE_PARAM_UNITSCALE) : 0;
    for (const auto& [unit, metres] : UNITS)
        if (std::abs(scale - metres) < 0.05 * metres)
            return unit;
    return V4E_UNITS_NONE;
}
