/*
 * Checks the colours and highlights that lights give to a point, and the facet colours of a whole
 * mesh. AddLight makes a light in a node, has a LIGHTCACHE read it and lists that cache; Shade
 * passes the list to _CalcVertexColor with the normal and the material. Tests that vary a light
 * afterwards change its cache, which is what the calculation reads. As the base is 0 and the rest
 * white, a single white light gives 255 times the cosine between its direction and the normal.
 */
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "TestDriver.h"
#include "TestScene.h"
#include "TestView.h"

#include <cmath>
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{

// A point at the origin whose normal is +Z, with a grey material.
class Lighting : public testing::Test
{
protected:
    Lighting()
    {
        material->litBase = {0, 0, 0};
        material->litDiffuse = material->litSpecular = {1, 1, 1};
        material->phong = 1;
    }
    // The collection holds bare pointers, so the caches are deleted here. A test that deletes a
    // cache itself has to take it off the list first.
    ~Lighting() override
    {
        for (int i = 0; i < lights->count; ++i)
            delete static_cast<LIGHTCACHE*>(lights->items[i]);
    }

    // White, at the position and shining from there to the origin.
    LIGHTCACHE& AddLight(int type, const POINT3D& position)
    {
        e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
        const e3_PTR<LIGHT3D> light(new LIGHT3D(scene.get()));
        node->SetObject(light.get());
        light->type = type;
        light->position = position;
        light->direction = -position;
        light->outerRange = 100;
        light->outerCone = 1;
        light->innerCone = type == LIGHT_SPOT ? 0.5f : 1;
        auto* const cache = new LIGHTCACHE(node);
        // Update reads the light through the node, so the fields above have to be set before.
        cache->Update();
        lights->Insert(cache);
        return *cache;
    }

    // Sets front and back, and answers the front's red.
    int Shade(bool twoSided = false)
    {
        VERTEXCOLOR color{lights.get(),   &normal, &point,
                          material.get(), &front,  twoSided ? &back : nullptr};
        _CalcVertexColor(color);
        mask = color.lightMask;
        return front.base[0];
    }

    RunningEngine engine;
    e3_PTR<TestScene> scene{new TestScene};
    e3_PTR<MATERIAL3D> material{new MATERIAL3D(scene.get())};
    e3_PTR<e3_COLLECTION> lights{e3_COLLECTION::Create()};
    const POINT3D normal{0, 0, 1};
    const POINT3D point;
    RColor front, back;
    uint32_t mask = 0;
};

TEST_F(Lighting, OfEachTypeReachesItsSides)
{
    struct CASE {
        int type;
        POINT3D position;
        int front, back;
    };
    // (0, 3, 4) has the length 5, so the cosine is 4 / 5 and the colour 0.8 * 255 = 204. A light
    // in the point itself has no direction and reaches neither side.
    const CASE cases[] = {
        {LIGHT_POINT, {0, 0, 2}, 255, 0},
        {LIGHT_POINT, {0, 3, 4}, 204, 0},
        {LIGHT_POINT, {0, 0, -2}, 0, 255},
        {LIGHT_POINT, {0, 0, 0}, 0, 0},
        {LIGHT_INFINITE, {0, 3, 4}, 204, 0},
        {LIGHT_INFINITE, {0, 3, -4}, 0, 204},
        {LIGHT_SPOT, {0, 3, 4}, 204, 0},
        {LIGHT_SPOT, {0, 3, -4}, 0, 0}, // cones and beams don't shine through
        {LIGHT_DIRECTIONAL, {0, 3, 4}, 204, 0},
        {LIGHT_DIRECTIONAL, {0, 3, -4}, 0, 0},
    };
    for (const CASE& c : cases) {
        SCOPED_TRACE(c.type);
        lights->DeleteAll();
        // Deletes the cache after each round, which is why DeleteAll empties the list before that.
        // Each light is thus the first in the list and sets bit 0 of the mask.
        const std::unique_ptr<LIGHTCACHE> light(&AddLight(c.type, c.position));
        EXPECT_NEAR(Shade(true), c.front, 1);
        EXPECT_NEAR(back.base[0], c.back, 1);
        EXPECT_EQ(mask, c.front || c.back ? 1u : 0u);
        EXPECT_THAT(front.shown, testing::ElementsAreArray(front.base));
        lights->DeleteAll();
    }
}

TEST_F(Lighting, StopsAtWhiteAndStartsAboveTheThreshold)
{
    material->litBase = {0.5f, 0, 0};
    EXPECT_EQ(Shade(), 127);
    AddLight(LIGHT_INFINITE, {0, 0, 1}).color = {0.6f, 0.6f, 0};
    AddLight(LIGHT_INFINITE, {0, 0, 1}).color = {0.6f, 0.6f, 0};
    Shade();
    EXPECT_THAT(front.base, ElementsAre(255, 255, 0));
    // A cosine that just equals the threshold isn't enough on either side, so the base of 0.5
    // remains and no bit is set.
    static_cast<LIGHTCACHE*>(lights->items[0])->toLight = {0, 0, e3_LIGHTTHRESHOLD};
    static_cast<LIGHTCACHE*>(lights->items[1])->toLight = {0, 0, -e3_LIGHTTHRESHOLD};
    EXPECT_EQ(Shade(true), 127);
    EXPECT_EQ(mask, 0u);
}

TEST_F(Lighting, EndsWithTheRangeUnlessItIsInfinite)
{
    for (const int type : {LIGHT_POINT, LIGHT_SPOT, LIGHT_DIRECTIONAL, LIGHT_INFINITE}) {
        LIGHTCACHE& light = AddLight(type, {0, 0, 20});
        light.attenuation = LIGHT_ATTENUATION_LINEAR;
        light.outerRange = 10;
    }
    // All four are 20 away and have a range of 10. The infinite light is the fourth and still
    // shines, so the mask has just bit 3, which is 8.
    EXPECT_EQ(Shade(), 255);
    EXPECT_EQ(mask, 8u);
}

TEST_F(Lighting, MasksOnlyTheFirstEightLights)
{
    for (int i = 0; i < 10; ++i)
        AddLight(LIGHT_INFINITE, {0, 0, 1}).color = {0.01f, 0, 0};
    // All ten lights count, as 10 * 0.01 * 255 = 25.5 is cut to 25, though the mask has bits for
    // eight.
    EXPECT_EQ(Shade(), 25);
    EXPECT_EQ(mask, 0xFFu);
}

TEST_F(Lighting, MayShineThroughTheSurface)
{
    AddLight(LIGHT_SPOT, {0, 3, -4});
    // The back is left out and thus null. _CalcVertexColor gives 0 for a spot behind the surface,
    // while here its cosine of 0.8 counts for the front.
    VERTEXCOLOR color{lights.get(), &normal, &point, material.get(), &front};
    _CalcVertexColor2(color);
    EXPECT_EQ(front.base[0], 204);
}

TEST_F(Lighting, HighlightsFollowTheHalfVector)
{
    // The vector aside has the length 1 and the cosine 0.28 to the light. Half that angle has the
    // cosine sqrt((1 + 0.28) / 2) = 0.8.
    const POINT3D above(0, 0, 1), aside(0, 0.96f, 0.28f);
    const auto highlight = [&](const POINT3D& toViewer, uint8_t lightMask = 0xFF) {
        return e3Highlight(lights.get(), lightMask, material.get(), point, normal, toViewer).x;
    };
    LIGHTCACHE& light = AddLight(LIGHT_INFINITE, above);
    EXPECT_EQ(highlight(above), 1);
    EXPECT_EQ(highlight(above, 0xFE), 0);
    EXPECT_NEAR(highlight(aside), 0.8f, 1e-5); // the cosine of half the angle
    material->phong = 2;
    EXPECT_NEAR(highlight(aside), 0.64f, 1e-5);
    material->phong = 60;
    // The cosine of about 0.788 to the power of 60 is less than 1e-6, and it has to be cut to
    // exactly 0.
    EXPECT_EQ(highlight({0, 0.97f, std::sqrt(1 - 0.97f * 0.97f)}), 0) << "too sharp and too far";

    // Other than the light itself, its highlight ends with the range.
    light.attenuation = LIGHT_ATTENUATION_LINEAR;
    light.position = {0, 0, 20};
    light.outerRange = 10;
    EXPECT_EQ(highlight(above), 0);
    AddLight(LIGHT_POINT, above);
    EXPECT_EQ(highlight(above), 1) << "the next light still counts";
}

TEST_F(Lighting, AddsHighlightsToTheBaseColour)
{
    RColor color{{250, 10, 0}, {1, 2, 3}};
    // The sum starts from the base and replaces what was shown: 0.1 * 255 is cut to 25, and 250 +
    // 25 stops at 255.
    spec_LimitColor({0.1f, 0.1f, 0.1f}, &color);
    EXPECT_THAT(color.shown, ElementsAre(255, 35, 25));
}

// The driver lights surfaces. Edges and points get their colours here, while the mesh stays in the
// space of its node.
TEST_F(Lighting, OfEdgesFollowsTheHeadlampAndTheirNode)
{
    const e3_PTR<TestDriver> driver(new TestDriver);
    driver->caps[DRIVER_CAPS_TRANSFORM] = 1;
    TestViewport viewport;
    viewport.driver = scene->driver = driver.get();
    const e3_PTR<TOBJ3D> cube = MakeCube(scene.get());
    cube->material = material.get();
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(cube.get());
    node->renderMode = RENDER_MODE_SHADED_WIREFRAME;
    LIGHTCACHE& lamp = AddLight(LIGHT_INFINITE, {0, 0, 1});
    scene->lightCache->Insert(&lamp);
    scene->sceneFlags |= SCENE_FLAG_HEADLIGHT;

    MATRIX3D upright, turned;
    turned.SetRotate(POINT3D(0, 1, 0));
    // Unequal scaling changes the angles between faces, so normals from the space of the node
    // can't be used in the world as they are.
    turned.Scale(POINT3D(1, 1, 3));
    const std::pair<POINT3D, MATRIX3D*> cases[] = {
        {{0, 0, 1}, &upright}, {{0, 0.6f, -0.8f}, &upright}, {{0, 0.6f, -0.8f}, &turned}};
    for (const auto& [toEye, world] : cases) {
        lamp.toLight = toEye;
        viewport.testLens.key.widthF += 1; // another view
        RENDER_SPEC2 spec;
        ASSERT_EQ(cube->PreRender(&viewport, node, world, spec, nullptr), 1);
        for (uint32_t i = 0; i < cube->tricount; ++i) {
            // The expected red is worked out apart from the cache: the corners go into the world,
            // their normal is taken there, and its cosine to the eye, at least 0, is multiplied by
            // 255.
            POINT3D corners[3], across;
            for (int k = 0; k < 3; ++k)
                corners[k] = world->PointTransform(cube->points[cube->GetTriPoint(i, k)]);
            CalcFaceNormal(&corners[0], &corners[1], &corners[2], &across);
            EXPECT_NEAR(cube->facetcolors[i].base[0], 255 * std::max(Dot(across, toEye), 0.f), 2);
        }
    }
    // The fixture deletes the lamp through its own list, and the scene outlives the driver of this
    // test, so the scene has to let go of both.
    scene->lightCache->DeleteAll();
    viewport.driver = scene->driver = nullptr;
}

} // namespace
