#include "TestDriver.h"
#include "TestScene.h"
#include "TestView.h"

#include <cmath>
#include <gmock/gmock.h>
#include <map>

namespace
{

struct MESH {
    const char* name;
    const unsigned char (*faces)[6];
    int faceCount;
    const float (*vertices)[3];
    int vertexCount;
    const float (*normals)[3];
    int normalCount;
    POINT3D extent; // half the size
};

template<class Faces, class Vertices, class Normals>
MESH Icon(const char* name, const Faces& faces, const Vertices& vertices, const Normals& normals,
          POINT3D extent)
{
    return {name,
            faces,
            int(std::size(faces)),
            vertices,
            int(std::size(vertices)),
            normals,
            int(std::size(normals)),
            extent};
}

const MESH ICONS[] = {
    Icon("point", face_indicies_point, verticies_point, normals_point, {0.3263f, 0.3263f, 0.5f}),
    Icon("infinite", face_indicies_infinite, verticies_infinite, normals_infinite,
         {0.1423f, 0.5f, 0.1423f}),
    Icon("spot", face_indicies_spot, verticies_spot, normals_spot, {0.2325f, 0.5f, 0.5f}),
    Icon("directional", face_indicies_dir, vertices_dir, normals_dir, {0.3635f, 0.3635f, 0.5f}),
    Icon("camera", face_camera, verticies_camera, normals_camera, {0.1138f, 0.5f, 0.2662f}),
    Icon("sphere", SPHERE_face_indicies, SPHERE_vertices, SPHERE_normals, {1, 1, 1}),
};

POINT3D At(const float (&row)[3]) { return {row[0], row[1], row[2]}; }

// A scene in which one pixel is one unit.
class IconScene : public testing::Test
{
protected:
    IconScene()
    {
        view.driver = driver;
        view.cameraNode = e3Share(camera);
        scene->showLights = true;
        scene->AddChild(camera);
    }
    ~IconScene() override
    {
        view.cameraNode = nullptr;
        camera->Release();
        driver->Release();
        scene->Release();
    }

    TestScene* scene = new TestScene;
    e3_NODE* camera = e3_NODE::Create(scene);
    TestDriver* driver = new TestDriver;
    TestViewport view;
};

} // namespace

TEST(Icon, MeshesAreWholeAndFitTheirBoxes)
{
    for (const MESH& icon : ICONS) {
        BOX3D box;
        for (int i = 0; i < icon.vertexCount; ++i)
            box += At(icon.vertices[i]);
        for (int axis = 0; axis < 3; ++axis) {
            EXPECT_LE(box.max[axis], icon.extent[axis] + 1e-4f) << icon.name;
            EXPECT_GE(box.min[axis], -icon.extent[axis] - 1e-4f) << icon.name;
            EXPECT_GT(box.max[axis] - box.min[axis], 1.9f * icon.extent[axis]) << icon.name;
        }
        for (int i = 0; i < icon.normalCount; ++i)
            EXPECT_NEAR(At(icon.normals[i]).Length(), 1, 1e-5) << icon.name;
        for (int i = 0; i < icon.faceCount; ++i) {
            const auto& face = icon.faces[i];
            const POINT3D corners[3] = {At(icon.vertices[face[0]]), At(icon.vertices[face[1]]),
                                        At(icon.vertices[face[2]])};
            const POINT3D normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
            EXPECT_GT(normal.Length(), 1e-6f) << icon.name << " face " << i;
            for (int k = 3; k < 6; ++k)
                EXPECT_GT(Dot(normal, At(icon.normals[face[k]])), 0)
                    << icon.name << " face " << i << " is lit from behind";
        }
    }
}

TEST(Icon, RoundMeshesStartAtTheTop)
{
    const auto row = [](const unsigned char(&face)[6]) {
        return std::vector<int>(std::begin(face), std::end(face));
    };
    EXPECT_EQ(row(face_indicies_point[0]), (std::vector{2, 3, 0, 0, 1, 2}));
    EXPECT_EQ(row(face_indicies_point[1]), (std::vector{3, 4, 0, 1, 3, 2}));
    EXPECT_EQ(row(face_indicies_point[2]), (std::vector{4, 5, 0, 3, 4, 2}));
    EXPECT_EQ(At(verticies_point[0]), POINT3D(0, 0, 0.5f));
    EXPECT_EQ(At(verticies_point[1]), POINT3D(0, 0, -0.3152f));
    EXPECT_LT((At(verticies_point[2]) - POINT3D(0, -0.1384f, 0.469f)).Length(), 1e-4f);
    EXPECT_EQ(row(SPHERE_face_indicies[0]), (std::vector{0, 1, 2, 0, 1, 2}));
    EXPECT_EQ(row(SPHERE_face_indicies[1]), (std::vector{0, 2, 3, 0, 2, 3}));
    EXPECT_LT((At(SPHERE_vertices[1]) - POINT3D(0, 0.4339f, 0.901f)).Length(), 1e-4f);
    EXPECT_LT(SPHERE_vertices[2][0], 0);
}

TEST_F(IconScene, PaintsRunsOfColourShadedByTheirSlope)
{
    const float vertices[3][3] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}},
                normals[2][3] = {{0, 0, 1}, {1, 0, 0}};
    const unsigned char faces[3][6] = {{0, 1, 2, 0, 0, 0}, {0, 1, 2, 1, 1, 1}, {0, 1, 2, 0, 0, 0}};
    const MREF runs[] = {{{1, 0, 0}, 1}, {{0, 1, 0}, 2}};
    PaintSpecObject(&view, runs, MATRIX3D(), vertices, 3, faces, 3, normals, true);
    PaintSpecObject(&view, runs, MATRIX3D(), vertices, 3, faces, 1, normals, false);
    ASSERT_EQ(driver->polygons.size(), 4u);
    EXPECT_EQ(driver->polygons[0].colors[0], POINT3D(1, 0, 0));
    EXPECT_EQ(driver->polygons[1].colors[0], POINT3D(0, 0.5f, 0));
    EXPECT_EQ(driver->polygons[2].colors[0], POINT3D(0, 1, 0));
    EXPECT_EQ(driver->polygons[3].colors[0], POINT3D(0.5f, 0, 0));
    EXPECT_EQ(driver->calls.back(), "EndModelMatrix");
}

TEST_F(IconScene, ShowsAndPicksEveryKindOfLight)
{
    scene->bounds = {{-10, -10, -10}, {10, 10, 10}};
    for (const int type : {LIGHT_POINT, LIGHT_SPOT, LIGHT_INFINITE, LIGHT_DIRECTIONAL}) {
        const e3_PTR<LIGHT3D> light(new LIGHT3D(scene));
        light->type = type;
        light->position = {1, 2, 3};
        light->direction = {0, 0, -2};
        RENDER_SPEC2 prepare;
        RENDER_SPEC draw;
        draw.pass = RENDER_PASS_MAIN;
        driver->polygons.clear();
        EXPECT_EQ(light->PreRender(&view, nullptr, nullptr, prepare, nullptr), 1);
        EXPECT_EQ(light->Render(&view, nullptr, nullptr, draw, nullptr), 1);
        ASSERT_FALSE(driver->polygons.empty());

        const MATRIX3D& matrix = driver->polygons[0].matrix;
        const POINT3D place = matrix.PointTransform(POINT3D());
        const POINT3D expected = type == LIGHT_INFINITE ? POINT3D(0, 0, 12) : light->position;
        EXPECT_LT((place - expected).Length(), 1e-4f) << type;

        // An arrow's tip and a cone's point show where the light goes; a lamp's back points away. A
        // bulb hangs down.
        const POINT3D front = type == LIGHT_INFINITE ? POINT3D(0, 1, 0)
                              : type == LIGHT_SPOT   ? POINT3D(-1, 0, 0)
                                                     : POINT3D(0, 0, 1);
        const POINT3D facing = matrix.VectorTransform(front).Normalize();
        EXPECT_LT((facing - POINT3D(0, 0, -1)).Length(), 1e-4f) << type;

        e3_HITTEST pick;
        pick.viewport = &view;
        pick.ray = {_point3d(place) + _point3d(0.3, 0.2, 100), {0, 0, -1}};
        EXPECT_TRUE(light->HitTest(&pick, nullptr)) << type;
        EXPECT_LT(pick.hit.depth, 100) << "the near side";
        pick.hit = {};
        pick.ray.origin.x += 1000;
        EXPECT_FALSE(light->HitTest(&pick, nullptr));
        scene->showLights = false;
        pick.ray.origin.x -= 1000;
        EXPECT_FALSE(light->HitTest(&pick, nullptr));
        EXPECT_EQ(light->PreRender(&view, nullptr, nullptr, prepare, nullptr), 0);
        scene->showLights = true;
    }
}

TEST_F(IconScene, KeepsTheSizeOfIconsOnScreen)
{
    scene->bounds = {{-10, -10, -10}, {10, 10, 10}};
    const std::pair<int, float> cases[] = {{LIGHT_POINT, 16.667f},
                                           {LIGHT_SPOT, 16.667f},
                                           {LIGHT_DIRECTIONAL, 16.667f},
                                           {LIGHT_INFINITE, 50}};
    for (const auto& [type, pixels] : cases)
        for (const float unitsPerPixel : {0.1f, 1.0f, 30.0f}) {
            view.testLens.unitsPerPixel = unitsPerPixel;
            const e3_PTR<LIGHT3D> light(new LIGHT3D(scene));
            light->type = type;
            RENDER_SPEC draw;
            draw.pass = RENDER_PASS_MAIN;
            driver->polygons.clear();
            light->Render(&view, nullptr, nullptr, draw, nullptr);
            ASSERT_FALSE(driver->polygons.empty());
            const POINT3D edge = driver->polygons[0].matrix.VectorTransform(POINT3D(1, 0, 0));
            EXPECT_NEAR(edge.Length() / unitsPerPixel, pixels, 0.01f) << type;
        }
}

TEST_F(IconScene, ShowsAndPicksOtherCamerasThanItsOwn)
{
    const e3_PTR<CAMERA3D> lookout(new CAMERA3D(scene));
    const e3_PTR<e3_NODE> node(e3_NODE::Create(scene));
    MATRIX3D place;
    place.SetTranslate(POINT3D(1, 2, 3));
    RENDER_SPEC2 prepare;
    RENDER_SPEC draw;
    EXPECT_EQ(lookout->Render(&view, node.get(), &place, draw, nullptr), E3_NOTIMPLEMENTED);
    draw.pass = RENDER_PASS_MAIN;
    EXPECT_EQ(lookout->Render(&view, node.get(), &place, draw, nullptr), 1);
    ASSERT_EQ(driver->polygons.size(), 124u);
    const MATRIX3D& icon = driver->polygons[0].matrix; // its model looks along y, with z upwards
    EXPECT_LT((icon.PointTransform(POINT3D(0, 1, 0)) - POINT3D(1, 2, -37)).Length(), 1e-4f);
    EXPECT_LT((icon.PointTransform(POINT3D(0, 0, 1)) - POINT3D(1, 42, 3)).Length(), 1e-4f);

    const auto isShown = [&](e3_NODE* cameraNode) {
        e3_HITTEST pick;
        pick.viewport = &view;
        pick.testNode = cameraNode;
        pick.ray = {{1.3, 2.2, 100}, {0, 0, -1}};
        const bool isHit = lookout->HitTest(&pick, &place);
        EXPECT_EQ(lookout->PreRender(&view, cameraNode, &place, prepare, nullptr), isHit);
        return isHit;
    };
    EXPECT_TRUE(isShown(node.get()));
    EXPECT_FALSE(isShown(camera));
    node->flags |= e3_FLAG_AUXILIARY;
    EXPECT_FALSE(isShown(node.get()));
}

TEST_F(IconScene, KeepsRoomForIconsInTheView)
{
    scene->bounds = {{0, 0, 0}, {24, 12, 6}};
    const e3_PTR<LIGHT3D> light(new LIGHT3D(scene));
    const e3_PTR<CAMERA3D> lookout(new CAMERA3D(scene));
    MATRIX3D world;
    world.SetTranslate(POINT3D(100, 0, 0));
    BOX3D box;
    scene->GetLightBounds(&world, light.get(), box);
    EXPECT_EQ(box, (BOX3D{{99, -1, -1}, {101, 1, 1}}));
    scene->GetCameraBounds(&world, lookout.get(), box);
    EXPECT_EQ(box, (BOX3D{{97, -3, -3}, {103, 3, 3}}));
}

TEST_F(IconScene, PaintsYellowBalls)
{
    const POINT3D place(1, 2, 3);
    view.PaintBall(&place, nullptr);
    ASSERT_EQ(driver->polygons.size(), 168u);
    EXPECT_GT(driver->polygons[0].colors[0].x, 0.5f);
    EXPECT_EQ(driver->polygons[0].colors[0].z, 0);
    EXPECT_EQ(driver->polygons[0].matrix.PointTransform(POINT3D(1, 0, 0)), POINT3D(4, 2, 3));
}
