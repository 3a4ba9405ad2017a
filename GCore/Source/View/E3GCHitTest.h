// Picking. The caller fills a fresh e3_HITTEST with the screen point, the flags and, if it likes,
// a viewport, a tolerance and a list for all hits, and calls the scene's GetObjectFromPoint. The
// record travels through the node tree, and every object tests the ray against its geometry.
//
// A candidate counts only when it is strictly nearer than the current hit: the object then writes
// depth, index, kind and what else it knows, and answers true; the node tree fills in the node.
#pragma once

#include "E3Types.h"
#include "Math/E3GCPoint.h"

class e3_COLLECTION;
class e3_NODE;
class e3_VIEWPORT;

struct RAY3D {
    _point3d origin;    // the eye, for a perspective lens
    _point3d direction; // unit length
};

// Codes of e3_HITTESTITEM::kind. Each sort of object has its own, and index counts within them.
enum e3_HITKIND : uint16_t {
    e3_HITKIND_OBJECT = 0, // index 0

    e3_HITKIND_MESHPOINT = 1, // the item ids of points and lines
    e3_HITKIND_MESHLINE = 201,
    e3_HITKIND_MESHTRIANGLE = 299, // index: a triangle of the triangulation

    e3_HITKIND_SPRITELABEL = 1, // index unchanged
    e3_HITKIND_SPRITEPOINT = 2,
    e3_HITKIND_SPRITELINE = 3,

    e3_HITKIND_ICON = 1, // of a light or a camera; index 1

    e3_HITKIND_WIDGET = 0x8000, // index: e3_WIDGETPART
};

// The depth of a record without a hit: a float widened, since objects store rounded depths.
constexpr double e3_NOHIT = 1e38f;

struct e3_HITTESTITEM {
    e3_NODE* node = nullptr; // null: no hit
    int index = -1;          // element of the object that was hit; -1: none
    uint16_t kind = 0;       // e3_HITKIND
    double depth = e3_NOHIT; // from the origin of the world ray, in world units
    POINT3D point;           // in the world
    POINT3D normal;          // of the surface, where the object knows one
    e3_WORD faceData = 0;    // the material reference of a mesh's face
};

enum e3_HITFLAG : uint32_t {
    e3_HIT_RENDERABLES = 0x01,
    e3_HIT_LIGHTS = 0x02,
    e3_HIT_CAMERAS = 0x04,
    e3_HIT_BONES = 0x08,
    e3_HIT_SPRITES = 0x10,     // and measurement markups
    e3_HIT_TREE = 0xFF,        // with none of these bits only widgets are tested
    e3_HIT_LABELONLY = 0x200,  // a sprite tests its label alone; the node tree tests nothing
    e3_HIT_WIDGETS = 0x400,    // of the selected nodes; one that is hit wins over all objects
    e3_HIT_COLLECT = 0x800,    // every hit goes into hits, when there is such a list
    e3_HIT_TOLERANCE = 0x1000, // meshes are hit within tolerance, which the caller gives in pixels
};

struct e3_HITTEST {
    e3_COLLECTION* hits = nullptr;   // e3_HITTESTITEM, made with new; the caller deletes them
    e3_VIEWPORT* viewport = nullptr; // null: the scene fills in its active one
    uint32_t flags = 0;              // e3_HITFLAG
    float x = 0, y = 0;              // the screen point in pixels
    RAY3D ray;                       // in the world
    RAY3D localRay;                  // in the space of testNode's object
    float tolerance = 0;             // in world units once the scene has prepared the pick
    e3_HITTESTITEM hit;              // the nearest; when collecting: of this object
    e3_NODE* testNode = nullptr;
    bool showHidden = false;    // whether faces of testNode that are turned away can be hit
    float missDistance = 1e22f; // the smallest distance by which the ray passed a triangle
};

// The lens hits lines and points that lie a few pixels beside the ray: in a cone around it.
class e3_PICKCONE
{
public:
    explicit e3_PICKCONE(const e3_HITTEST& pick);

    double RadiusAt(double distance) const { return start + growth * distance; }

private:
    double start = 0, growth = 0; // of the radius, in the world
};

// Closes a hit when all are collected: appends a copy with its node and clears the current hit, so
// that the next object competes with none.
void AddZListItem(e3_HITTEST* hit, e3_NODE* node);

// The closest points of the lines p1-p2 and p3-p4: pa = p1 + mua (p2 - p1), pb = p3 + mub (p4 -
// p3). False, and nothing written, for parallel lines or a line of two equal points.
bool LineToLineDistance(const _point3d& p1, const _point3d& p2, const _point3d& p3,
                        const _point3d& p4, _point3d* pa, _point3d* pb, double* mua, double* mub);

double NormalizeAngle(double angle); // radians into 0 to 2 pi, both included
