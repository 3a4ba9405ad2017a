// What reworks a whole scene: its hierarchy, its axes and its meshes.
#include "ErrorLog.h"
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "TestContext.h"

#include <functional>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

// Builds small node trees and measures where their objects lie, so that a tool can change the tree
// while the tests check that the picture stays the same.
class SceneTools : public testing::Test
{
protected:
    static MATRIX3D At(float x, float y, float z)
    {
        MATRIX3D matrix;
        matrix.SetTranslate(POINT3D(x, y, z));
        return matrix;
    }
    // Turns first and shifts afterwards. The two can't be swapped without another result, so a
    // product taken in the wrong order shows up.
    static MATRIX3D Turned()
    {
        MATRIX3D matrix;
        matrix.SetRotateX(1);
        matrix.Transform(At(5, 0, 1));
        return matrix;
    }

    // The false selects the node's own matrix, which its children inherit; true would set the
    // extra matrix, which places only the object.
    e3_NODE* Add(e3_NODE* parent, const MATRIX3D& matrix, const wchar_t* name = nullptr)
    {
        e3_NODE* const node = parent->CreateChild(0, nullptr, nullptr);
        node->SetMatrix(&matrix, false);
        node->SetNameW(name);
        return node;
    }
    // Tells where the point (1, 2, 3) of the node's object lies in the world, extra matrix
    // included. Its three different coordinates reveal exchanged axes, and equal results before
    // and after a tool mean that the object hasn't moved.
    static POINT3D Place(e3_NODE* node)
    {
        MATRIX3D world;
        node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
        return world.PointTransform(POINT3D(1, 2, 3));
    }

    RunningEngine engine;
    TestContext context;
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
};

} // namespace

TEST_F(SceneTools, ChainsOfNodesShrinkToTheirMesh)
{
    e3_NODE* const top = Add(scene, Turned(), L"top");
    e3_NODE* const middle = Add(top, At(0, 0, 2));
    e3_NODE* const bottom = Add(middle, At(0, 4, 0), L"bottom");
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    bottom->SetObject(cube);
    // The message below counts three nodes: top, middle and this leaf.
    Add(scene, {}); // an empty leaf
    const POINT3D before = Place(bottom);
    EXPECT_TRUE(scene->OptimizeHierarchy(&context, OPTIMIZE_NODES));
    EXPECT_THAT(context.messages, ElementsAre(L"info:3 redundant nodes were removed"));
    ASSERT_EQ(scene->nodeList->count, 1);
    // The node with the mesh survives and takes over the name of the topmost node, while its
    // matrix absorbs those above it.
    EXPECT_EQ(scene->firstChild, bottom);
    EXPECT_EQ(bottom->name.Compare(L"top"), 0);
    EXPECT_EQ(Place(bottom), before);
}

TEST_F(SceneTools, NodesThatDoMoreThanHandOnAMatrixStay)
{
    // Each case starts from an unmarked node with a single child that holds a cube, and prepare
    // changes one thing about the pair. The last field tells whether the upper node may go.
    const struct {
        const char* name;
        std::function<void(e3_NODE* node, e3_NODE* child)> prepare;
        bool goes;
    } cases[] = {
        {"plain", [](e3_NODE*, e3_NODE*) {}, true},
        {"marked", [](e3_NODE* node, e3_NODE*) { node->flags |= e3_FLAG_KEPT; }, false},
        {"two children", [&](e3_NODE* node, e3_NODE*) { Add(node, {}); }, false},
        {"turned child",
         [&](e3_NODE*, e3_NODE* child) {
             const MATRIX3D matrix = Turned();
             child->SetMatrix(&matrix, false);
         },
         false},
        {"animated child",
         [](e3_NODE*, e3_NODE* child) { child->AddController(e3_PROP_TRANSFORM); }, false},
        {"animated", [](e3_NODE* node, e3_NODE*) { node->AddController(e3_PROP_TRANSFORM); }, true},
        {"animated around a pivot",
         [](e3_NODE* node, e3_NODE*) {
             // A controller without a pivot can be handed to the child, but one that turns around
             // a pivot keeps its node.
             const POINT3D pivot(1, 0, 0);
             static_cast<e3_CONTROL*>(node->AddController(e3_PROP_TRANSFORM))
                 ->SetPivotPoint(&pivot);
         },
         false},
        {"animated, with a child whose object lies elsewhere",
         [&](e3_NODE* node, e3_NODE* child) {
             node->AddController(e3_PROP_TRANSFORM);
             const MATRIX3D matrix = At(1, 0, 0);
             // Only the object is shifted here, by the extra matrix; the case below shifts the
             // child itself. Either way the controller would act on another place if it moved
             // down.
             child->SetMatrix(&matrix, true);
         },
         false},
        {"animated, with a child elsewhere",
         [&](e3_NODE* node, e3_NODE* child) {
             node->AddController(e3_PROP_TRANSFORM);
             const MATRIX3D matrix = At(1, 0, 0);
             child->SetMatrix(&matrix, false);
         },
         false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        e3_NODE* const node = Add(scene, {});
        e3_NODE* const child = Add(node, {});
        child->SetObject(MakeCube(scene).get());
        c.prepare(node, child);
        // Read before the tree changes, because the removed node's controller has to turn up at
        // the child as the very same object. For a node without one, both are null.
        e3_BASECONTROL* const control = node->GetController(e3_PROP_TRANSFORM);
        EXPECT_EQ(CanRemoveNode(node), c.goes);
        if (c.goes) {
            scene->OptimizeHierarchy(nullptr, OPTIMIZE_NODES);
            EXPECT_EQ(child->parent, scene);
            EXPECT_EQ(child->GetController(e3_PROP_TRANSFORM), control);
        }
        // Whichever node is left at the top goes, so that the next case finds an empty scene.
        scene->RemoveChild(scene->firstChild);
    }
}

TEST_F(SceneTools, EqualMeshesBecomeOneAndEmptyOnesGo)
{
    std::vector<e3_NODE*> nodes;
    for (int i = 0; i < 5; ++i) {
        nodes.push_back(Add(scene, At(float(i), 0, 0)));
        nodes[i]->SetObject(MakeCube(scene).get());
    }
    // One cube differs by a clearly visible amount and stays on its own. Of the five nodes, 2 and
    // 4 take over the mesh of node 0, which makes two merged objects.
    static_cast<e3_MESH*>(nodes[1]->object.get())->points[0].x = 0.5f;
    static_cast<e3_MESH*>(nodes[4]->object.get())->points[0].x = 5e-5f; // as good as equal
    // A mesh without points or faces; the node itself stays and only loses its object.
    nodes[3]->SetObject(e3Take(new TOBJ3D(scene)).get());
    // A stop request must end the work before anything is merged or reported, so that the second
    // run still finds everything to do.
    context.interruptFlags = e3_INTERRUPT_STOP;
    scene->OptimizeHierarchy(&context, OPTIMIZE_SHAREOBJECTS | OPTIMIZE_EMPTYMESHES);
    EXPECT_THAT(context.messages, IsEmpty());
    context.interruptFlags = 0;
    scene->OptimizeHierarchy(&context, OPTIMIZE_SHAREOBJECTS | OPTIMIZE_EMPTYMESHES);
    EXPECT_THAT(context.messages,
                ElementsAre(L"info:1 empty meshes were removed", L"info:2 objects were merged"));
    EXPECT_EQ(nodes[2]->object, nodes[0]->object);
    EXPECT_EQ(nodes[4]->object, nodes[0]->object);
    EXPECT_NE(nodes[1]->object, nodes[0]->object);
    EXPECT_EQ(nodes[3]->object, nullptr);
}

TEST_F(SceneTools, WorldMatricesBecomeLocal)
{
    // The matrices are meant as world matrices but are stored as if they were local ones. Each
    // node becomes the child of the one before, so the error would add up along the chain until
    // the call makes each matrix relative to its parent.
    const MATRIX3D worlds[] = {Turned(), At(1, 2, 3), Turned()};
    e3_NODE* node = scene;
    std::vector<e3_NODE*> nodes;
    for (const MATRIX3D& world : worlds)
        nodes.push_back(node = Add(node, world));
    EXPECT_TRUE(scene->WorldMatricesToLocal());
    for (size_t i = 0; i < nodes.size(); ++i) {
        MATRIX3D world;
        nodes[i]->GetWorldMatrix(&world, 0);
        EXPECT_TRUE(world.Equal(worlds[i], 1e-5)) << i;
    }
}

TEST_F(SceneTools, AxesAreExchangedAndComeBack)
{
    e3_NODE* const above = Add(scene, Turned());
    e3_NODE* const node = Add(above, At(0, 7, 0));
    const MATRIX3D extra = At(0, 0, 2);
    node->SetMatrix(&extra, true);
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    // The same point that Place uses, so that the mesh's own point and the measured place can be
    // compared after the exchange.
    cube->points[0] = {1, 2, 3};
    node->SetObject(cube);
    // The mesh now hangs on two nodes. If it were flipped once for each, the y and z of its points
    // would be back in their old order.
    Add(scene, {})->SetObject(cube); // turns only once
    const POINT3D before = Place(node);
    constexpr uint32_t ALL = CRDSYSTEM_MATRICES | CRDSYSTEM_CONTROLLERS | e3_FLIP_POINTS;
    scene->ChangeCRDSystem(ALL);
    EXPECT_EQ(cube->points[0], POINT3D(1, 3, 2));
    EXPECT_TRUE(node->flags & e3_FLAG_FLIPPED);
    MATRIX3D world;
    node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
    // Points, matrices and extra matrix have to change together: the new point seen through the
    // new matrices must be the old place with y and z exchanged.
    EXPECT_EQ(world.PointTransform(cube->points[0]), POINT3D(before.x, before.z, before.y));
    // The exchange is its own inverse, so a second call restores points and places and clears the
    // flag.
    scene->ChangeCRDSystem(ALL);
    EXPECT_EQ(cube->points[0], POINT3D(1, 2, 3));
    EXPECT_EQ(Place(node), before);
    EXPECT_FALSE(node->flags & e3_FLAG_FLIPPED);
}

TEST_F(SceneTools, MeshesAreEditedOnce)
{
    const e3_PTR<TOBJ3D> cube = MakeCube(scene), other = MakeCube(scene);
    // Reversing the faces twice would undo it and doubling them twice would give 24 instead of 12,
    // so these results show that a shared mesh is handled once.
    for (int i = 0; i < 2; ++i) // two nodes, one mesh
        Add(scene, {})->SetObject(cube);
    e3_NODE* const internal = Add(scene, {});
    // Auxiliary nodes are left out by the tools, which is why this mesh keeps its 6 faces.
    internal->flags |= e3_FLAG_AUXILIARY;
    internal->SetObject(other);
    scene->TOOLS(SCENE_TOOL_REVERSEFACES);
    POINT3D normal;
    CalcFaceNormal(&cube->points[cube->faces[0][0]], &cube->points[cube->faces[0][1]],
                   &cube->points[cube->faces[0][2]], &normal);
    EXPECT_EQ(normal, POINT3D(0, 0, 1)) << "the bottom is seen from above";
    scene->TOOLS(SCENE_TOOL_DOUBLESIDED);
    EXPECT_EQ(cube->facecount, 12u);
    EXPECT_EQ(other->facecount, 6u);

    const ErrorLog log;
    scene->TOOLS(SCENE_TOOL_OPTIMIZEPOINTS);
    EXPECT_THAT(log.texts, IsEmpty());
    const uint32_t count = cube->pointcount;
    // Two corners now coincide, and the tool merges them. Before this there was nothing to merge,
    // and therefore no line in the log.
    cube->SetPoint(1, cube->points[0]);
    scene->TOOLS(SCENE_TOOL_OPTIMIZEPOINTS);
    EXPECT_EQ(cube->pointcount, count - 1);
    EXPECT_THAT(log.texts, ElementsAre("1 point was removed, reduced from 8 to 7"));
}

TEST_F(SceneTools, TellWhetherMeshesBringTheirSmoothing)
{
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    // The mesh lies two levels down, so the search has to go through the whole tree.
    Add(Add(scene, {}), {})->SetObject(cube);
    EXPECT_FALSE(scene->IsAnyNativeSmooth());
    cube->CreateSmGroup();
    EXPECT_TRUE(scene->IsAnyNativeSmooth());
    // The groups are removed again so that they can't decide the checks below: normals at points
    // alone don't count, but the face data added after them does.
    cube->DeleteItem(e3_ITEM_SMOOTHGROUPS);
    cube->CreateNPoints(1, false);
    EXPECT_FALSE(scene->IsAnyNativeSmooth());
    cube->CreateNFaces(true, false);
    EXPECT_TRUE(scene->IsAnyNativeSmooth());
}
