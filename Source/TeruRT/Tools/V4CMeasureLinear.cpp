// Dimensions beside two points, and which ends of parallel edges they stand at.
#include "GCore.h"
#include "Tools/V4CDistanceMarkup.h"
#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CMeasureGeometry.h"

#include <algorithm>
#include <cmath>

namespace
{

// The dimension line runs across its extension lines, wherever the anchors lie on them. Where both
// are one, it has no length, and they give the direction.
POINT3D GetDimensionLine(const POINT3D& anchor1, const POINT3D& anchor2, const POINT3D& extension)
{
    constexpr float SAMELINE = 1e-4f; // sine
    const POINT3D between = anchor1 - anchor2,
                  across = between - extension * Dot(between, extension);
    return across.Length() > SAMELINE * between.Length() ? across : between;
}

} // namespace

void V4CMeasureCommandState::linear_markup(bool preview, const POINT3D& anchor1,
                                           const POINT3D& anchor2, POINT3D& direction1,
                                           POINT3D& direction2, POINT3D& normal,
                                           const POINT3D& valuePoint, const POINT3D& cursorPoint,
                                           float distance, V4EEditType editType, POINT3D delta,
                                           int axisFlags)
{
    constexpr int ALONGLINE = 1, FACINGSCREEN = 2;
    constexpr float PIXELS = 10; // far enough to see where the screen's directions lead
    if (!preview && !mAddMarkup) {
        ProcessReset(false);
        return;
    }
    if (Dot(normal, measure::get_view_direction(mScene, anchor1)) > 0)
        normal = -normal; // towards the viewer
    normal.Normalize();
    direction1.Normalize();
    direction2.Normalize();

    const POINT3D beside = MoveInView(anchor1, PIXELS, 0);
    POINT3D textDirection = beside - anchor1;
    POINT3D textVertical = MoveInView(anchor1, 0, -PIXELS) - anchor1;
    const bool isAlongLine = axisFlags & ALONGLINE;
    if (isAlongLine || (!preview && !(axisFlags & FACINGSCREEN))) { // flat, and never mirrored
        textDirection =
            isAlongLine
                ? GetDimensionLine(anchor1, anchor2, direction1)
                : measure::perpendicular_point_projection(beside, normal, anchor1) - anchor1;
        textVertical = Cross(normal, textDirection);
    }

    const float value = process_distance_units(distance);
    const V4CMeasurement shown{.mNormal = normal,
                               .mAnchor1 = anchor1,
                               .mDirection1 = direction1,
                               .mAnchor2 = anchor2,
                               .mDirection2 = direction2,
                               .mTextDirection = textDirection,
                               .mTextVertical = textVertical,
                               .mValuePoint = valuePoint,
                               .mValue = value,
                               .mEditType = editType};
    ShowMarkup(std::make_unique<V4CLinearMarkup>(this, shown), preview);
    Report(V4E_MEASURE_DISTANCE, value, cursorPoint, delta, preview);
}

// Of the two pairs of ends that lie side by side, the one nearer to the outline of the model on the
// screen gets the dimension.
void V4CMeasureCommandState::perpendicular_dim(V4CSnap* snap, bool preview, double distance)
{
    const V4CSnapGeometry &first = *mFirstSnap->mGeometry, &second = *snap->mGeometry;
    const POINT3D ends[4] = {first.mStart, first.mEnd, second.mStart, second.mEnd};
    POINT3D seen[4];
    std::transform(ends, ends + 4, seen, [&](const POINT3D& end) { return WorldToView(end); });

    const bool isOpposite = Dot(ends[1] - ends[0], ends[3] - ends[2]) < 0;
    const int partner[2] = {isOpposite ? 3 : 2, isOpposite ? 2 : 3};

    const BOX3D model = get_screen_space_model_bounds();
    const POINT3D forward = GetLens()->GetDirectionVector();
    const auto isBehindEye = [&](int end) {
        return Dot(measure::get_view_direction(mScene, ends[end]), forward) < 0;
    };
    const auto margin = [&](int end) {
        if (isBehindEye(end) || isBehindEye(partner[end]))
            return INFINITY;
        const POINT3D middle = (seen[end] + seen[partner[end]]) * 0.5f;
        return std::min({middle.x - model.min.x, model.max.x - middle.x, middle.y - model.min.y,
                         model.max.y - middle.y});
    };
    const int chosen = margin(1) < margin(0) ? 1 : 0;
    const POINT3D anchor1 = ends[chosen], anchor2 = ends[partner[chosen]];
    POINT3D direction1 = (anchor1 - ends[1 - chosen]).Normalize(), direction2 = direction1;
    POINT3D normal =
        GetPlaneNormal(direction1, (anchor1 - anchor2).Normalize(), {mFirstSnap.get(), snap});
    const POINT3D current = snap->GetSnapPoint();
    linear_markup(preview, anchor1, anchor2, direction1, direction2, normal,
                  anchor1 + (anchor2 - anchor1) * 0.5f, current, static_cast<float>(distance),
                  V4E_EDIT_INPLANE, mFirstSnap->GetSnapPoint() - current, preview ? 0 : 1);
}
