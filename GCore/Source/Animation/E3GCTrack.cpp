#include "Animation/E3GCTrack.h"

#include "Animation/E3GCKFtm.h"
#include "Animation/E3GCMorph.h"
#include "Animation/E3GCParamControl.h"
#include "Animation/E3GCSpline.h"
#include "Foundation/E3GCString.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace
{

constexpr uint16_t CHUNK_TCB = 0x102;
constexpr float DEFAULTFPS = 30;

e3_KEY* NewKey(TTrack::TRACK_TYPE type)
{
    switch (type) {
    case TTrack::POSITION:
        return new TPosKey;
    case TTrack::ROTATION:
        return new TRotKey;
    case TTrack::SCALE:
        return new TScaleKey;
    case TTrack::MORPH:
        return new TMorphKey;
    case TTrack::PARAMETER:
        return new TParamKey;
    }
    return nullptr;
}

} // namespace

TTrack::TTrack(TRACK_TYPE type) : e3_SORTEDCOLLECTION(TTrack__Compare), type(type)
{
    freeItem = TTrack__FreeItem;
}

TTrack::~TTrack() = default;

int TTrack__Compare(void* item, void* key, e3_WORD parameter)
{
    const float own = static_cast<e3_KEY*>(item)->time;
    const float other = parameter ? *static_cast<float*>(key) : static_cast<e3_KEY*>(key)->time;
    return other > own ? -1 : other < own ? 1 : 0;
}

void TTrack__FreeItem(void* key) { delete static_cast<e3_KEY*>(key); }

// --- Times

void TTrack::AdjustTime(float& time, bool enable)
{
    if (!enable || !(flags & (TRACKFLAG_REPEATBEFORE | TRACKFLAG_REPEATAFTER)) || !count)
        return;
    const float first = Key(0)->time, last = Key(count - 1)->time, length = last - first;
    if (!(length > 0))
        return;
    if (time < first && flags & TRACKFLAG_REPEATBEFORE)
        time += length * std::trunc((first - time) / length + 1);
    else if (time > last && flags & TRACKFLAG_REPEATAFTER)
        time -= length * std::trunc((time - first) / length);
}

bool TTrack::_Search(float& time, int& index, bool adjust)
{
    AdjustTime(time, adjust);
    parameter = 1;
    const bool found = Search(&time, index);
    parameter = 0;
    return found;
}

int TTrack::IndexOf(void* key)
{
    int index;
    for (bool found = Search(key, index); found && index < count; ++index)
        if (items[index] == key)
            return index;
    return -1;
}

int TTrack::FindKeys(float time, int& first, float& blend)
{
    if (!count)
        return 0;
    blend = 1;
    AdjustTime(time, true);
    const auto isPlace = [&](int index) {
        return (index == 0 || (index <= count && Key(index - 1)->time < time)) &&
               (index == count || (index < count && Key(index)->time >= time));
    };
    if (!isPlace(place) && !isPlace(++place))
        _Search(time, place, false);

    const bool isBefore = place == 0, isAfter = place == count;
    first = isBefore || (!isAfter && Key(place)->time == time) ? place : place - 1;
    if (isBefore || isAfter || first == place)
        return 1;
    blend = (time - Key(first)->time) / (Key(place)->time - Key(first)->time);
    return 2;
}

int TTrack::GetKeys(e3_KEY* keys[2], float time, float& blend)
{
    int first;
    const int number = FindKeys(time, first, blend);
    for (int i = 0; i < number; ++i)
        keys[i] = Key(first + i);
    return number;
}

// --- Keys

e3_KEY* TTrack::AddKey(float time)
{
    int index;
    if (!std::isfinite(time)) // it would have no place in the order
        return nullptr;
    if (_Search(time, index, false) && !(flags & TRACKFLAG_NEWKEYS))
        return Key(index);
    e3_KEY* const key = NewKey(type);
    if (!key)
        return nullptr;
    if (controller && controller->scene)
        controller->scene->OnAnimationAdded();
    key->time = time;
    if (AtInsert(index, key))
        return key;
    delete key;
    return nullptr;
}

e3_KEY* TTrack::GetOrCreateKey(float time, e3_SCENE* scene, bool& created)
{
    const float rate = scene ? scene->GetFPS() : DEFAULTFPS;
    const float frame = 1 / (rate > 0 ? rate : DEFAULTFPS);
    const auto distance = [time](const e3_KEY* key) { return std::abs(key->time - time); };
    e3_KEY* nearest = nullptr;
    for (e3_KEY* key : e3Each<e3_KEY>(this))
        if (!nearest || distance(key) < distance(nearest))
            nearest = key;
    created = !nearest || !(distance(nearest) < frame);
    return created ? AddKey(time) : nearest;
}

bool TTrack::TakeKey(e3_KEY* key)
{
    void** const behind =
        std::upper_bound(items, items + count, key->time, [](float time, const void* item) {
            return time < static_cast<const e3_KEY*>(item)->time;
        });
    const int index = static_cast<int>(behind - items);
    const bool isTaken = index && Key(index - 1)->time == key->time;
    if (std::isfinite(key->time) && (!isTaken || flags & TRACKFLAG_NEWKEYS) && AtInsert(index, key))
        return true;
    delete key;
    return false;
}

void TTrack::FlushCache() { spline.reset(); }

void TTrack::GetInfo(e3_STREAM* stream)
{
    constexpr const wchar_t* NAMES[] = {L"Position", L"Rotation", L"Scale", L"Morph"};
    wchar_t text[64];
    e3sprintf(text, std::size(text), L"%s , %d keys", type < std::size(NAMES) ? NAMES[type] : L"",
              count);
    stream->WriteLnW(text);
    for (e3_KEY* key : e3Each<e3_KEY>(this))
        key->GetInfo(stream);
}

// --- The shape of the spline

void WriteTCB(e3_STREAM* stream, TTrack* track)
{
    for (int i = 0; i < track->count; ++i) {
        const e3_KEY* const key = track->Key(i);
        if (key->bias == 0 && key->continuity == 0 && key->tension == 0)
            continue;
        stream->NewChunk(CHUNK_TCB);
        stream->WriteLong(i);
        for (const float value : {key->bias, key->continuity, key->tension})
            stream->WriteFloat(value);
        stream->CloseChunk();
    }
}

void ReadTCB(e3_STREAM* stream, TTrack* track)
{
    while (stream->CanReadChunk()) {
        if (stream->OpenChunk(nullptr) == CHUNK_TCB)
            ReadSingleTCB(stream, track);
        stream->CloseChunk();
    }
}

void ReadSingleTCB(e3_STREAM* stream, TTrack* track)
{
    const uint32_t index = stream->ReadLong();
    const float bias = stream->ReadFloat(), continuity = stream->ReadFloat(),
                tension = stream->ReadFloat();
    if (index >= static_cast<uint32_t>(track->count) || !std::isfinite(bias + continuity + tension))
        return;
    e3_KEY* const key = track->Key(static_cast<int>(index));
    key->bias = bias;
    key->continuity = continuity;
    key->tension = tension;
}

void _WriteKey(e3_STREAM* stream, const e3_KEY* key)
{
    for (const float value :
         {key->time, key->tension, key->continuity, key->bias, key->extra[0], key->extra[1]})
        stream->Write(&value, sizeof value);
}

void _ReadKey(e3_STREAM* stream, e3_KEY* key)
{
    for (float* value :
         {&key->tension, &key->continuity, &key->bias, &key->extra[0], &key->extra[1]})
        stream->Read(value, sizeof *value);
}
