// The light that falls on the corners of meshes, four at a time.
#pragma once

#include "Four.h"
#include "GCore.h"

#include <vector>

// Four points or directions.
struct POINTS {
    FLOAT4 x, y, z;
};

inline uint32_t Word(const RColor& color) // 0x00BBGGRR
{
    return uint32_t(color.shown[0] | color.shown[1] << 8 | color.shown[2] << 16);
}

class LIGHTING
{
public:
    struct CORNERS {
        const MATERIALVALUES& material;
        POINTS points, normals; // in the world; normals of any length
        INT4 colors;            // of their own, 0x00BBGGRR like those below
    };
    struct COLORS {
        INT4 front, back;
    };

    // Without lights everything has the colour of its material. Without colours of their own, back
    // sides are lit like the front.
    LIGHTING(const e3_COLLECTION* lights, bool hasHighlights, bool hasBackColors, e3_LENS& lens);

    COLORS Light(const CORNERS& corners) const;

private:
    // A light that doesn't fade: a point, or a parallel one.
    struct PLAIN {
        bool isPoint;
        POINT3D place; // or the direction to a parallel one
        POINT3D color;

        POINTS From(const POINTS& points) const; // the directions to it
    };

    COLORS LightByPlain(const CORNERS& corners) const;
    void AddHighlights(const CORNERS& corners, const POINTS& normals, FLOAT4 (&front)[3],
                       FLOAT4 (&back)[3]) const;
    void LightOne(const CORNERS& corners, int i, COLORS& out) const;

    const e3_COLLECTION* const lights; // LIGHTCACHE*
    const bool hasHighlights, hasBackColors;
    std::vector<PLAIN> plain;
    bool areAllPlain = true;
    const e3_VIEWDIRECTION toViewer;
    const bool isOrtho;
    const POINT3D eye;
};
