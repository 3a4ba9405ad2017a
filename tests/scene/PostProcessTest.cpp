// How a scene finishes what others have put into it.
#include "ErrorLog.h"
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "TestContext.h"
#include "TestObject.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

// Holds the values of the broadcasts in order of arrival. It lives outside the fixture because
// Hear is a plain function without access to it, so the fixture's constructor has to empty it for
// the next test.
std::vector<e3_WORD> heard;

e3_WORD Hear(e3_WORD message, e3_WORD, e3_WORD value)
{
    if (message == SCENE_BROADCAST_POSTPROCESSED)
        heard.push_back(value);
    return 0;
}

class Finishing : public testing::Test
{
protected:
    Finishing() { heard.clear(); }

    e3_NODE* Add(e3_NODE* parent) { return parent->CreateChild(0, nullptr, nullptr); }

    RunningEngine engine;
    TestContext context;
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
};

} // namespace

TEST_F(Finishing, AdoptsWhatIsNewAndTellsTheModules)
{
    api->AddNotifyCALLBACK(Hear);
    Add(scene)->SetObject(MakeCube(scene).get());
    scene->PostProcess(&context);
    EXPECT_EQ(scene->gridBox.max.x, 1);
    EXPECT_TRUE(heard.empty()) << "the first time makes the scene ready to be seen";

    // A value that the scene would not compute itself: still finding 7 at the end shows that the
    // later passes leave the grid box alone.
    scene->gridBox.max.x = 7;
    scene->PostProcess(&context);
    scene->CreateMaterial(0);
    scene->PostProcess(nullptr);
    // The first pass sends nothing. The second finds nothing new and sends 0, the third comes
    // after CreateMaterial and sends 2.
    EXPECT_THAT(heard, ElementsAre(0, 2));
    EXPECT_EQ(scene->gridBox.max.x, 7);
    EXPECT_EQ(scene->faceCount, 6);
    api->RemoveNotifyCALLBACK(Hear);
}

// Modules link nodes themselves, and not always well.
TEST_F(Finishing, MendsTheTree)
{
    e3_PTR<e3_NODE> lost; // takes over the reference of the chain that it left
    // Relinks by hand and leaves scene->nodeList as it was. A node without a previous or next
    // sibling is unhooked through its parent, which therefore must not be null on entry.
    const auto setParent = [&](e3_NODE* node, e3_NODE* above) {
        (node->previous ? node->previous->next : node->parent->firstChild) = node->next;
        (node->next ? node->next->previous : node->parent->lastChild) = node->previous;
        node->previous = node->next = nullptr;
        node->parent = above;
        if (above)
            above->firstChild = above->lastChild = node;
        else
            lost.reset(node);
    };
    const e3_PTR<e3_NODE> outside(new e3_NODE(nullptr));
    const struct {
        std::function<void(e3_NODE* a, e3_NODE* b)> damage;
        std::vector<int> texts;
        // In the last case a and b become each other's parent and the scene loses both. Mending
        // hangs a below the scene again and leaves b below a.
        bool isBelowA;
    } cases[] = {
        {[](e3_NODE*, e3_NODE*) {}, {}, false},
        {[&](e3_NODE*, e3_NODE* b) { setParent(b, b); }, {3, 4}, false},
        {[&](e3_NODE*, e3_NODE* b) { setParent(b, outside); }, {3, 4, 5}, false},
        {[&](e3_NODE*, e3_NODE* b) { setParent(b, nullptr); }, {3, 4, 5}, false},
        {[&](e3_NODE* a, e3_NODE* b) { setParent(b, a), setParent(a, b); }, {3, 6}, true},
    };
    for (const auto& test : cases) {
        context.messages.clear();
        e3_NODE *const a = Add(scene), *const b = Add(scene);
        const e3_PTR<TestObject> object(new TestObject);
        b->SetObject(object);
        test.damage(a, b);
        scene->PostProcess(&context);
        std::wstring text;
        for (const int id : test.texts)
            text += Lstr(id);
        EXPECT_EQ(context.messages, test.texts.empty() ? std::vector<std::wstring>()
                                                       : std::vector<std::wstring>{text});
        EXPECT_EQ(a->parent, scene);
        EXPECT_EQ(b->parent, test.isBelowA ? a : scene);
        // Both nodes are listed once, neither lost nor entered twice by the repair.
        EXPECT_EQ(scene->nodeList->count, 2);
        EXPECT_TRUE(object->postProcessed);
        // b may be a child of a here, so it goes while a is still in the tree.
        scene->RemoveChild(b);
        scene->RemoveChild(a);
        EXPECT_EQ(scene->nodeList->count, 0);
    }
}
