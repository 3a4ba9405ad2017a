#include "ThreeMfLooks.h"

#include "Faces.h"
#include "Keep.h"
#include "MaterialKeys.h"
#include "Mesh/E3GCNumbering.h"
#include "Zip.h"

#include <algorithm>
#include <cstdlib>
#include <string>

namespace
{

constexpr uint32_t WHITE = LOOK().color;
constexpr MODELVALUE WEAKHIGHLIGHT = {e3_PARAM_SPECULARSTRENGTH, {WEAK, 0, 0}};

uint32_t ReadColor(std::string_view text)
{
    constexpr size_t OPAQUE = 7; // letters
    const auto bits = uint32_t(strtoul(std::string(text.substr(1)).c_str(), nullptr, 16));
    return text.size() > OPAQUE ? bits : bits << 8 | 0xFF;
}

MODELCOLOR ToColor(uint32_t bits)
{
    const auto get = [=](int shift) { return float(bits >> shift & 0xFF) / 255; };
    return {{get(24), get(16), get(8)}, get(0)};
}

// The last one of a list.
uint32_t LastNumber(std::string_view list)
{
    list = list.substr(0, list.find_last_not_of(' ') + 1);
    return uint32_t(strtoul(std::string(list.substr(list.rfind(' ') + 1)).c_str(), nullptr, 10));
}

} // namespace

LOOKS::LOOKS(MODEL& model) : model(model)
{
    model.materials.emplace_back().values = std::span(&WEAKHIGHLIGHT, 1);
}

uint32_t LOOKS::GetMaterial(std::string_view name, uint32_t color)
{
    const auto [place, isNew] =
        materials.try_emplace({name, color}, uint32_t(model.materials.size()));
    if (!isNew)
        return place->second;
    const auto [diffuse, opacity] = ToColor(color);
    MODELMATERIAL& material = model.materials.emplace_back();
    material.name = name;
    material.values = Keep(std::vector<MODELVALUE>{
        {e3_PARAM_DIFFUSE, diffuse}, {e3_PARAM_MATERIALOPACITY, {opacity, 0, 0}}, WEAKHIGHLIGHT});
    return place->second;
}

uint32_t LOOKS::AddPicture(const pugi::xml_node& from)
{
    const std::string& name = Keep(std::string(from.attribute("path").value()));
    MODELMAP map;
    map.map = MAP_DIFFUSE;
    map.picture = uint32_t(model.pictures.size());
    for (const auto& [style, flag] :
         {std::pair("tilestyleu", MAPFLAG_CLAMPU), std::pair("tilestylev", MAPFLAG_CLAMPV)})
        if (from.attribute(style).value() == std::string_view("clamp"))
            map.flags |= flag;
    model.pictures.push_back({name, {}, Keep(Unzip(name))});
    const MODELMATERIAL white = model.materials[GetMaterial("", WHITE)];
    model.materials.push_back(white);
    model.materials.back().maps = Keep(std::vector{map});
    return uint32_t(model.materials.size() - 1);
}

uint32_t LOOKS::Add(std::string_view name, std::string_view color)
{
    if (color.empty())
        return 0;
    looks.push_back({GetMaterial(name, ReadColor(color)), WHITE, {}});
    return uint32_t(looks.size() - 1);
}

void LOOKS::AddGroup(GROUPS& groups, const pugi::xml_node& from)
{
    const std::string_view kind = NameOf(from);
    GROUP group;
    const auto add = [&](const LOOK& look) {
        group.push_back(uint32_t(looks.size()));
        looks.push_back(look);
    };
    if (kind == "texture2d")
        add({AddPicture(from), WHITE, {}});
    for (const pugi::xml_node each : from) {
        const auto get = [&](const char* name) { return each.attribute(name); };
        if (kind == "basematerials") {
            group.push_back(
                Add(Keep(std::string(get("name").value())), get("displaycolor").value()));
        } else if (kind == "colorgroup") {
            add({GetMaterial("", WHITE), ReadColor(get("color").as_string("#FFFFFF")), {}});
        } else if (kind == "texture2dgroup") {
            const GROUP& picture = groups[from.attribute("texid").as_int()];
            const uint32_t material = picture.empty() ? 0 : looks[picture[0]].material;
            add({material, WHITE, {get("u").as_float(), get("v").as_float()}});
        } else if (kind == "multiproperties") { // layers, of which the last one covers the others
            const GROUP& top = groups[int(LastNumber(from.attribute("pids").value()))];
            const uint32_t number = LastNumber(get("pindices").value());
            group.push_back(number < top.size() ? top[number] : 0);
        }
    }
    groups[from.attribute("id").as_int()] = std::move(group);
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
