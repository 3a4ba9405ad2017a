// The script class "Matrix4x4" in two forms: one has its own elements, the other reads and writes a
// node's local matrix, and its track while the node is animated. Row vectors: a.multiply(b) applies
// a first. Scripts name the elements "aa" to "dd", row and column; "da", "db" and "dc" translate.
#pragma once

#include "Graph/E3GCNode.h"
#include "Math/E3GCMatrix3d.h"
#include "Scripting/Modules/V4CWqObject.h"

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
    bool IsGone() const override { return !node.get() || V4CWqMatrix4x4::IsGone(); }

private:
    const e3_LINK<e3_NODE> node;
};
