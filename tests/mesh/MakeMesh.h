// Small meshes for the tests of what a mesh makes from its items.
#pragma once

#include <initializer_list>
#include <vector>

#include "GCore.h"

using FACES = std::vector<std::vector<uint32_t>>;

// The faces may have different sizes.
inline e3_PTR<TOBJ3D> MakeMesh(TSCENE3D* scene, const std::vector<POINT3D>& points,
                               const FACES& faces)
{
    e3_PTR<TOBJ3D> mesh(new TOBJ3D(scene));
    bool isEqual = true;
    for (const auto& face : faces)
        isEqual = isEqual && face.size() == faces[0].size();
    mesh->CreatePoints(uint32_t(points.size()), false);
    std::copy(points.begin(), points.end(), mesh->points);
    mesh->CreateFaces(uint32_t(faces.size()), isEqual ? int(faces[0].size()) : -1, false);
    for (uint32_t face = 0; face < faces.size(); ++face) {
        if (!isEqual)
            mesh->SetFaceSize(face, uint16_t(faces[face].size()));
        std::copy(faces[face].begin(), faces[face].end(), mesh->faces[face]);
    }
    return mesh;
}

// Six quads between (0, 0, 0) and (1, 1, 1), turned outwards.
inline e3_PTR<TOBJ3D> MakeCube(TSCENE3D* scene)
{
    std::vector<POINT3D> points;
    for (int i = 0; i < 8; ++i)
        points.emplace_back(i & 1, i >> 1 & 1, i >> 2);
    return MakeMesh(
        scene, points,
        {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}});
}
