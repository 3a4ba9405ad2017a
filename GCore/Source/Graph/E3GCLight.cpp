#include "Graph/E3GCLight.h"

#include <strings.h>
#include <utility>

#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCBox.h"
#include "Math/E3GCMatrix3d.h"
#include "Math/E3GCViewMatrix.h"
#include "Scene/E3GCScene.h"

namespace
{

enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_COLOR = 0x1001,
    CHUNK_TYPE = 0x1002,
    CHUNK_ATTENUATION = 0x1003,
    CHUNK_POSITION = 0x1004,
    CHUNK_DIRECTION = 0x1005,
    CHUNK_TARGETNODE = 0x100B,
};

// The fields that are numbered parameters as they stand, and the chunk of those that have their
// own.
struct FIELD {
    int id;
    float LIGHT3D::*value;
    uint16_t chunk = 0;
    float usual = 0; // not written
};

constexpr FIELD FIELDS[] = {
    {e3_PARAM_LIGHTMULTIPLIER, &LIGHT3D::multiplier, 0x1006, 1},
    {e3_PARAM_LIGHTINNERRANGE, &LIGHT3D::innerRange, 0x1007},
    {e3_PARAM_LIGHTOUTERRANGE, &LIGHT3D::outerRange, 0x1008},
    {e3_PARAM_LIGHTOUTERCONE, &LIGHT3D::outerCone, 0x1009},
    {e3_PARAM_LIGHTINNERCONE, &LIGHT3D::innerCone, 0x100A},
    {e3_PARAM_LIGHTA, &LIGHT3D::a},
    {e3_PARAM_LIGHTB, &LIGHT3D::b},
    {e3_PARAM_LIGHTC, &LIGHT3D::c},
};

const FIELD* FindField(int id)
{
    for (const FIELD& field : FIELDS)
        if (field.id == id)
            return &field;
    return nullptr;
}

// Texts of the language file, by LIGHT_TYPE and LIGHT_ATTENUATION.
constexpr int TYPENAMES[] = {1755, 1756, 1758, 1759};
constexpr int ATTENUATIONNAMES[] = {1789, 1765, 1766};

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

e3_WORD LIGHT3D::SetParam(int id, e3_WORD value, e3_VALUETYPE valueType)
{
    if (id == e3_PARAM_LIGHTTYPE || id == e3_PARAM_LIGHTATTENUATION) {
        if (valueType != e3_VALUE_BOOL && valueType != e3_VALUE_INT)
            return 0;
        (id == e3_PARAM_LIGHTTYPE ? type : attenuation) = static_cast<int>(value);
    } else if (id == e3_PARAM_LIGHTCOLOR) {
        color = *reinterpret_cast<const POINT3D*>(value);
    } else if (const FIELD* field = FindField(id)) {
        this->*field->value = *reinterpret_cast<const float*>(value);
    } else {
        return e3_OBJECT::SetParam(id, value, valueType);
    }
    if (postProcessed) {
        Update(0);
        if (scene)
            scene->sceneFlags |= SCENE_FLAG_LIGHTSCHANGED;
    }
    return 1;
}

e3_WORD LIGHT3D::GetParam(int id, e3_WORD value, e3_VALUETYPE valueType)
{
    if (id == e3_PARAM_LIGHTTYPE)
        return GetChoice(type, TYPENAMES, value, valueType);
    if (id == e3_PARAM_LIGHTATTENUATION)
        return GetChoice(attenuation, ATTENUATIONNAMES, value, valueType);
    if (id == e3_PARAM_LIGHTCOLOR)
        *reinterpret_cast<POINT3D*>(value) = color;
    else if (const FIELD* field = FindField(id))
        *reinterpret_cast<float*>(value) = this->*field->value;
    else
        return e3_OBJECT::GetParam(id, value, valueType);
    return 1;
}

bool LIGHT3D::SetTargetNode(e3_NODE* node)
{
    targetNode.Set(this, node);
    return true;
}

e3_NODE* LIGHT3D::GetTargetNode() { return targetNode; }

int LIGHT3D::OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD parameter)
{
    return targetNode.OnNotify(source, message, parameter);
}

bool LIGHT3D::Flip(uint32_t)
{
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
    POINT3D top = eye + POINT3D(0, 0, 1);
    if (scene)
        scene->GetCameraPoints(node, eye, look, top, nullptr);
    MATRIX3D rotation;
    GetMatrixFromUpDir(rotation, POINT3D(), look - eye, top - eye);
    matrix->SetTranslate(-eye);
    matrix->Transform(rotation);
}

void LIGHT3D::CopyFrom(LIGHT3D* source)
{
    type = source->type;
    attenuation = source->attenuation;
    position = source->position;
    direction = source->direction;
    color = source->color;
    for (const FIELD& field : FIELDS)
        this->*field.value = source->*field.value;
    if (source->targetNode)
        SetTargetNode(source->targetNode);
}

bool LIGHT3D::Compare(e3_GENERIC* other, uint32_t) { return other == this; }

E3RESULT LIGHT3D::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->NewChunk(CHUNK_BASE);
    E3RESULT result = e3_OBJECT::Save(stream, context);
    stream->CloseChunk();
    if (color != POINT3D(1, 1, 1))
        color.Save(stream, CHUNK_COLOR);
    if (type != LIGHT_POINT) {
        stream->NewChunk(CHUNK_TYPE);
        stream->WriteWord(static_cast<uint16_t>(type));
        stream->CloseChunk();
    }
    if (attenuation != LIGHT_ATTENUATION_NONE) {
        stream->NewChunk(CHUNK_ATTENUATION);
        stream->WriteWord(static_cast<uint16_t>(attenuation));
        for (const float coefficient : {a, b, c})
            stream->WriteFloat(coefficient);
        stream->CloseChunk();
    }
    if (position != POINT3D())
        position.Save(stream, CHUNK_POSITION);
    if (direction != POINT3D(0, 0, -1))
        direction.Save(stream, CHUNK_DIRECTION);
    for (const FIELD& field : FIELDS) {
        if (!field.chunk || this->*field.value == field.usual)
            continue;
        stream->NewChunk(field.chunk);
        stream->WriteFloat(this->*field.value);
        stream->CloseChunk();
    }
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
        case CHUNK_COLOR:
            color.Load(stream);
            break;
        case CHUNK_TYPE:
            type = stream->ReadWord();
            break;
        case CHUNK_ATTENUATION:
            attenuation = stream->ReadWord();
            for (float* coefficient : {&a, &b, &c})
                *coefficient = stream->ReadFloat();
            break;
        case CHUNK_POSITION:
            position.Load(stream);
            break;
        case CHUNK_DIRECTION:
            direction.Load(stream);
            break;
        case CHUNK_TARGETNODE:
            if (const auto node = e3GetLink<e3_NODE>(stream, context))
                SetTargetNode(node.get());
            break;
        default:
            for (const FIELD& field : FIELDS)
                if (field.chunk == chunk)
                    this->*field.value = stream->ReadFloat();
        }
        stream->CloseChunk();
    }
    return 1;
}
