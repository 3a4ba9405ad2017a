#include "ModelCheck.h"

#include "Graph/E3GCMaterial.h"
#include "Model.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace
{

constexpr uint32_t MOSTCORNERS = 16383, MOSTCHANNELS = 100;

bool IsBelow(std::span<const uint32_t> indices, size_t limit)
{
    uint32_t highest = 0;
    for (const uint32_t index : indices)
        highest = std::max(highest, index);
    return indices.empty() || highest < limit;
}

bool IsNoneOrBelow(uint32_t index, size_t limit) { return index == MODEL_NONE || index < limit; }

bool IsSound(const auto& channel, size_t corners)
{
    return channel.corners.size() == corners && IsBelow(channel.corners, channel.elements.size());
}

bool IsNoneOrSound(const auto& channel, size_t corners)
{
    return channel.elements.empty() || IsSound(channel, corners);
}

bool HasSizes(const MODELMESH& mesh)
{
    const size_t corners = mesh.points.corners.size();
    if (mesh.sizes.empty())
        return !corners;
    const auto [least, most] = std::ranges::minmax(mesh.sizes);
    if (least < 3 || most > MOSTCORNERS)
        return false;
    return mesh.sizes.size() == 1
               ? corners % least == 0
               : std::reduce(mesh.sizes.begin(), mesh.sizes.end(), uint64_t(0)) == corners;
}

bool IsSound(const MODELBONE& bone, size_t nodes, size_t points)
{
    return bone.node < nodes && std::ranges::all_of(bone.weights, [&](const MODELWEIGHT& weight) {
               return weight.point < points && std::isfinite(weight.weight);
           });
}

bool IsSound(const MODELBLENDS& blends, const MODEL& model)
{
    if (blends.node >= model.nodes.size() || model.nodes[blends.node].mesh == MODEL_NONE)
        return false;
    const size_t shapes = model.meshes[model.nodes[blends.node].mesh].shapes.size();
    return blends.weights.size() == blends.times.size() * shapes;
}

bool IsSound(const MODELMESH& mesh, size_t materials, size_t nodes)
{
    const size_t corners = mesh.points.corners.size(), lines = mesh.lines.size() / 2;
    const auto fits = [&](std::span<const uint32_t> values, size_t count) {
        return (values.size() == count || values.size() == 1 || !count) &&
               IsBelow(values, materials);
    };
    const size_t faces = mesh.sizes.size() == 1 ? corners / mesh.sizes[0] : mesh.sizes.size();
    return HasSizes(mesh) && faces <= INT32_MAX && mesh.points.elements.size() <= INT32_MAX &&
           IsSound(mesh.points, corners) && fits(mesh.materials, faces) &&
           (mesh.smoothings.size() <= 1 || mesh.smoothings.size() == faces) &&
           IsNoneOrSound(mesh.normals, corners) && IsNoneOrSound(mesh.colors, corners) &&
           mesh.textures.size() <= MOSTCHANNELS &&
           std::ranges::all_of(mesh.textures,
                               [&](const auto& each) { return IsNoneOrSound(each, corners); }) &&
           mesh.lines.size() % 2 == 0 && IsBelow(mesh.lines, mesh.points.elements.size()) &&
           fits(mesh.lineMaterials, lines) &&
           (mesh.lineColors.empty() || mesh.lineColors.size() == lines) &&
           std::ranges::all_of(mesh.shapes,
                               [&](const MODELSHAPE& shape) {
                                   return shape.points.size() == mesh.points.elements.size();
                               }) &&
           std::ranges::all_of(mesh.bones, [&](const MODELBONE& bone) {
               return IsSound(bone, nodes, mesh.points.elements.size());
           });
}

} // namespace

bool IsSound(const MODEL& model)
{
    const auto hasMaps = [&](const MODELMATERIAL& material) {
        return std::ranges::all_of(material.maps, [&](const MODELMAP& map) {
            return map.map >= 0 && map.map < MAP_COUNT && map.picture < model.pictures.size();
        });
    };
    for (uint32_t i = 0; i < model.nodes.size(); ++i) {
        const MODELNODE& node = model.nodes[i];
        if (!(i ? node.parent < i : node.parent == MODEL_NONE) ||
            !IsNoneOrBelow(node.mesh, model.meshes.size()) ||
            !IsNoneOrBelow(node.camera, model.cameras.size()) ||
            !IsNoneOrBelow(node.light, model.lights.size()))
            return false;
    }
    for (const MODELCLIP& clip : model.clips)
        if (!std::ranges::all_of(
                clip.tracks,
                [&](const MODELTRACKS& tracks) { return tracks.node < model.nodes.size(); }) ||
            !std::ranges::all_of(clip.blends,
                                 [&](const MODELBLENDS& blends) { return IsSound(blends, model); }))
            return false;
    return !model.nodes.empty() && std::ranges::all_of(model.materials, hasMaps) &&
           std::ranges::all_of(model.meshes, [&](const MODELMESH& mesh) {
               return IsSound(mesh, model.materials.size(), model.nodes.size());
           });
}
