// Welding of equal points: each point is added twice, as it happens where two faces share a corner.
// Whole numbers have few bits set, which a poor hash would pay for.
#include "common/Random15.h"
#include "GCore.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <vector>

namespace
{

std::vector<POINT3D> Grid(int count)
{
    const int side = static_cast<int>(std::sqrt(count));
    std::vector<POINT3D> points;
    for (int i = 0; i < side * side; ++i)
        points.emplace_back(i % side, i / side, 0);
    return points;
}

std::vector<POINT3D> Cloud(int count)
{
    Random15 random;
    const auto coordinate = [&] { return random() + random() / 32768.f; };
    std::vector<POINT3D> points;
    for (int i = 0; i < count; ++i)
        points.emplace_back(coordinate(), coordinate(), coordinate());
    return points;
}

void Weld(benchmark::State& state, std::vector<POINT3D> (*make)(int))
{
    const std::vector<POINT3D> points = make(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        const e3_PTR<e3_ARRAY3D> set(e3_ARRAY3D::Create(nullptr));
        uint32_t index = 0;
        for (int round = 0; round < 2; ++round)
            for (const POINT3D& point : points)
                set->Add(&point, index);
        if (index != points.size() - 1)
            state.SkipWithError("equal points have different indices");
    }
    state.SetItemsProcessed(state.iterations() * points.size() * 2);
}

BENCHMARK_CAPTURE(Weld, grid, Grid)->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Weld, cloud, Cloud)->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

} // namespace
