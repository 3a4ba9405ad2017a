#pragma once

struct aiScene;

// Assimp has nodes of its own for the pivots of FBX files, with keys of their own. They go into the
// nodes below them.
void MergePivots(const aiScene& scene);
