// The controller of a node's matrix.
#include "ErrorLog.h"
#include "NativeFile.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TestContext.h"

#include <cmath>
#include <gmock/gmock.h>
#include <numbers>

using testing::ElementsAre;

namespace
{

constexpr float QUARTER = std::numbers::pi_v<float> / 2;

bool IsNear(const POINT3D& a, const POINT3D& b) { return (a - b).Length() < 1e-4f; }

// Turns about all axes.
const POINT3D ANGLES(0.3f, -0.7f, 1.1f);

// Each test gets a scene of its own with one node and that node's transform controller. The
// members are built in the order in which they stand: the node needs the scene and the controller
// needs the node. Both are plain pointers into the scene, so a test that ends the scene must hold
// the controller itself to go on using it.
class Transforms : public testing::Test
{
protected:
    // Like the other helpers, passes no clip, which means the active one. The first key also
    // brings a clip into being if the controller has none yet.
    void AddPosition(float time, const POINT3D& place)
    {
        static_cast<TPosKey*>(move->AddPositionKey(time, nullptr))->SetPosition(&place);
    }
    TRotKey* AddRotation(float time)
    {
        return static_cast<TRotKey*>(move->AddRotationKey(time, nullptr));
    }
    void AddScale(float time, float factor)
    {
        const POINT3D factors(factor, factor, factor);
        static_cast<TScaleKey*>(move->AddScaleKey(time, nullptr))->SetScale(&factors);
    }

    // Counts as a failure if the controller has no answer, which it must have even for a track
    // without keys. Rotations come as Euler angles in radians.
    POINT3D Value(KEYTYPE type, float time)
    {
        POINT3D value;
        EXPECT_TRUE(move->GetTrackValue(type, time, &value, nullptr));
        return value;
    }
    MATRIX3D Turned(float time)
    {
        MATRIX3D matrix;
        move->GetTransform(time, nullptr, &matrix, nullptr);
        return matrix;
    }

    RunningEngine engine;
    TestContext context;
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_NODE* node = scene->CreateChild(0, nullptr, nullptr);
    e3_CONTROL* move = static_cast<e3_CONTROL*>(node->AddController(e3_PROP_TRANSFORM));
};

} // namespace

// The position key says where the pivot goes, so turning and scaling may not move it away from (5,
// 0, 0). The keys turn by 0, 1 and 2 radians and scale by 1, 2 and 3, which would carry the pivot
// off if they worked about the origin instead.
TEST_F(Transforms, TurnAndScaleAboutThePivot)
{
    const POINT3D pivot(1, 0, 0);
    move->SetPivotPoint(&pivot);
    AddPosition(0, {5, 0, 0});
    for (const int time : {0, 1, 2}) {
        const ANGLEAXIS turn({1, 2, 3}, time);
        AddRotation(time)->SetAngleAxis(&turn);
        AddScale(time, time + 1);
    }
    for (const float time : {0.0f, 0.5f, 1.7f, 2.0f}) {
        node->Animate(time, 0);
        MATRIX3D world;
        node->GetWorldMatrix(&world, 1);
        EXPECT_TRUE(IsNear(world.PointTransform(pivot), {5, 0, 0})) << time;
        move->GetWorldTM(node, time, &world, nullptr);
        EXPECT_TRUE(IsNear(world.PointTransform(pivot), {5, 0, 0})) << time;
        // Children get a matrix without the pivot: it is their origin, not the pivot, that lands
        // on the position.
        MATRIX3D forChildren;
        node->GetMatrix(&forChildren, false);
        EXPECT_TRUE(IsNear(forChildren.PointTransform(POINT3D()), {5, 0, 0}));
    }
    // The node needs a second matrix as long as its own and that of its children differ. With
    // e3_CONTROL_PIVOTCHILDREN the children follow the pivot as well, one matrix is enough and the
    // extra one must go.
    EXPECT_TRUE(node->extraMatrix);
    EXPECT_EQ(node->Animate(2, 0), 0u) << "it is there already";

    move->SetFlags(e3_CONTROL_PIVOTCHILDREN);
    node->Animate(0, 0);
    EXPECT_FALSE(node->extraMatrix);
}

// Without keys the controller has nothing to say about the place, so the matrix that was set by
// hand stays, exactly.
TEST_F(Transforms, KeepAPlaceWithoutKeys)
{
    MATRIX3D place, found;
    place.Offset({1, 2, 3});
    node->SetMatrix(&place, false);
    EXPECT_EQ(node->Animate(0, 0), 0u);
    EXPECT_TRUE(node->localMatrix->Equal(place, 0));
    move->GetWorldTM(node, 0, &found, nullptr);
    EXPECT_TRUE(found.Equal(place, 0));
    move->GetWorldTM(node->CreateChild(0, nullptr, nullptr), 0, &found, nullptr);
    EXPECT_TRUE(found.Equal(place, 0)) << "a child without a place of its own";

    place.Offset({1, 0, 0});
    move->SetLocalMatrix(&place);
    node->Animate(0, 0);
    EXPECT_TRUE(node->localMatrix->Equal(place, 0));
    EXPECT_TRUE(move->GetLocalMatrix(&found));
    // Null takes the matrix away again. GetLocalMatrix then answers false but still writes the
    // identity, so the place from the call before does not linger in found.
    move->SetLocalMatrix(nullptr);
    EXPECT_FALSE(move->GetLocalMatrix(&found));
    EXPECT_TRUE(found.IsIdentity(0));
}

TEST_F(Transforms, AnswerTheValuesOfTheirTracks)
{
    EXPECT_EQ(Value(KEYTYPE_POSITION, 0), POINT3D());
    EXPECT_EQ(Value(KEYTYPE_SCALE, 0), POINT3D(1, 1, 1));
    POINT3D value;
    EXPECT_FALSE(move->GetTrackValue(KEYTYPE(4), 0, &value, nullptr));
    float start, end;
    EXPECT_FALSE(move->GetTimeRange(start, end, nullptr));

    AddPosition(3, {1, 2, 3});
    EXPECT_TRUE(move->GetTimeRange(start, end, nullptr));
    EXPECT_EQ(std::pair(start, end), std::pair(3.0f, 3.0f));
    // Angles of 0 at time 0 and 1 at time 2 give 0.5 / 2 = 0.25 at time 0.5. The range of times
    // now spans all tracks: from the first rotation key at 0 to the position key at 3.
    for (const int time : {0, 2}) {
        const POINT3D angles(time / 2.0f, 0, 0);
        AddRotation(time)->SetEulerAngles(&angles);
    }
    EXPECT_EQ(Value(KEYTYPE_ROTATION, 0.5f), POINT3D(0.25f, 0, 0));
    EXPECT_TRUE(move->GetTimeRange(start, end, scene->mainRange));
    EXPECT_EQ(std::pair(start, end), std::pair(0.0f, 3.0f));
    EXPECT_FALSE(move->GetTimeRange(start, end, scene->AddRange(L"empty")));
}

TEST_F(Transforms, AreAppliedAtATimeOrToAllKeys)
{
    AFFINEPARTS parts;
    parts.q = QUAT(0, 0, 0, 1);
    parts.k = {1, 1, 1};
    for (const int time : {0, 1, 2})
        AddPosition(time, {float(time), 0, 0});
    AddScale(0, 1);
    AddScale(2, 3);
    // Without a mode, a part that changes nothing gets no key, so the three position keys stay
    // three. TRANSFORMMODE_POSITION asks for the key anyway, which adds a fourth at 0.5.
    EXPECT_TRUE(move->Transform(0.5f, parts, 0, nullptr));
    EXPECT_EQ(move->GetKeysCount(KEYTYPE_POSITION, nullptr), 3);
    move->Transform(0.5f, parts, TRANSFORMMODE_POSITION, nullptr);
    EXPECT_EQ(move->GetKeysCount(KEYTYPE_POSITION, nullptr), 4);

    // With TRANSFORMMODE_ALLKEYS the time in the call picks no key: the one at 0.5 goes from (0.5,
    // 0, 0) to (1.5, 2, 3) and the one at 2 from (2, 0, 0) to (3, 2, 3).
    parts.t = {1, 2, 3};
    move->Transform(0, parts, TRANSFORMMODE_ALLKEYS, nullptr);
    EXPECT_EQ(Value(KEYTYPE_POSITION, 0.5f), POINT3D(1.5f, 2, 3));
    EXPECT_EQ(Value(KEYTYPE_POSITION, 2), POINT3D(3, 2, 3));

    // Between the factors 1 at time 0 and 3 at time 2 the track has 2 at time 1. Doubled, that is
    // 4, held by a new third key.
    parts.t = {};
    parts.k = {2, 2, 2};
    move->Transform(1, parts, 0, nullptr);
    EXPECT_TRUE(IsNear(Value(KEYTYPE_SCALE, 1), {4, 4, 4}));

    // A clip that isn't active gets its own new keys.
    e3_RANGE* const other = move->AddRange(scene->AddRange(L"other"));
    move->Transform(1, parts, 0, other);
    EXPECT_EQ(move->GetKeysCount(KEYTYPE_SCALE, other), 1);
    EXPECT_EQ(move->GetKeysCount(KEYTYPE_SCALE, nullptr), 3);
    EXPECT_NE(move->activeRange, other);
}

// Whatever form the keys have, the node turns further by the same rotation.
TEST_F(Transforms, RotateKeysOfEveryForm)
{
    AFFINEPARTS parts;
    parts.k = {1, 1, 1};
    MATRIX3D more;
    more.SetRotate(ANGLES);
    more.GetRotate(parts.q);
    const ANGLEAXIS turn({1, 2, 3}, 0.5f);
    const QUAT whole(turn);
    for (const uint32_t mode : {0u, uint32_t(TRANSFORMMODE_ALLKEYS)}) {
        for (int form = 0; form < 4; ++form) {
            while (move->DeleteKey(KEYTYPE_ROTATION, 0, nullptr)) {
            }
            for (const int time : {0, 1}) {
                TRotKey* const key = AddRotation(time);
                form == 0   ? key->SetAngleAxis(&turn)
                : form == 1 ? key->SetQuaternion(&whole)
                : form == 2 ? key->SetEulerAngles(&ANGLES)
                            : key->SetEulerAngles2(&ANGLES, EULERAXES_ZXY);
            }
            MATRIX3D expected = Turned(0);
            expected.Transform(more);
            move->Transform(0, parts, mode, nullptr);
            EXPECT_TRUE(Turned(0).Equal(expected, 1e-3)) << mode << " " << form;
        }
    }
}

// CloneWithoutParent works the matrix of the parent into the keys. At each checked time the clone
// must give what the original gives when followed by that matrix.
TEST_F(Transforms, StayWhereTheyAreWithoutTheParent)
{
    const ANGLEAXIS turns[] = {{{1, 2, 3}, 0.5f}, {{-2, 1, 0}, 0.9f}, {{0, 1, 1}, 0.2f}};
    const QUAT wholes[] = {QUAT(turns[0]), QUAT(turns[1]), QUAT(turns[2])};
    MATRIX3D parent;
    parent.SetRotate(ANGLES);
    // Equal factors keep angles as they are, but being negative they also mirror, so turns must
    // come out right in a mirrored space.
    parent.Scale({-2, -2, -2});
    parent.Offset({10, 20, 30});
    const POINT3D pivot(1, 2, 3);
    move->SetPivotPoint(&pivot);
    const auto check = [&](const char* keys) {
        const auto clone = static_cast<TKeyNode*>(move)->CloneWithoutParent(parent);
        EXPECT_EQ(clone->activeRange->mainRange, move->activeRange->mainRange);
        for (const float time : {0.f, 0.5f, 1.f, 1.7f, 2.f}) {
            MATRIX3D expected[2], found[2];
            move->GetTransform(time, &expected[0], &expected[1], nullptr);
            clone->GetTransform(time, &found[0], &found[1], nullptr);
            for (const int which : {0, 1}) {
                expected[which].Transform(parent);
                EXPECT_TRUE(found[which].Equal(expected[which], 2e-3)) << keys << " at " << time;
            }
        }
    };
    for (const int time : {0, 1, 2})
        AddPosition(time, {float(time * time), 1, 0});
    check("places");
    AddScale(0, 1);
    AddScale(2, 3);
    for (int form = 0; form < 2; ++form) {
        for (const int time : {0, 1, 2})
            form ? AddRotation(time)->SetQuaternion(&wholes[time])
                 : AddRotation(time)->SetAngleAxis(&turns[time]);
        check(form ? "quaternions" : "turns");
    }
    while (move->DeleteKey(KEYTYPE_ROTATION, 0, nullptr)) {
    }
    AddRotation(0)->SetEulerAngles(&ANGLES);
    check("angles");
    // Without position keys the clone still has to carry the offset of the parent.
    while (move->DeleteKey(KEYTYPE_POSITION, 0, nullptr)) {
    }
    check("no places");
}

// A turn of more than half a circle must not take the short way afterwards.
TEST_F(Transforms, BecomeEulerAnglesThatFollowTheirTurns)
{
    // Each turn starts where the one before ended, so the keys reach 0, 270 and 540 degrees. As
    // plain orientations, 0 and 270 degrees are only 90 apart the other way round, which is the
    // short way that must not be taken.
    const ANGLEAXIS none({0, 0, 1}, 0), wide({0, 0, 1}, 3 * QUARTER);
    AddRotation(0)->SetAngleAxis(&none);
    AddRotation(1)->SetAngleAxis(&wide);
    AddRotation(2)->SetAngleAxis(&wide);
    const MATRIX3D half = Turned(0.5f), late = Turned(1.5f);
    EXPECT_EQ(__GetNumSubItems(move, nullptr), 15);
    EXPECT_FALSE(move->MakeEditableRotTrack(nullptr));
    EXPECT_TRUE(move->MakeEditableRotTrack(nullptr));
    // 270 + 270 = 540 degrees, not reduced to 180, and with the opposite sign, as these Euler
    // angles count the other way round than turns about an axis.
    EXPECT_TRUE(IsNear(Value(KEYTYPE_ROTATION, 2), {0, 0, -6 * QUARTER}));
    EXPECT_TRUE(Turned(0.5f).Equal(half, 1e-4));
    EXPECT_TRUE(Turned(1.5f).Equal(late, 1e-4));

    POINT3D angles(1.5707963f, 0, -0.0174533f);
    SnapEuler(angles);
    EXPECT_EQ(angles, POINT3D(QUARTER, 0, float(-std::numbers::pi / 180)));
}

TEST_F(Transforms, KeepTheNodesPlaceInTheTracksWithoutKeys)
{
    MATRIX3D place;
    place.SetRotate(ANGLES);
    place.Offset({0, 0, 5});
    node->SetMatrix(&place, false);
    EXPECT_FALSE(move->FillEmptyTracks(node));
    // One scale key puts the controller in charge of the whole matrix. The turn and the offset of
    // the node must then go into the two empty tracks, or the node would jump to their neutral
    // values.
    AddScale(0, 1);
    EXPECT_TRUE(move->FillEmptyTracks(node));
    EXPECT_TRUE(Turned(0).Equal(place, 1e-5));
}

TEST_F(Transforms, ExchangeYAndZThereAndBack)
{
    const POINT3D pivot(1, 2, 3);
    move->SetPivotPoint(&pivot);
    AddPosition(0, {1, 2, 3});
    AddRotation(0)->SetEulerAngles2(&ANGLES, EULERAXES_ZXY);
    MATRIX3D expected = Turned(0);
    const MATRIX3D before = expected;
    expected.Flip();
    move->Flip(node);
    EXPECT_TRUE(Turned(0).Equal(expected, 1e-5));
    node->flags ^= e3_FLAG_FLIPPED;
    move->Flip(node);
    EXPECT_TRUE(Turned(0).Equal(before, 1e-5));
}

TEST_F(Transforms, LoseKeysThatSayNothing)
{
    const auto places = [&] {
        std::vector<float> found;
        for (int i = 0; i < move->GetKeysCount(KEYTYPE_POSITION, nullptr); ++i)
            found.push_back(
                static_cast<TPosKey*>(move->GetKey(KEYTYPE_POSITION, i, nullptr))->position.x);
        return found;
    };
    for (const float place : {1, 1, 1, 2, 2})
        AddPosition(move->GetKeysCount(KEYTYPE_POSITION, nullptr), {place, 0, 0});
    EXPECT_FALSE(move->Optimize(OPTIMIZETRACK_ROTATION | OPTIMIZETRACK_SCALE));
    // Only the middle one of the three equal keys goes. The first and the third hold the stretch
    // at rest, and the third also starts the move to 2. The answer is false although a key was
    // dropped.
    EXPECT_FALSE(move->Optimize(OPTIMIZETRACK_POSITION));
    EXPECT_THAT(places(), ElementsAre(1, 1, 2, 2));

    AddScale(0, 3);
    AddScale(5, 3);
    EXPECT_TRUE(move->Optimize(OPTIMIZETRACK_SCALE));
    EXPECT_EQ(move->GetKeysCount(KEYTYPE_SCALE, nullptr), 1);

    // Equal turns are not equal orientations: each adds 90 degrees to the one before, so no key is
    // without effect.
    const ANGLEAXIS quarter({0, 0, 1}, QUARTER);
    for (const int time : {0, 1, 2})
        AddRotation(time)->SetAngleAxis(&quarter);
    EXPECT_FALSE(move->Optimize(OPTIMIZETRACK_ROTATION)) << "they add up to a turn";
    EXPECT_EQ(move->GetKeysCount(KEYTYPE_ROTATION, nullptr), 3);
}

TEST_F(Transforms, ComeBackFromFilesAndSnapshots)
{
    const POINT3D pivot(1, 2, 3);
    const ANGLEAXIS turn({0, 1, 0}, 0.5f);
    const QUAT whole(turn);
    move->SetPivotPoint(&pivot);
    // Belongs to the first clip, so it must not show up among the keys of the second, which is
    // active from the next line on.
    AddPosition(0, {7, 0, 0});
    move->ActivateRange(move->AddRange(scene->AddRange(L"second")));
    AddRotation(0)->SetAngleAxis(&turn);
    AddRotation(1)->SetQuaternion(&whole);
    AddRotation(2)->SetEulerAngles2(&ANGLES, EULERAXES_YXZ);
    move->SetTrackFlags(KEYTYPE_ROTATION, TRACKFLAG_REPEATAFTER, nullptr);
    AddScale(1, 2);
    AddPosition(4, {1, 2, 3});
    move->GetKey(KEYTYPE_POSITION, 0, nullptr)->continuity = 0.5f;

    const auto check = [&](e3_CONTROL* control, int ranges) {
        POINT3D found;
        control->GetPivotPoint(&found);
        EXPECT_EQ(found, pivot);
        ASSERT_TRUE(control->ranges && control->activeRange);
        EXPECT_EQ(control->ranges->count, ranges);
        EXPECT_EQ(control->activeRange->mainRange->name.Compare(L"second"), 0);
        ASSERT_EQ(control->GetKeysCount(KEYTYPE_ROTATION, nullptr), 3);
        for (int type = 0; type < 3; ++type)
            EXPECT_EQ(static_cast<TRotKey*>(control->GetKey(KEYTYPE_ROTATION, type, nullptr))->type,
                      type);
        int order;
        static_cast<TRotKey*>(control->GetKey(KEYTYPE_ROTATION, 2, nullptr))
            ->GetEulerAngles2(&found, order);
        EXPECT_EQ(found, ANGLES);
        EXPECT_EQ(order, EULERAXES_YXZ);
        EXPECT_EQ(control->GetTrackFlags(KEYTYPE_ROTATION, nullptr),
                  uint32_t(TRACKFLAG_REPEATAFTER));
        ASSERT_EQ(control->GetKeysCount(KEYTYPE_POSITION, nullptr), 1);
        EXPECT_EQ(control->GetKey(KEYTYPE_POSITION, 0, nullptr)->continuity, 0.5f);
        EXPECT_EQ(control->GetKeysCount(KEYTYPE_SCALE, nullptr), 1);
    };
    const auto file = SaveTree(move);
    const auto loaded = LoadTree(file, scene, &context);
    ASSERT_TRUE(loaded);
    check(static_cast<e3_CONTROL*>(loaded.get()), 2);

    const auto stream = NewMemoryStream();
    move->Store(stream, nullptr);
    // A change that ReStore has to undo; without it the check would pass even if nothing were
    // read.
    move->DeleteKey(KEYTYPE_ROTATION, 1, nullptr);
    stream->Seek(0, e3_SEEK_START);
    move->ReStore(stream, nullptr);
    check(move, 2);

    // One clip goes to another node.
    const auto one = NewMemoryStream();
    // Storing a single clip still takes the pivot along, which check asks for. GetRange then leads
    // from the clip of the scene to that of the controller.
    move->Store(one, move->activeRange);
    auto* const other = static_cast<e3_CONTROL*>(
        scene->CreateChild(0, nullptr, nullptr)->AddController(e3_PROP_TRANSFORM));
    one->Seek(0, e3_SEEK_START);
    other->ReStore(one, nullptr);
    other->ActivateRange(other->GetRange(scene->GetRange(L"second")));
    check(other, 1);

    // Files may end anywhere and hold anything.
    const ErrorLog errors;
    for (size_t i = 0; i < file.size(); ++i) {
        LoadTree({file.begin(), file.begin() + i}, scene, &context);
        for (const uint8_t value : {0x00, 0x7F, 0xFF}) {
            auto damaged = file;
            damaged[i] = value;
            const auto object = LoadTree(damaged, scene, &context);
            // A changed byte can turn the object into another kind or into none, hence the checked
            // cast. A controller that was read must also bear being used.
            if (auto* const control = dynamic_cast<e3_CONTROL*>(object.get()))
                control->Animate(node, 1, 0);
        }
    }
}

TEST_F(Transforms, FindTheirClipAgainByItsName)
{
    for (const std::wstring& name : {std::wstring(), std::wstring(300, L'x')}) {
        move->ActivateRange(move->AddRange(scene->AddRange(name.c_str())));
        AddPosition(0, {1, 2, 3});
        const int clips = scene->ranges->count;
        const auto stream = NewMemoryStream();
        move->Store(stream, move->activeRange);
        stream->Seek(0, e3_SEEK_START);
        move->ReStore(stream, nullptr);
        // name.empty() counts as 1, so just the clip without a name may add to the clips of the
        // scene.
        EXPECT_EQ(scene->ranges->count, clips + name.empty()) << "without a name it is a new one";
        EXPECT_EQ(move->GetKeysCount(KEYTYPE_POSITION, nullptr), 1);
    }
}

TEST_F(Transforms, SurviveListenersThatDeleteTheirRanges)
{
    class Deleter : public e3_REFTARGET
    {
    public:
        void DeleteThis() override { delete this; }
        const char* GetInterfaceName() override { return "test_deleter"; }
        int OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD range) override
        {
            if (message == e3_MSG_RANGEADDED)
                static_cast<e3_BASECONTROL*>(source)->DelRange(reinterpret_cast<e3_RANGE*>(range));
            return 0;
        }
    };
    const e3_PTR<Deleter> deleter(new Deleter);
    move->AddRefTarget(deleter);
    // A controller without clips makes one for the first key. The listener has deleted it by the
    // time the message returns, so there is nowhere to put the key and the answer must be null
    // instead of a stale pointer.
    EXPECT_EQ(move->AddPositionKey(0, nullptr), nullptr);
    EXPECT_EQ(move->AddRange(nullptr), nullptr);
    EXPECT_FALSE(move->ranges);
    // The listener ends with this test body, before the controller does, so it has to be signed
    // off first.
    move->RemoveRefTarget(deleter);
}

TEST_F(Transforms, SurviveListenersThatRemoveTheMovingNode)
{
    class Remover : public e3_REFTARGET
    {
    public:
        void DeleteThis() override { delete this; }
        const char* GetInterfaceName() override { return "test_remover"; }
        int OnNotify(e3_REFSOURCE* source, uint32_t message, e3_WORD) override
        {
            if (message != e3_MSG_MATRIX) // it may have ended
                return 0;
            auto* const node = static_cast<e3_NODE*>(source);
            if (node->parent)
                node->parent->RemoveChild(node);
            return 0;
        }
    };
    const e3_PTR<Remover> remover(new Remover);
    AddPosition(0, {1, 2, 3});
    node->SetObject(e3Take(new CAMERA3D(scene)).get());
    node->AddRefTarget(remover);
    scene->SetTime(0, 1);
    EXPECT_FALSE(scene->firstChild);
}

// Somebody may hold a controller when its scene ends.
TEST_F(Transforms, OutliveTheirScene)
{
    const auto held = e3Share(move);
    AddPosition(0, {1, 2, 3});
    node = nullptr;
    scene.reset();
    EXPECT_FALSE(held->scene);
    // The clip from the first key is still active, so a controller without a scene can take more
    // keys.
    AddPosition(1, {2, 3, 4});
    EXPECT_EQ(Value(KEYTYPE_POSITION, 1), POINT3D(2, 3, 4));
}
