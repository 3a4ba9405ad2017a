// Overlays of a view: what tools and hosts draw over the model.
#include "MakeMesh.h"
#include "Rendering/V4CTransientGraphics.h"
#include "Rendering/V4CZQRenderContext.h"
#include "TestHost.h"
#include "TestObserver.h"
#include "V4CTeruInstance.h"
#include "VirtualDisplay.h"

#include <cmath>
#include <gtest/gtest.h>
#include <set>
#include <vector>

namespace
{

constexpr char GROUP[] = "snap item";
constexpr unsigned long GREEN = 0x00FF00;

class Overlays : public testing::Test
{
protected:
    Overlays() { overlays->AddTransientGroup(GROUP); }

    TSPRITE* Sprite() { return overlays->GetItemGroup(GROUP)->GetSprite(nullptr); }
    static int Count(const e3_COLLECTION* list) { return list ? list->count : 0; }
    int Points() { return Count(Sprite()->points); }
    E3MPOINT& Point(int i) { return *static_cast<E3MPOINT*>(Sprite()->points->At(i)); }
    E3MLINE& Line(int i) { return *static_cast<E3MLINE*>(Sprite()->lines->At(i)); }

    const bool hasDisplay = VirtualDisplay::Open();
    TestHost host;
    V4CZQRenderContext* const view =
        static_cast<V4CTeruInstance*>(host.instance)->GetRenderContext();
    TSCENE3D* const scene = view->GetScene();
    V4CTransientGraphics* const overlays = view->GetTransientGraphics();
    const int nodes = scene->nodeList->count;
    const int materials = scene->materials->count;
};

} // namespace

TEST_F(Overlays, LiveInTheSceneWhileTheirGroupHasItems)
{
    V4CTransientItemGroup* const group = overlays->GetItemGroup(GROUP);
    overlays->AddTransientGroup(GROUP);
    EXPECT_EQ(overlays->GetItemGroup(GROUP), group);
    EXPECT_FALSE(overlays->GetItemGroup("Snap item"));
    overlays->AddLine("nobody's", {}, {}, GREEN, 0, 0);
    EXPECT_FALSE(Sprite());

    overlays->AddAnchor(GROUP, {1, 2, 3}, GREEN, 0, 0);
    overlays->AddLine(GROUP, {}, {1, 0, 0}, GREEN, 0, 0);
    EXPECT_EQ(scene->nodeList->count, nodes + 1);
    EXPECT_EQ(Points(), 3);
    overlays->ClearLastTransientItem(GROUP);
    ASSERT_TRUE(Sprite());
    EXPECT_EQ(Points(), 1);
    EXPECT_EQ(Point(0).worldPos, POINT3D(1, 2, 3));
    EXPECT_EQ(Point(0).color, POINT3D(0, 1, 0));
    EXPECT_EQ(Point(0).pointMode, 1u);
    overlays->ClearLastTransientItem(GROUP);
    EXPECT_FALSE(Sprite());
    EXPECT_EQ(scene->nodeList->count, nodes);

    overlays->AddAnchor(GROUP, {}, GREEN, 0, 0);
    overlays->DeleteTransientGroup(GROUP);
    EXPECT_FALSE(overlays->GetItemGroup(GROUP));
    EXPECT_EQ(scene->nodeList->count, nodes);
}

TEST_F(Overlays, ArePaintedOnceWithTheNextEvent)
{
    const TestObserver* const observer = TestObserver::Add(host.instance, host.printed);
    const auto paints = [&](auto change) {
        const int before = observer->frames;
        change();
        host->MouseEvent(0, 0, V4E_MOUSE_MOVE);
        host->KeyEvent('a', V4E_KEY_DOWN);
        return observer->frames - before;
    };
    EXPECT_EQ(paints([&] { overlays->AddTransientGroup("other"); }), 0);
    EXPECT_EQ(paints([&] { overlays->ClearLastTransientItem(GROUP); }), 0);
    EXPECT_EQ(paints([&] { overlays->AddText("nobody's", {}, "", 0, 0); }), 0);
    EXPECT_EQ(paints([&] { overlays->AddText(GROUP, {}, "", 0, 0); }), 1);
    EXPECT_EQ(paints([&] { overlays->AddAnchor(GROUP, {}, GREEN, 0, 0); }), 1);
    EXPECT_EQ(paints([&] { overlays->ClearTransientGroup(GROUP); }), 1);
    EXPECT_EQ(paints([&] { overlays->DeleteTransientGroup("nobody's"); }), 1);
}

TEST_F(Overlays, OutliveTheirSprite)
{
    overlays->AddLine(GROUP, {}, {1, 0, 0}, GREEN, 0, 0);
    scene->RemoveChild(scene->lastChild); // a script may do so
    overlays->AddAnchor(GROUP, {}, GREEN, 0, 0);
    EXPECT_EQ(Points(), 1);
    overlays->ClearTransientGroup(GROUP);
    EXPECT_EQ(scene->nodeList->count, nodes);
}

TEST_F(Overlays, DrawLinesAsTheFlagsSay)
{
    const struct {
        int flags;
        uint32_t first, second, start, end;
    } cases[] = {{0, 0, 0, 0, 0}, {0x4, 1, 0, 0, 0}, {0x8, 0, 1, 0, 0}, {0x30, 0, 0, 8, 8}};
    for (const auto& test : cases) {
        overlays->AddLine(GROUP, {}, {1, 0, 0}, GREEN, 0, test.flags);
        EXPECT_EQ(Point(0).pointMode, test.first) << test.flags;
        EXPECT_EQ(Point(1).pointMode, test.second) << test.flags;
        EXPECT_EQ(Line(0).startMarker, test.start) << test.flags;
        EXPECT_EQ(Line(0).endMarker, test.end) << test.flags;
        EXPECT_EQ(Line(0).knots, (std::vector{&Point(0), &Point(1)}));
        overlays->ClearTransientGroup(GROUP);
    }

    // View coordinates become the place in the world that is seen there.
    scene->CreateChild(0, nullptr, nullptr)->SetObject(MakeCube(scene).get());
    scene->PostProcess(nullptr);
    scene->CheckLens(view->GetViewport(), nullptr);
    POINT3D place(0.5f, 0, 0.25f);
    view->GetViewport()->lens->WorldToView(place);
    overlays->AddLine(GROUP, place, place, GREEN, 0, V4E_TRANSIENT_VIEWCOORDINATES);
    EXPECT_LT((Point(0).worldPos - POINT3D(0.5f, 0, 0.25f)).Length(), 1e-3);
}

TEST_F(Overlays, DrawArcsOnTheirCircle)
{
    const struct {
        float radius;
        int parts;
    } cases[] = {{1, 6}, {10, 7}, {1000, 11}};
    for (const auto& [radius, parts] : cases) {
        const POINT3D centre(5, 0, 0);
        overlays->AddArc(GROUP, centre, centre + POINT3D(radius, 0, 0),
                         centre + POINT3D(0, radius, 0), radius, GREEN, 0, 0x30);
        ASSERT_EQ(Sprite()->lines->count, 3);
        EXPECT_EQ(Line(1).knots.size(), size_t(parts) + 1);
        EXPECT_EQ(Points(), parts + 5);
        for (int i = 0; i < Points(); ++i)
            EXPECT_NEAR((Point(i).worldPos - centre).Length() / radius, 1, 1e-5);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(Line(i).startMarker, i == 0 ? 8u : 0u);
            EXPECT_EQ(Line(i).endMarker, i == 2 ? 8u : 0u);
        }
        overlays->ClearTransientGroup(GROUP);
    }
    // The ends don't tell in which plane half a circle lies, but nothing leaves the line.
    overlays->AddArc(GROUP, {0, 5, 0}, {1, 5, 0}, {-1, 5, 0}, 1, GREEN, 0, 0);
    for (int i = 0; i < Points(); ++i)
        EXPECT_EQ(std::abs(Point(i).worldPos.x), 1);
}

TEST_F(Overlays, ShowPicturesOfTheHost)
{
    unsigned char pixels[2 * 3 * 4] = {};
    V4CPixelBuffer buffer{2, 3, 8, pixels};
    char name[] = "ToolToggleUp", taken[] = "snap item";
    host->SetSpriteFromPixelBuffer(name, buffer);
    ASSERT_EQ(scene->nodeList->count, nodes + 1);
    e3_NODE* const node = scene->lastChild;
    auto* const sprite = static_cast<TSPRITE*>(node->CastObject(e3_TYPE_SPRITE));
    ASSERT_TRUE(sprite);
    EXPECT_EQ(sprite->labelSize, POINT2D(2, 3));

    const auto changesView = [&](auto change) {
        bool isDirty = false;
        host->SetParameter(V4E_PARAMETER_VIEWSDIRTY, &isDirty);
        change();
        host->GetParameter(V4E_PARAMETER_VIEWSDIRTY, &isDirty, nullptr);
        return isDirty;
    };
    for (const bool isFirst : {true, false}) {
        EXPECT_EQ(changesView([&] { overlays->PositionPicture2D(name, 0.5f, 0.25f); }), isFirst);
        EXPECT_EQ(sprite->labelPosition, POINT3D(0.5f, 0.25f, 0));
        EXPECT_EQ(changesView([&] { overlays->ShowPicture2D(name, false); }), isFirst);
        EXPECT_FALSE(node->GetParam(e3_PARAM_VISIBLE, 0, e3_VALUE_BOOL));
    }

    buffer.width = 1;
    host->SetSpriteFromPixelBuffer(name, buffer);
    EXPECT_EQ(sprite->labelSize, POINT2D(1, 3));
    EXPECT_EQ(scene->materials->count, materials + 1);

    // A group that holds something else keeps it.
    overlays->AddAnchor(GROUP, {}, GREEN, 0, 0);
    host->SetSpriteFromPixelBuffer(taken, buffer);
    overlays->PositionPicture2D(GROUP, 1, 1);
    overlays->ShowPicture2D(GROUP, false);
    EXPECT_EQ(Points(), 1);

    overlays->ClearTransientGroup(GROUP);
    overlays->DeleteTransientGroup(name);
    EXPECT_EQ(scene->nodeList->count, nodes);
    EXPECT_EQ(scene->materials->count, materials);
}

TEST_F(Overlays, AreSeen)
{
    constexpr int WIDTH = 60, HEIGHT = 40, SIDE = 10;
    constexpr uint32_t RED = 0xFF0000FF;
    ASSERT_TRUE(host->SetViewport(nullptr, 0, 0, WIDTH, HEIGHT, WIDTH, HEIGHT, 0, 0, 0, 0));
    std::vector<uint32_t> frame(WIDTH * HEIGHT);
    const auto look = [&] {
        V4CPixelBuffer buffer{WIDTH, HEIGHT, WIDTH * 4, frame.data()};
        host->CapturePixelBuffer(buffer);
        return std::set<uint32_t>(frame.begin(), frame.end());
    };
    const size_t before = look().size();
    std::vector<uint32_t> red(SIDE * SIDE, 0xFFFF0000);
    V4CPixelBuffer picture{SIDE, SIDE, SIDE * 4, red.data()};
    char name[] = "picture";
    host->SetSpriteFromPixelBuffer(name, picture);
    overlays->PositionPicture2D(name, 0.5f, 0.5f);
    look();
    EXPECT_EQ(frame[25 * WIDTH + 35], RED);
    EXPECT_NE(frame[25 * WIDTH + 25], RED);
    overlays->DeleteTransientGroup(name);
    EXPECT_EQ(look().size(), before);
    overlays->AddLine(GROUP, {-1, 0, 0}, {1, 0, 0}, GREEN, 0, 0);
    EXPECT_TRUE(look().contains(0xFF00FF00));
    std::vector<uint32_t> painted(frame.size());
    V4CPixelBuffer buffer{WIDTH, HEIGHT, WIDTH * 4, painted.data()};
    host->RenderToPixelBuffer(buffer);
    EXPECT_EQ(painted, frame) << "pictures show what the window does";

    e3_HITTEST pick; // hints don't get between the mouse and the model
    pick.flags = e3_HIT_SPRITES;
    pick.x = WIDTH / 2;
    pick.y = HEIGHT / 2;
    EXPECT_FALSE(scene->GetObjectFromPoint(&pick));
}
