#include "XmlFile.h"

#include "../Protocol.h"
#include "Keep.h"

#include <algorithm>
#include <minizip/unzip.h>
#include <pugixml.hpp>
#include <sstream>
#include <string>

namespace
{

constexpr struct {
    std::string_view name;
    float metres;
} UNITS[] = {{"micron", 1e-6f}, {"millimeter", 1e-3f}, {"centimeter", 1e-2f}, {"inch", 0.0254f},
             {"foot", 0.3048f}, {"feet", 0.3048f},     {"meter", 1}};

float GetUnit(const pugi::xml_document& document)
{
    const std::string_view unit = document.document_element().attribute("unit").value();
    for (const auto& [name, metres] : UNITS)
        if (name == unit)
            return metres;
    return 1e-3f; // as both formats want it
}

// The beginning of the model in a 3MF file, which has its unit.
std::string GetZippedStart()
{
    const std::string file = "/proc/self/fd/" + std::to_string(CONVERTER_INPUT);
    std::string text(1 << 16, 0);
    const unzFile zip = unzOpen64(file.c_str());
    const bool isOpen = zip && unzLocateFile(zip, "3D/3dmodel.model", 2) == UNZ_OK &&
                        unzOpenCurrentFile(zip) == UNZ_OK;
    text.resize(isOpen ? std::max(unzReadCurrentFile(zip, text.data(), unsigned(text.size())), 0)
                       : 0);
    unzClose(zip);
    return text;
}

// Of an AMF mesh Assimp reads only the first volume, so this gets the triangles of all, in their
// colours. False: there is nothing to do.
bool JoinVolumes(const pugi::xml_node& amf)
{
    std::unordered_map<std::string_view, pugi::xml_node> colors; // of materials
    for (const pugi::xml_node material : amf.children("material"))
        colors.emplace(material.attribute("id").value(), material.child("color"));
    bool isJoined = false;
    for (const pugi::xml_node object : amf.children("object"))
        for (const pugi::xml_node mesh : object.children("mesh")) {
            pugi::xml_node first = mesh.child("volume"), next;
            const bool isOne = !first.next_sibling("volume");
            for (pugi::xml_node volume = first; volume && !isOne; volume = next) {
                next = volume.next_sibling("volume");
                isJoined = true;
                pugi::xml_node color = volume.child("color");
                if (!color)
                    color = colors[volume.attribute("materialid").value()];
                for (pugi::xml_node face = volume.child("triangle"), following; face;
                     face = following) {
                    following = face.next_sibling("triangle");
                    if (!face.child("color"))
                        face.append_copy(color);
                    if (volume != first)
                        first.append_move(face);
                }
            }
        }
    return isJoined;
}

// X3D lists addresses of a picture, each in quotes, of which the first good one counts. Assimp
// fails at the quotes.
bool ChooseAddresses(pugi::xml_node x3d, const ModelFiles& files)
{
    bool isChanged = false;
    for (const pugi::xpath_node& place : x3d.select_nodes("//@url")) {
        std::string chosen, address;
        std::istringstream list(place.attribute().value());
        while (std::getline(list, address, '"') && std::getline(list, address, '"'))
            if (chosen.empty() || (files.Find(chosen).empty() && !files.Find(address).empty()))
                chosen = address;
        if (chosen.empty())
            continue;
        place.attribute().set_value(chosen.c_str());
        isChanged = true;
    }
    return isChanged;
}

std::span<const char> Print(const pugi::xml_document& document)
{
    std::ostringstream text;
    document.save(text, "", pugi::format_raw);
    return Keep(std::move(text).str());
}

} // namespace

XMLFILE ReadXml(std::span<const char> file, std::string_view type, const ModelFiles& files)
{
    XMLFILE result{file, 0, {}};
    pugi::xml_document document;
    const auto load = [&](std::span<const char> text) {
        return bool(document.load_buffer(text.data(), text.size()));
    };
    if (type == "3mf") {
        load(GetZippedStart()); // it ends somewhere, which is an error
        result.unit = GetUnit(document);
    } else if (type == "amf" && load(file)) {
        result.unit = GetUnit(document);
        if (JoinVolumes(document.document_element()))
            result.text = Print(document);
    } else if (type == "x3d" && load(file)) {
        result.unit = document.select_node("/X3D/head/unit[@category='length']/@conversionFactor")
                          .attribute()
                          .as_float(1); // metres
        if (ChooseAddresses(document, files))
            result.text = Print(document);
    } else if (type == "dae" && load(file)) {
        for (const pugi::xpath_node& node : document.select_nodes("//node[@id and @name]"))
            result.names.emplace(node.node().attribute("id").value(),
                                 node.node().attribute("name").value());
    }
    return result;
}
