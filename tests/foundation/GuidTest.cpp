#include "ErrorLog.h"
#include "Streams.h"

#include <gmock/gmock.h>

TEST(Guid, HasATextAndAStoredForm)
{
    const e3_GUID guid{0x00010203, 0x0405, 0x0607, {8, 9, 10, 11, 12, 13, 14, 15}};
    char text[39];
    EXPECT_STREQ(guid.ToStr(text), "{00010203-0405-0607-0908-0A0B0C0D0E0F}");
    e3_GUID parsed;
    EXPECT_TRUE(parsed.FromStr(text));
    EXPECT_EQ(parsed, guid);
    EXPECT_TRUE(parsed.FromStr(L"{00010203-0405-0607-0908-0a0b0c0d0e0f")) << "without the end";
    EXPECT_EQ(parsed, guid);
    EXPECT_FALSE(parsed.FromStr("{00010203-0405-0607"));
    EXPECT_FALSE(parsed.FromStr("no guid"));
    EXPECT_TRUE(parsed.IsNull());

    const auto stream = NewMemoryStream();
    guid.Save(stream.get(), 0);
    EXPECT_THAT(Bytes(stream.get()),
                testing::ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15));
    stream->Seek(0, e3_SEEK_START);
    parsed.Load(stream.get());
    EXPECT_EQ(parsed, guid);
}

TEST(Error, ReachesTheSinkOneAtATime)
{
    static int shown;
    shown = 0;
    const E3ERRORSINK previous = e3SetErrorSink([](const char*) {
        ++shown;
        e3Error("reported while the first one is being shown");
    });
    e3Error("%d%%", 5);
    EXPECT_EQ(shown, 1);
    e3SetErrorSink(previous);

    const ErrorLog log;
    e3Error(L"%s of %hs", L"caf\u00E9", "x");
    e3ASSERT("file.cpp", 12, nullptr);
    EXPECT_THAT(log.texts,
                testing::ElementsAre(e3Narrow(L"caf\u00E9 of x"),
                                     "Assertion failed in file file.cpp [12]\nno comment"));
}
