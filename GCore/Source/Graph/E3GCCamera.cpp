/*
 * Holds a camera's eye, target and up points with its lens settings, and shows it as an icon in
 * viewports that look through another camera. A property table serves numbered parameters,
 * copying, saving and loading; the projection flag and the target node lie outside it and need
 * code of their own. Drawing and picking share the icon's placement and visibility rules. Some
 * setters notify listeners or the scene, while the plain ones just store the value.
 */
#include "Graph/E3GCCamera.h"

#include "Foundation/E3GCStream.h"
#include "Graph/E3GCIcons.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCProperty.h"
#include "Math/E3GCBox.h"
#include "Math/E3GCMatrix3d.h"
#include "Scene/E3GCScene.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCRenderSpec.h"
#include "View/E3GCViewport.h"

#include <algorithm>
#include <cstring>
#include <strings.h>
#include <utility>

namespace
{

// Chunks that the table doesn't write. A new row there must not take one of these ids, since Load
// looks for them first.
enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_TARGETNODE = 0x1003,
    CHUNK_ORTHO = 0x1007,
};

// Limits for SetFOV, in radians. They stay about 0.01 away from 0 and from PI, where a perspective
// view degenerates because the tangent of half the angle becomes zero or grows without bound.
constexpr float MINFOV = 0.01f;
constexpr float MAXFOV = 3.1315928f;

// In the order in which they are stored. The binding can be read under its number, but not set.
constexpr e3_PROPERTY<CAMERA3D> ROWS[] = {
    {e3_PARAM_CAMERAORIGIN, &CAMERA3D::origin, 0x1001, 0, e3_PROPERTY_ALWAYSSAVED},
    {e3_PARAM_CAMERATARGET, &CAMERA3D::target, 0x1001, {0, 0, -1}},
    {e3_PARAM_CAMERAUP, &CAMERA3D::up, 0x1001, {0, 1, 0}},
    {e3_PARAM_CAMERAFARCLIP, &CAMERA3D::farClip, 0x1002, -1},
    {e3_PARAM_CAMERANEARCLIP, &CAMERA3D::nearClip, 0x1002, -1},
    {{e3_PARAM_CAMERAFOV, 702}, &CAMERA3D::fov, 0x1006, 0.7853982f, e3_PROPERTY_ALWAYSSAVED},
    {e3_PARAM_CAMERAZOOM, &CAMERA3D::zoom, 0x1005, 1, e3_PROPERTY_ALWAYSSAVED},
    {0, &CAMERA3D::binding, 0x1004, CAMERA_BINDING_MIN},
    {0, &CAMERA3D::aspect, 0, 1},
};
constexpr e3_PROPERTYTABLE<CAMERA3D> PROPERTIES(ROWS);

// A viewport shows no icon of the camera it looks through, nor of cameras that the engine made for
// itself.
bool HasIcon(e3_NODE* node, e3_VIEWPORT* viewport)
{
    // Both pointers may be null: without a node there is no flag to look at, and without a
    // viewport no camera to compare with.
    return !(node && node->flags & e3_FLAG_AUXILIARY) &&
           !(viewport && viewport->cameraNode == node);
}

} // namespace

CAMERA3D::CAMERA3D(TSCENE3D* owner) { SetScene(owner); }

// Gives up the link to the target node while the camera's members still exist.
CAMERA3D::~CAMERA3D() { SetTargetNode(nullptr); }

void CAMERA3D::DeleteThis() { delete this; }

const char* CAMERA3D::GetInterfaceName() { return "e3_camera"; }

bool CAMERA3D::IsTypeOf(const char* className)
{
    return !strcasecmp(className, "e3_camera") || e3_OBJECT::IsTypeOf(className);
}

e3_TYPE CAMERA3D::GetType() { return e3_TYPE_CAMERA; }

bool CAMERA3D::IsTypeOf(e3_TYPE type)
{
    return type == e3_TYPE_CAMERA || e3_OBJECT::IsTypeOf(type);
}

const char* CAMERA3D::GetNamePrefix() { return "camera"; }

// A null owner counts as success and leaves the present scene as it is, so the constructor may
// pass one on.
bool CAMERA3D::SetScene(e3_SCENE* owner) { return !owner || e3_OBJECT::SetScene(owner); }

// Zoom, clip distances, aspect and projection keep their values.
void CAMERA3D::MakeDefault()
{
    origin = {};
    target = {0, 0, -1};
    up = {0, 1, 0};
    // PI / 4, or 45 degrees, the same as the default in the table.
    fov = 0.7853982f;
    binding = CAMERA_BINDING_MIN;
}

e3_PARAMETER CAMERA3D::FindParameter(int id) { return PROPERTIES.Describe(id); }

e3_WORD CAMERA3D::SetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    // The parameter is the inverse of the stored flag: a value of 0 turns the orthographic view
    // on. SetOrtho sends its own message, hence the early return.
    if (id == e3_PARAM_CAMERAPERSPECTIVE) {
        SetOrtho(!value);
        return 1;
    }
    const auto* property = PROPERTIES.Find(id);
    if (!property)
        return e3_OBJECT::SetParam(id, value, type);
    PROPERTIES.Set(*this, *property, value);
    // Sent after the value is stored, so listeners read the new one, and sent even if the value is
    // the same as before.
    Notify(e3_MSG_PROPERTIES, 0);
    return 1;
}

e3_WORD CAMERA3D::GetParam(int id, e3_WORD value, e3_VALUETYPE type)
{
    if (id == e3_PARAM_CAMERAPERSPECTIVE)
        return !ortho;
    // The table's row has no number for the binding, so Find wouldn't get it. The cast hands a
    // negative value over as its 32-bit pattern, without sign extension.
    if (id == e3_PARAM_CAMERABINDING)
        return static_cast<uint32_t>(binding);
    const auto* property = PROPERTIES.Find(id);
    return property ? PROPERTIES.Get(*this, *property, value)
                    : e3_OBJECT::GetParam(id, value, type);
}

void CAMERA3D::SetOrg(const POINT3D* point) { origin = *point; }

void CAMERA3D::GetOrg(POINT3D* point) { *point = origin; }

void CAMERA3D::SetTarget(const POINT3D* point) { target = *point; }

void CAMERA3D::GetTarget(POINT3D* point) { *point = target; }

void CAMERA3D::SetUp(const POINT3D* point) { up = *point; }

void CAMERA3D::GetUp(POINT3D* point) { *point = up; }

void CAMERA3D::SetAspect(float ratio) { aspect = ratio; }

float CAMERA3D::GetAspect() { return aspect; }

// An angle of 0 becomes 0.01, and one of 4 becomes 3.1315928.
void CAMERA3D::SetFOV(float angle) { fov = std::clamp(angle, MINFOV, MAXFOV); }

float CAMERA3D::GetFOV() { return fov; }

void CAMERA3D::SetFOVBinding(int extent) { binding = extent; }

int CAMERA3D::GetFOVBinding() { return binding; }

void CAMERA3D::SetFarNearClip(float farDistance, float nearDistance)
{
    farClip = farDistance;
    nearClip = nearDistance;
    // The scene hears of new clip distances at once; a camera without a scene just stores them.
    if (scene)
        scene->OnCameraChanged(this, nullptr);
}

void CAMERA3D::GetFarNearClip(float& farDistance, float& nearDistance)
{
    farDistance = farClip;
    nearDistance = nearClip;
}

// While a file is loading nobody needs to hear of it.
bool CAMERA3D::SetOrtho(bool on)
{
    // A listener may drop the last outside reference during Notify. This one keeps the camera
    // alive until the flag has been exchanged and the old value read for the answer.
    const e3_PTR<CAMERA3D> self = e3Share(this);
    if (on != ortho && postProcessed)
        Notify(e3_MSG_PROPERTIES, 0);
    return std::exchange(ortho, on);
}

bool CAMERA3D::IsOrtho() { return ortho; }

bool CAMERA3D::SetTargetNode(e3_NODE* node)
{
    // The message goes out just when Set answers true; the method itself answers true in either
    // case.
    if (targetNode.Set(this, node))
        Notify(e3_MSG_PROPERTIES, 0);
    return true;
}

e3_NODE* CAMERA3D::GetTargetNode() { return targetNode; }

int CAMERA3D::OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD parameter)
{
    // The link was set with this camera as its owner, so messages from the node arrive here and
    // have to be passed on to it.
    return targetNode.OnNotify(source, message, parameter);
}

bool CAMERA3D::Flip(uint32_t)
{
    // All three points are swapped together, so the default target (0, 0, -1) becomes (0, -1, 0)
    // and up (0, 1, 0) becomes (0, 0, 1).
    for (POINT3D* point : {&origin, &target, &up})
        std::swap(point->y, point->z);
    return false;
}

bool CAMERA3D::Transform(const MATRIX3D* matrix)
{
    for (POINT3D* point : {&origin, &up, &target})
        *point = matrix->PointTransform(*point);
    Notify(e3_MSG_GEOMETRY, 0);
    return true;
}

// A camera takes no room: its box is the eye. TSCENE3D::GetCameraBounds has that of the icon.
bool CAMERA3D::GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT*)
{
    box->min = box->max = matrix ? matrix->PointTransform(origin) : origin;
    return true;
}

E3RESULT CAMERA3D::PreRender(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D*, RENDER_SPEC2&,
                             e3_CONTEXT*)
{
    // Camera icons follow the viewport's switch for lights; there is no separate one here.
    return HasIcon(node, viewport) && scene && scene->_IsShowLights(viewport);
}

E3RESULT CAMERA3D::Render(e3_VIEWPORT* viewport, e3_NODE* node, const MATRIX3D* matrix,
                          RENDER_SPEC& spec, e3_CONTEXT*)
{
    // Other passes get E3_NOTIMPLEMENTED, so the icon is painted once and not again in each of
    // them.
    if (spec.pass != RENDER_PASS_MAIN)
        return E3_NOTIMPLEMENTED;
    const bool selected = node && node->flags & e3_FLAG_SELECTED;
    // A single run covers every face of the icon, in white when the node is selected and in a
    // greenish grey otherwise.
    const MREF run{selected ? POINT3D(1, 1, 1) : POINT3D(128 / 255.f, 152 / 255.f, 152 / 255.f),
                   int(std::size(face_camera))};
    MATRIX3D place;
    GetCameraMatrix(viewport, matrix, place);
    PaintSpecObject(viewport, &run, place, verticies_camera, std::size(verticies_camera),
                    face_camera, std::size(face_camera), normals_camera, true);
    return 1;
}

bool CAMERA3D::HitTest(e3_HITTEST* pick, const MATRIX3D* matrix)
{
    if (!scene || !scene->_IsShowLights(pick->viewport) || !HasIcon(pick->testNode, pick->viewport))
        return false;
    // The same matrix and mesh as in Render, so the area that can be picked is the icon as it is
    // drawn.
    MATRIX3D place;
    GetCameraMatrix(pick->viewport, matrix, place);
    return TSCENE3D::SpecHitTest(pick, place, verticies_camera, std::size(verticies_camera),
                                 face_camera, std::size(face_camera));
}

void CAMERA3D::CopyFrom(CAMERA3D* source)
{
    // The table copies its rows; a field without a row needs a line of its own below. The target
    // node is not taken over.
    PROPERTIES.Copy(*this, *source);
    flags = source->flags;
    ortho = source->ortho;
    absoluteBinding = source->absoluteBinding;
    absoluteBindingScale = source->absoluteBindingScale;
}

CAMERA3D* CAMERA3D::Clone(uint32_t)
{
    // Memory that runs out gives a null answer instead of an exception, so callers have to test
    // it.
    auto* copy = new (std::nothrow) CAMERA3D(scene);
    if (copy)
        copy->CopyFrom(this);
    return copy;
}

// Identity, not content: even a fresh clone differs from its source.
bool CAMERA3D::Compare(e3_GENERIC* other, uint32_t) { return other == this; }

E3RESULT CAMERA3D::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->NewChunk(CHUNK_BASE);
    E3RESULT result = e3_OBJECT::Save(stream, context);
    stream->CloseChunk();

    PROPERTIES.Save(*this, stream);
    // The chunk is empty, since its presence alone says that the view is orthographic. A
    // perspective camera writes none.
    if (ortho) {
        stream->NewChunk(CHUNK_ORTHO);
        stream->CloseChunk();
    }
    // The link is written only if the base was saved; a negative result from either step reaches
    // the caller, and anything else becomes 1.
    if (targetNode && result >= 0)
        result = stream->Put(targetNode, context, CHUNK_TARGETNODE);
    return result < 0 ? result : 1;
}

E3RESULT CAMERA3D::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    while (stream->CanReadChunk()) {
        const int chunk = stream->OpenChunk(nullptr);
        switch (chunk) {
        case CHUNK_BASE:
            e3_OBJECT::Load(stream, context);
            break;
        case CHUNK_TARGETNODE:
            // The local pointer holds the node while SetTargetNode links it. A link that yields no
            // node leaves the target as it was.
            if (const auto node = e3GetLink<e3_NODE>(stream, context))
                SetTargetNode(node.get());
            break;
        case CHUNK_ORTHO:
            // Set directly rather than through SetOrtho, so loading sends no message. Without this
            // chunk the flag keeps the value it had before.
            ortho = true;
            break;
        default:
            PROPERTIES.Load(*this, chunk, stream);
        }
        stream->CloseChunk();
    }
    return 1;
}
