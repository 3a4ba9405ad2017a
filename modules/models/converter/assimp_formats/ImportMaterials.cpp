#include "Files.h"
#include "Import.h"
#include "MaterialKeys.h"

#include <algorithm>
#include <assimp/ObjMaterial.h>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace
{

// Collects the pictures that the materials name, each once.
class PICTURES
{
public:
    PICTURES(const aiScene& scene, const ModelFiles& files) : scene(scene), files(files) {}

    uint32_t Add(const std::string& name)
    {
        const auto [place, isNew] = numbers.try_emplace(name, uint32_t(pictures.size()));
        if (!isNew)
            return place->second;
        MODELPICTURE& picture = pictures.emplace_back();
        picture.name = place->first;
        const aiTexture* const embedded = scene.GetEmbeddedTexture(name.c_str());
        if (embedded && !embedded->mHeight) // the size of encoded bytes is their width
            picture.bytes = {reinterpret_cast<const char*>(embedded->pcData), embedded->mWidth};
        else
            picture.path = Keep(files.Find(name));
        return place->second;
    }

    std::vector<MODELPICTURE> pictures;

private:
    const aiScene& scene;
    const ModelFiles& files;
    std::map<std::string, uint32_t>& numbers =
        *new std::map<std::string, uint32_t>; // has the names
};

std::optional<std::string> GetTexture(const aiMaterial& material, aiTextureType type)
{
    aiString name;
    if (material.Get(AI_MATKEY_TEXTURE(type, 0), name) != aiReturn_SUCCESS || !name.length)
        return {};
    return name.C_Str();
}

MODELMAP ImportMap(const aiMaterial& material, aiTextureType type)
{
    MODELMAP map;
    // A turned picture would need another transform than maps have.
    aiUVTransform transform;
    if (material.Get(AI_MATKEY_UVTRANSFORM(type, 0), transform) == aiReturn_SUCCESS &&
        transform.mScaling.x != 0 && transform.mScaling.y != 0) {
        map.matrix[0][0] = transform.mScaling.x;
        map.matrix[1][1] = transform.mScaling.y;
        map.matrix[2][0] = transform.mTranslation.x;
        map.matrix[2][1] = transform.mTranslation.y;
    }
    int mode = aiTextureMapMode_Wrap;
    if (material.Get(AI_MATKEY_MAPPINGMODE_U(type, 0), mode) == aiReturn_SUCCESS &&
        mode == aiTextureMapMode_Clamp)
        map.flags |= MAPFLAG_CLAMPU;
    if (material.Get(AI_MATKEY_MAPPINGMODE_V(type, 0), mode) == aiReturn_SUCCESS &&
        mode == aiTextureMapMode_Clamp)
        map.flags |= MAPFLAG_CLAMPV;
    if (type == aiTextureType_NORMALS)
        material.Get(AI_MATKEY_BUMPSCALING, map.amount);
    return map;
}

// Whether Assimp made it for faces that have none. The file knows nothing of its name then.
bool IsMadeUp(const aiMaterial& material, const ModelFiles& files, std::string_view type)
{
    constexpr std::string_view NAMES[] = {AI_DEFAULT_MATERIAL_NAME, "%%%DEFAULT",
                                          "LWODefaultSurface"};
    aiString name;
    if (material.Get(AI_MATKEY_NAME, name) != aiReturn_SUCCESS || !name.length)
        return type == "off" || type == "ply";
    return std::ranges::find(NAMES, Text(name)) != std::end(NAMES) && !files.Mentions(Text(name));
}

// In its place: the look of the scene's own material, but white under the colours of corners.
std::vector<MODELVALUE> GetPlainValues(bool hasColors)
{
    std::vector<MODELVALUE> values{{e3_PARAM_SPECULARSTRENGTH, {WEAK, 0, 0}}};
    if (hasColors)
        values.push_back({e3_PARAM_DIFFUSE, {1, 1, 1}});
    return values;
}

// Of the highlight, as our formula takes it.
float GetExponent(const aiMaterial& material, std::string_view type)
{
    float exponent = 0;
    int mode = aiShadingMode_Blinn;
    material.Get(AI_MATKEY_SHININESS, exponent);
    material.Get(AI_MATKEY_SHADING_MODEL, mode);
    if (exponent <= 1 && type == "dae")
        return 128 * exponent; // it counts from 0 to 1
    const bool isPhong = mode == aiShadingMode_Phong && (type == "dae" || type == "fbx");
    return isPhong ? PHONGFACTOR * exponent : exponent;
}

// How strong the highlights are, where the file doesn't say so itself.
std::optional<float> GetStrength(const aiMaterial& material, std::string_view type)
{
    float exponent = 0;
    material.Get(AI_MATKEY_SHININESS, exponent);
    constexpr int MATT = 1;
    int mode = aiShadingMode_Phong, illumination = 0; // of Collada and OBJ files
    if (type == "dae")
        material.Get(AI_MATKEY_SHADING_MODEL, mode);
    material.Get(AI_MATKEY_OBJ_ILLUM, illumination);
    if (exponent <= 0 || mode == aiShadingMode_Gouraud || illumination == MATT)
        return 0;
    aiColor3D color;
    if (material.Get(AI_MATKEY_COLOR_SPECULAR, color) != aiReturn_SUCCESS)
        return WEAK;
    return {};
}

std::vector<MODELVALUE> ImportValues(const aiMaterial& material, std::string_view type)
{
    std::vector<MODELVALUE> values;
    for (const MATERIALKEY& key : COLORKEYS) {
        aiColor3D color;
        if (material.Get(key.name, key.type, key.index, color) == aiReturn_SUCCESS)
            values.push_back({key.parameter, {color.r, color.g, color.b}});
    }
    for (const MATERIALKEY& key : NUMBERKEYS) {
        float number = 0;
        if (material.Get(key.name, key.type, key.index, number) != aiReturn_SUCCESS)
            continue;
        // Many Collada files mean the opposite of what they say.
        if (key.parameter == e3_PARAM_MATERIALOPACITY && type == "dae" && number == 0)
            number = 1;
        if (key.parameter == e3_PARAM_PHONG)
            number = GetExponent(material, type);
        values.push_back({key.parameter, {number, 0, 0}});
    }
    if (const auto strength = GetStrength(material, type))
        values.push_back({e3_PARAM_SPECULARSTRENGTH, {*strength, 0, 0}});
    return values;
}

// Whether the alpha channel of the diffuse picture cuts holes into the surface.
bool HasTextureAlpha(const aiMaterial& material)
{
    const auto opacity = GetTexture(material, aiTextureType_OPACITY);
    return opacity && opacity == GetTexture(material, aiTextureType_DIFFUSE);
}

} // namespace

void IMPORTER::ImportMaterials(MODEL& model) const
{
    PICTURES pictures(scene, files);
    const auto hasColors = [&](const aiMaterial* material) {
        return std::ranges::any_of(std::span(scene.mMeshes, scene.mNumMeshes), [&](aiMesh* mesh) {
            return scene.mMaterials[mesh->mMaterialIndex] == material && mesh->HasVertexColors(0);
        });
    };
    // Of libraries that are missing, Assimp makes up grey materials.
    const bool lacksLibrary =
        type == "obj" && !(files.Mentions("mtllib") && ModelFiles::GetMissing().empty());
    for (const aiMaterial* const material : std::span(scene.mMaterials, scene.mNumMaterials)) {
        MODELMATERIAL& result = model.materials.emplace_back();
        aiString name;
        if (material->Get(AI_MATKEY_NAME, name) == aiReturn_SUCCESS)
            result.name = Keep(std::string(name.C_Str()));
        aiColor3D color;
        material->Get(AI_MATKEY_COLOR_DIFFUSE, color);
        const bool isMadeUp =
            IsMadeUp(*material, files, type) || (lacksLibrary && color == aiColor3D(0.6f));
        result.values =
            Keep(isMadeUp ? GetPlainValues(hasColors(material)) : ImportValues(*material, type));
        result.usesTextureAlpha = HasTextureAlpha(*material);

        std::vector<MODELMAP> maps;
        for (const auto& [kind, map] : TEXTUREKEYS) {
            const auto texture = GetTexture(*material, kind);
            const bool isTaken =
                std::ranges::any_of(maps, [&](const MODELMAP& other) { return other.map == map; });
            // Those of Collada files may be heights.
            const bool isKnown = map != MAP_NORMAL || type != "dae";
            if (!texture || isTaken || !isKnown || (map == MAP_OPACITY && result.usesTextureAlpha))
                continue;
            maps.push_back(ImportMap(*material, kind));
            maps.back().map = map;
            maps.back().picture = pictures.Add(*texture);
        }
        result.maps = Keep(std::move(maps));
    }
    model.pictures = std::move(pictures.pictures);
}
