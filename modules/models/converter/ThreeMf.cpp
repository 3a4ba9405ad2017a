#include "ThreeMf.h"

#include "Faces.h"
#include "Keep.h"
#include "Mesh/E3GCNumbering.h"
#include "SlicerProject.h"
#include "ThreeMfLooks.h"
#include "Units.h"
#include "Zip.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <map>
#include <stdexcept>
#include <string>
#include <unordered_map>

namespace
{

// One of the archive's models: others have parts for the main one.
struct PART {
    std::string text;
    pugi::xml_document document; // of the text, without a copy
    std::unordered_map<int, pugi::xml_node> objects;
    LOOKS::GROUPS groups;
};

pugi::xml_node Child(const pugi::xml_node& from, std::string_view name)
{
    return from.find_child([&](const pugi::xml_node& each) { return NameOf(each) == name; });
}

MATRIX3D ReadMatrix(const pugi::xml_attribute& from)
{
    float numbers[12] = {};
    const char* next = from.value();
    for (float& number : numbers) {
        char* end = nullptr;
        number = strtof(next, &end);
        if (end == next)
            return {};
        next = end;
    }
    return {numbers, 12};
}

// Answers which point of the mesh each vertex is.
e3_LARGEARRAY<uint32_t> ReadPoints(const pugi::xml_node& vertices, MODELMESH& mesh)
{
    e3_LARGEARRAY<POINT3D> all;
    for (const pugi::xml_node vertex : vertices) {
        const auto get = [&](const char* name) { return vertex.attribute(name).as_float(); };
        all.push_back(WithCleanZeros({get("x"), get("y"), get("z")}));
    }
    e3_NUMBERING welded = e3Number(all.data(), uint32_t(all.size()));
    e3_LARGEARRAY<POINT3D> points(welded.firsts.size());
    std::ranges::transform(welded.firsts, points.begin(), [&](uint32_t i) { return all[i]; });
    mesh.points.elements = Keep(std::move(points));
    return std::move(welded.numbers);
}

class READER
{
public:
    void Read()
    {
        model.nodes.emplace_back();
        PART& main = GetPart(FindMain());
        const pugi::xml_node root = main.document.document_element();
        model.unit = GetMetres(root.attribute("unit").value());
        const SLICERPART project = ReadSlicerProject();
        for (const pugi::xml_node item : Child(root, "build"))
            AddObject(main, item, 0, 1, project);
        if (model.meshes.empty())
            throw std::runtime_error("the file holds no model");
    }

    MODEL model;

private:
    static std::string FindMain()
    {
        pugi::xml_document links;
        links.load_string(Unzip("_rels/.rels").c_str());
        for (const pugi::xml_node link : links.document_element())
            if (std::string_view(link.attribute("Type").value()).ends_with("/3dmodel"))
                return link.attribute("Target").value();
        return "3D/3dmodel.model";
    }

    PART& GetPart(const std::string& name)
    {
        const auto [place, isNew] = parts.try_emplace(name);
        PART& part = place->second;
        if (!isNew)
            return part;
        part.text = Unzip(name);
        if (!part.document.load_buffer_inplace(part.text.data(), part.text.size()))
            throw std::runtime_error("it is damaged");
        for (const pugi::xml_node each : Child(part.document.document_element(), "resources"))
            if (NameOf(each) == "object")
                part.objects.emplace(each.attribute("id").as_int(), each);
            else
                looks.AddGroup(part.groups, each);
        return part;
    }

    // What an item of the plate, or a component of an object, stands for.
    void AddObject(PART& from, const pugi::xml_node& item, uint32_t parent, uint32_t level,
                   const SLICERPART& whole)
    {
        constexpr size_t MOST = 1 << 20;
        if (level > MODEL_LEVELS)
            throw std::runtime_error("its parts are nested too deep");
        if (model.nodes.size() > MOST)
            throw std::runtime_error("it has too many parts");
        const pugi::xml_attribute path = item.find_attribute(
            [](const pugi::xml_attribute& each) { return NameOf(each) == "path"; });
        PART& part = path ? GetPart(path.value()) : from;
        const int id = item.attribute("objectid").as_int();
        const auto found = part.objects.find(id);
        if (found == part.objects.end())
            throw std::runtime_error("one of its parts is missing");
        const pugi::xml_node object = found->second;
        if (level > 1 && object.attribute("type").value() == std::string_view("other"))
            return; // it isn't printed, but changes how the rest is
        static const SLICERPART UNKNOWN;
        const auto known = std::ranges::find(whole.parts, id, &SLICERPART::id);
        const SLICERPART& notes = known == whole.parts.end() ? UNKNOWN : *known;

        std::string name = object.attribute("name").value();
        if (name.empty())
            name = notes.name.empty() ? "Object_" + std::to_string(id) : notes.name;
        const auto number = uint32_t(model.nodes.size());
        MODELNODE& node = model.nodes.emplace_back();
        node.name = Keep(std::move(name));
        node.parent = parent;
        node.matrix = ReadMatrix(item.attribute("transform"));
        if (Child(object, "mesh"))
            node.mesh = GetMesh(part, object, notes);
        for (const pugi::xml_node component : Child(object, "components"))
            AddObject(part, component, number, level + 1, notes);
    }

    uint32_t GetMesh(PART& part, const pugi::xml_node& object, const SLICERPART& notes)
    {
        const auto [place, isNew] =
            meshes.try_emplace({object, &notes}, uint32_t(model.meshes.size()));
        if (!isNew)
            return place->second;
        MODELMESH& mesh = model.meshes.emplace_back();
        mesh.name = model.nodes.back().name;
        const pugi::xml_node from = Child(object, "mesh");
        const e3_LARGEARRAY<uint32_t> points = ReadPoints(Child(from, "vertices"), mesh);
        const auto getPoint = [&](uint32_t vertex) { return points[vertex]; };

        e3_LARGEARRAY<uint32_t> corners, itsLooks;
        std::vector<SLICERPART> volumes = notes.parts;
        volumes.push_back(notes); // for the triangles that they leave out
        pugi::xml_node triangle = Child(from, "triangles").first_child();
        uint32_t number = 0;
        for (const SLICERPART& volume : volumes) {
            const uint32_t own =
                FindLook(part, object, object, "pindex", looks.Add("", volume.color));
            for (; triangle && number <= volume.last; triangle = triangle.next_sibling()) {
                ++number;
                const uint32_t vertices[] = {triangle.attribute("v1").as_uint(MODEL_NONE),
                                             triangle.attribute("v2").as_uint(MODEL_NONE),
                                             triangle.attribute("v3").as_uint(MODEL_NONE)};
                if (!volume.isPrinted || std::ranges::max(vertices) >= points.size() ||
                    CountPlaces(vertices, getPoint) < 3)
                    continue;
                std::ranges::transform(vertices, std::back_inserter(corners), getPoint);
                const uint32_t first = FindLook(part, object, triangle, "p1", own);
                itsLooks.push_back(first);
                itsLooks.push_back(FindLook(part, object, triangle, "p2", first));
                itsLooks.push_back(FindLook(part, object, triangle, "p3", first));
            }
        }
        static constexpr uint32_t THREE = 3;
        mesh.sizes = std::span(&THREE, corners.empty() ? 0 : 1);
        mesh.points.corners = Keep(std::move(corners));
        looks.Set(mesh, itsLooks);
        return place->second;
    }

    // Triangles can name a group of their own; else it is that of their object.
    static uint32_t FindLook(PART& part, const pugi::xml_node& object, const pugi::xml_node& place,
                             const char* name, uint32_t otherwise)
    {
        const uint32_t number = place.attribute(name).as_uint(MODEL_NONE);
        if (number == MODEL_NONE)
            return otherwise;
        const pugi::xml_attribute own = place.attribute("pid");
        const LOOKS::GROUP& group = part.groups[(own ? own : object.attribute("pid")).as_int()];
        return number < group.size() ? group[number] : otherwise;
    }

    std::map<std::string, PART> parts;
    std::map<std::pair<pugi::xml_node, const SLICERPART*>, uint32_t> meshes;
    LOOKS looks{model};
};

} // namespace

MODEL ReadThreeMf()
{
    READER reader;
    reader.Read();
    return std::move(reader.model);
}
