// Faces with more corners than the engine takes.
#include "Import.h"
#include "modules/polygon_tesselator/GluPolygon.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

namespace
{

constexpr unsigned MOSTCORNERS = 16383;

bool IsLarge(const aiFace& face) { return face.mNumIndices > MOSTCORNERS; }

std::vector<aiFace> Cut(const aiMesh& mesh, const aiFace& face)
{
    std::vector<GluPolygon::CORNER> corners;
    for (const unsigned vertex : std::span(face.mIndices, face.mNumIndices)) {
        const aiVector3D& place = mesh.mVertices[vertex];
        if (!std::isfinite(place.x + place.y + place.z))
            return {};
        corners.push_back({place.x, place.y, place.z});
    }
    GluPolygon polygon;
    const std::span<const uint32_t> cut = polygon.Cut(corners, {{face.mNumIndices}}, {});
    std::vector<aiFace> triangles(cut.size() / 3);
    for (size_t i = 0; i < triangles.size(); ++i) {
        triangles[i].mNumIndices = 3;
        triangles[i].mIndices = new unsigned[3];
        for (int k = 0; k < 3; ++k)
            triangles[i].mIndices[k] = face.mIndices[cut[3 * i + k]];
    }
    return triangles;
}

} // namespace

void CutLargeFaces(const aiScene& scene)
{
    for (aiMesh* const mesh : std::span(scene.mMeshes, scene.mNumMeshes)) {
        const std::span faces(mesh->mFaces, mesh->mNumFaces);
        if (std::ranges::none_of(faces, IsLarge))
            continue;
        std::vector<aiFace> all;
        for (const aiFace& face : faces)
            if (!IsLarge(face))
                all.push_back(face);
            else
                std::ranges::copy(Cut(*mesh, face), std::back_inserter(all));
        delete[] mesh->mFaces;
        mesh->mNumFaces = unsigned(all.size());
        mesh->mFaces = new aiFace[all.size()];
        std::ranges::copy(all, mesh->mFaces);
    }
}
