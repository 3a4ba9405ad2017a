// Gives the colour of a facet anywhere on the screen.
#pragma once

#include "Raster.h"

class SHADER
{
public:
    explicit SHADER(const FACET& facet);

    // In pixels. Red, green, blue, and the opacity; all 0 to 255.
    FLOAT4 At(float x, float y) const;

private:
    // Four values that change evenly on the screen.
    struct PLANE {
        FLOAT4 first, right, down; // in the facet's first corner, and from pixel to pixel

        PLANE() = default;
        PLANE(const SLOPES& slopes, FLOAT4 a, FLOAT4 b, FLOAT4 c)
            : first(a), right(slopes.Right(b - a, c - a)), down(slopes.Down(b - a, c - a))
        {
        }
        FLOAT4 At(float x, float y) const { return first + right * x + down * y; }
    };

    FLOAT4 GetPlaces(const VERTEX& corner) const; // in both maps, colour first

    const SURFACE* surface;
    float firstX, firstY;                       // the first corner
    bool isMapped;                              // by pictures or dashes
    PLANE color, places;                        // times the scale, which comes last in the colour
    float colorDensity = 0, opacityDensity = 0; // of the maps, where the scale is 1
};
