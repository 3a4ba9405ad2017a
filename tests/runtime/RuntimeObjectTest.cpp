// What scripts ask of the host, and the objects around the view.
#include "TestHost.h"
#include "VirtualDisplay.h"

#include <gtest/gtest.h>

namespace
{

class RuntimeObject : public testing::Test
{
protected:
    RuntimeObject()
    {
        host->SetApplicationMenuItemHandler(
            [](bool add, const wchar_t* menu, const wchar_t* item, const wchar_t* label,
               const wchar_t* type, bool checked, void* self) {
                return Tell(self,
                            {add ? L"+" : L"-", menu, item, label, type, checked ? L"on" : L"off"});
            },
            this);
        host->SetApplicationMenuItemCheckedHandler(
            [](const wchar_t* menu, const wchar_t* item, bool checked, void* self) {
                return Tell(self, {menu, item, checked ? L"on" : L"off"});
            },
            this);
        host->SetApplicationToolButtonHandler(
            [](bool add, const wchar_t* bar, const wchar_t* tool, const wchar_t* label,
               const wchar_t* type, long position, void* self) {
                return Tell(self,
                            {add ? L"+" : L"-", bar, tool, label, type, std::to_wstring(position)});
            },
            this);
        host->SetApplicationCurrentToolHandler(
            [](const wchar_t* tool, void* self) {
                return Tell(self, {L"now", tool});
            },
            this);
        host->SetApplicationEnableToolHandler(
            [](bool enable, const wchar_t* tool, void* self) {
                return Tell(self, {enable ? L"enable" : L"disable", tool});
            },
            this);
        host->SetApplicationParameterHandler(
            [](V4EParameterSelector selector, void* self) {
                Tell(self, {L"changed", std::to_wstring(selector)});
            },
            this);
        host->SetApplicationResourceRequestHandler(
            [](const wchar_t* name, void* self) -> V4CRuntimeStream* {
                const auto found = static_cast<RuntimeObject*>(self)->resources.find(name);
                if (found == static_cast<RuntimeObject*>(self)->resources.end())
                    return nullptr;
                found->second.AddRef();
                return &found->second;
            },
            this);
        host.onScript = [this](const std::wstring& text) { Tell(this, {L"script", text}); };
    }
    ~RuntimeObject() override
    {
        host.Retire();
        for (const auto& [name, stream] : resources)
            EXPECT_EQ(stream.references, 1);
    }

    static bool Tell(void* self, const std::vector<std::wstring>& words)
    {
        auto& test = *static_cast<RuntimeObject*>(self);
        for (const std::wstring& word : words)
            test.told += word + L"|";
        return !test.refuses;
    }

    // The value, or the number of the error.
    std::wstring Do(const std::string& script)
    {
        told.clear();
        return host.Run("try { var r = (" + script +
                        "); console.print(r) } catch (e) { console.print('error ' + e.number) }");
    }

    struct Case {
        const char* script;
        const wchar_t* answer;
        const wchar_t* told = L"";
    };
    void Try(std::initializer_list<Case> cases)
    {
        for (const Case& test : cases) {
            EXPECT_EQ(Do(test.script), test.answer) << test.script;
            EXPECT_EQ(told, test.told) << test.script;
        }
    }

    const bool hasDisplay = VirtualDisplay::Open();
    TestHost host;
    std::wstring told;
    bool refuses = false;
    std::map<std::wstring, ByteStream> resources;
};

TEST_F(RuntimeObject, AsksTheHost)
{
    Try({
        {"runtime.addCustomMenuItem('a')", L"undefined", L"+||a|||off|"},
        {"runtime.addCustomMenuItem('a', 2, runtime.MENU_ITEM_TYPE_CHECKED, 1)", L"undefined",
         L"+||a|2|checked|on|"},
        {"runtime.addCustomMenuItem()", L"error 20"},
        {"runtime.removeCustomMenuItem('a')", L"undefined", L"-||a|||off|"},
        {"runtime.removeCustomMenuItem('a', 1)", L"error 20"},
        {"runtime.setCustomMenuItemChecked('a', true)", L"undefined", L"|a|on|"},
        {"runtime.addCustomToolButton('t')", L"undefined", L"+||t|||-1|"},
        {"runtime.addCustomToolButton('t', 'T', runtime.BUTTON_TYPE_PUSH)", L"undefined",
         L"+||t|T|push button|-1|"},
        {"runtime.removeCustomToolButton('t')", L"undefined", L"-||t|||-1|"},
        {"runtime.setCurrentTool(runtime.TOOL_NAME_WALK)", L"undefined", L"now|Walk|"},
        {"runtime.setCurrentTool(5)", L"error 19"},
        {"runtime.setCurrentTool()", L"error 20"},
        {"runtime.enableTool('t')", L"undefined", L"enable|t|"},
        {"runtime.disableTool('t')", L"undefined", L"disable|t|"},
        {"runtime.sendScript('x', 1)", L"undefined", L"script|x|"},
        {"runtime.sendScript()", L"undefined", L"script|undefined|"},
        {"runtime.version", L"7.07"},
        {"runtime.viewCount", L"1"},
        {"runtime.overridePanTool = 'yes', runtime.overridePanTool", L"true"},
        {"runtime.overrideZoomTool", L"false"},
        {"runtime.forceUprightCamera = 1, runtime.forceUprightCamera", L"true"},
        {"runtime.enableDefaultNavigation()", L"true"},
        {"runtime.setRendererByName('nobody')", L"undefined"},
        {"runtime.setRendererByName()", L"error 20"},
        {"runtime.refresh()", L"undefined"},
    });
    refuses = true;
    for (const char* const method :
         {"addCustomMenuItem", "removeCustomMenuItem", "enableTool", "addCustomToolButton",
          "removeCustomToolButton", "setCurrentTool"})
        EXPECT_EQ(Do("runtime." + std::string(method) + "('a')"), L"error 1") << method;
}

TEST_F(RuntimeObject, ReadsTheKeys)
{
    EXPECT_EQ(host.Value("runtime.shiftKeyDown").substr(0, 18), L"Line: 1: Code: -36");
    host->SetApplicationMetaKeyStateHandler(
        [](V4EMetaKey key, void*) { return key == V4E_METAKEY_CONTROL; }, nullptr);
    EXPECT_EQ(Do("[runtime.controlKeyDown, runtime.ctrlKeyDown, runtime.metaKey2Down,"
                 "runtime.shiftKeyDown, runtime.metaKey1Down]"),
              L"true,true,true,false,false");
}

TEST_F(RuntimeObject, KeepsHandlersByTheirKind)
{
    host.Run("key = new KeyEventHandler; time = new TimeEventHandler; mouse = MouseEventHandler()");
    Try({
        {"runtime.addEventHandler(key), runtime.addEventHandler(key), runtime.eventHandlerCount",
         L"1"},
        {"runtime.addEventHandler(time), runtime.addEventHandler(mouse), runtime.eventHandlerCount",
         L"3", L"changed|16|"},
        {"runtime.getEventHandler(0) === mouse && runtime.getEventHandler(2) === time", L"true"},
        {"runtime.getEventHandler(3)", L"error 41"},
        {"runtime.getEventHandler(-1)", L"error 41"},
        {"runtime.getEventHandler('0')", L"error 19"},
        {"runtime.addEventHandler(new TimeEventHandler)", L"undefined"},
        {"runtime.removeEventHandler(time), runtime.removeEventHandler(runtime.getEventHandler(2))",
         L"undefined", L"changed|16|"},
        {"runtime.removeEventHandler(time), runtime.eventHandlerCount", L"2", L"changed|16|"},
        {"runtime.addEventHandler(scene)", L"error 19"},
        {"runtime.addEventHandler()", L"error 20"},
        {"key.onEvent = null", L"error 21"},
        {"mouse.target = null", L"error 44"},
        {"mouse.onMouseDown && mouse.reportAllTargets && !mouse.onMouseUp", L"true"},
    });
}

TEST_F(RuntimeObject, RunsAndReadsResources)
{
    // A picture of 2 x 1 pixels, in 24 bits.
    const unsigned char picture[] = {'B', 'M', 62, 0, 0, 0, 0, 0, 0, 0, 54, 0, 0,  0, 40, 0,
                                     0,   0,   2,  0, 0, 0, 1, 0, 0, 0, 1,  0, 24, 0, 0,  0,
                                     0,   0,   8,  0, 0, 0, 0, 0, 0, 0, 0,  0, 0,  0, 0,  0,
                                     0,   0,   0,  0, 0, 0, 9, 9, 9, 8, 8,  8, 0,  0};
    resources.emplace(L"script", ByteStream("console.print('ran ')", L"text"));
    resources.emplace(L"picture",
                      ByteStream(std::string(picture, std::end(picture)), L"image.rgba"));
    resources.emplace(L"damaged", ByteStream("BM", L"image.rgba"));
    Try({
        {"new Resource", L"error 20"},
        {"new Resource('missing')", L"error 31"},
        {"(function () { try { new Resource('missing') } catch (e) { return e.message } })()",
         L"Bad or invalid URI: missing"},
        {"Resource().valid", L"false"},
        {"(text = new Resource('script')).type + text.valid", L"unknowntrue"},
        {"new Resource('picture').type == text.TYPE_IMAGE", L"true"},
        {"runtime.runScript(text), runtime.runScript(text)", L"ran ran undefined"},
        {"runtime.runScript(Resource())", L"error 1"},
        {"runtime.runScript('script')", L"error 19"},
        {"new Image().width", L"0"},
        {"Image().height", L"-1"},
        {"Image(1)", L"error 20"},
        {"new Image(1)", L"error 19"},
        {"new Image(text, text)", L"error 20"},
        {"new Image(text)", L"error 45"},
        {"new Image(new Resource('damaged'))", L"error 45"},
        {"new Image(new Resource('picture'))", L"Image: \"picture\" (2x1 pixels, 16777216 colors)"},
    });
}

TEST_F(RuntimeObject, GivesBillboardsTheirDefaults)
{
    Try({
        {"(b = new Billboard(1)).minZoomFactor + b.maxZoomFactor + b.zoomScaleFactor", L"2.2"},
        {"b.visible = 0, b.visible", L"false"},
        {"b.hitsEnable", L"true"},
        {"b.position.x = 3, b.position.x", L"3"},
        {"b.remove()", L"error 24"},
    });
}

} // namespace
