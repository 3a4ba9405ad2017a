// What scripts see of the scene and its lists.
#include "Effort.h"
#include "GCore.h"
#include "ScriptedScene.h"

#include <ctime>
#include <gtest/gtest.h>
#include <span>
#include <thread>

namespace
{

class SceneObject : public ScriptedScene
{
protected:
    V4CWqScene& script() { return *instance->GetWqScene(); }
};

} // namespace

TEST_F(SceneObject, KeepsItsSettings)
{
    Check({
        {"scene.gridMode + scene.showGrid", L"offfalse"},
        {"scene.showGrid = true, scene.gridMode", L"solid"},
        {"scene.gridMode = 'wire', scene.showGrid = 0, scene.showGrid = 1, scene.gridMode",
         L"wire"},
        {"scene.gridMode = 'off', scene.showGrid = true, scene.gridMode", L"wire"},
        {"scene.gridMode = 'dots', scene.gridMode = 3, scene.gridMode", L"wire"},
        {"scene.gridMode = scene.GRID_MODE_TRANSPARENT, scene.gridMode", L"transparent"},
        {"scene.gridSize = '7.9', scene.gridSize", L"7"},
        {"scene.lengthUnits", L"0"},
        {"scene.lightScaleFactor = 0.5, scene.lightScaleFactor = '2', scene.lightScaleFactor",
         L"0.5"},
        {"scene.lightScheme", L"none"},
        {"scene.lightScheme = 'CAD', scene.lightScheme", L"none"},
        {"scene.lightScheme = ''", L"error 20"},
        {"scene.outlineAngle = '2', scene.outlineWidth = 3, scene.outlineAngle + "
         "scene.outlineWidth",
         L"5"},
        {"scene.renderMode = 'bounds', scene.renderMode", L"bounding box"},
        {"scene.renderMode = 5, scene.renderMode = 'Solid', scene.renderMode", L"bounding box"},
        {"scene.renderDoubleSided", L"true"},
        {"scene.renderDoubleSided = 0, scene.renderDoubleSided", L"false"},
        {"scene.smoothing = 'off', scene.smoothing", L"1"},
        {"scene.smoothing = false, scene.smoothing", L"0"},
        {"scene.smoothingAngle = 30, Math.round(scene.smoothingAngle * 1000)", L"30000"},
        {"scene.smoothingOverride", L"0"},
        {"scene.smoothingOverride = true, scene.smoothingOverride", L"1"},
        {"scene.showAxes = 1, scene.showAxes", L"true"},
        {"scene.ambientIlluminationColor.set(0.25, 0.5, 1), scene.ambientIlluminationColor",
         L"Color: (0.25, 0.5, 1)"},
        {"scene.defaultRenderOptions.xAxisColor", L"Color: (1, 0, 0)"},
    });
    EXPECT_EQ(e3GetPoint(scene, SCENE_PARAM_CONSTANTAMBIENT), POINT3D(0.25f, 0.5f, 1));
}

TEST_F(SceneObject, NamesItsModes)
{
    constexpr const char* LIGHTS[] = {"FILE",  "NONE", "WHITE", "DAY",  "BRIGHT", "RGB",
                                      "NIGHT", "BLUE", "RED",   "CUBE", "CAD",    "HEADLAMP"};
    for (const char* name : LIGHTS) {
        const std::string constant = std::string("scene.LIGHT_MODE_") + name;
        EXPECT_EQ(Try("scene.lightScheme = " + constant + ", scene.lightScheme == " + constant +
                      " && scene.lightScheme.toUpperCase()"),
                  e3Wide(name));
    }
    for (int mode = 0; mode < int(RENDER_MODE_COUNT); ++mode) {
        const char* const name = e3GetRenderMode(mode).name;
        EXPECT_EQ(Try("constant = 'RENDER_MODE_' + '" + std::string(name) +
                      "'.toUpperCase().replace(/ /g, '_'), scene.renderMode = scene[constant], "
                      "scene.renderMode"),
                  e3Wide(name));
        EXPECT_EQ(scene->render->renderType, mode);
    }
    EXPECT_EQ(V4CGetRenderMode("CAD illustration"), V4E_RENDER_SHADEDILLUSTRATION);
    EXPECT_EQ(V4CGetRenderMode("cad illustration"), -1);
}

TEST_F(SceneObject, TellsTheHostHowItIsLit)
{
    const auto read = [&] {
        V4CLightingInfo info;
        script().GetLightingInfo(&info);
        return info.scheme;
    };
    EXPECT_EQ(read(), V4E_LIGHTING_NONE);
    for (const int scheme : {-2, -1, 1, 10}) {
        script().SetLightingScheme(V4ELightingScheme(scheme));
        EXPECT_EQ(read(), scheme);
        EXPECT_EQ(scene->GetParam(SCENE_PARAM_OWNLIGHTS, 0, e3_VALUE_BOOL) != 0, scheme == -2);
    }
    for (const int scheme : {0, 11, -3}) {
        script().SetLightingScheme(V4ELightingScheme(scheme));
        EXPECT_EQ(read(), V4E_LIGHTING_NONE);
    }
}

TEST_F(SceneObject, MakesNodesAndListsThem)
{
    Check({
        {"scene.meshes.count + ' ' + scene.lights.count + ' ' + scene.cameras.count", L"0 0 1"},
        {"scene.createSquareMesh(2)", L"error 20"},
        {"scene.createSquareMesh(2, 1, 'a', 1)", L"error 20"},
        {"scene.meshes.count", L"0"},
        {"(s = scene.createSquareMesh(2, '1')).name + scene.meshes.count", L"1"},
        {"s == scene.meshes.getByIndex(0)", L"true"},
        {"scene.meshes.getByIndex(0) == scene.meshes.getByIndex(0)", L"true"},
        {"scene.computeBoundingBox()",
         L"BoundingBox: Center(0, 0, 0), Min(-1, -0.5, 0), Max(1, 0.5, 0)"},
        {"scene.createSquareMesh(8, 8, 'b').parent == scene.meshes.getByIndex(0).parent", L"true"},
        {"scene.meshes.getByIndex(0).parent.parent == scene", L"true"},
        {"scene.createLight() == scene.lights.getByIndex(0)", L"true"},
        {"scene.meshes.count + ' ' + scene.lights.count + ' ' + scene.cameras.count", L"2 1 1"},
        {"scene.nodes.count", L"4"},
        {"scene.animations.getByIndex(0)", L"undefined"},
        {"scene.materials.getByIndex(0) == scene.materials.getByIndex(0)", L"false"},
    });
    const TOBJ3D& square =
        *static_cast<TOBJ3D*>(static_cast<e3_NODE*>(scene->nodeList->At(1))->object.get());
    EXPECT_EQ(square.points[square.faces[0][0]], POINT3D(-1, 0.5f, 0));
    EXPECT_EQ(square.points[square.faces[0][1]], POINT3D(-1, -0.5f, 0));
    EXPECT_EQ(square.points[square.faces[0][2]], POINT3D(1, -0.5f, 0));
    EXPECT_EQ(square.texpoints[square.texfaces[1][1]], POINT2D(1, 1));
}

TEST_F(SceneObject, LightsItselfUntilItHasALightOfItsOwn)
{
    Check({
        {"scene.lightScheme = 'file', scene.lights.count", L"3"},
        {"l = scene.createLight(), scene.lights.count", L"1"},
        {"scene.lights.getByIndex(0) == l", L"true"},
    });
}

TEST_F(SceneObject, ListsAreSearchedAndShortened)
{
    constexpr char GUID[] = "'{01234567-89AB-CDEF-0123-456789ABCDEF}'";
    Check({
        {"l = scene.meshes, scene.createSquareMesh(1, 1, 'x'), scene.createSquareMesh(1, 1, 'x'),"
         "scene.createSquareMesh(1, 1, 'y'), a = l.getByIndex(0), b = l.getByIndex(1),"
         "c = l.getByIndex(2), a.objectID = b.objectID = 5, l.count",
         L"3"},
        {"l.getByName('x') == b", L"true"}, // the last one
        {"l.getByID(5) == b", L"true"},
        {"l.getByName('x') == b", L"true"}, // from now on the list knows their places
        {"l.getByID(5) == b", L"true"},
        {"b.name = 'z', l.getByName('x') == a && l.getByName('x') == a", L"true"},
        {"l.getByName('z') == b", L"true"},
        {"a.objectID = c.objectID = 6, l.getByID(6) == c && l.getByID(6) == c", L"true"},
        {"l.getByName('X')", L"undefined"},
        {"l.getByName(5)", L"error 19"},
        {"l.getByIndex(-1)", L"error 19"},
        {"l.getByIndex(3)", L"error 19"},
        {"l.getByIndex('0')", L"error 19"},
        {"l.getByIndex()", L"error 19"},
        {"l.removeItem(5)", L"error 19"},
        {"l.removeItem(scene)", L"error 19"},
        {"l.removeItem(a), l.count", L"3"}, // is found again at once
        {"l.removeByIndex(1), l.count + l.getByIndex(1).name", L"2y"},
        {"l.removeAll(), l.count", L"0"},
        {"scene.createLight(), l.count", L"3"},
        {"n = scene.nodes.count, scene.nodes.removeItem(c), n - scene.nodes.count", L"1"},
        {"l.count", L"2"},
    });
    const std::string guid = std::string("a.objectGUID = b.objectGUID = ") + GUID +
                             ", l.getByGUID(" + GUID + ") == a"; // the first one
    EXPECT_EQ(Try(guid), L"true");
}

// Scripts go over all parts of a model.
TEST_F(SceneObject, FindingRenamingAndRemovingPartsTakesNoLongerForEachOfMany)
{
    const auto measure = [&](int count) {
        e3_NODE* const model = scene->CreateChild(0, nullptr, nullptr);
        for (int i = 0; i < count; ++i)
            model->CreateChild(0, nullptr, "e3_mesh")->SetNameA(("p" + std::to_string(i)).c_str());
        script().UpdateCollections();
        const std::clock_t start = std::clock();
        EXPECT_EQ(
            host.Run("var l = scene.meshes, found = 0;"
                     "for (var i = 0, p; p = l.getByName('p' + i); ++i) ++found, p.name = 'q' + i;"
                     "while (l.count) l.removeByIndex(0);"
                     "console.print(found)"),
            std::to_wstring(count));
        const std::clock_t taken = std::clock() - start;
        model->SetParent(nullptr);
        return taken;
    };
    host.Run("defaultScriptEngine.timeout = 0");
    EXPECT_TRUE(GrowsLessThan(400, measure, 200, 10000));
}

TEST_F(SceneObject, HasOneClippingPlane)
{
    Check({
        {"scene.createClippingPlane(1)", L"error 20"},
        {"(p = scene.createClippingPlane()).name", L"Clipping Plane"},
        {"p == scene.meshes.getByName('Clipping Plane')", L"true"},
        {"scene.createClippingPlane() == p", L"true"},
    });
    EXPECT_NE(scene->clipPlaneNode, nullptr);
    Check({
        {"t = p.transform, p.mine = 7, p.remove()", L"undefined"},
        {"scene.meshes.count", L"0"},
        {"p.name", L"error 45"},
        {"t.translation", L"error 45"},
        {"p.mine", L"7"},
    });
    EXPECT_EQ(scene->clipPlaneNode, nullptr);
    Check({{"scene.createClippingPlane() == p", L"false"}});
}

TEST_F(SceneObject, KnowsItsAnimationEvenWhileScriptsListenToTheClock)
{
    V4CAnimationInfo info;
    EXPECT_FALSE(script().GetAnimationInfo(&info));
    Try("runtime.addEventHandler(new TimeEventHandler)");
    EXPECT_TRUE(script().GetAnimationInfo(&info));
    EXPECT_EQ(info.end, 0);

    scene->ActivateRange(scene->AddRange(L"walk"));
    scene->activeRange->start = 1;
    scene->activeRange->end = 3;
    EXPECT_TRUE(script().SetAnimationCurrentTime(2));
    EXPECT_TRUE(script().GetAnimationInfo(&info));
    EXPECT_EQ(info.start, 1);
    EXPECT_EQ(info.end, 3);
    EXPECT_EQ(info.currentTime, 2);
    EXPECT_EQ(info.framesPerSecond, 30);
    Check({
        {"scene.activateAnimation(scene.animations.getByName('walk'))", L"undefined"},
        {"scene.activateAnimation(scene)", L"error 20"},
        {"scene.activateAnimation()", L"error 20"},
        {"scene.update()", L"undefined"},
    });
}

TEST_F(SceneObject, AddsModelsOfResources)
{
    ByteStream model("v 0 0 0\nv 8 0 0\nv 0 8 0\nf 1 2 3\n", L"a.obj");
    host->SetApplicationResourceRequestHandler(
        [](const wchar_t*, void* stream) -> V4CRuntimeStream* {
            static_cast<ByteStream*>(stream)->AddRef();
            return static_cast<ByteStream*>(stream);
        },
        &model);
    Check({
        {"scene.addModel()", L"error 20"},
        {"scene.addModel(new Color)", L"error 19"},
        {"scene.addModel(Resource())", L"error 1"},
        {"m = scene.addModel(new Resource('a')), m.parent.parent == scene", L"true"},
        {"scene.meshes.count + ' ' + scene.computeBoundingBox().max.x", L"1 8"},
        {"scene.addModel(new Resource('a'), true) == m", L"false"},
        {"scene.meshes.count", L"2"},
    });

    // A script's time is its own: that of the model doesn't count.
    constexpr int TIMEOUT = 1250; // half a second
    model.onRead = [isFirst = true]() mutable {
        if (std::exchange(isFirst, false))
            std::this_thread::sleep_for(std::chrono::milliseconds(600));
    };
    ByteStream script("scene.addModel(new Resource('a')); for (i = 0; i < 100; ++i);");
    EXPECT_TRUE(host->RunScript(&script, false, TIMEOUT));
}

TEST_F(SceneObject, ShowsWhatScriptsMakeAndSet)
{
    constexpr int SIZE = 40;
    uint32_t pixels[SIZE][SIZE];
    V4CPixelBuffer buffer{SIZE, SIZE, sizeof pixels[0], pixels};
    const auto paint = [&](const char* change) {
        Try(change);
        host->RenderToPixelBuffer(buffer);
        return pixels[SIZE / 2][SIZE / 2];
    };
    constexpr uint32_t DARKGREY = 0xFF333333;
    EXPECT_EQ(paint("0"), DARKGREY);
    const uint32_t white = paint("s = scene.createSquareMesh(2, 2),"
                                 "s.transform.rotateAboutXInPlace(Math.PI / 2),"
                                 "scene.lightScheme = 'white'");
    EXPECT_NE(white, DARKGREY);
    EXPECT_EQ(pixels[0][0], DARKGREY);
    const uint32_t red = paint("scene.lightScheme = 'red'");
    EXPECT_GT(red & 0xFF, red >> 8 & 0xFF);
    EXPECT_EQ(paint("s.visible = false"), DARKGREY);
    paint("scene.showGrid = true, scene.cameras.getByIndex(0).position.set(0, -5, 5)"); // above it
    EXPECT_TRUE(std::ranges::any_of(std::span(pixels[0], SIZE * SIZE),
                                    [](uint32_t color) { return color != DARKGREY; }));
}

TEST_F(SceneObject, GoesOnWithoutTheEntriesOfItsLists)
{
    uint32_t pixels[100];
    V4CPixelBuffer buffer{10, 10, 40, pixels};
    scene->ActivateRange(scene->AddRange(L"walk"));
    for (const char* list : {"nodes", "materials", "animations", "meshes"}) {
        const std::string name = std::string("scene.") + list;
        EXPECT_EQ(Try("scene.createSquareMesh(1, 1), scene.createLight()," + name +
                      ".removeAll(), " + name + ".count"),
                  L"0");
        host->RenderToPixelBuffer(buffer);
        EXPECT_EQ(Try("scene.createSquareMesh(1, 1).material.name = 'a',"
                      "scene.createClippingPlane().remove(), scene.lightScheme = 'day'"),
                  L"day");
        host->RenderToPixelBuffer(buffer);
        host->TimeStep(40);
    }
}

// Nodes and the scene outlive the scripts that have put something on them.
TEST_F(SceneObject, KeepsWhatScriptsAddUntilTheyAreReset)
{
    Check({
        {"n = scene.createLight(), n.f = function() { return n }, n.f().n = n, scene.f = n.f,"
         "scene.lights.getByIndex(0).f() == n",
         L"true"},
    });
    host->ResetScriptEngine();
    Check({{"scene.lights.getByIndex(0).f", L"undefined"}});
    Try("n = scene.lights.getByIndex(0), scene.f = n.f = function() {}");
    V4CRuntimeScriptVariant* const global = host->GetGlobalScriptContext();
    V4CRuntimeScriptVariant *held = nullptr, *name = nullptr;
    EXPECT_EQ(global->Get("n", &held), 0);
    host.Retire();
    EXPECT_NE(held->Get("name", &name), 0);
    held->Release();
    global->Release();
}

TEST_F(SceneObject, ChangesItsBackground)
{
    const auto color = [](float red) {
        QxCore::Variant value;
        value.setLiveObject(V4CNew<V4CWqColorStandAlone>(red, 0.0f, 0.0f).get(), 0);
        return value;
    };
    QxCore::Array args;
    EXPECT_EQ(script().SetBackgroundColor(args), QxCore::ERR_BADARGUMENTLIST);
    args[0] = color(1);
    EXPECT_EQ(script().SetBackgroundColor(args), 0);
    EXPECT_EQ(scene->GetColor(SCENE_COLOR_GRADIENT), 0xFFu);
    args[1] = color(0.2f);
    EXPECT_EQ(script().SetBackgroundColor(args), 0);
    EXPECT_EQ(scene->GetColor(SCENE_COLOR_GRADIENT), 51u);
    EXPECT_EQ(script().GetBackgroundColor()->getColorRef(), 0xFFu);
    args[1] = QxCore::Variant(1.0);
    EXPECT_EQ(script().SetBackgroundColor(args), QxCore::ERR_BADARGUMENTLIST);
    args[0] = QxCore::Variant();
    EXPECT_EQ(script().SetBackgroundColor(args), 0);
    EXPECT_EQ(scene->GetColor(SCENE_COLOR_BACKGROUND), 0u);
    EXPECT_EQ(scene->GetColor(SCENE_COLOR_GRADIENT), 51u);
}
