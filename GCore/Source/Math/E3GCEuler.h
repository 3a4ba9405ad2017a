// Euler angles in all 24 axis orders. The engine names an order by the index of its axis sequence,
// plus a flag for axes that turn with the body; the routines below use a packed code of their own,
// which convEulTypes gives. Their matrices are for column vectors: the transpose of a MATRIX3D.
#pragma once

#include "Math/E3GCAffine.h"

// Static (world) axes; the first letter turns first.
enum e3_EULERORDER : int {
    e3_EULER_XYZ = 0,
    e3_EULER_XYX = 1,
    e3_EULER_XZY = 2,
    e3_EULER_XZX = 3,
    e3_EULER_YZX = 4,
    e3_EULER_YZY = 5,
    e3_EULER_YXZ = 6,
    e3_EULER_YXY = 7,
    e3_EULER_ZXY = 8,
    e3_EULER_ZXZ = 9,
    e3_EULER_ZYX = 10,
    e3_EULER_ZYZ = 11,
    e3_EULER_ROTATING = 0x100, // added: the axes turn with the body
};

// Angles about the first, second and third axis of the order, and the packed order code.
struct EULERANGLES {
    double x = 0, y = 0, z = 0;
    double order = 0;
};

int convEulTypes(int code); // an unknown sequence counts as XYZ with static axes

EULERANGLES Eul_(float a1, float a2, float a3, int order);
HQUAT Eul_ToQuat(EULERANGLES angles);
void Eul_ToHMatrix(EULERANGLES angles, HMATRIX& m);
EULERANGLES Eul_FromHMatrix(const HMATRIX& m, int order);
EULERANGLES Eul_FromQuat(HQUAT q, int order);
