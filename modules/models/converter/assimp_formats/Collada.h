// Collada files are mended before Assimp reads them, where it fails at what they say.
#pragma once

#include "Model.h"

#include <span>
#include <string>
#include <unordered_map>

struct COLLADAFILE {
    std::span<const char> text;
    std::unordered_map<std::string, std::string> names; // of nodes, by their ids
};

COLLADAFILE ReadCollada(std::span<const char> text);

// From an archive, which is this program's input.
MODEL ReadZippedCollada(const std::string& name, const std::string& folder);
