#include "Graph/E3GCObject.h"

#include "Foundation/E3GCStream.h"
#include "Graph/E3GCPointer.h"
#include "Mesh/E3GCConvert.h"
#include "Mesh/E3GCMesh.h"

#include <strings.h>

constexpr uint16_t CHUNK_BASE = 0x100;

bool e3_OBJECT::IsTypeOf(const char* className)
{
    return !strcasecmp(className, "e3_object") || e3_GENERIC::IsTypeOf(className);
}

bool e3_OBJECT::IsTypeOf(e3_TYPE type)
{
    return type == e3_TYPE_OBJECT || e3_GENERIC::IsTypeOf(type);
}

E3RESULT e3_OBJECT::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->NewChunk(CHUNK_BASE);
    const E3RESULT result = e3_GENERIC::Save(stream, context);
    stream->CloseChunk();
    return result;
}

E3RESULT e3_OBJECT::SaveChangedBase(e3_STREAM* stream, e3_CONTEXT* context)
{
    if (flags == e3_FLAG_DEFAULT && !objectId && !name.Length() && !info.Length() && !params &&
        !controllers)
        return 1;
    stream->NewChunk(CHUNK_BASE);
    const E3RESULT result = e3_OBJECT::Save(stream, context);
    stream->CloseChunk();
    return result;
}

E3RESULT e3_OBJECT::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    while (stream->CanReadChunk()) {
        if (stream->OpenChunk(nullptr) == CHUNK_BASE)
            e3_GENERIC::Load(stream, context);
        stream->CloseChunk();
    }
    return 1;
}

E3RESULT e3_OBJECT::UpdateGeometryCache(uint32_t, const MATRIX3D*, e3_VIEWPORT*, e3_CONTEXT*)
{
    return E3_NOTIMPLEMENTED;
}

bool e3_OBJECT::FlushGeometryCache(uint32_t) { return false; }

bool e3_OBJECT::DestroyGeometryCache(uint32_t) { return false; }

uint32_t e3_OBJECT::GetRequiredCache(RENDER_MODE, uint32_t) { return 0; }

bool e3_OBJECT::HitTest(e3_HITTEST*, const MATRIX3D*) { return false; }

E3RESULT e3_OBJECT::PreRender(e3_VIEWPORT*, e3_NODE*, const MATRIX3D*, RENDER_SPEC2&, e3_CONTEXT*)
{
    return E3_NOTIMPLEMENTED;
}

E3RESULT e3_OBJECT::Render(e3_VIEWPORT*, e3_NODE*, const MATRIX3D*, RENDER_SPEC&, e3_CONTEXT*)
{
    return E3_NOTIMPLEMENTED;
}

bool e3_OBJECT::Convert(e3_CONVERT* record, e3_CONTEXT* context)
{
    e3_PTR<e3_MESH> mesh(EvaluateMesh(e3_CLONE_READ, nullptr));
    if (!mesh || !mesh->Convert(record, context))
        return false;
    record->state = new e3_CONVERTSTEP{mesh.release(), record->state};
    return true;
}

bool e3_OBJECT::PostConvert(e3_CONVERT* record)
{
    if (!record || !record->state)
        return false;
    const std::unique_ptr<e3_CONVERTSTEP> step(static_cast<e3_CONVERTSTEP*>(record->state));
    const e3_PTR<e3_MESH> mesh(step->mesh);
    record->state = step->state;
    return mesh->PostConvert(record);
}

const char* e3_OBJECT::GetNamePrefix() { return "$$"; }

bool e3_OBJECT::GetBoundingBox(BOX3D*, const MATRIX3D*, e3_CONTEXT*) { return false; }

bool e3_OBJECT::Flip(uint32_t) { return false; }

bool e3_OBJECT::Transform(const MATRIX3D*) { return false; }

bool e3_OBJECT::PostProcess(e3_NODE*, e3_CONTEXT*) { return false; }

e3_MESH* e3_OBJECT::EvaluateMesh(uint32_t, e3_CONTEXT*) { return nullptr; }

uint32_t e3_OBJECT::GetNumberOfPoints(e3_CONTEXT*) { return 0; }

POINT3D e3_OBJECT::GetPoint(uint32_t) { return {}; }

bool e3_OBJECT::SetPoint(uint32_t, const POINT3D&) { return false; }

int e3_OBJECT::Dialog(e3_IODIALOG*) { return 0; }

bool e3_RENDERABLE::IsTypeOf(const char* className)
{
    return !strcasecmp(className, "e3_renderable") || e3_OBJECT::IsTypeOf(className);
}

bool e3_RENDERABLE::IsTypeOf(e3_TYPE type)
{
    return type == e3_TYPE_RENDERABLE || e3_OBJECT::IsTypeOf(type);
}

e3_COLLECTION* e3_RENDERABLE::Separate(uint32_t)
{
    const e3_PTR<e3_MESH> mesh(EvaluateMesh(e3_CLONE_READ, nullptr));
    return mesh ? mesh->Separate(e3_SEPARATE_PARTS) : nullptr;
}
