// How materials are stored.
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCShader.h"
#include "Images/E3GCPicture.h"

#include <algorithm>
#include <cmath>

namespace
{

enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_COLORS = 0x1001, // ambient, emissive, diffuse, specular
    CHUNK_VALUE226 = 0x1002,
    CHUNK_OPACITY = 0x1003,
    CHUNK_SPECULARSTRENGTH = 0x1004,
    CHUNK_GLOSSINESS = 0x1005,
    CHUNK_REFLECTION = 0x1006,
    CHUNK_VALUE233 = 0x1007,
    CHUNK_MAP = 0x1008,
    CHUNK_SHOWHIDDEN = 0x100F,
    CHUNK_SHADER = 0x1010,
    CHUNK_OPTIONS = 0x1011,

    CHUNK_MAPSOURCE = 0x1009, // inside a map, like the next ones
    CHUNK_MAPTRANSFORM = 0x100A,
    CHUNK_MAPAMOUNT = 0x100B,
    CHUNK_MAPFILE = 0x100C,
    CHUNK_MAPSECONDNAME = 0x100D,
    CHUNK_MAPPICTURE = 0x100E,
};

struct FLOATCHUNK {
    uint16_t chunk;
    int param;
    float usual; // not written
};

// In this order; the glossiness is always written.
constexpr FLOATCHUNK FLOATCHUNKS[] = {
    {CHUNK_OPACITY, e3_PARAM_MATERIALOPACITY, 1},
    {CHUNK_SPECULARSTRENGTH, e3_PARAM_SPECULARSTRENGTH, 1},
    {CHUNK_GLOSSINESS, e3_PARAM_GLOSSINESS, NAN},
    {CHUNK_REFLECTION, e3_PARAM_REFLECTION, 0},
    {CHUNK_VALUE226, e3_PARAM_VALUE226, 1.5f},
};

constexpr int COLORS[] = {e3_PARAM_AMBIENT, e3_PARAM_EMISSIVE, e3_PARAM_DIFFUSE, e3_PARAM_SPECULAR};

template<class Value> e3_WORD WordOf(Value& value) { return reinterpret_cast<e3_WORD>(&value); }

void WriteFloatChunk(e3_STREAM* stream, uint16_t id, float value)
{
    stream->NewChunk(id);
    stream->WriteFloat(value);
    stream->CloseChunk();
}

uint32_t UsualFlags(int map) { return map == MAP_DIFFUSE ? uint32_t(MAPFLAG_DIFFUSE) : 0; }
uint16_t UsualSource(int map) { return map == MAP_REFLECTION ? 0xFFFF : 0; }

bool HasUsualTransform(const MATERIALMAP& map)
{
    return map.uScale == 1 && map.vScale == 1 && map.uOffset == 0 && map.vOffset == 0 &&
           map.angle == 0;
}

// A picture that came from a file, or out of another model, knows the format to store it in.
bool CanStore(const TPicture* picture)
{
    return picture && picture->header && (picture->saveRecord || !picture->format.IsNull());
}

bool GetSwitch(e3_CONTEXT* context, const char* name)
{
    return !context || context->GetValueI(nullptr, name, 1);
}

} // namespace

E3RESULT MATERIAL3D::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->NewChunk(CHUNK_BASE);
    E3RESULT result = e3_MATERIAL::Save(stream, context);
    stream->CloseChunk();

    stream->NewChunk(CHUNK_COLORS);
    for (const int param : COLORS) {
        POINT3D color;
        GetParam(param, WordOf(color), e3_VALUE_POINT3D);
        color.Save(stream, 0);
    }
    stream->CloseChunk();

    if (options & MATERIAL_OPTION_USE233)
        WriteFloatChunk(stream, CHUNK_VALUE233, value233);
    for (const FLOATCHUNK& each : FLOATCHUNKS) {
        float value = 0;
        GetParam(each.param, WordOf(value), e3_VALUE_FLOAT);
        if (value != each.usual)
            WriteFloatChunk(stream, each.chunk, value);
    }
    if (flags & e3_FLAG_ALWAYSSHOWHIDDEN) {
        stream->NewChunk(CHUNK_SHOWHIDDEN);
        stream->CloseChunk();
    }
    if (options) {
        stream->NewChunk(CHUNK_OPTIONS);
        stream->WriteLong(options);
        stream->CloseChunk();
    }
    for (int map = 0; map < MAP_COUNT && result >= 0; ++map)
        result = WriteMap(stream, context, map);
    if (shader && result >= 0)
        result = stream->Put(shader, context, CHUNK_SHADER);
    return result < 0 ? result : 1;
}

E3RESULT MATERIAL3D::WriteMap(e3_STREAM* stream, e3_CONTEXT* context, int index)
{
    const MATERIALMAP& map = maps[index];
    if (!map.fileName.Length() && !map.picture && HasUsualTransform(map) && map.amount == 1 &&
        !map.secondName.Length() && map.flags == UsualFlags(index) &&
        map.source == UsualSource(index))
        return 1;

    E3RESULT result = 1;
    stream->NewChunk(CHUNK_MAP);
    stream->WriteWord(static_cast<uint16_t>(index));
    stream->WriteLong(map.flags);
    const bool canStore = CanStore(map.picture);
    if (canStore && GetSwitch(context, "txt\\enable") && GetSwitch(context, "txt\\in3d"))
        result = stream->Put(map.picture, context, CHUNK_MAPPICTURE);
    else if (canStore && map.picture->sourceName.Length())
        map.picture->sourceName.Save(stream, CHUNK_MAPFILE);
    else
        map.fileName.Save(stream, CHUNK_MAPFILE);
    if (!HasUsualTransform(map)) {
        stream->NewChunk(CHUNK_MAPTRANSFORM);
        for (const float value : {map.uScale, map.vScale, map.uOffset, map.vOffset, map.angle})
            stream->WriteFloat(value);
        stream->CloseChunk();
    }
    if (map.amount != 1)
        WriteFloatChunk(stream, CHUNK_MAPAMOUNT, map.amount);
    if (map.source != UsualSource(index)) {
        stream->NewChunk(CHUNK_MAPSOURCE);
        stream->WriteWord(map.source);
        stream->CloseChunk();
    }
    map.secondName.Save(stream, CHUNK_MAPSECONDNAME);
    stream->CloseChunk();
    return result;
}

E3RESULT MATERIAL3D::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    const auto setFloat = [&](int param, float value) {
        SetParam(param, WordOf(value), e3_VALUE_FLOAT);
    };
    // What the file leaves out. The scene's own defaults may be others.
    setFloat(e3_PARAM_GLOSSINESS, 20);
    setFloat(e3_PARAM_SPECULARSTRENGTH, 1);
    setFloat(e3_PARAM_REFLECTION, 0);
    setFloat(e3_PARAM_VALUE226, 1.5f);

    while (stream->CanReadChunk()) {
        const uint16_t id = static_cast<uint16_t>(stream->OpenChunk(nullptr));
        switch (id) {
        case CHUNK_BASE:
            e3_MATERIAL::Load(stream, context);
            break;
        case CHUNK_COLORS:
            for (const int param : COLORS) {
                POINT3D color;
                color.Load(stream);
                SetParam(param, WordOf(color), e3_VALUE_POINT3D);
            }
            break;
        case CHUNK_VALUE233:
            SetParam(e3_PARAM_USE233, 1, e3_VALUE_BOOL);
            setFloat(e3_PARAM_VALUE233, stream->ReadFloat());
            break;
        case CHUNK_MAP:
            ReadMap(stream, context);
            break;
        case CHUNK_SHOWHIDDEN:
            SetParam(e3_PARAM_SHOWHIDDEN, 1, e3_VALUE_BOOL);
            break;
        case CHUNK_SHADER:
            if (const auto loaded = e3GetReference<e3_SHADER>(stream, context))
                SetShaderEx(loaded.get());
            break;
        case CHUNK_OPTIONS:
            options = stream->ReadLong();
            break;
        default:
            for (const FLOATCHUNK& each : FLOATCHUNKS)
                if (each.chunk == id)
                    setFloat(each.param, stream->ReadFloat());
        }
        stream->CloseChunk();
    }
    return 1;
}

void MATERIAL3D::ReadMap(e3_STREAM* stream, e3_CONTEXT* context)
{
    const int index = stream->ReadWord();
    const uint32_t mapFlags = stream->ReadLong();
    if (index >= MAP_COUNT)
        return;
    MATERIALMAP& map = maps[index];
    map.flags = mapFlags;
    while (stream->CanReadChunk()) {
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_MAPSOURCE:
            map.source = stream->ReadWord();
            break;
        case CHUNK_MAPTRANSFORM:
            for (float* value : {&map.uScale, &map.vScale, &map.uOffset, &map.vOffset, &map.angle})
                *value = stream->ReadFloat();
            break;
        case CHUNK_MAPAMOUNT:
            map.amount = stream->ReadFloat();
            break;
        case CHUNK_MAPFILE:
            map.fileName.Load(stream);
            break;
        case CHUNK_MAPSECONDNAME:
            map.secondName.Load(stream);
            break;
        case CHUNK_MAPPICTURE:
            if (const auto picture = e3GetReference<TPicture>(stream, context)) {
                SetParam(e3MapParam(index, MAPPARAM_PICTURE),
                         reinterpret_cast<e3_WORD>(picture.get()), e3_VALUE_ANY);
                picture->CheckBitCount(picture->flags & e3_PICTURE_USEALPHA ? e3_PICTURECHECK_ALPHA
                                                                            : 0);
            }
            break;
        }
        stream->CloseChunk();
    }
}
