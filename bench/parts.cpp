// Scenes of many parts, with 10 triangles each. Frames show the engine's share: a driver that
// transforms the geometry by itself takes the calls and draws nothing. The argument is the number
// of parts.
#include "common/Random15.h"
#include "Scene/E3GCPartList.h"
#include "tests/fixtures/MakeMesh.h"
#include "tests/fixtures/RunningEngine.h"
#include "tests/fixtures/TestDriver.h"

#include <benchmark/benchmark.h>
#include <cmath>

namespace
{

// Times frames and hit tests on a generated scene whose size comes from the benchmark's argument.
// Assembly builds the scene once and paints a first frame; after that each timed pass of Paint
// applies one change and renders again, while Pick leaves the scene alone and casts random hit
// tests into it. The driver only counts the meshes it is handed, and that count becomes the
// reported result. Changes pile up within a run: parts that were selected, hidden or added stay so
// for the following iterations.
class Driver final : public TestDriver
{
public:
    // The same two capabilities are set in the inherited array and answered by GetCaps, so a
    // change to one belongs in the other too.
    Driver() { caps[DRIVER_CAPS_TRANSFORM] = caps[DRIVER_CAPS_FLOATSCREEN] = 1; }
    int GetCaps(int question) override
    {
        return question == DRIVER_CAPS_TRANSFORM || question == DRIVER_CAPS_FLOATSCREEN;
    }
    // The comma counts the call first and then returns 1.
    int DrawMesh(TOBJ3D*, RENDER_SPEC&) override { return ++drawn, 1; }
    int FramePhase(DRIVER_PHASE, int) override { return 1; }
    void SetModelMatrix(const MATRIX3D*) override {}
    e3_WORD SetParam(int, e3_WORD, e3_VALUETYPE) override { return 1; }

    int64_t drawn = 0;
};

// Parts at random places in a cube, in groups of ten.
class Assembly
{
public:
    // The edge of the cube is the cube root of the count, which keeps about one part per unit of
    // volume at any size: 10,000 parts give an edge of about 21.5, 100,000 about 46.4.
    explicit Assembly(int count) : range(std::cbrt(float(count)))
    {
        scene->render->gridMode = GRID_MODE_OFF;
        viewport = scene->CreateViewport(nullptr, 1280, 800, e3_VIEWPORT_MODEL);
        viewport->driver = driver.get();
        scene->driver = driver.get();
        scene->SetViewSize(viewport, 1280, 800, true);
        for (int i = 0; i < count; ++i) {
            // This is true for i = 0, so a group exists before the first Add. With 25 parts there
            // would be three groups, the last with five.
            if (i % 10 == 0)
                group = scene->CreateChild(0, nullptr, nullptr);
            parts.push_back(Add(group));
        }
        scene->PostProcess(nullptr);
        Look(2);
        // Whatever the first frame has to prepare is paid here, outside the timed loop.
        Paint();
    }
    // The body runs before the members are destroyed, so the viewport and the scene let go of the
    // driver while all of them still exist.
    ~Assembly()
    {
        viewport->driver = nullptr;
        scene->driver = nullptr;
    }

    // Each call builds a mesh of its own, so 10,000 parts are 10,000 meshes. The last two
    // triangles are one fin with both windings, reaching out to (2, 2, 0). The new node is not
    // entered in parts; the constructor does that itself.
    e3_NODE* Add(e3_NODE* parent)
    {
        // Two stacked pyramids without their lowest faces.
        const e3_PTR<TOBJ3D> mesh = MakeMesh<TOBJ3D>(
            scene.get(),
            {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {.5f, .5f, 1}, {.5f, .5f, -1}, {2, 2, 0}},
            {{0, 1, 4},
             {1, 2, 4},
             {2, 3, 4},
             {3, 0, 4},
             {1, 0, 5},
             {2, 1, 5},
             {3, 2, 5},
             {0, 3, 5},
             {1, 6, 2},
             {2, 6, 1}});
        e3_NODE* const node = parent->CreateChild(0, nullptr, nullptr);
        node->SetObject(mesh.get());
        Move(node);
        return node;
    }

    void Move(e3_NODE* node)
    {
        // The division turns a 15-bit draw into a fraction below 1: 16384 gives half the range.
        // The angles below use the same spread as the offsets.
        const auto place = [&] { return float(random()) / 32768 * range; };
        MATRIX3D matrix;
        matrix.SetRotate(POINT3D(place(), place(), place()));
        matrix.Offset(POINT3D(place(), place(), place()));
        node->SetMatrix(&matrix, false);
    }

    // From so many times its size away, a little further around each time.
    void Look(float distance)
    {
        auto* const camera =
            static_cast<e3_CAMERA*>(viewport->cameraNode->CastObject(e3_TYPE_CAMERA));
        const POINT3D target = POINT3D(1, 1, 1) * (range / 2), up(0, 0, 1);
        // The eye circles the middle of the cube, a little above it. For an edge of 46.4, a
        // distance of 2 puts it about 97 units from the middle, well outside, and 0.1 puts it
        // under 5 units away, among the parts.
        const POINT3D eye =
            target + POINT3D(std::cos(angle), std::sin(angle), 0.3f) * (range * distance);
        // The step makes successive views differ; a full circle takes about 628 calls.
        angle += 0.01f;
        camera->SetOrg(&eye);
        camera->SetTarget(&target);
        camera->SetUp(&up);
        scene->UpdateScreen(SCREEN_VIEWCHANGED, viewport);
    }

    void Paint() { scene->Render(viewport, nullptr, nullptr, nullptr, SCENE_RENDER_FORCE); }

    // Two draws are joined to 30 bits, since one ends at 32767 and would leave most of 100,000
    // parts out of reach. The same part can come up again, and parts must not be empty because of
    // the modulo.
    e3_NODE* AnyPart() { return parts[(random() << 15 | random()) % parts.size()]; }

    // Declared before the scene, and therefore destroyed after it.
    e3_PTR<Driver> driver{new Driver};
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_VIEWPORT* viewport;
    std::vector<e3_NODE*> parts;

private:
    const float range;
    float angle = 0;
    e3_NODE* group = nullptr;
    Random15 random;
};

// Paints after each change.
template<class Change> void Paint(benchmark::State& state, Change change)
{
    // Made before the assembly and so destroyed after it, as the assembly creates and releases
    // engine objects.
    const RunningEngine engine;
    Assembly assembly(int(state.range(0)));
    // Drops the meshes counted during the constructor's own frame.
    assembly.driver->drawn = 0;
    for (auto _ : state) {
        change(assembly);
        assembly.Paint();
    }
    state.counters["drawn"] =
        benchmark::Counter(double(assembly.driver->drawn), benchmark::Counter::kAvgIterations);
}

// The change is pasted in as a statement, so it may be a whole loop, but a comma outside
// parentheses would split it into further macro arguments.
#define FRAME(name, change)                                                                        \
    BENCHMARK_CAPTURE(Paint, name, [](Assembly& it) { change; })                                   \
        ->Arg(10000)                                                                               \
        ->Arg(100000)                                                                              \
        ->Unit(benchmark::kMillisecond)

FRAME(CameraMoved, it.Look(2));
FRAME(CameraInside, it.Look(0.1f));
FRAME(PartMoved, it.Move(it.AnyPart()));
FRAME(PartSelected, it.scene->SelectNode(it.AnyPart(), SELECT_ON));
FRAME(PartHidden, it.AnyPart()->SetParam(e3_PARAM_VISIBLE, 0, e3_VALUE_BOOL));
// The new part hangs directly under the scene, outside the groups, and the scene grows by one part
// per iteration.
FRAME(PartAdded, it.Add(it.scene.get()));
// Empties the list before the timed frame, which then can't build on the list of the frame before.
FRAME(First, it.scene->partList->Clear());
FRAME(HundredMoved, for (int i = 0; i < 100; ++i) it.Move(it.AnyPart()));

// What lies under the mouse, or within so many pixels.
void Pick(benchmark::State& state)
{
    const RunningEngine engine;
    Assembly assembly(int(state.range(0)));
    Random15 random;
    int found = 0;
    for (auto _ : state) {
        e3_HITTEST pick;
        pick.tolerance = float(state.range(1));
        // The comparison counts as 0 or 1, so the tolerance flag is set for 20 pixels and left out
        // for 0.
        pick.flags = e3_HIT_RENDERABLES | (pick.tolerance > 0) * e3_HIT_TOLERANCE;
        // The ranges match the 1280 x 800 view that Assembly sets up.
        pick.x = float(random() % 1280);
        pick.y = float(random() % 800);
        found += assembly.scene->GetObjectFromPoint(&pick) != nullptr;
    }
    state.counters["found"] = benchmark::Counter(found, benchmark::Counter::kAvgIterations);
}
BENCHMARK(Pick)
    ->ArgNames({"parts", "within"})
    ->ArgsProduct({{10000, 100000}, {0, 20}})
    ->Unit(benchmark::kMillisecond);

} // namespace
