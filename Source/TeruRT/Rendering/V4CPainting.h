// A frame on its way. It needs the window, the driver and the model as they are, so nothing else is
// painted meanwhile, and reports of the engine wait: who reads one may close the window.
#pragma once

#include "Foundation/E3GCError.h"

#include <string>
#include <utility>
#include <vector>

class V4CPainting
{
public:
    explicit V4CPainting(bool& isPainting)
        : isPainting(isPainting), before(std::exchange(isPainting, true)),
          sink(e3SetErrorSink([](const char* text) { reports.push_back(text); }))
    {
    }
    V4CPainting(const V4CPainting&) = delete;
    ~V4CPainting()
    {
        isPainting = before;
        e3SetErrorSink(sink);
        try {
            for (const std::string& text : std::exchange(reports, {}))
                _e3Error(text.c_str());
        } catch (...) { // there may be no memory left to tell it
        }
    }

private:
    inline static std::vector<std::string> reports;
    bool& isPainting; // of the view
    const bool before;
    const E3ERRORSINK sink;
};
