/*
 * Tests animation tracks and the splines under them. Small helpers build a track from keys, and
 * SetPos writes the state at a given time into a matrix, from which the tests read a place or a
 * turned point. The track tests cover repeating, curves, key order, the forms of rotation and the
 * text description; the spline tests call the curve functions directly. Tracks keep computed state
 * between calls, so several tests change keys and ask again.
 */
#include "Streams.h"
#include "TestScene.h"

#include <cmath>
#include <gmock/gmock.h>
#include <numbers>

using testing::ElementsAre;
using testing::FloatNear;

namespace
{

constexpr float QUARTER = std::numbers::pi_v<float> / 2;

e3_PTR<TTrack> MakeTrack(TTrack::TRACK_TYPE type, uint32_t flags = 0)
{
    e3_PTR<TTrack> track(new TTrack(type));
    track->flags = flags;
    return track;
}

// Positions on the X axis.
e3_PTR<TTrack> MakeWay(const std::vector<std::pair<float, float>>& keys, uint32_t flags = 0)
{
    e3_PTR<TTrack> track = MakeTrack(TTrack::POSITION, flags);
    // The pairs may come in any order, since AddKey puts each key at its place in time.
    for (const auto& [time, x] : keys)
        static_cast<TPosKey*>(track->AddKey(time))->position.x = x;
    return track;
}

// Row 3 of the matrix holds the translation, so m[3][0] is the X position.
double PlaceAt(TTrack* track, float time)
{
    MATRIX3D matrix;
    track->SetPos(nullptr, &matrix, nullptr, time);
    return matrix.m[3][0];
}

std::vector<float> Times(TTrack* track)
{
    std::vector<float> times;
    for (int i = 0; i < track->count; ++i)
        times.push_back(track->Key(i)->time);
    return times;
}

} // namespace

TEST(Track, FollowsItsKeysAndRepeatsThem)
{
    // Without a flag the nearest end key holds, and each flag works on its own side only. With a
    // length of 10, time 25 falls on 5. Whole multiples differ by side: 20 gives the start of a
    // round, but -10 gives the end of one.
    const struct {
        uint32_t flags;
        float time;
        double place;
    } cases[] = {
        {0, 2.5f, 2.5},
        {0, -3, 0},
        {0, 15, 10},
        {TRACKFLAG_REPEATAFTER, 25, 5},
        {TRACKFLAG_REPEATAFTER, 20, 0},
        {TRACKFLAG_REPEATAFTER, -5, 0},
        {TRACKFLAG_REPEATBEFORE, -5, 5},
        {TRACKFLAG_REPEATBEFORE, -10, 10},
        {TRACKFLAG_SPLINE, 2.5f, 2.5}, // two keys make no curve
    };
    for (const auto& test : cases) {
        const auto way = MakeWay({{0, 0}, {10, 10}}, test.flags);
        EXPECT_DOUBLE_EQ(PlaceAt(way, test.time), test.place) << test.time << " " << test.flags;
    }
    // A single key leaves a range of length zero, so there is nothing to repeat and its place must
    // hold.
    const auto jump = MakeWay({{1, 4}}, TRACKFLAG_REPEATBEFORE | TRACKFLAG_REPEATAFTER);
    EXPECT_EQ(PlaceAt(jump, -7), 4);
    MATRIX3D matrix;
    EXPECT_FALSE(MakeTrack(TTrack::POSITION)->SetPos(nullptr, &matrix, nullptr, 0));
}

TEST(Track, FollowsACurveThroughThreeKeysOrMore)
{
    // At 0.5 a straight line would give 5. The expected 5.625 fits a cubic that leaves the first
    // key with slope 5 and lies flat at the top: 5 + 5 / 8. The hill is symmetric, so 1.5 gives
    // the same.
    const auto hill = MakeWay({{0, 0}, {1, 10}, {2, 0}}, TRACKFLAG_SPLINE);
    const std::pair<float, float> places[] = {
        {0.25f, 2.265625f}, {0.5f, 5.625f}, {1.5f, 5.625f}, {-3, 0}, {1, 10}, {9, 0}};
    for (const auto& [time, place] : places)
        EXPECT_FLOAT_EQ(PlaceAt(hill, time), place) << time;

    // These keys lie on a line of steady speed, where straight travel would give 5 and 20. With
    // unequal gaps the curve still departs from it.
    const auto slope = MakeWay({{0, 0}, {1, 10}, {3, 30}}, TRACKFLAG_SPLINE);
    EXPECT_FLOAT_EQ(PlaceAt(slope, 0.5f), 4.375f);
    EXPECT_FLOAT_EQ(PlaceAt(slope, 2), 20.833334f);

    // The curve stays as it was until somebody says that keys have changed.
    slope->Key(1)->tension = 1;
    EXPECT_FLOAT_EQ(PlaceAt(slope, 2), 20.833334f);
    slope->FlushCache();
    // The cast matters: compared as doubles, the two could differ by rounding alone, and the check
    // would pass with the old curve.
    EXPECT_NE(static_cast<float>(PlaceAt(slope, 2)), 20.833334f);
}

TEST(Track, KeepsItsKeysInOrder)
{
    const auto way = MakeWay({{5, 0}, {1, 0}, {3, 0}});
    EXPECT_THAT(Times(way), ElementsAre(1, 3, 5));
    // Without TRACKFLAG_NEWKEYS, adding at a time that has a key returns that key. NAN has no
    // place in the order and is refused.
    EXPECT_EQ(way->AddKey(3), way->Key(1));
    EXPECT_EQ(way->AddKey(NAN), nullptr);

    way->flags = TRACKFLAG_NEWKEYS;
    // The new key goes in front of the old one of the same time, at index 1. Removing index 2 must
    // therefore leave this one, though their times are equal.
    e3_KEY* const second = way->AddKey(3);
    EXPECT_THAT(Times(way), ElementsAre(1, 3, 3, 5));
    EXPECT_TRUE(way->FreeItem(way->Key(2)));
    EXPECT_EQ(way->Key(1), second) << "the other key of that time has gone";

    const e3_PTR<TestScene> scene(new TestScene); // 30 frames a second
    bool isNew;
    // A frame lasts about 0.0333 seconds. The key at 5 is 0.03 away, less than a frame, and is
    // found; 0.034 is more, so a new key is made.
    EXPECT_EQ(way->GetOrCreateKey(5.03f, scene, isNew), way->Key(2));
    EXPECT_FALSE(isNew);
    way->GetOrCreateKey(5.034f, scene, isNew);
    EXPECT_TRUE(isNew);
}

// A track remembers where it was. That must not show.
TEST(Track, AnswersTheSameForwardsBackwardsAndAfterChanges)
{
    const auto turns = MakeTrack(TTrack::ROTATION, TRACKFLAG_NEWKEYS);
    const auto add = [&](float time, float angle) {
        const ANGLEAXIS turn({0, std::sin(time), 1}, angle);
        static_cast<TRotKey*>(turns->AddKey(time))->SetAngleAxis(&turn);
    };
    // The division is between integers, so the times come in pairs: 0, 0, 1, 1, up to 9, 9.
    for (int i = 0; i < 20; ++i)
        add(i / 2, 0.1f * i);
    const auto check = [&] {
        // The times jump back and forth and past both ends, so a remembered place is often wrong
        // for the next question. A fresh track with copied keys has nothing to remember and gives
        // the expected answer.
        for (const float time : {0.0f, 0.5f, 3.0f, 3.5f, 9.0f, 12.0f, 2.5f, 1.0f, -1.0f, 8.25f}) {
            MATRIX3D first, second, expected, moved;
            moved.Offset({1, 2, 3});
            second = moved;
            turns->SetPos(nullptr, &first, &second, time);

            const auto fresh = MakeTrack(TTrack::ROTATION, TRACKFLAG_NEWKEYS);
            for (int i = 0; i < turns->count; ++i) {
                auto* const key = new TRotKey(*static_cast<TRotKey*>(turns->Key(i)));
                // Inserting by index keeps the copies in the same order. AddKey could swap the two
                // keys of one time, and the turns would then differ.
                fresh->AtInsert(i, key);
            }
            fresh->SetPos(nullptr, &expected, &moved, time);
            EXPECT_TRUE(first.Equal(expected, 0)) << time;
            EXPECT_TRUE(second.Equal(moved, 0)) << time;
        }
    };
    check();
    turns->AtFree(3);
    check();
    add(2.5f, 1);
    check();
    const ANGLEAXIS other({1, 0, 0}, 2);
    // This changes a key in place, with no call to FlushCache, and the next answers must still use
    // the new turn.
    static_cast<TRotKey*>(turns->Key(0))->SetAngleAxis(&other);
    check();
}

TEST(Track, TurnsInTheFormOfItsFirstKey)
{
    const auto turnedX = [](TTrack* track, float time) {
        MATRIX3D matrix;
        track->SetPos(nullptr, &matrix, nullptr, time);
        return matrix.PointTransform(POINT3D(1, 0, 0));
    };
    const auto isNear = [](const POINT3D& a, const POINT3D& b) { return (a - b).Length() < 1e-5f; };

    // Angles about an axis add up: a quarter, then half of the next quarter.
    const auto added = MakeTrack(TTrack::ROTATION);
    // Time 5 therefore stands at 135 degrees, which takes the X axis to (-half, -half, 0).
    const ANGLEAXIS quarter({0, 0, 1}, QUARTER);
    for (const float time : {0.0f, 10.0f})
        static_cast<TRotKey*>(added->AddKey(time))->SetAngleAxis(&quarter);
    const float half = std::sqrt(0.5f);
    EXPECT_TRUE(isNear(turnedX(added, 0), {0, -1, 0}));
    EXPECT_TRUE(isNear(turnedX(added, 5), {-half, -half, 0}));

    const auto euler = MakeTrack(TTrack::ROTATION);
    const POINT3D angles(0, 0, QUARTER);
    static_cast<TRotKey*>(euler->AddKey(0))->SetEulerAngles(&angles);
    EXPECT_TRUE(isNear(turnedX(euler, 0), {0, 1, 0}));

    const auto whole = MakeTrack(TTrack::ROTATION);
    MATRIX3D matrix;
    matrix.SetRotateZ(QUARTER);
    // Quaternion keys are whole orientations and do not add up: halfway from no turn to a quarter
    // is 45 degrees.
    const QUAT rotation(matrix), none(0, 0, 0, 1);
    static_cast<TRotKey*>(whole->AddKey(0))->SetQuaternion(&none);
    static_cast<TRotKey*>(whole->AddKey(1))->SetQuaternion(&rotation);
    EXPECT_TRUE(isNear(turnedX(whole, 0.5f), {half, half, 0}));
    EXPECT_TRUE(isNear(turnedX(whole, 1), {0, 1, 0}));
}

TEST(Track, DescribesItsKeys)
{
    const auto turns = MakeTrack(TTrack::ROTATION);
    auto* const key = static_cast<TRotKey*>(turns->AddKey(1));
    const POINT3D angles(QUARTER, 0, 2 * QUARTER);
    const auto describe = [&] {
        const auto stream = NewMemoryStream();
        turns->GetInfo(stream);
        return WideText(stream);
    };
    EXPECT_NE(describe().find(L"Rotation , 1 keys"), std::wstring::npos);
    key->SetEulerAngles(&angles);
    EXPECT_NE(describe().find(L"\tangle (x:90.00\u00B0 y:0.00\u00B0 z:180.00\u00B0)"),
              std::wstring::npos);
    // The angles are the same as before, but now only z is listed, followed by two blanks.
    key->SetEulerAngles2(&angles, 0x3E);
    EXPECT_NE(describe().find(L"\tangle (z:180.00\u00B0  )"), std::wstring::npos);
}

TEST(Spline, MeasuresItsLength)
{
    SPLINEKEY keys[5] = {};
    // The keys run from time -1 to 3 at speed 1, yet the length is 2: the outer two only shape the
    // ends, and the line goes from 0 to 2.
    for (int i = 0; i < 5; ++i)
        keys[i] = {float(i - 1), {float(i - 1), 0, 0}, 0, 0, 0};
    SplineInfo* const line = KB_PosInitialize(5, keys);
    EXPECT_FLOAT_EQ(KB_PosTotalLength(line), 2);
    // The length counts from the key before the given time, here the one at 1, and not from the
    // start of the line.
    EXPECT_FLOAT_EQ(KB_PosLength(line, 1.25f), 0.25f);
    POINT3D point;
    KB_PosInterpolate0_AL(line, 1.5f, point);
    EXPECT_FLOAT_EQ(point.x, 1.5f);
    KB_PosInterpolate1(line, 0.5f, point);
    EXPECT_EQ(point, POINT3D(1, 0, 0));
    int i;
    float u;
    InvertIntegral(line, 0, i, u);
    EXPECT_EQ(std::pair(i, u), std::pair(0, 0.0f));
    // The full length gives the end of the last segment, index 1 with u = 1, and not the start of
    // a segment 2 that does not exist.
    InvertIntegral(line, 2, i, u);
    EXPECT_EQ(std::pair(i, u), std::pair(1, 1.0f));
    KB_PosTerminate(line);
}

// Keys of one time have no direction between them.
TEST(Spline, StaysFiniteWhereKeysShareATime)
{
    const e3_PTR<e3_TCB> spline(e3_TCB::Create());
    const POINT3D points[] = {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}};
    POINT3D out;
    EXPECT_FALSE(spline->Interpolate(0, &out));
    // The first three points share time 0 and only the last is at 1, so two of the gaps are zero
    // and must not end up as divisors.
    for (const POINT3D& point : points)
        spline->Add(point.x < 3 ? 0 : 1, &point, 0, 0, 0);
    for (const float time : {-1.0f, 0.0f, 0.5f, 1.0f, 2.0f}) {
        EXPECT_TRUE(spline->Interpolate(time, &out));
        EXPECT_TRUE(std::isfinite(out.x)) << time;
    }
    EXPECT_EQ(spline->Count(), 4);
}
