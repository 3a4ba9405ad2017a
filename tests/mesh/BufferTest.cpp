#include "ErrorLog.h"

#include <cmath>
#include <gmock/gmock.h>

namespace
{

e3_PTR<e3_VBUFFER> Buffer(uint16_t elemsize, uint32_t flags, uint32_t count = 0)
{
    auto buffer = e3Take(e3_VBUFFER::Create());
    buffer->elemsize = elemsize;
    buffer->flags = flags;
    buffer->SetSize(count);
    return buffer;
}

// Points on the x axis, 1000 apart.
e3_PTR<e3_VBUFFER> Points(float shift)
{
    auto buffer = Buffer(sizeof(POINT3D), e3_ITEMFLAG_FLOATS, 2);
    auto* const points = static_cast<POINT3D*>(buffer->data);
    points[0] = {shift, 0, 0};
    points[1] = {1000 + shift, 0.5f, 0};
    return buffer;
}

e3_PTR<e3_VBUFFER> Lists(uint32_t* first, uint16_t size)
{
    auto buffer = Buffer(sizeof(e3_FACE), e3_ITEMFLAG_LISTS, 2);
    buffer->fixedsize = size;
    static_cast<e3_FACE*>(buffer->data)[0] = first;
    return buffer;
}

} // namespace

TEST(Buffer, GrowsWithZerosAndShrinksToNothing)
{
    const auto buffer = Buffer(4, 0);
    EXPECT_EQ(buffer->SetSize(0), 0);
    EXPECT_EQ(buffer->SetSize(2), 1);
    static_cast<uint32_t*>(buffer->data)[1] = 7;
    EXPECT_EQ(buffer->SetSize(2), 0);
    EXPECT_EQ(buffer->SetSize(4), 1);
    EXPECT_THAT(std::span(static_cast<uint32_t*>(buffer->data), 4),
                testing::ElementsAre(0, 7, 0, 0));
    EXPECT_EQ(buffer->SetSize(0), 1);
    EXPECT_EQ(buffer->data, nullptr);
}

// The number of bytes doesn't fit 32 bits.
TEST(Buffer, RefusesMoreThanTwoGigabytes)
{
    const auto buffer = Buffer(12, 0, 10);
    EXPECT_EQ(buffer->SetSize(0x15555556), E3_OUTOFMEMORY);
    EXPECT_EQ(buffer->count, 0u);
    EXPECT_EQ(buffer->data, nullptr);
    EXPECT_EQ(buffer->SetSize(10), 1);
}

TEST(Buffer, ReportsThatItEndsWhileInUse)
{
    const ErrorLog log;
    auto buffer = Buffer(4, 0);
    buffer->users = 1;
    buffer = nullptr;
    EXPECT_THAT(log.texts, testing::ElementsAre(testing::HasSubstr("Assertion failed in file E3GCVBuffer.cpp")));
}

TEST(Buffer, ComparesFloatsByTheirExtent)
{
    EXPECT_TRUE(Points(0)->Compare(Points(0.05f).get()));
    EXPECT_FALSE(Points(0)->Compare(Points(0.2f).get()));
    const auto moved = Points(0);
    static_cast<POINT3D*>(moved->data)[1].y += 0.0002f; // the y axis spans only half a unit
    EXPECT_FALSE(Points(0)->Compare(moved));
}

TEST(Buffer, TakesNoDamagedFloatsForHealthyOnes)
{
    for (const float broken : {NAN, INFINITY, -INFINITY})
        for (const int point : {0, 1}) {
            const auto damaged = Points(0);
            static_cast<POINT3D*>(damaged->data)[point].x = broken;
            EXPECT_FALSE(Points(0)->Compare(damaged)) << broken << " at " << point;
            EXPECT_FALSE(damaged->Compare(Points(0).get())) << broken << " at " << point;
        }
}

TEST(Buffer, ComparesWordsAndKinds)
{
    const auto words = Buffer(4, 0, 3);
    EXPECT_TRUE(words->Compare(Buffer(4, 0, 3).get()));
    EXPECT_FALSE(words->Compare(Buffer(4, 0, 2).get()));
    EXPECT_FALSE(words->Compare(Buffer(2, 0, 3).get()));
    EXPECT_FALSE(words->Compare(Buffer(4, e3_ITEMFLAG_FLOATS, 3).get()));
    EXPECT_TRUE(Buffer(4, 0)->Compare(Buffer(4, 0).get()));
    static_cast<uint32_t*>(words->data)[2] = 1;
    EXPECT_FALSE(words->Compare(Buffer(4, 0, 3).get()));
}

TEST(Buffer, ComparesListsCornerByCorner)
{
    uint32_t a[] = {1, 2, 3};
    uint32_t b[] = {1, 2, 3};
    uint32_t c[] = {1, 2, 4};
    EXPECT_TRUE(Lists(a, 3)->Compare(Lists(b, 3).get()));
    EXPECT_FALSE(Lists(a, 3)->Compare(Lists(c, 3).get()));
    EXPECT_FALSE(Lists(a, 2)->Compare(Lists(b, 3).get()));
    EXPECT_FALSE(Lists(a, 3)->Compare(Lists(nullptr, 3).get()));
    EXPECT_FALSE(Lists(a, 0)->Compare(Lists(nullptr, 0).get())); // empty is not missing

    const auto sizes = Buffer(2, 0, 2);
    const auto sized = Lists(a, 0);
    sized->sizebuffer = sizes;
    EXPECT_FALSE(sized->Compare(Lists(a, 0).get()));
    static_cast<uint16_t*>(sizes->data)[0] = 2;
    const auto other = Lists(c, 0);
    other->sizebuffer = sizes;
    EXPECT_TRUE(sized->Compare(other)); // the third corner belongs to neither
}
