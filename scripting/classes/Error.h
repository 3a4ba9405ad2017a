// The class Error: what `catch` receives for an error of the engine, and what scripts throw. All
// names of error classes (TypeError ...) lead here.
#pragma once

#include "scripting/Dispatcher.h"

namespace QxScript
{

class jsErrorClass : public Dispatcher
{
public:
    jsErrorClass();
};

} // namespace QxScript
