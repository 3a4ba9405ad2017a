// How a scene is saved and loaded. Its model is always saved, and on request also what it looks
// like: render settings, clip plane and all views.
#include "Animation/E3GCControl.h"
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCParam.h"
#include "Graph/E3GCPointer.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCRender.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCLayer.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace
{

enum : uint16_t {
    CHUNK_NODE = 0x100, // the scene as a node, with its tree
    CHUNK_CONSTANTAMBIENT = 0x1001,
    CHUNK_CONSTANTLIGHT = 0x1002,
    CHUNK_UNITSCALE = 0x1003,
    CHUNK_RANGE = 0x1004,
    CHUNK_MAINRANGE = 0x1005,
    CHUNK_ACTIVERANGE = 0x1006,
    CHUNK_MATERIAL = 0x1007,
    CHUNK_DEFAULTMATERIAL = 0x1008,
    CHUNK_CAMERA = 0x1009, // these two are in a viewport, too
    CHUNK_OWNCAMERA = 0x100A,
    CHUNK_LAYER = 0x100B,
    CHUNK_VIEWPORT = 0x100D,
    CHUNK_RENDER = 0x100E,
    CHUNK_ACTIVEVIEWPORT = 0x100F,
    CHUNK_VALUE1068 = 0x101D,
    CHUNK_FLOORPLANE = 0x101F,
    CHUNK_CLIPPLANE = 0x1020,

    CHUNK_CLIPMATRIX = 0x1021,
    CHUNK_CLIPCORNER = 0x1022,

    CHUNK_RENDEROPTION = 0x1024,

    CHUNK_RENDERTYPE = 0x1010,
    CHUNK_VIEWLAYER = 0x101B,
    CHUNK_MODE1 = 0x101C,
    CHUNK_PLACE = 0x101E,
    CHUNK_PARAMS = 0x1023,
    CHUNK_MODE2 = 0x1026,
    CHUNK_VIEWNAME = 0x1027,
    CHUNK_STEP = 0x1028,
    CHUNK_STEPOBJECT = 0x1029,
};

// What a view shows differently from the render settings; below 0: nothing, and not saved.
constexpr std::pair<uint16_t, int e3_VIEWPORT::*> DISPLAYS[] = {
    {0x1011, &e3_VIEWPORT::showHidden},   {0x1012, &e3_VIEWPORT::gridMode},
    {0x1013, &e3_VIEWPORT::showBounds},   {0x1014, &e3_VIEWPORT::showLights},
    {0x1015, &e3_VIEWPORT::extraSwitch1}, {0x1016, &e3_VIEWPORT::showBones},
    {0x1017, &e3_VIEWPORT::showSprites},  {0x1018, &e3_VIEWPORT::extraSwitch2},
    {0x1019, &e3_VIEWPORT::showAxis},     {0x101A, &e3_VIEWPORT::showNodeAxis},
    {0x1025, &e3_VIEWPORT::extraValue},
};

constexpr float RENDER::*RENDERFLOATS[] = {
    &RENDER::smoothAngle,       &RENDER::defaultGlossiness, &RENDER::defaultSpecularStrength,
    &RENDER::defaultReflection, &RENDER::outlineWidth,      &RENDER::outlineAngle,
    &RENDER::outlineAngle, // twice
};

// Bits 1 and up of the saved switches. Bit 0 is the one of switches2.
constexpr uint32_t SWITCHES[] = {
    RENDER_SWITCH_OWNLIGHTS,        RENDER_SWITCH_BOUNDS,        RENDER_SWITCH_LIGHTS,
    RENDER_SWITCH_SMOOTH,           RENDER_SWITCH_STOREDNORMALS, RENDER_SWITCH_NOTRANSPARENCY,
    RENDER_SWITCH_DEFAULTMATERIALS, RENDER_SWITCH_VERTEXCROSSES, RENDER_SWITCH_BONES,
    RENDER_SWITCH_SPRITES,          RENDER_SWITCH_AXIS,          RENDER_SWITCH_TEXTURES,
    RENDER_SWITCH_HIGHLIGHTS,
};

void SetBits(uint32_t& word, uint32_t bits, bool on) { word = on ? word | bits : word & ~bits; }

template<class Write> void WriteChunk(e3_STREAM* stream, uint16_t id, Write write)
{
    stream->NewChunk(id);
    write();
    stream->CloseChunk();
}

void cond_WriteInt(e3_STREAM* stream, int value, uint16_t id)
{
    if (value >= 0)
        WriteChunk(stream, id, [&] { stream->WriteLong(static_cast<uint32_t>(value)); });
}

RENDER_MODE GetRenderMode(uint32_t value)
{
    return value < RENDER_MODE_COUNT ? static_cast<RENDER_MODE>(value) : RENDER_MODE_DEFAULT;
}

// --- Render settings and clip plane

void SaveRender(e3_STREAM* stream, const RENDER& render)
{
    const uint8_t bytes[] = {static_cast<uint8_t>(render.renderType),
                             static_cast<uint8_t>(render.lightScheme),
                             static_cast<uint8_t>(render.gridMode), render.gridSize};
    stream->Write(bytes, sizeof bytes);
    for (float RENDER::*const member : RENDERFLOATS)
        stream->WriteFloat(render.*member);
    stream->_WriteData(render.extraColorAmounts, 4, 4);
    stream->_WriteData(render.extraColors, 4, 4);
    uint32_t switches = render.switches2 & RENDER_SWITCH2_SHOWHIDDEN ? 1 : 0;
    for (size_t i = 0; i < std::size(SWITCHES); ++i)
        SetBits(switches, 2u << i, render.switches & SWITCHES[i]);
    stream->WriteLong(switches);
    if (render.optionByte3)
        WriteChunk(stream, CHUNK_RENDEROPTION, [&] { stream->WriteWord(render.optionByte3); });
}

void LoadRender(e3_STREAM* stream, RENDER& render)
{
    uint8_t bytes[4] = {};
    stream->Read(bytes, sizeof bytes);
    render.renderType = GetRenderMode(bytes[0]);
    render.lightScheme = static_cast<int8_t>(bytes[1]);
    render.gridMode = bytes[2];
    render.gridSize = bytes[3];
    for (float RENDER::*const member : RENDERFLOATS)
        render.*member = stream->ReadFloat();
    stream->_ReadData(render.extraColorAmounts, 4, 4);
    stream->_ReadData(render.extraColors, 4, 4);
    const uint32_t switches = stream->ReadLong();
    SetBits(render.switches2, RENDER_SWITCH2_SHOWHIDDEN, switches & 1);
    for (size_t i = 0; i < std::size(SWITCHES); ++i)
        SetBits(render.switches, SWITCHES[i], switches & 2u << i);
    SetBits(render.switches, RENDER_SWITCH_CLIPPLANE, false); // until it comes
    while (stream->CanReadChunk()) {
        if (stream->OpenChunk(nullptr) == CHUNK_RENDEROPTION)
            render.optionByte3 = static_cast<uint8_t>(stream->ReadWord());
        stream->CloseChunk();
    }
}

TOBJ3D* GetSquare(e3_NODE* clipPlane)
{
    auto* const mesh =
        clipPlane ? static_cast<TOBJ3D*>(clipPlane->CastObject(e3_TYPE_MESH)) : nullptr;
    return mesh && mesh->pointcount >= 4 ? mesh : nullptr;
}

void SaveClipPlane(e3_STREAM* stream, e3_NODE* node)
{
    if (node->localMatrix)
        node->localMatrix->Save(stream, CHUNK_CLIPMATRIX, false);
    if (const TOBJ3D* const square = GetSquare(node))
        WriteChunk(stream, CHUNK_CLIPCORNER, [&] { stream->WriteFloat(square->points[0].x); });
}

void LoadClipPlane(e3_STREAM* stream, e3_NODE* node)
{
    node->SetMatrix(nullptr, false); // the identity isn't saved
    TOBJ3D* const square = GetSquare(node);
    while (stream->CanReadChunk()) {
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_CLIPMATRIX: {
            MATRIX3D matrix;
            matrix.Load(stream);
            node->SetMatrix(&matrix, false);
            break;
        }
        case CHUNK_CLIPCORNER: {
            const float half = -stream->ReadFloat(); // as on the corners that lie opposite
            for (int i = 0; square && i < 4; ++i) {
                square->points[i].x = i == 1 || i == 2 ? half : -half;
                square->points[i].y = i < 2 ? half : -half;
            }
            break;
        }
        }
        stream->CloseChunk();
    }
    if (square)
        square->PostProcess(nullptr, nullptr);
}

// --- Viewports

E3RESULT SaveStep(e3_STREAM* stream, e3_CONTEXT* context, const e3_VIEWPORTSTEP& step)
{
    E3RESULT result = 1;
    WriteChunk(stream, CHUNK_STEP, [&] {
        if (step.object)
            result = stream->Put(step.object, context, CHUNK_STEPOBJECT);
    });
    return result;
}

E3RESULT SaveViewport(e3_STREAM* stream, e3_CONTEXT* context, const e3_VIEWPORT& viewport)
{
    E3RESULT result = 1;
    const auto put = [&](e3_REFSOURCE* object, uint16_t id) {
        if (object && result >= 0)
            result = stream->Put(object, context, id);
    };
    put(viewport.cameraNode, CHUNK_CAMERA);
    put(viewport.ownCamera, CHUNK_OWNCAMERA);
    put(viewport.layer, CHUNK_VIEWLAYER);
    viewport.viewName.Save(stream, CHUNK_VIEWNAME);
    cond_WriteInt(stream, static_cast<int>(viewport.renderType), CHUNK_RENDERTYPE);
    for (const auto& [id, member] : DISPLAYS)
        cond_WriteInt(stream, viewport.*member, id);
    if (viewport.mode != e3_VIEWPORT_MODEL)
        WriteChunk(stream, viewport.mode == e3_VIEWPORT_MODE1 ? CHUNK_MODE1 : CHUNK_MODE2, [] {});
    WriteChunk(stream, CHUNK_PLACE, [&] {
        for (const int value : {viewport.left, viewport.top, viewport.width, viewport.height})
            stream->WriteLong(static_cast<uint32_t>(value));
    });
    if (viewport.params && viewport.params->GetCount())
        put(viewport.params, CHUNK_PARAMS);
    for (e3_VIEWPORTSTEP* step : e3Each<e3_VIEWPORTSTEP>(viewport.steps))
        if (result >= 0)
            result = SaveStep(stream, context, *step);
    return result;
}

void LoadStep(e3_STREAM* stream, e3_CONTEXT* context, e3_VIEWPORTSTEP* step)
{
    while (stream->CanReadChunk()) {
        if (stream->OpenChunk(nullptr) == CHUNK_STEPOBJECT && step)
            step->object = e3GetReference<e3_REFSOURCE>(stream, context);
        stream->CloseChunk();
    }
}

// A scene that a file is added to keeps its own name, values, look, section and view.
bool IsAdded(const TSCENE3D& scene) { return scene.sceneFlags & SCENE_FLAG_LOADING; }

void AddTree(TSCENE3D* scene, e3_STREAM* stream, e3_CONTEXT* context)
{
    const e3_PTR<e3_NODE> top(new e3_NODE(scene)); // in place of the saved scene
    top->Load(stream, context);
    while (top->firstChild && scene->AddChild(top->firstChild)) {
    }
}

// A camera may be saved without the tree that it stood in.
e3_PTR<e3_NODE> GetCamera(e3_STREAM* stream, e3_CONTEXT* context, TSCENE3D* scene)
{
    e3_PTR<e3_NODE> node = e3GetLink<e3_NODE>(stream, context);
    if (node == scene)
        return nullptr;
    if (node && !node->parent)
        scene->AddChild(node);
    return node;
}

void LoadViewportPart(e3_STREAM* stream, e3_CONTEXT* context, TSCENE3D* scene,
                      e3_VIEWPORT& viewport, int id)
{
    constexpr uint32_t MAXSIZE = 0x7FFF;
    switch (id) {
    case CHUNK_OWNCAMERA:
        viewport.ownCamera = GetCamera(stream, context, scene);
        break;
    case CHUNK_VIEWLAYER:
        viewport.layer = e3GetReference<e3_LAYER>(stream, context);
        break;
    case CHUNK_PARAMS:
        viewport.params = e3GetReference<e3_PARAM>(stream, context);
        break;
    case CHUNK_VIEWNAME:
        viewport.viewName.Load(stream);
        break;
    case CHUNK_RENDERTYPE:
        viewport.renderType = GetRenderMode(stream->ReadLong());
        break;
    case CHUNK_MODE1:
        viewport.mode = e3_VIEWPORT_MODE1;
        break;
    case CHUNK_MODE2:
        viewport.mode = e3_VIEWPORT_MODE2;
        break;
    case CHUNK_PLACE:
        viewport.left = static_cast<int>(stream->ReadLong());
        viewport.top = static_cast<int>(stream->ReadLong());
        viewport.width = static_cast<int>(std::min(stream->ReadLong(), MAXSIZE));
        viewport.height = static_cast<int>(std::min(stream->ReadLong(), MAXSIZE));
        break;
    case CHUNK_STEP:
        LoadStep(stream, context, viewport.AddStep(-1));
        break;
    default:
        for (const auto& [displayId, member] : DISPLAYS)
            if (displayId == id)
                viewport.*member = static_cast<int>(stream->ReadLong());
    }
}

// The camera makes the viewport.
e3_VIEWPORT* MakeViewport(e3_NODE* camera, TSCENE3D* scene, bool isActive)
{
    e3_VIEWPORT* const active = scene->activeViewport;
    e3_VIEWPORT* const viewport = scene->CreateViewport(camera, 32, 32, e3_VIEWPORT_MODEL);
    scene->activeViewport = active;
    if (viewport && isActive)
        scene->ActivateViewport(viewport);
    return viewport;
}

E3RESULT LoadViewport(e3_STREAM* stream, e3_CONTEXT* context, TSCENE3D* scene, bool isActive)
{
    e3_VIEWPORT* viewport = nullptr;
    E3RESULT result = 1;
    while (result > 0 && stream->CanReadChunk()) {
        const int id = stream->OpenChunk(nullptr);
        if (viewport) {
            LoadViewportPart(stream, context, scene, *viewport, id);
        } else if (id == CHUNK_CAMERA) {
            const e3_PTR<e3_NODE> camera = GetCamera(stream, context, scene);
            if (camera && !(viewport = MakeViewport(camera, scene, isActive)))
                result = E3_OUTOFMEMORY;
        }
        stream->CloseChunk();
    }
    if (viewport && viewport->mode == e3_VIEWPORT_MODEL && IsAdded(*scene))
        scene->DeleteViewport(viewport, true);
    return result;
}

// --- What the scene owns

template<class T> bool Has(e3_COLLECTION* list, const e3_PTR<T>& item)
{
    return list && item && list->IndexOf(item.get()) >= 0;
}

// Clips that come in, and the scene's own ones of the same names, which take their keys.
using CLIPS = std::unordered_map<e3_MAINRANGE*, e3_MAINRANGE*>;

void TakeRange(TSCENE3D* scene, CLIPS& joined, e3_PTR<e3_MAINRANGE> range)
{
    if (!range || Has(scene->ranges, range))
        return;
    if (e3_MAINRANGE* const own = scene->GetRange(range->name.GetBuffer());
        own && IsAdded(*scene)) {
        own->start = std::min(own->start, range->start);
        own->end = std::max(own->end, range->end);
        joined[range.get()] = own;
        return;
    }
    if (!scene->ranges)
        scene->ranges = e3_COLLECTION::Create();
    range->scene = scene;
    scene->ranges->Insert(range.release());
}

// What came in moves with the clip that is active here.
void JoinClips(TSCENE3D* scene, e3_STREAM* stream, const CLIPS& joined)
{
    for (e3_REFSOURCE* object : e3Each<e3_REFSOURCE>(stream->GetObjectTable())) {
        auto* const controller = dynamic_cast<e3_BASECONTROL*>(object);
        if (!controller)
            continue;
        for (e3_RANGE* keys : e3Each<e3_RANGE>(controller->ranges))
            if (const auto clips = joined.find(keys->mainRange); clips != joined.end()) {
                --clips->first->uses;
                ++clips->second->uses;
                keys->mainRange = e3Share(clips->second);
            }
        if (scene->activeRange)
            controller->ActivateRange(controller->GetRange(scene->activeRange));
    }
}

void TakeMaterial(TSCENE3D* scene, e3_PTR<MATERIAL3D> material)
{
    if (material && !Has(scene->materials, material))
        scene->materials->Insert(material.release());
}

// Objects that were there before may show the previous one.
void TakeDefaultMaterial(TSCENE3D* scene, e3_PTR<MATERIAL3D> material)
{
    if (!material || Has(scene->materials, material))
        return;
    e3_PTR<MATERIAL3D> previous(std::exchange(scene->defaultMaterial, material.release()));
    scene->materials->AtPut(0, scene->defaultMaterial);
    if (!scene->CanDeleteMaterial(previous))
        scene->materials->Insert(previous.release());
}

// Meshes only point at their materials, and a damaged file need not list them.
void TakeOtherMaterials(TSCENE3D* scene, e3_STREAM* stream)
{
    const std::unordered_set<void*> listed(scene->materials->items,
                                           scene->materials->items + scene->materials->count);
    for (e3_REFSOURCE* object : e3Each<e3_REFSOURCE>(stream->GetObjectTable()))
        if (auto* const material = dynamic_cast<MATERIAL3D*>(object);
            material && !listed.contains(material))
            scene->materials->Insert(e3Share(material).release());
}

// The view of a file that was saved without views.
E3RESULT MakeFirstView(TSCENE3D* scene, const e3_PTR<e3_NODE>& camera,
                       const e3_PTR<e3_NODE>& ownCamera)
{
    for (const e3_PTR<e3_NODE>& node : {camera, ownCamera})
        if (node && !node->parent)
            scene->AddChild(node);
    e3_VIEWPORT* const viewport = scene->CreateViewport(camera, 0, 0, e3_VIEWPORT_MODEL);
    if (!viewport)
        return E3_OUTOFMEMORY;
    if (ownCamera)
        viewport->ownCamera = ownCamera;
    return 1;
}

} // namespace

E3RESULT TSCENE3D::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    return SaveAll(stream, context, context && context->GetValueI(nullptr, "viewports", 0));
}

E3RESULT TSCENE3D::SaveAll(e3_STREAM* stream, e3_CONTEXT* context, bool withViews)
{
    E3RESULT result = 1;
    const auto put = [&](e3_REFSOURCE* object, uint16_t id) {
        if (object && result >= 0)
            result = stream->Put(object, context, id);
    };
    // The scene makes the materials of clip plane and drop shadow anew.
    for (MATERIAL3D* material : e3Each<MATERIAL3D>(materials))
        if (material != defaultMaterial && material != clipPlaneMaterial &&
            !(material->flags & e3_FLAG_NOTSAVED))
            put(material, CHUNK_MATERIAL);
    if (result < 0)
        return result;
    WriteChunk(stream, CHUNK_NODE, [&] { result = e3_NODE::Save(stream, context); });
    if (floorPlane)
        WriteChunk(stream, CHUNK_FLOORPLANE, [&] { stream->WriteWord(floorPlane); });
    if (constantAmbient != POINT3D())
        constantAmbient.Save(stream, CHUNK_CONSTANTAMBIENT);
    if (constantLight != POINT3D())
        constantLight.Save(stream, CHUNK_CONSTANTLIGHT);
    if (withViews) {
        if (value1068 != -1)
            WriteChunk(stream, CHUNK_VALUE1068,
                       [&] { stream->WriteWord(static_cast<uint8_t>(value1068)); });
        WriteChunk(stream, CHUNK_RENDER, [&] { SaveRender(stream, *render); });
        if (render->switches & RENDER_SWITCH_CLIPPLANE && clipPlaneNode)
            WriteChunk(stream, CHUNK_CLIPPLANE, [&] { SaveClipPlane(stream, clipPlaneNode); });
    }
    for (e3_VIEWPORT* viewport : e3Each<e3_VIEWPORT>(viewports))
        if (result >= 0 && (withViews || viewport->mode != e3_VIEWPORT_MODEL))
            WriteChunk(stream,
                       withViews && viewport == activeViewport ? CHUNK_ACTIVEVIEWPORT
                                                               : CHUNK_VIEWPORT,
                       [&] { result = SaveViewport(stream, context, *viewport); });
    if (!withViews) {
        put(activeViewport ? activeViewport->ownCamera.get() : nullptr, CHUNK_OWNCAMERA);
        put(GetActiveCamera(), CHUNK_CAMERA);
    }
    if (unitScale != 0)
        WriteChunk(stream, CHUNK_UNITSCALE, [&] { stream->WriteFloat(unitScale); });
    for (e3_MAINRANGE* range : e3Each<e3_MAINRANGE>(ranges))
        put(range, CHUNK_RANGE);
    put(activeRange, CHUNK_ACTIVERANGE);
    put(mainRange, CHUNK_MAINRANGE);
    for (e3_LAYER* layer : e3Each<e3_LAYER>(layers))
        put(layer, CHUNK_LAYER);
    if (Has(stream->GetObjectTable(), e3Share(defaultMaterial))) // something uses it
        put(defaultMaterial, CHUNK_DEFAULTMATERIAL);
    return result;
}

// The scene may hold something already, and goes on with its own clips.
E3RESULT TSCENE3D::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    const bool hasRanges = mainRange;
    CLIPS joined;
    constantAmbient = constantLight = {};
    e3_PTR<e3_NODE> camera, ownCamera;
    E3RESULT result = 1;
    while (result > 0 && stream->CanReadChunk()) {
        const int id = stream->OpenChunk(nullptr);
        switch (id) {
        case CHUNK_NODE:
            if (IsAdded(*this))
                AddTree(this, stream, context);
            else
                e3_NODE::Load(stream, context);
            break;
        case CHUNK_CONSTANTAMBIENT:
            constantAmbient.Load(stream);
            break;
        case CHUNK_CONSTANTLIGHT:
            constantLight.Load(stream);
            break;
        case CHUNK_UNITSCALE:
            if (const float unit = stream->ReadFloat(); unit > 0 && std::isfinite(unit))
                unitScale = unit;
            break;
        case CHUNK_VALUE1068:
            value1068 = static_cast<int8_t>(stream->ReadWord());
            break;
        case CHUNK_FLOORPLANE:
            floorPlane = static_cast<uint8_t>(stream->ReadWord());
            break;
        case CHUNK_RANGE:
            TakeRange(this, joined, e3GetReference<e3_MAINRANGE>(stream, context));
            break;
        case CHUNK_MAINRANGE:
        case CHUNK_ACTIVERANGE:
            if (const auto range = e3GetReference<e3_MAINRANGE>(stream, context);
                !hasRanges && Has(ranges, range))
                (id == CHUNK_MAINRANGE ? mainRange : activeRange) = range;
            break;
        case CHUNK_MATERIAL:
            TakeMaterial(this, e3GetReference<MATERIAL3D>(stream, context));
            break;
        case CHUNK_DEFAULTMATERIAL:
            TakeDefaultMaterial(this, e3GetReference<MATERIAL3D>(stream, context));
            break;
        case CHUNK_LAYER:
            if (auto layer = e3GetReference<e3_LAYER>(stream, context);
                layer && !Has(layers, layer))
                AddLayer(layer.release());
            break;
        case CHUNK_CAMERA:
            camera = e3GetLink<e3_NODE>(stream, context);
            break;
        case CHUNK_OWNCAMERA:
            ownCamera = e3GetLink<e3_NODE>(stream, context);
            break;
        case CHUNK_VIEWPORT:
        case CHUNK_ACTIVEVIEWPORT:
            result = LoadViewport(stream, context, this, id == CHUNK_ACTIVEVIEWPORT);
            break;
        case CHUNK_RENDER:
            if (!IsAdded(*this))
                LoadRender(stream, *render);
            break;
        case CHUNK_CLIPPLANE:
            if (IsAdded(*this))
                break;
            render->switches |= RENDER_SWITCH_CLIPPLANE;
            if (CreateClipPlane(1))
                LoadClipPlane(stream, clipPlaneNode);
            break;
        }
        stream->CloseChunk();
    }
    if (hasRanges)
        JoinClips(this, stream, joined);
    TakeOtherMaterials(this, stream);
    const bool isInterrupted = context && context->interruptFlags;
    if (result > 0 && (camera || ownCamera) && !activeViewport && !isInterrupted)
        result = MakeFirstView(this, camera, ownCamera);
    return result;
}
