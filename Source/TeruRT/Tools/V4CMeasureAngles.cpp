// The angle between two straight edges, or at the second of three points. The builder ends the
// picks when a measurement is complete, so what it needs is copied first.
#include "GCore.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Tools/V4CAngularMarkup.h"
#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CMeasureGeometry.h"
#include "Tools/V4CSnapObserver.h"
#include "V4CTeruInstance.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace
{

using COMMAND = V4CMeasureCommandState;

constexpr double SAMEPOINT = 1e-7; // model units

// Points on circular edges count as points.
bool IsStraightEdge(const V4CSnap& snap)
{
    return snap.mType == V4CSnap::kEdge && snap.mGeometry->mKind == V4CSnapGeometry::kLinear;
}

float GetDegrees(const POINT3D& direction1, const POINT3D& direction2)
{
    const double angle = measure::angle_between_vectors(direction1, direction2);
    return static_cast<float>(angle * 180 / std::numbers::pi);
}

// --- What picks measure. These answer whether the event is done with.

bool MeasureNothing(COMMAND&, V4CSnap*, bool) { return false; }

bool MeasureEdges(COMMAND& state, V4CSnap* snap, bool preview)
{
    if (state.mFirstSnap->mGeometry->IsSameLine(*snap->mGeometry))
        return preview;
    return state.angular_dim(snap, preview);
}

// A vertex on the first point would leave their leg without a direction.
bool KeepVertex(COMMAND& state, V4CSnap* snap, bool preview)
{
    const POINT3D leg = snap->GetSnapPoint() - state.mFirstSnap->GetSnapPoint();
    return !preview && leg.Length() >= SAMEPOINT;
}

bool MeasureCorner(COMMAND& state, V4CSnap* snap, bool preview)
{
    const V4CSnap* const middle = state.mInstance->GetSnapObserver()->GetSnap(1);
    const POINT3D first = state.mFirstSnap->GetSnapPoint(), vertex = middle->GetSnapPoint(),
                  last = snap->GetSnapPoint();
    POINT3D direction1 = first - vertex, direction2 = last - vertex;
    if (direction2.Length() < SAMEPOINT)
        return true;
    const float radius = std::min(direction1.Length(), direction2.Length());
    const POINT3D halfway = (first + (last - first) * 0.5f - vertex).Normalize();
    direction1.Normalize();
    direction2.Normalize();
    POINT3D normal = GetPlaneNormal(direction1, direction2, {state.mFirstSnap.get(), middle, snap});
    if (V4CTransientGraphics* const overlays = state.GetOverlays()) {
        constexpr int STYLE = 2;
        overlays->AddLine(COMMAND::PREVIEWS, first, vertex, state.mLineColor, STYLE, 0);
        overlays->AddLine(COMMAND::PREVIEWS, vertex, last, state.mLineColor, STYLE, 0);
    }
    state.angular_markup(preview, first, last, direction1, direction2, normal,
                         vertex + halfway * radius, GetDegrees(direction1, direction2),
                         V4E_EDIT_INPLANE, first - last);
    return true;
}

// --- What happens when they measure nothing

void Ignore(COMMAND&, V4CSnap*) {}
void ShowCursor(COMMAND& state, V4CSnap* snap)
{
    state.Report(V4E_MEASURE_CURSOR, 0, snap->GetSnapPoint(), POINT3D(), true);
}
void Undo(COMMAND& state, V4CSnap*) { state.UndoPick(); }

} // namespace

void V4CMeasureCommandState::process_angular_mode(V4CSnap* snap, bool preview)
{
    struct RULE {
        bool (*measure)(COMMAND&, V4CSnap*, bool);
        void (*otherwiseMove)(COMMAND&, V4CSnap*);
        void (*otherwiseClick)(COMMAND&, V4CSnap*);
    };
    enum PICKED { EDGE, POINT, TWOPOINTS };
    static constexpr RULE RULES[3][2] = {
        // with a straight edge                with a point
        {{MeasureEdges, ShowCursor, Undo}, {MeasureNothing, ShowCursor, Undo}},
        {{MeasureNothing, ShowCursor, Undo}, {KeepVertex, ShowCursor, Undo}},
        {{MeasureNothing, Ignore, Undo}, {MeasureCorner, Ignore, Ignore}},
    };
    const V4CSnapObserver* const observer = mInstance->GetSnapObserver();
    const int count = observer ? observer->NumberOfSnaps() : 0;
    const int before = preview ? count : count - 1; // a click has made the snap one of the picks
    const PICKED picked = IsStraightEdge(*mFirstSnap) ? EDGE : before < 2 ? POINT : TWOPOINTS;
    const RULE& rule = RULES[picked][IsStraightEdge(*snap) ? 0 : 1];
    if (!rule.measure(*this, snap, preview))
        (preview ? rule.otherwiseMove : rule.otherwiseClick)(*this, snap);
}

// The legs run away from where the edges cross on the screen. Edges that neither meet there nor lie
// in one plane have no angle.
bool V4CMeasureCommandState::angular_dim(V4CSnap* snap, bool preview)
{
    constexpr float TOUCHING = 4, ASIDE = 20; // pixels
    constexpr double SAMEPLANE = 1e-5;        // model units
    constexpr float PARALLEL = 0.99f;         // cosine
    const V4CSnapGeometry &first = *mFirstSnap->mGeometry, &second = *snap->mGeometry;
    POINT3D crossing;
    if (!measure::line_line_intersection_2d(WorldToView(first.mStart), WorldToView(first.mEnd),
                                            WorldToView(second.mStart), WorldToView(second.mEnd),
                                            &crossing))
        return false;
    const double tolerance =
        measure::length_tolerance(SAMEPLANE, {first.mStart.Length(), first.mEnd.Length(),
                                              second.mStart.Length(), second.mEnd.Length()});
    // Ends behind the eye mislead on the screen. Where the lines meet in the model, that tells.
    _point3d on1, on2;
    double part1, part2;
    const bool areMeeting = LineToLineDistance(first.mStart, first.mEnd, second.mStart, second.mEnd,
                                               &on1, &on2, &part1, &part2) &&
                            (on1 - on2).Length() <= tolerance;
    const auto fromCrossing = [&](const POINT3D& end) {
        return areMeeting ? (end - on1).Length() : (WorldToView(end) - crossing).Length();
    };
    struct LEG {
        POINT3D near, far;
    };
    const auto direct = [&](const V4CSnapGeometry& edge) {
        const bool startsNear = fromCrossing(edge.mStart) < fromCrossing(edge.mEnd);
        return startsNear ? LEG{edge.mStart, edge.mEnd} : LEG{edge.mEnd, edge.mStart};
    };
    const LEG leg1 = direct(first), leg2 = direct(second);
    const bool areTouching = (WorldToView(leg1.near) - WorldToView(leg2.near)).Length() < TOUCHING;
    const POINT3D plane = Cross(leg1.far - leg1.near, leg2.far - leg1.near).Normalize();
    if (!areTouching && std::abs(Dot(plane, leg2.near - leg1.near)) > tolerance)
        return false;

    POINT3D direction1 = leg1.far - leg1.near, direction2 = leg2.far - leg2.near;
    const float length = std::min(direction1.Length(), direction2.Length());
    direction1.Normalize();
    direction2.Normalize();
    const POINT3D end1 = leg1.near + direction1 * length, end2 = leg2.near + direction2 * length;
    POINT3D value = (end1 + end2) * 0.5f;
    if (std::abs(Dot(direction1, direction2)) > PARALLEL) // there is no room between the legs
        value += Cross(direction1, measure::get_view_direction(mScene, value)).Normalize() *
                 measure::screen_to_model_distance(ASIDE, value, mScene);
    const POINT3D across = areTouching ? direction2 : (leg2.far - leg1.far).Normalize();
    POINT3D normal = GetPlaneNormal(direction1, across, {mFirstSnap.get(), snap});
    angular_markup(preview, end1, end2, direction1, direction2, normal, value,
                   GetDegrees(direction1, direction2), V4E_EDIT_INPLANE,
                   mFirstSnap->GetSnapPoint() - snap->GetSnapPoint());
    return true;
}

// The text of a preview runs along the screen; that of a measurement lies flat in the plane of the
// angle.
void V4CMeasureCommandState::angular_markup(bool preview, const POINT3D& first,
                                            const POINT3D& second, const POINT3D& firstDirection,
                                            const POINT3D& secondDirection, POINT3D& normal,
                                            const POINT3D& valuePoint, float degrees,
                                            V4EEditType editType, POINT3D separation)
{
    constexpr float PIXELS = 10;
    if (!preview && !mAddMarkup)
        return ProcessReset(false);
    if (Dot(normal, measure::get_view_direction(mScene, first)) > 0)
        normal = -normal; // towards the viewer

    const POINT3D beside = MoveInView(first, PIXELS, 0), above = MoveInView(first, 0, -PIXELS);
    POINT3D textDirection = (beside - first).Normalize(), textVertical = above - first;
    if (!preview) {
        const POINT3D foot = measure::perpendicular_point_projection(beside, normal, first);
        textDirection = (foot - first).Normalize();
        textVertical = Cross(normal, textDirection);
    }
    const V4CMeasurement shown{.mNormal = normal,
                               .mAnchor1 = first,
                               .mDirection1 = firstDirection,
                               .mAnchor2 = second,
                               .mDirection2 = secondDirection,
                               .mTextDirection = textDirection,
                               .mTextVertical = textVertical,
                               .mValuePoint = valuePoint,
                               .mValue = degrees,
                               .mEditType = editType};
    ShowMarkup(std::make_unique<V4CAngularMarkup>(this, shown), preview);
    Report(V4E_MEASURE_ANGLE, degrees, above, separation, preview);
}
