// Array. Most of its methods also work on other objects with a length.
#pragma once

#include "scripting/Dispatcher.h"

namespace QxScript
{

class jsArrayClass : public Dispatcher
{
public:
    jsArrayClass();

    // Elements from a list; a single number is a length, unless it is said to be a list.
    static void fillArray(Object& array, const QxCore::Array& values, bool isList);
};

} // namespace QxScript
