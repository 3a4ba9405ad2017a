#include "Scripts.h"

using namespace QxCore;
using namespace QxScript;

namespace
{

// Does one thing after the other each time the script stops, and writes down where that was.
class Scripted : public Debugger
{
public:
    struct Step {
        const char* expression;
        DebugAPI::Cmd command;
    };

    void enter(Engine& engine) override
    {
        auto& api = *static_cast<DebugAPI*>(engine.getAPI(API_DEBUG));
        const Step step = next < steps.size() ? steps[next++] : Step{nullptr, DebugAPI::RUN};
        log += api.getDebugState() + std::to_string(api.getSourceLine());
        if (step.expression) {
            Variant value;
            api.eval(step.expression, value);
            log += "=" + std::string(value.toString().encode(nullptr));
        }
        log += ' ';
        api.command(step.command, true);
    }
    void notice(Engine&) override { log += "end "; }
    void poll(Engine&) override {}
    void print(Engine&, const String& text) override { log += text.encode(nullptr); }
    void hide(Engine&) override { log += "hidden "; }

    std::vector<Step> steps;
    size_t next = 0;
    std::string log;
};

class Debugging : public Scripts
{
protected:
    Debugging()
    {
        engine->setDebugger(&debugger);
        engine->setDebugLevel(1);
    }
    ~Debugging() override { engine->setDebugger(nullptr); }

    std::string debug(const char* script, std::vector<Scripted::Step> steps)
    {
        debugger.steps = std::move(steps);
        debugger.next = 0;
        debugger.log.clear();
        run(script);
        return debugger.log;
    }

    Scripted debugger;
};

constexpr char SCRIPT[] = "function f(a) {\n"  // 0
                          "  var b = a * 2;\n" // 1
                          "  return b;\n"      // 2
                          "}\n"                // 3
                          "debugger;\n"        // 4
                          "var x = f(1);\n"    // 5
                          "x = 3;\n";          // 6

} // namespace

TEST_F(Debugging, StepsIntoOverAndOutOfCalls)
{
    EXPECT_EQ(debug(SCRIPT, {{nullptr, DebugAPI::STEP}, {nullptr, DebugAPI::STEP}}),
              "B4 B5 B0 end ");
    EXPECT_EQ(debug(SCRIPT, {{nullptr, DebugAPI::STEP}, {nullptr, DebugAPI::STEPOVER}}),
              "B4 B5 B6 end ");
    EXPECT_EQ(debug(SCRIPT, {{nullptr, DebugAPI::STEP},
                             {nullptr, DebugAPI::STEP},
                             {nullptr, DebugAPI::STEP},
                             {"a + 1", DebugAPI::STEPOUT}}),
              "B4 B5 B0 B1=2 B6 end ");
}

TEST_F(Debugging, StopsAtBreakpointsWhoseConditionHolds)
{
    const auto script = InterfacePtr<Script>::own(
        engine->compile("for (var i = 0; i < 4; i++)\n  i + 1;\n", nullptr, 10));
    ASSERT_TRUE(script);
    EXPECT_EQ(script->setBreakpoint(11, "i == 2", Script::BP_ENABLED), Script::BP_ENABLED);
    SimpleArray lines;
    EXPECT_EQ(script->getBreakpoints(lines), 1);
    EXPECT_EQ(lines[0], 11);
    debugger.steps = {{"i", DebugAPI::RUN}};
    engine->eval(*script, nullptr, 0, 0, nullptr);
    EXPECT_EQ(debugger.log, "B11=2 end ");
    EXPECT_EQ(script->setBreakpoint(50, String(), Script::BP_ENABLED), Script::BP_NONE);

    EXPECT_EQ(debug("$.setbp(2); n = 0;\nfor (i = 0; i < 3; i++) n += i;\nn",
                    {{"n", DebugAPI::RUN}, {"n", DebugAPI::RUN}, {"n", DebugAPI::RUN}}),
              "B1=0 B1=0 B1=1 end ");
}

TEST_F(Debugging, StopsOnErrorsAndMayHaltTheScript)
{
    EXPECT_EQ(debug("var reached = 0; null.x; reached = 1", {{nullptr, DebugAPI::RUN}}), "E0 end ");
    debug("debugger; reached = 2", {{nullptr, DebugAPI::HALT}});
    EXPECT_EQ(outcome(), "-34 Execution halted");
    EXPECT_EQ(run("reached != 2"), "true");
}

TEST_F(Debugging, ReportsWritesToWatchedProperties)
{
    run("var o = {v: 1}");
    auto& api = *static_cast<DebugAPI*>(engine->getAPI(API_DEBUG));
    Variant object;
    engine->get(Variant(-1, String(), nullptr), "o", object, 0);
    WQVariant held;
    static_cast<RealEngine&>(*engine).getGlobal()->propGet(DataPool::get().add("o"), held);
    EXPECT_TRUE(api.watchpoint(held, "v", DebugAPI::WATCH_SET));
    EXPECT_TRUE(api.watchpoint(held, "v", DebugAPI::WATCH_QUERY));
    EXPECT_EQ(debug("o.v = 2", {{"o.v", DebugAPI::RUN}}), "B0=2 end ");
}

TEST_F(Debugging, ListsAnObjectsOwnValueInPlaceOfTheInheritedOne)
{
    Variant object;
    engine->eval("function Part() { this.x = 1 } Part.prototype = {x: 2, y: 3}; new Part", &object,
                 0, 0, nullptr, nullptr, 0);
    THashTable<Variant> properties;
    static_cast<DebugAPI*>(engine->getAPI(API_DEBUG))
        ->getProperties(object, properties, false, true);
    ASSERT_TRUE(properties.find("x", false) && properties.find("y", false));
    EXPECT_EQ(properties.find("x", false)->getInteger(), 1);
    EXPECT_EQ(properties.find("y", false)->getInteger(), 3);
    properties.forEach(THashTable<Variant>::destroy, 0);
}

TEST_F(Debugging, PrintsTracesAndStacks)
{
    EXPECT_EQ(debug("$.writeln('a', 1); $.hideDebugger()", {}), "a1\nhidden ");
    class Trace : public Scripted
    {
        void enter(Engine& engine) override
        {
            auto& api = *static_cast<DebugAPI*>(engine.getAPI(API_DEBUG));
            log += api.getStackTrace(0, 9).encode(nullptr);
            api.command(DebugAPI::RUN, false);
        }
    } trace;
    engine->setDebugger(&trace);
    run("function g(a, b) { debugger; } g(1, 'x\"y')");
    engine->setDebugger(&debugger);
    EXPECT_EQ(trace.log, "[toplevel]\ng(1,\"x\\\"y\")\nend ");
}
