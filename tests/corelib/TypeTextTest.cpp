/*
 * Checks how short type descriptions are parsed into a data type, a name, a range, a default value
 * and a collection mark, and how members get their parameters from them. For the parsing cases,
 * describe turns a parsed record back into one line, so that each row of the table compares a
 * whole record at once. Members are then set up with such texts and asked for their parts.
 */
#include "corelib/QxCore.h"
#include "Narrow.h"

#include <gtest/gtest.h>
#include <memory>

using namespace QxCore;

namespace
{

// "name:type min..max =default collection", with what the record has.
std::string describe(const char* text, int index, bool isMethod)
{
    String name, part;
    // The caller owns the parsed record, and the name comes back through the pointer.
    const std::unique_ptr<TypeInfo> type(TypeInfo::parse(text, index, &name, isMethod));
    std::string out = narrow(name) + ":";
    type->getDataTypeAsString(part);
    out += narrow(part);
    double min, max;
    // Limits and default are written only if the record reports them, so their absence shows in
    // the expected text too.
    if (type->getValidRange(min, max))
        out.append(" ").append(narrow(Variant(min))).append("..").append(narrow(Variant(max)));
    Variant value;
    if (type->getDefaultValue(value))
        out += std::string(" =") + TypeInfo::convertDataTypeToString(value.tag()) + " " +
               narrow(value);
    if (type->isCollection())
        out += " collection";
    return out;
}

TEST(TypeTexts, DescribeTheResultAndTheParameters)
{
    // Index -1 asks for the first entry, the result or the property itself, and parameters count
    // from 0 after it. Unnamed ones are called by their place counted from 1, so index 5 gives
    // "arg6", of type any as the text has no such entry.
    constexpr int RESULT = -1;
    constexpr bool METHOD = true, PROPERTY = false;
    // Semicolons separate type, minimum, maximum, default and collection mark. If one limit is
    // given, the other is infinite; a limit that is no number becomes NaN. The default takes the
    // declared type, so ".5" stays a string, except that null and undefined keep their own.
    const struct {
        const char* text;
        int index;
        bool isMethod;
        const char* expected;
    } cases[] = {
        {"", RESULT, METHOD, ":undefined"},
        {"", RESULT, PROPERTY, ":unknown"},
        {"null", RESULT, METHOD, ":undefined"},
        {"null", RESULT, PROPERTY, ":unknown"},
        {"number", RESULT, PROPERTY, ":number"},
        {"any", RESULT, PROPERTY, ":any"},
        {"object", RESULT, PROPERTY, ":object"},
        {"Vector3,Vector3,number", RESULT, METHOD, ":Vector3"},
        {"Vector3,Vector3,number", 0, METHOD, "arg1:Vector3"},
        {"Vector3,Vector3,number", 1, METHOD, "arg2:number"},
        {"handler:Object,index:number", RESULT, METHOD, "handler:Object"},
        {"undefined, item : string , label:string", 0, METHOD, "item:string"},
        {"undefined,item:string,label:string", 1, METHOD, "label:string"},
        {"undefined,number", 5, METHOD, "arg6:any"},
        {"undefined,x:", 0, METHOD, "arg1:any"},
        {"number;0;100", RESULT, PROPERTY, ":number 0..100"},
        {"number;;100", RESULT, PROPERTY, ":number -Infinity..100"},
        {"number;0x10", RESULT, PROPERTY, ":number 16..Infinity"},
        {"number;low", RESULT, PROPERTY, ":number NaN..Infinity"},
        {"number;;;5", RESULT, PROPERTY, ":number =number 5"},
        {"number;;;-1.5", RESULT, PROPERTY, ":number =number -1.5"},
        {"string;;;hello", RESULT, PROPERTY, ":string =string hello"},
        {"string;;;.5", RESULT, PROPERTY, ":string =string .5"},
        {"boolean;;;true", RESULT, PROPERTY, ":boolean =boolean true"},
        {"object;;;null", RESULT, PROPERTY, ":object =null null"},
        {"object;;;undefined", RESULT, PROPERTY, ":object =undefined undefined"},
        {"Array;;;;x", RESULT, PROPERTY, ":Array collection"},
    };
    for (const auto& row : cases)
        EXPECT_EQ(describe(row.text, row.index, row.isMethod), row.expected) << row.text;
}

TEST(TypeTexts, NameEveryDataType)
{
    // Codes beyond both ends, such as -1 and 127, must give a name too instead of failing.
    const std::pair<int, const char*> cases[] = {
        {0, "undefined"}, {6, "object"},    {12, "unitvalue"}, {13, "unknown"},
        {126, "any"},     {127, "unknown"}, {-1, "unknown"},
    };
    for (const auto& [type, name] : cases)
        EXPECT_STREQ(TypeInfo::convertDataTypeToString(static_cast<VariantType>(type)), name);
}

TEST(TypeTexts, GiveMembersTheirParameters)
{
    const auto member = InterfacePtr<PropServiceInfo>::own(new PropServiceInfo);
    member->setup(7, "add", INFO_METHOD, STATE_VOLATILE, "undefined,item:string,label:string");
    EXPECT_EQ(member->getID(), 7);
    EXPECT_EQ(member->getType(), INFO_METHOD);
    EXPECT_EQ(member->getTypeInfo()->getDataType(), TYPE_UNDEFINED);
    // The first entry of the text is the result, so three entries make two parameters.
    ASSERT_EQ(member->getParamCount(), 2);
    const auto second = InterfacePtr<ParamInfo>::own(member->getParamInfo(1));
    String name;
    second->getName(name);
    EXPECT_EQ(narrow(name), "label");
    EXPECT_EQ(second->getTypeInfo()->getDataType(), TYPE_STRING);
    // With two parameters, 0 and 1 are the valid places; either side of them gives null.
    EXPECT_EQ(member->getParamInfo(2), nullptr);
    EXPECT_EQ(member->getParamInfo(-1), nullptr);

    // A second setup replaces the first completely: without a type text the old parameters are
    // gone and the type is unknown.
    member->setup(8, "size", INFO_READONLY, STATE_STORED, nullptr);
    EXPECT_EQ(member->getParamCount(), 0);
    EXPECT_EQ(member->getTypeInfo()->getDataType(), TYPE_UNKNOWN);
}

} // namespace
