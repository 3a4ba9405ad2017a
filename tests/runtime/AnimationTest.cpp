// Clips, as scripts see them.
#include <gtest/gtest.h>

#include "ScriptedScene.h"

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

} // namespace
