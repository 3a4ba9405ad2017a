// The colour-index palette from which new nodes take their wire colours: black, the primaries,
// greys, 24 hues in ten shades each, and greys again. Colours are 0x00BBGGRR.
#pragma once

#include "Math/E3GCPoint.h"

#include <array>
#include <cstdint>

extern const std::array<uint32_t, 256> aciColors;

// A colour as the parts that materials want: red, green and blue from 0 to 1.
constexpr POINT3D UnpackColor(uint32_t color)
{
    return {(color & 0xFF) / 255.0f, (color >> 8 & 0xFF) / 255.0f, (color >> 16 & 0xFF) / 255.0f};
}
