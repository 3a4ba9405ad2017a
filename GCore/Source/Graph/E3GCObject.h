// What a node carries: meshes, cameras, lights, bones, sprites and modifiers. e3_OBJECT answers
// every question of the node with a neutral value, so that a class overrides only what it has;
// e3_RENDERABLE is the payload with faces and materials.
#pragma once

#include "Graph/E3GCGeneric.h"
#include "Math/E3GCPoint.h"

struct BOX3D;
struct e3_CONVERT;
struct e3_HITTEST;
class e3_IODIALOG;
class e3_MATERIAL;
class e3_MESH;
class e3_NODE;
class e3_VIEWPORT;
class MATRIX3D;
enum RENDER_MODE : uint32_t;
struct RENDER_SPEC;
struct RENDER_SPEC2;

class e3_OBJECT : public e3_GENERIC
{
public:
    using e3_GENERIC::IsTypeOf;
    bool IsTypeOf(const char* name) override;
    bool IsTypeOf(e3_TYPE type) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;

    // Flags name parts of the cached render geometry, see E3GCRenderVertex.h.
    virtual E3RESULT UpdateGeometryCache(uint32_t flags, const MATRIX3D* matrix,
                                         e3_VIEWPORT* viewport, e3_CONTEXT* context);
    virtual bool FlushGeometryCache(uint32_t flags);
    virtual bool DestroyGeometryCache(uint32_t flags);
    virtual uint32_t GetRequiredCache(RENDER_MODE mode, uint32_t options);

    // In these the matrix leads from the object to the world, or null for none.
    virtual bool HitTest(e3_HITTEST* pick, const MATRIX3D* matrix);
    virtual E3RESULT PreRender(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix,
                               RENDER_SPEC2& spec, e3_CONTEXT* context);
    virtual E3RESULT Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix,
                            RENDER_SPEC& spec, e3_CONTEXT* context);

    // Every successful Convert is followed by one PostConvert; they finish in reverse order.
    virtual bool Convert(e3_CONVERT* record, e3_CONTEXT* context);
    virtual bool PostConvert(e3_CONVERT* record);

    virtual const char* GetNamePrefix(); // of the generated name of an unnamed node
    virtual bool GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT* context);
    virtual bool Flip(uint32_t flags); // exchanges Y and Z
    virtual bool Transform(const MATRIX3D* matrix);
    virtual bool PostProcess(e3_NODE* node, e3_CONTEXT* context); // once, after a load

    // A mesh that looks like the object, with a reference for the caller. Flag 1: a mesh may answer
    // itself instead of a copy.
    virtual e3_MESH* EvaluateMesh(uint32_t flags, e3_CONTEXT* context);

    virtual uint32_t GetNumberOfPoints(e3_CONTEXT* context);
    virtual POINT3D GetPoint(uint32_t index);
    virtual bool SetPoint(uint32_t index, const POINT3D& point);
    virtual int Dialog(e3_IODIALOG* dialog);

    uint32_t cacheflags = 0; // valid parts of the cached render geometry, see E3GCRenderVertex.h

protected:
    // What e3_OBJECT saves, in its chunk. Nothing, when it is all as in a new object.
    E3RESULT SaveChangedBase(e3_STREAM* stream, e3_CONTEXT* context);
};

class e3_RENDERABLE : public e3_OBJECT
{
public:
    using e3_OBJECT::IsTypeOf;
    bool IsTypeOf(const char* name) override;
    bool IsTypeOf(e3_TYPE type) override;
    uint32_t GetNumberOfPoints(e3_CONTEXT* context) override = 0;
    POINT3D GetPoint(uint32_t index) override = 0;
    bool SetPoint(uint32_t index, const POINT3D& point) override = 0;

    // With count 0 the answer may stop at the first use; otherwise it is the number of uses.
    virtual uint32_t IsMaterialUsed(e3_MATERIAL* material, uint32_t count) = 0;
    virtual bool GetUsedMaterialsList(e3_COLLECTION* list, uint32_t flags) = 0;
    virtual int ReplaceMaterials() = 0;
    virtual E3RESULT SetMaterial(e3_MATERIAL* material) = 0;
    virtual bool SortFaces() = 0;
    virtual uint32_t GetNumberOfFaces(e3_CONTEXT* context) = 0;

    // New objects for the caller, one for each connected part; null when there is only one.
    virtual e3_COLLECTION* Separate(uint32_t flags);
};
