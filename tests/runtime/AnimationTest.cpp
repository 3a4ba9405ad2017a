// Clips, as scripts see them.
#include "ScriptedScene.h"

#include <gtest/gtest.h>

namespace
{

using ScriptAnimation = ScriptedScene;

TEST_F(ScriptAnimation, IsARangeOfTheScene)
{
    e3_PTR<e3_MAINRANGE> range = e3Take(new e3_MAINRANGE);
    range->name.Set(L"walk");
    Give("a", V4CNew<V4CWqMainAnimation>(instance, range.get()).get());
    Check({
        {"a.length < -1e20", L"true"}, // never set
        {"a.startTime = 0, a.endTime = '10', a.length", L"10"},
        {"a.startTime = 4, a.length", L"6"},
        {"a.framesPerSecond", L"30"},
        {"a.framesPerSecond = 'abc', a.framesPerSecond", L"NaN"},
        {"a.currentTime = 2.5, a.currentTime", L"2.5"},
        {"a.name = 'run', a.name", L"walk"},
    });
    EXPECT_EQ(range->time, 2.5f);
    range = nullptr;
    EXPECT_EQ(Try("a.name"), L"error 45");
}

TEST_F(ScriptAnimation, LastsAsLongAsItsKeysUntilAScriptSaysOtherwise)
{
    scene->AddRange(L"still");
    Check({
        {"a = scene.animations.getByIndex(0), a.endTime", L"0"},
        {"a.length", L"0"},
        {"a.endTime = 2, a.length", L"2"},
    });
}

// The clock's steps are 100 ms.
TEST_F(ScriptAnimation, GoesOnFromWhereAScriptPutsIt)
{
    const e3_PTR<e3_MAINRANGE> clip(e3Share(scene->AddRange(L"walk")));
    clip->start = 0;
    clip->end = 10;
    scene->ActivateRange(clip);
    V4CPlayState state{V4E_PLAY_LOOP};
    host->SetParameter(V4E_PARAMETER_PLAYSTATE, &state);
    unsigned long now = 0;
    const auto step = [&] {
        host->TimeStep(now += 100);
        return clip->time;
    };
    step();
    EXPECT_FLOAT_EQ(step(), 0.1f);
    host.Run("scene.animations.getByIndex(0).currentTime = 5");
    EXPECT_FLOAT_EQ(step(), 5.1f);
    host.Run("scene.animations.getByIndex(0).startTime = 7");
    EXPECT_FLOAT_EQ(step(), 7.1f);
    state.speed = -1;
    host->SetParameter(V4E_PARAMETER_PLAYSTATE, &state);
    step();
    EXPECT_FLOAT_EQ(step(), 9.9f);
}

} // namespace
