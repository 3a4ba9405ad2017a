// The host's scene as a file of any format, and steps that clean it up.
#include "Animation/E3GCControl.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCFileFormat.h"
#include "Foundation/E3GCFileType.h"
#include "Rendering/V4CFormatOptions.h"
#include "Rendering/V4CReduceOptions.h"
#include "Rendering/V4CZQCrossOverStream.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scene/E3GCExport.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

namespace
{

// By name alone: the stream has no content yet.
FILETYPE* FindWriter(const wchar_t* file)
{
    FTINFO query;
    query.kind = E3_FORMAT_SCENE;
    query.flags = FTINFO_TRYNAME | FTINFO_READORWRITE;
    FILETYPE* const type = e3GetFileFormat(file, &query);
    const bool canWrite = type && (type->flags & E3_FORMAT_KIND) == E3_FORMAT_SCENE &&
                          type->flags & E3_FORMAT_WRITE && !(type->flags & E3_FORMAT_STATICTEXT);
    return canWrite ? type : nullptr;
}

// A host may have been built with a newer record, which begins like this one. An older one ends
// too early.
bool CheckSize(const V4CConversionSettings& settings)
{
    constexpr int SIZE = sizeof(V4CConversionSettings);
    if (settings.size != SIZE)
        e3ASSERT("V4CConversionSettings has another size");
    return settings.size >= SIZE;
}

void SetAnimationOptions(V4CFormatOptions& options, const V4CConversionSettings& settings)
{
    const int mode = settings.animationMode;
    if (mode < 0 || mode > 2)
        return;
    options.Set("anim\\enable", mode != 0);
    const bool hasType = settings.rescaleType == 0 || settings.rescaleType == 1;
    const bool isRescaled = mode == 2 && settings.rescaleAnimation && hasType;
    options.Set("anim\\rescale", isRescaled);
    if (!isRescaled)
        return;
    options.Set("anim\\rescaletype", settings.rescaleType);
    if (settings.rescaleType == 0)
        options.Set("anim\\setLengthTo", settings.animationLength);
    else
        options.Set("anim\\rescalepercent", std::max(0.0, settings.rescalePercent / 100));
}

void SetOptions(V4CFormatOptions& options, const V4CConversionSettings& settings)
{
    options.Set("Animation", settings.animationMode == 2);
    options.Set("Normals", settings.exportNormals);
    options.Set("MeshCompression", settings.meshQuality <= 99);
    for (const char* const name :
         {"MeshVertexQuality", "MeshNormalQuality", "MeshDiffuseQuality", "MeshTexcoordQuality"})
        options.Set(name, std::clamp(settings.meshQuality, 0, 100) * 10);
    options.Set("TextureJPG", settings.textureFormat == 1);
    options.Set("TextureCompressionQuality", settings.textureQuality);
    SetAnimationOptions(options, settings);
}

POINT3D Point(const double (&values)[3])
{
    return {float(values[0]), float(values[1]), float(values[2])};
}

BOX3D GetBounds(e3_SCENE& scene)
{
    BOX3D bounds, part;
    for (e3_NODE* node = scene.firstChild; node; node = node->next)
        if (node->GetBoundingBox(&part, nullptr, nullptr, e3_FILTER_RENDERABLES))
            bounds.Add(part);
    return bounds;
}

// What the settings ask for, in the world.
MATRIX3D GetTransform(const V4CConversionSettings& settings, const BOX3D& bounds)
{
    constexpr float DEGREE = std::numbers::pi_v<float> / 180;
    MATRIX3D transform;
    if (settings.centre && !bounds.IsEmpty())
        transform.SetTranslate((bounds.min + bounds.max) * -0.5f);
    if (settings.transformKind == 0) {
        transform.Scale(Point(settings.scale));
    } else if (settings.transformKind == 1 && !bounds.IsEmpty()) {
        POINT3D factors{1, 1, 1};
        for (int axis = 0; axis < 3; ++axis)
            if (const float size = bounds.max[axis] - bounds.min[axis]; size > 0)
                factors[axis] = float(settings.scale[axis]) / size;
        transform.Scale(factors);
    }
    transform.Rotate(Point(settings.rotation) * DEGREE);
    if (!settings.centre)
        transform.Offset(Point(settings.offset));
    return transform;
}

// The model's unit and places as the settings ask. They stay once it is saved; else all is put
// back, and a second attempt begins where the first one did.
class MODELCHANGE
{
public:
    explicit MODELCHANGE(TSCENE3D& scene) : scene(scene), unit(scene.unitScale) {}
    MODELCHANGE(const MODELCHANGE&) = delete;
    ~MODELCHANGE()
    {
        if (isKept)
            return;
        e3SetFloat(&scene, SCENE_PARAM_UNITSCALE, unit);
        for (const auto& [node, matrix] : places) {
            node->SetMatrix(&matrix, false);
            V4CZQRenderContext::MoveUnkeyedController(*node);
        }
    }

    bool Apply(const V4CConversionSettings& settings); // false: no model could be there
    void Keep() { isKept = true; }

private:
    void Move(e3_NODE* node, const MATRIX3D& transform);

    TSCENE3D& scene;
    const float unit;
    std::vector<std::pair<e3_PTR<e3_NODE>, MATRIX3D>> places; // the local matrices
    bool isKept = false;
};

bool MODELCHANGE::Apply(const V4CConversionSettings& settings)
{
    const MATRIX3D transform = GetTransform(settings, GetBounds(scene));
    const double* const elements = &transform.m[0][0];
    if (!std::all_of(elements, elements + 16,
                     [](double element) { return std::isfinite(element); }))
        return false;
    if (const auto asked = float(settings.unitScale); asked > 0 && std::isfinite(asked))
        e3SetFloat(&scene, SCENE_PARAM_UNITSCALE, asked);
    if (transform.IsIdentity(0))
        return true;
    std::vector<e3_NODE*> parts;
    for (e3_NODE* node = scene.firstChild; node; node = node->next)
        if (!V4CZQRenderContext::IsMovedByBones(*node) && !node->CastObject(e3_TYPE_LIGHT) &&
            !node->CastObject(e3_TYPE_CAMERA))
            parts.push_back(node);
    for (e3_NODE* const node : parts)
        Move(node, transform);
    return true;
}

void MODELCHANGE::Move(e3_NODE* node, const MATRIX3D& transform)
{
    // Keys can't take up every transform, and would put their node back. A parent can.
    if (const e3_CONTROL* const controller = V4CZQRenderContext::TransformOf(node);
        controller && controller->ranges) {
        const e3_PTR<e3_NODE> parent = e3Take(new e3_NODE(&scene));
        parent->SetParent(&scene);
        node->SetParent(parent);
        node = parent;
    }
    MATRIX3D before;
    node->GetMatrix(&before, false);
    places.emplace_back(e3Share(node), before);
    node->Transform(&transform, true);
    V4CZQRenderContext::MoveUnkeyedController(*node);
}

} // namespace

bool V4CZQRenderContext::SaveObject(V4CRuntimeStream* target, V4CConversionSettings* settings)
{
    return WorkOnModel([&] {
        const auto stream = e3Take(new V4CZQCrossOverStream(GetInstance(), target));
        const wchar_t* const file = stream->_GetFileName();
        FILETYPE* const type = file ? FindWriter(file) : nullptr;
        if (!type || (settings && !CheckSize(*settings)) || !type->Load() || !type->func)
            return false;

        void* words[2] = {};
        if (settings)
            std::copy_n(settings->contextWords, 2, words);
        const e3_PTR<e3_CONTEXT> operation =
            e3Take(settings ? api->CreateContext(3, e3_WORD(words)) : api->CreateContext(0, 0));
        MODELCHANGE change(*scene);
        if (settings) {
            if (!change.Apply(*settings))
                return false;
            V4CFormatOptions options(*operation, file);
            SetOptions(options, *settings);
        }
        scene->Update(0);
        if (ExportScene(*scene, stream, *type, operation)) {
            change.Keep();
            EXPORTINFO info{stream, scene, type->e3_type};
            api->XForEach(SCENE_BROADCAST_SAVED, e3_WORD(&info), 0);
            return true;
        }
        constexpr int FORMATFAILED = -12;
        int position = 0, total = 0;
        operation->GetProgress(&position, &total);
        if (settings && position == FORMATFAILED)
            settings->status |= 1;
        return false;
    });
}

// --- Conversion

bool V4CZQRenderContext::ConvertObject(V4CConversionSettings* settings)
{
    return WorkOnModel([&] {
        const e3_PTR<e3_CONTEXT> operation = e3Take(api->CreateContext(0, 0));
        const auto tools = e3Take(static_cast<V4CCADTools*>(api->CreateExtension("CADTools")));
        if (!tools)
            return true;
        if (!settings)
            return false;
        const bool isAnimated = settings->animationMode == 1 || settings->animationMode == 2;
        if (isAnimated)
            CreateTMControllers();
        if (settings->reduceMeshes) {
            ReduceOptions options;
            options.adjust_for_scene(scene);
            tools->ReduceMeshes(scene, float(settings->reduction / 100.0), &options, 0);
        }
        if (settings->runFloatStep)
            tools->RunFloatStep(scene, operation, float(settings->floatStepValue));
        if (settings->runCountStep)
            tools->RunCountStep(scene, settings->countStepValue, 0);
        if (settings->levelStep1)
            tools->RunLevelStep(scene, 1);
        bool isDone = true;
        if (settings->levelStep2) {
            scene->DeleteUnUsedMaterials();
            isDone = tools->RunLevelStep(scene, 2);
        }
        if (isDone && settings->animationMode == 1)
            isDone = ConvertAnimation(*tools, operation, *settings);
        if (isDone && settings->runFinalStep)
            isDone = tools->RunFinalStep(scene);
        if (isAnimated)
            UpdateTMControllers();
        return isDone;
    });
}

// One clip is left, into which the tools have put the animation.
bool V4CZQRenderContext::ConvertAnimation(V4CCADTools& tools, e3_CONTEXT* operation,
                                          const V4CConversionSettings& settings)
{
    constexpr float RATE = 50;
    double length = 2;
    if (settings.rescaleAnimation && settings.rescaleType == 0)
        length = settings.animationLength;
    else if (settings.rescaleAnimation && settings.rescaleType == 1)
        length = 2 * settings.rescalePercent / 100;
    if (!tools.ProcessAnimation(scene, operation, RATE, float(length), 1,
                                settings.animationStepArgument, 0, 0, 0))
        return false;
    scene->ActivateRange(scene->mainRange);
    for (int i = scene->ranges ? scene->ranges->count : 0; --i >= 0;)
        scene->DelRange(static_cast<e3_MAINRANGE*>(scene->ranges->At(i)));
    return true;
}
