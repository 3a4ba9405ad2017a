// Everything of the scene engine, for its clients: the runtime, the modules and the tests.
#pragma once

#include "E3Types.h"

#include "Graph/E3GCInterface.h"
