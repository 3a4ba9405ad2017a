#include "corelib/QxCore.h"
#include "Narrow.h"

#include <gtest/gtest.h>

using namespace QxCore;

namespace
{

template<typename T> InterfacePtr<T> own(T* object) { return InterfacePtr<T>::own(object); }

template<typename Record> std::string nameOf(const Record& record)
{
    String name;
    record->getName(name);
    return narrow(name);
}

std::string classOf(const TypeInfo& type)
{
    String name;
    type.getDataClass(name);
    return narrow(name);
}

const LivePropertyInfo rows[] = {
    {"length", 1, LANGUAGE_SCRIPT | MEMBER_DONTENUM | MEMBER_PERMANENT | INFO_READONLY, "number"},
    {}};

class Vector : public LiveObject
{
public:
    Vector() : LiveObject("Vector", true), table(rows) { propertyManager = &table; }

private:
    LivePropertyManager table;
};

class Reflection : public testing::Test
{
protected:
    InterfacePtr<ServiceInfo> member(const char* name)
    {
        return own(info->getServiceInfo(String(name)));
    }

    InterfacePtr<Vector> object = own(new Vector);
    InterfacePtr<ClassInfo> info = own(object->getClassInfo(LANGUAGE_SCRIPT));
};

TEST_F(Reflection, ShowsTheMembersOfTheTable)
{
    EXPECT_EQ(nameOf(info), "Vector");
    EXPECT_EQ(own(object->getClassInfo(LANGUAGE_SCRIPT)).get(), info.get());
    const auto length = member("length");
    EXPECT_EQ(nameOf(length), "length");
    EXPECT_EQ(length->getType(), INFO_READONLY);
    EXPECT_EQ(length->getTypeInfo()->getDataType(), TYPE_NUMBER);
    EXPECT_FALSE(member("nothing"));

    SimpleArray ids;
    EXPECT_EQ(info->enumerate(ids, SELECT_DONTENUM | SELECT_READONLY), 0);
    EXPECT_EQ(ids.size(), 1);
}

TEST_F(Reflection, ShowsDynamicPropertiesWithTheirValues)
{
    const auto list = own(new LiveArray("List", 0, false));
    object->put("list", Variant(*list, 0), LANGUAGE_SCRIPT | MEMBER_STORED, nullptr);
    object->put("number", Variant(1), 0, nullptr);
    const auto first = member("list"), second = member("number");
    ASSERT_NE(first.get(), second.get());
    EXPECT_EQ(nameOf(first), "list");
    EXPECT_EQ(first->getState(), STATE_STORED);
    EXPECT_EQ(first->getLanguage(), LANGUAGE_SCRIPT);
    EXPECT_EQ(first->getTypeInfo()->getDataType(), TYPE_LIVEOBJECT);
    EXPECT_EQ(classOf(*first->getTypeInfo()), "List");
    EXPECT_TRUE(first->getTypeInfo()->isCollection());
    EXPECT_EQ(nameOf(second), "number");
    EXPECT_EQ(second->getState(), STATE_VOLATILE);
    EXPECT_EQ(second->getTypeInfo()->getDataType(), TYPE_NUMBER);
    EXPECT_FALSE(second->getTypeInfo()->isCollection());
}

TEST_F(Reflection, UsesARecordAgainOnceNobodyHoldsIt)
{
    object->put("a", Variant(1), 0, nullptr);
    const ServiceInfo* const released = member("a").get();
    const auto held = member("a");
    EXPECT_EQ(held.get(), released);
    EXPECT_NE(member("a").get(), held.get());

    const auto first = own(held->getParamInfo(0)), second = own(held->getParamInfo(1));
    EXPECT_EQ(nameOf(first), "arg1");
    EXPECT_EQ(nameOf(second), "arg2");
    EXPECT_EQ(second->getTypeInfo()->getDataType(), TYPE_ANY);
}

TEST_F(Reflection, OutlivesTheObject)
{
    object->put("a", Variant(1), 0, nullptr);
    const auto held = member("a");
    object = nullptr;
    EXPECT_EQ(held->getType(), INFO_UNKNOWN);
    EXPECT_EQ(held->getTypeInfo()->getDataType(), TYPE_ANY);
    EXPECT_EQ(held->getLanguage(), LANGUAGE_SCRIPT);
    EXPECT_EQ(nameOf(held), "");
    EXPECT_EQ(nameOf(info), "");
    EXPECT_FALSE(member("a"));
    EXPECT_EQ(info->getServiceInfo(1), nullptr);
    SimpleArray ids;
    EXPECT_EQ(info->enumerate(ids, -1), 0);
    EXPECT_EQ(ids.size(), 0);
}

} // namespace
