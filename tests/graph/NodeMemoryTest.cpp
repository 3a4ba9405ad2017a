// Nodes end also when there is no memory left, and what is being made is made whole or not at all.
#include "EndingMemory.h"
#include "GCore.h"
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "TestScene.h"

#include <gtest/gtest.h>

TEST(NodeMemory, NodesEndWithoutMemory)
{
    const e3_PTR<TestScene> scene(new TestScene);
    for (const int depth : {1, 10, 1000}) {
        e3_PTR<e3_NODE> top(e3_NODE::Create(scene.get()));
        const e3_PTR<e3_OBJECT> shared(new TBONE3D(scene));
        e3_NODE* parent = top.get();
        for (int i = 0; i < depth; ++i) {
            parent->CreateChild(0, nullptr, nullptr)->SetObject(shared.get());
            parent = parent->CreateChild(0, nullptr, nullptr);
        }
        const e3_LINK<e3_NODE> last(parent);
        hasMemory = false;
        top.reset();
        hasMemory = true;
        EXPECT_FALSE(last) << depth;
    }
}

TEST(NodeMemory, SmallBranchesLeaveTheirSceneWithoutMemory)
{
    const e3_PTR<TestScene> scene(new TestScene);
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(e3_PTR<e3_OBJECT>(new TBONE3D(scene)).get());
    node->CreateChild(0, nullptr, nullptr)->CreateChild(0, nullptr, nullptr);
    scene->UpdateBoundingBox(nullptr);
    hasMemory = false;
    bool isRemoved = false;
    try {
        isRemoved = scene->RemoveChild(node);
    } catch (const std::bad_alloc&) {
    }
    hasMemory = true;
    EXPECT_TRUE(isRemoved);
    EXPECT_EQ(scene->nodeList->count, 0);
}

// Their blocks come from elsewhere.
TEST(NodeMemory, StreamsGrowWithoutMemoryForAnythingElse)
{
    const e3_PTR<e3_STREAM> stream(e3_STREAM::CreateW(nullptr, nullptr, E3_STREAM_OWNMEMORY));
    const std::vector<char> bytes(1 << 20);
    int written = 0;
    hasMemory = false;
    grants = 0;
    try {
        written = stream->Write(bytes.data(), int(bytes.size()));
    } catch (const std::bad_alloc&) {
    }
    hasMemory = true;
    EXPECT_EQ(written, int(bytes.size()));
}

TEST(NodeMemory, SkinsLackNothingWhenTheirBonesMoveLater)
{
    const RunningEngine engine;
    const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr)); // a TestScene would note the failure
    const e3_PTR<TOBJ3D> source = MakeMesh(scene, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
    source->CreateNPoints(1, false);
    source->CreateNFaces(true, false);
    source->normalpoints[0] = {0, 0, 1};
    e3_NODE* const bone = scene->CreateChild(0, nullptr, "e3_bone");
    const MATRIX3D rest;
    bone->SetRestMatrix(&rest);
    const auto evaluate = [](e3_SKIN* skin) {
        return e3Take(static_cast<TOBJ3D*>(skin->EvaluateMesh(e3_CLONE_SELF, nullptr)));
    };
    bool isMade = false;
    for (int granted = 0; !isMade; ++granted) {
        const e3_PTR<e3_SKIN> skin(new e3_SKIN);
        skin->SetScene(scene);
        skin->SetSource(0, source);
        for (uint32_t i = 0; i < 3; ++i)
            skin->AddVertexWeight(i, bone, 1);
        skin->Fix();
        hasMemory = false;
        grants = granted;
        try {
            evaluate(skin);
            isMade = grants >= 0;
        } catch (const std::bad_alloc&) {
        }
        hasMemory = true;
        MATRIX3D place; // what is made anew when the bone moves
        place.SetTranslate(POINT3D(float(granted + 1), 0, 0));
        bone->SetMatrix(&place, false);
        const e3_PTR<TOBJ3D> mesh = evaluate(skin);
        ASSERT_TRUE(mesh) << granted;
        EXPECT_EQ(mesh->points[0].x, granted + 1);
        ASSERT_EQ(mesh->normalcount, 3u) << granted;
        EXPECT_EQ(mesh->normalpoints[2], POINT3D(0, 0, 1)) << granted;
    }
}
