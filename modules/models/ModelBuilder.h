// Makes the records of a scene that is to be written. They view the scene's own memory and this
// object's.
#pragma once

#include "Animation/E3GCSkin.h"
#include "common/FileReplacement.h"
#include "GCore.h"
#include "Model.h"

#include <list>
#include <map>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

class ModelBuilder
{
public:
    // Pictures become files beside that of the model, which wait in the list to be committed.
    // Without a list they are embedded, without a file of the model they stay out. A model that
    // doesn't move leaves as it stands now. The context may be null.
    ModelBuilder(TSCENE3D& scene, const std::wstring& file,
                 std::list<FileReplacement>* pictureFiles, bool moves, e3_CONTEXT* context);

    MODEL& GetModel() { return model; }
    bool LacksPicture() const { return lacksPicture; } // that was to be embedded

private:
    // The numbers of a node's records, each below the one before it or the same.
    struct PLACE {
        uint32_t moving; // has the keys
        uint32_t node;   // has the children
        uint32_t object; // the extra matrix is not for the children
    };

    // How the shapes of a mesh come and go in one of the clips.
    struct BLENDS {
        size_t clip;
        MODELBLENDS record;
    };

    bool AddNode(e3_NODE* node); // false: nothing below it is saved
    void AddObject(uint32_t place, e3_NODE* node);
    MODELNODE& AddChild(uint32_t parent, const MATRIX3D& matrix);
    MODELNODE& AddView(uint32_t place, const MATRIX3D& frame);
    uint32_t AddMesh(e3_NODE* node);
    void AddFaces(MODELMESH& result, TOBJ3D* mesh, float opacity);
    void AddLines(MODELMESH& result, TOBJ3D* mesh, float opacity);
    void AddPointLooks(MODELMESH& result, TOBJ3D* mesh, float opacity);
    std::vector<MODELBONE> GetBones(e3_NODE* node, e3_SKIN& skin);
    void AddShapes(MODELMESH& result, TOBJ3D* mesh);
    void AddClips();
    uint32_t GetMaterial(e3_MATERIAL* material, float opacity, bool isWhite = false);
    uint32_t GetPicture(TPicture* picture);
    std::vector<char> Encode(TPicture* picture);
    void SavePictures(const std::wstring& file, std::list<FileReplacement>* files);

    template<class Kept> const Kept& Keep(Kept&& value)
    {
        const auto place = std::make_shared<Kept>(std::forward<Kept>(value));
        kept.push_back(place);
        return *place;
    }

    TSCENE3D& scene;
    const bool embedsPictures;
    const bool moves;
    e3_CONTEXT* const context;
    bool lacksPicture = false;
    MODEL model;
    std::vector<e3_MAINRANGE*> clips; // the active one first: some formats hold only one
    std::vector<MODELCAMERA> cameras;
    std::vector<MODELLIGHT> lights;
    std::map<e3_NODE*, PLACE> nodes;
    // By the opacity of their nodes, too, since files only know that of materials.
    std::map<std::pair<e3_OBJECT*, float>, uint32_t> meshes;
    std::multimap<uint32_t, BLENDS> blends; // by mesh
    std::map<std::tuple<e3_MATERIAL*, float, bool>, uint32_t> materials;
    std::map<TPicture*, uint32_t> pictures;
    std::vector<std::shared_ptr<const void>> kept;
    const e3_PTR<e3_MEM> arena{e3_MEM::Create()}; // of the saved pictures' names
};
