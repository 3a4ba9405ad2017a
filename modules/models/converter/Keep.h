// Records view memory, and what this program makes lives until its end, which is as soon as they
// are written.
#pragma once

#include <utility>

template<class Made> const Made& Keep(Made&& made) { return *new Made(std::forward<Made>(made)); }
