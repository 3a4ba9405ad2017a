#include "Graph/E3GCPalette.h"

#include <algorithm>

namespace
{

constexpr uint32_t Color(int r, int g, int b) { return r | g << 8 | b << 16; }

// One part of a pure hue, 0 to 255. Hues are steps of 15 degrees from red; a part is full within 60
// degrees of its own colour (at step center) and gone from 120 degrees on.
constexpr int HuePart(int hue, int center)
{
    const int away = std::min((hue - center + 24) % 24, (center - hue + 24) % 24);
    return std::clamp(8 - away, 0, 4) * 255 / 4;
}

// Five levels of brightness; of each the pure colour, then the one halfway to grey.
constexpr uint32_t Shade(int hue, int shade)
{
    constexpr int levels[] = {255, 204, 153, 127, 76};
    const int level = levels[shade / 2];
    const auto part = [=](int center) {
        const int pure = HuePart(hue, center) * level / 255;
        return shade % 2 ? (pure + level) / 2 : pure;
    };
    return Color(part(0), part(8), part(16));
}

constexpr std::array<uint32_t, 256> MakePalette()
{
    std::array<uint32_t, 256> palette = {
        Color(0, 0, 0),       Color(250, 0, 0),     Color(250, 250, 0), Color(0, 250, 0),
        Color(0, 250, 250),   Color(0, 0, 250),     Color(250, 0, 250), Color(250, 250, 250),
        Color(135, 135, 135), Color(203, 203, 203),
    };
    for (int i = 10; i < 250; ++i)
        palette[i] = Shade((i - 10) / 10, (i - 10) % 10);
    constexpr int greys[] = {84, 118, 152, 186, 220, 255};
    for (int i = 0; i < 6; ++i)
        palette[250 + i] = Color(greys[i], greys[i], greys[i]);
    return palette;
}

} // namespace

constexpr std::array<uint32_t, 256> aciColors = MakePalette();

static_assert(aciColors[10] == Color(255, 0, 0) && aciColors[11] == Color(255, 127, 127));
