// The triangles of binary STL files; Assimp allocates an array for each. Files with colours, and
// all that isn't geometry, are left to it. Written nodes stand where their matrices say, without
// parents.
#pragma once

#include "Model.h"

#include <optional>
#include <span>
#include <string>

struct STLFILE {
    std::string sample; // the same file with one triangle
    MODELCHANNEL<POINT3D> points;
    bool isCut = false;
};

std::optional<STLFILE> ReadStl(std::span<const char> bytes);
std::string WriteStl(const MODEL& model);
