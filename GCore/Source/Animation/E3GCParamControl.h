// The controller of a numbered parameter: a colour, an amount, an angle. The class name is
// "e3_controlparam".
#pragma once

#include "Animation/E3GCControl.h"
#include "Animation/E3GCTrack.h"
#include "Math/E3GCPoint.h"

enum PARAMKEY : uint32_t {
    PARAMKEY_POINT = 0,
    PARAMKEY_INT = 1,
    PARAMKEY_FLOAT = 2,
};

// A track is read in the type of its first key.
struct e3_PARAMKEY : e3_KEY {
    virtual bool SetValueP(const POINT3D* value) = 0;
    virtual bool GetValueP(POINT3D* out) = 0; // false, and zeros, for another type
    virtual bool SetValueI(int value) = 0;
    virtual int GetValueI() = 0;
    virtual bool SetValueF(float value) = 0;
    virtual float GetValueF() = 0;
    virtual uint32_t GetValueType() = 0;
};

struct TParamKey final : e3_PARAMKEY {
    void GetInfo(e3_STREAM* stream) override;
    bool SetValueP(const POINT3D* value) override;
    bool GetValueP(POINT3D* out) override;
    bool SetValueI(int value) override;
    int GetValueI() override;
    bool SetValueF(float value) override;
    float GetValueF() override;
    uint32_t GetValueType() override;

    uint32_t valueType = PARAMKEY_POINT;
    POINT3D pointValue; // a single float is in x
    int intValue = 0;
};

class e3_PARAMCONTROL : public e3_BASECONTROL
{
public:
    // A null range means the active one, which is made when there is none.
    virtual e3_KEY* AddKey(float time, e3_RANGE* range) = 0;
    virtual int GetKeysCount(e3_RANGE* range) = 0;
    virtual e3_KEY* GetKey(int index, e3_RANGE* range) = 0;
    virtual bool DeleteKey(int index, e3_RANGE* range) = 0;
    virtual bool SetTrackFlags(uint32_t flags, e3_RANGE* range) = 0; // always of the active one,
    virtual uint32_t GetTrackFlags(e3_RANGE* range) = 0;             // like this one
    virtual bool SetThreshold(float newThreshold) = 0;
    virtual float GetThreshold() = 0;
    virtual bool GetValueAtTime(float time, POINT3D* out, e3_RANGE* range) = 0;
};

class e3_PRMRANGE : public e3_RANGE
{
public:
    void DeleteThis() override;
    bool ActivateRange() override;

    TTrack* track = nullptr; // owned, and null until the first key

protected:
    ~e3_PRMRANGE() override;
};

class TParamNode : public e3_PARAMCONTROL
{
public:
    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;

    void _ACTIVATE(e3_RANGE* range) override;
    e3_RANGE* NEW_INSTANCE() override;
    void Store(e3_STREAM* stream, e3_RANGE* range) override;
    void ReStore(e3_STREAM* stream, e3_RANGE* range) override;
    void Flush(e3_RANGE* range) override;
    void GetInfo(e3_STREAM* stream) override;
    bool Animatable() override;
    e3_PROPERTIES GetProp() override;
    uint32_t Animate(e3_GENERIC* object, float time, uint32_t flags) override;
    bool GetTimeRange(float& start, float& end, e3_MAINRANGE* mainRange) override;

    e3_KEY* AddKey(float time, e3_RANGE* range) override;
    int GetKeysCount(e3_RANGE* range) override;
    e3_KEY* GetKey(int index, e3_RANGE* range) override;
    bool DeleteKey(int index, e3_RANGE* range) override;
    bool SetTrackFlags(uint32_t flags, e3_RANGE* range) override;
    uint32_t GetTrackFlags(e3_RANGE* range) override;
    bool SetThreshold(float newThreshold) override;
    float GetThreshold() override;
    bool GetValueAtTime(float time, POINT3D* out, e3_RANGE* range) override;

    e3_PROPERTIES property = e3_PROPERTIES(0); // set by whoever attaches the controller

private:
    float threshold = 1e-6f; // smaller changes are not applied
    TTrack* track = nullptr; // of the active range

protected:
    ~TParamNode() override = default;
};
