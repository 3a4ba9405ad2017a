#include "ErrorLog.h"
#include "MakeMesh.h"
#include "MessageLog.h"
#include "NativeFile.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TestContext.h"
#include "TestDriver.h"
#include "TestScene.h"
#include "TestView.h"

#include <array>
#include <cmath>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pair;

namespace
{

class Skin : public testing::Test
{
protected:
    Skin()
    {
        skin->SetScene(scene);
        skin->SetSource(0, cube);
    }

    // In its rest pose, with the rest matrix that this gives.
    e3_NODE* AddBone(const POINT3D& place = {}, e3_NODE* parent = nullptr)
    {
        e3_NODE* const bone = (parent ? parent : scene.get())->CreateChild(0, nullptr, "e3_bone");
        Move(bone, place);
        MATRIX3D world;
        bone->GetWorldMatrix(&world, e3_WORLD_EXTRA);
        bone->SetRestMatrix(&world);
        return bone;
    }
    static void Move(e3_NODE* node, const POINT3D& place)
    {
        MATRIX3D matrix;
        matrix.SetTranslate(place);
        node->SetMatrix(&matrix, false);
    }
    static e3_PTR<TOBJ3D> Mesh(e3_SKIN* skin)
    {
        return e3Take(static_cast<TOBJ3D*>(skin->EvaluateMesh(e3_CLONE_SELF, nullptr)));
    }

    // With its normals, after the bone has turned by 90 degrees.
    e3_PTR<TOBJ3D> TurnedMesh(e3_NODE* bone)
    {
        skin->Fix();
        MATRIX3D turn;
        turn.SetRotateX(M_PI / 2);
        bone->SetMatrix(&turn, false);
        const e3_PTR<TOBJ3D> mesh = Mesh(skin);
        mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES |
                                      e3_CACHE_VERTEXNORMALS,
                                  nullptr, nullptr, nullptr);
        return mesh;
    }

    using ROW = std::vector<std::pair<e3_NODE*, float>>;
    static ROW Row(e3_SKIN* skin, uint32_t vertex)
    {
        ROW row(skin->GetBoneInfluencesCount(vertex));
        for (int i = 0; i < int(row.size()); ++i)
            skin->GetBoneAndWeight(vertex, i, &row[i].first, &row[i].second);
        return row;
    }

    MessageLog log;
    RunningEngine engine;
    TestContext context;
    e3_PTR<TestScene> scene{new TestScene};
    e3_PTR<TOBJ3D> cube = MakeCube(scene);
    e3_PTR<e3_SKIN> skin{new e3_SKIN};
};

// --- Weights

TEST_F(Skin, CollectsWeightsByTheirFlags)
{
    e3_NODE *const bone = AddBone(), *const other = AddBone(), *const listing = AddBone();
    static_cast<e3_BONE*>(listing->object.get())->text.Set(L"arm");
    EXPECT_FALSE(skin->AddVertexWeight(8, bone, 1));
    EXPECT_FALSE(skin->AddVertexWeight(0, nullptr, 1));
    EXPECT_TRUE(skin->AddVertexWeight(0, bone, 0.5f));
    EXPECT_FALSE(skin->AddVertexWeight(0, bone, 0.25f)); // the first one holds
    EXPECT_TRUE(skin->AddVertexWeight(0, other, 300));
    EXPECT_FALSE(skin->AddVertexWeight(0, listing, 1));
    EXPECT_TRUE(skin->AddVertexWeightEx(1, listing, 0.5f, SKINWEIGHT_SCALABLE));
    EXPECT_TRUE(skin->AddVertexWeightEx(2, listing, 0.5f, SKINWEIGHT_ANYVERTEX));
    EXPECT_FALSE(skin->AddVertexWeight(1, listing, 0.5f)); // scales it
    EXPECT_TRUE(skin->Fix());

    EXPECT_THAT(Row(skin, 0), ElementsAre(Pair(other, 128), Pair(bone, 0.5f)));
    EXPECT_THAT(Row(skin, 1), ElementsAre(Pair(listing, 0.25f)));
    EXPECT_THAT(Row(skin, 2), ElementsAre(Pair(listing, 0.5f)));
    EXPECT_EQ(skin->GetBoneInfluencesCount(8), -1);
    EXPECT_EQ(skin->GetMaxInfluencesPerVertex(), 2u);
    EXPECT_EQ(skin->GetBoneWeight(0, bone), 0.5f);
    EXPECT_EQ(skin->GetBonesInSkinIndex(other), 0);
    EXPECT_EQ(skin->GetNumberOfWidgets(), 3);

    e3_NODE* untouched = bone;
    skin->GetBoneAndWeight(0, 2, &untouched, nullptr);
    EXPECT_EQ(untouched, bone);

    EXPECT_FALSE(skin->Fix()); // nothing new
    EXPECT_EQ(skin->GetMaxInfluencesPerVertex(), 0u);
    EXPECT_EQ(skin->GetBonesList(), nullptr);
    EXPECT_EQ(Row(skin, 0).size(), 2u);
}

TEST_F(Skin, NormalizesRowsWhoseSumIsPositive)
{
    e3_NODE *const a = AddBone(), *const b = AddBone(), *const c = AddBone();
    for (const uint32_t vertex : {0, 1}) {
        skin->AddVertexWeight(vertex, a, 1);
        skin->AddVertexWeight(vertex, b, 1);
        skin->AddVertexWeight(vertex, c, 1e-6f);
    }
    skin->AddVertexWeight(2, a, 0);
    skin->Fix();
    skin->NormalizeWeights();
    for (const uint32_t vertex : {0, 1})
        EXPECT_THAT(Row(skin, vertex),
                    ElementsAre(Pair(b, FloatNear(0.5f, 1e-5f)), Pair(a, FloatNear(0.5f, 1e-5f))));
    EXPECT_TRUE(Row(skin, 2).empty());
}

TEST_F(Skin, FollowsBonesToAnotherParent)
{
    e3_NODE *const bone = AddBone(), *const tip = AddBone({}, bone), *const away = AddBone();
    Move(away, {0, 5, 0});
    skin->AddVertexWeight(1, tip, 1);
    skin->Fix();
    const POINT3D rest = Mesh(skin)->points[1];
    bone->SetParent(away);
    EXPECT_EQ(Mesh(skin)->points[1], rest + POINT3D(0, 5, 0));
    bone->SetParent(scene);
    EXPECT_EQ(Mesh(skin)->points[1], rest);
}

TEST_F(Skin, LosesBonesThatEnd)
{
    e3_NODE *const bone = AddBone(), *const other = AddBone();
    skin->AddVertexWeight(1, bone, 1);
    scene->RemoveChild(bone); // before the table is made
    skin->SetWidget(0, other);
    skin->SetWidget(1, other); // listed twice
    skin->AddVertexWeight(1, other, 0.5f);
    skin->Fix();
    EXPECT_EQ(skin->GetNumberOfWidgets(), 2);
    EXPECT_THAT(Row(skin, 1), ElementsAre(Pair(other, 0.5f), Pair(nullptr, 1)));

    int isNeeded = 0;
    other->Notify(e3_MSG_QUERYREMOVE, reinterpret_cast<e3_WORD>(&isNeeded));
    EXPECT_EQ(isNeeded, 1);
    Move(other, {4, 0, 0});
    EXPECT_EQ(Mesh(skin)->points[1], POINT3D(3, 0, 0));
    scene->RemoveChild(other);
    EXPECT_EQ(Mesh(skin)->points[1], POINT3D(1, 0, 0));
    EXPECT_EQ(skin->GetNumberOfWidgets(), 0);

    e3_CONVERT record;
    record.flags = e3_CONVERT_SKINS;
    const ErrorLog errors;
    if (skin->Convert(&record, nullptr))
        skin->PostConvert(&record);
    EXPECT_EQ(cube->points[1], POINT3D(1, 0, 0));
}

TEST_F(Skin, StartsAnewWithAnotherSource)
{
    e3_NODE* const bone = AddBone();
    EXPECT_EQ(e3Take(new e3_SKIN)->GetBoneInfluencesCount(0), 0) << "it has no vertices to ask for";
    EXPECT_TRUE(skin->AddVertexWeight(7, bone, 1));
    const e3_PTR<TOBJ3D> other = MakeCube(scene);
    skin->SetSource(0, other);
    EXPECT_TRUE(skin->AddVertexWeight(7, bone, 0.5f));
    skin->Fix();
    EXPECT_THAT(Row(skin, 7), ElementsAre(Pair(bone, 0.5f)));

    // Somebody takes points away and tells nobody.
    EXPECT_EQ(Mesh(skin)->pointcount, 8u);
    other->CreatePoints(2, true);
    Move(bone, {1, 0, 0});
    skin->EvaluateMesh(e3_CLONE_SELF, &context)->Release();
    EXPECT_EQ(context.messages.size(), 1u);
}

TEST_F(Skin, KeepsItsBonesInPlace)
{
    e3_NODE *const a = AddBone(), *const b = AddBone();
    skin->AddVertexWeight(1, a, 1);
    skin->Fix();
    EXPECT_FALSE(skin->SetWidget(5, b));
    EXPECT_FALSE(skin->SetWidget(1, nullptr));
    EXPECT_TRUE(skin->SetWidget(0, b));
    EXPECT_FALSE(skin->IsInfluencing(a));
    Move(a, {1, 0, 0});
    EXPECT_EQ(Mesh(skin)->points[1], POINT3D(1, 0, 0));
    EXPECT_TRUE(skin->SetWidget(1, a)); // and its weights count again
    EXPECT_EQ(Mesh(skin)->points[1], POINT3D(2, 0, 0));
}

// --- The mesh

TEST_F(Skin, FollowsItsBonesFromTheRestPose)
{
    e3_NODE *const upper = AddBone({0, 0, 1}), *const lower = AddBone({0, 0, 1}, upper);
    MATRIX3D rest;
    rest.SetTranslate(POINT3D(0, 5, 0)); // the object stood here when the bones took their poses
    skin->SetSkinnedObjectRestMatrix(rest);
    skin->AddVertexWeight(7, lower, 1);
    skin->AddVertexWeight(6, upper, 0.25f);
    skin->AddVertexWeight(6, lower, 0.25f);
    skin->Fix();
    const e3_PTR<TOBJ3D> mesh = Mesh(skin);
    EXPECT_EQ(mesh->points[7], POINT3D(1, 1, 1));

    MATRIX3D turn;
    turn.SetRotateZ(M_PI / 2);
    turn.Offset({0, 0, 1});
    upper->SetMatrix(&turn, false);
    EXPECT_EQ(Mesh(skin).get(), mesh.get());
    // (1, 1, 1) stands at (1, 6, 1), turns to (-6, 1, 1), and lies at (-6, -4, 1) for the object.
    EXPECT_NEAR(mesh->points[7].x, -6, 1e-5);
    EXPECT_NEAR(mesh->points[7].y, -4, 1e-5);
    // (0, 1, 1) goes half of the way to (-6, -5, 1).
    EXPECT_NEAR(mesh->points[6].x, -3, 1e-5);
    EXPECT_NEAR(mesh->points[6].y, -2, 1e-5);
    EXPECT_EQ(mesh->points[0], POINT3D());
    EXPECT_EQ(cube->points[7], POINT3D(1, 1, 1));

    lower->SetRestMatrix(nullptr);
    lower->SetMatrix(nullptr, false);
    EXPECT_NEAR(Mesh(skin)->points[7].x, -6, 1e-5); // without its rest pose nothing moves
}

// The plain formula, vertex by vertex.
TEST_F(Skin, ComputesTheSameOnAnyNumberOfCores)
{
    constexpr uint32_t COUNT = 20000;
    std::vector<POINT3D> points(COUNT);
    for (uint32_t i = 0; i < COUNT; ++i)
        points[i] = {std::sin(float(i)), std::cos(i * 0.7f), i * 1e-4f};
    const e3_PTR<TOBJ3D> large = MakeMesh(scene, points, {{0, 1, 2}});
    skin->SetSource(0, large);
    std::vector<e3_NODE*> bones;
    for (int i = 0; i < 5; ++i)
        bones.push_back(AddBone());
    for (uint32_t i = 0; i < COUNT; ++i)
        for (uint32_t k = 0; k < i % 5; ++k)
            skin->AddVertexWeight(i, bones[(i + k) % 5], 0.1f * float(k + 1));
    skin->Fix();
    std::vector<MATRIX3D> matrices(5);
    for (int i = 0; i < 5; ++i) {
        matrices[i].SetRotate(POINT3D(0.1f * float(i), 0.7f, 0.3f));
        bones[i]->SetMatrix(&matrices[i], false);
    }

    for (const uint32_t cores : {1, 8}) {
        e3SetWorkerCount(cores);
        skin->DestroyGeometryCache(e3_CACHE_EVALUATEDMESH);
        const e3_PTR<TOBJ3D> mesh = Mesh(skin);
        for (uint32_t i = 0; i < COUNT; ++i) {
            POINT3D sum = points[i];
            for (const auto& [bone, weight] : Row(skin, i))
                sum += (matrices[std::ranges::find(bones, bone) - bones.begin()].PointTransform(
                            points[i]) -
                        points[i]) *
                       weight;
            ASSERT_EQ(mesh->points[i], sum) << i;
        }
    }
    e3SetWorkerCount(0);
}

TEST_F(Skin, TellsItsNodeOfMovesAndOfNewShapes)
{
    e3_NODE* const bone = AddBone();
    skin->AddVertexWeight(7, bone, 1);
    skin->Fix();
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(skin);
    const auto bounds = [&] {
        BOX3D box;
        EXPECT_TRUE(node->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_ALL));
        return box.max;
    };
    EXPECT_EQ(bounds(), POINT3D(1, 1, 1));
    log.Listen(skin, "skin");
    Move(bone, {1, 0, 0});
    Move(bone, {2, 0, 0});
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"skin", e3_MSG_GEOMETRY, 1}));
    EXPECT_EQ(bounds(), POINT3D(3, 1, 1));

    // Points of the source that move keep the triangles; other faces show at once.
    const e3_PTR<TOBJ3D> mesh = Mesh(skin);
    cube->SetPoint(7, {1, 1, 4});
    cube->Notify(e3_MSG_GEOMETRY, 0);
    EXPECT_EQ(bounds(), POINT3D(3, 1, 4));
    EXPECT_EQ(Mesh(skin).get(), mesh.get());
    const uint8_t mask[6] = {1};
    cube->RemoveFaces(mask);
    cube->Notify(e3_MSG_GEOMETRY, 0);
    EXPECT_EQ(Mesh(skin)->facecount, 5u);
    EXPECT_EQ(Mesh(skin)->points[7], POINT3D(3, 1, 4));
}

TEST_F(Skin, LightsABentLimbAsItIsNow)
{
    const e3_PTR<TOBJ3D> triangle = MakeMesh(scene, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
    triangle->CreateNPoints(1, false);
    triangle->CreateNFaces(true, false);
    triangle->normalpoints[0] = {0, 0, 1};
    skin->SetSource(0, triangle);
    e3_NODE* const bone = AddBone();
    for (uint32_t i = 0; i < 3; ++i)
        skin->AddVertexWeight(i, bone, 1);
    const e3_PTR<TOBJ3D> mesh = TurnedMesh(bone);
    EXPECT_NEAR(mesh->vnormals[0].y, -1, 1e-5);
}

TEST_F(Skin, TurnsTheNormalsOfPointsWithoutFaces)
{
    const e3_PTR<TOBJ3D> cloud(new TOBJ3D(scene));
    cloud->CreatePoints(2, true);
    cloud->CreateNPoints(2, false);
    std::fill_n(cloud->normalpoints, 2, POINT3D(0, 0, 1));
    skin->SetSource(0, cloud);
    e3_NODE *const still = AddBone(), *const turning = AddBone();
    skin->AddVertexWeight(0, still, 1);
    skin->AddVertexWeight(1, turning, 1);
    const e3_PTR<TOBJ3D> mesh = TurnedMesh(turning);
    EXPECT_NEAR(mesh->vnormals[0].z, 1, 1e-5);
    EXPECT_NEAR(mesh->vnormals[1].y, -1, 1e-5);
}

// A slanted normal is the file's way to make flat faces look round.
TEST_F(Skin, TurnsStoredNormalsWithTheirPoints)
{
    const e3_PTR<TOBJ3D> triangle = MakeMesh(scene, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
    triangle->CreateNPoints(3, false);
    triangle->CreateNFaces(true, false);
    const POINT3D up(0, 0, 1), slanted(0, 0.6f, 0.8f);
    std::ranges::copy(std::array{up, slanted, slanted}, triangle->normalpoints);
    std::ranges::copy(std::array{1, 1, 0}, triangle->normalfaces[0]);
    skin->SetSource(0, triangle);
    e3_NODE *const still = AddBone(), *const turning = AddBone();
    for (uint32_t i = 0; i < 3; ++i)
        skin->AddVertexWeight(i, i == 0 ? turning : still, 1);
    const e3_PTR<TOBJ3D> mesh = TurnedMesh(turning);
    for (uint32_t i = 0; i < 3; ++i) {
        const POINT3D normal = *mesh->rverts[mesh->tris[0].rv[i]].normal;
        const POINT3D expected = i == 0 ? POINT3D(0, -0.8f, 0.6f) : i == 1 ? slanted : up;
        EXPECT_LT((normal - expected).Length(), 1e-5) << i;
    }
    EXPECT_EQ(triangle->normalpoints[0], up) << "the source keeps its own";
}

// --- Weights in colours

TEST_F(Skin, ShowsTheWeightsOfWhatIsSelected)
{
    e3_NODE *const bone = AddBone(), *const other = AddBone();
    bone->wireColor = 0x0000FF;
    skin->AddVertexWeight(0, bone, 0.5f);
    skin->AddVertexWeight(1, bone, 1);
    skin->AddVertexWeight(2, other, 1e-9f);
    skin->Fix();
    const auto colors = [&](e3_NODE* of) {
        const uint32_t* const first = skin->GetWeightColors(of);
        return std::vector<uint32_t>(first, first + 3);
    };
    EXPECT_THAT(colors(bone), ElementsAre(0xFF7F7F7F, 0xFFFFFFFF, 0u));
    EXPECT_THAT(colors(other), ElementsAre(0u, 0u, 0xFF000000));
    EXPECT_THAT(colors(nullptr), ElementsAre(0xFF00007F, 0xFF0000FF, 0xFF000000));
    const POINT3D blue(0, 0, 1);
    e3SetPoint(bone, e3_PARAM_WIRECOLOR, blue);
    EXPECT_EQ(colors(nullptr)[1], 0xFFFF0000);

    const e3_PTR<TestDriver> driver(new TestDriver);
    TestViewport viewport;
    viewport.driver = driver.get();
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(skin);
    scene->render->drawOptions = RENDER_DRAW_SKINWEIGHTS;
    const auto drawn = [&](std::vector<e3_NODE*> selected) {
        for (e3_NODE* candidate : {node, bone, other})
            candidate->flags &= ~e3_FLAG_SELECTED;
        scene->selection->DeleteAll();
        for (e3_NODE* chosen : selected) {
            chosen->flags |= e3_FLAG_SELECTED;
            scene->selection->Insert(chosen);
        }
        driver->calls.clear();
        RENDER_SPEC spec;
        spec.mode = RENDER_MODE_VERTICES;
        skin->Render(&viewport, node, nullptr, spec, nullptr);
        return std::count(driver->calls.begin(), driver->calls.end(), "DrawPoints");
    };
    EXPECT_EQ(drawn({}), 0);
    EXPECT_EQ(drawn({node, bone}), 1);
    EXPECT_EQ(drawn({bone, other}), 2);
    scene->selection->DeleteAll();
}

// --- Files

class SkinFile : public Skin
{
protected:
    // The node and its bones side by side below one top.
    e3_PTR<e3_NODE> MakeTree(int bones)
    {
        e3_PTR<e3_NODE> top(e3_NODE::Create(scene));
        e3_NODE* const node = top->CreateChild(0, nullptr, nullptr);
        for (int i = 0; i < bones; ++i) {
            e3_NODE* const bone = AddBone({}, top);
            skin->AddVertexWeight(i % 8, bone, float(i + 1) / 1024);
        }
        skin->Fix();
        node->SetObject(skin);
        return top;
    }
    e3_SKIN* LoadSkin(const std::vector<uint8_t>& file)
    {
        loaded = LoadTree(file, scene, &context);
        auto* const top = dynamic_cast<e3_NODE*>(loaded.get());
        return top && top->firstChild ? dynamic_cast<e3_SKIN*>(top->firstChild->object.get())
                                      : nullptr;
    }

    e3_PTR<e3_REFSOURCE> loaded;
};

TEST_F(SkinFile, ComesBackAsItWas)
{
    for (const int bones : {3, 255, 300}) {
        skin = e3Take(new e3_SKIN);
        skin->SetScene(scene);
        skin->SetSource(0, cube);
        skin->SetRestPoints(cube->points);
        skin->SetSkinnedObjectRestMatrix(MATRIX3D());
        const e3_PTR<e3_NODE> top = MakeTree(bones);
        const std::vector<uint8_t> file = SaveTree(top);
        e3_SKIN* const copy = LoadSkin(file);
        ASSERT_TRUE(copy);
        EXPECT_EQ(copy->GetNumberOfWidgets(), bones);
        EXPECT_EQ(copy->GetRestPointsCount(), 8u);
        const auto entry = [](e3_SKIN* of, uint32_t vertex, int i) {
            e3_NODE* bone = nullptr;
            float weight = 0;
            of->GetBoneAndWeight(vertex, i, &bone, &weight);
            return std::pair(of->GetBonesInSkinIndex(bone), weight);
        };
        for (uint32_t vertex = 0; vertex < 8; ++vertex)
            for (int i = 0; i < skin->GetBoneInfluencesCount(vertex); ++i)
                EXPECT_EQ(entry(copy, vertex, i), entry(skin, vertex, i));
        Move(copy->GetWidget(0), {1, 0, 0});
        EXPECT_NE(Mesh(copy)->points[0], POINT3D());
    }
}

TEST_F(SkinFile, DamageDoesNoHarm)
{
    cube->CreateNPoints(8, false);
    std::copy_n(cube->points, 8, cube->normalpoints);
    cube->CreateNFaces(true, false);
    for (uint32_t face = 0; face < cube->facecount; ++face)
        std::copy_n(cube->faces[face], 4, cube->normalfaces[face]);
    const e3_PTR<e3_NODE> top = MakeTree(3);
    skin->SetRestPoints(cube->points);
    const std::vector<uint8_t> file = SaveTree(top);
    const ErrorLog errors;
    for (size_t i = 0; i < file.size(); ++i) {
        std::vector<uint8_t> damaged = file;
        damaged[i] ^= 0xFF;
        if (e3_SKIN* const copy = LoadSkin(damaged))
            copy->GetNumberOfPoints(nullptr);
        damaged = file;
        damaged.resize(i);
        if (e3_SKIN* const copy = LoadSkin(damaged))
            copy->GetNumberOfPoints(nullptr);
    }
}

// More rest points than the mesh has, and weights for all of them.
TEST_F(SkinFile, OtherNumberOfPointsKeepsTheMeshAtRest)
{
    const e3_PTR<e3_NODE> top = MakeTree(1);
    const e3_PTR<e3_STREAM> stream = NewMemoryStream();
    stream->NewChunk(0x1001);
    stream->NewChunk(0x1001); // 80 points and a half
    for (int i = 0; i < 241; ++i)
        stream->WriteFloat(1);
    stream->CloseChunk();
    stream->NewChunk(0x1004);
    stream->WriteWord(1);
    for (int i = 0; i < 80; ++i) {
        stream->Write("\1\0", 2);
        stream->WriteFloat(i ? 1 : NAN);
    }
    stream->CloseChunk();
    stream->CloseChunk();
    stream->Seek(0, e3_SEEK_START);
    stream->OpenChunk(nullptr);
    skin->Load(stream, nullptr);
    EXPECT_EQ(skin->GetRestPointsCount(), 80u);
    EXPECT_EQ(skin->GetBoneInfluencesCount(0), 0);
    EXPECT_EQ(skin->GetBoneInfluencesCount(79), 1);
    Move(skin->GetWidget(0), {1, 0, 0});
    const e3_PTR<e3_MESH> mesh(skin->EvaluateMesh(e3_CLONE_SELF, &context));
    EXPECT_EQ(mesh->pointcount, 8u);
    EXPECT_EQ(mesh->points[0], POINT3D());
    EXPECT_EQ(context.messages.size(), 1u);
}

// --- Converted meshes

TEST_F(Skin, GoesOverToAMeshMadeFromItsSource)
{
    e3_NODE* const bone = AddBone();
    skin->AddVertexWeight(7, bone, 0.5f);
    skin->Fix();
    e3_PTR<TOBJ3D> made = MakeMesh(scene, {{1, 1, 1}, {0, 0, 0}, {1, 1, 1}}, {{0, 1, 2}});
    EXPECT_EQ(GenSkin(skin, made), made.get()); // it doesn't say where its points come from
    MESHITEMINFO info;
    info.id = e3_ITEM_SOURCEPOINTS;
    info.parentid = e3_ITEM_POINTS;
    info.elemsize = 4;
    std::ranges::copy(std::vector<uint32_t>{7, 0, 99},
                      made->CreateItem(&info, true)->Elements<uint32_t>().begin());
    const e3_PTR<e3_SKIN> over(static_cast<e3_SKIN*>(GenSkin(skin, made.release())));
    EXPECT_THAT(Row(over, 0), ElementsAre(Pair(bone, 0.5f)));
    EXPECT_EQ(over->GetBoneInfluencesCount(1), 0);
    EXPECT_EQ(over->GetBoneInfluencesCount(2), 0);
    Move(bone, {2, 0, 0});
    EXPECT_EQ(Mesh(over)->points[0], POINT3D(2, 1, 1));
}

} // namespace
