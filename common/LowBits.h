// A number as 32-bit integer, as values of scripts and of the core library have it: its low bits
// without the fraction. What has no place in 64 bits gives beyond; NaN and what lies below give 0.
#pragma once

#include <cmath>
#include <cstdint>

inline int LowBits(double number, int beyond)
{
    constexpr double LIMIT = 9223372036854775808.0; // 2^63
    if (std::abs(number) < LIMIT)
        return static_cast<int>(static_cast<int64_t>(number));
    return std::isfinite(number) && number > 0 ? beyond : 0;
}
