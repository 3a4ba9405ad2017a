/*
 * Saves, loads and plays a track of morph keys, each a time, a target shape and an amount. Animate
 * chooses the time and leaves the work to the track's SetPos, whose answer decides whether a
 * change of shape is reported. Save writes the track of each range as chunks, and Load takes them
 * apart by the same ids, so the two must change together. LoadKey builds a key and then gives it
 * to the track.
 */
#include "Animation/E3GCMorph.h"

#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCString.h"
#include "Graph/E3GCGeneric.h"

#include <cmath>
#include <iterator>
#include <memory>
#include <strings.h>

namespace
{

// The numbers are stored in files, so changing one makes existing files lose that part.
enum : uint16_t {
    CHUNK_TCB = 0x102,
    CHUNK_TRACKFLAGS = 0x1002, // in a range, like the keys
    CHUNK_KEY = 0x1005,
    CHUNK_TARGET = 0x1001, // in a key
    CHUNK_AMOUNT = 0x1006,
};

// The time stands bare at the head of the chunk, before the optional parts, and LoadKey reads it
// there. A failed Put still lets the chunk be closed before its result goes back.
E3RESULT SaveKey(e3_STREAM* stream, e3_CONTEXT* context, const TMorphKey* key)
{
    E3RESULT result = 1;
    stream->NewChunk(CHUNK_KEY);
    stream->WriteFloat(key->time);
    if (key->target)
        result = stream->Put(key->target, context, CHUNK_TARGET);
    // A new key starts with 1, so that amount needs no chunk: 0.5 is written, 1 is left out and
    // comes back by itself.
    if (key->amount != 1) {
        stream->NewChunk(CHUNK_AMOUNT);
        stream->WriteFloat(key->amount);
        stream->CloseChunk();
    }
    stream->CloseChunk();
    return result;
}

void LoadKey(e3_STREAM* stream, e3_CONTEXT* context, TTrack* track)
{
    auto key = std::make_unique<TMorphKey>();
    key->time = stream->ReadFloat();
    while (stream->CanReadChunk()) {
        switch (stream->OpenChunk(nullptr)) {
        case CHUNK_TARGET:
            key->target = e3GetReference<e3_VBUFFER>(stream, context);
            break;
        case CHUNK_AMOUNT:
            key->amount = stream->ReadFloat();
            break;
        }
        stream->CloseChunk();
    }
    // A key whose amount is NaN or infinite stays with the unique_ptr and ends here; otherwise the
    // track becomes its owner.
    if (std::isfinite(key->amount))
        track->TakeKey(key.release());
}

} // namespace

// --- Keys

void TMorphKey::GetInfo(e3_STREAM* stream)
{
    wchar_t text[256];
    e3sprintf(text, std::size(text), L"time: %03g\tamount %g%%", time, amount * 100.0);
    stream->WriteLnW(text);
}

bool TMorphKey::SetBuffer(e3_VBUFFER* buffer)
{
    target = e3Share(buffer);
    return true;
}

e3_VBUFFER* TMorphKey::GetBuffer() { return target; }

bool TMorphKey::SetAmount(float newAmount)
{
    amount = newAmount;
    return true;
}

float TMorphKey::GetAmount() { return amount; }

void TMorphKey::Done() { SetBuffer(nullptr); }

// --- The controller

void E3_MORPHCONTROL::DeleteThis() { delete this; }

const char* E3_MORPHCONTROL::GetInterfaceName() { return "e3_controlmorph"; }

bool E3_MORPHCONTROL::IsTypeOf(const char* name)
{
    return !strcasecmp(name, "e3_controlmorph") || e3_REFSOURCE::IsTypeOf(name);
}

void E3_MORPHCONTROL::Store(e3_STREAM*, e3_RANGE*) {}

void E3_MORPHCONTROL::ReStore(e3_STREAM*, e3_RANGE*) {}

void E3_MORPHCONTROL::GetInfo(e3_STREAM* stream)
{
    if (!Animatable())
        return;
    stream->WriteLnW(L"Animation:");
    GetTrack(nullptr)->GetInfo(stream);
}

e3_PROPERTIES E3_MORPHCONTROL::GetProp() { return e3_PROP_MORPH; }

uint32_t E3_MORPHCONTROL::Animate(e3_GENERIC* object, float time, uint32_t flags)
{
    if (!object->IsTypeOf(e3_TYPE_OBJECT)) // a damaged file can give shapes to a node
        return 0;
    // With this flag the active clip's own time replaces the argument, which then counts only if
    // no range is active.
    if (flags & e3_ANIMATE_CLIPTIME && activeRange)
        time = activeRange->mainRange->time;
    TTrack* const track = GetTrack(nullptr);
    const bool hasMoved = track && track->SetPos(object, nullptr, nullptr, time);
    return hasMoved ? uint32_t(e3_ANIMATED_SHAPE) : 0;
}

void E3_MORPHCONTROL::Flip() {}

E3RESULT E3_MORPHCONTROL::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    return SaveRanges(stream, context, RANGES, [&](e3_RANGE* range) {
        E3RESULT result = 1;
        TTrack* const track = GetTrack(range);
        if (!track)
            return result;
        if (track->flags) {
            stream->NewChunk(CHUNK_TRACKFLAGS);
            stream->WriteLong(track->flags);
            stream->CloseChunk();
        }
        for (int i = 0; i < track->count && result >= 0; ++i)
            result = SaveKey(stream, context, static_cast<TMorphKey*>(track->Key(i)));
        WriteTCB(stream, track);
        return result;
    });
}

E3RESULT E3_MORPHCONTROL::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    while (stream->CanReadChunk()) {
        const int chunk = stream->OpenChunk(nullptr);
        LoadRange(stream, context, RANGES, chunk, [&](int part, e3_RANGE* range) {
            if (!range)
                return;
            // The clip part opens a range and gets a new track; the parts that follow find it
            // through GetTrack.
            TTrack* const track = part == RANGES.clip ? NewTrack(range) : GetTrack(range);
            if (track && part == CHUNK_TRACKFLAGS)
                track->flags = stream->ReadLong();
            else if (track && part == CHUNK_KEY)
                LoadKey(stream, context, track);
            else if (track && part == CHUNK_TCB)
                ReadSingleTCB(stream, track);
        });
        stream->CloseChunk();
    }
    return 1;
}
