// The transform controller of nodes, and its keys. The class name is "e3_controltm".
#pragma once

#include "Animation/E3GCControl.h"
#include "Animation/E3GCTrack.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCMatrix3d.h"
#include "Math/E3GCQuat.h"

struct e3_POSITIONKEY : e3_KEY {
    virtual bool SetPosition(const POINT3D* newPosition) = 0;
    virtual bool GetPosition(POINT3D* out) = 0;
};

struct e3_SCALEKEY : e3_KEY {
    virtual bool SetScale(const POINT3D* newScale) = 0;
    virtual bool GetScale(POINT3D* out) = 0;
};

// How a rotation key holds its rotation. Angles and axes add up from key to key, the others
// are whole.
enum ROTATIONKEY : int {
    ROTATIONKEY_ANGLEAXIS = 0,
    ROTATIONKEY_QUATERNION = 1,
    ROTATIONKEY_EULER = 2,
};

// The axes of Euler angles in turn, two bits each from the lowest: 0 X, 1 Y, 2 Z, 3 none.
enum EULERAXES : int {
    EULERAXES_XYZ = 0x24, // the one order that can be edited
    EULERAXES_ZXY = 0x12,
    EULERAXES_YXZ = 0x21,
};

// The getters answer false when the key holds another form.
struct e3_ROTATIONKEY : e3_KEY {
    virtual bool SetAngleAxis(const ANGLEAXIS* rotation) = 0;
    virtual bool GetAngleAxis(ANGLEAXIS* out) = 0;
    virtual bool SetQuaternion(const QUAT* rotation) = 0;
    virtual bool GetQuaternion(QUAT* out) = 0;
    virtual bool SetEulerAngles(const POINT3D* angles) = 0;
    virtual bool SetEulerAngles2(const POINT3D* angles, int order) = 0;
    virtual bool GetEulerAngles2(POINT3D* out, int& order) = 0;
    virtual int GetType() = 0;
};

struct TPosKey final : e3_POSITIONKEY {
    void GetInfo(e3_STREAM* stream) override;
    bool SetPosition(const POINT3D* newPosition) override;
    bool GetPosition(POINT3D* out) override;

    POINT3D position;
};

struct TScaleKey final : e3_SCALEKEY {
    void GetInfo(e3_STREAM* stream) override;
    bool SetScale(const POINT3D* newScale) override;
    bool GetScale(POINT3D* out) override;

    POINT3D scale; // 0 until it is set
};

struct TRotKey final : e3_ROTATIONKEY {
    TRotKey();
    void GetInfo(e3_STREAM* stream) override;
    bool SetAngleAxis(const ANGLEAXIS* rotation) override;
    bool GetAngleAxis(ANGLEAXIS* out) override;
    bool SetQuaternion(const QUAT* rotation) override;
    bool GetQuaternion(QUAT* out) override;
    bool SetEulerAngles(const POINT3D* angles) override;
    bool SetEulerAngles2(const POINT3D* angles, int order) override;
    bool GetEulerAngles2(POINT3D* out, int& order) override;
    int GetType() override;

    void Init(const ANGLEAXIS& rotation);
    void InitQ(const QUAT& rotation);

    // Tracks keep what their angles and axes add up to, and ask Turns whether any has changed.
    const ANGLEAXIS& Turn() const { return angleAxis; }
    void SetTurn(const ANGLEAXIS& rotation); // leaves the type and the other forms alone
    static uint32_t Turns();

    int type = ROTATIONKEY_ANGLEAXIS;
    QUAT quaternion;
    POINT3D euler;      // radians about X, Y and Z
    int eulerOrder = 0; // EULERAXES

private:
    ANGLEAXIS angleAxis{{0, 0, 1}, 0};
};

class e3_TMRANGE : public e3_RANGE
{
public:
    e3_PTR<TTrack> tracks[3]; // by TTrack::TRACK_TYPE, each null until its first key
};

class TKeyNode : public e3_CONTROL
{
public:
    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;

    e3_RANGE* NEW_INSTANCE() override;
    void Store(e3_STREAM* stream, e3_RANGE* range) override;
    void ReStore(e3_STREAM* stream, e3_RANGE* range) override;
    void Flush(e3_RANGE* range) override;
    void GetInfo(e3_STREAM* stream) override;
    bool Animatable() override;
    e3_PROPERTIES GetProp() override;
    uint32_t Animate(e3_GENERIC* object, float time, uint32_t flags) override;
    bool GetTimeRange(float& start, float& end, e3_MAINRANGE* mainRange) override;
    bool Optimize(uint32_t tracks) override;

    void SetPivotPoint(const POINT3D* point) override;
    void GetPivotPoint(POINT3D* point) override;
    void SetLocalMatrix(const MATRIX3D* matrix) override;
    bool GetLocalMatrix(MATRIX3D* matrix) override;
    e3_KEY* AddRotationKey(float time, e3_RANGE* range) override;
    e3_KEY* AddPositionKey(float time, e3_RANGE* range) override;
    e3_KEY* AddScaleKey(float time, e3_RANGE* range) override;
    int GetKeysCount(KEYTYPE type, e3_RANGE* range) override;
    e3_KEY* GetKey(KEYTYPE type, int index, e3_RANGE* range) override;
    bool DeleteKey(KEYTYPE type, int index, e3_RANGE* range) override;
    bool Transform(float time, const AFFINEPARTS& parts, uint32_t mode, e3_RANGE* range) override;
    bool SetTrackFlags(KEYTYPE type, uint32_t newFlags, e3_RANGE* range) override;
    uint32_t GetTrackFlags(KEYTYPE type, e3_RANGE* range) override;
    bool GetTransform(float time, MATRIX3D* own, MATRIX3D* forChildren, e3_RANGE* range) override;
    void SetFlags(uint32_t newFlags) override;
    uint32_t GetFlags() override;
    void Flip(e3_NODE* node) override;
    bool GetWorldTM(e3_NODE* node, float time, MATRIX3D* out, e3_RANGE* range) override;
    bool GetTrackValue(KEYTYPE type, float time, POINT3D* out, e3_RANGE* range) override;
    bool FillEmptyTracks(e3_NODE* node) override;
    bool MakeEditableRotTrack(e3_RANGE* range) override;
    void ConvertRotationTrack(e3_RANGE* range) override;

    TTrack* GetTrack(KEYTYPE type, e3_RANGE* range);

    // A controller that moves a node as this one does below a parent with that matrix. Nobody hears
    // of it. Where the node turns and the parent scales unevenly, keys can't say it exactly.
    e3_PTR<TKeyNode> CloneWithoutParent(const MATRIX3D& parent);

private:
    static constexpr RANGECHUNKS RANGES{0x1001, 0x1002, 0x1002};

    e3_KEY* AddKey(KEYTYPE type, float time);
    TTrack* NewTrack(KEYTYPE type, e3_RANGE* range); // in place of the range's present one
    bool _GetTransform(float time, MATRIX3D& own, MATRIX3D& forChildren);
    template<class KEY> void CopyKeys(KEYTYPE type, TTrack* from);      // into the active range
    void LeaveParent(const MATRIX3D& parent, const AFFINEPARTS& parts); // in the active range

    void Move(float time, const POINT3D& way, bool isForAll);
    void Scale(float time, const POINT3D& factors, bool isForAll);
    void Rotate(float time, const QUAT& rotation, bool isForAll);
    void RotateAll(TTrack* track, const QUAT& rotation);
    void RotateAt(float time, const QUAT& rotation);

    void LoadTrack(e3_STREAM* stream, e3_RANGE* range, KEYTYPE type);
    void StoreTrack(e3_STREAM* stream, TTrack* track);
    void ReStoreTrack(e3_STREAM* stream, KEYTYPE type, uint32_t left);

    uint32_t flags = 0; // e3_CONTROL_PIVOTCHILDREN
    MATRIX3D localMatrix;
    bool hasLocalMatrix = false;
    POINT3D pivot;

protected:
    ~TKeyNode() override = default;
};

void SnapEuler(POINT3D& angles); // to hundredths of a degree
int __GetNumSubItems(e3_CONTROL* control, e3_RANGE* range);
void ModifyRotKey(TRotKey* key, const QUAT& rotation);
MATRIX3D& RotateMatrix(MATRIX3D& matrix, const POINT3D& angles, int order);
POINT3D GetEAFromMatrix(const MATRIX3D& matrix, int order);
