#include "scripting/classes/Reflection.h"

#include "Live/QxClassInfo.h"
#include "scripting/DataPool.h"
#include "scripting/Object.h"
#include "scripting/RealEngine.h"

#include <cmath>

using namespace QxCore;

namespace QxScript
{

namespace
{

// --- Reflection

struct ReflectionData : public Root {
    explicit ReflectionData(Object& object) : object(&object) {}
    const ObjectRef object;
};

// The record of what is described. A script can put any object in our place; then there is none.
InterfacePtr<ClassInfo> getClassInfo(Arguments& a)
{
    const auto* const data = dynamic_cast<ReflectionData*>(a.self->getObjectData());
    return data ? InterfacePtr<ClassInfo>::own(data->object->getClassInfo()) : nullptr;
}

void getClassName(Arguments& a)
{
    String name;
    if (const auto info = getClassInfo(a))
        info->getName(name);
    a.result->setString(name);
}

template<bool isHelp> void getClassDescription(Arguments& a)
{
    String text;
    if (const auto info = getClassInfo(a))
        info->getDescription(isHelp, text);
    a.result->setString(text);
}

void createInfo(Arguments& a, const ServiceInfo& service, WQVariant& result)
{
    String name;
    service.getName(name);
    const auto& data = static_cast<const ReflectionData&>(*a.self->getObjectData());
    jsReflectionInfoClass::create(result, *data.object, name, -1);
}

void find(Arguments& a)
{
    a.result->setNull();
    const auto info = getClassInfo(a);
    if (!info)
        return;
    if (const auto service =
            InterfacePtr<ServiceInfo>::own(info->getServiceInfo(a.arg(0).toString())))
        createInfo(a, *service, a.answer());
}

template<int request, InfoType first, InfoType last> void list(Arguments& a)
{
    a.result->setNull();
    const auto info = getClassInfo(a);
    if (!info)
        return;
    SimpleArray ids;
    info->enumerate(ids, request);
    Array found;
    for (int i = 0; i < ids.size(); ++i) {
        const auto service =
            InterfacePtr<ServiceInfo>::own(info->getServiceInfo(static_cast<int>(ids[i])));
        if (!service || service->getType() < first || service->getType() > last)
            continue;
        WQVariant member;
        createInfo(a, *service, member);
        found[found.length()] = member;
    }
    if (found.length())
        a.engine->makeArray(found, *a.result);
}

constexpr int METHODS = static_cast<int>(0x88010000), PROPERTIES = 0x68010000;

constexpr PropEntry ROWS[] = {
    {"find", 1, METHOD, find, "ReflectionInfo,name:string"},
    {"name", 0, READONLY, getClassName, "string"},
    {"methods", 0, READONLY, list<METHODS, INFO_METHOD, INFO_METHOD>, "Array"},
    {"properties", 0, READONLY, list<PROPERTIES, INFO_READONLY, INFO_READWRITE>, "Array"},
    {"description", 0, READONLY, getClassDescription<false>, "string"},
    {"help", 0, READONLY, getClassDescription<true>, "string"},
    {},
};

// --- ReflectionInfo

struct InfoData : public Root {
    InfoData(Object& object, const String& name, int index)
        : object(&object), name(name), index(index)
    {
    }
    const ObjectRef object;
    const String name;
    const int index; // of an argument; -1 for the member itself
};

// The records of the member or argument, as far as there are any.
struct ClassInfoBlock {
    explicit ClassInfoBlock(Arguments& a)
        : data(dynamic_cast<const InfoData*>(a.self->getObjectData()))
    {
        if (data)
            info = InterfacePtr<ClassInfo>::own(data->object->getClassInfo());
        if (info)
            service = InterfacePtr<ServiceInfo>::own(info->getServiceInfo(data->name));
        if (service && data->index >= 0)
            param = InterfacePtr<ParamInfo>::own(service->getParamInfo(data->index));
        if (param)
            type = param->getTypeInfo();
        else if (service && data->index < 0)
            type = service->getTypeInfo();
    }

    const InfoData* const data;
    InterfacePtr<ClassInfo> info;
    InterfacePtr<ServiceInfo> service;
    InterfacePtr<ParamInfo> param;
    const TypeInfo* type = nullptr; // belongs to one of the others
};

void getParent(Arguments& a)
{
    const ClassInfoBlock block(a);
    a.result->setNull();
    if (block.data && block.data->index < 0)
        a.answer().setObject(block.data->object.get());
}

void getName(Arguments& a)
{
    const ClassInfoBlock block(a);
    String name;
    if (block.param)
        block.param->getName(name);
    else if (block.service)
        block.service->getName(name);
    a.result->setString(name);
}

void getType(Arguments& a)
{
    static constexpr const char* NAMES[] = {"",           "readonly", "readwrite",
                                            "createonly", "",         "method"};
    const ClassInfoBlock block(a);
    const size_t kind =
        block.service ? static_cast<size_t>(block.service->getType()) : std::size(NAMES);
    a.result->setString(block.param               ? "argument"
                        : kind < std::size(NAMES) ? NAMES[kind]
                                                  : "unknown");
}

void getDataType(Arguments& a)
{
    const ClassInfoBlock block(a);
    String text("unknown");
    if (block.type)
        block.type->getDataTypeAsString(text);
    a.result->setString(text);
}

void getArguments(Arguments& a)
{
    const ClassInfoBlock block(a);
    if (!block.service)
        return;
    String name;
    block.service->getName(name);
    Array found;
    for (int i = 0; i < block.service->getParamCount(); ++i) {
        WQVariant argument;
        jsReflectionInfoClass::create(argument, *block.data->object, name, i);
        found[i] = argument;
    }
    a.engine->makeArray(found, *a.result);
}

template<bool isMax> void getBound(Arguments& a)
{
    const ClassInfoBlock block(a);
    double min, max;
    if (!block.type || !block.type->getValidRange(min, max))
        return;
    const double bound = isMax ? max : min;
    if (std::isfinite(bound))
        a.result->setDouble(bound);
    else
        a.result->doErase();
}

void getDefaultValue(Arguments& a)
{
    const ClassInfoBlock block(a);
    if (block.type && !block.type->getDefaultValue(*a.result))
        a.result->doErase();
}

void isCollection(Arguments& a)
{
    const ClassInfoBlock block(a);
    a.result->setBool(block.type && block.type->isCollection());
}

template<bool isHelp> void getDescription(Arguments& a)
{
    const ClassInfoBlock block(a);
    String text;
    if (block.param)
        block.param->getDescription(isHelp, text);
    else if (block.service)
        block.service->getDescription(isHelp, text);
    a.result->setString(text);
}

constexpr PropEntry INFOROWS[] = {
    {"parent", 0, READONLY, getParent, "object"},
    {"name", 0, READONLY, getName, "string"},
    {"type", 0, READONLY, getType, "string"},
    {"dataType", 0, READONLY, getDataType, "string"},
    {"arguments", 0, READONLY, getArguments, "Array"},
    {"min", 0, READONLY, getBound<false>, "number"},
    {"max", 0, READONLY, getBound<true>, "number"},
    {"defaultValue", 0, READONLY, getDefaultValue, "any"},
    {"isCollection", 0, READONLY, isCollection, "boolean"},
    {"description", 0, READONLY, getDescription<false>, "string"},
    {"help", 0, READONLY, getDescription<true>, "string"},
    {"toString", 0, METHOD, getName, "string"},
    {},
};

} // namespace

jsReflectionClass::jsReflectionClass() { registerProperties(0, ROWS, "Reflection"); }

void jsReflectionClass::create(WQVariant& result, Object& described)
{
    RealEngine& engine = *described.getEngine();
    const ObjectRef held(&described); // it may be in result
    engine.quickMakeObject(result, DataPool::get().add("Reflection"));
    result.getObject()->setData(new ReflectionData(described));
}

jsReflectionInfoClass::jsReflectionInfoClass()
{
    registerProperties(0, INFOROWS, "ReflectionInfo");
}

void jsReflectionInfoClass::create(WQVariant& result, Object& described, const String& name,
                                   int index)
{
    RealEngine& engine = *described.getEngine();
    engine.quickMakeObject(result, DataPool::get().add("ReflectionInfo"));
    result.getObject()->setData(new InfoData(described, name, index));
}

} // namespace QxScript
