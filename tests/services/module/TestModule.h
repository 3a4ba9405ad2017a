// What the test module brings.
#pragma once

#include "Foundation/E3GCGuid.h"

constexpr const char* TESTMODULE_CLASS = "test_extension";
constexpr e3_GUID TESTMODULE_FORMAT{1, 2, 3, {4, 5, 6, 7, 8, 9, 10, 11}};
constexpr int TESTMODULE_ECHO =
    0x7001; // answers its first parameter; an unloaded module waits for it
constexpr int TESTMODULE_GOODBYE = 0x7002; // the module tells everybody that it ends
