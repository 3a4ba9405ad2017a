#include "GCore.h"
#include "RunningEngine.h"
#include "TestObject.h"
#include "TestScene.h"
#include "TestView.h"

#include <gmock/gmock.h>
#include <numbers>

using testing::ElementsAre;

namespace
{

MATRIX3D Translation(float x, float y, float z)
{
    MATRIX3D matrix;
    matrix.SetTranslate(POINT3D(x, y, z));
    return matrix;
}

const BOX3D UNIT{{0, 0, 0}, {1, 1, 1}};

class NodeDraw : public testing::Test
{
protected:
    e3_NODE* Add(e3_NODE* parent, e3_TYPE kind, float x)
    {
        e3_NODE* node = parent->CreateChild(0, nullptr, nullptr);
        const MATRIX3D place = Translation(x, 0, 0);
        node->SetMatrix(&place, false);
        const e3_PTR<TestObject> object(new TestObject(kind, UNIT));
        node->SetObject(object.get());
        return node;
    }

    std::vector<e3_NODE*> Queue()
    {
        std::vector<e3_NODE*> nodes;
        for (const RENDERITEM& item : scene->renderQueue)
            nodes.push_back(item.node);
        scene->renderQueue.clear();
        return nodes;
    }

    static TestObject* Object(e3_NODE* node)
    {
        return static_cast<TestObject*>(node->object.get());
    }

    RunningEngine engine;
    e3_PTR<TestScene> scene{new TestScene};
    TestViewport viewport;
};

TEST_F(NodeDraw, BoundsCountWhatTheFilterNames)
{
    e3_NODE* mesh = Add(scene.get(), e3_TYPE_RENDERABLE, 0);
    Add(mesh, e3_TYPE_LIGHT, 10);
    Add(mesh, e3_TYPE_RENDERABLE, 20)->flags |= e3_FLAG_HIDDEN;
    Add(mesh, e3_TYPE_SPRITE, 30);
    Add(mesh, e3_TYPE_RENDERABLE, 40)->flags |= e3_FLAG_NOTINBOUNDS;
    struct {
        uint32_t filter;
        float min, max;
    } const cases[] = {
        {e3_FILTER_RENDERABLES, 0, 1}, {e3_FILTER_RENDERABLES | e3_FILTER_HIDDEN, 0, 21},
        {e3_FILTER_LIGHTS, 10, 11},    {e3_FILTER_LIGHTS | e3_FILTER_SPRITES, 10, 31},
        {e3_FILTER_ALL, 0, 31},
    };
    for (const auto& c : cases) {
        BOX3D box;
        EXPECT_TRUE(scene->GetBoundingBox(&box, nullptr, nullptr, c.filter));
        EXPECT_EQ(box, (BOX3D{{c.min, 0, 0}, {c.max, 1, 1}})) << std::hex << c.filter;
    }
    BOX3D box;
    EXPECT_FALSE(scene->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_BONES));
    EXPECT_TRUE(box.IsEmpty());
}

TEST_F(NodeDraw, BoundsFollowABoneThroughTurnedNodes)
{
    e3_NODE* moved = scene->CreateChild(0, nullptr, nullptr);
    e3_NODE* turned = moved->CreateChild(0, nullptr, nullptr);
    const MATRIX3D place = Translation(10, 0, 0);
    MATRIX3D turn;
    turn.SetRotateZ(std::numbers::pi / 2);
    moved->SetMatrix(&place, false);
    turned->SetMatrix(&turn, false);
    const e3_PTR<TBONE3D> bone(new TBONE3D(scene.get()));
    bone->tail = {0, 10, 0};
    turned->SetObject(bone.get());
    BOX3D box;
    EXPECT_TRUE(moved->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_BONES));
    EXPECT_LT((box.min - POINT3D(0, 0, 0)).Length(), 1e-5f);
    EXPECT_LT((box.max - POINT3D(10, 0, 0)).Length(), 1e-5f);
}

TEST_F(NodeDraw, CachedBoundsFollowTheBranch)
{
    e3_NODE* top = Add(scene.get(), e3_TYPE_RENDERABLE, 100);
    e3_NODE* child = Add(top, e3_TYPE_RENDERABLE, 5);
    e3_NODE* left = Add(child, e3_TYPE_RENDERABLE, 50);
    left->flags |= e3_FLAG_NOTINBOUNDS;
    Add(child, e3_TYPE_LIGHT, 60);
    const auto width = [&] {
        top->UpdateBoundingBox(nullptr);
        return top->bounds.max.x - top->bounds.min.x;
    };
    EXPECT_EQ(width(), 6);
    EXPECT_FALSE(left->boundsValid);

    const MATRIX3D further = Translation(9, 0, 0);
    child->SetMatrix(&further, false);
    EXPECT_EQ(width(), 10);
    left->SetMatrix(&further, false);
    EXPECT_TRUE(top->boundsValid);
    child->SetMatrix(&further, true); // moves its object only
    EXPECT_EQ(width(), 19);
    Object(child)->box = {{0, 0, 0}, {2, 1, 1}};
    EXPECT_TRUE(top->boundsValid);
    child->object->Notify(e3_MSG_GEOMETRY, 0);
    EXPECT_EQ(width(), 20);
    EXPECT_THAT(scene->updates, ElementsAre(SCREEN_CHANGED));
    child->SetObject(nullptr);
    EXPECT_EQ(width(), 1);
}

TEST_F(NodeDraw, QueuesChildrenFirstAndLeavesOutWhatNobodySees)
{
    e3_NODE* a = Add(scene.get(), e3_TYPE_RENDERABLE, 0);
    e3_NODE* b = Add(a, e3_TYPE_RENDERABLE, 1);
    Add(a, e3_TYPE_RENDERABLE, 5000);
    e3_NODE* hidden = Add(a, e3_TYPE_RENDERABLE, 2);
    hidden->flags |= e3_FLAG_HIDDEN;
    e3_NODE* below = Add(hidden, e3_TYPE_RENDERABLE, 3);
    Add(a, e3_TYPE_SPRITE, 4);
    e3_NODE* light = Add(a, e3_TYPE_LIGHT, 6000);
    EXPECT_EQ(scene->Draw(&viewport, nullptr, nullptr), 1);
    ASSERT_EQ(scene->renderQueue.size(), 4u);
    EXPECT_EQ(scene->renderQueue[1].matrix->m[3][0], 5);
    EXPECT_EQ(scene->renderQueue[2].clipResult, CLIP_PARTLY);
    EXPECT_THAT(Queue(), ElementsAre(b, below, light, a));
    EXPECT_EQ(viewport.testLens.clips, 4);
    EXPECT_EQ(viewport.testLens.cuts, 0);
}

TEST_F(NodeDraw, CutsRenderablesWithTheClipPlane)
{
    e3_NODE* plane = Add(scene.get(), e3_TYPE_RENDERABLE, 0);
    Add(scene.get(), e3_TYPE_RENDERABLE, 0);
    Add(scene.get(), e3_TYPE_BONE, 0);
    scene->clipPlaneNode = plane;
    scene->Draw(&viewport, nullptr, nullptr);
    scene->clipPlaneNode = nullptr;
    EXPECT_EQ(viewport.testLens.clips, 3);
    EXPECT_EQ(viewport.testLens.cuts, 1);
    EXPECT_FALSE(viewport.testLens.userPlaneOn);
}

TEST_F(NodeDraw, PicksTheKindsThatAreAskedFor)
{
    struct {
        e3_TYPE kind;
        uint32_t flag;
    } const cases[] = {{e3_TYPE_RENDERABLE, e3_HIT_RENDERABLES},
                       {e3_TYPE_LIGHT, e3_HIT_LIGHTS},
                       {e3_TYPE_CAMERA, e3_HIT_CAMERAS},
                       {e3_TYPE_BONE, e3_HIT_BONES}};
    for (const auto& c : cases) {
        e3_NODE* node = Add(scene.get(), c.kind, 0);
        e3_HITTEST pick;
        pick.viewport = &viewport;
        pick.flags = e3_HIT_TREE & ~c.flag;
        scene->HitTest(&pick, nullptr);
        EXPECT_EQ(Object(node)->picks, 0) << c.kind;
        pick.flags = c.flag;
        scene->HitTest(&pick, nullptr);
        EXPECT_EQ(pick.hit.node, node) << c.kind;
        for (uint32_t flag : {e3_FLAG_HIDDEN, e3_FLAG_NOTPICKABLE}) {
            node->flags = flag;
            scene->HitTest(&pick, nullptr);
        }
        EXPECT_EQ(Object(node)->picks, 1) << c.kind;
        scene->RemoveChild(node);
    }
}

TEST_F(NodeDraw, BringsTheRayIntoTheSpaceOfTheObject)
{
    e3_NODE* node = Add(scene.get(), e3_TYPE_RENDERABLE, 0);
    MATRIX3D place;
    place.SetScale(POINT3D(2, 2, 2));
    place.MoveTo(POINT3D(10, 0, 0));
    node->SetMatrix(&place, false);
    e3_HITTEST pick;
    pick.flags = e3_HIT_TREE;
    pick.ray = {{10, 0, 8}, {0, 0, -1}};
    scene->showHidden = true;
    scene->HitTest(&pick, nullptr);
    EXPECT_EQ(Object(node)->ray.origin, _point3d(0, 0, 4));
    EXPECT_EQ(Object(node)->ray.direction, _point3d(0, 0, -1));
    EXPECT_EQ(pick.testNode, node);
    EXPECT_TRUE(pick.showHidden);
}

TEST_F(NodeDraw, CollectsEveryHitOrKeepsTheNearest)
{
    e3_NODE* near = Add(scene.get(), e3_TYPE_RENDERABLE, 0);
    e3_NODE* far = Add(scene.get(), e3_TYPE_RENDERABLE, 0);
    e3_NODE* camera = Add(scene.get(), e3_TYPE_CAMERA, 0);
    Add(camera, e3_TYPE_RENDERABLE, 0); // goes with the camera that the view looks through
    viewport.cameraNode = e3Share(camera);
    Object(far)->depth = 2;

    e3_HITTEST pick;
    pick.viewport = &viewport;
    pick.flags = e3_HIT_TREE;
    scene->HitTest(&pick, nullptr);
    EXPECT_EQ(pick.hit.node, near);

    e3_HITTEST all;
    const e3_PTR<e3_COLLECTION> hits(e3_COLLECTION::Create());
    all.viewport = &viewport;
    all.flags = e3_HIT_TREE | e3_HIT_COLLECT;
    all.hits = hits.get();
    scene->HitTest(&all, nullptr);
    viewport.cameraNode = nullptr;
    EXPECT_EQ(all.hit.node, nullptr);
    EXPECT_EQ(all.hit.depth, e3_NOHIT);
    std::vector<e3_NODE*> found;
    for (int i = 0; i < hits->count; ++i) {
        auto* item = static_cast<e3_HITTESTITEM*>(hits->items[i]);
        found.push_back(item->node);
        delete item;
    }
    EXPECT_THAT(found, ElementsAre(near, far));
}

// --- Levels of detail

class Lod : public NodeDraw
{
protected:
    Lod()
    {
        scene->AddChild(lod.get());
        for (float level : {0.25f, 0.75f, 1.0f}) {
            e3_NODE* child = Add(lod.get(), e3_TYPE_RENDERABLE, 0);
            child->SetParam(e3_PARAM_LODLEVEL, reinterpret_cast<e3_WORD>(&level), e3_VALUE_FLOAT);
            children.push_back(child);
        }
    }

    std::vector<e3_NODE*> Draw()
    {
        scene->Draw(&viewport, nullptr, nullptr);
        return Queue();
    }

    e3_PTR<e3_LOD> lod{e3_LOD::Create(scene.get())};
    std::vector<e3_NODE*> children;
};

TEST_F(Lod, DrawsTheChildNearestToTheLevelOfTheScene)
{
    EXPECT_THAT(Draw(), ElementsAre(children[2]));
    scene->lodFactor = 0.5f; // in the middle: the first one wins
    EXPECT_THAT(Draw(), ElementsAre(children[0]));
    lod->SetLodType(E3LOD_TYPE(7));
    EXPECT_THAT(Draw(), ElementsAre(children[0]));
    lod->SetLodType(E3LOD_ALL);
    EXPECT_THAT(Draw(), ElementsAre(children[0], children[1], children[2]));
}

TEST_F(Lod, FollowsTheFrameRate)
{
    lod->SetLodType(E3LOD_FRAMERATE);
    scene->renderFPS = 5;
    Draw();
    EXPECT_EQ(lod->chosenLevel, 1);
    Draw();
    EXPECT_FLOAT_EQ(lod->chosenLevel, 0.95f);
    scene->renderFPS = 1;
    for (int i = 0; i < 12; ++i)
        Draw();
    EXPECT_FLOAT_EQ(lod->chosenLevel, 0.01f);
    EXPECT_THAT(Draw(), ElementsAre(children[0]));
    scene->renderFPS = 15;
    Draw();
    EXPECT_FLOAT_EQ(lod->chosenLevel, 0.01f);
    scene->renderFPS = 60;
    Draw();
    EXPECT_FLOAT_EQ(lod->chosenLevel, 0.11f);
}

TEST_F(Lod, PicksWhatTheLastFrameHasShown)
{
    e3_HITTEST pick;
    pick.flags = e3_HIT_TREE;
    lod->HitTest(&pick, nullptr);
    EXPECT_EQ(pick.hit.node, children[2]);
    scene->lodFactor = 0.2f;
    lod->HitTest(&pick, nullptr);
    EXPECT_EQ(Object(children[2])->picks, 2);
    EXPECT_EQ(Object(children[0])->picks, 0);

    lod->RemoveChild(children[2]); // it is gone before the next frame
    lod->HitTest(&pick, nullptr);
    EXPECT_EQ(Object(children[0])->picks, 1);
}

} // namespace
