/*
 * Provides renderables whose mesh is built on demand, and modifiers that build theirs from other
 * objects, the sources. Drawing, hit tests, boxes and counts go through EvaluateMesh, which calls
 * UpdateMesh if there is no mesh or e3_CACHE_EVALUATEDMESH is cleared, and then ask the resulting
 * mesh. A modifier passes scene, cache, animation and material calls on to its sources. When a
 * source changes, OnSourceChanged clears that flag and notifies listeners, so the mesh is rebuilt
 * at the next request rather than at once. HasNewShape then tells whether more than the positions
 * of points changed.
 */
#include "Animation/E3GCModifier.h"

#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCWorkers.h"
#include "Graph/E3GCNode.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cstring>
#include <strings.h>
#include <unordered_set>

namespace
{

enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_SOURCE = 0x1001, // its index, then the reference
    CHUNK_REFERENCE = 0x1002,
    CHUNK_WIDGET = 0x1003, // like a source
};

// Calls visit for each source that there is.
template<class Visit> void VisitSources(e3_MODIFIER& modifier, const Visit& visit)
{
    // The shared pointer holds the source while visit runs, even if the visit makes the modifier
    // let go of it. Empty places are skipped.
    for (int i = 0; i < modifier.GetNumberOfSources(); ++i)
        if (const e3_PTR<e3_OBJECT> source = e3Share(modifier.GetSource(i)))
            visit(*source);
}

// The same for those that have materials.
template<class Visit> void VisitRenderables(e3_MODIFIER& modifier, const Visit& visit)
{
    VisitSources(modifier, [&](e3_OBJECT& source) {
        if (source.IsTypeOf(e3_TYPE_RENDERABLE))
            visit(static_cast<e3_RENDERABLE&>(source));
    });
}

// What the evaluated mesh answers, or nothing without one.
template<class Ask> auto AskMesh(e3_RENDERABLE2& object, e3_CONTEXT* context, const Ask& ask)
{
    const e3_PTR<e3_MESH> mesh(object.EvaluateMesh(e3_CLONE_SELF, context));
    // Without a mesh the answer is the zero value of whatever ask returns: false for a hit test, 0
    // for a number of points.
    return mesh ? ask(*mesh) : decltype(ask(*mesh)){};
}

// A number for all that a mesh has but where its points are.
uint64_t GetShapeCode(const e3_MESH& mesh)
{
    // The code so far goes into each step, so the order of values counts. The multiplier is odd
    // and the shift can be undone, so two different values mixed into the same code never give the
    // same result.
    const auto mix = [](uint64_t& code, uint64_t value) {
        code = (code ^ value) * 0x9E3779B97F4A7C15;
        code ^= code >> 32;
    };
    // A material counts by its address: another material changes the code, an edit within the same
    // one doesn't.
    const auto word = [](const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); };
    uint64_t code = 0;
    for (const uint64_t value : {uint64_t(mesh.pointcount), uint64_t(mesh.defflags),
                                 word(mesh.material), uint64_t(mesh.fixedfacesize)})
        mix(code, value);

    std::vector<uint64_t> pieces;
    for (const MESHITEM& item : mesh.items) {
        // Points and tangents are left out because they change when a mesh merely moves or bends,
        // which must not count as a new shape.
        if (item.id == e3_ITEM_POINTS || item.id == e3_ITEM_TANGENTS || !item.buffer)
            continue;
        const uint32_t count = item.buffer->count, size = item.buffer->elemsize;
        mix(code, item.id);
        mix(code, count);
        // One slot for each piece, rounded up: 10 elements in pieces of 4 would need (10 + 3) / 4
        // = 3 slots.
        pieces.assign((count + E3_PIECE - 1) / E3_PIECE, 0);
        // Each piece starts from 0 and writes only its own slot. The slots are mixed in order
        // afterwards, so the code doesn't depend on which thread finishes first.
        e3Parallel(count, E3_PIECE, [&](uint32_t begin, uint32_t end) {
            uint64_t piece = 0;
            if (item.flags & e3_ITEMFLAG_LISTS) {
                // Corner and index share one value, the corner in the upper half: corner 2 with
                // index 5 gives 0x0000000200000005. Lists of equal indices but different corners
                // thus differ.
                item.VisitIndices(begin, end, [&](uint32_t, uint32_t corner, uint32_t index) {
                    mix(piece, uint64_t(corner) << 32 | index);
                });
            } else if (item.id ==
                       e3_ITEM_FACEFLAGS) { // cutting into triangles sets the mark of holes
                for (const uint32_t flags : item.Elements<uint32_t>().subspan(begin, end - begin))
                    mix(piece, flags & ~e3_FACE_HASHOLES);
            } else {
                const char* const bytes = static_cast<const char*>(item.buffer->data);
                // Takes 8 bytes at a time, and the rest at the end is padded with zeros: 12 bytes
                // are read as 8 and 4. memcpy spares the data from having to be aligned to 8.
                for (size_t at = size_t(begin) * size; at < size_t(end) * size; at += 8) {
                    uint64_t value = 0;
                    memcpy(&value, bytes + at, std::min<size_t>(8, size_t(end) * size - at));
                    mix(piece, value);
                }
            }
            pieces[begin / E3_PIECE] = piece;
        });
        for (const uint64_t piece : pieces)
            mix(code, piece);
    }
    return code;
}

} // namespace

// --- A renderable whose mesh is made when it is needed

e3_RENDERABLE2::~e3_RENDERABLE2() = default;

bool e3_RENDERABLE2::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_renderable2") || e3_RENDERABLE::IsTypeOf(name);
}

e3_TYPE e3_RENDERABLE2::GetType() { return e3_TYPE_RENDERABLE_WITH_MESH; }

bool e3_RENDERABLE2::IsTypeOf(e3_TYPE type)
{
    return type == e3_TYPE_RENDERABLE_WITH_MESH || e3_RENDERABLE::IsTypeOf(type);
}

// The mesh is marked as current afterwards: the update tells listeners of a change, and a modifier
// over this one passes that on to whom it stands on.
e3_MESH* e3_RENDERABLE2::EvaluateMesh(uint32_t flags, e3_CONTEXT* context)
{
    // While UpdateMesh runs, a request for the mesh gets the present one, or null, instead of
    // starting a second update within the first.
    if (!isUpdating && (!evaluatedMesh || !(cacheflags & e3_CACHE_EVALUATEDMESH))) {
        // Keeps this object alive if the update makes its last other owner let go.
        const e3_PTR<e3_RENDERABLE2> self = e3Share(this);
        isUpdating = true;
        try {
            UpdateMesh(context);
        } catch (const std::bad_alloc&) {
            // Running out of memory is reported to the scene and goes no further; the caller gets
            // whatever mesh is there.
            if (scene)
                scene->OnError(E3_OUTOFMEMORY);
        }
        isUpdating = false;
        // Set after a failed update too, so an existing mesh isn't rebuilt until the flag is
        // cleared again. With no mesh at all, each request tries anew.
        cacheflags |= e3_CACHE_EVALUATEDMESH;
    }
    return evaluatedMesh ? evaluatedMesh->EvaluateMesh(flags, context) : nullptr;
}

bool e3_RENDERABLE2::HitTest(e3_HITTEST* pick, const MATRIX3D* matrix)
{
    return AskMesh(*this, nullptr, [&](e3_MESH& mesh) { return mesh.HitTest(pick, matrix); });
}

E3RESULT e3_RENDERABLE2::PreRender(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix,
                                   RENDER_SPEC2& spec, e3_CONTEXT* context)
{
    return AskMesh(*this, context, [&](e3_MESH& mesh) {
        return mesh.PreRender(viewport, node, matrix, spec, context);
    });
}

E3RESULT e3_RENDERABLE2::Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix,
                                RENDER_SPEC& spec, e3_CONTEXT* context)
{
    return AskMesh(*this, context, [&](e3_MESH& mesh) {
        return mesh.Render(viewport, node, matrix, spec, context);
    });
}

bool e3_RENDERABLE2::GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT* context)
{
    return AskMesh(*this, context,
                   [&](e3_MESH& mesh) { return mesh.GetBoundingBox(box, matrix, context); });
}

uint32_t e3_RENDERABLE2::GetNumberOfPoints(e3_CONTEXT* context)
{
    return AskMesh(*this, context, [&](e3_MESH& mesh) { return mesh.GetNumberOfPoints(context); });
}

uint32_t e3_RENDERABLE2::GetNumberOfFaces(e3_CONTEXT* context)
{
    return AskMesh(*this, context, [&](e3_MESH& mesh) { return mesh.GetNumberOfFaces(nullptr); });
}

bool e3_RENDERABLE2::SortFaces()
{
    // Doesn't build a mesh just to sort it: without one the answer is true at once. The comma
    // makes the answer true whatever the mesh's own SortFaces returns.
    return !evaluatedMesh ||
           AskMesh(*this, nullptr, [&](e3_MESH& mesh) { return mesh.SortFaces(), true; });
}

// --- Modifiers

bool e3_MODIFIER::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_modifier") || e3_RENDERABLE2::IsTypeOf(name);
}

e3_TYPE e3_MODIFIER::GetType() { return e3_TYPE_MODIFIER; }

bool e3_MODIFIER::IsTypeOf(e3_TYPE type)
{
    return type == e3_TYPE_MODIFIER || e3_RENDERABLE::IsTypeOf(type);
}

int e3_MODIFIER::GetNumberOfWidgets() { return 0; }

e3_NODE* e3_MODIFIER::GetWidget(int) { return nullptr; }

bool e3_MODIFIER::SetWidget(int, e3_NODE*) { return false; }

bool e3_MODIFIER::SetScene(e3_SCENE* owner)
{
    VisitSources(*this, [&](e3_OBJECT& source) {
        // Only sources in the modifier's present scene move along; one that belongs elsewhere
        // stays. This compares with the old scene, so the base class must set the new one last.
        if (source.scene == scene)
            source.SetScene(owner);
    });
    if (evaluatedMesh)
        evaluatedMesh->SetScene(owner);
    return e3_RENDERABLE2::SetScene(owner);
}

bool e3_MODIFIER::FlushGeometryCache(uint32_t parts)
{
    if (evaluatedMesh)
        evaluatedMesh->FlushGeometryCache(parts);
    VisitSources(*this, [&](e3_OBJECT& source) { source.FlushGeometryCache(parts); });
    return true;
}

bool e3_MODIFIER::DestroyGeometryCache(uint32_t parts)
{
    if (evaluatedMesh)
        evaluatedMesh->DestroyGeometryCache(parts);
    VisitSources(*this, [&](e3_OBJECT& source) { source.DestroyGeometryCache(parts); });
    return true;
}

POINT3D e3_MODIFIER::GetPoint(uint32_t index)
{
    // Uses the mesh as it stands and doesn't evaluate it, so the point may be from before the last
    // change of a source.
    return evaluatedMesh ? evaluatedMesh->GetPoint(index) : POINT3D();
}

bool e3_MODIFIER::SetPoint(uint32_t index, const POINT3D& point)
{
    // Changes the evaluated mesh only, not the sources, and fails when there is no mesh yet.
    return evaluatedMesh && evaluatedMesh->SetPoint(index, point);
}

uint32_t e3_MODIFIER::Animate(float time, uint32_t animateFlags)
{
    uint32_t changes = e3_GENERIC::Animate(time, animateFlags);
    VisitSources(*this, [&](e3_OBJECT& source) { changes |= source.Animate(time, animateFlags); });
    return changes;
}

bool e3_MODIFIER::PostProcess(e3_NODE* node, e3_CONTEXT* context)
{
    bool isDone = true;
    // &= doesn't stop at the first false, so the remaining sources are still processed after one
    // fails. Without sources the result is true.
    VisitSources(*this, [&](e3_OBJECT& source) { isDone &= source.PostProcess(node, context); });
    return isDone;
}

uint32_t e3_MODIFIER::IsMaterialUsed(e3_MATERIAL* material, uint32_t count)
{
    return AskMesh(*this, nullptr,
                   [&](e3_MESH& mesh) { return mesh.IsMaterialUsed(material, count); });
}

bool e3_MODIFIER::GetUsedMaterialsList(e3_COLLECTION* list, uint32_t listFlags)
{
    return AskMesh(*this, nullptr,
                   [&](e3_MESH& mesh) { return mesh.GetUsedMaterialsList(list, listFlags); });
}

int e3_MODIFIER::ReplaceMaterials()
{
    VisitRenderables(*this, [](e3_RENDERABLE& source) { source.ReplaceMaterials(); });
    if (evaluatedMesh)
        evaluatedMesh->ReplaceMaterials();
    return 1;
}

E3RESULT e3_MODIFIER::SetMaterial(e3_MATERIAL* material)
{
    VisitRenderables(*this, [&](e3_RENDERABLE& source) { source.SetMaterial(material); });
    // The mesh made earlier gets the material as well, so the change doesn't have to wait for the
    // next update.
    if (evaluatedMesh)
        evaluatedMesh->SetMaterial(material);
    return 1;
}

// --- Sources

bool e3_MODIFIER::CanBeSource(e3_OBJECT* object)
{
    // Limits the walk, which would otherwise never end if the sources formed a ring without this
    // modifier in it. Anything still unfinished after 100 levels is refused.
    constexpr int LONGEST = 100;
    // Walks the sources level by level, and a set keeps one shared by several modifiers from being
    // followed twice in a level. If A stands on B and B on this modifier, the levels are A, B,
    // this, and A is refused. A null object is accepted.
    std::unordered_set<e3_OBJECT*> level{object}, next;
    for (int length = 0; length < LONGEST; ++length) {
        for (e3_OBJECT* candidate : level) {
            if (candidate == this)
                return false;
            if (candidate && candidate->IsTypeOf(e3_TYPE_MODIFIER))
                VisitSources(static_cast<e3_MODIFIER&>(*candidate),
                             [&](e3_OBJECT& source) { next.insert(&source); });
        }
        if (next.empty())
            return true;
        // Moves on to the next level and leaves next empty for collecting the one after.
        level = std::exchange(next, {});
    }
    return false;
}

void e3_MODIFIER::Replace(e3_PTR<e3_OBJECT>& source, e3_OBJECT* object)
{
    // The old source is held until the end of the function, so it still exists when
    // RemoveRefTarget is called on it. Passing the same object again removes the link and adds it
    // back.
    const e3_PTR<e3_OBJECT> old = std::exchange(source, e3Share(object));
    if (old)
        old->RemoveRefTarget(this);
    if (object)
        object->AddRefTarget(this);
}

void e3_MODIFIER::Expire(e3_WORD parameter)
{
    // Cleared before the notification, so a listener that asks for the mesh right away gets a new
    // one.
    cacheflags &= ~e3_CACHE_EVALUATEDMESH;
    Notify(e3_MSG_GEOMETRY, parameter);
}

void e3_MODIFIER::OnSourceChanged()
{
    // Makes the next HasNewShape compute the code again, even if the number of points is the same
    // as before.
    shapePoints = NONE;
    Expire(static_cast<uint32_t>(-1));
}

bool e3_MODIFIER::HasNewShape(const e3_MESH& sourceMesh)
{
    // An equal number means that the shape was already examined since the last change of a source,
    // so the costly code is spared. After OnSourceChanged, a mesh of 8 points is examined once; if
    // only its points moved, the code is the same and the answer is false.
    if (std::exchange(shapePoints, sourceMesh.pointcount) == sourceMesh.pointcount)
        return false;
    const uint64_t code = GetShapeCode(sourceMesh);
    return std::exchange(shapeCode, code) != code;
}

// --- Files

E3RESULT e3_MODIFIER::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->NewChunk(CHUNK_BASE);
    E3RESULT result = e3_OBJECT::Save(stream, context);
    stream->CloseChunk();
    const auto put = [&](uint16_t id, int index, e3_REFSOURCE* object) {
        // Empty places are skipped but the index is kept: with sources at 0 and 2, Load sets just
        // these two. After a failure nothing more is written, and that failure is returned.
        if (!object || result < 0)
            return;
        stream->NewChunk(id);
        stream->WriteWord(static_cast<uint16_t>(index));
        result = stream->Put(object, context, CHUNK_REFERENCE);
        stream->CloseChunk();
    };
    // Sources are written before widgets, so loading sets them in that order too.
    for (int i = 0; i < GetNumberOfSources(); ++i)
        put(CHUNK_SOURCE, i, GetSource(i));
    for (int i = 0; i < GetNumberOfWidgets(); ++i)
        put(CHUNK_WIDGET, i, GetWidget(i));
    return result < 0 ? result : 1;
}

// A widget that can't be had is set as null, so that a class which counts places can keep its
// place.
E3RESULT e3_MODIFIER::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    while (stream->CanReadChunk()) {
        const int id = stream->OpenChunk(nullptr);
        if (id == CHUNK_BASE)
            e3_OBJECT::Load(stream, context);
        // Stays -1 for other chunks, which keeps the loop below from looking for references in
        // them.
        const int index = id == CHUNK_SOURCE || id == CHUNK_WIDGET ? stream->ReadWord() : -1;
        while (index >= 0 && stream->CanReadChunk()) {
            if (stream->OpenChunk(nullptr) == CHUNK_REFERENCE) {
                if (id == CHUNK_WIDGET)
                    SetWidget(index, e3GetLink<e3_NODE>(stream, context).get());
                else if (const auto source = e3GetReference<e3_OBJECT>(stream, context))
                    SetSource(index, source);
            }
            stream->CloseChunk();
        }
        stream->CloseChunk();
    }
    return 1;
}
