// The morph controller, which moves the points of a mesh from one target shape to the next. The
// class name is "e3_controlmorph".
#pragma once

#include "Animation/E3GCControl.h"
#include "Animation/E3GCTrack.h"

class e3_VBUFFER;

struct e3_MORPHKEY : e3_KEY {
    virtual bool SetBuffer(e3_VBUFFER* buffer) = 0; // one POINT3D for each point of the mesh
    virtual e3_VBUFFER* GetBuffer() = 0;
    virtual bool SetAmount(float newAmount) = 0;
    virtual float GetAmount() = 0;
};

struct TMorphKey final : e3_MORPHKEY {
    ~TMorphKey() override;
    void GetInfo(e3_STREAM* stream) override;
    bool SetBuffer(e3_VBUFFER* buffer) override;
    e3_VBUFFER* GetBuffer() override;
    bool SetAmount(float newAmount) override;
    float GetAmount() override;

    void Done();

    e3_VBUFFER* target = nullptr; // one reference
    float amount = 1;
};

class e3_MORPHCONTROL : public e3_BASECONTROL
{
public:
    // A null range means the active one, which is made when there is none.
    virtual e3_KEY* AddKey(float time, e3_RANGE* range) = 0;
    virtual int GetKeysCount(e3_RANGE* range) = 0;
    virtual e3_KEY* GetKey(int index, e3_RANGE* range) = 0;
    virtual bool DeleteKey(int index, e3_RANGE* range) = 0;
    virtual bool SetTrackFlags(uint32_t flags, e3_RANGE* range) = 0; // always of the active one,
    virtual uint32_t GetTrackFlags(e3_RANGE* range) = 0;             // like this one
    virtual void Flip() = 0;
};

class e3_MORPHRANGE : public e3_RANGE
{
public:
    void DeleteThis() override;
    bool ActivateRange() override;

    TTrack* track = nullptr; // owned, and null until the first key

protected:
    ~e3_MORPHRANGE() override;
};

class E3_MORPHCONTROL : public e3_MORPHCONTROL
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
    void Flip() override;

private:
    TTrack* track = nullptr; // of the active range

protected:
    ~E3_MORPHCONTROL() override = default;
};
