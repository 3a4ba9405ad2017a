#include "Amf.h"

#include "common/Saturate.h"
#include "Keep.h"
#include "Limits.h"
#include "Matrix.h"
#include "Triangles.h"
#include "Units.h"
#include "Zip.h"

#include <map>
#include <numbers>
#include <pugixml.hpp>
#include <set>
#include <stdexcept>
#include <string>

namespace
{

float GetNumber(const pugi::xml_node& from, const char* name, float otherwise)
{
    return from.child(name).text().as_float(otherwise);
}

uint32_t ReadColor(const pugi::xml_node& from)
{
    uint32_t bits = 0;
    for (const char* const name : {"r", "g", "b", "a"})
        bits = bits << 8 | Saturate<uint8_t>(255 * GetNumber(from, name, *name == 'a') + 0.5f);
    return bits;
}

const char* ReadName(const pugi::xml_node& from)
{
    return from.find_child_by_attribute("metadata", "type", "name").child_value();
}

class READER
{
public:
    void Read(const pugi::xml_node& amf)
    {
        model.nodes.emplace_back();
        model.unit = GetMetres(amf.attribute("unit").value());
        if (amf.find_child_by_attribute("metadata", "type", "slic3rpe_amf_version"))
            degree = 1; // there they are radians
        for (const pugi::xml_node material : amf.children("material"))
            materials.emplace(material.attribute("id").value(), material);
        std::set<std::string_view> placed;
        for (const char* const kind : {"object", "constellation"}) // they may have the same ids
            for (const pugi::xml_node part : amf.children(kind)) {
                parts.emplace(part.attribute("id").value(), part);
                for (const pugi::xml_node instance : part.children("instance"))
                    placed.insert(instance.attribute("objectid").value());
            }
        for (pugi::xml_node part = amf.last_child(); part; part = part.previous_sibling()) {
            const std::string_view id = part.attribute("id").value();
            const bool isPart = part.child("mesh") || part.child("instance");
            if (isPart && (!placed.contains(id) || parts[id] != part))
                steps.push_back({part, 0, 1, {}});
        }
        while (!steps.empty()) {
            const STEP step = steps.back();
            steps.pop_back();
            AddPart(step);
        }
        if (model.meshes.empty())
            throw std::runtime_error("the file holds no model");
    }

    MODEL model;

private:
    struct STEP {
        pugi::xml_node part; // an object, or a constellation of them
        uint32_t parent, level;
        MATRIX3D matrix;
    };

    void AddPart(const STEP& step)
    {
        CheckParts(step.level, steps.size() + model.nodes.size());
        const auto number = uint32_t(model.nodes.size());
        MODELNODE& node = model.nodes.emplace_back();
        node.parent = step.parent;
        node.matrix = step.matrix;
        std::string name = ReadName(step.part);
        if (name.empty())
            name = std::string("Object_") + step.part.attribute("id").value();
        node.name = Keep(std::move(name));
        if (step.part.child("mesh"))
            node.mesh = GetMesh(step.part);
        for (pugi::xml_node instance = step.part.last_child(); instance;
             instance = instance.previous_sibling()) {
            if (instance.name() != std::string_view("instance"))
                continue;
            const auto part = parts.find(instance.attribute("objectid").value());
            if (part == parts.end())
                throw std::runtime_error("one of its parts is missing");
            steps.push_back({part->second, number, step.level + 1, ReadMatrix(instance)});
        }
    }

    // Scaled, which only slicers do, turned about X, Y and Z, and moved.
    MATRIX3D ReadMatrix(const pugi::xml_node& from) const
    {
        const auto get = [&](const char* name) { return GetNumber(from, name, 0); };
        const auto getScale = [&](const char* size, const char* mirror) {
            return GetNumber(from, size, 1) * GetNumber(from, mirror, 1);
        };
        aiMatrix4x4 move, x, y, z, scale;
        aiMatrix4x4::Translation({get("deltax"), get("deltay"), get("deltaz")}, move);
        aiMatrix4x4::RotationX(degree * get("rx"), x);
        aiMatrix4x4::RotationY(degree * get("ry"), y);
        aiMatrix4x4::RotationZ(degree * get("rz"), z);
        aiMatrix4x4::Scaling({getScale("scalex", "mirrorx"), getScale("scaley", "mirrory"),
                              getScale("scalez", "mirrorz")},
                             scale);
        return ToRows(move * z * y * x * scale);
    }

    uint32_t GetMesh(const pugi::xml_node& object)
    {
        const auto [place, isNew] = meshes.try_emplace(object, uint32_t(model.meshes.size()));
        if (!isNew)
            return place->second;
        const pugi::xml_node from = object.child("mesh");
        e3_LARGEARRAY<POINT3D> vertices;
        std::vector<uint32_t> looksOfVertices;
        for (const pugi::xml_node vertex : from.child("vertices").children("vertex")) {
            const pugi::xml_node at = vertex.child("coordinates");
            vertices.emplace_back(GetNumber(at, "x", 0), GetNumber(at, "y", 0),
                                  GetNumber(at, "z", 0));
            looksOfVertices.push_back(GetLook(vertex, 0));
        }
        const size_t count = vertices.size();
        TRIANGLES triangles(std::move(vertices));
        for (const pugi::xml_node volume : from.children("volume")) {
            const uint32_t own = GetLook(volume, GetLook(object, GetMaterial(volume)));
            for (const pugi::xml_node triangle : volume.children("triangle")) {
                TRIANGLES::CORNERS corners, itsLooks;
                const uint32_t triangleLook = GetLook(triangle, 0);
                for (int i = 0; i < 3; ++i) {
                    constexpr const char* NAMES[] = {"v1", "v2", "v3"};
                    corners[i] = triangle.child(NAMES[i]).text().as_uint(MODEL_NONE);
                    const uint32_t vertexLook =
                        corners[i] < count ? looksOfVertices[corners[i]] : 0;
                    itsLooks[i] = triangleLook ? triangleLook : vertexLook ? vertexLook : own;
                }
                triangles.Add(corners, itsLooks);
            }
        }
        model.meshes.push_back(triangles.MakeMesh(looks));
        model.meshes.back().name = model.nodes.back().name;
        return place->second;
    }

    // That of its own colour.
    uint32_t GetLook(const pugi::xml_node& from, uint32_t otherwise)
    {
        const pugi::xml_node color = from.child("color");
        if (!color)
            return otherwise;
        const auto [place, isNew] = colors.try_emplace(ReadColor(color));
        if (isNew)
            place->second = looks.Add({looks.GetMaterial("", WHITE), place->first, {}});
        return place->second;
    }

    uint32_t GetMaterial(const pugi::xml_node& volume)
    {
        const auto found = materials.find(volume.attribute("materialid").value());
        if (found == materials.end() || !found->second.child("color"))
            return 0;
        const std::string& name = Keep(std::string(ReadName(found->second)));
        return looks.Add(
            {looks.GetMaterial(name, ReadColor(found->second.child("color"))), WHITE, {}});
    }

    float degree = std::numbers::pi_v<float> / 180;
    std::map<std::string_view, pugi::xml_node> parts, materials; // by id
    std::vector<STEP> steps;
    std::map<pugi::xml_node, uint32_t> meshes;
    std::map<uint32_t, uint32_t> colors; // their looks
    LOOKS looks{model};
};

} // namespace

MODEL ReadAmf(std::span<const char> bytes)
{
    std::string text;
    if (std::string_view(bytes.data(), bytes.size()).starts_with("PK")) {
        text = Unzip(FindZipped(""));
        bytes = text;
    }
    pugi::xml_document document;
    if (!document.load_buffer(bytes.data(), bytes.size()))
        throw std::runtime_error("it is damaged");
    READER reader;
    reader.Read(document.document_element());
    return std::move(reader.model);
}
