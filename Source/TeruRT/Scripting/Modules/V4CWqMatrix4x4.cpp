#include "Scripting/Modules/V4CWqMatrix4x4.h"

#include "Animation/E3GCControl.h"
#include "Graph/E3GCObject.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCQuat.h"
#include "Scripting/Modules/V4CWqQuaternion.h"
#include "Scripting/Modules/V4CWqVector3.h"
#include "V4CTeruInstance.h"

#include <cmath>
#include <iterator>

using namespace QxCore;

bool Read(const Variant& in, MATRIX3D& out)
{
    V4CWqMatrix4x4* matrix;
    return Read(in, matrix) && !matrix->GetMatrix3D(out);
}

int Write(Variant& out, const MATRIX3D& value)
{
    return Write(out, V4CNew<V4CWqMatrix4x4StandAlone>(value));
}

// The row of a method whose result replaces the matrix.
template<auto F> constexpr Access V4CWqMatrix4x4::InPlace(unsigned flags)
{
    return {nullptr, nullptr,
            [](V4CWqObject& self, const Array& args, Variant&, unsigned flags) -> int {
                Variant result;
                if (const int code = Served<F>::Call(self, args, result, flags))
                    return code;
                MATRIX3D value;
                return Read(result, value) ? static_cast<V4CWqMatrix4x4&>(self).SetMatrix3D(value)
                                           : ERR_INVALIDOBJECT;
            },
            flags};
}

V4CWqClass& V4CWqMatrix4x4::Class()
{
    using M = V4CWqMatrix4x4;
    static constexpr char ANGLE[] = "Matrix4x4,angle:number";
    static constexpr char ANGLEINPLACE[] = "undefined,angle:number";
    static constexpr Member ROWS[] = {
        {"transformDirection", 4, "Vector3,Vector3", Calls<&M::TransformDirection>()},
        {"transformPosition", 5, "Vector3,Vector3", Calls<&M::TransformPosition>()},
        {"getEulerAngles", 1, "Vector3,axes:string", Calls<&M::GetEulerAngles>(KIND_BADLIST)},
        {"invertInPlace", 8, "undefined", InPlace<&M::Inverted>()},
        {"isEqual", 9, "boolean", Calls<&M::IsEqual>(KIND_BADLIST)},
        {"multiply", 10, "Matrix4x4,Matrix4x4", Calls<&M::Multiply>(KIND_BADLIST)},
        {"multiplyInPlace", 11, "undefined,Matrix4x4", InPlace<&M::Multiply>(KIND_BADLIST)},
        {"rotateWithQuaternion", 12, "Matrix4x4,Quaternion", Calls<&M::RotateWithQuaternion>()},
        {"rotateWithQuaternionInPlace", 13, "undefined,Quaternion",
         InPlace<&M::RotateWithQuaternion>()},
        {"rotateAboutX", 15, ANGLE, Calls<&M::RotateAboutX>()},
        {"rotateAboutXInPlace", 16, ANGLEINPLACE, InPlace<&M::RotateAboutX>()},
        {"rotateAboutY", 17, ANGLE, Calls<&M::RotateAboutY>()},
        {"rotateAboutYInPlace", 18, ANGLEINPLACE, InPlace<&M::RotateAboutY>()},
        {"rotateAboutZ", 19, ANGLE, Calls<&M::RotateAboutZ>()},
        {"rotateAboutZInPlace", 20, ANGLEINPLACE, InPlace<&M::RotateAboutZ>()},
        {"rotateAboutLine", 21, "Matrix4x4,angle:number,origin:Vector3,axis:Vector3",
         Calls<&M::RotateAboutLine>()},
        {"rotateAboutLineInPlace", 22, "undefined,angle:number,origin:Vector3,axis:Vector3",
         InPlace<&M::RotateAboutLine>()},
        {"rotateAboutVector", 23, "Matrix4x4,angle:number,axis:Vector3",
         Calls<&M::RotateAboutVector>()},
        {"rotateAboutVectorInPlace", 24, "undefined,angle:number,axis:Vector3",
         InPlace<&M::RotateAboutVector>()},
        {"set", 27, "undefined,source:Matrix4x4", Calls<&M::Set>()},
        {"set", 28,
         "undefined,aa:number,ab:number,ac:number,ad:number,ba:number,bb:number,bc:number,"
         "bd:number,ca:number,cb:number,cc:number,cd:number,da:number,db:number,dc:number,"
         "dd:number",
         Calls<&M::Set>()},
        {"setIdentity", 30, "undefined,source:Matrix4x4", Calls<&M::SetIdentity>()},
        {"setView", 31, "undefined,origin:Vector3,direction:Vector3,up:Vector3",
         Calls<&M::SetView>()},
        {"testPattern", 32, "undefined", Calls<&M::TestPattern>()},
        {"toString", 33, "string", Calls<&M::ToString>()},
        {"scale", 25, "Matrix4x4,x:number,y:number,z:number", Calls<&M::Scale>(KIND_BADLIST)},
        {"scaleInPlace", 26, "undefined,x:number,y:number,z:number", InPlace<&M::ScaleByAny>()},
        {"translate", 34, "Matrix4x4,Vector3", Calls<&M::Translate>()},
        {"translateInPlace", 35, "undefined,Vector3", InPlace<&M::Offset>()},
        {"transposeInPlace", 36, "undefined", InPlace<&M::Transpose>()},
        {"determinant", 37, "number", Reads<&M::Determinant>()},
        {"inverse", 38, "Matrix4x4", Reads<&M::Inverse>()},
        {"translation", 39, "Vector3", Reads<&M::Translation>()},
        {"transpose", 40, "Matrix4x4", Reads<&M::Transpose>()},
    };
    static V4CWqClass type(mClassName, ROWS, nullptr,
                           []() -> V4CWqObject* { return new V4CWqMatrix4x4StandAlone; });
    return type;
}

int V4CWqMatrix4x4::Construct(const Array& args)
{
    if (args.length() == 0)
        return 0;
    if (args.length() > 1)
        return ERR_BADARGUMENTLIST;
    MATRIX3D matrix;
    return Read(args[0], matrix) ? SetMatrix3D(matrix) : ERR_BADARGUMENT;
}

MATRIX3D V4CWqMatrix4x4::Get() const
{
    MATRIX3D matrix;
    GetMatrix3D(matrix);
    return matrix;
}

MATRIX3D V4CWqMatrix4x4::Times(const MATRIX3D& next) const
{
    MATRIX3D matrix = Get();
    matrix.Transform(next);
    return matrix;
}

// --- What it does to others

POINT3D V4CWqMatrix4x4::TransformDirection(POINT3D v) { return Get().VectorTransform(v); }
POINT3D V4CWqMatrix4x4::TransformPosition(POINT3D p) { return Get().PointTransform(p); }

bool V4CWqMatrix4x4::IsEqual(MATRIX3D other, Rest) { return Get().Equal(other, 1e-6f); }

// Nothing for an unknown order of axes.
std::optional<POINT3D> V4CWqMatrix4x4::GetEulerAngles(std::optional<String> axes)
{
    static constexpr const char* ORDERS[] = {"XYZ", "XYX", "XZY", "XZX", "YZX", "YZY",
                                             "YXZ", "YXY", "ZXY", "ZXZ", "ZYX", "ZYZ"};
    if (!axes)
        return Get().GetEulerAngles(0);
    axes->toUpper();
    for (int order = 0; order < std::ssize(ORDERS); ++order)
        if (*axes == String(ORDERS[order]))
            return Get().GetEulerAngles(order);
    return {};
}

String V4CWqMatrix4x4::ToString(Rest)
{
    MATRIX3D matrix = Get();
    for (auto& row : matrix.m)
        for (double& value : row)
            if (std::abs(value) < 1e-7)
                value = 0;
    const auto& m = matrix.m;
    return String().print("\nMatrix4x4: \n(%lg, %lg, %lg, %lg), \n(%lg, %lg, %lg, %lg), \n"
                          "(%lg, %lg, %lg, %lg), \n(%lg, %lg, %lg, %lg)",
                          m[0][0], m[0][1], m[0][2], m[0][3], m[1][0], m[1][1], m[1][2], m[1][3],
                          m[2][0], m[2][1], m[2][2], m[2][3], m[3][0], m[3][1], m[3][2], m[3][3]);
}

double V4CWqMatrix4x4::Determinant() const { return Get().Det(); }
MATRIX3D V4CWqMatrix4x4::Inverse() const { return Get().Invert(); }
MATRIX3D V4CWqMatrix4x4::Inverted(Rest) { return Inverse(); }

POINT3D V4CWqMatrix4x4::Translation() const
{
    const MATRIX3D matrix = Get();
    return POINT3D(_point3d(matrix.m[3][0], matrix.m[3][1], matrix.m[3][2]));
}

MATRIX3D V4CWqMatrix4x4::Transpose() const
{
    MATRIX3D matrix = Get();
    matrix.Transpose();
    return matrix;
}

// --- The matrix and another transform after it

MATRIX3D V4CWqMatrix4x4::Multiply(MATRIX3D next, Rest) { return Times(next); }

MATRIX3D V4CWqMatrix4x4::RotateWithQuaternion(QUAT rotation)
{
    MATRIX3D next;
    next.SetRotate(rotation);
    return Times(next);
}

MATRIX3D V4CWqMatrix4x4::RotateAboutX(Loose<double> angle)
{
    MATRIX3D next;
    next.SetRotateX(static_cast<float>(angle.value));
    return Times(next);
}

MATRIX3D V4CWqMatrix4x4::RotateAboutY(Loose<double> angle)
{
    MATRIX3D next;
    next.SetRotateY(static_cast<float>(angle.value));
    return Times(next);
}

MATRIX3D V4CWqMatrix4x4::RotateAboutZ(Loose<double> angle)
{
    MATRIX3D next;
    next.SetRotateZ(static_cast<float>(angle.value));
    return Times(next);
}

MATRIX3D V4CWqMatrix4x4::RotateAboutVector(double angle, POINT3D axis)
{
    MATRIX3D next;
    next.SetRotate(ANGLEAXIS(axis, static_cast<float>(angle)));
    return Times(next);
}

MATRIX3D V4CWqMatrix4x4::RotateAboutLine(double angle, POINT3D origin, POINT3D axis)
{
    MATRIX3D matrix = Get(), rotation;
    rotation.SetRotate(ANGLEAXIS(axis, static_cast<float>(angle)));
    matrix.Offset(origin * -1.0f);
    matrix.Transform(rotation);
    matrix.Offset(origin);
    return matrix;
}

MATRIX3D V4CWqMatrix4x4::Scale(double x, double y, double z)
{
    MATRIX3D next;
    next.SetScale(POINT3D(_point3d(x, y, z)));
    return Times(next);
}

MATRIX3D V4CWqMatrix4x4::ScaleByAny(Loose<double> x, Loose<double> y, Loose<double> z)
{
    return Scale(x.value, y.value, z.value);
}

Answer<MATRIX3D> V4CWqMatrix4x4::Translate(Variant offset)
{
    POINT3D value;
    if (!offset.getLiveObject())
        return ERR_BADARGUMENTLIST;
    if (!Read(offset, value))
        return ERR_BADARGUMENT;
    MATRIX3D next;
    next.SetTranslate(value);
    return Times(next);
}

MATRIX3D V4CWqMatrix4x4::Offset(POINT3D offset)
{
    MATRIX3D matrix = Get();
    matrix.Offset(offset);
    return matrix;
}

// --- Other values

ErrorCode V4CWqMatrix4x4::Set(Rest args) // a matrix, or sixteen numbers row by row
{
    MATRIX3D matrix;
    if (args.length() == 16) {
        for (int i = 0; i < 16; ++i)
            if (!Read(args[i], matrix.m[i / 4][i % 4]))
                return ERR_BADARGUMENT;
    } else if (args.length() != 1 || !Read(args[0], matrix)) {
        return ERR_BADARGUMENTLIST;
    }
    return ErrorCode(SetMatrix3D(matrix));
}

ErrorCode V4CWqMatrix4x4::SetIdentity(Rest) { return ErrorCode(SetMatrix3D(MATRIX3D())); }

ErrorCode V4CWqMatrix4x4::SetView(POINT3D origin, POINT3D direction, POINT3D up)
{
    MATRIX3D matrix;
    matrix.SetView(origin, direction, up);
    return ErrorCode(SetMatrix3D(matrix));
}

ErrorCode V4CWqMatrix4x4::TestPattern(Rest)
{
    static constexpr double PATTERN[] = {1, 2, 6, 0, 2, 3, 4, 0, 3, 7, 9, 0, 2, 4, 3, 1};
    return ErrorCode(SetMatrix3D(MATRIX3D(PATTERN, 16)));
}

// --- Of a node

V4CWqMatrix4x4Owned::V4CWqMatrix4x4Owned(V4CTeruInstance* instance, e3_NODE* node)
    : V4CWqMatrix4x4(instance), node(node)
{
}

int V4CWqMatrix4x4Owned::CallAsFunction(const Array&, Variant& result)
{
    return Write(result, V4CNew<V4CWqMatrix4x4Owned>(GetInstance(), node.get()));
}

// The node's track, which would otherwise undo what scripts write with the next change of time. A
// camera that may roll has none: navigation moves it.
e3_CONTROL* V4CWqMatrix4x4Owned::MakeNodeController() const
{
    const V4CTeruInstance* const instance = GetInstance();
    if (node->object && node->object->GetType() == e3_TYPE_CAMERA && instance &&
        !instance->GetForceUprightCamera()) {
        node->RemoveController(e3_PROP_TRANSFORM);
        return nullptr;
    }
    if (e3_BASECONTROL* const control = node->GetController(e3_PROP_TRANSFORM))
        return static_cast<e3_CONTROL*>(control);
    MATRIX3D matrix;
    node->GetMatrix(&matrix, false);
    const auto control = static_cast<e3_CONTROL*>(node->AddController(e3_PROP_TRANSFORM));
    if (control)
        control->SetLocalMatrix(&matrix);
    return control;
}

int V4CWqMatrix4x4Owned::GetMatrix3D(MATRIX3D& matrix) const
{
    if (!node.get())
        return ERR_INVALIDOBJECT;
    MakeNodeController();
    node->GetMatrix(&matrix, false); // not the track's: keys or the host may have moved the node
    return 0;
}

int V4CWqMatrix4x4Owned::SetMatrix3D(const MATRIX3D& matrix)
{
    if (!node.get())
        return ERR_INVALIDOBJECT;
    if (e3_CONTROL* const control = MakeNodeController())
        control->SetLocalMatrix(&matrix);
    node->SetMatrix(&matrix, false);
    DirtyViews();
    return 0;
}
