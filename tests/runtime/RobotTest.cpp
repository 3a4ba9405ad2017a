// Scripts that use every member of every script class on a model with a bit of everything, as a
// host runs them. All are in the folder scripts/, and tell in words what differs.
#include "GCore.h"
#include "ScriptedScene.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

namespace
{

std::string ReadAll(const std::string& file)
{
    std::ifstream stream(SCRIPT_FOLDER "/" + file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

class Robot : public ScriptedScene
{
protected:
    void SetUp() override
    {
        ScriptedScene::SetUp();
        host->SetViewport(nullptr, 0, 0, 200, 200, 100, 100, 0, 0, 0, 0);
        ASSERT_TRUE(host->LoadObject(&resources.at(L"robot"), false, nullptr));
        for (const char* const payload : {"e3_bone", "e3_sprite"}) // model files have none
            scene->CreateChild(0, nullptr, payload)->SetNameA(payload + 3);
        AnswerScripts();
        Run("Check.js");
    }
    ~Robot() override
    {
        host.Retire();
        for (const auto& [name, stream] : resources)
            EXPECT_EQ(stream.references, 1);
    }

    // Answers what the script has printed.
    std::wstring Run(const std::string& file)
    {
        constexpr long MINUTES = 600000; // some do a lot
        ByteStream script(ReadAll(file));
        host.printed.clear();
        host.reported.clear();
        EXPECT_TRUE(host->RunScript(&script, false, MINUTES)) << file << ": " << host.reported;
        const std::wstring printed = host.printed;
        EXPECT_EQ(host.Value("differences.join('\\n')"), L"") << file;
        return printed;
    }

    // The host tells scripts what they have told it, and refuses what is called so.
    template<class... Words> static bool Tell(void* self, const Words&... words)
    {
        std::wostringstream text;
        text << std::boolalpha;
        ((text << words << L' '), ...);
        std::wstring line = text.str();
        line.back() = L';';
        static_cast<Robot*>(self)->host->EvalJS((L"told += '" + line + L"'").c_str());
        return line.find(L"refused") == std::wstring::npos;
    }

    void AnswerScripts()
    {
        using TEXT = const wchar_t*;
        host->SetApplicationMenuItemHandler(
            [](bool add, TEXT menu, TEXT item, TEXT label, TEXT type, bool checked, void* self) {
                return Tell(self, L"menu", add, menu, item, label, type, checked);
            },
            this);
        host->SetApplicationMenuItemCheckedHandler(
            [](TEXT menu, TEXT item, bool checked, void* self) {
                return Tell(self, L"checked", menu, item, checked);
            },
            this);
        host->SetApplicationToolButtonHandler(
            [](bool add, TEXT bar, TEXT tool, TEXT label, TEXT type, long position, void* self) {
                return Tell(self, L"button", add, bar, tool, label, type, position);
            },
            this);
        host->SetApplicationCurrentToolHandler(
            [](TEXT tool, void* self) { return Tell(self, L"tool", tool); }, this);
        host->SetApplicationEnableToolHandler(
            [](bool enable, TEXT tool, void* self) { return Tell(self, L"enable", enable, tool); },
            this);
        host->SetApplicationParameterHandler(
            [](V4EParameterSelector selector, void* self) { Tell(self, L"changed", +selector); },
            this);
        host->SetApplicationMetaKeyStateHandler(
            [](V4EMetaKey key, void*) { return key == V4E_METAKEY_CONTROL; }, nullptr);
        host->SetApplicationResourceRequestHandler(
            [](TEXT name, void* self) -> V4CRuntimeStream* {
                const auto found = static_cast<Robot*>(self)->resources.find(name);
                if (found == static_cast<Robot*>(self)->resources.end())
                    return nullptr;
                found->second.AddRef();
                return &found->second;
            },
            this);
        host.onScript = [this](const std::wstring& text) { Tell(this, L"script", text); };
    }

    // From the front onto the body.
    void SendEvents()
    {
        host->SetViewport(nullptr, 0, 0, 200, 200, 100, 100, 0, 0, 0, 0);
        host->ToolEvent(L"Pan", V4E_BUTTON_TOOL);
        V4CCameraInfo camera{{{-1, 0, 0, 0}, {0, 0, 1, 0}, {0, 1, 0, 0}, {0, -10, 0, 1}}};
        camera.fieldOfView = 0.8;
        camera.orthographicScale = 0.25;
        camera.binding = V4E_BINDING_MIN;
        camera.nearClip = 0.5;
        camera.farClip = 100;
        camera.targetDistance = 10;
        host->SetParameter(V4E_PARAMETER_CAMERA, &camera);
        host->Render();
        host->MouseEvent(110, 95, V4E_MOUSE_DOWN | V4E_MOUSE_LEFT | V4E_MOUSE_CONTROL);
        host->KeyEvent('a', V4E_KEY_DOWN | V4E_KEY_SHIFT);
        host->MenuEvent(L"item", true);
        host->TimeStep(1000);
        host->TimeStep(1500);
    }

    void EndModel()
    {
        for (const char* const name : {"Robot", "bone", "sprite"})
            scene->RemoveChild(static_cast<e3_NODE*>(host->GetNodeByName(name)));
        while (scene->materials->count > 1) // without the default one
            scene->DeleteMaterial(static_cast<e3_MATERIAL*>(scene->materials->At(1)));
        scene->DelRange(scene->GetRange(L"Jump"));
        instance->GetWqScene()->UpdateCollections();
    }

    std::map<std::wstring, ByteStream> resources{
        {L"robot", ByteStream(ReadAll("Robot.gltf"), L"Robot.gltf")},
        {L"picture", ByteStream(ReadAll("Picture.png"), L"image.rgba")},
        {L"document", ByteStream("", L"model.u3d")},
        {L"script", ByteStream("included = 'by a script'")},
    };
};

TEST_F(Robot, KnowsTheValuesOfScripts) { Run("Values.js"); }

TEST_F(Robot, ShowsItsNodesUntilTheyEnd)
{
    Run("Nodes.js");
    EndModel();
    Run("Ended.js");
}

TEST_F(Robot, StandsInAScene)
{
    Run("Scene.js");
    host->Render();
    EXPECT_TRUE(host->LoadObject(&resources.at(L"robot"), true, nullptr));
    EXPECT_EQ(host.Value("scene.meshes.count"), L"2");
}

TEST_F(Robot, IsPaintedAgain)
{
    host.onScript = [this](const std::wstring&) {
        bool isDirty = false;
        host->GetParameter(V4E_PARAMETER_VIEWSDIRTY, &isDirty, nullptr);
        Tell(this, isDirty ? L"changed" : L"same");
        isDirty = false;
        host->SetParameter(V4E_PARAMETER_VIEWSDIRTY, &isDirty);
    };
    host.Run("told = ''");
    Run("Repaints.js");
}

TEST_F(Robot, HearsTheHost)
{
    EXPECT_EQ(Run("Runtime.js"), L"a1b\n\n");
    SendEvents();
    Run("Events.js");
}

TEST_F(Robot, OutlivesOddValues)
{
    int frames = 0;
    host.onScript = [&](const std::wstring&) {
        host->Render();
        host->MouseEvent(100, 100, V4E_MOUSE_DOWN | V4E_MOUSE_LEFT);
        host->TimeStep(1000 * ++frames);
    };
    Run("Odd.js");
    EXPECT_EQ(frames, 63);
    EXPECT_EQ(host.Value("scene.createSquareMesh(1, 1, 'square').name"), L"square");
}

} // namespace
