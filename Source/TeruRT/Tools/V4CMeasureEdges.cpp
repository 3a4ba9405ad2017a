// What is measured when an edge is picked, straight or circular, with another edge or a point. The
// builders end the picks when a measurement is complete, so what they need is copied first.
#include "GCore.h"
#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CMeasureGeometry.h"

#include <cmath>

namespace
{

using COMMAND = V4CMeasureCommandState;

constexpr double TOUCHING = 1e-5; // model units
constexpr double PARALLEL = 0.01; // of the cosine
constexpr float CLEARANCE = 10;   // pixels

bool IsParallel(const POINT3D& a, const POINT3D& b)
{
    return std::abs(std::abs(double(Dot(a, b))) - 1) < PARALLEL;
}

// These answer whether something was measured.

bool MeasureStraightEdges(COMMAND& state, V4CSnap* snap, bool preview)
{
    constexpr float PARALLELSINE = 0.01745f; // a degree
    const V4CSnapGeometry &first = *state.mFirstSnap->mGeometry, &second = *snap->mGeometry;
    if (first.IsSameLine(second)) {
        state.process_single_snap(0, 0, preview);
        return true;
    }
    const POINT3D direction1 = (first.mEnd - first.mStart).Normalize();
    const POINT3D direction2 = (second.mEnd - second.mStart).Normalize();
    if (Cross(direction1, direction2).Length() < PARALLELSINE) {
        POINT3D foot;
        float distance = 0; // also of edges that don't lie side by side
        measure::point_line_distance(first.mStart, second.mStart, second.mEnd, foot, distance,
                                     false);
        state.perpendicular_dim(snap, preview, distance);
        return true;
    }
    return state.mMode == V4E_MEASUREMODE_BYPICKS && state.angular_dim(snap, preview);
}

bool MeasureCentreToEdge(COMMAND& state, V4CSnap* snap, bool preview)
{
    const bool isCircleFirst = state.mFirstSnap->mGeometry->mKind == V4CSnapGeometry::kCircularArc;
    const V4CSnapGeometry& circle = *(isCircleFirst ? state.mFirstSnap.get() : snap)->mGeometry;
    const V4CSnapGeometry& edge = *(isCircleFirst ? snap : state.mFirstSnap.get())->mGeometry;
    const POINT3D centre = circle.mCenter, current = snap->GetSnapPoint();
    POINT3D foot;
    float distance = 0;
    if (!measure::point_line_distance(centre, edge.mStart, edge.mEnd, foot, distance, true)) {
        state.freepoint_freepoint(snap, preview);
        return true;
    }
    POINT3D direction1 = (edge.mEnd - edge.mStart).Normalize(), direction2 = direction1;
    POINT3D normal = Cross(direction1, centre - foot).Normalize();
    state.linear_markup(preview, centre, foot, direction1, direction2, normal,
                        foot + (centre - foot) * 0.5f, current, distance, V4E_EDIT_INPLANE,
                        state.mFirstSnap->GetSnapPoint() - current, 0);
    return true;
}

// The radius of one circle, the gap between two around one centre, or the way between centres.
bool MeasureCircles(COMMAND& state, V4CSnap* snap, bool preview)
{
    constexpr double SAMERADIUS = 1e-6;
    constexpr int ALONGLINE = 1, FACINGSCREEN = 2;
    const V4CSnapCirArc first = *state.mFirstSnap->mGeometry, second = *snap->mGeometry;
    const POINT3D current = snap->GetSnapPoint();
    const POINT3D delta = state.mFirstSnap->GetSnapPoint() - current;
    const POINT3D normal1 = POINT3D(first.mNormal).Normalize();
    const POINT3D normal2 = POINT3D(second.mNormal).Normalize();
    const float radius1 = first.GetWorldRadius(), radius2 = second.GetWorldRadius();
    const float gap = std::abs(radius2 - radius1);
    const POINT3D between = second.mCenter - first.mCenter;
    const auto tolerance = [&](double smallest) {
        return measure::length_tolerance(
            smallest, {radius1, radius2, first.mCenter.Length(), second.mCenter.Length()});
    };
    const bool isConcentric = between.Length() < tolerance(TOUCHING);
    if (isConcentric && gap < tolerance(SAMERADIUS)) {
        state.radial_markup(preview, first, current, V4E_EDIT_INPLANE, delta, false);
        return true;
    }

    POINT3D anchor1 = first.mCenter, anchor2 = second.mCenter, aside;
    float distance = between.Length();
    V4EEditType editType = V4E_EDIT_INPLANE;
    int axisFlags = 0;
    if (isConcentric && gap > tolerance(TOUCHING) && IsParallel(normal1, normal2)) {
        POINT3D beside = state.MoveInView(current, CLEARANCE, 0);
        if (!preview)
            beside = measure::perpendicular_point_projection(beside, normal1, current);
        const POINT3D out = (beside - current).Normalize();
        anchor1 += out * radius1;
        anchor2 += out * radius2;
        aside = Cross(out, normal1);
        distance = gap;
    } else if (IsParallel(POINT3D(between).Normalize(), normal1)) { // on one axis
        aside = Cross(measure::get_view_direction(state.mScene, anchor1), normal1).Normalize();
        if (Dot(state.MoveInView(current, CLEARANCE, 0) - current, aside) < 0)
            aside = -aside;
        editType = V4E_EDIT_SWUNG;
        axisFlags = FACINGSCREEN;
    } else {
        aside = Cross(normal1, between).Normalize();
        axisFlags = preview ? 0 : ALONGLINE;
    }
    // The dimension line runs outside the first circle.
    const float offset =
        measure::screen_to_model_distance(CLEARANCE, anchor1, state.mScene) + radius1;
    const POINT3D value = anchor1 + (anchor2 - anchor1) * 0.5f + aside * offset;
    POINT3D direction1 = aside, direction2 = aside, normal = normal1;
    state.linear_markup(preview, anchor1, anchor2, direction1, direction2, normal, value, current,
                        distance, editType, delta, axisFlags);
    return true;
}

bool MeasureNothing(COMMAND&, V4CSnap*, bool) { return false; }

} // namespace

// The way from a point straight to the edge, or to the picked point where no such way exists.
void V4CMeasureCommandState::edge_freepoint(V4CSnap* snap, bool preview)
{
    const bool isEdgeFirst = mFirstSnap->mType == V4CSnap::kEdge;
    const V4CSnap* const pointSnap = isEdgeFirst ? snap : mFirstSnap.get();
    const V4CSnapGeometry& edge = *(isEdgeFirst ? mFirstSnap.get() : snap)->mGeometry;
    if (edge.mKind == V4CSnapGeometry::kCircularArc && mMode == V4E_MEASUREMODE_BYPICKS)
        return freepoint_freepoint(snap, preview);
    const POINT3D point = pointSnap->GetSnapPoint(), current = snap->GetSnapPoint();
    POINT3D foot;
    float distance = 0;
    const bool isBeside =
        measure::point_line_distance(point, edge.mStart, edge.mEnd, foot, distance, true);
    if (edge.mKind != V4CSnapGeometry::kLinear ||
        distance < measure::length_tolerance(TOUCHING, {point.Length()})) { // it lies on the edge
        if (!preview)
            UndoPick();
        return;
    }
    if (!isBeside)
        return freepoint_freepoint(snap, preview);
    POINT3D direction1 = edge.mStart - edge.mEnd, direction2 = direction1;
    POINT3D normal = Cross(direction1, foot - point);
    linear_markup(preview, point, foot, direction1, direction2, normal,
                  edge.mStart + (point - edge.mStart) * 0.5f, current, distance, V4E_EDIT_INPLANE,
                  mFirstSnap->GetSnapPoint() - current, 0);
}

void V4CMeasureCommandState::edge_edge(V4CSnap* snap, bool preview)
{
    constexpr int ANY = -1;
    struct ROW {
        V4CSnapGeometry::Kind first, second;
        int mode;
        bool (*measure)(COMMAND&, V4CSnap*, bool);
    };
    using enum V4CSnapGeometry::Kind;
    static constexpr ROW ROWS[] = {
        {kLinear, kLinear, ANY, MeasureStraightEdges},
        {kCircularArc, kLinear, V4E_MEASUREMODE_BYPICKS, MeasureCentreToEdge},
        {kLinear, kCircularArc, ANY, MeasureCentreToEdge},
        {kCircularArc, kCircularArc, V4E_MEASUREMODE_BYPICKS, MeasureCircles},
    };
    auto measure = MeasureNothing;
    for (const ROW& row : ROWS)
        if (row.first == mFirstSnap->mGeometry->mKind && row.second == snap->mGeometry->mKind &&
            (row.mode == ANY || row.mode == mMode))
            measure = row.measure;
    if (measure(*this, snap, preview))
        return;
    if (mMode == V4E_MEASUREMODE_EDGES)
        return freepoint_freepoint(snap, preview);
    if (!preview)
        UndoPick();
}
