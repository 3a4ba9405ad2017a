// Math: functions over numbers. They follow IEEE arithmetic, also at its edges.
#pragma once

#include "scripting/Dispatcher.h"

namespace QxScript
{

class jsMathClass : public Dispatcher
{
public:
    jsMathClass();

    void get(Arguments& a) override; // the constants
};

} // namespace QxScript
