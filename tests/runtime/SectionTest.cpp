// The host's cross-section through a cube of one unit.
#include "MakeMesh.h"
#include "Rendering/V4CZQRenderContext.h"
#include "TestHost.h"
#include "V4CTeruInstance.h"
#include "VirtualDisplay.h"

#include <cmath>
#include <gtest/gtest.h>

namespace
{

class CrossSection : public testing::Test
{
protected:
    CrossSection()
    {
        host->SetApplicationParameterHandler(
            [](V4EParameterSelector selector, void* count) {
                *static_cast<int*>(count) += selector == V4E_PARAMETER_CROSSSECTION;
            },
            &told);
    }
    void AddCube(float size)
    {
        const e3_PTR<TOBJ3D> cube = MakeCube(scene);
        for (uint32_t i = 0; i < cube->pointcount; ++i)
            cube->points[i] *= size;
        scene->CreateChild(0, nullptr, nullptr)->SetObject(cube);
    }
    void Switch(bool on)
    {
        V4CCrossSectionInfo info = Read();
        info.on = on;
        host->SetParameter(V4E_PARAMETER_CROSSSECTION, &info);
    }
    V4CCrossSectionInfo Read()
    {
        V4CCrossSectionInfo info;
        host->GetParameter(V4E_PARAMETER_CROSSSECTION, &info, nullptr);
        return info;
    }
    // Where the plane's z axis points: that side is cut away.
    POINT3D CutAway()
    {
        MATRIX3D place;
        scene->clipPlaneNode->GetWorldMatrix(&place, 0);
        POINT3D normal = place.VectorTransform(POINT3D(0, 0, 1));
        normal.Round(1e-5f);
        return normal;
    }

    const bool hasDisplay = VirtualDisplay::Open();
    TestHost host;
    V4CZQRenderContext* const view =
        static_cast<V4CTeruInstance*>(host.instance)->GetRenderContext();
    TSCENE3D* const scene = view->GetScene();
    int told = 0;
};

} // namespace

TEST_F(CrossSection, IsSwitchedAndPainted)
{
    AddCube(1);
    V4CCrossSectionInfo info;
    info.on = true;
    info.opacity = 0.5;
    info.boxMin[0] = 77;
    host->SetParameter(V4E_PARAMETER_CROSSSECTION, &info);
    EXPECT_EQ(told, 1);
    e3_NODE* const plane = scene->clipPlaneNode;
    ASSERT_TRUE(plane);
    EXPECT_EQ(plane->opacity, 0.5f);
    EXPECT_EQ(scene->GetColor(SCENE_COLOR_CLIPPLANE), 0xFFDBBFu);
    EXPECT_EQ(scene->GetColor(SCENE_COLOR_XSECTION), 0x0000FFu);
    EXPECT_EQ(scene->clipPlaneMaterial->emissive, POINT3D(0.75f, 0.86f, 1));
    EXPECT_TRUE(plane->flags & e3_FLAG_NOTPICKABLE);
    scene->UpdateBoundingBox(nullptr);
    EXPECT_EQ(scene->bounds, (BOX3D{{0, 0, 0}, {1, 1, 1}})) << "the plane is no part of the model";

    AddCube(5);
    Switch(true);
    EXPECT_EQ(Read().boxMin[0], 0);
    EXPECT_EQ(Read().boxMax[2], 1) << "the box is that of the moment when it was switched on";
    Switch(false);
    EXPECT_FALSE(scene->clipPlaneNode);
    EXPECT_EQ(told, 3);
    Switch(true);
    EXPECT_EQ(Read().boxMax[2], 5);
}

TEST_F(CrossSection, LeavesTheListsOfScriptsWithItsPlane)
{
    Switch(true);
    EXPECT_EQ(host.Value("(scene.createLight(), scene.meshes.getByIndex(0).name)"), L"Clip Plane");
    Switch(false);
    EXPECT_EQ(host.Value("scene.meshes.count"), L"0");
}

TEST_F(CrossSection, KnowsWhatScriptsDoWithItsPlane)
{
    AddCube(1);
    host.Run("scene.createClippingPlane().transform.translateInPlace(new Vector3(0, 0, 9))");
    Switch(true);
    EXPECT_EQ(Read().boxMax[2], 1);
    host->Render();
    MATRIX3D place;
    scene->clipPlaneNode->GetMatrix(&place, false);
    EXPECT_EQ(place.m[3][2], 0) << "it lies where the host has put it";
    told = 0;
    host.Run("scene.createClippingPlane().remove()");
    EXPECT_FALSE(Read().on);
    EXPECT_EQ(told, 1);
}

TEST_F(CrossSection, LiesAcrossItsAxis)
{
    const struct {
        int axis;
        bool flip;
        double angle1, angle2;
        POINT3D cutAway;
    } cases[] = {
        {0, false, 0, 0, {1, 0, 0}},   {0, true, 0, 0, {-1, 0, 0}},  {1, false, 0, 0, {0, 1, 0}},
        {1, true, 0, 0, {0, -1, 0}},   {2, false, 0, 0, {0, 0, 1}},  {2, true, 0, 0, {0, 0, -1}},
        {0, false, 90, 0, {0, 0, -1}}, {0, false, 0, 90, {0, 1, 0}}, {1, false, 90, 0, {0, 0, 1}},
        {2, false, 90, 0, {0, -1, 0}}, {2, false, 0, 90, {1, 0, 0}}, {7, false, 0, 0, {0, 0, 1}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        V4CCrossSectionInfo info;
        info.on = true;
        info.axis = test.axis;
        info.flip = test.flip;
        info.angle1 = test.angle1;
        info.angle2 = test.angle2;
        info.position[1] = 3;
        host->SetParameter(V4E_PARAMETER_CROSSSECTION, &info);
        EXPECT_EQ(CutAway(), test.cutAway);
        MATRIX3D place;
        scene->clipPlaneNode->GetMatrix(&place, false);
        EXPECT_EQ(place.PointTransform(POINT3D()), POINT3D(0, 3, 0));
    }
}

TEST_F(CrossSection, TurnsToASurface)
{
    POINT3D point(1, 2, 3), up(0, 0, 1), down(0, 0, -2), aslant(1, -2, 2);
    view->alignXS(point, up);
    EXPECT_EQ(told, 0) << "there is no section";
    AddCube(1);
    Switch(true);

    view->alignXS(point, up);
    EXPECT_EQ(Read().angle1, 0);
    EXPECT_EQ(Read().angle2, 0);
    EXPECT_DOUBLE_EQ(Read().position[2], 3 - 0.00001);
    view->alignXS(point, down);
    EXPECT_DOUBLE_EQ(Read().angle2, 180);
    EXPECT_DOUBLE_EQ(Read().position[2], 3 + 0.00002);
    view->alignXS(point, aslant);
    EXPECT_LT((CutAway() - aslant / 3).Length(), 1e-4);
    Switch(true);
    EXPECT_LT((CutAway() - aslant / 3).Length(), 1e-4) << "the record says the same";
    EXPECT_EQ(told, 5);

    // Rounding may not lift the plane out of the face of a large body.
    AddCube(1000);
    POINT3D top(500, 500, 1000);
    view->alignXS(top, up);
    scene->CreateXSection();
    EXPECT_EQ(scene->crossSection->linecount, 4u);
}

TEST_F(CrossSection, IsFacedByTheCamera)
{
    host->SetParameter(V4E_PARAMETER_FACECROSSSECTION, nullptr);
    Switch(true); // before the model comes
    AddCube(1);
    for (const auto& [projection, binding] : {std::pair(V4E_PERSPECTIVE, V4E_BINDING_MAX),
                                              {V4E_ORTHOGRAPHIC, V4E_BINDING_MAX},
                                              {V4E_ORTHOGRAPHIC, V4E_BINDING_ABSOLUTE}}) {
        V4CCameraInfo camera;
        camera.projection = projection;
        camera.binding = binding;
        camera.widthInPoints = 20;
        camera.fieldOfView = 1;
        view->SetCamera(camera);
        host->SetParameter(V4E_PARAMETER_FACECROSSSECTION, nullptr);
        view->GetCamera(camera);
        const double radius = std::sqrt(3) / 2, distance = radius * 1.7 / std::tan(0.5);
        EXPECT_NEAR(camera.frame[3][2], distance, 1e-5);
        EXPECT_NEAR(camera.targetDistance, distance, 1e-5);
        EXPECT_NEAR(camera.frame[2][2], -1, 1e-6);
        EXPECT_NEAR(camera.frame[1][1], 1, 1e-6);
        if (projection == V4E_ORTHOGRAPHIC) {
            const float zoom = e3GetFloat(scene->GetActiveCamera()->object, e3_PARAM_CAMERAZOOM);
            EXPECT_NEAR(zoom, 2 / (3.4 * radius), 1e-6);
        }
    }
}
