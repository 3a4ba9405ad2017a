// The meshes of most formats have one vertex for all that a corner of a face has, and one material.
#pragma once

#include "Model.h"

#include <array>
#include <span>
#include <vector>

constexpr size_t MOSTTEXTURES = 3;

// What a corner has, by its place in the channels of the mesh.
enum : int { CORNER_POINT, CORNER_NORMAL, CORNER_COLOR, CORNER_TEXTURE };
using CORNER = std::array<uint32_t, CORNER_TEXTURE + MOSTTEXTURES>;

struct PART {
    uint32_t material = 0;
    uint32_t size = 3;            // of its faces; 2 for lines, 1 for points
    std::vector<CORNER> vertices; // all different
    std::vector<uint32_t> indices;
    std::span<const MODELCOLOR> colors; // to which the vertices refer; may be empty

    bool IsSurface() const { return size == 3; }
};

// The mesh has triangles and lines, or points alone.
std::vector<PART> SplitMesh(const MODELMESH& mesh);

// Of the part's vertices. Many programs ignore how a map moves, turns and scales its picture, so
// the points of the first channel, which the maps use, do it.
std::vector<POINT2D> GetTexturePoints(const MODEL& model, const MODELMESH& mesh, const PART& part,
                                      size_t channel);

inline size_t CountTextures(const MODELMESH& mesh)
{
    return mesh.textures.size() < MOSTTEXTURES ? mesh.textures.size() : MOSTTEXTURES;
}
