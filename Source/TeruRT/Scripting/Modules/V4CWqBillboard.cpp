#include "Scripting/Modules/V4CWqBillboard.h"

#include "Scripting/Modules/V4CWqVector3.h"

using namespace QxCore;

V4CWqClass& V4CWqBillboard::Class()
{
    static constexpr Member ROWS[] = {
        {"remove", 0, "undefined", Calls<&V4CWqBillboard::Remove>()},
        {"minZoomFactor", 3, "number", ReadsAndWrites<&V4CWqBillboard::minZoomFactor>()},
        {"maxZoomFactor", 4, "number", ReadsAndWrites<&V4CWqBillboard::maxZoomFactor>()},
        {"zoomScaleFactor", 6, "number", ReadsAndWrites<&V4CWqBillboard::zoomScaleFactor>()},
        {"hitsEnable", 1, "boolean", ReadsAndWrites<&V4CWqBillboard::hitsEnable>()},
        {"visible", 7, "boolean", ReadsAndWrites<&V4CWqBillboard::visible>()},
        {"image", 2, "Image", {}}, // never has one
        {"position", 5, "Vector3", Reads<&V4CWqBillboard::position>()},
    };
    static V4CWqClass type(mClassName, ROWS, nullptr,
                           []() -> V4CWqObject* { return new V4CWqBillboard; });
    return type;
}

V4CWqBillboard::V4CWqBillboard()
    : V4CWqObject(Class()), position(V4CNew<V4CWqVector3StandAlone>().get())
{
}

V4CWqBillboard::~V4CWqBillboard() = default;

int V4CWqBillboard::CallAsFunction(const Array& args, Variant& result)
{
    return LiveObject::call(ID_FUNCTION, args, result, nullptr);
}
