// What hosts read and change of a tree of nodes.
#include "Effort.h"
#include "GCore.h"
#include "MakeMesh.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Rendering/V4CZQRenderContext.h"
#include "RunningEngine.h"
#include "TestHost.h"
#include "V4CTeruInstance.h"
#include "VirtualDisplay.h"

#include <ctime>
#include <gtest/gtest.h>

namespace
{

// group
//   cube (a mesh)
//     below
//   markup (a mesh that a tool has drawn)
//     label
//   last
class Nodes : public testing::Test
{
protected:
    void SetUp() override
    {
        cube->SetObject(MakeCube(scene).get());
        markup->SetObject(MakeCube(scene).get());
        markup->flags |= e3_FLAG_AUXILIARY;
    }

    e3_NODE* Add(e3_NODE* parent) { return parent->CreateChild(0, nullptr, nullptr); }
    int Read(e3_NODE* node, V4ENodeParam param)
    {
        int value = -1;
        EXPECT_EQ(view.GetNodeParam(node, param, &value), 0);
        return value;
    }

    const bool hasDisplay = VirtualDisplay::Open();
    RunningEngine engine;
    TestHost host;
    V4CZQRenderContext view{
        static_cast<V4CTeruInstance*>(host.instance), nullptr, 0, 0, 10, 10, 10, 10};
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_NODE* const group = Add(scene);
    e3_NODE* const cube = Add(group);
    e3_NODE* const below = Add(cube);
    e3_NODE* const markup = Add(group);
    e3_NODE* const label = Add(markup);
    e3_NODE* const last = Add(group);
};

} // namespace

TEST_F(Nodes, AreCountedAndFoundAmongTheirSiblings)
{
    EXPECT_EQ(view.GetNumChildren(group), 3);
    EXPECT_EQ(view.GetNthChild(group, 2), last);
    EXPECT_EQ(view.GetNthChild(group, 3), nullptr);
    EXPECT_EQ(view.GetNthChild(group, -1), nullptr);
    EXPECT_EQ(view.GetParent(cube), group);

    // What tools draw is left out, and a node without an object is of every kind.
    EXPECT_EQ(view.GetNumChildrenFiltered(group, V4E_FILTER_MESH), 2);
    EXPECT_EQ(view.GetNthChildFiltered(group, 1, V4E_FILTER_MESH), last);
    EXPECT_EQ(view.GetNthChildFiltered(group, 0, V4E_FILTER_LIGHT), last);
    EXPECT_EQ(view.GetNthChildFiltered(group, 2, V4E_FILTER_MESH), nullptr);
    EXPECT_TRUE(view.IsNodeTypeOf(cube, V4E_FILTER_MESH));
    EXPECT_FALSE(view.IsNodeTypeOf(last, V4E_FILTER_ANY));

    label->SetObject(cube->object);
    EXPECT_TRUE(view.AnyFilteredChildren(label, V4E_FILTER_MESH));
    EXPECT_FALSE(view.AnyFilteredChildren(label, V4E_FILTER_LIGHT));
    EXPECT_TRUE(view.AnyFilteredChildren(markup, V4E_FILTER_LIGHT)); // the last one follows
}

TEST_F(Nodes, AreFoundAnewWhenTheTreeHasChanged)
{
    const auto first = [&] { return view.GetNthChildFiltered(group, 0, V4E_FILTER_LIGHT); };
    EXPECT_EQ(first(), last);
    cube->SetObject(nullptr);
    EXPECT_EQ(first(), cube);
    cube->SetParent(nullptr);
    EXPECT_EQ(first(), last);
    EXPECT_EQ(view.GetNthChild(group, 1), last);
    e3_NODE* const added = Add(group);
    EXPECT_EQ(view.GetNthChild(group, 2), added);
}

TEST_F(Nodes, AreFoundByTheNamesThatTheyHaveNow)
{
    const auto find = [&](const char* name) {
        void* const node = view.GetNodeByName(name);
        EXPECT_EQ(view.GetNodeByName(name), node) << "found in a table";
        return node;
    };
    e3_NODE* const first = Add(view.GetScene());
    e3_NODE* const second = Add(view.GetScene());
    first->SetNameA("a");
    second->SetNameA("a");
    EXPECT_EQ(find("a"), first);
    EXPECT_EQ(find(""), nullptr);
    first->SetNameA("b");
    EXPECT_EQ(find("a"), second);
    second->SetParent(nullptr);
    EXPECT_EQ(find("a"), nullptr);
}

// Each step of a walk over many children takes no longer than the one before.
TEST_F(Nodes, AreVisitedAndSelectedQuicklyWhenThereAreMany)
{
    const auto measure = [&](int count) {
        e3_NODE* const parent = Add(last);
        for (int i = 0; i < count; ++i)
            Add(parent);
        const std::clock_t start = std::clock();
        int on = 1;
        for (int i = 0; i < view.GetNumChildren(parent); ++i) {
            void* const node = view.GetNthChild(parent, i);
            EXPECT_EQ(view.GetNthChildFiltered(parent, i, V4E_FILTER_ANY), node);
            view.SetNodeParam(node, V4E_NODE_SELECTED, &on, false);
        }
        const std::clock_t taken = std::clock() - start;
        EXPECT_EQ(scene->selection->count, count);
        parent->SetParent(nullptr);
        return taken;
    };
    EXPECT_TRUE(GrowsLessThan(400, measure, 600, 30000));
}

TEST_F(Nodes, AreChangedWithAllBelowThemButNotWhatToolsDraw)
{
    int hidden = 0;
    EXPECT_EQ(view.SetNodeParam(group, V4E_NODE_VISIBLE, &hidden, true), 0);
    for (e3_NODE* const node : {group, cube, below, last})
        EXPECT_EQ(Read(node, V4E_NODE_VISIBLE), 0);
    for (e3_NODE* const node : {markup, label})
        EXPECT_EQ(Read(node, V4E_NODE_VISIBLE), 1);

    float opacity = 0.25f, read = 0;
    EXPECT_EQ(view.SetNodeParam(cube, V4E_NODE_OPACITY, &opacity, false), 0);
    EXPECT_EQ(view.GetNodeParam(cube, V4E_NODE_OPACITY, &read), 0);
    EXPECT_EQ(read, 0.25f);

    MATRIX3D placed, world;
    placed.MoveTo({1, 2, 3});
    view.SetNodeParam(group, V4E_NODE_MATRIX, &placed, false);
    view.SetNodeParam(cube, V4E_NODE_MATRIX, &placed, false);
    view.GetNodeParam(below, V4E_NODE_WORLDMATRIX, &world);
    EXPECT_EQ(world.m[3][2], 6);

    wchar_t name[256] = L"caf\u00e9", found[256] = {};
    view.SetNodeParam(cube, V4E_NODE_WIDENAME, name, false);
    view.GetNodeParam(cube, V4E_NODE_WIDENAME, found);
    EXPECT_STREQ(found, name);
}

// Scripts give a node a controller when they read its transform.
TEST_F(Nodes, StayWhereTheHostPutsThemWhenTimePasses)
{
    auto* const controller = static_cast<e3_CONTROL*>(cube->AddController(e3_PROP_TRANSFORM));
    MATRIX3D start, placed, found;
    start.MoveTo({9, 9, 9});
    controller->SetLocalMatrix(&start);
    for (const V4ENodeParam param : {V4E_NODE_MATRIX, V4E_NODE_WORLDMATRIX}) {
        placed.MoveTo({1, 2, float(param)});
        view.SetNodeParam(cube, param, &placed, false);
        cube->Animate(1, 0);
        view.GetNodeParam(cube, param, &found);
        EXPECT_EQ(found.m[3][2], param);
    }
}

TEST_F(Nodes, RefuseWhatTheyDoNotHave)
{
    EXPECT_EQ(Read(cube, V4E_NODE_VERTEXCOUNT), 8);
    EXPECT_EQ(Read(cube, V4E_NODE_FACECOUNT), 6);
    EXPECT_EQ(Read(last, V4E_NODE_PICTURECOUNT), 0);
    EXPECT_EQ(Read(cube, V4E_NODE_NOTHING), -1);
    int value = RENDER_MODE_COUNT;
    EXPECT_EQ(view.GetNodeParam(last, V4E_NODE_VERTEXCOUNT, &value), 1);
    EXPECT_EQ(view.GetNodeParam(cube, V4E_NODE_NOTPICKABLE, &value), 1);
    EXPECT_EQ(view.GetNodeParam(nullptr, V4E_NODE_VISIBLE, &value), 1);
    EXPECT_EQ(view.SetNodeParam(cube, V4E_NODE_RENDERMODE, &value, false), 1);
    EXPECT_EQ(view.SetNodeParam(cube, V4E_NODE_FACECOUNT, &value, false), 1);
    EXPECT_EQ(view.SetNodeParam(cube, V4ENodeParam(14), &value, false), 1);
}
