#include "Scripting/Modules/V4CWqQuaternion.h"

#include "Scripting/Modules/V4CWqMatrix4x4.h"

using namespace QxCore;

bool Read(const Variant& in, QUAT& out)
{
    V4CWqQuaternion* quaternion;
    return Read(in, quaternion) && (out = quaternion->GetQuaternion(), true);
}

V4CWqClass& V4CWqQuaternion::Class()
{
    static constexpr Member ROWS[] = {
        {"interpolate", 0, "Quaternion,other:Quaternion,alpha:number",
         Calls<&V4CWqQuaternion::Interpolate>()},
        {"interpolateInPlace", 1, "Quaternion", Calls<&V4CWqQuaternion::InterpolateInPlace>()},
        {"normalize", 2, "undefined", Calls<&V4CWqQuaternion::Normalize>()},
    };
    static V4CWqClass type(mClassName, ROWS, nullptr,
                           []() -> V4CWqObject* { return new V4CWqQuaternion; });
    return type;
}

V4CWqQuaternion::V4CWqQuaternion() : V4CWqQuaternion(QUAT(0, 0, 0, 0)) {}

V4CWqQuaternion::V4CWqQuaternion(const QUAT& value) : V4CWqObject(Class()), value(value) {}

int V4CWqQuaternion::Construct(const Array& args)
{
    if (args.length() == 0)
        return 0;
    if (args.length() > 1)
        return ERR_BADARGUMENTLIST;
    MATRIX3D matrix;
    if (Read(args[0], value))
        return 0;
    if (!Read(args[0], matrix))
        return ERR_BADARGUMENT;
    value = QUAT(matrix);
    return 0;
}

Answer<InterfacePtr<V4CWqQuaternion>> V4CWqQuaternion::Interpolate(Variant other, Variant part)
{
    QUAT end;
    double t;
    if (!Read(other, end))
        return ERR_BADARGUMENTLIST;
    if (!Read(part, t))
        return ERR_BADARGUMENT;
    return V4CNew<V4CWqQuaternion>(QUAT(static_cast<float>(t), value, end, 0));
}

ErrorCode V4CWqQuaternion::InterpolateInPlace(Variant other, Variant part)
{
    const auto result = Interpolate(other, part);
    if (result.value)
        value = (*result.value)->value;
    return ErrorCode(result.code);
}
