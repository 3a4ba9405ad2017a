#include "ErrorLog.h"
#include "TestHost.h"

#include <cmath>
#include <gtest/gtest.h>

namespace
{

TEST(Instance, AnswersWithoutAView)
{
    V4CRetireInstanceRT(nullptr);
    V4CRuntimeInstance* const instance = V4CCreateInstanceRT();
    V4CRendererInfo info;
    double color[3];
    void* const none = nullptr;
    EXPECT_EQ(instance->GetRendererCount(), 0u);
    EXPECT_EQ(instance->GetRendererInfo(0, info), 2);
    EXPECT_EQ(instance->GetNumChildren(nullptr), 2);
    EXPECT_EQ(instance->GetNumNodes(), 0);
    EXPECT_EQ(instance->GetSceneRoot(), none);
    EXPECT_EQ(instance->GetNthNode(0), none);
    EXPECT_EQ(instance->GetParameter(V4E_PARAMETER_BACKGROUND, color, nullptr), 2);
    EXPECT_EQ(instance->GetParameter(V4EParameterSelector(29), color, nullptr), 2);
    ByteStream stream("", L"model.u3d");
    const ErrorLog log;
    EXPECT_FALSE(instance->LoadObject(&stream, false, nullptr));
    EXPECT_EQ(log.texts.size(), 1u) << "it says why";
    EXPECT_FALSE(instance->RunScript(&stream, false, 0));
    EXPECT_EQ(instance->EvalJS("1"), 1);
    EXPECT_EQ(instance->GetGlobalScriptContext(), none);
    instance->Render();
    V4CRetireInstanceRT(instance);
}

TEST(Instance, KeepsItsOwnParameters)
{
    TestHost host;
    V4CPlayState state{V4E_PLAY_PINGPONG, 2.5, 3}, read;
    EXPECT_EQ(host->SetParameter(V4E_PARAMETER_PLAYSTATE, &state), 0);
    EXPECT_EQ(host->GetParameter(V4E_PARAMETER_PLAYSTATE, &read, nullptr), 0);
    EXPECT_EQ(read.mode, V4E_PLAY_PINGPONG);
    EXPECT_EQ(read.speed, 2.5);
    EXPECT_EQ(read.loopCount, 3);

    for (const auto& [given, kept] : {std::pair(3, 1), {-5, 0}}) {
        int upright = given;
        host->SetParameter(V4E_PARAMETER_UPRIGHTCAMERA, &upright);
        host->GetParameter(V4E_PARAMETER_UPRIGHTCAMERA, &upright, nullptr);
        EXPECT_EQ(upright, kept);
    }
    EXPECT_EQ(host->GetParameter(V4E_PARAMETER_PLAYSTATE, nullptr, nullptr), 1);
    EXPECT_EQ(host->SetParameter(V4E_PARAMETER_CAMERA, nullptr), 1);
}

TEST(Instance, RunsScriptsAndPrints)
{
    TestHost host;
    ASSERT_TRUE(host.isReady);
    EXPECT_EQ(host.Run("console.print(6 * 7); console.println(); console.println('\\u00e4')"),
              L"42\n\u00e4\n");
    EXPECT_EQ(host->EvalJS(L"console.print('\u4e2d')"), 0);
    EXPECT_EQ(host.printed.back(), L'\u4e2d');
    EXPECT_EQ(host->EvalJS(L""), 0);
    EXPECT_EQ(host.Value("defaultScriptEngine.timeout"), L"3000");
    EXPECT_EQ(host.Value("runtime === runtime && console === console"), L"true");
}

TEST(Instance, ReportsAnErrorOnceAndGoesOn)
{
    TestHost host;
    std::string told;
    host->SetApplicationScriptEventHandler(
        [](V4EScriptEvent, void* text, void* told) {
            *static_cast<std::string*>(told) += static_cast<char*>(text);
            return true;
        },
        &told);
    EXPECT_EQ(host.Run("\nmissing()").substr(0, 23), L"Line: 2: Code: 24(0x18)");
    EXPECT_EQ(std::count(told.begin(), told.end(), '\n'), 1);
    EXPECT_EQ(host.Run("console.print(1, true)").substr(0, 23), L"Line: 1: Code: 20(0x14)");
    told.clear();
    EXPECT_EQ(host.Run("try { missing() } catch (e) {} console.print(1)"), L"1");
    EXPECT_EQ(told, "");
}

TEST(Instance, ReadsScriptsFromStreams)
{
    TestHost host;
    // A character of two bytes across the end of the first read.
    ByteStream stream("//" + std::string(1020, '-') + "\n\xc3\xa4 = 5; console.print(\xc3\xa4)" +
                      std::string(2000, ' '));
    EXPECT_TRUE(host->RunScript(&stream, true, 0));
    EXPECT_EQ(host.printed, L"5");
    EXPECT_TRUE(host->RunScript(nullptr, false, 0));
    ByteStream endless("while (true) ;");
    EXPECT_FALSE(host->RunScript(&endless, false, 2500));
}

TEST(Instance, ResetsScriptsWhenTheyHaveEnded)
{
    TestHost host;
    host.Run("kept = 1");
    host.onScript = [&](const std::wstring&) {
        ByteStream stream("");
        EXPECT_FALSE(host->RunScript(&stream, true, 0));
        host->ResetScriptEngine();
    };
    V4CRuntimeScriptVariant* const global = host->GetGlobalScriptContext();
    HostObject* const reset = new HostObject([&](HostObject*, const std::vector<double>&) {
        host.onScript(L"");
        return 0.;
    });
    HostObject* const owner = new HostObject;
    owner->Put("reset", reset);
    EXPECT_EQ(global->Put("host", owner), 0);
    EXPECT_EQ(host.Run("host.reset(); console.print(kept)"), L"1");
    EXPECT_EQ(host.Value("typeof kept + typeof runtime"), L"undefinedobject");
    global->Release();
    reset->Release();
    owner->Release();
}

// --- Values of scripts and of the host

class HostValues : public testing::Test
{
protected:
    HostValues() : global(host->GetGlobalScriptContext()), object(new HostObject)
    {
        global->Put("object", object);
    }
    ~HostValues() override
    {
        global->Release();
        host.Retire();
        EXPECT_EQ(object->references, 1);
        object->Release();
    }

    V4CRuntimeScriptVariant* Get(const char* name)
    {
        V4CRuntimeScriptVariant* value = nullptr;
        EXPECT_EQ(global->Get(name, &value), 0);
        return value;
    }

    TestHost host;
    V4CRuntimeScriptVariant* const global;
    HostObject* const object;
};

TEST_F(HostValues, ReachScriptsAndComeBack)
{
    host.Run("object.five = 5; five = object.five; same = object; text = 12; list = {x: 3};"
             "function add(a, b) { return a + b + this.x }");
    V4CRuntimeScriptVariant* value = Get("five");
    EXPECT_EQ(value->GetType(), V4E_SCRIPT_NUMBER);
    EXPECT_EQ(value->GetDouble(), 5);
    value->Release();

    value = Get("same");
    EXPECT_EQ(value, object); // not wrapped
    value->Release();

    value = Get("text");
    char text[3];
    EXPECT_EQ(value->GetString(nullptr), 2);
    EXPECT_EQ(value->GetString(text), 2);
    EXPECT_STREQ(text, "12");
    value->Release();

    V4CRuntimeScriptVariant* const list = Get("list");
    V4CRuntimeScriptVariant* const add = Get("add");
    HostObject one(1), two(2);
    V4CRuntimeScriptVariant* args[] = {&one, &two};
    EXPECT_EQ(add->Invoke(list, 2, args, &value), 0);
    EXPECT_EQ(value->GetDouble(), 6);
    value->Release();
    EXPECT_NE(list->Invoke(nullptr, 0, nullptr, nullptr), 0); // no function

    global->Put("again", list);
    EXPECT_EQ(host.Value("again === list"), L"true");
    list->Release();
    add->Release();
}

// Names and texts, on all ways between host and scripts.
TEST_F(HostValues, HaveAnyLetter)
{
    HostObject* const size = new HostObject("größer");
    object->Put("größe", size);
    size->Release();
    EXPECT_EQ(host.Value("'ß'.length + object.größe.length"), L"7");
    host.Run("object['höhe'] = 5; höhe = object.größe + '!'");
    EXPECT_TRUE(object->properties.count("höhe"));
    V4CRuntimeScriptVariant* const height = Get("höhe");
    std::string text(height->GetString(nullptr), 0);
    height->GetString(text.data());
    EXPECT_EQ(text, "größer!");
    global->Put("länge", height);
    EXPECT_EQ(host.Value("länge.length"), L"7");
    height->Release();
}

TEST_F(HostValues, AreCalledWithTheirOwner)
{
    HostObject* const function =
        new HostObject([&](HostObject* self, const std::vector<double>& args) {
            return self == object ? args.at(0) * 2 : -1;
        });
    object->Put("twice", function);
    function->Release();
    EXPECT_EQ(host.Value("object.twice(21)"), L"42");
    EXPECT_EQ(host.Run("object()").substr(0, 23), L"Line: 1: Code: 45(0x2d)");
    EXPECT_EQ(host.Run("object.missing").substr(0, 17), L"Line: 1: Code: -3");
}

// Texts of script objects come from scripts, too.
TEST_F(HostValues, GiveTheTextWhoseLengthTheyTold)
{
    host.Run("longer = {text: 'a', toString: function () { return this.text += this.text }}");
    V4CRuntimeScriptVariant* const longer = Get("longer");
    EXPECT_EQ(longer->GetString(nullptr), 2);
    char text[9] = {};
    EXPECT_EQ(longer->GetString(text), 2);
    EXPECT_STREQ(text, "aa");
    EXPECT_EQ(longer->GetString(nullptr), 4); // asked anew
    longer->Release();
}

TEST_F(HostValues, SurviveTheirTexts)
{
    host.Run("defaultScriptEngine.timeout = 100");
    for (const char* const body : {"throw 1", "while (true);", "return this", "missing()"}) {
        SCOPED_TRACE(body);
        host.Run("bad = {toString: function () { " + std::string(body) + " }}");
        V4CRuntimeScriptVariant* const bad = Get("bad");
        EXPECT_EQ(bad->GetString(nullptr), 9); // undefined
        EXPECT_TRUE(std::isnan(bad->GetDouble()));
        EXPECT_NE(host.reported, L"");
        bad->Release();
        V4CRuntimeScriptVariant* const next = Get("object");
        EXPECT_EQ(next, object);
        next->Release();
    }
}

TEST_F(HostValues, EndWithAReset)
{
    host.Run("list = [1]; function one() { return 1 } number = 1");
    V4CRuntimeScriptVariant *const list = Get("list"), *const one = Get("one"),
                                   *const number = Get("number");
    EXPECT_EQ(one->Invoke(list, 0, nullptr, nullptr), 0);
    host->ResetScriptEngine();
    EXPECT_NE(one->Invoke(nullptr, 0, nullptr, nullptr), 0);
    EXPECT_NE(list->Put("length", number), 0);
    EXPECT_NE(list->Get("length", nullptr), 0);
    EXPECT_EQ(list->GetType(), V4E_SCRIPT_UNDEFINED);
    EXPECT_EQ(number->GetDouble(), 1);
    for (V4CRuntimeScriptVariant* const value : {list, one, number})
        value->Release();
}

TEST(HostValue, MayOutliveTheInstance)
{
    TestHost host;
    V4CRuntimeScriptVariant* const global = host->GetGlobalScriptContext();
    host.Run("number = 3; list = [1]");
    V4CRuntimeScriptVariant *number, *list;
    global->Get("number", &number);
    global->Get("list", &list);
    host.Retire();
    EXPECT_EQ(number->GetDouble(), 3);
    EXPECT_EQ(list->GetType(), V4E_SCRIPT_UNDEFINED);
    EXPECT_NE(list->Get("length", nullptr), 0);
    EXPECT_NE(global->Put("number", number), 0);
    for (V4CRuntimeScriptVariant* const value : {global, number, list})
        value->Release();
}

// --- Calls inside calls

// An object "host" for scripts, whose function "call" does what a test wants.
void GiveCall(TestHost& host, std::function<void()> action)
{
    V4CRuntimeScriptVariant* const global = host->GetGlobalScriptContext();
    HostObject* const object = new HostObject;
    HostObject* const function =
        new HostObject([action = std::move(action)](HostObject*, const std::vector<double>&) {
            action();
            return 0.;
        });
    object->Put("call", function);
    function->Release();
    global->Put("host", object);
    object->Release();
    global->Release();
}

TEST(Instance, MayBeRetiredByItsOwnScripts)
{
    TestHost host, other;
    GiveCall(host, [&] {
        host.Run("console.print('inner')"); // scripts inside scripts
        EXPECT_EQ(host.printed, L"inner");
        host.Retire();
        EXPECT_EQ(other.Value("1 + 1"), L"2");
    });
    V4CRuntimeInstance* const instance = host.instance;
    EXPECT_EQ(instance->EvalJS("host.call(); while (true) ;"),
              1); // ends at once, without a time-out
    EXPECT_EQ(host.printed, L"inner");
    EXPECT_EQ(other.Value("new Sample instanceof Object").substr(0, 5), L"Line:");
}

TEST(Instance, KeepsTheEngineWhoseScriptRuns)
{
    TestHost host;
    GiveCall(host, [&] { EXPECT_FALSE(host->Init(V4E_RUNTIME_PLAYBACK)); });
    EXPECT_EQ(host.Run("host.call(); console.print(typeof host)"), L"object");
    EXPECT_TRUE(host->Init(V4E_RUNTIME_PLAYBACK));
    EXPECT_EQ(host.Value("typeof host + new Vector3(1, 2, 2).length"), L"undefined3");
}

TEST(Instance, LeavesAnotherOneAlone)
{
    TestHost first;
    {
        TestHost second;
        GiveCall(first, [&] { second.Retire(); });
        EXPECT_EQ(first.Run("host.call(); console.print('on')"), L"on");
        TestHost third(V4E_RUNTIME_NOSCRIPTING);
        EXPECT_EQ(third->EvalJS("1"), 1);
        EXPECT_FALSE(third->EnableDefaultNavigation());
    }
    EXPECT_EQ(first.Value("typeof runtime"), L"object");
}

TEST(Instance, HandsReportsOfTheEngineToItsHost)
{
    TestHost host;
    const ErrorLog log;
    GiveCall(host, [] { e3Error("file is damaged"); });
    host.Run("host.call()");
    EXPECT_NE(host.reported.find(L"file is damaged\n"), std::wstring::npos);
    TestHost silent;
    silent->SetApplicationDebugPrintHandler(nullptr, nullptr);
    GiveCall(silent, [] { e3Error("so is another one"); });
    GiveCall(host, [&] { silent.Run("host.call()"); });
    host.Run("host.call()");
    EXPECT_NE(host.reported.find(L"so is another one\n"), std::wstring::npos);
    EXPECT_TRUE(ErrorLog::texts.empty());
    e3Error("after the call");
    EXPECT_EQ(ErrorLog::texts.size(), 1u);
}

// Those of the host stay, and those of scripts go with what they call.
TEST(Instance, ResetsRemoveHandlersOfScripts)
{
    TestHost host;
    const std::string add = "h = new TimeEventHandler; h.onEvent = function () {};"
                            "runtime.addEventHandler(h);";
    ByteStream script(add);
    for (int run = 0; run < 2; ++run) {
        script.position = 0;
        EXPECT_TRUE(host->RunScript(&script, true, 0));
        EXPECT_EQ(host.Value("runtime.eventHandlerCount"), L"1");
    }
    bool isAnimated = true;
    host->ResetScriptEngine();
    host->GetParameter(V4E_PARAMETER_ANIMATED, &isAnimated, nullptr);
    EXPECT_FALSE(isAnimated);

    GiveCall(host, [&] { host->ResetScriptEngine(); });
    host.Run(add + "host.call()");
    EXPECT_EQ(host.Value("runtime.eventHandlerCount"), L"0");
    host.Run(add);
    EXPECT_TRUE(host->Init(V4E_RUNTIME_PLAYBACK)); // another engine
    EXPECT_EQ(host.Value("runtime.eventHandlerCount"), L"0");
    GiveCall(host, [] {});
    host.Run("h = new TimeEventHandler; h.onEvent = host.call; runtime.addEventHandler(h)");
    host->ResetScriptEngine();
    EXPECT_EQ(host.Value("runtime.eventHandlerCount"), L"1");
}

TEST(Instance, GivesScriptsTheirTimeBack)
{
    TestHost host;
    GiveCall(host, [&] {
        ByteStream endless("while (true) ;");
        EXPECT_FALSE(host->RunScript(&endless, false, 0)); // has a time-out of its own
    });
    EXPECT_EQ(host.Run("host.call(); console.print('on')"), L"on");
}

} // namespace
