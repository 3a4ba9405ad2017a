// The polar decomposition of an affine matrix: A = T F R U K U', with the translation T, the sign F
// of the determinant, the rotation R, and the scales K along the axes of U. The routines work in
// double and on column vectors, the transpose of a MATRIX3D; the way in is
// MATRIX3D::AffineDecompose.
#pragma once

#include "Math/E3GCQuat.h"

class MATRIX3D;

struct AFFINEPARTS {
    POINT3D t;   // translation
    QUAT q;      // rotation
    QUAT u;      // rotation of the axes along which k scales
    POINT3D k;   // scale factors
    float f = 1; // -1 when the matrix mirrors
};

struct HQUAT {
    double x = 0, y = 0, z = 0, w = 0;
};

struct HAFFINEPARTS {
    HQUAT t; // w = 0
    HQUAT q;
    HQUAT u;
    HQUAT k; // w = 1
    double f = 0;
};

// [row][column], the translation in column 3.
using HMATRIX = double[4][4];

void MtoH(const MATRIX3D* m, HMATRIX& h);
void Convert(const HAFFINEPARTS& h, AFFINEPARTS& a);
void Convert(const AFFINEPARTS& a, HAFFINEPARTS& h);

void decomp_affine(const HMATRIX& a, HAFFINEPARTS* parts);
void invert_affine(const HAFFINEPARTS* parts, HAFFINEPARTS* inverse);
float matrix_sign(const HMATRIX& m); // -1 when m mirrors, else 1

// m = q s with q orthogonal and s symmetric; answers a number with the sign of the determinant.
double polar_decomp(const HMATRIX& m, HMATRIX& q, HMATRIX& s);
// s = u k u': answers the scale factors k.
HQUAT spect_decomp(const HMATRIX& s, HMATRIX& u);
// The p that makes q p the smallest possible turn, with the scale factors reordered to match.
HQUAT snuggle(HQUAT q, HQUAT* k);

HQUAT Qt_(double x, double y, double z, double w);
HQUAT Qt_Conj(HQUAT q);
HQUAT Qt_Mul(HQUAT a, HQUAT b);
HQUAT Qt_Scale(HQUAT q, double s);
HQUAT Qt_FromMatrix(const HMATRIX& m);
