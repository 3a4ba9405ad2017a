// The names of units in AMF and 3MF files.
#pragma once

#include <string_view>

inline float GetMetres(std::string_view unit)
{
    constexpr struct {
        std::string_view name;
        float metres;
    } UNITS[] = {{"micron", 1e-6f}, {"centimeter", 0.01f}, {"inch", 0.0254f},
                 {"foot", 0.3048f}, {"feet", 0.3048f},     {"meter", 1}};
    for (const auto& [name, metres] : UNITS)
        if (name == unit)
            return metres;
    return 0.001f; // also where the file doesn't tell
}
