#include "Shader.h"

#include <cmath>

namespace
{

// What all surfaces mirror is no colour of their own.
FLOAT4 GetMetal(FLOAT4 mirrored)
{
    constexpr float OTHERS = 0.22f; // 4 % of the light
    FLOAT4 metal = _mm_max_ps((mirrored - OTHERS) * (1 / (1 - OTHERS)), _mm_setzero_ps());
    metal[3] = 0;
    return metal;
}

} // namespace

SHADER::SHADER(const FACET& facet)
    : surface(&facet.surface), firstX(float(facet.a.x) / 256), firstY(float(facet.a.y) / 256),
      isMapped(surface->colorMap.texture || surface->opacityMap.texture ||
               surface->glowMap.texture || surface->pattern)
{
    const VERTEX &a = facet.a, &b = facet.b, &c = facet.c;
    const SLOPES slopes(facet);
    const auto colorOf = [&](const VERTEX& corner) {
        FLOAT4 parts = Unpacked(facet.isBack ? corner.back : corner.front);
        parts[3] = 1;
        return parts * corner.scale;
    };
    color = {slopes, colorOf(a), colorOf(b), colorOf(c)};
    if (!isMapped)
        return;
    const FLOAT4 atA = GetPlaces(a), atB = GetPlaces(b), atC = GetPlaces(c);
    places = {slopes, atA * a.scale, atB * b.scale, atC * c.scale};
    const FLOAT4 p = atB - atA, q = atC - atA;
    const float scale = std::fabs(slopes.PerArea()) * a.scale * b.scale * c.scale;
    colorDensity = std::fabs(p[0] * q[1] - q[0] * p[1]) * scale;
    opacityDensity = std::fabs(p[2] * q[3] - q[2] * p[3]) * scale;
}

FLOAT4 SHADER::GetPlaces(const VERTEX& corner) const
{
    const auto& m = (surface->colorMap.texture ? surface->colorMap : surface->glowMap).matrix;
    const auto& n = surface->opacityMap.matrix;
    return FLOAT4{m[0][0], m[0][1], n[0][0], n[0][1]} * corner.u +
           FLOAT4{m[1][0], m[1][1], n[1][0], n[1][1]} * corner.v +
           FLOAT4{m[2][0], m[2][1], n[2][0], n[2][1]};
}

FLOAT4 SHADER::At(float x, float y) const
{
    x -= firstX;
    y -= firstY;
    FLOAT4 result = color.At(x, y);
    const float distance = 1 / result[3];
    result *= distance;
    result[3] = 255 * surface->opacity;
    if (!isMapped)
        return result;
    const FLOAT4 at = places.At(x, y) * distance;
    const float cubed = distance * distance * distance;
    if (surface->colorMap.texture) {
        FLOAT4 texel = surface->colorMap.At(at[0], at[1], colorDensity * cubed);
        if (surface->metalMap.texture) {
            const POINT3D& part = surface->material.specular;
            texel += GetMetal(surface->metalMap.At(at[0], at[1], colorDensity * cubed) *
                              FLOAT4{part.x, part.y, part.z});
        }
        result *= texel;
    }
    if (const TEXTUREMAP& map = surface->glowMap; map.texture) {
        const POINT3D& glow = surface->material.emissive;
        result += map.At(at[0], at[1], colorDensity * cubed) * FLOAT4{glow.x, glow.y, glow.z} * 255;
        result = _mm_min_ps(result, _mm_set1_ps(255));
    }
    if (const TEXTUREMAP& map = surface->opacityMap; map.texture) {
        const FLOAT4 part = map.At(at[2], at[3], opacityDensity * cubed);
        result[3] *= map.texture->HasAlpha() ? part[3] : (part[0] + part[1] + part[2]) / 3;
    }
    if (surface->pattern && !(surface->pattern >> (int(std::floor(at[0])) & 31) & 1))
        result[3] = 0;
    return result;
}
