/*
 * Checks that the geometry cache of a mesh holds the parts a request asks for, that these parts
 * fit one another, and that a change drops the ones it makes stale. The fixture puts a grey unit
 * cube before a test lens; the tests send request bits through Update, then read the arrays and
 * flags of the cube. Update answers 1 when the parts are there, 0 when nothing was built and -1
 * when a context interrupted it. Successive calls in a test work on the same cache, so their order
 * matters.
 */
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "TestContext.h"
#include "TestObject.h"
#include "TestScene.h"
#include "TestView.h"

#include <cmath>
#include <gmock/gmock.h>

namespace
{

class GeometryCache : public testing::Test
{
protected:
    // The base colour 0.5 turns up as 127 in the tests, as 0.5 * 255 = 127.5 is cut off. The byte
    // setting has to be 0, since 1 adds 0x400000 to what the solid mode needs.
    GeometryCache()
    {
        cube = MakeCube(scene.get());
        material->litBase = {0.5f, 0.5f, 0.5f};
        cube->material = material.get();
        scene->render->byteSettings[1] = 0;
        viewport.testLens.eye = {0, 0, 10};
        viewport.testLens.target = {0, 0, 0};
    }

    E3RESULT Update(uint32_t request, e3_CONTEXT* context = nullptr)
    {
        return cube->UpdateGeometryCache(request, nullptr, &viewport, context);
    }

    // Members are destroyed in reverse order, so the engine outlives the scene, the material and
    // the cube.
    RunningEngine engine;
    e3_PTR<TestScene> scene{new TestScene};
    e3_PTR<MATERIAL3D> material{new MATERIAL3D(scene.get())};
    e3_PTR<TOBJ3D> cube;
    TestViewport viewport;
};

TEST_F(GeometryCache, NeedsOfEachModeAreItsOwn)
{
    struct CASE {
        uint32_t mode, request, expected;
    };
    constexpr uint32_t GPU = e3_CACHE_DRIVERLIGHTS, SHINY = e3_CACHE_HIGHLIGHTS,
                       SMOOTH = e3_CACHE_SMOOTH;
    // A mode needs other parts under another request: for mode 4 the lights of the driver take
    // 0x20 away (0x620 to 0x600), for mode 8 highlights add 4 (0xE23 to 0xE27).
    const CASE cases[] = {
        {0, 0, 0},
        {1, 0, 0x600},
        {4, 0, 0x620},
        {4, GPU, 0x600},
        {5, SHINY, 0x1FB1},
        {6, 0, 0x629},
        {7, SHINY, 0xE2F},
        {8, 0, 0xE23},
        {8, SHINY, 0xE27},
        {8, SMOOTH | e3_CACHE_DRAWING, 0x16B1},
        {8, SMOOTH | GPU | SHINY, 0x1611},
        {10, SMOOTH, 0x16B9},
        {12, GPU, 0x2006E09},
        {12, 0, 0x2006E2B},
        {13, SMOOTH, 0x7EB9},
        {14, SMOOTH | SHINY, 0x1007EF9},
        {15, 0, 0x2000E2B},
        {RENDER_MODE_COUNT, 0, 0},
        {RENDER_MODE_ILLUSTRATION_LINES, 0, 0},
        {RENDER_MODE_OUTLINE_LINES, SMOOTH, 0x1007ED9},
        {RENDER_MODE_SORTED_SHADED_ILLUSTRATION, SMOOTH, 0x1007EF9},
    };
    for (const CASE& c : cases)
        EXPECT_EQ(cube->GetRequiredCache(RENDER_MODE(c.mode), c.request), c.expected)
            << c.mode << std::hex << " gives "
            << cube->GetRequiredCache(RENDER_MODE(c.mode), c.request);
    scene->render->byteSettings[1] = 1;
    EXPECT_EQ(cube->GetRequiredCache(RENDER_MODE_SOLID, 0), 0x400E23u);
    const e3_PTR<TOBJ3D> empty(new TOBJ3D(scene.get()));
    EXPECT_EQ(empty->GetRequiredCache(RENDER_MODE_SOLID, 0), 0u);
    EXPECT_EQ(empty->UpdateGeometryCache(e3_CACHE_TRIANGLES, nullptr, nullptr, nullptr), 0);
}

TEST_F(GeometryCache, KeepsTriangleNormalsOnlyWhenAskedTo)
{
    constexpr uint32_t SMOOTH =
        e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES | e3_CACHE_VERTEXNORMALS;
    EXPECT_EQ(Update(SMOOTH), 1);
    // Each of the 8 points lies in three faces with different normals and takes a render vertex
    // for each: 6 faces * 4 corners = 24.
    EXPECT_EQ(cube->rvcount, 24u);
    EXPECT_FALSE(cube->trinormals);
    EXPECT_EQ(Update(SMOOTH | e3_CACHE_TRIANGLENORMALS), 1);
    EXPECT_TRUE(cube->trinormals);

    // Normals of points that have moved since must not be used again.
    for (uint32_t i = 0; i < cube->pointcount; ++i)
        std::swap(cube->points[i].x, cube->points[i].y);
    // The points were written directly, so the mesh has to be told. Swapping x and y mirrors the
    // cube and reverses its winding: the first face had the normal (0, 0, -1) and must now have
    // (0, 0, 1).
    cube->Update(e3_CHANGE_POINTS);
    EXPECT_EQ(Update(SMOOTH), 1);
    EXPECT_EQ(*cube->rverts[cube->tris[0].rv[0]].normal, POINT3D(0, 0, 1));
}

TEST_F(GeometryCache, MakesRenderVerticesForNewTriangles)
{
    constexpr uint32_t SMOOTH =
        e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES | e3_CACHE_VERTEXNORMALS;
    Update(SMOOTH);
    // The indices in rv belong to the triangles and go with them. If the old render vertices still
    // counted as complete, the new triangles would get no indices of their own.
    cube->DestroyGeometryCache(e3_CACHE_TRIANGLES);
    Update(SMOOTH);
    EXPECT_NE(cube->tris[0].rv[0], cube->tris[0].rv[1]);
}

TEST_F(GeometryCache, PartsThatCameBeforeTheTrianglesFitThem)
{
    // There are no triangles yet that these parts could refer to. The next request brings them,
    // and the normals must then be right for all 12, two per quad.
    EXPECT_EQ(Update(e3_CACHE_TRIANGLENORMALS | e3_CACHE_VERTEXCOLORS), 1);
    EXPECT_EQ(Update(e3_CACHE_TRIANGLES | e3_CACHE_TRIANGLENORMALS | e3_CACHE_VISIBILITY |
                     e3_CACHE_SCREENPOINTS),
              1);
    for (uint32_t triangle = 0; triangle < 12; ++triangle)
        EXPECT_EQ(cube->trinormals[triangle], cube->CalcTriangleNormal(triangle, nullptr));
    EXPECT_TRUE(cube->pverts) << "points know nothing of triangles";
}

TEST_F(GeometryCache, ColoursFitTheModeThatAsksForThem)
{
    constexpr uint32_t FACETS =
        e3_CACHE_TRIANGLES | e3_CACHE_TRIANGLENORMALS | e3_CACHE_FACETCOLORS;
    scene->colors[SCENE_COLOR_BACKGROUND] = 0x030201;
    EXPECT_EQ(Update(FACETS), 1);
    EXPECT_EQ(cube->facetcolors[0].base[0], 127);
    EXPECT_FALSE(cube->facetbackcolors);
    EXPECT_EQ(Update(FACETS | e3_CACHE_FLATBACKGROUND), 1);
    EXPECT_THAT(cube->facetcolors[11].shown, testing::ElementsAre(1, 2, 3));
    // Only the request has changed, not the mesh. Colours made for the flat background must not
    // pass for two-sided ones, so both sides are checked for the material's 127.
    EXPECT_EQ(Update(FACETS | e3_CACHE_TWOSIDED), 1);
    EXPECT_EQ(cube->facetcolors[0].base[0], 127);
    EXPECT_EQ(cube->facetbackcolors[0].base[0], 127);
}

// Such as those that a file leaves until the mesh is post-processed.
TEST_F(GeometryCache, FacesWithoutAMaterialHaveTheDefaultOne)
{
    // 0.2 * 255 = 51 tells the default material from the cube's own, which would give 127.
    scene->defaultMaterial->litBase = {0.2f, 0.2f, 0.2f};
    cube->CreateFaceMaterials();
    // A small number in place of a pointer: following it would crash, so it has to be recognised
    // before it is used.
    cube->facematerials[0] = reinterpret_cast<e3_MATERIAL*>(7);
    EXPECT_EQ(Update(e3_CACHE_TRIANGLES | e3_CACHE_TRIANGLENORMALS | e3_CACHE_FACETCOLORS), 1);
    EXPECT_EQ(cube->facetcolors[0].base[0], 51);
    EXPECT_EQ(Update(e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES | e3_CACHE_VERTEXNORMALS |
                     e3_CACHE_VERTEXCOLORS),
              1);
    EXPECT_EQ(cube->rvcolors[0].material, scene->defaultMaterial);
}

TEST_F(GeometryCache, MaterialsGiveWayToTheirReplacements)
{
    const e3_PTR<MATERIAL3D> other(new MATERIAL3D(scene.get()));
    cube->CreateFaceMaterials();
    std::fill_n(cube->facematerials, 6, other.get());
    cube->facematerials[3] = material.get();
    // The clone shares the face materials, so ReplaceMaterials has to give the cube a list of its
    // own before it writes. Its count starts at 1, which therefore means that nothing was
    // replaced.
    const e3_PTR<TOBJ3D> clone(cube->Clone(e3_CLONE_SHARE));
    EXPECT_EQ(cube->ReplaceMaterials(), 1);
    material->replacement = other.get();
    EXPECT_EQ(cube->ReplaceMaterials(), 3) << "one, the mesh's own and that of a face";
    EXPECT_EQ(cube->material, other.get());
    EXPECT_EQ(cube->facematerials[3], other.get());
    EXPECT_EQ(clone->facematerials[3], material.get());
}

TEST_F(GeometryCache, ColoursWaitWhenTheFrameIsInterrupted)
{
    constexpr uint32_t COLORS = e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES |
                                e3_CACHE_VERTEXNORMALS | e3_CACHE_VERTEXCOLORS;
    TestContext context;
    context.interruptFlags = e3_INTERRUPT_CANCEL | e3_INTERRUPT_STOP;
    // Unfinished colours must not count as valid, or the next call would skip them. The last of
    // the 24 vertices shows that it finishes the work.
    EXPECT_EQ(Update(COLORS, &context), -1);
    EXPECT_EQ(Update(COLORS), 1);
    EXPECT_EQ(cube->rvcolors[23].color.base[0], 127);
    EXPECT_EQ(cube->rvcolors[23].material, material.get());
}

TEST_F(GeometryCache, TellsWhatChangedSinceTheLastView)
{
    MATRIX3D world;
    // Other than the name suggests, the answer tells what changed: 0 for nothing, 2 for the camera
    // alone, and 3 when the object moved or no view is remembered yet.
    const auto changes = [&] { return cube->IsWorldCameraCacheValid(&world, &viewport.testLens); };
    EXPECT_EQ(changes(), 3);
    EXPECT_TRUE(cube->CheckMatrixCache(&viewport, &world));
    EXPECT_EQ(changes(), 0);
    EXPECT_FALSE(cube->CheckMatrixCache(&viewport, &world));
    world.m[3][0] = 5e-7;
    EXPECT_EQ(changes(), 0);
    world.m[3][0] = 2e-6;
    EXPECT_EQ(changes(), 3);
    // Asking doesn't store the matrix, CheckMatrixCache does. Back at 0 it equals the remembered
    // one, so just the lens differs.
    world.m[3][0] = 0;
    viewport.testLens.key.widthF = 7;
    EXPECT_EQ(changes(), 2);

    // A camera keeps the normals, a moved object doesn't.
    Update(e3_CACHE_TRIANGLES | e3_CACHE_TRIANGLENORMALS);
    cube->CheckMatrixCache(&viewport, &world);
    EXPECT_TRUE(cube->cacheflags & e3_CACHE_TRIANGLENORMALS);
    world.m[3][0] = 1;
    cube->CheckMatrixCache(&viewport, &world);
    EXPECT_FALSE(cube->cacheflags & e3_CACHE_TRIANGLENORMALS);
}

// It tells all nodes that show the mesh, so the time would grow with the square of their number.
TEST_F(GeometryCache, OfPartsThatShareAMeshIsFlushedOnce)
{
    struct SHARED : TestObject {
        bool FlushGeometryCache(uint32_t) override { return ++flushes; }
        int flushes = 0;
    };
    const e3_PTR<SHARED> shared(new SHARED);
    for (int i = 0; i < 3; ++i)
        scene->CreateChild(0, nullptr, nullptr)->SetObject(shared.get());
    shared->flushes = 0;
    scene->FlushGeometryCache(e3_CACHE_ONLIGHT);
    EXPECT_EQ(shared->flushes, 1);
}

TEST_F(GeometryCache, FindsOutlines)
{
    constexpr uint32_t OUTLINES = e3_CACHE_TRIANGLES | e3_CACHE_EDGES | e3_CACHE_TRIANGLENORMALS |
                                  e3_CACHE_SILHOUETTE | e3_CACHE_CREASES;
    const auto count = [&](uint8_t flag) {
        int edges = 0;
        for (uint32_t i = 0; i < cube->edgecount; ++i)
            edges += (cube->edges[i].flags & flag) != 0;
        return edges;
    };
    // From this corner three faces are seen, and their outline is a hexagon of 6 edges. The 18
    // edges are the 12 of the cube and one diagonal in each of the 6 quads; a diagonal lies in a
    // flat face and is no crease.
    viewport.testLens.eye = {10, 10, 10};
    EXPECT_EQ(Update(OUTLINES), 1);
    EXPECT_EQ(cube->edgecount, 18u);
    EXPECT_EQ(count(REDGE_CREASE), 12);
    EXPECT_EQ(count(REDGE_SILHOUETTE), 6);
    for (uint32_t t = 0; t < cube->tricount; ++t)
        EXPECT_EQ(bool(cube->tris[t].flags & RTRI_FACING),
                  cube->trinormals[t].x + cube->trinormals[t].y + cube->trinormals[t].z > 0);

    // The faces meet at 90 degrees, so with a limit of 91 no edge is a crease. Writing the angle
    // doesn't touch the cache, hence the flush.
    scene->render->outlineAngle = 91;
    cube->FlushGeometryCache(e3_CACHE_CREASES);
    Update(OUTLINES);
    EXPECT_EQ(count(REDGE_CREASE), 0);

    // A border is always an outline.
    const e3_PTR<TOBJ3D> triangle =
        MakeMesh(scene.get(), {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
    triangle->UpdateGeometryCache(OUTLINES, nullptr, &viewport, nullptr);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(triangle->edges[i].flags, REDGE_CREASE | REDGE_SILHOUETTE);
}

TEST_F(GeometryCache, BuildsNothingForAMeshOutOfView)
{
    cube->renderstate |= CLIP_OUTSIDE;
    constexpr uint32_t REQUEST = e3_CACHE_VISIBILITY | e3_CACHE_TRIANGLES;
    // Being out of view matters only with the drawing flag. The same request without it builds the
    // triangles.
    EXPECT_EQ(Update(REQUEST | e3_CACHE_DRAWING), 0);
    EXPECT_FALSE(cube->tris);
    EXPECT_EQ(Update(REQUEST), 1);
    EXPECT_TRUE(cube->tris);
}

} // namespace
