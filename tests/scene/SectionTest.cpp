#include "MakeMesh.h"
#include "RunningEngine.h"
#include "TestDriver.h"

#include <algorithm>
#include <functional>
#include <gmock/gmock.h>

namespace
{

// A cube from (0, 0, 0) to (1, 1, 1).
class Section : public testing::Test
{
protected:
    Section()
    {
        cube = scene->CreateChild(0, nullptr, nullptr);
        cube->SetObject(MakeCube(scene.get()).get());
    }

    // The outline after the plane was turned and moved there.
    TOBJ3D* Cut(POINT3D angles, POINT3D place)
    {
        scene->CreateClipPlane(0);
        MATRIX3D matrix;
        matrix.Rotate(angles);
        matrix.MoveTo(place);
        scene->clipPlaneNode->SetMatrix(&matrix, false);
        scene->UpdateXSection();
        scene->CreateXSection();
        return scene->crossSection;
    }

    RunningEngine engine;
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_NODE* cube = nullptr;
};

} // namespace

TEST_F(Section, PlaneSpansTheModelAndLeavesNothingBehind)
{
    const int nodes = scene->nodeList->count;
    EXPECT_FALSE(scene->DoneClipPlane());
    for (int round = 0; round < 2; ++round) {
        ASSERT_TRUE(scene->CreateClipPlane(0));
        e3_NODE* const plane = scene->clipPlaneNode;
        ASSERT_TRUE(plane);
        EXPECT_TRUE(scene->CreateClipPlane(0));
        EXPECT_EQ(scene->clipPlaneNode, plane);
        BOX3D box;
        ASSERT_TRUE(plane->object->GetBoundingBox(&box, nullptr, nullptr));
        EXPECT_EQ(box, (BOX3D{{-1.2f, -1.2f, 0}, {1.2f, 1.2f, 0}}));
        MATRIX3D place;
        plane->GetWorldMatrix(&place, 0);
        EXPECT_EQ(place.PointTransform(POINT3D()), POINT3D(0.5f, 0.5f, 0.5f));
        scene->UpdateBoundingBox(nullptr);
        EXPECT_EQ(scene->bounds, (BOX3D{{0, 0, 0}, {1, 1, 1}})) << "the square doesn't count";

        scene->SelectNode(cube, SELECT_ON);
        if (round)
            scene->SelectNode(plane, SELECT_ON | SELECT_KEEP);
        EXPECT_TRUE(scene->DoneClipPlane());
        EXPECT_EQ(scene->clipPlaneNode, nullptr);
        EXPECT_EQ(scene->nodeList->count, nodes);
        EXPECT_EQ(scene->GetSelected(), round ? nullptr : cube);
        EXPECT_EQ(scene->materials->count, 2) << "the next plane uses the same material";
    }
}

TEST_F(Section, OutlineOfAClosedBodyIsClosedAndRunsOneWay)
{
    const struct {
        float size;
        POINT3D turned, planeTurned, place; // the place in sizes of the cube
        int lines;                          // -1: any number
    } cases[] = {
        {1, {}, {}, {0.5f, 0.5f, 0.5f}, 4},
        {1000, {}, {}, {0.5f, 0.5f, 0.3f}, 4},
        {1, {}, {}, {0, 0, 0}, 4},                            // on a face, the body lies in front
        {1, {}, {}, {0, 0, 1}, 0},                            // behind
        {1, {}, {}, {0, 0, 1.5f}, 0},                         // beside it
        {1, {}, {0.785398163f, 0, 0}, {0.5f, 0.5f, 0.5f}, 4}, // through two edges
        {1, {}, {-0.61547971f, 0.52359878f, 0.3f}, {0.5f, 0.5f, 0.5f}, -1},
        {37, {0.3f, 1.1f, -0.7f}, {0.3f, 1.1f, -0.7f}, {0, 0, 0}, 4}, // a turned face
        {1000, {0.3f, 1.1f, -0.7f}, {0.3f, 1.1f, -0.7f}, {0, 0, 0}, 4},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &test - cases);
        MATRIX3D matrix;
        matrix.Scale({test.size, test.size, test.size});
        matrix.Rotate(test.turned);
        cube->SetMatrix(&matrix, false);
        scene->boundsValid = false;
        const TOBJ3D* const outline = Cut(test.planeTurned, test.place * test.size);
        ASSERT_TRUE(outline);
        if (test.lines >= 0) {
            EXPECT_EQ(outline->linecount, uint32_t(test.lines));
        } else {
            EXPECT_GT(outline->linecount, 2u);
        }
        std::vector<int> leaving(outline->pointcount), reaching(outline->pointcount);
        for (uint32_t i = 0; i < outline->linecount; ++i) {
            ++leaving[outline->lines[i][0]];
            ++reaching[outline->lines[i][1]];
        }
        EXPECT_THAT(leaving, testing::Each(1));
        EXPECT_THAT(reaching, testing::Each(1));
    }
}

TEST_F(Section, OutlineCrossesTheLittleGapsOfAModel)
{
    const e3_PTR<TOBJ3D> box = MakeCube(scene.get());
    std::vector<POINT3D> points;
    FACES faces;
    for (uint32_t face = 0; face < 6; ++face) {
        faces.emplace_back();
        for (int k = 0; k < 4; ++k) {
            faces.back().push_back(uint32_t(points.size()));
            const POINT3D aside(1e-6f * float(face), 1e-6f * float(face), 0);
            points.push_back(box->points[box->faces[face][k]] + aside);
        }
    }
    cube->SetObject(MakeMesh(scene.get(), points, faces).get());
    const TOBJ3D* const outline = Cut({}, {0.5f, 0.5f, 0.5f});
    EXPECT_EQ(outline->pointcount, outline->linecount) << "it is closed";
}

TEST_F(Section, KeepsWhatLiesBelowThePlane)
{
    EXPECT_FALSE(scene->ClipPointByClipPlane({})) << "without a plane";
    scene->CreateClipPlane(0);
    MATRIX3D place;
    place.Offset(POINT3D(0, 0, 2));
    scene->clipPlaneNode->SetWorldMatrix(&place, 0);
    EXPECT_TRUE(scene->ClipPointByClipPlane({5, 5, 1}));
    EXPECT_FALSE(scene->ClipPointByClipPlane({5, 5, 3}));
}

TEST_F(Section, OutlineLastsUntilTheModelChanges)
{
    TOBJ3D* const outline = Cut({}, {0.5f, 0.5f, 0.5f});
    ASSERT_TRUE(outline);
    outline->FlushGeometryCache(e3_CACHE_ALL);
    EXPECT_EQ(scene->crossSection, outline);
    cube->object->FlushGeometryCache(e3_CACHE_ALL);
    EXPECT_EQ(scene->crossSection, nullptr);

    scene->render->switches &= ~RENDER_SWITCH_XSECTIONOUTLINE;
    EXPECT_EQ(Cut({}, {0.5f, 0.5f, 0.5f})->linecount, 0);
    scene->render->switches |= RENDER_SWITCH_XSECTIONOUTLINE;
    cube->flags |= e3_FLAG_HIDDEN;
    EXPECT_EQ(Cut({}, {0.5f, 0.5f, 0.5f})->linecount, 0);
    scene->DoneClipPlane();
    EXPECT_EQ(scene->crossSection, nullptr);
}

TEST_F(Section, FramesDrawTheOutline)
{
    const e3_PTR<TestDriver> driver(new TestDriver);
    e3_VIEWPORT* const viewport = scene->CreateViewport(nullptr, 0, 0, e3_VIEWPORT_MODEL);
    viewport->driver = driver.get();
    scene->SetViewSize(viewport, 400, 200, true);
    scene->CreateClipPlane(0);
    int window = 0; // the driver only hands it on
    for (const uint32_t flags : {0u, uint32_t(SCENE_RENDER_FORCE)}) {
        driver->calls.clear();
        EXPECT_EQ(scene->Render(viewport, reinterpret_cast<_GdkDrawable*>(&window), nullptr,
                                nullptr, flags | SCENE_RENDER_NOSTATUS),
                  1);
        EXPECT_EQ(std::count(driver->calls.begin(), driver->calls.end(), "DrawMeshLines"), 1);
        ASSERT_TRUE(scene->crossSection);
        EXPECT_EQ(scene->crossSection->linecount, 4);
    }
    MATRIX3D place;
    place.SetTranslate(POINT3D(0, 0, 5));
    scene->clipPlaneNode->SetMatrix(&place, false);
    scene->CheckLens(viewport, nullptr);
    const POINT3D onPlane = viewport->lens->worldToCamera.PointTransform(POINT3D(1, 2, 5));
    EXPECT_NEAR(viewport->lens->userPlane.Distance(onPlane), 0, 1e-4) << "the plane has moved";
    viewport->driver = nullptr;
}

TEST_F(Section, MovesWithoutTheShadow)
{
    scene->ShowDropShadow(true);
    ASSERT_TRUE(Cut({}, {0.5f, 0.5f, 0.5f}));
    scene->CheckDropShadowValidity(nullptr);
    MATRIX3D place;
    place.SetTranslate(POINT3D(0.5f, 0.5f, 0.2f));
    scene->clipPlaneNode->SetMatrix(&place, false);
    EXPECT_EQ(scene->crossSection, nullptr);
    scene->SetParam(SCENE_PARAM_XSECTIONOUTLINE, false, e3_VALUE_BOOL);
    EXPECT_FALSE(scene->CheckDropShadowValidity(nullptr));
}

TEST_F(Section, FollowsTheModelLikeTheShadow)
{
    scene->ShowDropShadow(true);
    ASSERT_TRUE(Cut({}, {0.5f, 0.5f, 0.5f}));
    const e3_PTR<e3_NODE> part = e3Share(cube);
    const e3_PTR<e3_OBJECT> shape = part->object;
    MATRIX3D place;
    place.SetTranslate(POINT3D(0, 0, 0.2f));
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"it moves", [&] { part->SetMatrix(&place, false); }},
        {"it is shown as points",
         [&] { part->SetParam(e3_PARAM_RENDERMODE, RENDER_MODE_VERTICES, e3_VALUE_INT); }},
        {"it is hidden", [&] { part->SetParam(e3_PARAM_VISIBLE, false, e3_VALUE_BOOL); }},
        {"it is shown again", [&] { part->SetParam(e3_PARAM_VISIBLE, true, e3_VALUE_BOOL); }},
        {"it loses its shape", [&] { part->SetObject(nullptr); }},
        {"it gets one", [&] { part->SetObject(shape); }},
        {"it goes", [&] { part->SetParent(nullptr); }},
        {"it comes back", [&] { scene->AddChild(part); }},
    };
    for (const auto& [name, change] : changes) {
        SCOPED_TRACE(name);
        scene->CreateXSection();
        scene->CheckDropShadowValidity(nullptr);
        change();
        EXPECT_EQ(scene->crossSection, nullptr);
        EXPECT_TRUE(scene->CheckDropShadowValidity(nullptr));
    }
}
