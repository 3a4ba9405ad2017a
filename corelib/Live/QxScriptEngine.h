// What this library asks of the script engine that runs on a thread. The engine derives from it and
// announces itself in the thread's context.
#pragma once

#include "Base/QxRoot.h"

namespace QxCore
{

class Variant;

class ScriptEngine : public Root
{
public:
    // Reads a property of a script object; false when the engine has recorded an error.
    virtual bool get(const Variant& object, const Variant& property, Variant& result,
                     int flags) = 0;
};

} // namespace QxCore
