// Animation clips and the controllers of animated properties. A scene has main ranges, its clips.
// An object has one controller for each animated property, and a controller has one range with keys
// for each clip in which the property moves. One of its ranges is active: that one is evaluated.
#pragma once

#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCString.h"
#include "Graph/E3GCPointer.h"

#include <functional>
#include <string>

struct AFFINEPARTS;
class e3_BASECONTROL;
class e3_GENERIC;
struct e3_KEY;
class e3_NODE;
class MATRIX3D;
struct POINT3D;
class TSCENE3D;

// What a controller animates: one of these, or the id of a numbered parameter.
enum e3_PROPERTIES : int {
    e3_PROP_MORPH = 98,     // the points of a mesh
    e3_PROP_TRANSFORM = 99, // the matrix of a node
};

enum e3_MAINRANGEFLAG : uint32_t {
    e3_MAINRANGE_PLAYING = 0x2,
    e3_MAINRANGE_LOOP = 0x4,
    e3_MAINRANGE_KEEPOTHERS = 0x100, // controllers without keys here keep their active range
};

class e3_MAINRANGE : public e3_REFSOURCE
{
public:
    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;
    bool HasTimes() const { return !(start > 1e18f && end < -1e18f); } // somebody has set them

    uint32_t uses = 0;  // ranges of controllers that belong to it
    uint32_t flags = 0; // e3_MAINRANGEFLAG
    e3_STRING name;
    float start = 1e20f; // seconds, like all times; later than end: not set
    float end = -1e20f;
    float fps = 30;
    float time = 0; // the current one
    e3_LINK<TSCENE3D, true> scene;
    e3_STRING secondText; // kept and saved

protected:
    ~e3_MAINRANGE() override = default;
};

// The keys of one controller in one clip. Each kind of controller derives its own, with its tracks.
class e3_RANGE : public e3_interface
{
public:
    void DeleteThis() override;
    virtual bool ActivateRange(); // in its controller

    e3_PTR<e3_MAINRANGE> mainRange;     // counted: an object can outlive its scene
    e3_LINK<e3_BASECONTROL> controller; // null once the range has been taken out of it

protected:
    ~e3_RANGE() override;
};

// What Animate answers, as bits; 0 when nothing has changed. They share a word with SCENE_CHANGE,
// which the controllers of nodes answer.
enum : uint32_t {
    e3_ANIMATED_VALUE = 0x1,
    e3_ANIMATED_LIGHT = 0x2,
    e3_ANIMATED_SHAPE = 0x8,
    e3_ANIMATED_MATERIAL = 0x10,
};

// A flag of Animate: at the current time of the active clip, whatever the time argument says.
constexpr uint32_t e3_ANIMATE_CLIPTIME = 0x2;

class e3_BASECONTROL : public e3_REFSOURCE
{
public:
    // Null means the scene's default clip, which is made when there is none. The first range
    // becomes the active one.
    virtual e3_RANGE* AddRange(e3_MAINRANGE* mainRange);
    virtual e3_RANGE* GetRange(e3_MAINRANGE* mainRange);
    virtual bool DelRange(e3_RANGE* range);
    virtual bool ActivateRange(e3_RANGE* range); // one of the controller's, or null

    // In these a null range means the active one, except that Store and ReStore then take all.
    virtual void _ACTIVATE(e3_RANGE* range); // its tracks become the evaluated ones
    virtual e3_RANGE* NEW_INSTANCE() = 0;
    virtual void Store(e3_STREAM* stream, e3_RANGE* range) = 0; // for ReStore in this process
    virtual void ReStore(e3_STREAM* stream, e3_RANGE* range) = 0;
    virtual void Flush(e3_RANGE* range) = 0;     // after keys have changed
    virtual void GetInfo(e3_STREAM* stream) = 0; // lines of text
    virtual bool Animatable() = 0;               // whether the active range has keys
    virtual e3_PROPERTIES GetProp() = 0;
    virtual uint32_t Animate(e3_GENERIC* object, float time, uint32_t flags) = 0;
    virtual bool GetTimeRange(float& start, float& end, e3_MAINRANGE* mainRange) = 0;
    virtual bool Optimize(uint32_t tracks); // drops keys that say nothing new; OPTIMIZETRACK

    e3_LINK<TSCENE3D, true> scene;
    e3_PTR<e3_COLLECTION> ranges;    // e3_RANGE*, a reference each; null if empty
    e3_RANGE* activeRange = nullptr; // one of them, or null
    uint32_t attachments = 0;        // objects that it animates

protected:
    ~e3_BASECONTROL() override;

    // In files each range has a chunk, the active one under an id of its own. In it lie the clip
    // and whatever the kind of controller has for it.
    struct RANGECHUNKS {
        uint16_t active, other;
        uint16_t clip;
    };
    E3RESULT SaveRanges(e3_STREAM* stream, e3_CONTEXT* context, const RANGECHUNKS& chunks,
                        const std::function<E3RESULT(e3_RANGE*)>& saveTracks);

    // What the open chunk holds, if it is one of a range. Each chunk in it is handed on to
    // loadPart, with the range, or null as long as the clip hasn't come.
    void LoadRange(e3_STREAM* stream, e3_CONTEXT* context, const RANGECHUNKS& chunks, int chunk,
                   const std::function<void(int, e3_RANGE*)>& loadPart);

    // For snapshots, which name the clip of each range.
    static void StoreName(e3_STREAM* stream, const e3_RANGE* range);
    static std::wstring ReStoreName(e3_STREAM* stream);
    e3_MAINRANGE* FindClip(const std::wstring& name); // the scene's, made when it has none
    e3_PTR<e3_MAINRANGE> GetActiveClip() const;
    void DelRanges();
};

enum KEYTYPE : int {
    KEYTYPE_POSITION = 1,
    KEYTYPE_ROTATION = 2,
    KEYTYPE_SCALE = 3,
};

enum OPTIMIZETRACK : uint32_t {
    OPTIMIZETRACK_POSITION = 0x1,
    OPTIMIZETRACK_ROTATION = 0x2,
    OPTIMIZETRACK_SCALE = 0x4,
};

// Bits of e3_CONTROL::Transform. Without ALLKEYS it works at the given time, and the others set a
// key there even where the parts change nothing.
enum TRANSFORMMODE : uint32_t {
    TRANSFORMMODE_ALLKEYS = 0x1,
    TRANSFORMMODE_POSITION = 0x100,
    TRANSFORMMODE_ROTATION = 0x200,
    TRANSFORMMODE_SCALE = 0x400,
};

// A flag of SetFlags: children move with the pivot offset too.
constexpr uint32_t e3_CONTROL_PIVOTCHILDREN = 0x10;

// The controller of a node's matrix: local matrix = T(-pivot) x scale x rotation x position.
class e3_CONTROL : public e3_BASECONTROL
{
public:
    // About which the node turns and scales, in its own space.
    virtual void SetPivotPoint(const POINT3D* point) = 0;
    virtual void GetPivotPoint(POINT3D* point) = 0;

    // The node's matrix while there are no keys; null: none.
    virtual void SetLocalMatrix(const MATRIX3D* matrix) = 0;
    virtual bool GetLocalMatrix(MATRIX3D* matrix) = 0;

    // These find or make the key in the active range, whatever the range argument says.
    virtual e3_KEY* AddRotationKey(float time, e3_RANGE* range) = 0;
    virtual e3_KEY* AddPositionKey(float time, e3_RANGE* range) = 0;
    virtual e3_KEY* AddScaleKey(float time, e3_RANGE* range) = 0;
    virtual int GetKeysCount(KEYTYPE type, e3_RANGE* range) = 0;
    virtual e3_KEY* GetKey(KEYTYPE type, int index, e3_RANGE* range) = 0;
    virtual bool DeleteKey(KEYTYPE type, int index, e3_RANGE* range) = 0;
    virtual bool Transform(float time, const AFFINEPARTS& parts, uint32_t mode,
                           e3_RANGE* range) = 0;
    virtual bool SetTrackFlags(KEYTYPE type, uint32_t flags, e3_RANGE* range) = 0;
    virtual uint32_t GetTrackFlags(KEYTYPE type, e3_RANGE* range) = 0;

    // The matrix of the node's own object, and the one that its children inherit. Either may be
    // null.
    virtual bool GetTransform(float time, MATRIX3D* own, MATRIX3D* forChildren,
                              e3_RANGE* range) = 0;
    virtual void SetFlags(uint32_t newFlags) = 0;
    virtual uint32_t GetFlags() = 0;
    virtual void Flip(e3_NODE* node) = 0; // exchanges Y and Z
    virtual bool GetWorldTM(e3_NODE* node, float time, MATRIX3D* out, e3_RANGE* range) = 0;
    virtual bool GetTrackValue(KEYTYPE type, float time, POINT3D* out, e3_RANGE* range) = 0;
    virtual bool FillEmptyTracks(e3_NODE* node) = 0;
    virtual bool MakeEditableRotTrack(e3_RANGE* range) = 0; // true: it is already one
    virtual void ConvertRotationTrack(e3_RANGE* range) = 0; // into Euler angles
};
