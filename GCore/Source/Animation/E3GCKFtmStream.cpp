// How the transform controller is saved, and its snapshots.
#include "Animation/E3GCKFtm.h"
#include "Foundation/E3GCStream.h"

#include <memory>

namespace
{

enum : uint16_t {
    CHUNK_FLAGS = 0x1006,
    CHUNK_PIVOT = 0x1007,
};

struct TRACKCHUNK {
    uint16_t id;
    KEYTYPE type;
};

// Saving follows this order, but loading looks a track up by its id, so the order in the file
// doesn't matter there.
constexpr TRACKCHUNK TRACKCHUNKS[] = {
    {0x1004, KEYTYPE_POSITION},
    {0x1003, KEYTYPE_ROTATION},
    {0x1005, KEYTYPE_SCALE},
};

// Hands the value over as a run of floats, so it suits only types made of nothing but floats. A
// point of three floats goes out as 3 elements of 4 bytes.
template<class Value> void Write(e3_STREAM* stream, const Value& value)
{
    stream->_WriteData(&value, sizeof value / sizeof(float), sizeof(float));
}

template<class Value> Value Read(e3_STREAM* stream)
{
    Value value;
    stream->_ReadData(&value, sizeof value / sizeof(float), sizeof(float));
    return value;
}

// The type goes first because Load needs it to know what follows. Only the form in use is saved;
// the other two are dropped, unlike in a snapshot.
void Save(e3_STREAM* stream, const TRotKey& key)
{
    const auto type = static_cast<uint8_t>(key.type);
    stream->Write(&type, sizeof type);
    switch (key.type) {
    case ROTATIONKEY_ANGLEAXIS:
        Write(stream, key.Turn());
        break;
    case ROTATIONKEY_QUATERNION:
        Write(stream, key.quaternion);
        break;
    case ROTATIONKEY_EULER:
        Write(stream, key.euler);
        stream->WriteWord(static_cast<uint16_t>(key.eulerOrder));
        break;
    }
}

void Load(e3_STREAM* stream, TRotKey& key)
{
    // Stays 0 if nothing can be read. For a type that no case handles, nothing more is read and
    // the key keeps its other fields as constructed.
    uint8_t type = 0;
    stream->Read(&type, sizeof type);
    key.type = type;
    switch (key.type) {
    case ROTATIONKEY_ANGLEAXIS:
        // SetTurn rather than a plain assignment, so that the change is counted in turns.
        key.SetTurn(Read<ANGLEAXIS>(stream));
        break;
    case ROTATIONKEY_QUATERNION:
        key.quaternion = Read<QUAT>(stream);
        break;
    case ROTATIONKEY_EULER:
        key.euler = Read<POINT3D>(stream);
        key.eulerOrder = stream->ReadWord();
        break;
    }
}

// Any type other than position and scale is taken for a rotation, here and in LoadKey, so a new
// kind of key needs a branch in both.
void Save(e3_STREAM* stream, const e3_KEY* key, KEYTYPE type)
{
    stream->WriteFloat(key->time);
    if (type == KEYTYPE_POSITION)
        Write(stream, static_cast<const TPosKey*>(key)->position);
    else if (type == KEYTYPE_SCALE)
        Write(stream, static_cast<const TScaleKey*>(key)->scale);
    else
        Save(stream, *static_cast<const TRotKey*>(key));
}

std::unique_ptr<e3_KEY> LoadKey(e3_STREAM* stream, KEYTYPE type)
{
    // The time stands before the value in the file, so it has to be read before the key is made
    // and is put into it at the end.
    const float time = stream->ReadFloat();
    std::unique_ptr<e3_KEY> loaded;
    if (type == KEYTYPE_POSITION) {
        auto key = std::make_unique<TPosKey>();
        key->position = Read<POINT3D>(stream);
        loaded = std::move(key);
    } else if (type == KEYTYPE_SCALE) {
        auto key = std::make_unique<TScaleKey>();
        key->scale = Read<POINT3D>(stream);
        loaded = std::move(key);
    } else {
        auto key = std::make_unique<TRotKey>();
        Load(stream, *key);
        loaded = std::move(key);
    }
    loaded->time = time;
    return loaded;
}

} // namespace

// --- Files

E3RESULT TKeyNode::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    // Pivot and flags are written only when they differ from zero or the default; when loading
    // finds no such chunk, it leaves the member as it is.
    if (pivot != POINT3D())
        pivot.Save(stream, CHUNK_PIVOT);
    if (flags) {
        stream->NewChunk(CHUNK_FLAGS);
        stream->WriteLong(flags);
        stream->CloseChunk();
    }
    return SaveRanges(stream, context, RANGES, [&](e3_RANGE* range) {
        for (const TRACKCHUNK& chunk : TRACKCHUNKS) {
            TTrack* const track = GetTrack(chunk.type, range);
            if (!track)
                continue;
            stream->NewChunk(chunk.id);
            // LoadTrack reads in this same order: flags, count, keys, then what WriteTCB adds. A
            // change here must be made there too.
            stream->WriteLong(track->flags);
            stream->WriteLong(track->count);
            for (const e3_KEY* key : e3Each<e3_KEY>(track))
                ::Save(stream, key, chunk.type);
            WriteTCB(stream, track);
            stream->CloseChunk();
        }
        return 1;
    });
}

E3RESULT TKeyNode::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    while (stream->CanReadChunk()) {
        const int chunk = stream->OpenChunk(nullptr);
        if (chunk == CHUNK_FLAGS)
            flags = stream->ReadLong();
        else if (chunk == CHUNK_PIVOT)
            pivot.Load(stream);
        // Every chunk is offered here, also those handled above; the callback acts only on an id
        // from TRACKCHUNKS and only when there is a range.
        LoadRange(stream, context, RANGES, chunk, [&](int part, e3_RANGE* range) {
            for (const TRACKCHUNK& track : TRACKCHUNKS)
                if (range && part == track.id)
                    LoadTrack(stream, range, track.type);
        });
        stream->CloseChunk();
    }
    return 1;
}

void TKeyNode::LoadTrack(e3_STREAM* stream, e3_RANGE* range, KEYTYPE type)
{
    TTrack* const track = NewTrack(type, range);
    if (!track)
        return;
    track->flags = stream->ReadLong();
    // The count is an upper limit: with a count of 5 and data for 3 keys, CanReadChunk ends the
    // loop after 3. release() gives the key up to the track.
    for (uint32_t left = stream->ReadLong(); left && stream->CanReadChunk(); --left)
        track->TakeKey(LoadKey(stream, type).release());
    ReadTCB(stream, track);
}

// --- Snapshots: the machine's own bytes

void TKeyNode::Store(e3_STREAM* stream, e3_RANGE* only)
{
    // 1 for a snapshot of all ranges, 0 for that of a single one; ReStore reads it as isAll.
    stream->WriteWord(!only);
    stream->Write(&pivot, sizeof pivot);
    stream->WriteLong(!ranges ? 0 : only ? 1 : ranges->count);
    for (e3_RANGE* range : e3Each<e3_RANGE>(ranges)) {
        if (only && range != only)
            continue;
        StoreName(stream, range);
        // All three counts are written, even when 0, so that the reader can always take three.
        // They go rotation, scale, position, while the tracks below go position, scale, rotation;
        // ReStore repeats both orders.
        for (const KEYTYPE type : {KEYTYPE_ROTATION, KEYTYPE_SCALE, KEYTYPE_POSITION})
            stream->WriteLong(GetKeysCount(type, range));
        for (const KEYTYPE type : {KEYTYPE_POSITION, KEYTYPE_SCALE, KEYTYPE_ROTATION})
            if (GetKeysCount(type, range))
                StoreTrack(stream, GetTrack(type, range));
    }
}

void TKeyNode::StoreTrack(e3_STREAM* stream, TTrack* track)
{
    // Reached only for tracks with keys, which is why ReStoreTrack reads the flags only when its
    // count isn't 0.
    stream->WriteLong(track->flags);
    for (const e3_KEY* key : e3Each<e3_KEY>(track)) {
        _WriteKey(stream, key);
        if (track->type == TTrack::POSITION) {
            stream->Write(&static_cast<const TPosKey*>(key)->position, sizeof(POINT3D));
        } else if (track->type == TTrack::SCALE) {
            stream->Write(&static_cast<const TScaleKey*>(key)->scale, sizeof(POINT3D));
        } else {
            // All three forms are stored, whatever the type, so that those not in use come back as
            // well.
            const auto& rotation = *static_cast<const TRotKey*>(key);
            stream->WriteLong(rotation.type);
            stream->Write(&rotation.quaternion, sizeof rotation.quaternion);
            stream->Write(&rotation.Turn(), sizeof rotation.Turn());
            stream->Write(&rotation.euler, sizeof rotation.euler);
            stream->WriteLong(rotation.eulerOrder);
        }
    }
}

void TKeyNode::ReStore(e3_STREAM* stream, e3_RANGE* only)
{
    // The loop below activates each range it fills, so the active clip is remembered here and made
    // active again at the end.
    const e3_PTR<e3_MAINRANGE> active = GetActiveClip();
    const bool isAll = stream->ReadWord();
    stream->Read(&pivot, sizeof pivot);
    uint32_t left = stream->ReadLong();
    // A snapshot of everything, or one without ranges, replaces what is there. That of a single
    // range leaves the other ranges alone.
    if (isAll || !left)
        DelRanges();
    for (; left && !stream->GetStatus(); --left) {
        const std::wstring name = ReStoreName(stream);
        // A range given by the caller takes the data whatever name was stored; otherwise the name
        // decides which clip gets it.
        e3_RANGE* const range = only ? only : AddRange(FindClip(name));
        if (!range || !ActivateRange(range))
            break;
        uint32_t counts[3];
        // The key types serve as indices from 0 to 2 after subtracting 1, here and in the tracks
        // of a range.
        for (const KEYTYPE type : {KEYTYPE_ROTATION, KEYTYPE_SCALE, KEYTYPE_POSITION})
            counts[type - 1] = stream->ReadLong();
        for (const KEYTYPE type : {KEYTYPE_POSITION, KEYTYPE_SCALE, KEYTYPE_ROTATION})
            ReStoreTrack(stream, type, counts[type - 1]);
    }
    ActivateRange(GetRange(active));
    Notify(e3_MSG_PROPERTIES, 0);
}

// Into the active range.
void TKeyNode::ReStoreTrack(e3_STREAM* stream, KEYTYPE type, uint32_t left)
{
    // The old track goes first, so its keys don't mix with the restored ones. With a count of 0
    // nothing takes its place.
    static_cast<e3_TMRANGE*>(activeRange)->tracks[type - 1].reset();
    const uint32_t trackFlags = left ? stream->ReadLong() : 0;
    for (; left && !stream->GetStatus(); --left) {
        float time = 0;
        // Read apart from the rest of the key because AddKey needs the time to make it.
        stream->Read(&time, sizeof time);
        e3_KEY* const key = AddKey(type, time);
        if (!key)
            return;
        _ReadKey(stream, key);
        if (type == KEYTYPE_POSITION) {
            stream->Read(&static_cast<TPosKey*>(key)->position, sizeof(POINT3D));
        } else if (type == KEYTYPE_SCALE) {
            stream->Read(&static_cast<TScaleKey*>(key)->scale, sizeof(POINT3D));
        } else {
            auto& rotation = *static_cast<TRotKey*>(key);
            ANGLEAXIS turn;
            rotation.type = static_cast<int>(stream->ReadLong());
            stream->Read(&rotation.quaternion, sizeof rotation.quaternion);
            stream->Read(&turn, sizeof turn);
            // Read into a local first, so that the new turn passes through SetTurn and is counted.
            rotation.SetTurn(turn);
            stream->Read(&rotation.euler, sizeof rotation.euler);
            rotation.eulerOrder = static_cast<int>(stream->ReadLong());
        }
    }
    // The track comes into being with the first AddKey, so its flags can be set only now.
    if (TTrack* const track = GetTrack(type, nullptr))
        track->flags = trackFlags;
}
