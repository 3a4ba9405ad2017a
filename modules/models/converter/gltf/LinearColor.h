// glTF 2 counts light, all others count what a screen gets.
#pragma once

#include "Math/E3GCPoint.h"

#include <cmath>

inline float ToScreen(float light)
{
    return light <= 0.0031308f ? 12.92f * light : 1.055f * std::pow(light, 1 / 2.4f) - 0.055f;
}

inline float ToLight(float screen)
{
    return screen <= 0.04045f ? screen / 12.92f : std::pow((screen + 0.055f) / 1.055f, 2.4f);
}

inline POINT3D ToScreen(const POINT3D& c) { return {ToScreen(c.x), ToScreen(c.y), ToScreen(c.z)}; }
inline POINT3D ToLight(const POINT3D& c) { return {ToLight(c.x), ToLight(c.y), ToLight(c.z)}; }
