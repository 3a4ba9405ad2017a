// A frame of a character that moves: bones deform its mesh, which may be the cage of a smooth one,
// and the normals follow. The second argument is the number of cores, 0 for all.
#include "tests/fixtures/RunningEngine.h"
#include "Torus.h"

#include <benchmark/benchmark.h>
#include <cmath>

namespace
{

// Four bones a point.
class Character
{
public:
    // Ties the points of a torus to the bones. The cage is made in the initializer list, which
    // works because the engine and the scene are declared, and so constructed, before it.
    Character(uint32_t side) : cage(MakeTorus(scene, side))
    {
        skin->SetScene(scene);
        skin->SetSource(0, cage);
        for (int i = 0; i < BONES; ++i) {
            const MATRIX3D rest;
            bones[i] = scene->CreateChild(0, nullptr, "e3_bone");
            bones[i]->SetRestMatrix(&rest);
        }
        // The points fall into 60 runs by their index, and each point takes the bone of its run
        // and the next three, wrapping at the end. With 6,000 points, point 5950 gets bones 59, 0,
        // 1 and 2. The four weights add up to 1.
        for (uint32_t i = 0; i < cage->pointcount; ++i)
            for (uint32_t k = 0; k < 4; ++k)
                skin->AddVertexWeight(i, bones[(i * BONES / cage->pointcount + k) % BONES], 0.25f);
        skin->Fix();
    }

    void Move()
    {
        ++frame;
        for (int i = 0; i < BONES; ++i) {
            MATRIX3D matrix;
            // The second angle changes with each frame and starts over after 50, so successive
            // poses differ but stay small: bone 59 gets at most 59 / 500 and 49 / 500.
            matrix.SetRotate(POINT3D(float(i), float(frame % 50), 1) / 500);
            bones[i]->SetMatrix(&matrix, false);
        }
    }

    static constexpr int BONES = 60;
    RunningEngine engine;
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_PTR<TOBJ3D> cage;
    e3_PTR<e3_SKIN> skin{new e3_SKIN};
    e3_NODE* bones[BONES];
    int frame = 0;
};

void MakeNormals(e3_MESH* mesh)
{
    mesh->UpdateGeometryCache(e3_CACHE_TRIANGLES | e3_CACHE_RENDERVERTICES | e3_CACHE_VERTEXNORMALS,
                              nullptr, nullptr, nullptr);
}

// Frames of an object that stands on the character's skin.
void RunFrames(benchmark::State& state, Character& character, e3_OBJECT* object, bool normals)
{
    // The count holds for the whole process, so it is set back to 0 after the loop; otherwise the
    // next benchmark would inherit it.
    e3SetWorkerCount(uint32_t(state.range(1)));
    // The evaluated mesh is let go at the end of each call, so a frame doesn't hand its result on
    // to the next.
    const auto show = [&] {
        const e3_PTR<e3_MESH> mesh(object->EvaluateMesh(e3_CLONE_SELF, nullptr));
        if (normals)
            MakeNormals(mesh);
    };
    // One frame runs untimed, to take the one-time preparation out of the measurement.
    character.Move();
    show();
    for (auto _ : state) {
        character.Move();
        show();
    }
    e3SetWorkerCount(0);
}

void BM_Skin(benchmark::State& state)
{
    // The argument is roughly the number of points, and its root, cut to a whole number, is the
    // side: 25,000 gives 158.
    Character character(uint32_t(std::sqrt(state.range(0))));
    RunFrames(state, character, character.skin, false);
}

void BM_SkinWithNormals(benchmark::State& state)
{
    Character character(uint32_t(std::sqrt(state.range(0))));
    // Apart from the normals this is the same run as BM_Skin, so the difference between the two is
    // their cost.
    RunFrames(state, character, character.skin, true);
}

// 10,000 quads, with as many passes.
void BM_SmoothCharacter(benchmark::State& state)
{
    Character character(100);
    const e3_PTR<e3_SUBD> smooth(new e3_SUBD);
    smooth->SetScene(character.scene);
    // The skin is the source here as the cage is the source of the skin, so evaluating the last
    // object brings the moved bones through the whole chain.
    smooth->SetSource(0, character.skin);
    smooth->SetParam(e3_PARAM_SUBDLEVEL, state.range(0), e3_VALUE_INT);
    RunFrames(state, character, smooth, true);
}

} // namespace

BENCHMARK(BM_Skin)
    ->ArgsProduct({{25000, 100000}, {1, 0}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(BM_SkinWithNormals)
    ->ArgsProduct({{25000, 100000}, {1, 0}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(BM_SmoothCharacter)
    ->ArgsProduct({{2, 3}, {1, 0}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
