// The subdivision surface: a smooth mesh made from a coarse one, the cage, by a number of
// Catmull-Clark passes. The class name is "e3_subd".
//
// What depends only on the faces of the cage is kept as tables. While those faces stay, a frame
// computes points only.
#pragma once

#include "Animation/E3GCModifier.h"

#include <vector>

constexpr int e3_PARAM_SUBDLEVEL = 304; // passes, 1 to 16

// One pass over a mesh of triangles and quadrilaterals. The result has only quadrilaterals: one for
// each corner of each face. Its points are those of the mesh, which have moved, then one for each
// edge, then one for each face.
//
// Faces of another size aren't divided, but get their point.
class sdDOBJ
{
public:
    explicit sdDOBJ(TOBJ3D* mesh) : mesh(mesh) {}

    bool PrepareData();             // makes the tables; false without points
    bool MakeMesh(TOBJ3D* target);  // and ends the use of the mesh
    uint32_t GetPointCount() const; // of the result

    // The result's points, for points of the mesh that have moved since.
    void CalcPoints(const POINT3D* from, POINT3D* to) const;

private:
    static constexpr uint32_t NONE = 0xFFFFFFFF;

    struct FACE {
        // The last is NONE for a triangle. The last two are for a face that isn't divided: then the
        // others are the place of its corners in undivided, and their number.
        uint32_t corners[4];

        uint32_t Size() const { return corners[2] == NONE ? 0 : corners[3] == NONE ? 3 : 4; }
    };

    struct EDGE {
        uint32_t low, high;     // its points, by their numbers
        uint32_t first, second; // its lowest and its highest face; the second is NONE at a border
    };

    // What moves a point lies in around, behind that of the point before: its faces, then the other
    // ends of its edges. At a border only those of the border's edges count, and no face.
    struct POINTEND {
        uint32_t end;
        uint32_t faceCount;
    };

    struct SIDE {
        uint32_t high;   // the other end
        uint32_t number; // 4 x face + corner
    };

    void ReadFaces();
    e3_LARGEARRAY<uint32_t> FindEdges();
    static void GroupSides(std::span<SIDE> sides, std::vector<std::span<SIDE>>& groups);
    void FindAround(const e3_LARGEARRAY<uint32_t>& oldest);
    void DivideTexture(TOBJ3D* target) const;

    POINT3D GetFacePoint(const FACE& face, const POINT3D* from) const;
    POINT3D GetEdgePoint(const EDGE& edge, const POINT3D* from, const POINT3D* centers) const;
    POINT3D GetPoint(uint32_t point, const POINT3D* from, const POINT3D* centers) const;

    TOBJ3D* mesh;
    e3_LARGEARRAY<FACE> faces;
    std::vector<uint32_t> undivided;
    e3_LARGEARRAY<EDGE> edges; // by their lower points; of one point the newest first
    e3_LARGEARRAY<POINTEND> ends;
    e3_LARGEARRAY<uint32_t> around;
    e3_LARGEARRAY<uint32_t> sideEdges; // the edge from each corner to the next; only for MakeMesh
    uint32_t quadCount = 0;
};

class e3_SUBD : public e3_MODIFIER
{
public:
    e3_SUBD() = default;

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
    E3RESULT Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix, RENDER_SPEC& spec,
                    e3_CONTEXT* context) override;
    bool Convert(e3_CONVERT* record, e3_CONTEXT* context) override;
    bool PostConvert(e3_CONVERT* record) override;
    const char* GetNamePrefix() override;
    bool GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT* context) override;
    bool Flip(uint32_t mode) override;
    e3_COLLECTION* Separate(uint32_t mode) override;
    E3RESULT UpdateMesh(e3_CONTEXT* context) override;
    int GetNumberOfSources() override;
    e3_OBJECT* GetSource(int index) override;
    bool SetSource(int index, e3_OBJECT* object) override;

protected:
    ~e3_SUBD() override;

private:
    bool MakeMesh(TOBJ3D& cage, e3_CONTEXT* context);
    void Divide(TOBJ3D& cage);
    void MovePoints(const POINT3D* from);
    void DrawCage(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix,
                  const RENDER_SPEC& spec, e3_CONTEXT* context);

    e3_PTR<e3_OBJECT> source; // the cage
    uint32_t level = 2;

    std::vector<sdDOBJ> passes;       // that made the mesh; empty: it must be made anew
    std::vector<uint32_t> cagePoints; // where the first pass finds its points; empty: as they are
    e3_LARGEARRAY<POINT3D> moved[2];  // points between the passes, by turns
};
