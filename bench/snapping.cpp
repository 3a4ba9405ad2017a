// What a mouse move of the measure tool costs: the hit, and the edge or circle there. The argument
// is the number of triangles. First is the move that finds a mesh for the first time.
#include "common/Random15.h"
#include "tests/fixtures/RunningEngine.h"
#include "Tools/V4CSnapObserver.h"
#include "Torus.h"

#include <benchmark/benchmark.h>

namespace
{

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
    explicit View(uint32_t triangles)
    {
        viewport = scene->CreateViewport(nullptr, 800, 800, e3_VIEWPORT_MODEL);
        scene->SetViewSize(nullptr, 800, 800, true);
        mesh = MakeTorus(scene, uint32_t(std::sqrt(triangles / 2)));
        scene->CreateChild(0, nullptr, nullptr)->SetObject(mesh);
        mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_BOUNDS, nullptr, nullptr, nullptr);
        auto* const camera =
            static_cast<e3_CAMERA*>(viewport->cameraNode->CastObject(e3_TYPE_CAMERA));
        const POINT3D eye{0, 0, 15}, target{0, 0, 0}, up{0, 1, 0};
        camera->SetOrg(&eye);
        camera->SetTarget(&target);
        camera->SetUp(&up);
    }
    ~View() { scene->DeleteViewport(viewport, true); }

    bool Move()
    {
        e3_HITTEST pick;
        pick.flags = e3_HIT_RENDERABLES | e3_HIT_TOLERANCE;
        pick.x = float(random() % 800);
        pick.y = float(random() % 800);
        pick.tolerance = 20;
        e3_NODE* const node = scene->GetObjectFromPoint(&pick);
        return node && V4CSnap::InferenceTest(&pick.ray, 0.2f, &pick.hit, node, &observer, false);
    }

    e3_PTR<TOBJ3D> mesh;

private:
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_VIEWPORT* viewport;
    Observer observer;
    Random15 random;
};

void Moves(benchmark::State& state)
{
    const RunningEngine engine;
    View view(uint32_t(state.range(0)));
    view.Move();
    int found = 0;
    for (auto _ : state)
        found += view.Move();
    state.counters["found"] = benchmark::Counter(found, benchmark::Counter::kAvgIterations);
}
BENCHMARK(Moves)->Arg(10000)->Arg(1000000)->Unit(benchmark::kMicrosecond);

void First(benchmark::State& state)
{
    const RunningEngine engine;
    View view(uint32_t(state.range(0)));
    for (auto _ : state) {
        while (!view.Move())
            ;
        view.mesh->revision = e3_MESH::NewRevision();
    }
}
BENCHMARK(First)->Arg(1000000)->Unit(benchmark::kMillisecond);

} // namespace
