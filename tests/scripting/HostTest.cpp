#include "Scripts.h"

#include <chrono>
#include <thread>

using namespace QxCore;
using namespace QxScript;

namespace
{

// A host's object: a value, one that can't be written, and a method.
class Thing : public LiveObject
{
public:
    enum Member { X = 1, FIXED, TWICE };

    explicit Thing(int x = 7) : LiveObject("Thing", false), x(x) { propertyManager = &table(); }
    ~Thing() override { ++ended; }

    using LiveObject::call;
    using LiveObject::get;
    using LiveObject::put;
    int get(int id, Variant& result, Error* error) const override
    {
        ++reads;
        if (id == X)
            result.setInteger(x);
        else if (id == FIXED)
            result.setString("fixed");
        else
            return LiveObject::get(id, result, error);
        return 0;
    }
    int put(int id, const Variant& value, Error* error) override
    {
        if (id != X)
            return LiveObject::put(id, value, error);
        x = value.getInteger();
        return 0;
    }
    int call(int id, const Array& args, Variant& result, Error* error) override
    {
        if (id != TWICE)
            return LiveObject::call(id, args, result, error);
        if (args[0].tag() != TYPE_NUMBER)
            return LiveBase::setError(ERR_BADARGUMENT, id, error, false);
        result.setInteger(args[0].getInteger() * 2);
        return 0;
    }

    int x;
    mutable int reads = 0;
    static inline int ended = 0;

private:
    static LivePropertyManager& table()
    {
        static constexpr LivePropertyInfo ROWS[] = {
            {"x", X, INFO_READWRITE, "number"},
            {"fixed", FIXED, INFO_READONLY, "string"},
            {"twice", TWICE, INFO_METHOD, "number,n:number"},
            {},
        };
        static LivePropertyManager manager(ROWS);
        return manager;
    }
};

const Variant GLOBAL(-1, String(), nullptr);

class Host : public Scripts
{
protected:
    Variant global(const char* name)
    {
        Variant value;
        engine->get(GLOBAL, name, value, 0);
        return value;
    }
    void give(const char* name, LiveObject& object)
    {
        engine->put(GLOBAL, name, Variant(object, 0), 0);
    }
    static Array arguments(std::initializer_list<Variant> values)
    {
        Array args;
        for (const Variant& value : values)
            args[args.length()] = value;
        return args;
    }
};

// Runs a script whenever the engine asks.
class Intruder : public Callback
{
public:
    void running(Engine& engine) override
    {
        Variant result;
        if (engine.eval("p.test('aab')", &result, 0, 0, nullptr, nullptr, 0))
            answer = result.toString().encode(nullptr);
    }

    std::string answer;
};

class Recorder : public Callback
{
public:
    bool garbageCollecting(Engine&) override { return collects; }
    void runtimeError(Engine& engine) override
    {
        log += "error " + std::to_string(engine.getErrorInfo().code) + " ";
    }
    bool undefinedError(Engine&, const Variant&, const Variant& name, Variant& value) override
    {
        log += "? ";
        if (name.toString().cmp("supplied") != 0)
            return false;
        value.setInteger(42);
        return true;
    }
    void engineNotify(Engine&, int code, int value) override
    {
        for (int shift = 24; shift >= 0; shift -= 8)
            log += static_cast<char>(code >> shift);
        log += " " + std::to_string(value) + " ";
    }

    bool collects = true;
    std::string log;
};

} // namespace

TEST_F(Host, ReadsWritesAndCalls)
{
    EXPECT_EQ(run("var o = {v: 1, f: function (a) { return this.v + a }}; 0"), "0");
    Variant object = global("o"), result;
    EXPECT_TRUE(engine->put(object, "v", 5, 0));
    EXPECT_TRUE(engine->call(object, "f", arguments({2}), &result, 0));
    EXPECT_EQ(result.getInteger(), 7);
    EXPECT_FALSE(engine->call(object, "v", Array(), &result, 0));
    EXPECT_EQ(outcome(), "24 v is not a function");
    engine->clearError();
    EXPECT_FALSE(engine->call(Variant(5), Array(), &result, 0, nullptr));
    EXPECT_EQ(outcome(), "21 5 is not an object");
    engine->clearError();
    EXPECT_FALSE(engine->get(Variant(5), "v", result, 0));
    EXPECT_EQ(outcome(), "");
    for (const char* const nothing : {"", "// a comment", "\n/* another */ "})
        EXPECT_TRUE(engine->eval(nothing, &result, 0, 0, nullptr, nullptr, 0)) << nothing;
}

TEST_F(Host, SeesItsOwnObjectsAgain)
{
    const auto thing = InterfacePtr<Thing>::own(new Thing);
    give("thing", *thing);
    EXPECT_EQ(global("thing").getLiveObject(), thing.get());
    EXPECT_EQ(run("thing.x = 8; thing.x + thing.twice(3) + thing.fixed"), "14fixed");
    EXPECT_EQ(thing->x, 8);
    EXPECT_EQ(run("var same = thing; same === thing"), "true");
    EXPECT_EQ(run("thing.twice('a')").substr(0, 15), "19 Bad argument");
    EXPECT_EQ(run("thing.fixed = 1; thing.fixed"), "fixed");
    EXPECT_EQ(run("thing.unknown"), "undefined");
    EXPECT_EQ(run("for (var i = 0, n = 0; i < 5; i++) n += thing.x; n"), "40");
    EXPECT_EQ(run("'valueOf' in thing; var all = ''; for (i in thing) all += i + ' '; all"),
              "x fixed ");
    thing->invalidate();
    EXPECT_EQ(run("thing.x"), "45 Object is invalid");
    EXPECT_EQ(run("i = 0; i = thing != null ? 1 : 2"), "45 Object is invalid");
    EXPECT_EQ(run("i"), "0");
}

TEST_F(Host, StillGetsWhatScriptsWriteAfterDeletingIt)
{
    const auto thing = InterfacePtr<Thing>::own(new Thing);
    thing->flags |= LiveObject::DYNAMIC;
    give("thing", *thing);
    EXPECT_EQ(run("delete thing.x; thing.x = 9; thing.x"), "9");
    EXPECT_EQ(thing->x, 9);
}

TEST_F(Host, SaysWhenItsClassMakesNoObject)
{
    class Unmade : public Thing
    {
        int clone(LiveObject**, bool) const override { return ERR_NOCONSTRUCTOR; }
    };
    LiveObject::addFactory(*InterfacePtr<Thing>::own(new Unmade), LANGUAGE_SCRIPT);
    EXPECT_EQ(run("new Thing"), "22 Thing does not have a constructor");
    LiveObject::removeFactory("Thing");
}

// A function that a call makes keeps the arguments, although the host gets its own back.
TEST_F(Host, FindsArgumentsInFunctionsThatOutliveTheCall)
{
    const auto thing = InterfacePtr<Thing>::own(new Thing);
    run("var keep; function h(o) { keep = function () { return o.x } }");
    const Array args = arguments({Variant(*thing, 0)});
    EXPECT_TRUE(engine->call(global("h"), args, nullptr, 0, nullptr));
    EXPECT_EQ(args[0].tag(), TYPE_LIVEOBJECT);
    engine->gc();
    EXPECT_EQ(run("keep()"), "7");
}

// Also those that a script has seen.
TEST_F(Host, AloneMakesObjectsOfItsClasses)
{
    EXPECT_EQ(run("new Thing"), "22 Thing does not have a constructor");
    const auto thing = InterfacePtr<Thing>::own(new Thing);
    give("thing", *thing);
    EXPECT_EQ(run("thing.x"), "7");
    EXPECT_EQ(run("new Thing"), "22 Thing does not have a constructor");
    EXPECT_EQ(run("thing instanceof Thing"), "true");
}

TEST_F(Host, GetsChangedParametersBack)
{
    run("function change(a, b) { a = 'new' }");
    const Array args = arguments({1, 2});
    EXPECT_TRUE(engine->call(global("change"), args, nullptr, 0, nullptr));
    EXPECT_EQ(narrow(args[0].toString()), "new");
    EXPECT_EQ(args[1].getInteger(), 2);
}

TEST_F(Host, KeepsValuesLongerThanTheEngine)
{
    run("function f() { return f.o } f.o = {a: [1, 2]}; var all = [f, f.o]");
    WQVariant held;
    engine->findObject(held = GLOBAL, true);
    WQVariant function;
    static_cast<RealEngine&>(*engine).getGlobal()->propGet(DataPool::get().add("f"), function);
    engine->reset();
    EXPECT_EQ(run("typeof f"), "undefined");
    engine.reset();
    Variant value;
    EXPECT_FALSE(function.getObject()->getDefaultValue(value, true));
}

TEST_F(Host, IsToldOfRunsErrorsAndMissingNames)
{
    Recorder recorder;
    run("0");
    engine->setCallback(&recorder);
    EXPECT_EQ(run("supplied"), "42");
    EXPECT_EQ(run("supplied"), "42");
    EXPECT_EQ(recorder.log, "star 0 ? stop 0 star 0 stop 0 ");
    recorder.log.clear();
    EXPECT_EQ(run("missing"), "2 missing is undefined");
    EXPECT_EQ(recorder.log.substr(0, 9), "star 0 ? ");
    EXPECT_NE(recorder.log.find("error 2 stop 0 "), std::string::npos);
    recorder.log.clear();
    EXPECT_EQ(run("var o = {}, k = 'missing'; o[k]; o.missing"), "undefined");
    EXPECT_EQ(recorder.log, "star 0 ? stop 0 ");
    EXPECT_EQ(run("o.supplied()"), "24 o.supplied is not a function"); // calls don't ask
    engine->setCallback(nullptr);
}

TEST_F(Host, MayRefuseCollections)
{
    Recorder recorder;
    recorder.collects = false;
    engine->setCallback(&recorder);
    run("var before = $.objects; (function () { var a = {}, b = {a: a}; a.b = b })(); $.gc()");
    EXPECT_EQ(run("$.objects >= before + 2"), "true");
    recorder.collects = true;
    EXPECT_EQ(run("$.gc(); $.objects <= before + 1"), "true");
    engine->setCallback(nullptr);
}

TEST_F(Host, LetsGoOfObjectsThatOnlyScriptsHeld)
{
    Thing::ended = 0;
    {
        const auto thing = InterfacePtr<Thing>::own(new Thing);
        give("thing", *thing);
        run("thing.twice(1); var f = thing.twice; f = null");
    }
    EXPECT_EQ(Thing::ended, 0);
    run("thing = null; $.gc(); $.gc()");
    EXPECT_EQ(Thing::ended, 1);
}

namespace
{

// Constructors may describe the object by its class and number, which is the same one each time.
void describe(Arguments& a) { a.result->setObject(7, "Gauge", nullptr); }
void className(Arguments& a) { a.result->setString(a.object()->getClassName()); }

class Gauge : public Dispatcher
{
public:
    Gauge()
    {
        static constexpr PropEntry ROWS[] = {
            {"Gauge", 0, CONSTRUCTOR, describe}, {"className", 0, METHOD, className}, {}};
        registerProperties(0, ROWS, "Gauge");
    }
};

class FineGauge : public Dispatcher
{
public:
    explicit FineGauge(Gauge& gauge)
    {
        static constexpr PropEntry ROWS[] = {{"FineGauge", 0, CONSTRUCTOR, [](Arguments&) {}}, {}};
        registerProperties(0, ROWS, "FineGauge");
        subClass(gauge);
    }
};

} // namespace

TEST_F(Host, MayHaveNativeClasses)
{
    Gauge gauge;
    FineGauge fine(gauge);
    engine->addDispatcher(gauge, false);
    engine->addDispatcher(fine, false);
    expect({
        {"g = new Gauge; g instanceof Gauge && g === new Gauge", "true"},
        {"g.className()", "Gauge"},
        {"new FineGauge().className()", "FineGauge"},
        {"g.className.call({})", "26 Gauge.className() cannot work with instances of this class"},
    });
    engine->reset();
}

TEST_F(Host, EndsScriptsThatTakeTooLong)
{
    engine->setTimeout(2500);
    EXPECT_EQ(run("while (true);"), "-35 Timeout while waiting for the engine");
    EXPECT_EQ(run("function endless() { for (;;) try { while (true); } catch (e) {} finally {} } "
                  "endless()"),
              "-35 Timeout while waiting for the engine");
    EXPECT_EQ(run("var o = {}; for (var i = 0; i < 49; ++i) o = {a: o, b: o}; o.toSource()"),
              "-35 Timeout while waiting for the engine");
    EXPECT_EQ(run("1 + 1"), "2");
}

// Also while a new second of the system's clock begins.
TEST_F(Host, GivesScriptsTheirWholeTime)
{
    using namespace std::chrono;
    const auto second = ceil<seconds>(system_clock::now() + 50ms);
    std::this_thread::sleep_until(second - 50ms);
    engine->setTimeout(625);
    const auto start = steady_clock::now();
    EXPECT_EQ(run("while (true);"), "-35 Timeout while waiting for the engine");
    EXPECT_GT(steady_clock::now() - start, 200ms);
}

TEST_F(Host, MayMatchWithThePatternOfAMatchInProgress)
{
    Intruder intruder;
    run("var s = 'a', p = /(?:a*)*(?:a*)*(?:a*)*(a*)*b/; while (s.length < 1000) s += s;");
    engine->setCallback(&intruder);
    engine->setTimeout(5000);
    EXPECT_EQ(run("p.test(s)"), "-35 Timeout while waiting for the engine");
    EXPECT_EQ(intruder.answer, "true");
    engine->setCallback(nullptr);
}

TEST_F(Host, RunsTasksWhenItPolls)
{
    auto& real = static_cast<RealEngine&>(*engine);
    const auto thing = InterfacePtr<Thing>::own(new Thing);
    run("var seen = ''");
    const Array args = arguments({Variant(*thing, 0)});
    const int id = real.scheduleTask("seen += 'x'", 0, true, &args, nullptr);
    EXPECT_GT(id, 0);
    EXPECT_EQ(engine->scheduleTask("seen += 'once'", 1e12, false), id + 1);
    engine->poll();
    engine->poll();
    const std::string twice = run("seen");
    EXPECT_EQ(twice, "xx");
    engine->cancelTask(id, false); // it repeats, so this isn't it
    engine->cancelTask(id, true);
    engine->poll();
    EXPECT_EQ(run("seen"), twice);
    EXPECT_EQ(engine->scheduleTask("not a script", 0, false), 0);
}

TEST_F(Host, SharesExportedNamesBetweenEngines)
{
    const std::unique_ptr<Engine> other(Engine::createEngine());
    EXPECT_TRUE(other->setName("B"));
    EXPECT_FALSE(engine->setName("B"));
    EXPECT_TRUE(
        other->eval("export dbl, v, list; var v = 5, hidden = 1, list = [1]; function dbl(x) { "
                    "return 2 * x }",
                    nullptr, 0, 0, nullptr, nullptr, 0));
    EXPECT_EQ(run("import B.*; B.dbl(21)"), "42");
    EXPECT_EQ(run("B.v = 7; B.v"), "7");
    EXPECT_EQ(run("B.dbl({})").substr(0, 15), "19 Bad argument");
    EXPECT_EQ(run("B.hidden"), "2 hidden is undefined");
    for (const char* script : {"B.list", "B.list = [2]", "new B.dbl(1)"})
        EXPECT_EQ(run(script), "32 Cannot execute") << script;
    EXPECT_EQ(run("B.dbl = 1; B.dbl(2)"), "4");
    EXPECT_TRUE(
        other->eval("dbl = 3; v = function () { return 9 }", nullptr, 0, 0, nullptr, nullptr, 0));
    EXPECT_EQ(run("B.dbl + B.v()"), "12");
}

// What an editor colours may be about to change, so it isn't carried out.
TEST_F(Host, ColoursScriptsWithoutRunningTheirDirectives)
{
    const String name = engine->getName();
    const std::string text = "#engine 'other'\n#include 'missing.js'\nvar b = 'c'";
    auto& colours = *static_cast<HiliteAPI*>(engine->getAPI(API_HILITE));
    HiliteAPIData* const data = colours.start(String(text.c_str()), 0, int(text.size()));
    std::vector<std::pair<std::string, int>> words;
    HiliteRange range;
    while (colours.next(data, range))
        words.emplace_back(text.substr(range.start, range.length), range.kind);
    colours.stop(data);
    EXPECT_EQ(words, (std::vector<std::pair<std::string, int>>{
                         {"#engine 'other'", HiliteRange::COMMENT},
                         {"#include 'missing.js'", HiliteRange::COMMENT},
                         {"var", HiliteRange::KEYWORD},
                         {"b", HiliteRange::NAME},
                         {"=", HiliteRange::OPERATOR},
                         {"'c'", HiliteRange::TEXT},
                     }));
    EXPECT_EQ(engine->getName(), name);
}

TEST_F(Host, KeepsItsLimits)
{
    engine->setStackLimit(1000);
    EXPECT_EQ(engine->getStackLimit(), 32768);
    engine->setDebugLevel(7);
    EXPECT_EQ(engine->getDebugLevel(), 2);
    EXPECT_EQ(engine->getErrorInfo().line, -1);
    engine->setError(5);
    engine->setError(6);
    EXPECT_EQ(engine->getErrorInfo().code, 5);
    engine->setError(-34);
    EXPECT_EQ(engine->getErrorInfo().code, -34);
    engine->clearError();
}
