#include "Animation/E3GCMorph.h"

#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCString.h"

#include <cmath>
#include <iterator>
#include <memory>
#include <strings.h>

namespace
{

enum : uint16_t {
    CHUNK_TCB = 0x102,
    CHUNK_TRACKFLAGS = 0x1002,
    CHUNK_ACTIVERANGE = 0x1003,
    CHUNK_RANGE = 0x1004,
    CHUNK_MAINRANGE = 0x1004, // in a range
    CHUNK_KEY = 0x1005,
    CHUNK_TARGET = 0x1001, // in a key
    CHUNK_AMOUNT = 0x1006,
};

E3RESULT SaveKey(e3_STREAM* stream, e3_CONTEXT* context, const TMorphKey* key)
{
    E3RESULT result = 1;
    stream->NewChunk(CHUNK_KEY);
    stream->WriteFloat(key->time);
    if (key->target)
        result = stream->Put(key->target, context, CHUNK_TARGET);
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
    if (flags & e3_ANIMATE_CLIPTIME && activeRange)
        time = activeRange->mainRange->time;
    TTrack* const track = GetTrack(nullptr);
    const bool hasMoved = track && track->SetPos(object, nullptr, nullptr, time);
    return hasMoved ? uint32_t(e3_ANIMATED_SHAPE) : 0;
}

void E3_MORPHCONTROL::Flip() {}

E3RESULT E3_MORPHCONTROL::Save(e3_STREAM* stream, e3_CONTEXT* context)
{
    E3RESULT result = 1;
    for (e3_RANGE* range : e3Each<e3_RANGE>(ranges)) {
        stream->NewChunk(range == activeRange ? CHUNK_ACTIVERANGE : CHUNK_RANGE);
        if (range->mainRange && result >= 0)
            result = stream->Put(range->mainRange, context, CHUNK_MAINRANGE);
        if (TTrack* const track = GetTrack(range)) {
            if (track->flags) {
                stream->NewChunk(CHUNK_TRACKFLAGS);
                stream->WriteLong(track->flags);
                stream->CloseChunk();
            }
            for (int i = 0; i < track->count && result >= 0; ++i)
                result = SaveKey(stream, context, static_cast<TMorphKey*>(track->Key(i)));
            WriteTCB(stream, track);
        }
        stream->CloseChunk();
    }
    return result < 0 ? result : 1;
}

E3RESULT E3_MORPHCONTROL::Load(e3_STREAM* stream, e3_CONTEXT* context)
{
    while (stream->CanReadChunk()) {
        const int chunk = stream->OpenChunk(nullptr);
        if (chunk == CHUNK_ACTIVERANGE || chunk == CHUNK_RANGE) {
            e3_RANGE* const range = LoadRange(stream, context);
            if (range && chunk == CHUNK_ACTIVERANGE)
                ActivateRange(range);
        }
        stream->CloseChunk();
    }
    return 1;
}

e3_RANGE* E3_MORPHCONTROL::LoadRange(e3_STREAM* stream, e3_CONTEXT* context)
{
    e3_RANGE* range = nullptr;
    TTrack* track = nullptr;
    while (stream->CanReadChunk()) {
        const int chunk = stream->OpenChunk(nullptr);
        if (chunk == CHUNK_MAINRANGE) {
            range = AddRange(e3GetReference<e3_MAINRANGE>(stream, context).get());
            track = range ? NewTrack(range) : nullptr;
        } else if (track && chunk == CHUNK_TRACKFLAGS) {
            track->flags = stream->ReadLong();
        } else if (track && chunk == CHUNK_KEY) {
            LoadKey(stream, context, track);
        } else if (track && chunk == CHUNK_TCB) {
            ReadSingleTCB(stream, track);
        }
        stream->CloseChunk();
    }
    return range;
}
