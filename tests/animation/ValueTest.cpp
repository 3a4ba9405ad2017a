// Controllers of numbered parameters and of shapes.
#include "ErrorLog.h"
#include "MakeMesh.h"
#include "NativeFile.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TestContext.h"

#include <cmath>
#include <gmock/gmock.h>

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

class Values : public testing::Test
{
protected:
    // The cast is not checked, so the id must be that of a numbered parameter; other properties
    // get controllers of other types.
    TParamNode* Attach(e3_GENERIC* object, int id)
    {
        return static_cast<TParamNode*>(object->AddController(e3_PROPERTIES(id)));
    }

    RunningEngine engine;
    TestContext context;
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
};

// Adds a cube of eight points and its morph controller. The mesh stands before the controller,
// since members are built in the order of their declaration and the controller comes from the
// mesh.
class Shapes : public Values
{
protected:
    // As many equal points as the mesh has.
    e3_PTR<e3_VBUFFER> MakeTarget(const POINT3D& point, uint32_t count = 8)
    {
        e3_PTR<e3_VBUFFER> buffer(e3_VBUFFER::Create());
        buffer->elemsize = sizeof(POINT3D);
        buffer->flags = e3_ITEMFLAG_FLOATS;
        buffer->SetSize(count);
        std::fill_n(static_cast<POINT3D*>(buffer->data), count, point);
        return buffer;
    }

    // The target may be null. The amount is the weight of the target in a track with
    // TRACKFLAG_BLEND.
    void AddKey(float time, const e3_PTR<e3_VBUFFER>& target, float amount = 1)
    {
        auto* const key = static_cast<TMorphKey*>(morph->AddKey(time, nullptr));
        key->SetBuffer(target);
        key->SetAmount(amount);
    }

    std::vector<POINT3D> Points() { return {mesh->points, mesh->points + mesh->pointcount}; }

    e3_PTR<TOBJ3D> mesh = MakeCube(scene);
    E3_MORPHCONTROL* morph = static_cast<E3_MORPHCONTROL*>(mesh->AddController(e3_PROP_MORPH));
};

} // namespace

TEST_F(Values, MoveTheParametersOfTheirObjects)
{
    const e3_PTR<LIGHT3D> light(new LIGHT3D(scene));
    TParamNode* const shine = Attach(light, e3_PARAM_LIGHTMULTIPLIER);
    // Keys of 1 at time 0 and 5 at time 2 give 2 at time 0.5.
    for (const float time : {0.0f, 2.0f})
        static_cast<TParamKey*>(shine->AddKey(time, nullptr))->SetValueF(1 + 2 * time);
    EXPECT_EQ(light->Animate(0.5f, 0), uint32_t(e3_ANIMATED_VALUE | e3_ANIMATED_LIGHT));
    EXPECT_FLOAT_EQ(light->multiplier, 2);
    EXPECT_EQ(light->Animate(0.5f, 0), 0u) << "it is there already";
    // With e3_ANIMATE_CLIPTIME the time of the active clip counts and not the 0.5 in the call,
    // hence the 5 from the key at 2.
    scene->activeRange->time = 2;
    light->Animate(0.5f, e3_ANIMATE_CLIPTIME);
    EXPECT_FLOAT_EQ(light->multiplier, 5);

    MATERIAL3D* const paint = scene->CreateMaterial(0);
    const POINT3D red(1, 0, 0);
    static_cast<TParamKey*>(Attach(paint, e3_PARAM_DIFFUSE)->AddKey(0, nullptr))->SetValueP(&red);
    EXPECT_TRUE(paint->Animate(0, 0) & e3_ANIMATED_MATERIAL);
    EXPECT_EQ(paint->diffuse, red);

    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    TParamNode* const blink = Attach(node, e3_PARAM_VISIBLE);
    // The values are 0 at time 0 and 1 at time 1. Visibility is a whole number, so it is not
    // blended: at 0.5 the 0 still holds and the node is hidden.
    for (const int time : {0, 1})
        static_cast<TParamKey*>(blink->AddKey(time, nullptr))->SetValueI(time);
    node->Animate(0.5f, 0);
    EXPECT_TRUE(node->flags & e3_FLAG_HIDDEN) << "whole numbers change at the next key";
    node->Animate(1, 0);
    EXPECT_FALSE(node->flags & e3_FLAG_HIDDEN);

    const e3_PTR<e3_SUBD> smooth(new e3_SUBD);
    smooth->SetScene(scene);
    static_cast<TParamKey*>(Attach(smooth, e3_PARAM_SUBDLEVEL)->AddKey(0, nullptr))->SetValueI(3);
    smooth->Animate(0, 0);
    EXPECT_EQ(smooth->GetParam(e3_PARAM_SUBDLEVEL, 0, e3_VALUE_INT), 3u);
}

// What an id means is up to the object: one id is a float, the next a text or a handle.
TEST_F(Values, DontTouchParametersOfAnotherType)
{
    MATERIAL3D* const paint = scene->CreateMaterial(0);
    const POINT3D point(1, 2, 3);
    for (int id : {int(e3_PARAM_MAP0FILE), int(e3_PARAM_MAP0HANDLE), int(e3_PARAM_TEXTUREFOLDER),
                   int(e3_PARAM_DIFFUSE), int(e3_PARAM_REFLECTION), e3MapParam(0, MAPPARAM_FILEA),
                   e3MapParam(3, MAPPARAM_PICTURE)}) {
        for (int type : {PARAMKEY_POINT, PARAMKEY_INT, PARAMKEY_FLOAT}) {
            // The two pairs that do fit: a colour takes a point and the reflection a number with a
            // fraction. They would change the material and are left out.
            if ((id == e3_PARAM_DIFFUSE && type == PARAMKEY_POINT) ||
                (id == e3_PARAM_REFLECTION && type == PARAMKEY_FLOAT))
                continue;
            auto* const key = static_cast<TParamKey*>(Attach(paint, id)->AddKey(0, nullptr));
            type == PARAMKEY_POINT ? key->SetValueP(&point)
            : type == PARAMKEY_INT ? key->SetValueI(1234)
                                   : key->SetValueF(5);
            // Zero means that nothing was written. Taken at face value, 1234 could end up as a
            // handle or as the address of a text.
            EXPECT_EQ(paint->Animate(0, 0), 0u) << id << " " << type;
        }
    }
}

TEST_F(Values, ComeBackFromFilesAndSnapshots)
{
    const e3_PTR<LIGHT3D> light(new LIGHT3D(scene));
    TParamNode* const kind = Attach(light, e3_PARAM_LIGHTTYPE);
    for (const int time : {0, 1, 2})
        static_cast<TParamKey*>(kind->AddKey(time, nullptr))->SetValueI(3 - time);
    kind->GetKey(1, nullptr)->bias = 0.5f;
    kind->SetTrackFlags(TRACKFLAG_REPEATAFTER, nullptr);
    kind->SetThreshold(0.25f);

    const auto check = [](e3_PARAMCONTROL* control) {
        ASSERT_EQ(control->GetKeysCount(nullptr), 3);
        EXPECT_EQ(control->GetTrackFlags(nullptr), uint32_t(TRACKFLAG_REPEATAFTER));
        EXPECT_EQ(control->GetKey(1, nullptr)->bias, 0.5f);
        POINT3D value;
        EXPECT_TRUE(control->GetValueAtTime(1, &value, nullptr));
        EXPECT_EQ(value, POINT3D(2, 0, 0));
    };
    const auto loaded = LoadTree(SaveTree(kind), scene, &context);
    auto* const copy = dynamic_cast<TParamNode*>(loaded.get());
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->GetProp(), e3_PARAM_LIGHTTYPE);
    EXPECT_EQ(copy->GetThreshold(), 0.25f);
    check(copy);

    for (const bool isAll : {true, false}) {
        e3_RANGE* const only = isAll ? nullptr : kind->activeRange;
        const auto stream = NewMemoryStream();
        kind->Store(stream, only);
        // The bias is changed first, because deleting key 0 moves the others down and key 1 would
        // be another one. Both changes have to be undone by ReStore.
        kind->GetKey(1, nullptr)->bias = 0;
        kind->DeleteKey(0, nullptr);
        stream->Seek(0, e3_SEEK_START);
        kind->ReStore(stream, only);
        check(kind);
    }
}

TEST_F(Shapes, GoFromOneTargetToTheNext)
{
    // Halfway between x = 0 and x = 2 the points are at 1. The third target has 7 points instead
    // of 8 and the fourth key has no target at all; towards these the mesh must stay as it is.
    AddKey(0, MakeTarget({0, 0, 0}));
    AddKey(10, MakeTarget({2, 0, 0}));
    AddKey(20, MakeTarget({9, 9, 9}, 7));
    AddKey(30, nullptr);
    const e3_PTR<e3_MESH> still(
        mesh->EvaluateMesh(4, nullptr)); // shares the points until they move
    EXPECT_EQ(mesh->Animate(5, 0), uint32_t(e3_ANIMATED_SHAPE));
    EXPECT_THAT(Points(), Each(POINT3D(1, 0, 0)));
    // The mesh must take a copy of the points before it writes, or this corner of the other mesh
    // would move along.
    EXPECT_EQ(still->points[7], POINT3D(1, 1, 1));
    EXPECT_EQ(mesh->Animate(5, 0), 0u);
    EXPECT_EQ(mesh->Animate(15, 0), 0u) << "the next target has other points";
    EXPECT_EQ(mesh->Animate(30, 0), 0u);
}

TEST_F(Shapes, AreMixedAndKeepAllTheirKeysInFiles)
{
    const auto left = MakeTarget({0, 0, 0}), right = MakeTarget({2, 0, 0});
    AddKey(0, left, 1);
    // Comes after the first key, which creates the clip that holds the flag, and before a second
    // key is put at time 0.
    morph->SetTrackFlags(TRACKFLAG_BLEND, nullptr);
    AddKey(10, left, 0);
    AddKey(0, right, 0);
    AddKey(10, right, 1);
    morph->GetKey(3, nullptr)->tension = 0.5f;
    // At time 5 both targets weigh 0.5, which gives (0.5 * 0 + 0.5 * 2) / (0.5 + 0.5) = 1.
    mesh->Animate(5, 0);
    EXPECT_THAT(Points(), Each(POINT3D(1, 0, 0)));

    const auto loaded = LoadTree(SaveTree(morph), scene, &context);
    auto* const copy = dynamic_cast<E3_MORPHCONTROL*>(loaded.get());
    ASSERT_TRUE(copy);
    ASSERT_EQ(copy->GetKeysCount(nullptr), 4);
    EXPECT_EQ(copy->GetKey(3, nullptr)->tension, 0.5f);
    mesh->Animate(0, 0);
    EXPECT_THAT(Points(), Each(POINT3D(0, 0, 0)));
    copy->Animate(mesh, 5, 0);
    EXPECT_THAT(Points(), Each(POINT3D(1, 0, 0)));

    // Weights that have no sound sum leave the mesh alone.
    for (const float amount : {0.0f, -1.0f, INFINITY}) {
        // The weights add up to zero, less than zero or infinity; the mesh must then keep the
        // points from the step before.
        for (int i = 0; i < 4; ++i)
            static_cast<TMorphKey*>(copy->GetKey(i, nullptr))->SetAmount(amount);
        copy->Animate(mesh, 5, 0);
        EXPECT_THAT(Points(), Each(POINT3D(1, 0, 0))) << amount;
    }
}

// For nodes the same bit says that the clip plane has moved, and then views forget what they show.
TEST_F(Shapes, LeaveTheViewsAlone)
{
    AddKey(0, MakeTarget({0, 0, 0}));
    AddKey(1, MakeTarget({1, 0, 0}));
    scene->CreateChild(0, nullptr, nullptr)->SetObject(mesh);
    EXPECT_EQ(scene->Animate(0.5f, 0), uint32_t(SCENE_CHANGE_OBJECT));
}

// A file can put any controller anywhere, and a message in each frame would lock the host.
TEST_F(Shapes, SayNothingWhereNoneCanBe)
{
    // A material has no points to morph, yet it takes the controller. SetTime animates it, and the
    // log must stay empty.
    auto* const lost =
        static_cast<E3_MORPHCONTROL*>(scene->CreateMaterial(0)->AddController(e3_PROP_MORPH));
    lost->AddKey(0, nullptr);
    lost->SetTrackFlags(TRACKFLAG_BLEND, nullptr);
    const ErrorLog errors;
    scene->SetTime(1, 1);
    EXPECT_THAT(errors.texts, IsEmpty());
}

TEST_F(Shapes, StayAtATimeThatIsNone)
{
    AddKey(0, MakeTarget({1, 0, 0}));
    mesh->Animate(0, 0);
    // Blending works out weights from the time, and a time that is no number would spread through
    // them into the points.
    morph->SetTrackFlags(TRACKFLAG_BLEND, nullptr);
    mesh->Animate(NAN, 0);
    EXPECT_THAT(Points(), Each(POINT3D(1, 0, 0)));
}

// The ids of the chunks, those of ranges with the chunks in them.
TEST_F(Shapes, LieInFilesLikeAllKeysWithTheirClips)
{
    // Wraps the controller in a chunk of its own, so that reading stops where its chunks end. Each
    // list starts with the id of an outer chunk. Those up to 0x1004 are taken for clips, and the
    // ids inside follow; of the rest only the id is noted.
    const auto chunks = [](e3_BASECONTROL* control) {
        const auto stream = NewMemoryStream();
        stream->NewChunk(1);
        EXPECT_EQ(control->Save(stream, nullptr), 1);
        stream->CloseChunk();
        stream->Seek(0, e3_SEEK_START);
        stream->OpenChunk(nullptr);
        std::vector<std::vector<int>> found;
        while (stream->CanReadChunk()) {
            found.push_back({stream->OpenChunk(nullptr)});
            while (found.back()[0] <= 0x1004 && stream->CanReadChunk()) {
                found.back().push_back(stream->OpenChunk(nullptr));
                stream->CloseChunk();
            }
            stream->CloseChunk();
        }
        return found;
    };
    // Makes two clips, of which only the second is active and gets the keys, so the first is
    // stored without any.
    const auto addClips = [&](auto* control) {
        control->AddRange(nullptr);
        control->ActivateRange(control->AddRange(scene->AddRange(L"second")));
    };
    using LIST = std::vector<int>;
    addClips(morph);
    AddKey(0, MakeTarget({0, 0, 0}));
    AddKey(1, nullptr);
    EXPECT_THAT(chunks(morph),
                ElementsAre(LIST{0x1004, 0x1004}, LIST{0x1003, 0x1004, 0x1005, 0x1005}));

    MATERIAL3D* const paint = scene->CreateMaterial(0);
    TParamNode* const kind = Attach(paint, e3_PARAM_SHADINGMODEL);
    addClips(kind);
    static_cast<TParamKey*>(kind->AddKey(0, nullptr))->SetValueI(1);
    EXPECT_THAT(chunks(kind), ElementsAre(testing::_, LIST{0x1004, 0x1004},
                                          LIST{0x1003, 0x1004, 0x1005, 0x1001}));

    auto* const move = static_cast<e3_CONTROL*>(
        scene->CreateChild(0, nullptr, nullptr)->AddController(e3_PROP_TRANSFORM));
    addClips(move);
    move->AddScaleKey(0, nullptr);
    move->AddRotationKey(0, nullptr);
    move->AddPositionKey(0, nullptr);
    EXPECT_THAT(chunks(move),
                ElementsAre(LIST{0x1002, 0x1002}, LIST{0x1001, 0x1002, 0x1004, 0x1003, 0x1005}));
}

TEST_F(Shapes, NeedAnActiveClipForNewKeys)
{
    AddKey(0, nullptr);
    e3_RANGE* const walk = morph->activeRange;
    // The first key makes a clip by itself, but once a clip exists and none is active, a key
    // without a clip has nowhere to go and AddKey answers null. Naming the clip still works.
    morph->ActivateRange(nullptr);
    EXPECT_EQ(morph->AddKey(1, nullptr), nullptr);
    EXPECT_TRUE(morph->AddKey(1, walk));
    EXPECT_EQ(morph->GetKeysCount(walk), 2);
    float start, end;
    // The keys are there, but the clip counts only while it is active.
    EXPECT_FALSE(morph->GetTimeRange(start, end, walk->mainRange));
    walk->ActivateRange();
    EXPECT_TRUE(morph->GetTimeRange(start, end, walk->mainRange));
    EXPECT_EQ(end, 1);
}
