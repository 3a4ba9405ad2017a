// Puts a model that came from the program into a scene.
#pragma once

#include "GCore.h"
#include "Model.h"

#include <set>
#include <string>
#include <string_view>
#include <vector>

class SceneBuilder
{
public:
    // The context may be null.
    SceneBuilder(const MODEL& model, TSCENE3D& scene, e3_CONTEXT* context);

    // False, and the scene is as it was, when the model contradicts itself.
    bool Build();

    // Files and pictures that the model names and that nobody could read, for people.
    std::string GetMissing() const;

private:
    bool NeedsTop() const;
    void SetUnit(e3_NODE* top);
    void AddClips(const std::vector<e3_NODE*>& nodes, float topScale);
    e3_NODE* GetBone(e3_NODE* node, const MATRIX3D& rest);
    void AddSkins(const std::vector<e3_NODE*>& nodes);
    void AddObjects(e3_NODE* node, const MODELNODE& from);
    e3_PTR<TOBJ3D> MakeMesh(const MODELMESH& from);
    void AddPointLooks(TOBJ3D* mesh, const MODELMESH& from);
    void AddFaces(TOBJ3D* mesh, const MODELMESH& from);
    void AddLines(TOBJ3D* mesh, const MODELMESH& from);
    MATERIAL3D* GetMaterial(uint32_t number);
    MATERIAL3D* MakeMaterial(const MODELMATERIAL& from);
    void SetMap(MATERIAL3D* material, const MODELMAP& from);
    TPicture* GetEmbedded(uint32_t number, MATERIAL3D* material);
    TPicture* GetPacked(uint32_t number);

    const MODEL& model;
    TSCENE3D& scene;
    e3_CONTEXT* const context;
    const double unitScale; // of the top node

    // Made with their first use.
    std::vector<e3_PTR<TOBJ3D>> meshes;
    std::vector<MATERIAL3D*> materials; // the scene's
    std::vector<e3_PTR<TPicture>> pictures;

    std::set<std::string_view> missing;
};
