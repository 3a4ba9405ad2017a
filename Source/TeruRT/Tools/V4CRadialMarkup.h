// The measurement that shows a radius.
#pragma once

#include "Tools/V4CMeasureMarkup.h"

// An arrow at the rim, a line outwards to the value position, and from there a shoulder to the
// text. The base's first anchor is the centre; its first direction and its second anchor are points
// of the circle.
class V4CRadialMarkup final : public V4CMeasureMarkup
{
public:
    V4CRadialMarkup(V4CMeasureCommandState* state, const V4CMeasurement& measurement,
                    bool drawCircle)
        : V4CMeasureMarkup(state, measurement), mDrawCircle(drawCircle)
    {
    }

    int GetMeasureType() const override { return 3; }
    int GetAnchors(POINT3D& first, POINT3D& second) const override; // the rim, under the value
    void GenerateDisplay(bool reversed) override;

private:
    POINT3D GetRimPoint() const;

    const bool mDrawCircle; // it has no edge of the model to show it
};

// Points all around a circle, so dense that it looks round in the view.
std::vector<POINT3D> DivideCircle(const V4CMeasureCommandState& state, const POINT3D& centre,
                                  const POINT3D& normal, const POINT3D& point);
