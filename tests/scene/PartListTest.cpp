/*
 * Holds scene->partList against plain walks over the tree of nodes, which reach the same result by
 * another way. Random edits pile up on one scene, and what the list draws, picks and collects has
 * to equal what the walk finds, in the same order. The list has to be up to date before it draws,
 * which DrawList sees to; Render, GetObjectFromPoint and UpdateBoundingBox are expected to do so
 * themselves. Further tests change nodes, modifiers and bones one by one and compare the bounds.
 */
#include "common/Random15.h"
#include "Graph/E3GCTreeWalk.h"
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "Scene/E3GCPartList.h"
#include "TestDriver.h"

#include <gtest/gtest.h>

namespace
{

class PartList : public testing::Test
{
protected:
    // What a frame draws: the queue, and the lines of what is selected.
    struct DRAWN {
        // Holds a copy of the matrix, since the queue has only a pointer to it and the next
        // Collect clears queueMatrices.
        struct ITEM {
            const e3_NODE* node;
            const e3_OBJECT* object;
            MATRIX3D matrix;
            int clipResult;

            bool operator==(const ITEM& other) const
            {
                return node == other.node && object == other.object &&
                       clipResult == other.clipResult && matrix.Equal(other.matrix, 0);
            }
        };
        std::vector<ITEM> items;
        std::vector<std::pair<POINT3D, POINT3D>> lines;

        bool operator==(const DRAWN&) const = default;
    };

    PartList()
    {
        scene->render->drawOptions |= RENDER_DRAW_BOX;
        viewport = scene->CreateViewport(nullptr, 400, 300, e3_VIEWPORT_MODEL);
        viewport->driver = driver.get();
        scene->SetViewSize(viewport, 400, 300, true);
    }
    ~PartList() override { viewport->driver = nullptr; }

    // Spreads a draw over -range to just below range: 0 gives -range, 16384 gives 0 and 32767
    // gives 0.99994 times range.
    float Any(float range) { return (float(random()) / 16384 - 1) * range; }
    POINT3D Place(float range) { return {Any(range), Any(range), Any(range)}; }
    MATRIX3D Matrix(float range)
    {
        MATRIX3D matrix;
        matrix.SetRotate(Place(3));
        matrix.Offset(Place(range));
        return matrix;
    }
    // May also hit the camera's node or the clip plane's, so callers that remove or alter nodes
    // have to look out for them.
    e3_NODE* AnyNode()
    {
        return static_cast<e3_NODE*>(scene->nodeList->At(random() % scene->nodeList->count));
    }
    e3_NODE* Add(e3_NODE* parent, float range, const char* nodeClass = nullptr)
    {
        e3_NODE* const node = parent->CreateChild(0, nodeClass, nullptr);
        const MATRIX3D matrix = Matrix(range);
        node->SetMatrix(&matrix, false);
        const e3_PTR<TOBJ3D> cube = MakeCube(scene.get());
        cube->UpdateGeometryCache(e3_CACHE_TRIANGLES, nullptr, nullptr, nullptr); // for picks
        node->SetObject(cube.get());
        return node;
    }

    // Both ways of drawing fill the same queue of the scene and the same lines of the driver, so
    // these are emptied first and copied out before the next call.
    template<class Draw> DRAWN Collect(Draw draw)
    {
        scene->renderQueue.clear();
        scene->queueMatrices.clear();
        driver->lines.clear();
        draw();
        DRAWN drawn;
        for (const RENDERITEM& item : scene->renderQueue)
            drawn.items.push_back({item.node, item.object, *item.matrix, item.clipResult});
        for (const TestDriver::LINE& line : driver->lines)
            drawn.lines.emplace_back(line.a, line.b);
        return drawn;
    }
    DRAWN DrawList()
    {
        scene->CheckLens(viewport, nullptr);
        scene->partList->Update();
        return Collect([this] { scene->partList->Draw(viewport, nullptr); });
    }
    // Relies on a DrawList just before it, since only that one checks the lens.
    DRAWN DrawTree()
    {
        return Collect([this] { scene->Draw(viewport, nullptr, nullptr); });
    }

    void ChangeAnything();

    RunningEngine engine;
    e3_PTR<TestDriver> driver{new TestDriver};
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_VIEWPORT* viewport;
    Random15 random;
};

// Tries one random edit. Replacing the object, the default, has two of the 16 draws and so twice
// the chance of each other case.
void PartList::ChangeAnything()
{
    e3_NODE* const node = AnyNode();
    const MATRIX3D matrix = Matrix(1);
    const bool coin = random() % 2;
    switch (random() % 16) {
    case 0: {
        // Needs the camera's node and its camera, which is why the cases that remove, move or
        // refill a node leave that one alone.
        auto* const camera =
            static_cast<e3_CAMERA*>(viewport->cameraNode->CastObject(e3_TYPE_CAMERA));
        const POINT3D eye = Place(coin ? 30 : 5);
        camera->SetOrg(&eye);
        scene->UpdateScreen(SCREEN_VIEWCHANGED, viewport);
        break;
    }
    case 1:
        node->SetMatrix(coin ? &matrix : nullptr, false);
        break;
    case 2:
        node->SetMatrix(coin ? &matrix : nullptr, true);
        break;
    case 3:
        node->SetParam(e3_PARAM_FLAGS, node->flags ^ e3_FLAG_RESTISWORLD, e3_VALUE_INT);
        node->SetRestMatrix(&matrix);
        break;
    case 4:
        node->SetParam(e3_PARAM_VISIBLE, coin, e3_VALUE_INT);
        break;
    case 5:
        scene->SelectNode(node, coin ? SELECT_ON : SELECT_ON | SELECT_KEEP);
        break;
    case 6:
        coin ? scene->CreateClipPlane(0) : scene->DoneClipPlane();
        break;
    case 7:
        Add(scene.get(), 8);
        break;
    case 8:
        Add(node, 2);
        break;
    case 9:
        Add(node, 2, "e3_lod");
        break;
    case 10:
        if (node != viewport->cameraNode && node != scene->clipPlaneNode)
            node->parent->RemoveChild(node);
        break;
    case 11:
        // AnyNode can return the node itself or one of its descendants, so this also tries parents
        // that would close a ring.
        if (node != viewport->cameraNode && node != scene->clipPlaneNode)
            node->SetParent(coin ? scene.get() : AnyNode());
        break;
    case 12:
        node->SetParam(e3_PARAM_FLAGS, node->flags ^ e3_FLAG_NOTINBOUNDS, e3_VALUE_INT);
        break;
    case 13:
        if (auto* const mesh = static_cast<TOBJ3D*>(node->CastObject(e3_TYPE_MESH));
            mesh && node != scene->clipPlaneNode) {
            // The points are written directly, so the mesh has to be told that what it derived
            // from them is out of date.
            mesh->points[random() % 8] = Place(3);
            mesh->FlushGeometryCache(e3_CACHE_ONPOINTS);
        }
        break;
    default:
        if (node != viewport->cameraNode && node != scene->clipPlaneNode) {
            const char* const kinds[] = {"e3_light", "e3_sprite", "e3_bone", nullptr};
            const char* const kind = kinds[random() % 4];
            const e3_PTR<e3_OBJECT> object(kind ? scene->CreateObject(kind)
                                                : MakeCube(scene.get()).release());
            node->SetObject(object.get());
        }
    }
}

} // namespace

TEST_F(PartList, DrawsWhatAWalkOverTheTreeDraws)
{
    // Every third node hangs on the scene itself, 20 of 60, the others on any node, so the tree
    // can grow both wide and deep.
    for (int i = 0; i < 60; ++i)
        Add(i % 3 ? AnyNode() : scene.get(), 8);
    size_t queued = 0, lines = 0;
    for (int round = 0; round < 3000; ++round) {
        ChangeAnything();
        // Skipping a third of the rounds on average lets several changes gather before the list is
        // updated.
        if (random() % 3 == 0)
            continue;
        const DRAWN byList = DrawList(), byTree = DrawTree();
        ASSERT_EQ(byList.items.size(), byTree.items.size()) << "round " << round;
        ASSERT_TRUE(byList == byTree) << "round " << round;
        queued += byList.items.size();
        lines += byList.lines.size();

        std::vector<e3_NODE*> found;
        for (e3_NODE* node : e3Each<e3_NODE>(scene->nodeList))
            if (node->CastObject(e3_TYPE_LIGHT) || node->CastObject(e3_TYPE_SPRITE))
                found.push_back(node);
        ASSERT_EQ(scene->partList->GetLightsAndSprites(), found) << "round " << round;
    }
    EXPECT_GT(queued, 10000u);
    EXPECT_GT(lines, 10000u);
}

TEST_F(PartList, PicksWhatAWalkOverTheTreePicks)
{
    for (int i = 0; i < 60; ++i)
        Add(i % 3 ? AnyNode() : scene.get(), 8);
    const auto describe = [](const e3_HITTESTITEM& hit) {
        return std::tuple(hit.node, hit.index, hit.kind, hit.depth, hit.point);
    };
    int found = 0;
    for (int round = 0; round < 3000; ++round) {
        ChangeAnything();
        const e3_PTR<e3_COLLECTION> hits(e3_COLLECTION::Create()),
            expected(e3_COLLECTION::Create());
        for (const auto& list : {hits, expected})
            list->freeItem = [](void* item) { delete static_cast<e3_HITTESTITEM*>(item); };
        e3_HITTEST pick;
        pick.flags = e3_HIT_TREE | random() % 2 * e3_HIT_TOLERANCE;
        if (random() % 2) {
            pick.flags |= e3_HIT_COLLECT;
            pick.hits = hits;
        }
        pick.x = 200 + Any(200);
        pick.y = 150 + Any(150);
        pick.tolerance = 20;
        // The edges of a box are hit from some pixels beside it.
        viewport->renderType = random() % 2 ? RENDER_MODE_BOUNDING_BOX : RENDER_MODE_DEFAULT;
        scene->GetObjectFromPoint(&pick);

        // Copied after the pick so that it has the same query, including what GetObjectFromPoint
        // filled in. Only the results are reset: a distance left from the first search could hide
        // hits from the second.
        e3_HITTEST walk = pick;
        walk.hit = {};
        walk.missDistance = e3_HITTEST().missDistance;
        walk.hits = pick.hits ? expected.get() : nullptr;
        scene->HitTest(&walk, nullptr);
        ASSERT_EQ(hits->count, expected->count) << "round " << round;
        for (int i = 0; i < hits->count; ++i)
            ASSERT_EQ(describe(*static_cast<e3_HITTESTITEM*>(hits->At(i))),
                      describe(*static_cast<e3_HITTESTITEM*>(expected->At(i))))
                << "round " << round;
        if (!pick.hits) {
            ASSERT_EQ(describe(pick.hit), describe(walk.hit)) << "round " << round;
        }
        found += pick.hit.node != nullptr;
    }
    EXPECT_GT(found, 500);
}

TEST_F(PartList, BoundsAreThoseOfThePartsInTheWorld)
{
    const auto trueBounds = [this] {
        BOX3D bounds;
        WalkTree(
            scene.get(), nullptr, [](e3_NODE*) -> e3_NODE* { return nullptr; },
            [&](const TreeLevel& level) {
                BOX3D box;
                // Answering false keeps the walk out of the whole branch, so a node with this flag
                // excludes its children as well.
                if (level.node->flags & e3_FLAG_NOTINBOUNDS)
                    return false;
                if (level.node->CastObject(e3_TYPE_MESH) &&
                    level.node->object->GetBoundingBox(&box, level.object, nullptr))
                    bounds.Add(box);
                return true;
            },
            [](const TreeLevel&) { return true; });
        return bounds;
    };
    std::vector<e3_NODE*> chain{scene.get()};
    // chain[0] is the scene and each cube hangs on the one before, so chain[50] is turned by all
    // 50 matrices. A change in the middle has to reach everything below.
    for (int i = 0; i < 50; ++i)
        chain.push_back(Add(chain.back(), 1));
    const auto check = [&](const char* change) {
        scene->UpdateBoundingBox(nullptr);
        EXPECT_EQ(scene->bounds, trueBounds()) << change;
    };
    check("nothing");
    e3_ZOOM zoom;
    scene->Zoom(viewport, &zoom);
    EXPECT_EQ(DrawList().items.size(), 50u) << "all are seen, however often they are turned";
    const MATRIX3D matrix = Matrix(20);
    chain[40]->SetMatrix(&matrix, false);
    check("a matrix");
    chain[45]->SetMatrix(&matrix, true);
    check("an extra matrix");
    chain[45]->SetParam(e3_PARAM_FLAGS, e3_FLAG_NOTINBOUNDS, e3_VALUE_INT);
    check("what counts");
    // The bounds are made valid first. chain[50] is below chain[45], which has just been left out,
    // so moving it must not make them invalid.
    scene->UpdateBoundingBox(nullptr);
    chain[50]->SetMatrix(&matrix, false);
    EXPECT_TRUE(scene->boundsValid) << "it doesn't count";
    chain[30]->SetParent(nullptr);
    check("a branch that left");
}

TEST_F(PartList, TheFirstFrameKnowsWhatModifiersMake)
{
    const auto frame = [this] {
        scene->Render(viewport, nullptr, nullptr, nullptr, SCENE_RENDER_FORCE);
        return std::tuple(viewport->lens->nearDistance, viewport->lens->farDistance, scene->bounds);
    };
    // The first frame has to find the same bounds and lens distances as a second one, and as one
    // after the list was emptied and built anew. It would differ if modifiers were worked out only
    // after the bounds were taken.
    const auto check = [&](const char* change) {
        const auto first = frame();
        EXPECT_EQ(frame(), first) << change;
        scene->partList->Clear();
        EXPECT_EQ(frame(), first) << change;
    };
    e3_NODE* const node = Add(scene.get(), 1);
    // The bone is left out of the bounds itself, so moving it can change them only through the
    // skin, whose vertex 0 follows it with a weight of 1.
    e3_NODE* const bone = scene->CreateChild(e3_FLAG_NOTINBOUNDS, nullptr, "e3_bone");
    const MATRIX3D rest, moved = Matrix(9);
    bone->SetRestMatrix(&rest);
    ASSERT_TRUE(node->AddModifier("e3_skin"));
    auto* const skin = static_cast<e3_SKIN*>(node->object.get());
    skin->AddVertexWeight(0, bone, 1);
    skin->Fix();
    check("a skin");
    bone->SetMatrix(&moved, false);
    check("a moved bone");
    scene->RemoveChild(bone);
    check("a bone that has ended");
    e3_ZOOM zoom;
    scene->Zoom(viewport, &zoom);
    ASSERT_TRUE(node->AddModifier("e3_subd"));
    check("a subdivision");
}

TEST_F(PartList, ForgetsNodesThatEndWhileItIsOutOfDate)
{
    e3_NODE* const node = Add(scene.get(), 1);
    scene->UpdateBoundingBox(nullptr);
    // The list is emptied while the node exists, and the node ends before the list is built again.
    // Neither the second Clear nor the rebuild may touch it, and the bounds have to be empty as
    // nothing is left that counts.
    scene->partList->Clear();
    scene->RemoveChild(node);
    scene->partList->Clear();
    scene->UpdateBoundingBox(nullptr);
    EXPECT_TRUE(scene->bounds.IsEmpty());
}
