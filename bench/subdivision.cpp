// Three levels of subdivision of a cage whose points move, and beside it OpenSubdiv: level by
// level, and with stencils, which lead from the cage to the last level at once. The second argument
// is the number of cores, 0 for all; OpenSubdiv uses one here.
#include "tests/fixtures/RunningEngine.h"
#include "Torus.h"

#include <benchmark/benchmark.h>
#include <opensubdiv/far/primvarRefiner.h>
#include <opensubdiv/far/stencilTableFactory.h>
#include <opensubdiv/far/topologyDescriptor.h>
#include <opensubdiv/osd/cpuEvaluator.h>

using namespace OpenSubdiv;

namespace
{

// Each level splits a quad into four, so three levels make 64 faces of one: 160,000 from a cage of
// 2500.
constexpr int LEVELS = 3;

// The smoothed object lives through all passes, unlike in MakeAnew, so what it can keep between
// two changes of the geometry isn't paid for again. The coordinates themselves stay the same; only
// the message tells of a change.
void MovePoints(benchmark::State& state)
{
    const RunningEngine engine;
    const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
    const e3_PTR<TOBJ3D> cage = MakeTorus(scene, uint32_t(std::sqrt(state.range(0))));
    const e3_PTR<e3_SUBD> smooth(new e3_SUBD);
    smooth->SetScene(scene);
    smooth->SetSource(0, cage);
    smooth->SetParam(e3_PARAM_SUBDLEVEL, LEVELS, e3_VALUE_INT);
    // Asked once before the timing, so that the work of the first request doesn't count.
    smooth->GetNumberOfPoints(nullptr);
    e3SetWorkerCount(uint32_t(state.range(1)));
    for (auto _ : state) {
        cage->Notify(e3_MSG_GEOMETRY, 0);
        smooth->GetNumberOfPoints(nullptr);
    }
    // The number of workers is set outside this benchmark's own objects and would stay for those
    // that run after it.
    e3SetWorkerCount(0);
}

// The object is made, set up, asked and released in each pass, so nothing carries over from one to
// the next. Only the cage is shared.
void MakeAnew(benchmark::State& state)
{
    const RunningEngine engine;
    const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
    const e3_PTR<TOBJ3D> cage = MakeTorus(scene, uint32_t(std::sqrt(state.range(0))));
    e3SetWorkerCount(uint32_t(state.range(1)));
    for (auto _ : state) {
        const e3_PTR<e3_SUBD> smooth(new e3_SUBD);
        smooth->SetScene(scene);
        smooth->SetSource(0, cage);
        smooth->SetParam(e3_PARAM_SUBDLEVEL, LEVELS, e3_VALUE_INT);
        smooth->GetNumberOfPoints(nullptr);
    }
    e3SetWorkerCount(0);
}

// --- OpenSubdiv

struct VALUE {
    // PrimvarRefiner asks for these two methods: it clears each target point, then adds the source
    // points with their weights. Without the clearing, results of the last pass would be added to.
    void Clear() { point = POINT3D(); }
    void AddWithWeight(const VALUE& other, float weight) { point += other.point * weight; }

    POINT3D point;
};

// Takes for granted that each face of the cage has exactly four corners; other faces would need
// their real sizes here.
std::unique_ptr<Far::TopologyRefiner> MakeRefiner(const TOBJ3D& cage)
{
    using FACTORY = Far::TopologyRefinerFactory<Far::TopologyDescriptor>;
    const std::vector<int> sizes(cage.facecount, 4);
    std::vector<int> corners;
    for (uint32_t face = 0; face < cage.facecount; ++face)
        corners.insert(corners.end(), cage.faces[face], cage.faces[face] + 4);
    // The descriptor only points at the two arrays, so they must live until Create has returned.
    // The refiner keeps its own copy of the topology, and they may end with this function.
    Far::TopologyDescriptor faces;
    faces.numVertices = int(cage.pointcount);
    faces.numFaces = int(cage.facecount);
    faces.numVertsPerFace = sizes.data();
    faces.vertIndicesPerFace = corners.data();
    std::unique_ptr<Far::TopologyRefiner> refiner(
        FACTORY::Create(faces, FACTORY::Options(Sdc::SCHEME_CATMARK)));
    refiner->RefineUniform(Far::TopologyRefiner::UniformOptions(LEVELS));
    return refiner;
}

void OpenSubdivByLevels(benchmark::State& state)
{
    const RunningEngine engine;
    const e3_PTR<TOBJ3D> cage = MakeTorus(nullptr, uint32_t(std::sqrt(state.range(0))));
    const auto refiner = MakeRefiner(*cage);
    // One array for the cage and all levels, one behind the other, the cage first.
    std::vector<VALUE> values(refiner->GetNumVerticesTotal());
    for (uint32_t i = 0; i < cage->pointcount; ++i)
        values[i].point = cage->points[i];
    for (auto _ : state) {
        VALUE* from = values.data();
        for (int level = 1; level <= LEVELS; ++level) {
            // A level begins where the points of the one before it end. A closed torus of 2500
            // quads has 2500 points, then 10,000 and 40,000, so the levels begin at 2500, 12,500
            // and 52,500.
            VALUE* const to = from + refiner->GetLevel(level - 1).GetNumVertices();
            Far::PrimvarRefiner(*refiner).Interpolate(level, from, to);
            from = to;
        }
    }
}

// Refiner and table are made before the loop; a pass only multiplies the cage's points by ready
// weights.
void OpenSubdivByStencils(benchmark::State& state)
{
    const RunningEngine engine;
    const e3_PTR<TOBJ3D> cage = MakeTorus(nullptr, uint32_t(std::sqrt(state.range(0))));
    const auto refiner = MakeRefiner(*cage);
    Far::StencilTableFactory::Options options;
    // With the intermediate levels the table would also hold stencils for levels 1 and 2, and the
    // points below would no longer be those of the last level alone.
    options.generateIntermediateLevels = false;
    // EvalStencils is given these offsets to find where the indices and weights of each stencil
    // begin.
    options.generateOffsets = true;
    options.maxLevel = LEVELS;
    const std::unique_ptr<const Far::StencilTable> table(
        Far::StencilTableFactory::Create(*refiner, options));
    std::vector<POINT3D> points(table->GetNumStencils());
    // Begin at 0, three floats for each point, three floats from one to the next: this holds only
    // while a POINT3D is x, y and z without anything between.
    const Osd::BufferDescriptor layout(0, 3, 3);
    for (auto _ : state)
        Osd::CpuEvaluator::EvalStencils(&cage->points[0].x, layout, &points[0].x, layout,
                                        table->GetSizes().data(), table->GetOffsets().data(),
                                        table->GetControlIndices().data(),
                                        table->GetWeights().data(), 0, table->GetNumStencils());
}

// Gives four runs, each size with one core and with all. Real time is needed because the processor
// time of the main thread would leave out the work of the others.
void OneAndAllCores(benchmark::internal::Benchmark* benchmark)
{
    benchmark->ArgsProduct({{2500, 10000}, {1, 0}})->Unit(benchmark::kMillisecond)->UseRealTime();
}

// Has no second argument, so a benchmark registered with it must not read range(1). Real time here
// too, to be comparable with the engine's runs.
void OneCore(benchmark::internal::Benchmark* benchmark)
{
    benchmark->Arg(2500)->Arg(10000)->Unit(benchmark::kMillisecond)->UseRealTime();
}

BENCHMARK(MovePoints)->Apply(OneAndAllCores);
BENCHMARK(OpenSubdivByLevels)->Apply(OneCore);
BENCHMARK(OpenSubdivByStencils)->Apply(OneCore);
BENCHMARK(MakeAnew)->Apply(OneAndAllCores);

} // namespace
