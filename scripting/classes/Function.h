// The class "Function": the constructor that compiles a text, and what functions inherit.
#pragma once

#include "scripting/Dispatcher.h"

namespace QxScript
{

class jsFunctionClass : public Dispatcher
{
public:
    jsFunctionClass();
};

} // namespace QxScript
