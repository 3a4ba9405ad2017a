// The colour-index palette from which new nodes take their wire colours: black, the primaries,
// greys, 24 hues in ten shades each, and greys again. Colours are 0x00BBGGRR.
#pragma once

#include <array>
#include <cstdint>

extern const std::array<uint32_t, 256> aciColors;
