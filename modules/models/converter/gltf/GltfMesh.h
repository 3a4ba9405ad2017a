// The mesh of a glTF node.
#pragma once

#include "GltfFile.h"
#include "Model.h"

// For each material there are the texture coordinates that its pictures lie by; the last one is for
// parts without a material. Bones have the file's numbers of nodes.
MODELMESH ReadGltfMesh(GLTFFILE& file, const GLTFVALUE& node, std::span<const uint32_t> coordinates,
                       bool isInsideOut);

// How much of each shape the node's mesh has while nothing moves.
std::vector<float> GetShapeWeights(const GLTFFILE& file, const GLTFVALUE& node);
