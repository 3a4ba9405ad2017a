// Date. What an object holds is a jsDateTime.
#pragma once

#include "scripting/Dispatcher.h"

namespace QxScript
{

class jsDateClass : public Dispatcher
{
public:
    jsDateClass();
};

} // namespace QxScript
