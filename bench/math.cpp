// Transforming many points: in single precision, as meshes and lenses do for each frame, and in
// double precision.
#include "common/Random15.h"
#include "GCore.h"

#include <benchmark/benchmark.h>
#include <vector>

namespace
{

MATRIX3D Placement()
{
    MATRIX3D placement;
    placement.SetRotate(POINT3D(0.1f, 0.2f, 0.3f));
    placement.MoveTo(POINT3D(1, 2, 3));
    return placement;
}

// Both matrix types start from the same placement, so the runs differ only in the type that does
// the work.
template<class Matrix> void Transform(benchmark::State& state)
{
    Random15 random;
    // The results go to a second list, so each round reads the same input.
    std::vector<POINT3D> points(state.range(0)), moved(points.size());
    for (POINT3D& point : points)
        point = POINT3D(random(), random(), random());
    const Matrix matrix(Placement());
    for (auto _ : state) {
        matrix.TransformPoints(points.data(), moved.data(), static_cast<int>(points.size()));
        // Makes the compiler take the results as read; otherwise it could drop the writes.
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * points.size());
}

BENCHMARK(Transform<matrix3d>)->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMicrosecond);
BENCHMARK(Transform<MATRIX3D>)->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMicrosecond);

} // namespace
