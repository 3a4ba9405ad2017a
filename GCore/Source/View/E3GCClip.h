// Clipping in camera space, before anything is projected: so nothing behind the eye or outside the
// view reaches the screen. Every point gets an outcode, a byte that tells which planes it lies
// outside of; the codes of many points combine into a clip result.
#pragma once

#include "Math/E3GCPoint.h"
#include "Mesh/E3GCRenderVertex.h"

enum CLIP_CODE : int {
    CLIP_CALLER = 0x01,    // never set or changed by the lens: the caller's own flag
    CLIP_USERPLANE = 0x02, // on the side that the scene's clip plane cuts away
    CLIP_FAR = 0x04,
    CLIP_NEAR = 0x08,
    CLIP_SIDE0 = 0x10, // left, right, and the pair of the vertical extent
    CLIP_SIDE1 = 0x20,
    CLIP_SIDE2 = 0x40,
    CLIP_SIDE3 = 0x80,
    CLIP_PLANES = 0xFE,

    // A clip result is 0 when all points are inside, CLIP_OUTSIDE when one plane has them all
    // outside, and otherwise the codes of all of them with CLIP_PARTLY.
    CLIP_OUTSIDE = 0x4000,
    CLIP_PARTLY = 0x8000,
};

// abc . p + d = 0. A point with a distance of 0 or more is inside.
struct PLANE3D {
    POINT3D abc;
    float d = 0;

    constexpr float Distance(const POINT3D& p) const { return Dot(abc, p) + d; }
};

// The plane through three points, with the normal (p0 - p2) x (p1 - p2) of unit length. False, and
// nothing written, when they lie on a line.
bool _CalcABCDf(const POINT3D& p0, const POINT3D& p1, const POINT3D& p2, POINT3D& abc, float& d);

// A corner of a polygon. What it carries beyond its position is interpolated where an edge is cut:
// always the colour, and then either attrib or the texture coordinates.
struct RVertex : RVert {
    float attrib[3] = {};
    float u = 0, v = 0;
    uint8_t red = 0, green = 0, blue = 0;
};

// Records are walked with a stride in bytes: an RVert may be the beginning of a larger one.
inline RVert* NextRecord(RVert* record, int stride)
{
    return reinterpret_cast<RVert*>(reinterpret_cast<char*>(record) + stride);
}

// Room for a triangle that is cut by all seven planes.
constexpr int CLIP_MAXVERTICES = 10;
