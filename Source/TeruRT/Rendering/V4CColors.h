// Colours as hosts and scripts give them, red, green and blue from 0 to 1, and as the scene keeps
// them: 0x00BBGGRR.
#pragma once

#include "Scene/E3GCScene.h"

#include <cmath>
#include <cstdint>

inline uint32_t V4CPackChannel(double value) // wraps outside 0 to 1
{
    const double scaled = value * 255 + 0.5;
    return std::abs(scaled) < 0x1p31 ? static_cast<int>(scaled) & 0xFF : 0;
}

inline uint32_t V4CPackColor(double red, double green, double blue)
{
    return V4CPackChannel(red) | V4CPackChannel(green) << 8 | V4CPackChannel(blue) << 16;
}

inline uint32_t V4CPackColor(const double (&color)[3])
{
    return V4CPackColor(color[0], color[1], color[2]);
}

// An entry of the scene's colour table.
inline void getSplitColor(e3_SCENE* scene, long index, double& red, double& green, double& blue)
{
    const uint32_t color = scene->GetColor(static_cast<int>(index));
    red = (color & 0xFF) / 255.0;
    green = (color >> 8 & 0xFF) / 255.0;
    blue = (color >> 16 & 0xFF) / 255.0;
}
