// Pictures of a red view in the host's memory.
#include "GCore.h"
#include "Rendering/V4CZQRenderContext.h"
#include "TestControl.h"
#include "TestHost.h"
#include "V4CTeruInstance.h"
#include "VirtualDisplay.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <vector>

namespace
{

constexpr int VIEWWIDTH = 60, VIEWHEIGHT = 40;
constexpr uint32_t RED = 0xFF0000FF, UNTOUCHED = 0xABABABAB;

class PixelBuffer : public testing::TestWithParam<bool>
{
protected:
    void SetUp() override
    {
        ASSERT_TRUE(host->SetViewport(nullptr, 0, 0, VIEWWIDTH, VIEWHEIGHT, 1, 1, 0, 0, 0, 0));
        TSCENE3D* const scene =
            static_cast<V4CTeruInstance*>(host.instance)->GetRenderContext()->GetScene();
        scene->SetColor(SCENE_COLOR_BACKGROUND, 0x0000FF);
        scene->SetColor(SCENE_COLOR_GRADIENT, 0x0000FF);
    }
    bool IsCaptured() const { return GetParam(); } // else the view is rendered at the buffer's size
    void Fill(V4CPixelBuffer buffer)
    {
        if (IsCaptured())
            host->CapturePixelBuffer(buffer);
        else
            host->RenderToPixelBuffer(buffer);
    }

    const bool hasDisplay = VirtualDisplay::Open();
    TestHost host;
};

INSTANTIATE_TEST_SUITE_P(Both, PixelBuffer, testing::Bool());

TEST_P(PixelBuffer, GetsWhatItHasRoomFor)
{
    const struct {
        int width, height, row; // in pixels; a negative row goes up in memory
    } cases[] = {{10, 8, 10}, {10, 8, 13}, {10, 8, -13}, {100, 50, 100}};
    for (const auto& [width, height, row] : cases) {
        SCOPED_TRACE(std::to_string(width) + " " + std::to_string(row));
        const int stride = std::abs(row);
        std::vector<uint32_t> pixels(size_t(stride) * height, UNTOUCHED);
        uint32_t* const first = row > 0 ? pixels.data() : &pixels[size_t(stride) * (height - 1)];
        Fill({width, height, row * 4, first});
        const int shownWidth = IsCaptured() ? std::min(width, VIEWWIDTH) : width;
        const int shownHeight = IsCaptured() ? std::min(height, VIEWHEIGHT) : height;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < stride; ++x)
                ASSERT_EQ(first[y * row + x], x < shownWidth && y < shownHeight ? RED : UNTOUCHED)
                    << x << " " << y;
    }
}

TEST_P(PixelBuffer, IsLeftAloneWhenItMakesNoSense)
{
    std::vector<uint32_t> pixels(100, UNTOUCHED);
    for (const V4CPixelBuffer& buffer :
         {V4CPixelBuffer{10, 10, 40, nullptr}, V4CPixelBuffer{0, 10, 40, pixels.data()},
          V4CPixelBuffer{10, -1, 40, pixels.data()}, V4CPixelBuffer{10, 10, 39, pixels.data()}})
        Fill(buffer);
    EXPECT_EQ(std::count(pixels.begin(), pixels.end(), UNTOUCHED), 100);
}

// The host may have closed its window.
TEST_P(PixelBuffer, NeedsNoWindowToBeRendered)
{
    static_cast<V4CTeruInstance*>(host.instance)->GetRenderContext()->CloseWindow();
    std::vector<uint32_t> pixels(100, UNTOUCHED);
    Fill({10, 10, 40, pixels.data()});
    EXPECT_EQ(pixels[55], IsCaptured() ? UNTOUCHED : RED);
}

TEST_P(PixelBuffer, ShowsWhatMovesWhereItIsNow)
{
    TSCENE3D* const scene =
        static_cast<V4CTeruInstance*>(host.instance)->GetRenderContext()->GetScene();
    const e3_PTR<TestControl> move(new TestControl);
    move->AddRef();
    e3_NODE* const node = scene->CreateChild(0, nullptr, nullptr);
    ASSERT_TRUE(node->AddController(move));
    std::vector<uint32_t> pixels(100);
    Fill({10, 10, 40, pixels.data()});
    EXPECT_EQ(move->animated, IsCaptured() ? nullptr : node);
}

} // namespace
