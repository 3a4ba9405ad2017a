#include "GCore.h"

#include <cstring>
#include <gmock/gmock.h>
#include <limits>

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace
{

using PICTURE = e3_PTR<TPicture>;
using BYTES = std::vector<uint8_t>;

PICTURE New(int bits, int width, int height)
{
    PICTURE picture(new TPicture);
    EXPECT_TRUE(picture->Create(bits, width, height));
    return picture;
}

// One row of pixels in memory order.
template<class Value> PICTURE NewRow(int bits, int width, std::initializer_list<Value> values)
{
    PICTURE picture = New(bits, width, 1);
    std::copy(values.begin(), values.end(), reinterpret_cast<Value*>(picture->GetScanLine(0)));
    return picture;
}

// Row 0 in the given format, without padding.
BYTES Converted(TPicture& picture, int bits)
{
    BYTES row(picture.ConvertScanLine(0, bits, nullptr));
    EXPECT_EQ(picture.ConvertScanLine(0, bits, row.data()), picture.width);
    row.resize(picture.width * bits / 8);
    return row;
}

// A block as a host hands it over.
void* NewBlock(uint32_t size, int bits, int width, int height, uint32_t colorsUsed)
{
    void* const block = e3_MEM_Alloc(size, true);
    e3_BITMAPINFOHEADER header;
    header.bits = static_cast<uint16_t>(bits);
    header.width = width;
    header.height = height;
    header.colorsUsed = colorsUsed;
    memcpy(block, &header, sizeof header);
    return block;
}

} // namespace

TEST(Picture, KeepsPaletteAndPaddedRowsInOneBlock)
{
    const PICTURE picture = New(8, 3, 2);
    EXPECT_EQ(e3_MEM_Size(picture->handle), 40u + 1024 + 2 * 4);
    EXPECT_EQ(picture->header->blockSize, 40u + 1024 + 2 * 4);
    EXPECT_EQ(picture->header->colorsUsed, 256u);
    EXPECT_EQ(picture->palette, static_cast<unsigned char*>(picture->handle) + 40);
    EXPECT_EQ(picture->GetScanLine(1), picture->pixels) << "the bottom row comes first";
    EXPECT_EQ(picture->GetScanLine(0), picture->pixels + 4);

    const struct {
        int width, bits, bytes;
    } rows[] = {{3, 24, 12}, {5, 1, 4},   {1, 4, 4},        {32, 15, 64},
                {0, 32, 0},  {-1, 24, 0}, {1 << 30, 128, 0}};
    for (const auto& row : rows)
        EXPECT_EQ(ScanBytes(row.width, row.bits), row.bytes);
}

TEST(Picture, KeepsItsBitmapWhenItCantMakeAnother)
{
    const PICTURE picture = New(24, 4, 4);
    void* const block = picture->handle;
    EXPECT_FALSE(picture->Create(12, 4, 4));
    EXPECT_FALSE(picture->Create(24, -4, 4));
    EXPECT_FALSE(picture->Create(24, 4, -4));
    EXPECT_FALSE(picture->Create(32, 65536, 65536)) << "32 bits would count 0 bytes";
    EXPECT_FALSE(picture->Create(128, std::numeric_limits<int>::max(), 1));
    EXPECT_EQ(picture->handle, block);
    EXPECT_EQ(picture->width, 4);
}

TEST(Picture, StaysKnownToItsUsersWhenItGetsAnotherBitmap)
{
    const PICTURE picture = New(32, 4, 4);
    picture->AddSceneRef();
    picture->stages[3].uses = 2;
    picture->flags |= e3_PICTURE_USEALPHA;
    ASSERT_TRUE(picture->Create(24, 8, 2));
    EXPECT_EQ(picture->flags, 0u);
    EXPECT_EQ(picture->GetUsageInfo(3), 2);
    EXPECT_EQ(picture->ReleaseScene(), 0);
    EXPECT_EQ(picture->GetUsageInfo(26), -1);
    EXPECT_EQ(picture->GetUsageInfo(-1), -1);

    picture->Destroy();
    EXPECT_EQ(picture->header, nullptr);
    EXPECT_EQ(picture->width, 8);
}

TEST(Picture, TakesOnlyBlocksThatHoldTheirBitmap)
{
    const struct {
        const char* name;
        uint32_t size;
        int bits, width, height;
        uint32_t colorsUsed;
        int colorCount; // -1: refused
    } cases[] = {
        {"short palette", 40 + 20 + 4, 4, 3, 1, 5, 5},
        {"two colours always", 40 + 8 + 4, 1, 3, 1, 5, 2},
        {"palette longer than its format", 40 + 64 + 4, 4, 3, 1, 0xFFFFFFF0, 16},
        {"true colour", 40 + 12, 24, 3, 1, 0, 1 << 24},
        {"with alpha", 40 + 12, 32, 3, 1, 0, 1},
        {"cut off", 40 + 11, 24, 3, 1, 0, -1},
        {"no whole header", 39, 24, 0, 0, 0, -1},
        {"upside down", 40 + 12, 24, 3, -1, 0, -1},
        {"huge", 40 + 12, 24, 1 << 30, 1 << 30, 0, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        void* const block =
            NewBlock(std::max(c.size, 40u), c.bits, c.width, c.height, c.colorsUsed);
        const PICTURE picture(
            PictureFromHandle(c.size < 40 ? e3_MEM_Resize(block, c.size) : block));
        EXPECT_EQ(picture ? picture->colorCount : -1, c.colorCount);
    }
}

TEST(Picture, LiesOverMemoryOfItsCaller)
{
    struct {
        e3_BITMAPINFOHEADER header;
        uint8_t palette[256][4] = {};
    } image;
    image.header.bits = 8;
    image.header.width = 2;
    image.header.height = 2;
    image.palette[7][2] = 99;
    unsigned char rows[] = {0, 0, 0, 0, 7, 0, 0, 0};
    const PICTURE picture(new TPicture(&image.header, rows));
    EXPECT_EQ(picture->handle, nullptr);
    EXPECT_EQ(picture->GetScanLine(0), rows + 4);
    EXPECT_EQ(picture->GetTexel(0, 1), 99u);
}

TEST(Picture, ConvertsRowsFromEveryFormat)
{
    const struct {
        const char* name;
        PICTURE picture;
        BYTES trueColor, withAlpha, gray;
    } cases[] = {
        {"15 bits",
         NewRow<uint16_t>(15, 2, {0x7FFF, 0x001F}),
         {248, 248, 248, 248, 0, 0},
         {248, 248, 248, 255, 248, 0, 0, 255},
         {248, 28}},
        {"16 bits", NewRow<uint16_t>(16, 1, {0x7C00}), {0, 0, 248}, {0, 0, 248, 255}, {74}},
        {"24 bits",
         NewRow<uint8_t>(24, 2, {10, 200, 30, 77, 77, 77}),
         {10, 200, 30, 77, 77, 77},
         {10, 200, 30, 255, 77, 77, 77, 255},
         {127, 77}},
        {"32 bits", NewRow<uint8_t>(32, 1, {1, 2, 3, 4}), {1, 2, 3}, {1, 2, 3, 4}, {2}},
        {"48 bits",
         NewRow<uint16_t>(48, 1, {0x1FF, 0x200, 0xFFFF}),
         {1, 2, 255},
         {1, 2, 255, 255},
         {77}},
        {"64 bits",
         NewRow<uint16_t>(64, 1, {0x1FF, 0x200, 0xFFFF, 0x8000}),
         {1, 2, 255},
         {1, 2, 255, 128},
         {77}},
        {"floats",
         NewRow<float>(128, 2, {0.5f, -0.1f, 1.5f, 0.25f, NAN, INFINITY, 0, 1}),
         {127, 0, 255, 0, 255, 0},
         {127, 0, 255, 63, 0, 255, 0, 255},
         {113, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(Converted(*c.picture, 24), c.trueColor);
        EXPECT_EQ(Converted(*c.picture, 32), c.withAlpha);
        EXPECT_EQ(Converted(*c.picture, 8), c.gray);
    }
}

TEST(Picture, ReadsPalettesOfEveryLength)
{
    const struct {
        int bits;
        uint8_t row;
        int second; // the index of the second pixel
    } cases[] = {{1, 0b01000000, 1}, {4, 0x05, 5}, {8, 0, 0}};
    for (const auto& c : cases) {
        const PICTURE picture = NewRow<uint8_t>(c.bits, 2, {c.row});
        for (int i = 0; i < picture->colorCount; ++i) {
            const uint8_t entry[] = {static_cast<uint8_t>(i + 1), 2, 3, 9};
            memcpy(picture->palette + 4 * i, entry, 4);
        }
        const uint8_t blue = static_cast<uint8_t>(c.second + 1);
        const uint8_t alpha = c.bits == 1 ? 9 : blue;
        EXPECT_THAT(Converted(*picture, 24), ElementsAre(1, 2, 3, blue, 2, 3));
        EXPECT_EQ(Converted(*picture, 32)[7], alpha);
        picture->colorCount = 1;
        EXPECT_EQ(Converted(*picture, 24)[3], c.second ? 0 : 1)
            << "behind a short palette is black";
    }
}

TEST(Picture, MapsItsFloatRangeToBytes)
{
    const PICTURE picture = NewRow<float>(128, 1, {3, 2, 4, 5});
    picture->rangeMin = 2;
    picture->rangeMax = 4;
    EXPECT_THAT(Converted(*picture, 32), ElementsAre(127, 0, 255, 255));
    picture->rangeMax = 2; // an empty range counts as one of length 1
    EXPECT_THAT(Converted(*picture, 32), ElementsAre(255, 0, 255, 255));
}

TEST(Picture, ConvertsWhole)
{
    const PICTURE picture = New(24, 3, 2);
    picture->GetScanLine(1)[4] = 255; // green of the middle pixel below
    for (const int bits : {8, 24, 32, 128}) {
        const PICTURE copy(picture->Convert(bits));
        ASSERT_EQ(copy->header->bits, bits);
        EXPECT_EQ(copy->GetTexel(0, 0), 0u);
        EXPECT_EQ(copy->GetTexel(1, 0), bits == 8 ? 0x959595u : 0xFF00u) << bits;
        EXPECT_EQ(copy->GetTexel(1, 1), 0u);
    }
    EXPECT_EQ(picture->Convert(16), nullptr);
    EXPECT_EQ(PICTURE(new TPicture)->Convert(24), nullptr);

    const PICTURE deep = NewRow<uint16_t>(64, 1, {65025, 0, 0, 65025 / 5});
    const PICTURE floats(deep->Convert(128));
    const auto* const pixel = reinterpret_cast<float*>(floats->pixels);
    EXPECT_FLOAT_EQ(pixel[0], 1);
    EXPECT_FLOAT_EQ(pixel[3], 0.2f);
}

TEST(Picture, KeepsOneConvertedCopy)
{
    const PICTURE picture = New(64, 2, 2);
    const PICTURE own(picture->CheckCache(false));
    EXPECT_EQ(own->header->bits, 24);
    picture->flags |= e3_PICTURE_USEALPHA;
    TPicture* const kept = picture->CheckCache(true);
    EXPECT_EQ(kept->header->bits, 32);
    EXPECT_EQ(picture->CheckCache(true), kept);
    EXPECT_EQ(PICTURE(picture->CheckCache(false)).get(), kept);
    picture->CheckBitCount(e3_PICTURECHECK_RUN);
    EXPECT_EQ(picture->converted, nullptr);
}

TEST(Picture, TellsWhetherItsAlphaSaysAnything)
{
    const struct {
        const char* name;
        uint8_t first, second;
        bool valid;
        uint32_t tested;
        bool used; // after loading
    } cases[] = {
        {"noise", 5, 5, false, e3_PICTURE_ALPHAEMPTY, false},
        {"a mask", 5, 11, true, e3_PICTURE_ALPHAVALID, true},
        {"opaque", 255, 255, false, e3_PICTURE_ALPHAFULL, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const PICTURE picture = NewRow<uint8_t>(32, 2, {0, 0, 0, c.first, 0, 0, 0, c.second});
        EXPECT_EQ(picture->IsAlphaChannelValid(), c.valid);
        EXPECT_EQ(picture->flags & e3_PICTURE_ALPHATESTED, c.tested);
        EXPECT_EQ(picture->IsAlphaChannelValid(), c.valid) << "from memory";
        picture->CheckBitCount(e3_PICTURECHECK_RUN | e3_PICTURECHECK_ALPHA);
        EXPECT_EQ((picture->flags & e3_PICTURE_USEALPHA) != 0, c.used);
    }
}

TEST(Picture, IsFilledWithAColour)
{
    const PICTURE picture = New(32, 2, 3);
    EXPECT_FALSE(picture->IsAlphaChannelValid());
    EXPECT_TRUE(picture->Clear(0x80FF0000));
    EXPECT_TRUE(picture->IsAlphaChannelValid());
    for (int y = 0; y < 3; ++y)
        EXPECT_THAT(std::vector(picture->GetScanLine(y), picture->GetScanLine(y) + 8),
                    ElementsAre(255, 0, 0, 128, 255, 0, 0, 128));
    EXPECT_FALSE(New(8, 2, 2)->Clear(0));
    EXPECT_FALSE(New(24, 0, 2)->Clear(0));
}

TEST(Picture, CopiesSelectedChannels)
{
    const PICTURE picture = NewRow<uint8_t>(32, 1, {100, 110, 200, 128});
    const struct {
        int channels;
        std::array<uint8_t, 3> color;
    } cases[] = {
        {7, {100, 110, 200}}, {e3_CHANNEL_RED, {0, 0, 200}}, {9, {0, 0, 100}},
        {8, {128, 128, 128}}, {15, {50, 55, 100}},
    };
    for (const auto& c : cases) {
        const PICTURE copy(picture->CopyChannels(c.channels));
        EXPECT_THAT(std::vector(copy->pixels, copy->pixels + 3), ElementsAreArray(c.color))
            << c.channels;
    }
}

TEST(Picture, KnowsGrayPalettes)
{
    for (const int bits : {1, 4, 8}) {
        const PICTURE picture = New(bits, 1, 1);
        EXPECT_FALSE(picture->IsGrayScale());
        EXPECT_TRUE(picture->CreateGrayScalePalette());
        EXPECT_TRUE(picture->IsGrayScale());
        picture->palette[4] ^= 1;
        EXPECT_FALSE(picture->IsGrayScale());
    }
    const PICTURE inverted = New(1, 1, 1);
    memset(inverted->palette, 255, 3);
    EXPECT_TRUE(inverted->IsGrayScale());
    EXPECT_FALSE(New(24, 1, 1)->CreateGrayScalePalette());
    const PICTURE gone = New(8, 1, 1);
    gone->Destroy();
    EXPECT_FALSE(gone->CreateGrayScalePalette());
}
