// What a mouse move of the measure tool costs: the hit, and the edge or circle there. The argument
// is the number of triangles. First is the move that finds a mesh for the first time.
#include "common/Random15.h"
#include "tests/fixtures/RunningEngine.h"
#include "Tools/V4CSnapObserver.h"
#include "Torus.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <cmath>
#include <numbers>

namespace
{

// Times mouse moves over a single mesh: a hit test at a random pixel, followed by the snap test at
// the point that was hit. View holds the scene, a fixed camera and the mesh that a passed function
// makes. Moves measures repeated moves over an unchanged mesh, while First gives the mesh a new
// revision after each success, so that the next iteration meets it as new. The observer's empty
// overrides exist only so that there is an object to pass to the snap test.
class Observer : public V4CSnapObserver
{
public:
    Observer() : V4CSnapObserver(nullptr) {}
    void MouseEvent(long, long, unsigned long) override {}
    void ToolEvent(const wchar_t*) override {}
};

class View
{
public:
    explicit View(e3_PTR<TOBJ3D> (*make)(TSCENE3D*, uint32_t), uint32_t triangles)
    {
        viewport = scene->CreateViewport(nullptr, 800, 800, e3_VIEWPORT_MODEL);
        scene->SetViewSize(nullptr, 800, 800, true);
        mesh = make(scene, triangles);
        scene->CreateChild(0, nullptr, nullptr)->SetObject(mesh);
        // Done here so that the timed moves don't pay for triangles and bounds.
        mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_BOUNDS, nullptr, nullptr, nullptr);
        auto* const camera =
            static_cast<e3_CAMERA*>(viewport->cameraNode->CastObject(e3_TYPE_CAMERA));
        const POINT3D eye{0, 0, 15}, target{0, 0, 0}, up{0, 1, 0};
        camera->SetOrg(&eye);
        camera->SetTarget(&target);
        camera->SetUp(&up);
    }
    // The body runs before the members are released, so the scene is still there to delete its
    // viewport.
    ~View() { scene->DeleteViewport(viewport, true); }

    bool Move(int spread = 800) // pixels around the middle
    {
        e3_HITTEST pick;
        pick.flags = e3_HIT_RENDERABLES | e3_HIT_TOLERANCE;
        // A spread of 800 covers pixels 0 to 799, a spread of 60 covers 370 to 429. It must be
        // above 0 because of the modulo.
        pick.x = float(400 - spread / 2 + random() % spread);
        pick.y = float(400 - spread / 2 + random() % spread);
        pick.tolerance = 20;
        e3_NODE* const node = scene->GetObjectFromPoint(&pick);
        // The snap test needs the ray and the hit that the search has left in pick, so it runs
        // only when a node was found.
        return node && V4CSnap::InferenceTest(&pick.ray, 0.2f, &pick.hit, node, &observer, false);
    }

    e3_PTR<TOBJ3D> mesh;

private:
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_VIEWPORT* viewport;
    Observer observer;
    Random15 random;
};

e3_PTR<TOBJ3D> MakeRound(TSCENE3D* scene, uint32_t triangles)
{
    // Two triangles make a quad, and the side is the root of the quads, cut to a whole number:
    // 1,000,000 gives 707.
    return MakeTorus(scene, uint32_t(std::sqrt(triangles / 2)));
}

// A pleated disc: sharp folds that all meet in its middle.
e3_PTR<TOBJ3D> MakeFolds(TSCENE3D* scene, uint32_t triangles)
{
    constexpr double RADIUS = 5;
    const double step = 2 * std::numbers::pi / triangles;
    const e3_PTR<TOBJ3D> mesh = e3Take(new TOBJ3D(scene));
    mesh->CreatePoints(triangles + 1, false);
    mesh->CreateFaces(triangles, 3, false);
    mesh->points[triangles] = {};
    for (uint32_t i = 0; i < triangles; ++i) {
        // The rim goes up and down by as much as neighbouring points lie apart, so the folds are
        // equally sharp for any count. The count must be even, or the last and the first point
        // would both be low and leave a flat piece.
        const double height = i % 2 ? step : -step;
        mesh->points[i] =
            POINT3D(_point3d(std::cos(i * step), std::sin(i * step), height) * RADIUS);
        // The modulo closes the ring: the last triangle leads back to point 0. The point after the
        // rim, at the origin, is the tip of them all.
        const uint32_t corners[] = {i, (i + 1) % triangles, triangles};
        std::copy_n(corners, 3, mesh->faces[i]);
    }
    return mesh;
}

void Moves(benchmark::State& state, e3_PTR<TOBJ3D> (*make)(TSCENE3D*, uint32_t), int spread)
{
    const RunningEngine engine;
    View view(make, uint32_t(state.range(0)));
    view.Move();
    int found = 0;
    for (auto _ : state)
        found += view.Move(spread);
    state.counters["found"] = benchmark::Counter(found, benchmark::Counter::kAvgIterations);
}
BENCHMARK_CAPTURE(Moves, round, MakeRound, 800)
    ->Arg(10000)
    ->Arg(1000000)
    ->Unit(benchmark::kMicrosecond);
// The small spread keeps the mouse near the middle, where many folds lie within the tolerance.
BENCHMARK_CAPTURE(Moves, folds, MakeFolds, 60)
    ->Arg(100000)
    ->Arg(10000)
    ->Unit(benchmark::kMicrosecond);

void First(benchmark::State& state)
{
    const RunningEngine engine;
    View view(MakeRound, uint32_t(state.range(0)));
    for (auto _ : state) {
        // A miss never reaches the snap test, so the move is repeated until one succeeds; the
        // misses are part of the time.
        while (!view.Move())
            ;
        view.mesh->revision = e3_MESH::NewRevision();
    }
}
BENCHMARK(First)->Arg(1000000)->Unit(benchmark::kMillisecond);

} // namespace
