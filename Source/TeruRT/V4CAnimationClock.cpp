// The clock of an instance: the host's milliseconds move the main animation, the handlers of time
// events and what scripts have scheduled.
#include "V4CAnimationClock.h"

#include "Scripting/Modules/V4CWqApplication.h"
#include "Scripting/Modules/V4CWqScene.h"
#include "V4CScriptEngine.h"
#include "V4CTeruInstance.h"

#include <algorithm>
#include <cmath>

bool V4CTeruInstance::TimeStep(unsigned long milliseconds)
{
    Serve([&] {
        const uint32_t now = static_cast<uint32_t>(milliseconds);
        // Unsigned, so that the host's counter may wrap.
        const double delta = clockStarted ? static_cast<uint32_t>(now - lastHostTime) / 1000.0 : 0;
        clockStarted = true;
        lastHostTime = now;
        totalTime += delta;

        MoveAnimation(delta);
        if (V4CWqApplication* const runtime = GetWqApplication())
            runtime->TimeEvent(totalTime, delta);
        if (scriptEngine && !IsRetired())
            scriptEngine->Poll();
    });
    return true;
}

void V4CTeruInstance::MoveAnimation(double delta)
{
    constexpr float SHORTEST = 0.0001f; // seconds
    V4CWqScene* const scene = GetWqScene();
    // The length comes first: it settles a range that hasn't been set yet.
    if (!scene || !(std::abs(scene->GetAnimationLength()) >= SHORTEST))
        return;
    V4CAnimationInfo range;
    scene->GetAnimationInfo(&range); // its answer is about time handlers too
    if (range.start == range.end)
        return;

    // A script may have moved the clip since the last step, or chosen another one.
    if (range.currentTime != static_cast<float>(animationTime))
        animationTime = range.currentTime;
    if (!V4CAdvance(playState, playDirection, animationTime, range, delta))
        return;
    scene->SetAnimationCurrentTime(animationTime);
    DirtyViews();
}

bool V4CAdvance(V4CPlayState& state, int& direction, double& time, const V4CAnimationInfo& range,
                double delta)
{
    const bool turns = state.mode == V4E_PLAY_PINGPONG;
    if (!turns && state.mode != V4E_PLAY_LOOP)
        return false;
    // The clip may have become another one since the last step.
    time = std::max(std::min(time, range.end), range.start);
    time += delta * state.speed * (turns ? direction : 1);
    const bool isPast = time > range.end;
    if (isPast || time < range.start) {
        if (state.loopCount > 0)
            --state.loopCount;
        if (turns) {
            direction = -direction;
            time = isPast ? range.end : range.start;
        } else {
            const double length = range.end - range.start;
            time += isPast ? -length : length;
            if (time > range.end || time < range.start)
                time = isPast ? range.start : range.end;
        }
    }
    if (!std::isfinite(time)) // the host's speed may be anything
        time = range.start;
    if (state.loopCount == 0) {
        direction = 1;
        time = range.start;
        state.mode = V4E_PLAY_OFF;
    }
    return true;
}
