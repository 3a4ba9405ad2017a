// What callbacks do to the tree, to its scene and to the object that calls them.
#include "GCore.h"
#include "TestObject.h"
#include "TestScene.h"

#include <functional>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

// Answers a message with a job, once.
class Listener : public e3_REFTARGET
{
public:
    Listener(e3_REFSOURCE* source, uint32_t message, std::function<void()> job)
        : source(source), message(message), job(std::move(job))
    {
        source->AddRefTarget(this);
    }
    ~Listener() override
    {
        // The link reads null once the source is gone. Several tests destroy the source from
        // inside the job, so it must be checked before unregistering.
        if (source)
            source->RemoveRefTarget(this);
    }
    const char* GetInterfaceName() override { return "listener"; }
    int OnNotify(e3_REFSOURCE*, uint32_t told, e3_WORD) override
    {
        // The job is taken out of the member before it runs, so a job that sets off the same
        // message again is not run twice.
        if (told == message && job)
            std::exchange(job, nullptr)();
        return 0;
    }

private:
    e3_LINK<e3_REFSOURCE> source;
    uint32_t message;
    std::function<void()> job;
};

class ChangingTree : public testing::Test
{
protected:
    // The parent owns the new node. The returned pointer is good only while the node stays in the
    // tree or something else holds it.
    e3_NODE* Add(e3_NODE* parent) { return parent->CreateChild(0, nullptr, nullptr); }

    // Copies the scene's flat list of nodes, whose order need not be that of the tree.
    std::vector<e3_NODE*> Listed()
    {
        const e3Each<e3_NODE> nodes(scene->nodeList);
        std::vector<e3_NODE*> listed;
        for (e3_NODE* node : nodes)
            listed.push_back(node);
        return listed;
    }

    e3_PTR<TestScene> scene{new TestScene};
};

} // namespace

TEST_F(ChangingTree, IsWalkedToItsEndWhileNodesAreRemoved)
{
    for (const bool isHeld : {false, true}) {
        const e3_PTR<TestScene> walked(new TestScene);
        std::vector<e3_PTR<e3_NODE>> held;
        for (int i = 0; i < 5; ++i) {
            e3_NODE* node = Add(walked.get());
            Add(node);
            // With a holder the removed node lives on outside the tree; without one it may end in
            // the middle of the walk. The walk has to survive both.
            if (isHeld)
                held.push_back(e3Share(node));
        }
        // The callback is a plain function pointer and cannot capture, so the counter is static
        // and is set back for each round.
        static int seen;
        seen = 0;
        const auto removeSecond = [](e3_NODE* node, e3_WORD) {
            if (++seen == 3) // the child of the first comes before it
                node->parent->RemoveChild(node);
            return 1;
        };
        EXPECT_TRUE(walked->Enum(0, removeSecond, 0));
        // Five nodes with a child each make ten. The second node is still seen, as the third call,
        // but its child has left with it.
        EXPECT_EQ(seen, 9) << "all but the child of the one that left";
    }
}

TEST_F(ChangingTree, AsksNodesOfModulesForTheirBranch)
{
    // Each override sets a bit of its own and returns a value that the group must pass on. If the
    // group walked the branch itself and skipped an override, its bit would be missing from the
    // sum, 1 + 2 + ... + 128 = 255.
    class Own : public e3_NODE
    {
    public:
        using e3_NODE::e3_NODE;
        uint32_t Animate(float, uint32_t) override { return asked |= 1, 0x40; }
        bool ActivateRange(e3_MAINRANGE*) override { return asked |= 2, true; }
        bool FlushGeometryCache(uint32_t) override { return asked |= 4, true; }
        bool Enum(uint32_t, e3_ENUMPROC, e3_WORD) override { return asked |= 8, false; }
        int GetNumberOfObjects(e3_TYPE) override { return asked |= 16, 5; }
        bool GetBoundingBox(BOX3D* box, const MATRIX3D*, e3_CONTEXT*, uint32_t) override
        {
            asked |= 32;
            box->Add(POINT3D(7, 7, 7));
            return true;
        }
        void HitTest(e3_HITTEST*, const MATRIX3D*) override { asked |= 64; }
        E3RESULT Draw(e3_VIEWPORT*, const MATRIX3D*, e3_CONTEXT*) override
        {
            return asked |= 128, E3_FAILED;
        }

        int asked = 0;
    };
    e3_NODE* const group = Add(scene.get());
    const e3_PTR<Own> own(new Own(scene.get()));
    group->AddChild(own.get());
    Add(group);

    EXPECT_EQ(group->Animate(1, 0), 0x40u);
    group->ActivateRange(nullptr);
    group->FlushGeometryCache(1);
    EXPECT_FALSE(group->Enum(
        0, [](e3_NODE*, e3_WORD) { return 1; }, 0))
        << "it ended the walk";
    EXPECT_EQ(group->GetNumberOfObjects(e3_TYPE_MESH), 5);
    BOX3D box;
    EXPECT_TRUE(group->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_ALL));
    EXPECT_EQ(box.max, POINT3D(7, 7, 7));
    e3_HITTEST pick;
    group->HitTest(&pick, nullptr);
    EXPECT_EQ(group->Draw(nullptr, nullptr, nullptr), E3_FAILED);
    EXPECT_EQ(own->asked, 255);
}

TEST_F(ChangingTree, LeavesObjectsUsableAfterTheirScene)
{
    const e3_PTR<e3_NODE> node = e3Share(Add(scene.get()));
    const e3_PTR<MATERIAL3D> material(new MATERIAL3D(scene.get()));
    scene.reset();
    // The node outlives its scene through the test's pointer, so its links back must be cleared.
    // The calls below would otherwise follow them into freed memory.
    EXPECT_EQ(node->scene, nullptr);
    EXPECT_EQ(node->parent, nullptr);
    node->SetParam(e3_PARAM_VISIBLE, 0, e3_VALUE_BOOL);
    EXPECT_TRUE(Add(node.get()));
    EXPECT_EQ(e3SetPoint(material.get(), e3_PARAM_DIFFUSE, {1, 0, 0}), 1u);
}

TEST_F(ChangingTree, LetsAnObjectLoseItsLastHolderWhileItTellsOfAChange)
{
    MATRIX3D moved;
    moved.SetTranslate(POINT3D(1, 0, 0));
    {
        auto* const material = new MATERIAL3D(scene.get());
        // The job gives up the only reference while the material is still inside its own setter.
        // The setter can return 1 only if the object is kept alive until the message has been
        // delivered.
        Listener drop(material, e3_MSG_PROPERTIES, [=] { material->Release(); });
        EXPECT_EQ(e3SetPoint(material, e3_PARAM_DIFFUSE, {1, 0, 0}), 1u);
    }
    {
        auto* const camera = new CAMERA3D(scene.get());
        camera->postProcessed = 1;
        Listener drop(camera, e3_MSG_PROPERTIES, [=] { camera->Release(); });
        EXPECT_FALSE(camera->SetOrtho(true));
    }
    e3_NODE* const node = Add(scene.get());
    // The scene is the node's only holder, so removing it here takes away the last reference in
    // the middle of Transform.
    Listener drop(node, e3_MSG_MATRIX, [=, this] { scene->RemoveChild(node); });
    EXPECT_TRUE(node->Transform(&moved, false));
    EXPECT_FALSE(scene->firstChild);
}

TEST_F(ChangingTree, LetsANodeLeaveWhenItHearsThatItsGroupHasMoved)
{
    e3_NODE* const group = Add(scene.get());
    Add(group);
    e3_NODE* const leaving = Add(group);
    e3_NODE* const last = Add(group);
    bool wasLastTold = false;
    // The node unlinks itself while the group is walking its children, so the walk must not depend
    // on the links of the node it has just told. The last child must still hear of the move.
    Listener leave(leaving, e3_MSG_PARENTMATRIX, [=] { leaving->SetParent(nullptr); });
    Listener hear(last, e3_MSG_PARENTMATRIX, [&] { wasLastTold = true; });
    MATRIX3D moved;
    moved.SetTranslate(POINT3D(1, 0, 0));
    group->SetMatrix(&moved, false);
    EXPECT_TRUE(wasLastTold);
    // The gap has closed: the last child now follows the first.
    EXPECT_EQ(last->previous, group->firstChild);
}

TEST_F(ChangingTree, KeepsTheListOfNodesInOrder)
{
    e3_NODE* const a = Add(scene.get());
    e3_NODE* const b = Add(scene.get());
    e3_NODE* const c = Add(scene.get());
    e3_NODE* const underA = Add(a);
    e3_NODE* const d = Add(scene.get());
    e3_NODE* const underA2 = Add(a);
    // New nodes are added at the end, so the list follows the order of creation and a child may
    // stand far from its parent.
    EXPECT_THAT(Listed(), ElementsAre(a, b, c, underA, d, underA2));
    // The extra reference keeps the node and its branch alive between leaving the scene and coming
    // back.
    const e3_PTR<e3_NODE> held = e3Share(a);
    scene->RemoveChild(a);
    EXPECT_THAT(Listed(), ElementsAre(b, c, d));
    scene->AddChild(a);
    // A branch that returns goes to the end, each parent before its children.
    EXPECT_THAT(Listed(), ElementsAre(b, c, d, a, underA, underA2));
    // The swap makes the list a, c, d, b, underA, underA2. Removal must then find b where it
    // really is and close the gap without disturbing the others.
    scene->nodeList->Swap(0, 3); // as exports do
    scene->RemoveChild(b);
    EXPECT_THAT(Listed(), ElementsAre(a, c, d, underA, underA2));
}

TEST_F(ChangingTree, KeepsMovedNodesSelected)
{
    e3_NODE* const node = Add(scene.get());
    e3_NODE* const group = Add(scene.get());
    // The flag and the selection list are two records of the same state, so the test sets both.
    node->flags |= e3_FLAG_SELECTED;
    scene->selection->Insert(node);
    node->SetParent(group);
    // A move within the scene must not pass for a removal, which would drop the node from the
    // selection, as the last step does.
    EXPECT_EQ(scene->selection->IndexOf(node), 0);
    group->RemoveChild(node);
    EXPECT_EQ(scene->selection->count, 0);
}

TEST_F(ChangingTree, TakesBranchesOverFromOtherScenes)
{
    const e3_PTR<TestScene> other(new TestScene);
    const e3_PTR<TestObject> object(new TestObject);
    e3_NODE* const node = Add(scene.get());
    node->SetObject(object.get());
    // The test object starts without a scene and is given one by hand, so that the change made by
    // the move can be seen.
    object->SetScene(scene.get());
    node->SetParent(other.get());
    Add(node);
    EXPECT_EQ(node->firstChild->scene, other);
    EXPECT_EQ(object->scene, other);
    // The moved node and the child added after the move.
    EXPECT_EQ(other->nodeList->count, 2);
    other->RemoveChild(node);
    EXPECT_THAT(Listed(), IsEmpty());
}

TEST_F(ChangingTree, CopiesALevelOfDetailAsOne)
{
    const e3_PTR<e3_LOD> lod(e3_LOD::Create(scene.get()));
    lod->mode = E3LOD_FRAMERATE;
    Add(lod.get());
    e3SetFloat(Add(lod.get()), e3_PARAM_LODLEVEL, 0.5f);
    const e3_PTR<e3_GENERIC> copy(lod->Clone(0));
    // The clone comes back as a generic object; the cast fails if only a plain node was made. One
    // call must bring the mode, the children and their levels.
    auto* const made = dynamic_cast<e3_LOD*>(copy.get());
    ASSERT_TRUE(made);
    EXPECT_EQ(made->mode, E3LOD_FRAMERATE);
    EXPECT_EQ(e3GetFloat(made->lastChild, e3_PARAM_LODLEVEL), 0.5f);
}

TEST_F(ChangingTree, PlacesAFlatNodeButNotInAFlatGroup)
{
    e3_NODE* const group = Add(scene.get());
    e3_NODE* const node = Add(group);
    MATRIX3D flat, place, world;
    // A scale of 0 along z leaves a matrix without an inverse.
    flat.SetScale(POINT3D(1, 1, 0));
    place.SetTranslate(POINT3D(10, 20, 30));
    node->SetMatrix(&flat, false);
    // The node's own matrix is simply replaced, so its flatness does no harm. A flat group is
    // different: placing a child in the world needs the inverse of the group's matrix, so the last
    // call has to fail.
    EXPECT_TRUE(node->SetWorldMatrix(&place, false));
    node->GetWorldMatrix(&world, 0);
    EXPECT_TRUE(world.Equal(place, 1e-5));
    group->SetMatrix(&flat, false);
    EXPECT_FALSE(node->SetWorldMatrix(&place, false));
}

TEST_F(ChangingTree, PicksNothingThatIsScaledToNothing)
{
    const e3_PTR<TestObject> object(new TestObject);
    e3_NODE* const node = Add(scene.get());
    node->SetObject(object.get());
    MATRIX3D hidden;
    // With nothing left of its size, the object cannot be hit and must not even be asked.
    hidden.SetScale(POINT3D(0, 0, 0));
    hidden.Offset(POINT3D(100, 0, 0));
    node->SetMatrix(&hidden, false);
    e3_HITTEST pick;
    pick.flags = e3_HIT_TREE;
    scene->HitTest(&pick, nullptr);
    EXPECT_EQ(object->picks, 0);
}
