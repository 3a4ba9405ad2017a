#include "Rendering/V4CZQCrossOverStream.h"
#include "TestHost.h"
#include "V4CAnimationClock.h"
#include "V4CTeruInstance.h"
#include "V4CTextOutlines.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

namespace
{

TEST(AnimationClock, PlaysLoopsAndPingPong)
{
    const struct {
        V4EPlayMode mode;
        int loops, direction;
        double time, delta;
        double newTime;
        int newDirection, newLoops;
        V4EPlayMode newMode;
    } cases[] = {
        {V4E_PLAY_LOOP, -1, 1, 1.9, 0.3, 0.2, 1, -1, V4E_PLAY_LOOP},
        {V4E_PLAY_LOOP, -1, 1, 1.9, 3.0, 0.0, 1, -1, V4E_PLAY_LOOP},
        {V4E_PLAY_LOOP, 1, 1, 1.9, 0.3, 0.0, 1, 0, V4E_PLAY_OFF},
        {V4E_PLAY_LOOP, 0, 1, 1.0, 0.3, 0.0, 1, 0, V4E_PLAY_OFF},
        {V4E_PLAY_LOOP, -1, 1, 1.0, NAN, 0.0, 1, -1, V4E_PLAY_LOOP},
        {V4E_PLAY_PINGPONG, -1, 1, 1.8, 0.5, 2.0, -1, -1, V4E_PLAY_PINGPONG},
        {V4E_PLAY_PINGPONG, -1, -1, 2.0, 0.5, 1.5, -1, -1, V4E_PLAY_PINGPONG},
        {V4E_PLAY_PINGPONG, 2, -1, 0.1, 0.5, 0.0, 1, 1, V4E_PLAY_PINGPONG},
        // Backwards: the speed is as negative as these steps.
        {V4E_PLAY_LOOP, -1, 1, 0.1, -0.3, 1.8, 1, -1, V4E_PLAY_LOOP},
        {V4E_PLAY_LOOP, -1, 1, 0.1, -3.0, 2.0, 1, -1, V4E_PLAY_LOOP},
        {V4E_PLAY_PINGPONG, -1, 1, 0.1, -0.5, 0.0, -1, -1, V4E_PLAY_PINGPONG},
        {V4E_PLAY_PINGPONG, -1, -1, 0.0, -0.5, 0.5, -1, -1, V4E_PLAY_PINGPONG},
        // The clip has become another one.
        {V4E_PLAY_LOOP, -1, 1, -7.0, 0.3, 0.3, 1, -1, V4E_PLAY_LOOP},
        {V4E_PLAY_PINGPONG, -1, -1, 9.0, 0.3, 1.7, -1, -1, V4E_PLAY_PINGPONG},
    };
    const V4CAnimationInfo range{0, 0, 2, 0};
    for (const auto& test : cases) {
        SCOPED_TRACE(std::to_string(&test - cases));
        V4CPlayState state{test.mode, 1, test.loops};
        int direction = test.direction;
        double time = test.time;
        EXPECT_TRUE(V4CAdvance(state, direction, time, range, test.delta));
        EXPECT_NEAR(time, test.newTime, 1e-9);
        EXPECT_EQ(direction, test.newDirection);
        EXPECT_EQ(state.loopCount, test.newLoops);
        EXPECT_EQ(state.mode, test.newMode);
    }
}

// Outlines that a host answers.
struct Outline {
    std::vector<double> points;
    std::vector<short> words;

    static unsigned Answer(const short*, const short*, void*& points, void*& words, void* data)
    {
        Outline& outline = *static_cast<Outline*>(data);
        points = outline.points.data();
        words = outline.words.data();
        return outline.words.size();
    }
};

TEST(TextOutlines, BecomePointsAndContours)
{
    V4CTeruInstance instance;
    std::vector<double> points;
    std::vector<short> starts;
    EXPECT_FALSE(instance.GetTextVectors(nullptr, nullptr, points, starts));

    // A contour, a line, an unknown word, a skipped point, a straight curve, a flagged contour.
    Outline outline{{0, 0, 10, 0, 99, 99, 10, 3, 10, 6, 10, 9, 5, 5}, {0, 1, 9, 3, 2, 7, 7, 0x80}};
    instance.SetTextOutlineHandler(Outline::Answer, &outline);
    EXPECT_TRUE(instance.GetTextVectors(nullptr, nullptr, points, starts));
    EXPECT_EQ(points, (std::vector<double>{0, 0, 10, 0, 10, 9, 5, 5}));
    EXPECT_EQ(starts, (std::vector<short>{0, short(0x8003)}));
    EXPECT_EQ(outline.words.back(), 0);

    // The second text counts from 0 again.
    EXPECT_TRUE(instance.GetTextVectors(nullptr, nullptr, points, starts));
    EXPECT_EQ(points.size(), 16u);
    EXPECT_EQ(starts, (std::vector<short>{0, short(0x8003), 0, 3}));

    outline.words = {0, 2, 0}; // ends inside a curve
    EXPECT_FALSE(instance.GetTextVectors(nullptr, nullptr, points, starts));
}

TEST(TextOutlines, CurvesStayWithinTheTolerance)
{
    std::vector<double> xs;
    const auto collect = [](void* data, double x, double y) {
        static_cast<std::vector<double>*>(data)->push_back(x);
        EXPECT_NEAR(std::hypot(x, y), 100, 0.1); // a quarter of a circle
    };
    const double k = 55.2285;
    EXPECT_TRUE(performCurveTo(collect, &xs, 100, 0, 100, k, k, 100, 0, 100, 1, 0));
    EXPECT_GE(xs.size(), 4u);
    EXPECT_LE(xs.size(), 32u);
    EXPECT_TRUE(std::is_sorted(xs.rbegin(), xs.rend()));
    EXPECT_EQ(xs.back(), 0);
}

TEST(HostStream, PassesThrough)
{
    TestHost host;
    ByteStream bytes("abcdef", L"model.u3d");
    auto* const stream =
        new V4CZQCrossOverStream(static_cast<V4CTeruInstance*>(host.instance), &bytes);
    EXPECT_EQ(bytes.references, 2);
    EXPECT_STREQ(stream->_GetFileName(), L"model.u3d");
    EXPECT_EQ(stream->GetSize(), 6);
    EXPECT_EQ(stream->Seek(-2, e3_SEEK_END), 4);
    char buffer[5] = "xxxx";
    EXPECT_EQ(stream->Read(buffer, 4), 2);
    EXPECT_EQ(std::string(buffer, 4), std::string("ef\0\0", 4));
    EXPECT_EQ(stream->Seek(1, e3_SEEK_START), 1);
    EXPECT_EQ(stream->Write("XY", 2), 2);
    EXPECT_EQ(stream->GetPos(), 3);
    EXPECT_EQ(bytes.bytes, "aXYdef");
    host.reported.clear();
    stream->Error("caf\xe9");
    EXPECT_EQ(host.reported, L"caf\u00e9");
    stream->DeleteThis();
    EXPECT_EQ(bytes.references, 1);
}

} // namespace
