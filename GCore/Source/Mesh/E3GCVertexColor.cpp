#include "Mesh/E3GCVertexColor.h"

#include "common/Saturate.h"
#include "Foundation/E3GCCollection.h"
#include "Graph/E3GCLight.h"
#include "Graph/E3GCLightCache.h"
#include "Graph/E3GCMaterial.h"
#include "View/E3GCLens.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace
{

POINT3D Filter(const POINT3D& light, const POINT3D& color)
{
    return {light.x * color.x, light.y * color.y, light.z * color.z};
}

void SetColor(const POINT3D& color, RColor* out)
{
    for (int k = 0; k < 3; ++k)
        out->base[k] = out->shown[k] = Saturate<uint8_t>(color[k] * 255);
}

std::span<LIGHTCACHE* const> Lights(const e3_COLLECTION* lights)
{
    return {reinterpret_cast<LIGHTCACHE**>(lights->items), size_t(lights->count)};
}

// What arrives at a point: the cosine with which light falls on the surface, below 0 from behind,
// and the part of the light that its cone or beam lets through.
struct ARRIVAL {
    float cosine = 0;
    float part = 1;
};

// Cones and beams light only the side that faces them.
ARRIVAL Arrive(LIGHTCACHE& light, const POINT3D& point, const POINT3D& normal)
{
    constexpr ARRIVAL NOTHING;
    switch (light.type) {
    case LIGHT_INFINITE:
        return {Dot(light.toLight, normal)};
    case LIGHT_SPOT: {
        POINT3D toLight;
        const float part = light.GetSpotIntensity(point, &toLight);
        return part > e3_LIGHTTHRESHOLD ? ARRIVAL{std::max(Dot(toLight, normal), 0.f), part}
                                        : NOTHING;
    }
    case LIGHT_DIRECTIONAL: {
        const float part = light.GetDirectionIntensity(point);
        return part > e3_LIGHTTHRESHOLD ? ARRIVAL{std::max(Dot(light.toLight, normal), 0.f), part}
                                        : NOTHING;
    }
    default: {
        const POINT3D way = light.position - point;
        const float distance = way.Length();
        return distance != 0 ? ARRIVAL{Dot(way / distance, normal)} : NOTHING;
    }
    }
}

} // namespace

void _CalcVertexColor(VERTEXCOLOR& color)
{
    POINT3D front = color.material->litBase, back = front;
    color.lightMask = 0;
    const std::span<LIGHTCACHE* const> lights = Lights(color.lights);
    for (size_t i = 0; i < lights.size(); ++i) {
        LIGHTCACHE& light = *lights[i];
        const ARRIVAL arrival = Arrive(light, *color.point, *color.normal);
        const bool isBehind = arrival.cosine < 0;
        float cosine = std::fabs(arrival.cosine);
        if (!(cosine > e3_LIGHTTHRESHOLD) || (isBehind && !color.back))
            continue;
        if (light.attenuation != LIGHT_ATTENUATION_NONE && light.type != LIGHT_INFINITE &&
            !light.GetAttenuation(*color.point, cosine))
            continue;
        (isBehind ? back : front) +=
            Filter(light.color, color.material->litDiffuse) * cosine * arrival.part;
        if (i < 8)
            color.lightMask |= 1 << i;
    }
    SetColor(front, color.front);
    if (color.back)
        SetColor(back, color.back);
}

void _CalcVertexColor2(VERTEXCOLOR& color)
{
    const LIGHTCACHE& light = *Lights(color.lights).front();
    const POINT3D way = light.position - *color.point;
    const float distance = way.Length();
    const float cosine = distance != 0 ? std::fabs(Dot(way / distance, *color.normal)) : 0;
    SetColor(color.material->litBase + Filter(light.color, color.material->litDiffuse) * cosine,
             color.front);
}

// --- Highlights

e3_VIEWDIRECTION::e3_VIEWDIRECTION(e3_LENS* lens)
    : isOrtho(lens->IsOrtho()), eye(lens->GetOrigin()), toViewer(-lens->GetDirectionVector())
{
    toViewer.Normalize();
}

void e3_VIEWDIRECTION::ToObject(const MATRIX3D& world)
{
    MATRIX3D toObject;
    toObject.Invert(world);
    eye = toObject.PointTransform(eye);
    toViewer = toObject.VectorTransform(toViewer).Normalize();
}

POINT3D e3_VIEWDIRECTION::From(const POINT3D& point) const
{
    return isOrtho ? toViewer : (eye - point).Normalize();
}

POINT3D e3Highlight(const e3_COLLECTION* lights, uint8_t lightMask, const MATERIALVALUES* material,
                    const POINT3D& point, const POINT3D& normal, const POINT3D& toViewer)
{
    // Here a sharp highlight has faded so far that its power isn't worth computing.
    constexpr double FADED = 0.8;
    constexpr float SHARP = 50;

    POINT3D sum;
    const std::span<LIGHTCACHE* const> all = Lights(lights);
    for (size_t i = 0; i < all.size(); ++i) {
        if (i < 8 && !(lightMask >> i & 1))
            continue;
        LIGHTCACHE& light = *all[i];
        const bool isParallel = light.type == LIGHT_INFINITE || light.type == LIGHT_DIRECTIONAL;
        float part = 1;
        if (light.type == LIGHT_SPOT)
            part = light.GetSpotIntensity(point, nullptr);
        else if (light.type == LIGHT_DIRECTIONAL && light.GetDirectionIntensity(point) == 0)
            part = 0;
        if (part == 0)
            continue;
        const POINT3D toLight = isParallel ? light.toLight : (light.position - point).Normalize();
        if (Dot(normal, toLight) <= e3_LIGHTTHRESHOLD)
            continue;
        float cosine = Dot((toLight + toViewer).Normalize(), normal);
        if (cosine <= e3_LIGHTTHRESHOLD ||
            (light.attenuation != LIGHT_ATTENUATION_NONE && !light.GetAttenuation(point, cosine)) ||
            (cosine < FADED && material->phong > SHARP))
            continue;
        const float strength = float(std::pow(double(cosine), double(material->phong)));
        sum += Filter(light.color, material->litSpecular) * strength * part;
    }
    return sum;
}

void e3AddHighlight(const e3_COLLECTION* lights, uint8_t lightMask, const POINT3D& point,
                    const POINT3D& normal, const POINT3D& toViewer, float limit,
                    const MATERIALVALUES* material, RColor* front, RColor* back)
{
    const float cosine = Dot(toViewer, normal);
    const bool isFront = cosine > limit;
    if (!material || !(isFront || (back && cosine < -e3_LIGHTTHRESHOLD)))
        return;
    spec_LimitColor(
        e3Highlight(lights, lightMask, material, point, isFront ? normal : -normal, toViewer),
        isFront ? front : back);
}

void spec_LimitColor(const POINT3D& highlight, RColor* color)
{
    for (int k = 0; k < 3; ++k)
        color->shown[k] = Saturate<uint8_t>(highlight[k] * 255 + color->base[k]);
}
