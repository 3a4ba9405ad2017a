// Materials and their textures, as scripts see them.
#include "GCore.h"
#include "MakeMesh.h"
#include "ScriptedScene.h"

#include <gtest/gtest.h>

namespace
{

// Two script objects, m and other, wrap the same material, so a value written through one and read
// through the other must have gone through the material itself. t is fetched once from m and
// stands for the bump map in the texture tests.
class ScriptMaterial : public ScriptedScene
{
protected:
    void SetUp() override
    {
        ScriptedScene::SetUp();
        material = scene->CreateMaterial(0);
        Give("m", V4CNew<V4CWqMaterial>(instance, material).get());
        Give("other", V4CNew<V4CWqMaterial>(instance, material).get());
        host.Run("var t = m.bumpTexture");
    }

    MATERIAL3D* material = nullptr; // the scene's
};

TEST_F(ScriptMaterial, ReadsAndWritesTheEngines)
{
    // The cases share one script state and run in order: the name stays brass after a 5 is
    // assigned because the earlier case left it there and a number is ignored. Conversion differs
    // by property: objectID cuts 7.9 to 7 and ignores the string '8', while opacity takes the
    // string '0.5'.
    Check({
        {"m.name", L""},
        {"m.name = 'brass', other.name", L"brass"},
        {"m.name = 5, m.name", L"brass"},
        {"m.objectID = 7.9, m.objectID", L"7"},
        {"m.objectID = '8', m.objectID", L"7"},
        {"m.objectGUID", L""},
        {"m.objectGUID = '{00000001-0002-0003-0405-060708090A0B}', m.objectGUID",
         L"{00000001-0002-0003-0405-060708090A0B}"},
        {"m.opacity = '0.5', m.opacity", L"0.5"},
        {"m.reflectionStrength = 0.25, m.reflectionStrength", L"0.25"},
        {"m.specularStrength = 2, m.specularStrength", L"2"},
        {"m.diffuseColor === m.diffuseColor", L"true"},
        {"m.diffuseColor.r = 0.5, other.diffuseColor.r", L"0.5"},
        {"m.diffuseColor = 5, typeof m.diffuseColor", L"object"},
        {"m.opacityTexture === m.opacityTexture", L"true"},
    });
    // The script wrote r through a colour object, and the engine's own field has to show it.
    EXPECT_EQ(material->diffuse.x, 0.5f);
}

TEST_F(ScriptMaterial, TurnsThePhongExponentIntoGlossiness)
{
    // The expected values follow (log2(exponent) - 1) / 10: 128 is 2 to the 7th and gives 0.6, 2
    // gives 0. Zero, negative numbers and text that is no number end at 0 too, while the string
    // '512' is converted and gives 0.8.
    const std::pair<const char*, float> CASES[] = {
        {"128", 0.6f}, {"2", 0}, {"0", 0}, {"-3", 0}, {"'none'", 0}, {"'512'", 0.8f},
    };
    for (const auto& [value, glossiness] : CASES) {
        host.Run(std::string("m.phongExponent = ") + value);
        EXPECT_FLOAT_EQ(material->glossiness, glossiness) << value;
    }
    // Relies on '512' being the last case. Reading goes the other way, 2 to the power of 0.8 * 10
    // + 1, and is rounded because 0.8 isn't exact as a float.
    EXPECT_EQ(Try("Math.round(m.phongExponent)"), L"512");
}

TEST_F(ScriptMaterial, HasAMapForEachTexture)
{
    const std::pair<const char*, int> CASES[] = {
        {"diffuse", 0},    {"bump", 1},    {"opacity", 2},
        {"reflection", 3}, {"ambient", 6}, {"emissive", 7},
    };
    for (const auto& [name, map] : CASES) {
        host.Run(std::string("m.") + name + "Texture.uScale = 5");
        // The exchange puts the scale back to 1, so a 5 left by one name can't make a later name
        // pass on the wrong map.
        EXPECT_EQ(std::exchange(material->maps[map].uScale, 1), 5) << name;
    }
}

TEST_F(ScriptMaterial, PlacesItsTextures)
{
    // An assignment yields its right-hand side, so the case ending in t.amount = 0.5 doesn't show
    // that anything was stored; the checks on the map below do. The string '3' and the number 0
    // are ignored, as uScale wants a number and clampU a boolean.
    Check({
        {"t.uScale = 2, t.uScale", L"2"},
        {"t.uScale = '3', t.uScale", L"2"},
        {"t.vScale = 3, t.uOffset = 4, t.vOffset = 5, t.angle = 6, t.amount = 0.5", L"0.5"},
        {"t.clampU = t.clampV = t.modulate = true, t.clampV = false, t.clampU", L"true"},
        {"t.clampU = 0, t.clampU", L"true"},
        {"t.use3DSStyleMapping", L"false"},
    });
    const MATERIALMAP& map = material->maps[MAP_BUMP];
    EXPECT_EQ(map.flags, MAPFLAG_CLAMPU | MAPFLAG_MODULATE);
    EXPECT_EQ((std::array{map.uScale, map.vScale, map.uOffset, map.vOffset, map.angle, map.amount}),
              (std::array{2.f, 3.f, 4.f, 5.f, 6.f, 0.5f}));
}

TEST_F(ScriptMaterial, TakesPicturesForItsTextures)
{
    scene->PostProcess(nullptr);
    Give("empty", V4CNew<V4CWqImage>(instance, nullptr).get());
    host.Run("var i = new Image");
    // Each read of t.image makes a new script object, so pictures are compared by size and not by
    // identity. Once null is assigned, the case ends in the same error 1 as a texture that never
    // had a picture.
    Check({
        {"t.image", L"error 1"}, // has none
        {"t.getImage()", L"error 1"},
        {"t.image = empty", L"error 45"},
        {"t.image = t", L"error 20"},
        {"t.setImage()", L"error 20"},
        {"t.image = i, t.image.width == i.width && t.image !== t.image", L"true"},
        {"t.image = null, t.image", L"error 1"},
        {"t.setImage(i), t.getImage().height == i.height", L"true"},
        {"t.setImage(5), t.image", L"error 1"},
    });
}

TEST_F(ScriptMaterial, MayEndBeforeItsObject)
{
    // This pointer holds the only lasting reference. The script objects don't keep the material
    // alive, so clearing the pointer ends it, also for the map and colour fetched before. What a
    // script added itself, such as own, stays readable.
    e3_PTR<MATERIAL3D> ending = e3Take(new MATERIAL3D(scene));
    Give("e", V4CNew<V4CWqMaterial>(instance, ending).get());
    host.Run("var map = e.bumpTexture, color = e.diffuseColor; e.own = 3");
    ending = nullptr;
    Check({
        {"e.name", L"error 45"},
        {"e.opacity = 1", L"error 45"},
        {"map.uScale", L"error 45"},
        {"color.r", L"error 45"},
        {"e.own", L"3"},
    });
}

TEST_F(ScriptMaterial, IsSeenInTheNextFrame)
{
    const e3_PTR<TOBJ3D> cube = MakeCube(scene);
    scene->CreateChild(0, nullptr, nullptr)->SetObject(cube);
    cube->SetMaterial(material);
    scene->PostProcess(nullptr);
    V4CCameraInfo camera;
    instance->GetSuggestedCamera(camera);
    instance->SetCamera(camera);
    const auto middle = [&] {
        // Rows are 20 pixels of 4 bytes, hence the 80, and index 20 * 10 + 10 is row 10, column
        // 10, where the suggested camera shows the cube.
        uint32_t pixels[20 * 20] = {};
        V4CPixelBuffer buffer{20, 20, 80, pixels};
        host->RenderToPixelBuffer(buffer);
        return pixels[20 * 10 + 10];
    };
    // With diffuse and ambient black, the emissive colour alone decides the pixel. Red is the
    // lowest byte of the word and alpha the highest. The second colour must appear without the
    // scene being set up again.
    host.Run("m.diffuseColor.set(0, 0, 0), m.ambientColor.set(0, 0, 0)");
    for (const auto& [color, word] : {std::pair{"1, 0, 0", 0xFF0000FF}, {"0, 1, 0", 0xFF00FF00}}) {
        host.Run(std::string("m.emissiveColor.set(") + color + ")");
        EXPECT_EQ(middle(), word) << color;
    }
}

} // namespace
