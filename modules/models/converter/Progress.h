// The host hears how far the work is, in percent.
#pragma once

#include "Protocol.h"

#include <cstdint>
#include <cstdlib>
#include <unistd.h>

inline void TellProgress(uint8_t percent)
{
    if (write(CONVERTER_PROGRESS, &percent, 1) != 1)
        _exit(EXIT_FAILURE); // nobody waits any more
}
