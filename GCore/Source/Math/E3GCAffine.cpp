// The polar decomposition in three steps: an iteration for the orthogonal factor, Jacobi's method
// for the axes of the symmetric one, and a choice among the axes' orders and senses that keeps them
// close to the coordinate axes.
#include "Math/E3GCAffine.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace
{

// Splits an affine matrix into a shift, a sign, a rotation and a stretch along turned axes.
// decomp_affine calls polar_decomp for the rotation and the symmetric stretch, spect_decomp for
// the axes and factors of that stretch, and snuggle for an equivalent choice of axes close to the
// coordinate axes. The axes and their factors change together, since a turn that exchanges axes
// must exchange the factors too. Matrices without a determinant leave the iteration and get their
// rotation from do_rank2 or do_rank1. invert_affine works on the parts alone and needs no new
// decomposition.
constexpr double SQRTHALF = std::numbers::sqrt2 / 2;
constexpr int NEXT[3] = {1, 2, 0};

using VECTOR = double[3];

// Sets all 16 elements. The helpers below mostly touch the 3x3 part, and Qt_FromMatrix needs the 1
// in the last corner.
void SetIdentity(HMATRIX& m)
{
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j)
            m[i][j] = i == j;
}

// The helpers from here on work on the 3x3 part.

void Copy(const HMATRIX& from, HMATRIX& to) { std::copy_n(&from[0][0], 16, &to[0][0]); }

void TransposeTo(const HMATRIX& from, HMATRIX& to)
{
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            to[i][j] = from[j][i];
}

// The product must not be one of the operands, which are still read while it is written.
void mat_mult(const HMATRIX& a, const HMATRIX& b, HMATRIX& product)
{
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            product[i][j] = a[i][0] * b[0][j] + a[i][1] * b[1][j] + a[i][2] * b[2][j];
}

double vdot(const double* a, const double* b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

void vcross(const double* a, const double* b, double* c)
{
    c[0] = a[1] * b[2] - a[2] * b[1];
    c[1] = a[2] * b[0] - a[0] * b[2];
    c[2] = a[0] * b[1] - a[1] * b[0];
}

// Each row is the cross product of the other two rows. The result is the determinant times the
// transposed inverse, and its first row times the first row of m gives the determinant itself.
void adjoint_transpose(const HMATRIX& m, HMATRIX& result)
{
    vcross(m[1], m[2], result[0]);
    vcross(m[2], m[0], result[1]);
    vcross(m[0], m[1], result[2]);
}

// The largest sum of absolute values along a row; norm_one does the same along the columns.
double norm_inf(const HMATRIX& m)
{
    double norm = 0;
    for (int i = 0; i < 3; ++i)
        norm = std::max(norm, std::fabs(m[i][0]) + std::fabs(m[i][1]) + std::fabs(m[i][2]));
    return norm;
}

double norm_one(const HMATRIX& m)
{
    double norm = 0;
    for (int i = 0; i < 3; ++i)
        norm = std::max(norm, std::fabs(m[0][i]) + std::fabs(m[1][i]) + std::fabs(m[2][i]));
    return norm;
}

// -1 when all elements are zero.
int find_max_col(const HMATRIX& m)
{
    double max = 0;
    int column = -1;
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            if (std::fabs(m[i][j]) > max) {
                max = std::fabs(m[i][j]);
                column = j;
            }
    return column;
}

// The Householder vector that turns v into the last axis. Any will do for a vector of no length.
void make_reflector(const double* v, VECTOR& u)
{
    const double length = sqrt(vdot(v, v));
    u[0] = v[0];
    u[1] = v[1];
    // Adds the length with the sign of v[2], so the two never cancel. (3, 0, 4) gives (3, 0, 9)
    // and is reflected to (0, 0, -5), so the image may lie on the negative side of the axis.
    u[2] = length == 0 ? 1 : v[2] + (v[2] < 0 ? -length : length);
    // Scales u to a squared length of 2, so that a reflection is just m - u * (u . m), with no
    // further factor.
    const double scale = sqrt(2 / vdot(u, u));
    for (double& each : u)
        each *= scale;
}

void reflect_cols(HMATRIX& m, const VECTOR& u)
{
    for (int i = 0; i < 3; ++i) {
        const double s = u[0] * m[0][i] + u[1] * m[1][i] + u[2] * m[2][i];
        for (int j = 0; j < 3; ++j)
            m[j][i] -= u[j] * s;
    }
}

void reflect_rows(HMATRIX& m, const VECTOR& u)
{
    for (int i = 0; i < 3; ++i) {
        const double s = vdot(u, m[i]);
        for (int j = 0; j < 3; ++j)
            m[i][j] -= u[j] * s;
    }
}

// A flat matrix leaves the axes free along which it has no size. They are chosen so that the factor
// is a rotation, also for a mirroring matrix: there is no determinant to tell of the mirror.

void do_rank1(HMATRIX& m, HMATRIX& q)
{
    SetIdentity(q);
    const int column = find_max_col(m);
    if (column < 0)
        return;
    const VECTOR largest = {m[0][column], m[1][column], m[2][column]};
    VECTOR u1, u2;
    // In a matrix of rank 1 all columns are multiples of one vector. Once that vector is turned
    // into the last axis, only the last row is left, and the second reflection gathers it in
    // m[2][2].
    make_reflector(largest, u1);
    reflect_cols(m, u1);
    make_reflector(m[2], u2);
    reflect_rows(m, u2);
    // Turning two signs is a half turn about the first axis. Turning only the last would make q a
    // mirror.
    if (m[2][2] < 0)
        q[1][1] = q[2][2] = -1;
    // Undoes the two reflections. Being a pair, they leave the determinant positive.
    reflect_cols(q, u1);
    reflect_rows(q, u2);
}

void do_rank2(HMATRIX& m, const HMATRIX& adjointTranspose, HMATRIX& q)
{
    const int column = find_max_col(adjointTranspose);
    // Without any nonzero element in the adjoint the rank is at most 1.
    if (column < 0)
        return do_rank1(m, q);
    const VECTOR largest = {adjointTranspose[0][column], adjointTranspose[1][column],
                            adjointTranspose[2][column]};
    VECTOR u1, u2, normal;
    // The columns of the adjoint transpose are normal to all columns of m. Turning that normal
    // into the last axis empties the last row of m, and the second reflection empties its last
    // column, which leaves a 2x2 block.
    make_reflector(largest, u1);
    reflect_cols(m, u1);
    vcross(m[0], m[1], normal);
    make_reflector(normal, u2);
    reflect_rows(m, u2);

    const double w = m[0][0], x = m[0][1], y = m[1][0], z = m[1][1];
    // The sign of the block's determinant decides between a turn and a mirror in the plane. The
    // matching formula also keeps the length above zero, as the squared length is the sum of the
    // block's squares plus twice the determinant's size.
    const bool isTurn = w * z > x * y;
    double c = isTurn ? z + w : z - w;
    double s = isTurn ? y - x : y + x;
    const double length = sqrt(c * c + s * s);
    c /= length;
    s /= length;
    SetIdentity(q);
    q[0][0] = isTurn ? c : -c;
    q[0][1] = isTurn ? -s : s;
    q[1][0] = s;
    q[1][1] = c;
    // A mirror in the plane is made a rotation by also reversing the third axis. A block with 2
    // and -3 on its diagonal gives q the diagonal 1, -1, -1.
    q[2][2] = isTurn ? 1 : -1;
    reflect_cols(q, u1);
    reflect_rows(q, u2);
}

// (a, b, c) becomes (b, c, a), or (c, a, b).
void RotateLeft(HQUAT& k) { k = {k.y, k.z, k.x, k.w}; }
void RotateRight(HQUAT& k) { k = {k.z, k.x, k.y, k.w}; }

double& At(HQUAT& q, int i) { return i == 0 ? q.x : i == 1 ? q.y : i == 2 ? q.z : q.w; }

// Two equal factors leave the turn about the third axis free.
HQUAT SnuggleTwoEqual(HQUAT q, HQUAT& k)
{
    // Brings the factor that differs to the third place, by a quarter turn about the axis that
    // keeps its factor: (2, 5, 2) and (5, 2, 2) both become (2, 2, 5).
    HQUAT toZ{0, 0, 0, 1};
    if (k.x != k.y && k.x == k.z) {
        toZ = {SQRTHALF, 0, 0, SQRTHALF};
        std::swap(k.y, k.z);
    } else if (k.x != k.y) {
        toZ = {0, SQRTHALF, 0, SQRTHALF};
        std::swap(k.x, k.z);
    }
    q = Qt_Conj(Qt_Mul(q, toZ));
    // Half the elements of the third row of the turn's matrix, the third one first. The largest
    // shows which coordinate axis the third axis is closest to, and its sign which end of it.
    double mag[3] = {q.z * q.z + q.w * q.w - 0.5, q.x * q.z - q.y * q.w, q.y * q.z + q.x * q.w};
    bool isNegative[3];
    for (int i = 0; i < 3; ++i) {
        isNegative[i] = mag[i] < 0;
        mag[i] = std::fabs(mag[i]);
    }
    const int win = mag[0] > mag[1] ? (mag[0] > mag[2] ? 0 : 2) : (mag[1] > mag[2] ? 1 : 2);
    HQUAT p;
    if (win == 0) {
        p = isNegative[0] ? HQUAT{1, 0, 0, 0} : HQUAT{0, 0, 0, 1};
    } else if (win == 1) {
        p = isNegative[1] ? HQUAT{0.5, 0.5, -0.5, -0.5} : HQUAT{0.5, 0.5, 0.5, 0.5};
        RotateRight(k);
    } else {
        p = isNegative[2] ? HQUAT{-0.5, 0.5, -0.5, -0.5} : HQUAT{0.5, 0.5, 0.5, -0.5};
        RotateLeft(k);
    }
    const HQUAT r = Qt_Mul(q, p);
    // The chosen mag is not negative, so t is at least the root of a half and can be divided by.
    // It is the length of (r.z, r.w), and the division makes the turn about the third axis a unit
    // quaternion.
    const double t = sqrt(mag[win] + 0.5);
    p = Qt_Mul(p, {0, 0, -r.z / t, r.w / t});
    return Qt_Mul(toZ, Qt_Conj(p));
}

// The nearest of the 24 turns that exchange the axes: none, a half or quarter turn, or a third.
HQUAT SnuggleNoneEqual(HQUAT q, HQUAT& k)
{
    double a[4];
    double signs[4];
    bool isOdd = false;
    for (int i = 0; i < 4; ++i) {
        signs[i] = At(q, i) < 0 ? -1 : 1;
        a[i] = std::fabs(At(q, i));
        // Becomes true for an odd number of negative components. That decides which way a third of
        // a turn moves the factors.
        isOdd ^= signs[i] < 0;
    }
    // hi is the largest component, lo the second largest.
    int lo = a[0] > a[1] ? 0 : 1;
    int hi = a[2] > a[3] ? 2 : 3;
    // So far lo and hi are the winners of their own pairs. Both largest values may lie in one
    // pair, so the loser of the better pair is compared as well.
    if (a[lo] > a[hi]) {
        if (a[lo ^ 1] > a[hi]) {
            hi = lo;
            lo ^= 1;
        } else {
            std::swap(hi, lo);
        }
    } else if (a[hi ^ 1] > a[lo]) {
        lo = hi ^ 1;
    }
    // These are the products of q with the nearest turn of each kind: four halves, two roots of a
    // half, or a single 1. The largest product marks the closest turn. For (0, 0, 0.6, 0.8) they
    // are 0.7, about 0.99 and 0.8, so a quarter turn wins.
    const double all = (a[0] + a[1] + a[2] + a[3]) * 0.5;
    const double two = (a[hi] + a[lo]) * SQRTHALF;
    const double big = a[hi];

    double pa[4] = {};
    if (all > two && all > big) {
        std::copy_n(signs, 4, pa);
        for (double& each : pa)
            each *= 0.5;
        isOdd ? RotateLeft(k) : RotateRight(k);
    } else if (all <= two && two > big) {
        pa[hi] = signs[hi] * SQRTHALF;
        pa[lo] = signs[lo] * SQRTHALF;
        if (lo > hi)
            std::swap(lo, hi);
        // With w involved it is a quarter turn about axis lo, which exchanges the other two: for
        // lo = 2 these are 0 and 1. Otherwise it is a half turn about a diagonal, which exchanges
        // lo and hi themselves.
        if (hi == 3) {
            hi = NEXT[lo];
            lo = 3 - hi - lo;
        }
        std::swap(At(k, hi), At(k, lo));
    } else {
        // A half turn about a coordinate axis, or none, leaves the factors in their places.
        pa[hi] = signs[hi];
    }
    return {-pa[0], -pa[1], -pa[2], pa[3]};
}

} // namespace

// --- Quaternions in double precision

HQUAT Qt_(double x, double y, double z, double w) { return {x, y, z, w}; }
// For a unit quaternion this is also the inverse.
HQUAT Qt_Conj(HQUAT q) { return {-q.x, -q.y, -q.z, q.w}; }
HQUAT Qt_Scale(HQUAT q, double s) { return {q.x * s, q.y * s, q.z * s, q.w * s}; }

// The product a * b turns by b first and by a afterwards.
HQUAT Qt_Mul(HQUAT a, HQUAT b)
{
    return {a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y,
            a.w * b.y + a.y * b.w + a.z * b.x - a.x * b.z,
            a.w * b.z + a.z * b.w + a.x * b.y - a.y * b.x,
            a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z};
}

// Starts from the component that is surely not small.
HQUAT Qt_FromMatrix(const HMATRIX& m)
{
    HQUAT q;
    const double trace = m[0][0] + m[1][1] + m[2][2];
    if (trace >= 0) {
        // For a rotation the root is twice w, so w is at least 0.5 here and dividing by s does no
        // harm. The identity has trace 3, which gives s = 2 and w = 1.
        double s = sqrt(trace + m[3][3]);
        q.w = s * 0.5;
        s = 0.5 / s;
        q.x = (m[2][1] - m[1][2]) * s;
        q.y = (m[0][2] - m[2][0]) * s;
        q.z = (m[1][0] - m[0][1]) * s;
    } else {
        int i = m[1][1] > m[0][0] ? 1 : 0;
        if (m[2][2] > m[i][i])
            i = 2;
        // The cyclic order keeps the sign of q.w right. The half turn with diagonal -1, -1, 1
        // picks i = 2 and gives z = 1 and w = 0.
        const int j = NEXT[i], k = NEXT[j];
        double s = sqrt(m[i][i] - (m[j][j] + m[k][k]) + m[3][3]);
        At(q, i) = s * 0.5;
        s = 0.5 / s;
        At(q, j) = (m[i][j] + m[j][i]) * s;
        At(q, k) = (m[k][i] + m[i][k]) * s;
        q.w = (m[k][j] - m[j][k]) * s;
    }
    return m[3][3] == 1 ? q : Qt_Scale(q, 1 / sqrt(m[3][3]));
}

// --- The decomposition

double polar_decomp(const HMATRIX& m, HMATRIX& q, HMATRIX& s)
{
    constexpr double TOLERANCE = 1.0e-6;

    HMATRIX estimate, adjoint;
    SetIdentity(estimate);
    // The iteration runs on the transpose, so it ends at the transpose of the rotation. This is
    // what the product for s needs.
    TransposeTo(m, estimate);
    double one = norm_one(estimate), infinity = norm_inf(estimate);
    double det, change;
    do {
        adjoint_transpose(estimate, adjoint);
        det = vdot(estimate[0], adjoint[0]);
        // A flat matrix has no inverse to average with. The 0 is returned as it is, so callers
        // that test for a negative sign take the matrix as not mirroring.
        if (det == 0) {
            HMATRIX factor;
            do_rank2(estimate, adjoint, factor);
            Copy(factor, estimate);
            break;
        }
        // Balances the size of the estimate against that of its inverse, which saves steps. For
        // twice the identity gamma is 0.5, g1 is 0.25 and g2 is 0.125, and the first step already
        // gives 0.5 + 0.5 = 1.
        const double gamma =
            sqrt(sqrt((norm_one(adjoint) * norm_inf(adjoint)) / (one * infinity)) / std::fabs(det));
        const double g1 = gamma * 0.5, g2 = 0.5 / (gamma * det);
        HMATRIX difference;
        for (int i = 0; i < 3; ++i)
            for (int j = 0; j < 3; ++j) {
                // Averages the scaled estimate with its transposed inverse, adjoint / det. The
                // sign of the determinant survives each step, but its size does not, so only the
                // sign of the returned value says something about m.
                const double next = g1 * estimate[i][j] + g2 * adjoint[i][j];
                difference[i][j] = estimate[i][j] - next;
                estimate[i][j] = next;
            }
        change = norm_one(difference);
        one = norm_one(estimate);
        infinity = norm_inf(estimate);
    } while (change > one * TOLERANCE);

    SetIdentity(q);
    SetIdentity(s);
    TransposeTo(estimate, q);
    mat_mult(estimate, m, s);
    // Evens out rounding, since spect_decomp reads just one element of each mirrored pair.
    for (int i = 0; i < 3; ++i)
        for (int j = i; j < 3; ++j)
            s[i][j] = s[j][i] = 0.5 * (s[i][j] + s[j][i]);
    return det;
}

HQUAT spect_decomp(const HMATRIX& s, HMATRIX& u)
{
    constexpr int MAXSWEEPS = 20;

    SetIdentity(u);
    double diagonal[3] = {s[0][0], s[1][1], s[2][2]};
    // rest[i] is the element that couples the two axes other than i, so each step below clears
    // rest[i] by a turn about axis i.
    double rest[3] = {s[1][2], s[2][0], s[0][1]};
    for (int sweep = 0; sweep < MAXSWEEPS; ++sweep) {
        if (std::fabs(rest[0]) + std::fabs(rest[1]) + std::fabs(rest[2]) == 0)
            break;
        for (int i = 2; i >= 0; --i) {
            const int p = NEXT[i], q = NEXT[p];
            if (rest[i] == 0)
                continue;
            const double g = 100 * std::fabs(rest[i]);
            const double h = diagonal[q] - diagonal[p];
            double t;
            // When even 100 times the element vanishes beside h, the plain quotient is exact
            // enough and theta, which would be huge, need not be squared.
            if (std::fabs(h) + g == std::fabs(h)) {
                t = rest[i] / h;
            } else {
                const double theta = 0.5 * h / rest[i];
                // The smaller root, so no turn exceeds 45 degrees. For equal diagonal values 2 and
                // 2 with rest 1, theta is 0 and t is 1, and the diagonal becomes 1 and 3.
                t = 1 / (std::fabs(theta) + sqrt(theta * theta + 1));
                if (theta < 0)
                    t = -t;
            }
            const double c = 1 / sqrt(t * t + 1);
            const double sine = t * c;
            const double tau = sine / (c + 1);
            const double ta = t * rest[i];
            rest[i] = 0;
            diagonal[p] -= ta;
            diagonal[q] += ta;
            // rest[q] is overwritten before rest[p] has used it.
            const double restQ = rest[q];
            rest[q] -= sine * (rest[p] + tau * rest[q]);
            rest[p] += sine * (restQ - tau * rest[p]);
            // Applies the same turn to the columns of u, which end up as the axes that belong to
            // the diagonal values.
            for (int j = 2; j >= 0; --j) {
                const double a = u[j][p], b = u[j][q];
                u[j][p] -= sine * (b + tau * a);
                u[j][q] += sine * (a - tau * b);
            }
        }
    }
    return {diagonal[0], diagonal[1], diagonal[2], 1};
}

HQUAT snuggle(HQUAT q, HQUAT* k)
{
    // With three equal factors any axes serve, so the result cancels q and the product in
    // decomp_affine is the identity.
    if (k->x == k->y && k->x == k->z)
        return Qt_Conj(q);
    return k->x == k->y || k->x == k->z || k->y == k->z ? SnuggleTwoEqual(q, *k)
                                                        : SnuggleNoneEqual(q, *k);
}

void decomp_affine(const HMATRIX& a, HAFFINEPARTS* parts)
{
    HMATRIX q, s, u;
    parts->t = {a[0][3], a[1][3], a[2][3], 0};
    parts->f = 1;
    // Qt_FromMatrix needs a rotation. The mirror moves into f, and s stays valid because the two
    // changes of sign cancel.
    if (polar_decomp(a, q, s) < 0) {
        for (int i = 0; i < 3; ++i)
            for (int j = 0; j < 3; ++j)
                q[i][j] = -q[i][j];
        parts->f = -1;
    }
    parts->q = Qt_FromMatrix(q);
    parts->k = spect_decomp(s, u);
    parts->u = Qt_FromMatrix(u);
    // snuggle reorders k to match the turn it returns, so the product has to be stored along with
    // it. Either one alone would give a different stretch.
    parts->u = Qt_Mul(parts->u, snuggle(parts->u, &parts->k));
}

void invert_affine(const HAFFINEPARTS* parts, HAFFINEPARTS* inverse)
{
    // A factor of zero stays zero, so a flat direction is dropped and not divided by.
    const auto reciprocal = [](double factor) { return factor == 0 ? 0 : 1 / factor; };
    const HQUAT q = Qt_Conj(parts->q);
    // The inverse stretches before it turns back, so its axes are those of the original stretch
    // carried along by the original rotation.
    const HQUAT u = Qt_Mul(parts->q, parts->u);
    const HQUAT k{reciprocal(parts->k.x), reciprocal(parts->k.y), reciprocal(parts->k.z),
                  parts->k.w};
    HQUAT t{-parts->t.x, -parts->t.y, -parts->t.z, 0};
    // Takes the negated shift into the axes of the stretch, where the factors can be applied one
    // by one. A shift of (4, 0, 0) with factor 2 and no turns gives (-2, 0, 0).
    t = Qt_Mul(Qt_Conj(u), Qt_Mul(t, u));
    t = {k.x * t.x, k.y * t.y, k.z * t.z, 0};
    // Turning by u and then back by q leaves the original axes, parts->u, for the way back.
    const HQUAT p = Qt_Mul(q, u);
    t = Qt_Mul(p, Qt_Mul(t, Qt_Conj(p)));
    *inverse = {parts->f > 0 ? t : HQUAT{-t.x, -t.y, -t.z, 0}, q, u, k, parts->f};
}

// A flat matrix counts as positive, because polar_decomp returns 0 for it.
float matrix_sign(const HMATRIX& m)
{
    HMATRIX q, s;
    return polar_decomp(m, q, s) < 0 ? -1.0f : 1.0f;
}
