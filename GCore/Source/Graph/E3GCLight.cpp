/*
 * Implements the light object: its parameters, its stored form, its target node and the view from
 * its place. One table, PROPERTIES, ties parameter ids, members and chunk ids together, and
 * setting, getting, copying, saving and loading go through it. The base object's data and the
 * target node are handled beside the table. Changes made through SetParam also raise a scene flag
 * once the light is post-processed.
 */
#include "Graph/E3GCLight.h"

#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCProperty.h"
#include "Math/E3GCBox.h"
#include "Math/E3GCMatrix3d.h"
#include "Math/E3GCViewMatrix.h"
#include "Scene/E3GCScene.h"

#include <strings.h>
#include <utility>

namespace
{

// These ids must stay apart from those in ROWS, because Load tells the two kinds of chunk apart by
// number and leaves the rest to the table.
enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_TARGETNODE = 0x100B,
};

// In the order in which they are stored.
constexpr e3_PROPERTY<LIGHT3D> ROWS[] = {
    {{e3_PARAM_LIGHTCOLOR, 703}, &LIGHT3D::color, 0x1001, 1},
    {e3_PARAM_LIGHTTYPE, &LIGHT3D::type, 0x1002, LIGHT_POINT},
    {e3_PARAM_LIGHTATTENUATION, &LIGHT3D::attenuation, 0x1003, LIGHT_ATTENUATION_NONE},
    {e3_PARAM_LIGHTA, &LIGHT3D::a, 0x1003},
    {e3_PARAM_LIGHTB, &LIGHT3D::b, 0x1003},
    {e3_PARAM_LIGHTC, &LIGHT3D::c, 0x1003},
    {0, &LIGHT3D::position, 0x1004},
    {0, &LIGHT3D::direction, 0x1005, {0, 0, -1}},
    {{e3_PARAM_LIGHTMULTIPLIER, 704}, &LIGHT3D::multiplier, 0x1006, 1},
    {{e3_PARAM_LIGHTINNERRANGE, 705}, &LIGHT3D::innerRange, 0x1007},
    {{e3_PARAM_LIGHTOUTERRANGE, 706}, &LIGHT3D::outerRange, 0x1008},
    {{e3_PARAM_LIGHTOUTERCONE, 707}, &LIGHT3D::outerCone, 0x1009},
    {{e3_PARAM_LIGHTINNERCONE, 708}, &LIGHT3D::innerCone, 0x100A},
};
// Attenuation, a, b and c share chunk 0x1003, so the order of those four rows is part of the file
// format. Position and direction have 0 in place of a parameter id.
constexpr e3_PROPERTYTABLE<LIGHT3D> PROPERTIES(ROWS);

// Texts of the language file, by LIGHT_TYPE and LIGHT_ATTENUATION.
constexpr int TYPENAMES[] = {1755, 1756, 1758, 1759};
constexpr int ATTENUATIONNAMES[] = {1789, 1765, 1766};

// Answers a choice as a number, or as text when a string is asked for; value must then point to an
// e3_STRING. A choice without a name leaves that string as it was and still returns 1. The cast
// keeps a negative choice within 32 bits: -1 comes back as 0xFFFFFFFF.
template<size_t N>
e3_WORD GetChoice(int choice, const int (&names)[N], e3_WORD value, e3_VALUETYPE type)
{
    if (type != e3_VALUE_STRING)
        return static_cast<uint32_t>(choice);
    if (choice >= 0 && choice < static_cast<int>(N))
        reinterpret_cast<e3_STRING*>(value)->Set(Lstr(names[choice]));
    return 1;
}

} // namespace

LIGHT3D::LIGHT3D(TSCENE3D* owner) { SetScene(owner); }

// Lets go of the target while the light is still whole, since a node keeps only plain pointers to
// its listeners.
LIGHT3D::~LIGHT3D() { SetTargetNode(nullptr); }

void LIGHT3D::DeleteThis() { delete this; }

const char* LIGHT3D::GetInterfaceName() { return "e3_light"; }

bool LIGHT3D::IsTypeOf(const char* className)
{
    return !strcasecmp(className, "e3_light") || e3_OBJECT::IsTypeOf(className);
}

e3_TYPE LIGHT3D::GetType() { return e3_TYPE_LIGHT; }

bool LIGHT3D::IsTypeOf(e3_TYPE kind) { return kind == e3_TYPE_LIGHT || e3_OBJECT::IsTypeOf(kind); }

const char* LIGHT3D::GetNamePrefix() { return "light"; }

bool LIGHT3D::SetScene(e3_SCENE* owner) { return !owner || e3_OBJECT::SetScene(owner); }

e3_PARAMETER LIGHT3D::FindParameter(int id) { return PROPERTIES.Describe(id); }

e3_WORD LIGHT3D::SetParam(int id, e3_WORD value, e3_VALUETYPE valueType)
{
    // The two choices are taken as numbers only. The text that GetParam gives for them cannot be
    // passed back in.
    const bool isChoice = id == e3_PARAM_LIGHTTYPE || id == e3_PARAM_LIGHTATTENUATION;
    if (isChoice && valueType != e3_VALUE_BOOL && valueType != e3_VALUE_INT)
        return 0;
    const auto* property = PROPERTIES.Find(id);
    if (!property)
        return e3_OBJECT::SetParam(id, value, valueType);
    PROPERTIES.Set(*this, *property, value);
    // Until post-processing is done, values are stored without further effect. Afterwards each
    // call that finds its property announces a change, even if the value is the same as before.
    if (postProcessed) {
        Update(0);
        if (scene)
            scene->sceneFlags |= SCENE_FLAG_LIGHTSCHANGED;
    }
    return 1;
}

e3_WORD LIGHT3D::GetParam(int id, e3_WORD value, e3_VALUETYPE valueType)
{
    // The choices are caught ahead of the table because they can also be asked for as text.
    if (id == e3_PARAM_LIGHTTYPE)
        return GetChoice(type, TYPENAMES, value, valueType);
    if (id == e3_PARAM_LIGHTATTENUATION)
        return GetChoice(attenuation, ATTENUATIONNAMES, value, valueType);
    const auto* property = PROPERTIES.Find(id);
    return property ? PROPERTIES.Get(*this, *property, value)
                    : e3_OBJECT::GetParam(id, value, valueType);
}

bool LIGHT3D::SetTargetNode(e3_NODE* node)
{
    targetNode.Set(this, node);
    return true;
}

e3_NODE* LIGHT3D::GetTargetNode() { return targetNode; }

int LIGHT3D::OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD parameter)
{
    // The light is the registered listener, but the target link has to react to the node's
    // messages, so they are passed on along with its answer.
    return targetNode.OnNotify(source, message, parameter);
}

bool LIGHT3D::Flip(uint32_t)
{
    // Exchanges the y and z axes; a second call restores the light. The default direction (0, 0,
    // -1) becomes (0, -1, 0).
    std::swap(position.y, position.z);
    std::swap(direction.y, direction.z);
    return true;
}

// A light takes no room. TSCENE3D::GetLightBounds has the box of its icon.
bool LIGHT3D::GetBoundingBox(BOX3D* box, const MATRIX3D* matrix, e3_CONTEXT*)
{
    box->min = box->max = matrix ? matrix->PointTransform(POINT3D()) : POINT3D();
    return true;
}

void LIGHT3D::GetWorldToView(e3_NODE* node, MATRIX3D* matrix)
{
    MATRIX3D world;
    if (node)
        node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
    POINT3D eye = world.PointTransform(position);
    POINT3D look = world.PointTransform(direction);
    // The up point lies one unit above the eye along the world's z axis. Without a scene, these
    // points are used as they stand.
    POINT3D top = eye + POINT3D(0, 0, 1);
    if (scene)
        scene->GetCameraPoints(node, eye, look, top, nullptr);
    MATRIX3D rotation;
    GetMatrixFromUpDir(rotation, POINT3D(), look - eye, top - eye);
    // The eye goes to the origin first, because the rotation is built about the origin from
    // differences to the eye. In the opposite order the offset would no longer match the turned
    // axes.
    matrix->SetTranslate(-eye);
    matrix->Transform(rotation);
}

void LIGHT3D::CopyFrom(LIGHT3D* source)
{
    PROPERTIES.Copy(*this, *source);
    // A source without a target leaves the present target of this light in place.
    if (source->targetNode)
        SetTargetNode(source->targetNode);
}

bool LIGHT3D::Compare(e3_GENERIC* other, uint32_t) { return other == this; }

E3RESULT LIGHT3D::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->NewChunk(CHUNK_BASE);
    E3RESULT result = e3_OBJECT::Save(stream, context);
    stream->CloseChunk();
    PROPERTIES.Save(*this, stream);
    // The target is written only if the base object was saved without error; the properties are
    // written in either case. Any result that is not negative is returned as 1.
    if (targetNode && result >= 0)
        result = stream->Put(targetNode, context, CHUNK_TARGETNODE);
    return result < 0 ? result : 1;
}

E3RESULT LIGHT3D::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    while (stream->CanReadChunk()) {
        const int chunk = stream->OpenChunk(nullptr);
        switch (chunk) {
        case CHUNK_BASE:
            e3_OBJECT::Load(stream, context);
            break;
        case CHUNK_TARGETNODE:
            // A target that cannot be read leaves the present one alone. The local link holds the
            // node until SetTargetNode has taken it over.
            if (const auto node = e3GetLink<e3_NODE>(stream, context))
                SetTargetNode(node.get());
            break;
        default:
            PROPERTIES.Load(*this, chunk, stream);
        }
        stream->CloseChunk();
    }
    return 1;
}
