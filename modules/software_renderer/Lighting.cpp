// Most scenes have plain lights only. For these the engine's rules (Mesh/E3GCVertexColor) are
// written anew, for four corners: that takes a third of the time of a frame away. The engine itself
// does the rest.
#include "Lighting.h"

#include <algorithm>
#include <cmath>

namespace
{

// What a corner's own colour leaves of the light.
void Tint(RColor& color, uint32_t own)
{
    for (int k = 0; k < 3; ++k) {
        const int part = own >> 8 * k & 255;
        color.base[k] = uint8_t(color.base[k] * part / 255);
        color.shown[k] = uint8_t(color.shown[k] * part / 255);
    }
}

POINTS Four(const POINT3D& p) { return {FLOAT4{} + p.x, FLOAT4{} + p.y, FLOAT4{} + p.z}; }

FLOAT4 Dot(const POINTS& a, const POINTS& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

// What has no length points up, as in the engine.
POINTS Normalized(const POINTS& p)
{
    const FLOAT4 length = _mm_sqrt_ps(Dot(p, p));
    const INT4 isZero = length == 0;
    return {isZero ? FLOAT4{} : p.x / length, isZero ? FLOAT4{} : p.y / length,
            isZero ? FLOAT4{} + 1 : p.z / length};
}

// A part of a colour, 0 to 255, without a fraction.
FLOAT4 Whole(FLOAT4 part)
{
    const FLOAT4 low = {}, high = low + 255;
    return _mm_cvtepi32_ps(_mm_cvttps_epi32(_mm_min_ps(_mm_max_ps(part, low), high)));
}

INT4 Words(const FLOAT4 (&color)[3])
{
    const auto part = [&](int k) { return __builtin_convertvector(color[k], INT4); };
    return part(0) | part(1) << 8 | part(2) << 16;
}

} // namespace

POINTS LIGHTING::PLAIN::From(const POINTS& points) const
{
    if (!isPoint)
        return Four(place);
    return Normalized({place.x - points.x, place.y - points.y, place.z - points.z});
}

LIGHTING::LIGHTING(const e3_COLLECTION* lights, bool hasHighlights, bool hasBackColors,
                   e3_LENS& lens)
    : lights(lights), hasHighlights(hasHighlights), hasBackColors(hasBackColors), toViewer(&lens),
      isOrtho(lens.IsOrtho()), eye(lens.GetOrigin())
{
    for (const LIGHTCACHE* light : e3Each<LIGHTCACHE>(lights)) {
        const bool isPoint = light->type != LIGHT_INFINITE;
        areAllPlain &= light->type != LIGHT_SPOT && light->type != LIGHT_DIRECTIONAL &&
                       light->attenuation == LIGHT_ATTENUATION_NONE;
        plain.push_back({isPoint, isPoint ? light->position : light->toLight, light->color});
    }
}

LIGHTING::COLORS LIGHTING::Light(const CORNERS& corners) const
{
    if (areAllPlain)
        return LightByPlain(corners);
    COLORS colors;
    for (int i = 0; i < 4; ++i)
        LightOne(corners, i, colors);
    return colors;
}

LIGHTING::COLORS LIGHTING::LightByPlain(const CORNERS& corners) const
{
    const MATERIALVALUES& material = corners.material;
    const POINTS normals = Normalized(corners.normals);
    FLOAT4 front[3], back[3];
    for (int k = 0; k < 3; ++k)
        front[k] = back[k] = FLOAT4{} + material.litBase[k];
    for (const PLAIN& light : plain) {
        const FLOAT4 cosine = Dot(normals, light.From(corners.points));
        const FLOAT4 inFront = cosine > e3_LIGHTTHRESHOLD ? cosine : FLOAT4{};
        const FLOAT4 behind = cosine < -e3_LIGHTTHRESHOLD ? -cosine : FLOAT4{};
        for (int k = 0; k < 3; ++k) {
            const float color = light.color[k] * material.litDiffuse[k];
            front[k] += inFront * color;
            back[k] += behind * color;
        }
    }
    for (int k = 0; k < 3; ++k) {
        const FLOAT4 own = __builtin_convertvector(corners.colors >> 8 * k & 255, FLOAT4);
        front[k] = Whole(Whole(front[k] * 255) * own / 255);
        back[k] = Whole(Whole(back[k] * 255) * own / 255);
    }
    if (hasHighlights)
        AddHighlights(corners, normals, front, back);
    const INT4 words = Words(front);
    return {words, hasBackColors ? Words(back) : words};
}

// On the side that the viewer sees.
void LIGHTING::AddHighlights(const CORNERS& corners, const POINTS& normals, FLOAT4 (&front)[3],
                             FLOAT4 (&back)[3]) const
{
    constexpr float FADED = 0.8f, SHARP = 50; // as in the engine: there a sharp highlight has faded
    const MATERIALVALUES& material = corners.material;
    const float least = material.phong > SHARP ? FADED : e3_LIGHTTHRESHOLD;
    const POINTS& p = corners.points;
    const POINTS toEye =
        isOrtho ? Four(toViewer.From({})) : Normalized({eye.x - p.x, eye.y - p.y, eye.z - p.z});
    const FLOAT4 facing = Dot(toEye, normals);
    const INT4 isFront = facing > e3_LIGHTTHRESHOLD;
    const INT4 isBack = hasBackColors ? facing < -e3_LIGHTTHRESHOLD : INT4{};
    const FLOAT4 side = isFront ? FLOAT4{} + 1 : isBack ? FLOAT4{} - 1 : FLOAT4{};
    FLOAT4 sum[3] = {};
    for (const PLAIN& light : plain) {
        const POINTS toLight = light.From(p);
        const POINTS half =
            Normalized({toEye.x + toLight.x, toEye.y + toLight.y, toEye.z + toLight.z});
        const FLOAT4 cosine = Dot(half, normals) * side;
        const INT4 isLit = (Dot(normals, toLight) * side > e3_LIGHTTHRESHOLD) & (cosine > least);
        FLOAT4 strength = {};
        for (int i = 0; i < 4; ++i)
            if (isLit[i])
                strength[i] = std::pow(cosine[i], material.phong);
        for (int k = 0; k < 3; ++k)
            sum[k] += strength * (light.color[k] * material.litSpecular[k]);
    }
    for (int k = 0; k < 3; ++k) {
        front[k] = isFront ? Whole(sum[k] * 255 + front[k]) : front[k];
        back[k] = isBack ? Whole(sum[k] * 255 + back[k]) : back[k];
    }
}

void LIGHTING::LightOne(const CORNERS& corners, int i, COLORS& out) const
{
    const POINT3D point(corners.points.x[i], corners.points.y[i], corners.points.z[i]);
    POINT3D normal(corners.normals.x[i], corners.normals.y[i], corners.normals.z[i]);
    normal.Normalize();
    RColor front, back;
    RColor* const backColor = hasBackColors ? &back : nullptr;
    VERTEXCOLOR color{
        const_cast<e3_COLLECTION*>(lights), &normal, &point, &corners.material, &front, backColor};
    _CalcVertexColor(color);
    Tint(front, uint32_t(corners.colors[i]));
    Tint(back, uint32_t(corners.colors[i]));
    if (hasHighlights && color.lightMask)
        e3AddHighlight(lights, uint8_t(color.lightMask), point, normal, toViewer.From(point),
                       e3_LIGHTTHRESHOLD, &corners.material, &front, backColor);
    out.front[i] = int(Word(front));
    out.back[i] = int(Word(backColor ? back : front));
}
