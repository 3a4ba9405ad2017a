// The subdivision surface: a smooth mesh made from a coarse one by a number of Catmull-Clark
// passes. The class name is "e3_subd".
#pragma once

#include "Animation/E3GCModifier.h"
#include "Math/E3GCPoint.h"

#include <vector>

constexpr int e3_PARAM_SUBDLEVEL = 304; // passes, 1 to 16

class e3_SUBD : public e3_MODIFIER
{
public:
    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    using e3_MODIFIER::IsTypeOf;
    e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    e3_WORD GetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    E3RESULT QueryInfo(e3_XMLNODE* node, uint32_t flags) override;
    int OnNotify(e3_REFSOURCE* notifier, uint32_t message, e3_WORD parameter) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    bool FlushGeometryCache(uint32_t flags) override;
    bool DestroyGeometryCache(uint32_t flags) override;
    E3RESULT Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix, RENDER_SPEC& spec,
                    e3_CONTEXT* context) override;
    bool Convert(e3_CONVERT* record, e3_CONTEXT* context) override;
    bool PostConvert(e3_CONVERT* record) override;
    const char* GetNamePrefix() override;
    bool GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT* context) override;
    bool Flip(uint32_t flags) override;
    POINT3D GetPoint(uint32_t index) override;
    bool SetPoint(uint32_t index, const POINT3D& point) override;
    e3_COLLECTION* Separate(uint32_t flags) override;
    E3RESULT UpdateMesh(e3_CONTEXT* context) override;
    int GetNumberOfSources() override;
    e3_OBJECT* GetSource(int index) override;
    bool SetSource(int index, e3_OBJECT* object) override;

private:
    e3_OBJECT* source = nullptr; // one reference: the control cage
    uint32_t level = 2;

protected:
    ~e3_SUBD() override;
};

// One pass over a mesh of triangles and quadrilaterals. The result has only quadrilaterals: one for
// each corner of each face.
class sdDOBJ
{
public:
    explicit sdDOBJ(TOBJ3D* mesh);

    bool PrepareData();
    bool MakeMesh(TOBJ3D* target);

private:
    struct sdEDGE {
        uint32_t low, high;      // its vertices
        int faces[2] = {-1, -1}; // the second is -1 at a border
        POINT3D middle;
        POINT3D point; // where the edge's new point goes
    };

    struct sdVERTEX {
        POINT3D position;
        std::vector<uint32_t> edges;
        std::vector<uint32_t> faces;
    };

    struct sdFACE {
        std::vector<uint32_t> corners; // none for a face of another size
        std::vector<uint32_t> edges;   // from each corner to the next
        POINT3D center;
    };

    void CalcEdgePoints();
    void CalcVertexPoints();

    TOBJ3D* mesh;
    std::vector<sdVERTEX> vertices;
    std::vector<sdFACE> faces;
    std::vector<sdEDGE> edges;
    uint32_t quadCount = 0;
};
