// The script class "Matrix4x4" in two forms: one has its own elements, the other reads and writes a
// node's local matrix, and its track while the node is animated. Row vectors: a.multiply(b) applies
// a first. Scripts name the elements "aa" to "dd", row and column; "da", "db" and "dc" translate.
#pragma once

#include "Graph/E3GCNode.h"
#include "Math/E3GCMatrix3d.h"
#include "Scripting/Modules/V4CWqObject.h"

class e3_CONTROL;

// Members of script classes may take and answer matrices.
bool Read(const QxCore::Variant& in, MATRIX3D& out);
int Write(QxCore::Variant& out, const MATRIX3D& value);

class V4CWqMatrix4x4 : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "Matrix4x4";
    static V4CWqClass& Class();

    // 0, or a code of the error table.
    virtual int GetMatrix3D(MATRIX3D& matrix) const = 0;
    virtual int SetMatrix3D(const MATRIX3D& matrix) = 0;

protected:
    explicit V4CWqMatrix4x4(V4CTeruInstance* instance) : V4CWqObject(Class(), instance) {}

    int Construct(const QxCore::Array& args) override; // none, or a Matrix4x4

private:
    template<auto F> static constexpr Access InPlace(unsigned flags = 0);
    MATRIX3D Get() const;
    MATRIX3D Times(const MATRIX3D& next) const;

    POINT3D TransformDirection(POINT3D v);
    POINT3D TransformPosition(POINT3D p);
    bool IsEqual(MATRIX3D other, Rest);
    std::optional<POINT3D> GetEulerAngles(std::optional<QxCore::String> axes);
    QxCore::String ToString(Rest);
    double Determinant() const;
    MATRIX3D Inverse() const; // of a singular matrix: the identity
    MATRIX3D Inverted(Rest);
    POINT3D Translation() const;
    MATRIX3D Transpose() const;

    MATRIX3D Multiply(MATRIX3D next, Rest);
    MATRIX3D RotateWithQuaternion(QUAT rotation);
    MATRIX3D RotateAboutX(Loose<double> angle);
    MATRIX3D RotateAboutY(Loose<double> angle);
    MATRIX3D RotateAboutZ(Loose<double> angle);
    MATRIX3D RotateAboutVector(double angle, POINT3D axis);
    MATRIX3D RotateAboutLine(double angle, POINT3D origin, POINT3D axis);
    MATRIX3D Scale(double x, double y, double z);
    MATRIX3D ScaleByAny(Loose<double> x, Loose<double> y, Loose<double> z);
    Answer<MATRIX3D> Translate(QxCore::Variant offset);
    MATRIX3D Offset(POINT3D offset);

    QxCore::ErrorCode Set(Rest args);
    QxCore::ErrorCode SetIdentity(Rest);
    QxCore::ErrorCode SetView(POINT3D origin, POINT3D direction, POINT3D up);
    QxCore::ErrorCode TestPattern(Rest);
};

class V4CWqMatrix4x4StandAlone final : public V4CWqMatrix4x4
{
public:
    V4CWqMatrix4x4StandAlone() : V4CWqMatrix4x4(nullptr) {} // the identity
    explicit V4CWqMatrix4x4StandAlone(const MATRIX3D& value) : V4CWqMatrix4x4(nullptr), value(value)
    {
    }
    int GetMatrix3D(MATRIX3D& matrix) const override { return matrix = value, 0; }
    int SetMatrix3D(const MATRIX3D& matrix) override { return value = matrix, 0; }

private:
    MATRIX3D value;
};

class V4CWqMatrix4x4Owned final : public V4CWqMatrix4x4
{
public:
    V4CWqMatrix4x4Owned(V4CTeruInstance* instance, e3_NODE* node);
    int GetMatrix3D(MATRIX3D& matrix) const override;
    int SetMatrix3D(const MATRIX3D& matrix) override;

protected:
    int CallAsFunction(const QxCore::Array& args, QxCore::Variant& result) override; // another one
    bool IsGone() const override { return !node.get() || V4CWqMatrix4x4::IsGone(); }

private:
    e3_CONTROL* MakeNodeController() const;

    const e3_LINK<e3_NODE> node;
};
