#include "Export.h"

#include <algorithm>
#include <array>
#include <assimp/Exporter.hpp>
#include <assimp/scene.h>
#include <cstring>
#include <set>
#include <span>
#include <vector>

#include "Graph/E3GCLight.h"
#include "Keep.h"
#include "MaterialKeys.h"
#include "Mesh/E3GCNumbering.h"

namespace
{

struct FORMAT {
    std::string_view ending;
    const char* id; // Assimp's
    bool isYUp;
    bool isInMetres;
    bool hasViews; // cameras and lights
    bool hasManyMaterials = true;
};

constexpr FORMAT FORMATS[] = {{"glb", "glb2", true, true, false},
                              {"dae", "collada", true, true, true},
                              {"obj", "obj", true, false, false},
                              {"stl", "stlb", false, false, false},
                              {"ply", "plyb", false, false, false, false}};

// What Assimp's scenes have: an array of pointers and their number.
template<class Item> void Give(const std::vector<Item*>& items, Item**& to, unsigned& count)
{
    count = unsigned(items.size());
    to = new Item*[items.size()];
    std::ranges::copy(items, to);
}

aiVector3D Vector(const POINT3D& p) { return {p.x, p.y, p.z}; }
aiColor3D Color(const POINT3D& p) { return {p.x, p.y, p.z}; }

// --- Meshes

// Assimp has one material a mesh, and one vertex for all that a corner has.
class MESHES
{
public:
    MESHES(const MODELMESH& from, uint32_t material) : from(from), material(material) {}

    aiMesh* MakeFaces()
    {
        const auto pick = [&](uint32_t face) {
            return MaterialOf(from.materials, face) == material;
        };
        std::vector<CORNER> corners;
        for (uint32_t i = 0; i < from.points.corners.size(); ++i)
            if (pick(i / 3))
                corners.push_back(GetCorner(i));
        return corners.empty() ? nullptr : Make(corners, 3, true);
    }

    aiMesh* MakeLines()
    {
        std::vector<CORNER> corners;
        for (uint32_t i = 0; i < from.lines.size(); ++i)
            if (MaterialOf(from.lineMaterials, i / 2) == material)
                corners.push_back({from.lines[i]});
        return corners.empty() ? nullptr : Make(corners, 2, false);
    }

private:
    static constexpr size_t MOSTTEXTURES = 3;
    enum : int { POINT, NORMAL, COLOR, TEXTURE };
    using CORNER = std::array<uint32_t, TEXTURE + MOSTTEXTURES>;

    static uint32_t MaterialOf(std::span<const uint32_t> materials, uint32_t element)
    {
        return materials[materials.size() == 1 ? 0 : element];
    }

    CORNER GetCorner(uint32_t i) const
    {
        const auto get = [i](const auto& channel) {
            return channel.corners.empty() ? 0 : channel.corners[i];
        };
        CORNER corner = {get(from.points), get(from.normals), get(from.colors)};
        for (size_t n = 0; n < CountTextures(); ++n)
            corner[TEXTURE + n] = get(from.textures[n]);
        return corner;
    }

    size_t CountTextures() const { return std::min(from.textures.size(), MOSTTEXTURES); }

    aiMesh* Make(const std::vector<CORNER>& corners, uint32_t size, bool isSurface) const
    {
        const e3_NUMBERING vertices = e3Number(corners.data(), uint32_t(corners.size()));
        auto* const mesh = new aiMesh;
        mesh->mName.Set(std::string(from.name));
        mesh->mMaterialIndex = material;
        mesh->mPrimitiveTypes = isSurface ? aiPrimitiveType_TRIANGLE : aiPrimitiveType_LINE;
        mesh->mNumFaces = unsigned(corners.size() / size);
        mesh->mFaces = new aiFace[mesh->mNumFaces];
        for (unsigned face = 0; face < mesh->mNumFaces; ++face) {
            mesh->mFaces[face].mNumIndices = size;
            mesh->mFaces[face].mIndices = new unsigned[size];
            std::copy_n(&vertices.numbers[size * face], size, mesh->mFaces[face].mIndices);
        }

        mesh->mNumVertices = unsigned(vertices.firsts.size());
        const auto fill = [&](auto*& to, int part, const auto& get) {
            to = new std::remove_reference_t<decltype(*to)>[mesh->mNumVertices];
            for (unsigned i = 0; i < mesh->mNumVertices; ++i)
                to[i] = get(corners[vertices.firsts[i]][part]);
        };
        fill(mesh->mVertices, POINT, [&](uint32_t i) { return Vector(from.points.elements[i]); });
        if (isSurface && !from.normals.elements.empty())
            fill(mesh->mNormals, NORMAL,
                 [&](uint32_t i) { return Vector(from.normals.elements[i]); });
        if (isSurface && !from.colors.elements.empty())
            fill(mesh->mColors[0], COLOR, [&](uint32_t i) {
                const MODELCOLOR& color = from.colors.elements[i];
                return aiColor4D(color.color.x, color.color.y, color.color.z, color.alpha);
            });
        for (size_t n = 0; isSurface && n < CountTextures(); ++n) {
            mesh->mNumUVComponents[n] = 2;
            fill(mesh->mTextureCoords[n], int(TEXTURE + n), [&](uint32_t i) {
                const POINT2D& point = from.textures[n].elements[i];
                return aiVector3D(point.x, point.y, 0);
            });
        }
        return mesh;
    }

    const MODELMESH& from;
    const uint32_t material;
};

// --- Materials

aiMaterial* MakeMaterial(const MODEL& model, const MODELMATERIAL& from, bool withMaps)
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
            if (key.parameter == value.parameter)
                material->AddProperty(&value.value.x, 1, key.name, key.type, key.index);
    }
    for (const MODELMAP& map : withMaps ? from.maps : std::span<const MODELMAP>()) {
        const auto* const key =
            std::ranges::find(TEXTUREKEYS, map.map, [](const auto& each) { return each.map; });
        const MODELPICTURE& picture = model.pictures[map.picture];
        if (key == std::end(TEXTUREKEYS) || (picture.bytes.empty() && picture.name.empty()))
            continue;
        const aiString file(picture.bytes.empty() ? std::string(picture.name)
                                                  : '*' + std::to_string(map.picture));
        material->AddProperty(&file, AI_MATKEY_TEXTURE(key->type, 0));
        aiUVTransform transform;
        transform.mScaling = {map.scale.x, map.scale.y};
        transform.mTranslation = {map.offset.x * map.scale.x, map.offset.y * map.scale.y};
        if (map.scale != POINT2D(1, 1) || map.offset != POINT2D())
            material->AddProperty(&transform, 1, AI_MATKEY_UVTRANSFORM(key->type, 0));
    }
    return material;
}

aiTexture* MakeTexture(const MODELPICTURE& from)
{
    auto* const texture = new aiTexture;
    texture->mWidth = unsigned(from.bytes.size());
    texture->pcData = new aiTexel[from.bytes.size() / sizeof(aiTexel) + 1];
    memcpy(static_cast<void*>(texture->pcData), from.bytes.data(), from.bytes.size());
    strcpy(texture->achFormatHint, from.bytes.size() > 1 && from.bytes[1] == 'P' ? "png" : "jpg");
    return texture;
}

// --- The scene

class SCENEMAKER
{
public:
    SCENEMAKER(const MODEL& model, const FORMAT& format) : model(model), format(format)
    {
        for (const MODELNODE& node : model.nodes)
            names.emplace(node.name);
    }

    aiScene* Make()
    {
        auto* const scene = new aiScene;
        std::vector<aiNode*> nodes;
        for (const MODELNODE& from : model.nodes) {
            nodes.push_back(MakeNode(from));
            if (from.parent != MODEL_NONE)
                nodes[from.parent]->addChildren(1, &nodes.back());
        }
        scene->mRootNode = nodes[0];
        scene->mRootNode->mTransformation = GetRootMatrix();
        std::vector<aiMaterial*> materials;
        for (const MODELMATERIAL& material : model.materials)
            materials.push_back(MakeMaterial(
                model, material, format.hasManyMaterials || model.materials.size() == 1));
        std::vector<aiTexture*> textures;
        for (const MODELPICTURE& picture : model.pictures)
            if (!picture.bytes.empty())
                textures.push_back(MakeTexture(picture));
        Give(meshes, scene->mMeshes, scene->mNumMeshes);
        Give(materials, scene->mMaterials, scene->mNumMaterials);
        Give(textures, scene->mTextures, scene->mNumTextures);
        Give(cameras, scene->mCameras, scene->mNumCameras);
        Give(lights, scene->mLights, scene->mNumLights);
        return scene;
    }

private:
    // (x, y, z) becomes (x, z, -y) where y points upwards.
    aiMatrix4x4 GetRootMatrix() const
    {
        const float size = format.isInMetres && model.unit > 0 ? model.unit : 1;
        return format.isYUp ? aiMatrix4x4(size, 0, 0, 0, 0, 0, size, 0, 0, -size, 0, 0, 0, 0, 0, 1)
                            : aiMatrix4x4(size, 0, 0, 0, 0, size, 0, 0, 0, 0, size, 0, 0, 0, 0, 1);
    }

    aiNode* MakeNode(const MODELNODE& from)
    {
        auto* const node = new aiNode{std::string(from.name)};
        for (int row = 0; row < 4; ++row)
            for (int column = 0; column < 3; ++column)
                node->mTransformation[column][row] = float(from.matrix.m[row][column]);
        if (from.mesh != MODEL_NONE) {
            const std::vector<unsigned>& parts = GetParts(from.mesh);
            node->mNumMeshes = unsigned(parts.size());
            node->mMeshes = new unsigned[parts.size()];
            std::ranges::copy(parts, node->mMeshes);
        }
        if (format.hasViews && from.camera != MODEL_NONE) {
            NameView(node, "camera");
            cameras.push_back(MakeCamera(model.cameras[from.camera]));
            cameras.back()->mName = node->mName;
        }
        if (format.hasViews && from.light != MODEL_NONE) {
            NameView(node, "light");
            lights.push_back(MakeLight(model.lights[from.light]));
            lights.back()->mName = node->mName;
        }
        return node;
    }

    // Cameras and lights find their nodes by name, so no other may have it.
    void NameView(aiNode* node, const std::string& kind)
    {
        std::string name = node->mName.C_Str();
        for (int number = 1; name.empty() || names.count(name) > 1; ++number)
            if (const std::string next = kind + std::to_string(number); !names.contains(next))
                names.insert(name = next);
        node->mName.Set(name);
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

    const std::vector<unsigned>& GetParts(uint32_t number)
    {
        parts.resize(model.meshes.size());
        std::vector<unsigned>& result = parts[number];
        const MODELMESH& from = model.meshes[number];
        std::set<uint32_t> materials;
        if (result.empty()) {
            materials.insert(from.materials.begin(), from.materials.end());
            materials.insert(from.lineMaterials.begin(), from.lineMaterials.end());
        }
        for (const uint32_t material : materials) {
            MESHES maker(from, material);
            for (aiMesh* const mesh : {maker.MakeFaces(), maker.MakeLines()})
                if (mesh) {
                    result.push_back(unsigned(meshes.size()));
                    meshes.push_back(mesh);
                }
        }
        return result;
    }

    const MODEL& model;
    const FORMAT& format;
    std::multiset<std::string> names;         // of all nodes
    std::vector<std::vector<unsigned>> parts; // of each mesh of the model
    std::vector<aiMesh*> meshes;
    std::vector<aiCamera*> cameras;
    std::vector<aiLight*> lights;
};

} // namespace

MODELFILES ExportModel(const MODEL& model, const std::string& name)
{
    MODELFILES result;
    const auto* const format = std::ranges::find(
        FORMATS, std::string_view(name).substr(name.rfind('.') + 1), &FORMAT::ending);
    if (format == std::end(FORMATS) || model.nodes.empty()) {
        result.error = "nothing can be written";
        return result;
    }
    const aiScene* const scene = SCENEMAKER(model, *format).Make();
    if (!scene->mNumMeshes) {
        result.error = "there are no faces and no lines";
        return result;
    }
    auto& exporter = *new Assimp::Exporter; // has the files
    Assimp::ExportProperties properties;
    properties.SetPropertyString(AI_CONFIG_EXPORT_BLOB_NAME, name);
    const aiExportDataBlob* file = exporter.ExportToBlob(scene, format->id, 0, &properties);
    if (!file)
        result.error = exporter.GetErrorString();
    for (; file; file = file->next)
        result.files.push_back({{file->name.data, file->name.length},
                                {},
                                {static_cast<const char*>(file->data), file->size}});
    return result;
}
