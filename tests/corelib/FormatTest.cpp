#include "Text.h"

#include <gtest/gtest.h>

using namespace QxCore;

namespace
{

template<typename... Args> std::string format(const char* format, Args... args)
{
    return shown(String().print(format, args...));
}

} // namespace

TEST(Formats, WriteIntegers)
{
    EXPECT_EQ(format("%5d|%-5d|%05d", 42, 42, -42), "   42|42   |-0042");
    EXPECT_EQ(format("%x %lx %X", 65537, 65537, 255), "1 10001 FF"); // 16 bits without l
    EXPECT_EQ(format("%+d %+u %+05d", 5, 5, 5), "+5 5 +0005");
    EXPECT_EQ(format("%d %ld %lu %u", INT32_MIN, -1, -1, -1), "-2147483648 -1 4294967295 65535");
    EXPECT_EQ(format("%p|%P", 0x1A, 0xABCDEF12), "      1a|ABCDEF12");
    EXPECT_EQ(format("%lo %b %-05d", 8, 5, 7), "10 101 00007");
    EXPECT_EQ(format("%*d|%.*s", 4, 7, 2, "abc"), "   7|ab");
}

TEST(Formats, WriteTexts)
{
    const auto* const none = static_cast<const unsigned short*>(nullptr);
    EXPECT_EQ(format("%.3s|%ls", "abcdef", none), "abc|(null)");
    EXPECT_EQ(format("%4s|%-4ls|%04s", "ab", String("cd").units(), "e"), "  ab|cd  |   e");
    EXPECT_EQ(format("%c%lc%3c", 'a', 0x20AC, 'b'), "a<20AC>  b");
    EXPECT_EQ(format("100%% %q %5S|%"), "100% q      |");
    EXPECT_EQ(format("caf\xE9"), "caf<E9>");
    String self("%s-");
    self.print(self.units(), "x");
    EXPECT_EQ(shown(self), "x-");
}

TEST(Formats, WriteNumbers)
{
    EXPECT_EQ(format("%f|%.2f|%.20f", 0.5, 2.0, 1.0), "0.500000|2.00|1.00000000000000");
    EXPECT_EQ(format("%.1g|%g|%G", 0.25, 1e-10, 1e-10), "0.25|1e-10|1E-10");
    EXPECT_EQ(format("%10.3e|%-8.1f|%08.1f|%+.0f", 12345.0, 1.5, -1.5, 3.0),
              " 1.234e+04|1.5     |-00001.5|+3");
    // No more than 17 figures of a binary number are shown.
    const double long21 = 123456789012345678901.0;
    EXPECT_EQ(format("%.0f|%.2f", long21, -long21),
              "123456789012345680000|-123456789012345680000.00");
    const long double wide = 2.5L;
    EXPECT_EQ(format("%.1Lf", &wide), "2.5");
    EXPECT_EQ(format("%f", 1e308).length(), 309u + 7);
}

TEST(Formats, HaveRoomForLongFields)
{
    String text;
    text.setup('a', 40000);
    EXPECT_EQ(String().print("%5ls", text.units()).length(), 40000);
    EXPECT_EQ(String().print("%70000d", 1).length(), 70000);
}
