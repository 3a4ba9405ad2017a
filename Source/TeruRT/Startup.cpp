// Starts the parts of the library that must be ready as soon as it is loaded, in their fixed order,
// and stops them in reverse when it is unloaded. No other file relies on the order of static
// objects.
#include "corelib/Base/QxInitTerm.h"
#include "scripting/Engine.h"

namespace
{

struct Startup {
    Startup() { QxScript::InitTerm::init(); } // which begins with the core library
    ~Startup()
    {
        QxScript::InitTerm::exit();
        QxCore::InitTerm::exit();
    }
};

// Made before every other static object of the library and ended after them, so that they may use
// all of it.
[[gnu::init_priority(101)]] Startup startup;

} // namespace
