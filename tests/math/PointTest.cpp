#include "GCore.h"
#include "Streams.h"

#include <cmath>
#include <gmock/gmock.h>

using testing::FloatNear;

namespace
{

MATCHER_P2(IsNear, expected, tolerance, "is near " + testing::PrintToString(expected.x) + ", ...")
{
    return std::fabs(arg.x - expected.x) <= tolerance &&
           std::fabs(arg.y - expected.y) <= tolerance && std::fabs(arg.z - expected.z) <= tolerance;
}

} // namespace

TEST(Point, NormalizesExceptWhatIsAlreadyAUnitVector)
{
    EXPECT_THAT(POINT3D(3, 4, 12).Normalize(), IsNear(POINT3D(3 / 13.f, 4 / 13.f, 12 / 13.f), 0.f));
    EXPECT_EQ(POINT3D(0, 0, 0).Normalize(), POINT3D(0, 0, 1));
    const POINT3D unit(0.6f, 0.8f, 1e-9f);
    EXPECT_EQ(POINT3D(unit).Normalize(), unit);
    EXPECT_EQ(POINT3D(3, 4, 12).Length(), 13);
}

TEST(Point, RoundsHalvesAwayFromZeroAndIgnoresUselessSteps)
{
    const struct {
        double value, step, rounded;
    } cases[] = {
        {2.5, 1, 3},    {-2.5, 1, -3},   {2.7, 0, 2.7},
        {2.7, -1, 2.7}, {2.7, NAN, 2.7}, {0.37, 0.25, 0.25},
    };
    for (const auto& c : cases) {
        double value = c.value;
        _round(value, c.step);
        EXPECT_EQ(value, c.rounded) << c.value << " to steps of " << c.step;
    }
}

TEST(Point, ReordersItsCoordinates)
{
    const struct {
        int mode;
        POINT3D result;
    } cases[] = {
        {0, {1, 2, 3}}, {1, {1, 3, 2}}, {2, {2, 1, 3}}, {3, {2, 3, 1}},
        {4, {3, 1, 2}}, {5, {3, 2, 1}}, {6, {1, 2, 3}}, {-1, {1, 2, 3}},
    };
    for (const auto& c : cases) {
        POINT3D point(1, 2, 3);
        point.Swap(c.mode);
        EXPECT_EQ(point, c.result) << "mode " << c.mode;
    }
}

TEST(Point, PacksDirectionsIntoSteps)
{
    const struct {
        POINT3D direction;
        uint32_t azimuth, polar;
    } cases[] = {
        {{1, 0, 0}, 0, 2048},     {{0, 1, 0}, 1024, 2048},
        {{-1, 0, 0}, 2048, 2048}, {{0, -1, 0}, 3072, 2048},
        {{0, 0, 1}, 0, 0},        {{0, 0, -5}, 0, 4096},
        {{0, 0, 0}, 0, 0},        {{1, -0.0001f, 0}, 4096, 2048},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.direction.EncodeNormal(4096), c.azimuth | c.polar << 16)
            << c.direction.x << " " << c.direction.y << " " << c.direction.z;

    for (const POINT3D& d : {POINT3D(1, 2, 3), POINT3D(-3, 1, -2), POINT3D(0.1f, -5, 0)}) {
        POINT3D unpacked;
        unpacked.DecodeNormal(d.EncodeNormal(4096), 4096);
        EXPECT_THAT(unpacked, IsNear(POINT3D(d).Normalize(), 0.002f));
    }
}

TEST(Point, IsSavedAsThreeFloats)
{
    const auto stream = NewMemoryStream();
    EXPECT_EQ(POINT3D(1, 0, -2).Save(stream.get(), 0x1001), 1);
    EXPECT_THAT(Bytes(stream.get()), testing::ElementsAre(0x10, 0x01, 0, 0, 0, 18, 0x3F, 0x80, 0, 0,
                                                          0, 0, 0, 0, 0xC0, 0, 0, 0));
    stream->Seek(0, e3_SEEK_START);
    stream->OpenChunk(nullptr);
    POINT3D loaded;
    EXPECT_EQ(loaded.Load(stream.get()), 1);
    EXPECT_EQ(loaded, POINT3D(1, 0, -2));
    EXPECT_EQ(loaded.Load(stream.get()), E3_FAILED) << "there is nothing left to read";
}

TEST(Box, GrowsFromEmptyOnEveryAxis)
{
    BOX3D box;
    EXPECT_TRUE(box.IsEmpty());
    box += POINT3D(1, 2, 3);
    EXPECT_EQ(box, (BOX3D{{1, 2, 3}, {1, 2, 3}}));
    box += BOX3D(); // an empty box adds nothing
    box += POINT3D(0, 5, 3);
    EXPECT_EQ(box, (BOX3D{{0, 2, 3}, {1, 5, 3}}));
}
