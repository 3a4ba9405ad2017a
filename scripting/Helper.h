// The class of the global object "$", through which scripts reach the engine itself: versions,
// debugging, printing, the list of objects. One dispatcher serves all engines.
#pragma once

#include "scripting/Dispatcher.h"

namespace QxScript
{

class DebuggerDisp : public Dispatcher
{
public:
    DebuggerDisp();

    void get(Arguments& args) override;
    void put(Arguments& args) override;
};

extern DebuggerDisp* gHelperClass;

} // namespace QxScript
