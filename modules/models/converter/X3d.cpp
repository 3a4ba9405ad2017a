#include "Files.h"
#include "XmlFile.h"

#include <algorithm>
#include <charconv>
#include <sstream>
#include <stdexcept>
#include <vector>

namespace
{

// X3D lists addresses of a picture, each in quotes, of which the first good one counts. Assimp
// fails at the quotes.
void ChooseAddresses(const pugi::xml_node& x3d, const ModelFiles& files)
{
    for (const pugi::xpath_node& place : x3d.select_nodes("//@url")) {
        std::string chosen, address;
        std::istringstream list(place.attribute().value());
        while (std::getline(list, address, '"') && std::getline(list, address, '"'))
            if (chosen.empty() || (files.Find(chosen).empty() && !files.Find(address).empty()))
                chosen = address;
        if (!chosen.empty())
            place.attribute().set_value(chosen.c_str());
    }
}

// Into lines of two points each.
std::string SplitLines(const std::string& outlines)
{
    std::istringstream from(outlines);
    std::string lines;
    int last = -1, next = 0;
    for (; from >> next; last = next)
        if (last >= 0 && next >= 0)
            lines += std::to_string(last) + ' ' + std::to_string(next) + " -1 ";
    return lines;
}

// Where each outline has a colour, each of its lines gets that.
std::string RepeatColors(const std::string& outlines, const std::string& colors)
{
    std::istringstream from(outlines), given(colors);
    std::string lines;
    int last = -1, next = 0, color = 0, outline = 0;
    for (; from >> next; last = next)
        if (last >= 0 && next >= 0)
            lines += std::to_string(color) + ' ';
        else if (next >= 0 && !(given >> color))
            color = outline++; // they come in this order
    return lines;
}

// Assimp fills outlines, and its cones stand on their heads.
void MendShapes(const pugi::xml_node& x3d)
{
    for (const pugi::xpath_node& place : x3d.select_nodes("//IndexedLineSet")) {
        pugi::xml_node set = place.node();
        const std::string outlines = set.attribute("coordIndex").value(),
                          colors = set.attribute("colorIndex").value();
        const bool isEach = set.attribute("colorPerVertex").as_bool(true);
        set.remove_attribute("colorIndex");
        set.append_attribute("colorIndex") =
            (isEach ? SplitLines(colors) : RepeatColors(outlines, colors)).c_str();
        set.attribute("coordIndex") = SplitLines(outlines).c_str();
    }
    for (const pugi::xpath_node& place : x3d.select_nodes("//Shape[Cone]")) {
        pugi::xml_node shape = place.node();
        pugi::xml_node turned = shape.parent().insert_child_before("Transform", shape);
        turned.append_attribute("rotation") = "1 0 0 3.14159265";
        if (const pugi::xml_attribute name = shape.attribute("DEF")) {
            turned.append_copy(name);
            shape.remove_attribute(name);
        }
        turned.append_move(shape);
    }
}

std::vector<std::string_view> SplitWords(std::string_view text)
{
    constexpr std::string_view BETWEEN = " \t\r\n,";
    std::vector<std::string_view> words;
    for (size_t start = 0, end = 0; (start = text.find_first_not_of(BETWEEN, end)) != text.npos;) {
        end = std::min(text.find_first_of(BETWEEN, start), text.size());
        words.push_back(text.substr(start, end - start));
    }
    return words;
}

// Gives each corner of a face or line a point of its own. A set whose corners name missing points
// stays.
void SplitPoints(pugi::xml_node set, pugi::xml_attribute points)
{
    const std::string old = set.attribute("coordIndex").value();
    const std::vector<std::string_view> numbers = SplitWords(points.value());
    std::string corners, places;
    size_t count = 0;
    for (const std::string_view corner : SplitWords(old)) {
        if (corner.starts_with('-')) {
            corners += "-1 ";
            continue;
        }
        size_t point = 0;
        std::from_chars(corner.data(), corner.data() + corner.size(), point);
        if (point >= numbers.size() / 3)
            return;
        for (size_t i = 0; i < 3; ++i)
            places.append(numbers[3 * point + i]) += ' ';
        corners += std::to_string(count++) + ' ';
    }
    constexpr const char* LISTS[][3] = {{"TextureCoordinate", "texCoordIndex", ""},
                                        {"Color", "colorIndex", "colorPerVertex"},
                                        {"ColorRGBA", "colorIndex", "colorPerVertex"},
                                        {"Normal", "normalIndex", "normalPerVertex"}};
    for (const auto& [list, index, isEach] : LISTS) // without an index they go by the points
        if (set.child(list) && !*set.attribute(index).value() &&
            set.attribute(isEach).as_bool(true)) {
            set.remove_attribute(index);
            set.append_attribute(index) = old.c_str();
        }
    set.attribute("coordIndex") = corners.c_str();
    points = places.c_str();
}

// Assimp has one colour, normal and texture point for each point, whatever its faces say.
void SplitPoints(const pugi::xml_node& x3d)
{
    std::unordered_map<std::string, std::string> shared;
    for (const pugi::xpath_node& list : x3d.select_nodes("//Coordinate[@DEF]"))
        shared.emplace(list.node().attribute("DEF").value(),
                       list.node().attribute("point").value());
    for (const pugi::xpath_node& place : x3d.select_nodes("//Coordinate[@USE]")) {
        pugi::xml_node list = place.node();
        pugi::xml_attribute points = list.append_attribute("point");
        points = shared[list.attribute("USE").value()].c_str();
        list.remove_attribute("USE");
        if (place.parent().attribute("coordIndex"))
            SplitPoints(place.parent(), points); // many may share one long list
    }
    for (const pugi::xpath_node& set :
         x3d.select_nodes("//IndexedFaceSet[@texCoordIndex or @colorIndex or @normalIndex or "
                          "@colorPerVertex='false' or @normalPerVertex='false']"))
        if (const pugi::xml_attribute points = set.node().child("Coordinate").attribute("point"))
            SplitPoints(set.node(), points);
}

// Assimp leaves out what stands in some groups, and fails at metadata and at empty ones.
void MendGroups(const pugi::xml_node& x3d)
{
    for (const pugi::xpath_node& group :
         x3d.select_nodes("//Anchor|//Billboard|//CADAssembly|//CADFace|//CADLayer|//CADPart|"
                          "//Collision|//LOD")) {
        pugi::xml_node node = group.node();
        const bool isChoice = std::string_view(node.name()) == "LOD";
        if (isChoice)
            node.append_attribute("whichChoice") = 0; // the finest one
        node.set_name(isChoice ? "Switch" : "Transform");
    }
    for (const pugi::xpath_node& note : x3d.select_nodes(
             "//*[starts-with(name(), 'Metadata')][not(starts-with(name(..), 'Metadata'))]"))
        note.parent().remove_child(note.node());
    for (const pugi::xpath_node& group :
         x3d.select_nodes("//*[not(*)][not(@USE)][self::Group or self::Transform or "
                          "self::StaticGroup or self::Switch]"))
        group.node().append_child("WorldInfo"); // which nobody sees
}

// Assimp loses what follows a group that stands in a second place, so there it gets a copy.
void CopyGroups(const pugi::xml_node& x3d)
{
    constexpr size_t MOST = 1 << 20; // parts of copies, which may hold copies themselves
    std::unordered_map<std::string_view, pugi::xml_node> groups;
    for (const pugi::xpath_node& group : x3d.select_nodes("//*[@DEF]"))
        groups.emplace(group.node().attribute("DEF").value(), group.node());
    pugi::xpath_node_set places =
        x3d.select_nodes("//*[@USE][not(*)][self::Group or self::Transform or self::StaticGroup or "
                         "self::Switch or self::Shape]");
    places.sort();
    size_t count = 0;
    for (const pugi::xpath_node& place : places) {
        const pugi::xml_node group = groups[place.node().attribute("USE").value()];
        if (std::string_view(group.name()) == "Shape") // Assimp finds it, but not a turned cone
            continue;
        count += group.select_nodes(".//*").size();
        if (count > MOST)
            throw std::runtime_error("it has too many copies of its parts");
        if (group && place.parent().insert_copy_before(group, place.node()))
            place.parent().remove_child(place.node());
    }
}

} // namespace

bool MendX3d(const pugi::xml_document& document, const ModelFiles& files, XMLFILE& result)
{
    result.unit = document.select_node("/X3D/head/unit[@category='length']/@conversionFactor")
                      .attribute()
                      .as_float(1); // metres
    MendShapes(document);
    SplitPoints(document);
    MendGroups(document);
    CopyGroups(document);
    ChooseAddresses(document, files);
    return true;
}
