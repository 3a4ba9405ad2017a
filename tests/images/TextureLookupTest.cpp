/*
 * Checks how TPicture turns texture coordinates into pixels, colours and slopes. A small grid
 * whose red value tells the column and row of each pixel shows which pixels a lookup has used. The
 * lookup record carries the coordinates and flags in and the colour and alpha out, so tests may
 * use one again for the next call.
 */
#include "GCore.h"

#include <cmath>
#include <cstring>
#include <gmock/gmock.h>

namespace
{

constexpr uint8_t REPEAT = e3_GETPIXEL_REPEATU | e3_GETPIXEL_REPEATV;

e3_GETPIXEL At(float u, float v, int flags = 0)
{
    e3_GETPIXEL lookup;
    lookup.u = u;
    lookup.v = v;
    lookup.flags = static_cast<uint8_t>(flags);
    return lookup;
}

// The red of pixel (x, y) is 10 x + y, rows from the bottom; alpha, if any, is 51 x.
e3_PTR<TPicture> NewGrid(int bits)
{
    e3_PTR<TPicture> picture(new TPicture(4, 4, bits == 32));
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 4; ++x) {
            // Scan lines count from the top, hence 3 - y. Within a pixel red is the third byte and
            // alpha the fourth.
            unsigned char* const pixel = picture->GetScanLine(3 - y) + x * bits / 8;
            pixel[2] = static_cast<uint8_t>(10 * x + y);
            if (bits == 32)
                pixel[3] = static_cast<uint8_t>(51 * x);
        }
    return picture;
}

} // namespace

TEST(TextureLookup, FindsTheNearestPixel)
{
    // Coordinates are scaled by 3, the last index, and rounded: 0.5 gives 1.5 and so pixel 2, and
    // -0.25 repeats as 0.75, which gives 2.25 and pixel 2 again. The value 1 is already outside.
    // Repeating does not help numbers that are not finite.
    const struct {
        const char* name;
        e3_GETPIXEL lookup;
        int red; // -1: off the picture
    } cases[] = {
        {"the middle", At(0.5f, 0.5f), 22},
        {"bottom left", At(0, 0), 0},
        {"top right", At(0.999f, 0.999f), 33},
        {"beyond the right side", At(1, 0), -1},
        {"repeated", At(1, 0, REPEAT), 0},
        {"left of the left side", At(-0.25f, 0), -1},
        {"repeated to the left", At(-0.25f, 0, REPEAT), 20},
        {"a hair left of it", At(-1e-12f, 0, REPEAT), 0},
        {"not a number", At(NAN, 0, REPEAT), -1},
        {"infinite", At(0, INFINITY, REPEAT), -1},
    };
    const auto picture = NewGrid(24);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        e3_GETPIXEL lookup = c.lookup;
        const bool found = picture->GetPixel(lookup);
        EXPECT_EQ(found ? std::lround(lookup.color.x * 255) : -1, c.red);
    }
    e3_GETPIXEL lookup = At(0, 0);
    EXPECT_FALSE(e3_PTR<TPicture>(new TPicture)->GetPixel(lookup)) << "without a bitmap";
}

TEST(TextureLookup, BlendsFourPixels)
{
    e3_GETPIXEL lookup = At(0.5f, 0.5f, e3_GETPIXEL_BILINEAR);
    EXPECT_TRUE(NewGrid(32)->GetPixel(lookup));
    // The sample lies at (1.5, 1.5), midway between four pixels: 10 * 1.5 + 1.5 = 16.5, and 51 *
    // 1.5 = 76.5 for alpha.
    EXPECT_NEAR(lookup.color.x * 255, 16.5, 1e-4);
    EXPECT_NEAR(lookup.alpha * 255, 76.5, 1e-4);
    EXPECT_TRUE(NewGrid(24)->GetPixel(lookup));
    // The record still holds the alpha of the lookup before; a picture without alpha must
    // overwrite it with 1.
    EXPECT_EQ(lookup.alpha, 1);

    int x0, y0, x1, y1;
    lookup = At(0.999f, 0, e3_GETPIXEL_BILINEAR);
    EXPECT_TRUE(NewGrid(24)->MapPoint(lookup, x0, y0, x1, y1));
    EXPECT_EQ(x0, 2);
    EXPECT_EQ(x1, 3);
    // 0.999 * 3 = 2.997, so the right pixel has nearly all the weight.
    EXPECT_NEAR(lookup.fx, 0.997, 1e-4);
}

TEST(TextureLookup, GivesTheSlopeOfBrightness)
{
    const auto picture = NewGrid(24);
    e3_GETPIXEL lookup = At(0, 0, e3_GETPIXEL_BILINEAR);
    EXPECT_TRUE(picture->GetBumpPixel(lookup));
    // Red grows by 10 per column and by 1 per row, and counts 0.299 towards brightness. The 0.75
    // fits a step of a quarter of the picture, 3 / 4 of the way to the next pixel.
    EXPECT_NEAR(lookup.color.x, 0.75 * 10 / 255 * 0.299, 1e-6);
    EXPECT_NEAR(lookup.color.y, 0.75 * 1 / 255 * 0.299, 1e-6);

    picture->Clear(0x123456);
    // An even picture has no slope. False comes with both values set to zero, not left from the
    // call before.
    EXPECT_FALSE(picture->GetBumpPixel(lookup));
    EXPECT_EQ(lookup.color.x, 0);
    EXPECT_EQ(lookup.color.y, 0);
}

TEST(TextureLookup, ReadsEveryFormat)
{
    // Whole-number formats are scaled to a range up to 1, so 51 of 255 gives 0.2, and formats
    // without alpha report 1. The 128-bit format holds floats, which pass through unclamped, here
    // as 2 and -1.
    const struct {
        int bits;
        std::vector<uint8_t> pixel;
        float red, alpha;
    } cases[] = {
        {16, {0xFF, 0x7F}, 0.96875f, 1},
        {24, {0, 0, 51}, 0.2f, 1},
        {32, {0, 0, 51, 102}, 0.2f, 0.4f},
        {48, {0, 0, 0, 0, 51, 51}, 0.2f, 1},
        {64, {0, 0, 0, 0, 51, 51, 102, 102}, 0.2f, 0.4f},
        {128, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x40, 0, 0, 0x80, 0xBF}, 2, -1},
    };
    for (const auto& c : cases) {
        const e3_PTR<TPicture> picture(new TPicture);
        ASSERT_TRUE(picture->Create(c.bits, 1, 1));
        // The picture is a single pixel, so the bytes of the case fill it exactly.
        memcpy(picture->pixels, c.pixel.data(), c.pixel.size());
        e3_GETPIXEL lookup = At(0, 0);
        EXPECT_TRUE(picture->GetPixel(lookup));
        EXPECT_FLOAT_EQ(lookup.color.x, c.red) << c.bits;
        EXPECT_FLOAT_EQ(lookup.alpha, c.alpha) << c.bits;
    }
}

TEST(TextureLookup, SetsPixelsFromTheTop)
{
    const auto picture = NewGrid(24);
    picture->_SetPixel(1, 0, 0x010203);
    // GetTexel counts rows from the bottom, so the top row of four is row 3 there.
    EXPECT_EQ(picture->GetTexel(1, 3), 0x010203u);
    EXPECT_EQ(picture->GetTexel(0, 0), 0u);
}
