// A clip plane and a drop shadow that follow the hand: each step of the plane makes the outline
// anew, each change of the model the shadow too.
#include "tests/fixtures/RunningEngine.h"
#include "Torus.h"
#include "View/E3GCShadow.h"

#include <benchmark/benchmark.h>

namespace
{

// A million triangles in so many parts, side by side.
struct MODEL {
    explicit MODEL(int parts)
    {
        const auto side = uint32_t(std::sqrt(500'000 / parts));
        const int row = int(std::sqrt(parts));
        for (int i = 0; i < parts; ++i) {
            e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
            MATRIX3D place;
            place.MoveTo(POINT3D(float(9 * (i % row)), float(9 * (i / row)), 0));
            node->SetMatrix(&place, false);
            const e3_PTR<TOBJ3D> torus = MakeTorus(scene, side);
            torus->PostProcess(nullptr, nullptr);
            node->SetObject(torus);
        }
        scene->CalcViewVolume(nullptr);
    }

    const RunningEngine engine;
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
};

void MovePlane(benchmark::State& state)
{
    const MODEL model(int(state.range(0)));
    TSCENE3D& scene = *model.scene;
    scene.CreateClipPlane(0);
    MATRIX3D place;
    scene.clipPlaneNode->GetMatrix(&place, false);
    place.Rotate(POINT3D(0.5f, 0, 0));
    for (auto _ : state) {
        place.Offset(POINT3D(0, 0, 0.001f));
        scene.clipPlaneNode->SetMatrix(&place, false);
        scene.UpdateXSection();
        scene.CreateXSection();
    }
}

void DrawShadow(benchmark::State& state)
{
    const MODEL model(int(state.range(0)));
    TSCENE3D& scene = *model.scene;
    scene.SetParam(SCENE_PARAM_SHADOWSIZE, state.range(1), e3_VALUE_INT);
    scene.ShowDropShadow(true);
    scene.UpdateShadowSize();
    for (auto _ : state) {
        scene.dropShadow->valid = false;
        scene.CheckDropShadowValidity(nullptr);
    }
}

} // namespace

BENCHMARK(MovePlane)->Arg(1)->Arg(10'000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(DrawShadow)
    ->ArgsProduct({{1, 10'000}, {512, 2048}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
