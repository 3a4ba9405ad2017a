#include "scripting/Reflection.h"

#include "Live/QxLiveObject.h"
#include "scripting/DataPool.h"
#include "scripting/Function.h"
#include "scripting/RealEngine.h"

using namespace QxCore;

namespace QxScript
{

// --- Members of both kinds

MemberInfo::MemberInfo(int id, int flags, bool isMethod, int paramCount)
    : id(id), type(isMethod                ? INFO_METHOD
                   : flags & PROP_READONLY ? INFO_READONLY
                                           : INFO_READWRITE),
      state(flags & PROP_VOLATILE ? STATE_VOLATILE : STATE_STORED),
      paramCount(isMethod ? paramCount : 0)
{
}

void MemberInfo::getName(String& name) const { name = DataPool::get().getSymbol(id); }

// --- Native classes

void DispClassInfo::getName(String& name) const { name = DataPool::get().getSymbol(classID); }

int DispClassInfo::enumerate(SimpleArray& ids, int mask) const
{
    ids.clear();
    if (Engine* const engine = Engine::getCurrent()) {
        const Variant asked(0, DataPool::get().getSymbol(classID), nullptr);
        dispatcher.getEnumerableProperties(*engine, asked, ids, mask);
    }
    return 0;
}

ServiceInfo* DispClassInfo::getServiceInfo(int id) const
{
    Engine* const engine = Engine::getCurrent();
    const PropInfo* const info =
        engine ? dispatcher.findProperty(classID, *engine, id, nullptr, false) : nullptr;
    return info ? new DispServiceInfo(*info) : nullptr;
}

ServiceInfo* DispClassInfo::getServiceInfo(const String& name) const
{
    return getServiceInfo(DataPool::get().add(name));
}

DispServiceInfo::DispServiceInfo(const PropInfo& info)
    : MemberInfo(info.id, info.flags, info.flags & PROP_METHOD, info.count),
      typeText(info.signature)
{
    typeInfo.reset(TypeInfo::parse(typeText, -1, nullptr, info.flags & PROP_METHOD));
}

ParamInfo* DispServiceInfo::getParamInfo(int index) const
{
    return index >= 0 && index < getParamCount() ? new DispParamInfo(typeText, index) : nullptr;
}

DispParamInfo::DispParamInfo(const String& typeText, int index)
    : type(TypeInfo::parse(typeText, index, &name, false))
{
}

// --- Script objects

ScriptClassInfo::ScriptClassInfo(Object& object) : object(&object), name(object.getClassName()) {}

int ScriptClassInfo::enumerate(SimpleArray& ids, int mask) const
{
    if (object)
        object->getProperties(ids, mask);
    return 0;
}

ServiceInfo* ScriptClassInfo::getServiceInfo(int id) const
{
    Property* const property = object ? object->propHasProperty(id, false) : nullptr;
    return property ? property->getServiceInfo() : nullptr;
}

ServiceInfo* ScriptClassInfo::getServiceInfo(const String& member) const
{
    return getServiceInfo(DataPool::get().add(member));
}

void ScriptClassInfo::getDescription(bool full, String& text) const
{
    for (const Object* step = object; step; step = step->getProtoProp()) {
        ClassInfo* info = nullptr;
        if (const LiveObject* const live = step->getLiveObject())
            info = live->getClassInfo(LANGUAGE_SCRIPT);
        else if (Dispatcher* const dispatcher = step->getDispatcher())
            info = dispatcher->getClassInfo(name);
        if (!info)
            continue;
        info->getDescription(full, text);
        info->release();
        return;
    }
}

ScriptTypeInfo::ScriptTypeInfo(const WQVariant& value) : type(value.tag())
{
    if (const LiveObject* const live = value.getLiveObject()) {
        type = TYPE_OBJECT;
        className = live->getClassName();
    } else if (const Object* const object = value.getObject()) {
        className = object->getClassName();
    }
}

void ScriptTypeInfo::getDataClass(String& name) const
{
    name = type == TYPE_OBJECT ? className : String();
}

namespace
{

const Function* functionIn(const WQVariant& value)
{
    return value.getObject() ? value.getObject()->asFunction() : nullptr;
}

int lengthOf(const WQVariant& value)
{
    return functionIn(value) ? static_cast<int>(value.getObject()->getLength()) : 0;
}

} // namespace

ScriptServiceInfo::ScriptServiceInfo(const Property& property, const WQVariant& value)
    : MemberInfo(property.id, property.flags, functionIn(value), lengthOf(value))
{
    if (functionIn(value))
        typeInfo = std::make_unique<ScriptTypeInfo>(TYPE_ANY);
    else
        typeInfo = std::make_unique<ScriptTypeInfo>(value);
}

ParamInfo* ScriptServiceInfo::getParamInfo(int index) const
{
    return index >= 0 && index < getParamCount() ? new ScriptParamInfo(index) : nullptr;
}

void ScriptParamInfo::getName(String& name) const { name.print("arg%d", index + 1); }

} // namespace QxScript
