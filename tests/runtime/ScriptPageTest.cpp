// What the page for authors of scripts promises: its examples do something, and its tables have the
// members that the classes have.
#include "TestHost.h"
#include "VirtualDisplay.h"

#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <map>
#include <regex>
#include <sstream>
#include <vector>

namespace
{

std::string ReadAll(const char* path)
{
    std::ifstream stream(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

// A view of a model with a bit of everything, and of a host that answers scripts.
class Stage
{
public:
    Stage()
    {
        EXPECT_TRUE(VirtualDisplay::Open());
        host->SetViewport(nullptr, 0, 0, SIZE, SIZE, SIZE, SIZE, 0, 0, 0, 0);
        host->SetApplicationMenuItemHandler(
            [](bool, const wchar_t*, const wchar_t* name, const wchar_t*, const wchar_t*, bool,
               void* self) { return static_cast<Stage*>(self)->item = name, true; },
            this);
        host->SetApplicationResourceRequestHandler(
            [](const wchar_t*, void* self) -> V4CRuntimeStream* {
                ByteStream& picture = static_cast<Stage*>(self)->picture;
                return picture.AddRef(), &picture;
            },
            this);
        EXPECT_TRUE(host->LoadObject(&robot, false, nullptr));
        int lights = V4E_LIGHTING_HEADLAMP;
        host->SetParameter(V4E_PARAMETER_LIGHTING, &lights);
        host->ToolEvent(L"Rotate", V4E_BUTTON_TOOL);
        // The robot is flat, and would lie in the plane that cuts it.
        host.Run("scene.nodes.getByName('Robot').transform.rotateAboutZInPlace(0.5)");
        SetCamera();
    }

    void SetCamera()
    {
        V4CCameraInfo camera;
        camera.standardView = V4E_VIEW_FRONT;
        host->GetParameter(V4E_PARAMETER_STANDARDCAMERA, &camera, nullptr);
        host->SetParameter(V4E_PARAMETER_CAMERA, &camera);
    }

    // Everything that a user can do.
    void SendEvents()
    {
        host->SetViewport(nullptr, 0, 0, SIZE, SIZE, SIZE, SIZE, 0, 0, 0, 0);
        host->Render();
        for (const int milliseconds : {1000, 1400})
            host->TimeStep(milliseconds);
        host->KeyEvent('n', V4E_KEY_DOWN);
        host->MenuEvent(item.c_str(), true);
        host->ToolEvent(L"Rotate", V4E_BUTTON_TOOL);
        host->MouseEvent(SIZE / 3, SIZE / 2, V4E_MOUSE_DOWN | V4E_MOUSE_LEFT);
    }

    std::vector<uint32_t> Picture()
    {
        std::vector<uint32_t> pixels(SIZE * SIZE);
        V4CPixelBuffer buffer{SIZE, SIZE, SIZE * 4, pixels.data()};
        host->RenderToPixelBuffer(buffer);
        return pixels;
    }

    ByteStream robot{ReadAll(SCRIPT_FOLDER "/Robot.gltf"), L"Robot.gltf"};
    ByteStream picture{ReadAll(SCRIPT_FOLDER "/Picture.png")};
    std::wstring item; // of the menu
    TestHost host;

private:
    static constexpr int SIZE = 160;
};

const std::string& Page()
{
    static const std::string page = ReadAll(SCRIPT_FOLDER "/../../../docs/scripts.md");
    return page;
}

// The texts between two marks.
std::vector<std::string> Between(const std::string& text, const std::string& begin,
                                 const std::string& end)
{
    std::vector<std::string> found;
    for (size_t at = text.find(begin); at != std::string::npos; at = text.find(begin, at)) {
        at += begin.size();
        found.push_back(text.substr(at, text.find(end, at) - at));
    }
    return found;
}

template<class Action> void ForEach(const std::string& text, const char* pattern, Action action)
{
    const std::regex regex(pattern);
    for (std::sregex_iterator i(text.begin(), text.end(), regex), end; i != end; ++i)
        action(*i);
}

TEST(ScriptPage, HasExamplesThatDoSomething)
{
    const std::vector<std::string> examples = Between(Page(), "```js\n", "```");
    EXPECT_GT(examples.size(), 5u);
    for (const std::string& example : examples) {
        SCOPED_TRACE(example);
        Stage stage;
        const auto before = stage.Picture();
        stage.host.Run(example);
        stage.SendEvents();
        EXPECT_EQ(stage.host.reported, L"");
        EXPECT_TRUE(stage.Picture() != before);
    }
}

TEST(ScriptPage, HasTheMembersOfEveryClass)
{
    Stage stage;
    stage.host.Run(R"(
        var types = {}, heard = {};
        var kinds = ['Mouse', 'Key', 'Time', 'Menu', 'Render', 'Tool', 'Camera'];
        function listen(kind) {
            var handler = eval('new ' + kind + 'EventHandler');
            handler.onEvent = function (event) { heard[kind + 'Event'] = event; };
            runtime.addEventHandler(handler);
        }
        for (var i = 0; i < kinds.length; i++)
            listen(kinds[i]);

        var secondNames = {set3: 'set', ctrlKeyDown: 'controlKeyDown'};
        function compare(object, page) {
            for (var name in page) {
                var member = object.reflect.find(name);
                if (member && member.name != name && member.name != secondNames[name])
                    console.println(name + ' has the number of ' + member.name);
                if (member && /^[A-Z]/.test(member.dataType))
                    types[member.dataType] = true;
                if (page[name] != 'text' && (!member || member.type != page[name]))
                    console.println(name + ' is no ' + page[name] + ' member');
            }
            var members = object.reflect.methods.concat(object.reflect.properties);
            for (var i = 0; i < members.length; i++) {
                name = members[i].name;
                if (name.length > 1 && name == name.toUpperCase()) // constants are given as texts
                    name = "'" + object[name] + "'";
                if (!page[name] && !({}).reflect.find(name)) // what every object has
                    console.println(name + ' is missing');
            }
        })");
    stage.SendEvents();
    stage.SetCamera();

    std::map<std::string, std::map<std::string, std::string>> classes;
    for (const std::string& text : Between(Page(), "\n### ", "\n### ")) {
        std::smatch heading;
        if (!std::regex_search(text, heading, std::regex("^(\\w+)(, an? (\\w+))?\n\n`([^`]+)`")))
            continue; // an example
        const std::string name = heading[1];
        auto& members = classes[name] = std::map(classes[heading[3]]);
        ForEach(text, "\n\\| (`[^|]*) \\|[^|]*\\| (set )?\\|", [&](const std::smatch& row) {
            ForEach(row[1], "`(\\w+)(\\()?", [&](const std::smatch& member) {
                members[member[1]] = member[2].matched ? "method"
                                     : row[2].matched  ? "readwrite"
                                                       : "readonly";
            });
        });
        ForEach(text, "\\B'\\w[^'\n]*'",
                [&](const std::smatch& word) { members[word[0]] = "text"; });

        std::string script = "var event = heard['" + name + "'] || heard.MouseEvent; compare(" +
                             heading[4].str() + ", {";
        for (const auto& [member, kind] : members)
            script += '"' + member + "\": '" + kind + "', ";
        EXPECT_EQ(stage.host.Run(script + "'': 'text'})"), L"") << name;
    }
    std::wistringstream types(stage.host.Run("for (var type in types) console.println(type)"));
    for (std::wstring type; std::getline(types, type);)
        EXPECT_TRUE(type == L"Object" || classes.count({type.begin(), type.end()})) << type.c_str();
}

} // namespace
