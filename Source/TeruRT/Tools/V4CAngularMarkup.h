// The measurement that shows an angle.
#pragma once

#include "Tools/V4CMeasureMarkup.h"

// An arc between the legs through the value position, and leader lines that lead to its ends. The
// base's anchors are a point on each leg; its directions run along the legs, away from the vertex.
class V4CAngularMarkup final : public V4CMeasureMarkup
{
public:
    V4CAngularMarkup(V4CMeasureCommandState* state, const POINT3D& normal, const POINT3D& anchor1,
                     const POINT3D& direction1, const POINT3D& anchor2, const POINT3D& direction2,
                     const POINT3D& textDirection, const POINT3D& textVertical,
                     const POINT3D& valuePoint, double value, V4EUnits units, V4EEditType editType,
                     bool onTop);

    int GetMeasureType() const override { return 2; }
    int GetAnchors(POINT3D& first, POINT3D& second) const override;
    void GenerateDisplay(bool reversed) override;

private:
    POINT3D FindVertex() const;
    void GenerateArc(const POINT3D& start, const POINT3D& end, const POINT3D& centre,
                     float degrees);
};
