// What the handlers of scripts hear of the host's events.
#include "MakeMesh.h"
#include "Rendering/V4CZQRenderContext.h"
#include "Scripting/Modules/V4CWqApplication.h"
#include "TestHost.h"
#include "TestObserver.h"
#include "V4CTeruInstance.h"
#include "VirtualDisplay.h"

#include <gtest/gtest.h>

namespace
{

class Events : public testing::Test
{
protected:
    // Adds a handler that prints expressions of its event, with spaces between them.
    void Listen(const std::string& kind, const std::string& expressions,
                const std::string& settings = "")
    {
        host.Run("(function() { var h = new " + kind + "Handler; h.onEvent = function(e) {" +
                 "console.print([" + expressions + "].join(' ') + ';') };" + settings +
                 "runtime.addEventHandler(h) })()");
        ASSERT_EQ(host.reported, L"");
    }
    std::wstring Hear(const std::function<void()>& event)
    {
        host.printed.clear();
        event();
        return host.printed;
    }

    const bool hasDisplay = VirtualDisplay::Open();
    TestHost host;
};

TEST_F(Events, ReachTheHandlersOfTheirKind)
{
    host->SetViewport(nullptr, 0, 0, 300, 200, 300, 200, 0, 0, 0, 0);
    Listen("MouseEvent", "e.mouseX, e.mouseY, e.leftButtonDown, e.rightButtonDown, e.shiftKeyDown, "
                         "e.isMouseDown, e.isMouseUp, e.canvasPixelWidth, e.hits.length");
    Listen("KeyEvent", "e.characterCode, e.ctrlKeyDown, e.shiftKeyDown, e.canvasPixelHeight");
    Listen("KeyEvent", "'up', e.characterCode", "h.onKeyDown = false; h.onKeyUp = 1;");
    Listen("TimeEvent", "e.time, e.deltaTime");
    Listen("MenuEvent", "e.menuItemName, e.menuItemChecked, e.currentTool");
    Listen("ToolEvent", "e.toolName, e.currentTool, e.canvasPixelWidth");
    Listen("RenderEvent", "e.canvasPixelWidth, e.canvasPixelHeight, e.currentTool");
    const std::pair<std::function<void()>, const wchar_t*> CASES[] = {
        {[&] { host->ToolEvent(L"Pan", V4E_BUTTON_TOOL); }, L"Pan Pan 300;"},
        {[&] { host->ToolEvent(L"Push", V4E_BUTTON_PUSH); }, L"Push Pan 300;"},
        {[&] { host->MenuEvent(L"caf\u00e9", true); }, L"caf\u00e9 true Pan;"},
        {[&] { host->MouseEvent(7, -3, V4E_MOUSE_DOWN | V4E_MOUSE_LEFT | V4E_MOUSE_SHIFT); },
         L"7 -3 true false true true false 300 0;"},
        {[&] { host->MouseEvent(7, 3, V4E_MOUSE_MOVE); }, L""}, // by default only a press
        {[&] { host->KeyEvent('a', V4E_KEY_DOWN | V4E_KEY_CONTROL); }, L"97 true false 200;"},
        {[&] { host->KeyEvent('a', 0); }, L"up 97;"},
        {[&] { host->TimeStep(5000); }, L"0 0;"},
        {[&] { host->TimeStep(5250); }, L"0.25 0.25;"},
        {[&] { host->SetViewport(nullptr, 0, 0, 50, 40, 50, 40, 0, 0, 0, 0); }, L"50 40 Pan;"},
    };
    for (const auto& [event, expected] : CASES)
        EXPECT_EQ(Hear(event), expected);
}

// Observers work on what the mouse points at, but keys belong to the scripts first.
TEST_F(Events, ReachObserversAndScriptsInTheirOrder)
{
    host->SetViewport(nullptr, 100, 50, 300, 200, 300, 200, 10, 20, 100, 100);
    TestObserver::Add(host.instance, host.printed);
    Listen("MouseEvent", "e.mouseX, e.mouseY");
    Listen("KeyEvent", "e.characterCode");
    Listen("ToolEvent", "e.toolName");
    Listen("MenuEvent", "e.menuItemName");
    const unsigned long click = V4E_MOUSE_DOWN | V4E_MOUSE_LEFT;
    EXPECT_EQ(Hear([&] { host->MouseEvent(150, 90, click); }), L"observer 40 20;40 20;");
    EXPECT_EQ(Hear([&] { host->KeyEvent('a', V4E_KEY_DOWN); }), L"97;observer 97;");
    EXPECT_EQ(Hear([&] { host->ToolEvent(L"Pan", V4E_BUTTON_TOOL); }), L"observer Pan;Pan;");
    EXPECT_EQ(Hear([&] { host->MenuEvent(L"item", false); }), L"item;");
}

TEST_F(Events, TellTheTimeWhenTheHostsCounterStartsAnew)
{
    Listen("TimeEvent", "e.time, e.deltaTime");
    host->TimeStep(4294967295);
    EXPECT_EQ(Hear([&] { host->TimeStep(999); }), L"1 1;");
    EXPECT_EQ(Hear([&] { host->TimeStep(4294967296 + 1499); }), L"1.5 0.5;"); // of 64 bits
}

TEST_F(Events, TellOfTheCamera)
{
    Listen("CameraEvent", "e.isNewCanvas, e.binding, e.projectionType, e.near, e.far, e.fov, "
                          "e.targetDistance, e.viewPlaneSize, e.transform.translation.y");
    V4CCameraInfo info;
    info.binding = V4E_BINDING_HORIZONTAL;
    info.nearClip = 0.5;
    info.farClip = 50;
    info.targetDistance = 10;
    info.frame[3][1] = -10;
    const auto set = [&] {
        static_cast<V4CTeruInstance*>(host.instance)->GetWqApplication()->SetCamera(info);
    };
    EXPECT_EQ(Hear(set), L"true horizontal perspective 0.5 50 1.5 10 100 -10;");
    info.binding = V4E_BINDING_ABSOLUTE; // has no name, so the last one stays
    info.projection = V4E_ORTHOGRAPHIC;
    EXPECT_EQ(Hear(set), L"false horizontal orthographic 0.5 50 1.5 10 100 -10;");
}

// --- Handlers that do more than listen

class TimeHandlers : public Events
{
protected:
    // Functions a, b and c handle time events. They print their names first.
    void Add(const std::string& a, const std::string& b, const std::string& c)
    {
        host.Run("function Add(name, body) { var h = new TimeEventHandler; h.name = name;"
                 "h.onEvent = function(e) { console.print(this.name); body(e, this) };"
                 "runtime.addEventHandler(h); return h }"
                 "a = Add('a', function(e, self) {" +
                 a +
                 "});"
                 "b = Add('b', function(e, self) {" +
                 b +
                 "});"
                 "c = Add('c', function(e, self) {" +
                 c + "})");
    }
    std::wstring Step()
    {
        return Hear([&] { host->TimeStep(now += 1000); });
    }

    unsigned long now = 0;
};

TEST_F(TimeHandlers, MayChangeTheirList)
{
    Add("runtime.removeEventHandler(self); runtime.removeEventHandler(b)", "",
        "runtime.addEventHandler(b)");
    EXPECT_EQ(Step(), L"ac");
    EXPECT_EQ(Step(), L"cb");
}

TEST_F(TimeHandlers, GoOnAfterAnError)
{
    Add("missing()", "while (e.time == 0) ;", "");
    EXPECT_EQ(Step(), L"abc");
    EXPECT_NE(host.reported.find(L"Code: 24"), std::wstring::npos);
    EXPECT_EQ(Step(), L"abc");
}

TEST_F(TimeHandlers, WaitWhileAScriptRuns)
{
    Add("runtime.sendScript('')", "console.print(e.deltaTime)", "");
    Step();
    host.onScript = [&](const std::wstring&) { host->TimeStep(now += 500); };
    EXPECT_EQ(Step(), L"ab1c");
    host.onScript = [](const std::wstring&) {};
    EXPECT_EQ(Step(), L"ab1.5c");
}

TEST_F(TimeHandlers, MayRetireTheInstance)
{
    Add("", "runtime.sendScript('')", "");
    V4CRuntimeInstance* const instance = host.instance;
    host.onScript = [&](const std::wstring&) { host.Retire(); };
    instance->TimeStep(1);
    EXPECT_EQ(host.printed, L"ab");
}

TEST_F(TimeHandlers, FallSilentWithAReset)
{
    Add("", "", "");
    host.Run("c.onEvent = {}"); // no function, which is reported when an event comes
    host->ResetScriptEngine();
    host.reported.clear();
    EXPECT_EQ(Step(), L"");
    EXPECT_EQ(host.reported, L"");
}

TEST_F(TimeHandlers, EndWhenOnlyTheirFunctionRefersToThem)
{
    host.Run("function Use() { var h = new TimeEventHandler; h.onEvent = function() { h.x = 1 };"
             "runtime.addEventHandler(h); $.gc(); runtime.removeEventHandler(h) }"
             "function Count() { Use(); $.gc(); return $.objects }"
             "var before = Count(); for (var i = 0; i < 9; i++) Use(); var after = Count();"
             "console.print(after - before)");
    EXPECT_EQ(host.printed, L"0");
}

TEST_F(Events, InsideAHandlerHaveTheirOwnObject)
{
    Listen("ToolEvent", "e.toolName, (e.toolName == 'Pan' ? runtime.setCurrentTool('Zoom') : 0,"
                        "e.toolName)");
    host->SetApplicationCurrentToolHandler(
        [](const wchar_t* tool, void* host) {
            (*static_cast<TestHost*>(host))->ToolEvent(tool, V4E_BUTTON_TOOL);
            return true;
        },
        &host);
    EXPECT_EQ(Hear([&] { host->ToolEvent(L"Pan", V4E_BUTTON_TOOL); }), L"Zoom Zoom;Pan Pan;");
}

TEST_F(Events, ReachFunctionsOfTheHost)
{
    int calls = 0;
    V4CRuntimeScriptVariant* const global = host->GetGlobalScriptContext();
    HostObject* const function = new HostObject([&](HostObject*, const std::vector<double>& args) {
        calls += args.size();
        return 0.;
    });
    global->Put("listen", function);
    function->Release();
    global->Release();
    host.Run("h = new TimeEventHandler; h.onEvent = listen; runtime.addEventHandler(h)");
    host->TimeStep(1);
    EXPECT_EQ(calls, 1);
}

// --- What lies under the mouse: a cube in the middle of the view

class MouseTargets : public Events
{
protected:
    MouseTargets()
    {
        host->SetViewport(nullptr, 0, 0, 200, 150, 200, 150, 0, 0, 0, 0);
        TSCENE3D* const scene = view->GetScene();
        const e3_PTR<TOBJ3D> mesh = MakeCube(scene);
        cube = scene->CreateChild(0, nullptr, nullptr);
        cube->SetObject(mesh);
        MATRIX3D place;
        place.MoveTo({-0.5f, -0.5f, -0.5f});
        cube->SetMatrix(&place, false);
        scene->PostProcess(nullptr);
        std::vector<uint32_t> pixels(200 * 150); // the view itself is hidden
        V4CPixelBuffer picture{200, 150, 200 * 4, pixels.data()};
        host->RenderToPixelBuffer(picture);
        host.Run("h = new MouseEventHandler; h.onEvent = function(e) {"
                 "cube = e.hits[0].target; canvas = e.canvas; background = canvas.background };"
                 "runtime.addEventHandler(h)");
        Do('C');
        host.Run("runtime.removeEventHandler(h)");
    }

    // Clicks on the cube or beside it (C, B), or moves there (c, b).
    void Do(char action)
    {
        const bool isAtCube = action == 'C' || action == 'c';
        const bool isMove = action >= 'a';
        host->MouseEvent(isAtCube ? 100 : 5, isAtCube ? 75 : 5,
                         isMove ? V4E_MOUSE_MOVE : V4E_MOUSE_DOWN | V4E_MOUSE_LEFT);
    }
    // What a handler hears of some actions: the flags of each event, with a dot after each action.
    std::wstring Watch(const std::string& settings, const std::string& actions)
    {
        host.Run("h = new MouseEventHandler; h.onMouseDown = false; " + settings +
                 "; h.onEvent = function(e) { console.print('(' + (e.isMouseHit ? 'hit ' : '') +"
                 "(e.isMouseMove ? 'move ' : '') + (e.isMouseOver ? 'over ' : '') +"
                 "(e.isMouseOut ? 'out ' : '') + ')') }; runtime.addEventHandler(h)");
        for (const char action : actions) {
            Do(action);
            host.printed += L".";
        }
        const std::wstring heard = host.printed;
        host.Run("runtime.removeEventHandler(h)");
        return heard;
    }

    V4CZQRenderContext* const view =
        static_cast<V4CTeruInstance*>(host.instance)->GetRenderContext();
    e3_NODE* cube;
};

TEST_F(MouseTargets, DecideWhatAHandlerHears)
{
    const struct {
        const char* settings;
        const char* actions;
        const wchar_t* heard;
    } CASES[] = {
        {"h.onMouseMove = true", "cCb", L"(move )..(move )."},
        {"h.onMouseDown = true", "cCB", L".().()."},
        {"h.target = cube; h.onMouseDown = true", "cCB", L".(hit ).."},
        {"h.target = background; h.onMouseDown = true", "cCB", L"..(hit )."},
        {"h.target = cube; h.onMouseOver = h.onMouseOut = true", "bccb",
         L".(hit move over )..(out )."},
        {"h.target = cube; h.onMouseMove = true", "bcb", L".(hit move ).."},
        {"h.target = cube; h.onMouseHit = true", "bc", L".(hit )."},
        {"h.target = background; h.onMouseHit = true", "bc", L"(hit ).(hit )."},
        {"h.target = cube; h.onMouseOver = true; h.reportAllTargets = false", "bc", L".."},
    };
    for (const auto& test : CASES)
        EXPECT_EQ(Watch(test.settings, test.actions), test.heard) << test.settings;
}

TEST_F(MouseTargets, StayThoseOfTheHandlersOwnEvent)
{
    host.Run("h = new MouseEventHandler; h.onEvent = function(e) { runtime.removeEventHandler(h);"
             "runtime.sendScript(''); console.print(e.hits.length + ' ' + e.mouseX) };"
             "runtime.addEventHandler(h); runtime.addEventHandler(new MouseEventHandler)");
    host.onScript = [&](const std::wstring&) { Do('B'); };
    Do('C');
    EXPECT_EQ(host.printed, L"1 100");
}

TEST_F(MouseTargets, MayEndUnderTheMouse)
{
    host.Run("a = new MouseEventHandler; a.target = cube; a.onMouseDown = a.onMouseOut = true;"
             "a.onEvent = function(e) { runtime.sendScript(''); console.print('a') };"
             "b = new MouseEventHandler; b.target = background;"
             "b.onEvent = function(e) { console.print('b') };"
             "runtime.addEventHandler(a); runtime.addEventHandler(b)");
    host.onScript = [&](const std::wstring&) { cube->parent->RemoveChild(cube); };
    Do('C');
    EXPECT_EQ(host.printed, L"a"); // the background isn't hit before the next event
    Do('C');
    EXPECT_EQ(host.printed, L"ab");
}

TEST_F(MouseTargets, LayTheSectionOnAFace)
{
    V4CCrossSectionInfo section;
    section.on = true;
    section.planeVisible = false;
    view->SetCrossSection(section);
    host->ToolEvent(L"_alignToFace", V4E_BUTTON_TOOL);
    host.Run("h = new MouseEventHandler; h.reportAllTargets = true; runtime.addEventHandler(h)");
    e3_NODE* const behind = cube->CreateChild(0, nullptr, nullptr);
    behind->SetObject(cube->object);
    MATRIX3D place;
    place.MoveTo({0, 3, 0});
    behind->SetMatrix(&place, false);
    const std::pair<unsigned long, double> CASES[] = {
        {V4E_MOUSE_MOVE, 0}, {V4E_MOUSE_DOWN, -0.5}, {V4E_MOUSE_UP, -0.5}};
    for (const auto& [flags, expected] : CASES) {
        host->MouseEvent(100, 80, flags); // in the half that shows
        view->GetCrossSection(section);
        EXPECT_NEAR(section.position[1], expected, 0.01);
    }
}

TEST_F(MouseTargets, LeadToTheCanvasAndItsBackground)
{
    const std::pair<const char*, const wchar_t*> CASES[] = {
        {"canvas.background === background", L"true"},
        {"background.setColor(new Color(1, 0, 0.2)), background.getColor()", L"Color: (1, 0, 0.2)"},
        {"background.setColor(0, 1, 0)", L"error 20"},
        {"background.image", L"null"},
        {"background.image = cube", L"error 44"},
        {"background.setImage(Image())", L"error 45"},
        {"background.setImage()", L"error 20"},
        {"background.setImage(new Image), background.image.width", L"0"},
        {"background.image = null, background.getImage()", L"null"},
        {"canvas.getCamera().name == canvas.getCamera(0).name", L"true"},
        {"canvas.getCamera('0')", L"error 19"},
        {"canvas.getCamera(0, 0)", L"error 20"},
        {"canvas.setCamera(cube)", L"error 20"},
        {"canvas.setCamera(canvas.getCamera())", L"undefined"},
    };
    for (const auto& [script, answer] : CASES)
        EXPECT_EQ(
            host.Run(std::string("try { var r = (") + script +
                     "); console.print(r) } catch (e) { console.print('error ' + e.number) }"),
            answer)
            << script;
}

} // namespace
