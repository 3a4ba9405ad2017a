// Modifiers: payload objects that compute a mesh from other objects and stand in for it when the
// node is drawn, picked, measured or converted.
#pragma once

#include "Mesh/E3GCMesh.h"

// A renderable whose mesh is made when it is needed. Geometric questions go to that mesh.
class e3_RENDERABLE2 : public e3_RENDERABLE
{
public:
    bool IsTypeOf(const char* name) override;
    e3_TYPE GetType() override;
    bool IsTypeOf(e3_TYPE type) override;
    bool HitTest(e3_HITTEST* pick, const MATRIX3D* matrix) override;
    E3RESULT PreRender(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix,
                       RENDER_SPEC2& spec, e3_CONTEXT* context) override;
    E3RESULT Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix, RENDER_SPEC& spec,
                    e3_CONTEXT* context) override;
    bool GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT* context) override;
    e3_MESH* EvaluateMesh(uint32_t flags, e3_CONTEXT* context) override;
    uint32_t GetNumberOfPoints(e3_CONTEXT* context) override;
    bool SortFaces() override;
    uint32_t GetNumberOfFaces(e3_CONTEXT* context) override;

    virtual E3RESULT UpdateMesh(e3_CONTEXT* context) = 0;

protected:
    ~e3_RENDERABLE2() override;

    // Null until the first update. While cacheflags lack e3_CACHE_EVALUATEDMESH, UpdateMesh must
    // run before the mesh is used.
    e3_PTR<TOBJ3D> evaluatedMesh;

private:
    bool isUpdating = false; // who asks for the mesh meanwhile gets it as it is
};

class e3_MODIFIER : public e3_RENDERABLE2
{
public:
    bool IsTypeOf(const char* name) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    e3_TYPE GetType() override;
    bool IsTypeOf(e3_TYPE type) override;
    bool SetScene(e3_SCENE* owner) override; // takes its sources along
    bool FlushGeometryCache(uint32_t parts) override;
    bool DestroyGeometryCache(uint32_t parts) override;
    POINT3D GetPoint(uint32_t index) override; // of the mesh as it stands
    bool SetPoint(uint32_t index, const POINT3D& point) override;
    uint32_t Animate(float time, uint32_t flags) override;
    bool PostProcess(e3_NODE* node, e3_CONTEXT* context) override;
    uint32_t IsMaterialUsed(e3_MATERIAL* material, uint32_t count) override;
    bool GetUsedMaterialsList(e3_COLLECTION* list, uint32_t flags) override;
    int ReplaceMaterials() override;
    E3RESULT SetMaterial(e3_MATERIAL* material) override;

    // What the mesh is made from.
    virtual int GetNumberOfSources() = 0;
    virtual e3_OBJECT* GetSource(int index) = 0;
    virtual bool SetSource(int index, e3_OBJECT* object) = 0;

    // Nodes that steer it, such as bones.
    virtual int GetNumberOfWidgets();
    virtual e3_NODE* GetWidget(int index);
    virtual bool SetWidget(int index, e3_NODE* node);

protected:
    // Whether the object can be a source. One that is made from this modifier can't: the mesh would
    // never be done. Neither can the end of a very long chain, which operations follow by
    // recursion.
    bool CanBeSource(e3_OBJECT* object);

    // Puts the object in the place of a source and listens to it.
    void Replace(e3_PTR<e3_OBJECT>& source, e3_OBJECT* object);

    // Marks the mesh as stale, and tells the listeners with this parameter.
    void Expire(e3_WORD parameter);
    void OnSourceChanged(); // does this, too

    // Whether anything but the places of its points has changed since the last call. While it
    // hasn't, what was made from the faces holds.
    bool HasNewShape(const e3_MESH& sourceMesh);

private:
    static constexpr uint32_t NONE = 0xFFFFFFFF;

    uint64_t shapeCode = 0;      // of the source's mesh at the last call
    uint32_t shapePoints = NONE; // how many it had; NONE: somebody has told of a change since
};
