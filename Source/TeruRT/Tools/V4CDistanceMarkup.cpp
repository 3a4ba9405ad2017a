#include "Tools/V4CDistanceMarkup.h"

#include <cmath>

V4CTwoAnchorMarkup::V4CTwoAnchorMarkup(V4CMeasureCommandState* state,
                                       const V4CMeasurement& measurement)
    : V4CMeasureMarkup(state, measurement)
{
    mDirection1.Normalize();
    mDirection2.Normalize();
}

int V4CTwoAnchorMarkup::GetAnchors(POINT3D& first, POINT3D& second) const
{
    first = mAnchor1;
    second = mAnchor2;
    return 2;
}

void V4CPointPointMarkup::GenerateDisplay(bool reversed)
{
    char16_t text[TEXTCAPACITY + 1];
    SetupMeasureString(static_cast<float>(mValue), text, TEXTCAPACITY);
    const POINT2D size = GenerateSprite(text);
    const E3MLINE* const dimension = AddLine({mAnchor1, mAnchor2}, E3MLINE_ARROW, E3MLINE_ARROW);
    for (E3MPOINT* const end : dimension->knots)
        end->pointMode = 1;
    AddText(mValuePoint - mTextDirection * (0.5f * size.x) + mTextVertical * (0.5f * size.y), text,
            reversed);
    AddExtensionLine(mAnchor1, mAnchor2);
    EndDisplay();
}

POINT3D V4CLinearMarkup::FindEnd(const POINT3D& anchor, const POINT3D& direction) const
{
    const float square = Dot(direction, direction);
    if (!(square >= 1e-7))
        return mValuePoint;
    return anchor + direction * (Dot(mValuePoint - anchor, direction) / square);
}

void V4CLinearMarkup::GenerateDisplay(bool reversed)
{
    constexpr double ALONGLINE = 0.01; // of the cosine
    char16_t text[TEXTCAPACITY + 1];
    SetupMeasureString(static_cast<float>(mValue), text, TEXTCAPACITY);
    const POINT2D size = GenerateSprite(text);
    const POINT3D end1 = FindEnd(mAnchor1, mDirection1), end2 = FindEnd(mAnchor2, mDirection2);
    AddLeaderLines(end1, end2);
    AddLine({end1, end2}, E3MLINE_ARROW, E3MLINE_ARROW);
    const double cosine = Dot(mTextDirection, (end1 - end2).Normalize());
    const bool isOnLine = std::abs(std::abs(cosine) - 1) < ALONGLINE; // then it stands above it
    AddText(isOnLine ? mValuePoint + mTextVertical * (0.5f * size.y) : mValuePoint, text, reversed);
    AddExtensionLine(end1, end2);
    EndDisplay();
}
