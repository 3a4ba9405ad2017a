// A million triangles from a file into a scene, ready to be drawn; beside it Assimp, which reads
// the file in our own process, alone and with its joining of points.
#include "tests/fixtures/RunningEngine.h"

#include <assimp/Exporter.hpp>
#include <assimp/Importer.hpp>
#include <assimp/postprocess.h>
#include <assimp/scene.h>
#include <benchmark/benchmark.h>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <string>
#include <unistd.h>

namespace
{

// 2 * 707 * 707 are 999,698 triangles, the number that Ours expects back.
constexpr unsigned SIDE = 707; // squares, of two triangles each

// A hilly ground with a normal for each point.
aiMesh* MakeGround()
{
    constexpr unsigned ROW = SIDE + 1;
    auto* const mesh = new aiMesh;
    mesh->mPrimitiveTypes = aiPrimitiveType_TRIANGLE;
    mesh->mNumVertices = ROW * ROW;
    mesh->mVertices = new aiVector3D[mesh->mNumVertices];
    mesh->mNormals = new aiVector3D[mesh->mNumVertices];
    for (unsigned i = 0; i < mesh->mNumVertices; ++i) {
        const float x = float(i % ROW), y = float(i / ROW);
        mesh->mVertices[i] = {x, y, std::sin(x * 0.1f) * 3 + std::cos(y * 0.07f) * 2};
        // The height's slopes are 0.3 cos(0.1 x) along x and -0.14 sin(0.07 y) along y. The normal
        // is their negatives with 1 for z, brought to length 1, so a change to the height formula
        // needs one here too.
        mesh->mNormals[i] =
            aiVector3D(-0.3f * std::cos(x * 0.1f), 0.14f * std::sin(y * 0.07f), 1).Normalize();
    }
    mesh->mNumFaces = 2 * SIDE * SIDE;
    mesh->mFaces = new aiFace[mesh->mNumFaces];
    for (unsigned face = 0; face < mesh->mNumFaces; ++face) {
        // The square's first point: face 1414 is in square 707, which is row 1, column 0, so a is
        // 708.
        const unsigned a = face / 2 / SIDE * ROW + face / 2 % SIDE;
        mesh->mFaces[face].mNumIndices = 3;
        // The two halves share the diagonal from a to a + ROW + 1 and turn the same way.
        mesh->mFaces[face].mIndices = face % 2 ? new unsigned[3]{a, a + ROW + 1, a + ROW}
                                               : new unsigned[3]{a, a + 1, a + ROW + 1};
    }
    return mesh;
}

// The model in this format of Assimp's exporter, written once.
std::string GetFile(const std::string& format, const std::string& ending)
{
    // Made at the first call and removed with its files when the process ends normally. The
    // process ID keeps runs at the same time out of each other's folder.
    static const struct FOLDER {
        std::string path =
            std::filesystem::temp_directory_path() / ("bench-models-" + std::to_string(getpid()));
        FOLDER() { std::filesystem::create_directory(path); }
        ~FOLDER() { std::filesystem::remove_all(path); }
    } folder;
    const std::string file = folder.path + "/ground." + ending;
    // The ending alone tells the files apart, so two formats must not share one. Later benchmarks
    // of the same format find the file already there.
    if (!std::filesystem::exists(file)) {
        // Owns the mesh, the material and the node, and frees them at the end of the block.
        aiScene scene;
        scene.mNumMeshes = scene.mNumMaterials = 1;
        scene.mMeshes = new aiMesh* [1] { MakeGround() };
        scene.mMaterials = new aiMaterial* [1] { new aiMaterial };
        scene.mRootNode = new aiNode("root");
        scene.mRootNode->mNumMeshes = 1;
        scene.mRootNode->mMeshes = new unsigned[1]{0};
        Assimp::Exporter().Export(&scene, format, file);
    }
    return file;
}

// The end of a scene doesn't count.
class WATCH
{
public:
    // Must be called before the end of the loop's body, where the scene or the importer is
    // destroyed; the time is taken at this call. It counts only for benchmarks registered with
    // UseManualTime.
    void Stop(benchmark::State& state) const
    {
        state.SetIterationTime(std::chrono::duration<double>(CLOCK::now() - start).count());
    }

private:
    using CLOCK = std::chrono::steady_clock;
    const CLOCK::time_point start = CLOCK::now();
};

void Ours(benchmark::State& state, const char* format, const char* ending)
{
    // Writes the file if need be, before the loop and so outside the time.
    const std::wstring file = e3Wide(GetFile(format, ending).c_str());
    const RunningEngine engine;
    for (auto _ : state) {
        const WATCH watch;
        const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
        const e3_PTR<e3_STREAM> stream(
            e3_STREAM::CreateW(nullptr, file.c_str(), E3_STREAM_FILE | E3_STREAM_READ));
        FILETYPE* const type = e3GetFileFormat(file.c_str(), nullptr);
        uint32_t triangles = 0;
        // An unknown format or a failed load adds no triangles, so the check of the sum below
        // reports it.
        if (type && type->Func3d(E3_FORMATOP_LOADSCENE, stream, scene, nullptr))
            for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
                if (auto* const mesh = static_cast<TOBJ3D*>(node->CastObject(e3_TYPE_MESH))) {
                    mesh->PostProcess(node, nullptr);
                    // Loading alone isn't the whole work: triangles, vertices and normals for
                    // drawing are made here, within the time. tricount is read only after that,
                    // once the triangles exist.
                    mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES |
                                                  e3_CACHE_VERTEXNORMALS,
                                              nullptr, nullptr, nullptr);
                    triangles += mesh->tricount;
                }
        // Taken over all meshes, so it doesn't matter into how many a loader splits the ground.
        if (triangles != 2 * SIDE * SIDE)
            state.SkipWithError("triangles are missing");
        watch.Stop(state);
    }
}

void Theirs(benchmark::State& state, const char* format, const char* ending, unsigned steps)
{
    const std::string file = GetFile(format, ending);
    for (auto _ : state) {
        const WATCH watch;
        // Owns the scene that ReadFile returns, and is destroyed after watch has stopped.
        Assimp::Importer importer;
        if (!importer.ReadFile(file, steps))
            state.SkipWithError(importer.GetErrorString());
        watch.Stop(state);
    }
}

void RegisterAll()
{
    // The name of the format for Assimp's exporter, then the file's ending, which also names the
    // benchmark.
    constexpr const char* FORMATS[][2] = {
        {"glb2", "glb"}, {"stlb", "stl"}, {"plyb", "ply"}, {"obj", "obj"}};
    const auto add = [](const std::string& name, const auto& run) {
        // The times come from WATCH, and each benchmark repeats until they add up to at least two
        // seconds.
        benchmark::RegisterBenchmark(name.c_str(), run)
            ->Unit(benchmark::kMillisecond)
            ->UseManualTime()
            ->MinTime(2);
    };
    for (const auto& [format, ending] : FORMATS) {
        const std::string name = ending;
        // Captures by value, because the benchmarks run long after this function has returned; the
        // copied pointers lead to literals, which stay.
        add(name + "/ready", [=](benchmark::State& state) { Ours(state, format, ending); });
        add(name + "/Assimp", [=](benchmark::State& state) { Theirs(state, format, ending, 0); });
        add(name + "/Assimp_joined", [=](benchmark::State& state) {
            Theirs(state, format, ending, aiProcess_JoinIdenticalVertices);
        });
    }
}

// The comma expression registers the benchmarks while globals are initialized, before main runs
// them. The variable exists only for this, since names built at run time don't fit the BENCHMARK
// macro.
const bool isRegistered = (RegisterAll(), true);

} // namespace
