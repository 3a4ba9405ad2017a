// Measurements between two anchors, and the two that show a distance.
#pragma once

#include "Tools/V4CMeasureMarkup.h"

class V4CTwoAnchorMarkup : public V4CMeasureMarkup
{
public:
    V4CTwoAnchorMarkup(V4CMeasureCommandState* state, const V4CMeasurement& measurement);

    int GetAnchors(POINT3D& first, POINT3D& second) const override;
};

// Straight from point to point. The directions are unused.
class V4CPointPointMarkup final : public V4CTwoAnchorMarkup
{
public:
    using V4CTwoAnchorMarkup::V4CTwoAnchorMarkup;

    int GetMeasureType() const override { return 0; }
    void GenerateDisplay(bool reversed) override;
};

// Beside the points: leader lines run along the directions to a dimension line at the value.
class V4CLinearMarkup final : public V4CTwoAnchorMarkup
{
public:
    using V4CTwoAnchorMarkup::V4CTwoAnchorMarkup;

    int GetMeasureType() const override { return 1; }
    void GenerateDisplay(bool reversed) override;

private:
    POINT3D FindEnd(const POINT3D& anchor, const POINT3D& direction) const; // beside the value
};
