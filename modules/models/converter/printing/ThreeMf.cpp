#include "ThreeMf.h"

#include "Graph/E3GCMaterial.h"
#include "Keep.h"
#include "Limits.h"
#include "SlicerProject.h"
#include "Triangles.h"
#include "Units.h"
#include "Zip.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <pugixml.hpp>
#include <stdexcept>
#include <string>
#include <unordered_map>

namespace
{

// Materials, colours or places on a picture, which corners name by their numbers: their looks.
using GROUP = std::vector<uint32_t>;

// One of the archive's models: others have parts for the main one.
struct PART {
    std::string text;
    pugi::xml_document document; // of the text, without a copy
    std::unordered_map<int, pugi::xml_node> objects;
    std::unordered_map<int, GROUP> groups;
};

// Names without the prefix of their namespace, which each program chooses for itself.
std::string_view NameOf(const auto& item)
{
    const std::string_view name = item.name();
    return name.substr(name.find(':') + 1);
}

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

// "#RRGGBB", or "#RRGGBBAA" with the opacity. Nothing that is printed is unseen: OpenSCAD and
// SolidWorks tell opaque parts with 00.
uint32_t ReadColor(std::string_view text)
{
    constexpr size_t OPAQUE = 6; // digits
    const std::string digits(text.substr(text.starts_with('#')));
    const auto bits = uint32_t(strtoul(digits.c_str(), nullptr, 16));
    const uint32_t color = digits.size() > OPAQUE ? bits : bits << 8;
    return color & 0xFF ? color : color | 0xFF;
}

uint32_t GetLastNumber(std::string_view list)
{
    list = list.substr(0, list.find_last_not_of(' ') + 1);
    return uint32_t(strtoul(std::string(list.substr(list.rfind(' ') + 1)).c_str(), nullptr, 10));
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
        AddSteps(main, Child(root, "build"), 0, 1, project);
        while (!steps.empty()) {
            const STEP step = steps.back();
            steps.pop_back();
            AddObject(step);
        }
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
        if (!FindZipped("").empty() && FindZipped(".model").empty())
            throw std::runtime_error("it is an archive of other files");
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
                AddGroup(part.groups, each);
        return part;
    }

    // The groups that this one refers to come before it.
    void AddGroup(std::unordered_map<int, GROUP>& groups, const pugi::xml_node& from)
    {
        const std::string_view kind = NameOf(from);
        GROUP group;
        if (kind == "texture2d")
            group.push_back(looks.Add({AddPicture(from), WHITE, {}}));
        for (const pugi::xml_node each : from) {
            const auto get = [&](const char* name) { return each.attribute(name); };
            if (kind == "basematerials") {
                const std::string& name = Keep(std::string(get("name").value()));
                const uint32_t color = ReadColor(get("displaycolor").as_string("#FFFFFF"));
                group.push_back(looks.Add({looks.GetMaterial(name, color), WHITE, {}}));
            } else if (kind == "colorgroup") {
                group.push_back(
                    looks.Add({looks.GetMaterial("", WHITE), ReadColor(get("color").value()), {}}));
            } else if (kind == "texture2dgroup") {
                const GROUP& picture = groups[from.attribute("texid").as_int()];
                const uint32_t material = picture.empty() ? 0 : looks.Get(picture[0]).material;
                group.push_back(
                    looks.Add({material, WHITE, {get("u").as_float(), get("v").as_float()}}));
            } else if (kind == "multiproperties") { // layers, of which the last one is on top
                const GROUP& top = groups[int(GetLastNumber(from.attribute("pids").value()))];
                const uint32_t number = GetLastNumber(get("pindices").value());
                group.push_back(number < top.size() ? top[number] : 0);
            }
        }
        groups[from.attribute("id").as_int()] = std::move(group);
    }

    uint32_t AddPicture(const pugi::xml_node& from)
    {
        uint32_t flags = 0;
        for (const auto& [style, flag] :
             {std::pair("tilestyleu", MAPFLAG_CLAMPU), std::pair("tilestylev", MAPFLAG_CLAMPV)})
            if (from.attribute(style).value() == std::string_view("clamp"))
                flags |= flag;
        const std::string& name = Keep(std::string(from.attribute("path").value()));
        return looks.AddPicture(name, Keep(Unzip(name)), flags);
    }

    // An item of the plate, or a component of an object: each stands for an object.
    struct STEP {
        PART* part;
        pugi::xml_node item;
        uint32_t parent, level;
        const SLICERPART* whole; // has the notes
    };

    void AddSteps(PART& part, const pugi::xml_node& items, uint32_t parent, uint32_t level,
                  const SLICERPART& whole)
    {
        CheckParts(level, steps.size() + model.nodes.size());
        for (pugi::xml_node item = items.last_child(); item; item = item.previous_sibling())
            steps.push_back({&part, item, parent, level, &whole});
    }

    void AddObject(const STEP& step)
    {
        const pugi::xml_node& item = step.item;
        const pugi::xml_attribute path = item.find_attribute(
            [](const pugi::xml_attribute& each) { return NameOf(each) == "path"; });
        PART& part = path ? GetPart(path.value()) : *step.part;
        const int id = item.attribute("objectid").as_int();
        const auto found = part.objects.find(id);
        if (found == part.objects.end())
            throw std::runtime_error("one of its parts is missing");
        const pugi::xml_node object = found->second;
        if (step.level > 1 && object.attribute("type").value() == std::string_view("other"))
            return; // it isn't printed, but changes how the rest is
        static const SLICERPART UNKNOWN;
        const auto known = std::ranges::find(step.whole->parts, id, &SLICERPART::id);
        const SLICERPART& notes = known == step.whole->parts.end() ? UNKNOWN : *known;

        std::string name = object.attribute("name").value();
        if (name.empty())
            name = notes.name.empty() ? "Object_" + std::to_string(id) : notes.name;
        const auto number = uint32_t(model.nodes.size());
        MODELNODE& node = model.nodes.emplace_back();
        node.name = Keep(std::move(name));
        node.parent = step.parent;
        node.matrix = ReadMatrix(item.attribute("transform"));
        if (Child(object, "mesh"))
            node.mesh = GetMesh(part, object, notes);
        AddSteps(part, Child(object, "components"), number, step.level + 1, notes);
    }

    uint32_t GetMesh(PART& part, const pugi::xml_node& object, const SLICERPART& notes)
    {
        const auto [place, isNew] =
            meshes.try_emplace({object, &notes}, uint32_t(model.meshes.size()));
        if (!isNew)
            return place->second;
        const pugi::xml_node from = Child(object, "mesh");
        e3_LARGEARRAY<POINT3D> vertices;
        for (const pugi::xml_node vertex : Child(from, "vertices")) {
            const auto get = [&](const char* name) { return vertex.attribute(name).as_float(); };
            vertices.emplace_back(get("x"), get("y"), get("z"));
        }
        TRIANGLES triangles(std::move(vertices));
        std::vector<SLICERPART> volumes = notes.parts;
        volumes.push_back(notes); // for the triangles that they leave out
        pugi::xml_node triangle = Child(from, "triangles").first_child();
        uint32_t number = 0;
        for (const SLICERPART& volume : volumes) {
            const uint32_t filament =
                volume.color.empty()
                    ? 0
                    : looks.Add({looks.GetMaterial("", ReadColor(volume.color)), WHITE, {}});
            const uint32_t own = FindLook(part, object, object, "pindex", filament);
            for (; triangle && number <= volume.last; triangle = triangle.next_sibling()) {
                ++number;
                if (!volume.isPrinted)
                    continue;
                const uint32_t first = FindLook(part, object, triangle, "p1", own);
                triangles.Add({triangle.attribute("v1").as_uint(MODEL_NONE),
                               triangle.attribute("v2").as_uint(MODEL_NONE),
                               triangle.attribute("v3").as_uint(MODEL_NONE)},
                              {first, FindLook(part, object, triangle, "p2", first),
                               FindLook(part, object, triangle, "p3", first)});
            }
        }
        model.meshes.push_back(triangles.MakeMesh(looks));
        model.meshes.back().name = model.nodes.back().name;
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
        const GROUP& group = part.groups[(own ? own : object.attribute("pid")).as_int()];
        return number < group.size() ? group[number] : otherwise;
    }

    std::vector<STEP> steps; // that are still to be done, the next one at the end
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
