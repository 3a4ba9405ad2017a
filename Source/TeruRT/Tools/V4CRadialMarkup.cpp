/*
 * Draws a radius measurement: an arrow from the rim to the value position, a shoulder to the text
 * and, if asked for, the circle itself. The rim point is derived anew from the centre, the radius
 * and the value position, so it follows the value around the circle. DivideCircle picks its step
 * from the size of the circle in the view.
 */
#include "Tools/V4CRadialMarkup.h"

#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CMeasureGeometry.h"

#include <algorithm>
#include <cmath>
#include <numbers>

std::vector<POINT3D> DivideCircle(const V4CMeasureCommandState& state, const POINT3D& centre,
                                  const POINT3D& normal, const POINT3D& point)
{
    constexpr double CHORD = 6, TURN = 2 * std::numbers::pi; // pixels, radians
    constexpr int MOST = 4096; // points that almost lie on a line have huge circles
    const double pixels = (state.WorldToView(point) - state.WorldToView(centre)).Length();
    // A radius of 60 pixels gives asin(0.1), about 0.1 radians, and so 63 points. The limits keep
    // the count between about 8 and MOST; a radius of 0 pixels ends at the coarse one.
    const double step =
        std::clamp(std::asin(std::min(1.0, CHORD / pixels)), TURN / (MOST - 1), TURN / 8);
    const POINT3D along = point - centre, across = Cross(POINT3D(normal).Normalize(), along);
    std::vector<POINT3D> points;
    double angle = 0;
    do {
        // Advances first, so the points start one step after the given point and end at it or
        // slightly past it. The circle is left open; GenerateDisplay closes it by repeating the
        // first point.
        angle += step;
        points.push_back(centre + along * float(std::cos(angle)) + across * float(std::sin(angle)));
    } while (angle < TURN);
    return points;
}

POINT3D V4CRadialMarkup::GetRimPoint() const
{
    const float radius = (mDirection1 - mAnchor1).Length();
    return mAnchor1 + (mValuePoint - mAnchor1).Normalize() * radius;
}

int V4CRadialMarkup::GetAnchors(POINT3D& first, POINT3D&) const
{
    first = GetRimPoint();
    // One anchor: the second argument is left untouched.
    return 1;
}

void V4CRadialMarkup::GenerateDisplay(bool reversed)
{
    constexpr float SHOULDER = 40; // pixels
    char16_t text[TEXTCAPACITY + 1];
    SetupMeasureString(static_cast<float>(mValue), text, TEXTCAPACITY);
    GenerateSprite(text);
    AddLine({GetRimPoint(), mValuePoint}, E3MLINE_ARROW);
    // Converted at the depth of the value position, so the shoulder keeps its length on the screen
    // when the view is zoomed.
    const POINT3D textStart =
        mValuePoint + mTextDirection * measure::screen_to_model_distance(SHOULDER, mValuePoint,
                                                                         mCommandState->mScene);
    AddLine({mValuePoint, textStart});
    AddText(textStart, text, reversed);
    if (mDrawCircle) {
        std::vector<POINT3D> circle = DivideCircle(*mCommandState, mAnchor1, mNormal, mDirection1);
        circle.push_back(circle.front());
        AddLine(circle);
    }
    EndDisplay();
}
