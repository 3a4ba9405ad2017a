/*
 * Turns a coarse cage into a smooth mesh and keeps it up to date as the cage moves. UpdateMesh
 * evaluates the source and either makes everything anew through MakeMesh and Divide or, when only
 * points have moved, sends them through the kept passes with MovePoints. So passes, cagePoints and
 * evaluatedMesh belong together; a new source or level empties passes, which forces the long way.
 * The rest draws the cage over a selected mesh, hands some conversions and the separation on to
 * the source, and stores the level in files.
 */
#include "Animation/E3GCSubd.h"

#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPropertyInfo.h"
#include "Mesh/E3GCConvert.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCDriver.h"
#include "View/E3GCViewport.h"

#include <strings.h>

namespace
{

enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_LEVEL = 0x1001,
};

// Save leaves out a level equal to USUALLEVEL, and Load then keeps the one a new object has, so
// this must agree with the initial value of the member level.
constexpr uint32_t USUALLEVEL = 2, HIGHESTLEVEL = 16;

// Each pass makes four times as many faces. A mesh of more than these would take gigabytes, so the
// passes end before.
constexpr uint64_t MOSTFACES = 4'000'000;

// Shows a text in the status line for as long as it exists.
class STATUS
{
public:
    STATUS(e3_CONTEXT* context, int text) : context(context)
    {
        if (!context)
            return;
        // The destructor puts this text back. Both texts go through %s so that percent signs in
        // them aren't read as formats.
        context->GetStatusText(MAINPART, previous, std::size(previous));
        context->SetStatusText(MAINPART, L"%s", Lstr(text));
    }
    STATUS(const STATUS&) = delete;
    ~STATUS()
    {
        if (context)
            context->SetStatusText(MAINPART, L"%s", previous);
    }

private:
    static constexpr int MAINPART = -1;

    e3_CONTEXT* const context;
    wchar_t previous[128] = L"";
};

// Converts a cage with polygons or holes into one that can be divided, while this exists.
class DIVISIBLE
{
public:
    explicit DIVISIBLE(TOBJ3D& cage) : cage(cage)
    {
        // One unfit face is enough to convert the whole cage. Faces of fewer than three corners
        // pass here, since sdDOBJ takes them and gives them only a point.
        const auto isWhole = [&](uint32_t face) {
            return cage.GetFaceSize(face) <= 4 && !(cage.GetFaceFlags(face) & e3_FACE_HOLE);
        };
        for (uint32_t face = 0; face < cage.facecount && !isConverted; ++face)
            isConverted = !isWhole(face);
        if (!isConverted)
            return;
        record.maxfacesize = 4;
        record.flags = e3_CONVERT_CAGES | e3_CONVERT_COLORS | e3_CONVERT_ALLTEXTURES |
                       e3_CONVERT_TEXTURES | e3_CONVERT_SOURCEPOINTS;
        hasFailed = !cage.Convert(&record, nullptr);
    }
    DIVISIBLE(const DIVISIBLE&) = delete;
    ~DIVISIBLE()
    {
        // Undoes only a conversion that succeeded. The converted mesh is meant for use while this
        // object lives.
        if (isConverted && !hasFailed)
            cage.PostConvert(&record);
    }

    TOBJ3D* Mesh() // null on failure
    {
        return !isConverted ? &cage : hasFailed ? nullptr : dynamic_cast<TOBJ3D*>(record.result);
    }

    // Where the mesh's points are in the cage; empty for the same places.
    std::vector<uint32_t> Places()
    {
        // Mesh() must have been found not null before. The places are copied because cagePoints
        // outlives the conversion.
        const MESHITEM* const item = isConverted ? Mesh()->GetItem(e3_ITEM_SOURCEPOINTS) : nullptr;
        const auto places = item ? item->Elements<uint32_t>() : std::span<uint32_t>();
        return {places.begin(), places.end()};
    }

private:
    TOBJ3D& cage;
    e3_CONVERT record;
    bool isConverted = false, hasFailed = false;
};

} // namespace

e3_SUBD::~e3_SUBD() { Replace(source, nullptr); }

void e3_SUBD::DeleteThis() { delete this; }

const char* e3_SUBD::GetInterfaceName() { return "e3_subd"; }

bool e3_SUBD::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_subd") || e3_MODIFIER::IsTypeOf(name);
}

const char* e3_SUBD::GetNamePrefix() { return "SubD"; }

int e3_SUBD::OnNotify(e3_REFSOURCE* notifier, uint32_t message, e3_WORD)
{
    // The passes aren't dropped here: UpdateMesh learns from HasNewShape whether the tables still
    // fit.
    if (notifier == source && (message == e3_MSG_GEOMETRY || message == e3_MSG_SOURCECHANGED))
        OnSourceChanged();
    return 0;
}

// --- Source and level

int e3_SUBD::GetNumberOfSources() { return 1; }

e3_OBJECT* e3_SUBD::GetSource(int index) { return index == 0 ? source.get() : nullptr; }

bool e3_SUBD::SetSource(int index, e3_OBJECT* object)
{
    if (index != 0)
        return false;
    if (object == source)
        return true;
    if (!CanBeSource(object))
        return false;
    Notify(e3_MSG_SOURCECHANGING, 0);
    Replace(source, object);
    // The tables describe the old source's faces, so they can't serve the new one even if the
    // numbers of points agree.
    passes.clear();
    Expire(0);
    Notify(e3_MSG_SOURCECHANGED, 0);
    return true;
}

e3_WORD e3_SUBD::SetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    // A level out of range isn't clamped but left to the base class, as is any other id.
    if (id != e3_PARAM_SUBDLEVEL || value < 1 || value > HIGHESTLEVEL)
        return e3_MODIFIER::SetParam(id, value, type);
    if (value != level) {
        level = static_cast<uint32_t>(value);
        passes.clear();
        Expire(0);
    }
    return 1;
}

e3_WORD e3_SUBD::GetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    return id == e3_PARAM_SUBDLEVEL ? level : e3_MODIFIER::GetParam(id, value, type);
}

E3RESULT e3_SUBD::QueryInfo(e3_XMLNODE* node, uint32_t)
{
    constexpr int PARAMETERS = 2927, LEVEL = 2920; // language texts
    e3_XMLNODE* const category = AddCategory(AddProperties(node), Lstr(PARAMETERS));
    // The texts repeat USUALLEVEL, 1 and HIGHESTLEVEL and must change along with them.
    AddProperty(category, {e3_PARAM_SUBDLEVEL, LEVEL, "int", "2", "1", "16"});
    return 1;
}

// --- The smooth mesh

E3RESULT e3_SUBD::UpdateMesh(e3_CONTEXT* context)
{
    const e3_PTR<e3_MESH> shape(source ? source->EvaluateMesh(e3_CLONE_SELF, nullptr) : nullptr);
    auto* const cage = dynamic_cast<TOBJ3D*>(shape.get());
    if (!cage) {
        evaluatedMesh = nullptr;
        return E3_NOTHING;
    }
    const bool hasNewShape = HasNewShape(*cage);
    // MovePoints writes as many points as the last pass makes, so the mesh must have exactly that
    // many. Without passes, as when Divide had to take the cage itself, the mesh is made anew each
    // time.
    if (!hasNewShape && !passes.empty() && evaluatedMesh &&
        evaluatedMesh->pointcount == passes.back().GetPointCount()) {
        MovePoints(cage->points);
        return 1;
    }
    evaluatedMesh = nullptr;
    passes.clear();
    return MakeMesh(*cage, context) ? 1 : E3_FAILED;
}

bool e3_SUBD::MakeMesh(TOBJ3D& cage, e3_CONTEXT* context)
{
    constexpr uint32_t LARGE = 1000;
    constexpr int SUBDIVIDING = 94; // language text
    const STATUS status(cage.facecount > LARGE ? context : nullptr, SUBDIVIDING);
    // Must live until the end of the method: Divide and the material below read the converted
    // mesh, which the destructor gives back.
    DIVISIBLE divisible(cage);
    if (!divisible.Mesh())
        return false;
    cagePoints = divisible.Places();
    Divide(*divisible.Mesh());
    evaluatedMesh->material = divisible.Mesh()->material;
    if (scene)
        evaluatedMesh->PostProcess(nullptr, context);
    return true;
}

// The meshes between the passes lie in arenas of their own, which go with them.
void e3_SUBD::Divide(TOBJ3D& cage)
{
    e3_PTR<TOBJ3D> mesh = e3Share(&cage);
    // Stops early rather than fail. A cage of 1000 quadrilaterals has 1,024,000 faces after five
    // passes, and a sixth would exceed MOSTFACES, so higher levels give the same as 5. For a cube
    // at level 2 the faces go 6, 24, 96 and the points 8, 26, 98.
    while (passes.size() < level && 4 * uint64_t(mesh->facecount) <= MOSTFACES) {
        sdDOBJ pass(mesh);
        const e3_PTR<TOBJ3D> next(new TOBJ3D(nullptr));
        next->SetScene(scene);
        next->SetArena(e3Take(e3_MEM::Create()).get());
        next->flags |= e3_FLAG_AUXILIARY;
        // A failed pass isn't kept, but those before it still give a result.
        if (!pass.PrepareData() || !pass.MakeMesh(next))
            break;
        passes.push_back(std::move(pass));
        mesh = next;
    }
    if (passes.empty()) { // it is too large, or there is nothing to divide
        evaluatedMesh = e3Take(cage.Clone(e3_CLONE_SHARE));
        return;
    }
    mesh->flags &= ~e3_FLAG_AUXILIARY;
    mesh->meshopts |= e3_MESHOPT_MOVING;
    // Each face has made its own texture points along its sides, so neighbours may hold equal
    // ones, which are welded. The points themselves must keep their numbers, since MovePoints
    // writes them by the tables.
    if (mesh->texcount)
        mesh->Optimize(MESH_OPTIMIZE_WELDTEXPOINTS);
    evaluatedMesh = mesh;
}

void e3_SUBD::MovePoints(const POINT3D* from)
{
    // The points may be shared with another mesh, so this one needs its own array before they are
    // overwritten.
    if (!evaluatedMesh->UnShareItem(e3_ITEM_POINTS, TOBJ3D::COPY))
        return;
    if (!cagePoints.empty()) {
        // The cage's points go into moved[1] because pass 0 writes to moved[0]; no pass may read
        // and write the same array. With three passes the points run from moved[1] to moved[0],
        // back to moved[1] and then into the mesh.
        moved[1].resize(cagePoints.size());
        for (size_t i = 0; i < cagePoints.size(); ++i)
            moved[1][i] = from[cagePoints[i]];
        from = moved[1].data();
    }
    for (size_t i = 0; i + 1 < passes.size(); ++i) {
        moved[i % 2].resize(passes[i].GetPointCount());
        passes[i].CalcPoints(from, moved[i % 2].data());
        from = moved[i % 2].data();
    }
    passes.back().CalcPoints(from, evaluatedMesh->points);
    evaluatedMesh->FlushGeometryCache(e3_CACHE_ONPOINTS);
}

// Before the first drawing the cage's box will do: the smooth mesh lies in it.
bool e3_SUBD::GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT* context)
{
    if (evaluatedMesh)
        return e3_MODIFIER::GetBoundingBox(box, matrix, context);
    return source && source->GetBoundingBox(box, matrix, context);
}

// The cage is an object of the scene like any other, and is flipped by itself.
bool e3_SUBD::Flip(uint32_t mode)
{
    if (evaluatedMesh)
        evaluatedMesh->Flip(mode);
    return false;
}

// --- Drawing

E3RESULT e3_SUBD::Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix,
                         RENDER_SPEC& spec, e3_CONTEXT* context)
{
    const E3RESULT result = e3_MODIFIER::Render(viewport, node, matrix, spec, context);
    if (node->flags & e3_FLAG_SELECTED && spec.pass == RENDER_PASS_MAIN && scene &&
        scene->render->drawOptions & RENDER_DRAW_CONTROLMESH)
        DrawCage(viewport, node, matrix, spec, context);
    return result;
}

// Dashed lines between white points.
void e3_SUBD::DrawCage(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix,
                       const RENDER_SPEC& spec, e3_CONTEXT* context)
{
    constexpr uint32_t DASHES = 0x33333333, WHITE = 0xFFFFFF;
    const e3_PTR<e3_MESH> cage(source ? source->EvaluateMesh(e3_CLONE_SELF, nullptr) : nullptr);
    auto* const mesh = dynamic_cast<TOBJ3D*>(cage.get());
    if (!mesh)
        return;
    DRIVER3D* const driver = viewport->driver;
    RENDER_SPEC2 lines;
    static_cast<RENDER_SPEC&>(lines) = spec;
    lines.mode = RENDER_MODE_WIREFRAME;
    // The node lends its wire colour to the cage and gets its own back on the last line, so no
    // return may come between. Render has made sure that there is a scene.
    const uint32_t color = std::exchange(node->wireColor, scene->GetColor(SCENE_COLOR_CONTROLMESH));
    if (mesh->PreRender(viewport, node, matrix, lines, context) > 0) {
        driver->SetParam(DRIVER_STATE_PATTERN, DASHES, e3_VALUE_INT);
        mesh->Render(viewport, node, matrix, lines, context);
        // The pattern is a state of the driver and would otherwise dash what is drawn next.
        driver->SetParam(DRIVER_STATE_PATTERN, 0, e3_VALUE_INT);
    }
    driver->SetModelMatrix(matrix);
    driver->DrawMeshPoints(mesh, WHITE);
    driver->SetModelMatrix(nullptr);
    node->wireColor = color;
}

// --- Conversion and parts

bool e3_SUBD::Convert(e3_CONVERT* record, e3_CONTEXT* context)
{
    // PostConvert makes the same choice from the same record, so neither the flag nor the source
    // may change between the two calls.
    return source && record->flags & e3_CONVERT_CAGES ? source->Convert(record, context)
                                                      : e3_MODIFIER::Convert(record, context);
}

bool e3_SUBD::PostConvert(e3_CONVERT* record)
{
    return source && record->flags & e3_CONVERT_CAGES ? source->PostConvert(record)
                                                      : e3_MODIFIER::PostConvert(record);
}

// Each part of the cage gets a subdivision of its own.
e3_COLLECTION* e3_SUBD::Separate(uint32_t mode)
{
    if (!source || !source->IsTypeOf(e3_TYPE_RENDERABLE))
        return nullptr;
    e3_COLLECTION* const parts = static_cast<e3_RENDERABLE*>(source.get())->Separate(mode);
    for (int i = 0; parts && i < parts->count; ++i) {
        const e3_PTR<e3_OBJECT> part(static_cast<e3_OBJECT*>(parts->items[i]));
        auto* const smooth = new e3_SUBD;
        smooth->SetScene(scene);
        smooth->level = level;
        smooth->SetSource(0, part);
        parts->AtPut(i, smooth);
    }
    return parts;
}

// --- Files

E3RESULT e3_SUBD::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->NewChunk(CHUNK_BASE);
    const E3RESULT result = e3_MODIFIER::Save(stream, context);
    stream->CloseChunk();
    if (level != USUALLEVEL) {
        stream->NewChunk(CHUNK_LEVEL);
        stream->WriteWord(static_cast<uint16_t>(level));
        stream->CloseChunk();
    }
    return result;
}

E3RESULT e3_SUBD::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    while (stream->CanReadChunk()) {
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_BASE:
            e3_MODIFIER::Load(stream, context);
            break;
        case CHUNK_LEVEL:
            // A level out of range is ignored and the present one stays. Chunks of other kinds are
            // just closed.
            if (const uint32_t stored = stream->ReadWord(); stored >= 1 && stored <= HIGHESTLEVEL)
                level = stored;
            break;
        }
        stream->CloseChunk();
    }
    return 1;
}
