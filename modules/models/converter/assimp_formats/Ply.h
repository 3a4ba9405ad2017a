// PLY files are mended before Assimp reads them, where it fails at what they say.
#pragma once

#include <assimp/scene.h>
#include <span>

// The fault tells whether a part of the file is missing.
std::span<const char> MendPly(std::span<const char> ply, std::string_view& fault);

// Strips of triangles, which scanners write, come as one face each.
void CutStrips(const aiScene& scene, std::span<const char> mended);
