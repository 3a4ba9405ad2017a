// The morph controller, which moves the points of a mesh from one target shape to the next. The
// class name is "e3_controlmorph".
#pragma once

#include "Animation/E3GCTrackControl.h"
#include "Mesh/E3GCVBuffer.h"

struct e3_MORPHKEY : e3_KEY {
    virtual bool SetBuffer(e3_VBUFFER* buffer) = 0; // one POINT3D for each point of the mesh
    virtual e3_VBUFFER* GetBuffer() = 0;
    virtual bool SetAmount(float newAmount) = 0;
    virtual float GetAmount() = 0;
};

struct TMorphKey final : e3_MORPHKEY {
    void GetInfo(e3_STREAM* stream) override;
    bool SetBuffer(e3_VBUFFER* buffer) override;
    e3_VBUFFER* GetBuffer() override;
    bool SetAmount(float newAmount) override;
    float GetAmount() override;

    void Done();

    e3_BUFFERUSE target; // counted as a user, so that a mesh which shares it moves a copy
    float amount = 1;
};

class e3_MORPHCONTROL : public e3_TRACKCONTROL
{
public:
    virtual void Flip() = 0;

protected:
    e3_MORPHCONTROL() : e3_TRACKCONTROL(TTrack::MORPH) {}
};

class E3_MORPHCONTROL : public e3_MORPHCONTROL
{
public:
    void DeleteThis() override;
    const char* GetInterfaceName() override;
    bool IsTypeOf(const char* name) override;
    E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override;
    E3RESULT Load(e3_STREAM* stream, e3_CONTEXT* context) override;

    void Store(e3_STREAM* stream, e3_RANGE* range) override; // neither does anything
    void ReStore(e3_STREAM* stream, e3_RANGE* range) override;
    void GetInfo(e3_STREAM* stream) override;
    e3_PROPERTIES GetProp() override;
    uint32_t Animate(e3_GENERIC* object, float time, uint32_t flags) override;
    void Flip() override; // the targets stay as they are

protected:
    ~E3_MORPHCONTROL() override = default;
};
