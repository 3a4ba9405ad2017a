// The record with which modules get the geometry of a scene object in a form that suits them:
// faces of limited size, meshes of limited size, one mesh a material, welded vertices. Fill it in,
// call the object's Convert and, when that answers true, read the result and call PostConvert,
// which takes it back; whoever keeps a mesh adds a reference before. Clear results and result
// before the next use.
#pragma once

#include "E3Types.h"

class e3_COLLECTION;
class e3_MESH;
class e3_OBJECT;
class MATRIX3D;

enum e3_CONVERTFLAG : uint32_t {
    e3_CONVERT_HOLES = 0x1,        // keep polygons with holes that aren't above maxfacesize
    e3_CONVERT_DROPUNUSED = 0x4,   // points that no face uses; not with WELDED
    e3_CONVERT_SKINPOINTS = 0x8,   // set by a skin for its own use
    e3_CONVERT_MAPTEXTURES = 0x10, // texture coordinates go through the material's map
    e3_CONVERT_WELDED = 0x20,      // one list of vertices that carry all their values
    e3_CONVERT_NORMALS = 0x40,
    e3_CONVERT_TEXTURES = 0x80, // texture channel 0
    e3_CONVERT_SMOOTHGROUPS = 0x100,
    e3_CONVERT_TRANSFORM = 0x200,    // points go through matrix
    e3_CONVERT_LINES = 0x800,        // not with WELDED
    e3_CONVERT_SOURCEFACES = 0x1000, // these four give the results the items of the same names
    e3_CONVERT_SOURCECORNERS = 0x2000,
    e3_CONVERT_SOURCETRIANGLES = 0x4000,
    e3_CONVERT_SOURCEPOINTS = 0x8000,
    e3_CONVERT_SKINS = 0x10000,       // a skin stays a skin over a converted mesh
    e3_CONVERT_ALLTEXTURES = 0x20000, // every texture channel
    e3_CONVERT_COLORS = 0x40000,
    e3_CONVERT_CAGES = 0x80000, // a subdivided object gives its cage
    e3_CONVERT_DROPDEGENERATE = 0x100000,
};

enum e3_CONVERTLINES : int {
    e3_CONVERTLINES_WHOLE = 0,
    e3_CONVERTLINES_SEGMENTS = 2, // of two points each
};

struct e3_CONVERT {
    uint32_t size = sizeof(e3_CONVERT);
    e3_COLLECTION* results = nullptr; // out: two or more e3_OBJECT*
    e3_OBJECT* result = nullptr;      // out: the only one, a mesh or, with SKINS, a skin
    int maxfacesize = 0;              // larger faces become triangles; 0: all do
    int maxfaces = 0;                 // each mesh has fewer; 0: any number. Only with WELDED,
                                      // like maxpoints
    int bymaterial = 0;               // not 0: one mesh a material
    int maxpoints = 0;
    int linemode = 0;           // e3_CONVERTLINES
    MATRIX3D* matrix = nullptr; // to the world
    uint32_t flags = 0;         // e3_CONVERTFLAG; the conversion may add some
    void* state = nullptr;      // the conversion's own until PostConvert
};

// What an object that converts through a mesh of its own puts in front of state, so that
// PostConvert finds the mesh. It is made with new.
struct e3_CONVERTSTEP {
    e3_MESH* mesh;
    void* state; // what was there before
};
