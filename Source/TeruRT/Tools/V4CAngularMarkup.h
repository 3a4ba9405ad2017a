// The measurement that shows an angle.
#pragma once

#include "Tools/V4CDistanceMarkup.h"

// An arc between the legs through the value position, and leader lines that lead to its ends. The
// base's anchors are a point on each leg; its directions run along the legs, away from the vertex.
class V4CAngularMarkup final : public V4CTwoAnchorMarkup
{
public:
    using V4CTwoAnchorMarkup::V4CTwoAnchorMarkup;

    int GetMeasureType() const override { return 2; }
    void GenerateDisplay(bool reversed) override;

private:
    POINT3D FindVertex() const;
    void GenerateArc(const POINT3D& start, const POINT3D& end, const POINT3D& centre,
                     float degrees);
};
