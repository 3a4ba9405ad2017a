// The geometry cache of a mesh: what drawing, lighting and picking need and what the mesh
// derives from its items on request. Here are the records of the cache and the words that name
// its parts. Render drivers and the snapping tools read the records; where a function asks for
// their stride, it is sizeof.
#pragma once

#include "E3Types.h"
#include "Foundation/E3GCMemory.h"
#include "Math/E3GCPoint.h"

class e3_MATERIAL;

// An array of the cache. New elements hold anything: whoever makes the array fills them all, on
// many cores. Making one throws when memory ends.
struct RFree {
    void operator()(void* memory) const { free(memory); }
};
template<class Record> using RArray = std::unique_ptr<Record[], RFree>;

template<class Record> RArray<Record> MakeRArray(size_t count)
{
    static_assert(std::is_trivially_copyable_v<Record>);
    void* const memory = e3AllocLarge(count * sizeof(Record));
    return RArray<Record>(memory ? static_cast<Record*>(memory) : throw std::bad_alloc());
}

// Parts of the cache. A request names what is needed, a mesh's cacheflags what is valid, a flush
// what a change has spoiled.
enum e3_CACHE : uint32_t {
    e3_CACHE_TRIANGLES = 0x1,
    e3_CACHE_FACETCOLORS = 0x2,
    e3_CACHE_FACETHIGHLIGHTS = 0x4,
    e3_CACHE_EDGES = 0x8,
    e3_CACHE_RENDERVERTICES = 0x10,
    e3_CACHE_SCREENPOINTS = 0x20,
    e3_CACHE_MATERIALS = 0x40, // the list of used materials
    e3_CACHE_VERTEXCOLORS = 0x80,
    e3_CACHE_VERTEXHIGHLIGHTS = 0x100,
    e3_CACHE_BOUNDS = 0x200,
    e3_CACHE_VISIBILITY = 0x400,
    e3_CACHE_TRIANGLENORMALS = 0x800,
    e3_CACHE_VERTEXNORMALS = 0x1000,
    e3_CACHE_SILHOUETTE = 0x2000,    // which edges part what is seen from what is turned away
    e3_CACHE_CREASES = 0x4000,       // which edges are sharp
    e3_CACHE_EVALUATEDMESH = 0x8000, // of a modifier; meshes have none

    // What a change spoils.
    e3_CACHE_ALL = 0x3FFFFF,
    e3_CACHE_ONPOINTS = 0xBFA6, // points moved
    e3_CACHE_ONMATRIX = 0x3DA6, // the world matrix changed
    e3_CACHE_ONCAMERA = 0x25A6,
    e3_CACHE_ONLIGHT = 0x186, // a light or a colour changed
};

// Options of a request.
enum e3_CACHEOPTION : uint32_t {
    e3_CACHE_TWOSIDED = 0x00400000,       // colours of the back sides too
    e3_CACHE_TINTSELECTED = 0x00800000,   // mixes SCENE_COLOR_TINT into the materials
    e3_CACHE_TINTCAD = 0x01000000,        // mixes RENDER::extraColors into them
    e3_CACHE_FLATBACKGROUND = 0x02000000, // facets take the background colour instead of light
    e3_CACHE_OFFSCREEN = 0x04000000,      // screen points even for a mesh out of view
    e3_CACHE_HIGHLIGHTS = 0x08000000,
    e3_CACHE_SMOOTH = 0x10000000,
    e3_CACHE_DRAWING = 0x20000000,      // a mesh out of view needs nothing
    e3_CACHE_DRIVERLIGHTS = 0x80000000, // the driver transforms and lights: no colours, and while
                                        // drawing everything stays in the object's space
};

// A projected vertex. The lens writes it; larger records may begin with one. For drivers without
// DRIVER_CAPS_FLOATSCREEN the projection leaves int32_t bits in x, y and z.
struct RVert : POINT3D {
    uint8_t clip = 0; // outcode in bits 1 to 7; bit 0 belongs to the caller
};

enum RTRI_FLAG : uint8_t {
    RTRI_EDGES = 0x07,  // bit k: the side from corner k to the next is an edge of the face
    RTRI_FACING = 0x40, // turned to the viewer
    RTRI_EDGEON = 0x80, // seen from the side
};

// A triangle of the triangulation.
struct RTri {
    uint32_t face = 0;   // the face it belongs to
    uint8_t flags = 0;   // RTRI_FLAG
    uint32_t rv[3] = {}; // the corners' entries in rverts; 0 before smoothing
};

// A render vertex: a point with one of the normals that smoothing gave it.
struct RNormal {
    POINT3D* normal = nullptr; // unit length, in the mesh's vnormals
    uint32_t point = 0;
};

enum REDGE_FLAG : uint8_t {
    REDGE_SILHOUETTE = 0x4,
    REDGE_CREASE = 0x8,
};

struct REdge {
    static constexpr uint32_t NoTriangle = 0xFFFFFFFF;

    uint32_t tri1 = NoTriangle;
    uint32_t tri2 = NoTriangle; // of a border
    uint8_t corner1 = 0;        // of tri1 (0 to 2), at the end with the lower point index
    uint8_t corner2 = 0;        // of tri1 too, at the other end
    uint8_t flags = 0;          // REDGE_FLAG
};

// Red, green, blue.
struct RColor {
    uint8_t base[3] = {};  // lit, without highlights
    uint8_t shown[3] = {}; // with them: what is drawn
};

// The colour of a render vertex.
struct RVertColor {
    e3_MATERIAL* material = nullptr;
    RColor color;
    uint8_t lightMask = 0; // bit k: light k of the scene's light cache reaches it
};

// The directions in which u and v grow on a triangle: unit vectors, or both zero.
struct RTriTangent {
    POINT3D tangent;
    POINT3D binormal;
};
