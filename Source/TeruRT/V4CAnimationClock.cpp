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
    const auto countLoop = [&] {
        if (state.loopCount > 0)
            --state.loopCount;
    };
    const double length = range.end - range.start;
    time = std::max(time, range.start); // a clip may begin later than the clock
    if (state.mode == V4E_PLAY_LOOP) {
        time += delta * state.speed;
        if (time > range.end) {
            countLoop();
            time -= length;
            if (time > range.end)
                time = range.start;
        } else if (time < range.start) { // backwards
            countLoop();
            time += length;
            if (time < range.start)
                time = range.end;
        }
    } else if (state.mode == V4E_PLAY_PINGPONG) {
        time += delta * state.speed * direction;
        if (time > range.end) {
            countLoop();
            direction = -1;
            time = range.end;
        } else if (time < range.start) {
            countLoop();
            direction = 1;
            time = range.start;
        }
    } else {
        return false;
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
