// The triangles of binary STL files; Assimp allocates an array for each. Colours, text, and all
// that isn't geometry, are left to it. Written nodes stand where their matrices say, without
// parents.
#pragma once

#include "Model.h"

#include <span>
#include <string>

MODEL ReadStl(std::span<const char> file, const std::string& name, const std::string& folder);
std::string WriteStl(const MODEL& model);
