// Small functions on points, boxes and planes that the scene shares with meshes, bones and the
// service object.
#pragma once

#include "Math/E3GCBox.h"

#include <algorithm>

struct ANGLEAXISex;
class MATRIX3D;

inline POINT3D Size(const BOX3D& box) { return box.IsEmpty() ? POINT3D() : box.max - box.min; }

inline float Largest(const POINT3D& size) { return std::max({size.x, size.y, size.z}); }

// Corner k takes x from max when bit 0 of k is set, y for bit 1, z for bit 2.
void GetBoundPoints(const POINT3D* min, const POINT3D* max, POINT3D* corners);

// Adds what a box takes up after the matrix; null moves nothing. An empty box adds nothing.
void AddBox(BOX3D& bounds, const BOX3D& box, const MATRIX3D* matrix);

void RotatePoints3d(const ANGLEAXISex* rotation, const POINT3D* from, POINT3D* to, int count);

// The unit normal (A, B, C) of a triangle, (b - a) x (c - a). D is 0, and in the second form that
// of the plane A x + B y + C z + D = 0. A triangle without area gives 1 for all of them, and false.
bool CalcABCD(const POINT3D* a, const POINT3D* b, const POINT3D* c, double& A, double& B, double& C,
              double& D);
bool _CalcABCD(const POINT3D* a, const POINT3D* b, const POINT3D* c, double& A, double& B,
               double& C, double& D);
bool CalcABCDf(const POINT3D* a, const POINT3D* b, const POINT3D* c, float& A, float& B, float& C);

// Whether the line between two projected points passes within 3 pixels of a screen point.
bool PointNearLine(const POINT3D& a, const POINT3D& b, const POINT2D& point);
