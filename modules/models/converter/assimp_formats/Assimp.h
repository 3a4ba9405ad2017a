// What Assimp reads, with mends where it fails at a format or misleads.
#pragma once

#include "Model.h"

#include <assimp/Importer.hpp>
#include <assimp/scene.h>
#include <span>
#include <string>

class ModelFiles;

// The folder has the files that the model names.
MODEL ReadWithAssimp(std::span<const char> file, const std::string& name,
                     const std::string& folder);

// Null for a file without a model.
aiScene* LoadScene(Assimp::Importer& importer, const ModelFiles& files, const std::string& name);
