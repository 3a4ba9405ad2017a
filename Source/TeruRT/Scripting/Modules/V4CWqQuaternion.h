// The script class "Quaternion": a rotation, made from a matrix or another quaternion. A new one is
// all zeros, not the identity. Scripts don't see its components.
#pragma once

#include "Math/E3GCQuat.h"
#include "Scripting/Modules/V4CWqObject.h"

// Members of script classes may take quaternions.
bool Read(const QxCore::Variant& in, QUAT& out);

class V4CWqQuaternion final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Quaternion";
    static V4CWqClass& Class();

    V4CWqQuaternion();
    explicit V4CWqQuaternion(const QUAT& value);
    const QUAT& GetQuaternion() const { return value; }

protected:
    int Construct(const QxCore::Array& args) override;

private:
    Answer<QxCore::InterfacePtr<V4CWqQuaternion>> Interpolate(QxCore::Variant other,
                                                              QxCore::Variant part);
    QxCore::ErrorCode InterpolateInPlace(QxCore::Variant other, QxCore::Variant part);
    void Normalize(Rest) { value.Normalize(); }

    QUAT value;
};
