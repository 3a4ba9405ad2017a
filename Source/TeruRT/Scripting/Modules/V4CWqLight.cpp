#include "Scripting/Modules/V4CWqLight.h"

#include "Graph/E3GCLight.h"
#include "Scripting/Modules/V4CWqColor.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "Scripting/Modules/V4CWqVector3.h"
#include "V4CTeruInstance.h"

using namespace QxCore;

static constexpr char NONE[] = "none", LINEAR[] = "linear", ABC[] = "abc";
static constexpr char POINT[] = "point", SPOT[] = "spot", INFINITE[] = "infinite";

template<float LIGHT3D::*FIELD> constexpr Access V4CWqLight::Number()
{
    return ReadsAndWrites<&V4CWqLight::GetNumber<FIELD>, &V4CWqLight::SetNumber<FIELD>>(REPAINTS);
}

V4CWqClass& V4CWqLight::Class()
{
    using Self = V4CWqLight;
    using V = V4CWqVector3Owned;
    static constexpr const char* VECTOR = V4CWqVector3::mClassName;
    static constexpr Member ROWS[] = {
        {"attenuationType", 22, "string",
         ReadsAndWrites<&Self::GetAttenuation, &Self::SetAttenuation>(REPAINTS)},
        {"attenuationA", 23, "number", Number<&LIGHT3D::a>()},
        {"attenuationB", 24, "number", Number<&LIGHT3D::b>()},
        {"attenuationC", 25, "number", Number<&LIGHT3D::c>()},
        {"brightness", 26, "number", Number<&LIGHT3D::multiplier>()},
        {"color", 27, V4CWqColor::mClassName, Reads<&Self::Color>()},
        {"direction", 28, VECTOR, Reads<&Self::Vector<V::LIGHTDIRECTION>>()},
        {"directionLocal", 30, VECTOR, Reads<&Self::Vector<V::LIGHTDIRECTIONLOCAL>>()},
        {"innerConeAngle", 31, "number", Number<&LIGHT3D::innerCone>()},
        {"outerConeAngle", 32, "number", Number<&LIGHT3D::outerCone>()},
        {"innerRadius", 33, "number", Number<&LIGHT3D::innerRange>()},
        {"outerRadius", 34, "number", Number<&LIGHT3D::outerRange>()},
        {"position", 35, VECTOR, Reads<&Self::Vector<V::POSITION>>()},
        {"positionLocal", 36, VECTOR, Reads<&Self::Vector<V::POSITIONLOCAL>>()},
        {"type", 37, "string", ReadsAndWrites<&Self::GetType, &Self::SetType>(REPAINTS)},
        {"ATTENUATION_ABC", 38, "string", Is<ABC>()},
        {"ATTENUATION_LINEAR", 39, "string", Is<LINEAR>()},
        {"ATTENUATION_NONE", 40, "string", Is<NONE>()},
        {"TYPE_INFINITE", 41, "string", Is<INFINITE>()},
        {"TYPE_POINT", 42, "string", Is<POINT>()},
        {"TYPE_SPOT", 43, "string", Is<SPOT>()},
    };
    static V4CWqClass type(mClassName, ROWS, &V4CWqNode3::Class());
    return type;
}

V4CWqLight::V4CWqLight(V4CTeruInstance* instance, e3_NODE* node)
    : V4CWqNode3(Class(), instance, node)
{
    Repaint();
}

V4CWqLight::~V4CWqLight() = default;

LIGHT3D* V4CWqLight::GetLight() const
{
    return dynamic_cast<LIGHT3D*>(GetNode()->CastObject(e3_TYPE_LIGHT));
}

void V4CWqLight::AfterPut()
{
    if (LIGHT3D* const light = GetLight())
        light->Update(0);
}

void V4CWqLight::Repaint() const
{
    V4CTeruInstance* const instance = GetInstance();
    if (V4CWqScene* const scene = instance ? instance->GetWqScene() : nullptr)
        scene->UpdateScreen(SCREEN_ALL);
}

template<class T> void V4CWqLight::Change(T LIGHT3D::*field, T value)
{
    LIGHT3D* const light = GetLight();
    if (!light || light->*field == value)
        return;
    light->*field = value;
    Repaint();
}

template<float LIGHT3D::*FIELD> std::optional<float> V4CWqLight::GetNumber() const
{
    const LIGHT3D* const light = GetLight();
    return light ? std::optional(light->*FIELD) : std::nullopt;
}

template<float LIGHT3D::*FIELD> void V4CWqLight::SetNumber(Loose<double> value)
{
    Change(FIELD, static_cast<float>(value.value));
}

// Scripts can't choose everything that they read: "linear" and "directional" come from files.
std::optional<const char*> V4CWqLight::GetAttenuation() const
{
    const LIGHT3D* const light = GetLight();
    if (!light)
        return {};
    switch (light->attenuation) {
    case LIGHT_ATTENUATION_LINEAR:
        return LINEAR;
    case LIGHT_ATTENUATION_ABC:
        return ABC;
    default:
        return NONE;
    }
}

void V4CWqLight::SetAttenuation(Loose<String> name)
{
    if (name.value == ABC)
        Change<int>(&LIGHT3D::attenuation, LIGHT_ATTENUATION_ABC);
    else if (name.value == NONE)
        Change<int>(&LIGHT3D::attenuation, LIGHT_ATTENUATION_NONE);
}

std::optional<const char*> V4CWqLight::GetType() const
{
    constexpr const char* NAMES[] = {POINT, SPOT, INFINITE, "directional"}; // by LIGHT_TYPE
    const LIGHT3D* const light = GetLight();
    if (!light || static_cast<size_t>(light->type) >= std::size(NAMES))
        return {};
    return NAMES[light->type];
}

void V4CWqLight::SetType(Loose<String> name)
{
    if (name.value == POINT)
        Change<int>(&LIGHT3D::type, LIGHT_POINT);
    else if (name.value == SPOT)
        Change<int>(&LIGHT3D::type, LIGHT_SPOT);
    else if (name.value == INFINITE)
        Change<int>(&LIGHT3D::type, LIGHT_INFINITE);
}

LiveObject* V4CWqLight::Color() const
{
    if (!color)
        color = V4CNew<V4CWqColorOwned>(GetInstance(), GetNode(), V4E_COLOR_LIGHT, false).get();
    return color.get();
}

template<int KIND> LiveObject* V4CWqLight::Vector() const
{
    using V = V4CWqVector3Owned;
    auto& vector = vectors[KIND == V::LIGHTDIRECTION ? 0 : KIND - V::LIGHTDIRECTIONLOCAL + 1];
    if (!vector)
        vector = V4CNew<V>(GetInstance(), GetNode(), V::V4EOwnedVectorType(KIND)).get();
    return vector.get();
}
