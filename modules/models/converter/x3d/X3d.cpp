#include "X3d.h"

#include "Files.h"
#include "Graph/E3GCLight.h"
#include "Graph/E3GCMaterial.h"
#include "Keep.h"
#include "Limits.h"
#include "MaterialKeys.h"
#include "Matrix.h"
#include "X3dShape.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <numbers>
#include <ranges>
#include <sstream>
#include <stdexcept>
#include <string>
#include <tuple>

namespace
{

aiMatrix4x4 Translation(const POINT3D& way)
{
    return {aiVector3D(1), aiQuaternion(), aiVector3D(way.x, way.y, way.z)};
}

// Points are scaled along the axes of scaleOrientation and then turned, both about the centre. Not
// only Transform has these fields, but also CADPart and what figures consist of.
MATRIX3D ReadMatrix(const pugi::xml_node& from)
{
    const POINT3D center = ReadPoint(from.attribute("center"), {}),
                  way = ReadPoint(from.attribute("translation"), {}),
                  scale = ReadPoint(from.attribute("scale"), {1, 1, 1});
    const auto readTurn = [&](const char* field) {
        const std::vector<aiMatrix4x4> turns = ReadTurns(from.attribute(field));
        return turns.empty() ? aiMatrix4x4() : turns[0];
    };
    const aiMatrix4x4 turn = readTurn("rotation"), axes = readTurn("scaleOrientation");
    aiMatrix4x4 scaling, back = axes;
    aiMatrix4x4::Scaling({scale.x, scale.y, scale.z}, scaling);
    return ToRows(Translation(way + center) * turn * axes * scaling * back.Transpose() *
                  Translation(center * -1));
}

// Whether a group shows the child. Some lists of it only name again what stands elsewhere.
bool IsShown(const pugi::xml_node& child)
{
    constexpr std::string_view HIDDEN[] = {"proxy", "joints", "segments", "sites"};
    const std::string_view list = child.attribute("containerField").value();
    return !std::string_view(child.name()).starts_with("Metadata") &&
           std::ranges::find(HIDDEN, list) == std::end(HIDDEN);
}

// Places on the picture are moved, turned and then scaled, the latter about the centre.
void SetMatrix(MODELMAP& map, const pugi::xml_node& transform)
{
    const POINT2D center = ReadPlace(transform.attribute("center"), {}),
                  scale = ReadPlace(transform.attribute("scale"), {1, 1}),
                  offset = ReadPlace(transform.attribute("translation"), {}) + center;
    const float angle = transform.attribute("rotation").as_float();
    const float sine = std::sin(angle), cosine = std::cos(angle);
    if (scale.x == 0 || scale.y == 0)
        return;
    const float matrix[3][2] = {{cosine * scale.x, sine * scale.y},
                                {-sine * scale.x, cosine * scale.y},
                                {(offset.x * cosine - offset.y * sine) * scale.x - center.x,
                                 (offset.x * sine + offset.y * cosine) * scale.y - center.y}};
    std::copy_n(&matrix[0][0], 6, &map.matrix[0][0]);
}

class READER
{
public:
    explicit READER(ModelFiles& files) : files(files) {}

    void Read(std::span<const char> bytes)
    {
        pugi::xml_document document;
        if (!document.load_buffer(bytes.data(), bytes.size()))
            throw std::runtime_error("it is damaged");
        const X3DFILE file(std::move(document), "");
        model.unit = file.GetRoot()
                         .select_node("head/unit[@category='length']/@conversionFactor")
                         .attribute()
                         .as_float(1); // metres
        model.nodes.emplace_back().matrix = ToRows(FROMYUP);
        AddNodes(file);
        if (model.meshes.empty())
            throw std::runtime_error("the file holds no model");
        model.lights = Keep(std::move(lights));
    }

    MODEL model;

private:
    // An element that was met, wherever others refer to it. It becomes a node of the model as soon
    // as there is something to be seen below it.
    struct STEP {
        const X3DFILE* file;
        pugi::xml_node from;
        uint32_t parent; // the first step has no other one
        uint32_t level;
        uint32_t number; // of the model's node; MODEL_NONE: there is none yet
    };

    void AddNodes(const X3DFILE& file)
    {
        steps = {{&file, file.GetRoot().child("Scene"), 0, 1, 0}};
        open = {0};
        while (!open.empty()) {
            const uint32_t number = open.back();
            open.pop_back();
            const STEP step = steps[number];
            const std::string_view kind = step.from.name();
            if (kind == "Shape") {
                if (const uint32_t mesh = GetMesh(*step.file, step.from); mesh != MODEL_NONE)
                    GetNode(IsAlone(step.from) && step.parent ? step.parent : number).mesh = mesh;
            } else if (kind.ends_with("Light")) {
                if (const uint32_t light = AddLight(step.from); light != MODEL_NONE)
                    GetNode(number).light = light;
            } else if (kind == "Inline") {
                AddFile(*step.file, step.from, number);
            } else if (kind != "ProtoDeclare") {
                AddSteps(*step.file, step.from, number);
            }
        }
    }

    void AddSteps(const X3DFILE& file, const pugi::xml_node& group, uint32_t parent)
    {
        const uint32_t level = steps[parent].level + 1;
        CheckParts(level, steps.size());
        const std::string_view kind = group.name();
        const bool isChoice = kind == "Switch" || kind == "LOD"; // of which one child is seen
        int choice = kind == "Switch" ? group.attribute("whichChoice").as_int(-1) : 0;
        const size_t first = open.size();
        for (const pugi::xml_node child : group)
            if (const pugi::xml_node node = file.Follow(child);
                node && IsShown(child) && (!isChoice || choice-- == 0)) {
                open.push_back(uint32_t(steps.size()));
                steps.push_back({&file, node, parent, level, MODEL_NONE});
            }
        std::reverse(open.begin() + ptrdiff_t(first), open.end()); // the last one is the next
    }

    // A shape without a name stands for its group, when that has nothing else to show.
    static bool IsAlone(const pugi::xml_node& shape)
    {
        return !shape.attribute("DEF") &&
               !shape.parent().find_child([&](const pugi::xml_node& other) {
                   return other != shape && (other.first_child() || other.attribute("USE"));
               });
    }

    MODELNODE& GetNode(uint32_t number)
    {
        std::vector<uint32_t> missing;
        for (uint32_t i = number; steps[i].number == MODEL_NONE; i = steps[i].parent)
            missing.push_back(i);
        for (const uint32_t i : missing | std::views::reverse) {
            STEP& step = steps[i];
            step.number = uint32_t(model.nodes.size());
            MODELNODE& node = model.nodes.emplace_back();
            const std::string_view name = step.from.attribute("DEF").value();
            node.name = Keep(std::string(name.empty() ? step.from.name() : name));
            node.parent = steps[step.parent].number;
            node.matrix = ReadMatrix(step.from);
        }
        return model.nodes[steps[number].number];
    }

    void AddFile(const X3DFILE& above, const pugi::xml_node& from, uint32_t parent)
    {
        const auto [name, path] = FindFile(above, from.attribute("url"));
        const auto [place, isNew] = others.try_emplace(path.empty() ? name : path);
        const X3DFILE*& file = place->second;
        if (isNew && !(file = ReadFile(path)) && !name.empty())
            model.missing.push_back(Keep(std::string(name)));
        if (file)
            AddSteps(*file, file->GetRoot().child("Scene"), parent);
    }

    // Null when it can't be read.
    const X3DFILE* ReadFile(const std::string& path)
    {
        const std::unique_ptr<Assimp::IOStream> stream(
            path.empty() ? nullptr : files.Open(path.c_str(), "rb"));
        std::string text(stream ? stream->FileSize() : 0, 0);
        pugi::xml_document document;
        if (text.empty() || stream->Read(text.data(), 1, text.size()) != text.size() ||
            !document.load_buffer(text.data(), text.size()))
            return nullptr;
        return &Keep(X3DFILE(std::move(document), path.substr(0, path.rfind('/'))));
    }

    struct ADDRESS {
        std::string name, path; // the path is empty when there is no such file
    };

    // The first one of a list that can be found, or has the file in itself. They stand in quotes,
    // or there is but one.
    ADDRESS FindFile(const X3DFILE& file, const pugi::xml_attribute& from) const
    {
        std::string first, address;
        std::istringstream list(from.value());
        while (std::getline(list, address, '"') && std::getline(list, address, '"')) {
            const std::string path = files.Find(address, file.folder);
            if (!path.empty() || address.starts_with("data:"))
                return {address, path};
            if (first.empty())
                first = address;
        }
        if (!first.empty())
            return {first, {}};
        return {from.value(), files.Find(from.value(), file.folder)};
    }

    uint32_t AddLight(const pugi::xml_node& from)
    {
        const std::string_view kind = from.name();
        const float brightness = from.attribute("intensity").as_float(1);
        if (brightness <= 0 || !from.attribute("on").as_bool(true))
            return MODEL_NONE;
        MODELLIGHT& light = lights.emplace_back();
        light.type = kind == "DirectionalLight" ? LIGHT_INFINITE
                     : kind == "SpotLight"      ? LIGHT_SPOT
                                                : LIGHT_POINT;
        light.position = ReadPoint(from.attribute("location"), {});
        light.direction = ReadPoint(from.attribute("direction"), {0, 0, -1});
        light.color = ReadPoint(from.attribute("color"), {1, 1, 1}) * std::min(brightness, 1.f);
        // There the cones are measured from the middle.
        light.outerCone = 2 * from.attribute("cutOffAngle").as_float(std::numbers::pi_v<float> / 4);
        light.innerCone =
            std::min(2 * from.attribute("beamWidth").as_float(light.outerCone), light.outerCone);
        return uint32_t(lights.size() - 1);
    }

    uint32_t GetMesh(const X3DFILE& file, const pugi::xml_node& shape)
    {
        const pugi::xml_node look = file.Child(shape, "Appearance");
        for (const pugi::xml_node child : shape) {
            const pugi::xml_node geometry = file.Follow(child);
            const auto [place, isNew] = meshes.try_emplace({geometry, look}, MODEL_NONE);
            if (!isNew && place->second != MODEL_NONE)
                return place->second;
            MODELMESH mesh = isNew ? ReadX3dShape(file, geometry) : MODELMESH();
            if (mesh.points.elements.empty())
                continue;
            mesh.name = Keep(std::string(geometry.attribute("DEF").value()));
            const std::span<const uint32_t> material = Keep(std::vector{
                GetMaterial(file, look, !mesh.colors.elements.empty(), !mesh.sizes.empty())});
            mesh.materials = material.first(mesh.sizes.empty() ? 0 : 1);
            mesh.lineMaterials = material.first(mesh.lines.empty() ? 0 : 1);
            model.meshes.push_back(std::move(mesh));
            return place->second = uint32_t(model.meshes.size() - 1);
        }
        return MODEL_NONE;
    }

    // Colours of corners take the place of its own, which multiplies them here. Lines aren't lit:
    // they have the colour in which surfaces glow.
    uint32_t GetMaterial(const X3DFILE& file, const pugi::xml_node& look, bool hasColors,
                         bool hasFaces)
    {
        const auto [place, isNew] =
            materials.try_emplace({look, hasColors, hasFaces}, uint32_t(model.materials.size()));
        if (!isNew)
            return place->second;
        std::vector<MODELVALUE> values = {{e3_PARAM_SPECULARSTRENGTH, {WEAK, 0, 0}}};
        const pugi::xml_node from = file.Child(look, "Material");
        if (from) {
            const auto getNumber = [&](const char* field, float otherwise) {
                return from.attribute(field).as_float(otherwise);
            };
            const auto getColor = [&](const char* field, float otherwise) {
                return ReadPoint(from.attribute(field), {otherwise, otherwise, otherwise});
            };
            const POINT3D glow = getColor("emissiveColor", 0);
            const bool glows = !hasFaces && glow != POINT3D(); // many files forget it
            values = {{e3_PARAM_DIFFUSE, glows ? glow : getColor("diffuseColor", 0.8f)},
                      {e3_PARAM_SPECULAR, getColor("specularColor", 0)},
                      {e3_PARAM_EMISSIVE, glow},
                      {e3_PARAM_PHONG, {128 * getNumber("shininess", 0.2f), 0, 0}},
                      {e3_PARAM_MATERIALOPACITY, {1 - getNumber("transparency", 0), 0, 0}}};
        }
        if (hasColors)
            values.push_back({e3_PARAM_DIFFUSE, {1, 1, 1}});
        MODELMATERIAL& material = model.materials.emplace_back();
        material.name = Keep(std::string(from.attribute("DEF").value()));
        material.values = Keep(std::move(values));
        if (const pugi::xml_node picture = file.Child(look, "ImageTexture"))
            material.maps = Keep(std::vector{ReadMap(file, look, picture)});
        return place->second;
    }

    MODELMAP ReadMap(const X3DFILE& file, const pugi::xml_node& look, const pugi::xml_node& picture)
    {
        const auto [name, path] = FindFile(file, picture.attribute("url"));
        const auto [place, isNew] =
            pictures.try_emplace(path.empty() ? name : path, uint32_t(model.pictures.size()));
        if (isNew) {
            const std::span<const char> bytes = GetEmbedded(name);
            model.pictures.push_back(
                {Keep(bytes.empty() ? name : "picture" + std::to_string(place->second)),
                 Keep(std::string(path)), bytes});
        }
        MODELMAP map;
        map.map = MAP_DIFFUSE;
        map.picture = place->second;
        map.flags = (picture.attribute("repeatS").as_bool(true) ? 0u : MAPFLAG_CLAMPU) |
                    (picture.attribute("repeatT").as_bool(true) ? 0u : MAPFLAG_CLAMPV);
        SetMatrix(map, file.Child(look, "TextureTransform"));
        return map;
    }

    ModelFiles& files;
    std::vector<STEP> steps;
    std::vector<uint32_t> open; // steps that are still to be done, the next one at the end
    std::vector<MODELLIGHT> lights;
    std::map<std::pair<pugi::xml_node, pugi::xml_node>, uint32_t> meshes; // by shape and look
    // By look; with colours or not, and with faces or not.
    std::map<std::tuple<pugi::xml_node, bool, bool>, uint32_t> materials;
    std::map<std::string, uint32_t> pictures;
    std::map<std::string, const X3DFILE*> others; // that this one shows
};

} // namespace

MODEL ReadX3d(std::span<const char> bytes, ModelFiles& files)
{
    READER reader(files);
    reader.Read(bytes);
    return std::move(reader.model);
}
