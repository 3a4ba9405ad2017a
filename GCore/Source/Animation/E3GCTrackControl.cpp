#include "Animation/E3GCTrackControl.h"

#include <new>

e3_RANGE* e3_TRACKCONTROL::NEW_INSTANCE() { return new (std::nothrow) e3_TRACKRANGE; }

TTrack* e3_TRACKCONTROL::GetTrack(e3_RANGE* range) const
{
    if (!range)
        range = activeRange;
    return range ? static_cast<e3_TRACKRANGE*>(range)->track.get() : nullptr;
}

TTrack* e3_TRACKCONTROL::NewTrack(e3_RANGE* range)
{
    e3_PTR<TTrack>& track = static_cast<e3_TRACKRANGE*>(range)->track;
    track = e3Take(new (std::nothrow) TTrack(type));
    if (track)
        track->controller = this;
    return track;
}

void e3_TRACKCONTROL::Flush(e3_RANGE* range)
{
    if (TTrack* const track = GetTrack(range))
        track->FlushCache();
}

bool e3_TRACKCONTROL::Animatable() { return GetKeysCount(nullptr) > 0; }

bool e3_TRACKCONTROL::GetTimeRange(float& start, float& end, e3_MAINRANGE* mainRange)
{
    if (!GetTrack(nullptr))
        return false;
    start = end = 0;
    e3_RANGE* const range = mainRange ? GetRange(mainRange) : activeRange;
    const int number = range ? GetKeysCount(range) : 0;
    if (!number)
        return false;
    start = GetTrack(range)->Key(0)->time;
    end = GetTrack(range)->Key(number - 1)->time;
    return true;
}

e3_KEY* e3_TRACKCONTROL::AddKey(float time, e3_RANGE* range)
{
    if (!range && !ranges)
        AddRange(nullptr);
    if (!range)
        range = activeRange;
    if (!range)
        return nullptr;
    TTrack* track = GetTrack(range);
    if (!track)
        track = NewTrack(range);
    return track ? track->AddKey(time) : nullptr;
}

int e3_TRACKCONTROL::GetKeysCount(e3_RANGE* range)
{
    const TTrack* const track = GetTrack(range);
    return track ? track->count : 0;
}

e3_KEY* e3_TRACKCONTROL::GetKey(int index, e3_RANGE* range)
{
    return index >= 0 && index < GetKeysCount(range) ? GetTrack(range)->Key(index) : nullptr;
}

bool e3_TRACKCONTROL::DeleteKey(int index, e3_RANGE* range)
{
    TTrack* const track = GetTrack(range);
    if (!track || !track->AtFree(index))
        return false;
    track->FlushCache();
    return true;
}

bool e3_TRACKCONTROL::SetTrackFlags(uint32_t flags, e3_RANGE*)
{
    TTrack* const track = GetTrack(nullptr);
    if (!track)
        return false;
    track->flags = flags;
    Notify(e3_MSG_PROPERTIES, 0);
    return true;
}

uint32_t e3_TRACKCONTROL::GetTrackFlags(e3_RANGE*)
{
    const TTrack* const track = GetTrack(nullptr);
    return track ? track->flags : 0;
}
