// From glTF 2, as text or binary, to the records of Model.h.
#pragma once

#include "GltfFile.h"
#include "Model.h"

#include <array>
#include <assimp/types.h>
#include <map>
#include <set>

// False for version 1, which only Assimp reads. Throws what is wrong with the file.
bool ReadGltf(MODEL& model, std::span<const char> bytes, ModelFiles& files);

struct GLTFPLACE {
    aiVector3D position, scale = aiVector3D(1);
    aiQuaternion turn;
};
GLTFPLACE GetPlace(const GLTFVALUE& node);

class GLTFREADER
{
public:
    GLTFREADER(GLTFFILE& file, const ModelFiles& files, MODEL& model)
        : file(file), files(files), model(model), numbers(file.GetList("nodes").size(), MODEL_NONE)
    {
    }

    // In this order.
    void ReadMaterials(); // GltfMaterials.cpp
    void ReadNodes();     // with meshes, cameras and lights
    void ReadClips();     // GltfClips.cpp

private:
    void ReadMaterial(const GLTFVALUE& from);
    void AddMap(std::vector<MODELMAP>& maps, int kind, const GLTFVALUE& from);
    uint32_t GetPicture(uint32_t image);

    void AddNode(uint32_t index, uint32_t parent);
    void AddCopies(const GLTFVALUE& attributes);
    uint32_t GetMesh(const GLTFVALUE& node, uint32_t index);

    void ReadClip(const GLTFVALUE& from);

    GLTFFILE& file;
    const ModelFiles& files;
    MODEL& model;
    std::vector<uint32_t> numbers;                      // of the file's nodes in the model
    std::vector<uint32_t> coordinates;                  // that the pictures of each material lie by
    std::map<uint32_t, uint32_t> pictures;              // by image
    std::set<uint32_t> blending;                        // nodes whose shape changes in clips
    std::map<std::array<uint32_t, 3>, uint32_t> meshes; // by mesh, skin and node with its own shape
    std::vector<MODELCAMERA> cameras;
    std::vector<MODELLIGHT> lights;
};
