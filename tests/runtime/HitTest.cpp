// What scripts learn of the nodes under the mouse.
#include "MakeMesh.h"
#include "ScriptedScene.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numeric>

TEST(HitOrder, IsByDistance)
{
    int index[] = {0, 1, 2};
    double key[] = {3, 1, 2};
    sortBy(index, key, 3);
    EXPECT_EQ((std::vector(key, key + 3)), (std::vector<double>{1, 2, 3}));
    EXPECT_EQ((std::vector(index, index + 3)), (std::vector{1, 2, 0}));

    // Keys that are equal or no numbers; each keeps its index.
    constexpr int COUNT = 100000;
    std::vector<int> many(COUNT);
    std::vector<double> keys(COUNT), before;
    std::iota(many.begin(), many.end(), 0);
    for (int i = 0; i < COUNT; ++i)
        keys[i] = i % 1000 ? i * 7919 % 50 : NAN;
    before = keys;
    sortBy(many.data(), keys.data(), COUNT);
    EXPECT_TRUE(std::is_sorted(keys.begin(), keys.end()));
    for (int i = 0; i < COUNT; ++i)
        ASSERT_EQ(keys[i], std::isnan(before[many[i]]) ? INFINITY : before[many[i]]);
}

namespace
{

// Seen from (0.5, -10, 0.5) along Y: the cube "near", and "far" behind it.
class ScriptHits : public ScriptedScene
{
protected:
    void SetUp() override
    {
        ScriptedScene::SetUp();
        view->Resize(200, 150);
        far = AddCube("far", 5);
        near = AddCube("near", 0);
        scene->PostProcess(nullptr);
        V4CCameraInfo camera;
        constexpr double FRAME[4][4] = {
            {-1, 0, 0, 0}, {0, 0, 1, 0}, {0, 1, 0, 0}, {0.5, -10, 0.5, 1}};
        std::copy_n(&FRAME[0][0], 16, &camera.frame[0][0]);
        instance->SetCamera(camera);
        uint32_t pixel = 0; // what was never painted can't be hit
        V4CPixelBuffer buffer{1, 1, 4, &pixel};
        host->RenderToPixelBuffer(buffer);
    }

    e3_NODE* AddCube(const char* name, float y)
    {
        e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
        const e3_PTR<TOBJ3D> cube = MakeCube(scene);
        node->SetObject(cube);
        MATRIX3D place;
        place.Offset({0, y, 0});
        node->SetMatrix(&place, false);
        Give(name, V4CWqNode3::GetLiveObjectForNode(node, instance));
        return node;
    }

    // Its hits are the array "hits".
    e3_NODE* Hit(long x, long y)
    {
        e3_NODE* const node = instance->GetWqScene()->HitTest(x, y);
        const QxCore::Array hits = instance->GetWqScene()->GetHitInfoArray();
        host.Run("var hits = []");
        for (unsigned i = 0; i < hits.length(); ++i) {
            Give("hit", hits[i].getLiveObject());
            host.Run("hits.push(hit)");
        }
        return node;
    }

    e3_NODE* near = nullptr;
    e3_NODE* far = nullptr;
};

TEST_F(ScriptHits, AreTheNodesThatCanBeHitFromNearToFar)
{
    EXPECT_EQ(Hit(100, 75), near);
    Check({
        {"hits.length", L"2"},
        {"hits[0].target === near && hits[1].target === far", L"true"},
        {"Math.round(hits[0].distance) + ' ' + Math.round(hits[1].distance)", L"10 15"},
        {"hits[1].surfaceNormal", L"Vector3: (0, -1, 0)"},
        {"hits[1].position.y", L"5"},
        {"hits[0].position === hits[0].position", L"true"},
        {"near.hitEnabled = false", L"false"},
    });
    EXPECT_EQ(Hit(100, 75), far);
    EXPECT_EQ(Try("hits.length + hits[0].target.name"), L"1");
    host.Run("far.hitEnabled = false");
    EXPECT_EQ(Hit(100, 75), far); // the first one that the engine has found
    EXPECT_EQ(Try("hits.length"), L"0");
    host.Run("near.hitEnabled = true");
    Hit(100, 75);
    EXPECT_EQ(Hit(1, 1), nullptr);
    EXPECT_EQ(Try("hits.length"), L"0");
}

} // namespace
