// Parts that stand in several places can be far more than the file has bytes, or hold themselves.
#pragma once

#include "Model.h"

#include <stdexcept>

inline void CheckLevel(uint32_t level)
{
    if (level > MODEL_LEVELS)
        throw std::runtime_error("its parts are nested too deep");
}

inline void CheckParts(uint32_t level, size_t count)
{
    constexpr size_t MOST = 1 << 20;
    CheckLevel(level);
    if (count > MOST)
        throw std::runtime_error("it has too many parts");
}
