#include "MathTest.h"

#include <cmath>
#include <random>

namespace
{

QUAT Q(double x, double y, double z, double w)
{
    return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z),
            static_cast<float>(w)};
}

MATRIX3D Rotation(const POINT3D& euler)
{
    MATRIX3D m;
    m.SetRotate(euler);
    return m;
}

} // namespace

TEST(Quaternion, RebuildsTheMatrixItCameFrom)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<float> angle(-3.1f, 3.1f);
    for (int i = 0; i < 1000; ++i) {
        const MATRIX3D m = Rotation({angle(random), angle(random), angle(random)});
        MATRIX3D back, inverse, unit;
        back.SetRotate(QUAT(m));
        EXPECT_TRUE(back.Equal(m, 1e-6));
        inverse.SetRotate(ANGLEAXIS(m)); // reads the quaternion the other way round
        unit.SetMul(inverse, m);
        EXPECT_TRUE(unit.IsIdentity(2e-6));
    }
}

TEST(Quaternion, ComesFromAnglesWithYNegated)
{
    EXPECT_QUAT(QUAT(POINT3D(0, 0.5f, 0)), Q(0, sin(0.25), 0, cos(0.25)), 1e-7);
    EXPECT_QUAT(QUAT(POINT3D(0.5f, 0, 0)), Q(-sin(0.25), 0, 0, cos(0.25)), 1e-7);
    EXPECT_QUAT(QUAT(ANGLEAXIS({0, 0, 2}, 0.5f)), Q(0, 0, -sin(0.25), cos(0.25)), 1e-7);
    EXPECT_POINT(POINT3D(QUAT(POINT3D(0.3f, 0.4f, 0.5f))), POINT3D(0.3f, -0.4f, 0.5f), 1e-6);
}

TEST(Quaternion, MultipliesAndDivides)
{
    const QUAT a(POINT3D(0.3f, 0, 0)), b(POINT3D(0, 0, 0.5f));
    EXPECT_QUAT(a * b,
                Q(-sin(0.15) * cos(0.25), -sin(0.15) * sin(0.25), -cos(0.15) * sin(0.25),
                  cos(0.15) * cos(0.25)),
                1e-7);
    EXPECT_QUAT(Q(0, 0, 0, 1) / Q(0, 0, 1, 0.5), Q(0, 0, -2 / sqrt(5), 1 / sqrt(5)), 1e-7);
    QUAT inverse = Q(1, 2, 3, 4);
    inverse.Invert();
    EXPECT_QUAT(inverse, Q(-1 / 30., -2 / 30., -3 / 30., 4 / 30.), 1e-7);
    QUAT zero = Q(0, 0, 0, 0);
    zero.Invert();
    zero.Normalize();
    EXPECT_EQ(zero, Q(0, 0, 0, 0));
    EXPECT_TRUE(std::isfinite((a / zero).w));
}

TEST(Quaternion, GoesFromOneToTheOtherWithExtraTurns)
{
    const QUAT a(POINT3D(0, 0, 0.2f)), b(POINT3D(0, 0, 1.4f));
    EXPECT_QUAT(QUAT(0.5f, a, b, 0), Q(0, 0, -sin(0.4), cos(0.4)), 1e-6);
    EXPECT_QUAT(QUAT(0.5f, a, b, 1), Q(0, 0, -cos(0.4), -sin(0.4)), 1e-6);
    EXPECT_QUAT(QUAT(0.5f, a, b, -1), Q(0, 0, cos(0.4), sin(0.4)), 1e-6);
    EXPECT_QUAT(QUAT(0, a, b, 3), a, 1e-6);
    EXPECT_QUAT(QUAT(0.3f, a, Qt_Scale(b, -1), 0), QUAT(0.3f, a, b, 0), 1e-6);
    EXPECT_QUAT(QUAT(0.3f, a, a, 2), a, 1e-7);
    EXPECT_NEAR(QUAT(0.5f, a, QUAT(POINT3D(0, 0, 0.28f)), 0).Length(), 1, 1e-7); // close ones
}

TEST(Quaternion, ExchangesYAndZ)
{
    QUAT q = Q(0.1, 0.2, 0.3, -sqrt(0.86));
    q.Flip();
    EXPECT_QUAT(q, Q(0.1, 0.3, 0.2, sqrt(0.86)), 1e-6);
}

TEST(EulerAngles, ComeBackInAllOrders)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<float> outer(-3.1f, 3.1f), inner(0.01f, 1.5f);
    for (int sequence = 0; sequence < 12; ++sequence)
        for (const int frame : {0, 0x100}) {
            const int order = convEulTypes(sequence | frame);
            const bool isNegative =
                sequence == e3_EULER_XZX || sequence == e3_EULER_YXY || sequence == e3_EULER_ZYZ;
            for (int i = 0; i < 1000; ++i) {
                const float middle = isNegative ? -inner(random) : inner(random);
                const EULERANGLES angles = Eul_(outer(random), middle, outer(random), order);
                HMATRIX m;
                Eul_ToHMatrix(angles, m);
                const EULERANGLES back = Eul_FromHMatrix(m, order);
                ASSERT_NEAR(back.x, angles.x, 1e-9) << "order " << (sequence | frame);
                ASSERT_NEAR(back.y, angles.y, 1e-9) << "order " << (sequence | frame);
                ASSERT_NEAR(back.z, angles.z, 1e-9) << "order " << (sequence | frame);
            }
        }
}

TEST(EulerAngles, AreNamedByTheirSequence)
{
    const struct {
        int code, packed;
    } cases[] = {
        {0, 0}, {11, 22}, {0x100, 21}, {0x10A, 1}, {12, 0}, {0x10C, 0}, {0x201, 2}, {-1, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(convEulTypes(c.code), c.packed) << c.code;

    const MATRIX3D m = Rotation({0.1f, 0.2f, 0.3f});
    EXPECT_POINT(m.GetEulerAngles(e3_EULER_XYZ), POINT3D(0.1f, 0.2f, 0.3f), 1e-6);
    EXPECT_POINT(m.GetEulerAngles(e3_EULER_ZYX | e3_EULER_ROTATING), POINT3D(0.3f, 0.2f, 0.1f),
                 1e-6);
    EXPECT_POINT(QUAT(m).GetEulerAngles(e3_EULER_XYZ | e3_EULER_ROTATING),
                 POINT3D(-0.1f, -0.2f, -0.3f), 1e-6);
}

TEST(AngleAxis, ComesFromAQuaternion)
{
    const struct {
        QUAT q;
        POINT3D axis;
        double angle;
    } cases[] = {
        {Q(0, 0, -sin(0.25), cos(0.25)), {0, 0, -1}, 0.5},
        {Q(0, 0, 0, 1.5), {1, 0, 0}, 0},
        {Q(0, 0, 2, 0.5), {0, 0, 1}, 2 * pi / 3},
        {Q(0, 0, sin(0.25), -cos(0.25)), {0, 0, 1}, 2 * pi - 0.5},
    };
    for (const auto& c : cases) {
        const ANGLEAXIS r(c.q);
        EXPECT_POINT(r.axis, c.axis, 1e-6);
        EXPECT_NEAR(r.angle, c.angle, 1e-6);
    }
}

// Angles of neighbouring keys must not jump by half turns, and must still be those of the matrix.
TEST(EulerAngles, ContinueATrackWithoutAJump)
{
    const float p = static_cast<float>(pi);
    const struct {
        POINT3D reference, angles;
    } cases[] = {
        {{3.4f, 2.7f, 3.6f}, {0.3f + p, p - 0.4f, 0.5f + p}},
        {{6.5f, 0.4f, 0.5f}, {0.3f + 2 * p, 0.4f, 0.5f}},
        {{-2.8f, 2.7f, -2.6f}, {0.3f - p, p - 0.4f, 0.5f - p}},
        {{0.3f, 0.4f, 6.9f}, {0.3f, 0.4f, 0.5f + 2 * p}},
        {{0, 0, 0}, {0.3f, 0.4f, 0.5f}},
        {{0.3f + p, 0.4f, 0.5f}, {0.3f, 0.4f, 0.5f}},
    };
    for (const auto& c : cases)
        EXPECT_POINT(GetRightAngle(Rotation({0.3f, 0.4f, 0.5f}), c.reference, false), c.angles,
                     1e-5);
    EXPECT_POINT(GetRightAngle(Rotation({0.1f, 0, 0}), {-0.1f, 0, 0}, false), {0.1f, 0, 0}, 1e-6);

    for (int axis = 0; axis < 3; ++axis)
        for (const float step : {0.1f, -0.1f}) { // many turns
            POINT3D last;
            for (int key = 1; key <= 300; ++key) {
                POINT3D turned;
                turned[axis] = step * key;
                const POINT3D next = GetRightAngle(Rotation(turned), last, false);
                ASSERT_LT((next - last).Length(), 0.5f) << "axis " << axis << ", key " << key;
                last = next;
            }
        }
}

TEST(EulerAngles, HaveCandidatesAroundTheReference)
{
    const struct {
        float a, b;
        std::vector<double> angles;
    } cases[] = {
        {0.1f, 0.3f, {-0.3, pi - 0.3, 0.3 - pi, 0.3}},
        {-3.0f, 0.3f, {0.3 - 2 * pi, 0.3 - pi, -0.3, -pi - 0.3}},
        {0, 0, {0}},
    };
    for (const auto& c : cases) {
        float out[8];
        int n;
        GetRange(c.a, c.b, out, n);
        ASSERT_EQ(n, static_cast<int>(c.angles.size())) << c.a;
        for (int i = 0; i < n; ++i)
            EXPECT_NEAR(out[i], c.angles[i], 1e-6);
    }
    EXPECT_EQ(nearest(-1.6, pi), -pi);
    EXPECT_EQ(nearest(1.5, pi), 0);
}

// --- Views

TEST(ViewMatrix, MeasuresPlanarAngles)
{
    const struct {
        double x, y, angle, positive;
    } cases[] = {
        {1, 1, pi / 4, pi / 4},
        {-1, 1, 3 * pi / 4, 3 * pi / 4},
        {-1, -1, 5 * pi / 4, 5 * pi / 4},
        {1, -1, -pi / 4, 7 * pi / 4},
        {0, -1, -pi / 2, 3 * pi / 2},
        {0, 0, 0, 0},
        {-2, 0, pi, pi},
        {1, 0, 0, 2 * pi},
    };
    for (const auto& c : cases) {
        EXPECT_DOUBLE_EQ(GetAngleByXY(c.x, c.y), c.angle) << c.x << ", " << c.y;
        EXPECT_DOUBLE_EQ(p_GetAngleByXY(c.x, c.y), c.positive) << c.x << ", " << c.y;
    }
}

TEST(ViewMatrix, LooksAlongADirection)
{
    const double a = 1 / sqrt(2), b = 1 / sqrt(6), c = 1 / sqrt(3);
    const struct {
        POINT3D target, up;
        std::array<double, 9> rows;
    } cases[] = {
        {{1, 1, 1}, {0, 0, 1}, {-a, -b, c, a, -b, c, 0, 2 * b, c}},
        {{0, 1, 0}, {0, 0, 0}, {1, 0, 0, 0, 0, 1, 0, -1, 0}},
        {{0, 0, -1}, {0, 1, 0}, {-1, 0, 0, 0, 1, 0, 0, 0, -1}},
        {{0, 0, 0}, {0, 0, 0}, {-1, 0, 0, 0, 1, 0, 0, 0, -1}},
        {{0, 1e-25f, 1e-25f}, {0, 0, 0}, {-1, 0, 0, 0, 1, 0, 0, 0, -1}},
    };
    for (const auto& each : cases) {
        const auto& r = each.rows;
        const MATRIX3D expected =
            Rows({r[0], r[1], r[2], 0, r[3], r[4], r[5], 0, r[6], r[7], r[8], 0, 0, 0, 0, 1});
        MATRIX3D single, view;
        MATRIX3D::_FromUpDir(single, POINT3D(), each.target, each.up);
        GetMatrixFromUpDir(view, POINT3D(), each.target, each.up);
        EXPECT_MATRIX(single, expected, 1e-6);
        EXPECT_MATRIX(view, expected, 1e-7);
    }
    // An up direction along the view has no roll of its own, but still gives a rotation.
    MATRIX3D parallel;
    GetMatrixFromUpDir(parallel, POINT3D(), POINT3D(0, 0, -1), POINT3D(0, 0, -5));
    EXPECT_MATRIX(parallel, Rows({0, -1, 0, 0, -1, 0, 0, 0, 0, 0, -1, 0, 0, 0, 0, 1}), 1e-7);

    // Squares of so short a vector vanish in single precision.
    MATRIX3D tiny;
    MATRIX3D::_FromUpDir(tiny, POINT3D(), POINT3D(0, 2e-20f, 1e-21f), POINT3D());
    EXPECT_FALSE(std::isnan(tiny.m[0][0] + tiny.m[1][2]));

    MATRIX3D camera;
    camera.SetView(POINT3D(1, 2, 3), POINT3D(1, 3, 3), POINT3D(1, 2, 4));
    EXPECT_MATRIX(camera, Rows({-1, 0, 0, 0, 0, 0, 1, 0, 0, 1, 0, 0, 1, 2, 3, 1}), 1e-6);
    camera.Set3DSCamera(POINT3D(0, 1, 0), 0.3f);
    EXPECT_MATRIX(
        camera, Rows({-cos(0.3), 0, sin(0.3), 0, sin(0.3), 0, cos(0.3), 0, 0, 1, 0, 0, 0, 0, 0, 1}),
        1e-6);
}
