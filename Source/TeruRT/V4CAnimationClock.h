// How the main animation moves on.
#pragma once

#include "include/V4CRuntime.h"

// Moves the time by so many seconds, as the play state says, which ends with its last loop. The
// direction is 1, or -1 on a ping-pong's way back. False when nothing plays.
bool V4CAdvance(V4CPlayState& state, int& direction, double& time, const V4CAnimationInfo& range,
                double delta);
