// The triangles of binary STL files; Assimp allocates an array for each. Colours, text, and all
// that isn't geometry, are left to it. Written nodes stand where their matrices say, without
// parents.
#pragma once

#include "Model.h"

#include <span>
#include <string>

struct STLFILE {
    std::span<const char> rest;   // for Assimp: all, or the title and one triangle
    MODELCHANNEL<POINT3D> points; // none when Assimp has all
    bool isCut = false;
};

STLFILE ReadStl(std::span<const char> bytes);
std::string WriteStl(const MODEL& model);
