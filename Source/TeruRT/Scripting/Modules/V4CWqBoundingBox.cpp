#include "Scripting/Modules/V4CWqBoundingBox.h"

#include "Scripting/Modules/V4CWqVector3.h"

using namespace QxCore;

V4CWqClass& V4CWqBoundingBox::Class()
{
    static constexpr Member ROWS[] = {
        {"center", 1, "Vector3", Reads<&V4CWqBoundingBox::Center>()},
        {"max", 2, "Vector3", Reads<&V4CWqBoundingBox::Max>()},
        {"min", 3, "Vector3", Reads<&V4CWqBoundingBox::Min>()},
        {"toString", 4, "string", Calls<&V4CWqBoundingBox::ToString>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqBoundingBox::V4CWqBoundingBox(const BOX3D& box)
    : V4CWqObject(Class()),
      center(V4CNew<V4CWqVector3StandAlone>((box.min + box.max) * 0.5f).get()),
      max(V4CNew<V4CWqVector3StandAlone>(box.max).get()),
      min(V4CNew<V4CWqVector3StandAlone>(box.min).get())
{
}

V4CWqBoundingBox::~V4CWqBoundingBox() = default;

int V4CWqBoundingBox::CallAsFunction(const Array&, Variant&) { return 0; }

LiveObject* V4CWqBoundingBox::Center() const { return center.get(); }
LiveObject* V4CWqBoundingBox::Max() const { return max.get(); }
LiveObject* V4CWqBoundingBox::Min() const { return min.get(); }

String V4CWqBoundingBox::ToString(Rest)
{
    const POINT3D c = center->Get(), a = min->Get(), b = max->Get();
    return String().print("BoundingBox: Center(%g, %g, %g), Min(%g, %g, %g), Max(%g, %g, %g)", c.x,
                          c.y, c.z, a.x, a.y, a.z, b.x, b.y, b.z);
}
