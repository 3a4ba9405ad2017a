// What scripts find without an object's name in front: constants, eval, texts for URIs, and the
// reading of numbers.
#pragma once

#include "scripting/Dispatcher.h"

namespace QxScript
{

class jsGlobalClass : public Dispatcher
{
public:
    jsGlobalClass();

    void get(Arguments& args) override; // the constants
};

} // namespace QxScript
