// How corners of triangles look in 3MF files: they name a group of materials, colours or places on
// a picture, and one of its members.
#pragma once

#include "Foundation/E3GCMemory.h"
#include "Model.h"

#include <map>
#include <pugixml.hpp>
#include <string_view>
#include <unordered_map>
#include <vector>

struct LOOK {
    uint32_t material = 0;
    uint32_t color =
        0xFFFFFFFF; // red, green, blue and opacity, which the material's are multiplied by
    POINT2D place;  // on the material's picture
};

// Names without the prefix of their namespace, which each program chooses for itself.
std::string_view NameOf(const auto& item)
{
    const std::string_view name = item.name();
    return name.substr(name.find(':') + 1);
}

class LOOKS
{
public:
    using GROUP = std::vector<uint32_t>; // numbers of looks
    using GROUPS = std::unordered_map<int, GROUP>;

    explicit LOOKS(MODEL& model); // gets the materials and pictures

    // The groups that this one refers to come before it.
    void AddGroup(GROUPS& groups, const pugi::xml_node& from);

    // Of a material: "#RRGGBB", or "#RRGGBBAA" with the opacity. Without a colour it is 0, which
    // stands for whatever has no look of its own.
    uint32_t Add(std::string_view name, std::string_view color);

    // Of all corners of the mesh's triangles.
    void Set(MODELMESH& mesh, const e3_LARGEARRAY<uint32_t>& corners);

private:
    uint32_t GetMaterial(std::string_view name, uint32_t color);
    uint32_t AddPicture(const pugi::xml_node& from); // a material with it

    MODEL& model;
    std::vector<LOOK> looks{LOOK()};
    std::map<std::pair<std::string_view, uint32_t>, uint32_t> materials;
};
