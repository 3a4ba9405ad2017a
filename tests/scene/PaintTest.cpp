/*
 * Runs frames of a scene against a driver that puts its calls down as lines of text, and compares
 * them with a list. The drawn objects write into the same log, so it shows how phases and passes
 * follow each other. A typical test adds objects, paints and then reads the log, the driver's
 * lines and polygons or the lists in the scene. Paint empties the log first, so it holds one frame
 * at a time.
 */
#include "RunningEngine.h"
#include "TestContext.h"
#include "TestDriver.h"
#include "TestObject.h"

#include <functional>
#include <gmock/gmock.h>

using testing::Each;
using testing::ElementsAre;
using testing::Field;

namespace
{

// Writes down the phases of a frame and what lies between them.
class FrameDriver : public TestDriver
{
public:
    int FramePhase(DRIVER_PHASE phase, int value) override
    {
        log.push_back("phase " + std::to_string(phase));
        return phase == refused ? 0 : value + 1;
    }
    void SetViewportSize(int width, int height) override
    {
        log.push_back("size " + std::to_string(width) + " x " + std::to_string(height));
    }
    void SetBackground(uint32_t color) override
    {
        log.push_back("background " + std::to_string(color));
    }
    void PresentFrame(_GdkDrawable*, const tagRECT*) override { log.push_back("present"); }
    e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE) override
    {
        log.push_back("state " + std::to_string(id) + " " + std::to_string(value));
        return 1;
    }

    std::vector<std::string> log;
    int refused = -1;
};

// Notes in the driver's log how it is drawn.
class DrawnObject : public TestObject
{
public:
    DrawnObject(FrameDriver& driver, std::string name, RENDER_MODE later)
        : TestObject(e3_TYPE_RENDERABLE, {{-1, -1, -1}, {1, 1, 1}}), driver(driver),
          name(std::move(name)), later(later)
    {
    }
    // Runs the test's hook before the object is drawn, which lets a test interrupt the frame or
    // take nodes away in the middle of it. What goes into spec.later decides whether the object is
    // drawn a second time at the end.
    E3RESULT PreRender(e3_VIEWPORT*, e3_NODE*, const MATRIX3D*, RENDER_SPEC2& spec,
                       e3_CONTEXT*) override
    {
        if (onPrepare)
            onPrepare();
        spec.later = later;
        return 1;
    }
    E3RESULT Render(e3_VIEWPORT*, e3_NODE*, const MATRIX3D*, RENDER_SPEC& spec,
                    e3_CONTEXT*) override
    {
        driver.log.push_back(name + " pass " + std::to_string(spec.pass) + " mode " +
                             std::to_string(spec.mode) +
                             (spec.flags & RENDER_SPEC_SELECTED ? " selected" : ""));
        return 1;
    }

    FrameDriver& driver;
    const std::string name;
    const RENDER_MODE later;
    std::function<void()> onPrepare;
};

class Frame : public testing::Test
{
protected:
    // The grid is off so that its calls stay out of the log. The viewport starts at 0 x 0 and gets
    // its size through SetViewSize, which leaves a change for the first frame to pass to the
    // driver.
    Frame()
    {
        scene->render->gridMode = GRID_MODE_OFF;
        viewport = scene->CreateViewport(nullptr, 0, 0, e3_VIEWPORT_MODEL);
        viewport->driver = driver.get();
        scene->SetViewSize(viewport, 400, 200, true);
    }
    // Takes the driver out while the viewport still exists; the members, and with them the scene
    // and the driver, end only afterwards.
    ~Frame() override { viewport->driver = nullptr; }

    e3_PTR<DrawnObject> Add(const std::string& name, RENDER_MODE later = RENDER_MODE_DEFAULT)
    {
        e3_PTR<DrawnObject> object(new DrawnObject(*driver, name, later));
        scene->CreateChild(0, nullptr, nullptr)->SetObject(object.get());
        return object;
    }

    E3RESULT Paint(uint32_t flags = 0, e3_CONTEXT* context = nullptr)
    {
        driver->log.clear();
        int window = 0; // the driver only hands it on
        return scene->Render(viewport, reinterpret_cast<_GdkDrawable*>(&window), nullptr, context,
                             flags | SCENE_RENDER_NOSTATUS);
    }

    // What was drawn, without the frame around it.
    std::vector<std::string> Drawn() const
    {
        std::vector<std::string> drawn;
        for (const std::string& entry : driver->log)
            if (entry.find("pass") != std::string::npos)
                drawn.push_back(entry);
        return drawn;
    }

    RunningEngine engine;
    e3_PTR<FrameDriver> driver{new FrameDriver};
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_VIEWPORT* viewport = nullptr;
};

} // namespace

TEST_F(Frame, IsPaintedOnceAndThenOnlyShown)
{
    // The first frame passes on the size and paints. Nothing has changed for the second, so it is
    // only presented. A forced third one paints again without the size line, as the driver knows
    // it already, and with phases 4 and 5 in addition.
    EXPECT_EQ(Paint(), 1);
    EXPECT_THAT(driver->log,
                ElementsAre("phase 0", "size 400 x 200", "phase 6", "background 3289650", "phase 2",
                            "phase 3", "present", "phase 1"));
    EXPECT_EQ(Paint(), 1);
    EXPECT_THAT(driver->log, ElementsAre("phase 0", "present", "phase 1"));
    Paint(SCENE_RENDER_FORCE);
    EXPECT_THAT(driver->log, ElementsAre("phase 0", "phase 6", "phase 4", "background 3289650",
                                         "phase 2", "phase 5", "phase 3", "present", "phase 1"));
    // If the driver refuses to begin, the frame ends there, without even the closing phase 1, and
    // the driver is left without a context.
    driver->refused = DRIVER_PHASE_BEGIN;
    Paint(SCENE_RENDER_FORCE);
    EXPECT_THAT(driver->log, ElementsAre("phase 0"));
    EXPECT_EQ(driver->context, nullptr);
}

TEST_F(Frame, WaitsWhileTheSceneIsLocked)
{
    scene->Lock();
    EXPECT_EQ(Paint(), SCENE_RESULT_LOCKED);
    EXPECT_TRUE(driver->log.empty());
    EXPECT_EQ(Paint(SCENE_RENDER_LOCKED), 1);
    scene->UnLock();
    driver->caps[DRIVER_CAPS_UNUSABLE] = 1;
    viewport->sizeChanged = true;
    EXPECT_EQ(Paint(), SCENE_RESULT_UNUSABLE);
    viewport->driver = nullptr;
    EXPECT_EQ(Paint(), 1);
}

TEST_F(Frame, DrawsWhatAskedForItOnceMoreAtTheEnd)
{
    const auto solid = Add("solid"), glass = Add("glass", RENDER_MODE_TRANSPARENT);
    const auto last = Add("last");
    scene->SelectNode(static_cast<e3_NODE*>(scene->nodeList->At(scene->nodeList->count - 1)),
                      SELECT_ON);
    Paint();
    // The transparent object is drawn twice: in its turn in mode 0, and in mode 9 as pass 2 after
    // the others, even the one added later. The queue that holds it until then has to be empty
    // after the frame.
    EXPECT_THAT(Drawn(), ElementsAre("solid pass 1 mode 0", "glass pass 1 mode 0",
                                     "last pass 1 mode 0 selected", "glass pass 2 mode 9"));
    EXPECT_EQ(scene->sortQueue->count, 0);
}

TEST_F(Frame, LeavesNothingBehindWhenItIsInterrupted)
{
    TestContext context;
    const auto glass = Add("glass", RENDER_MODE_TRANSPARENT), last = Add("last");
    last->onPrepare = [&] { context.interruptFlags = e3_INTERRUPT_STOP | e3_INTERRUPT_CANCEL; };
    EXPECT_EQ(Paint(0, &context), SCENE_RESULT_INTERRUPTED);
    EXPECT_EQ(scene->sortQueue->count, 0);
    EXPECT_THAT(driver->log, testing::Not(testing::Contains("present")));

    last->onPrepare = nullptr;
    for (int i = 0; i < 200; ++i)
        scene->CreateChild(0, nullptr, nullptr)->SetObject(last.get());
    EXPECT_EQ(Paint(), 1); // what was left out is painted now
    // A leftover from the interrupted frame would draw glass a second time in pass 2, so exactly
    // one such line is expected, however many nodes were added.
    const auto drawn = Drawn();
    EXPECT_EQ(std::count(drawn.begin(), drawn.end(), "glass pass 2 mode 9"), 1);
}

TEST_F(Frame, HasAGridWithTheWantedLook)
{
    scene->gridBox = {{-1, -2, -3}, {1, 2, 3}};
    // A field of ten by ten cells has 100 faces and 2 x 11 x 10 = 220 edges, which are the numbers
    // expected here. A mode beyond the known ones, such as 4, draws nothing.
    struct {
        int mode;
        size_t lines, polygons;
    } const cases[] = {{GRID_MODE_OFF, 0, 0},
                       {GRID_MODE_WIRE, 220, 0},
                       {GRID_MODE_SOLID, 0, 100},
                       {GRID_MODE_TRANSPARENT, 0, 100},
                       {4, 0, 0}};
    for (const auto& test : cases) {
        driver->lines.clear();
        driver->polygons.clear();
        scene->PaintGrid(viewport, test.mode);
        EXPECT_EQ(driver->lines.size(), test.lines);
        EXPECT_EQ(driver->polygons.size(), test.polygons);
    }
    scene->render->gridSize = 0;
    scene->PaintGrid(viewport, GRID_MODE_SOLID);
}

TEST_F(Frame, LeavesOutWhatIsTakenAwayMeanwhile)
{
    const auto first = Add("first", RENDER_MODE_TRANSPARENT), second = Add("second");
    Add("third");
    // Preparing first takes out third, and first is drawn. Preparing second takes out second
    // itself and then first, so second isn't drawn and first misses its later pass. The local
    // pointers keep both objects alive while their nodes go.
    first->onPrepare = [&] { scene->RemoveChild(scene->lastChild); };
    second->onPrepare = [&] {
        while (scene->lastChild->object == second || scene->lastChild->object == first)
            scene->RemoveChild(scene->lastChild);
    };
    EXPECT_EQ(Paint(), 1);
    EXPECT_THAT(Drawn(), ElementsAre("first pass 1 mode 0"));
}

TEST_F(Frame, IsPaintedWithoutACamera)
{
    const auto glass = Add("glass", RENDER_MODE_TRANSPARENT);
    scene->render->gridMode = GRID_MODE_TRANSPARENT;
    // This frame gives the viewport a view to keep. Without a camera the next one uses it again,
    // and glass still gets both passes, hence 2 lines.
    Paint();
    viewport->SetCamera(nullptr);
    scene->UpdateScreen(SCREEN_VIEWCHANGED, viewport);
    EXPECT_EQ(Paint(), 1);
    EXPECT_EQ(Drawn().size(), 2u) << "the last view stays";
}

TEST_F(Frame, ShowsAxesOfTheWantedLength)
{
    MATRIX3D stretched, flat;
    // The length is meant in the world: with a scale of 3 and a length of 2 the x axis ends at 2,
    // not 6. A scale of 0 can't be divided out, so the third line has to stay at the origin.
    stretched.SetScale({3, 1, 0});
    driver->lines.clear();
    viewport->PaintAxis(&stretched, 2, e3_PAINTAXIS_X | e3_PAINTAXIS_Y);
    EXPECT_EQ(driver->lines[0].b, POINT3D(2, 0, 0));
    EXPECT_EQ(driver->lines[0].color, scene->colors[SCENE_COLOR_XAXIS]);
    EXPECT_EQ(driver->lines[2].b, POINT3D(0, 0, 0));
    EXPECT_EQ(driver->lines[2].color, WIDGET_HIGHLIGHT);
    EXPECT_EQ(driver->lines.size(), 3 + 8 + 6);
    driver->polygons.clear();
    viewport->PaintBOX(nullptr, {{0, 0, 0}, {1, 1, 1}}, 0, e3_PAINTBOX_FACES);
    EXPECT_EQ(driver->polygons.size(), 6u);
    viewport->PaintBOX(nullptr, BOX3D(), 0, e3_PAINTBOX_FACES);
    EXPECT_EQ(driver->polygons.size(), 6u);
}

TEST_F(Frame, HasArrowsAsWideInAllDirections)
{
    scene->CheckLens(viewport, nullptr);
    // The size in the world that stands for 30 pixels. The second point of each side is expected
    // at half of it along the arrow, 15 pixels, and a tenth beside it, 3 pixels, whatever the
    // length of the direction.
    const float pixels = TSCENE3D::CalcWidgetScaleFactor(viewport, {}, 30);
    for (const POINT3D direction : {POINT3D(2, 0, 0), POINT3D(0, -1, 1), POINT3D(1, 1, 1)}) {
        driver->polygons.clear();
        viewport->DrawArrow({}, direction, 1, 1, {1, 1, 1});
        ASSERT_EQ(driver->polygons.size(), 7u);
        const POINT3D along = direction / direction.Length();
        for (const auto& side : driver->polygons) {
            EXPECT_NEAR(Dot(side.points[1], along), pixels / 2, pixels / 1000);
            EXPECT_NEAR(Cross(side.points[1], along).Length(), pixels / 10, pixels / 1000);
        }
    }
}

TEST_F(Frame, IsLitByTheSceneOrByAScheme)
{
    struct {
        int scheme;
        int lights;
        bool followsEye;
    } const cases[] = {{LIGHT_SCHEME_WHITE, 3, false},
                       {LIGHT_SCHEME_CUBE, 6, false},
                       {LIGHT_SCHEME_CAD, 4, true},
                       {LIGHT_SCHEME_HEADLAMP, 1, true},
                       {11, 0, false},
                       {LIGHT_SCHEME_NONE, 0, false}};
    for (const auto& test : cases) {
        scene->SetLight(test.scheme);
        Paint(SCENE_RENDER_FORCE);
        ASSERT_EQ(scene->lightCache->count, test.lights) << test.scheme;
        if (test.followsEye) {
            const auto* const first = static_cast<LIGHTCACHE*>(scene->lightCache->At(0));
            EXPECT_LT((first->position - viewport->lens->GetOrigin()).Length(), 1e-4);
        }
    }
    const e3_PTR<LIGHT3D> own(new LIGHT3D(scene.get()));
    scene->CreateChild(0, nullptr, nullptr)->SetObject(own.get());
    // With this switch and a light of its own in the scene, a scheme adds no lights.
    scene->render->switches |= RENDER_SWITCH_OWNLIGHTS;
    scene->SetLight(LIGHT_SCHEME_DAY);
    EXPECT_EQ(scene->lights->count, 0);

    scene->render->switches = RENDER_SWITCH_POINTLIGHTS;
    // The box has its centre at (2, 4, 7). The place expected is off it by (9.0509, 6.7882,
    // 2.2627), in the proportion 4 : 3 : 1.
    scene->bounds = {{1, 2, 3}, {3, 6, 11}};
    scene->SetLight(LIGHT_SCHEME_WHITE);
    const auto* const node = static_cast<e3_NODE*>(scene->lights->At(0));
    const POINT3D place = static_cast<LIGHT3D*>(node->object.get())->position;
    EXPECT_LT((place - POINT3D(11.0509f, 10.7882f, 9.2627f)).Length(), 1e-3);
}

TEST_F(Frame, ForgetsNodesThatLeave)
{
    e3_NODE* const outer = scene->CreateChild(0, nullptr, nullptr);
    e3_NODE* const inner = outer->CreateChild(0, nullptr, nullptr);
    scene->SelectNode(inner, SELECT_ON);
    scene->clipPlaneNode = inner;
    // Only outer is removed, and inner goes with it. The scene must drop its pointers to nodes
    // further down too, or they would lead to a node that has ended.
    scene->RemoveChild(outer);
    EXPECT_EQ(scene->GetSelected(), nullptr);
    EXPECT_EQ(scene->selection->count, 0);
    EXPECT_EQ(scene->clipPlaneNode, nullptr);
}
