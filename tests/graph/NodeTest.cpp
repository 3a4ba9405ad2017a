#include "ErrorLog.h"
#include "GCore.h"
#include "MessageLog.h"
#include "RunningEngine.h"
#include "TestControl.h"
#include "TestObject.h"
#include "TestScene.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

e3_WORD Word(const void* value) { return reinterpret_cast<e3_WORD>(value); }

MATRIX3D Translation(float x, float y, float z)
{
    MATRIX3D matrix;
    matrix.SetTranslate(POINT3D(x, y, z));
    return matrix;
}

// The children's names, one letter each.
std::string Children(const e3_NODE* node)
{
    std::string names;
    const e3_NODE* previous = nullptr;
    for (e3_NODE* child = node->firstChild; child; previous = child, child = child->next) {
        char name[8];
        child->GetNameA(name, sizeof name);
        names += name;
        EXPECT_EQ(child->parent, node);
        EXPECT_EQ(child->previous, previous);
    }
    EXPECT_EQ(node->lastChild, previous);
    return names;
}

std::vector<e3_NODE*> Items(e3_COLLECTION* list)
{
    std::vector<e3_NODE*> nodes;
    for (int i = 0; i < list->count; ++i)
        nodes.push_back(static_cast<e3_NODE*>(list->items[i]));
    return nodes;
}

class Node : public testing::Test
{
protected:
    e3_NODE* Add(e3_NODE* parent, const char* name)
    {
        e3_NODE* node = parent->CreateChild(0, nullptr, nullptr);
        node->SetNameA(name);
        return node;
    }

    MATRIX3D World(e3_NODE* node, uint32_t flags = 0)
    {
        MATRIX3D matrix;
        EXPECT_TRUE(node->GetWorldMatrix(&matrix, flags));
        return matrix;
    }

    RunningEngine engine;
    MessageLog log;
    e3_PTR<TestScene> scene{new TestScene};
};

TEST_F(Node, KeepsItsChildrenInOrder)
{
    e3_NODE* a = Add(scene.get(), "a");
    e3_NODE* b = Add(scene.get(), "b");
    e3_NODE* c = Add(scene.get(), "c");
    EXPECT_EQ(Children(scene.get()), "abc");
    EXPECT_TRUE(scene->RemoveChild(b));
    EXPECT_EQ(Children(scene.get()), "ac");
    EXPECT_TRUE(a->SetParent(c));
    EXPECT_EQ(Children(scene.get()), "c");
    EXPECT_EQ(Children(c), "a");
    EXPECT_FALSE(a->SetParent(c));
    EXPECT_TRUE(scene->RemoveChild(a)); // not its child: nothing happens
    EXPECT_EQ(Children(c), "a");
}

TEST_F(Node, NeverComesUnderItself)
{
    e3_NODE* a = Add(scene.get(), "a");
    e3_NODE* b = Add(a, "b");
    e3_NODE* c = Add(b, "c");
    EXPECT_FALSE(a->AddChild(a));
    EXPECT_FALSE(c->AddChild(a));
    EXPECT_FALSE(a->SetParent(c));
    EXPECT_FALSE(a->AddChild(nullptr));
    EXPECT_EQ(Children(scene.get()), "a");
    EXPECT_EQ(Children(a), "b");
}

TEST_F(Node, TellsWhatHappensToItsChildrenInOrder)
{
    e3_NODE* parent = Add(scene.get(), "p");
    e3_NODE* other = Add(scene.get(), "o");
    e3_NODE* child = Add(parent, "c");
    log.Listen(parent, "parent");
    log.Listen(other, "other");
    log.Listen(child, "child");
    child->SetParent(other);
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"parent", e3_MSG_CHILDREMOVED, Word(child)},
                                        MESSAGE{"child", e3_MSG_DETACHED, 0},
                                        MESSAGE{"other", e3_MSG_CHILDADDED, Word(child)}));

    const e3_PTR<TestObject> object(new TestObject);
    child->SetObject(object.get());
    child->SetObject(object.get());
    child->SetObject(nullptr);
    EXPECT_THAT(log.Take(),
                ElementsAre(MESSAGE{"child", e3_MSG_OBJECTREPLACED, 0},
                            MESSAGE{"child", e3_MSG_OBJECTREPLACED, Word(object.get())}));

    // A branch goes from the top: each node is detached, gives up its own children, and ends.
    e3_NODE* below = Add(child, "d");
    log.Listen(below, "below");
    other->RemoveChild(child);
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"other", e3_MSG_CHILDREMOVED, Word(child)},
                                        MESSAGE{"child", e3_MSG_DETACHED, 0},
                                        MESSAGE{"child", e3_MSG_CHILDREMOVED, Word(below)},
                                        MESSAGE{"below", e3_MSG_DETACHED, 0},
                                        MESSAGE{"below", e3_MSG_DESTROYED, 0},
                                        MESSAGE{"child", e3_MSG_DESTROYED, 0}));
}

TEST_F(Node, MakesChildrenByTheNamesOfTheirClasses)
{
    const e3_PTR<e3_NODE> top(e3_NODE::Create(nullptr));
    const struct {
        const char *node, *object;
        e3_TYPE nodeType, objectType;
    } cases[] = {
        {nullptr, "e3_camera", e3_TYPE_NODE, e3_TYPE_CAMERA},
        {"E3_LOD", "E3_Light", e3_TYPE_LOD, e3_TYPE_LIGHT},
        {"e3_node", "e3_bone", e3_TYPE_NODE, e3_TYPE_BONE},
    };
    for (const auto& c : cases) {
        e3_NODE* child = top->CreateChild(e3_FLAG_HIDDEN, c.node, c.object);
        ASSERT_TRUE(child) << c.object;
        EXPECT_EQ(child, top->lastChild);
        EXPECT_EQ(child->flags, e3_FLAG_HIDDEN);
        EXPECT_EQ(child->GetType(), c.nodeType);
        EXPECT_TRUE(child->CastObject(c.objectType)) << c.object;
    }
    const ErrorLog errors;
    EXPECT_EQ(top->CreateChild(0, "nobody's class", nullptr), nullptr);
    EXPECT_EQ(top->CreateChild(0, "e3_light", nullptr), nullptr) << "it is no node";
    EXPECT_EQ(errors.texts.size(), 1u);
}

TEST_F(Node, AnimatesItselfItsObjectAndItsBranch)
{
    e3_NODE* node = Add(scene.get(), "n");
    e3_NODE* child = Add(node, "c");
    const e3_PTR<TestObject> object(new TestObject);
    node->SetObject(object.get());
    uint32_t change = 1;
    for (e3_GENERIC* each : std::initializer_list<e3_GENERIC*>{node, object.get(), child}) {
        each->AddController(new TestControl(e3_PROP_TRANSFORM, change));
        change *= 2;
    }
    EXPECT_EQ(scene->clips.at(0), L"Default") << "keys need a clip";
    EXPECT_EQ(node->Animate(2.5f, 0), 7u);
    for (e3_GENERIC* each : std::initializer_list<e3_GENERIC*>{node, object.get(), child}) {
        auto* controller = static_cast<TestControl*>(each->GetController(e3_PROP_TRANSFORM));
        EXPECT_EQ(controller->animated, each);
        EXPECT_EQ(controller->time, 2.5f);
    }
}

TEST_F(Node, IsListedWhileItIsBelowTheScene)
{
    const e3_PTR<e3_NODE> group(e3_NODE::Create(scene.get()));
    e3_NODE* a = Add(group.get(), "a");
    e3_NODE* b = Add(a, "b");
    EXPECT_THAT(Items(scene->nodeList), IsEmpty());

    scene->sceneFlags = 0;
    scene->AddChild(group.get());
    EXPECT_TRUE(scene->sceneFlags & SCENE_FLAG_STRUCTURECHANGED);
    e3_NODE* c = Add(scene.get(), "c");
    EXPECT_THAT(Items(scene->nodeList), ElementsAre(group.get(), a, b, c));
    e3_NODE* d = Add(b, "d");
    EXPECT_THAT(Items(scene->nodeList), ElementsAre(group.get(), a, b, c, d));

    scene->selection->Insert(c);
    scene->selection->Insert(d);
    scene->sceneFlags = 0;
    scene->RemoveChild(group.get());
    EXPECT_TRUE(scene->sceneFlags & SCENE_FLAG_STRUCTURECHANGED);
    EXPECT_THAT(Items(scene->nodeList), ElementsAre(c));
    EXPECT_THAT(Items(scene->selection), ElementsAre(c));
    EXPECT_EQ(Children(group.get()), "a");
}

TEST_F(Node, CombinesItsMatrices)
{
    const MATRIX3D x = Translation(10, 0, 0), y = Translation(0, 20, 0), z = Translation(0, 0, 30);
    e3_NODE* parent = Add(scene.get(), "p");
    e3_NODE* node = Add(parent, "n");
    scene->SetMatrix(&z, false); // never counts
    parent->SetMatrix(&x, false);
    parent->SetMatrix(&z, true); // for its own object only
    node->SetMatrix(&y, false);
    EXPECT_TRUE(World(node).Equal(Translation(10, 20, 0), 0));
    node->SetMatrix(&z, true);
    EXPECT_TRUE(World(node).Equal(Translation(10, 20, 0), 0));
    EXPECT_TRUE(World(node, e3_WORLD_EXTRA).Equal(Translation(10, 20, 30), 0));

    node->SetRestMatrix(&x);
    EXPECT_TRUE(World(node, e3_WORLD_REST).Equal(Translation(10, 20, 0), 0));
    node->flags |= e3_FLAG_RESTISWORLD;
    EXPECT_TRUE(World(node, e3_WORLD_REST).Equal(x, 0));

    const MATRIX3D identity;
    node->SetMatrix(&identity, true);
    EXPECT_FALSE(node->extraMatrix);
    EXPECT_TRUE(node->localMatrix);
}

TEST_F(Node, MovesInTheWorldUnderATurnedParent)
{
    MATRIX3D turn, half;
    turn.SetRotateZ(1.5707963267948966);
    half.SetScale(POINT3D(0.5f, 0.5f, 0.5f));
    turn.Transform(half);
    e3_NODE* parent = Add(scene.get(), "p");
    e3_NODE* node = Add(parent, "n");
    parent->SetMatrix(&turn, false);
    const MATRIX3D start = Translation(1, 2, 3), step = Translation(5, 0, 0);
    node->SetMatrix(&start, false);

    log.Listen(node, "n");
    MATRIX3D expected = World(node);
    expected.Transform(step);
    EXPECT_TRUE(node->Transform(&step, true));
    EXPECT_TRUE(World(node).Equal(expected, 1e-12));
    EXPECT_THAT(log.Take(),
                ElementsAre(MESSAGE{"n", e3_MSG_MATRIX, 0}, MESSAGE{"n", e3_MSG_MATRIX, 0}));

    EXPECT_TRUE(node->SetWorldMatrix(&start, false));
    EXPECT_TRUE(World(node).Equal(start, 1e-12));
    EXPECT_FALSE(node->SetWorldMatrix(&start, true));
}

TEST_F(Node, TellsTheWholeBranchThatItMoved)
{
    e3_NODE* node = Add(scene.get(), "n");
    e3_NODE* child = Add(node, "c");
    log.Listen(node, "node");
    log.Listen(child, "child");
    log.Listen(Add(child, "g"), "grandchild");
    node->SetMatrix(nullptr, false);
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"child", e3_MSG_PARENTMATRIX, 0},
                                        MESSAGE{"grandchild", e3_MSG_PARENTMATRIX, 0},
                                        MESSAGE{"node", e3_MSG_MATRIX, 0}));
    node->SetMatrix(nullptr, true);
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"node", e3_MSG_MATRIX, 1}));
}

TEST_F(Node, AnswersItsParameters)
{
    e3_NODE* node = Add(scene.get(), "n");
    EXPECT_EQ(node->GetParam(e3_PARAM_CALLERSFLAG1, 0, e3_VALUE_BOOL), 8u);
    EXPECT_EQ(node->GetParam(e3_PARAM_CALLERSFLAG2, 0, e3_VALUE_BOOL), 16u);
    EXPECT_EQ(node->GetParam(e3_PARAM_VISIBLE, 0, e3_VALUE_BOOL), 1u);

    log.Listen(node, "n");
    const POINT3D orange(1, 0.5f, 0);
    node->SetParam(e3_PARAM_WIRECOLOR, Word(&orange), e3_VALUE_POINT3D);
    node->SetParam(e3_PARAM_WIRECOLOR, Word(&orange), e3_VALUE_POINT3D);
    node->SetParam(e3_PARAM_VISIBLE, 0, e3_VALUE_BOOL);
    node->SetParam(e3_PARAM_VISIBLE, 0, e3_VALUE_BOOL);
    EXPECT_THAT(log.Take(), ElementsAre(MESSAGE{"n", e3_MSG_WIRECOLOR, 0x7FFF},
                                        MESSAGE{"n", e3_MSG_FLAGS, 0x18}));
    EXPECT_EQ(node->GetParam(e3_PARAM_WIRECOLOR, 0, e3_VALUE_INT), 0x7FFFu);
    POINT3D color;
    node->GetParam(e3_PARAM_WIRECOLOR, Word(&color), e3_VALUE_POINT3D);
    EXPECT_EQ(color, POINT3D(1, 127 / 255.0f, 0));
    EXPECT_EQ(node->GetParam(e3_PARAM_VISIBLE, 0, e3_VALUE_BOOL), 0u);

    const float half = 0.5f;
    float opacity = 0;
    node->SetParam(e3_PARAM_OPACITY, Word(&half), e3_VALUE_FLOAT);
    EXPECT_EQ(node->GetParam(e3_PARAM_OPACITY, Word(&opacity), e3_VALUE_FLOAT), 1u);
    EXPECT_EQ(opacity, half);
    node->SetParam(e3_PARAM_RENDERMODE, RENDER_MODE_SOLID, e3_VALUE_INT);
    EXPECT_EQ(node->GetParam(e3_PARAM_RENDERMODE, 0, e3_VALUE_INT), 8u);
}

TEST_F(Node, IsNamedAfterItsPlaceWhenItHasNoName)
{
    e3_NODE* first = scene->CreateChild(0, nullptr, nullptr);
    e3_NODE* second = scene->CreateChild(0, nullptr, nullptr);
    const e3_PTR<e3_NODE> loose(e3_NODE::Create(scene.get()));
    const e3_PTR<TestObject> object(new TestObject);
    char name[32];
    EXPECT_EQ(first->GetDisplayNameA(name, sizeof name), 4);
    EXPECT_STREQ(name, "node");
    second->GetDisplayNameA(name, sizeof name);
    EXPECT_STREQ(name, "node #1");
    loose->GetDisplayNameA(name, sizeof name);
    EXPECT_STREQ(name, "node #-1");
    second->SetObject(object.get());
    EXPECT_EQ(second->GetDisplayNameA(name, 4), 3);
    EXPECT_STREQ(name, "$$ ");
}

TEST_F(Node, IsWalkedInOrderWithoutTheBranchesThatAreRefused)
{
    e3_NODE* a = Add(scene.get(), "a");
    Add(Add(a, "b"), "c");
    Add(a, "d");
    Add(scene.get(), "e");
    std::string visited;
    const auto visit = [](e3_NODE* node, e3_WORD user) {
        char name[8];
        node->GetNameA(name, sizeof name);
        *reinterpret_cast<std::string*>(user) += name;
        return name[0] != 'b' ? 1 : 0;
    };
    a->Enum(0, visit, Word(&visited));
    a->Enum(e3_ENUM_SELF, visit, Word(&visited));
    EXPECT_EQ(visited, "bdabd");
}

TEST_F(Node, HandsTheMatricesOfTheWayDownToAWalk)
{
    const MATRIX3D x = Translation(10, 0, 0), y = Translation(0, 20, 0), z = Translation(0, 0, 30);
    const e3_PTR<TestObject> object(new TestObject);
    e3_NODE* a = Add(scene.get(), "a");
    e3_NODE* b = Add(a, "b");
    Add(b, "c");
    a->SetMatrix(&x, false);
    b->SetMatrix(&z, true);
    b->SetObject(object.get());
    struct VISIT {
        POINT3D object, children;
        bool operator==(const VISIT&) const = default;
    };
    std::vector<VISIT> visits;
    a->EnumEx(
        e3_ENUM_SELF, &y,
        [](e3_NODE*, const MATRIX3D* object, const MATRIX3D* children, e3_WORD user) {
            reinterpret_cast<std::vector<VISIT>*>(user)->push_back(
                {object->PointTransform(POINT3D()), children->PointTransform(POINT3D())});
            return 1;
        },
        Word(&visits));
    EXPECT_THAT(visits,
                ElementsAre(VISIT{{10, 20, 0}, {10, 20, 0}}, VISIT{{10, 20, 30}, {10, 20, 0}},
                            VISIT{{10, 20, 0}, {10, 20, 0}}));
}

TEST_F(Node, ListsTheObjectsOfABranchOnce)
{
    const e3_PTR<TestObject> shared(new TestObject), light(new TestObject(e3_TYPE_LIGHT));
    e3_NODE* a = Add(scene.get(), "a");
    a->SetObject(shared.get());
    Add(a, "b")->SetObject(light.get());
    Add(a, "c")->SetObject(shared.get());
    EXPECT_EQ(a->GetNumberOfObjects(e3_TYPE_RENDERABLE), 2);
    const e3_PTR<e3_COLLECTION> list(e3_COLLECTION::Create());
    EXPECT_EQ(a->GetObjectsList(list.get(), e3_TYPE_RENDERABLE), 1);
    EXPECT_EQ(a->GetObjectsList(list.get(), e3_TYPE_OBJECT), 2);
    EXPECT_EQ(list->items[1], light.get());
    shared->Release();
    light->Release();
    a->FlushGeometryCache(6);
    EXPECT_EQ(light->flushed, 6u);
}

TEST_F(Node, WorksWithoutAScene)
{
    const MATRIX3D x = Translation(1, 0, 0);
    const e3_PTR<e3_NODE> node(e3_NODE::Create(nullptr));
    e3_NODE* child = node->CreateChild(0, nullptr, nullptr);
    const e3_PTR<TestObject> object(new TestObject);
    char name[16];
    child->SetObject(object.get());
    child->SetMatrix(&x, false);
    child->SetParam(e3_PARAM_VISIBLE, 0, e3_VALUE_BOOL);
    object->Notify(e3_MSG_GEOMETRY, 0);
    child->GetDisplayNameA(name, sizeof name);
    EXPECT_STREQ(name, "$$ #-1");
    EXPECT_TRUE(node->RemoveChild(child));
}

TEST_F(Node, HasTightBoundsHoweverItsPartsAreTurned)
{
    MATRIX3D there, back;
    there.SetRotateZ(0.8);
    back.SetRotateZ(-0.8);
    const e3_PTR<TestObject> object(new TestObject(e3_TYPE_RENDERABLE, {{0, 0, 0}, {1, 1, 1}}));
    e3_NODE* const top = Add(scene.get(), "t");
    e3_NODE* const turned = top->CreateChild(0, nullptr, nullptr);
    e3_NODE* const node = turned->CreateChild(0, nullptr, nullptr);
    top->SetMatrix(&there, false); // which doesn't count
    turned->SetMatrix(&there, false);
    node->SetMatrix(&back, false);
    node->SetObject(object.get());

    const BOX3D box = top->GetTightBounds(nullptr);
    for (int axis = 0; axis < 3; ++axis)
        EXPECT_NEAR(box.max[axis] - box.min[axis], 1, 1e-5);
}

TEST_F(Node, MayStandInATreeAsDeepAsMemoryAllows)
{
    constexpr int DEPTH = 100000;
    const MATRIX3D step = Translation(1, 0, 0);
    const e3_PTR<TestObject> object(new TestObject(e3_TYPE_RENDERABLE, {{0, 0, 0}, {1, 1, 1}}));
    e3_NODE* top = Add(scene.get(), "t");
    e3_NODE* node = top;
    for (int i = 1; i < DEPTH; ++i) {
        node = node->CreateChild(0, nullptr, nullptr);
        node->SetMatrix(&step, false);
    }
    node->SetObject(object.get());

    BOX3D box;
    EXPECT_TRUE(top->GetBoundingBox(&box, nullptr, nullptr, e3_FILTER_RENDERABLES));
    EXPECT_EQ(box, (BOX3D{{DEPTH - 1, 0, 0}, {DEPTH, 1, 1}}));
    top->UpdateBoundingBox(nullptr);
    EXPECT_EQ(top->bounds, box);
    top->SetMatrix(&step, false);
    EXPECT_EQ(World(node).m[3][0], DEPTH);
    EXPECT_EQ(top->GetNumberOfObjects(e3_TYPE_OBJECT), 1);
    top->Animate(0, 0);

    const e3_PTR<e3_NODE> copy(top->Clone(0));
    EXPECT_EQ(copy->GetNumberOfObjects(e3_TYPE_OBJECT), 1);
    EXPECT_EQ(scene->nodeList->count, DEPTH);
    scene->RemoveChild(top);
    EXPECT_EQ(scene->nodeList->count, 0);
}

} // namespace
