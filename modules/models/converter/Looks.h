// How triangles look in files for 3D printing: each corner can have a colour or a place on a
// picture of its own. Drawings and buildings have only materials.
#pragma once

#include "Foundation/E3GCMemory.h"
#include "Model.h"

#include <map>
#include <string_view>
#include <tuple>
#include <vector>

constexpr uint32_t WHITE = 0xFFFFFFFF; // red, green, blue and opacity

struct LOOK {
    uint32_t material = 0;
    uint32_t color = WHITE; // the material's is multiplied by it
    POINT2D place;          // on the material's picture
};

// The first look, 0, is that of whatever has none.
class LOOKS
{
public:
    explicit LOOKS(MODEL& model); // gets the materials and pictures

    uint32_t Add(const LOOK& look);
    const LOOK& Get(uint32_t number) const { return looks[number]; }

    // Equal ones are one. The name must live as long as the model. The highlight is a share of the
    // weak one that most have.
    uint32_t GetMaterial(std::string_view name, uint32_t color, float highlight = 1);
    uint32_t AddPicture(std::string_view name, std::span<const char> bytes, uint32_t flags);

    // Of all corners of the mesh's triangles.
    void Set(MODELMESH& mesh, const e3_LARGEARRAY<uint32_t>& corners);

private:
    MODEL& model;
    std::vector<LOOK> looks{LOOK()};
    std::map<std::tuple<std::string_view, uint32_t, float>, uint32_t> materials;
};
