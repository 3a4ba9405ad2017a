#include "XmlFile.h"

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

} // namespace

bool MendCollada(const pugi::xml_document& document, const ModelFiles&, XMLFILE& result)
{
    const bool isTrimmed = TrimNumbers(document), hasIds = AddIds(document);
    for (const pugi::xpath_node& node : document.select_nodes("//node[@id and @name]"))
        result.names.emplace(node.node().attribute("id").value(),
                             node.node().attribute("name").value());
    return isTrimmed || hasIds;
}
