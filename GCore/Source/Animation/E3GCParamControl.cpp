/*
 * Plays a track of numbers, points or integers on one property of an object, and keeps it in two
 * formats. Save and Load use chunks for files, with one value type for a whole track. Store and
 * ReStore write raw snapshots in which each key has its own type. ReStore works through the active
 * range: it activates each range in turn, lets ReStoreTrack fill it, and afterwards activates the
 * earlier clip again.
 */
#include "Animation/E3GCParamControl.h"

#include "Foundation/E3GCStream.h"
#include "Graph/E3GCGeneric.h"
#include "Scene/E3GCScene.h"

#include <memory>
#include <strings.h>

namespace
{

enum : uint16_t {
    CHUNK_PROPERTY = 0x1002,
    CHUNK_VALUETYPE = 0x1005, // in a range, like the track
    CHUNK_TRACK = 0x1001,
};

// The type is that of the track, not of the key. A key of another type goes through the getter all
// the same, so an integer key of 5 in a float track is written as 0.
void WriteValue(e3_STREAM* stream, TParamKey* key, uint32_t type)
{
    POINT3D point;
    switch (type) {
    case PARAMKEY_INT:
        stream->WriteLong(key->GetValueI());
        break;
    case PARAMKEY_FLOAT:
        stream->WriteFloat(key->GetValueF());
        break;
    default:
        key->GetValueP(&point);
        point.Save(stream, 0);
    }
}

// Must read just what WriteValue wrote for the type. The setters also give the key its type.
void ReadValue(e3_STREAM* stream, TParamKey* key, uint32_t type)
{
    POINT3D point;
    switch (type) {
    case PARAMKEY_INT:
        key->SetValueI(static_cast<int>(stream->ReadLong()));
        break;
    case PARAMKEY_FLOAT:
        key->SetValueF(stream->ReadFloat());
        break;
    default:
        point.Load(stream);
        key->SetValueP(&point);
    }
}

} // namespace

// --- Keys

void TParamKey::GetInfo(e3_STREAM*) {}

bool TParamKey::SetValueP(const POINT3D* value)
{
    valueType = PARAMKEY_POINT;
    pointValue = *value;
    return true;
}

bool TParamKey::GetValueP(POINT3D* out)
{
    *out = valueType == PARAMKEY_POINT ? pointValue : POINT3D();
    return valueType == PARAMKEY_POINT;
}

bool TParamKey::SetValueI(int value)
{
    valueType = PARAMKEY_INT;
    intValue = value;
    return true;
}

// Unlike the other two getters this one doesn't look at the type: a key that never got an integer
// gives 0.
int TParamKey::GetValueI() { return intValue; }

// Only x is replaced. After the point (1, 2, 3), a value of 5 leaves (5, 2, 3) in pointValue, of
// which GetValueF gives the 5.
bool TParamKey::SetValueF(float value)
{
    valueType = PARAMKEY_FLOAT;
    pointValue.x = value;
    return true;
}

float TParamKey::GetValueF() { return valueType == PARAMKEY_FLOAT ? pointValue.x : 0; }

uint32_t TParamKey::GetValueType() { return valueType; }

// --- The controller

void TParamNode::DeleteThis() { delete this; }

const char* TParamNode::GetInterfaceName() { return "e3_controlparam"; }

bool TParamNode::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_controlparam") || e3_REFSOURCE::IsTypeOf(name);
}

void TParamNode::GetInfo(e3_STREAM* stream) { stream->WriteLnW(L"Not Implement yet"); }

e3_PROPERTIES TParamNode::GetProp() { return property; }

uint32_t TParamNode::Animate(e3_GENERIC* object, float time, uint32_t flags)
{
    if (flags & e3_ANIMATE_CLIPTIME && activeRange)
        time = activeRange->mainRange->time;
    TTrack* const track = GetTrack(nullptr);
    if (!track || !track->SetPos(object, nullptr, nullptr, time))
        return 0;
    if (object->GetType() == e3_TYPE_LIGHT)
        return e3_ANIMATED_VALUE | e3_ANIMATED_LIGHT;
    if (object->GetType() != e3_TYPE_MATERIAL)
        return e3_ANIMATED_VALUE;
    // A material has to be updated after its value has changed. This is reached only if SetPos
    // reported a change.
    object->Update(0);
    return e3_ANIMATED_VALUE | e3_ANIMATED_MATERIAL;
}

bool TParamNode::SetThreshold(float newThreshold)
{
    threshold = newThreshold;
    return true;
}

float TParamNode::GetThreshold() { return threshold; }

bool TParamNode::GetValueAtTime(float time, POINT3D* out, e3_RANGE*)
{
    TTrack* const track = GetTrack(nullptr);
    return track && track->GetParamValue(time, out);
}

// --- Files

E3RESULT TParamNode::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    stream->NewChunk(CHUNK_PROPERTY);
    stream->WriteLong(property);
    stream->WriteFloat(threshold);
    stream->CloseChunk();
    return SaveRanges(stream, context, RANGES, [&](e3_RANGE* range) {
        if (TTrack* const track = GetTrack(range))
            SaveTrack(stream, track);
        return 1;
    });
}

void TParamNode::SaveTrack(e3_STREAM* stream, TTrack* track)
{
    // The first key speaks for the whole track; a track without keys counts as float.
    const uint32_t type =
        track->count ? static_cast<TParamKey*>(track->Key(0))->valueType : uint32_t(PARAMKEY_FLOAT);
    // Load assumes float unless told otherwise, so only the other types need this chunk. It has to
    // precede the track, whose values can't be read without it.
    if (type != PARAMKEY_FLOAT) {
        stream->NewChunk(CHUNK_VALUETYPE);
        stream->WriteWord(static_cast<uint16_t>(type));
        stream->CloseChunk();
    }
    stream->NewChunk(CHUNK_TRACK);
    stream->WriteLong(track->flags);
    stream->WriteLong(track->count);
    for (TParamKey* key : e3Each<TParamKey>(track)) {
        stream->WriteFloat(key->time);
        WriteValue(stream, key, type);
    }
    WriteTCB(stream, track);
    stream->CloseChunk();
}

// The numbers of the other two kinds of controllers would make callers take this one for them.
E3RESULT TParamNode::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    while (stream->CanReadChunk()) {
        const int chunk = stream->OpenChunk(nullptr);
        if (chunk == CHUNK_PROPERTY) {
            const auto id = static_cast<e3_PROPERTIES>(stream->ReadLong());
            if (id != e3_PROP_MORPH && id != e3_PROP_TRANSFORM)
                property = id;
            threshold = stream->ReadFloat();
        }
        // Starts anew for each outer chunk, so that the type of one range isn't carried over to
        // the next. The lambda keeps it between the type part and the track part. A type above
        // PARAMKEY_FLOAT makes the track be skipped, as the size of its values is unknown.
        uint32_t type = PARAMKEY_FLOAT;
        LoadRange(stream, context, RANGES, chunk, [&](int part, e3_RANGE* range) {
            if (part == CHUNK_VALUETYPE)
                type = stream->ReadWord();
            else if (part == CHUNK_TRACK && range && type <= PARAMKEY_FLOAT)
                LoadTrack(stream, range, type);
        });
        stream->CloseChunk();
    }
    return 1;
}

void TParamNode::LoadTrack(e3_STREAM* stream, e3_RANGE* range, uint32_t type)
{
    TTrack* const track = NewTrack(range);
    if (!track)
        return;
    track->flags = stream->ReadLong();
    // The stated count is only an upper limit: the loop also ends when nothing more can be read,
    // so a huge count in a damaged file does no harm.
    for (uint32_t left = stream->ReadLong(); left && stream->CanReadChunk(); --left) {
        auto key = std::make_unique<TParamKey>();
        key->time = stream->ReadFloat();
        ReadValue(stream, key.get(), type);
        track->TakeKey(key.release());
    }
    ReadTCB(stream, track);
}

// --- Snapshots: the machine's own bytes, with the addresses of clips

void TParamNode::Store(e3_STREAM* stream, e3_RANGE* only)
{
    // ReStore reads this word first: 1 stands for all ranges and makes it delete the present ones,
    // 0 for a single range that is filled in place.
    stream->WriteWord(!only);
    stream->WriteLong(only ? 1 : ranges ? ranges->count : 0);
    for (e3_RANGE* range : e3Each<e3_RANGE>(ranges)) {
        if (only && range != only)
            continue;
        const e3_MAINRANGE* const clip = range->mainRange;
        stream->Write(&clip, sizeof clip);
        StoreName(stream, range);
        TTrack* const track = GetTrack(range);
        // A count of 0 ends the record. The flags follow only a higher count, and ReStoreTrack
        // reads them on the same condition.
        stream->WriteLong(track ? track->count : 0);
        if (!track || !track->count)
            continue;
        stream->WriteLong(track->flags);
        for (const TParamKey* key : e3Each<TParamKey>(track)) {
            _WriteKey(stream, key);
            stream->Write(&key->pointValue, sizeof key->pointValue);
            stream->WriteLong(key->intValue);
            stream->WriteLong(key->valueType);
        }
    }
}

void TParamNode::ReStore(e3_STREAM* stream, e3_RANGE* only)
{
    // The loop below changes the active range, and DelRanges may take it away, so the clip itself
    // is held until the end.
    const e3_PTR<e3_MAINRANGE> active = GetActiveClip();
    const bool isAll = stream->ReadWord();
    uint32_t left = stream->ReadLong();
    if (isAll)
        DelRanges();
    for (; left && !stream->GetStatus(); --left) {
        e3_MAINRANGE* clip = nullptr;
        stream->Read(&clip, sizeof clip);
        const std::wstring name = ReStoreName(stream);
        // The stored address may be out of date. It is only compared with the scene's list, and if
        // it isn't there, the clip is looked up by name.
        if (!scene || !scene->ranges || scene->ranges->IndexOf(clip) < 0)
            clip = nullptr;
        e3_RANGE* const range = only ? only : AddRange(clip ? clip : FindClip(name));
        // ReStoreTrack and AddKey work on the active range, so it has to be this one.
        if (!range || !ActivateRange(range))
            break;
        ReStoreTrack(stream);
    }
    ActivateRange(GetRange(active));
    Notify(e3_MSG_PROPERTIES, 0);
}

void TParamNode::ReStoreTrack(e3_STREAM* stream)
{
    static_cast<e3_TRACKRANGE*>(activeRange)->track.reset();
    uint32_t left = stream->ReadLong();
    const uint32_t flags = left ? stream->ReadLong() : 0;
    for (; left && !stream->GetStatus(); --left) {
        // AddKey needs the time before the key exists; _ReadKey then reads the rest of what
        // _WriteKey wrote.
        float time = 0;
        stream->Read(&time, sizeof time);
        auto* const key = static_cast<TParamKey*>(AddKey(time, nullptr));
        if (!key)
            return;
        _ReadKey(stream, key);
        stream->Read(&key->pointValue, sizeof key->pointValue);
        key->intValue = static_cast<int>(stream->ReadLong());
        key->valueType = stream->ReadLong();
    }
    // The old track was dropped above, so there is one to take the flags only after keys have been
    // added.
    if (TTrack* const track = GetTrack(nullptr))
        track->flags = flags;
}
