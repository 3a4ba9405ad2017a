/*
 * Builds, combines, inverts and streams 4x4 matrices of doubles for row vectors, with the
 * translation in row 3. The SetTranslate, SetScale and SetRotate families replace the whole
 * matrix, while Transform, Rotate and Scale multiply on the right, so that the newest step acts
 * last, and on the translation too. Products go through a separate result, because SetMul and
 * Invert(src) write while they still read their operands. Save stores the elements that differ
 * from the identity, and Load puts them back over one.
 */
#include "Math/E3GCMatrix3d.h"

#include "Foundation/E3GCStream.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCQuat.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace
{

// Save leaves out elements equal to these and Load restores them with IdentityMatrix, so the two
// have to agree.
constexpr MATRIX3D IDENTITY;

// The result has its own storage, so callers may assign it to one of the operands, as Transform
// does.
MATRIX3D Product(const MATRIX3D& a, const MATRIX3D& b)
{
    MATRIX3D product;
    product.SetMul(a, b);
    return product;
}

} // namespace

// --- Setting

void MATRIX3D::SetTranslate(const POINT3D& t) { SetTranslate(_point3d(t)); }

void MATRIX3D::SetTranslate(const _point3d& t)
{
    IdentityMatrix();
    m[3][0] = t.x;
    m[3][1] = t.y;
    m[3][2] = t.z;
}

void MATRIX3D::SetScale(const POINT3D& k)
{
    IdentityMatrix();
    for (int axis = 0; axis < 3; ++axis)
        m[axis][axis] = k[axis];
}

// A positive angle turns y towards z: a quarter turn takes (0, 1, 0) to (0, 0, 1). SetRotateY
// turns z towards x, and SetRotateZ x towards y.
void MATRIX3D::SetRotateX(double angle)
{
    IdentityMatrix();
    m[1][1] = m[2][2] = cos(angle);
    m[1][2] = sin(angle);
    m[2][1] = -m[1][2];
}

void MATRIX3D::SetRotateY(double angle)
{
    IdentityMatrix();
    m[0][0] = m[2][2] = cos(angle);
    m[2][0] = sin(angle);
    m[0][2] = -m[2][0];
}

void MATRIX3D::SetRotateZ(double angle)
{
    IdentityMatrix();
    m[0][0] = m[1][1] = cos(angle);
    m[0][1] = sin(angle);
    m[1][0] = -m[0][1];
}

// Turns about the fixed axes, X first, then Y, then Z. GetRightAngle relies on Z being last when
// it adds the Z turn separately.
void MATRIX3D::SetRotate(const POINT3D& euler)
{
    MATRIX3D y, z;
    SetRotateX(euler.x);
    y.SetRotateY(euler.y);
    z.SetRotateZ(euler.z);
    Transform(y);
    Transform(z);
}

// Roll about Z comes first, then pitch about X, then yaw about Y, which differs from the order of
// SetRotate.
void MATRIX3D::SetRotateYPW(float yaw, float pitch, float roll)
{
    MATRIX3D x, y;
    SetRotateZ(roll);
    x.SetRotateX(pitch);
    y.SetRotateY(yaw);
    Transform(x);
    Transform(y);
}

// Needs a unit quaternion, as nothing here divides by its length. The sense is opposite to
// SetRotateZ: z = w = 0.707 puts -1 into m[0][1], where SetRotateZ(pi/2) puts 1.
void MATRIX3D::SetRotate(const QUAT& q)
{
    const double x = q.x, y = q.y, z = q.z, w = q.w;
    const double rows[12] = {
        1 - 2 * (y * y + z * z),
        2 * (x * y - w * z),
        2 * (x * z + w * y),
        2 * (x * y + w * z),
        1 - 2 * (x * x + z * z),
        2 * (y * z - w * x),
        2 * (x * z - w * y),
        2 * (y * z + w * x),
        1 - 2 * (x * x + y * y),
        0,
        0,
        0,
    };
    *this = MATRIX3D(rows, 12);
}

void MATRIX3D::SetRotate(const ANGLEAXIS& r) { SetRotate(_point3d(r.axis), r.angle); }

void MATRIX3D::SetRotate(const ANGLEAXISex& r)
{
    SetRotate(_point3d(r.center), _point3d(r.axis), r.angle);
}

void MATRIX3D::SetRotate(const _point3d& axis, double angle)
{
    const double length = axis.Length();
    // An axis of length zero can't be normalized; the turn is then about Z.
    const _point3d n = length == 0 ? _point3d(0, 0, 1) : axis / length;
    const double c = cos(angle), s = sin(angle);
    // For the axis (0, 0, 1) this reduces to the matrix of SetRotateZ, with the sine in m[0][1].
    const double rows[12] = {
        c + (1 - c) * n.x * n.x,
        (1 - c) * n.x * n.y + s * n.z,
        (1 - c) * n.x * n.z - s * n.y,
        (1 - c) * n.x * n.y - s * n.z,
        c + (1 - c) * n.y * n.y,
        (1 - c) * n.y * n.z + s * n.x,
        (1 - c) * n.x * n.z + s * n.y,
        (1 - c) * n.y * n.z - s * n.x,
        c + (1 - c) * n.z * n.z,
        0,
        0,
        0,
    };
    *this = MATRIX3D(rows, 12);
}

void MATRIX3D::SetRotate(const _point3d& center, const _point3d& axis, double angle)
{
    SetRotate(axis, angle);
    _point3d turned;
    v_Transform(center, turned);
    // The translation brings the center back to its place. A quarter turn about Z through (1, 0,
    // 0) takes the center to (0, 1, 0), so t is (1, -1, 0) and the sum is (1, 0, 0) again.
    const _point3d t = center - turned;
    m[3][0] = t.x;
    m[3][1] = t.y;
    m[3][2] = t.z;
}

// --- Changing

void MATRIX3D::Transform(const MATRIX3D& b) { *this = Product(*this, b); }

void MATRIX3D::Rotate(const POINT3D& euler)
{
    MATRIX3D rotation;
    rotation.SetRotateX(euler.x);
    Transform(rotation);
    // The matrix can be used again because each SetRotateX, SetRotateY and SetRotateZ starts from
    // the identity.
    rotation.SetRotateY(euler.y);
    Transform(rotation);
    rotation.SetRotateZ(euler.z);
    Transform(rotation);
}

void MATRIX3D::RotateX(float angle) { Rotate(POINT3D(angle, 0, 0)); }
void MATRIX3D::RotateY(float angle) { Rotate(POINT3D(0, angle, 0)); }
void MATRIX3D::RotateZ(float angle) { Rotate(POINT3D(0, 0, angle)); }

void MATRIX3D::Rotate(const QUAT& q)
{
    MATRIX3D rotation;
    rotation.SetRotate(q);
    Transform(rotation);
}

void MATRIX3D::Rotate(const ANGLEAXIS& r)
{
    MATRIX3D rotation;
    rotation.SetRotate(r);
    Transform(rotation);
}

void MATRIX3D::Rotate(const ANGLEAXISex& r)
{
    MATRIX3D rotation;
    rotation.SetRotate(r);
    Transform(rotation);
}

void MATRIX3D::Scale(const POINT3D& k)
{
    // A scale of one would change nothing, so the product is saved. Other factors also scale the
    // translation already in row 3.
    if (k == POINT3D(1, 1, 1))
        return;
    MATRIX3D scale;
    scale.SetScale(k);
    Transform(scale);
}

void MATRIX3D::MoveTo(const POINT3D& t)
{
    for (int axis = 0; axis < 3; ++axis)
        m[3][axis] = t[axis];
}

// Adds to row 3 directly, so t is not turned or scaled by what the matrix already holds.
void MATRIX3D::Offset(const POINT3D& t)
{
    for (int axis = 0; axis < 3; ++axis)
        m[3][axis] += t[axis];
}

void MATRIX3D::NoTranslate() { MoveTo(POINT3D()); }

// Each of the first three rows is the image of an axis, and its length is the scale along that
// axis. Directions stay, so a mirroring matrix still mirrors.
void MATRIX3D::NoScale()
{
    for (int row = 0; row < 3; ++row) {
        const POINT3D unit = POINT3D(_point3d(m[row][0], m[row][1], m[row][2])).Normalize();
        for (int column = 0; column < 3; ++column)
            m[row][column] = unit[column];
    }
}

void MATRIX3D::NoRotate()
{
    // SetScale resets the whole matrix, so the translation is set aside first and put back
    // afterwards.
    const _point3d t(m[3][0], m[3][1], m[3][2]);
    SetScale(GetScale());
    m[3][0] = t.x;
    m[3][1] = t.y;
    m[3][2] = t.z;
}

void MATRIX3D::Transpose()
{
    // Visits the elements below the diagonal only; going over the full square would swap each pair
    // twice and undo the work.
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < row; ++column)
            std::swap(m[row][column], m[column][row]);
}

// Exchanges Y and Z on both the input and the output side, translation included. The two swaps
// cancel in the sign of the determinant. A turn by an angle about Y becomes one by the negative
// angle about Z.
void MATRIX3D::Flip()
{
    for (int column = 0; column < 3; ++column)
        std::swap(m[1][column], m[2][column]);
    for (auto& row : m)
        std::swap(row[1], row[2]);
}

// --- Inverse and products

MATRIX3D& MATRIX3D::Invert()
{
    // Invert(source) resets this matrix before it reads the source, so it needs a copy.
    const MATRIX3D source = *this;
    Invert(source);
    return *this;
}

// The adjugate of the 3x3 part over its determinant. Singular means relative to the size of the
// determinant's six products, so that a matrix of tiny scales still has its inverse.
void MATRIX3D::Invert(const MATRIX3D& src)
{
    constexpr double LIMIT = 1e-12;

    // Set first, so that a singular source leaves the identity as the result. For the same reason
    // src must not be this matrix.
    IdentityMatrix();
    const auto& a = src.m;
    // Summed by sign, so that positive - negative is the total size of the products. Scales of
    // 1e-5 give a determinant of 1e-15 against a size of 1e-15 and pass; the rows (1, 1, 0), (1,
    // 1, 0), (0, 0, 1) give 1 - 1 = 0 and are singular.
    double positive = 0, negative = 0;
    for (const double product :
         {a[0][0] * a[1][1] * a[2][2], a[0][1] * a[1][2] * a[2][0], a[0][2] * a[1][0] * a[2][1],
          -a[0][2] * a[1][1] * a[2][0], -a[0][1] * a[1][0] * a[2][2], -a[0][0] * a[1][2] * a[2][1]})
        (product >= 0 ? positive : negative) += product;
    const double det = positive + negative;
    if (det == 0 || std::fabs(det) < LIMIT * (positive - negative))
        return;

    const double scale = 1 / det;
    m[0][0] = (a[1][1] * a[2][2] - a[1][2] * a[2][1]) * scale;
    m[1][0] = -(a[1][0] * a[2][2] - a[1][2] * a[2][0]) * scale;
    m[2][0] = (a[1][0] * a[2][1] - a[1][1] * a[2][0]) * scale;
    m[0][1] = -(a[0][1] * a[2][2] - a[0][2] * a[2][1]) * scale;
    m[1][1] = (a[0][0] * a[2][2] - a[0][2] * a[2][0]) * scale;
    m[2][1] = -(a[0][0] * a[2][1] - a[0][1] * a[2][0]) * scale;
    m[0][2] = (a[0][1] * a[1][2] - a[0][2] * a[1][1]) * scale;
    m[1][2] = -(a[0][0] * a[1][2] - a[0][2] * a[1][0]) * scale;
    m[2][2] = (a[0][0] * a[1][1] - a[0][1] * a[1][0]) * scale;
    // The old translation, taken back through the inverse 3x3 part, which must be complete by now.
    // Column 3 of the source is not read: it is taken to be 0, 0, 0, 1.
    for (int column = 0; column < 3; ++column)
        m[3][column] = -(a[3][0] * m[0][column] + a[3][1] * m[1][column] + a[3][2] * m[2][column]);
}

// Neither a nor b may be this matrix: elements are overwritten while later ones still need them.
// Product avoids that.
void MATRIX3D::SetMul(const MATRIX3D& a, const MATRIX3D& b)
{
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column)
            m[row][column] = a.m[row][0] * b.m[0][column] + a.m[row][1] * b.m[1][column] +
                             a.m[row][2] * b.m[2][column] + a.m[row][3] * b.m[3][column];
}

// Solves X b = a for this matrix X.
void MATRIX3D::SetM1(const MATRIX3D& a, const MATRIX3D& b) { MT_MF1(&a, this, &b); }
// Solves b X = a, with the inverse on the left.
void MATRIX3D::SetM2(const MATRIX3D& a, const MATRIX3D& b) { MT_MF2(&a, &b, this); }
// Solves X a = b: the matrix that, followed by a, gives b. The arguments are in the reverse order
// of SetM1.
void MATRIX3D::SetLocalMatrix(const MATRIX3D& a, const MATRIX3D& b) { MT_MF1(&b, this, &a); }

// The inverse and the product are complete before out is written, so out may be a or b. If b is
// singular its inverse counts as the identity and out becomes a. MT_MF2 behaves the same way.
void MT_MF1(const MATRIX3D* a, MATRIX3D* out, const MATRIX3D* b)
{
    MATRIX3D inverse;
    inverse.Invert(*b);
    *out = Product(*a, inverse);
}

void MT_MF2(const MATRIX3D* a, const MATRIX3D* b, MATRIX3D* out)
{
    MATRIX3D inverse;
    inverse.Invert(*b);
    *out = Product(inverse, *a);
}

// The inverse, transposed.
MATRIX3D MATRIX3D::GetNormalMatrix() const
{
    // The translation goes first, or the transpose would carry it into column 3. A pure rotation
    // comes back unchanged, while the scale (2, 1, 1) becomes (0.5, 1, 1).
    MATRIX3D normals = *this;
    normals.NoTranslate();
    normals.Invert();
    normals.Transpose();
    return normals;
}

// --- Questions

bool MATRIX3D::Equal(const MATRIX3D& b, double eps) const
{
    for (int i = 0; i < 16; ++i) {
        const double first = m[i / 4][i % 4], second = b.m[i / 4][i % 4];
        // With eps 0 the match must be exact. Otherwise the negated comparison makes NaN count as
        // different.
        if (eps == 0 ? first != second : !(std::fabs(first - second) <= eps))
            return false;
    }
    return true;
}

// The default of 1e-20 forgives tiny residues off the diagonal, but doubles near 1 are spaced so
// much wider that the diagonal must be exactly 1.
bool MATRIX3D::IsIdentity(double eps) const { return Equal(IDENTITY, eps == 0 ? 1e-20 : eps); }

double MATRIX3D::Det() const
{
    // Determinant of rows 1 to 3 in the three given columns, handed to det3x3 column by column.
    // The expansion runs along row 0 with alternating signs.
    const auto minor = [&](int a, int b, int c) {
        return det3x3(m[1][a], m[2][a], m[3][a], m[1][b], m[2][b], m[3][b], m[1][c], m[2][c],
                      m[3][c]);
    };
    return m[0][0] * minor(1, 2, 3) - m[0][1] * minor(0, 2, 3) + m[0][2] * minor(0, 1, 3) -
           m[0][3] * minor(0, 1, 2);
}

double det2x2(double a, double b, double c, double d) { return a * d - b * c; }

double det3x3(double a1, double a2, double a3, double b1, double b2, double b3, double c1,
              double c2, double c3)
{
    return a1 * det2x2(b2, b3, c2, c3) - b1 * det2x2(a2, a3, c2, c3) + c1 * det2x2(a2, a3, b2, b3);
}

// --- Points and vectors

void MATRIX3D::TransformPoints(POINT3D* points, int n) const { TransformPoints(points, points, n); }

void MATRIX3D::TransformPoints(_point3d* points, int n) const
{
    std::transform(points, points + n, points,
                   [this](const _point3d& p) { return PointTransform(p); });
}

void MATRIX3D::TransformPoints(const POINT3D* src, POINT3D* dst, int n) const
{
    // dst may be src, as the overload that works in place passes the same array twice.
    std::transform(src, src + n, dst, [this](const POINT3D& p) { return PointTransform(p); });
}

void MATRIX3D::TransformVectors(POINT3D* vectors, int n) const
{
    TransformVectors(vectors, vectors, n);
}

void MATRIX3D::TransformVectors(const POINT3D* src, POINT3D* dst, int n) const
{
    std::transform(src, src + n, dst, [this](const POINT3D& v) { return VectorTransform(v); });
}

matrix3d::matrix3d(const MATRIX3D& src)
{
    for (int i = 0; i < 16; ++i)
        m[i / 4][i % 4] = static_cast<float>(src.m[i / 4][i % 4]);
}

// The copy and the promise that nothing overlaps let the compiler work on several points at once.
void matrix3d::TransformPoints(const POINT3D* __restrict src, POINT3D* __restrict dst, int n) const
{
    const matrix3d matrix = *this;
    for (int i = 0; i < n; ++i)
        matrix.p_Transform(src[i], dst[i]);
}

// --- Streams

int MATRIX3D::Save(e3_STREAM* stream, unsigned short id, bool force) const
{
    // Bit i stands for row i / 4, column i % 4. A matrix that only moves along x has the mask
    // 0x1000, bit 12.
    uint16_t mask = 0;
    // Floats are used only inside a chunk of its own, since Load tells them from doubles by the
    // chunk's size, and only if each stored value survives the round trip through float.
    bool fitsFloats = id != 0;
    for (int i = 0; i < 16; ++i) {
        const double value = m[i / 4][i % 4];
        if (value == IDENTITY.m[i / 4][i % 4])
            continue;
        mask |= 1 << i;
        fitsFloats &= static_cast<double>(static_cast<float>(value)) == value;
    }
    // The identity writes nothing at all, not even a chunk. Load reads a mask unconditionally, so
    // a caller that will always call it has to set force.
    if (!mask && !force)
        return 1;
    if (id)
        stream->NewChunk(id);
    stream->WriteWord(mask);
    for (int i = 0; i < 16; ++i) {
        if (!(mask >> i & 1))
            continue;
        if (fitsFloats)
            stream->WriteFloat(static_cast<float>(m[i / 4][i % 4]));
        else
            stream->_WriteData(&m[i / 4][i % 4], 1, sizeof(double));
    }
    if (id)
        stream->CloseChunk();
    return 1;
}

int MATRIX3D::Load(e3_STREAM* stream)
{
    const uint16_t mask = stream->ReadWord();
    // Three stored elements take 2 + 3 * 4 = 14 bytes as floats and 26 as doubles. Outside of
    // chunks the size can't match, and the elements are read as doubles, as Save writes them
    // without an id.
    const int withFloats = static_cast<int>(sizeof mask + std::popcount(mask) * sizeof(float));
    const int payload = stream->GetCurrentChunkSize(); // -1 outside of chunks
    const bool hasFloats = payload == withFloats;
    IdentityMatrix();
    if (payload >= 0 && payload < withFloats)
        return 1; // the file ends here, and nobody knows what its elements were
    for (int i = 0; i < 16; ++i) {
        if (!(mask >> i & 1))
            continue;
        // An element whose read fails keeps its value from the identity.
        double& element = m[i / 4][i % 4];
        if (hasFloats)
            element = stream->ReadFloat();
        else if (double value; stream->_ReadData(&value, 1, sizeof value))
            element = value;
    }
    return 1;
}
