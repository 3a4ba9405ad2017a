// Which measuring operation two picks ask for, and those that need no more than points.
#include "GCore.h"
#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CMeasureGeometry.h"

void V4CMeasureCommandState::type_dispatch(V4CSnap* snap, bool preview)
{
    using State = V4CMeasureCommandState;
    using Operation = void (State::*)(V4CSnap*, bool);
    // Rows are the first pick, columns the second, both in the order of V4CSnapType: a free point,
    // an edge, the end of an edge.
    static constexpr Operation BYPICKS[3][3] = {
        {&State::freepoint_freepoint, &State::edge_freepoint, &State::freepoint_freepoint},
        {&State::edge_freepoint, &State::edge_edge, &State::edge_freepoint},
        {&State::freepoint_freepoint, &State::edge_freepoint, &State::freepoint_freepoint}};

    const Operation operation = mMode == V4E_MEASUREMODE_ANGLES    ? &State::process_angular_mode
                                : mMode == V4E_MEASUREMODE_CIRCLES ? &State::process_circular_mode
                                : mMode == V4E_MEASUREMODE_POINTS
                                    ? &State::freepoint_freepoint
                                    : BYPICKS[mFirstSnap->mType][snap->mType];
    // Two clicks on one place measure nothing. Other operations come to points that may be one,
    // such as the centres of circles.
    constexpr float SAMEPLACE = 3; // pixels: so far the mouse may slip
    const POINT3D point = snap->GetSnapPoint();
    if (operation == &State::freepoint_freepoint &&
        (point - mFirstSnap->GetSnapPoint()).Length() <
            measure::screen_to_model_distance(SAMEPLACE, point, mScene)) {
        if (!preview)
            UndoPick();
        return;
    }
    (this->*operation)(snap, preview);
}

// Points of one plane that is parallel to the first face get a dimension beside them.
void V4CMeasureCommandState::freepoint_freepoint(V4CSnap* snap, bool preview)
{
    constexpr double SAMEPLANE = 0.0001;
    const POINT3D p1 = mFirstSnap->GetSnapPoint(), p2 = snap->GetSnapPoint();
    const float distance = (p2 - p1).Length();
    POINT3D normal1 = POINT3D(mFirstSnap->mNormal).Normalize();
    POINT3D normal2 = POINT3D(snap->mNormal).Normalize();
    const POINT3D foot = measure::perpendicular_point_projection(p2, normal1, p1);
    const double tolerance = measure::length_tolerance(SAMEPLANE, {p1.Length(), p2.Length()});
    if (!((p2 - foot).Length() < tolerance)) {
        point_point_markup(preview, p1, p2, distance, V4E_EDIT_ALONGLINE, p1 - p2);
        return;
    }
    POINT3D plane = normal1;
    linear_markup(preview, p1, p2, normal1, normal2, plane, p1 + (p2 - p1) * 0.5f, p2, distance,
                  V4E_EDIT_LIFTED, p1 - p2, 1);
}

// The length of a straight edge or the radius of a circular one, from the first pick alone.
void V4CMeasureCommandState::process_single_snap(float, float, bool preview)
{
    constexpr float OUTSIDE = 10; // pixels from the edge to its dimension line
    if (mFirstSnap->mType != V4CSnap::kEdge || !mFirstSnap->mGeometry)
        return;
    const V4CSnapGeometry edge = *mFirstSnap->mGeometry; // a reset ends the pick
    if (edge.mKind == V4CSnapGeometry::kCircularArc) {
        if (mMode == V4E_MEASUREMODE_BYPICKS || mMode == V4E_MEASUREMODE_CIRCLES)
            radial_markup(preview, edge, edge.mCenter, V4E_EDIT_INPLANE, POINT3D(), false);
        return;
    }
    if (edge.mKind != V4CSnapGeometry::kLinear ||
        (mMode != V4E_MEASUREMODE_BYPICKS && mMode != V4E_MEASUREMODE_EDGES))
        return;

    const POINT3D along = edge.mEnd - edge.mStart;
    POINT3D normal = mFirstSnap->mNormal;
    POINT3D aside = Cross(along, normal).Normalize();
    BOX3D model;
    mScene->GetSceneBounds(true, &model, nullptr);
    if (Dot(aside, mFirstSnap->GetSnapPoint() - (model.min + model.max) * 0.5f) < 0)
        aside = -aside;
    const float offset = measure::screen_to_model_distance(OUTSIDE, edge.mStart, mScene);
    const POINT3D value = edge.mStart + along * 0.5f + aside * offset;
    POINT3D direction1 = aside, direction2 = aside;
    linear_markup(preview, edge.mStart, edge.mEnd, direction1, direction2, normal, value, value,
                  along.Length(), V4E_EDIT_INPLANE, POINT3D(), preview ? 0 : 1);
}

BOX3D V4CMeasureCommandState::get_screen_space_model_bounds()
{
    BOX3D model, screen;
    mScene->GetSceneBounds(true, &model, nullptr);
    POINT3D corners[8];
    GetBoundPoints(&model.min, &model.max, corners);
    for (const POINT3D& corner : corners)
        screen.Add(WorldToView(corner));
    return screen;
}
