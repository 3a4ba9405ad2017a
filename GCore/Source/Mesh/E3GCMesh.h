// The polygon mesh. Its data lies in items (E3GCMeshItem.h): loader modules and the runtime
// create points, faces, lines and what runs parallel to them, then write the elements in place.
// From the items the mesh derives a geometry cache (E3GCRenderVertex.h) as drawing, lighting and
// picking ask for it.
//
// Whoever changes elements in place says so: Flush or Update(e3_CHANGE_POINTS), and Notify with
// e3_MSG_GEOMETRY where others show the mesh. Corner lists come from an arena and are never freed
// one by one, so a mesh needs a scene before its first item.
#pragma once

#include "Graph/E3GCObject.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCBox.h"
#include "Mesh/E3GCMeshItem.h"
#include "Mesh/E3GCRenderVertex.h"

#include <memory>
#include <span>
#include <vector>

class BOXTREE;
class CAMERATRANSFORM;
struct CAMERAKEY;
class e3_CORNERTABLE;
class e3_SHADER;
class e3_XMLNODE;
struct ANGLEAXIS;
struct MESHTREE;
struct TMPCONV;

// Numbered parameters of a mesh.
enum : int {
    e3_PARAM_SMOOTHANGLE = 300, // float*, radians; below 0: the scene's angle. GetParam answers
                                // whether the mesh has one of its own
    e3_PARAM_MATERIAL = 302,    // e3_MATERIAL*
    e3_PARAM_OUTLINE = 307,     // an outline is drawn while the mesh is selected
    e3_PARAM_POINTCOUNT = 308,  // these four are read-only
    e3_PARAM_FACECOUNT = 309,
    e3_PARAM_TEXPOINTCOUNT = 310,
    e3_PARAM_NORMALCOUNT = 311,
};

// A face with holes has longer corner lists once it was cut into triangles. Behind its own n
// corners stand the number k of its contours, their k sizes, and the corners of all contours, its
// own first. The triangles name positions in this last part. The size of the face stays n, and so
// whoever copies or rewrites corners sees only these n: first comes TOBJ3D::ForgetHoles, which
// takes the flag away. Cutting sets it, and nobody else.
enum e3_FACEFLAG : uint32_t {
    e3_FACE_EDGES = 0x7,        // of a triangle: bit k shows the side from corner k to the next
    e3_FACE_TWOSIDED = 0x10,    // only in defflags
    e3_FACE_HASHOLES = 0x100,   // its lists are the longer ones
    e3_FACE_HOLE = 0x200,       // of the nearest face before it that is none
    e3_FACE_SUBDIVIDED = 0x800, // drawn as a subdivision surface
};

// What Update is told.
enum e3_CHANGE : uint32_t {
    e3_CHANGE_POINTS = 0x1,
    e3_CHANGE_PLACEMENT = 0x4,
    e3_CHANGE_COLORS = 0x10,
    e3_CHANGE_MATERIALS = 0x100,
};

// Bits of renderstate. The low half is the clip result of the mesh's box in the last view.
enum e3_MESHSTATE : uint32_t {
    e3_MESHSTATE_CLIP = 0x0000FFFF,
    e3_MESHSTATE_VISIBLE = 0x02000000,
    e3_MESHSTATE_MUSTCLIP = 0x04000000,      // reaches out of the view
    e3_MESHSTATE_STOREDNORMALS = 0x10000000, // no vertex normal is made from triangle normals
    e3_MESHSTATE_OWNANGLE = 0x20000000,      // smoothangle goes before the scene's
    e3_MESHSTATE_OPAQUE = 0x40000000,        // some triangles are
    e3_MESHSTATE_TRANSPARENT = 0x80000000,   // some triangles are
};

// Bits of meshopts.
enum e3_MESHOPT : uint32_t {
    e3_MESHOPT_TURNSNORMALS = 0x01000000, // a modifier moves its stored normals along
    e3_MESHOPT_MOVING = 0x02000000, // a modifier moves its points, often: stored normals tell only
                                    // what is smooth, unless they move along, and what normals are
                                    // made from is kept
    e3_MESHOPT_BACKGROUND = 0x04000000, // the cached colours were made for a flat background
    e3_MESHOPT_TINTS = 0x18000000,      // GetColorsMode of the cached colours
    e3_MESHOPT_OUTLINE = 0x20000000,    // e3_PARAM_OUTLINE
    e3_MESHOPT_ALLEDGES = 0x40000000,   // the edge list has hidden edges too, for silhouettes
    e3_MESHOPT_SUBDIVIDED = 0x80000000, // all faces are quads of a subdivision, which need no
                                        // triangulator
};

enum MESH_OPTIMIZE : int {
    MESH_OPTIMIZE_WELDPOINTS = 0,    // equal elements become one
    MESH_OPTIMIZE_UNUSEDPOINTS = 1,  // elements that no index names go
    MESH_OPTIMIZE_FACEMATERIALS = 2, // equal values become the mesh's single one
    MESH_OPTIMIZE_FACEFLAGS = 3,
    MESH_OPTIMIZE_LINEMATERIALS = 4,
    MESH_OPTIMIZE_WELDTEXPOINTS = 1000, // of texture channel 0, like the next one
    MESH_OPTIMIZE_UNUSEDTEXPOINTS = 1100,
    MESH_OPTIMIZE_WELDNORMALS = 1200,
    MESH_OPTIMIZE_UNUSEDNORMALS = 1201,
    MESH_OPTIMIZE_WELDCOLORS = 1202,
    MESH_OPTIMIZE_UNUSEDCOLORS = 1203,
    MESH_OPTIMIZE_FACESIZES = 1204,
    MESH_OPTIMIZE_LINESIZES = 1205,
    MESH_OPTIMIZE_EMPTYITEMS = 1206,
};

// Modes of Flip.
enum e3_FLIP : uint32_t {
    e3_FLIP_POINTS = 0x2,   // exchanges y and z
    e3_FLIP_TEXTURES = 0x4, // v becomes 1 - v in channel 0
    e3_FLIP_FACES = 0x10,   // turns them around
    e3_FLIP_NORMALS = 0x20, // exchanges y and z
};

// Flags of Clone and EvaluateMesh.
enum : uint32_t {
    e3_CLONE_SELF = 0x1,  // EvaluateMesh: the mesh itself will do
    e3_CLONE_SHARE = 0x4, // the clone uses the same buffers until one changes
    e3_CLONE_READ = 0x11, // SELF, with a bit that only objects of modules may know
};

// Options of CopyMeshItems.
enum : uint32_t {
    e3_COPY_WELDED = 0x1,
    e3_COPY_USED = 0x2, // without the points and values that no copied face has
};

// How Separate splits.
enum : uint32_t {
    e3_SEPARATE_PARTS = 1, // what shares no point
    e3_SEPARATE_MATERIALS = 2,
};

// References to materials in items may be small numbers while a file is read; post-processing puts
// the scene's default material in their place.
inline bool IsMaterialObject(const e3_MATERIAL* reference)
{
    return reinterpret_cast<uintptr_t>(reference) >= 0x10000;
}

// Operations that create items keep the first elements with keep, and zero all without. They fail
// when the item they depend on is missing or memory runs out.
class e3_MESH : public e3_RENDERABLE
{
public:
    // SetFaceSize (1 to 16383 corners) and SetLineSize give one element its size and new, zeroed
    // corner lists. CreateFace answers a face in one of the lists' items and makes its list if it
    // has none. With size -1 each face or line has its own.
    virtual bool SetFaceSize(uint32_t face, uint16_t size) = 0;
    virtual e3_FACE* CreateFace(uint32_t face, uint16_t id) = 0;
    virtual bool CreateLines(uint32_t count, int size, bool keep) = 0;
    virtual bool SetLineSize(uint32_t line, uint16_t size) = 0;
    virtual bool CreateLineColors() = 0;
    virtual bool CreatePoints(uint32_t count, bool keep) = 0;
    virtual bool CreateTPoints(uint32_t count, bool keep) = 0;
    virtual bool CreateNPoints(uint32_t count, bool keep) = 0;
    virtual bool CreateCPoints(uint32_t count, bool keep) = 0;
    virtual bool CreateFaces(uint32_t count, int size, bool keep) = 0;

    // Texture, normal and colour faces; with lists every face gets its corner list at once. The Def
    // forms copy the faces.
    virtual bool CreateTFaces(bool lists, bool keep) = 0;
    virtual bool CreateNFaces(bool lists, bool keep) = 0;
    virtual bool CreateCFaces(bool lists, bool keep) = 0;
    virtual bool CreateDefTFaces() = 0;
    virtual bool CreateFaceMaterials() = 0;
    virtual bool CreateLineMaterials() = 0;
    virtual bool CreateFaceNormals() = 0;
    virtual bool CreateFaceColors() = 0;
    virtual bool CreateFlags() = 0;
    virtual bool CreateSmGroup() = 0;

    // For drivers that draw bump maps. Without out it fills e3_ITEM_TANGENTS, without points
    // it takes the mesh's. Flag 1: only when a material has a bump map; with flag 4 that is
    // all it answers.
    virtual bool CalcBumpTangents(uint32_t flags, POINT3D* points, RTriTangent* out) = 0;

    // Items stay where they are only until the next one is created or deleted. The counts set
    // error, unless null, to 1 when there is no such item or its parent is missing.
    virtual MESHITEM* GetItem(uint16_t id) = 0;
    virtual MESHITEM* CreateItem(MESHITEMINFO* info, bool keep) = 0; // or resizes it
    virtual bool DeleteItem(uint16_t id) = 0;
    virtual bool GetItemName(uint16_t id, wchar_t* text) = 0;        // 256 characters
    virtual bool CheckItems(e3_NODE* node, e3_CONTEXT* context) = 0; // repairs bad indices
    virtual uint32_t GetItemCount(const MESHITEM* item, int* error) = 0;
    virtual uint32_t GetItemCount2(uint16_t id, int* error) = 0;

    virtual bool CalcBoundingBox() = 0;
    virtual bool InvertFaces(const uint8_t* mask, bool normals) = 0; // a byte a face; null: all
    virtual E3RESULT Optimize(MESH_OPTIMIZE mode) = 0;               // 1: done; 0: nothing to gain
    virtual E3RESULT ConvertToDBLSIDE() = 0; // adds a reversed copy of every face
    virtual int GetMaxFaceSize() = 0;

    // Smoothing groups that say what the render vertices say: one word a triangle,
    // null without them.
    virtual std::unique_ptr<uint32_t[]> Generate3DSSmGroup(uint32_t) = 0;

    virtual bool CreateDefNFaces() = 0;
    virtual bool CreatePerVertexAlpha() = 0; // one for each colour point
    virtual bool CreateTFacesEx(int channel, bool lists, bool keep) = 0;
    virtual bool CreateTPointsEx(int channel, uint32_t count, bool keep) = 0;

    // 1: the channel's; -1: channel 0 stands in for it; 0: there is neither.
    virtual int GetUVChannel(int channel, e3_FACE** faces, POINT2D** points) = 0;

    virtual bool CreateDefCFaces() = 0;
    virtual bool SetShaderEx(e3_SHADER* shader) = 0;
    virtual e3_SHADER* GetShaderEx() = 0;
    virtual int AnySubD() = 0; // whether faces are subdivided: 0 none, 1 all, 2 some
    virtual uint32_t RemoveFaces(const uint8_t* mask) = 0; // a byte a face; answers how many went
    virtual bool InvertNormals() = 0;
    virtual POINT3D CalcTriangleNormal(uint32_t triangle, const MATRIX3D* matrix) = 0;

    // Gives an item that shares its buffer one of its own: a copy for count COPY, else zeros.
    static constexpr uint32_t COPY = 0xFFFFFFFF;
    virtual bool UnShareItem(uint16_t id, uint32_t count) = 0;

    // What a face or line has, from its item or from the mesh as a whole.
    uint32_t GetFaceSize(uint32_t face) const
    {
        return fixedfacesize > 0 ? fixedfacesize : facesizes ? facesizes[face] : 0;
    }
    uint32_t GetLineSize(uint32_t line) const
    {
        return fixedlinesize > 0 ? fixedlinesize : linesizes ? linesizes[line] : 0;
    }
    uint32_t GetFaceFlags(uint32_t face) const { return faceflags ? faceflags[face] : defflags; }
    e3_MATERIAL* GetFaceMaterial(uint32_t face) const
    {
        return GetMaterialObject(facematerials ? facematerials[face] : material);
    }
    e3_MATERIAL* GetLineMaterial(uint32_t line) const
    {
        return GetMaterialObject(linematerials ? linematerials[line] : material);
    }
    e3_MATERIAL* GetMaterialObject(e3_MATERIAL* reference) const
    {
        return IsMaterialObject(reference) ? reference : GetSceneMaterial();
    }
    e3_MATERIAL* GetSceneMaterial() const; // the default one of the scene; null without a scene

    // A corner (0 to 2) of a triangle: its position in the lists of the triangle's face,
    // and its point.
    uint32_t GetTriCorner(uint32_t triangle, int corner) const
    {
        return tricorners ? tricorners[3 * triangle + corner] : corner;
    }
    uint32_t GetTriPoint(uint32_t triangle, int corner) const
    {
        return faces[tris[triangle].face][GetTriCorner(triangle, corner)];
    }
    // Its middle; from holds the mesh's points, or where they have moved.
    POINT3D GetTriMiddle(uint32_t triangle, const POINT3D* from) const
    {
        return (from[GetTriPoint(triangle, 0)] + from[GetTriPoint(triangle, 1)] +
                from[GetTriPoint(triangle, 2)]) /
               3;
    }

    // Changes whenever something that is made from the mesh would come out differently. No two
    // meshes ever have the same one, so what is kept by address and revision never fits another
    // mesh.
    uint64_t revision = NewRevision();
    static uint64_t NewRevision();

    std::vector<MESHITEM> items;
    uint32_t defflags = e3_FACE_EDGES; // of every face while there is no item of face flags
    e3_MATERIAL* material = nullptr;   // of every face and line without one; not counted
    int32_t fixedfacesize = 0;         // corners of every face; -1: each has its own size
    int32_t fixedlinesize = 0;

    // The elements of the main items, null or 0 without them. The mesh keeps them current.
    POINT3D* points = nullptr;
    POINT3D* normalpoints = nullptr;
    POINT3D* colorpoints = nullptr;
    POINT2D* texpoints = nullptr; // of channel 0, like texfaces
    uint32_t pointcount = 0;
    uint32_t normalcount = 0;
    uint32_t colorcount = 0;
    uint32_t texcount = 0;
    float* alpha = nullptr; // one for each colour point

    uint32_t facecount = 0;
    e3_FACE* faces = nullptr;
    e3_FACE* normalfaces = nullptr;
    e3_FACE* colorfaces = nullptr;
    e3_FACE* texfaces = nullptr;
    uint16_t* facesizes = nullptr;
    uint32_t* faceflags = nullptr; // e3_FACEFLAG
    uint32_t* smoothgroups = nullptr;
    POINT3D* facecolors = nullptr;
    e3_MATERIAL** facematerials = nullptr; // see IsMaterialObject

    uint32_t linecount = 0;
    e3_FACE* lines = nullptr;
    uint16_t* linesizes = nullptr;
    POINT3D* linecolors = nullptr;
    e3_MATERIAL** linematerials = nullptr;

    RTriTangent* cacheitem = nullptr; // e3_ITEM_TANGENTS

    // The geometry cache. cacheflags (of e3_OBJECT) tells which colours, normals and flags are
    // valid; triangles, edges, render vertices and screen points are valid while they exist.
    RArray<RTri> tris;
    RArray<uint32_t> tricorners; // three a triangle; null: always 0, 1, 2
    uint32_t tricount = 0;
    int32_t firsttransparent = 0; // opaque triangles come first; -1: all are opaque
    RArray<POINT3D> trinormals;
    RArray<REdge> edges;
    uint32_t edgecount = 0;
    RArray<RNormal> rverts;
    uint32_t rvcount = 0;
    RArray<POINT3D> vnormals;
    uint32_t vncount = 0;
    RArray<RVert> pverts;        // one a point
    RArray<RVertColor> rvcolors; // one a render vertex
    RArray<RColor> rvbackcolors; // null: back sides aren't coloured
    RArray<RColor> facetcolors;  // one a triangle
    RArray<RColor> facetbackcolors;
    BOX3D bbox;
    uint32_t renderstate = 0; // e3_MESHSTATE
    uint32_t meshopts = 0;    // e3_MESHOPT

protected:
    ~e3_MESH() override = default;
};

class TOBJ3D : public e3_MESH
{
public:
    // When corners at one point that belong to different faces share a normal.
    enum SMOOTH_MODE : int {
        SMOOTH_ANGLE = 0,
        SMOOTH_NORMALS = 1, // when their normal faces name equal normals
        SMOOTH_GROUPS = 2,
        SMOOTH_ALL = 3,
    };

    explicit TOBJ3D(TSCENE3D* scene); // may be null

    void DeleteThis() override { delete this; }
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    e3_WORD GetParam(int id, e3_WORD value, e3_VALUETYPE type) override;
    E3RESULT QueryInfo(e3_XMLNODE* node, uint32_t flags) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    e3_TYPE GetType() override { return e3_TYPE_MESH; }
    bool IsTypeOf(e3_TYPE type) override;
    void Update(uint32_t changes) override;
    TOBJ3D* Clone(uint32_t flags) override;
    bool SetScene(e3_SCENE* owner) override;
    bool Compare(e3_GENERIC* other, uint32_t flags) override; // flag 1: whatever the materials

    E3RESULT UpdateGeometryCache(uint32_t request, const MATRIX3D* world, e3_VIEWPORT* viewport,
                                 e3_CONTEXT* context) override;
    bool FlushGeometryCache(uint32_t parts) override; // keeps memory that can be used again
    bool DestroyGeometryCache(uint32_t parts) override;
    uint32_t GetRequiredCache(RENDER_MODE mode, uint32_t request) override;
    bool HitTest(e3_HITTEST* hit, const MATRIX3D* world) override;
    E3RESULT PreRender(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* world,
                       RENDER_SPEC2& spec, e3_CONTEXT* context) override;
    E3RESULT Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* world, RENDER_SPEC& spec,
                    e3_CONTEXT* context) override;
    bool Convert(e3_CONVERT* record, e3_CONTEXT* context) override;
    bool PostConvert(e3_CONVERT* record) override;
    const char* GetNamePrefix() override;
    bool GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT* context) override;
    bool Flip(uint32_t flags) override;
    bool Transform(const MATRIX3D* matrix) override;
    bool PostProcess(e3_NODE* node, e3_CONTEXT* context) override;
    TOBJ3D* EvaluateMesh(uint32_t flags, e3_CONTEXT* context) override;
    uint32_t GetNumberOfPoints(e3_CONTEXT* context) override;
    POINT3D GetPoint(uint32_t index) override;
    bool SetPoint(uint32_t index, const POINT3D& point) override;

    uint32_t IsMaterialUsed(e3_MATERIAL* material, uint32_t count) override;
    bool GetUsedMaterialsList(e3_COLLECTION* list, uint32_t flags) override;
    int ReplaceMaterials() override;
    E3RESULT SetMaterial(e3_MATERIAL* material) override;
    bool SortFaces() override;
    uint32_t GetNumberOfFaces(e3_CONTEXT* context) override;
    e3_COLLECTION* Separate(uint32_t mode) override;

    bool SetFaceSize(uint32_t face, uint16_t size) override;
    e3_FACE* CreateFace(uint32_t face, uint16_t id) override;
    bool CreateLines(uint32_t count, int size, bool keep) override;
    bool SetLineSize(uint32_t line, uint16_t size) override;
    bool CreateLineColors() override;
    bool CreatePoints(uint32_t count, bool keep) override;
    bool CreateTPoints(uint32_t count, bool keep) override;
    bool CreateNPoints(uint32_t count, bool keep) override;
    bool CreateCPoints(uint32_t count, bool keep) override;
    bool CreateFaces(uint32_t count, int size, bool keep) override;
    bool CreateTFaces(bool lists, bool keep) override;
    bool CreateNFaces(bool lists, bool keep) override;
    bool CreateCFaces(bool lists, bool keep) override;
    bool CreateDefTFaces() override;
    bool CreateFaceMaterials() override;
    bool CreateLineMaterials() override;
    bool CreateFaceNormals() override;
    bool CreateFaceColors() override;
    bool CreateFlags() override;
    bool CreateSmGroup() override;
    bool CalcBumpTangents(uint32_t flags, POINT3D* points, RTriTangent* out) override;
    MESHITEM* GetItem(uint16_t id) override;
    MESHITEM* CreateItem(MESHITEMINFO* info, bool keep) override;
    bool DeleteItem(uint16_t id) override;
    bool GetItemName(uint16_t id, wchar_t* text) override;
    bool CheckItems(e3_NODE* node, e3_CONTEXT* context) override;
    uint32_t GetItemCount(const MESHITEM* item, int* error) override;
    uint32_t GetItemCount2(uint16_t id, int* error) override;
    bool CalcBoundingBox() override;
    bool InvertFaces(const uint8_t* mask, bool normals) override;
    E3RESULT Optimize(MESH_OPTIMIZE mode) override;
    E3RESULT ConvertToDBLSIDE() override;
    int GetMaxFaceSize() override;
    std::unique_ptr<uint32_t[]> Generate3DSSmGroup(uint32_t) override;
    bool CreateDefNFaces() override;
    bool CreatePerVertexAlpha() override;
    bool CreateTFacesEx(int channel, bool lists, bool keep) override;
    bool CreateTPointsEx(int channel, uint32_t count, bool keep) override;
    int GetUVChannel(int channel, e3_FACE** faces, POINT2D** points) override;
    bool CreateDefCFaces() override;
    bool SetShaderEx(e3_SHADER* shader) override;
    e3_SHADER* GetShaderEx() override;
    int AnySubD() override;
    uint32_t RemoveFaces(const uint8_t* mask) override;
    bool InvertNormals() override;
    POINT3D CalcTriangleNormal(uint32_t triangle, const MATRIX3D* matrix) override;
    bool UnShareItem(uint16_t id, uint32_t count) override;

    virtual e3_COLLECTION* Divide_Materials();
    virtual e3_COLLECTION* Divide_Parts();

    virtual void DoneMesh(); // drops all items

    // Takes an item's data and count into the fields; false for an item that has none there.
    virtual bool _OnItemChanged(MESHITEM* item);

    // Items. Every change of an item's buffer or count ends in _OnItemChanged, every change of the
    // item list or of buffers in UpdateItems, and where elements changed, Spoil drops what was made
    // from them.
    void UpdateItems();                            // finds related items again
    bool OnItemChanged(MESHITEM* item, bool keep); // makes parallel items follow its count
    bool Resize(MESHITEM* item, uint32_t count, bool keep, const MESHITEM* info);
    bool CreateBuffer(MESHITEM* item, int elemsize);
    bool ReplaceBuffer(MESHITEM* item, uint32_t count, uint32_t copied);
    void Spoil(uint32_t parts); // of the geometry cache, e3_CACHE. Item pointers end with it
    void ForgetHoles();         // before corners are copied or rewritten, see e3_FACE_HASHOLES
    bool _CreateFaces(uint16_t id, uint16_t refid, bool lists, bool keep); // parallel to faces
    bool _CreateFaceItems(uint16_t id); // a uint32_t for each face

    // Of new faces or lines without a fixed size: the sizes of all at once, and their lists.
    bool SetListSizes(uint16_t id, std::span<const uint16_t> sizes);
    void SetArena(e3_MEM* memory); // where new corner lists lie; adds a reference
    e3_MEM* GetArena();            // makes one if there is none

    // Copies. counts holds a count for each item: 0 leaves it out, -1 shares its buffer, any other
    // than its own gives zeros. Masks hold a byte for each face or line.
    bool _Clone(TOBJ3D* target, uint32_t flags, const uint32_t* counts);
    bool _CloneItems(TOBJ3D* source, const MESHITEM& sourceItem, MESHITEM& item, int expected,
                     const uint8_t* mask);
    bool CopyMeshItems(TOBJ3D* target, const uint8_t* facemask, const uint8_t* linemask,
                       uint32_t options);
    // Fills a mesh for each material of the list with what has it.
    void CopyMeshItems(std::span<const e3_PTR<TOBJ3D>> targets, const e3_COLLECTION& materials,
                       uint32_t options);

    // New buffers for an item, from the points or lists of another. The mirror codes are those of
    // files.
    e3_VBUFFER* CreateTransformed(MESHITEM* item, e3_VBUFFER* source, const MATRIX3D& matrix);
    e3_VBUFFER* CreateSymmetrycal(MESHITEM* item, e3_VBUFFER* source, int code);

    void Flush(); // after points or faces changed in place
    void Rotate(const ANGLEAXIS* rotation);
    void OffsetPivotPoint(const POINT3D* offset);
    uint32_t ConvertTwoSidedPolygonsToLines(); // faces of two corners; answers how many
    bool IsShowHidden(e3_NODE* node);          // whether back sides are drawn and picked

    // Boxes of the triangles, for picking and snapping. Null when there are so few that a scan is
    // as quick. It holds until the mesh changes.
    const BOXTREE* GetTriangleTree();
    void DoneShader();

    e3_MATERIAL* GetMaterial(); // of the first face; null without faces
    void OnPostReplaceMaterials();
    bool CheckMaterials(e3_MATERIAL** entries, uint32_t count); // false: some had to be replaced
    void UpdateMaterialsList();
    void FixMaterialsForCAD(uint32_t request); // tints by e3_CACHEOPTION; 0 undoes it

    bool CheckFloatFormat(e3_NODE* node, e3_CONTEXT* context);
    E3RESULT Optimze3D(uint16_t id);
    E3RESULT Optimze2D(uint16_t id);
    E3RESULT DeleteUnusedItems(uint16_t id);

    // The geometry cache. The working points are the mesh's own or copies in the world.
    E3RESULT Tesselate(e3_CONTEXT* context);
    bool ProcessHole(int face, int contours, int total);
    void TestTriangles(const wchar_t* name);
    bool BuildEdgeList(bool silhouette);
    E3RESULT ConstructSmoothGroups(float cosine, SMOOTH_MODE mode, e3_CONTEXT* context);
    bool HasLitPoints() const // without faces: a normal for each
    {
        return !facecount && normalpoints && normalcount == pointcount;
    }
    void SetSmooth(float angle); // radians; below 0: the scene's

    // Mode 1: of triangles, 2: of vertices, 4: stored normals go through the matrix.
    void CalcNormals(uint32_t mode, POINT3D* working, const MATRIX3D* matrix);
    // Lights and working points are in the world. Turn brings normals there that aren't.
    void CalcVertexesColors(POINT3D* working, const MATRIX3D* turn = nullptr);
    void CalcVertexesColors2(POINT3D* working);
    void CalcFacetColors(POINT3D* working, const MATRIX3D* turn = nullptr);
    void CalcFacetColors2(POINT3D* working);
    void CalcSpecular(e3_VIEWPORT* viewport, POINT3D* working, const MATRIX3D* turn = nullptr);
    void CalcSpecularFacets(e3_VIEWPORT* viewport, POINT3D* working,
                            const MATRIX3D* turn = nullptr);
    bool CalcEdgeFlags(e3_VIEWPORT* viewport, uint32_t request, const MATRIX3D* world);

    // Flushes what was computed for another world matrix or camera, and answers whether there was
    // any. IsWorldCameraCacheValid answers what changed: 1 no matrix was known, 2 the camera, 3 the
    // matrix; 0: nothing.
    bool CheckMatrixCache(e3_VIEWPORT* viewport, const MATRIX3D* world);
    int IsWorldCameraCacheValid(const MATRIX3D* world, CAMERATRANSFORM* lens);
    void UpdateWorldCameraCache(int changes, const MATRIX3D* world, CAMERATRANSFORM* lens);
    bool CheckPerspective(uint32_t request, e3_VIEWPORT* viewport, const MATRIX3D* world);
    bool PerspectivePoints(uint32_t request, e3_VIEWPORT* viewport, const MATRIX3D* world);

    // Answers the request for the cache that the mode needs.
    uint32_t _PreRender(e3_VIEWPORT* viewport, const MATRIX3D* world, const RENDER_SPEC& spec);
    E3RESULT RenderMain(e3_VIEWPORT* viewport, e3_NODE* node, const RENDER_SPEC& spec);
    E3RESULT RenderSorted(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* world,
                          RENDER_SPEC& spec, e3_CONTEXT* context);
    E3RESULT _Render(e3_VIEWPORT* viewport, e3_NODE* node, RENDER_SPEC& spec); // one mode
    void RenderNormals(e3_VIEWPORT* viewport, const MATRIX3D* world);
    void RenderTangents(e3_VIEWPORT* viewport, const MATRIX3D* world);

    int PreConvert(e3_CONVERT* record, TMPCONV* conversion); // plans the faces; answers how many

    float smoothangle = 0; // radians, the mesh's own
    float smoothcos = 0;
    e3_PTR<e3_MEM> arena; // of the scene
    e3_PTR<e3_SHADER> shader;
    e3_PTR<e3_COLLECTION> usedmaterials;                 // e3_MATERIAL*, each once
    std::shared_ptr<const e3_CORNERTABLE> normalcorners; // of each of vnormals; null: not kept
    RArray<uint32_t> vnlookup;           // the normal point that each of vnormals copies,
                                         // or -1
    std::unique_ptr<float[]> wcmatrix;   // what the cache was computed for: the world
    std::unique_ptr<CAMERAKEY> wccamera; // matrix and the lens's camera key

protected:
    ~TOBJ3D() override;

private:
    // Faces and lines: what differs between them when lists are made.
    struct LISTKIND {
        uint16_t id;
        uint16_t sizeid;
        int minsize; // below, each has a size of its own
        int32_t e3_MESH::*fixedsize;
    };
    static const LISTKIND FACELISTS;
    static const LISTKIND LINELISTS;

    bool CreateLists(const LISTKIND& kind, uint32_t count, int size, bool keep);
    bool ChangeListSizes(const LISTKIND& kind, int size, bool keep);
    bool SetListSize(const LISTKIND& kind, uint32_t element, uint16_t size);
    bool CreateKind(uint16_t id, uint32_t count, bool keep);
    bool CreateDefFaces(uint16_t id, uint16_t refid);
    bool SplitNormals(const uint8_t* mask);
    void ReverseFaceFlags(const uint8_t* mask);
    bool DoublePoints();
    E3RESULT Renumber(uint16_t id, const e3_LARGEARRAY<uint32_t>& kept,
                      const e3_LARGEARRAY<uint32_t>& numbers);
    E3RESULT JoinMaterials(uint16_t id);
    E3RESULT JoinFaceFlags();
    E3RESULT JoinSizes(const LISTKIND& kind);

    // Copies the first elements, or those of them that the mask names, to the front. An item's own
    // size item tells how long its lists are, in these three.
    static bool CopyElements(const MESHITEM& from, const MESHITEM& to, uint32_t count,
                             const uint8_t* mask = nullptr);
    static bool MakeLists(const MESHITEM& item, uint32_t first); // zeroed, where there is none
    static bool MakeList(const MESHITEM& item, uint32_t element);
    static void PackElements(const MESHITEM& item, const uint8_t* kept); // moves them to the front

    // Files
    void NameSceneMaterial();
    E3RESULT SaveItem(const MESHITEM& item, e3_STREAM* stream, e3_CONTEXT* context);
    MESHITEMINFO LoadItem(e3_STREAM* stream, e3_CONTEXT* context);
    void TakeItems(std::vector<MESHITEMINFO>& loaded, e3_STREAM* stream); // those that are sound

    std::shared_ptr<MESHTREE> tree; // null: never asked for
};

// The mode in which a mesh is drawn: the node's own, else the viewport's, else the scene's.
RENDER_MODE GetRenderType(e3_VIEWPORT* viewport, e3_NODE* node);

// Bit 0: the request has e3_CACHE_TINTCAD, bit 1: it has e3_CACHE_TINTSELECTED.
int GetColorsMode(uint32_t request);

// Moves a colour towards a colour word: t 0 leaves it, 1 replaces it.
void MixColors(POINT3D& color, uint32_t rgb, float t);

// These put 0 in place of numbers that can't be meant, and answer whether there were any: beyond
// 1e20, or beyond 1e38.
bool CheckFloatRange(float* values, int count);
bool CheckFloat(float* values, int count);

// Marks the triangles that face the viewer or are seen from the side.
void BuildTriVisibilityInfo(e3_VIEWPORT* viewport, e3_MESH* mesh, const MATRIX3D* world,
                            uint32_t request);

// 0 for equal meshes, else a code for the first difference. Flag 1 leaves out the materials.
int CompareMesh(e3_MESH* a, e3_MESH* b, uint32_t flags);

// The unit normal; a triangle without area gives (0, 0, 1) and false.
bool CalcFaceNormal(const POINT3D* a, const POINT3D* b, const POINT3D* c, POINT3D* normal);
bool CalcFaceNormal(const _point3d* a, const _point3d* b, const _point3d* c, _point3d* normal);

// The directions in which u and v grow on a triangle.
void ComputeBumpVectors(const POINT2D* uv, const POINT3D* p, POINT3D* tangent, POINT3D* binormal);
