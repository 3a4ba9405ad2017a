// glTF tells how rough a surface is, the engine how small its highlights are.
#pragma once

#include <algorithm>
#include <cmath>

constexpr float SMALLEST = 2048; // exponent of a highlight that the engine has

// roughness^4 = 2 / (exponent + 2)
inline float ToRoughness(float exponent)
{
    return std::pow(2 / (std::clamp(exponent, 0.f, SMALLEST) + 2), 0.25f);
}

inline float ToExponent(float roughness)
{
    return std::clamp(2 / std::pow(roughness, 4.f) - 2, 0.f, SMALLEST);
}
