// The keys of one animated quantity in time order, and their evaluation.
#pragma once

#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCMatrix3d.h"

#include <memory>

class e3_BASECONTROL;
class e3_GENERIC;
class e3_OBJECT;
class e3_SCENE;
class e3_TCB;

// The common part of all keys. Tension, continuity and bias shape the spline through the keys.
struct e3_KEY {
    virtual ~e3_KEY() = default;
    virtual void GetInfo(e3_STREAM* stream) = 0; // a line of text

    float time = 0;
    float tension = 0;
    float continuity = 0;
    float bias = 0;
    float extra[2] = {}; // kept in snapshots
};

enum TRACKFLAG : uint32_t {
    TRACKFLAG_REPEATBEFORE = 0x1, // the keys repeat before the first one
    TRACKFLAG_REPEATAFTER = 0x10,
    TRACKFLAG_NEWKEYS = 0x100,  // several keys can have the same time
    TRACKFLAG_BLEND = 0x100,    // of a morph track: all targets at once
    TRACKFLAG_SPLINE = 0x20000, // through the keys, from three on
};

class TTrack : public e3_SORTEDCOLLECTION
{
public:
    enum TRACK_TYPE : uint32_t {
        POSITION = 0,
        ROTATION = 1,
        SCALE = 2,
        MORPH = 3,
        PARAMETER = 4,
    };

    explicit TTrack(TRACK_TYPE type);

    int IndexOf(void* key) override; // this very key, not one of its time

    void AdjustTime(float& time, bool enable); // into the keyed time, where the track repeats

    // Whether there is a key at the time; index is its place, or the one where it would go.
    bool _Search(float& time, int& index, bool adjust);
    e3_KEY* AddKey(float time);                                         // finds or makes it
    e3_KEY* GetOrCreateKey(float time, e3_SCENE* scene, bool& created); // finds within one frame

    // For keys that were read, after the flags: takes the key over, behind those of its time. One
    // that the track can't hold is deleted: false.
    bool TakeKey(e3_KEY* key);
    e3_KEY* Key(int index) const { return static_cast<e3_KEY*>(items[index]); }

    // The keys around a time, none to two of them, and how far the time is from the first to the
    // second.
    int GetKeys(e3_KEY* keys[2], float time, float& blend);
    void FlushCache(); // after keys have changed
    void GetInfo(e3_STREAM* stream);

    // Applies the value at a time: to the matrices (the second may be null), or to the object.
    // False when nothing has changed.
    bool SetPos(e3_GENERIC* object, MATRIX3D* first, MATRIX3D* second, float time);
    bool GetParamValue(float time, POINT3D* out); // single numbers are in x
    void MorphBlend(e3_OBJECT* object, float time);

    e3_LINK<e3_BASECONTROL> controller;
    uint32_t flags = 0;        // TRACKFLAG
    e3_PTR<e3_TCB> spline;     // null until it is needed
    bool splineAllowed = true; // false once it couldn't be made
    const TRACK_TYPE type;

protected:
    ~TTrack() override;

private:
    // What the angles and axes of the first keys have made of a matrix. It stays right while the
    // matrix begins the same and no key up to the last of them has come, gone or changed.
    struct TURNS {
        MATRIX3D begin, product;
        int done = 0; // keys in the product
        const e3_KEY* last = nullptr;
        uint32_t changes = 0; // TRotKey::Turns
    };

    int FindKeys(float time, int& first, float& blend); // GetKeys, with the first one's index
    template<class KEY>
    POINT3D Between(POINT3D KEY::*value, int keys, int first, float blend) const;
    bool FollowSpline(MATRIX3D* first, MATRIX3D* second, float time);
    void Rotate(int keys, int first, float blend, MATRIX3D& matrix, int which);
    void RotateByAll(int keys, int first, float blend, MATRIX3D& matrix, TURNS& kept);
    bool SetParam(e3_GENERIC* object, float time);
    bool Morph(e3_GENERIC* object, int keys, int first, float blend);

    int place = 0;                  // where the last search ended; only a guess
    std::unique_ptr<TURNS[]> turns; // for each matrix; null until angles and axes are evaluated
};

// With parameter 1 the key is a float*, a time; else an e3_KEY*.
int TTrack__Compare(void* item, void* key, e3_WORD parameter);
void TTrack__FreeItem(void* key);

// Tension, continuity and bias of those keys that have any, behind the keys of a track.
void WriteTCB(e3_STREAM* stream, TTrack* track);
void ReadTCB(e3_STREAM* stream, TTrack* track);
void ReadSingleTCB(e3_STREAM* stream, TTrack* track);
void _WriteKey(e3_STREAM* stream, const e3_KEY* key); // for snapshots in this process
void _ReadKey(e3_STREAM* stream, e3_KEY* key);        // all but the time
