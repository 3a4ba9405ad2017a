#include "corelib/QxCore.h"
#include "Narrow.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <memory>

using namespace QxCore;

namespace
{

constexpr int BUILTIN = LANGUAGE_SCRIPT | MEMBER_DONTENUM | MEMBER_PERMANENT;
constexpr int OTHERLANGUAGE = 0x20000;
constexpr int OWNKIND = 0x04000000; // what only a mask with the same bit lists

const LivePropertyInfo rows[] = {
    {"set", 15, BUILTIN | INFO_METHOD, "undefined,x:number"},
    {"set", 16, BUILTIN | INFO_METHOD, "undefined,array:Array"},
    {"set3", 16, BUILTIN | INFO_METHOD, "undefined,x:number,y:number,z:number"},
    {"x", 1, BUILTIN | INFO_READWRITE, "number"},
    {"length", 2, BUILTIN | INFO_READONLY, "number"},
    {"plain", 3, INFO_READWRITE, nullptr},
    {"other", 4, OTHERLANGUAGE | INFO_READWRITE, nullptr},
    {"maker", 5, int(MEMBER_CONSTRUCTOR) | INFO_METHOD, nullptr},
    {"exotic", 6, OWNKIND | INFO_CREATEONLY, nullptr},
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
            table.registerProperty("late", 100, BUILTIN | INFO_READWRITE, "string");
        EXPECT_EQ(find(table, "x", LANGUAGE_SCRIPT), "1 2");
        EXPECT_EQ(find(table, "X", LANGUAGE_SCRIPT), "none");
        EXPECT_EQ(find(table, "length", LANGUAGES_REFLECTED), "2 1");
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

        const auto member =
            InterfacePtr<ServiceInfo>::own(table.getServiceInfo(16, LANGUAGES_REFLECTED));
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
        {SELECT_METHODS | SELECT_DONTENUM | LANGUAGE_SCRIPT, {15, 16, 16, 1, 2}},
        {SELECT_DONTENUM | LANGUAGE_SCRIPT, {15, 16, 16, 1, 2}}, // whatever their kind
        {SELECT_READONLY | SELECT_READWRITE | LANGUAGE_SCRIPT, {3}},
        {SELECT_METHODS | SELECT_READONLY | SELECT_READWRITE | SELECT_DONTENUM, {3}},
        {SELECT_READWRITE | OTHERLANGUAGE, {3, 4}},
        {SELECT_METHODS | SELECT_CONSTRUCTORS | LANGUAGE_SCRIPT, {5}},
        {OWNKIND, {6}},
    };
    for (const auto& row : cases)
        EXPECT_EQ(list(table, row.mask), row.expected) << std::hex << row.mask;

    table.registerProperty(nullptr, 100, LANGUAGE_SCRIPT | MEMBER_CONSTRUCTOR | INFO_METHOD,
                           nullptr);
    std::vector<int> ids = list(table, SELECT_METHODS | SELECT_DONTENUM | LANGUAGE_SCRIPT);
    std::sort(ids.begin(), ids.end());
    EXPECT_EQ(ids, (std::vector<int>{1, 2, 15, 16}));
}

TEST(PropertyTables, OfOneNameShowTheFirstRowThatTheMaskMaySee)
{
    const LivePropertyInfo overloads[] = {{"set", 1, OTHERLANGUAGE | INFO_METHOD, nullptr},
                                          {"set", 2, LANGUAGE_SCRIPT | INFO_METHOD, nullptr},
                                          {"set", 3, LANGUAGE_SCRIPT | INFO_METHOD, nullptr},
                                          {}};
    const LivePropertyManager table(overloads);
    EXPECT_EQ(find(table, "set", LANGUAGE_SCRIPT), "2 5");
    EXPECT_EQ(find(table, "set", LANGUAGES_REFLECTED), "1 5");
    EXPECT_EQ(find(table, "set", 0), "none");
}

TEST(PropertyTables, KeepTheFirstKindOfAnIdAndTheLastIdOfAName)
{
    LivePropertyManager table;
    EXPECT_EQ(find(table, "a", LANGUAGE_SCRIPT), "none");
    table.registerProperty("a", 7, BUILTIN | INFO_READONLY, "number");
    table.registerProperty(
        "b", 7, OTHERLANGUAGE | MEMBER_DONTENUM | MEMBER_PERMANENT | INFO_READWRITE, "string");
    EXPECT_EQ(find(table, "a", 0), "7 1");
    EXPECT_EQ(find(table, "b", OTHERLANGUAGE), "7 1");
    const auto member = InterfacePtr<ServiceInfo>::own(table.getServiceInfo(7, OTHERLANGUAGE));
    EXPECT_EQ(member->getTypeInfo()->getDataType(), TYPE_NUMBER);

    table.registerProperty("a", 8, BUILTIN | INFO_READWRITE, nullptr);
    EXPECT_EQ(find(table, "a", LANGUAGE_SCRIPT), "8 2");

    table.registerProperties(rows);
    EXPECT_EQ(find(table, "x", LANGUAGE_SCRIPT), "1 2");
    EXPECT_EQ(find(table, "a", LANGUAGE_SCRIPT), "8 2");
}

TEST(PropertyTables, KnowWhetherTheyHoldOperators)
{
    const LivePropertyInfo adding[] = {{"+", OPERATOR_ADD, INFO_METHOD, nullptr}, {}};
    const LivePropertyInfo beyond[] = {{"?", OPERATOR_BITXOR + 1, INFO_METHOD, nullptr}, {}};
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
    LivePropertyInfo table[] = {{"a", 1, INFO_READWRITE, nullptr}, {}};
    auto manager = std::make_unique<LivePropertyManager>(table);
    EXPECT_EQ(find(*manager, "a", 0), "1 2");
    manager->registerProperties(rows);
    EXPECT_EQ(find(*manager, "x", LANGUAGE_SCRIPT), "1 2");
    table[0] = {"b", 2, INFO_READONLY, nullptr};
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
