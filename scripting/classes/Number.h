// Number and Boolean: the classes behind the objects that numbers and booleans become when a member
// of theirs is asked for.
#pragma once

#include "scripting/Dispatcher.h"

namespace QxScript
{

class jsNumberClass : public Dispatcher
{
public:
    jsNumberClass();

    void get(Arguments& a) override; // the constants
};

class jsBooleanClass : public Dispatcher
{
public:
    jsBooleanClass();
};

} // namespace QxScript
