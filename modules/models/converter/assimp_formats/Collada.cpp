#include "Collada.h"

#include "Assimp.h"
#include "Files.h"
#include "Keep.h"
#include "Zip.h"

#include <assimp/material.h>
#include <filesystem>
#include <pugixml.hpp>
#include <sstream>
#include <string_view>

namespace
{

// Assimp fails where colours and the weights of bones begin with a space or on a line of their own.
bool TrimNumbers(const pugi::xml_node& collada)
{
    bool isChanged = false;
    for (const pugi::xpath_node& place : collada.select_nodes("//color|//vcount|//v")) {
        const std::string text = place.node().child_value();
        const size_t start = text.find_first_not_of(" \t\r\n");
        if (start != text.npos && start > 0)
            isChanged |= place.node().text().set(text.c_str() + start);
    }
    return isChanged;
}

// Assimp finds names of its own for nodes without ids.
bool AddIds(const pugi::xml_node& collada)
{
    int count = 0;
    for (const pugi::xpath_node& node : collada.select_nodes("//node[@name][not(@id)][not(@sid)]"))
        node.node().append_attribute("id") = ("without id " + std::to_string(++count)).c_str();
    return count > 0;
}

// Assimp refuses files where a picture that a surface needs has no file.
bool NamePictures(const pugi::xml_node& collada)
{
    const pugi::xpath_node_set pictures =
        collada.select_nodes("//image[@id][not(.//init_from[* or text()] or .//data)]");
    for (const pugi::xpath_node& picture : pictures)
        picture.node().append_child("init_from").text() = picture.node().attribute("id").value();
    return !pictures.empty();
}

// Assimp gives meshes without a material the first one of the file, so they get one of their own.
bool AddMaterial(const pugi::xml_node& collada)
{
    constexpr std::string_view
        EFFECT = "<effect id='without-material'><profile_COMMON><technique sid='common'>"
                 "<lambert/></technique></profile_COMMON></effect>",
        MATERIAL = "<material id='without-material' name='" AI_DEFAULT_MATERIAL_NAME
                   "'><instance_effect url='#without-material'/></material>",
        BINDING = "<bind_material><technique_common><instance_material "
                  "symbol='' target='#without-material'/></technique_common>"
                  "</bind_material>";
    const auto add = [](pugi::xml_node to, std::string_view text) {
        return to && to.append_buffer(text.data(), text.size());
    };
    const pugi::xpath_node_set meshes =
        collada.select_nodes("//*[self::instance_geometry or self::instance_controller]"
                             "[not(bind_material//instance_material)]");
    if (meshes.empty() || !add(collada.child("library_effects"), EFFECT) ||
        !add(collada.child("library_materials"), MATERIAL))
        return false;
    for (const pugi::xpath_node& mesh : meshes)
        add(mesh.node(), BINDING);
    return true;
}

// Of the model in an archive; its pictures lie beside it.
std::string FindZippedCollada()
{
    pugi::xml_document manifest;
    manifest.load_string(Unzip("manifest.xml").c_str());
    const std::string name = DecodeAddress(manifest.child_value("dae_root"));
    return name.empty() ? FindZipped(".dae") : name;
}

} // namespace

COLLADAFILE ReadCollada(std::span<const char> text)
{
    COLLADAFILE file{text, {}};
    pugi::xml_document document;
    if (!document.load_buffer(text.data(), text.size()))
        return file;
    const bool isTrimmed = TrimNumbers(document), hasIds = AddIds(document),
               hasNames = NamePictures(document),
               hasMaterial = AddMaterial(document.document_element());
    if (isTrimmed || hasIds || hasNames || hasMaterial) {
        std::ostringstream mended;
        document.save(mended, "", pugi::format_raw);
        file.text = Keep(std::move(mended).str());
    }
    for (const pugi::xpath_node& node : document.select_nodes("//node[@id and @name]"))
        file.names.emplace(node.node().attribute("id").value(),
                           node.node().attribute("name").value());
    return file;
}

MODEL ReadZippedCollada(const std::string& name, const std::string& folder)
{
    const std::filesystem::path model = FindZippedCollada();
    MODEL result = ReadWithAssimp(Keep(Unzip(model)),
                                  std::filesystem::path(name).replace_extension("dae"), folder);
    for (MODELPICTURE& picture : result.pictures)
        picture.bytes = Keep(Unzip(model.parent_path() / picture.name));
    return result;
}
