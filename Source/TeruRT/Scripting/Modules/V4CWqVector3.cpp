#include "Scripting/Modules/V4CWqVector3.h"

#include "Graph/E3GCCamera.h"
#include "Graph/E3GCLight.h"
#include "Math/E3GCMatrix3d.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "V4CTeruInstance.h"

#include <cmath>

using namespace QxCore;

bool Read(const Variant& in, POINT3D& out)
{
    V4CWqVector3* vector;
    return Read(in, vector) && vector->Get3(out);
}

int Write(Variant& out, const POINT3D& value)
{
    return Write(out, V4CNew<V4CWqVector3StandAlone>(value));
}

// The row of a method whose result replaces the vector.
template<auto F> constexpr Access V4CWqVector3::InPlace()
{
    return {nullptr, nullptr,
            [](V4CWqObject& self, const Array& args, Variant&, unsigned flags) -> int {
                Variant result;
                if (const int code = Served<F>::Call(self, args, result, flags))
                    return code;
                POINT3D value;
                return Read(result, value) && static_cast<V4CWqVector3&>(self).Set3(value)
                           ? 0
                           : ERR_INVALIDOBJECT;
            },
            COUNT_BADARGUMENT};
}

V4CWqClass& V4CWqVector3::Class()
{
    using V = V4CWqVector3;
    // Additional arguments are ignored, and a missing one counts as one of a wrong kind.
    static constexpr Member ROWS[] = {
        {"add", 4, "Vector3,Vector3", Calls<&V::Add>(COUNT_BADARGUMENT)},
        {"addInPlace", 5, "undefined,Vector3", InPlace<&V::Add>()},
        {"addScaled", 6, "Vector3,Vector3,number", Calls<&V::AddScaled>(COUNT_BADARGUMENT)},
        {"addScaledInPlace", 7, "undefined,Vector3,number", InPlace<&V::AddScaled>()},
        {"blend", 8, "Vector3,Vector3,number", Calls<&V::Blend>(COUNT_BADARGUMENT)},
        {"blendInPlace", 9, "undefined,Vector3,number", InPlace<&V::Blend>()},
        {"cross", 10, "Vector3,Vector3,Vector3", Calls<&V::Cross>(COUNT_BADARGUMENT)},
        {"dot", 11, "undefined,Vector3", Calls<&V::Dot>(COUNT_BADARGUMENT)},
        {"normalize", 12, "undefined,undefined", Calls<&V::Normalize>()},
        {"scale", 13, "Vector3,scale:number", Calls<&V::Scale>(COUNT_BADARGUMENT)},
        {"scaleInPlace", 14, "undefined,scale:number", InPlace<&V::Scale>()},
        {"set", 15, "undefined,Vector3", Calls<&V::Set>()},
        {"set", 16, "undefined,x:number,y:number,z:number", Calls<&V::Set>()},
        {"subtract", 17, "Vector3,Vector3", Calls<&V::Subtract>(COUNT_BADARGUMENT)},
        {"subtractInPlace", 18, "undefined,Vector3", InPlace<&V::Subtract>()},
        {"toString", 19, "string", Calls<&V::ToString>()},
        {"set3", 16, "undefined,x:number,y:number,z:number", Calls<&V::Set>()},
        {"x", 0, "number", ReadsAndWrites<&V::GetComponent<0>, &V::SetComponent<0>>()},
        {"y", 1, "number", ReadsAndWrites<&V::GetComponent<1>, &V::SetComponent<1>>()},
        {"z", 2, "number", ReadsAndWrites<&V::GetComponent<2>, &V::SetComponent<2>>()},
        {"length", 3, "number", Reads<&V::Length>()},
    };
    static V4CWqClass type(mClassName, ROWS, nullptr,
                           []() -> V4CWqObject* { return new V4CWqVector3StandAlone; });
    return type;
}

POINT3D V4CWqVector3::Get() const
{
    POINT3D value;
    return Get3(value) ? value : POINT3D();
}

template<int INDEX> float V4CWqVector3::GetComponent() const { return Get()[INDEX]; }

template<int INDEX> void V4CWqVector3::SetComponent(Loose<double> value)
{
    POINT3D changed = Get();
    changed[INDEX] = static_cast<float>(value.value);
    Set3(changed);
}

double V4CWqVector3::Length() const
{
    const POINT3D a = Get();
    return std::sqrt(static_cast<double>(a.x * a.x + a.y * a.y + a.z * a.z));
}

int V4CWqVector3::Construct(const Array& args)
{
    POINT3D value;
    switch (args.length()) {
    case 0:
        return 0;
    case 1:
        if (!Read(args[0], value))
            return ERR_BADARGUMENT;
        break;
    case 3:
        for (int i = 0; i < 3; ++i)
            value[i] = static_cast<float>(args[i].doGetDouble());
        break;
    default:
        return ERR_BADARGUMENTLIST;
    }
    return Set3(value) ? 0 : ERR_INVALIDOBJECT;
}

// Unlike `new`, this takes only real numbers, and ignores a wrong number of arguments.
int V4CWqVector3::CallAsFunction(const Array& args, Variant& result)
{
    POINT3D value;
    if (args.length() == 1 && !Read(args[0], value))
        return ERR_BADARGUMENT;
    for (int i = 0; args.length() == 3 && i < 3; ++i) {
        double number;
        if (!Read(args[i], number))
            return ERR_BADARGUMENT;
        value[i] = static_cast<float>(number);
    }
    return Write(result, value);
}

POINT3D V4CWqVector3::Add(POINT3D b, Rest) { return POINT3D(_point3d(Get()) + _point3d(b)); }

POINT3D V4CWqVector3::Subtract(POINT3D b, Rest) { return POINT3D(_point3d(Get()) - _point3d(b)); }

POINT3D V4CWqVector3::AddScaled(POINT3D b, double scale, Rest)
{
    return POINT3D(_point3d(Get()) + _point3d(b) * scale);
}

POINT3D V4CWqVector3::Blend(POINT3D b, double part, Rest)
{
    const _point3d a = Get();
    return POINT3D(a + (_point3d(b) - a) * part);
}

POINT3D V4CWqVector3::Scale(double scale, Rest) { return POINT3D(_point3d(Get()) * scale); }

POINT3D V4CWqVector3::Cross(POINT3D b, Rest)
{
    const POINT3D a = Get();
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

float V4CWqVector3::Dot(POINT3D b, Rest)
{
    const POINT3D a = Get();
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

void V4CWqVector3::Normalize(Rest)
{
    POINT3D value = Get();
    if (value.Length() > 0)
        Set3(value.Normalize());
}

Answer<String> V4CWqVector3::ToString(Rest)
{
    POINT3D a;
    if (!Get3(a))
        return ERR_INVALIDOBJECT;
    return String().print("Vector3: (%g, %g, %g)", a.x, a.y, a.z);
}

// --- Of a camera or light

V4CWqVector3Owned::V4CWqVector3Owned(V4CTeruInstance* instance, e3_NODE* node,
                                     V4EOwnedVectorType kind)
    : V4CWqVector3(instance), node(node), kind(kind)
{
}

int V4CWqVector3Owned::CallAsFunction(const Array&, Variant& result)
{
    return Write(result, V4CNew<V4CWqVector3Owned>(GetInstance(), node.get(), kind));
}

// From the space in which the camera or light keeps the vector to the one in which scripts see it.
MATRIX3D V4CWqVector3Owned::GetSpace() const
{
    MATRIX3D space;
    if (kind == CAMERATARGET || kind == LIGHTDIRECTION || kind == POSITION || kind == CAMERAUP)
        node->GetWorldMatrix(&space, 0);
    return space;
}

bool V4CWqVector3Owned::Get3(POINT3D& value) const
{
    if (!node.get() || !node->object)
        return false;
    if (const auto light = static_cast<LIGHT3D*>(node->CastObject(e3_TYPE_LIGHT))) {
        if (kind == LIGHTDIRECTION || kind == LIGHTDIRECTIONLOCAL)
            value = GetSpace().VectorTransform(light->direction);
        else if (kind == POSITION || kind == POSITIONLOCAL)
            value = GetSpace().PointTransform(light->position);
    } else if (const auto camera = static_cast<e3_CAMERA*>(node->CastObject(e3_TYPE_CAMERA))) {
        POINT3D point;
        switch (kind) {
        case CAMERATARGET:
        case CAMERATARGETLOCAL:
            camera->GetTarget(&point);
            break;
        case POSITION:
        case POSITIONLOCAL:
            camera->GetOrg(&point);
            break;
        case CAMERAUP:
        case CAMERAUPLOCAL:
            camera->GetUp(&point);
            break;
        default:
            return true;
        }
        value = GetSpace().PointTransform(point);
    }
    return true;
}

bool V4CWqVector3Owned::Set3(const POINT3D& value)
{
    if (!node.get() || !node->object)
        return false;
    if (const auto light = static_cast<LIGHT3D*>(node->CastObject(e3_TYPE_LIGHT)))
        SetOfLight(*light, value);
    else if (const auto camera = static_cast<e3_CAMERA*>(node->CastObject(e3_TYPE_CAMERA)))
        SetOfCamera(*camera, value);
    else
        return true;
    DirtyViews();
    return true;
}

void V4CWqVector3Owned::SetOfLight(LIGHT3D& light, const POINT3D& value)
{
    const MATRIX3D toNode = GetSpace().Invert();
    const POINT3D oldDirection = light.direction, oldPosition = light.position;
    if (kind == LIGHTDIRECTION || kind == LIGHTDIRECTIONLOCAL)
        light.direction = toNode.VectorTransform(value);
    else if (kind == POSITION || kind == POSITIONLOCAL)
        light.position = toNode.PointTransform(value);
    if (light.direction == oldDirection && light.position == oldPosition)
        return;
    V4CTeruInstance* const instance = GetInstance();
    if (V4CWqScene* const scene = instance ? instance->GetWqScene() : nullptr)
        scene->UpdateScreen(SCREEN_ALL);
}

void V4CWqVector3Owned::SetOfCamera(e3_CAMERA& camera, const POINT3D& value)
{
    const POINT3D point = GetSpace().Invert().PointTransform(value);
    switch (kind) {
    case CAMERATARGET:
    case CAMERATARGETLOCAL:
        camera.SetTarget(&point);
        break;
    case POSITION:
    case POSITIONLOCAL:
        camera.SetOrg(&point);
        break;
    case CAMERAUP:
    case CAMERAUPLOCAL:
        camera.SetUp(&point);
        break;
    default:
        return;
    }
    const V4CTeruInstance* const instance = GetInstance();
    if ((kind == CAMERATARGET || kind == POSITION) && instance && instance->GetForceUprightCamera())
        node->SetRoll(0);
}
