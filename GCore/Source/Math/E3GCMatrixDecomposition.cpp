// Taking matrices apart: translation, Euler angles, scale, shear and perspective; or the polar
// parts.
#include "Math/E3GCAffine.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCEuler.h"
#include "Math/E3GCMatrix3d.h"

#include <cmath>

// The rows of the 3x3 part are made orthogonal one after the other: what is taken away is the
// shear, and the lengths are the scales.
bool MATRIX3D::Decompose(POINT3D* t, POINT3D* r, POINT3D* s, POINT3D* shear, POINT4D* persp) const
{
    if (m[3][3] == 0)
        return false;
    MATRIX3D whole = *this;
    for (auto& row : whole.m)
        for (double& element : row)
            element /= m[3][3];
    MATRIX3D affine = whole;
    affine.m[0][3] = affine.m[1][3] = affine.m[2][3] = 0;
    affine.m[3][3] = 1;
    if (affine.Det() == 0)
        return false;

    POINT4D perspective;
    const double side[4] = {whole.m[0][3], whole.m[1][3], whole.m[2][3], whole.m[3][3]};
    if (side[0] != 0 || side[1] != 0 || side[2] != 0) {
        MATRIX3D inverse;
        inverse.Invert(affine);
        double product[4] = {};
        for (int i = 0; i < 4; ++i)
            for (int k = 0; k < 4; ++k)
                product[i] += inverse.m[i][k] * side[k];
        perspective = {static_cast<float>(product[0]), static_cast<float>(product[1]),
                       static_cast<float>(product[2]), static_cast<float>(product[3])};
    }

    const auto rowOf = [&](int i) {
        return _point3d(affine.m[i][0], affine.m[i][1], affine.m[i][2]);
    };
    const auto unit = [](const _point3d& v, double length) { return length ? v / length : v; };
    _point3d r0 = rowOf(0), r1 = rowOf(1), r2 = rowOf(2);

    _point3d scale, shears;
    scale.x = r0.Length();
    r0 = unit(r0, scale.x);
    shears.x = Dot(r0, r1);
    r1 -= r0 * shears.x;
    scale.y = r1.Length();
    r1 = unit(r1, scale.y);
    shears.x /= scale.y;

    shears.y = Dot(r0, r2);
    r2 -= r0 * shears.y;
    shears.z = Dot(r1, r2);
    r2 -= r1 * shears.z;
    scale.z = r2.Length();
    r2 = unit(r2, scale.z);
    shears.y /= scale.z;
    shears.z /= scale.z;

    if (Dot(r0, Cross(r1, r2)) < 0) {
        scale = -scale;
        r0 = -r0;
        r1 = -r1;
        r2 = -r2;
    }

    _point3d angles;
    angles.y = asin(std::fmax(-1, std::fmin(1, -r0.z)));
    if (cos(angles.y) != 0) {
        angles.x = atan2(r1.z, r2.z);
        angles.z = atan2(r0.y, r0.x);
    } else {
        angles.x = atan2(-r2.x, r1.y);
    }

    if (t)
        *t = POINT3D(rowOf(3));
    if (r)
        *r = POINT3D(angles);
    if (s)
        *s = POINT3D(scale);
    if (shear)
        *shear = POINT3D(shears);
    if (persp)
        *persp = perspective;
    return true;
}

void MATRIX3D::GetRotate(POINT3D& euler) const
{
    Decompose(nullptr, &euler, nullptr, nullptr, nullptr);
}

POINT3D MATRIX3D::GetScale() const
{
    POINT3D scale;
    Decompose(nullptr, nullptr, &scale, nullptr, nullptr);
    return scale;
}

POINT3D MATRIX3D::GetEulerAngles(int order) const
{
    HMATRIX h;
    MtoH(this, h);
    const EULERANGLES angles = Eul_FromHMatrix(h, convEulTypes(order));
    return POINT3D(_point3d(angles.x, angles.y, angles.z));
}

// --- Polar parts

void MATRIX3D::AffineDecompose(AFFINEPARTS& parts) const
{
    HMATRIX h;
    HAFFINEPARTS wide;
    MtoH(this, h);
    decomp_affine(h, &wide);
    Convert(wide, parts);
    parts.q.Invert(); // h is for column vectors
}

void MATRIX3D::AffineCompose(const AFFINEPARTS& parts)
{
    SetScale(parts.k);
    if (parts.f < 0)
        Scale(POINT3D(-1, -1, -1));
    Rotate(parts.q);
    Offset(parts.t);
}

void MATRIX3D::GetRotate(QUAT& q) const
{
    AFFINEPARTS parts;
    AffineDecompose(parts);
    q = parts.q;
}

void MATRIX3D::GetRotate(ANGLEAXIS& r) const { r = ANGLEAXIS(*this); }

float MATRIX3D::Sign() const
{
    HMATRIX h;
    MtoH(this, h);
    return matrix_sign(h);
}

bool MATRIX3D::IsFlipped() const
{
    const auto row = [this](int i) { return POINT3D(_point3d(m[i][0], m[i][1], m[i][2])); };
    return Dot(Cross(row(0), row(1)), row(2)) < 0;
}

void MtoH(const MATRIX3D* m, HMATRIX& h)
{
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column)
            h[row][column] = m->m[column][row];
}

namespace
{

POINT3D Narrow(const HQUAT& q) { return POINT3D(_point3d(q.x, q.y, q.z)); }

QUAT NarrowQuat(const HQUAT& q)
{
    return {static_cast<float>(q.x), static_cast<float>(q.y), static_cast<float>(q.z),
            static_cast<float>(q.w)};
}

} // namespace

void Convert(const HAFFINEPARTS& h, AFFINEPARTS& a)
{
    a = {Narrow(h.t), NarrowQuat(h.q), NarrowQuat(h.u), Narrow(h.k), static_cast<float>(h.f)};
}

void Convert(const AFFINEPARTS& a, HAFFINEPARTS& h)
{
    h = {{a.t.x, a.t.y, a.t.z, 0},
         {a.q.x, a.q.y, a.q.z, a.q.w},
         {a.u.x, a.u.y, a.u.z, a.u.w},
         {a.k.x, a.k.y, a.k.z, 0},
         a.f};
}
