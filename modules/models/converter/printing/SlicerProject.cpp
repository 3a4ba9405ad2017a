#include "SlicerProject.h"

#include "Zip.h"

#include <pugixml.hpp>
#include <string_view>

namespace
{

constexpr struct {
    const char *parts, *settings;
    std::string_view colors; // in the settings: text of JSON or INI
} PROJECTS[] = {
    {"Metadata/model_settings.config", "Metadata/project_settings.config", "\"filament_colour\""},
    {"Metadata/Slic3r_PE_model.config", "Metadata/Slic3r_PE.config", "; filament_colour "},
};

std::vector<std::string> ReadColors(std::string_view settings, std::string_view key)
{
    std::vector<std::string> colors;
    const size_t start = settings.find(key);
    if (start == settings.npos)
        return colors;
    settings.remove_prefix(start + key.size());
    size_t next = 0;
    while ((next = settings.find_first_not_of(" \t\r\n\"=:;,[")) != settings.npos &&
           settings[next] == '#') {
        settings.remove_prefix(next);
        const size_t end = settings.find_first_not_of("#0123456789ABCDEFabcdef");
        colors.emplace_back(settings.substr(0, end));
        settings.remove_prefix(colors.back().size());
    }
    return colors;
}

SLICERPART ReadPart(const pugi::xml_node& from, const std::vector<std::string>& colors,
                    const std::string& color)
{
    const auto get = [&](const char* key) {
        return from.find_child_by_attribute("metadata", "key", key).attribute("value");
    };
    SLICERPART part;
    part.id = from.attribute("id").as_int();
    part.last = from.attribute("lastid").as_uint(part.last);
    part.name = get("name").value();
    const unsigned filament = get("extruder").as_uint(); // from 1; 0: that of the whole object
    part.color = filament && filament <= colors.size() ? colors[filament - 1] : color;
    part.isPrinted = get("volume_type").as_string("ModelPart") == std::string_view("ModelPart");
    return part;
}

} // namespace

SLICERPART ReadSlicerProject()
{
    SLICERPART project;
    for (const auto& [parts, settings, key] : PROJECTS) {
        pugi::xml_document document;
        if (!document.load_string(Unzip(parts).c_str()))
            continue;
        const std::vector<std::string> colors = ReadColors(Unzip(settings), key);
        for (const pugi::xml_node object : document.child("config").children("object")) {
            SLICERPART& whole = project.parts.emplace_back(
                ReadPart(object, colors, colors.empty() ? "" : colors[0]));
            for (const pugi::xml_node each : object)
                if (const std::string_view name = each.name(); name == "part" || name == "volume")
                    whole.parts.push_back(ReadPart(each, colors, whole.color));
        }
    }
    return project;
}
