// How materials are stored.
#include "Foundation/E3CContext.h"
#include "Foundation/E3GCStream.h"
#include "Graph/E3GCMaterialTable.h"
#include "Graph/E3GCPointer.h"
#include "Graph/E3GCShader.h"
#include "Images/E3GCPicture.h"

namespace
{

enum : uint16_t {
    CHUNK_BASE = 0x100,
    CHUNK_VALUE233 = 0x1007, // those up to here: E3GCMaterialTable.h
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

void WriteFloatChunk(e3_STREAM* stream, uint16_t id, float value)
{
    stream->NewChunk(id);
    stream->WriteFloat(value);
    stream->CloseChunk();
}

uint32_t DefaultFlags(int map) { return map == MAP_DIFFUSE ? uint32_t(MAPFLAG_DIFFUSE) : 0; }
uint16_t DefaultSource(int map) { return map == MAP_REFLECTION ? 0xFFFF : 0; }

bool HasDefaultTransform(const MATERIALMAP& map)
{
    return map.uScale == 1 && map.vScale == 1 && map.uOffset == 0 && map.vOffset == 0 &&
           map.angle == 0;
}

// Sprites make their labels anew.
bool CanStore(const TPicture* picture)
{
    return picture && (picture->header || picture->source) &&
           (picture->saveRecord || !(picture->flags & e3_PICTURE_GENERATED));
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

    // While the material is shown with the default look, its own one is the backup.
    const MATERIALBLOCK& own = backup ? *backup : *this;
    MATERIALTABLE.Save(own, stream);
    if (options & MATERIAL_OPTION_USE233)
        WriteFloatChunk(stream, CHUNK_VALUE233, own.value233);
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
    const MATERIALMAP& map = (backup ? *backup : *this).maps[index];
    if (!map.fileName.Length() && !map.picture && HasDefaultTransform(map) && map.amount == 1 &&
        !map.secondName.Length() && map.flags == DefaultFlags(index) &&
        map.source == DefaultSource(index))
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
    if (!HasDefaultTransform(map)) {
        stream->NewChunk(CHUNK_MAPTRANSFORM);
        for (const float value : {map.uScale, map.vScale, map.uOffset, map.vOffset, map.angle})
            stream->WriteFloat(value);
        stream->CloseChunk();
    }
    if (map.amount != 1)
        WriteFloatChunk(stream, CHUNK_MAPAMOUNT, map.amount);
    if (map.source != DefaultSource(index)) {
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
    MATERIALTABLE.Reset(*this); // the scene's own defaults may be others
    while (stream->CanReadChunk()) {
        const uint16_t id = static_cast<uint16_t>(stream->OpenChunk(nullptr));
        switch (id) {
        case CHUNK_BASE:
            e3_MATERIAL::Load(stream, context);
            break;
        case CHUNK_VALUE233:
            SetParam(e3_PARAM_USE233, 1, e3_VALUE_BOOL);
            value233 = stream->ReadFloat();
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
            MATERIALTABLE.Load(*this, id, stream);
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
