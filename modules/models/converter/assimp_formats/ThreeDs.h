// Assimp places the parts of 3DS files by their animation alone, which older programs wrote in
// other terms: their models fell to pieces.
#pragma once

#include <assimp/scene.h>
#include <span>

// Parts that don't move stand where the file has their points. Of others these may be from any time
// of the clip.
void KeepPlacesOf3ds(const aiScene& scene, std::span<const char> file);
