#include "Vertices.h"

#include "Mesh/E3GCNumbering.h"

#include <map>
#include <span>

namespace
{

using CORNERS = std::map<uint32_t, std::vector<CORNER>>; // by material

uint32_t MaterialOf(std::span<const uint32_t> materials, size_t element)
{
    return materials[materials.size() == 1 ? 0 : element];
}

CORNER GetCorner(const MODELMESH& mesh, size_t i)
{
    const auto get = [i](const auto& channel) {
        return channel.corners.empty() ? 0 : channel.corners[i];
    };
    CORNER corner = {get(mesh.points), get(mesh.normals), get(mesh.colors)};
    for (size_t n = 0; n < CountTextures(mesh); ++n)
        corner[CORNER_TEXTURE + n] = get(mesh.textures[n]);
    return corner;
}

void AddParts(std::vector<PART>& parts, const CORNERS& corners, uint32_t size)
{
    for (const auto& [material, list] : corners) {
        const e3_NUMBERING numbering = e3Number(list.data(), uint32_t(list.size()));
        PART& part = parts.emplace_back();
        part.material = material;
        part.size = size;
        for (const uint32_t first : numbering.firsts)
            part.vertices.push_back(list[first]);
        part.indices.assign(numbering.numbers.begin(), numbering.numbers.end());
    }
}

} // namespace

std::vector<PART> SplitMesh(const MODELMESH& mesh)
{
    CORNERS faces, lines;
    const e3_NUMBERING colors = e3Number(mesh.lineColors.data(), uint32_t(mesh.lineColors.size()));
    for (size_t i = 0; i < mesh.points.corners.size(); ++i)
        faces[MaterialOf(mesh.materials, i / 3)].push_back(GetCorner(mesh, i));
    for (size_t i = 0; i < mesh.lines.size(); ++i)
        lines[MaterialOf(mesh.lineMaterials, i / 2)].push_back(
            {mesh.lines[i], 0, mesh.lineColors.empty() ? 0 : colors.firsts[colors.numbers[i / 2]]});
    std::vector<PART> parts;
    AddParts(parts, faces, 3);
    AddParts(parts, lines, 2);
    if (parts.empty() && !mesh.points.elements.empty()) {
        PART& part = parts.emplace_back();
        part.material = mesh.materials[0];
        part.size = 1;
        for (uint32_t i = 0; i < mesh.points.elements.size(); ++i) {
            part.vertices.push_back({i, i, i});
            part.indices.push_back(i);
        }
    }
    for (PART& part : parts)
        part.colors = part.size == 2 ? mesh.lineColors : mesh.colors.elements;
    return parts;
}

std::vector<POINT2D> GetTexturePoints(const MODEL& model, const MODELMESH& mesh, const PART& part,
                                      size_t channel)
{
    const auto& maps = model.materials[part.material].maps;
    const MODELMAP map = channel || maps.empty() ? MODELMAP() : maps[0];
    const auto& matrix = map.matrix;
    std::vector<POINT2D> points;
    for (const CORNER& vertex : part.vertices) {
        const auto& [u, v] = mesh.textures[channel].elements[vertex[CORNER_TEXTURE + channel]];
        points.emplace_back(u * matrix[0][0] + v * matrix[1][0] + matrix[2][0],
                            u * matrix[0][1] + v * matrix[1][1] + matrix[2][1]);
    }
    return points;
}
