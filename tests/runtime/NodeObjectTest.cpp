// What scripts see of nodes.
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "TeruRT.h"
#include "TestScene.h"

#include <gtest/gtest.h>

using namespace QxCore;

namespace
{

class NodeObject : public testing::Test
{
protected:
    static V4CWqNode3* Of(e3_NODE* node) { return V4CWqNode3::GetLiveObjectForNode(node, nullptr); }

    RunningEngine engine;
    const e3_PTR<TestScene> scene = e3Take(new TestScene);
    e3_NODE* const group = scene->CreateChild(0, nullptr, nullptr);
    e3_NODE* const child = group->CreateChild(0, nullptr, nullptr);
};

// Reads a property as text; "error" and the code when it fails.
std::string Read(LiveObject* object, const char* name)
{
    Variant value;
    const int code = object->get(String(name), value, nullptr);
    return code ? "error " + std::to_string(code) : V4CString(value.toString()).forHost();
}

TEST_F(NodeObject, HasTheClassOfItsPayloadAndStaysTheSame)
{
    EXPECT_EQ(Of(nullptr), nullptr);
    const std::pair<const char*, const std::type_info&> CASES[] = {
        {"e3_mesh", typeid(V4CWqMesh)},     {"e3_light", typeid(V4CWqLight)},
        {"e3_camera", typeid(V4CWqCamera)}, {"e3_bone", typeid(V4CWqBone)},
        {"e3_sprite", typeid(V4CWqSprite)}, {nullptr, typeid(V4CWqNode3)},
    };
    for (const auto& [payload, type] : CASES) {
        e3_NODE* const node = scene->CreateChild(0, nullptr, payload);
        V4CWqNode3* const object = Of(node);
        EXPECT_EQ(typeid(*object), type) << payload;
        EXPECT_EQ(object->GetNode(), node);
        node->SetObject(nullptr);
        EXPECT_EQ(Of(node), object);
        EXPECT_EQ(Read(object, "wireframeColor") == "null", !payload) << payload;
    }
}

TEST_F(NodeObject, ReadsAndWritesItsNode)
{
    constexpr char GUID[] = "{01234567-89AB-CDEF-0123-456789ABCDEF}";
    const struct {
        const char* name;
        const char* before;
        Variant value;
        const char* after;
    } CASES[] = {
        {"name", "", Variant("caf\xe9"), "caf\xc3\xa9"},
        {"name", "caf\xc3\xa9", Variant(5.0), "caf\xc3\xa9"}, // another kind is ignored
        {"objectID", "0", Variant(3.7), "3"},
        {"objectID", "3", Variant("4"), "3"},
        {"objectGUID", "", Variant(GUID), GUID},
        {"opacity", "1", Variant(0.25), "0.25"},
        {"opacity", "0.25", Variant("1"), "0.25"},
        {"visible", "true", Variant(0.0), "true"},
        {"visible", "true", Variant(false), "false"},
        {"hitEnabled", "true", Variant(0.0), "false"}, // takes any value
    };
    V4CWqNode3* const object = Of(child);
    for (const auto& [name, before, value, after] : CASES) {
        EXPECT_EQ(Read(object, name), before) << name;
        EXPECT_EQ(object->put(String(name), value, -1, nullptr), 0) << name;
        EXPECT_EQ(Read(object, name), after) << name;
    }
    EXPECT_STREQ(child->name.GetBuffer(), L"caf\u00e9");
    EXPECT_TRUE(child->flags & e3_FLAG_HIDDEN);
    child->info.Set(L"text");
    EXPECT_EQ(Read(object, "info"), "text");
}

TEST_F(NodeObject, LeadsToItsNeighbours)
{
    Variant found;
    const auto read = [&](e3_NODE* node, const char* name) {
        EXPECT_EQ(Of(node)->get(String(name), found, nullptr), 0);
        return found.getLiveObject();
    };
    EXPECT_EQ(read(group, "firstChild"), Of(child));
    EXPECT_EQ(read(child, "parent"), Of(group));
    EXPECT_EQ(read(child, "nextSibling"), nullptr);
    e3_NODE* const second = group->CreateChild(0, nullptr, nullptr);
    EXPECT_EQ(read(child, "nextSibling"), Of(second));
    EXPECT_EQ(read(group, "parent"), Of(scene));
    LiveObject* const transform = read(group, "transform");
    EXPECT_EQ(read(group, "transform"), transform);
}

TEST_F(NodeObject, DetachesItsNodeFromTheAnimation)
{
    child->AddController(e3_PROP_TRANSFORM);
    Array args;
    args[0] = Variant(1.0);
    EXPECT_EQ(Of(child)->call(String("detachFromCurrentAnimation"), args, nullptr),
              ERR_BADARGUMENTLIST);
    EXPECT_NE(child->GetController(e3_PROP_TRANSFORM), nullptr);
    EXPECT_EQ(Of(child)->call(String("detachFromCurrentAnimation"), nullptr), 0);
    EXPECT_EQ(child->GetController(e3_PROP_TRANSFORM), nullptr);
}

TEST_F(NodeObject, OutlivesItsNodeWithWhatScriptsHaveAdded)
{
    const InterfacePtr<V4CWqNode3> object = Of(child);
    ASSERT_EQ(object->put(String("mine"), Variant(7.0), 0, nullptr), 0);
    e3_PTR<e3_NODE> kept = e3Share(child);
    group->RemoveChild(child); // may come back
    EXPECT_EQ(Read(object.get(), "visible"), "true");
    group->AddChild(child);
    kept = nullptr;
    scene->RemoveChild(group);
    EXPECT_EQ(object->GetNode(), nullptr);
    EXPECT_EQ(Read(object.get(), "visible"), "error 45");
    EXPECT_EQ(Read(object.get(), "mine"), "7");
    EXPECT_EQ(object->refCount, 1);
}

} // namespace
