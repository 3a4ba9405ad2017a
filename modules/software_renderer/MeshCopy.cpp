#include "MeshCopy.h"

#include "Graph/E3GCPalette.h"

#include <algorithm>
#include <unordered_map>

namespace
{

struct KEPT {
    std::shared_ptr<const MESHCOPY> copy;
    uint64_t revision = 0;
    bool hasMaterials = false; // of the faces: they are hidden while a mesh is drawn as a mask
    uint32_t frame = 0;        // that used it last
};

// The smooth and the flat copy of each mesh. Only the host's thread draws.
std::unordered_map<const TOBJ3D*, KEPT> copies[2];
uint32_t frame = 0;

// Joins equal corners. Those of one render vertex are linked; few differ in texture or material.
class COPIER
{
public:
    COPIER(const TOBJ3D& mesh, MESHCOPY& out, bool smooth)
        : mesh(mesh), out(out), smooth(smooth && mesh.rverts)
    {
    }

    void Run()
    {
        out.hasTexture = mesh.texpoints && mesh.texfaces;
        out.triangles.resize(3 * size_t(mesh.tricount));
        out.corners.reserve(smooth ? mesh.rvcount : 3 * size_t(mesh.tricount));
        if (smooth)
            latest.assign(mesh.rvcount, NONE);
        if (mesh.facematerials)
            out.triangleMaterials.resize(mesh.tricount);
        else
            out.materialFaces.push_back(0);
        for (uint32_t triangle = 0; triangle < mesh.tricount; ++triangle)
            Add(triangle);
        for (const MESHCOPY::CORNER& corner : out.corners)
            out.bounds.Add(corner.point);
    }

private:
    static constexpr uint32_t NONE = 0xFFFFFFFF;

    void Add(uint32_t triangle)
    {
        const uint32_t face = mesh.tris[triangle].face;
        const uint32_t material = mesh.facematerials ? FindMaterial(face) : 0;
        if (mesh.facematerials)
            out.triangleMaterials[triangle] = material;
        const e3_FACE texture = out.hasTexture ? mesh.texfaces[face] : nullptr;
        const e3_FACE color = mesh.colorpoints && mesh.colorfaces ? mesh.colorfaces[face] : nullptr;
        POINT3D flat;
        if (!smooth)
            flat = FlatNormal(triangle);
        for (int k = 0; k < 3; ++k) {
            MESHCOPY::CORNER corner;
            corner.material = material;
            if (texture)
                if (const uint32_t point = texture[mesh.GetTriCorner(triangle, k)];
                    point < mesh.texcount)
                    corner.texture = mesh.texpoints[point];
            if (color)
                if (const uint32_t point = color[mesh.GetTriCorner(triangle, k)];
                    point < mesh.colorcount)
                    corner.color = PackColor(mesh.colorpoints[point]);
            uint32_t& place = out.triangles[3 * size_t(triangle) + k];
            if (smooth) {
                const uint32_t vertex = mesh.tris[triangle].rv[k];
                corner.point = mesh.points[mesh.rverts[vertex].point];
                corner.normal = *mesh.rverts[vertex].normal;
                place = Join(vertex, corner);
            } else {
                corner.point = mesh.points[mesh.GetTriPoint(triangle, k)];
                corner.normal = flat;
                place = uint32_t(out.corners.size());
                out.corners.push_back(corner);
            }
        }
    }

    uint32_t Join(uint32_t vertex, const MESHCOPY::CORNER& corner)
    {
        for (uint32_t i = latest[vertex]; i != NONE; i = next[i])
            if (out.corners[i].texture == corner.texture &&
                out.corners[i].material == corner.material && out.corners[i].color == corner.color)
                return i;
        next.push_back(latest[vertex]);
        latest[vertex] = uint32_t(out.corners.size());
        out.corners.push_back(corner);
        return latest[vertex];
    }

    // Neighbours mostly share their material.
    uint32_t FindMaterial(uint32_t face)
    {
        const e3_MATERIAL* const material = mesh.GetFaceMaterial(face);
        if (material == lastMaterial && !out.materialFaces.empty())
            return lastNumber;
        const auto [known, isNew] =
            numbers.try_emplace(material, uint32_t(out.materialFaces.size()));
        if (isNew)
            out.materialFaces.push_back(face);
        lastMaterial = material;
        return lastNumber = known->second;
    }

    POINT3D FlatNormal(uint32_t triangle) const
    {
        if (mesh.trinormals)
            return mesh.trinormals[triangle];
        POINT3D normal;
        CalcFaceNormal(&mesh.points[mesh.GetTriPoint(triangle, 0)],
                       &mesh.points[mesh.GetTriPoint(triangle, 1)],
                       &mesh.points[mesh.GetTriPoint(triangle, 2)], &normal);
        return normal;
    }

    const TOBJ3D& mesh;
    MESHCOPY& out;
    const bool smooth;
    std::vector<uint32_t> latest, next; // of each render vertex, and of each corner
    std::unordered_map<const e3_MATERIAL*, uint32_t> numbers;
    const e3_MATERIAL* lastMaterial = nullptr;
    uint32_t lastNumber = 0;
};

} // namespace

std::shared_ptr<const MESHCOPY> GetMeshCopy(TOBJ3D& mesh, bool smooth)
{
    KEPT& kept = copies[smooth][&mesh];
    kept.frame = frame;
    if (!kept.copy || kept.revision != mesh.revision ||
        (mesh.facematerials && !kept.hasMaterials)) {
        const auto copy = std::make_shared<MESHCOPY>();
        COPIER(mesh, *copy, smooth).Run();
        kept = {copy, mesh.revision, mesh.facematerials != nullptr, frame};
    }
    return kept.copy;
}

void AgeMeshCopies()
{
    constexpr uint32_t UNUSEDFRAMES = 64;
    if (++frame % UNUSEDFRAMES)
        return;
    for (auto& kind : copies)
        std::erase_if(kind,
                      [](const auto& kept) { return frame - kept.second.frame > UNUSEDFRAMES; });
}
