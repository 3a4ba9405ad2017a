#include "Scripts.h"

using namespace QxScript;

namespace
{

class Compiler : public Scripts
{
protected:
    // Null after an error.
    QxCore::InterfacePtr<Script> compile(const char* text, int firstLine = 0)
    {
        const QxCore::String name("x.js");
        return QxCore::InterfacePtr<Script>::own(engine->compile(text, &name, firstLine));
    }

    // Gives scripts the function "again", which runs this one where it is called.
    class Again : public QxCore::LiveComponent
    {
    public:
        Again(Engine& engine, Script& script) : engine(engine), script(script)
        {
            propertyManager = &manager;
        }

        int call(QxCore::LiveObject&, int, const QxCore::Array&, QxCore::Variant& result,
                 QxCore::Error*) override
        {
            return !engine.eval(script, &result, 0, 0, nullptr);
        }

    private:
        static constexpr QxCore::LivePropertyInfo ROWS[] = {
            {"again", 1, QxCore::INFO_METHOD, "any"}, {}};

        QxCore::LivePropertyManager manager{ROWS};
        Engine& engine;
        Script& script;
    };

    std::string breakpoints(const Script& script)
    {
        QxCore::SimpleArray lines;
        std::string all;
        script.getBreakpoints(lines);
        for (int i = 0; i < lines.size(); ++i)
            all += (i ? " " : "") + std::to_string(lines[i]);
        return all;
    }
};

} // namespace

TEST_F(Compiler, MakesScriptsThatRunAnyNumberOfTimes)
{
    const auto script = compile("var n = n ? n + 1 : 1; n", 10);
    ASSERT_TRUE(script);
    EXPECT_EQ(narrow(script->getFileName()), "x.js");
    EXPECT_EQ(script->getFirstLineNumber(), 10);
    EXPECT_EQ(narrow(script->getSource()), "var n = n ? n + 1 : 1; n");
    QxCore::Variant result;
    for (int i = 1; i <= 3; ++i) {
        EXPECT_TRUE(engine->eval(*script, &result, 0, 0, nullptr));
        EXPECT_EQ(result.getInteger(), i);
    }
}

TEST_F(Compiler, TellsTheFileOfAnErrorAndHasNoneForAnEmptyText)
{
    EXPECT_FALSE(compile("a b"));
    EXPECT_EQ(narrow(engine->getError().first()->fileName), "x.js");
    engine->clearError();
    EXPECT_FALSE(compile(" // nothing\n"));
    EXPECT_EQ(engine->getError().code(), 0);
}

TEST_F(Compiler, FunctionsFromTextsAreFunctionsAndNothingElse)
{
    const Case rows[] = {
        {"new Function('a, b', 'return a + b')(1, 2)", "3"},
        {"Function('a', 'b', 'return a + b').toString()",
         "\nfunction anonymous(a,b) {\n\treturn a + b\n}\n"},
        {"Function()()", "undefined"},
        {"new Function('a){} escaped = 1; function b(', '')", "8 Syntax error"},
        {"new Function('} escaped = 1; {')", "8 Syntax error"},
        {"typeof escaped", "undefined"},
    };
    for (const Case& row : rows)
        EXPECT_EQ(run(row.script), row.outcome) << row.script;
}

TEST_F(Compiler, KeepsBreakpointsByLine)
{
    const auto script = compile("a = 1;\nfunction f() {\n  b = 2;\n}\nf();\n\nc = 3", 100);
    ASSERT_TRUE(script);
    EXPECT_EQ(script->setBreakpoint(102, "b > 1", Script::BP_ENABLED), Script::BP_ENABLED);
    EXPECT_EQ(script->setBreakpoint(-1, "", Script::BP_SECOND), Script::BP_SECOND);
    EXPECT_EQ(script->setBreakpoint(105, "", Script::BP_ENABLED), Script::BP_NONE);
    EXPECT_EQ(breakpoints(*script), "100 102");
    QxCore::String condition;
    EXPECT_EQ(script->getBreakpoint(102, condition), Script::BP_ENABLED);
    EXPECT_EQ(narrow(condition), "b > 1");
    EXPECT_EQ(script->setBreakpoint(102, "", static_cast<Script::BPStatus>(3)), 3);
    EXPECT_EQ(script->getBreakpoint(102, condition), Script::BP_ENABLED);
    EXPECT_EQ(script->setBreakpoint(102, "", static_cast<Script::BPStatus>(0)), Script::BP_NONE);
    EXPECT_EQ(breakpoints(*script), "100");
}

// A text of one line has its statements and its end on that line.
TEST_F(Compiler, ABreakpointOfAOneLineScriptIsTheStatement)
{
    struct Stops : Debugger {
        void enter(Engine&) override { ++count; }
        void notice(Engine&) override {}
        void poll(Engine&) override {}
        void print(Engine&, const QxCore::String&) override {}
        void hide(Engine&) override {}
        int count = 0;
    } debugger;
    engine->setDebugger(&debugger);
    engine->setDebugLevel(2);
    const auto script = compile("a = 1", 10);
    EXPECT_EQ(script->setBreakpoint(10, "", Script::BP_ENABLED), Script::BP_ENABLED);
    EXPECT_TRUE(engine->eval(*script, nullptr, 0, 0, nullptr));
    EXPECT_EQ(debugger.count, 1);
    engine->setDebugger(nullptr);
}

// Names are settled when a function is compiled, and mean the same wherever it is called from.
TEST_F(Compiler, NamesAreThoseOfTheirFunction)
{
    const Case rows[] = {
        {"var v = 'outer'; function f() { var r = v; var v = 'inner'; return r + v } f()",
         "undefinedinner"},
        {"function g(a) { with ({a: 'scope'}) { return a } } g('argument')", "scope"},
        {"function h(e) { try { throw 'caught' } catch (e) { e += '!'; } return e } h('kept')",
         "kept"},
        {"function i() { const c = 1; c = 2; return c } i()", "1"},
        {"function j() { const c = 1; return (function () { c = 2; return c })() } j()", "1"},
        {"function r(o) { var a = 1, t = ''; with (o) { t += (a += 1); for (var i = 0; i < 3; i++) "
         "t "
         "+= i; } return t } r({})",
         "2012"},
        {"function k(a, a) { return a } k(1, 2)", "2"},
        {"function l() { return m(); function m() { return 'hoisted' } } l()", "hoisted"},
        {"function n() { var x = 1; return delete x } n()", "false"},
        {"function o() { for (var i = 0, s = ''; i < 5; i++) { s += i; if (i == 1) i++; } return s "
         "} "
         "o()",
         "0134"},
        {"function p() { for (var i = 3; i > 0; i -= 2); return i } p()", "-1"},
        {"function q() { for (const i = 0; i < 3; i++); } q()",
         "9 Illegal use of reserved word 'const'"},
        {"x = {y: 1, 2: 'two', 'z z': 3}; x.y + x[2] + x['z z']", "1two3"},
        {"/a\nb/.test('a\\nb')", "true"},
    };
    for (const Case& row : rows)
        EXPECT_EQ(run(row.script), row.outcome) << row.script;
}

// The value of the last statement must not hold on to a text that grows.
TEST_F(Compiler, TextsGrowInPlaceAtTheTopLevel)
{
    EXPECT_EQ(run("var s = '', i; for (i = 0; i < 1000000; i++) s += 'abcd'; s.length"), "4000000");
    EXPECT_EQ(run("s = ''; for (i = 0; i < 400000; i++) s = s + 'ab' + 1.5; s.length"), "2000000");
}

TEST_F(Compiler, AScriptFindsTheNamesOfEachPlaceThatItRunsIn)
{
    const auto script = compile("(function () { return x })");
    const auto again = QxCore::InterfacePtr<Again>::own(new Again(*engine, *script));
    static_cast<LiveObjectAPI*>(engine->getAPI(API_LIVE))->getGlobalObject()->addComponent(*again);
    EXPECT_EQ(run("var x = 'out', f = again(); function g() { var x = 'in'; return again() }"
                  "var h = g(); h() + f() + h() + f()"),
              "inoutinout");
}
