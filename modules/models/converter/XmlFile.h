// XML files are mended before Assimp reads them, where it fails at what they say or leaves it out.
// Each format has its own source.
#pragma once

#include <pugixml.hpp>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>

struct XMLFILE {
    std::span<const char> text;
    float unit = 0;                                     // metres; 0: not known
    std::unordered_map<std::string, std::string> names; // of nodes, by their ids
};

// Files of other types are taken as they are.
XMLFILE ReadXml(std::span<const char> file, std::string_view type);

// They tell whether they have changed the document.
bool MendAmf(const pugi::xml_document& document, XMLFILE& result);
bool MendCollada(const pugi::xml_document& document, XMLFILE& result);
