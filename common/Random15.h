// A private random sequence of 15-bit numbers (0 to 32767). The host's rand() is never touched, and
// equal seeds give equal sequences on every machine.
#pragma once

#include <cstdint>

class Random15
{
public:
    static constexpr int Max = 32767;

    explicit constexpr Random15(uint32_t seed = 1) : state(seed) {}

    constexpr int operator()()
    {
        state = state * 1103515245u + 12345u;
        return (state >> 16) & Max;
    }

private:
    uint32_t state;
};
