// The skin: a mesh that bones deform. Each vertex follows its bones by weights. The class name is
// "e3_skin".
//
// Weights are first collected, then Fix makes the table that the deformation uses; what comes later
// replaces it with the next Fix.
//
// A vertex p goes to p + the sum of weight x (p x M - p), where M leads from the skinned object's
// rest pose into the bone's, out through the bone as it stands now, and back into the object's
// space.
#pragma once

#include "Animation/E3GCModifier.h"
#include "Math/E3GCMatrix3d.h"

#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

enum SKINWEIGHTFLAG : uint32_t {
    SKINWEIGHT_SCALABLE = 0x1,    // later weights of the same bone scale this one
    SKINWEIGHT_ANYVERTEX = 0x100, // also where the bone lists its vertices itself
};

class e3_SKIN : public e3_MODIFIER
{
public:
    e3_SKIN() = default;

    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    using e3_MODIFIER::IsTypeOf;
    E3RESULT QueryInfo(e3_XMLNODE* node, uint32_t flags) override;
    int OnNotify(e3_REFSOURCE* notifier, uint32_t message, e3_WORD parameter) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    bool DestroyGeometryCache(uint32_t parts) override; // e3_CACHE_EVALUATEDMESH drops the mesh
    E3RESULT Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix, RENDER_SPEC& spec,
                    e3_CONTEXT* context) override;
    bool Convert(e3_CONVERT* record, e3_CONTEXT* context) override;
    bool PostConvert(e3_CONVERT* record) override;
    const char* GetNamePrefix() override;
    bool Flip(uint32_t flags) override;
    E3RESULT UpdateMesh(e3_CONTEXT* context) override;
    int GetNumberOfSources() override;
    e3_OBJECT* GetSource(int index) override;
    bool SetSource(int index, e3_OBJECT* object) override;
    int GetNumberOfWidgets() override; // the bones
    e3_NODE* GetWidget(int index) override;
    bool SetWidget(int index, e3_NODE* node) override;

    virtual void Recreate();                        // does nothing
    virtual int GetBonesInSkinIndex(e3_NODE* bone); // -1: it isn't one
    virtual uint32_t GetMaxInfluencesPerVertex();
    virtual int GetBoneInfluencesCount(uint32_t vertex);

    // A bone that has ended is null. Beyond the vertex's influences nothing is written.
    virtual void GetBoneAndWeight(uint32_t vertex, int index, e3_NODE** bone, float* weight);
    virtual float GetBoneWeight(uint32_t vertex, e3_NODE* bone);
    virtual uint32_t GetRestPointsCount();
    virtual bool SetRestPoints(const POINT3D* points);
    virtual bool SetRestPoint(uint32_t index, const POINT3D* point);
    virtual bool AddVertexWeight(uint32_t vertex, e3_NODE* bone, float weight);
    virtual bool Fix(); // without new weights the table is out of use until there are some
    virtual e3_COLLECTION* GetBonesList(); // with a reference for the caller, or null
    virtual bool SetSkinnedObjectRestMatrix(const MATRIX3D& matrix);
    virtual bool GetSkinnedObjectRestMatrix(MATRIX3D* out);
    virtual void NormalizeWeights(); // to a sum of 1 for each vertex
    virtual bool IsInfluencing(e3_NODE* bone);
    virtual bool AddVertexWeightEx(uint32_t vertex, e3_NODE* bone, float weight, uint32_t flags);
    virtual void UpdateWeightColors(e3_NODE* bone);
    virtual const uint32_t* GetWeightColors(e3_NODE* bone); // null: of all bones; 0xAABBGGRR

    std::span<const POINT3D> GetRestPoints() const { return restPoints; } // none: the source's

protected:
    ~e3_SKIN() override;

private:
    static constexpr uint32_t NONE = 0xFFFFFFFF;

    // A node that weights name, by its place in named. It may have left the list of bones; then the
    // weights count again when it comes back.
    struct NAMED {
        e3_NODE* node;              // null once it has ended
        uint32_t lastVertex = NONE; // the highest with a new weight of this node,
        uint32_t lastWeight = NONE; // and that weight
    };

    struct NEWWEIGHT {
        uint32_t bone; // in named
        float weight;
        bool isScalable;
        uint32_t next; // of the same vertex; the newest comes first
    };

    struct INFLUENCE {
        uint32_t bone; // in named
        float weight;
    };

    // A source that converts itself with the rest points in place of its own, which wait here.
    struct CONVERSION {
        e3_CONVERT* record;
        e3_PTR<e3_OBJECT> source;
        std::vector<POINT3D> points; // none: nothing was replaced

        void GiveBack() const;
    };

    // A stored normal of the source at one of its points.
    struct NORMAL {
        uint32_t vertex;
        POINT3D atRest;
    };

    struct MOVE; // the matrix M of a bone

    void Resize(uint32_t count); // empties all that has an element for each vertex
    void Spoil();                // the weights or the rest pose have changed
    std::span<INFLUENCE> Row(uint32_t vertex);
    bool MakeBones(); // the list, unless there is one
    uint32_t NumberOf(e3_NODE* bone);
    uint32_t FindNewWeight(uint32_t vertex, uint32_t bone) const;
    void DropNewWeights();
    void ListBones();
    std::vector<int> FindPlaces(); // of the named nodes in the list of bones, or -1

    bool MakeMesh(e3_MESH& shape);
    bool SplitNormals(TOBJ3D& mesh);
    bool FindMoves(std::vector<MOVE>& moves); // of the named nodes
    void Deform(const POINT3D* rest, const std::vector<MOVE>& moves);
    void TurnNormals(const std::vector<MOVE>& moves);
    void DrawWeights(e3_VIEWPORT* viewport, const MATRIX3D* matrix, e3_NODE* bone);

    void SaveWeights(e3_STREAM* stream);
    void LoadWeights(e3_STREAM* stream);
    void PackBones();

    e3_PTR<e3_OBJECT> source;
    uint32_t vertexCount = 0;
    std::vector<POINT3D> restPoints; // none: the source's own points
    std::optional<MATRIX3D> restMatrix;
    e3_PTR<e3_COLLECTION> bones; // e3_NODE*, not counted, each once; null until the first one

    std::vector<NAMED> named;                    // the skin listens to these, too
    std::unordered_map<void*, uint32_t> numbers; // their places
    std::vector<uint32_t> newestWeights; // of each vertex in newWeights, or NONE; empty: none came
    std::vector<NEWWEIGHT> newWeights;
    std::vector<INFLUENCE> influences; // vertex after vertex
    std::vector<uint32_t> rowEnds;     // of each vertex in influences
    std::vector<NORMAL> normals;       // of the evaluated mesh
    bool isUsable = true;              // false after a Fix that found no new weights

    std::vector<uint32_t> weightColors; // empty: to be computed
    e3_NODE* weightColorsBone = nullptr;

    std::vector<CONVERSION> conversions;
    bool isLoading = false; // bones keep the places that weights name
};

// A skin of the same weights over a mesh that was made from the skin's source; takes over the mesh.
e3_OBJECT* GenSkin(e3_SKIN* skin, e3_MESH* mesh);
