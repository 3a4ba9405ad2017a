// The state of the calling thread. It is made on first use and goes with the thread.
#pragma once

#include "Base/QxRoot.h"

namespace QxCore
{

class Encoder;
class Localizer;
class Lock;
class ScriptEngine;

class Context : public Root
{
public:
    static Context* get();

    const Encoder* encoder; // the thread's default
    const Localizer* localizer;
    ScriptEngine* engine = nullptr; // the one that runs
    Root* releasable = nullptr;     // deleted when the library stops
    Lock* locks;                    // the lock table
    Root* scriptContext = nullptr;  // the engine's own state of this thread; deleted with this

protected:
    Context();
    ~Context() override;
};

} // namespace QxCore
