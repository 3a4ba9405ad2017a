// What scripts see of cameras.
#include "MakeMesh.h"
#include "ScriptedScene.h"

namespace
{

class ScriptCamera : public ScriptedScene
{
protected:
    void SetUp() override
    {
        ScriptedScene::SetUp();
        ASSERT_TRUE(host->SetViewport(nullptr, 0, 0, 400, 300, 400, 300, 0, 0, 0, 0));
        node = scene->GetActiveCamera(); // 10 in front of the origin, looking along +Y
        Give("c", V4CWqNode3::GetLiveObjectForNode(node, instance));
    }
    CAMERA3D& Camera() { return *dynamic_cast<CAMERA3D*>(node->object.get()); }

    e3_NODE* node = nullptr;
};

TEST_F(ScriptCamera, ReadsAndWritesTheCamera)
{
    Check({
        {"c.fov = 4, c.fov.toFixed(4)", L"3.1316"}, // as wide as it goes
        {"c.fov = '1', c.fov", L"1"},
        {"c.near = 0.5, c.far = 50, c.near + ' ' + c.far", L"0.5 50"},
        {"c.binding = c.BINDING_MAX, c.binding", L"max"},
        {"c.binding = c.BINDING_VERTICAL, c.binding", L"vertical"},
        {"c.binding = 'absolute', c.binding + c.useAbsoluteBinding", L"absolutetrue"},
        {"c.fov = 4, c.fov", L"4"}, // with an absolute binding it is the script's
        {"c.binding = 'Min', c.binding + c.useAbsoluteBinding", L"horizontalfalse"},
        {"c.binding = c.BINDING_MIN, c.binding", L"min"},
        {"c.useAbsoluteBinding = 1, c.useAbsoluteBinding", L"false"},
        {"c.absoluteBindingScale = '2', c.absoluteBindingScale", L"2"},
        {"c.viewPlaneSize = 4, c.viewPlaneSize", L"4"},
        {"c.viewPlaneSize = 0, c.viewPlaneSize", L"4"},
        {"c.viewPlaneSize = '8', c.viewPlaneSize", L"4"},
        {"c.roll = 0.5, c.roll.toFixed(3)", L"0.500"},
        {"c.projectionType", L"perspective"},
        {"c.projectionType = c.TYPE_ORTHOGRAPHIC, c.projectionType", L"orthographic"},
        {"c.projectionType = 1, c.projectionType", L"orthographic"},
    });
    EXPECT_EQ(Camera().zoom, 0.5f);
    EXPECT_EQ(Camera().nearClip, 0.5f);
    EXPECT_TRUE(scene->activeViewport->lens->IsOrtho());
}

TEST_F(ScriptCamera, HasItsPointsInTheWorldAndInTheNode)
{
    MATRIX3D matrix;
    matrix.SetTranslate(POINT3D(1, 2, 3));
    node->SetMatrix(&matrix, false);
    Check({
        {"c.position", L"Vector3: (1, -8, 3)"},
        {"c.positionLocal", L"Vector3: (0, -10, 0)"},
        {"c.targetPosition", L"Vector3: (1, 2, 3)"},
        {"c.targetPositionLocal", L"Vector3: (0, 0, 0)"},
        {"c.upLocal.set3(0, -10, 7), c.up", L"Vector3: (1, -8, 10)"},
        {"c.position.x = 5, c.positionLocal", L"Vector3: (4, -10, 0)"},
        {"c.position === c.position", L"true"},
    });
}

TEST_F(ScriptCamera, FollowsANode)
{
    e3_NODE* const other = scene->CreateChild(0, nullptr, nullptr);
    Give("other", V4CWqNode3::GetLiveObjectForNode(other, instance));
    Check({
        {"c.target", L"undefined"},
        {"c.target = other, c.target === other", L"true"},
        {"c.target = null", L"error 19"},
        {"c.target = new Vector3", L"error 19"},
        {"c.target = undefined, c.target", L"undefined"},
    });
}

TEST_F(ScriptCamera, ConvertsBetweenWorldAndView)
{
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    scene->CreateChild(0, nullptr, nullptr)->SetObject(cube);
    scene->PostProcess(nullptr);
    Check({
        {"c.getScreenFromPosition(new Vector3(0, 0, 0), 400, 300)", L"Vector3: (200, 150, 0)"},
        {"c.getScreenFromPosition(new Vector3(0, 0, 0), 40, 30)", L"Vector3: (20, 15, 0)"},
        {"c.getScreenFromPosition(new Vector3(1, 0, 0), 400, 300).x > 200", L"true"},
        {"c.getScreenFromPosition(new Vector3(0, -11, 0), 400, 300)", L"undefined"},
        {"c.getScreenFromPosition(new Vector3, 400)", L"error 19"},
        {"c.getScreenFromPosition(new Color, 400, 300)", L"error 19"},
        {"c.getDirectionFromScreen(200, 150, 400, 300).dot(new Vector3(0, 1, 0)).toFixed(4)",
         L"1.0000"},
        {"c.getDirectionFromScreen(40, 15, 40, 30).x > 0.1", L"true"},
        {"c.getDirectionFromScreen(1, 1, 0, 0)", L"undefined"},
        {"c.getDirectionFromScreen('1', 1, 1, 1)", L"error 19"},
        // The view follows at once.
        {"c.position.x = 3, c.targetPosition.x = 3,"
         "c.getScreenFromPosition(new Vector3(3, 0, 0), 400, 300)",
         L"Vector3: (200, 150, 0)"},
    });
}

// Also when something has looked for what is under the mouse since the last frame.
TEST_F(ScriptCamera, NextFrameShowsWhereScriptsHavePutIt)
{
    host->Render();
    scene->CheckLens(nullptr, nullptr);
    Try("c.position.x = 3");
    host->Render();
    EXPECT_EQ(scene->activeViewport->lens->GetOrigin().x, 3);
}

TEST_F(ScriptCamera, OutlivesItsCameraAndItsNode)
{
    e3_NODE* const other = scene->CreateChild(0, nullptr, "e3_camera");
    Give("other", V4CWqNode3::GetLiveObjectForNode(other, instance));
    other->SetObject(nullptr);
    Check({{"other.near", L"undefined"}, {"other.near = 1", L"1"}, {"other.target", L"undefined"}});
    scene->RemoveChild(other);
    Check({{"other.near", L"error 45"}, {"other.fov = 1", L"error 45"}});
}

TEST_F(ScriptCamera, MayEndWhileAValueIsConverted)
{
    host.Run("var v = {valueOf: function() { runtime.sendScript('end'); return 1 }}");
    for (const char* script : {"e.fov = v", "e.near = v", "e.transform.scaleInPlace(v, 1, 1)"}) {
        e3_NODE* const ending = scene->CreateChild(0, nullptr, "e3_camera");
        Give("e", V4CWqNode3::GetLiveObjectForNode(ending, instance));
        host.onScript = [&](const std::wstring&) { scene->RemoveChild(ending); };
        EXPECT_EQ(Try(script), L"error 45") << script;
    }
}

} // namespace
