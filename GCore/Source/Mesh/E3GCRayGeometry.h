// Rays against boxes and triangles, and the distances between segments: what picking is made of.
// Plain functions without state. They write their results only on a hit, unless it says otherwise,
// and count distances along the ray in lengths of its direction.
#pragma once

#include "Math/E3GCPoint.h"

class MATRIX3D;
struct RAY3D;

// The front is the side to which (p[1] - p[0]) x (p[2] - p[0]) points.
struct TRAYTRI {
    _point3d p[3];
    unsigned int twosided = 0; // not 0: the back can be hit too
};

// One axis of BoxIntRay: narrows near and far to the part of the ray between min and max. False
// when the ray runs beside them.
bool box_tri_test(double min, double max, double origin, double direction, double& near,
                  double& far);

// Where the ray's line enters the box: behind the origin too, so this is only a quick first test.
bool BoxIntRay(const POINT3D& min, const POINT3D& max, const RAY3D& ray, _point3d& hit);

// How much larger things are in the world than in the space of their matrix; 1 for a matrix that
// squeezes them flat. A pick's tolerance is divided by it.
float GetScale(const MATRIX3D& world);

// An edge belongs to all of its triangles.
bool RayTriIntersect(const RAY3D* ray, const TRAYTRI* triangle, _point3d& hit);

// The same for a pick with tolerance. When the ray passes beside the triangle but near its bounds,
// the answer is false, hit is the nearest point of an edge and distance how far the ray misses it.
// In all other cases distance is 0.
bool RayTriIntersect2(const RAY3D* ray, const TRAYTRI* triangle, _point3d& hit, float tolerance,
                      float& distance);

// From the segment between a point in the triangle's plane and the ray's origin to
// the nearest edge.
bool PointTriangleDistance(const _point3d& point, const POINT3D& origin, const TRAYTRI* triangle,
                           _point3d& closest, float& distance);

// Between the segments p0-p1 and q0-q1; closest lies on the second. Parallel segments are measured
// between their middles. Always true.
bool LineLineDistance3D(const POINT3D& p0, const POINT3D& p1, const POINT3D& q0, const POINT3D& q1,
                        POINT3D& closest, float& distance);
