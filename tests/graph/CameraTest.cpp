/*
 * Checks cameras, lights, the light cache and bones: what they save and load, how they answer
 * parameter calls, and the geometry they compute. Saving cases go through SavedChunks, which lists
 * the chunks and leaves the stream ready for Load. Light cache cases set fields on the light of a
 * LitScene and then take a new record from it. Cases that list described parameters need a
 * RunningEngine first, because the XML document comes from a module.
 */
#include "MessageLog.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TestContext.h"
#include "TestScene.h"
#include "TestView.h"

#include <cmath>
#include <gmock/gmock.h>
#include <numbers>

using std::numbers::pi;
using testing::ElementsAre;

namespace
{

// Saves the object inside an outer chunk and returns the ids of the chunks found in it, in order.
// The caller's stream is replaced and comes back with the outer chunk open, so that Load can
// follow at once.
template<class Object> std::vector<uint16_t> SavedChunks(Object* object, e3_PTR<e3_STREAM>& stream)
{
    stream = NewMemoryStream();
    stream->NewChunk(1);
    object->Save(stream.get(), nullptr);
    stream->CloseChunk();
    stream->Seek(0, e3_SEEK_START);
    std::vector<uint16_t> chunks;
    stream->OpenChunk(nullptr);
    while (stream->CanReadChunk()) {
        chunks.push_back(stream->OpenChunk(nullptr));
        stream->CloseChunk();
    }
    // The walk has used up the outer chunk, so the stream is rewound and the chunk opened again
    // for the caller.
    stream->Seek(0, e3_SEEK_START);
    stream->OpenChunk(nullptr);
    return chunks;
}

void ExpectNear(const POINT3D& point, const POINT3D& expected, float tolerance = 1e-5f)
{
    EXPECT_LT((point - expected).Length(), tolerance)
        << point.x << " " << point.y << " " << point.z;
}

// The numbers of the parameters that an object describes, in order.
std::vector<int> DescribedParams(e3_GENERIC* object)
{
    const e3_PTR<e3_EXTENSION> document(api->CreateExtension(E3_XMLDOCUMENT));
    auto* const node = dynamic_cast<e3_XMLNODE*>(document.get());
    if (!node) {
        // ASSERT macros return without a value and cannot be used in a function that returns a
        // vector, so the failure is recorded by hand.
        ADD_FAILURE() << "no XML module";
        return {};
    }
    EXPECT_EQ(object->QueryInfo(node, 0), 1);
    const auto stream = NewMemoryStream();
    node->SaveText(stream.get());
    const auto bytes = Bytes(stream.get());
    const std::string text(bytes.begin(), bytes.end()), mark = " prop=\"";
    std::vector<int> params;
    // The search position moves past the mark before the number is read, so the next search cannot
    // find the same mark. stoi stops at the closing quote.
    for (size_t at = 0; (at = text.find(mark, at)) != text.npos;)
        params.push_back(std::stoi(text.substr(at += mark.size())));
    return params;
}

} // namespace

TEST(Camera, SavesWhatIsNotUsual)
{
    TestScene* const scene = new TestScene;
    const e3_PTR<CAMERA3D> camera(new CAMERA3D(scene)), loaded(new CAMERA3D(scene));
    e3_PTR<e3_STREAM> stream;
    EXPECT_THAT(SavedChunks(camera.get(), stream), ElementsAre(0x100, 0x1001, 0x1006, 0x1005));

    camera->SetFOV(1);
    // The far distance comes first: -1 ends up in farClip and 0 in nearClip.
    camera->SetFarNearClip(-1, 0);
    camera->SetFOVBinding(CAMERA_BINDING_WIDTH);
    camera->SetOrtho(true);
    const POINT3D eye(1, 2, 3);
    camera->SetOrg(&eye);
    SavedChunks(camera.get(), stream);
    loaded->Load(stream.get(), nullptr);
    EXPECT_EQ(loaded->fov, 1);
    EXPECT_EQ(loaded->nearClip, 0);
    EXPECT_EQ(loaded->farClip, -1);
    EXPECT_EQ(loaded->binding, CAMERA_BINDING_WIDTH);
    EXPECT_EQ(loaded->origin, eye);
    EXPECT_TRUE(loaded->IsOrtho());
    // The cameras are destroyed at the end of the scope, after the test has given up its hold on
    // the scene.
    scene->Release();
}

TEST(Camera, KeepsItsFieldOfViewUsable)
{
    const e3_PTR<CAMERA3D> camera(new CAMERA3D(nullptr));
    // The angle is kept between 0.01 and pi - 0.01, so 4 becomes 3.1315928 and both 0 and -1
    // become 0.01.
    for (const auto& [angle, kept] :
         {std::pair{4.0f, 3.1315928f}, {0.0f, 0.01f}, {-1.0f, 0.01f}, {1.0f, 1.0f}}) {
        camera->SetFOV(angle);
        EXPECT_EQ(camera->GetFOV(), kept);
    }
    EXPECT_EQ(camera->GetParam(e3_PARAM_CAMERAPERSPECTIVE, 0, e3_VALUE_BOOL), 1u);
    // Perspective is the opposite of ortho, so clearing this parameter turns ortho on.
    camera->SetParam(e3_PARAM_CAMERAPERSPECTIVE, 0, e3_VALUE_BOOL);
    EXPECT_TRUE(camera->IsOrtho());
}

TEST(Camera, LooksAtItsTargetNodeUntilThatIsGone)
{
    TestScene* const scene = new TestScene;
    const e3_PTR<CAMERA3D> camera(new CAMERA3D(scene));
    e3_NODE* const target = e3_NODE::Create(scene);
    scene->AddChild(target);
    MATRIX3D place;
    place.SetTranslate(POINT3D(5, 0, 0));
    target->SetMatrix(&place, false);
    EXPECT_TRUE(camera->SetTargetNode(target));

    MATRIX3D world;
    world.SetTranslate(POINT3D(0, 0, 100));
    POINT3D eye, look, up;
    // Eye and up are points of the camera and move with the matrix, so up becomes (0, 1, 100), a
    // point above the eye and not a direction. The target is the node's own place in the world and
    // ignores the camera's matrix.
    camera->GetCameraPoints(&world, eye, look, up);
    ExpectNear(eye, {0, 0, 100});
    ExpectNear(look, {5, 0, 0});
    ExpectNear(up, {0, 1, 100});
    const e3_PTR<CAMERA3D> clone(camera->Clone(0));
    // A clone does not take over the target node.
    EXPECT_EQ(clone->GetTargetNode(), nullptr);

    scene->RemoveChild(target);
    target->Release();
    // By now both the tree and the test have let go of the node, so the camera must answer null
    // and not a stale pointer.
    EXPECT_EQ(camera->GetTargetNode(), nullptr);
    scene->Release();
}

TEST(Camera, MendsAnUpPointOnItsLine)
{
    // The eye is at the origin. An up point on the target or on the eye gives no direction and is
    // moved off the line, as far from the eye as the target is: 10 here. One behind the eye, such
    // as (0, 0, 3), is left alone.
    const struct {
        POINT3D target, up, mended;
        bool isMended;
    } cases[] = {
        {{0, 0, -10}, {0, 0, -10}, {-10, 0, 0}, true},
        {{0, 0, -10}, {0, 0, 0}, {0, 10, 0}, true},
        {{0, 0, -1}, {0, 0, 3}, {0, 0, 3}, false},
        {{0, 0, -1}, {0, 1, 0}, {0, 1, 0}, false},
    };
    for (const auto& c : cases) {
        TestContext context;
        const e3_PTR<CAMERA3D> camera(new CAMERA3D(nullptr));
        camera->target = c.target;
        camera->up = c.up;
        camera->PostProcess(nullptr, &context);
        ExpectNear(camera->up, c.mended, 1e-4f);
        // A repair is reported with two messages; an up point that is kept causes none.
        EXPECT_EQ(context.messages.size(), c.isMended ? 2u : 0u);
    }
}

TEST(Camera, LooksAlongTheZAxisOfItsView)
{
    const e3_PTR<CAMERA3D> camera(new CAMERA3D(nullptr));
    const e3_PTR<e3_NODE> node(e3_NODE::Create(nullptr));
    MATRIX3D place, view;
    place.SetTranslate(POINT3D(10, 0, 0));
    node->SetMatrix(&place, false);
    camera->GetWorldToView(node.get(), &view);
    ExpectNear(view.PointTransform(POINT3D(10, 0, -5)), {0, 0, 5});
    // Depth grows ahead of the camera, although it looks along the negative z axis of its node.
    // The x axis of the view is up cross forward, here (-1, 0, 0), so a point 1 to the right gets
    // x = -1.
    ExpectNear(view.PointTransform(POINT3D(11, 2, -5)), {-1, 2, 5});

    // The points are eye, target and up. Forward is +z and up is +x, so (3, 1, 9), which is (3, 1,
    // 2) from the eye, has height 3 and depth 2, and its y turns into x = -1.
    camera->GetWorldToView(POINT3D(0, 0, 7), POINT3D(0, 0, 8), POINT3D(1, 0, 7), &view);
    ExpectNear(view.PointTransform(POINT3D(3, 1, 9)), {-1, 3, 2});
}

TEST(Camera, TurnsItsUpPointAboutTheViewingLine)
{
    // An up point square to the viewing line makes a quarter turn about it. One about 25 degrees
    // off the line, one straight behind the eye and one on the eye stay where they are.
    const struct {
        POINT3D target, up, turned;
    } cases[] = {
        {{0, 0, -1}, {0, 1, 0}, {1, 0, 0}},
        {{0, 0, -1}, {0, 0.43f, -0.9f}, {0, 0.43f, -0.9f}},
        {{1, 1, 4}, {-1, -1, -4}, {-1, -1, -4}}, // straight behind the eye
        {{0, 0, -1}, {0, 0, 0}, {0, 0, 0}},
    };
    for (const auto& c : cases) {
        const e3_PTR<CAMERA3D> camera(new CAMERA3D(nullptr));
        camera->target = c.target;
        camera->up = c.up;
        camera->CheckUP();
        ExpectNear(camera->up, c.turned);
    }
}

TEST(Camera, DescribesItsParameters)
{
    const RunningEngine engine;
    const e3_PTR<CAMERA3D> camera(new CAMERA3D(nullptr));
    // The order is that of the description, not of the numbers.
    EXPECT_THAT(DescribedParams(camera.get()),
                ElementsAre(503, 502, 501, 507, 509, 508, 504, 505, 506));
}

// --- Lights

TEST(Light, SavesWhatIsNotUsual)
{
    const e3_PTR<LIGHT3D> light(new LIGHT3D(nullptr)), loaded(new LIGHT3D(nullptr));
    e3_PTR<e3_STREAM> stream;
    EXPECT_THAT(SavedChunks(light.get(), stream), ElementsAre(0x100));
    light->type = LIGHT_DIRECTIONAL;
    light->attenuation = LIGHT_ATTENUATION_ABC;
    light->color = {1, 0.5f, 0};
    light->outerCone = 3;
    light->position = {1, 2, 3};
    // The five fields changed above add five chunks to the one that is always there in this test.
    EXPECT_THAT(SavedChunks(light.get(), stream),
                ElementsAre(0x100, 0x1001, 0x1002, 0x1003, 0x1004, 0x1009));
    loaded->Load(stream.get(), nullptr);
    EXPECT_EQ(loaded->type, LIGHT_DIRECTIONAL);
    EXPECT_EQ(loaded->attenuation, LIGHT_ATTENUATION_ABC);
    EXPECT_EQ(loaded->color, light->color);
    EXPECT_EQ(loaded->outerCone, 3);
    EXPECT_EQ(loaded->position, light->position);
    EXPECT_FALSE(loaded->Compare(light.get(), 0)) << "lights are never shared";
}

TEST(Light, TakesItsTypeOnlyAsANumber)
{
    const e3_PTR<LIGHT3D> light(new LIGHT3D(nullptr));
    // A float is refused with 0, and the type stays as it was.
    EXPECT_EQ(light->SetParam(e3_PARAM_LIGHTTYPE, LIGHT_INFINITE, e3_VALUE_FLOAT), 0u);
    EXPECT_EQ(light->type, LIGHT_POINT);
    EXPECT_EQ(light->SetParam(e3_PARAM_LIGHTTYPE, LIGHT_SPOT, e3_VALUE_INT), 1u);
    EXPECT_EQ(light->GetParam(e3_PARAM_LIGHTTYPE, 0, e3_VALUE_INT), 1u);
    e3_STRING text;
    EXPECT_EQ(
        light->GetParam(e3_PARAM_LIGHTTYPE, reinterpret_cast<e3_WORD>(&text), e3_VALUE_STRING), 1u);
    EXPECT_GT(text.Length(), 0);
}

TEST(Light, HoldsItsTargetNodeInTheTreeUntilItEnds)
{
    TestScene* const scene = new TestScene;
    const e3_PTR<LIGHT3D> light(new LIGHT3D(scene)), copy(new LIGHT3D(scene));
    e3_NODE* const target = e3_NODE::Create(scene);
    light->SetTargetNode(target);
    copy->CopyFrom(light.get());
    // CopyFrom takes the target node along, unlike the camera's Clone.
    EXPECT_EQ(copy->GetTargetNode(), target);
    int isNeeded = 0;
    // The lights answer through the int whose address travels in the message. Two of them point at
    // the node, yet the answer is 1.
    target->Notify(e3_MSG_QUERYREMOVE, reinterpret_cast<e3_WORD>(&isNeeded));
    EXPECT_EQ(isNeeded, 1);

    light->SetTargetNode(nullptr);
    // The node was never put into the tree, so the test held it alone and this ends it; the link
    // in the copy must then read null.
    target->Release();
    EXPECT_EQ(copy->GetTargetNode(), nullptr);
    scene->Release();
}

TEST(Light, TellsItsSceneOfChangesOnceItIsFinished)
{
    TestScene* const scene = new TestScene;
    const e3_PTR<LIGHT3D> light(new LIGHT3D(scene));
    const float bright = 2;
    for (const bool isFinished : {false, true}) {
        scene->sceneFlags = 0;
        // The value is stored either way, but the scene is flagged only when postProcessed is set,
        // so loading a light does not count as a change.
        light->postProcessed = isFinished;
        light->SetParam(e3_PARAM_LIGHTMULTIPLIER, reinterpret_cast<e3_WORD>(&bright),
                        e3_VALUE_FLOAT);
        EXPECT_EQ(e3GetFloat(light.get(), e3_PARAM_LIGHTMULTIPLIER), 2);
        EXPECT_EQ(scene->sceneFlags, isFinished ? SCENE_FLAG_LIGHTSCHANGED : 0u);
    }
    scene->Release();
}

namespace
{

// A light in a scene, with its record in the light cache.
struct LitScene {
    LitScene()
    {
        node = e3_NODE::Create(scene);
        light = new LIGHT3D(scene);
        node->SetObject(light);
        // The node holds the light from here on, and the scene will hold the node. Both raw
        // pointers are good until the destructor releases the scene.
        light->Release();
        scene->AddChild(node);
        node->Release();
    }
    ~LitScene() { scene->Release(); }

    // Makes a new record at each call, so that it takes in what the test has just changed on the
    // light or its node.
    LIGHTCACHE Cache()
    {
        LIGHTCACHE cache(node);
        cache.Update();
        return cache;
    }

    TestScene* scene = new TestScene;
    e3_NODE* node;
    LIGHT3D* light;
};

} // namespace

TEST(LightCache, FadesWithTheDistance)
{
    LitScene lit;
    lit.light->innerRange = 2;
    lit.light->outerRange = 10;
    // Linear fading runs from 1 at the inner range to 0 at the outer one: at 6 it is (10 - 6) /
    // (10 - 2) = 0.5. In ABC mode the factor here is 1 / a, held to 1 at most, so a = 0.5 gives 1
    // and not 2. Where the light does not reach, and at distance 0 in ABC mode, the value stays
    // untouched.
    const struct {
        int mode;
        float a, distance;
        bool isLit;
        float value;
    } cases[] = {
        {LIGHT_ATTENUATION_LINEAR, 0, 1, true, 1},  {LIGHT_ATTENUATION_LINEAR, 0, 6, true, 0.5f},
        {LIGHT_ATTENUATION_LINEAR, 0, 10, true, 0}, {LIGHT_ATTENUATION_LINEAR, 0, 10.5f, false, 1},
        {LIGHT_ATTENUATION_ABC, 0.5f, 5, true, 1},  {LIGHT_ATTENUATION_ABC, 2, 5, true, 0.5f},
        {LIGHT_ATTENUATION_ABC, 2, 0, false, 1},
    };
    for (const auto& c : cases) {
        lit.light->attenuation = c.mode;
        lit.light->a = c.a;
        LIGHTCACHE cache = lit.Cache();
        float value = 1;
        EXPECT_EQ(cache.GetAttenuation(POINT3D(c.distance, 0, 0), value), c.isLit) << c.distance;
        EXPECT_FLOAT_EQ(value, c.value) << c.distance;
    }
}

TEST(LightCache, LightsACone)
{
    LitScene lit;
    lit.light->type = LIGHT_SPOT;
    // Both cones are full angles, so the light is even up to 45 degrees from the axis and ends at
    // 90.
    lit.light->innerCone = static_cast<float>(pi / 2);
    lit.light->outerCone = static_cast<float>(pi);
    LIGHTCACHE cache = lit.Cache();
    POINT3D toLight;
    EXPECT_FLOAT_EQ(cache.GetSpotIntensity(POINT3D(0, 0, -5), &toLight), 1);
    EXPECT_EQ(toLight, POINT3D(0, 0, 1));
    const float at60 = cache.GetSpotIntensity(POINT3D(sin(pi / 3), 0, -cos(pi / 3)), nullptr);
    // Between the cones the intensity follows the cosines: (cos 60 - cos 90) / (cos 45 - cos 90),
    // about 0.707.
    EXPECT_NEAR(at60, 0.5 / cos(pi / 4), 1e-5);
    EXPECT_EQ(cache.GetSpotIntensity(POINT3D(0, 0, 5), nullptr), 0);

    MATRIX3D turn;
    turn.SetRotateY(pi);
    lit.node->SetMatrix(&turn, false);
    EXPECT_FLOAT_EQ(lit.Cache().GetSpotIntensity(POINT3D(0, 0, 5), nullptr), 1)
        << "the node turns the cone";
}

TEST(LightCache, LightsABeam)
{
    LitScene lit;
    lit.light->type = LIGHT_DIRECTIONAL;
    // For a directional light the cones act as distances from the axis, not as angles: at 2 the
    // intensity is (3 - 2) / (3 - 1) = 0.5. Points behind the light get nothing.
    lit.light->innerCone = 1;
    lit.light->outerCone = 3;
    LIGHTCACHE cache = lit.Cache();
    const struct {
        POINT3D point;
        float intensity;
    } cases[] = {
        {{0, 0, -5}, 1}, {{0.9f, 0, -5}, 1}, {{0, 2, -5}, 0.5f}, {{0, 3.1f, -5}, 0}, {{0, 0, 5}, 0},
    };
    for (const auto& c : cases)
        EXPECT_NEAR(cache.GetDirectionIntensity(c.point), c.intensity, 1e-5);
    lit.light->multiplier = 0;
    EXPECT_EQ(lit.Cache().color, POINT3D());
}

// --- Bones

TEST(Bone, SavesItsEndsAndValues)
{
    const e3_PTR<TBONE3D> bone(new TBONE3D(nullptr)), loaded(new TBONE3D(nullptr));
    bone->head = {1, 2, 3};
    bone->tail = {4, 6, 3};
    bone->radius1 = 2;
    bone->boneFlags |= BONE_FLAG_RADII;
    bone->text.Set(L"arm");
    e3_PTR<e3_STREAM> stream;
    SavedChunks(bone.get(), stream);
    loaded->Load(stream.get(), nullptr);
    EXPECT_TRUE(loaded->Compare(bone.get(), 0));
    EXPECT_EQ(loaded->tail, bone->tail);
    // The ends differ by (3, 4, 0), which makes a length of 5.
    EXPECT_EQ(e3GetFloat(loaded.get(), e3_PARAM_BONELENGTH), 5);
    EXPECT_EQ(e3GetFloat(loaded.get(), e3_PARAM_BONERADIUS1), 2);
    loaded->Flip(0);
    // Flip(0) exchanges y and z.
    EXPECT_EQ(loaded->head, POINT3D(1, 3, 2));
    EXPECT_FALSE(loaded->Compare(bone.get(), 0));
}

TEST(Bone, DescribesItsParameters)
{
    const RunningEngine engine;
    const e3_PTR<TBONE3D> bone(new TBONE3D(nullptr));
    EXPECT_THAT(DescribedParams(bone.get()), ElementsAre(350, 354, 351, 352, 308, 353, 355, 356));
}

namespace
{

struct BoneScene : TestScene {
    bool _IsShowBones(e3_VIEWPORT*) override { return showBones; }

    bool showBones = false;
};

// Hits the first line that it is asked for, and none of the others.
struct LineLens : TestLens {
    bool HitLine(const MATRIX3D*, const POINT3D* a, const POINT3D* b, e3_HITTEST*) override
    {
        lines.emplace_back(*a, *b);
        // The size is 1 only during the first call. Later lines are still recorded, which shows
        // whether the bone goes on asking after a hit.
        return lines.size() == 1;
    }

    std::vector<std::pair<POINT3D, POINT3D>> lines;
};

} // namespace

TEST(Bone, IsPickedByTheEdgesOfItsSpindle)
{
    const e3_PTR<BoneScene> scene(new BoneScene);
    const e3_PTR<TBONE3D> bone(new TBONE3D(scene.get()));
    bone->tail = {0, 0, 10};
    const e3_PTR<LineLens> lens(new LineLens);
    TestViewport viewport;
    viewport.lens = lens;
    e3_HITTEST pick;
    pick.viewport = &viewport;
    // While bones are hidden, the lens is not asked at all.
    EXPECT_FALSE(bone->HitTest(&pick, nullptr));
    EXPECT_TRUE(lens->lines.empty());

    scene->showBones = true;
    MATRIX3D place;
    place.SetTranslate(POINT3D(100, 0, 0));
    EXPECT_TRUE(bone->HitTest(&pick, &place));
    EXPECT_EQ(pick.hit.index, 0);
    // Four edges run from the head to a square ring, four from the ring to the tail and four
    // around the ring. The ring lies 1 along a bone of length 10, with corners 1 to each side. All
    // twelve are tried although the first one hits.
    ASSERT_EQ(lens->lines.size(), 12u);
    ExpectNear(lens->lines[0].first, {100, 0, 0});
    ExpectNear(lens->lines[0].second, {101, -1, 1});
    ExpectNear(lens->lines[1].second, {100, 0, 10});
    ExpectNear(lens->lines[9].first, {99, -1, 1});
    ExpectNear(lens->lines[9].second, {99, 1, 1});
}
