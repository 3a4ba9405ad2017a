// The skin: a mesh that bones deform. Each vertex follows its bones by weights. The class name is
// "e3_skin".
//
// Weights are first collected, then Fix makes the table that the deformation uses; what comes later
// replaces it with the next Fix.
#pragma once

#include "Animation/E3GCModifier.h"
#include "Math/E3GCMatrix3d.h"

#include <optional>
#include <vector>

enum SKINWEIGHTFLAG : uint32_t {
    SKINWEIGHT_SCALABLE = 0x1,    // later weights of the same bone scale this one
    SKINWEIGHT_ANYVERTEX = 0x100, // also where the bone lists its vertices itself
};

struct SKINWEIGHT {
    e3_NODE* bone;
    float weight;
    uint8_t flags; // the low byte of SKINWEIGHTFLAG
};

struct SKININFLUENCE {
    e3_NODE* bone;
    float weight;
};

class e3_SKIN : public e3_MODIFIER
{
public:
    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    using e3_MODIFIER::IsTypeOf;
    E3RESULT QueryInfo(e3_XMLNODE* node, uint32_t flags) override;
    int OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD parameter) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    bool FlushGeometryCache(uint32_t flags) override;
    bool DestroyGeometryCache(uint32_t flags) override;
    E3RESULT Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix, RENDER_SPEC& spec,
                    e3_CONTEXT* context) override;
    bool Convert(e3_CONVERT* record, e3_CONTEXT* context) override;
    bool PostConvert(e3_CONVERT* record) override;
    const char* GetNamePrefix() override;
    bool Flip(uint32_t flags) override;
    POINT3D GetPoint(uint32_t index) override;
    bool SetPoint(uint32_t index, const POINT3D& point) override;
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
    virtual void GetBoneAndWeight(uint32_t vertex, int index, e3_NODE** bone, float* weight);
    virtual float GetBoneWeight(uint32_t vertex, e3_NODE* bone);
    virtual uint32_t GetRestPointsCount();
    virtual bool SetRestPoints(const POINT3D* points);
    virtual bool SetRestPoint(uint32_t index, const POINT3D* point);
    virtual bool AddVertexWeight(uint32_t vertex, e3_NODE* bone, float weight);
    virtual bool Fix();
    virtual e3_COLLECTION* GetBonesList(); // with a reference for the caller, or null
    virtual bool SetSkinnedObjectRestMatrix(const MATRIX3D& matrix);
    virtual bool GetSkinnedObjectRestMatrix(MATRIX3D* out);
    virtual void NormalizeWeights(); // to a sum of 1 for each vertex
    virtual bool IsInfluencing(e3_NODE* bone);
    virtual bool AddVertexWeightEx(uint32_t vertex, e3_NODE* bone, float weight, uint32_t flags);
    virtual void UpdateWeightColors(e3_NODE* bone);
    virtual const uint32_t* GetWeightColors(e3_NODE* bone); // null: of all bones; 0xAABBGGRR

private:
    e3_OBJECT* source = nullptr; // one reference
    uint32_t vertexCount = 0;
    std::vector<POINT3D> restPoints; // none: the source's own points
    std::vector<std::vector<SKINWEIGHT>> pendingWeights;
    std::vector<SKININFLUENCE> influences; // vertex after vertex
    std::vector<uint32_t> rowEnds;         // of each vertex in influences
    std::optional<MATRIX3D> restMatrix;
    e3_COLLECTION* bones = nullptr; // e3_NODE*, not counted
    bool hasWeights = true;         // false after a Fix that found none
    std::vector<uint32_t> weightColors;
    e3_NODE* weightColorsBone = nullptr;

protected:
    ~e3_SKIN() override;
};

// A skin of the same weights over a mesh that was made from the skin's source; takes over the mesh.
e3_OBJECT* GenSkin(e3_SKIN* skin, e3_MESH* mesh);
