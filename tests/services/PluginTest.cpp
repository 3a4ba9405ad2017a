#include "ErrorLog.h"
#include "module/TestModule.h"
#include "RunningEngine.h"
#include "Streams.h"
#include "TempFolder.h"

#include <chrono>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{

// A plug-in folder with some of the test modules.
class Modules : public TempFolder
{
public:
    explicit Modules(std::initializer_list<std::string> kinds)
    {
        std::filesystem::copy(PluginFolder() + "/language.ln", path);
        for (const std::string& kind : kinds)
            std::filesystem::copy(std::string(TEST_MODULES "/") + kind + ".x3d", path);
    }
};

} // namespace

TEST(Engine, LivesFromTheFirstStartToTheLastStop)
{
    EXPECT_EQ(api, nullptr);
    {
        const RunningEngine first;
        EXPECT_TRUE(api->started);
        EXPECT_EQ(api->GetCurrentState(), e3_STATE_RUNNING);
        {
            const RunningEngine second;
        }
        EXPECT_NE(api, nullptr);
    }
    EXPECT_EQ(api, nullptr);
    EXPECT_EQ(e3_DoneMiniLib(nullptr), 0) << "one stop too many";
    const RunningEngine again;
    EXPECT_NE(api, nullptr);
}

TEST(Engine, HandsOutItsHeapWithAReference)
{
    const RunningEngine engine;
    for (int i = 0; i < 2; ++i) {
        const e3_PTR<E3_HEAP> heap(api->GetSysHeapObject());
        EXPECT_TRUE(heap->Free(heap->Alloc(8)));
    }
}

TEST(Plugin, ServesItsClassesAndFormats)
{
    const Modules folder({"good"});
    const RunningEngine engine(folder.path);
    const auto* const plugin = api->GetPlugin(L"GOOD.x3d");
    ASSERT_NE(plugin, nullptr);
    EXPECT_EQ(plugin->state, e3_PLUGIN_READY);
    EXPECT_STREQ(plugin->infoText1.GetBuffer(), L"A module for tests");
    EXPECT_EQ(plugin->guid, TESTMODULE_FORMAT);

    const e3_PTR<e3_EXTENSION> object(api->CreateExtension("TEST_extension"));
    ASSERT_TRUE(object);
    EXPECT_STREQ(object->GetInterfaceName(), TESTMODULE_CLASS);
    EXPECT_EQ(api->CreateExtension("nobody's class"), nullptr);
    uint32_t flags = 0;
    EXPECT_STREQ(api->GetExtensionInfo(TESTMODULE_CLASS, &flags), L"Test class");
    EXPECT_EQ(flags, 5u);
    EXPECT_STREQ(api->GetExtensionInfo("E3_MESH", nullptr), L"Polygonal Mesh");

    // Words carry whole pointers.
    const e3_WORD pointer = reinterpret_cast<e3_WORD>(object.get()) | e3_WORD(1) << 40;
    EXPECT_EQ(api->XFirstThat(TESTMODULE_ECHO, pointer, 0), pointer);
    FILETYPE* const reader = GetFileINFO(&TESTMODULE_FORMAT, E3_FORMAT_READ);
    ASSERT_NE(reader, nullptr);
    EXPECT_EQ(reader->Func3d(E3_FORMATOP_LOADSCENE, reinterpret_cast<e3_STREAM*>(pointer), nullptr,
                             nullptr),
              pointer);
    FILETYPE* const writer = GetFileINFO(&TESTMODULE_FORMAT, E3_FORMAT_WRITE);
    ASSERT_NE(writer, reader);
    for (const auto& [type, operation] :
         {std::pair{reader, E3_FORMATOP_LOADPICTURE}, {writer, E3_FORMATOP_SAVEPICTURE}})
        EXPECT_EQ(type->Func2d(operation, reinterpret_cast<e3_STREAM*>(pointer), nullptr, nullptr),
                  pointer);
}

TEST(Plugin, CanBeLoadedFromAnywhere)
{
    const ErrorLog log;
    const TempFolder folder;
    folder.Write("text.x3d", "no module");
    const RunningEngine engine(folder.path);
    EXPECT_TRUE(api->LoadPlugin(e3Wide(TEST_MODULES "/good.x3d").c_str(), L"good.x3d"));
    EXPECT_FALSE(api->LoadPlugin(folder.WideFile(L"text.x3d").c_str(), L"text.x3d"));
    EXPECT_FALSE(api->LoadPlugin(folder.WideFile(L"missing.x3d").c_str(), L"missing.x3d"));
}

TEST(Plugin, TellsWhyItCannotBeUsed)
{
    const Modules folder({"old", "new", "refusing", "headless"});
    folder.Write("broken.x3d", "no module");
    const ErrorLog log;
    const RunningEngine engine(folder.path);
    for (const auto& [name, state] : {std::pair{L"old.x3d", e3_PLUGIN_TOOOLD},
                                      {L"new.x3d", e3_PLUGIN_TOONEW},
                                      {L"refusing.x3d", e3_PLUGIN_FAILED},
                                      {L"headless.x3d", e3_PLUGIN_NOENTRY},
                                      {L"broken.x3d", e3_PLUGIN_FAILED}}) {
        auto* const plugin = api->GetPlugin(name);
        ASSERT_NE(plugin, nullptr);
        EXPECT_EQ(plugin->state, state) << e3Narrow(name);
        EXPECT_EQ(plugin->hModule, nullptr);
        EXPECT_EQ(plugin->func, nullptr);
        EXPECT_FALSE(plugin->Load()) << "it is not tried again";
    }
    EXPECT_THAT(
        log.texts,
        ElementsAre("Plugin load error: broken.x3d", HasSubstr("headless.x3d"),
                    testing::AllOf(HasSubstr("new.x3d"), HasSubstr("145"), HasSubstr("144")),
                    testing::AllOf(HasSubstr("old.x3d"), HasSubstr("143"), HasSubstr("144")),
                    HasSubstr("refusing.x3d")));
    EXPECT_EQ(api->loadingPlugin, nullptr);

    // The formats that the refusing module had registered by then can't be called any more.
    FILETYPE* const type = GetFileINFO(&TESTMODULE_FORMAT, 0);
    ASSERT_NE(type, nullptr);
    EXPECT_EQ(type->func, nullptr);
    EXPECT_EQ(type->Func3d(E3_FORMATOP_LOADSCENE, nullptr, nullptr, nullptr), 0u);
}

TEST(Plugin, LoadsItselfForTheMessagesItWaitsFor)
{
    const Modules folder({"good"});
    const RunningEngine engine(folder.path);
    e3_PLUGIN* const plugin = api->GetPlugin(L"good.x3d");
    plugin->UnLoad();
    FILETYPE* const type = GetFileINFO(&TESTMODULE_FORMAT, 0);
    EXPECT_EQ(type->func, nullptr);
    EXPECT_EQ(plugin->Func(TESTMODULE_ECHO + 1, 7, 0, false), 0u);
    EXPECT_EQ(plugin->hModule, nullptr);
    EXPECT_EQ(api->XFirstThat(TESTMODULE_ECHO, 7, 0), 7u);
    EXPECT_NE(plugin->hModule, nullptr);
    EXPECT_NE(type->func, nullptr) << "the module registered its formats again, in place";

    plugin->UnLoad();
    EXPECT_EQ(
        type->Func3d(E3_FORMATOP_LOADSCENE, reinterpret_cast<e3_STREAM*>(5), nullptr, nullptr), 5u);
}

// The one that refuses comes first to the class, and last to the format.
TEST(Plugin, LeavesNothingWithOneThatRefusesToStart)
{
    const ErrorLog log;
    const Modules folder({});
    const std::filesystem::path modules = TEST_MODULES;
    std::filesystem::copy(modules / "refusing.x3d", folder.path / "a.x3d");
    std::filesystem::copy(modules / "good.x3d", folder.path / "b.x3d");
    std::filesystem::copy(modules / "refusing.x3d", folder.path / "c.x3d");
    const RunningEngine engine(folder.path);
    EXPECT_TRUE(e3_PTR<e3_EXTENSION>(api->CreateExtension(TESTMODULE_CLASS)));
    FILETYPE* const type = GetFileINFO(&TESTMODULE_FORMAT, E3_FORMAT_READ);
    ASSERT_NE(type, nullptr);
    EXPECT_EQ(type->plugin, api->GetPlugin(L"b.x3d"));
    EXPECT_EQ(
        type->Func3d(E3_FORMATOP_LOADSCENE, reinterpret_cast<e3_STREAM*>(5), nullptr, nullptr), 5u);
}

TEST(Plugin, IsFoundInADeepFolder)
{
    const TempFolder folder;
    std::filesystem::path deep = folder.path;
    while (deep.native().size() < 300)
        deep /= std::string(50, 'f');
    create_directories(deep);
    std::filesystem::copy(TEST_MODULES "/good.x3d", deep);
    const RunningEngine engine(deep);
    ASSERT_NE(api->GetPlugin(L"good.x3d"), nullptr);
    EXPECT_EQ(api->GetPlugin(L"good.x3d")->state, e3_PLUGIN_READY);
}

TEST(Plugin, IsReplacedWhenItsFileChanges)
{
    const Modules folder({"good"});
    const RunningEngine engine(folder.path);
    const int types = api->fileTypes->count;
    api->LoadCache(api->pluginFolder.GetBuffer(), nullptr);
    EXPECT_EQ(api->GetPlugin(L"good.x3d")->state, e3_PLUGIN_READY);
    EXPECT_EQ(api->fileTypes->count, types);

    static int goodbyes;
    goodbyes = 0;
    api->AddNotifyCALLBACK([](e3_WORD message, e3_WORD, e3_WORD) {
        goodbyes += message == TESTMODULE_GOODBYE;
        return e3_WORD(0);
    });
    using namespace std::chrono_literals;
    std::filesystem::last_write_time(folder.path / "good.x3d",
                                     std::filesystem::file_time_type::clock::now() + 100s);
    api->LoadCache(api->pluginFolder.GetBuffer(), nullptr);
    EXPECT_EQ(goodbyes, 0) << "objects of its classes may be in use";
    api->GetPlugin(L"good.x3d")->UnLoad();
    api->LoadCache(api->pluginFolder.GetBuffer(), nullptr);
    EXPECT_EQ(goodbyes, 1);
    EXPECT_EQ(api->plugins->count, 2);
    EXPECT_EQ(api->GetPlugin(L"good.x3d")->state, e3_PLUGIN_NEW);
    EXPECT_EQ(api->fileTypes->count, 0);
    EXPECT_EQ(api->GetExtension(TESTMODULE_CLASS), nullptr);
}

TEST(NotifyCallback, HearsEveryBroadcastUntilItIsRemoved)
{
    static std::vector<e3_WORD> heard;
    heard.clear();
    const E3CALLBACK listener = [](e3_WORD message, e3_WORD, e3_WORD) {
        return heard.push_back(message), e3_WORD(0);
    };
    const E3CALLBACK leaver = [](e3_WORD message, e3_WORD, e3_WORD) {
        heard.push_back(100 + message);
        return e3_WORD(0);
    };
    static E3CALLBACK self;
    self = [](e3_WORD message, e3_WORD, e3_WORD) {
        if (message == 50)
            api->RemoveNotifyCALLBACK(self); // while the broadcast runs
        return e3_WORD(0);
    };
    const Modules folder({});
    const RunningEngine engine(folder.path);
    EXPECT_TRUE(api->AddNotifyCALLBACK(self));
    EXPECT_TRUE(api->AddNotifyCALLBACK(listener));
    EXPECT_FALSE(api->AddNotifyCALLBACK(listener));
    EXPECT_TRUE(api->AddNotifyCALLBACK(leaver));
    api->XForEach(50, 0, 0);
    EXPECT_TRUE(api->RemoveNotifyCALLBACK(leaver));
    EXPECT_FALSE(api->RemoveNotifyCALLBACK(leaver));
    EXPECT_FALSE(api->RemoveNotifyCALLBACK(self));
    EXPECT_THAT(heard, ElementsAre(50, 150, 102));
}

// Each leaves at its first message, the last one only at the end of the engine.
TEST(NotifyCallback, MayLeaveAtAnyTime)
{
    static std::vector<e3_WORD> heard;
    heard.clear();
    static E3CALLBACK callbacks[3];
    callbacks[0] = [](e3_WORD message, e3_WORD, e3_WORD) {
        heard.push_back(message);
        api->RemoveNotifyCALLBACK(callbacks[0]);
        return e3_WORD(0);
    };
    callbacks[1] = [](e3_WORD message, e3_WORD, e3_WORD) {
        heard.push_back(100 + message);
        api->RemoveNotifyCALLBACK(callbacks[1]);
        return e3_WORD(0);
    };
    callbacks[2] = [](e3_WORD message, e3_WORD, e3_WORD) {
        heard.push_back(200 + message);
        if (message == E3DLL_DONE)
            api->RemoveNotifyCALLBACK(callbacks[2]);
        return e3_WORD(message == 50);
    };
    {
        const Modules folder({"good"});
        const RunningEngine engine(folder.path);
        for (const E3CALLBACK callback : callbacks)
            api->AddNotifyCALLBACK(callback);
        api->GetLANG(nullptr); // texts for nobody's module load none
        EXPECT_EQ(api->XFirstThat(50, 0, 0), 1u);
        const E3CALLBACK module = api->GetPlugin(L"good.x3d")->func;
        EXPECT_FALSE(api->RemoveNotifyCALLBACK(module)) << "a module is no callback";
    }
    EXPECT_THAT(heard, ElementsAre(50, 2, 150, 102, 250, 200 + TESTMODULE_GOODBYE, 202));
}

TEST(PluginCache, ReadsBackWhatItWrites)
{
    const Modules folder({"good"});
    const RunningEngine engine(folder.path);
    auto* const icon = new E3_ICON;
    icon->guid = TESTMODULE_FORMAT;
    icon->resource.Set(L"icon");
    api->icons->Insert(icon);
    ASSERT_TRUE(api->SaveCache(folder.WideFile(L"cache.p").c_str()));

    const e3_PTR<e3_STREAM> stream(
        e3_STREAM::CreateW(nullptr, folder.WideFile(L"cache.p").c_str(), 0x101));
    char header[64];
    wchar_t language[16];
    ReadStr(stream.get(), header, 64);
    EXPECT_STREQ(header, "Grenwick plugins cache file");
    EXPECT_EQ(stream->ReadLong(), 12u);
    EXPECT_EQ(stream->ReadWord(), 1);
    EXPECT_EQ(stream->ReadWord(), 32);
    ReadStrW(stream.get(), language, 16);
    EXPECT_STREQ(language, L"eng");

    EXPECT_EQ(stream->ReadWord(), 1);
    const e3_PLUGIN* const original = api->GetPlugin(L"good.x3d");
    const e3_PLUGIN plugin(stream.get());
    EXPECT_EQ(plugin.fileName, original->fileName);
    EXPECT_EQ(plugin.fileTime, original->fileTime);
    EXPECT_EQ(plugin.guid, original->guid);
    EXPECT_EQ(plugin.loadMessages, original->loadMessages);
    for (const uint32_t capability : {E3_FORMAT_READ, E3_FORMAT_WRITE}) {
        EXPECT_EQ(stream->ReadWord(), 2);
        const FILETYPE type(stream.get());
        EXPECT_EQ(type.flags, E3_FORMAT_SCENE | capability);
        EXPECT_EQ(type.extList, (std::vector<std::wstring>{L"tst", L"tes"}));
        EXPECT_EQ(type.signature, "#signature { \"TEST\" }");
        EXPECT_EQ(type.plugin, original);
    }
    EXPECT_EQ(stream->ReadWord(), 3);
    const E3_ICON iconBack(stream.get());
    EXPECT_EQ(iconBack.resource, icon->resource);
    EXPECT_EQ(stream->ReadWord(), 4);
    const e3_EXT00 extension(stream.get());
    EXPECT_EQ(extension.className, TESTMODULE_CLASS);
    EXPECT_EQ(extension.plugin, original);
    EXPECT_EQ(stream->ReadWord(), 0);
    EXPECT_TRUE(stream->IsEOF());
}

TEST(Extensions, AreListedByKindAndDescription)
{
    const Modules folder({"good"});
    const RunningEngine engine(folder.path);
    e3_PLUGIN* const plugin = api->GetPlugin(L"good.x3d");
    api->RegisterExtension(plugin, "z", E3_EXTENSION_DRIVER, L"A");
    api->RegisterExtension(plugin, "a", E3_EXTENSION_DRIVER | 0x100, L"B");
    api->RegisterExtension(plugin, "A", 0, L"comes too late");
    api->AddNotifyCALLBACK([](e3_WORD, e3_WORD, e3_WORD) { return e3_WORD(0); });
    void* const nobody = nullptr;
    EXPECT_FALSE(api->RegisterExtension(nobody, "stray", 0, L"C"));
    const auto names = [](int mask) {
        std::vector<std::string> list;
        if (const e3_PTR<e3_COLLECTION> found{api->EnumExtensions(mask)})
            for (int i = 0; i < found->count; ++i)
                list.push_back(static_cast<const char*>(found->At(i)));
        return list;
    };
    EXPECT_THAT(names(E3_EXTENSION_DRIVER), ElementsAre("z", "a"));
    EXPECT_THAT(names(E3_EXTENSION_DRIVER | 0x100), ElementsAre("a"));
    EXPECT_THAT(names(0), ElementsAre("z", "a", TESTMODULE_CLASS));
    EXPECT_THAT(names(77), ElementsAre());
    EXPECT_STREQ(api->GetExtByID(api->GetExtID("Z")), "z");
    EXPECT_EQ(api->GetExtID("nobody"), -1);
}

TEST(Properties, HaveNamesThatAPersonCanRead)
{
    const RunningEngine engine;
    wchar_t text[64];
    const struct {
        int property;
        const wchar_t* name;
    } cases[] = {
        {99, L"Transform"},
        {e3_PARAM_LIGHTMULTIPLIER, L"Multiplier"},
        {12345, L"Unknown"},
        {16384 + 3 * 256 + 4, L"Reflection map X offset"},
        {16384 + 12 * 256 + 7, L"[12] map percentage"},
        {16384 + 27 * 256 + 4, L""},
        {16384, L""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(api->GetPropNameW(c.property, text, 64), static_cast<int>(wcslen(c.name)));
        EXPECT_STREQ(text, c.name);
    }
    EXPECT_EQ(api->GetPropNameW(99, text, 6), 5);
    EXPECT_STREQ(text, L"Trans");
}
