// The light that falls on the corners of meshes, four at a time.
#pragma once

#include "MeshCopy.h"
#include "Texture.h"

#include <vector>

// Four points or directions.
struct POINTS {
    FLOAT4 x, y, z;
};

class LIGHTING
{
public:
    // The corners share a material; the colours are 0x00BBGGRR.
    struct FOUR {
        const MATERIALVALUES* material;
        POINTS points, normals; // in the world; of any length
        INT4 own;               // colours of the corners
        INT4 front, back;       // out
    };

    LIGHTING(const e3_COLLECTION* lights, bool hasHighlights, bool hasBackColors, e3_LENS& lens);

    void Light(FOUR& four) const;

private:
    void LightFour(FOUR& four) const;
    void AddHighlights(const FOUR& four, FLOAT4 (&front)[3], FLOAT4 (&back)[3]) const;
    void LightOne(FOUR& four, int i) const;

    struct PLAIN {
        bool isPoint;
        POINT3D place; // or, of a parallel light, the direction to it
        POINT3D color;

        POINTS From(const POINTS& points) const; // the directions to it
    };

    const e3_COLLECTION* const lights; // LIGHTCACHE*; null: nothing is lit
    const bool hasHighlights, hasBackColors;
    bool arePlain = true;
    std::vector<PLAIN> plain;
    const e3_VIEWDIRECTION toViewer;
    const bool isOrtho;
    const POINT3D eye;
};
