#include "Scripting/Modules/V4CWqColor.h"

#include "Graph/E3GCLight.h"
#include "Graph/E3GCMaterial.h"
#include "Graph/E3GCPalette.h"
#include "Rendering/V4CColors.h"
#include "Scene/E3GCScene.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "V4CTeruInstance.h"

#include <iterator>

using namespace QxCore;

namespace
{

int FindMaterialParam(long selector) // 0: none
{
    switch (selector) {
    case V4E_COLOR_AMBIENT:
        return e3_PARAM_AMBIENT;
    case V4E_COLOR_DIFFUSE:
        return e3_PARAM_DIFFUSE;
    case V4E_COLOR_EMISSIVE:
        return e3_PARAM_EMISSIVE;
    case V4E_COLOR_SPECULAR:
        return e3_PARAM_SPECULAR;
    default:
        return 0;
    }
}

// The object and its parameter that hold a colour; none when the object has no such colour.
struct ColorPlace {
    e3_EXTENSION* object = nullptr;
    int param = 0;
};

ColorPlace FindPlace(e3_GENERIC* object, long selector)
{
    if (object->IsTypeOf(e3_TYPE_NODE)) {
        if (selector == V4E_COLOR_WIRE)
            return {object, e3_PARAM_WIRECOLOR};
        if (selector == V4E_COLOR_LIGHT)
            return {static_cast<e3_NODE*>(object)->CastObject(e3_TYPE_LIGHT), e3_PARAM_LIGHTCOLOR};
    } else if (const int param = FindMaterialParam(selector);
               param && object->GetType() == e3_TYPE_MATERIAL) {
        return {object, param};
    }
    return {};
}

} // namespace

V4CWqClass& V4CWqColor::Class()
{
    static constexpr Member ROWS[] = {
        {"set", 3, "undefined,Color", Calls<&V4CWqColor::Set>()},
        {"set", 4, "undefined,r:number,g:number,b:number", Calls<&V4CWqColor::Set>()},
        {"set3", 4, "undefined,r:number,g:number,b:number", Calls<&V4CWqColor::Set>()},
        {"toString", 5, "string", Calls<&V4CWqColor::ToString>()},
        {"r", 0, "number",
         ReadsAndWrites<&V4CWqColor::GetComponent<0>, &V4CWqColor::SetComponent<0>>()},
        {"g", 1, "number",
         ReadsAndWrites<&V4CWqColor::GetComponent<1>, &V4CWqColor::SetComponent<1>>()},
        {"b", 2, "number",
         ReadsAndWrites<&V4CWqColor::GetComponent<2>, &V4CWqColor::SetComponent<2>>()},
    };
    static V4CWqClass type(mClassName, ROWS, nullptr,
                           []() -> V4CWqObject* { return new V4CWqColorStandAlone; });
    return type;
}

template<int INDEX> float V4CWqColor::GetComponent() const
{
    float values[3] = {};
    Get3(values[0], values[1], values[2]);
    return values[INDEX];
}

template<int INDEX> void V4CWqColor::SetComponent(Loose<double> value)
{
    float values[3] = {};
    Get3(values[0], values[1], values[2]);
    values[INDEX] = static_cast<float>(value.value);
    Set3(values[0], values[1], values[2]);
}

int V4CWqColor::Construct(const Array& args)
{
    float r = 0, g = 0, b = 0;
    switch (args.length()) {
    case 0:
        return 0;
    case 1: {
        V4CWqColor* source;
        if (!Read(args[0], source) || !source->Get3(r, g, b))
            return ERR_BADARGUMENT;
        Set3(r, g, b);
        return 0;
    }
    case 3:
        r = static_cast<float>(args[0].doGetDouble());
        g = static_cast<float>(args[1].doGetDouble());
        b = static_cast<float>(args[2].doGetDouble());
        return Set3(r, g, b) ? 0 : ERR_GENERAL;
    default:
        return ERR_BADARGUMENTLIST;
    }
}

String V4CWqColor::ToString(Rest)
{
    float r = 0, g = 0, b = 0;
    Get3(r, g, b);
    return String().print("Color: (%g, %g, %g)", r, g, b);
}

uint32_t V4CWqColor::getColorRef() const
{
    float r = 0, g = 0, b = 0;
    Get3(r, g, b);
    return V4CPackColor(r, g, b);
}

V4CWqColorOwned::V4CWqColorOwned(V4CTeruInstance* instance, e3_GENERIC* object, long selector,
                                 bool isSceneColor)
    : V4CWqColor(instance), object(object), selector(selector), isSceneColor(isSceneColor)
{
}

int V4CWqColorOwned::CallAsFunction(const Array&, Variant& result)
{
    return Write(result,
                 V4CNew<V4CWqColorOwned>(GetInstance(), object.get(), selector, isSceneColor));
}

bool V4CWqColorOwned::Get3(float& r, float& g, float& b) const
{
    if (!object.get())
        return false;
    POINT3D color(r, g, b);
    if (!isSceneColor) {
        if (const ColorPlace place = FindPlace(object.get(), selector); place.object)
            color = e3GetPoint(place.object, place.param, color);
    } else if (selector == V4E_COLOR_SCENEAMBIENT) {
        color = e3GetPoint(object.get(), SCENE_PARAM_CONSTANTAMBIENT, color);
    } else {
        color = UnpackColor(static_cast<TSCENE3D*>(object.get())->GetColor(int(selector)));
    }
    r = color.x, g = color.y, b = color.z;
    return true;
}

bool V4CWqColorOwned::Set3(float r, float g, float b)
{
    if (!object.get())
        return false;
    if (!isSceneColor) {
        const ColorPlace place = FindPlace(object.get(), selector);
        if (!place.object)
            return object->IsTypeOf(e3_TYPE_NODE) || object->GetType() == e3_TYPE_MATERIAL;
        e3SetPoint(place.object, place.param, POINT3D(r, g, b));
    } else if (selector == V4E_COLOR_SCENEAMBIENT) {
        e3SetPoint(object.get(), SCENE_PARAM_CONSTANTAMBIENT, POINT3D(r, g, b));
        V4CTeruInstance* const instance = GetInstance();
        if (V4CWqScene* const scene = instance ? instance->GetWqScene() : nullptr)
            scene->UpdateScreen(SCREEN_ALL);
    } else {
        static_cast<TSCENE3D*>(object.get())->SetColor(int(selector), V4CPackColor(r, g, b));
    }
    DirtyViews();
    return true;
}
