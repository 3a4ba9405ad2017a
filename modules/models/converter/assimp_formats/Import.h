// From Assimp's scene to the records of Model.h.
#pragma once

#include "Keep.h"
#include "Model.h"

#include <assimp/scene.h>
#include <span>
#include <string_view>

class ModelFiles;

inline std::string_view Text(const aiString& text) { return {text.data, text.length}; }
inline POINT3D Point(const aiVector3D& v) { return {v.x, v.y, v.z}; }

struct IMPORTER {
    const aiScene& scene;
    const ModelFiles& files;
    std::string_view type; // the ending of the model's name

    bool IsYUp() const;
    void ImportNodes(MODEL& model) const; // with meshes, cameras and lights
    void ImportClips(MODEL& model) const; // after the nodes
    void ImportMaterials(MODEL& model) const;
    MODELMESH ImportMesh(std::span<const unsigned> parts) const; // several become one
};
