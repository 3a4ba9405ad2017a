#include "corelib/QxCore.h"
#include "Narrow.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <memory>

using namespace QxCore;

namespace
{

const LivePropertyInfo rows[] = {
    {"set", 15, 0x10065, "undefined,x:number"},
    {"set", 16, 0x10065, "undefined,array:Array"},
    {"set3", 16, 0x10065, "undefined,x:number,y:number,z:number"},
    {"x", 1, 0x10062, "number"},
    {"length", 2, 0x10061, "number"},
    {"plain", 3, 0x2, nullptr},
    {"other", 4, 0x20002, nullptr},
    {"maker", 5, 0x85, nullptr},
    {"exotic", 6, 0x04000003, nullptr},
    {},
};

// "id kind" or "none".
std::string find(const LivePropertyManager& table, const char* name, int mask)
{
    int id = -1;
    InfoType type = INFO_HIDDEN;
    const int code = table.getIDForName(name, id, type, mask);
    if (code == ERR_UNDEFINED && id == 0 && type == INFO_UNKNOWN)
        return "none";
    return code ? "bad" : std::to_string(id) + " " + std::to_string(type);
}

std::string nameOf(const LivePropertyManager& table, int id, int mask)
{
    String name("before");
    const int code = table.getNameForID(id, name, mask);
    return code ? std::string("(").append(narrow(name)).append(")") : narrow(name);
}

std::vector<int> list(const LivePropertyManager& table, unsigned mask)
{
    SimpleArray ids;
    ids.append(99);
    EXPECT_EQ(table.enumerate(ids, mask), 0);
    std::vector<int> out;
    for (int i = 1; i < ids.size(); ++i)
        out.push_back(static_cast<int>(ids[i]));
    return out;
}

TEST(PropertyTables, AnswerAlikeBeforeAndAfterAMemberIsRegistered)
{
    LivePropertyManager table(rows);
    for (const bool hashed : {false, true}) {
        SCOPED_TRACE(hashed);
        if (hashed)
            table.registerProperty("late", 100, 0x10062, "string");
        EXPECT_EQ(find(table, "x", LANGUAGE_SCRIPT), "1 2");
        EXPECT_EQ(find(table, "X", LANGUAGE_SCRIPT), "none");
        EXPECT_EQ(find(table, "length", 0x70000), "2 1");
        EXPECT_EQ(find(table, "plain", LANGUAGE_SCRIPT), "3 2");
        EXPECT_EQ(find(table, "PLAIN", SELECT_IGNORECASE), "3 2");
        EXPECT_EQ(find(table, "PLAIN", SELECT_IGNORECASE | LANGUAGE_SCRIPT), "none");
        EXPECT_EQ(find(table, "other", LANGUAGE_SCRIPT), "none");
        EXPECT_EQ(find(table, "", LANGUAGE_SCRIPT), "none");

        EXPECT_EQ(nameOf(table, 2, LANGUAGE_SCRIPT), "length");
        EXPECT_EQ(nameOf(table, 4, LANGUAGE_SCRIPT), "()");
        EXPECT_EQ(nameOf(table, 77, LANGUAGE_SCRIPT), "()");

        EXPECT_EQ(table.getType(4), INFO_READWRITE);
        EXPECT_EQ(table.getType(6), INFO_CREATEONLY);
        EXPECT_EQ(table.getType(77), INFO_UNKNOWN);

        const auto member = InterfacePtr<ServiceInfo>::own(table.getServiceInfo(16, 0x70000));
        ASSERT_TRUE(member);
        EXPECT_EQ(member->getType(), INFO_METHOD);
        EXPECT_EQ(member->getParamCount(), 1);
        EXPECT_EQ(table.getServiceInfo(4, LANGUAGE_SCRIPT), nullptr);
        EXPECT_EQ(table.getServiceInfo(77, LANGUAGE_SCRIPT), nullptr);
    }
    EXPECT_EQ(find(table, "late", LANGUAGE_SCRIPT), "100 2");
}

TEST(PropertyTables, ListWhatTheMaskSelects)
{
    LivePropertyManager table(rows);
    const struct {
        unsigned mask;
        std::vector<int> expected;
    } cases[] = {
        {0x88010000, {15, 16, 16, 1, 2}},
        {0x08010000, {15, 16, 16, 1, 2}}, // whatever their kind
        {0x60010000, {3}},
        {0xE8000000, {3}},
        {0x20020000, {3, 4}},
        {0x90010000, {5}},
        {0x04000000, {6}},
    };
    for (const auto& row : cases)
        EXPECT_EQ(list(table, row.mask), row.expected) << std::hex << row.mask;

    table.registerProperty(nullptr, 100, 0x10085, nullptr);
    std::vector<int> ids = list(table, 0x88010000);
    std::sort(ids.begin(), ids.end());
    EXPECT_EQ(ids, (std::vector<int>{1, 2, 15, 16}));
}

TEST(PropertyTables, OfOneNameShowTheFirstRowThatTheMaskMaySee)
{
    const LivePropertyInfo overloads[] = {{"set", 1, 0x20005, nullptr},
                                          {"set", 2, 0x10005, nullptr},
                                          {"set", 3, 0x10005, nullptr},
                                          {}};
    const LivePropertyManager table(overloads);
    EXPECT_EQ(find(table, "set", 0x10000), "2 5");
    EXPECT_EQ(find(table, "set", 0x70000), "1 5");
    EXPECT_EQ(find(table, "set", 0), "none");
}

TEST(PropertyTables, KeepTheFirstKindOfAnIdAndTheLastIdOfAName)
{
    LivePropertyManager table;
    EXPECT_EQ(find(table, "a", LANGUAGE_SCRIPT), "none");
    table.registerProperty("a", 7, 0x10061, "number");
    table.registerProperty("b", 7, 0x20062, "string");
    EXPECT_EQ(find(table, "a", 0), "7 1");
    EXPECT_EQ(find(table, "b", 0x20000), "7 1");
    const auto member = InterfacePtr<ServiceInfo>::own(table.getServiceInfo(7, 0x20000));
    EXPECT_EQ(member->getTypeInfo()->getDataType(), TYPE_NUMBER);

    table.registerProperty("a", 8, 0x10062, nullptr);
    EXPECT_EQ(find(table, "a", LANGUAGE_SCRIPT), "8 2");

    table.registerProperties(rows);
    EXPECT_EQ(find(table, "x", LANGUAGE_SCRIPT), "1 2");
    EXPECT_EQ(find(table, "a", LANGUAGE_SCRIPT), "8 2");
}

TEST(PropertyTables, KnowWhetherTheyHoldOperators)
{
    const LivePropertyInfo adding[] = {{"+", OPERATOR_ADD, 0x65, nullptr}, {}};
    const LivePropertyInfo beyond[] = {{"?", OPERATOR_BITXOR + 1, 0x65, nullptr}, {}};
    EXPECT_FALSE(LivePropertyManager().hasOperators());
    EXPECT_TRUE(LivePropertyManager(adding).hasOperators());
    LivePropertyManager table(beyond);
    EXPECT_FALSE(table.hasOperators());
    table.registerProperty(adding[0]);
    EXPECT_TRUE(table.hasOperators());

    LivePropertyManager exchanged;
    exchanged.registerProperties(adding);
    exchanged.registerProperty("late", 1, INFO_READWRITE, nullptr);
    EXPECT_TRUE(exchanged.hasOperators());
}

TEST(PropertyTables, MayUseTheMemoryOfAnEarlierTable)
{
    LivePropertyInfo table[] = {{"a", 1, 2, nullptr}, {}};
    auto manager = std::make_unique<LivePropertyManager>(table);
    EXPECT_EQ(find(*manager, "a", 0), "1 2");
    manager->registerProperties(rows);
    EXPECT_EQ(find(*manager, "x", LANGUAGE_SCRIPT), "1 2");
    table[0] = {"b", 2, 1, nullptr};
    manager = std::make_unique<LivePropertyManager>(table);
    EXPECT_EQ(find(*manager, "a", 0), "none");
    EXPECT_EQ(find(*manager, "b", 0), "2 1");
}

TEST(DynamicProperties, ThatAreReadOnlyTakeOneValue)
{
    LiveObject owner("Thing", true);
    const struct {
        int flags;
        InfoType kind;
        int second;
    } cases[] = {
        {0, INFO_READWRITE, 0},
        {INFO_READONLY, INFO_READONLY, ERR_READONLY},
        {INFO_READWRITE, INFO_READWRITE, 0},
        {INFO_CREATEONLY, INFO_CREATEONLY, ERR_READONLY},
    };
    for (const auto& row : cases) {
        LiveProperty property(owner, "p", 1, row.flags);
        EXPECT_EQ(property.getKind(), row.kind);
        EXPECT_EQ(property.put(Variant(1)), 0);
        EXPECT_EQ(property.put(Variant(2)), row.second);
        Variant value;
        property.get(value);
        EXPECT_EQ(value.getInteger(), row.second ? 1 : 2);
        EXPECT_EQ(property.call(Array(), value), ERR_NOTFUNCTION);
        EXPECT_EQ(value.tag(), TYPE_UNDEFINED);
    }
}

} // namespace
