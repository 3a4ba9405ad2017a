// From Assimp's scene to the records of Model.h.
#pragma once

#include "Keep.h"
#include "Model.h"

#include <assimp/scene.h>
#include <span>

class ModelFiles;

struct IMPORTER {
    const aiScene& scene;
    const ModelFiles& files;
    std::string_view type; // the ending of the model's name

    bool IsYUp() const;
    bool ImportNodes(MODEL& model) const; // with meshes, cameras and lights; false: nested too deep
    void ImportClips(MODEL& model) const; // after the nodes
    void ImportMaterials(MODEL& model) const;
    MODELMESH ImportMesh(std::span<const unsigned> parts) const; // several become one
};
