// What XML files say and Assimp misses.
#pragma once

#include "Files.h"

#include <span>
#include <string>
#include <string_view>
#include <unordered_map>

struct XMLFILE {
    std::span<const char> text;                         // in which Assimp finds all of the model
    float unit = 0;                                     // metres; 0: not known
    std::unordered_map<std::string, std::string> names; // of nodes, by their ids
};

// Also of what is zipped in a 3MF file. Files of other types are taken as they are.
XMLFILE ReadXml(std::span<const char> file, std::string_view type, const ModelFiles& files);
