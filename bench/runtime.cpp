// What a host feels of the runtime. It needs a display: xvfb-run build/release/bin/bench_runtime
#include "Rendering/V4CZQRenderContext.h"
#include "tests/fixtures/TempFolder.h"
#include "Torus.h"
#include "V4CTeruInstance.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <gtk/gtk.h>

namespace
{

constexpr int WIDTH = 800, HEIGHT = 600;

// An instance that shows a torus.
class View
{
public:
    explicit View(uint32_t side)
    {
        gtk_init(nullptr, nullptr);
        window = gtk_window_new(GTK_WINDOW_POPUP);
        GtkWidget* const widget = gtk_fixed_new();
        gtk_window_set_default_size(GTK_WINDOW(window), WIDTH, HEIGHT);
        gtk_container_add(GTK_CONTAINER(window), widget);
        gtk_widget_show_all(window);
        instance->Init(V4E_RUNTIME_PLAYBACK);
        instance->SetViewport(widget, 0, 0, WIDTH, HEIGHT, WIDTH, HEIGHT, 0, 0, 0, 0);
        TSCENE3D* const scene =
            static_cast<V4CTeruInstance*>(instance)->GetRenderContext()->GetScene();
        const e3_PTR<TOBJ3D> torus = MakeTorus(scene, side);
        scene->CreateChild(0, nullptr, nullptr)->SetObject(torus);
        scene->PostProcess(nullptr);
        instance->Render();
    }
    View(const View&) = delete;
    ~View()
    {
        V4CRetireInstanceRT(instance);
        gtk_widget_destroy(window);
    }

    V4CRuntimeInstance* operator->() const { return instance; }

private:
    V4CRuntimeInstance* const instance = V4CCreateInstanceRT();
    GtkWidget* window;
};

// Over a million triangles, while a script wants to know what lies under the mouse.
void MoveMouse(benchmark::State& state)
{
    const View view(707);
    view->EvalJS("found = 0; h = new MouseEventHandler; h.onMouseMove = true;"
                 "h.onEvent = function(e) { found += e.hits.length };"
                 "runtime.addEventHandler(h)");
    view->MouseEvent(WIDTH / 2, HEIGHT / 2, V4E_MOUSE_MOVE); // prepares the mesh
    long x = 0;
    for (auto _ : state) {
        x = (x + 7) % WIDTH;
        view->MouseEvent(x, HEIGHT / 2, V4E_MOUSE_MOVE);
    }
    if (view->EvalJS("if (!found) missed()"))
        state.SkipWithError("nothing was hit");
}
BENCHMARK(MoveMouse)->Unit(benchmark::kMicrosecond);

// The measure tool shows what it would snap to, and after a first click what it would measure. The
// frame counts, too.
void Measure(benchmark::State& state)
{
    const View view(707);
    view->ToolEvent(L"Measure", V4E_BUTTON_TOOL);
    long x = WIDTH / 2, y = HEIGHT / 3;
    view->MouseEvent(x, y, V4E_MOUSE_MOVE);
    if (state.range(0))
        view->MouseEvent(x, y, V4E_MOUSE_DOWN | V4E_MOUSE_LEFT);
    for (auto _ : state) {
        x = (x + 7) % WIDTH;
        view->MouseEvent(x, y, V4E_MOUSE_MOVE);
    }
}
BENCHMARK(Measure)->ArgName("picked")->Arg(0)->Arg(1)->MeasureProcessCPUTime()->Unit(
    benchmark::kMicrosecond);

void ReadPositions(benchmark::State& state)
{
    const View view(10);
    view->EvalJS("node = scene.nodes.getByIndex(0)");
    for (auto _ : state) {
        if (view->EvalJS("for (var i = 0, sum = 0; i < 100000; ++i)"
                         "sum += node.transform.translation.x"))
            state.SkipWithError("the script failed");
    }
}
BENCHMARK(ReadPositions)->Unit(benchmark::kMillisecond);

void OpenASecondInstance(benchmark::State& state)
{
    const View first(10);
    for (auto _ : state)
        const View second(10);
}
BENCHMARK(OpenASecondInstance)->Unit(benchmark::kMillisecond);

// A new process, from its start to its end, with a picture in a file.
void PaintTheFirstPicture(benchmark::State& state)
{
    const TempFolder folder;
    folder.Write("square.obj", "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nf 1 2 3 4\n");
    const std::string command =
        "\"" VIEWER "\" " + folder.File("square.obj") + " --output " + folder.File("square.png");
    for (auto _ : state)
        if (std::system(command.c_str()))
            state.SkipWithError("the viewer failed");
}
BENCHMARK(PaintTheFirstPicture)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
