// A smooth mesh with normals, texture points and materials, written to a file and read back.
#include "tests/fixtures/RunningEngine.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <cstdio>

namespace
{

// Times writing a generated mesh to a file and reading it back. GROUND builds a wavy grid,
// WriteFile stores it and answers the class names from the stream's object table, and Load creates
// an object of each class, in the same order, before it reads. Both benchmarks use this one file
// name in the working directory and remove the file at the end, so two runs in the same folder
// would disturb each other.
constexpr const wchar_t* FILENAME = L"bench_storage.mesh";

struct GROUND {
    explicit GROUND(uint32_t triangles)
    {
        for (e3_PTR<MATERIAL3D>& material : materials)
            material = e3Take(new MATERIAL3D(nullptr));
        // A cell has two triangles, and a row has one point more than cells. 100,000 gives 223
        // cells and 224 points a side, or 99,458 triangles.
        const auto side = uint32_t(std::sqrt(triangles / 2.0)), row = side + 1;
        mesh->CreatePoints(row * row, false);
        mesh->CreateNPoints(row * row, false);
        mesh->CreateTPoints(row * row, false);
        for (uint32_t i = 0; i < row * row; ++i) {
            const float x = float(i % row), y = float(i / row);
            mesh->points[i] = {x * 0.1f, y * 0.1f,
                               std::sin(x * 0.1f) * 3 + std::cos(y * 0.07f) * 2};
            // This is the slope of the surface above, negated: the factor 1.4 is 2 * 0.07 / 0.1,
            // since a step in y is 0.1 units long. A change to the heights has to be made here
            // too.
            mesh->normalpoints[i] = {-std::cos(x * 0.1f) * 3, std::sin(y * 0.07f) * 1.4f, 1};
            mesh->normalpoints[i].Normalize();
            mesh->texpoints[i] = {x / float(side), y / float(side)};
        }
        mesh->CreateFaces(2 * side * side, 3, false);
        for (uint32_t face = 0; face < mesh->facecount; ++face) {
            // Two faces share a cell, and a is the cell's first corner. With 223 cells a side,
            // face 447 is the second half of cell 223, the first in the second row: a is 224 and
            // the corners are 224, 449 and 448.
            const uint32_t a = face / 2 / side * row + face / 2 % side;
            const uint32_t halves[2][3] = {{a, a + 1, a + row + 1}, {a, a + row + 1, a + row}};
            std::copy_n(halves[face % 2], 3, mesh->faces[face]);
        }
        // These follow the filling of the faces; normals and texture points are numbered just like
        // the points.
        mesh->CreateDefNFaces();
        mesh->CreateDefTFaces();
        mesh->CreateFaceMaterials();
        // Runs of 100 faces share a material, and neighbouring runs differ: 7919 % 16 is 15, so
        // the runs take materials 0, 15, 14 and so on.
        for (uint32_t face = 0; face < mesh->facecount; ++face)
            mesh->facematerials[face] = materials[face / 100 * 7919 % std::size(materials)];
    }

    e3_PTR<MATERIAL3D> materials[16];
    e3_PTR<TOBJ3D> mesh{new TOBJ3D(nullptr)};
};

e3_PTR<e3_STREAM> Open(uint32_t way)
{
    return e3_PTR<e3_STREAM>(e3_STREAM::CreateW(nullptr, FILENAME, E3_STREAM_FILE | way));
}

// Answers the classes of the objects in the file.
std::vector<const char*> WriteFile(TOBJ3D* mesh)
{
    std::vector<const char*> classes;
    const e3_PTR<e3_STREAM> file = Open(E3_STREAM_WRITE);
    // An empty list tells the caller that writing failed.
    if (file->Put(mesh, nullptr, 1) < 0 || file->Flush() < 0)
        return {};
    // The pointers are used after the stream and its table are gone, so the names must outlive
    // both.
    for (e3_REFSOURCE* object : e3Each<e3_REFSOURCE>(file->GetObjectTable()))
        classes.push_back(object->GetInterfaceName());
    return classes;
}

void Save(benchmark::State& state)
{
    const GROUND ground(uint32_t(state.range(0)));
    for (auto _ : state)
        if (WriteFile(ground.mesh).empty())
            state.SkipWithError("nothing was written");
    // WriteFile has released its stream by now, so the size is that of the finished file.
    state.counters["MB"] = Open(E3_STREAM_READ)->GetSize() / 1e6;
    remove(e3Narrow(FILENAME).c_str());
}

void Load(benchmark::State& state)
{
    const RunningEngine engine;
    const GROUND ground(uint32_t(state.range(0)));
    const std::vector<const char*> classes = WriteFile(ground.mesh);
    for (auto _ : state) {
        // A new table for each pass, so that no pass reads into objects that an earlier one has
        // filled.
        e3_PTR<e3_COLLECTION> table = e3Take(e3_COLLECTION::Create(32, 16));
        for (const char* name : classes)
            table->Insert(api->CreateExtension(name));
        const e3_PTR<e3_STREAM> file = Open(E3_STREAM_READ);
        file->SetObjectTable(table);
        table = nullptr; // the stream drops what it alone holds
        file->OpenChunk(nullptr);
        const auto mesh = e3GetReference<TOBJ3D>(file.get(), nullptr);
        file->CloseChunk();
        // Guards against timing a read that brought back nothing, a different number of faces or
        // no texture faces.
        if (!mesh || mesh->facecount != ground.mesh->facecount || !mesh->texfaces)
            state.SkipWithError("another mesh came back");
    }
    remove(e3Narrow(FILENAME).c_str());
}

void Sizes(benchmark::internal::Benchmark* benchmark)
{
    benchmark->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond)->UseRealTime();
}

BENCHMARK(Save)->Apply(Sizes);
BENCHMARK(Load)->Apply(Sizes);

} // namespace
