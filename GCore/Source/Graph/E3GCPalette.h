// The colour-index palette from which new nodes take their wire colours: black, the primaries,
// greys, 24 hues in ten shades each, and greys again. Colours are 0x00BBGGRR.
#pragma once

#include "common/Saturate.h"
#include "Math/E3GCPoint.h"

#include <array>
#include <cstdint>

extern const std::array<uint32_t, 256> aciColors;

// A colour as the parts that materials want: red, green and blue from 0 to 1. Packing limits them.
inline uint32_t PackColor(const POINT3D& color)
{
    return Saturate<uint8_t>(color.x * 255) | Saturate<uint8_t>(color.y * 255) << 8 |
           Saturate<uint8_t>(color.z * 255) << 16;
}

constexpr POINT3D UnpackColor(uint32_t color)
{
    return {(color & 0xFF) / 255.0f, (color >> 8 & 0xFF) / 255.0f, (color >> 16 & 0xFF) / 255.0f};
}
