#include "GCore.h"
#include "TestContext.h"

#include <cstring>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

using PICTURE = e3_PTR<TPicture>;

template<class Value> PICTURE NewRow(int bits, std::vector<Value> values)
{
    PICTURE picture(new TPicture);
    const size_t size = values.size() * sizeof(Value);
    EXPECT_TRUE(picture->Create(bits, static_cast<int>(size * 8 / bits), 1));
    memcpy(picture->pixels, values.data(), size);
    return picture;
}

template<class Value> std::vector<Value> Row(TPicture& picture, int y = 0)
{
    const auto* const row = reinterpret_cast<Value*>(picture.GetScanLine(y));
    return {row, row + picture.width * picture.header->bits / 8 / sizeof(Value)};
}

class Progress : public TestContext
{
public:
    void SetProgress(int position, int total, uint32_t) override
    {
        reports.push_back(position < 0 ? -1 : 100 * position / total);
    }
    std::vector<int> reports;
};

} // namespace

TEST(Rescale, AveragesTheCoveredArea)
{
    const struct {
        const char* name;
        std::vector<uint8_t> source;
        int width;
        std::vector<uint8_t> result;
    } cases[] = {
        {"half", {10, 20, 30, 50}, 2, {15, 40}},
        {"a half rounds to even", {10, 11, 11, 12}, 2, {10, 12}},
        {"double", {10, 20}, 4, {10, 10, 20, 20}},
        {"three to two", {0, 30, 60}, 2, {10, 50}},
        {"two to three", {0, 60}, 3, {0, 30, 60}},
        {"the same", {1, 2, 3}, 3, {1, 2, 3}},
    };
    for (const auto& c : cases) {
        const PICTURE source = NewRow<uint8_t>(8, c.source);
        source->CreateGrayScalePalette();
        const PICTURE result(source->Rescale(c.width, 2, e3_RESCALE_GRAY, nullptr));
        EXPECT_EQ(Row<uint8_t>(*result, 0), c.result) << c.name;
        EXPECT_EQ(Row<uint8_t>(*result, 1), c.result) << c.name;
        EXPECT_TRUE(result->IsGrayScale());
    }
}

TEST(Rescale, ChoosesTheFormatOfTheResult)
{
    const PICTURE deep = NewRow<uint16_t>(64, {100, 200, 300, 65535, 301, 200, 100, 65535});
    EXPECT_THAT(Row<uint16_t>(*PICTURE(deep->Rescale(1, 1, e3_RESCALE_KEEPDEPTH, nullptr))),
                ElementsAre(200, 200, 200, 65535));
    EXPECT_THAT(Row<uint8_t>(*PICTURE(deep->Rescale(1, 1, 0, nullptr))), ElementsAre(0, 0, 0, 255));

    const PICTURE floats = NewRow<float>(128, {0, 1, -4, 1, 1, 1, 0, 0});
    EXPECT_THAT(Row<float>(*PICTURE(floats->Rescale(1, 1, e3_RESCALE_KEEPDEPTH, nullptr))),
                ElementsAre(0.5f, 1, -2, 0.5f));

    const PICTURE colors = NewRow<uint8_t>(24, {10, 20, 30, 20, 40, 60});
    EXPECT_THAT(Row<uint8_t>(*PICTURE(colors->Rescale(1, 1, 0, nullptr))), ElementsAre(15, 30, 45));
    EXPECT_THAT(Row<uint8_t>(*PICTURE(colors->obsolete_RescaleToGray(2, 1, 0))),
                ElementsAre(21, 43));
    EXPECT_EQ(colors->Rescale(0, 5, 0, nullptr), nullptr);
    EXPECT_EQ(colors->Rescale(5, -5, 0, nullptr), nullptr);
}

TEST(Rescale, FillsATargetInItsOwnFormat)
{
    const PICTURE source = NewRow<uint8_t>(24, {10, 20, 30, 20, 40, 60});
    const PICTURE target(new TPicture(1, 2, true));
    EXPECT_TRUE(source->RescaleTo(target.get()));
    EXPECT_THAT(Row<uint8_t>(*target, 1), ElementsAre(15, 30, 45, 255));
    EXPECT_FALSE(source->RescaleTo(NewRow<float>(128, {0, 0, 0, 0}).get()));
}

TEST(Rescale, IsTheSameForAnyNumberOfWorkers)
{
    const PICTURE source(new TPicture(301, 203, true));
    for (int i = 0; i < source->stride * source->height; ++i)
        source->pixels[i] = static_cast<uint8_t>(i * 2654435761u >> 20);
    const auto rescale = [&](uint32_t workers) {
        e3SetWorkerCount(workers);
        const PICTURE result(source->Rescale(97, 411, 0, nullptr));
        e3SetWorkerCount(0);
        return std::vector(result->pixels, result->pixels + result->stride * result->height);
    };
    EXPECT_EQ(rescale(1), rescale(7));
}

TEST(Rescale, TellsItsProgressForLargePictures)
{
    const PICTURE tall(new TPicture(1, (1 << 20) + 1, 0));
    tall->Clear(0x010203);
    Progress context;
    const PICTURE result(tall->Rescale(16, 1024, 0, &context));
    EXPECT_EQ(result->GetTexel(15, 0), 0x010203u);
    ASSERT_GT(context.reports.size(), 50u);
    EXPECT_EQ(context.reports.back(), -1);

    context.reports.clear();
    PICTURE(result->Rescale(32, 32, 0, &context));
    EXPECT_THAT(context.reports, IsEmpty());
}
