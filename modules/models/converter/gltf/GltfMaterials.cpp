#include "Files.h"
#include "GltfReader.h"
#include "Graph/E3GCMaterial.h"
#include "Keep.h"
#include "LinearColor.h"
#include "MaterialKeys.h"
#include "Roughness.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <string>

namespace
{

constexpr float SMOOTHEST = 1000;   // exponent of a highlight
constexpr uint64_t CLAMPED = 33071; // a picture that isn't repeated

POINT3D Color(const auto& numbers) { return {numbers[0], numbers[1], numbers[2]}; }

// Metal scatters nearly no light: its colour is that of what it mirrors, of which all else has
// little.
bool IsMetal(const POINT3D& scattered, const POINT3D& mirrored)
{
    constexpr float OTHERS = 0.04f;
    const auto largest = [](const POINT3D& c) { return std::max({c.x, c.y, c.z}); };
    return largest(mirrored) - OTHERS > 2 * largest(scattered);
}

struct MIRRORED {
    std::array<float, 3> color;
    GLTFVALUE picture;
};

// Two extensions tell what a surface mirrors. The newer one does so with an index of refraction
// that nothing has: programs that convert older files write it.
std::optional<MIRRORED> GetMirrored(const GLTFVALUE& extensions)
{
    const GLTFVALUE older = extensions["KHR_materials_pbrSpecularGlossiness"],
                    newer = extensions["KHR_materials_specular"];
    if (older)
        return MIRRORED{older["specularFactor"].GetNumbers<3>({1, 1, 1}),
                        older["specularGlossinessTexture"]};
    const double index = extensions["KHR_materials_ior"]["ior"].GetNumber(1.5);
    if (newer && (index == 0 || index >= 100))
        return MIRRORED{newer["specularColorFactor"].GetNumbers<3>({1, 1, 1}),
                        newer["specularColorTexture"]};
    return {};
}

// How small the highlights of the older extension are. Files of ours tell that as the extension
// does, and have a plain roughness that fits. In others, and older ones of ours, it is a thousandth
// of the exponent: wide highlights would make their rough surfaces pale.
float GetExponent(const GLTFVALUE& surface, const POINT3D& mirrored, float glossiness)
{
    const double roughness = surface["roughnessFactor"].GetNumber(1);
    const bool isOurs = mirrored == POINT3D() || std::abs(roughness + glossiness - 1) < 1e-6;
    return isOurs ? ToExponent(1 - glossiness) : SMOOTHEST * glossiness;
}

GLTFVALUE GetTransform(const GLTFVALUE& texture)
{
    return texture["extensions"]["KHR_texture_transform"];
}

// Which texture coordinates the picture lies by.
uint32_t GetCoordinates(const GLTFVALUE& texture)
{
    return GetTransform(texture)["texCoord"].GetIndex(texture["texCoord"].GetIndex(0));
}

// Pictures of newer formats stand in an extension. It may have another one for older programs.
uint32_t GetImage(const GLTFVALUE& texture)
{
    uint32_t image = texture["source"].GetIndex();
    for (const GLTFVALUE& extension : texture["extensions"].GetItems())
        image = image == MODEL_NONE ? extension["source"].GetIndex() : image;
    return image;
}

// Texture points are turned, scaled and moved there, and go down where ours go up.
void SetMatrix(MODELMAP& map, const GLTFVALUE& transform)
{
    const auto [u, v] = transform["scale"].GetNumbers<2>({1, 1});
    const auto [across, down] = transform["offset"].GetNumbers<2>({0, 0});
    const double angle = transform["rotation"].GetNumber(0);
    const auto sine = float(std::sin(angle)), cosine = float(std::cos(angle));
    if (u == 0 || v == 0)
        return;
    const float matrix[3][2] = {{cosine * u, sine * u},
                                {-sine * v, cosine * v},
                                {sine * v + across, 1 - cosine * v - down}};
    std::copy_n(&matrix[0][0], 6, &map.matrix[0][0]);
}

} // namespace

uint32_t GLTFREADER::GetPicture(uint32_t image)
{
    const auto [place, isNew] = pictures.try_emplace(image, uint32_t(model.pictures.size()));
    if (!isNew)
        return place->second;
    const GLTFVALUE& from = file.At("images", image);
    const std::string_view uri = from["uri"].GetText();
    MODELPICTURE& picture = model.pictures.emplace_back();
    // As files have them, so that people hear which one can't be read.
    const std::string name(from["name"].GetText()), type(from["mimeType"].GetText("image/png"));
    picture.name = Keep((name.empty() ? "picture" + std::to_string(image) : name) + '.' +
                        type.substr(type.find('/') + 1));
    if (from["bufferView"]) {
        picture.bytes = file.GetView(from["bufferView"].GetIndex());
    } else if (uri.starts_with("data:")) {
        picture.bytes = GetEmbedded(uri);
    } else {
        picture.name = uri;
        picture.path = Keep(files.Find(std::string(uri)));
    }
    return place->second;
}

void GLTFREADER::AddMap(std::vector<MODELMAP>& maps, int kind, const GLTFVALUE& from)
{
    if (!from)
        return;
    const GLTFVALUE& texture = file.At("textures", from["index"].GetIndex());
    const uint32_t image = GetImage(texture), sampler = texture["sampler"].GetIndex();
    if (image == MODEL_NONE)
        return;
    MODELMAP& map = maps.emplace_back();
    map.map = kind;
    map.flags = kind == MAP_DIFFUSE ? MAPFLAG_MODULATE : kind == MAP_SPECULAR ? MAPFLAG_METAL : 0u;
    map.picture = GetPicture(image);
    map.channel = GetCoordinates(from);
    map.amount = float(from["scale"].GetNumber(from["strength"].GetNumber(1)));
    if (sampler != MODEL_NONE) {
        const GLTFVALUE& edges = file.At("samplers", sampler);
        map.flags |= edges["wrapS"].GetSize() == CLAMPED ? MAPFLAG_CLAMPU : 0u;
        map.flags |= edges["wrapT"].GetSize() == CLAMPED ? MAPFLAG_CLAMPV : 0u;
    }
    SetMatrix(map, GetTransform(from));
}

void GLTFREADER::ReadMaterial(const GLTFVALUE& from)
{
    const GLTFVALUE surface = from["pbrMetallicRoughness"], extensions = from["extensions"],
                    older = extensions["KHR_materials_pbrSpecularGlossiness"];
    std::vector<MODELVALUE> values;
    std::vector<MODELMAP> maps;
    const auto set = [&](int parameter, float x) { values.push_back({parameter, {x, 0, 0}}); };

    auto color =
        (older ? older["diffuseFactor"] : surface["baseColorFactor"]).GetNumbers<4>({1, 1, 1, 1});
    GLTFVALUE picture = older ? older["diffuseTexture"] : surface["baseColorTexture"];
    const bool isUnlit = bool(extensions["KHR_materials_unlit"]); // it shines in its own colour
    const auto smoothness = float(isUnlit ? 0
                                  : older ? older["glossinessFactor"].GetNumber(1)
                                          : 1 - surface["roughnessFactor"].GetNumber(1));

    const std::optional<MIRRORED> mirrored = GetMirrored(extensions);
    const auto metalness = float(surface["metallicFactor"].GetNumber(1));
    const bool isMetal = mirrored && (!older || metalness > 0) && // black paint may shine, too
                         IsMetal(Color(color), Color(mirrored->color));
    if (isMetal) {
        std::ranges::copy(mirrored->color, color.begin());
        picture = mirrored->picture;
    }
    if (mirrored && !isMetal) {
        values.push_back({e3_PARAM_SPECULAR, ToScreen(Color(mirrored->color))});
        set(e3_PARAM_PHONG, older ? GetExponent(surface, Color(mirrored->color), smoothness)
                                  : SMOOTHEST * smoothness);
        set(e3_PARAM_SPECULARSTRENGTH, smoothness > 0);
        AddMap(maps, MAP_SPECULAR, mirrored->picture);
    } else {
        set(e3_PARAM_PHONG, SMOOTHEST * smoothness * smoothness);
        set(e3_PARAM_SPECULARSTRENGTH, smoothness > 0 ? WEAK : 0);
        set(e3_PARAM_METALNESS, isMetal ? 1 : metalness);
        set(e3_PARAM_ROUGHNESS, 1 - smoothness);
    }
    AddMap(maps, MAP_DIFFUSE, picture);
    coordinates.push_back(GetCoordinates(picture ? picture : from["emissiveTexture"]));

    AddMap(maps, MAP_NORMAL, from["normalTexture"]);
    AddMap(maps, MAP_METAL, surface["metallicRoughnessTexture"]);
    AddMap(maps, MAP_OCCLUSION, from["occlusionTexture"]);

    const POINT3D own = ToScreen(Color(color));
    values.push_back({e3_PARAM_DIFFUSE, isUnlit ? POINT3D() : own});
    const auto glow = from["emissiveFactor"].GetNumbers<3>({0, 0, 0});
    values.push_back({e3_PARAM_EMISSIVE, isUnlit ? own : ToScreen(Color(glow))});
    AddMap(maps, MAP_EMISSION, isUnlit ? picture : from["emissiveTexture"]);
    for (MODELMAP& map : maps) // the meshes have those of the first picture in front
        map.channel = map.channel == coordinates.back() ? 0
                      : map.channel == 0                ? coordinates.back()
                                                        : map.channel;
    if (const GLTFVALUE index = extensions["KHR_materials_ior"]["ior"])
        set(e3_PARAM_REFRACTIONINDEX, float(index.GetNumber(0)));

    const std::string_view alpha = from["alphaMode"].GetText("OPAQUE");
    set(e3_PARAM_MATERIALOPACITY, alpha == "BLEND" ? color[3] : 1);
    if (alpha == "MASK")
        set(e3_PARAM_ALPHACUTOFF, float(from["alphaCutoff"].GetNumber(0.5)));
    MODELMATERIAL& material = model.materials.emplace_back();
    material.name = from["name"].GetText();
    material.values = Keep(std::move(values));
    material.maps = Keep(std::move(maps));
    material.isOpaque = alpha == "OPAQUE";
    material.usesTextureAlpha = !material.isOpaque;
    material.isOneSided = !from["doubleSided"].GetFlag();
}

void GLTFREADER::ReadMaterials()
{
    for (const GLTFVALUE& material : file.GetList("materials"))
        ReadMaterial(material);
    ReadMaterial({});
}
