// What scripts pay for reading nodes: the position of one, 100,000 times, and a walk over a scene.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <gtk/gtk.h>

#include "TeruRT.h"
#include "V4CTeruInstance.h"

namespace
{

// Times scripts that read node properties through a runtime instance. Run makes one Host,
// evaluates the setup script once untimed, and then evaluates the measured script in each
// iteration; both use the same instance, so the nodes of the first are there for the second. A
// nonzero answer from EvalJS counts as failure.
struct Host {
    Host()
    {
        // The variables are set before the instance is created, so they are in place for its
        // start; the 1 replaces values from the caller's environment.
        setenv("DRAV_INSTALL_DIR", PLUGIN_DIR "/..", 1);
        setenv("DRAV_CONFIG", ".", 1);
        gtk_init(nullptr, nullptr);
        instance = V4CCreateInstanceRT();
        instance->Init(V4E_RUNTIME_PLAYBACK);
    }
    ~Host() { V4CRetireInstanceRT(instance); }

    V4CRuntimeInstance* instance;
};

void Run(benchmark::State& state, const char* setup, const char* script)
{
    const Host host;
    if (host.instance->EvalJS(setup))
        state.SkipWithError("the scene can't be made");
    for (auto _ : state)
        if (host.instance->EvalJS(script))
            state.SkipWithError("the script fails");
}

void Positions(benchmark::State& state)
{
    // The node is looked up once per run, so the 100,000 property reads make up nearly all of the
    // work.
    Run(state, "scene.createLight()",
        "var node = scene.lights.getByIndex(0), sum = 0;"
        "for (var i = 0; i < 100000; ++i) sum += node.transform.translation.x");
}
BENCHMARK(Positions)->Unit(benchmark::kMillisecond);

void Names(benchmark::State& state)
{
    Run(state, "for (var i = 0; i < 1000; ++i) scene.createLight().name = 'light ' + i",
        "for (var i = 0, nodes = scene.nodes, text = 0; i < nodes.count; ++i)"
        "    text += nodes.getByIndex(i).name.length");
}
BENCHMARK(Names)->Unit(benchmark::kMillisecond);

} // namespace
