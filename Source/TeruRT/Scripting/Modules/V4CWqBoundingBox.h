// The script class "BoundingBox": what computeBoundingBox answers.
#pragma once

#include "Math/E3GCBox.h"
#include "Scripting/Modules/V4CWqObject.h"

class V4CWqVector3;

class V4CWqBoundingBox final : public V4CWqObject
{
public:
    static constexpr char mClassName[] = "BoundingBox";
    static V4CWqClass& Class();

    explicit V4CWqBoundingBox(const BOX3D& box); // the corners stay as they are given
    ~V4CWqBoundingBox() override;

protected:
    int CallAsFunction(const QxCore::Array& args, QxCore::Variant& result) override; // does nothing

private:
    QxCore::LiveObject* Center() const;
    QxCore::LiveObject* Max() const;
    QxCore::LiveObject* Min() const;
    QxCore::String ToString(Rest);

    const QxCore::InterfacePtr<V4CWqVector3> center;
    const QxCore::InterfacePtr<V4CWqVector3> max;
    const QxCore::InterfacePtr<V4CWqVector3> min;
};
