/*
 * Renders small thumbnails of a 3D scene and checks their pixels. A shared fixture keeps an
 * engine, a scene with the default driver and one request for a 100 by 80 picture; tests adjust
 * the request or the scene, take a picture and read its scan lines. They look for telltale colours
 * rather than compare with stored images. They also check that taking a picture leaves the scene's
 * driver and view as they were, and that a failed request yields no picture.
 */
#include "MakeMesh.h"
#include "RunningEngine.h"

#include <gmock/gmock.h>
#include <set>

using testing::Each;

namespace
{

class Thumbnail : public testing::Test
{
protected:
    Thumbnail()
    {
        request.width = 100;
        request.height = 80;
        request.flags = e3_BMPEXPORT_ANTIALIAS | e3_BMPEXPORT_PLAIN;
        EXPECT_TRUE(scene->ChooseDriver(nullptr, E3_DEFAULTDRIVER));
    }
    ~Thumbnail() override { scene->ChooseDriver(nullptr, nullptr); }

    // A cube that shines by itself, moved up by so much.
    e3_NODE* AddCube(float up)
    {
        MATERIAL3D* const material = scene->CreateMaterial(0);
        // Full white emission gives the cube channel values of 255 without any light, and the
        // tests find it by that value.
        material->emissive = {1, 1, 1};
        material->Update(0);
        const e3_PTR<TOBJ3D> cube = MakeCube(scene.get());
        cube->SetMaterial(material);
        e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
        node->SetObject(cube.get());
        MATRIX3D place;
        place.Offset(POINT3D(-0.5f, -0.5f, up));
        node->SetWorldMatrix(&place, 0);
        return node;
    }
    // Moves the picture out of the request and leaves null there, so the next call starts with no
    // picture. A failed call is recorded but does not end the test.
    e3_PTR<TPicture> Take()
    {
        EXPECT_TRUE(scene->GetThumbnailImage(&request, nullptr));
        return e3_PTR<TPicture>(std::exchange(request.picture, nullptr));
    }
    // Collects the distinct byte values of a row over all its channels, so a row of one grey gives
    // a set of one. At 24 bits, 100 pixels make 300 bytes.
    static std::set<int> Row(TPicture& picture, int y)
    {
        const unsigned char* const row = picture.GetScanLine(y);
        return {row, row + size_t(picture.width) * picture.header->bits / 8};
    }

    // Members are destroyed in reverse order, so the engine must stay declared before the scene to
    // outlive it.
    RunningEngine engine;
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_BMPEXPORT request;
};

TEST_F(Thumbnail, ShowsTheSceneTheRightWayUp)
{
    for (const uint32_t flags :
         {e3_BMPEXPORT_PLAIN | e3_BMPEXPORT_ANTIALIAS, +e3_BMPEXPORT_PLAIN}) {
        request.flags = flags;
        const e3_PTR<TPicture> empty = Take();
        ASSERT_TRUE(empty);
        for (int y = 0; y < 80; ++y)
            ASSERT_EQ(Row(*empty, y), std::set{0x32}) << "the background, row " << y;
    }
    e3_NODE* const cube = AddCube(-0.5f);
    // The view's 64 by 64 differs from the picture's 100 by 80, so a size left behind by the
    // thumbnail would show in the checks at the end.
    e3_VIEWPORT* const view = scene->CreateViewport(nullptr, 64, 64, e3_VIEWPORT_MODEL);
    scene->SetViewSize(view, 64, 64, true);
    MATRIX3D up; // out of the middle, at which the view looks
    up.Offset(POINT3D(-0.5f, -0.5f, 0.3f));
    cube->SetWorldMatrix(&up, 0);
    DRIVER3D* const driver = scene->driver;
    const e3_PTR<TPicture> picture = Take();
    ASSERT_TRUE(picture);
    int above = 0, below = 0;
    for (int y = 0; y < 80; ++y)
        (y < 40 ? above : below) += Row(*picture, y).contains(255);
    EXPECT_GT(above, 3);
    EXPECT_EQ(below, 0);
    EXPECT_EQ(scene->driver, driver);
    EXPECT_EQ(scene->activeViewport, view);
    EXPECT_EQ(view->width, 64);
}

// Settings switch both, and leave nothing behind.
TEST_F(Thumbnail, ShowsSectionAndShadow)
{
    const auto count = [](TPicture& picture, auto isWanted) {
        int found = 0;
        for (int y = 0; y < picture.height; ++y)
            for (int x = 0; x < picture.width; ++x) {
                // Three bytes a pixel holds only while the request has no alpha flag.
                const unsigned char* const bgr = picture.GetScanLine(y) + 3 * x;
                found += isWanted(bgr[0], bgr[1], bgr[2]);
            }
        return found;
    };
    const auto isCube = [](int b, int g, int) { return b == 255 && g == 255; };
    // Neither the grey background nor the white cube passes, as red must exceed blue by more than
    // 60.
    const auto isOutline = [](int b, int, int r) { return r > b + 60; };
    // The background is 0x32, so a pixel must be more than 8 levels darker to count.
    const auto isShadow = [](int b, int, int) { return b < 0x2A; };
    const auto set = [&](int id, int value) { scene->SetParam(id, value, e3_VALUE_INT); };
    request.flags = e3_BMPEXPORT_PLAIN;
    AddCube(-0.5f);
    const e3_PTR<TPicture> before = Take();
    const int whole = count(*before, isCube);
    ASSERT_GT(whole, 100);
    EXPECT_EQ(count(*before, isOutline) + count(*before, isShadow), 0);

    set(SCENE_PARAM_CLIPPLANE, 1);
    scene->clipPlaneNode->SetParam(e3_PARAM_VISIBLE, 0, e3_VALUE_BOOL); // it cuts all the same
    const e3_PTR<TPicture> cut = Take();
    // If the whole cube covers 1000 pixels, the cut one must cover from 301 to 799.
    EXPECT_LT(count(*cut, isCube), 0.8 * whole);
    EXPECT_GT(count(*cut, isCube), 0.3 * whole);
    EXPECT_GT(count(*cut, isOutline), 20);
    set(SCENE_PARAM_XSECTIONOUTLINE, 0);
    EXPECT_EQ(count(*Take(), isOutline), 0);
    set(SCENE_PARAM_CLIPPLANE, 0);

    scene->ShowDropShadow(true);
    const int soft = count(*Take(), isShadow);
    EXPECT_GT(soft, 5);
    set(SCENE_PARAM_SHADOWRADIUS, 60);
    EXPECT_GT(count(*Take(), isShadow), soft);
    // The shadow is still switched on here, so its absence comes from the opacity alone.
    e3SetFloat(scene.get(), SCENE_PARAM_SHADOWOPACITY, 0);
    EXPECT_EQ(count(*Take(), isShadow), 0);
    scene->ShowDropShadow(false);

    // Outline, radius and opacity keep their changed values; with section and shadow off, they
    // must not alter a single byte.
    const e3_PTR<TPicture> after = Take();
    for (int y = 0; y < 80; ++y)
        EXPECT_TRUE(std::equal(before->GetScanLine(y), before->GetScanLine(y) + 300,
                               after->GetScanLine(y)));
}

TEST_F(Thumbnail, MayBeTransparent)
{
    AddCube(-0.5f);
    request.flags |= e3_BMPEXPORT_ALPHA;
    const e3_PTR<TPicture> picture = Take();
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->header->bits, 32);
    EXPECT_EQ(picture->GetScanLine(0)[3], 0);
    // Row 40, column 50 is the middle, where the cube is opaque; its alpha is byte 203 of the row.
    EXPECT_EQ(picture->GetScanLine(40)[50 * 4 + 3], 255);
}

TEST_F(Thumbnail, FailsWithoutAPicture)
{
    // The sizes are negative, huge and empty; 100 times 1 << 30 is over 107 billion pixels, beyond
    // 32 bits.
    for (const auto& [width, height] : {std::pair(-5, 80), {100, 1 << 30}, {0, 0}}) {
        request.width = width;
        request.height = height;
        EXPECT_FALSE(scene->GetThumbnailImage(&request, nullptr));
        EXPECT_EQ(request.picture, nullptr);
    }
    // A valid size leaves the renderer name as the only reason to fail.
    request.width = request.height = 10;
    strcpy(request.rendererName, "no_such_renderer");
    EXPECT_FALSE(scene->GetThumbnailImage(&request, nullptr));
    EXPECT_EQ(request.picture, nullptr);
    EXPECT_EQ(scene->viewports ? scene->viewports->count : 0, 0) << "the view for it has gone";
}

} // namespace
