#include "MathTest.h"
#include "Streams.h"

#include <cmath>
#include <limits>
#include <random>

TEST(Matrix, TurnsTowardsTheNextAxis)
{
    MATRIX3D x, y, z;
    x.SetRotateX(pi / 2);
    y.SetRotateY(pi / 2);
    z.SetRotateZ(pi / 2);
    EXPECT_POINT(x.PointTransform(POINT3D(0, 1, 0)), POINT3D(0, 0, 1), 1e-7);
    EXPECT_POINT(y.PointTransform(POINT3D(0, 0, 1)), POINT3D(1, 0, 0), 1e-7);
    EXPECT_POINT(z.PointTransform(POINT3D(1, 0, 0)), POINT3D(0, 1, 0), 1e-7);
}

TEST(Matrix, AppliesTheLeftFactorFirst)
{
    const MATRIX3D a = Rows({1, 2, 3, 0.5, 4, 5, 6, 0.25, 7, 8, 10, 0.125, 11, 12, 13, 1});
    const MATRIX3D b = Rows({0.5, 0, 0, 0, 0, 2, 0, 0, 0, 0, 4, 0, 1, 1, 1, 1});
    MATRIX3D product;
    product.SetMul(a, b);
    EXPECT_MATRIX(product,
                  Rows({1, 4.5, 12.5, 0.5, 2.25, 10.25, 24.25, 0.25, 3.625, 16.125, 40.125, 0.125,
                        6.5, 25, 53, 1}),
                  0);
    MATRIX3D transformed = a;
    transformed.Transform(b);
    EXPECT_MATRIX(transformed, product, 0);
    EXPECT_EQ(a.PointTransform(POINT3D(1.5f, -2, 3)), POINT3D(25.5f, 29, 35.5f));
    EXPECT_EQ(a.VectorTransform(POINT3D(1.5f, -2, 3)), POINT3D(14.5f, 17, 22.5f));
}

TEST(Matrix, ComposesRotationsInTheirOrder)
{
    MATRIX3D euler, camera;
    euler.SetRotate(POINT3D(0.1f, 0.2f, 0.3f));
    EXPECT_NEAR(euler.m[0][0], cos(0.2) * cos(0.3), 1e-7);
    EXPECT_NEAR(euler.m[0][1], cos(0.2) * sin(0.3), 1e-7);
    EXPECT_NEAR(euler.m[0][2], -sin(0.2), 1e-7);
    camera.SetRotateYPW(0.1f, 0.2f, 0.3f);
    EXPECT_NEAR(camera.m[0][0], cos(0.3) * cos(0.1) + sin(0.3) * sin(0.2) * sin(0.1), 1e-7);
    EXPECT_NEAR(camera.m[0][1], sin(0.3) * cos(0.2), 1e-7);
    EXPECT_NEAR(camera.m[0][2], sin(0.3) * sin(0.2) * cos(0.1) - cos(0.3) * sin(0.1), 1e-7);
}

TEST(Matrix, TurnsAboutAnyAxis)
{
    MATRIX3D axis, reference;
    axis.SetRotate(ANGLEAXIS(POINT3D(2, 0, 0), 0.3f));
    reference.SetRotateX(0.3f);
    EXPECT_MATRIX(axis, reference, 1e-15);
    axis.SetRotate(ANGLEAXIS(POINT3D(0, 0, 0), 0.3f));
    reference.SetRotateZ(0.3f);
    EXPECT_MATRIX(axis, reference, 1e-15);

    const double a = (1 + cos(1)) / 2, b = (1 - cos(1)) / 2, s = sin(1) / sqrt(2);
    axis.SetRotate(ANGLEAXIS(POINT3D(1, 1, 0), -1));
    EXPECT_MATRIX(axis, Rows({a, b, s, 0, b, a, -s, 0, -s, s, cos(1), 0, 0, 0, 0, 1}), 1e-7);

    axis.SetRotate(ANGLEAXISex(POINT3D(1, 2, 3), POINT3D(0, 0, 1), 0.3f));
    EXPECT_POINT(axis.PointTransform(POINT3D(1, 2, 3)), POINT3D(1, 2, 3), 1e-6);
    EXPECT_NEAR(axis.m[3][0], 1 - cos(0.3) + 2 * sin(0.3), 1e-7);
}

TEST(Matrix, InvertsUnlessItIsSingularForItsSize)
{
    const MATRIX3D source = Rows({2, 1, 0, 0, 0, 3, 0, 0, 1, 0, 4, 0, 5, 6, 7, 1});
    MATRIX3D inverse = source;
    inverse.Invert();
    inverse.Transform(source);
    EXPECT_TRUE(inverse.IsIdentity(1e-15));

    const auto third = [](double d) {
        return Rows({1, 2, 3, 0, 4, 5, 6, 0, 7, 8, 9 + d, 0, 0, 0, 0, 1});
    };
    EXPECT_TRUE(third(1e-10).Invert().IsIdentity(0)) << "nearly dependent rows";
    EXPECT_FALSE(third(1e-8).Invert().IsIdentity(0));
    MATRIX3D tiny;
    tiny.SetScale(POINT3D(1e-10f, 1e-10f, 1e-10f));
    EXPECT_NEAR(tiny.Invert().m[0][0], 1e10, 1e4) << "small, but not singular";
}

TEST(Matrix, RelatesOneMatrixToAnother)
{
    MATRIX3D parent, child, local, world;
    parent.SetRotate(POINT3D(0.1f, 0.2f, 0.3f));
    parent.MoveTo(POINT3D(1, 2, 3));
    child.SetScale(POINT3D(1, 2, 3));
    child.MoveTo(POINT3D(4, 5, 6));
    local.SetLocalMatrix(parent, child);
    world.SetMul(local, parent);
    EXPECT_MATRIX(world, child, 1e-12);
    local = child;
    local.SetLocalMatrix(parent, local); // may write over its source
    world.SetMul(local, parent);
    EXPECT_MATRIX(world, child, 1e-12);
}

TEST(Matrix, ExchangesYAndZ)
{
    MATRIX3D m = Rows({1, 2, 3, 0.5, 4, 5, 6, 0.25, 7, 8, 10, 0.125, 11, 12, 13, 2});
    m.Flip();
    EXPECT_MATRIX(m, Rows({1, 3, 2, 0.5, 7, 10, 8, 0.25, 4, 6, 5, 0.125, 11, 13, 12, 2}), 0);
}

TEST(Matrix, ComparesWithATolerance)
{
    MATRIX3D m;
    m.m[0][1] = 1e-20;
    EXPECT_TRUE(m.IsIdentity(0));
    m.m[0][1] = 2e-20;
    EXPECT_FALSE(m.IsIdentity(0));
    m.m[0][1] = 0.001;
    EXPECT_TRUE(m.Equal(MATRIX3D(), 0.001));
    EXPECT_FALSE(m.Equal(MATRIX3D(), 0));
    m.m[0][1] = std::numeric_limits<double>::quiet_NaN();
    EXPECT_FALSE(m.IsIdentity(1));
}

// --- Streams

TEST(Matrix, SavesOnlyWhatDiffersFromTheIdentity)
{
    MATRIX3D move;
    move.MoveTo(POINT3D(1.5f, 2.25f, -3));
    const auto floats = NewMemoryStream();
    move.Save(floats.get(), 0x1003, false);
    EXPECT_THAT(Bytes(floats.get()),
                testing::ElementsAre(0x10, 0x03, 0, 0, 0, 20, 0x70, 0, 0x3F, 0xC0, 0, 0, 0x40, 0x10,
                                     0, 0, 0xC0, 0x40, 0, 0));

    move.m[0][0] = 0.1; // no float is 0.1
    const auto doubles = NewMemoryStream();
    move.Save(doubles.get(), 0x1003, false);
    EXPECT_EQ(doubles->GetSize(), 6 + 2 + 4 * 8);

    const auto nothing = NewMemoryStream();
    MATRIX3D().Save(nothing.get(), 0x1003, false);
    EXPECT_EQ(nothing->GetSize(), 0);
    MATRIX3D().Save(nothing.get(), 0x1003, true);
    EXPECT_EQ(nothing->GetSize(), 8);
}

TEST(Matrix, LoadsBitForBitInBothByteOrders)
{
    std::mt19937 random(1);
    for (const auto mode : {E3_BINARY_BIGENDIAN, E3_BINARY_LITTLEENDIAN})
        for (const bool hasChunk : {true, false}) {
            MATRIX3D saved, loaded;
            for (auto& row : saved.m)
                for (double& element : row)
                    element = std::uniform_real_distribution(-1.0, 1.0)(random);
            const auto stream = NewMemoryStream();
            stream->SetBinaryMode(mode);
            saved.Save(stream.get(), hasChunk ? 0x1003 : 0, false);
            stream->Seek(0, e3_SEEK_START);
            if (hasChunk)
                stream->OpenChunk(nullptr);
            loaded.Load(stream.get());
            EXPECT_MATRIX(loaded, saved, 0);
        }
}

TEST(Matrix, IsTheIdentityWhereItsFileIsCut)
{
    MATRIX3D saved;
    saved.MoveTo(POINT3D(1.5f, 2.25f, -3));
    const auto whole = NewMemoryStream();
    saved.Save(whole.get(), 0x1001, false);
    auto bytes = Bytes(whole.get());
    const e3_PTR<e3_STREAM> cut(e3_STREAM::CreateFromMemory(bytes.data(), bytes.size() - 4));
    MATRIX3D loaded;
    cut->OpenChunk(nullptr);
    loaded.Load(cut.get());
    EXPECT_MATRIX(loaded, MATRIX3D(), 0);
}

// --- Parts

TEST(Matrix, ComesApartIntoTranslationAnglesScaleAndShear)
{
    const auto compose = [](POINT3D scale, POINT3D angles, POINT3D translation) {
        MATRIX3D m;
        m.SetScale(scale);
        m.Rotate(angles);
        m.MoveTo(translation);
        return m;
    };
    POINT3D t, r, s, shear;
    POINT4D perspective;
    EXPECT_TRUE(compose({2, 3, 4}, {0.1f, 0.2f, 0.3f}, {5, 6, 7})
                    .Decompose(&t, &r, &s, &shear, &perspective));
    EXPECT_POINT(t, POINT3D(5, 6, 7), 1e-6);
    EXPECT_POINT(r, POINT3D(0.1f, 0.2f, 0.3f), 1e-6);
    EXPECT_POINT(s, POINT3D(2, 3, 4), 1e-5);
    EXPECT_POINT(shear, POINT3D(), 1e-6);
    EXPECT_EQ(perspective, POINT4D());

    compose({2, 3, -4}, {0.1f, 0.2f, 0.3f}, {}).Decompose(nullptr, &r, &s, nullptr, nullptr);
    EXPECT_POINT(s, POINT3D(-2, -3, -4), 1e-5);
    EXPECT_POINT(r, POINT3D(-0.1f, -0.2f, static_cast<float>(0.3 - pi)), 1e-6);

    Rows({2, 0, 0, 0, 1, 3, 0, 0, 0.5, 0.375, 4, 0, 0, 0, 0, 1})
        .Decompose(nullptr, nullptr, &s, &shear, nullptr);
    EXPECT_POINT(s, POINT3D(2, 3, 4), 1e-6);
    EXPECT_POINT(shear, POINT3D(1 / 3.f, 1 / 8.f, 3 / 32.f), 1e-6);

    Rows({1, 0, 0, 0.1, 0, 1, 0, 0.2, 0, 0, 1, 0.3, 0, 0, 0, 1})
        .Decompose(nullptr, nullptr, &s, nullptr, &perspective);
    EXPECT_EQ(perspective, POINT4D(0.1f, 0.2f, 0.3f, 1));
    EXPECT_POINT(s, POINT3D(1, 1, 1), 1e-6);

    t = {9, 9, 9};
    EXPECT_FALSE(
        Rows({1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}).Decompose(&t, &t, &t, &t, nullptr));
    EXPECT_EQ(t, POINT3D(9, 9, 9));
}

TEST(Matrix, ComesApartIntoPolarPartsAndBack)
{
    for (const POINT3D& scale :
         {POINT3D(2, 3, 4), POINT3D(2, 3, -4), POINT3D(2, 2, 2), POINT3D(1, 5, 1)}) {
        MATRIX3D m, composed;
        m.SetScale(scale);
        m.Rotate(POINT3D(0.3f, -0.5f, 1.1f));
        m.MoveTo(POINT3D(5, 6, 7));
        AFFINEPARTS parts;
        m.AffineDecompose(parts);
        EXPECT_EQ(parts.f, scale.z < 0 ? -1 : 1);
        EXPECT_EQ(m.Sign(), parts.f);
        EXPECT_EQ(m.IsFlipped(), scale.z < 0);
        composed.AffineCompose(parts);
        EXPECT_MATRIX(composed, m, 1e-5);
    }

    MATRIX3D m;
    m.SetScale(POINT3D(2, 3, 4));
    m.RotateZ(0.3f);
    AFFINEPARTS parts;
    m.AffineDecompose(parts);
    EXPECT_QUAT(parts.q, QUAT(0, 0, static_cast<float>(-sin(0.15)), static_cast<float>(cos(0.15))),
                1e-6);
    EXPECT_POINT(parts.k, POINT3D(2, 3, 4), 1e-5);
}

TEST(Matrix, HasPolarPartsEvenWhenItIsFlat)
{
    const auto decompose = [](const MATRIX3D& m) {
        HMATRIX h;
        HAFFINEPARTS parts;
        MtoH(&m, h);
        decomp_affine(h, &parts);
        return parts;
    };
    const HAFFINEPARTS line = decompose(Rows({1, 2, 3, 0, 2, 4, 6, 0, 3, 6, 9, 0, 0, 0, 0, 1}));
    EXPECT_NEAR(line.k.x, 0, 1e-12);
    EXPECT_NEAR(line.k.y, 0, 1e-12);
    EXPECT_NEAR(line.k.z, 14, 1e-12);
    EXPECT_NEAR(line.q.w, 1, 1e-12);
    MATRIX3D zero;
    zero.SetScale(POINT3D());
    const HAFFINEPARTS nothing = decompose(zero);
    EXPECT_EQ(nothing.q.w, 1);
    EXPECT_EQ(nothing.k.x, 0);
    EXPECT_EQ(nothing.f, 1);

    // No determinant tells of the mirror, so the rotation has to.
    for (const POINT3D& scale :
         {POINT3D(2, -3, 0), POINT3D(-2, -3, 0), POINT3D(0, 0, -4), POINT3D(0, 5, 0)}) {
        MATRIX3D flat, composed;
        flat.SetScale(scale);
        flat.Rotate(POINT3D(0.3f, -0.5f, 1.1f));
        AFFINEPARTS parts;
        flat.AffineDecompose(parts);
        EXPECT_NEAR(parts.q.Length(), 1, 1e-6);
        composed.AffineCompose(parts);
        EXPECT_MATRIX(composed, flat, 1e-5);
    }

    const HAFFINEPARTS mirror = decompose(Rows({0, 1, 0, 0, 1, 0, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1}));
    EXPECT_EQ(mirror.f, -1);
    EXPECT_NEAR(mirror.q.x, sqrt(0.5), 1e-12);
    EXPECT_NEAR(mirror.q.y, -sqrt(0.5), 1e-12);
    EXPECT_NEAR(mirror.k.z, 2, 1e-12);

    HAFFINEPARTS inverse;
    invert_affine(&line, &inverse);
    EXPECT_NEAR(inverse.k.z, 1 / 14.0, 1e-12);
}
