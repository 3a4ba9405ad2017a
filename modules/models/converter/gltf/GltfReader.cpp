#include "GltfReader.h"

#include "Export.h"
#include "GltfMesh.h"
#include "Graph/E3GCLight.h"
#include "Keep.h"
#include "Limits.h"
#include "Matrix.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <string>
#include <utility>

namespace
{

MODELCAMERA ReadCamera(const GLTFVALUE& from)
{
    MODELCAMERA camera;
    camera.target = {0, 0, -1};
    camera.up = {0, 1, 0};
    if (const GLTFVALUE lens = from["orthographic"]) {
        const double width = lens["xmag"].GetNumber(1), height = lens["ymag"].GetNumber(1);
        camera.zoom = float(1 / width);
        camera.aspect = float(width / height);
    } else {
        const GLTFVALUE view = from["perspective"];
        const double aspect = view["aspectRatio"].GetNumber(1);
        camera.aspect = float(view["aspectRatio"].GetNumber(0));
        camera.fov = float(2 * std::atan(std::tan(view["yfov"].GetNumber(1) / 2) * aspect));
    }
    return camera;
}

MODELLIGHT ReadLight(const GLTFVALUE& from)
{
    const std::string_view type = from["type"].GetText();
    MODELLIGHT light;
    light.type = type == "directional" ? LIGHT_INFINITE : type == "spot" ? LIGHT_SPOT : LIGHT_POINT;
    if (light.type != LIGHT_POINT)
        light.direction = {0, 0, -1};
    const auto [r, g, b] = from["color"].GetNumbers<3>({1, 1, 1});
    const auto intensity = float(from["intensity"].GetNumber(1)); // goes into the thousands
    light.color = POINT3D(r, g, b) * intensity;
    light.color *= 1 / std::max({light.color.x, light.color.y, light.color.z, 1.f});
    // There the cones are measured from the middle.
    light.innerCone = float(2 * from["spot"]["innerConeAngle"].GetNumber(0));
    light.outerCone = float(2 * from["spot"]["outerConeAngle"].GetNumber(AI_MATH_PI / 4));
    return light;
}

std::set<uint32_t> FindBlending(const GLTFFILE& file)
{
    std::set<uint32_t> nodes;
    for (const GLTFVALUE& clip : file.GetList("animations"))
        for (const GLTFVALUE& channel : clip["channels"].GetItems())
            if (const GLTFVALUE target = channel["target"]; target["path"].GetText() == "weights")
                nodes.insert(target["node"].GetIndex());
    return nodes;
}

using MATRIX = aiMatrix4x4t<double>; // it may lead to where maps lie

MATRIX GetMatrix(const GLTFVALUE& node)
{
    if (const GLTFVALUE given = node["matrix"]) {
        const auto numbers = given.GetNumbers<16, double>({});
        MATRIX matrix;
        for (int i = 0; i < 16; ++i)
            matrix[i % 4][i / 4] = numbers[i];
        return matrix;
    }
    const GLTFPLACE place = GetPlace(node);
    return MakeMatrix(place.scale, place.turn, place.position);
}

} // namespace

GLTFPLACE GetPlace(const GLTFVALUE& node)
{
    GLTFPLACE place;
    if (const GLTFVALUE matrix = node["matrix"]) {
        aiMatrix4x4(GetMatrix(node)).Decompose(place.scale, place.turn, place.position);
        return place;
    }
    const auto [x, y, z] = node["translation"].GetNumbers<3>({0, 0, 0});
    const auto [i, j, k, w] = node["rotation"].GetNumbers<4>({0, 0, 0, 1});
    const auto [u, v, n] = node["scale"].GetNumbers<3>({1, 1, 1});
    return {{x, y, z}, {u, v, n}, {w, i, j, k}};
}

// None when nothing of it can be seen.
uint32_t GLTFREADER::GetMesh(const GLTFVALUE& node, uint32_t index)
{
    const uint32_t number = node["mesh"].GetIndex();
    // Only bones move a figure. But its node tells which side of the faces is outside.
    bool isMirrored = false;
    if (node["skin"])
        for (uint32_t i = uint32_t(model.nodes.size() - 1); i != MODEL_NONE;
             i = model.nodes[i].parent)
            isMirrored ^= ToColumns(model.nodes[i].matrix).Determinant() < 0;
    const bool hasOwnShape = node["weights"] || blending.contains(index) || isMirrored;
    const auto [place, isNew] = meshes.try_emplace(
        {number, node["skin"].GetIndex(), hasOwnShape ? index : MODEL_NONE}, MODEL_NONE);
    if (!isNew)
        return place->second;
    MODELMESH mesh = ReadGltfMesh(file, node, coordinates, isMirrored);
    if (mesh.name.empty())
        mesh.name = Keep("meshes[" + std::to_string(number) + "]");
    if (mesh.points.elements.empty())
        return MODEL_NONE;
    place->second = uint32_t(model.meshes.size());
    model.meshes.push_back(std::move(mesh));
    return place->second;
}

void GLTFREADER::AddNode(uint32_t index, uint32_t parent)
{
    const GLTFVALUE& from = file.At("nodes", index);
    MODELNODE& node = model.nodes.emplace_back();
    node.name = from["name"].GetText();
    if (node.name.empty())
        node.name = Keep("nodes[" + std::to_string(index) + "]");
    node.parent = parent;
    const MATRIX matrix = GetMatrix(from);
    node.matrix = ToRows(parent == MODEL_NONE ? MATRIX(FROMYUP) * matrix : matrix);
    if (from["mesh"])
        node.mesh = GetMesh(from, index);
    if (from["camera"]) {
        node.camera = uint32_t(cameras.size());
        cameras.push_back(ReadCamera(file.At("cameras", from["camera"].GetIndex())));
    }
    if (const GLTFVALUE light = from["extensions"]["KHR_lights_punctual"]["light"]) {
        node.light = uint32_t(lights.size());
        lights.push_back(ReadLight(file.At("lights", light.GetIndex())));
    }
    if (const GLTFVALUE copies = from["extensions"]["EXT_mesh_gpu_instancing"]["attributes"])
        AddCopies(copies);
}

// The mesh of the last node stands in many places below it, but not in its own.
void GLTFREADER::AddCopies(const GLTFVALUE& attributes)
{
    const auto read = [&](const char* name, size_t width) {
        const uint32_t accessor = attributes[name].GetIndex();
        return accessor == MODEL_NONE ? e3_LARGEARRAY<float>()
                                      : file.ReadAll<float>(accessor, width);
    };
    const auto positions = read("TRANSLATION", 3), turns = read("ROTATION", 4),
               scales = read("SCALE", 3);
    const size_t count = std::max({positions.size() / 3, turns.size() / 4, scales.size() / 3});
    if (!count)
        return;
    const uint32_t parent = uint32_t(model.nodes.size() - 1);
    MODELNODE copy;
    copy.name = model.nodes[parent].name;
    copy.parent = parent;
    copy.mesh = std::exchange(model.nodes[parent].mesh, MODEL_NONE);
    for (size_t i = 0; i < count; ++i) {
        GLTFPLACE place;
        if (3 * i < positions.size())
            place.position = {positions[3 * i], positions[3 * i + 1], positions[3 * i + 2]};
        if (4 * i < turns.size())
            place.turn = {turns[4 * i + 3], turns[4 * i], turns[4 * i + 1], turns[4 * i + 2]};
        if (3 * i < scales.size())
            place.scale = {scales[3 * i], scales[3 * i + 1], scales[3 * i + 2]};
        copy.matrix = ToRows(MakeMatrix(place.scale, place.turn, place.position));
        model.nodes.push_back(copy);
    }
}

void GLTFREADER::ReadNodes()
{
    blending = FindBlending(file);
    const GLTFVALUE& scene = file.At("scenes", file["scene"].GetIndex(0));
    struct STEP {
        uint32_t node, parent, level;
    };
    std::vector<STEP> steps;
    const auto addSteps = [&](const std::vector<GLTFVALUE>& nodes, uint32_t parent,
                              uint32_t level) {
        for (size_t i = nodes.size(); i > 0; --i)
            steps.push_back({nodes[i - 1].GetIndex(), parent, level});
    };
    const std::vector<GLTFVALUE> tops = scene["nodes"].GetItems();
    if (tops.size() != 1) {
        MODELNODE& top = model.nodes.emplace_back();
        top.name = "ROOT";
        top.matrix = ToRows(FROMYUP);
    }
    addSteps(tops, tops.size() == 1 ? MODEL_NONE : 0, 1);
    while (!steps.empty()) {
        const auto [index, parent, level] = steps.back();
        steps.pop_back();
        CheckLevel(level);
        const uint32_t number = uint32_t(model.nodes.size());
        AddNode(index, parent);
        // Some files have a node in several places. Clips and bones mean the first one.
        numbers[index] = std::min(numbers[index], number);
        addSteps(file.At("nodes", index)["children"].GetItems(), number, level + 1);
    }
    model.cameras = Keep(std::move(cameras));
    model.lights = Keep(std::move(lights));
    for (MODELMESH& mesh : model.meshes)
        for (MODELBONE& bone : mesh.bones) // what isn't in this scene stands still
            bone.node = numbers[bone.node] == MODEL_NONE ? 0 : numbers[bone.node];
}

bool ReadGltf(MODEL& model, std::span<const char> bytes, ModelFiles& files)
{
    auto& file = *new GLTFFILE(bytes, files); // has names and pictures
    if (file.IsVersion1())
        return false;
    for (const GLTFVALUE& extension : file["extensionsRequired"].GetItems())
        if (const std::string_view name = extension.GetText();
            name.ends_with("_compression") && name != "KHR_draco_mesh_compression" &&
            name != "EXT_meshopt_compression")
            throw std::runtime_error("it is packed by " + std::string(name));
    GLTFREADER reader(file, files, model);
    reader.ReadMaterials();
    reader.ReadNodes();
    reader.ReadClips();
    model.unit = file["asset"]["generator"].GetText() == UNITLESSGENERATOR ? 0 : 1;
    return true;
}
