// A picture as the rasteriser reads it: with copies of half, a quarter ... of its size, of which
// the one is read that has about one texel a pixel.
#pragma once

#include <cstddef>
#include <cstdint>
#include <emmintrin.h>
#include <memory>
#include <vector>

class TPicture;

// Four numbers at once: the samples of a pixel, or the parts of a colour.
typedef float FLOAT4 __attribute__((vector_size(16)));
typedef int32_t INT4 __attribute__((vector_size(16)));

// Red, green, blue and alpha, 0 to 255, from and to a word with red in the lowest byte.
inline FLOAT4 Unpacked(uint32_t color)
{
    const __m128i zero = _mm_setzero_si128(), bytes = _mm_cvtsi32_si128(int(color));
    return _mm_cvtepi32_ps(_mm_unpacklo_epi16(_mm_unpacklo_epi8(bytes, zero), zero));
}
inline uint32_t Packed(FLOAT4 color)
{
    const __m128i parts = _mm_cvttps_epi32(_mm_min_ps(color, _mm_set1_ps(255)) + 0.5f);
    const __m128i words = _mm_packs_epi32(parts, parts); // what is below 0 becomes 0
    return uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(words, words)));
}

// Of numbers that fit an int. The standard one is a call on older processors.
inline int Floor(float number)
{
    const int whole = int(number);
    return whole - (float(whole) > number);
}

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
    std::vector<uint32_t> texels;
    bool hasAlpha;
};

// How a texture lies on a surface.
struct TEXTUREMAP {
    std::shared_ptr<const TEXTURE> texture; // null: there is none
    float amount = 1;
    bool clampsU = false, clampsV = false;
    float matrix[3][2] = {{1, 0}, {0, 1}, {0, 0}}; // (u, v, 1) x matrix

    bool operator==(const TEXTUREMAP&) const = default;

    // What the surface's colour and opacity are multiplied by; 1 where the texture has no part.
    FLOAT4 At(float u, float v, float density) const
    {
        constexpr FLOAT4 ONE = {1, 1, 1, 1};
        const FLOAT4 texel = texture->At(u, v, density, clampsU, clampsV) * (1 / 255.f);
        return ONE + (texel - ONE) * amount;
    }
};
