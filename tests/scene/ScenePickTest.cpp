#include "TestObject.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

// Parts that every pick hits, at a depth of their own, in a view of 400 x 200 pixels.
class ScenePick : public testing::Test
{
protected:
    ScenePick()
    {
        scene->SetViewSize(view, 400, 200, true);
        pick.flags = e3_HIT_RENDERABLES;
        pick.x = 200;
        pick.y = 100;
    }
    ~ScenePick() override
    {
        for (e3_HITTESTITEM* item : e3Each<e3_HITTESTITEM>(hits))
            delete item;
    }

    e3_NODE* Add(e3_NODE* parent, double depth)
    {
        const e3_PTR<TestObject> box(new TestObject(e3_TYPE_RENDERABLE, {{-1, -1, -1}, {1, 1, 1}}));
        box->depth = depth;
        e3_NODE* const node = parent->CreateChild(0, nullptr, nullptr);
        node->SetObject(box.get());
        return node;
    }

    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_NODE* const far = Add(scene, 9);
    e3_NODE* const near = Add(far, 3);
    e3_VIEWPORT* const view = scene->CreateViewport(nullptr, 400, 200, e3_VIEWPORT_MODEL);
    const e3_PTR<e3_COLLECTION> hits = e3Take(e3_COLLECTION::Create());
    e3_HITTEST pick;
};

} // namespace

TEST_F(ScenePick, FindsTheNearestPartOrAllOfThem)
{
    pick.hit.depth = 1; // of an earlier pick
    EXPECT_EQ(scene->GetObjectFromPoint(&pick), near);
    EXPECT_EQ(pick.hit.depth, 3);
    EXPECT_EQ(pick.viewport, view);

    pick.hits = hits;
    EXPECT_EQ(scene->GetObjectFromPoint(&pick), near) << "collecting is another flag";
    EXPECT_EQ(hits->count, 0);
    pick.flags |= e3_HIT_COLLECT;
    EXPECT_EQ(scene->GetObjectFromPoint(&pick), far) << "the first in the tree";
    ASSERT_EQ(hits->count, 2);
    EXPECT_EQ(static_cast<e3_HITTESTITEM*>(hits->At(1))->node, near);

    pick.flags = e3_HIT_WIDGETS;
    EXPECT_EQ(scene->GetObjectFromPoint(&pick), nullptr);
    EXPECT_EQ(pick.hit.depth, e3_NOHIT);
    scene->DeleteViewport(view, false);
    pick = {};
    pick.flags = e3_HIT_RENDERABLES;
    EXPECT_EQ(scene->GetObjectFromPoint(&pick), nullptr);
}

TEST_F(ScenePick, TakesTheOutermostGroup)
{
    e3_NODE* const inner = Add(near, 2);
    Add(inner, 1);
    inner->flags |= e3_FLAG_PICKGROUP;
    EXPECT_EQ(scene->GetObjectFromPoint(&pick), inner);
    EXPECT_EQ(pick.hit.index, 0);
    near->flags |= e3_FLAG_PICKGROUP;
    EXPECT_EQ(scene->GetObjectFromPoint(&pick), near);
    scene->RemoveChild(far);
    EXPECT_EQ(scene->GetObjectFromPoint(&pick), nullptr);
}

TEST_F(ScenePick, ReachesAsFarOnTheScreenAsItIsTold)
{
    for (const bool isOrtho : {false, true}) {
        static_cast<CAMERA3D*>(view->cameraNode->object.get())->SetOrtho(isOrtho);
        scene->UpdateScreen(SCREEN_VIEWCHANGED, view);
        pick.flags |= e3_HIT_TOLERANCE;
        pick.tolerance = 20;
        EXPECT_EQ(scene->GetObjectFromPoint(&pick), near);
        POINT3D beside; // the parts' middle
        view->lens->WorldToView(beside);
        beside.x += 20;
        view->lens->ViewToWorld(beside);
        EXPECT_NEAR(pick.tolerance, beside.Length(), 1e-4) << isOrtho;
    }

    // From the middle itself, where a pixel has no size.
    auto* const camera = static_cast<CAMERA3D*>(view->cameraNode->object.get());
    const POINT3D eye, target(1, 0, 0), above(0, 0, 1);
    camera->SetOrg(&eye);
    camera->SetTarget(&target);
    camera->SetUp(&above);
    camera->SetOrtho(false);
    scene->UpdateScreen(SCREEN_VIEWCHANGED, view);
    pick.tolerance = 20;
    scene->GetObjectFromPoint(&pick);
    EXPECT_GT(pick.tolerance, 0.01);
    EXPECT_LT(pick.tolerance, 0.1);
}

TEST_F(ScenePick, MeasuresTheDepthOfALineUnderThePointer)
{
    scene->CheckLens(view, nullptr);
    const POINT3D a(100, 50, 0.2f), b(300, 50, 0.6f), upright(100, 90, 0.4f);
    const struct {
        const POINT3D& end;
        POINT2D point;
        float depth;
        bool isHit;
        float found;
    } cases[] = {
        {b, {200, 52}, 1, true, 0.4f}, {b, {200, 52}, 0.4f, false, 0.4f},
        {b, {200, 60}, 1, false, 1},   {upright, {101, 70}, 1, true, 0.3f},
        {a, {102, 49}, 1, true, 0.2f}, // a point
    };
    for (const auto& test : cases) {
        float depth = test.depth;
        EXPECT_EQ(scene->PInLine(view->lens, &a, &test.end, test.point, depth), test.isHit);
        EXPECT_FLOAT_EQ(depth, test.found);
    }
}
