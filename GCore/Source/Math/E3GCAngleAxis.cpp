/*
 * Turns quaternions, and through them matrices and Euler angles, into an axis and an angle, and
 * picks the Euler triple that lies nearest to a reference. GetRightAngle starts from the matrix's
 * own angles, lets GetRange list candidates for each axis, and rebuilds a matrix from each triple
 * that is nearer than the best so far. Such a triple wins when its matrix equals m.
 */
#include "Math/E3GCAngleAxis.h"

#include "common/Saturate.h"
#include "Math/E3GCMatrix3d.h"
#include "Math/E3GCQuat.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using std::numbers::pi;

ANGLEAXIS::ANGLEAXIS(const QUAT& q)
{
    const double square = q.x * q.x + q.y * q.y + q.z * q.z;
    axis = {1, 0, 0};
    // The negated test also catches NaN. The angle then keeps its initial 0.
    if (!(square > 0))
        return;
    // Rounding can leave w a little above 1, where acos would give NaN.
    angle = static_cast<float>(2 * acos(std::clamp<double>(q.w, -1, 1)));
    axis = POINT3D(_point3d(q.x, q.y, q.z) * (1 / sqrt(square)));
}

ANGLEAXIS::ANGLEAXIS(const MATRIX3D& m) : ANGLEAXIS(QUAT(m)) {}
ANGLEAXIS::ANGLEAXIS(const POINT3D& euler) : ANGLEAXIS(QUAT(euler)) {}

// --- Euler angles that continue a track

double nearest(double v, double step) { return Saturate<int>(floor(v / step + 0.5)) * step; }

// An angle and its mirror images half a turn further, around the half turn nearest to a.
void GetRange(float a, float b, float* out, int& n)
{
    constexpr auto PI = static_cast<float>(pi);

    // With a = 3.0 and b = 0.1, base is pi and near is -0.1; the candidates within pi of a are
    // then -0.1, 3.04, 0.1 and 3.24.
    const auto base = static_cast<float>(nearest(a, pi));
    const float near = a >= 0 ? -b : b;
    const float candidates[10] = {
        -2 * PI + base + near, -PI + base + near, 0 + base + near,        PI + base + near,
        2 * PI + base + near,  -PI + base - near, PI + base - near,       0 + base - near,
        -2 * PI + base - near, 2 * PI + base - near,
    };
    n = 0;
    for (const float angle : candidates)
        if (static_cast<double>(std::fabs(angle - a)) < pi &&
            std::find(out, out + n, angle) == out + n)
            out[n++] = angle;
    // Nothing passes when a is NaN or far beyond the range of nearest. The first eight candidates
    // then stand in, so out needs room for eight.
    if (!n)
        n = static_cast<int>(std::copy(candidates, candidates + 8, out) - out);
}

float dist(const POINT3D& a, const POINT3D& b)
{
    const _point3d difference = _point3d(a - b).ABS();
    return static_cast<float>(difference.x + difference.y + difference.z);
}

bool pc(const POINT3D& a, const POINT3D& b)
{
    constexpr float LIMIT = 1e8f;
    const POINT3D difference = (a - b).ABS();
    return !(difference.x > LIMIT || difference.y > LIMIT || difference.z > LIMIT);
}

bool CompareMatrix(const MATRIX3D& a, const MATRIX3D& b)
{
    for (const POINT3D& unit : {POINT3D(1, 0, 0), POINT3D(0, 1, 0), POINT3D(0, 0, 1)})
        if (!pc(a.PointTransform(unit), b.PointTransform(unit)))
            return false;
    return true;
}

// The matrix's own angles are as good as any when no other triple that gives the same rotation is
// nearer to the reference.
POINT3D GetRightAngle(const MATRIX3D& m, POINT3D ref, bool)
{
    constexpr double SAME = 0.0001;

    POINT3D own;
    m.GetRotate(own);
    float angles[3][8];
    int counts[3];
    for (int axis = 0; axis < 3; ++axis)
        GetRange(ref[axis], own[axis], angles[axis], counts[axis]);

    POINT3D best = own;
    float bestDistance = dist(ref, own);
    for (int x = 0; x < counts[0]; ++x)
        for (int y = 0; y < counts[1]; ++y) {
            MATRIX3D xy;
            bool isBuilt = false;
            for (int z = 0; z < counts[2]; ++z) {
                const POINT3D triple(angles[0][x], angles[1][y], angles[2][z]);
                const float distance = dist(ref, triple);
                // Ruling out farther triples first saves building their matrices; on a tie the
                // earlier one stays.
                if (!(distance < bestDistance))
                    continue;
                if (!isBuilt) {
                    xy.SetRotate(POINT3D(triple.x, triple.y, 0));
                    isBuilt = true;
                }
                MATRIX3D rotation = xy;
                rotation.RotateZ(triple.z);
                // Equal looks at translation and scale too, so a triple can match only if m is,
                // within SAME, a pure rotation. Otherwise the matrix's own angles are the answer.
                if (rotation.Equal(m, SAME)) {
                    best = triple;
                    bestDistance = distance;
                }
            }
        }
    return best;
}
