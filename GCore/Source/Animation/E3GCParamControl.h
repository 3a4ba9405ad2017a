// The controller of a numbered parameter: a colour, an amount, an angle. The class name is
// "e3_controlparam".
#pragma once

#include "Animation/E3GCTrackControl.h"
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

class e3_PARAMCONTROL : public e3_TRACKCONTROL
{
public:
    virtual bool SetThreshold(float newThreshold) = 0; // smaller changes are not applied
    virtual float GetThreshold() = 0;
    virtual bool GetValueAtTime(float time, POINT3D* out, e3_RANGE* range) = 0; // in the active one

protected:
    e3_PARAMCONTROL() : e3_TRACKCONTROL(TTrack::PARAMETER) {}
};

class TParamNode : public e3_PARAMCONTROL
{
public:
    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;

    void Store(e3_STREAM* stream, e3_RANGE* range) override;
    void ReStore(e3_STREAM* stream, e3_RANGE* range) override;
    void GetInfo(e3_STREAM* stream) override;
    e3_PROPERTIES GetProp() override;
    uint32_t Animate(e3_GENERIC* object, float time, uint32_t flags) override;

    bool SetThreshold(float newThreshold) override;
    float GetThreshold() override;
    bool GetValueAtTime(float time, POINT3D* out, e3_RANGE* range) override;

    e3_PROPERTIES property = e3_PROPERTIES(0); // set by whoever attaches the controller

private:
    void SaveTrack(e3_STREAM* stream, TTrack* track);
    void LoadTrack(e3_STREAM* stream, e3_RANGE* range, uint32_t type);
    void ReStoreTrack(e3_STREAM* stream);

    float threshold = 1e-6f;

protected:
    ~TParamNode() override = default;
};
