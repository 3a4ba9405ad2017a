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

// Files of other types are taken as they are.
XMLFILE ReadXml(std::span<const char> file, std::string_view type, const ModelFiles& files);

float GetUnit(std::string_view unit); // in metres; millimetres when it isn't known

// A file of the archive that the model is; without a name the first one. Empty: there is none.
std::string Unzip(const std::string& name);
