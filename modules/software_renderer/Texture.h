// A picture as the rasteriser reads it: with copies of half, a quarter ... of its size, of which
// the one is read that has about one texel a pixel.
#pragma once

#include "Foundation/E3GCMemory.h"
#include "Four.h"
#include "Math/E3GCPoint.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

class TPicture;

class TEXTURE
{
public:
    explicit TEXTURE(TPicture& picture);

    // v grows upwards. The density is the number of texels of the whole picture's area that lie on
    // one pixel, for a picture of 1 x 1.
    FLOAT4 At(float u, float v, float density, bool clampU, bool clampV) const;

    bool HasAlpha() const { return hasAlpha; } // and it is to be used

private:
    struct LEVEL {
        int width, height;
        size_t start;
    };

    std::vector<LEVEL> levels; // the largest first
    e3_LARGEARRAY<uint32_t> texels;
    bool hasAlpha;
};

// How a texture lies on a surface.
struct TEXTUREMAP {
    std::shared_ptr<const TEXTURE> texture; // null: there is none
    float amount = 1;
    POINT3D under{1, 1, 1}; // shows as far as the amount leaves it
    bool clampsU = false, clampsV = false;
    float matrix[3][2] = {{1, 0}, {0, 1}, {0, 0}}; // (u, v, 1) x matrix

    bool operator==(const TEXTUREMAP&) const = default;

    // What the surface's colour and opacity are multiplied by.
    FLOAT4 At(float u, float v, float density) const
    {
        const FLOAT4 plain = {under.x, under.y, under.z, 1};
        const FLOAT4 texel = texture->At(u, v, density, clampsU, clampsV) * (1 / 255.f);
        return plain + (texel - plain) * amount;
    }
};
