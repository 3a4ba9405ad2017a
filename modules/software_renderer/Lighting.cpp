// Most scenes have only plain lights: points and parallel ones that don't fade. For these the
// engine's rules (Mesh/E3GCVertexColor) are written anew for four corners; the results differ by
// rounding. The engine itself does the rest.
#include "Lighting.h"

#include <algorithm>
#include <cmath>

namespace
{

uint32_t Word(const RColor& color)
{
    return uint32_t(color.shown[0] | color.shown[1] << 8 | color.shown[2] << 16);
}

// What a corner's own colour leaves of the light.
void Tint(RColor& color, uint32_t own)
{
    for (int k = 0; k < 3; ++k) {
        const int part = own >> 8 * k & 255;
        color.base[k] = uint8_t(color.base[k] * part / 255);
        color.shown[k] = uint8_t(color.shown[k] * part / 255);
    }
}

FLOAT4 Dot(const POINTS& a, const POINTS& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

POINTS Normalized(const POINTS& p)
{
    const FLOAT4 length = _mm_sqrt_ps(Dot(p, p));
    const INT4 isZero = length == 0;
    return {isZero ? FLOAT4{} : p.x / length, isZero ? FLOAT4{} : p.y / length,
            isZero ? FLOAT4{} + 1 : p.z / length};
}

// 0 to 255, without a fraction.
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
        return {FLOAT4{} + place.x, FLOAT4{} + place.y, FLOAT4{} + place.z};
    return Normalized({place.x - points.x, place.y - points.y, place.z - points.z});
}

LIGHTING::LIGHTING(const e3_COLLECTION* lights, bool hasHighlights, bool hasBackColors,
                   e3_LENS& lens)
    : lights(lights), hasHighlights(hasHighlights), hasBackColors(hasBackColors), toViewer(&lens),
      isOrtho(lens.IsOrtho()), eye(lens.GetOrigin())
{
    for (const LIGHTCACHE* light : e3Each<LIGHTCACHE>(lights)) {
        const bool isPoint = light->type != LIGHT_INFINITE;
        arePlain &= light->type != LIGHT_SPOT && light->type != LIGHT_DIRECTIONAL &&
                    light->attenuation == LIGHT_ATTENUATION_NONE;
        plain.push_back({isPoint, isPoint ? light->position : light->toLight, light->color});
    }
}

void LIGHTING::Light(FOUR& four) const
{
    if (arePlain)
        return LightFour(four);
    for (int i = 0; i < 4; ++i)
        LightOne(four, i);
}

void LIGHTING::LightFour(FOUR& four) const
{
    const MATERIALVALUES& material = *four.material;
    four.normals = Normalized(four.normals);
    FLOAT4 front[3], back[3];
    for (int k = 0; k < 3; ++k)
        front[k] = back[k] = FLOAT4{} + material.litBase[k];
    for (const PLAIN& light : plain) {
        const FLOAT4 cosine = Dot(four.normals, light.From(four.points));
        const FLOAT4 inFront = cosine > e3_LIGHTTHRESHOLD ? cosine : FLOAT4{};
        const FLOAT4 behind = cosine < -e3_LIGHTTHRESHOLD ? -cosine : FLOAT4{};
        for (int k = 0; k < 3; ++k) {
            const float color = light.color[k] * material.litDiffuse[k];
            front[k] += inFront * color;
            back[k] += behind * color;
        }
    }
    for (int k = 0; k < 3; ++k) {
        const FLOAT4 own = __builtin_convertvector(four.own >> 8 * k & 255, FLOAT4);
        front[k] = Whole(Whole(front[k] * 255) * own / 255);
        back[k] = Whole(Whole(back[k] * 255) * own / 255);
    }
    if (hasHighlights && lights)
        AddHighlights(four, front, back);
    four.front = Words(front);
    four.back = hasBackColors ? Words(back) : four.front;
}

// Of the side that the viewer sees.
void LIGHTING::AddHighlights(const FOUR& four, FLOAT4 (&front)[3], FLOAT4 (&back)[3]) const
{
    // As in the engine: here a sharp highlight has faded.
    constexpr float FADED = 0.8f, SHARP = 50;
    const MATERIALVALUES& material = *four.material;
    const float least = material.phong > SHARP ? FADED : e3_LIGHTTHRESHOLD;
    const POINTS& p = four.points;
    const POINT3D along = toViewer.From({});
    const POINTS toEye = isOrtho
                             ? POINTS{FLOAT4{} + along.x, FLOAT4{} + along.y, FLOAT4{} + along.z}
                             : Normalized({eye.x - p.x, eye.y - p.y, eye.z - p.z});
    const FLOAT4 facing = Dot(toEye, four.normals);
    const INT4 isFront = facing > e3_LIGHTTHRESHOLD;
    const INT4 isBack = hasBackColors ? facing < -e3_LIGHTTHRESHOLD : INT4{};
    const FLOAT4 side = isFront ? FLOAT4{} + 1 : isBack ? FLOAT4{} - 1 : FLOAT4{};
    FLOAT4 sum[3] = {};
    for (const PLAIN& light : plain) {
        const POINTS toLight = light.From(p);
        const POINTS half =
            Normalized({toEye.x + toLight.x, toEye.y + toLight.y, toEye.z + toLight.z});
        const FLOAT4 cosine = Dot(half, four.normals) * side;
        const INT4 isLit =
            (Dot(four.normals, toLight) * side > e3_LIGHTTHRESHOLD) & (cosine > least);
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

void LIGHTING::LightOne(FOUR& four, int i) const
{
    const POINT3D point(four.points.x[i], four.points.y[i], four.points.z[i]);
    POINT3D normal(four.normals.x[i], four.normals.y[i], four.normals.z[i]);
    normal.Normalize();
    RColor front, back;
    RColor* const backColor = hasBackColors ? &back : nullptr;
    VERTEXCOLOR color{
        const_cast<e3_COLLECTION*>(lights), &normal, &point, four.material, &front, backColor};
    _CalcVertexColor(color);
    Tint(front, uint32_t(four.own[i]));
    Tint(back, uint32_t(four.own[i]));
    if (hasHighlights && color.lightMask)
        e3AddHighlight(lights, uint8_t(color.lightMask), point, normal, toViewer.From(point),
                       e3_LIGHTTHRESHOLD, four.material, &front, backColor);
    four.front[i] = int(Word(front));
    four.back[i] = backColor ? int(Word(back)) : four.front[i];
}
