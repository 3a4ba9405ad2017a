#include "Looks.h"

#include "Faces.h"
#include "Keep.h"
#include "MaterialKeys.h"
#include "Mesh/E3GCNumbering.h"

#include <algorithm>

namespace
{

constexpr MODELVALUE WEAKHIGHLIGHT = {e3_PARAM_SPECULARSTRENGTH, {WEAK, 0, 0}};

MODELCOLOR ToColor(uint32_t bits)
{
    const auto get = [=](int shift) { return float(bits >> shift & 0xFF) / 255; };
    return {{get(24), get(16), get(8)}, get(0)};
}

} // namespace

LOOKS::LOOKS(MODEL& model) : model(model)
{
    model.materials.emplace_back().values = std::span(&WEAKHIGHLIGHT, 1);
}

uint32_t LOOKS::GetMaterial(std::string_view name, uint32_t color, float highlight)
{
    const auto [place, isNew] =
        materials.try_emplace({name, color, highlight}, uint32_t(model.materials.size()));
    if (!isNew)
        return place->second;
    const auto [diffuse, opacity] = ToColor(color);
    MODELMATERIAL& material = model.materials.emplace_back();
    material.name = name;
    material.values =
        Keep(std::vector<MODELVALUE>{{e3_PARAM_DIFFUSE, diffuse},
                                     {e3_PARAM_MATERIALOPACITY, {opacity, 0, 0}},
                                     {e3_PARAM_SPECULARSTRENGTH, {WEAK * highlight, 0, 0}}});
    return place->second;
}

uint32_t LOOKS::AddPicture(std::string_view name, std::span<const char> bytes, uint32_t flags)
{
    MODELMAP map;
    map.map = MAP_DIFFUSE;
    map.picture = uint32_t(model.pictures.size());
    map.flags = flags;
    model.pictures.push_back({name, {}, bytes});
    const MODELMATERIAL white = model.materials[GetMaterial("", WHITE)];
    model.materials.push_back(white);
    model.materials.back().maps = Keep(std::vector{map});
    return uint32_t(model.materials.size() - 1);
}

uint32_t LOOKS::Add(const LOOK& look)
{
    looks.push_back(look);
    return uint32_t(looks.size() - 1);
}

void LOOKS::Set(MODELMESH& mesh, const e3_LARGEARRAY<uint32_t>& corners)
{
    e3_LARGEARRAY<uint32_t> its(corners.size() / 3);
    for (size_t i = 0; i < its.size(); ++i)
        its[i] = looks[corners[3 * i]].material;

    e3_NUMBERING used = e3Number(corners.data(), uint32_t(corners.size()));
    const auto get = [&](uint32_t corner) { return looks[corners[corner]]; };
    const auto hasColor = [&](uint32_t corner) { return get(corner).color != WHITE; };
    const auto hasPlace = [&](uint32_t corner) {
        return !model.materials[get(corner).material].maps.empty();
    };
    const bool hasColors = std::ranges::any_of(used.firsts, hasColor);
    const bool hasPlaces = std::ranges::any_of(used.firsts, hasPlace);
    if (hasColors && used.firsts.size() == 1) { // then it is the material's, where people look
        its = {GetMaterial("", get(0).color)};
    } else if (hasColors || hasPlaces) {
        const std::span<const uint32_t> numbers = Keep(std::move(used.numbers));
        if (hasColors) {
            std::vector<MODELCOLOR> colors;
            for (const uint32_t first : used.firsts)
                colors.push_back(ToColor(get(first).color));
            mesh.colors = {Keep(std::move(colors)), numbers};
        }
        if (hasPlaces) {
            std::vector<POINT2D> places;
            for (const uint32_t first : used.firsts)
                places.push_back(get(first).place);
            mesh.textures = {{Keep(std::move(places)), numbers}};
        }
    }
    mesh.materials = KeepValues(std::move(its));
}
