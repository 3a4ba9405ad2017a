#include "RunningEngine.h"
#include "TestDriver.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

namespace
{

class Widget : public testing::Test
{
protected:
    Widget()
    {
        viewport = scene->CreateViewport(nullptr, 0, 0, e3_VIEWPORT_MODEL);
        viewport->driver = driver.get();
        scene->SetViewSize(viewport, 400, 300, true);
        auto* const camera = static_cast<CAMERA3D*>(viewport->cameraNode->object.get());
        camera->origin = {6, -9, 7};
        camera->target = {0, 0, 0};
        camera->up = {6, -9, 8};
        scene->UpdateScreen(SCREEN_VIEWCHANGED, viewport);
        scene->CheckLens(viewport, nullptr);
        scene->widgetState = &state;
    }
    ~Widget() override { viewport->driver = nullptr; }

    e3_NODE* Add(e3_NODE* parent, POINT3D place)
    {
        e3_NODE* const node = parent->CreateChild(0, nullptr, nullptr);
        MATRIX3D matrix;
        matrix.Scale({3, 3, 3});
        matrix.MoveTo(place);
        node->SetMatrix(&matrix, false);
        return node;
    }

    // The part that is hit where this place of the widget is seen, in sizes of the widget.
    int Hit(POINT3D place)
    {
        place = place * TSCENE3D::CalcWidgetScaleFactor(viewport, POINT3D(), WIDGET_SIZE);
        viewport->lens->WorldToView(place);
        e3_HITTEST pick;
        pick.x = place.x;
        pick.y = place.y;
        pick.viewport = viewport;
        pick.flags = e3_HIT_WIDGETS;
        e3_NODE* const node = scene->GetObjectFromPoint(&pick);
        EXPECT_EQ(pick.hit.kind, node ? e3_HITKIND_WIDGET : 0);
        return node ? pick.hit.index : 0;
    }
    POINT3D PlaceOf(e3_NODE* node)
    {
        MATRIX3D matrix;
        EXPECT_TRUE(scene->GetWidgetMatrix(node, matrix));
        return matrix.PointTransform(POINT3D());
    }

    RunningEngine engine;
    WIDGETSTATE state;
    e3_PTR<TestDriver> driver{new TestDriver};
    e3_PTR<TSCENE3D> scene{new TSCENE3D(nullptr)};
    e3_VIEWPORT* viewport = nullptr;
};

} // namespace

TEST_F(Widget, IsHitWhereItIsPainted)
{
    constexpr float HALF = std::numbers::sqrt2_v<float> / 2;
    e3_NODE* const node = Add(scene.get(), {0, 0, 0});
    scene->SelectNode(node, SELECT_ON);
    const struct {
        WIDGET_MODE mode;
        POINT3D place;
        int part;
    } cases[] = {
        {WIDGET_MODE_MOVE, {0.9f, 0, 0}, e3_WIDGETPART_X},
        {WIDGET_MODE_MOVE, {0, 0.9f, 0}, e3_WIDGETPART_Y},
        {WIDGET_MODE_MOVEBALL, {0, 0, 0.9f}, e3_WIDGETPART_Z},
        {WIDGET_MODE_MOVE, {0.4f, 0.3f, 0}, e3_WIDGETPART_XY},
        {WIDGET_MODE_MOVE, {0.4f, 0, 0.15f}, e3_WIDGETPART_XZ},
        {WIDGET_MODE_MOVE, {0, 0.3f, 0.4f}, e3_WIDGETPART_YZ},
        {WIDGET_MODE_MOVE, {0, 0, 1.3f}, 0},
        {WIDGET_MODE_SCALE, {0, 0, 0}, e3_WIDGETPART_CENTER},
        {WIDGET_MODE_SCALE, {0.9f, 0, 0}, e3_WIDGETPART_X},
        {WIDGET_MODE_SCALE, {0.25f, 0.25f, 0}, e3_WIDGETPART_XY},
        {WIDGET_MODE_SCALE, {0.3f, 0, 0.2f}, e3_WIDGETPART_XZ},
        {WIDGET_MODE_SCALE, {0, 0.25f, 0.25f}, e3_WIDGETPART_YZ},
        {WIDGET_MODE_ROTATE, {HALF, -HALF, 0}, e3_WIDGETPART_Z},
        {WIDGET_MODE_ROTATE, {HALF, 0, HALF}, e3_WIDGETPART_Y},
        {WIDGET_MODE_ROTATEBALL, {0, -HALF, HALF}, e3_WIDGETPART_X},
        {WIDGET_MODE_ROTATE, {-HALF, HALF, 0}, 0}, // the far side
        {WIDGET_MODE_NONE, {0.9f, 0, 0}, 0},
        {WIDGET_MODE(5), {0.9f, 0, 0}, 0},
    };
    for (const auto& test : cases) {
        state.mode = test.mode;
        EXPECT_EQ(Hit(test.place), test.part) << "case " << &test - cases;
    }
    state.mode = WIDGET_MODE_ROTATE;
    Hit({HALF, -HALF, 0});
    EXPECT_NEAR(state.grabAngle, 2 * std::numbers::pi * 7 / 8, 0.11) << "where the user took hold";
}

TEST_F(Widget, OfAllNodesIsHitWhicheverWasSelectedFirst)
{
    e3_NODE* const group = Add(scene.get(), {0, 0, 0});
    scene->SelectNode(Add(group, {0, 0, 0}), SELECT_ON);
    scene->SelectNode(group, SELECT_ON | SELECT_KEEP);
    ASSERT_EQ(scene->selection->count, 2);
    state = {.mode = WIDGET_MODE_MOVE, .space = WIDGET_SPACE_WORLD};
    EXPECT_EQ(Hit({0.9f, 0, 0}), e3_WIDGETPART_X);
}

TEST_F(Widget, StandsOnEachNodeOrInTheirMiddle)
{
    e3_NODE* const group = Add(scene.get(), {0, 0, 2});
    e3_NODE* const part = Add(group, {1, 0, 0});
    e3_NODE* const other = Add(scene.get(), {4, 0, 0});
    scene->SelectAll(true);
    const struct {
        WIDGET_MODE mode;
        WIDGET_SPACE space;
        std::vector<e3_NODE*> nodes;
        POINT3D place; // of the first
    } cases[] = {
        {WIDGET_MODE_MOVE, WIDGET_SPACE_NODE, {group, other}, {0, 0, 2}},
        {WIDGET_MODE_MOVE, WIDGET_SPACE_WORLD, {group}, {2, 0, 1}},
        {WIDGET_MODE_MOVEBALL, WIDGET_SPACE_WORLD, {group, other}, {0, 0, 2}},
        {WIDGET_MODE_NONE, WIDGET_SPACE_WORLD, {}, {}},
    };
    for (const auto& test : cases) {
        state.mode = test.mode;
        state.space = test.space;
        EXPECT_EQ(scene->PrepareWidgets(viewport), test.nodes.size() > 1);
        std::vector<e3_NODE*> nodes;
        for (e3_NODE* node : e3Each<e3_NODE>(scene->widgetNodes))
            nodes.push_back(node);
        EXPECT_EQ(nodes, test.nodes);
        if (!nodes.empty()) {
            EXPECT_EQ(PlaceOf(nodes[0]), test.place);
        }
    }

    MATRIX3D turned, matrix;
    turned.RotateZ(1);
    turned.Scale({2, 2, 2});
    group->SetMatrix(&turned, false);
    state = {.mode = WIDGET_MODE_MOVE, .space = WIDGET_SPACE_PARENT};
    ASSERT_TRUE(scene->GetWidgetMatrix(part, matrix));
    turned.NoScale();
    turned.MoveTo(PlaceOf(part));
    EXPECT_TRUE(matrix.Equal(turned, 1e-6)) << "along the axes of its parent, without their size";
}

TEST_F(Widget, ShowsTheAngleTurnedSoFar)
{
    e3_NODE* const node = Add(scene.get(), {0, 0, 0});
    state = {.mode = WIDGET_MODE_ROTATE, .highlight = e3_WIDGETPART_Z, .grabAngle = 1};
    const struct {
        float sweep;
        size_t triangles;
    } cases[] = {{0, 0}, {0.01f, 1}, {-std::numbers::pi_v<float> / 2 - 0.01f, 16}};
    for (const auto& test : cases) {
        driver->polygons.clear();
        state.sweep = test.sweep;
        scene->PaintObjectWidget(viewport, node, 0);
        ASSERT_EQ(driver->polygons.size(), test.triangles);
        if (!test.triangles)
            continue;
        const auto angle = [](const POINT3D& p) { return std::atan2(p.y, p.x); };
        EXPECT_NEAR(angle(driver->polygons.front().points[1]), 1 - test.sweep, 1e-4);
        EXPECT_NEAR(angle(driver->polygons.back().points[2]), 1, 1e-4);
        EXPECT_EQ(driver->polygons[0].color, 0xD0000000 | scene->colors[SCENE_COLOR_ZAXIS]);
    }
}
