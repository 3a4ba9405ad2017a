// Four numbers at once: the samples of a pixel, or the parts of a colour.
#pragma once

#include <cstdint>
#include <emmintrin.h>

typedef float FLOAT4 __attribute__((vector_size(16)));
typedef int32_t INT4 __attribute__((vector_size(16)));

// A bit for each number below 0.
inline int Signs(INT4 numbers) { return _mm_movemask_ps(reinterpret_cast<__m128>(numbers)); }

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
