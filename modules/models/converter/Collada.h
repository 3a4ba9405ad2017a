// Collada files are mended before Assimp reads them, where it fails at what they say.
#pragma once

#include <span>
#include <string>
#include <unordered_map>

struct COLLADAFILE {
    std::span<const char> text;
    std::unordered_map<std::string, std::string> names; // of nodes, by their ids
};

COLLADAFILE ReadCollada(std::span<const char> text);

// The name of the model when this program's input is an archive; its pictures lie beside it.
std::string FindZippedCollada();
