// The classes Reflection and ReflectionInfo, with which scripts look into an object: its class, its
// methods and properties, and their arguments. The answers are those of the object at that moment.
#pragma once

#include "scripting/Dispatcher.h"

namespace QxScript
{

class jsReflectionClass : public Dispatcher
{
public:
    jsReflectionClass();
    static void create(WQVariant& result, Object& described);
};

class jsReflectionInfoClass : public Dispatcher
{
public:
    jsReflectionInfoClass();
    // Of a member, or with an index from 0 up of one of its arguments.
    static void create(WQVariant& result, Object& described, const QxCore::String& name, int index);
};

} // namespace QxScript
