#include "ThreeMf.h"

#include "Graph/E3GCMaterial.h"
#include "Keep.h"
#include "MaterialKeys.h"
#include "Welding.h"
#include "XmlFile.h"

#include <cstdlib>
#include <map>
#include <pugixml.hpp>
#include <sstream>
#include <stdexcept>
#include <string>
#include <unordered_map>

namespace
{

constexpr MODELVALUE WEAKHIGHLIGHT[] = {{e3_PARAM_SPECULARSTRENGTH, {WEAK, 0, 0}}};

// One of the archive's XML files.
struct PART {
    std::string text;
    pugi::xml_document document;
    std::unordered_map<int, pugi::xml_node> resources; // by id
};

class READER
{
public:
    MODEL Read()
    {
        PART& main = GetPart(FindMain());
        const pugi::xml_node root = main.document.document_element();
        model.unit = GetUnit(root.attribute("unit").value());
        model.nodes.emplace_back();
        model.materials.emplace_back().values = WEAKHIGHLIGHT;
        for (const pugi::xml_node item : root.child("build").children("item"))
            AddObject(main, item, 0, 1);
        return std::move(model);
    }

private:
    std::string FindMain()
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
        for (const pugi::xml_node resource : part.document.document_element().child("resources")) {
            part.resources.emplace(resource.attribute("id").as_int(), resource);
            if (std::string_view(resource.name()).ends_with("texture2d")) // not read yet
                model.missing.push_back(resource.attribute("path").value());
        }
        return part;
    }

    // What an item of the plate, or a component of an object, stands for.
    void AddObject(PART& from, const pugi::xml_node& item, uint32_t parent, uint32_t level)
    {
        constexpr size_t MOST = 1 << 20;
        if (level > MODEL_LEVELS || model.nodes.size() > MOST)
            throw std::runtime_error("its parts are nested too deep");
        const pugi::xml_attribute path = item.find_attribute([](const pugi::xml_attribute& each) {
            return std::string_view(each.name()).ends_with(":path");
        });
        PART& part = path ? GetPart(path.value()) : from;
        const int id = item.attribute("objectid").as_int();
        const auto object = part.resources.find(id);
        if (object == part.resources.end())
            throw std::runtime_error("one of its parts is missing");
        const auto number = uint32_t(model.nodes.size());
        MODELNODE& node = model.nodes.emplace_back();
        node.name = object->second.attribute("name").value();
        if (node.name.empty())
            node.name = Keep("Object_" + std::to_string(id));
        node.parent = parent;
        if (std::istringstream numbers(item.attribute("transform").value());
            numbers.peek() != EOF) {
            float matrix[12] = {};
            for (float& each : matrix)
                numbers >> each;
            node.matrix = MATRIX3D(matrix, 12);
        }
        if (object->second.child("mesh"))
            node.mesh = GetMesh(part, object->second);
        for (const pugi::xml_node component : object->second.child("components"))
            AddObject(part, component, number, level + 1);
    }

    uint32_t GetMesh(PART& part, const pugi::xml_node& object)
    {
        const auto [place, isNew] = meshes.try_emplace(object, uint32_t(model.meshes.size()));
        if (!isNew)
            return place->second;
        MODELMESH mesh;
        mesh.name = object.attribute("name").value();
        e3_LARGEARRAY<POINT3D> points;
        for (const pugi::xml_node point : object.child("mesh").child("vertices")) {
            const auto get = [&](const char* name) { return point.attribute(name).as_float(); };
            points.push_back(WithCleanZeros({get("x"), get("y"), get("z")}));
        }
        WELDER welder(mesh, points, {});
        const auto getMaterial = [&](const pugi::xml_node& place, const char* index,
                                     uint32_t otherwise) {
            const uint32_t number = place.attribute(index).as_uint(MODEL_NONE);
            if (number == MODEL_NONE)
                return otherwise;
            const pugi::xml_attribute group = place.attribute("pid");
            const std::vector<uint32_t>& all =
                GetMaterials(part, (group ? group : object.attribute("pid")).as_int());
            return number < all.size() ? all[number] : otherwise;
        };
        const uint32_t material = getMaterial(object, "pindex", 0);
        for (const pugi::xml_node triangle : object.child("mesh").child("triangles")) {
            const uint32_t corners[] = {triangle.attribute("v1").as_uint(MODEL_NONE),
                                        triangle.attribute("v2").as_uint(MODEL_NONE),
                                        triangle.attribute("v3").as_uint(MODEL_NONE)};
            if (std::ranges::max(corners) < points.size())
                welder.AddFace(corners, 0, getMaterial(triangle, "p1", material));
        }
        welder.EndFaces();
        model.meshes.push_back(std::move(mesh));
        return place->second;
    }

    // The colours of a group; the first material has none. Equal ones are one.
    const std::vector<uint32_t>& GetMaterials(PART& part, int group)
    {
        const pugi::xml_node from = part.resources[group];
        const auto [place, isNew] = groups.try_emplace(from);
        for (const pugi::xml_node each : isNew ? from : pugi::xml_node()) {
            const pugi::xml_attribute own = each.attribute("color");
            const std::string color = (own ? own : each.attribute("displaycolor")).value();
            const std::string_view name = each.attribute("name").value();
            if (color.empty()) { // a picture
                place->second.push_back(0);
                continue;
            }
            auto bits = uint32_t(strtoul(color.c_str() + 1, nullptr, 16));
            if (color.size() <= 7) // without opacity
                bits = bits << 8 | 0xFF;
            const auto [known, isFirst] =
                colors.try_emplace({name, bits}, uint32_t(model.materials.size()));
            place->second.push_back(known->second);
            if (!isFirst)
                continue;
            const auto get = [=](int shift) { return float(bits >> shift & 0xFF) / 255; };
            MODELMATERIAL& material = model.materials.emplace_back();
            material.name = name;
            material.values =
                Keep(std::vector<MODELVALUE>{{e3_PARAM_DIFFUSE, {get(24), get(16), get(8)}},
                                             {e3_PARAM_MATERIALOPACITY, {get(0), 0, 0}},
                                             WEAKHIGHLIGHT[0]});
        }
        return place->second;
    }

    MODEL model;
    std::map<std::string, PART> parts;
    std::map<pugi::xml_node, uint32_t> meshes;              // of objects
    std::map<pugi::xml_node, std::vector<uint32_t>> groups; // of colours: their materials
    std::map<std::pair<std::string_view, uint32_t>, uint32_t> colors;
};

} // namespace

MODEL ReadThreeMf()
{
    auto& reader = *new READER; // has the names
    return reader.Read();
}
