// The points and lines of a sprite's markup. The sprite owns them: AddKnot, AddAnchor and AddLine
// make them, RemovePoint and RemoveLine take them away. The line knots and references that name a
// removed point become null.
#pragma once

#include "E3Types.h"
#include "Graph/E3GCPointer.h"
#include "Math/E3GCPoint.h"

#include <vector>

class e3_NODE;

// A point is an anchor or a knot. An anchor stays glued to a triangle of its node's mesh. A knot
// stands at localPos or, with the offset bit, at that distance from its reference point.
enum E3MPOINT_FLAG : uint32_t {
    E3MPOINT_ANCHOR = 0x1,
    E3MPOINT_OFFSET = 0x2, // localPos is a vector: it turns with the node but keeps its length
    E3MPOINT_HANDLE = 0x4, // counts for the centre, where the label sits; moves with the label
    E3MPOINT_BYLINE = 0x8, // its line places it
};

// Anyone may change the anchor bit (measurement markups clear it, files bring their own), so both
// kinds have all fields.
struct E3MPOINT {
    POINT3D worldPos;            // written by TSPRITE::UpdatePoint
    POINT3D color{1, 1, 1};      // red, green, blue, 0 to 1
    uint32_t pointFlags = 0;     // E3MPOINT_FLAG
    e3_LINK<e3_NODE> attachNode; // localPos is in its space; null: in the world
    uint32_t pointMode = 0;      // 1: drawn as a ball
    POINT3D localPos;

    E3MPOINT* reference = nullptr; // of a knot; a dragged knot moves around it. Not owned

    // Of an anchor: the points of its triangle in the node's mesh, and its barycentric place there.
    // The first is -1 when it is on no triangle.
    uint32_t itemIndex[3] = {};
    POINT3D weights;
};
using E3MARKNOT = E3MPOINT;
using E3MARKANCHOR = E3MPOINT;

// What is drawn at an end of a line, by bits.
enum E3MLINE_MARKER : uint32_t {
    E3MLINE_BALL = 0x01,
    E3MLINE_CIRCLE = 0x02,   // the line starts at its edge
    E3MLINE_ARROW = 0x08,    // along the line, towards its other end
    E3MLINE_ARROWOUT = 0x10, // the other way
    E3MLINE_STUB = 0x20,     // continues the line by a tenth
};

enum E3MLINE_FLAG : uint32_t {
    E3MLINE_MIRROR = 0x1, // of three knots: the third mirrors the first through the second
};

// A polyline through its explicit points or, without any, through the points in its knots.
class E3MLINE final
{
public:
    // Both keep the first entries; new ones are null, or the origin. The answer is always true.
    virtual bool SetNumKnots(int count);
    virtual bool SetNumPoints(int count);

    int CountVertices() const;
    const POINT3D* GetVertex(int index) const; // in the world; null for an empty knot

    std::vector<E3MPOINT*> knots; // of the same sprite; not owned, may be null
    std::vector<POINT3D> points;  // in the world
    POINT3D lineColor{1, 1, 1};   // red, green, blue, 0 to 1
    uint32_t lineFlags = 0;       // E3MLINE_FLAG
    uint32_t startMarker = 0;     // E3MLINE_MARKER
    uint32_t endMarker = 0;
    POINT3D markerSize{1, 1, 1}; // x and y size an arrow's head, x also a circle
    float lineWidth = 0;         // for the render driver; 0: the usual one
};
