// Orientations for looking along a direction, and the angle of a 2D vector. View space: +Z runs
// from the eye to the target, +Y is the up direction made perpendicular to it, +X = Y x Z.
#pragma once

#include "Math/E3GCPoint.h"

class MATRIX3D;

// The world-to-view rotation for the direction target - origin; no translation. up is a vector from
// the coordinate origin, not from origin; up equal to origin means no roll.
void GetMatrixFromUpDir(MATRIX3D& m, const _point3d& origin, const _point3d& target,
                        const _point3d& up);
void GetMatrixFromUpDir(MATRIX3D& m, const POINT3D& origin, const POINT3D& target,
                        const POINT3D& up);

// Radians from +X towards +Y, and 0 for (0, 0).
double GetAngleByXY(double x, double y);   // -pi/2 to 3 pi/2
double p_GetAngleByXY(double x, double y); // above 0 to 2 pi: the positive X axis gives 2 pi
