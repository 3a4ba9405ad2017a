#include "MakeMesh.h"
#include "RunningEngine.h"
#include "TestDriver.h"
#include "TestScene.h"
#include "TestView.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

// Notes which triangles are drawn, and how.
class MeshDriver : public TestDriver
{
public:
    int DrawMesh(TOBJ3D*, RENDER_SPEC& spec) override
    {
        return Note("surface", spec.mode, spec.first, spec.count);
    }
    int DrawMeshClipped(TOBJ3D*, RENDER_SPEC& spec) override
    {
        return Note("clipped surface", spec.mode, spec.first, spec.count);
    }
    int DrawMeshEdges(TOBJ3D*, uint32_t color, uint32_t flags) override
    {
        return Note("edges", color, flags);
    }

private:
    template<class... Values> int Note(std::string call, Values... values)
    {
        ((call += ' ' + std::to_string(values)), ...);
        calls.push_back(call);
        return 1;
    }
};

class MeshRender : public testing::Test
{
protected:
    MeshRender()
    {
        cube = MakeCube(scene.get());
        cube->material = material.get();
        node = scene->CreateChild(0, nullptr, nullptr);
        node->SetObject(cube.get());
        node->wireColor = 7;
        viewport.driver = driver.get();
        scene->colors[SCENE_COLOR_ILLUSTRATIONLINES] = 29;
        scene->colors[SCENE_COLOR_SHADEDILLUSTRATIONLINES] = 31;
    }
    ~MeshRender() override { viewport.driver = nullptr; }

    // What the passes of one frame draw, without the model matrix around it.
    struct FRAME {
        std::vector<std::string> main, sorted;
        float laterOpacity;
    };
    FRAME Draw(RENDER_MODE mode, RENDER_MODE limit = RENDER_MODE_DEFAULT, uint16_t clip = 0)
    {
        node->renderMode = mode;
        const MATRIX3D world;
        RENDER_SPEC2 spec;
        spec.mode = limit;
        spec.clip = clip;
        spec.laterOpacity = 1;
        EXPECT_EQ(cube->PreRender(&viewport, node, &world, spec, nullptr), 1);
        const RENDER_MODE later = spec.later;
        FRAME frame{{}, {}, spec.laterOpacity};
        spec.pass = RENDER_PASS_MAIN;
        cube->Render(&viewport, node, &world, spec, nullptr);
        frame.main = Take();
        if (later) {
            spec.pass = RENDER_PASS_SORTED;
            spec.mode = later;
            cube->Render(&viewport, node, &world, spec, nullptr);
            frame.sorted = Take();
        }
        return frame;
    }

    std::vector<std::string> Take()
    {
        std::vector<std::string> calls = std::exchange(driver->calls, {});
        EXPECT_EQ(calls.front(), "SetModelMatrix");
        EXPECT_EQ(calls.back(), "EndModelMatrix");
        return {calls.begin() + 1, calls.end() - 1};
    }

    RunningEngine engine;
    e3_PTR<TestScene> scene{new TestScene};
    e3_PTR<MATERIAL3D> material{new MATERIAL3D(scene.get())};
    e3_PTR<TOBJ3D> cube;
    e3_PTR<MeshDriver> driver{new MeshDriver};
    TestViewport viewport;
    e3_NODE* node = nullptr;
};

TEST_F(MeshRender, DrawsEachModeInItsOwnWay)
{
    struct CASE {
        RENDER_MODE mode;
        std::vector<std::string> main, sorted;
    };
    const CASE cases[] = {
        {RENDER_MODE_VERTICES, {"DrawMeshPoints"}, {}},
        {RENDER_MODE_SHADED_VERTICES, {"DrawMeshShadedPoints"}, {}},
        {RENDER_MODE_WIREFRAME, {"edges 7 32"}, {}},
        {RENDER_MODE_SHADED_WIREFRAME, {"edges 7 33"}, {}},
        {RENDER_MODE_SOLID, {"surface 8 0 12"}, {}},
        {RENDER_MODE_TRANSPARENT, {}, {"surface 8 0 12"}},
        {RENDER_MODE_SOLID_WIREFRAME, {"surface 8 0 12", "edges 7 32"}, {}},
        {RENDER_MODE_TRANSPARENT_WIREFRAME, {"edges 7 32"}, {"surface 8 0 12"}},
        {RENDER_MODE_ILLUSTRATION, {"surface 12 0 12", "edges 29 56"}, {}},
        {RENDER_MODE_SOLID_OUTLINE, {"surface 13 0 12", "edges 31 56"}, {}},
        {RENDER_MODE_SHADED_ILLUSTRATION, {"surface 14 0 12", "edges 31 56"}, {}},
        {RENDER_MODE_HIDDEN_WIREFRAME, {"surface 15 0 12", "edges 29 40"}, {}},
    };
    for (const CASE& c : cases) {
        SCOPED_TRACE(c.mode);
        const FRAME frame = Draw(c.mode);
        EXPECT_EQ(frame.main, c.main);
        EXPECT_EQ(frame.sorted, c.sorted);
    }
    EXPECT_EQ(scene->render->outlineWidth, 1.4f) << "wireframes leave the width as it was";
    EXPECT_THAT(Draw(RENDER_MODE_SOLID_WIREFRAME, RENDER_MODE_WIREFRAME).main,
                ElementsAre("edges 7 32"));
}

TEST_F(MeshRender, LeavesTranslucentNodesToTheSortedPass)
{
    node->opacity = 0.5f;
    FRAME frame = Draw(RENDER_MODE_SOLID);
    EXPECT_THAT(frame.main, IsEmpty());
    EXPECT_THAT(frame.sorted, ElementsAre("surface 8 0 12"));
    EXPECT_EQ(frame.laterOpacity, 0.5f);

    scene->render->switches |= RENDER_SWITCH_NOTRANSPARENCY;
    EXPECT_THAT(Draw(RENDER_MODE_SOLID).main, ElementsAre("surface 8 0 12"));

    // The selected node becomes a ghost.
    scene->render->drawOptions |= RENDER_DRAW_GHOST;
    node->flags |= e3_FLAG_SELECTED;
    frame = Draw(RENDER_MODE_SHADED_ILLUSTRATION);
    EXPECT_THAT(frame.main, ElementsAre("edges 31 56"));
    EXPECT_THAT(frame.sorted, ElementsAre("surface 14 0 12"));
    EXPECT_EQ(frame.laterOpacity, 0.25f);
}

TEST_F(MeshRender, DrawsOpaqueTrianglesBeforeTransparentOnes)
{
    const e3_PTR<MATERIAL3D> glass(new MATERIAL3D(scene.get()));
    glass->opacity = 0.5f;
    glass->Update(0);
    cube->CreateFaceMaterials();
    std::fill_n(cube->facematerials, 6, material.get());
    cube->facematerials[0] = cube->facematerials[3] = glass.get();
    cube->Update(e3_CHANGE_MATERIALS);
    const FRAME frame = Draw(RENDER_MODE_SOLID);
    EXPECT_THAT(frame.main, ElementsAre("surface 8 0 8"));
    EXPECT_THAT(frame.sorted, ElementsAre("surface 8 8 4"));
    for (uint32_t t = 8; t < 12; ++t)
        EXPECT_EQ(cube->facematerials[cube->tris[t].face], glass.get());

    cube->DeleteItem(e3_ITEM_FACES);
    EXPECT_THAT(Draw(RENDER_MODE_SOLID).main, IsEmpty());
}

TEST_F(MeshRender, KeepsWhatTheSortedPassNeedsWhileOthersShowTheSameMesh)
{
    const MATRIX3D world;
    node->renderMode = RENDER_MODE_TRANSPARENT;
    RENDER_SPEC2 spec, besides;
    cube->PreRender(&viewport, node, &world, spec, nullptr);
    e3_NODE* const other = scene->CreateChild(0, nullptr, nullptr);
    other->SetObject(cube.get());
    other->renderMode = RENDER_MODE_ILLUSTRATION;
    cube->PreRender(&viewport, other, &world, besides, nullptr);
    spec.pass = RENDER_PASS_SORTED;
    spec.mode = spec.later;
    cube->Render(&viewport, node, &world, spec, nullptr);
    EXPECT_TRUE(cube->rvcolors);
    EXPECT_TRUE(cube->rvbackcolors);
}

TEST_F(MeshRender, ClipsWhatReachesOutOfTheView)
{
    EXPECT_THAT(Draw(RENDER_MODE_SOLID, RENDER_MODE_DEFAULT, 0x8010).main,
                ElementsAre("clipped surface 8 0 12"));
    cube->DestroyGeometryCache(e3_CACHE_ALL);
    driver->caps[DRIVER_CAPS_TRANSFORM] = 1;
    scene->driver = driver.get();
    EXPECT_THAT(Draw(RENDER_MODE_SOLID, RENDER_MODE_DEFAULT, 0x8010).main,
                ElementsAre("surface 8 0 12"));
    EXPECT_FALSE(cube->rvcolors) << "such a driver lights the mesh itself";
}

TEST_F(MeshRender, MasksIllustrationsWithTheBackground)
{
    driver->caps[DRIVER_CAPS_TRANSFORM] = driver->caps[DRIVER_CAPS_SURFACEOFFSET] = 1;
    scene->driver = driver.get();
    EXPECT_THAT(Draw(RENDER_MODE_ILLUSTRATION).main,
                ElementsAre("AdjustLevel", "surface 12 0 12", "AdjustLevel", "edges 29 48"));
    EXPECT_EQ(cube->material, material.get());
}

TEST_F(MeshRender, ShowsMoreOfSelectedNodes)
{
    node->flags |= e3_FLAG_SELECTED;
    scene->render->drawOptions |= RENDER_DRAW_WIREFRAME | RENDER_DRAW_VERTICES;
    cube->meshopts |= e3_MESHOPT_OUTLINE;
    EXPECT_THAT(Draw(RENDER_MODE_SOLID).main,
                ElementsAre("surface 8 0 12", "edges 7 32", "DrawMeshPoints", "edges 29 4"));
    scene->render->drawOptions = 0;
    EXPECT_THAT(Draw(RENDER_MODE_SOLID).main, ElementsAre("edges 29 4"));
}

TEST_F(MeshRender, DrawsNormalsAndTangentsAsLines)
{
    scene->bounds = {{0, 0, 0}, {10, 1, 1}};
    cube->UpdateGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES | e3_CACHE_VERTEXNORMALS,
                              nullptr, &viewport, nullptr);
    cube->RenderNormals(&viewport, nullptr);
    ASSERT_EQ(driver->lines.size(), 24u);
    EXPECT_NEAR((driver->lines[0].b - driver->lines[0].a).Length(), 0.5f, 1e-6);

    // A file may bring tangents for another number of triangles.
    driver->lines.clear();
    MESHITEMINFO info;
    info.id = e3_ITEM_TANGENTS;
    info.flags = e3_ITEMFLAG_COUNTED;
    info.elemsize = sizeof(RTriTangent);
    info.count = 3;
    ASSERT_TRUE(cube->CreateItem(&info, false));
    cube->RenderTangents(&viewport, nullptr);
    EXPECT_THAT(driver->lines, IsEmpty());
    cube->CreateTPoints(8, false);
    cube->CreateDefTFaces();
    cube->UpdateGeometryCache(e3_CACHE_TRIANGLES, nullptr, &viewport, nullptr);
    ASSERT_TRUE(cube->CalcBumpTangents(0, nullptr, nullptr));
    cube->RenderTangents(&viewport, nullptr);
    EXPECT_EQ(driver->lines.size(), 24u);
}

TEST_F(MeshRender, TangentsFollowTheTexture)
{
    const POINT2D uv[] = {{0, 0}, {1, 0}, {0, 1}};
    const POINT3D points[] = {{0, 0, 0}, {2, 0, 0}, {0, 3, 0}};
    POINT3D tangent, binormal;
    ComputeBumpVectors(uv, points, &tangent, &binormal);
    EXPECT_EQ(tangent, POINT3D(1, 0, 0));
    EXPECT_EQ(binormal, POINT3D(0, 1, 0));

    EXPECT_FALSE(cube->CalcBumpTangents(0, nullptr, nullptr)) << "there is no texture yet";
    cube->CreateTPoints(8, false);
    for (int i = 0; i < 8; ++i)
        cube->texpoints[i] = {cube->points[i].x, cube->points[i].y};
    cube->CreateDefTFaces();
    cube->Tesselate(nullptr);
    EXPECT_FALSE(cube->CalcBumpTangents(1, nullptr, nullptr)) << "nor is there a bump map";
    ASSERT_TRUE(cube->CalcBumpTangents(0, nullptr, nullptr));
    EXPECT_EQ(cube->cacheitem[2].tangent, POINT3D(1, 0, 0)); // the side that faces up
    EXPECT_EQ(cube->cacheitem[2].binormal, POINT3D(0, 1, 0));

    cube->texfaces[1][0] = 0xFFFFFFFF; // leads nowhere, and so to (0, 0), where it led before
    ASSERT_TRUE(cube->CalcBumpTangents(0, nullptr, nullptr));
    EXPECT_EQ(cube->cacheitem[2].tangent, POINT3D(1, 0, 0));
}

} // namespace
