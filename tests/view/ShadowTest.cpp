#include "GCore.h"
#include "View/E3GCShadow.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <limits>
#include <random>
#include <string>
#include <vector>

namespace
{

using PICTURE = std::vector<std::string>; // a text a row, from the first in memory

// A scene with meshes in the plane of the floor, where a unit is a pixel.
class ShadowPicture : public testing::Test
{
protected:
    explicit ShadowPicture(int width = 16, int height = 12)
        : picture(new TPicture(width, height, true))
    {
        shadow.picture = picture.get();
        shadow.projection.m[2][2] = 0;
    }
    ~ShadowPicture() override { scene->dropShadow = nullptr; }

    e3_NODE* AddTriangle(const std::array<POINT3D, 3>& corners)
    {
        const e3_PTR<TOBJ3D> mesh(new TOBJ3D(scene.get()));
        mesh->CreatePoints(3, false);
        std::copy(corners.begin(), corners.end(), mesh->points);
        mesh->CreateFaces(1, 3, false);
        for (uint32_t i = 0; i < 3; ++i)
            mesh->faces[0][i] = i;
        e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
        node->SetObject(mesh.get());
        return node;
    }

    PICTURE Draw()
    {
        picture->Clear(0);
        e3_ShadowRender render(&shadow);
        scene->EnumEx(0, nullptr, ShadowEnumProc, reinterpret_cast<e3_WORD>(&render));
        render.Finish();
        PICTURE rows;
        for (int y = 0; y < picture->height; ++y) {
            const auto* row =
                reinterpret_cast<const uint32_t*>(picture->pixels + y * picture->stride);
            rows.emplace_back();
            for (int x = 0; x < picture->width; ++x)
                rows.back() += row[x] == 0xFF000000 ? '#' : row[x] ? '?' : '.';
        }
        return rows;
    }

    static int Count(const PICTURE& rows)
    {
        int count = 0;
        for (const std::string& row : rows)
            count += static_cast<int>(std::count(row.begin(), row.end(), '#'));
        return count;
    }

    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_PTR<TPicture> picture;
    e3_SHADOW shadow;
};

const std::array<POINT3D, 3> CORNER = {POINT3D(2, 2, 5), POINT3D(10, 2, 0), POINT3D(2, 10, -3)};

} // namespace

TEST_F(ShadowPicture, CoversWhatLiesBetweenTheSidesOfATriangle)
{
    AddTriangle(CORNER);
    PICTURE expected(12, std::string(16, '.'));
    for (int y = 2; y <= 9; ++y)
        std::fill(expected[y].begin() + 2, expected[y].begin() + 12 - y, '#');
    EXPECT_EQ(Draw(), expected);

    scene->firstChild->SetParent(nullptr);
    AddTriangle({POINT3D(10, 2, 5), POINT3D(2, 10, 0), POINT3D(10, 10, -3)}); // the other half
    for (int y = 2; y <= 9; ++y)
        expected[y] = std::string(12 - y, '.') + std::string(y - 2, '#') + std::string(6, '.');
    EXPECT_EQ(Draw(), expected);
}

TEST_F(ShadowPicture, ShowsOnlyVisibleParts)
{
    e3_NODE* const node = AddTriangle(CORNER);
    const int all = Count(Draw());

    node->renderMode = RENDER_MODE_VERTICES;
    const PICTURE points = Draw();
    EXPECT_EQ(Count(points), 3);
    EXPECT_EQ(points[2][2], '#');
    EXPECT_EQ(points[2][10], '#');
    EXPECT_EQ(points[10][2], '#');
    node->renderMode = RENDER_MODE_DEFAULT;

    node->flags |= e3_FLAG_HIDDEN;
    EXPECT_EQ(Count(Draw()), 0);
    node->flags &= ~e3_FLAG_HIDDEN;

    scene->clipPlaneNode = node;
    EXPECT_EQ(Count(Draw()), 0);
    scene->clipPlaneNode = nullptr;

    shadow.node = node;
    scene->dropShadow = &shadow;
    EXPECT_EQ(Count(Draw()), 0);
    scene->dropShadow = nullptr;
    EXPECT_EQ(Count(Draw()), all);
}

TEST_F(ShadowPicture, EndsAtItsSidesHoweverFarTrianglesReach)
{
    AddTriangle({POINT3D(8, 2, 0), POINT3D(1e12f, 2, 0), POINT3D(8, 1e12f, 0)});
    PICTURE rows = Draw();
    EXPECT_EQ(rows[1], std::string(16, '.'));
    for (int y = 2; y < 11; ++y)
        EXPECT_EQ(rows[y], "........#######.") << y;

    // Whatever the numbers are, nothing outside the picture is written.
    std::mt19937 random(1);
    const float values[] = {-1e30f,
                            -1e9f,
                            -3,
                            -0.5f,
                            0,
                            0.49f,
                            5,
                            11.5f,
                            15.5f,
                            17,
                            1e9f,
                            1e38f,
                            std::numeric_limits<float>::quiet_NaN()};
    const auto any = [&] { return values[random() % std::size(values)]; };
    std::vector<POINT3D> points;
    for (int i = 0; i < 3000; ++i)
        points.emplace_back(any(), any(), 0);
    e3_ShadowRender render(&shadow);
    render.SetPoints(points.data(), static_cast<int>(points.size()));
    render.RenderPoints();
    for (uint32_t i = 0; i + 2 < points.size(); ++i)
        render.RenderTriangle(i, i + 1, i + 2);
    render.Finish();
}

TEST_F(ShadowPicture, IsBlurredEvenlyWithAnyRadius)
{
    const auto pixel = [&](int x, int y) {
        return reinterpret_cast<uint32_t*>(picture->pixels + y * picture->stride)[x];
    };
    const auto dot = [&] {
        picture->Clear(0);
        reinterpret_cast<uint32_t*>(picture->pixels + 5 * picture->stride)[7] = 0xFF000000;
    };
    dot();
    fastblur(picture.get(), 0, 0x123456);
    EXPECT_EQ(pixel(7, 5), 0xFF000000);
    EXPECT_EQ(pixel(0, 0), 0u);

    fastblur(picture.get(), 1, 0x123456);
    for (int y = 0; y < picture->height; ++y)
        for (int x = 0; x < picture->width; ++x)
            EXPECT_EQ(pixel(x, y) >> 24, std::abs(x - 7) <= 1 && std::abs(y - 5) <= 1 ? 28u : 0u);
    EXPECT_EQ(pixel(0, 0), 0x123456u);

    picture->Clear(0xFF000000);
    fastblur(picture.get(), std::numeric_limits<int>::max(), 0);
    EXPECT_EQ(pixel(3, 3), 0xFF000000);
}

TEST(DropShadow, FollowsTheModelAndItsSettings)
{
    // Settings are plain custom values here.
    struct SCENE : TSCENE3D {
        SCENE() : TSCENE3D(nullptr) {}
        e3_WORD GetParam(int id, e3_WORD value, e3_VALUETYPE type) override
        {
            return e3_NODE::GetParam(id, value, type);
        }
        e3_WORD SetParam(int id, e3_WORD value, e3_VALUETYPE type) override
        {
            return e3_NODE::SetParam(id, value, type);
        }
    };
    const e3_PTR<SCENE> scene(new SCENE);
    scene->gridBox = {{-1, -2, -3}, {3, 4, 5}};
    scene->floorPlane = 0;
    scene->ShowDropShadow(true);
    ASSERT_TRUE(scene->dropShadow);
    const e3_SHADOW* const shadow = scene->dropShadow;
    scene->ShowDropShadow(true);
    EXPECT_EQ(scene->dropShadow, shadow);

    const POINT3D* corners = static_cast<TOBJ3D*>(shadow->node->object.get())->points;
    EXPECT_EQ(corners[0], POINT3D(-3.5f, -3.5f, -3.02f));
    EXPECT_EQ(corners[2], POINT3D(5.5f, 5.5f, -3.02f));
    EXPECT_DOUBLE_EQ(shadow->projection.m[0][0], 512 / 9.);
    EXPECT_DOUBLE_EQ(shadow->projection.m[3][1], 3.5 * 512 / 9);

    EXPECT_TRUE(scene->CheckDropShadowValidity(nullptr));
    EXPECT_FALSE(scene->CheckDropShadowValidity(nullptr));
    scene->colors[SCENE_COLOR_DROPSHADOW] ^= 0x40;
    const e3_PTR<E3_CONTEXT> context(new E3_CONTEXT);
    EXPECT_TRUE(scene->CheckDropShadowValidity(context));
    EXPECT_FALSE(scene->CheckDropShadowValidity(context));

    scene->SetParam(SCENE_PARAM_SHADOWSIZE, 1000, e3_VALUE_INT);
    scene->UpdateShadowSize();
    EXPECT_TRUE(scene->CheckDropShadowValidity(nullptr));
    EXPECT_EQ(shadow->picture->width, 1024);
    EXPECT_DOUBLE_EQ(shadow->projection.m[0][0], 1024 / 9.);

    scene->ShowDropShadow(false);
    EXPECT_FALSE(scene->dropShadow);
    EXPECT_FALSE(scene->firstChild);
}
