// Frames of the renderer, from the scene to pixels in memory, with a camera that moves: a million
// small triangles, and 20,000 large ones that lie in some 146 layers.
#include "common/Random15.h"
#include "tests/fixtures/RunningEngine.h"
#include "Torus.h"

#include <benchmark/benchmark.h>
#include <cmath>

namespace
{

constexpr int WIDTH = 1280, HEIGHT = 800;

// The values are the benchmark's argument, and DenseRange runs from the first to the last, so they
// must stay consecutive.
enum SURFACE { PLAIN, TEXTURED, TRANSLUCENT };

// 707 * 707 quads are 499,849, or 999,698 triangles.
e3_PTR<TOBJ3D> MakeSmallTriangles(TSCENE3D* scene) { return MakeTorus(scene, 707); }

// Some 12,000 pixels each, in random order of depth.
e3_PTR<TOBJ3D> MakeLargeTriangles(TSCENE3D* scene)
{
    constexpr uint32_t COUNT = 20'000;
    e3_PTR<TOBJ3D> mesh(new TOBJ3D(scene));
    mesh->CreatePoints(3 * COUNT, false);
    mesh->CreateFaces(COUNT, 3, false);
    Random15 random;
    // A draw of 0 gives -limit, 16384 gives 0 and 32767 just under limit.
    const auto within = [&](float limit) { return (float(random()) / 16384 - 1) * limit; };
    for (uint32_t i = 0; i < COUNT; ++i) {
        const POINT3D middle(within(4.8f), within(3), within(3));
        for (uint32_t k = 0; k < 3; ++k) {
            // The corners spread far less in z than in x and y, so the triangles lie nearly flat
            // across the z axis. No two share a point.
            mesh->points[3 * i + k] = middle + POINT3D(within(1.5f), within(1.5f), within(0.3f));
            mesh->faces[i][k] = 3 * i + k;
        }
    }
    return mesh;
}

e3_PTR<TPicture> MakeChequers()
{
    constexpr int SIDE = 512;
    e3_PTR<TPicture> picture(new TPicture(SIDE, SIDE, 0));
    for (int y = 0; y < SIDE; ++y)
        for (int x = 0; x < SIDE; ++x)
            picture->_SetPixel(x, y, (x / 32 + y / 32) % 2 ? 0xE6E6E6 : 0x787878);
    return picture;
}

template<e3_PTR<TOBJ3D> make(TSCENE3D*)> void Paint(benchmark::State& state)
{
    // Declared first, so it ends last, after the scene and the mesh.
    const RunningEngine engine;
    const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
    scene->render->gridMode = GRID_MODE_OFF;
    scene->SetLight(LIGHT_SCHEME_CAD);
    e3_VIEWPORT* const viewport = scene->CreateViewport(nullptr, WIDTH, HEIGHT, e3_VIEWPORT_MODEL);
    scene->ChooseDriver(nullptr, E3_DEFAULTDRIVER);
    scene->OnDriverChanged();
    scene->SetViewSize(viewport, WIDTH, HEIGHT, true);

    const e3_PTR<TOBJ3D> mesh = make(scene.get());
    MATERIAL3D* const material = scene->CreateMaterial(0);
    if (state.range(0) == TEXTURED) {
        mesh->CreateTPoints(mesh->pointcount, false);
        // The texture is laid on along the z axis, as x and y serve as its coordinates.
        for (uint32_t i = 0; i < mesh->pointcount; ++i)
            mesh->texpoints[i] = {mesh->points[i].x, mesh->points[i].y};
        mesh->CreateDefTFaces();
        scene->ReplaceTexture2(material, MakeChequers().get(), MAP_DIFFUSE);
    }
    mesh->SetMaterial(material);
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(mesh.get());
    if (state.range(0) == TRANSLUCENT)
        node->opacity = 0.5f;
    scene->PostProcess(nullptr);

    auto* const camera = static_cast<e3_CAMERA*>(viewport->cameraNode->CastObject(e3_TYPE_CAMERA));
    const POINT3D target(0, 0, 0);
    camera->SetTarget(&target);
    float angle = 0;
    const auto paint = [&] {
        // The eye circles the y axis at a height of 2.4 and a radius of 12. With 0.02 radians a
        // frame, a full turn takes about 314 frames, so successive frames differ.
        const POINT3D eye = POINT3D(std::sin(angle), 0.2f, std::cos(angle)) * 12;
        angle += 0.02f;
        camera->SetOrg(&eye);
        scene->UpdateScreen(SCREEN_VIEWCHANGED, viewport);
        return scene->Render(viewport, nullptr, nullptr, nullptr, SCENE_RENDER_FORCE);
    };
    // The first frame is painted outside the timing, which keeps one-time work out of the result
    // and shows whether anything is drawn at all. After an error the loop below doesn't run.
    if (paint() != 1)
        state.SkipWithError("nothing was painted");
    for (auto _ : state)
        paint();
    // The driver is let go while the scene and the engine still exist.
    scene->ChooseDriver(nullptr, nullptr);
}

} // namespace

// One run for each surface. CPU time is that of the whole process, so threads of the renderer
// count, while the wall clock decides how many frames are run.
BENCHMARK(Paint<MakeSmallTriangles>)
    ->ArgName("surface")
    ->DenseRange(PLAIN, TRANSLUCENT)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();
BENCHMARK(Paint<MakeLargeTriangles>)
    ->ArgName("surface")
    ->DenseRange(PLAIN, TRANSLUCENT)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();
