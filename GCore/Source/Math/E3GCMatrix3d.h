// The engine's transforms. Points are row vectors (p' = p x M): rows 0 to 2 are the images of the
// axes, row 3 is the translation, and in A x B the transform A acts first. Angles are radians, and
// a positive one turns +Y towards +Z (about X), +Z towards +X (about Y), +X towards +Y (about Z).
// Column 3 is (0, 0, 0, 1); point transforms never read it, so nothing is divided by w.
#pragma once

#include "Math/E3GCPoint.h"

struct AFFINEPARTS;
struct ANGLEAXIS;
struct ANGLEAXISex;
class e3_STREAM;
struct QUAT;

class MATRIX3D
{
public:
    double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    constexpr MATRIX3D() = default;

    // n = 16: row by row. n = 12: three values a row, column 3 as in the identity. Any other count
    // gives the identity.
    constexpr MATRIX3D(const float* v, int n) { Assign(v, n); }
    constexpr MATRIX3D(const double* v, int n) { Assign(v, n); }

    // These replace the whole matrix.
    constexpr MATRIX3D& IdentityMatrix() { return *this = MATRIX3D(); }
    void SetTranslate(const POINT3D& t);
    void SetTranslate(const _point3d& t);
    void SetScale(const POINT3D& k);
    void SetRotateX(double angle);
    void SetRotateY(double angle);
    void SetRotateZ(double angle);
    void SetRotate(const POINT3D& euler);                  // about X, then Y, then Z
    void SetRotateYPW(float yaw, float pitch, float roll); // roll about Z, pitch X, yaw Y
    void SetRotate(const QUAT& q);                         // q is taken as it is, not normalised
    void SetRotate(const ANGLEAXIS& r); // the axis may have any length; zero counts as +Z
    void SetRotate(const ANGLEAXISex& r);
    void SetRotate(const _point3d& axis, double angle);
    void SetRotate(const _point3d& center, const _point3d& axis, double angle);

    // These act after the transform that is there: this = this x ...
    void Transform(const MATRIX3D& b); // b may be this matrix
    void Rotate(const POINT3D& euler);
    void RotateX(float angle);
    void RotateY(float angle);
    void RotateZ(float angle);
    void Rotate(const QUAT& q);
    void Rotate(const ANGLEAXIS& r);
    void Rotate(const ANGLEAXISex& r);
    void Scale(const POINT3D& k);

    void MoveTo(const POINT3D& t); // sets the translation
    void Offset(const POINT3D& t); // adds to it
    void NoTranslate();
    void NoScale();  // normalises the rows of the 3x3 part
    void NoRotate(); // keeps the scale and the translation
    void Transpose();
    void Flip(); // exchanges Y and Z; a rotation becomes a mirror

    // The affine inverse; a singular matrix gives the identity. src must not be this matrix.
    MATRIX3D& Invert();
    void Invert(const MATRIX3D& src);

    void SetMul(const MATRIX3D& a, const MATRIX3D& b);         // a x b; neither may be this matrix
    void SetM1(const MATRIX3D& a, const MATRIX3D& b);          // a x inverse(b)
    void SetM2(const MATRIX3D& a, const MATRIX3D& b);          // inverse(b) x a
    void SetLocalMatrix(const MATRIX3D& a, const MATRIX3D& b); // b x inverse(a): b relative to a

    // Turns normals so that they stay upright on faces that the matrix stretches. Their lengths
    // change.
    MATRIX3D GetNormalMatrix() const;

    bool Equal(const MATRIX3D& b, double eps) const; // eps = 0: exactly
    bool IsIdentity(double eps) const;               // eps = 0: within 1e-20
    double Det() const;

    // Points with the translation, vectors without. Float points are computed in double.
    constexpr POINT3D PointTransform(const POINT3D& p) const;
    constexpr _point3d PointTransform(const _point3d& p) const;
    constexpr POINT3D VectorTransform(const POINT3D& v) const;
    void p_Transform(const POINT3D& in, POINT3D& out) const { out = PointTransform(in); }
    void p_Transform(const _point3d& in, _point3d& out) const { out = PointTransform(in); }
    void v_Transform(const POINT3D& in, POINT3D& out) const { out = VectorTransform(in); }
    constexpr void v_Transform(const _point3d& in, _point3d& out) const;
    void TransformPoints(POINT3D* points, int n) const;
    void TransformPoints(_point3d* points, int n) const;
    void TransformPoints(const POINT3D* src, POINT3D* dst, int n) const; // src may be dst
    void TransformVectors(POINT3D* vectors, int n) const;
    void TransformVectors(const POINT3D* src, POINT3D* dst, int n) const;

    // A mask of the elements that differ from the identity's, then those elements: as floats when
    // there is a chunk id and nothing is lost, else as doubles. The identity is written only with
    // force. Both answer 1.
    int Save(e3_STREAM* stream, unsigned short id, bool force) const;
    int Load(e3_STREAM* stream);

    // Translation, angles, scale, shear (xy, xz, yz) and perspective; null parts are left out.
    // False, and nothing written, for a singular matrix. A mirrored one has three negative scales.
    bool Decompose(POINT3D* t, POINT3D* r, POINT3D* s, POINT3D* shear, POINT4D* persp) const;
    void GetRotate(POINT3D& euler) const; // unchanged for a singular matrix
    void GetRotate(QUAT& q) const;
    void GetRotate(ANGLEAXIS& r) const;
    POINT3D GetScale() const;                // zero for a singular matrix
    POINT3D GetEulerAngles(int order) const; // an engine order code, see E3GCEuler.h
    void AffineDecompose(AFFINEPARTS& parts) const;
    void AffineCompose(const AFFINEPARTS& parts);
    float Sign() const;     // -1 when the matrix mirrors, else 1
    bool IsFlipped() const; // the same from single-precision rows: quick

    // Views, see E3GCViewMatrix.h. _FromUpDir writes into m.
    static void _FromUpDir(MATRIX3D& m, const POINT3D& origin, const POINT3D& target,
                           const POINT3D& up);
    void SetView(const POINT3D& eye, const POINT3D& target, const POINT3D& up);
    void Set3DSCamera(const POINT3D& dir, float roll);

private:
    template<typename Real> constexpr void Assign(const Real* v, int n)
    {
        if (n != 12 && n != 16)
            return;
        for (int i = 0; i < n; ++i)
            m[i / (n / 4)][i % (n / 4)] = v[i];
    }
};

// A single-precision copy, made once so that meshes and lenses can transform many points fast.
class matrix3d
{
public:
    float m[4][4];

    matrix3d() = default; // not set
    explicit matrix3d(const MATRIX3D& src);

    void p_Transform(const POINT3D& p, POINT3D& out) const
    {
        out = {p.x * m[0][0] + p.y * m[1][0] + p.z * m[2][0] + m[3][0],
               p.x * m[0][1] + p.y * m[1][1] + p.z * m[2][1] + m[3][1],
               p.x * m[0][2] + p.y * m[1][2] + p.z * m[2][2] + m[3][2]};
    }

    void v_Transform(const POINT3D& v, POINT3D& out) const
    {
        out = {v.x * m[0][0] + v.y * m[1][0] + v.z * m[2][0],
               v.x * m[0][1] + v.y * m[1][1] + v.z * m[2][1],
               v.x * m[0][2] + v.y * m[1][2] + v.z * m[2][2]};
    }

    void TransformPoints(const POINT3D* src, POINT3D* dst, int n) const; // must not overlap
};

// out = a x inverse(b) and out = inverse(b) x a; out may be a or b.
void MT_MF1(const MATRIX3D* a, MATRIX3D* out, const MATRIX3D* b);
void MT_MF2(const MATRIX3D* a, const MATRIX3D* b, MATRIX3D* out);

double det2x2(double a, double b, double c, double d);
// The columns are a, b and c.
double det3x3(double a1, double a2, double a3, double b1, double b2, double b3, double c1,
              double c2, double c3);

constexpr _point3d MATRIX3D::PointTransform(const _point3d& p) const
{
    return {p.x * m[0][0] + p.y * m[1][0] + p.z * m[2][0] + m[3][0],
            p.x * m[0][1] + p.y * m[1][1] + p.z * m[2][1] + m[3][1],
            p.x * m[0][2] + p.y * m[1][2] + p.z * m[2][2] + m[3][2]};
}

constexpr POINT3D MATRIX3D::PointTransform(const POINT3D& p) const
{
    return POINT3D(PointTransform(_point3d(p)));
}

constexpr void MATRIX3D::v_Transform(const _point3d& in, _point3d& out) const
{
    out = {in.x * m[0][0] + in.y * m[1][0] + in.z * m[2][0],
           in.x * m[0][1] + in.y * m[1][1] + in.z * m[2][1],
           in.x * m[0][2] + in.y * m[1][2] + in.z * m[2][2]};
}

constexpr POINT3D MATRIX3D::VectorTransform(const POINT3D& v) const
{
    _point3d out;
    v_Transform(_point3d(v), out);
    return POINT3D(out);
}
