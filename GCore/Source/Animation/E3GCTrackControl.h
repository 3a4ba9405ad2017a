// What the controllers of a single track share: those of morphs and of numbered parameters.
#pragma once

#include "Animation/E3GCControl.h"
#include "Animation/E3GCTrack.h"

class e3_TRACKRANGE : public e3_RANGE
{
public:
    e3_PTR<TTrack> track; // null until the first key
};

class e3_TRACKCONTROL : public e3_BASECONTROL
{
public:
    e3_RANGE* NEW_INSTANCE() override;
    void Flush(e3_RANGE* range) override;
    bool Animatable() override;
    bool GetTimeRange(float& start, float& end, e3_MAINRANGE* mainRange) override;

    // A null range means the active one. Without any range AddKey makes that of the default clip;
    // with ranges of which none is active it answers null.
    virtual e3_KEY* AddKey(float time, e3_RANGE* range);
    virtual int GetKeysCount(e3_RANGE* range);
    virtual e3_KEY* GetKey(int index, e3_RANGE* range);
    virtual bool DeleteKey(int index, e3_RANGE* range);
    virtual bool SetTrackFlags(uint32_t flags, e3_RANGE* range); // always of the active one, like
    virtual uint32_t GetTrackFlags(e3_RANGE* range);             // this

protected:
    static constexpr RANGECHUNKS RANGES{0x1003, 0x1004, 0x1004};

    explicit e3_TRACKCONTROL(TTrack::TRACK_TYPE type) : type(type) {}

    TTrack* GetTrack(e3_RANGE* range) const;
    TTrack* NewTrack(e3_RANGE* range); // in place of the range's present one

private:
    const TTrack::TRACK_TYPE type;
};
