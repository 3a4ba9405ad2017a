// Meshes, lights, bones and sprites, as scripts see them.
#include "MakeMesh.h"
#include "ScriptedScene.h"

#include <gtest/gtest.h>

namespace
{

class ScriptNode : public ScriptedScene
{
protected:
    // A node with this payload is the global "n".
    e3_NODE* Add(const char* payload)
    {
        e3_NODE* const node = scene->CreateChild(0, nullptr, payload);
        Give("n", V4CWqNode3::GetLiveObjectForNode(node, instance));
        return node;
    }
};

TEST_F(ScriptNode, WithAMesh)
{
    e3_NODE* const node = Add("e3_mesh");
    Check({{"n.computeBoundingBox()", // of nothing
            L"BoundingBox: Center(0, 0, 0), Min(0, 0, 0), Max(0, 0, 0)"}});
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    MATERIAL3D* const material = scene->CreateMaterial(0);
    cube->SetMaterial(material);
    node->SetObject(cube);
    MATRIX3D moved;
    moved.Offset({5, 0, 0});
    node->SetMatrix(&moved, false);
    Check({
        {"n.computeBoundingBox()",
         L"BoundingBox: Center(0.5, 0.5, 0.5), Min(0, 0, 0), Max(1, 1, 1)"},
        {"n.material === n.material", L"true"},
        {"n.material.name = 'steel'", L"steel"},
        {"n.renderMode", L"default"},
        {"n.renderMode = 'points', n.renderMode", L"vertices"}, // the first name of that mode
        {"n.renderMode = 'nothing', n.renderMode = 3, n.renderMode", L"vertices"},
        {"n.remove", L"undefined"},
    });
    EXPECT_STREQ(material->name.GetBuffer(), L"steel");
    cube->SetMaterial(scene->CreateMaterial(0));
    EXPECT_EQ(Try("n.material.name"), L"");
    node->SetObject(nullptr);
    EXPECT_EQ(Try("n.material"), L"undefined");
}

TEST_F(ScriptNode, WithASkinIsAMesh)
{
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    MATERIAL3D* const material = scene->CreateMaterial(0);
    cube->SetMaterial(material);
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(cube);
    ASSERT_TRUE(node->AddModifier("e3_skin"));
    instance->GetWqScene()->UpdateCollections();
    Check({
        {"scene.meshes.count", L"1"},
        {"scene.meshes.getByIndex(0).material.name = 'skin'", L"skin"},
        {"scene.meshes.getByIndex(0).computeBoundingBox().max", L"Vector3: (1, 1, 1)"},
    });
    EXPECT_STREQ(material->name.GetBuffer(), L"skin");
    int faces = 0;
    EXPECT_EQ(host->GetNodeParam(node, V4E_NODE_FACECOUNT, &faces), 0);
    EXPECT_EQ(faces, 6);
}

TEST_F(ScriptNode, ThatCutsTheSceneRemovesItself)
{
    host.Run("var c = scene.createClippingPlane(), t = c.transform");
    Check({
        {"typeof c.computeBoundingBox()", L"object"},
        {"c.remove(1)", L"error 19"},
        {"c.remove()", L"undefined"},
        {"c.name", L"error 45"},
        {"t.translation", L"error 45"},
        {"scene.createClippingPlane() === c", L"false"},
    });
}

TEST_F(ScriptNode, WithALight)
{
    e3_NODE* const node = Add("e3_light");
    auto* const light = static_cast<LIGHT3D*>(node->object.get());
    light->type = LIGHT_DIRECTIONAL;
    light->attenuation = LIGHT_ATTENUATION_LINEAR;
    Check({
        {"n.type", L"directional"},
        {"n.type = n.TYPE_SPOT, n.type", L"spot"},
        {"n.type = 'directional', n.type", L"spot"},
        {"n.attenuationType = 'linear', n.attenuationType", L"linear"},
        {"n.attenuationType = 'abc', n.attenuationType", L"abc"},
        {"n.attenuationType = 'linear', n.attenuationType", L"abc"},
        {"n.attenuationType = n.ATTENUATION_NONE, n.attenuationType", L"none"},
        {"n.attenuationA = 1, n.attenuationB = 2, n.attenuationC = 3, n.brightness = '4'", L"4"},
        {"n.innerRadius = 5, n.outerRadius = 6, n.innerConeAngle = 7, n.outerConeAngle = 8", L"8"},
        {"n.brightness + n.outerConeAngle", L"12"},
        {"n.color === n.color && n.position === n.position", L"true"},
        {"n.color.set(1, 0, 0.5), n.directionLocal.set3(0, 1, 0), n.positionLocal.set3(1, 2, 3)",
         L"undefined"},
        {"n.position", L"Vector3: (1, 2, 3)"},
        {"n.direction", L"Vector3: (0, 1, 0)"},
    });
    EXPECT_EQ((std::array{light->a, light->b, light->c, light->multiplier, light->innerRange,
                          light->outerRange, light->innerCone, light->outerCone}),
              (std::array{1.f, 2.f, 3.f, 4.f, 5.f, 6.f, 7.f, 8.f}));
    EXPECT_EQ(light->color, POINT3D(1, 0, 0.5f));
    node->SetObject(nullptr);
    Check({{"n.type", L"undefined"}, {"n.brightness = 2, n.brightness", L"undefined"}});
}

// Counts how often it is told that it has changed.
class ToldNode : public e3_NODE
{
public:
    using e3_NODE::e3_NODE;
    void Update(uint32_t) override { ++times; }

    int times = 0;
};

TEST_F(ScriptNode, WithABoneOrSpriteIsToldOfEveryWrite)
{
    for (const char* const payload : {"e3_bone", "e3_sprite"}) {
        const e3_PTR<ToldNode> node = e3Take(new ToldNode(scene));
        const e3_PTR<e3_interface> object(api->CreateExtension(payload));
        node->SetObject(static_cast<e3_OBJECT*>(object.get()));
        Give("n", V4CWqNode3::GetLiveObjectForNode(node, instance));
        node->times = 0;
        EXPECT_EQ(Try("n.name = 'a', n.opacity = '1', n.name"), L"a");
        EXPECT_EQ(node->times, 2) << payload;
    }
}

} // namespace
