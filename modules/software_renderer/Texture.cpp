#include "Texture.h"

#include "GCore.h"

#include <algorithm>
#include <cmath>

TEXTURE::TEXTURE(TPicture& picture)
    : hasAlpha(picture.header && picture.header->bits >= 32 && picture.flags & e3_PICTURE_USEALPHA)
{
    int width = picture.width, height = picture.height;
    if (!picture.header || width <= 0 || height <= 0) {
        levels = {{1, 1, 0}};
        texels = {0xFFFFFFFF};
        return;
    }
    levels.push_back({width, height, 0});
    texels.reserve(size_t(width) * height * 4 / 3 + width + height); // for all levels
    texels.resize(size_t(width) * height);
    for (int y = 0; y < height; ++y) {
        uint32_t* const row = &texels[size_t(height - 1 - y) * width];
        picture.ConvertScanLine(y, 32, row);
        for (int x = 0; x < width; ++x) // blue comes first there
            row[x] = (row[x] & 0xFF00FF00) | (row[x] & 0xFF) << 16 | (row[x] >> 16 & 0xFF) |
                     (hasAlpha ? 0 : 0xFF000000);
    }
    while (width > 1 || height > 1) {
        const LEVEL from = levels.back();
        width = std::max(width / 2, 1);
        height = std::max(height / 2, 1);
        levels.push_back({width, height, texels.size()});
        texels.resize(texels.size() + size_t(width) * height);
        const uint32_t* const source = &texels[from.start];
        uint32_t* out = &texels[levels.back().start];
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const int x1 = std::min(2 * x + 1, from.width - 1);
                const int y1 = std::min(2 * y + 1, from.height - 1);
                const size_t low = size_t(2 * y) * from.width, high = size_t(y1) * from.width;
                *out++ = Packed((Unpacked(source[low + 2 * x]) + Unpacked(source[low + x1]) +
                                 Unpacked(source[high + 2 * x]) + Unpacked(source[high + x1])) *
                                0.25f);
            }
    }
}

FLOAT4 TEXTURE::At(float u, float v, float density, bool clampU, bool clampV) const
{
    const float covered = density * float(levels[0].width) * float(levels[0].height);
    // A level has a quarter of the texels of the one before.
    const int wanted = covered > 1 ? std::ilogb(covered) / 2 : 0;
    const LEVEL& level = levels[std::clamp(wanted, 0, int(levels.size()) - 1)];

    // The position between the middles of two texels, and the place of both.
    const auto find = [](float at, int size, bool clamps, int& first, int& second) {
        constexpr float WHOLE = 1 << 23; // from there on all numbers are
        if (clamps)
            at = std::isfinite(at) ? std::clamp(at, 0.f, 1.f) : 0;
        else
            at = std::fabs(at) < WHOLE ? at - float(Floor(at)) : 0;
        at = at * float(size) - 0.5f;
        first = Floor(at);
        const float right = at - float(first);
        second = first + 1;
        if (first < 0)
            first = clamps ? 0 : size - 1;
        if (second >= size)
            second = clamps ? size - 1 : 0;
        return right;
    };
    int x0, x1, y0, y1;
    const float right = find(u, level.width, clampU, x0, x1);
    const float up = find(v, level.height, clampV, y0, y1);
    const uint32_t* const low = &texels[level.start + size_t(y0) * level.width];
    const uint32_t* const high = &texels[level.start + size_t(y1) * level.width];
    const FLOAT4 a = Unpacked(low[x0]), b = Unpacked(low[x1]);
    const FLOAT4 c = Unpacked(high[x0]), d = Unpacked(high[x1]);
    const FLOAT4 below = a + (b - a) * right, above = c + (d - c) * right;
    return below + (above - below) * up;
}
