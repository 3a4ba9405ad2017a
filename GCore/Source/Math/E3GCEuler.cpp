/*
 * Converts between Euler angles, quaternions and column-vector matrices for the 24 axis orders.
 * ORDER unpacks a packed code into three axis indices and three flags, so that one set of formulas
 * serves the repeating orders and another the rest. Rotating axes are handled by swapping the
 * outer angles, odd sequences by changing signs. A quaternion becomes angles by way of a matrix.
 * Engine order codes have to pass through convEulTypes first.
 */
#include "Math/E3GCEuler.h"

#include <cfloat>
#include <cmath>
#include <iterator>
#include <utility>

namespace
{

// The packed code of an order, from the lowest bit: rotating axes, equal first and last axis, odd
// sequence, first axis (two bits). A sequence with rotating axes is the static one read backwards.
struct ORDER {
    // Code 0 gives the axes 0, 1, 2. Code 4 sets isOdd, which exchanges the two lookups in NEXT
    // and gives 0, 2, 1. For a repeating order k is still the third axis, not the last one turned
    // about.
    explicit ORDER(int code)
        : isRotating(code & 1), isRepeating(code >> 1 & 1), isOdd(code >> 2 & 1),
          i(FIRST[code >> 3 & 3]), j(NEXT[i + isOdd]), k(NEXT[i + 1 - isOdd])
    {
    }

    // Members are initialized in the order of declaration: j and k read i and isOdd, so those must
    // stay ahead of them.
    bool isRotating, isRepeating, isOdd;
    int i, j, k; // the axes in turn

private:
    // Both tables have a fourth entry: the two axis bits can hold 3, and an odd sequence that
    // starts at axis 2 looks up NEXT[3].
    static constexpr int FIRST[] = {0, 1, 2, 0};
    static constexpr int NEXT[] = {1, 2, 0, 1};
};

// Sines and cosines of the angles as given, with their products. Eul_ToQuat passes half angles,
// Eul_ToHMatrix whole ones.
struct HALVES {
    double ci, cj, ch, si, sj, sh;
    double cc, cs, sc, ss;

    HALVES(double ti, double tj, double th)
        : ci(cos(ti)), cj(cos(tj)), ch(cos(th)), si(sin(ti)), sj(sin(tj)), sh(sin(th)), cc(ci * ch),
          cs(ci * sh), sc(si * ch), ss(si * sh)
    {
    }
};

} // namespace

int convEulTypes(int code)
{
    // Indexed by the engine's sequence number. XYZ with rotating axes gives 21, which is 20, the
    // static ZYX, plus the rotating bit.
    struct {
        int fixed, rotating;
    } constexpr CODES[] = {
        {0, 21},  {2, 3},   {4, 9},   {6, 7},   {8, 5},  {10, 11},
        {12, 17}, {14, 15}, {16, 13}, {18, 19}, {20, 1}, {22, 23},
    };
    const int sequence = code & 0xFF;
    if (sequence >= static_cast<int>(std::size(CODES)))
        return 0;
    return code & e3_EULER_ROTATING ? CODES[sequence].rotating : CODES[sequence].fixed;
}

EULERANGLES Eul_(float a1, float a2, float a3, int order)
{
    return {a1, a2, a3, static_cast<double>(order)};
}

HQUAT Eul_ToQuat(EULERANGLES angles)
{
    const ORDER order(static_cast<int>(angles.order));
    if (order.isRotating)
        std::swap(angles.x, angles.z);
    if (order.isOdd)
        angles.y = -angles.y;
    const HALVES h(angles.x * 0.5, angles.y * 0.5, angles.z * 0.5);
    double a[3], w;
    if (order.isRepeating) {
        a[order.i] = h.cj * (h.cs + h.sc);
        a[order.j] = h.sj * (h.cc + h.ss);
        a[order.k] = h.sj * (h.cs - h.sc);
        w = h.cj * (h.cc - h.ss);
    } else {
        // A quarter turn about x alone in order 0 has sc = cc = 0.707 and cs = ss = 0, which gives
        // the quaternion (0.707, 0, 0, 0.707).
        a[order.i] = h.cj * h.sc - h.sj * h.cs;
        a[order.j] = h.cj * h.ss + h.sj * h.cc;
        a[order.k] = h.cj * h.cs - h.sj * h.sc;
        w = h.cj * h.cc + h.sj * h.ss;
    }
    // Belongs to the negated middle angle above: an odd sequence needs both sign changes.
    if (order.isOdd)
        a[order.j] = -a[order.j];
    return {a[0], a[1], a[2], w};
}

void Eul_ToHMatrix(EULERANGLES angles, HMATRIX& m)
{
    const ORDER order(static_cast<int>(angles.order));
    const int i = order.i, j = order.j, k = order.k;
    if (order.isRotating)
        std::swap(angles.x, angles.z);
    const double sign = order.isOdd ? -1 : 1;
    const HALVES h(sign * angles.x, sign * angles.y, sign * angles.z);
    if (order.isRepeating) {
        m[i][i] = h.cj;
        m[i][j] = h.sj * h.si;
        m[i][k] = h.sj * h.ci;
        m[j][i] = h.sj * h.sh;
        m[j][j] = -h.cj * h.ss + h.cc;
        m[j][k] = -h.cj * h.cs - h.sc;
        m[k][i] = -h.sj * h.ch;
        m[k][j] = h.cj * h.sc + h.cs;
        m[k][k] = h.cj * h.cc - h.ss;
    } else {
        m[i][i] = h.cj * h.ch;
        m[i][j] = h.sj * h.sc - h.cs;
        m[i][k] = h.sj * h.cc + h.ss;
        m[j][i] = h.cj * h.sh;
        m[j][j] = h.sj * h.ss + h.cc;
        m[j][k] = h.sj * h.cs - h.sc;
        m[k][i] = -h.sj;
        m[k][j] = h.cj * h.si;
        m[k][k] = h.cj * h.ci;
    }
    // Together with the line after it this fills the rest of m, so the caller need not initialize
    // it.
    for (int n = 0; n < 3; ++n)
        m[n][3] = m[3][n] = 0;
    m[3][3] = 1;
}

// Below the threshold the two outer axes fall together, and the first takes the whole turn.
EULERANGLES Eul_FromHMatrix(const HMATRIX& m, int code)
{
    constexpr double THRESHOLD = 16 * static_cast<double>(FLT_EPSILON);

    const ORDER order(code);
    const int i = order.i, j = order.j, k = order.k;
    EULERANGLES angles;
    if (order.isRepeating) {
        // A root is never negative, so the middle angle comes out between 0 and pi here, and
        // between -pi/2 and pi/2 in the other branch, before the sign change for odd orders.
        const double sy = sqrt(m[i][j] * m[i][j] + m[i][k] * m[i][k]);
        angles.y = atan2(sy, m[i][i]);
        if (sy > THRESHOLD) {
            angles.x = atan2(m[i][j], m[i][k]);
            angles.z = atan2(m[j][i], -m[k][i]);
        } else {
            angles.x = atan2(-m[j][k], m[j][j]);
        }
    } else {
        const double cy = sqrt(m[i][i] * m[i][i] + m[j][i] * m[j][i]);
        angles.y = atan2(-m[k][i], cy);
        if (cy > THRESHOLD) {
            angles.x = atan2(m[k][j], m[k][k]);
            angles.z = atan2(m[j][i], m[i][i]);
        } else {
            angles.x = atan2(-m[j][k], m[j][j]);
        }
    }
    if (order.isOdd)
        angles = {-angles.x, -angles.y, -angles.z};
    // When the outer axes coincide, z was left at 0; after this swap it is x that is 0 and z that
    // holds the whole turn.
    if (order.isRotating)
        std::swap(angles.x, angles.z);
    angles.order = code;
    return angles;
}

EULERANGLES Eul_FromQuat(HQUAT q, int order)
{
    const double square = q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w;
    // Dividing by the squared length makes a quaternion of another length give the same rotation.
    // A zero quaternion gives s = 0, hence the identity matrix and zero angles.
    const double s = square > 0 ? 2 / square : 0;
    const double xs = q.x * s, ys = q.y * s, zs = q.z * s;
    const double wx = q.w * xs, wy = q.w * ys, wz = q.w * zs;
    const double xx = q.x * xs, xy = q.x * ys, xz = q.x * zs;
    const double yy = q.y * ys, yz = q.y * zs, zz = q.z * zs;
    const HMATRIX m = {
        {1 - (yy + zz), xy - wz, xz + wy, 0},
        {xy + wz, 1 - (xx + zz), yz - wx, 0},
        {xz - wy, yz + wx, 1 - (xx + yy), 0},
        {0, 0, 0, 1},
    };
    return Eul_FromHMatrix(m, order);
}
