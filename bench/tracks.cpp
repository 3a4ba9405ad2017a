// Nodes that play: each has tracks of a thousand keys for its position, rotation and scale. The
// arguments are the number of nodes and the form of the rotations (ROTATIONKEY).
#include "GCore.h"

#include <benchmark/benchmark.h>
#include <cmath>

namespace
{

// Keys are 0.1 apart, so a track has its last key at 99.9.
constexpr int KEYS = 1000;
constexpr float FRAME = 1 / 60.0f;

// The axis tilts with the sine of the time, so neighbouring keys differ in it. The angle depends
// on the form: 0.01 in each angle-axis key, otherwise the key's own time.
void AddKeys(e3_CONTROL* move, int form)
{
    const POINT3D one(1, 1, 1);
    for (int i = 0; i < KEYS; ++i) {
        const float time = i * 0.1f;
        const POINT3D place(time, std::sin(time), 0);
        const ANGLEAXIS turn({0, place.y, 1}, form == ROTATIONKEY_ANGLEAXIS ? 0.01f : time);
        const QUAT rotation(turn);
        static_cast<TPosKey*>(move->AddPositionKey(time, nullptr))->SetPosition(&place);
        static_cast<TScaleKey*>(move->AddScaleKey(time, nullptr))->SetScale(&one);
        auto* const key = static_cast<TRotKey*>(move->AddRotationKey(time, nullptr));
        form == ROTATIONKEY_ANGLEAXIS ? key->SetAngleAxis(&turn) : key->SetQuaternion(&rotation);
    }
}

// Without movesNodes the controllers are asked directly, one by one and without a parent's matrix;
// with it the scene does the whole work in one call.
void Play(benchmark::State& state, bool movesNodes)
{
    e3_InitMiniLib(e3Wide(PLUGIN_DIR "/").c_str());
    {
        // The block makes the scene pointer let go before e3_DoneMiniLib ends the library.
        const e3_PTR<TSCENE3D> scene(new TSCENE3D(nullptr));
        // Plain pointers that keep nothing alive, used only while the scene is there.
        std::vector<e3_CONTROL*> controls;
        for (int i = 0; i < state.range(0); ++i) {
            e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
            controls.push_back(static_cast<e3_CONTROL*>(node->AddController(e3_PROP_TRANSFORM)));
            AddKeys(controls.back(), int(state.range(1)));
        }
        float time = 0;
        for (auto _ : state) {
            // Goes on by a sixtieth and starts over at 100, after about 6000 passes, so that a
            // long run stays within the tracks.
            time = std::fmod(time + FRAME, KEYS * 0.1f);
            if (movesNodes) {
                scene->Animate(time, 0);
                continue;
            }
            for (e3_CONTROL* control : controls) {
                MATRIX3D own, forChildren;
                control->GetTransform(time, &own, &forChildren, nullptr);
                benchmark::DoNotOptimize(own);
            }
        }
    }
    e3_DoneMiniLib(api);
}

void Evaluate(benchmark::State& state) { Play(state, false); }
void Animate(benchmark::State& state) { Play(state, true); }

} // namespace

// The second argument reaches AddKeys as the form and is compared with ROTATIONKEY_ANGLEAXIS
// there.
BENCHMARK(Evaluate)->ArgsProduct({{100, 1000}, {0, 1}})->Unit(benchmark::kMillisecond);
BENCHMARK(Animate)->ArgsProduct({{100, 1000}, {0, 1}})->Unit(benchmark::kMillisecond);
