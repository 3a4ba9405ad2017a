#include "RunningEngine.h"
#include "TeruRT.h"
#include "TestHost.h"
#include "TestScene.h"

#include <cmath>
#include <gtest/gtest.h>

namespace
{

TEST(ScriptColor, OfItsOwn)
{
    const std::pair<const char*, const wchar_t*> CASES[] = {
        {"new Color", L"Color: (0, 0, 0)"},
        {"new Color(0.2, '0.4', 0.6)", L"Color: (0.2, 0.4, 0.6)"},
        {"new Color(new Color(1, 2, 3))", L"Color: (1, 2, 3)"},
        {"new Color(1, 2)", L"error 20"},
        {"new Color(1)", L"error 19"},
        {"c.set(), c", L"Color: (1, 2, 3)"},
        {"c.set(new Color), c", L"Color: (0, 0, 0)"},
        {"c.set(4, 5, 6), c", L"Color: (4, 5, 6)"},
        {"c.set3(4, 5, 6), c", L"Color: (4, 5, 6)"},
        {"c.set(new Vector3)", L"error 19"},
        {"c.set(1, 2, 3, 4)", L"error 20"},
        {"c.g = '0.5', c", L"Color: (1, 0.5, 3)"},
        {"c.r + c.g * 10 + c.b * 100", L"321"},
    };
    TestHost host;
    for (const auto& [script, expected] : CASES)
        EXPECT_EQ(host.Run(std::string("var c = new Color(1, 2, 3); try { console.print('' + (") +
                           script + ")) } catch (e) { console.print('error ' + e.number) }"),
                  expected)
            << script;
}

class OwnedColor : public testing::Test
{
protected:
    // What a colour reads after its middle component was written.
    static POINT3D Write(e3_GENERIC* object, long selector, bool ofScene, const POINT3D& value)
    {
        const auto color = V4CNew<V4CWqColorOwned>(nullptr, object, selector, ofScene);
        EXPECT_TRUE(color->Set3(value.x, value.y, value.z));
        POINT3D read(-1, -1, -1);
        EXPECT_TRUE(color->Get3(read.x, read.y, read.z));
        return read;
    }

    RunningEngine engine;
    const e3_PTR<TestScene> scene = e3Take(new TestScene);
};

TEST_F(OwnedColor, OfASceneIsAnEntryOfItsTable)
{
    for (const int entry : {SCENE_COLOR_BACKGROUND, SCENE_COLOR_SHADEDILLUSTRATIONLINES}) {
        EXPECT_EQ(Write(scene, entry, true, {1, 0.5f, 0}), POINT3D(1, 128 / 255.0f, 0));
        EXPECT_EQ(scene->GetColor(entry), 0x80FFu) << entry;
    }
    Write(scene, 2, true, {2, NAN, 1e30f}); // wraps; what is no colour counts as 0
    EXPECT_EQ(scene->GetColor(2), 254u);
    EXPECT_EQ(Write(scene, V4E_COLOR_SCENEAMBIENT, true, {0.25f, 0.5f, 1}),
              POINT3D(0.25f, 0.5f, 1));
}

TEST_F(OwnedColor, OfTheRenderOptions)
{
    const std::pair<const char*, int> CASES[] = {
        {"boundingBoxColor", 3},
        {"clippingPlaneColor", 27},
        {"clippingPlaneIntersectionColor", 26},
        {"defaultAmbientColor", 12},
        {"defaultDiffuseColor", 11},
        {"defaultEmissiveColor", 21},
        {"defaultSpecularColor", 13},
        {"illustrationRenderModeFaceColor", 30},
        {"illustrationRenderModeLineColor", 29},
        {"pointsRenderModeColor", 5},
        {"shadedIllustrationRenderModeLineColor", 31},
        {"solidRenderModeLineColor", 10},
        {"transparentBoundsRenderModeColor", 18},
        {"wireframeRenderModeColor", 2},
        {"xAxisColor", 14},
        {"yAxisColor", 15},
        {"zAxisColor", 16},
        {"solidGridColorEven", 7},
        {"solidGridColorOdd", 6},
        {"transparentGridColorEven", 9},
        {"transparentGridColorOdd", 8},
    };
    const auto options = V4CNew<V4CWqRenderOptions>(nullptr, scene.get());
    for (const auto& [name, entry] : CASES) {
        QxCore::Variant color, again;
        EXPECT_EQ(options->get(QxCore::String(name), color, nullptr), 0) << name;
        color.getLiveObject()->put(QxCore::String("r"), entry / 255., -1, nullptr);
        EXPECT_EQ(scene->GetColor(entry) & 0xFF, static_cast<uint32_t>(entry)) << name;
        options->get(QxCore::String(name), again, nullptr);
        EXPECT_EQ(again.getLiveObject(), color.getLiveObject());
    }
}

TEST_F(OwnedColor, OfAMaterialLightOrNode)
{
    const POINT3D value(0.25f, 0.5f, 2);
    const e3_PTR<MATERIAL3D> material = e3Take(new MATERIAL3D(scene));
    const std::pair<long, int> PARAMS[] = {{2, 200}, {3, 201}, {4, 215}, {5, 202}};
    for (const auto& [selector, param] : PARAMS) {
        EXPECT_EQ(Write(material, selector, false, value + POINT3D(selector, 0, 0)),
                  value + POINT3D(selector, 0, 0));
        EXPECT_EQ(e3GetPoint(material, param), value + POINT3D(selector, 0, 0));
    }
    EXPECT_EQ(Write(material, 1, false, value), POINT3D(-1, -1, -1));

    const e3_PTR<e3_NODE> node = e3Take(new e3_NODE(scene));
    EXPECT_EQ(Write(node, V4E_COLOR_LIGHT, false, value), POINT3D(-1, -1, -1));
    const e3_PTR<LIGHT3D> light = e3Take(new LIGHT3D(scene));
    node->SetObject(light);
    EXPECT_EQ(Write(node, V4E_COLOR_LIGHT, false, value), value);
    EXPECT_EQ(light->color, value);
    EXPECT_EQ(Write(node, V4E_COLOR_WIRE, false, {1, 0, 1}), POINT3D(1, 0, 1));
    EXPECT_EQ(node->wireColor, 0xFF00FFu);
}

TEST_F(OwnedColor, OutlivesItsObject)
{
    e3_PTR<MATERIAL3D> material = e3Take(new MATERIAL3D(scene));
    const auto color = V4CNew<V4CWqColorOwned>(nullptr, material.get(), 2, false);
    material = nullptr;
    QxCore::Variant result;
    EXPECT_EQ(color->get(QxCore::String("r"), result, nullptr), QxCore::ERR_INVALIDOBJECT);
    EXPECT_FALSE(color->Set3(1, 1, 1));
}

} // namespace
