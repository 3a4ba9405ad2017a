// The script class "Vector3" in two forms: one has its own components, the other reads and writes a
// point or direction of a camera or light. What methods answer is always a new vector of its own.
#pragma once

#include "Graph/E3GCNode.h"
#include "Math/E3GCPoint.h"
#include "Scripting/Modules/V4CWqObject.h"

class e3_CAMERA;
class LIGHT3D;
class MATRIX3D;

// Members of script classes may take and answer points: scripts see them as vectors.
bool Read(const QxCore::Variant& in, POINT3D& out);
int Write(QxCore::Variant& out, const POINT3D& value);

class V4CWqVector3 : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Vector3";
    static V4CWqClass& Class();

    // False when the engine object refuses.
    virtual bool Set3(const POINT3D& value) = 0;
    virtual bool Get3(POINT3D& value) const = 0;
    POINT3D Get() const; // zeros when there is none

protected:
    explicit V4CWqVector3(V4CTeruInstance* instance) : V4CWqObject(Class(), instance) {}

    int Construct(const QxCore::Array& args) override; // none, a Vector3, or three numbers
    int CallAsFunction(const QxCore::Array& args, QxCore::Variant& result) override;

private:
    template<auto F> static constexpr Access InPlace();
    template<int INDEX> float GetComponent() const;
    template<int INDEX> void SetComponent(Loose<double> value);
    double Length() const;
    POINT3D Add(POINT3D b, Rest);
    POINT3D AddScaled(POINT3D b, double scale, Rest);
    POINT3D Blend(POINT3D b, double part, Rest); // 0: this vector, 1: b
    POINT3D Cross(POINT3D b, Rest);
    float Dot(POINT3D b, Rest);
    void Normalize(Rest); // changes nothing when the vector is zero
    POINT3D Scale(double scale, Rest);
    QxCore::ErrorCode Set(Rest args) { return QxCore::ErrorCode(Construct(*args.args)); }
    POINT3D Subtract(POINT3D b, Rest);
    Answer<QxCore::String> ToString(Rest);
};

class V4CWqVector3StandAlone final : public V4CWqVector3
{
public:
    explicit V4CWqVector3StandAlone(const POINT3D& value = POINT3D(0, 0, 0))
        : V4CWqVector3(nullptr), value(value)
    {
    }
    bool Set3(const POINT3D& newValue) override { return value = newValue, true; }
    bool Get3(POINT3D& out) const override { return out = value, true; }

private:
    POINT3D value;
};

class V4CWqVector3Owned final : public V4CWqVector3
{
public:
    enum V4EOwnedVectorType : int {
        CAMERATARGET = 1, // in the world; the next one in the node, and so on
        CAMERATARGETLOCAL = 2,
        LIGHTDIRECTION = 3,
        LIGHTDIRECTIONLOCAL = 5,
        POSITION = 6, // of a camera or light
        POSITIONLOCAL = 7,
        CAMERAUP = 8,
        CAMERAUPLOCAL = 9,
    };

    V4CWqVector3Owned(V4CTeruInstance* instance, e3_NODE* node, V4EOwnedVectorType kind);
    bool Set3(const POINT3D& value) override;
    bool Get3(POINT3D& value) const override;

protected:
    int CallAsFunction(const QxCore::Array& args, QxCore::Variant& result) override; // another one
    bool IsGone() const override { return !node.get() || !node->object || V4CWqVector3::IsGone(); }

private:
    MATRIX3D GetSpace() const;
    void SetOfLight(LIGHT3D& light, const POINT3D& value);
    void SetOfCamera(e3_CAMERA& camera, const POINT3D& value);

    const e3_LINK<e3_NODE> node;
    const V4EOwnedVectorType kind;
};
