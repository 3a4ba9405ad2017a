// The radius of a circular edge, or of the circle through three picked points.
#include "GCore.h"
#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CMeasureGeometry.h"
#include "Tools/V4CRadialMarkup.h"
#include "Tools/V4CSnapObserver.h"
#include "V4CTeruInstance.h"

#include <cmath>
#include <numbers>

namespace
{

bool IsCircular(const V4CSnap* snap)
{
    return snap->mGeometry && snap->mGeometry->mKind == V4CSnapGeometry::kCircularArc;
}

bool IsSameCircle(const V4CSnap* a, const V4CSnap* b)
{
    constexpr double SMALLEST = 0.0001; // model units
    if (!IsCircular(a) || !IsCircular(b))
        return false;
    const V4CSnapCirArc &first = *a->mGeometry, &second = *b->mGeometry;
    const float radius1 = first.GetWorldRadius(), radius2 = second.GetWorldRadius();
    const double tolerance = measure::length_tolerance(
        SMALLEST, {radius1, radius2, first.mCenter.Length(), second.mCenter.Length()});
    return std::abs(radius1 - radius2) < tolerance &&
           (first.mCenter - second.mCenter).Length() < tolerance;
}

} // namespace

void V4CMeasureCommandState::process_circular_mode(V4CSnap* snap, bool preview)
{
    constexpr int POINTS = 3;
    V4CSnapObserver* const observer = mInstance->GetSnapObserver();
    const int count = observer ? int(observer->NumberOfSnaps()) : 0;
    if (count > POINTS)
        return ProcessReset(false);
    if (!count)
        return;
    // What lies under the mouse comes behind the picks; a click has made it one of them.
    V4CSnap* picks[POINTS] = {};
    for (int i = 0; i < POINTS; ++i)
        picks[i] = i < count ? observer->GetSnap(i) : i == count ? snap : nullptr;

    bool isOneCircle = count < POINTS && IsCircular(picks[0]);
    for (int i = 1; i <= count && i < POINTS; ++i)
        isOneCircle = isOneCircle && (picks[i] ? IsSameCircle(picks[i - 1], picks[i]) : i == count);
    if (isOneCircle && mFirstSnap && IsCircular(mFirstSnap.get())) {
        const V4CSnapCirArc circle = *mFirstSnap->mGeometry; // a reset ends the pick
        return radial_markup(preview, circle, circle.mCenter, V4E_EDIT_INPLANE, POINT3D(0, 0, 0),
                             false);
    }
    if (!picks[2] || !mFirstSnap)
        return;

    const POINT3D points[POINTS] = {picks[0]->GetSnapPoint(), picks[1]->GetSnapPoint(),
                                    picks[2]->GetSnapPoint()};
    V4CSnapCirArc circle;
    POINT3D toFirst, toLast;
    if (!measure::circle_from_3_points(points[0], points[1], points[2], circle.mCenter,
                                       circle.mNormal, toFirst, toLast))
        return;
    circle.mKind = V4CSnapGeometry::kCircularArc;
    circle.mNormal.Normalize();
    circle.mRadius = (points[0] - circle.mCenter).Length();
    circle.mPolyline = DivideCircle(*this, circle.mCenter, circle.mNormal, points[0]);
    radial_markup(preview, circle, points[2], V4E_EDIT_INPLANE,
                  mFirstSnap->GetSnapPoint() - points[2], true);
}

// The value lies outside the circle, half turned away from the nearest side of the model.
void V4CMeasureCommandState::radial_markup(bool preview, const V4CSnapCirArc& arc,
                                           const POINT3D& cursorPoint, V4EEditType editType,
                                           POINT3D delta, bool drawCircle)
{
    constexpr float PIXELS = 10, OUTSIDE = 40;
    constexpr float EIGHTHTURN = std::numbers::pi_v<float> / 4;
    constexpr float UPRIGHT = 1e-3f; // sine
    if (!preview && !mAddMarkup)
        return ProcessReset(false);
    if (arc.mPolyline.empty())
        return;
    const POINT3D& centre = arc.mCenter;
    POINT3D normal = POINT3D(arc.mNormal).Normalize();
    if (Dot(normal, measure::get_view_direction(mScene, centre)) > 0)
        normal = -normal; // towards the viewer

    const POINT3D beside = MoveInView(centre, PIXELS, 0);
    POINT3D textDirection = (beside - centre).Normalize();
    POINT3D textVertical = (MoveInView(centre, 0, -PIXELS) - centre).Normalize();
    if (!preview) { // flat in the circle's plane, and still from left to right
        const auto turnTo = [](POINT3D axis, const POINT3D& wanted) {
            return Dot(axis, wanted) < 0 ? -axis : axis;
        };
        const POINT3D foot = measure::perpendicular_point_projection(beside, normal, centre);
        textDirection = turnTo((foot - centre).Normalize(), textDirection);
        textVertical = turnTo(Cross(normal, textDirection).Normalize(), textVertical);
    }

    const BOX3D model = get_screen_space_model_bounds();
    const POINT3D seen = WorldToView(centre);
    const struct {
        float distance, x, y;
    } sides[] = {{std::abs(model.min.x - seen.x), -PIXELS, 0},
                 {std::abs(model.max.x - seen.x), PIXELS, 0},
                 {std::abs(model.min.y - seen.y), 0, -PIXELS},
                 {std::abs(model.max.y - seen.y), 0, PIXELS}};
    const auto* nearest = sides;
    for (const auto& side : sides)
        if (side.distance < nearest->distance)
            nearest = &side;
    POINT3D out = (MoveInView(centre, nearest->x, nearest->y) - centre).Normalize();
    out -= normal * Dot(normal, out);
    if (out.Length() < UPRIGHT) // the circle is seen from its edge
        out = Cross(normal, measure::get_view_direction(mScene, centre));
    out.Normalize();
    MATRIX3D turn;
    turn.SetRotate(normal, EIGHTHTURN);
    out = turn.VectorTransform(out);

    const float radius = arc.GetWorldRadius();
    const POINT3D valuePoint =
        centre + out * (radius + measure::screen_to_model_distance(OUTSIDE, centre, mScene));
    const float value = process_distance_units(radius);
    const V4CMeasurement shown{.mNormal = normal,
                               .mAnchor1 = centre,
                               .mDirection1 = arc.mPolyline.front(),
                               .mAnchor2 = arc.mPolyline.back(),
                               .mTextDirection = textDirection,
                               .mTextVertical = textVertical,
                               .mValuePoint = valuePoint,
                               .mValue = value,
                               .mEditType = editType};
    ShowMarkup(std::make_unique<V4CRadialMarkup>(this, shown, drawCircle), preview);
    Report(V4E_MEASURE_RADIUS, value, cursorPoint, delta, preview);
}
