// What a mesh makes from its faces before the first frame, and again after a camera move; beside it
// Assimp's own steps for the same work. The second argument is the number of cores, 0 for all.
//
// Assimp takes meshes only from loaders, so there is one here. In its meshes every corner has a
// vertex of its own.
#include "common/Random15.h"
#include "tests/fixtures/RunningEngine.h"

#include <assimp/BaseImporter.h>
#include <assimp/Importer.hpp>
#include <assimp/importerdesc.h>
#include <assimp/postprocess.h>
#include <assimp/scene.h>
#include <benchmark/benchmark.h>
#include <cmath>
#include <functional>

namespace
{

// In degrees, as Assimp takes it; Make converts it to radians, about 0.61.
constexpr float SMOOTHANGLE = 35;

using OUTLINE = std::vector<POINT2D>;
const OUTLINE SQUARE = {{0, 0}, {3, 0}, {3, 3}, {0, 3}};
// Not convex: the notch between x = 1 and x = 2 reaches down to y = 1, so a simple fan from one
// corner can't cut it in general.
const OUTLINE USHAPE = {{0, 0}, {3, 0}, {3, 2}, {2, 2}, {2, 1}, {1, 1}, {1, 2}, {0, 2}};
// Runs clockwise, against the direction of SQUARE, and lies one unit inside it. It has four
// corners like SQUARE because MakePolygons gives all faces the same size.
const OUTLINE HOLE = {{1, 1}, {1, 2}, {2, 2}, {2, 1}};

// A hilly ground with steps whose edges are sharp.
e3_PTR<TOBJ3D> MakeGround(uint32_t triangles)
{
    e3_PTR<TOBJ3D> mesh(new TOBJ3D(nullptr));
    // Two triangles to a square, rounded down: 100,000 gives a side of 223 and so 99,458
    // triangles, over 224 points in a row.
    const auto side = uint32_t(std::sqrt(triangles / 2.0)), row = side + 1;
    Random15 random;
    mesh->CreatePoints(row * row, false);
    for (uint32_t i = 0; i < row * row; ++i) {
        const float x = float(i % row), y = float(i / row);
        // Waves, plus a step of 3 that goes up at x = 8, down at 16 and so on, plus a roughness of
        // less than 0.2. The steps give edges steeper than the smoothing angle, the waves give
        // edges below it.
        mesh->points[i] = {x, y,
                           std::sin(x * 0.1f) * 3 + std::cos(y * 0.07f) * 2 +
                               float(int(x) / 8 % 2 * 3) + random() % 100 * 0.002f};
    }
    mesh->CreateFaces(2 * side * side, 3, false);
    for (uint32_t face = 0; face < mesh->facecount; ++face) {
        // The square's first corner. With a side of 223, face 448 is in square 224, which is row
        // 1, column 1, so a is 224 + 1 = 225.
        const uint32_t a = face / 2 / side * row + face / 2 % side;
        // Both halves share the diagonal from a to a + row + 1 and turn the same way, so their
        // normals agree.
        const uint32_t halves[2][3] = {{a, a + 1, a + row + 1}, {a, a + row + 1, a + row}};
        std::copy_n(halves[face % 2], 3, mesh->faces[face]);
    }
    return mesh;
}

// Polygons of the same outline, each somewhere else and slightly tilted. With a hole, every second
// face is one.
e3_PTR<TOBJ3D> MakePolygons(uint32_t triangles, const OUTLINE& outline, const OUTLINE& hole)
{
    e3_PTR<TOBJ3D> mesh(new TOBJ3D(nullptr));
    OUTLINE corners = outline;
    corners.insert(corners.end(), hole.begin(), hole.end());
    // How many triangles one polygon gives: corners less two without a hole, so 2 for the square
    // and 6 for the U; with one hole it is all corners together, 8 for the square.
    const uint32_t each = uint32_t(hole.empty() ? outline.size() - 2 : corners.size());
    const uint32_t count = triangles / each, contours = hole.empty() ? 1 : 2;
    mesh->CreatePoints(count * uint32_t(corners.size()), false);
    // All faces get the size of the outline, so a hole must have as many corners as the outline.
    mesh->CreateFaces(count * contours, int(outline.size()), false);
    for (uint32_t i = 0; i < mesh->pointcount; ++i) {
        // Polygons stand 5 apart, 1000 to a row, and are at most 3 wide, so they never touch:
        // number 1001 starts at x = 5, y = 5.
        const uint32_t polygon = i / uint32_t(corners.size());
        const POINT2D& corner = corners[i % corners.size()];
        const float x = corner.x + float(polygon % 1000 * 5),
                    y = corner.y + float(polygon / 1000 * 5);
        // A linear function of x and y, so each polygon stays flat.
        mesh->points[i] = {x, y, x * 0.1f + y * 0.2f};
        // Each point belongs to one face. With a hole, points 0 to 3 are the first square and 4 to
        // 7 the hole in it.
        mesh->faces[i / outline.size()][i % outline.size()] = i;
    }
    if (!hole.empty()) {
        mesh->CreateFlags();
        // A hole comes right after the outline that it is cut from.
        for (uint32_t face = 1; face < mesh->facecount; face += 2)
            mesh->faceflags[face] |= e3_FACE_HOLE;
    }
    return mesh;
}

// --- The engine

// Times step; prepare drops what the last round has made.
void Measure(benchmark::State& state, const std::function<void()>& prepare,
             const std::function<bool()>& step)
{
    // Reads the second argument, so a benchmark that uses Measure must be registered with
    // OneAndAllCores.
    e3SetWorkerCount(uint32_t(state.range(1)));
    for (auto _ : state) {
        // Dropping old results or copying a mesh is not part of the time.
        state.PauseTiming();
        prepare();
        state.ResumeTiming();
        if (!step())
            state.SkipWithError("nothing was made");
    }
    // The setting is global; without this the next benchmark would start with the count of this
    // one.
    e3SetWorkerCount(0);
}

// Triangles and their normals are there, then the parts are made.
void Make(benchmark::State& state, uint32_t parts)
{
    const RunningEngine engine;
    const e3_PTR<TOBJ3D> mesh = MakeGround(uint32_t(state.range(0)));
    // Made once before the timing, so that a round pays just for parts. Where parts is itself in
    // BASE, as for the triangle normals, prepare drops it and the step makes it again.
    constexpr uint32_t BASE = e3_CACHE_TRIANGLES | e3_CACHE_TRIANGLENORMALS;
    mesh->SetSmooth(SMOOTHANGLE * 3.14159265f / 180);
    mesh->UpdateGeometryCache(BASE, nullptr, nullptr, nullptr);
    Measure(
        state, [&] { mesh->DestroyGeometryCache(parts); },
        [&] { return mesh->UpdateGeometryCache(BASE | parts, nullptr, nullptr, nullptr) == 1; });
}

void Cut(benchmark::State& state, const OUTLINE& outline, const OUTLINE& hole)
{
    const RunningEngine engine;
    const e3_PTR<TOBJ3D> mesh = MakePolygons(uint32_t(state.range(0)), outline, hole);
    // Only the triangles are dropped, the polygons stay, so each round cuts the same faces.
    Measure(
        state, [&] { mesh->DestroyGeometryCache(e3_CACHE_TRIANGLES); },
        [&] { return mesh->Tesselate(nullptr) == 1; });
}

// Every triangle has three points of its own, as in some file formats.
void Weld(benchmark::State& state)
{
    const e3_PTR<TOBJ3D> mesh = MakeGround(uint32_t(state.range(0)));
    std::vector<POINT3D> points;
    for (uint32_t face = 0; face < mesh->facecount; ++face)
        for (int k = 0; k < 3; ++k)
            points.push_back(mesh->points[mesh->faces[face][k]]);
    // Nothing to prepare, as the points are the same input in each round.
    Measure(
        state, [] {},
        [&] {
            // The grid points all differ in x or y and each is used by some face, so exactly as
            // many distinct points as the ground has must be found.
            return e3Number(points.data(), uint32_t(points.size())).firsts.size() ==
                   mesh->pointcount;
        });
}

// A mesh with three points of its own for every triangle.
e3_PTR<TOBJ3D> MakeLoose(uint32_t triangles)
{
    const e3_PTR<TOBJ3D> ground = MakeGround(triangles);
    e3_PTR<TOBJ3D> mesh(new TOBJ3D(nullptr));
    mesh->CreatePoints(3 * ground->facecount, false);
    mesh->CreateFaces(ground->facecount, 3, false);
    // Point i is corner i % 3 of face i / 3: point 7 is corner 1 of face 2, copied from the
    // ground's point there.
    for (uint32_t i = 0; i < mesh->pointcount; ++i) {
        mesh->points[i] = ground->points[ground->faces[i / 3][i % 3]];
        mesh->faces[i / 3][i % 3] = i;
    }
    return mesh;
}

// What is done to a whole mesh, each time to a new copy of it.
void Change(benchmark::State& state, bool (*change)(TOBJ3D& mesh))
{
    // Kept unchanged as the pattern. Each round works on a clone, since the change would leave
    // nothing to do for the next; the clone and the end of the last one fall into the untimed
    // part.
    const e3_PTR<TOBJ3D> loose = MakeLoose(uint32_t(state.range(0)));
    e3_PTR<TOBJ3D> mesh;
    Measure(
        state, [&] { mesh = e3Take(loose->Clone(0)); }, [&] { return change(*mesh); });
}

void Clone(benchmark::State& state)
{
    const e3_PTR<TOBJ3D> mesh = MakeLoose(uint32_t(state.range(0)));
    // The copy is a temporary inside the step, so freeing it is timed as well.
    Measure(
        state, [] {}, [&] { return e3Take(mesh->Clone(0))->facecount == mesh->facecount; });
}

// Into triangles, as exporters ask for it.
void Convert(benchmark::State& state, uint32_t way, int maxpoints)
{
    const RunningEngine engine;
    const e3_PTR<TOBJ3D> mesh = MakeLoose(uint32_t(state.range(0)));
    e3_CONVERT record;
    record.maxfacesize = 3;
    record.maxpoints = maxpoints;
    record.flags = way | e3_CONVERT_SOURCECORNERS;
    // PostConvert also runs before the first conversion, when the record holds no results yet. A
    // conversion may fill result or results, and either counts as success.
    Measure(
        state, [&] { mesh->PostConvert(&record); },
        [&] { return mesh->Convert(&record, nullptr) && (record.result || record.results); });
    // The loop clears only before each round, so the results of the last one are still there.
    mesh->PostConvert(&record);
}

// Which triangles face the viewer, and where the silhouettes are.
void MoveCamera(benchmark::State& state)
{
    const RunningEngine engine;
    const e3_PTR<TOBJ3D> mesh = MakeGround(uint32_t(state.range(0)));
    constexpr uint32_t OUTLINES =
        e3_CACHE_TRIANGLES | e3_CACHE_TRIANGLENORMALS | e3_CACHE_EDGES | e3_CACHE_SILHOUETTE;
    // The whole cache is made once here. Each round then drops only the parts that depend on the
    // camera, which stands for a move although the eye stays where it is.
    mesh->UpdateGeometryCache(OUTLINES, nullptr, nullptr, nullptr);
    struct VIEW : e3_VIEWPORT {
        // lens is declared after view and so is gone before it; the base destructor must not find
        // a pointer to it.
        ~VIEW() override { lens = nullptr; }
    } view;
    struct LENS : PLENS {
    } lens;
    lens.eye = {0, 0, 100};
    view.lens = e3Share(&lens);
    Measure(
        state, [&] { mesh->FlushGeometryCache(e3_CACHE_ONCAMERA); },
        [&] { return mesh->UpdateGeometryCache(OUTLINES, nullptr, &view, nullptr) == 1; });
}

// --- Assimp

class MeshImporter : public Assimp::BaseImporter
{
public:
    // Keeps a reference, so the mesh must outlive the importer that this is registered with.
    explicit MeshImporter(const TOBJ3D& mesh) : mesh(mesh) {}

    // Says yes to everything, since no file is really read; the data come from mesh.
    bool CanRead(const std::string&, Assimp::IOSystem*, bool) const override { return true; }
    const aiImporterDesc* GetInfo() const override
    {
        static const aiImporterDesc description = {"bench", "", "", "", 0, 0, 0, 0, 0, "bench"};
        return &description;
    }

private:
    void InternReadFile(const std::string&, aiScene* scene, Assimp::IOSystem*) override
    {
        // The scene takes over all that is made here and frees it with delete and delete[], so
        // even lists of one element must come from new[].
        aiMesh* const out = new aiMesh;
        out->mNumFaces = mesh.facecount;
        out->mFaces = new aiFace[out->mNumFaces];
        // Counts on all faces having the same size, which holds for the meshes of MakeGround and
        // MakePolygons.
        out->mNumVertices = mesh.facecount * mesh.fixedfacesize;
        out->mVertices = new aiVector3D[out->mNumVertices];
        for (uint32_t face = 0, vertex = 0; face < mesh.facecount; ++face) {
            aiFace& to = out->mFaces[face];
            to.mNumIndices = mesh.fixedfacesize;
            to.mIndices = new unsigned[to.mNumIndices];
            for (uint32_t k = 0; k < to.mNumIndices; ++k, ++vertex) {
                const POINT3D& point = mesh.points[mesh.faces[face][k]];
                // Numbers run on across faces, so no vertex is shared; joining them is the work of
                // the weld step.
                to.mIndices[k] = vertex;
                out->mVertices[vertex] = {point.x, point.y, point.z};
            }
        }
        scene->mNumMeshes = 1;
        scene->mMeshes = new aiMesh* [1] { out };
        scene->mNumMaterials = 1;
        scene->mMaterials = new aiMaterial* [1] { new aiMaterial };
        scene->mRootNode = new aiNode("root");
        scene->mRootNode->mNumMeshes = 1;
        scene->mRootNode->mMeshes = new unsigned[1]{0};
    }

    const TOBJ3D& mesh;
};

void AssimpStep(benchmark::State& state, unsigned step)
{
    const auto triangles = uint32_t(state.range(0));
    // Cutting needs faces with more than three corners; the other steps get the same ground as the
    // engine's benchmarks.
    const e3_PTR<TOBJ3D> mesh =
        step == aiProcess_Triangulate ? MakePolygons(triangles, SQUARE, {}) : MakeGround(triangles);
    for (auto _ : state) {
        state.PauseTiming();
        Assimp::Importer importer;
        // The importer owns the loader from here on and deletes it.
        importer.RegisterLoader(new MeshImporter(*mesh));
        importer.SetPropertyFloat(AI_CONFIG_PP_GSN_MAX_SMOOTHING_ANGLE, SMOOTHANGLE);
        // The path only has to exist, as InternReadFile ignores it. With 0 no step runs yet, so
        // the one asked for can be timed alone below.
        importer.ReadFile("/dev/null", 0);
        state.ResumeTiming();
        if (!importer.ApplyPostProcessing(step))
            state.SkipWithError(importer.GetErrorString());
    }
}

void OneAndAllCores(benchmark::internal::Benchmark* benchmark)
{
    // Four runs: each size with one core and with all. Work on other threads doesn't show in the
    // main thread's CPU time, hence the real time.
    benchmark->ArgsProduct({{100'000, 1'000'000}, {1, 0}})
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
}

void OneCore(benchmark::internal::Benchmark* benchmark)
{
    // Has no second argument, so it suits only AssimpStep, which reads just the first.
    benchmark->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond)->UseRealTime();
}

BENCHMARK_CAPTURE(Make, triangle_normals, e3_CACHE_TRIANGLENORMALS)->Apply(OneAndAllCores);
BENCHMARK_CAPTURE(Make, vertex_normals, e3_CACHE_RENDERVERTICES | e3_CACHE_VERTEXNORMALS)
    ->Apply(OneAndAllCores);
BENCHMARK_CAPTURE(AssimpStep, vertex_normals, aiProcess_GenSmoothNormals)->Apply(OneCore);
BENCHMARK_CAPTURE(Make, edges, e3_CACHE_EDGES)->Apply(OneAndAllCores);
BENCHMARK(Weld)->Apply(OneAndAllCores);
BENCHMARK_CAPTURE(AssimpStep, weld, aiProcess_JoinIdenticalVertices)->Apply(OneCore);
BENCHMARK_CAPTURE(Change, welded, [](TOBJ3D& mesh) {
    return mesh.Optimize(MESH_OPTIMIZE_WELDPOINTS) == 1;
})->Apply(OneAndAllCores);
BENCHMARK_CAPTURE(Change, checked, [](TOBJ3D& mesh) {
    return mesh.CheckFloatFormat(nullptr, nullptr) && mesh.CheckItems(nullptr, nullptr);
})->Apply(OneAndAllCores);
BENCHMARK_CAPTURE(Change, new_lists, [](TOBJ3D& mesh) {
    // One face more than there are, so the lists asked for differ in size from those in place.
    return mesh.CreateFaces(mesh.facecount + 1, 3, false);
})->Apply(OneAndAllCores);
BENCHMARK(Clone)->Apply(OneAndAllCores);
BENCHMARK_CAPTURE(Cut, quads, SQUARE, OUTLINE())->Apply(OneAndAllCores);
BENCHMARK_CAPTURE(AssimpStep, cut_quads, aiProcess_Triangulate)->Apply(OneCore);
BENCHMARK_CAPTURE(Cut, U_shapes, USHAPE, OUTLINE())->Apply(OneAndAllCores);
BENCHMARK_CAPTURE(Cut, squares_with_hole, SQUARE, HOLE)->Apply(OneAndAllCores);
BENCHMARK_CAPTURE(Convert, welded, e3_CONVERT_WELDED, 0)->Apply(OneAndAllCores);
BENCHMARK_CAPTURE(Convert, with_normals, e3_CONVERT_WELDED | e3_CONVERT_NORMALS, 0)
    ->Apply(OneAndAllCores);
// The limit of 300 points makes the ground come out as many small meshes.
BENCHMARK_CAPTURE(Convert, into_small_meshes, e3_CONVERT_WELDED, 300)->Apply(OneAndAllCores);
BENCHMARK_CAPTURE(Convert, unwelded, 0, 0)->Apply(OneAndAllCores);
BENCHMARK(MoveCamera)->Apply(OneAndAllCores);

} // namespace
