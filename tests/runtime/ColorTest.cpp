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
    // What is too much wraps; what is no colour counts as 0.
    Write(scene, SCENE_COLOR_WIREFRAME, true, {2, NAN, 1e30f});
    EXPECT_EQ(scene->GetColor(SCENE_COLOR_WIREFRAME), 254u);
    EXPECT_EQ(Write(scene, V4E_COLOR_SCENEAMBIENT, true, {0.25f, 0.5f, 1}),
              POINT3D(0.25f, 0.5f, 1));
}

TEST_F(OwnedColor, OfTheRenderOptions)
{
    const std::pair<const char*, int> CASES[] = {
        {"boundingBoxColor", SCENE_COLOR_BOUNDS},
        {"clippingPlaneColor", SCENE_COLOR_CLIPPLANE},
        {"clippingPlaneIntersectionColor", SCENE_COLOR_XSECTION},
        {"defaultAmbientColor", SCENE_COLOR_AMBIENT},
        {"defaultDiffuseColor", SCENE_COLOR_DIFFUSE},
        {"defaultEmissiveColor", SCENE_COLOR_EMISSIVE},
        {"defaultSpecularColor", SCENE_COLOR_SPECULAR},
        {"illustrationRenderModeFaceColor", SCENE_COLOR_ILLUSTRATIONFACES},
        {"illustrationRenderModeLineColor", SCENE_COLOR_ILLUSTRATIONLINES},
        {"pointsRenderModeColor", SCENE_COLOR_VERTICES},
        {"shadedIllustrationRenderModeLineColor", SCENE_COLOR_SHADEDILLUSTRATIONLINES},
        {"solidRenderModeLineColor", SCENE_COLOR_LINES},
        {"transparentBoundsRenderModeColor", SCENE_COLOR_TRANSPARENTBOUNDS},
        {"wireframeRenderModeColor", SCENE_COLOR_WIREFRAME},
        {"xAxisColor", SCENE_COLOR_XAXIS},
        {"yAxisColor", SCENE_COLOR_YAXIS},
        {"zAxisColor", SCENE_COLOR_ZAXIS},
        {"solidGridColorEven", SCENE_COLOR_GRIDDARK},
        {"solidGridColorOdd", SCENE_COLOR_GRIDLIGHT},
        {"transparentGridColorEven", SCENE_COLOR_TRANSPARENTGRIDDARK},
        {"transparentGridColorOdd", SCENE_COLOR_TRANSPARENTGRIDLIGHT},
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
    const std::pair<long, int> PARAMS[] = {{V4E_COLOR_AMBIENT, e3_PARAM_AMBIENT},
                                           {V4E_COLOR_DIFFUSE, e3_PARAM_DIFFUSE},
                                           {V4E_COLOR_EMISSIVE, e3_PARAM_EMISSIVE},
                                           {V4E_COLOR_SPECULAR, e3_PARAM_SPECULAR}};
    for (const auto& [selector, param] : PARAMS) {
        EXPECT_EQ(Write(material, selector, false, value + POINT3D(selector, 0, 0)),
                  value + POINT3D(selector, 0, 0));
        EXPECT_EQ(e3GetPoint(material, param), value + POINT3D(selector, 0, 0));
    }
    EXPECT_EQ(Write(material, V4E_COLOR_LIGHT, false, value), POINT3D(-1, -1, -1));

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
    const auto color = V4CNew<V4CWqColorOwned>(nullptr, material.get(), V4E_COLOR_AMBIENT, false);
    material = nullptr;
    QxCore::Variant result;
    EXPECT_EQ(color->get(QxCore::String("r"), result, nullptr), QxCore::ERR_INVALIDOBJECT);
    EXPECT_FALSE(color->Set3(1, 1, 1));
}

} // namespace
