// The class "Object": what every script object inherits.
#pragma once

#include "scripting/Dispatcher.h"

namespace QxScript
{

class jsObjectClass : public Dispatcher
{
public:
    jsObjectClass();

    void get(Arguments&) override {} // names without a row have no value
};

} // namespace QxScript
