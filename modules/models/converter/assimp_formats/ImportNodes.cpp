#include "Export.h"
#include "Graph/E3GCLight.h"
#include "Import.h"
#include "Limits.h"
#include "Matrix.h"

#include <algorithm>
#include <assimp/camera.h>
#include <assimp/commonMetaData.h>
#include <assimp/light.h>
#include <map>
#include <string>
#include <vector>

namespace
{

float GetUnit(const aiScene& scene, std::string_view type)
{
    aiString generator;
    if (scene.mMetaData && scene.mMetaData->Get(AI_METADATA_SOURCE_GENERATOR, generator) &&
        Text(generator) == UNITLESSGENERATOR)
        return 0;
    constexpr std::string_view METRES[] = {"dae", "gltf", "glb"};
    if (std::ranges::find(METRES, type) != std::end(METRES))
        return 1;
    double centimetres = 0;
    float single = 0;
    if (type == "fbx" && scene.mMetaData && !scene.mMetaData->Get("UnitScaleFactor", centimetres) &&
        scene.mMetaData->Get("UnitScaleFactor", single))
        centimetres = single;
    return float(centimetres / 100);
}

// The eye lies where the node is; some loaders say so twice.
MODELCAMERA ImportCamera(const aiCamera& from, const aiNode& node)
{
    const aiMatrix4x4& place = node.mTransformation;
    const bool isPlaced = place.a4 != 0 || place.b4 != 0 || place.c4 != 0;
    const aiVector3D eye = isPlaced ? aiVector3D() : from.mPosition;
    MODELCAMERA camera;
    camera.eye = Point(eye);
    camera.target = Point(eye + from.mLookAt);
    camera.up = Point(eye + from.mUp);
    camera.fov = from.mHorizontalFOV;
    camera.aspect = from.mAspect;
    camera.zoom = from.mOrthographicWidth > 0 ? 1 / from.mOrthographicWidth : 0;
    return camera;
}

MODELLIGHT ImportLight(const aiLight& from)
{
    MODELLIGHT light;
    light.type = from.mType == aiLightSource_DIRECTIONAL ? LIGHT_INFINITE
                 : from.mType == aiLightSource_SPOT      ? LIGHT_SPOT
                                                         : LIGHT_POINT;
    light.position = Point(from.mPosition);
    light.direction = Point(from.mDirection);
    const aiColor3D& color = from.mColorDiffuse; // physical ones go into the thousands
    const float brightest = std::max({color.r, color.g, color.b, 1.f});
    light.color = {color.r / brightest, color.g / brightest, color.b / brightest};
    light.innerCone = from.mAngleInnerCone;
    light.outerCone = from.mAngleOuterCone;
    return light;
}

// What belongs to a node of its name; the first node gets it.
template<class Item> std::map<std::string_view, const Item*> ByName(Item** items, unsigned count)
{
    std::map<std::string_view, const Item*> found;
    for (const Item* const item : std::span(items, count))
        found.emplace(Text(item->mName), item);
    return found;
}

// A point can be in a list more than once, where vertices have become one; the first time counts.
std::span<const MODELWEIGHT> AddWeights(std::span<const MODELWEIGHT> to,
                                        std::span<const MODELWEIGHT> more)
{
    std::map<uint32_t, float> sums, added;
    for (const MODELWEIGHT& weight : to)
        sums.emplace(weight.point, weight.weight);
    for (const MODELWEIGHT& weight : more)
        added.emplace(weight.point, weight.weight);
    for (const auto& [point, weight] : added)
        sums[point] += weight;
    std::vector<MODELWEIGHT> result;
    for (const auto& [point, weight] : sums)
        result.push_back({point, weight});
    return Keep(std::move(result));
}

// Bones name their nodes. Figures of one file may have bones of the same names: theirs are those
// that hold the mesh nearest to its place. What hangs on a missing one follows the bone before it,
// or the first.
void FindBones(MODEL& model)
{
    const std::vector<aiMatrix4x4> worlds = GetWorlds(model.nodes);
    std::multimap<std::string_view, uint32_t> nodes;
    std::vector<aiVector3D> origins(model.meshes.size());
    for (uint32_t i = 0; i < model.nodes.size(); ++i) {
        nodes.emplace(model.nodes[i].name, i);
        if (model.nodes[i].mesh != MODEL_NONE)
            origins[model.nodes[i].mesh] = worlds[i] * aiVector3D();
    }
    for (size_t i = 0; i < model.meshes.size(); ++i) {
        MODELMESH& mesh = model.meshes[i];
        std::vector<MODELBONE> bones;
        std::span<const MODELWEIGHT> early;
        for (MODELBONE& bone : mesh.bones) {
            const aiVector3D held = ToColumns(bone.toBone) * aiVector3D();
            const auto getDistance = [&](const auto& node) {
                return (worlds[node.second] * held - origins[i]).SquareLength();
            };
            const auto [first, last] = nodes.equal_range(bone.name);
            const auto node = std::ranges::min_element(first, last, {}, getDistance);
            if (node != last) {
                bone.node = node->second;
                bones.push_back(bone);
            } else {
                std::span<const MODELWEIGHT>& weights =
                    bones.empty() ? early : bones.back().weights;
                weights = AddWeights(weights, bone.weights);
            }
        }
        if (!bones.empty() && !early.empty())
            bones[0].weights = AddWeights(bones[0].weights, early);
        mesh.bones = std::move(bones);
    }
}

} // namespace

bool IMPORTER::IsYUp() const
{
    constexpr std::string_view ZUP[] = {"stl", "ply", "off", "blend"};
    int axis = 1;
    if (type == "fbx" && scene.mMetaData)
        scene.mMetaData->Get("UpAxis", axis);
    return axis == 1 && std::ranges::find(ZUP, type) == std::end(ZUP);
}

void IMPORTER::ImportNodes(MODEL& model) const
{
    auto cameras = ByName(scene.mCameras, scene.mNumCameras);
    auto lights = ByName(scene.mLights, scene.mNumLights);
    std::map<std::vector<unsigned>, uint32_t> meshes;
    std::vector<MODELCAMERA> cameraList;
    std::vector<MODELLIGHT> lightList;

    struct STEP {
        const aiNode* node;
        uint32_t parent;
        uint32_t level;
    };
    std::vector<STEP> steps = {{scene.mRootNode, MODEL_NONE, 1}};
    while (!steps.empty()) {
        const auto [from, parent, level] = steps.back();
        steps.pop_back();
        CheckLevel(level);
        const auto number = uint32_t(model.nodes.size());
        MODELNODE node;
        node.name = Text(from->mName);
        node.parent = parent;
        const bool isTurned = parent == MODEL_NONE && IsYUp();
        node.matrix = ToRows(isTurned ? FROMYUP * from->mTransformation : from->mTransformation);
        if (from->mNumMeshes) {
            std::vector<unsigned> parts(from->mMeshes, from->mMeshes + from->mNumMeshes);
            const auto [place, isNew] = meshes.try_emplace(parts, uint32_t(model.meshes.size()));
            if (isNew)
                model.meshes.push_back(ImportMesh(parts));
            node.mesh = place->second;
        }
        if (const auto camera = cameras.extract(node.name)) {
            node.camera = uint32_t(cameraList.size());
            cameraList.push_back(ImportCamera(*camera.mapped(), *from));
        }
        if (const auto light = lights.extract(node.name);
            light && light.mapped()->mType != aiLightSource_AMBIENT) {
            node.light = uint32_t(lightList.size());
            lightList.push_back(ImportLight(*light.mapped()));
        }
        model.nodes.push_back(node);
        for (unsigned i = from->mNumChildren; i > 0; --i)
            steps.push_back({from->mChildren[i - 1], number, level + 1});
    }
    FindBones(model);
    model.cameras = Keep(std::move(cameraList));
    model.lights = Keep(std::move(lightList));
    model.unit = GetUnit(scene, type);
}
