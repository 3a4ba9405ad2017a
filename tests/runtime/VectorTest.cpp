#include "RunningEngine.h"
#include "TeruRT.h"
#include "TestHost.h"
#include "TestScene.h"

#include <gtest/gtest.h>

namespace
{

TEST(ScriptVector, OfItsOwn)
{
    const std::pair<const char*, const wchar_t*> CASES[] = {
        {"new Vector3", L"Vector3: (0, 0, 0)"},
        {"new Vector3('1', 2, 2)", L"Vector3: (1, 2, 2)"},
        {"new Vector3(a)", L"Vector3: (1, 2, 2)"},
        {"new Vector3(1, 2)", L"error 20"},
        {"new Vector3(new Color)", L"error 19"},
        {"Vector3(1, 2, 3)", L"Vector3: (1, 2, 3)"},
        {"Vector3('1', '2', '3')", L"error 19"},
        {"a.length", L"3"},
        {"a.y = '5', a", L"Vector3: (1, 5, 2)"},
        {"a.add(b)", L"Vector3: (11, 22, 32)"},
        {"a.addInPlace(b), a", L"Vector3: (11, 22, 32)"},
        {"a.subtract(b)", L"Vector3: (-9, -18, -28)"},
        {"a.subtractInPlace(b), a", L"Vector3: (-9, -18, -28)"},
        {"a.addScaled(b, 2)", L"Vector3: (21, 42, 62)"},
        {"a.addScaledInPlace(b, 2), a", L"Vector3: (21, 42, 62)"},
        {"new Vector3().blend(b, 0.5)", L"Vector3: (5, 10, 15)"},
        {"a.blendInPlace(b, 1), a", L"Vector3: (10, 20, 30)"},
        {"a.scale(2)", L"Vector3: (2, 4, 4)"},
        {"a.scaleInPlace(2), a", L"Vector3: (2, 4, 4)"},
        {"new Vector3(1, 0, 0).cross(new Vector3(0, 1, 0))", L"Vector3: (0, 0, 1)"},
        {"a.dot(b)", L"110"},
        {"a.set(0, 3, 4), a.normalize(), a", L"Vector3: (0, 0.6, 0.8)"},
        {"a.set(0, 0, 0), a.normalize(), a", L"Vector3: (0, 0, 0)"},
        {"a.set(b), a", L"Vector3: (10, 20, 30)"},
        {"a.set3(1, 2, 3), a", L"Vector3: (1, 2, 3)"},
        {"a.add()", L"error 19"},
        {"a.add({x: 1, y: 1, z: 1})", L"error 19"},
        {"a.blend(b, '0.5')", L"error 19"},
        {"a.addInPlace(b)", L"undefined"},
    };
    TestHost host;
    for (const auto& [script, expected] : CASES)
        EXPECT_EQ(host.Run(std::string("var a = new Vector3(1, 2, 2), b = new Vector3(10, 20, 30);"
                                       "try { console.print('' + (") +
                           script + ")) } catch (e) { console.print('error ' + e.number) }"),
                  expected)
            << script;
}

class OwnedVector : public testing::Test
{
protected:
    using Vector = V4CWqVector3Owned;
    using Kind = Vector::V4EOwnedVectorType;

    OwnedVector()
    {
        MATRIX3D matrix; // a quarter turn about Z, then 5 along X
        matrix.RotateZ(1.57079633f);
        matrix.Offset({5, 0, 0});
        node->SetMatrix(&matrix, false);
    }

    POINT3D Read(Kind kind) const { return Bind(kind)->Get(); }
    QxCore::InterfacePtr<V4CWqVector3Owned> Bind(Kind kind) const
    {
        return V4CNew<V4CWqVector3Owned>(nullptr, node, kind);
    }

    RunningEngine engine;
    const e3_PTR<TestScene> scene = e3Take(new TestScene);
    e3_NODE* node = scene->CreateChild(0, nullptr, nullptr);
};

TEST_F(OwnedVector, SeesCamerasAndLightsFromTheWorldAndTheirNode)
{
    const e3_PTR<CAMERA3D> camera = e3Take(new CAMERA3D(scene));
    const e3_PTR<LIGHT3D> light = e3Take(new LIGHT3D(scene));
    struct Case {
        e3_OBJECT* object;
        Kind world, local;
        const POINT3D& stored;
        float offset; // directions don't move with the node
    };
    const Case CASES[] = {
        {camera, Vector::CAMERATARGET, Vector::CAMERATARGETLOCAL, camera->target, 5},
        {camera, Vector::POSITION, Vector::POSITIONLOCAL, camera->origin, 5},
        {camera, Vector::CAMERAUP, Vector::CAMERAUPLOCAL, camera->up, 5},
        {light, Vector::LIGHTDIRECTION, Vector::LIGHTDIRECTIONLOCAL, light->direction, 0},
        {light, Vector::POSITION, Vector::POSITIONLOCAL, light->position, 5},
    };
    for (const Case& c : CASES) {
        node->SetObject(c.object);
        EXPECT_TRUE(Bind(c.local)->Set3({1, 2, 3}));
        EXPECT_EQ(c.stored, POINT3D(1, 2, 3)) << c.local;
        EXPECT_EQ(Read(c.local), c.stored);
        EXPECT_LT((Read(c.world) - POINT3D(c.offset - 2, 1, 3)).Length(), 1e-5f) << c.world;
        EXPECT_TRUE(Bind(c.world)->Set3({c.offset, 4, 0}));
        EXPECT_LT((c.stored - POINT3D(4, 0, 0)).Length(), 1e-5f) << c.world;
    }
}

TEST_F(OwnedVector, OfNothingIsInvalid)
{
    const auto vector = Bind(Vector::POSITION);
    QxCore::Variant result;
    EXPECT_EQ(vector->get(QxCore::String("x"), result, nullptr),
              QxCore::ERR_INVALIDOBJECT); // no camera or light
    EXPECT_FALSE(vector->Set3({1, 2, 3}));
    scene->RemoveChild(node);
    EXPECT_EQ(vector->get(QxCore::String("x"), result, nullptr), QxCore::ERR_INVALIDOBJECT);
}

} // namespace
