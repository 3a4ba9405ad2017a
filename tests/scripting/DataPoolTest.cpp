#include "scripting/DataPool.h"

#include "corelib/QxCore.h"
#include "tests/corelib/Narrow.h"

#include <gtest/gtest.h>

using namespace QxScript;
using QxCore::Variant;

namespace
{

class DataPoolTest : public ::testing::Test
{
protected:
    DataPool pool;
};

TEST_F(DataPoolTest, WholeNumbersLieInTheIdHoweverTheyAreGiven)
{
    EXPECT_EQ(pool.add("0"), integerSymbol(0));
    EXPECT_EQ(pool.add("536870911"), 0x7FFFFFFF);
    EXPECT_EQ(pool.add(7u), integerSymbol(7));
    EXPECT_EQ(pool.add(3.0), integerSymbol(3));
    EXPECT_EQ(pool.add(-0.0), integerSymbol(0));
    EXPECT_EQ(pool.add(Variant(12)), integerSymbol(12));
    for (const char* text :
         {"536870912", "99999999999", "00", "007", "-1", "1.5", "12a", " 1", "+1"})
        EXPECT_FALSE(isIntegerSymbol(pool.add(text))) << text;
}

TEST_F(DataPoolTest, OtherNumbersGoByTheirText)
{
    EXPECT_EQ(pool.add(536870912u), pool.add("536870912"));
    EXPECT_EQ(pool.add(-1.0), pool.add("-1"));
    EXPECT_EQ(pool.add(1.5), pool.add("1.5"));
    EXPECT_EQ(pool.add(1e21), pool.add(Variant(1e21).toString()));
}

TEST_F(DataPoolTest, EqualTextsHaveOneIdAndCapitalsShowInIt)
{
    const int small = pool.add("newName");
    EXPECT_EQ(pool.add(QxCore::String("newName")), small);
    EXPECT_EQ(small, SYM_LAST + 1);
    const int capital = pool.add("NewName");
    EXPECT_EQ(capital, SYMBOL_CAPITAL + small + 1);
    EXPECT_EQ(narrow(pool.getSymbol(capital)), "NewName");
    EXPECT_EQ(narrow(pool.getSymbol(capital & SYMBOL_INDEXMASK)), "NewName");
    EXPECT_TRUE(pool.getSymbol(capital + 1).isEmpty());
}

TEST_F(DataPoolTest, TextsWithAZeroInThemKeepTheirEnds)
{
    for (const unsigned short first : {u'a', u'\0'}) {
        const unsigned short units[] = {first, 0, 'b'};
        QxCore::String text;
        text.add(units, 3);
        const int id = pool.add(text);
        EXPECT_NE(id, pool.add(units));
        EXPECT_TRUE(pool.getSymbol(id) == text);
    }
}

TEST_F(DataPoolTest, ATextThatHasTwoFixedIdsFindsTheLaterOne)
{
    const struct {
        const char* text;
        int id;
    } cases[] = {{"", SYM_EMPTY},       {"+", OP_ADD},         {"-", OP_SUB},
                 {"++", OP_POSTINC},    {"--", OP_POSTDEC},    {"typeof", KW_TYPEOF},
                 {"delete", KW_DELETE}, {"void", KW_VOID},     {"in", KW_IN},
                 {"return", 90},        {"Error", 0x2000008C}, {"instanceof", KW_INSTANCEOF}};
    for (const auto& row : cases)
        EXPECT_EQ(pool.add(row.text), row.id) << row.text;
    EXPECT_EQ(narrow(pool.getSymbol(OP_PREINC)), "++");
}

TEST_F(DataPoolTest, IdsTurnBackIntoValues)
{
    const struct {
        int id;
        Variant value;
    } cases[] = {{KW_TRUE, true},
                 {KW_FALSE, false},
                 {integerSymbol(7), 7},
                 {characterSymbol('+'), "+"},
                 {SYM_LENGTH, "length"}};
    for (const auto& row : cases) {
        Variant value;
        pool.getValue(row.id, value);
        EXPECT_TRUE(value == row.value) << row.id;
    }
    Variant null;
    pool.getValue(KW_NULL, null);
    EXPECT_EQ(null.tag(), QxCore::TYPE_NULL);
    EXPECT_EQ(narrow(pool.getSymbol(integerSymbol(42))), "42");
    EXPECT_EQ(pool.getNumber(pool.add("2.5")), 2.5);
}

TEST_F(DataPoolTest, KnowsWhichTextsAreWholeNumbersOf32Bits)
{
    const struct {
        const char* text;
        bool isNumber, isInteger, isUInteger;
    } cases[] = {{"7", true, true, true},           {"-0", true, true, true},
                 {"2147483647", true, true, true},  {"2147483648", true, false, true},
                 {"4294967295", true, false, true}, {"4294967296", true, false, false},
                 {"01", true, false, false},        {"-5", true, false, false},
                 {"length", false, false, false},   {"12345678901", true, false, false}};
    for (const auto& row : cases) {
        const int id = pool.add(row.text);
        EXPECT_EQ(pool.isNumber(id), row.isNumber) << row.text;
        EXPECT_EQ(pool.isInteger(id), row.isInteger) << row.text;
        EXPECT_EQ(pool.isUInteger(id), row.isUInteger) << row.text;
    }
    EXPECT_EQ(pool.getUInteger(SYM_MINUSZERO), 0u);
    EXPECT_EQ(pool.getUInteger(pool.add("4294967295")), 4294967295u);
}

TEST_F(DataPoolTest, HoldsManyLongTexts)
{
    std::vector<int> ids;
    for (int i = 0; i < 20000; ++i)
        ids.push_back(pool.add(("name" + std::to_string(i)).c_str()));
    const std::string large(100000, 'x');
    const int id = pool.add(large.c_str());
    for (int i = 0; i < 20000; ++i) {
        EXPECT_EQ(narrow(pool.getSymbol(ids[i])), "name" + std::to_string(i));
        EXPECT_EQ(pool.add(("name" + std::to_string(i)).c_str()), ids[i]);
    }
    EXPECT_EQ(narrow(pool.getSymbol(id)), large);
}

} // namespace
