// A frame on its way. It needs the window, the driver and the model as they are, so nothing else is
// painted meanwhile, and reports of the engine wait: who reads one may close the window.
#pragma once

#include "common/Meanwhile.h"
#include "Foundation/E3GCError.h"

class V4CPainting
{
public:
    explicit V4CPainting(bool& isPainting) : painting(isPainting, true) {} // of the view

private:
    const E3ERRORPAUSE reports; // ends last: who reads them may want a frame
    const Meanwhile<bool> painting;
};
