// PLY files are mended before Assimp reads them, where it fails at what they say.
#pragma once

#include <assimp/scene.h>
#include <span>

std::span<const char> MendPly(std::span<const char> ply);

// Strips of triangles, which scanners write, come as one face each.
void CutStrips(const aiScene& scene, std::span<const char> mended);
