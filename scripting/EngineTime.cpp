// Time-outs, and tasks that run when the host polls.
#include "Base/QxTime.h"
#include "common/Saturate.h"
#include "Live/QxLiveObject.h"
#include "scripting/EngineGuard.h"
#include "scripting/HostAPI.h"
#include "scripting/Runner.h"

#include <cmath>
#include <ctime>

using namespace QxCore;

namespace QxScript
{

namespace
{

constexpr int TICKUNIT = 50;
constexpr int TICKSPERSECOND = 50;
constexpr long long LONGESTPERIOD = 10000000; // ticks

// Delays that are far below zero count as the longest.
long long periodOf(double delay)
{
    const int ticks = Saturate<int>(delay / TICKUNIT);
    return ticks < 0 || ticks > LONGESTPERIOD ? LONGESTPERIOD : ticks;
}

} // namespace

// Scripts ask often. The coarse clock answers in a fraction of the time, and its steps are shorter
// than a tick.
long long getTicks()
{
    constexpr long NANOSECONDS = 1000000000 / TICKSPERSECOND;
    timespec now;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    return static_cast<long long>(now.tv_sec) * TICKSPERSECOND + now.tv_nsec / NANOSECONDS;
}

// --- The cooperative check

bool RealEngine::good()
{
    if (running && --budget <= 0)
        return attend();
    return !getError().code();
}

bool RealEngine::attend()
{
    constexpr int CHECKS = 32; // between two looks at the clock
    budget = flags & ENGINE_COLLECT ? 0 : CHECKS;
    const long long now = getTicks();
    if (now >= lastTick + TICKSPERSECOND)
        lookAround(now);
    checkTime();
    checkGC();
    if (!getError().code())
        return true;
    // Native code that asks several objects for their values doesn't stop at the first that fails:
    // no script that it calls may get any further, or endless recursion that has come to its end
    // would go down again from every level.
    budget = 0;
    return false;
}

bool RealEngine::checkState()
{
    if (running)
        lookAround(getTicks());
    checkTime();
    return !getError().code();
}

void RealEngine::lookAround(long long now)
{
    lastTick = now;
    if (getCallback() && !debugMode)
        getCallback()->running(*this);
    if (debugger) {
        const Locked locked(debugger->lock);
        debugger->poll(*this);
    }
}

void RealEngine::checkTime()
{
    if (suspensions || !deadline || getTicks() < deadline)
        return;
    deadline = 0;
    setError(ERR_ENGINETIMEOUT);
}

int RealEngine::setTimeout(int timeout) { return std::exchange(defaultTimeout, timeout); }

void RealEngine::suspendTimeout(bool suspend)
{
    if (suspend) {
        if (++suspensions == 1)
            suspendedAt = getTicks();
    } else if (suspensions && --suspensions == 0) {
        if (deadline)
            deadline += getTicks() - suspendedAt;
        suspendedAt = 0;
        profiledSince = Time::getHiResTimer();
    }
}

void RealEngine::stop()
{
    cancelTasks();
    if (!running)
        return;
    setError(ERR_HALTED);
    auto* const api = static_cast<DebugAPI*>(debugMode ? findAPI(API_DEBUG) : nullptr);
    if (api)
        api->command(DebugAPI::HALT, true);
}

// --- Tasks

int RealEngine::scheduleTask(const String& text, double delay, bool repeat)
{
    return scheduleTask(text, delay, repeat, nullptr, nullptr);
}

int RealEngine::scheduleTask(const String& text, double delay, bool repeat, const Array* args,
                             Variant* result)
{
    int id = 0;
    guarded([&] {
        if (!global)
            reset();
        const auto script = InterfacePtr<Script>::own(compileScript(text, nullptr, 0, nullptr));
        if (!script)
            return;
        auto task = std::make_unique<SchedulerData>();
        for (unsigned i = 0; args && i < args->length(); ++i)
            task->args.emplace_back((*args)[i]);
        task->result = result;
        task->period = periodOf(delay);
        task->due = getTicks() + task->period;
        task->repeat = repeat;
        createScriptlet(task->function, *script, false);
        task->id = id = ++lastTaskID;
        const int period = static_cast<int>(task->period);
        tasks.push_back(std::move(task));
        if (getCallback())
            getCallback()->engineNotify(*this, fourChars("task"), period * TICKUNIT);
    });
    return id;
}

void RealEngine::cancelTask(int id, bool repeat)
{
    for (auto task = tasks.begin(); task != tasks.end(); ++task) {
        if ((*task)->id != id)
            continue;
        if ((*task)->repeat == repeat) {
            const auto held = std::move(*task); // its end may run scripts
            tasks.erase(task);
        }
        return;
    }
}

void RealEngine::cancelTasks() { const auto held = std::exchange(tasks, {}); }

void RealEngine::poll()
{
    if (debugMode)
        return;
    if (getError().code())
        cancelTasks();
    if (running || tasks.empty())
        return;
    guarded([this] {
        const long long now = getTicks();
        SchedulerData* due = nullptr;
        for (const auto& task : tasks) {
            if (!due && task->due <= now)
                due = task.get();
        }
        if (!due)
            return;
        // The task may be cancelled, and its arguments let go of their objects, while it runs.
        const int id = due->id;
        const WQVariant function(due->function);
        Variant* const result = due->result;
        Array args;
        for (size_t i = 0; i < due->args.size(); ++i)
            args[static_cast<unsigned>(i)] = due->args[i];
        resolve(args);
        WQVariant ignored;
        exec(CODE_CALL, *function.getObject(), *global, args, result ? asScript(*result) : ignored,
             0, 0);
        for (auto task = tasks.begin(); task != tasks.end(); ++task) {
            if ((*task)->id != id)
                continue;
            if ((*task)->repeat) {
                (*task)->due = now + (*task)->period;
            } else {
                const auto held = std::move(*task);
                tasks.erase(task);
            }
            return;
        }
    });
}

// --- Iterators of hosts

void RealEngine::startIterator(Object& object)
{
    auto iterator = std::make_unique<PropertyIterator>();
    iterator->object = ObjectRef(&object);
    object.getProperties(iterator->ids, ENUM_FORIN);
    iterators.push_back(std::move(iterator));
}

int RealEngine::nextIterator()
{
    if (iterators.empty())
        return 0;
    PropertyIterator& innermost = *iterators.back();
    if (++innermost.position < innermost.ids.size())
        return static_cast<int>(innermost.ids[innermost.position]);
    const auto held = std::move(iterators.back());
    iterators.pop_back();
    return 0;
}

} // namespace QxScript
