#include "Foundation/E3GCLanguage.h"
#include "Scene/E3GCScene.h"

#include <iterator>

namespace
{

struct UNIT {
    int text;
    float metres;
};

constexpr UNIT UNITS[] = {
    {2620, 0},
    {2621, 1},
    {2622, 0.01f},
    {2623, 0.1f},
    {2624, 0.001f},
    {2625, 1e-6f},
    {2627, 1e-9f},
    {2628, 1e-10f},
    {2629, 9.4605277e15f}, // light year
    {2630, 3.0856780e16f}, // parsec
    {2631, 1000},
    {2632, 0.3048f},
    {2633, 0.0254f},
    {2634, 2.54e-5f},
    {2635, 0.9144f},
    {2636, 1609.344f},
    {2637, 1852},
};

} // namespace

const wchar_t* GetUnitName(float metres)
{
    for (const UNIT& unit : UNITS)
        if (unit.metres == metres)
            return Lstr(unit.text);
    return nullptr;
}

int GetNumberOfUnits() { return std::size(UNITS); }
