// Distances between two picked points, and the units of all distances.
#include "GCore.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Tools/V4CDistanceMarkup.h"
#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CMeasureGeometry.h"

#include <cmath>

namespace
{

// Metres in a unit, in the order of V4EUnits.
constexpr double METRES[] = {0.0254 / 72, 0.0254, 0.001, 0.01,  0.0254 / 6,
                             0.3048,      0.9144, 1,     1000., 1609.344};
static_assert(std::size(METRES) == V4E_UNITS_NONE);

double units_scale(int from, int to)
{
    const auto isLength = [](int units) { return units >= 0 && units < V4E_UNITS_NONE; };
    return isLength(from) && isLength(to) ? METRES[from] / METRES[to] : 1;
}

} // namespace

float V4CMeasureCommandState::process_distance_units(float distance)
{
    constexpr double SMALLEST = 1e-6; // scale; below it there is none
    if (std::abs(mScaleNumerator) > SMALLEST && mScaleDenominator != 0)
        return static_cast<float>(distance * mScaleNumerator / mScaleDenominator);
    return distance * static_cast<float>(units_scale(mRenderContext->GetUnitsFromFile(), mUnits));
}

// The text of a preview runs along the screen, that of a measurement along the measured line.
void V4CMeasureCommandState::point_point_markup(bool preview, const POINT3D& p1, const POINT3D& p2,
                                                float distance, V4EEditType editType, POINT3D delta)
{
    constexpr float PIXELS = 10;
    if (!preview && !mAddMarkup) {
        ProcessReset(false);
        return;
    }
    const POINT3D above = MoveInView(p1, 0, -PIXELS);
    const POINT3D viewer = -measure::get_view_direction(mScene, p1);
    const POINT3D direction = (preview ? MoveInView(p1, PIXELS, 0) - p1 : p2 - p1).Normalize();
    const POINT3D vertical = Cross(viewer, direction);

    const float value = process_distance_units(distance);
    const V4CMeasurement shown{.mNormal = viewer,
                               .mAnchor1 = p1,
                               .mAnchor2 = p2,
                               .mTextDirection = direction,
                               .mTextVertical = vertical,
                               .mValuePoint = p2,
                               .mValue = value,
                               .mEditType = editType};
    ShowMarkup(std::make_unique<V4CPointPointMarkup>(this, shown), preview);
    Report(V4E_MEASURE_DISTANCE, value, above, delta, preview);
}
