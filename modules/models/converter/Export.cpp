#include "Export.h"

#include "Figures.h"
#include "gltf/GltfWriter.h"
#include "Graph/E3GCLight.h"
#include "Keep.h"
#include "MaterialKeys.h"
#include "Matrix.h"
#include "obj/Obj.h"
#include "printing/Stl.h"
#include "Vertices.h"

#include <algorithm>
#include <assimp/ColladaMetaData.h>
#include <assimp/commonMetaData.h>
#include <assimp/Exporter.hpp>
#include <assimp/scene.h>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace
{

struct FORMAT {
    std::string_view ending;
    const char* id; // Assimp's; null: this program writes it by itself
    bool isYUp;
    bool isInMetres;
    bool hasTree; // of nodes, with cameras and lights
    bool hasManyMaterials = true;
    bool hasPoints = false; // alone, without faces
};

constexpr FORMAT FORMATS[] = {{"glb", nullptr, true, true, true, true, true},
                              {"dae", "collada", false, true, true},
                              {"obj", "obj", true, false, false},
                              {"stl", nullptr, false, false, false},
                              {"ply", "plyb", false, false, false, false}};

// What Assimp's scenes have: an array and the number of its items.
template<class Item> void Give(const std::vector<Item>& items, Item*& to, unsigned& count)
{
    count = unsigned(items.size());
    to = new Item[items.size()];
    std::ranges::copy(items, to);
}

aiVector3D Vector(const POINT3D& p) { return {p.x, p.y, p.z}; }
aiColor3D Color(const POINT3D& p) { return {p.x, p.y, p.z}; }

// --- Meshes

std::vector<aiBone*> MakeBones(const MODELMESH& from, const PART& part,
                               std::span<aiNode* const> nodes)
{
    std::vector<aiBone*> bones;
    std::vector<float> weights(from.points.elements.size());
    for (const MODELBONE& each : from.bones) {
        for (const MODELWEIGHT& weight : each.weights)
            weights[weight.point] += weight.weight;
        std::vector<aiVertexWeight> list;
        for (unsigned vertex = 0; vertex < part.vertices.size(); ++vertex)
            if (const float weight = weights[part.vertices[vertex][CORNER_POINT]])
                list.emplace_back(vertex, weight);
        for (const MODELWEIGHT& weight : each.weights)
            weights[weight.point] = 0;
        auto* const bone = bones.emplace_back(new aiBone);
        bone->mName = nodes[each.node]->mName;
        bone->mOffsetMatrix = ToColumns(each.toBone);
        Give(list, bone->mWeights, bone->mNumWeights);
    }
    return bones;
}

aiMesh* MakeMesh(const MODEL& model, const MODELMESH& from, const PART& part,
                 std::span<aiNode* const> nodes)
{
    auto* const mesh = new aiMesh;
    mesh->mName.Set(std::string(from.name));
    mesh->mMaterialIndex = part.material;
    mesh->mPrimitiveTypes = part.IsSurface() ? aiPrimitiveType_TRIANGLE : aiPrimitiveType_LINE;
    mesh->mNumFaces = unsigned(part.indices.size() / part.size);
    mesh->mFaces = new aiFace[mesh->mNumFaces];
    for (unsigned face = 0; face < mesh->mNumFaces; ++face) {
        mesh->mFaces[face].mNumIndices = part.size;
        mesh->mFaces[face].mIndices = new unsigned[part.size];
        std::copy_n(&part.indices[part.size * face], part.size, mesh->mFaces[face].mIndices);
    }

    mesh->mNumVertices = unsigned(part.vertices.size());
    const auto fill = [&](auto*& to, int place, const auto& get) {
        to = new std::remove_reference_t<decltype(*to)>[part.vertices.size()];
        std::ranges::transform(part.vertices, to,
                               [&](const CORNER& vertex) { return get(vertex[place]); });
    };
    fill(mesh->mVertices, CORNER_POINT,
         [&](uint32_t i) { return Vector(from.points.elements[i]); });
    if (part.IsSurface() && !from.normals.elements.empty())
        fill(mesh->mNormals, CORNER_NORMAL,
             [&](uint32_t i) { return Vector(from.normals.elements[i]); });
    if (!part.colors.empty())
        fill(mesh->mColors[0], CORNER_COLOR, [&](uint32_t i) {
            const MODELCOLOR& color = part.colors[i];
            return aiColor4D(color.color.x, color.color.y, color.color.z, color.alpha);
        });
    for (size_t n = 0; part.IsSurface() && n < CountTextures(from); ++n) {
        mesh->mNumUVComponents[n] = 2;
        mesh->mTextureCoords[n] = new aiVector3D[part.vertices.size()];
        std::ranges::transform(GetTexturePoints(model, from, part, n), mesh->mTextureCoords[n],
                               [](const POINT2D& p) { return aiVector3D(p.x, p.y, 0); });
    }
    if (!from.bones.empty())
        Give(MakeBones(from, part, nodes), mesh->mBones, mesh->mNumBones);
    return mesh;
}

// --- Materials

aiMaterial* MakeMaterial(const MODEL& model, const MODELMATERIAL& from, const FORMAT& format)
{
    auto* const material = new aiMaterial;
    const aiString name{std::string(from.name)};
    material->AddProperty(&name, AI_MATKEY_NAME);
    for (const MODELVALUE& value : from.values) {
        for (const MATERIALKEY& key : COLORKEYS)
            if (key.parameter == value.parameter) {
                const aiColor3D color = Color(value.value);
                material->AddProperty(&color, 1, key.name, key.type, key.index);
            }
        for (const MATERIALKEY& key : NUMBERKEYS)
            if (key.parameter == value.parameter) {
                float number = value.value.x;
                if (key.parameter == e3_PARAM_PHONG && format.ending == "dae")
                    number = std::max(number / PHONGFACTOR, 1.01f); // 1 and less mean other things
                if (key.parameter == e3_PARAM_MATERIALOPACITY && format.ending == "dae")
                    number = std::max(number, 0.001f); // 0 means opaque to many programs
                material->AddProperty(&number, 1, key.name, key.type, key.index);
            }
    }
    // In dae files a picture covers the black of unlit scans, and would be lit, too.
    const bool hidesPicture =
        format.ending == "dae" && !from.usesTextureAlpha &&
        std::ranges::any_of(from.values, [](const MODELVALUE& value) {
            return value.parameter == e3_PARAM_DIFFUSE && value.value == POINT3D();
        });
    const bool withMaps = format.hasManyMaterials || model.materials.size() == 1;
    for (const MODELMAP& map : withMaps ? from.maps : std::span<const MODELMAP>()) {
        const auto* const key =
            std::ranges::find(TEXTUREKEYS, map.map, [](const auto& each) { return each.map; });
        const MODELPICTURE& picture = model.pictures[map.picture];
        if (key == std::end(TEXTUREKEYS) || picture.name.empty() ||
            (hidesPicture && map.map == MAP_DIFFUSE && map.flags & MAPFLAG_MODULATE))
            continue;
        const aiString file{std::string(picture.name)};
        material->AddProperty(&file, AI_MATKEY_TEXTURE(key->type, 0));
    }
    return material;
}

// --- The scene

class SCENEMAKER
{
public:
    SCENEMAKER(const MODEL& model, const FORMAT& format) : model(model), format(format) {}

    aiScene* Make()
    {
        auto* const scene = new aiScene;
        std::vector<std::vector<aiNode*>> children(model.nodes.size());
        for (const MODELNODE& from : model.nodes) {
            nodes.push_back(MakeNode(from));
            if (from.parent == MODEL_NONE)
                continue;
            nodes.back()->mParent = nodes[from.parent];
            children[from.parent].push_back(nodes.back());
        }
        for (size_t i = 0; i < nodes.size(); ++i) {
            Give(children[i], nodes[i]->mChildren, nodes[i]->mNumChildren);
            if (model.nodes[i].mesh != MODEL_NONE)
                Give(GetParts(model.nodes[i]), nodes[i]->mMeshes, nodes[i]->mNumMeshes);
        }
        std::vector<aiAnimation*> clips;
        if (!model.clips.empty()) // the keys of a second one would replace the first one's
            clips.push_back(MakeClip(model.clips[0]));
        scene->mRootNode = nodes[0];
        std::vector<aiMaterial*> materials;
        for (const MODELMATERIAL& material : model.materials)
            if (format.hasManyMaterials || materials.empty())
                materials.push_back(MakeMaterial(model, material, format));
        Give(meshes, scene->mMeshes, scene->mNumMeshes);
        Give(materials, scene->mMaterials, scene->mNumMaterials);
        Give(cameras, scene->mCameras, scene->mNumCameras);
        Give(lights, scene->mLights, scene->mNumLights);
        Give(clips, scene->mAnimations, scene->mNumAnimations);
        return scene;
    }

private:
    aiNode* MakeNode(const MODELNODE& from)
    {
        auto* const node = new aiNode{std::string(from.name)};
        if (!names.insert(from.name).second) { // Assimp takes long to tell many of one name apart
            aiString id("_");
            id.Append(std::to_string(nodes.size()).c_str());
            node->mMetaData = aiMetadata::Alloc(1);
            node->mMetaData->Set(0, AI_METADATA_COLLADA_ID, id);
        }
        if (format.hasTree)
            node->mTransformation = ToColumns(from.matrix);
        if (format.hasTree && from.camera != MODEL_NONE) {
            cameras.push_back(MakeCamera(model.cameras[from.camera]));
            cameras.back()->mName = node->mName;
        }
        if (format.hasTree && from.light != MODEL_NONE) {
            lights.push_back(MakeLight(model.lights[from.light]));
            lights.back()->mName = node->mName;
        }
        return node;
    }

    aiAnimation* MakeClip(const MODELCLIP& from)
    {
        auto* const clip = new aiAnimation;
        clip->mName.Set(std::string(from.name));
        clip->mDuration = from.duration;
        clip->mTicksPerSecond = 1; // Collada's writer knows no other rate
        std::vector<aiNodeAnim*> channels;
        for (const MODELTRACKS& tracks : from.tracks) {
            auto* const channel = channels.emplace_back(new aiNodeAnim);
            channel->mNodeName = nodes[tracks.node]->mName;
            GiveKeys(tracks.positions, channel->mPositionKeys, channel->mNumPositionKeys);
            GiveKeys(tracks.rotations, channel->mRotationKeys, channel->mNumRotationKeys);
            GiveKeys(tracks.scales, channel->mScalingKeys, channel->mNumScalingKeys);
        }
        Give(channels, clip->mChannels, clip->mNumChannels);
        return clip;
    }

    template<class Key>
    static void GiveKeys(std::span<const MODELKEY> keys, Key*& to, unsigned& count)
    {
        count = unsigned(keys.size());
        to = new Key[keys.size()];
        std::ranges::transform(keys, to, [](const MODELKEY& key) {
            if constexpr (std::is_same_v<Key, aiQuatKey>) // which turns the other way round
                return Key(key.time, {key.w, -key.x, -key.y, -key.z});
            else
                return Key(key.time, {key.x, key.y, key.z});
        });
    }

    static aiCamera* MakeCamera(const MODELCAMERA& from)
    {
        auto* const camera = new aiCamera;
        camera->mLookAt = Vector(from.target);
        camera->mUp = Vector(from.up);
        camera->mHorizontalFOV = from.fov;
        camera->mAspect = from.aspect;
        camera->mOrthographicWidth = from.zoom > 0 ? 1 / from.zoom : 0;
        return camera;
    }

    static aiLight* MakeLight(const MODELLIGHT& from)
    {
        auto* const light = new aiLight;
        light->mType = from.type == LIGHT_POINT  ? aiLightSource_POINT
                       : from.type == LIGHT_SPOT ? aiLightSource_SPOT
                                                 : aiLightSource_DIRECTIONAL;
        light->mDirection = Vector(from.direction);
        light->mUp = {0, 1, 0};
        light->mColorDiffuse = light->mColorSpecular = Color(from.color);
        light->mAngleInnerCone = from.innerCone;
        light->mAngleOuterCone = from.outerCone;
        light->mAttenuationConstant = 1;
        return light;
    }

    // Nodes share them, unless there is no tree: then each has its own, in its place.
    const std::vector<unsigned>& GetParts(const MODELNODE& node)
    {
        const MODELMESH& mesh = model.meshes[node.mesh];
        parts.resize(model.meshes.size());
        std::vector<unsigned>& result = parts[node.mesh];
        if (format.hasTree && !result.empty())
            return result;
        result.clear();
        for (const PART& part : SplitMesh(mesh)) {
            result.push_back(unsigned(meshes.size()));
            meshes.push_back(MakeMesh(model, mesh, part, nodes));
            if (!format.hasManyMaterials) // more would only take Assimp long
                meshes.back()->mMaterialIndex = 0;
            if (!format.hasTree) {
                meshes.back()->mName.Set(std::string(node.name));
                MoveMesh(*meshes.back(), ToColumns(node.matrix));
            }
        }
        return result;
    }

    const MODEL& model;
    const FORMAT& format;
    std::vector<aiNode*> nodes;
    std::unordered_set<std::string_view> names; // of nodes
    std::vector<std::vector<unsigned>> parts;   // of each mesh of the model
    std::vector<aiMesh*> meshes;
    std::vector<aiCamera*> cameras;
    std::vector<aiLight*> lights;
};

// (x, y, z) becomes (x, z, -y) where y points upwards. Programs that print take numbers without a
// unit for millimetres.
MATRIX3D GetRootMatrix(const FORMAT& format, float unit)
{
    constexpr double MILLIMETRE = 0.001;
    const double metres = GetExact(unit);
    const double size = unit <= 0 ? 1 : format.isInMetres ? metres : metres / MILLIMETRE;
    const double yUp[] = {size, 0, 0, 0, 0, -size, 0, size, 0, 0, 0, 0};
    const double zUp[] = {size, 0, 0, 0, size, 0, 0, 0, size, 0, 0, 0};
    return MATRIX3D(format.isYUp ? yUp : zUp, 12);
}

// Names by which things are found, so that no two may have the same.
class NAMES
{
public:
    explicit NAMES(const auto& things)
    {
        for (const auto& thing : things)
            ++names[thing.name];
    }

    void MakeOwn(std::string_view& name, const char* kind)
    {
        if (!name.empty() && names[name] == 1)
            return;
        const std::string own(name.empty() ? kind : name);
        do
            name = Keep(own + std::to_string(++number));
        while (names.contains(name));
        names[name] = 1;
    }

private:
    std::unordered_map<std::string_view, int> names; // and how many have them
    int number = 0;
};

// In Assimp's scenes, what belongs to a node finds it by name.
void NameNodes(MODEL& model)
{
    NAMES names(model.nodes);
    const auto name = [&](uint32_t index, const char* kind) {
        names.MakeOwn(model.nodes[index].name, kind);
    };
    for (const MODELMESH& mesh : model.meshes)
        for (const MODELBONE& bone : mesh.bones)
            name(bone.node, "bone");
    for (const MODELCLIP& clip : model.clips) {
        for (const MODELTRACKS& tracks : clip.tracks)
            name(tracks.node, "node");
        for (const MODELBLENDS& blends : clip.blends)
            name(blends.node, "mesh");
    }
    for (uint32_t i = 0; i < model.nodes.size(); ++i) {
        if (model.nodes[i].camera != MODEL_NONE)
            name(i, "camera");
        if (model.nodes[i].light != MODEL_NONE)
            name(i, "light");
    }
}

void NameAll(auto& things, const char* kind)
{
    NAMES names(things);
    for (auto& thing : things)
        names.MakeOwn(thing.name, kind);
}

std::string_view ReplaceUpTo(char last, std::string_view name)
{
    std::string replaced(name);
    std::ranges::replace_if(
        replaced, [=](char letter) { return uint8_t(letter) <= uint8_t(last); }, '_');
    if (replaced.ends_with('\\')) // the next line would belong to it
        replaced.back() = '_';
    return Keep(std::move(replaced));
}

// OBJ files know their materials by name, which many programs read as far as the first space.
// Parts of one name are one part, and a name ends with its line.
void NameForObj(MODEL& model)
{
    for (MODELMATERIAL& material : model.materials)
        material.name = ReplaceUpTo(' ', material.name);
    NameAll(model.materials, "material");
    for (MODELNODE& node : model.nodes) {
        if (node.mesh == MODEL_NONE)
            node.name = {};
        else if (node.name.empty())
            node.name = model.meshes[node.mesh].name;
        node.name = ReplaceUpTo('\x1F', node.name);
    }
    NameAll(model.nodes, "part");
}

// OBJ files know no pictures that glow, and few programs know colours that do. So what only glows,
// as unlit scans do, would be black there, and what has a picture for it white all over. With both
// colours it would be too bright elsewhere.
void ReplaceGlow(MODEL& model)
{
    for (MODELMATERIAL& material : model.materials) {
        std::vector<MODELVALUE> values(material.values.begin(), material.values.end());
        const auto diffuse = std::ranges::find(values, e3_PARAM_DIFFUSE, &MODELVALUE::parameter),
                   glow = std::ranges::find(values, e3_PARAM_EMISSIVE, &MODELVALUE::parameter);
        if (diffuse == values.end() || glow == values.end())
            continue;
        std::vector<MODELMAP> maps(material.maps.begin(), material.maps.end());
        const auto find = [&](int map) { return std::ranges::find(maps, map, &MODELMAP::map); };
        const auto picture = find(MAP_EMISSION);
        const bool onlyGlows = diffuse->value == POINT3D();
        if (onlyGlows)
            diffuse->value = glow->value;
        if (onlyGlows || picture != maps.end())
            glow->value = {};
        if (onlyGlows && picture != maps.end() && find(MAP_DIFFUSE) == maps.end())
            picture->map = MAP_DIFFUSE;
        material.values = Keep(std::move(values));
        material.maps = Keep(std::move(maps));
    }
}

// Files without a tree have each part where it stands.
void PlaceInWorld(MODEL& model)
{
    const auto worlds = GetWorlds<double>(model.nodes);
    for (size_t i = 0; i < worlds.size(); ++i)
        model.nodes[i].matrix = ToRows(worlds[i]);
}

// In PLY files either all parts have colours or none. Says whether they do.
bool ColorAllOrNone(const aiScene& scene)
{
    const std::span meshes(scene.mMeshes, scene.mNumMeshes);
    const auto hasColors = [](const aiMesh* mesh) { return mesh->HasVertexColors(0); };
    if (std::ranges::none_of(meshes, hasColors))
        return false;
    for (aiMesh* const mesh : meshes)
        if (!hasColors(mesh)) {
            mesh->mColors[0] = new aiColor4D[mesh->mNumVertices];
            std::fill_n(mesh->mColors[0], mesh->mNumVertices, aiColor4D(1, 1, 1, 1));
        }
    return true;
}

// Assimp copies control letters of names, which are no XML. It also makes ids of plain letters from
// names, but of "й" and some others a zero, for which 6 can stand: no other letter becomes that.
void MendXml(const aiExportDataBlob& collada)
{
    auto* const data = static_cast<char*>(collada.data);
    const std::string_view text(data, collada.size);
    for (char& letter : std::span(data, collada.size))
        if (uint8_t(letter) < ' ' && letter != '\n' && letter != '\r' && letter != '\t')
            letter = letter ? '_' : '6';
    const auto replace = [&](std::string_view from, std::string_view to) { // which are as long
        for (size_t at = 0; (at = text.find(from, at)) != text.npos;)
            std::ranges::copy(to, data + at);
    };
    replace("\uFFFE", "\uFFFD"); // no XML either
    replace("\uFFFF", "\uFFFD");
    // For lines it leaves out which of their numbers is that of the colour. There is one only.
    replace("\n          <input semantic=\"COLOR\"", "<input offset=\"0\" semantic=\"COLOR\"");
}

void WriteWithAssimp(const MODEL& model, const FORMAT& format, const std::string& name,
                     MODELFILES& result)
{
    aiScene* const scene = SCENEMAKER(model, format).Make();
    if (format.ending == "dae") // its header gets what the top node does, so that z points upwards
        scene->mRootNode->mTransformation =
            aiMatrix4x4(FROMYUP).Inverse() * scene->mRootNode->mTransformation;
    scene->mMetaData = new aiMetadata;
    scene->mMetaData->Add(AI_METADATA_SOURCE_GENERATOR, aiString(GetGenerator(model)));
    auto& exporter = *new Assimp::Exporter; // has the files
    Assimp::ExportProperties properties;
    properties.SetPropertyString(AI_CONFIG_EXPORT_BLOB_NAME, name);
    // The header of Assimp's binary PLY files tells another size of colours than they have.
    const char* const id = format.ending == "ply" && ColorAllOrNone(*scene) ? "ply" : format.id;
    const aiExportDataBlob* file = exporter.ExportToBlob(scene, id, 0, &properties);
    if (!file)
        result.error = exporter.GetErrorString();
    else if (format.ending == "dae")
        MendXml(*file);
    for (; file; file = file->next)
        result.files.push_back({{file->name.data, file->name.length},
                                {},
                                {static_cast<const char*>(file->data), file->size}});
}

// Assimp writes the materials, with a triangle in place of the model, for which it would take three
// times as long and as much memory.
void WriteObjFiles(const MODEL& model, const FORMAT& format, const std::string& name,
                   MODELFILES& result)
{
    static constexpr POINT3D POINTS[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    static constexpr uint32_t CORNERS[] = {0, 1, 2}, SIZE = 3, MATERIAL = 0;
    MODEL sample = model;
    sample.clips.clear();
    sample.nodes.resize(1);
    sample.nodes[0].mesh = 0;
    sample.meshes.assign(1, {});
    sample.meshes[0].sizes = {&SIZE, 1};
    sample.meshes[0].materials = {&MATERIAL, 1};
    sample.meshes[0].points = {POINTS, CORNERS};
    WriteWithAssimp(sample, format, name, result);
    if (result.files.size() < 2)
        return;
    result.files[0].bytes = Keep(WriteObj(model, result.files[1].name));
    std::span<const char>& materials = result.files[1].bytes;
    // Blender shows glass only where the illumination says so.
    constexpr std::string_view GLASS = "\nd 0", ILLUMINATION = "\nillum ";
    std::string text(materials.begin(), materials.end());
    for (size_t at = 0; (at = text.find(GLASS, at)) != text.npos;)
        if ((at = text.find(ILLUMINATION, at)) != text.npos)
            text[at + ILLUMINATION.size()] = '9';
    materials = Keep(std::move(text));
}

} // namespace

MODELFILES ExportModel(MODEL model, const std::string& name)
{
    MODELFILES result;
    const auto* const format = std::ranges::find(
        FORMATS, std::string_view(name).substr(name.rfind('.') + 1), &FORMAT::ending);
    if (format == std::end(FORMATS) || model.nodes.empty()) {
        result.error = "nothing can be written";
        return result;
    }
    const bool isStl = format->ending == "stl";
    bool isEmpty = true;
    for (MODELMESH& mesh : model.meshes) {
        const bool hasShape = !mesh.points.corners.empty() || (!mesh.lines.empty() && !isStl);
        if (!hasShape && !format->hasPoints)
            mesh.points.elements = {};
        isEmpty &= mesh.points.elements.empty();
    }
    if (isEmpty) {
        result.error = isStl ? "there are no faces" : "there are no faces and no lines";
        return result;
    }
    model.nodes[0].matrix = GetRootMatrix(*format, model.unit);
    model.nodes[0].name = name;
    if (format->ending == "obj") {
        NameForObj(model);
        ReplaceGlow(model);
    }
    if (format->ending == "dae") {
        HandMatricesToBones(model);
        NameNodes(model);
        NameAll(model.meshes, "mesh"); // Assimp does it, too, but takes long
        NameAll(model.materials, "material");
    }
    format->hasTree ? PlaceSkins(model) : PlaceInWorld(model);
    if (format->ending == "obj")
        WriteObjFiles(model, *format, name, result);
    else if (format->id)
        WriteWithAssimp(model, *format, name, result);
    else
        result.files.push_back({{}, {}, Keep(isStl ? WriteStl(model) : WriteGltf(model))});
    return result;
}
