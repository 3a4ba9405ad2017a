#include "ErrorLog.h"
#include "GCore.h"
#include "NativeFile.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TestCamera.h"
#include "TestContext.h"
#include "TestControl.h"
#include "TestObject.h"
#include "TestScene.h"

#include <cstring>
#include <gmock/gmock.h>
#include <numbers>

using testing::ElementsAre;

// Under the address sanitizer, no damaged size may lead to a larger allocation than this.
extern "C" const char* __asan_default_options() { return "max_allocation_size_mb=64"; }

namespace
{

e3_WORD Word(const void* value) { return reinterpret_cast<e3_WORD>(value); }

e3_NODE* Find(e3_NODE* top, const char* name)
{
    struct {
        const char* name;
        e3_NODE* found;
    } search{name, nullptr};
    top->Enum(
        e3_ENUM_SELF,
        [](e3_NODE* node, e3_WORD user) {
            auto* wanted = reinterpret_cast<decltype(search)*>(user);
            char text[32];
            node->GetNameA(text, sizeof text);
            if (!strcmp(text, wanted->name))
                wanted->found = node;
            return 1;
        },
        Word(&search));
    return search.found;
}

class NodeStream : public testing::Test
{
protected:
    NodeStream()
    {
        api->AddNotifyCALLBACK([](e3_WORD message, e3_WORD name, e3_WORD) {
            return message == E3DLL_CREATEEXTENSION &&
                           !strcmp(reinterpret_cast<const char*>(name), "test_control")
                       ? Word(static_cast<e3_EXTENSION*>(new TestControl))
                       : e3_WORD(0);
        });
    }

    // A small tree with everything that a node saves.
    e3_PTR<e3_NODE> MakeTree()
    {
        e3_PTR<e3_NODE> top(e3_NODE::Create(scene.get()));
        MATRIX3D matrix;
        top->SetNameA("top");
        top->info.Set(L"\x416");
        top->objectId = 7;
        top->opacity = 0.5f;
        top->drawBias = -1;
        top->renderMode = RENDER_MODE_SOLID;
        top->SetRestMatrix(&matrix);
        matrix.SetRotateZ(0.5);
        top->SetMatrix(&matrix, false);
        top->SetMatrix(&matrix, true);

        const e3_PTR<e3_LOD> lod(e3_LOD::Create(scene.get()));
        lod->SetNameA("lod");
        lod->SetLodType(E3LOD_FRAMERATE);
        top->AddChild(lod.get());
        e3_NODE* leaf = lod->CreateChild(0, nullptr, nullptr);
        leaf->SetNameA("leaf");
        const e3_PTR<e3_PARAM> shared(e3_PARAM::Create());
        char data[] = "12345";
        const e3_BINARY bytes{data, 5};
        shared->SetValue(1, 1, e3_VALUE_INT);
        leaf->SetParam(0x7000, Word("text"), e3_VALUE_STRINGA);
        leaf->SetParam(0x7001, Word(shared.get()), e3_VALUE_OBJECT);
        leaf->SetParam(0x7002, Word(&bytes), e3_VALUE_BINARY);
        top->CreateChild(0, nullptr, nullptr)
            ->SetParam(0x7001, Word(shared.get()), e3_VALUE_OBJECT);

        const e3_PTR<CAMERA3D> camera(new CAMERA3D(scene.get()));
        const e3_PTR<LIGHT3D> light(new LIGHT3D(scene.get()));
        const e3_PTR<MATERIAL3D> material(new MATERIAL3D(scene.get()));
        camera->SetTargetNode(top.get()); // a node above it, which is still open while it is read
        light->SetTargetNode(leaf);
        light->color = {1, 0, 0};
        material->SetParam(e3MapParam(MAP_DIFFUSE, MAPPARAM_FILEA), Word("wood.png"),
                           e3_VALUE_STRINGA);
        leaf->SetObject(camera.get());
        leaf->SetParam(0x7003, Word(material.get()), e3_VALUE_OBJECT);
        top->lastChild->SetObject(light.get());
        leaf->AddController(new TestControl(e3_PROPERTIES(210)));
        return top;
    }

    RunningEngine engine;
    TestContext context;
    e3_PTR<TestScene> scene{new TestScene};
};

TEST_F(NodeStream, SavesOnlyWhatItHas)
{
    const e3_PTR<e3_NODE> node(e3_NODE::Create(scene.get()));
    const e3_PTR<e3_STREAM> stream = NewMemoryStream();
    node->wireColor = 0xFFFFFF;
    EXPECT_EQ(node->Save(stream.get(), nullptr), 1);
    EXPECT_THAT(Bytes(stream.get()), ElementsAre(1, 0, 0, 0, 0, 10, 0, 0, 0, 0x18));
}

TEST_F(NodeStream, ComesBackFromAFileAsItWas)
{
    const e3_PTR<e3_NODE> top = MakeTree();
    top->CreateChild(e3_FLAG_NOTSAVED, nullptr, nullptr)->SetNameA("left out");
    const std::vector<uint8_t> file = SaveTree(top.get());
    const e3_PTR<e3_REFSOURCE> loaded = LoadTree(file, scene.get(), &context);
    auto* node = dynamic_cast<e3_NODE*>(loaded.get());
    ASSERT_TRUE(node);
    EXPECT_TRUE(node->localMatrix->Equal(*top->localMatrix, 1e-6));
    EXPECT_TRUE(node->restMatrix);
    EXPECT_EQ(node->drawBias, -1);
    EXPECT_EQ(node->wireColor, top->wireColor);
    EXPECT_EQ(dynamic_cast<e3_LOD*>(Find(node, "lod"))->mode, E3LOD_FRAMERATE);
    EXPECT_FALSE(Find(node, "left out"));

    e3_NODE* leaf = Find(node, "leaf");
    char text[e3_PARAM::TEXTSIZE];
    EXPECT_TRUE(leaf->GetParam(0x7000, Word(text), e3_VALUE_STRINGA));
    EXPECT_STREQ(text, "text");
    EXPECT_EQ(leaf->GetParam(0x7001, 0, e3_VALUE_OBJECT),
              node->lastChild->GetParam(0x7001, 0, e3_VALUE_OBJECT));
    EXPECT_EQ(static_cast<CAMERA3D*>(leaf->object.get())->targetNode, node);
    EXPECT_EQ(static_cast<LIGHT3D*>(node->lastChild->object.get())->targetNode, leaf);
    EXPECT_TRUE(leaf->GetController(e3_PROPERTIES(210)));
    EXPECT_EQ(SaveTree(node), file);
    EXPECT_TRUE(context.messages.empty());
}

// The part is written inside the camera, the group inside the light of the part.
TEST_F(NodeStream, KeepsAPartThatIsLookedAtBeforeItsTurn)
{
    const e3_PTR<e3_NODE> top(e3_NODE::Create(scene.get()));
    e3_NODE* const view = top->CreateChild(0, nullptr, "e3_camera");
    e3_NODE* const group = top->CreateChild(0, nullptr, nullptr);
    e3_NODE* const part = group->CreateChild(0, nullptr, nullptr);
    e3_NODE* const lamp = part->CreateChild(0, nullptr, "e3_light");
    static_cast<CAMERA3D*>(view->object.get())->SetTargetNode(part);
    static_cast<LIGHT3D*>(lamp->object.get())->SetTargetNode(group);
    part->SetNameA("part");
    const e3_PTR<e3_REFSOURCE> loaded = LoadTree(SaveTree(top.get()), scene.get(), &context);
    auto* const node = dynamic_cast<e3_NODE*>(loaded.get());
    ASSERT_TRUE(node && Find(node, "part"));
    EXPECT_EQ(Find(node, "part")->parent, node->lastChild);
}

TEST_F(NodeStream, FailsWithAValueThatCannotBeSaved)
{
    class Failing : public e3_REFSOURCE
    {
    public:
        void DeleteThis() override { delete this; }
        const char* GetInterfaceName() override { return "failing"; }
        E3RESULT Save(e3_STREAM*, e3_CONTEXT*) override { return E3_FAILED; }
    };
    const e3_PTR<e3_NODE> top(e3_NODE::Create(scene.get()));
    const e3_PTR<Failing> value(new Failing);
    top->CreateChild(0, nullptr, nullptr)->SetParam(0x7000, Word(value.get()), e3_VALUE_OBJECT);
    EXPECT_LT(NewMemoryStream()->Put(top.get(), nullptr, 0x1001), 0);
}

TEST_F(NodeStream, ReportsADamagedFileOnce)
{
    class Repeater : public e3_NODE
    {
    public:
        using e3_NODE::e3_NODE;
        E3RESULT Save(e3_STREAM* stream, e3_CONTEXT* context) override
        {
            e3_NODE::Save(stream, context);
            for (int i = 0; i < 100; ++i)
                stream->Put(firstChild, context, 0x1001);
            return 1;
        }
    };
    const e3_PTR<e3_NODE> top(new Repeater(scene.get()));
    top->CreateChild(0, nullptr, nullptr);
    const ErrorLog errors;
    const e3_PTR<e3_REFSOURCE> loaded = LoadTree(SaveTree(top.get()), scene.get(), &context);
    EXPECT_EQ(errors.texts.size(), 1u);
    EXPECT_TRUE(dynamic_cast<e3_NODE*>(loaded.get())->firstChild);
}

// A reader would run out of stack on a tree that is nested too deeply, so it isn't written.
TEST_F(NodeStream, RefusesToSaveWhatCannotBeLoaded)
{
    for (int depth : {900, 100000}) {
        const e3_PTR<e3_NODE> top(e3_NODE::Create(scene.get()));
        e3_NODE* node = top.get();
        for (int i = 1; i < depth; ++i)
            node = node->CreateChild(0, nullptr, nullptr);
        const e3_PTR<e3_STREAM> stream = NewMemoryStream();
        const E3RESULT result = stream->Put(top.get(), &context, 0x1001);
        EXPECT_EQ(result, depth == 900 ? 1 : E3_FAILED);
        EXPECT_EQ(context.messages.size(), depth == 900 ? 0u : 1u);
        if (result == 1) {
            const e3_PTR<e3_REFSOURCE> loaded =
                LoadTree(SaveTree(top.get()), scene.get(), &context);
            node = dynamic_cast<e3_NODE*>(loaded.get());
            for (int i = 1; node && i < depth; ++i)
                node = node->firstChild;
            EXPECT_TRUE(node);
        }
    }
}

// Whatever happens to a file, reading it ends, without a crash, a leak or a huge allocation.
TEST_F(NodeStream, SurvivesEveryDamage)
{
    const std::vector<uint8_t> file = SaveTree(MakeTree().get());
    ASSERT_FALSE(file.empty());
    const ErrorLog errors;
    for (size_t length = 0; length < file.size(); ++length) {
        context.messages.clear();
        const bool loaded =
            LoadTree({file.begin(), file.begin() + length}, scene.get(), &context) != nullptr;
        EXPECT_TRUE(!loaded || !context.messages.empty()) << length;
    }

    for (size_t i = 0; i < file.size(); ++i) {
        std::vector<uint8_t> damaged = file;
        damaged[i] ^= 0xFF;
        LoadTree(damaged, scene.get(), &context);
    }

    // Hostile sizes, and references to every object, in every place where a field may be.
    std::vector<uint32_t> values = {0, 5, 0x7FFFFFFF, 0x80000000, 0xFFFFFFF0};
    for (uint32_t object = 0; object < 11; ++object) {
        values.push_back(~object);
        values.push_back(object + 1);
    }
    for (size_t i = 0; i + 4 <= file.size(); ++i) {
        for (uint32_t value : values) {
            std::vector<uint8_t> damaged = file;
            for (int byte = 0; byte < 4; ++byte)
                damaged[i + byte] = static_cast<uint8_t>(value >> (24 - 8 * byte));
            LoadTree(damaged, scene.get(), &context);
        }
    }
}

TEST_F(NodeStream, CopiesABranchButSharesItsObjects)
{
    const e3_PTR<e3_NODE> top = MakeTree();
    const e3_PTR<TestObject> object(new TestObject);
    top->SetObject(object.get());
    top->flags |= e3_FLAG_SELECTED;
    const e3_PTR<e3_NODE> copy(top->Clone(0));
    EXPECT_EQ(copy->object, object.get());
    EXPECT_EQ(copy->flags, top->flags & ~e3_FLAG_SELECTED);
    EXPECT_EQ(copy->objectId, 0u);
    EXPECT_EQ(copy->info.Compare(top->info), 0);
    EXPECT_TRUE(copy->localMatrix->Equal(*top->localMatrix, 0));
    EXPECT_NE(copy->localMatrix, top->localMatrix);
    e3_NODE* leaf = Find(copy.get(), "leaf");
    ASSERT_TRUE(leaf);
    EXPECT_NE(leaf, Find(top.get(), "leaf"));
    EXPECT_FALSE(leaf->params);
    e3_BASECONTROL* controller = leaf->GetController(e3_PROPERTIES(210));
    ASSERT_TRUE(controller);
    EXPECT_EQ(controller, Find(top.get(), "leaf")->GetController(e3_PROPERTIES(210)));
    EXPECT_EQ(controller->attachments, 2u);
}

TEST_F(NodeStream, RollsItsCameraAboutTheLineOfSight)
{
    const float right = std::numbers::pi_v<float> / 2;
    e3_NODE* node = scene->CreateChild(0, nullptr, nullptr);
    EXPECT_FALSE(node->SetRoll(1)); // no camera: nothing to turn
    const e3_PTR<TestCamera> camera(new TestCamera);
    camera->target = {0, 10, 0};
    node->SetObject(camera.get());
    struct {
        float roll;
        POINT3D up;
    } const cases[] = {{0, {0, 0, 10}}, {right, {10, 0, 0}}, {2 * right, {0, 0, -10}}};
    for (const auto& c : cases) {
        node->SetRoll(c.roll);
        EXPECT_LT((camera->up - c.up).Length(), 1e-5f) << c.roll;
    }
    for (const POINT3D& target :
         {POINT3D(0, 10, 0), POINT3D(3, -10, 5), POINT3D(0, 0, 10), POINT3D(0, 1e-5f, 1e-5f)}) {
        for (float roll : {-2.0f, 0.0f, 0.5f}) {
            camera->target = target;
            node->SetRoll(roll);
            EXPECT_NEAR(node->GetRoll(), roll, 1e-5f) << target.x;
        }
    }
    camera->target = {0, 0, -10};
    node->SetRoll(0);
    EXPECT_EQ(camera->up, POINT3D(0, 10, 0));

    MATRIX3D place;
    place.SetTranslate(POINT3D(5, 5, 5));
    node->SetMatrix(&place, false);
    node->SetRoll(0);
    EXPECT_LT((camera->up - POINT3D(0, 10, 0)).Length(), 1e-5f);
}

} // namespace
