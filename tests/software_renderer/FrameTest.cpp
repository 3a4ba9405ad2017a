#include "common/Random15.h"
#include "ErrorLog.h"
#include "MakeMesh.h"
#include "RunningEngine.h"
#include "VirtualDisplay.h"

#include <atomic>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <gmock/gmock.h>
#include <limits>
#include <new>
#include <numbers>
#include <numeric>
#include <span>

using testing::AllOf;
using testing::Each;
using testing::Ge;
using testing::Le;

namespace
{

std::atomic<int> blocksLeft = INT_MAX; // then memory is missing once

constexpr int WIDTH = 200, HEIGHT = 120;
constexpr uint32_t RED = 0x0000FF, GREEN = 0x00FF00, WHITE = 0xFFFFFF;

} // namespace

void* operator new(size_t size, const std::nothrow_t&) noexcept
{
    return --blocksLeft ? std::malloc(size) : nullptr;
}
void* operator new(size_t size)
{
    if (void* const block = operator new(size, std::nothrow))
        return block;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }

namespace
{

// A scene without grid and lights, seen by the renderer. Colours are 0xAABBGGRR.
class SoftwareRenderer : public testing::Test
{
protected:
    SoftwareRenderer()
    {
        settings->gridMode = GRID_MODE_OFF;
        settings->lightScheme = LIGHT_SCHEME_NONE;
        CREATESCENESTRUCT info;
        info.render = settings;
        scene.reset(new TSCENE3D(&info));
        settings->Release();
        std::fill_n(scene->colors, int(SCENE_COLOR_COUNT), 0);
        viewport = scene->CreateViewport(nullptr, 0, 0, e3_VIEWPORT_MODEL);
        Use(E3_DEFAULTDRIVER);
    }
    ~SoftwareRenderer() override
    {
        e3SetWorkerCount(0);
        scene->ChooseDriver(nullptr, nullptr);
    }

    void Use(const char* name)
    {
        ASSERT_TRUE(scene->ChooseDriver(nullptr, name));
        driver = viewport->driver;
        ASSERT_NE(driver, nullptr);
        ASSERT_STREQ(driver->GetInterfaceName(), name);
        scene->OnDriverChanged();
        scene->SetViewSize(viewport, WIDTH, HEIGHT, true);
        scene->CheckLens(viewport, nullptr);
    }

    // A frame with what the caller draws.
    template<class Drawing> void Draw(Drawing drawing)
    {
        driver->SetViewportSize(WIDTH, HEIGHT);
        driver->FramePhase(DRIVER_PHASE_BACKGROUND, 1);
        driver->SetBackground(0);
        drawing();
        driver->FramePhase(DRIVER_PHASE_DRAWN, 0);
    }

    // The place in the world that is seen at these pixels, so far from the eye.
    POINT3D At(double x, double y, double distance = 5)
    {
        const CAMERATRANSFORM& lens = *viewport->lens;
        return POINT3D(lens.cameraToWorld.PointTransform(
            _point3d((x - lens.centerX) / lens.focalLength * distance,
                     (y - lens.centerY) / lens.focalLength * distance, distance)));
    }
    void DrawSquare(double x, double y, double size, uint32_t color, double distance = 5)
    {
        const POINT3D corners[] = {At(x, y, distance), At(x + size, y, distance),
                                   At(x + size, y + size, distance), At(x, y + size, distance)};
        driver->DrawPolygon(corners, nullptr, 4, color,
                            color >> 24 ? DRIVER_FACE_TRANSLUCENT : DRIVER_FACE_OPAQUE);
    }

    // A white board across the view, from (50, 20) to (150, 100), that shines by itself.
    MATERIAL3D* AddBoard()
    {
        MATERIAL3D* const material = scene->CreateMaterial(0);
        material->emissive = {1, 1, 1};
        const e3_PTR<TOBJ3D> board = MakeMesh(
            scene.get(), {At(50, 20), At(50, 100), At(150, 100), At(150, 20)}, {{0, 1, 2, 3}});
        board->CreateTPoints(4, false);
        const POINT2D corners[] = {{0, 1}, {0, 0}, {1, 0}, {1, 1}};
        std::copy_n(corners, 4, board->texpoints);
        board->CreateDefTFaces();
        board->SetMaterial(material);
        scene->CreateChild(0, nullptr, nullptr)->SetObject(board.get());
        return material;
    }

    uint32_t Pixel(int x, int y)
    {
        const auto* const pixels = reinterpret_cast<const unsigned char*>(
            driver->GetFrameData(DRIVER_FRAMEDATA_PIXELS, 0));
        const size_t bytes = driver->GetFrameData(DRIVER_FRAMEDATA_SIZE, 0) / (WIDTH * HEIGHT);
        const unsigned char* const at = pixels + (size_t(HEIGHT - 1 - y) * WIDTH + x) * bytes;
        return uint32_t(at[2] | at[1] << 8 | at[0] << 16) | uint32_t(bytes == 4 ? at[3] : 255)
                                                                << 24;
    }
    std::string Render()
    {
        EXPECT_EQ(scene->Render(viewport, nullptr, nullptr, nullptr, SCENE_RENDER_FORCE), 1);
        const size_t size = viewport->driver->GetFrameData(DRIVER_FRAMEDATA_SIZE, 0);
        return {reinterpret_cast<const char*>(
                    viewport->driver->GetFrameData(DRIVER_FRAMEDATA_PIXELS, 0)),
                size};
    }
    std::vector<int> Reds(int x, int y, int count, int dx, int dy)
    {
        std::vector<int> reds;
        for (int i = 0; i < count; ++i)
            reds.push_back(Pixel(x + i * dx, y + i * dy) & 0xFF);
        return reds;
    }

    RunningEngine engine;
    RENDER* settings = new RENDER(nullptr);
    e3_PTR<TSCENE3D> scene;
    e3_VIEWPORT* viewport = nullptr;
    DRIVER3D* driver = nullptr;
};

TEST_F(SoftwareRenderer, SmoothsSidesAndHidesSeams)
{
    for (const uint32_t color : {WHITE, 0x80000000 | WHITE})
        for (int quarters = 0; quarters < 4; ++quarters) {
            SCOPED_TRACE(testing::Message() << std::hex << color << " moved by " << quarters);
            Draw([&] { DrawSquare(50 + quarters / 4.0, 30, 40, color); });
            const int full = color == WHITE ? 255 : 128;
            EXPECT_NEAR(Pixel(50, 50) & 0xFF, full * (4 - quarters) / 4, 1);
            EXPECT_NEAR(Pixel(90, 50) & 0xFF, full * quarters / 4, 1);
            EXPECT_THAT(Reds(52, 32, 36, 1, 1), Each(AllOf(Ge(full - 1), Le(full + 1))));
        }
}

// Each sample belongs to one triangle: a hole would be darker than the rest, and an overlap
// lighter.
TEST_F(SoftwareRenderer, TrianglesOfAnySizeMeetExactly)
{
    Random15 random;
    const auto any = [&] { return random() / 32768.; };
    for (const double reach : {3., 12., 70., 5000.})
        for (int step = 0; step < 20; ++step) {
            const double x = 80 + 40 * any(), y = 40 + 40 * any();
            std::vector<POINT3D> fan = {At(x, y)};
            for (double angle = 0; angle < 2 * std::numbers::pi; angle += 0.3 * any())
                fan.push_back(At(x + reach * std::cos(angle), y + reach * std::sin(angle)));
            fan.push_back(fan[1]);
            Draw([&] {
                driver->DrawPolygon(fan.data(), nullptr, int(fan.size()), 0x80000000 | WHITE,
                                    DRIVER_FACE_TRANSLUCENT);
            });
            const int inside = int(std::min(reach * 0.6, 30.)) - 1;
            for (int i = -inside; i <= inside; ++i)
                EXPECT_THAT(Reds(int(x) - inside, int(y) + i, 2 * inside + 1, 1, 0),
                            Each(AllOf(Ge(127), Le(129))))
                    << "reaching " << reach << " in step " << step;
        }
}

TEST_F(SoftwareRenderer, FillsViewsOfAnySize)
{
    for (const auto& [width, height] : {std::pair(1, 1), {63, 65}, {64, 128}, {3, 5000}}) {
        scene->SetViewSize(viewport, width, height, true);
        scene->CheckLens(viewport, nullptr);
        const POINT3D face[] = {At(-10, -10), At(-10, 3 * height + 10), At(3 * width + 10, -10)};
        driver->SetViewportSize(width, height);
        driver->FramePhase(DRIVER_PHASE_BACKGROUND, 1);
        driver->SetBackground(0);
        driver->DrawPolygon(face, nullptr, 3, WHITE, DRIVER_FACE_OPAQUE);
        driver->FramePhase(DRIVER_PHASE_DRAWN, 0);
        const auto* const rows = reinterpret_cast<const unsigned char*>(
            driver->GetFrameData(DRIVER_FRAMEDATA_PIXELS, 0));
        ASSERT_TRUE(rows);
        for (int y = 0; y < height; ++y)
            EXPECT_THAT(std::span(rows + size_t(y) * ScanBytes(width, 24), size_t(width) * 3),
                        Each(255))
                << width << " x " << height << " in row " << y;
    }
}

TEST_F(SoftwareRenderer, ShowsWhatIsNearer)
{
    for (const bool nearFirst : {false, true}) {
        Draw([&] {
            if (nearFirst)
                DrawSquare(20, 20, 60, RED, 4);
            DrawSquare(40, 40, 60, GREEN, 6);
            if (!nearFirst)
                DrawSquare(20, 20, 60, RED, 4);
        });
        EXPECT_EQ(Pixel(60, 60), 0xFF000000 | RED);
        EXPECT_EQ(Pixel(90, 90), 0xFF000000 | GREEN);
    }
    // Without the test of depths the last one wins.
    Draw([&] {
        DrawSquare(20, 20, 60, RED, 4);
        driver->SetParam(DRIVER_STATE_DEPTHTEST, 0, e3_VALUE_BOOL);
        DrawSquare(40, 40, 60, GREEN, 6);
    });
    EXPECT_EQ(Pixel(60, 60), 0xFF000000 | GREEN);
}

TEST_F(SoftwareRenderer, LinesLieOnTheirFacesAndBehindOthers)
{
    // A face that falls away steeply, and a line along its middle.
    const POINT3D face[] = {At(40, 20, 3), At(160, 20, 3), At(160, 100, 9), At(40, 100, 9)};
    Draw([&] {
        driver->DrawPolygon(face, nullptr, 4, GREEN, DRIVER_FACE_OPAQUE);
        const POINT3D middle[] = {(face[0] + face[3]) / 2, (face[1] + face[2]) / 2};
        driver->DrawLines(middle, 2, RED);
        const POINT3D behind[] = {At(100, 5, 12), At(100, 115, 12)};
        driver->DrawLines(behind, 2, WHITE);
    });
    int lineRow = 0;
    for (int y = 20; y < 100; ++y)
        if (Pixel(70, y) == (0xFF000000 | RED))
            lineRow = y;
    ASSERT_GT(lineRow, 20) << "the line is there, one whole pixel wide";
    EXPECT_THAT(Reds(45, lineRow, 110, 1, 0), Each(255)) << "and nowhere broken by its face";
    EXPECT_EQ(Pixel(100, 110) & 0xFFFFFF, WHITE);
    EXPECT_EQ(Pixel(100, 90), 0xFF000000 | GREEN) << "what lies behind stays hidden";
}

TEST_F(SoftwareRenderer, LinesWithoutAColorHaveThatOfTheScene)
{
    const e3_PTR<TOBJ3D> mesh = MakeMesh(scene.get(), {At(50, 60), At(150, 60)}, {{0, 1, 1}});
    mesh->CreateLines(1, 2, false);
    std::iota(mesh->lines[0], mesh->lines[0] + 2, 0);
    scene->colors[SCENE_COLOR_LINES] = RED;
    Draw([&] { driver->DrawMeshLines(mesh.get()); });
    EXPECT_EQ(Pixel(100, 60), 0xFF000000 | RED);
}

TEST_F(SoftwareRenderer, ShowsThePointsOfAMesh)
{
    const e3_PTR<TOBJ3D> mesh =
        MakeMesh(scene.get(), {At(50, 20), At(50, 100), At(150, 100)}, {{0, 1, 2}});
    Draw([&] { driver->DrawMeshPoints(mesh.get(), RED); });
    for (const auto& [x, y] : {std::pair(50, 20), {50, 100}, {150, 100}})
        EXPECT_EQ(Pixel(x, y), 0xFF000000 | RED);
}

// A normal may point to either side.
TEST_F(SoftwareRenderer, LightsPointsByTheirNormals)
{
    scene->SetParam(SCENE_PARAM_LIGHTSCHEME, LIGHT_SCHEME_CAD, e3_VALUE_INT);
    const e3_PTR<TOBJ3D> cloud(new TOBJ3D(scene.get()));
    cloud->CreatePoints(3, false);
    cloud->CreateNPoints(3, false);
    const POINT3D towards = At(100, 60, 1) - At(100, 60, 2), aside = At(100, 60) - At(200, 60);
    const POINT3D normals[] = {towards, -towards, aside};
    for (int i = 0; i < 3; ++i) {
        cloud->points[i] = At(95 + 5 * i, 60);
        cloud->normalpoints[i] = normals[i];
    }
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(cloud.get());
    node->renderMode = RENDER_MODE_SHADED_VERTICES;
    Render();
    const std::vector<int> light = Reds(95, 60, 3, 5, 0);
    EXPECT_GT(light[0], 100);
    EXPECT_NEAR(light[1], light[0], 3);
    EXPECT_LT(light[2], light[0] / 2);
}

TEST_F(SoftwareRenderer, FollowsPerspective)
{
    // Half of the way between 2 and 6 from the eye is seen at three quarters of the picture's way.
    const POINT3D corners[] = {At(20, 20, 2), At(20, 100, 2), At(180, 100, 6), At(180, 20, 6)};
    const POINT3D colors[] = {{0, 0, 0}, {0, 0, 0}, {1, 1, 1}, {1, 1, 1}};
    Draw([&] { driver->DrawPolygon(corners, colors, 4, 0, DRIVER_FACE_OPAQUE); });
    EXPECT_NEAR(Pixel(140, 60) & 0xFF, 128, 2);
}

TEST_F(SoftwareRenderer, CutsWhatTheEyeCantSee)
{
    constexpr float INFINITE = std::numeric_limits<float>::infinity();
    const POINT3D behind = At(100, 60, -3);
    const POINT3D towards[] = {At(20, 20, 5), At(180, 20, 5), behind};
    Draw([&] {
        driver->DrawPolygon(towards, nullptr, 3, GREEN, DRIVER_FACE_OPAQUE);
        for (const POINT3D& wild :
             {POINT3D(INFINITE, 0, 0), POINT3D(NAN, NAN, NAN), POINT3D(1e38f, -1e38f, 1e38f)}) {
            const POINT3D points[] = {At(150, 100), wild, At(160, 110)};
            const uint32_t colors[] = {RED, RED, RED};
            driver->DrawPolygon(points, nullptr, 3, 0, DRIVER_FACE_OPAQUE);
            driver->DrawLines(points, 2, 0);
            driver->DrawPoints(nullptr, points, colors, 3);
        }
        const POINT3D line[] = {At(150, 100), At(160, 110)};
        for (float width : {1e38f, INFINITE, NAN}) {
            driver->SetParam(DRIVER_STATE_LINEWIDTH, reinterpret_cast<e3_WORD>(&width),
                             e3_VALUE_FLOAT);
            driver->DrawLines(line, 2, 0);
        }
    });
    EXPECT_EQ(Pixel(100, 5), 0xFF000000 | GREEN) << "the part in front of the eye remains";
    EXPECT_EQ(Pixel(100, 30), 0xFF000000);
}

TEST_F(SoftwareRenderer, LaysPicturesTheRightWay)
{
    // Red and green above, blue and white below.
    const e3_PTR<TPicture> picture(new TPicture(32, 32, 0));
    const uint32_t colors[] = {0x0000FF, 0x00FF00, 0xFF0000, 0xFFFFFF};
    for (int i = 0; i < 32 * 32; ++i)
        picture->_SetPixel(i % 32, i / 32, colors[i / 512 * 2 + i % 32 / 16]);
    MATERIAL3D* const material = AddBoard();
    scene->ReplaceTexture2(material, picture.get(), MAP_DIFFUSE);
    EXPECT_EQ(scene->Render(viewport, nullptr, nullptr, nullptr, 0), 1);
    EXPECT_EQ(Pixel(60, 30) & 0xFFFFFF, colors[0]);
    EXPECT_EQ(Pixel(140, 30) & 0xFFFFFF, colors[1]);
    EXPECT_EQ(Pixel(60, 90) & 0xFFFFFF, colors[2]);
    EXPECT_EQ(Pixel(140, 90) & 0xFFFFFF, colors[3]);

    material->diffuse = {1, 0, 0};
    material->maps[MAP_DIFFUSE].amount = 0.5f;
    Render();
    EXPECT_EQ(Pixel(140, 90) & 0xFFFFFF, 0x8080FFu) << "the colour shows through the picture";

    scene->render->switches &= ~RENDER_SWITCH_TEXTURES;
    Render();
    EXPECT_EQ(Pixel(60, 30) & 0xFFFFFF, WHITE);
}

TEST_F(SoftwareRenderer, GlowsWhereThePictureSaysSo)
{
    const e3_PTR<TPicture> picture(new TPicture(32, 32, 0));
    for (int i = 0; i < 32 * 32; ++i)
        picture->_SetPixel(i % 32, i / 32, i % 32 < 16 ? 0 : WHITE);
    MATERIAL3D* const material = AddBoard();
    material->emissive = {1, 0, 0.5f};
    scene->ReplaceTexture2(material, picture.get(), MAP_EMISSION);
    Render();
    EXPECT_EQ(Pixel(60, 60) & 0xFFFFFF, 0u);
    EXPECT_EQ(Pixel(140, 60) & 0xFFFFFF, 0x8000FFu);
}

// Its own picture is black there.
TEST_F(SoftwareRenderer, MetalHasTheColorOfWhatItMirrors)
{
    constexpr uint32_t BLUE = 0xFF0000, GREY = 0x383838; // which all surfaces mirror
    const e3_PTR<TPicture> paint(new TPicture(32, 32, 0)), mirrored(new TPicture(32, 32, 0));
    for (int i = 0; i < 32 * 32; ++i) {
        paint->_SetPixel(i % 32, i / 32, i % 32 < 16 ? 0 : RED);
        mirrored->_SetPixel(i % 32, i / 32, i % 32 < 16 ? BLUE : GREY);
    }
    MATERIAL3D* const material = AddBoard();
    scene->ReplaceTexture2(material, paint.get(), MAP_DIFFUSE);
    scene->ReplaceTexture2(material, mirrored.get(), MAP_SPECULAR);
    Render();
    EXPECT_EQ(Pixel(60, 60) & WHITE, 0u) << "elsewhere it tells only of highlights";
    material->maps[MAP_SPECULAR].flags |= MAPFLAG_METAL;
    material->specular = {1, 1, 1};
    Render();
    EXPECT_EQ(Pixel(60, 60) & WHITE, BLUE);
    EXPECT_EQ(Pixel(140, 60) & WHITE, RED);
    material->specular = {};
    Render();
    EXPECT_EQ(Pixel(60, 60) & WHITE, 0u) << "the picture shows parts of this colour";
}

TEST_F(SoftwareRenderer, CornersColourTheirSurface)
{
    AddBoard();
    auto* const board = static_cast<TOBJ3D*>(scene->lastChild->object.get());
    board->CreateCPoints(4, false);
    for (int i = 0; i < 4; ++i) // red on the left, green on the right
        board->colorpoints[i] = {i < 2 ? 1.f : 0.f, i < 2 ? 0.f : 1.f, 0};
    board->CreateDefCFaces();
    Render();
    for (const int part : {10, 50, 90}) {
        EXPECT_NEAR(Pixel(50 + part, 60) & 0xFF, 255 * (100 - part) / 100, 3);
        EXPECT_NEAR(Pixel(50 + part, 60) >> 8 & 0xFF, 255 * part / 100, 3);
    }

    scene->colors[SCENE_COLOR_BACKGROUND] = WHITE;
    scene->render->renderType = RENDER_MODE_HIDDEN_WIREFRAME;
    Render();
    EXPECT_EQ(Pixel(60, 60) & 0xFFFFFF, WHITE) << "there it only hides what is behind it";
}

TEST_F(SoftwareRenderer, PicturesHaveAnySize)
{
    MATERIAL3D* const material = AddBoard();
    for (const auto& [width, height] : {std::pair(1, 1), {1, 7}, {5, 3}, {257, 2}}) {
        const e3_PTR<TPicture> picture(new TPicture(width, height, 0));
        for (int i = 0; i < width * height; ++i)
            picture->_SetPixel(i % width, i / width, GREEN);
        scene->ReplaceTexture2(material, picture.get(), MAP_DIFFUSE);
        Render();
        for (int x = 51; x < 150; x += 7)
            EXPECT_EQ(Pixel(x, 25 + x / 2) & 0xFFFFFF, GREEN) << width << " x " << height;
    }
}

TEST_F(SoftwareRenderer, CutsHolesWithAnOpacityMap)
{
    MATERIAL3D* const material = AddBoard();
    MATERIALMAP& map = material->maps[MAP_OPACITY];
    for (const bool hasAlpha : {false, true}) {
        // The left half is black, or else transparent.
        const e3_PTR<TPicture> picture(new TPicture(32, 32, hasAlpha));
        picture->Clear(0);
        const int half = picture->stride / 2;
        for (int y = 0; y < 32; ++y)
            std::fill_n(picture->GetScanLine(y) + half, half, 255);
        if (hasAlpha)
            picture->flags |= e3_PICTURE_USEALPHA;
        const auto expect = [&](float amount, float offset, int left, int right) {
            SCOPED_TRACE(testing::Message() << hasAlpha << ' ' << amount << ' ' << offset);
            map.amount = amount;
            map.uOffset = offset;
            scene->ReplaceTexture2(material, picture.get(), MAP_OPACITY);
            EXPECT_EQ(scene->Render(viewport, nullptr, nullptr, nullptr, 0), 1);
            EXPECT_NEAR(Pixel(70, 60) & 0xFF, left, 1);
            EXPECT_NEAR(Pixel(130, 60) & 0xFF, right, 1);
        };
        expect(1, 0, 0, 255);
        expect(0.5f, 0, 128, 255);
        expect(1, 0.5f, 255, 0); // the colour's map has coordinates of its own
    }
}

TEST_F(SoftwareRenderer, OpaquePartsOfATranslucentMeshHideTheRest)
{
    // A red face, and behind it a green one that comes later. Both might have holes.
    const e3_PTR<TPicture> picture(new TPicture(2, 1, true));
    constexpr uint32_t TEXELS[] = {0xFFFF0000, 0xFF00FF00}; // blue is lowest
    memcpy(picture->GetScanLine(0), TEXELS, sizeof TEXELS);
    picture->flags |= e3_PICTURE_USEALPHA;
    MATERIAL3D* const material = scene->CreateMaterial(0);
    material->emissive = {1, 1, 1};
    scene->ReplaceTexture2(material, picture.get(), MAP_DIFFUSE);
    const e3_PTR<TOBJ3D> mesh = MakeMesh(
        scene.get(),
        {At(50, 20), At(50, 100), At(150, 60), At(50, 20, 7), At(50, 100, 7), At(150, 60, 7)},
        {{0, 1, 2}, {3, 4, 5}});
    mesh->CreateTPoints(6, false);
    for (int i = 0; i < 6; ++i)
        mesh->texpoints[i] = {i < 3 ? 0.25f : 0.75f, 0.5f};
    mesh->CreateDefTFaces();
    mesh->SetMaterial(material);
    scene->CreateChild(0, nullptr, nullptr)->SetObject(mesh.get());
    EXPECT_EQ(scene->Render(viewport, nullptr, nullptr, nullptr, 0), 1);
    EXPECT_EQ(Pixel(80, 60) & 0xFFFFFF, RED);
}

TEST_F(SoftwareRenderer, BlendsInTheOrderOfEachPixel)
{
    const auto draw = [&](uint32_t color, double left, double right) {
        const POINT3D corners[] = {At(50, 20, left), At(150, 20, right), At(150, 100, right),
                                   At(50, 100, left)};
        driver->DrawPolygon(corners, nullptr, 4, 0x80000000 | color, DRIVER_FACE_TRANSLUCENT);
    };
    // Two that cross in the middle.
    Draw([&] {
        draw(RED, 4, 6);
        draw(GREEN, 6, 4);
    });
    EXPECT_NEAR(Pixel(60, 60) & 0xFF, 128, 1);
    EXPECT_NEAR(Pixel(60, 60) >> 8 & 0xFF, 64, 1);
    EXPECT_NEAR(Pixel(140, 60) & 0xFF, 64, 1);
    EXPECT_NEAR(Pixel(140, 60) >> 8 & 0xFF, 128, 1);

    // So many that the last ones don't show.
    constexpr int COUNT = 40;
    double red = 0, green = 0, through = 1;
    for (int i = 0; i < COUNT; ++i, through /= 2)
        (i % 3 ? red : green) += 255 * through / 2;
    for (const bool nearFirst : {false, true}) {
        Draw([&] {
            for (int i = 0; i < COUNT; ++i) {
                const int place = nearFirst ? i : COUNT - 1 - i;
                draw(place % 3 ? RED : GREEN, 4 + place / 10.0, 4 + place / 10.0);
            }
        });
        EXPECT_NEAR(Pixel(100, 60) & 0xFF, red, 1.5) << nearFirst;
        EXPECT_NEAR(Pixel(100, 60) >> 8 & 0xFF, green, 1.5) << nearFirst;
    }
}

// A cube that is mirrored at its middle is the same cube. Whoever else shows the mesh, and whoever
// is painted first, each is lit from outside.
TEST_F(SoftwareRenderer, LightsMirroredParts)
{
    scene->SetParam(SCENE_PARAM_LIGHTSCHEME, LIGHT_SCHEME_CAD, e3_VALUE_INT);
    const e3_PTR<TOBJ3D> cube = MakeCube(scene.get());
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(cube.get());
    const POINT3D middle = At(WIDTH / 2, HEIGHT / 2), half(0.5f, 0.5f, 0.5f);
    const auto place = [&](float size) {
        MATRIX3D matrix;
        matrix.SetScale(POINT3D(size, size, size));
        matrix.Offset(middle - half * size);
        node->SetMatrix(&matrix, false);
    };
    place(1);
    Render();
    const uint32_t plain = Pixel(WIDTH / 2, HEIGHT / 2);
    EXPECT_GT(plain & 0xFF, 50u) << "it is lit";
    place(-1);
    for (const bool isNew : {false, true}) {
        if (isNew)
            cube->FlushGeometryCache(e3_CACHE_ALL);
        Render();
        EXPECT_NEAR(Pixel(WIDTH / 2, HEIGHT / 2) & 0xFF, plain & 0xFF, 3) << isNew;
    }
}

// A figure with an outline, as comics have it: a larger hull around the body is turned inside out.
// What isn't drawn isn't picked, either.
TEST_F(SoftwareRenderer, LooksThroughTheBacksOfOneSidedMaterials)
{
    const auto add = [&](const POINT3D& color) {
        MATERIAL3D* const material = scene->CreateMaterial(0);
        material->diffuse = {};
        material->emissive = color;
        return material;
    };
    MATERIAL3D* const ink = add({1, 0, 0});
    MATERIAL3D* const skin = add({0, 1, 0});
    std::vector<POINT3D> points;
    const auto addSquare = [&](int left, int right, double distance) { // seen from the front
        for (const auto& [x, y] : {std::pair(left, 20), {left, 100}, {right, 100}, {right, 20}})
            points.push_back(At(x, y, distance));
    };
    addSquare(50, 150, 4);
    addSquare(70, 130, 5);
    addSquare(50, 150, 6);
    const e3_PTR<TOBJ3D> figure =
        MakeMesh(scene.get(), points, {{3, 2, 1, 0}, {4, 5, 6, 7}, {8, 9, 10, 11}});
    ASSERT_TRUE(figure->CreateFaceMaterials());
    for (uint32_t face = 0; face < 3; ++face)
        figure->facematerials[face] = face == 1 ? skin : ink;
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(figure.get());

    const auto expect = [&](int x, const MATERIAL3D* material, const char* when) {
        Render();
        EXPECT_EQ(Pixel(x, 60) & WHITE, material == skin ? GREEN : RED) << when;
        e3_HITTEST pick;
        pick.viewport = viewport;
        pick.flags = e3_HIT_RENDERABLES;
        pick.x = float(x);
        pick.y = 60;
        EXPECT_EQ(scene->GetObjectFromPoint(&pick), node) << when;
        EXPECT_EQ(pick.hit.faceData, reinterpret_cast<e3_WORD>(material)) << when;
    };
    expect(100, ink, "both sides are seen");
    ink->flags |= e3_FLAG_NEVERSHOWHIDDEN;
    expect(100, skin, "the hull lets the body through");
    expect(60, ink, "and stands out behind it");

    // The plane takes away what its z points to.
    scene->SetParam(SCENE_PARAM_CLIPPLANE, true, e3_VALUE_BOOL);
    const auto cut = [&](float z, float distance) {
        MATRIX3D place;
        place.SetScale(POINT3D(1, z, z));
        place.Offset(POINT3D(0, 0, distance));
        place.Transform(viewport->lens->cameraToWorld);
        scene->clipPlaneNode->SetMatrix(&place, false);
        scene->clipPlaneNode->SetParam(e3_PARAM_VISIBLE, false, e3_VALUE_BOOL);
    };
    cut(-1, 3);
    expect(100, ink, "what is cut open shows its inside");
    cut(1, 9);
    expect(100, skin, "the section is behind it");
    cut(-1, -1);
    expect(100, skin, "one stands beyond the section");
    const auto setOrtho = [&](bool isOrtho) {
        static_cast<e3_CAMERA*>(viewport->cameraNode->CastObject(e3_TYPE_CAMERA))
            ->SetOrtho(isOrtho);
        scene->UpdateScreen(SCREEN_VIEWCHANGED, viewport);
    };
    setOrtho(true);
    expect(100, ink, "parallel views come from far away");
    setOrtho(false);
    scene->SetParam(SCENE_PARAM_CLIPPLANE, false, e3_VALUE_BOOL);

    // Mirrored, each face still has its outside where it was.
    MATRIX3D mirror = viewport->lens->worldToCamera;
    mirror.Scale(POINT3D(-1, 1, 1));
    mirror.Transform(viewport->lens->cameraToWorld);
    node->SetMatrix(&mirror, false);
    expect(100, skin, "mirrored");
}

TEST_F(SoftwareRenderer, PaintsTheSameWithAnyNumberOfThreads)
{
    settings->lightScheme = LIGHT_SCHEME_CAD;
    scene->SetLight(LIGHT_SCHEME_CAD);
    const e3_PTR<TOBJ3D> cube = MakeCube(scene.get());
    for (int i = 0; i < 40; ++i) {
        e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
        node->SetObject(cube.get());
        node->opacity = i % 4 ? 1 : 0.5f;
        MATRIX3D place;
        place.SetRotate(POINT3D(0.3f * float(i), 0.2f * float(i), 0));
        place.Offset(POINT3D(float(i % 7) - 3, float(i / 7) - 3, float(i % 3)));
        node->SetWorldMatrix(&place, 0);
    }
    std::vector<std::string> frames;
    for (const uint32_t threads : {1, 8}) {
        e3SetWorkerCount(threads);
        driver->Attach(nullptr, viewport, 0, 0); // forgets the last frame
        frames.push_back(Render());
    }
    EXPECT_GT(std::set<char>(frames[0].begin(), frames[0].end()).size(), 30u) << "it shows much";
    EXPECT_TRUE(frames[0] == frames[1]);
}

// The driver keeps what a frame has in common with the last one. Another driver, which knows none,
// must paint the same.
TEST_F(SoftwareRenderer, ShowsEveryChange)
{
    Random15 random;
    const auto any = [&](float range) { return float(random()) / 32768 * range; };
    const auto place = [&](float range) {
        return POINT3D(any(range), any(range), any(range)) - POINT3D(1, 1, 1) * (range / 2);
    };
    settings->lightScheme = LIGHT_SCHEME_CAD;
    scene->SetLight(LIGHT_SCHEME_CAD);
    const e3_PTR<TPicture> chequered(new TPicture(4, 4, 0));
    for (int i = 0; i < 16; ++i)
        chequered->_SetPixel(i % 4, i / 4, (i + i / 4) % 2 ? WHITE : GREEN);
    std::vector<e3_NODE*> parts;
    for (int i = 0; i < 12; ++i) {
        const e3_PTR<TOBJ3D> cube = MakeCube(scene.get());
        cube->SetMaterial(scene->CreateMaterial(0));
        parts.push_back(scene->CreateChild(0, nullptr, nullptr));
        parts.back()->SetObject(cube.get());
        MATRIX3D matrix;
        matrix.SetTranslate(place(4));
        parts.back()->SetMatrix(&matrix, false);
    }
    e3_LINK<e3_NODE> hints;
    const auto hint = [&](bool isOnTop) {
        if (hints)
            hints->SetParent(nullptr);
        hints = scene->CreateChild(0, nullptr, "e3_sprite");
        auto* const sprite = static_cast<TSPRITE*>(hints->CastObject(e3_TYPE_SPRITE));
        sprite->spriteFlags |= isOnTop * e3_SPRITE_ONTOP;
        E3MLINE* const line = sprite->AddLine();
        const float length = random() % 2 ? 5 : 100; // a long one changes the near distance
        for (int i = 0; i < 3; ++i) {
            line->knots.push_back(sprite->AddKnot());
            line->knots[i]->worldPos = line->knots[i]->localPos = place(length);
        }
        line->lineColor = {any(1), any(1), any(1)};
        line->lineWidth = any(3);
    };
    auto* const camera = static_cast<e3_CAMERA*>(viewport->cameraNode->CastObject(e3_TYPE_CAMERA));
    const std::vector<std::pair<const char*, std::function<void(e3_NODE*, TOBJ3D*, MATERIAL3D*)>>>
        changes = {
            {"nothing", [](auto...) {}},
            {"a hint", [&](auto...) { hint(true); }},
            {"a hint behind the model", [&](auto...) { hint(false); }},
            {"no hint", [&](auto...) { hints ? hints->SetParent(nullptr) : false; }},
            {"the camera",
             [&](auto...) {
                 const POINT3D eye = place(4) - POINT3D(0, any(8), 0);
                 camera->SetOrg(&eye);
                 scene->UpdateScreen(SCREEN_VIEWCHANGED, viewport);
             }},
            {"the lens",
             [&](auto...) {
                 camera->SetOrtho(random() % 2);
                 scene->UpdateScreen(SCREEN_VIEWCHANGED, viewport);
             }},
            {"a bias", [&](e3_NODE* node, auto...) { node->drawBias = random() % 3 * 20; }},
            {"a place",
             [&](e3_NODE* node, auto...) {
                 MATRIX3D matrix;
                 matrix.SetRotate(place(3));
                 matrix.Offset(place(4));
                 node->SetMatrix(&matrix, false);
             }},
            {"a selection", [&](e3_NODE* node, auto...) { scene->SelectNode(node, SELECT_ON); }},
            {"no selection", [&](auto...) { scene->SelectNode(nullptr, 0); }},
            {"what is shown",
             [&](e3_NODE* node, auto...) {
                 node->SetParam(e3_PARAM_VISIBLE, random() % 2, e3_VALUE_BOOL);
             }},
            {"an opacity", [&](e3_NODE* node, auto...) { node->opacity = random() % 2 ? 1 : .5f; }},
            {"a shape",
             [&](e3_NODE*, TOBJ3D* mesh, auto...) {
                 mesh->points[random() % 8] = place(2);
                 mesh->FlushGeometryCache(e3_CACHE_ONPOINTS);
                 mesh->Notify(e3_MSG_GEOMETRY, 0);
             }},
            {"a colour",
             [&](e3_NODE*, TOBJ3D*, MATERIAL3D* material) {
                 material->diffuse = {any(1), any(1), any(1)};
                 material->Update(0);
             }},
            {"a light",
             [&](auto...) {
                 for (const LIGHTCACHE* light : e3Each<LIGHTCACHE>(scene->GetLights()))
                     light->light->color = {any(1), any(1), any(1)};
             }},
            {"the lights", [&](auto...) { scene->SetLight(random() % 2 ? 1 : LIGHT_SCHEME_CAD); }},
            {"the background", [&](auto...) { scene->colors[0] = uint32_t(random()); }},
            {"the background picture",
             [&](auto...) { driver->SetBkImage(random() % 2 ? chequered.get() : nullptr); }},
            {"a text", [&](auto...) { viewport->viewName.Set(random() % 2 ? L"Top" : L""); }},
        };
    const e3_PTR<e3_EXTENSION> other(api->CreateExtension(E3_DEFAULTDRIVER));
    auto* const forgetful = static_cast<DRIVER3D*>(other.get());
    std::string last;
    int same = 0;
    for (int step = 0; step < 600; ++step) {
        const auto& [name, change] = changes[size_t(random()) % changes.size()];
        e3_NODE* const node = parts[size_t(random()) % parts.size()];
        auto* const mesh = static_cast<TOBJ3D*>(node->object.get());
        change(node, mesh, static_cast<MATERIAL3D*>(mesh->material));
        const std::string frame = Render();
        forgetful->Attach(nullptr, viewport, 0, 0);
        forgetful->SetViewportSize(WIDTH, HEIGHT);
        forgetful->SetBkImage(driver->background);
        viewport->driver = forgetful;
        const bool isSame = Render() == frame;
        viewport->driver = scene->driver = driver;
        ASSERT_TRUE(isSame) << "after a change of " << name << " in step " << step;
        same += frame == std::exchange(last, frame);
    }
    EXPECT_LT(same, 300) << "most changes can be seen";
    forgetful->SetBkImage(nullptr);
}

TEST_F(SoftwareRenderer, GoesOnWhereverMemoryWasMissing)
{
    const ErrorLog errors;
    AddBoard();
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    node->SetObject(MakeCube(scene.get()).get());
    node->opacity = 0.5f;
    scene->render->renderType = RENDER_MODE_SOLID_OUTLINE;
    scene->CreateClipPlane(0);
    const std::string whole = Render();
    int failures = 0;
    for (int last = 1;; ++last) {
        driver->Attach(nullptr, viewport, 0, 0); // forgets the last frame
        scene->FlushGeometryCache(e3_CACHE_ALL);
        blocksLeft = last;
        scene->Render(viewport, nullptr, nullptr, nullptr, SCENE_RENDER_FORCE);
        const bool hasFailed = blocksLeft <= 0;
        blocksLeft = INT_MAX;
        failures += hasFailed;
        EXPECT_TRUE(Render() == whole) << "after block " << last;
        if (!hasFailed)
            break;
    }
    EXPECT_GT(failures, 20);
}

TEST_F(SoftwareRenderer, LeavesTheFrameTransparentOnRequest)
{
    Use("drvSOFTZBalpha");
    Draw([&] {
        DrawSquare(50.5, 30, 40, WHITE);
        DrawSquare(100, 30, 40, 0x80000000 | WHITE);
    });
    EXPECT_EQ(Pixel(10, 10) >> 24, 0u);
    EXPECT_EQ(Pixel(60, 50), 0xFFFFFFFF);
    EXPECT_EQ(Pixel(50, 50), 0x80FFFFFF) << "edges have no dark fringe";
    EXPECT_EQ(Pixel(120, 50), 0x80FFFFFF);
}

TEST_F(SoftwareRenderer, ShowsTheFrameInAWindow)
{
    ASSERT_TRUE(VirtualDisplay::Open());
    GdkPixmap* const window = gdk_pixmap_new(gdk_get_default_root_window(), WIDTH, HEIGHT, -1);
    Draw([&] { DrawSquare(50, 30, 40, 0x3060C0); });
    const tagRECT part{0, 0, 70, HEIGHT};
    driver->PresentFrame(window, nullptr);
    GdkGC* const gc = gdk_gc_new(window);
    gdk_draw_rectangle(window, gc, true, 0, 0, WIDTH, HEIGHT);
    driver->PresentFrame(window, &part);
    GdkPixbuf* const shown =
        gdk_pixbuf_get_from_drawable(nullptr, window, nullptr, 0, 0, 0, 0, WIDTH, HEIGHT);
    const auto* const row = gdk_pixbuf_get_pixels(shown) + 50 * gdk_pixbuf_get_rowstride(shown);
    const int channels = gdk_pixbuf_get_n_channels(shown);
    EXPECT_THAT(std::vector<int>(row + 60 * channels, row + 60 * channels + 3),
                testing::ElementsAre(0xC0, 0x60, 0x30));
    EXPECT_EQ(row[80 * channels], 0) << "outside the wanted part nothing changes";
    g_object_unref(shown);
    g_object_unref(gc);
    g_object_unref(window);
}

TEST_F(SoftwareRenderer, ShowsTheFrameOnAScreenOfManyColors)
{
    ASSERT_TRUE(VirtualDisplay::Open());
    Draw([&] { DrawSquare(50, 30, 40, WHITE); });
    FILE* const server =
        popen("Xvfb -displayfd 1 -terminate -screen 0 200x120x30 2>/dev/null", "r");
    char name[10] = ":";
    ASSERT_TRUE(fgets(name + 1, sizeof name - 1, server));
    GdkDisplay* const display = gdk_display_open(g_strchomp(name));
    ASSERT_TRUE(display);
    GdkWindow* const screen = gdk_screen_get_root_window(gdk_display_get_default_screen(display));
    driver->PresentFrame(screen, nullptr);
    GdkImage* const shown = gdk_drawable_get_image(screen, 60, 50, 1, 1);
    EXPECT_EQ(gdk_image_get_pixel(shown, 0, 0), 0x3FFFFFFFu);
    g_object_unref(shown);
    gdk_display_close(display);
    pclose(server);
}

} // namespace
