// Triangulation of flat polygons, and the overlap of triangles and boxes. The service object offers
// both (E3CApi.h: Triangulate2d, Triangulate, TriBoxOverlap); the tesselator behind them is a
// module.
#pragma once

#include "Graph/E3GCInterface.h"
#include "Math/E3GCPoint.h"

// The triangles of one call form a list. They belong to who made them, and last until the next
// call.
struct e3_TRIANGLE {
    uint32_t vertices[3] = {};
    e3_TRIANGLE* next = nullptr;
    uint8_t edges = 0; // bit k: the edge from vertex k to the next one lies on the outline
};

enum E3_TRIANGULATE : uint32_t {
    E3_TRIANGULATE_POSITIONS = 0x1,    // vertices are places in the index array, not points
    E3_TRIANGULATE_NOFALLBACK = 0x100, // give up on polygons without a plane
};

// The class name is "polygon_tesselator". It may add no points: vertices are places in the array.
class e3_TESSELATOR : public e3_EXTENSION
{
public:
    // The outline comes first, then the holes. Answers E3_OUTOFMEMORY, or what it likes.
    virtual E3RESULT Tesselate(const _point2d* points, const uint32_t* sizes, uint32_t holes,
                               uint32_t* triangleCount, e3_TRIANGLE** triangles) = 0;
};

// Both take the box as its centre and half its size; touching counts.
bool planeBoxOverlap(const float normal[3], float d, const float maxbox[3]);
bool triBoxOverlap(const float boxcenter[3], const float boxhalfsize[3],
                   const float triverts[3][3]);
