// The class String: texts as sequences of UTF-16 units. Patterns are the business of RegExp.
#pragma once

#include "scripting/Dispatcher.h"

namespace QxScript
{

class jsStringClass : public Dispatcher
{
public:
    jsStringClass();
};

} // namespace QxScript
