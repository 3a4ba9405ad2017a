// What is changed when memory ends stays as it was.
#include "TestAllocator.h"

using namespace QxCore;

namespace
{

class OutOfMemory : public AllocatorTest
{
};

TEST_F(OutOfMemory, TextsStay)
{
    const String piece("b"), longer(std::string(500, 'x').c_str());
    const auto check = [](String text, auto change) {
        const String before(text.units());
        failEverywhere([&] { change(text); }, [&] { EXPECT_TRUE(text == before); });
        EXPECT_FALSE(text == before);
    };
    String text("abc");
    text += 'd'; // room for more
    check(text, [&](String& changed) { changed.replace(piece, longer, 0); });
    check(text, [&](String& changed) { changed.replaceAll(piece, longer, 0); });
    check(text, [&](String& changed) { changed.insert(longer, 1); });
    check(text, [&](String& changed) { changed += longer; });
    check(text, [&](String& changed) { changed = "another"; });
    check(text, [&](String& changed) { changed.print("%ls-%ls", text.units(), longer.units()); });
}

} // namespace
