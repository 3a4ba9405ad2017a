#include "Scripting/Modules/V4CWqMaterial.h"

#include "Graph/E3GCMaterial.h"
#include "Scripting/Modules/V4CWqColor.h"
#include "Scripting/Modules/V4CWqTexture.h"

#include <cmath>

using namespace QxCore;

template<int ID> constexpr Access V4CWqMaterial::Amount()
{
    return ReadsAndWrites<&V4CWqMaterial::Param<ID>, &V4CWqMaterial::SetAnyParam<ID>>(REPAINTS);
}

V4CWqClass& V4CWqMaterial::Class()
{
    static constexpr Member ROWS[] = {
        {"ambientColor", 12, "Color", Reads<&V4CWqMaterial::Color<V4E_COLOR_AMBIENT>>()},
        {"ambientTexture", 13, "Texture", Reads<&V4CWqMaterial::Texture<MAP_AMBIENT>>()},
        {"bumpTexture", 14, "Texture", Reads<&V4CWqMaterial::Texture<MAP_BUMP>>()},
        {"diffuseColor", 15, "Color", Reads<&V4CWqMaterial::Color<V4E_COLOR_DIFFUSE>>()},
        {"diffuseTexture", 16, "Texture", Reads<&V4CWqMaterial::Texture<MAP_DIFFUSE>>()},
        {"emissiveColor", 17, "Color", Reads<&V4CWqMaterial::Color<V4E_COLOR_EMISSIVE>>()},
        {"emissiveTexture", 18, "Texture", Reads<&V4CWqMaterial::Texture<MAP_EMISSION>>()},
        {"name", 20, "string",
         ReadsAndWrites<&V4CWqMaterial::Name, &V4CWqMaterial::SetName>(REPAINTS)},
        {"objectGUID", 21, "string",
         ReadsAndWrites<&V4CWqMaterial::Guid, &V4CWqMaterial::SetGuid>()},
        {"objectID", 22, "number", ReadsAndWrites<&V4CWqMaterial::Id, &V4CWqMaterial::SetId>()},
        {"opacity", 23, "number", Amount<e3_PARAM_MATERIALOPACITY>()},
        {"opacityTexture", 24, "Texture", Reads<&V4CWqMaterial::Texture<MAP_OPACITY>>()},
        {"phongExponent", 25, "number",
         ReadsAndWrites<&V4CWqMaterial::Param<e3_PARAM_PHONG>, &V4CWqMaterial::SetPhong>(REPAINTS)},
        {"reflectionStrength", 26, "number", Amount<e3_PARAM_REFLECTION>()},
        {"reflectionTexture", 27, "Texture", Reads<&V4CWqMaterial::Texture<MAP_REFLECTION>>()},
        {"specularColor", 30, "Color", Reads<&V4CWqMaterial::Color<V4E_COLOR_SPECULAR>>()},
        {"specularStrength", 31, "number", Amount<e3_PARAM_SPECULARSTRENGTH>()},
    };
    static V4CWqClass type(mClassName, ROWS);
    return type;
}

V4CWqMaterial::V4CWqMaterial(V4CTeruInstance* instance, e3_MATERIAL* material)
    : V4CWqSceneObject(Class(), instance, material)
{
}

V4CWqMaterial::~V4CWqMaterial() = default;

e3_MATERIAL* V4CWqMaterial::GetMaterial() const { return static_cast<e3_MATERIAL*>(GetObject()); }

template<long SELECTOR> InterfacePtr<V4CWqColor> V4CWqMaterial::Color() const
{
    InterfacePtr<V4CWqColor>& color = colors[SELECTOR - V4E_COLOR_AMBIENT];
    if (!color)
        color = V4CNew<V4CWqColorOwned>(GetInstance(), GetObject(), SELECTOR, false).get();
    return color;
}

template<int SLOT> InterfacePtr<V4CWqTexture> V4CWqMaterial::Texture() const
{
    InterfacePtr<V4CWqTexture>& texture = textures[SLOT];
    if (!texture)
        texture = V4CNew<V4CWqTexture>(GetInstance(), GetMaterial(), SLOT);
    return texture;
}

void V4CWqMaterial::SetPhong(Loose<double> value)
{
    const double glossiness = PhongToGlossiness(value.value);
    SetParam<e3_PARAM_GLOSSINESS>(std::isnan(glossiness) ? 0 : glossiness);
    GetMaterial()->Update(0); // which derives the exponent
}
