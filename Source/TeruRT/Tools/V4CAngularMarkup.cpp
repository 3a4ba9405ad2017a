#include "Tools/V4CAngularMarkup.h"

#include "Tools/V4CMeasureCommandState.h"
#include "Tools/V4CMeasureGeometry.h"

#include <cmath>
#include <numbers>

// Where the legs cross in the plane of the measurement; halfway between legs that are parallel.
POINT3D V4CAngularMarkup::FindVertex() const
{
    const POINT3D y = Cross(mNormal, mDirection1).Normalize(), x = Cross(y, mNormal);
    const auto flatten = [&](const POINT3D& point) {
        return POINT3D(Dot(point - mAnchor1, x), Dot(point - mAnchor1, y), 0);
    };
    const POINT3D start1, end1 = flatten(mAnchor1 + mDirection1), start2 = flatten(mAnchor2),
                          end2 = flatten(mAnchor2 + mDirection2);
    POINT3D vertex;
    if (!measure::line_line_intersection_2d(start1, end1, start2, end2, &vertex))
        vertex = (start1 + end1 + start2 + end2) * 0.25f;
    return mAnchor1 + x * vertex.x + y * vertex.y;
}

void V4CAngularMarkup::GenerateDisplay(bool reversed)
{
    constexpr double ACUTE = 1e-5; // cosine
    char16_t text[TEXTCAPACITY + 1];
    SetupValueString(mValue, mCommandState->mDegreesString, text, TEXTCAPACITY);
    const POINT2D size = GenerateSprite(text);
    const POINT3D vertex = FindVertex();
    const float radius = (mValuePoint - vertex).Length();
    const POINT3D end1 = vertex + mDirection1 * radius, end2 = vertex + mDirection2 * radius;
    AddLeaderLines(end1, end2);
    GenerateArc(end1, end2, vertex, static_cast<float>(mValue));

    POINT3D position = mValuePoint;
    if (Dot(mDirection1, mDirection2) > ACUTE && Dot(mDirection1, mTextVertical) < 0)
        position -= mTextVertical * size.y;
    AddText(position, text, reversed);
    AddExtensionLine(end1, end2);
    EndDisplay();
}

// Arrowheads point from the first to the last point of their line, so they have lines of their own:
// the first and the last step of the arc.
void V4CAngularMarkup::GenerateArc(const POINT3D& start, const POINT3D& end, const POINT3D& centre,
                                   float degrees)
{
    constexpr int FEWEST = 25, MOST = 100; // steps
    constexpr double SAGITTA = 1;          // model units
    constexpr float STRAIGHT = 1e-5f;      // sine
    const double whole = degrees * std::numbers::pi / 180;
    const POINT3D along = start - centre;
    const float square = Dot(along, along);
    POINT3D axis = Cross(along, end - centre);
    if (!(axis.Length() > STRAIGHT * square)) {
        if (degrees < 90 || square == 0)
            return; // both legs run the same way
        // Half a turn, on the side of the value.
        axis = Dot(Cross(along, mValuePoint - centre), mNormal) < 0 ? -mNormal : mNormal;
    }
    const POINT3D across = Cross(axis.Normalize(), along);

    int steps = FEWEST;
    double part = whole;
    do {
        ++steps;
        part /= 2;
    } while (std::sqrt(square) * (1 - std::cos(part)) > SAGITTA && steps < MOST);
    std::vector<POINT3D> points;
    for (int i = 0; i <= steps; ++i) {
        const double turn = whole * i / steps;
        points.push_back(centre + along * float(std::cos(turn)) + across * float(std::sin(turn)));
    }
    AddLine({points[0], points[1]}, E3MLINE_ARROW);
    AddLine({points.begin(), points.end() - 1});
    AddLine({points.end() - 2, points.end()}, 0, E3MLINE_ARROW);
}
