#include "FbxCurve.h"

#include "Bend.h"
#include "common/Saturate.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace
{

enum : int {
    STAYS = 0x2,
    BENT = 0x8,
    SMOOTH = 0x300,   // has no slopes of its own
    BYTIME = 0x2000,  // the longer way to a neighbour counts more
    INRANGE = 0x6000, // never leaves the range between two keys
};

// Newer text has the bits of these floats, as whole numbers that are far beyond any slope.
std::vector<double> GetSlopes(const FBXNODE& from)
{
    constexpr double LEASTBITS = 1 << 23;
    std::vector<double> slopes = from.GetList();
    const bool isText = !from.values.empty() && !from.values[0].type;
    for (double& slope : slopes)
        if (const int bits = Saturate<int>(slope);
            isText && bits == slope && std::abs(slope) >= LEASTBITS)
            slope = std::bit_cast<float>(bits);
    return slopes;
}

} // namespace

FBXCURVE::FBXCURVE(const FBXNODE& from, double still, bool isAngle) : isAngle(isAngle)
{
    const std::vector<double> times = from["KeyTime"].GetList();
    const std::vector<double> values = from["KeyValueFloat"].GetList();
    for (size_t i = 0; i < std::min(times.size(), values.size()); ++i) {
        const double time = times[i] / FBXSECOND;
        if (keys.empty() || time > keys.back().time)
            keys.push_back({time, values[i], 0, 0, 0});
    }
    if (keys.empty())
        keys.push_back({0, still, 0, 0, 0});

    // Neighbours that go on in the same way tell it once.
    constexpr size_t DATA = 4; // two slopes and two more
    const std::vector<double> flags = from["KeyAttrFlags"].GetList();
    const std::vector<double> data = GetSlopes(from["KeyAttrDataFloat"]);
    const std::vector<double> counts = from["KeyAttrRefCount"].GetList();
    size_t key = 0;
    for (size_t i = 0; i < std::min({flags.size(), counts.size(), data.size() / DATA}); ++i)
        for (double left = counts[i]; left > 0 && key < keys.size(); --left, ++key) {
            keys[key].flags = Saturate<int>(flags[i]);
            keys[key].out = data[i * DATA];
            keys[key].in = data[i * DATA + 1];
        }
    for (key = 0; key < keys.size(); ++key)
        if (keys[key].flags & SMOOTH) {
            keys[key].out = GetSlope(key);
            if (key)
                keys[key - 1].in = keys[key].out;
        }
}

double FBXCURVE::GetSlope(size_t key) const
{
    constexpr double STEEPEST = 3; // times the straight way
    const size_t last = keys.size() - 1;
    if (!last)
        return 0;
    const bool isInRange = (keys[key].flags & INRANGE) == INRANGE;
    const double before = GetStraightSlope(key ? key - 1 : 0);
    const double behind = GetStraightSlope(std::min(key, last - 1));
    if (isInRange && (key == 0 || key == last || before * behind <= 0))
        return 0;
    double slope = (before + behind) / 2;
    if (keys[key].flags & BYTIME && key && key < last)
        slope =
            (keys[key + 1].value - keys[key - 1].value) / (keys[key + 1].time - keys[key - 1].time);
    const double most = STEEPEST * std::min(std::abs(before), std::abs(behind));
    return isInRange ? std::clamp(slope, -most, most) : slope;
}

double FBXCURVE::At(double time) const
{
    const auto next = std::ranges::upper_bound(keys, time, {}, &KEY::time);
    if (next == keys.begin() || next == keys.end())
        return next == keys.begin() ? next->value : next[-1].value;
    const KEY& last = next[-1];
    if (last.flags & STAYS)
        return last.value;
    const double length = next->time - last.time, t = (time - last.time) / length;
    if (!(last.flags & BENT))
        return std::lerp(last.value, next->value, t);
    return Bend(t, last.value, length * last.out, length * last.in, next->value);
}

void FBXCURVE::AddTimes(std::vector<double>& times) const
{
    constexpr double JUMP = 1e-4, RATE = 30, LARGESTTURN = 10, MOST = 1000;
    for (size_t i = 0; i < keys.size(); ++i) {
        times.push_back(keys[i].time);
        if (i + 1 == keys.size())
            break;
        const KEY& next = keys[i + 1];
        const double length = next.time - keys[i].time;
        if (keys[i].flags & STAYS) {
            times.push_back(next.time - std::min(JUMP, length / 2));
            continue;
        }
        double steps = isAngle ? std::abs(next.value - keys[i].value) / LARGESTTURN : 1;
        if (keys[i].flags & BENT)
            steps = std::max(steps, length * RATE);
        steps = std::ceil(std::min(steps, MOST));
        for (double step = 1; step < steps; ++step)
            times.push_back(keys[i].time + length * step / steps);
    }
}

std::vector<double> FBXCURVE::GetTimes(std::span<const FBXCURVE> curves, double start, double end)
{
    std::vector<double> times = {start, end};
    for (const FBXCURVE& curve : curves)
        curve.AddTimes(times);
    std::erase_if(times, [=](double time) { return time < start || time > end; });
    std::ranges::sort(times);
    times.erase(std::unique(times.begin(), times.end()), times.end());
    return times;
}
