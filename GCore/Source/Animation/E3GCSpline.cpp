/*
 * Runs a smooth curve through timed keys and evaluates it by time or by length. Keys gather in TCB
 * until an Interpolate finds more than two of them, turns them into cubic segments and drops them;
 * one or two keys are answered without a spline. The free functions work on the finished
 * SplineInfo: a lookup finds a segment i and a place u within it, and then that one cubic is
 * evaluated. The lookups need at least one segment, and key times that don't decrease.
 */
#include "Animation/E3GCSpline.h"

#include <algorithm>
#include <cmath>
#include <new>

// --- The extension

e3_TCB* e3_TCB::Create() { return new (std::nothrow) TCB; }

const char* TCB::GetInterfaceName() { return "TCB"; }

int TCB::GetInterfaceVersion() { return 1; }

int TCB::SetFlags(int) { return 0; }

void TCB::Clear()
{
    spline.reset();
    keys.clear();
}

// The build pads keys and then empties them, so the number that was added is kept apart in
// keyCount.
int TCB::Count() { return spline ? keyCount : static_cast<int>(keys.size()); }

int TCB::Add(float time, const POINT3D* point, float tension, float continuity, float bias)
{
    keys.push_back({time, *point, tension, continuity, bias});
    return static_cast<int>(keys.size()) - 1;
}

bool TCB::Interpolate(float time, POINT3D* out)
{
    if (!spline && keys.size() > 2) {
        keyCount = static_cast<int>(keys.size());
        keys.reserve(keys.size() + 2);
        // KB_PosInitialize makes segments only between inner keys, so each end key is doubled, one
        // unit of time further out. Times 0, 5, 9 become -1, 0, 5, 9, 10, and the curve still runs
        // from 0 to 9.
        keys.insert(keys.begin(), keys.front());
        keys.front().time -= 1;
        keys.push_back(keys.back());
        keys.back().time += 1;
        spline.reset(KB_PosInitialize(static_cast<int>(keys.size()), keys.data()));
        keys.clear();
    }
    if (spline) {
        KB_PosInterpolate0(spline.get(), time, *out);
        return true;
    }
    *out = POINT3D();
    if (keys.empty())
        return false;
    const SPLINEKEY &from = keys.front(), &to = keys.back();
    if (time <= from.time)
        *out = from.point;
    else if (time >= to.time)
        *out = to.point;
    else
        *out = from.point + (to.point - from.point) * ((time - from.time) / (to.time - from.time));
    return true;
}

// --- Building

// How long a tangent is beside its segment, when the segments around the key last unequally long.
// Keys of equal times have none.
static float Share(float segment, float both) { return both > 0 ? 2 * segment / both : 0; }

// The caller owns the result. Fewer than four keys give a spline without segments, which the
// lookups by time or length can't take.
SplineInfo* KB_PosInitialize(int n, const SPLINEKEY* keys)
{
    auto spline = std::make_unique<SplineInfo>();
    for (int i = 0; i + 3 < n; ++i) {
        const SPLINEKEY &k0 = keys[i], &k1 = keys[i + 1], &k2 = keys[i + 2], &k3 = keys[i + 3];
        const POINT3D step = k2.point - k1.point;

        // Tangents are per u, not per unit of time, so Share scales them by the segment's
        // duration. Neighbours lasting 1 and 3 have the shares 0.5 and 1.5; divided by the
        // durations both give 0.5, so with continuity 0 the velocity doesn't jump at the key.
        const float a = Share(k2.time - k1.time, k2.time - k0.time) * 0.5f * (1 - k1.tension);
        const float out0 = a * (1 + k1.continuity) * (1 + k1.bias);
        const float out1 = a * (1 - k1.continuity) * (1 - k1.bias);
        const POINT3D out = step * out1 + (k1.point - k0.point) * out0;

        const float b = Share(k2.time - k1.time, k3.time - k1.time) * 0.5f * (1 - k2.tension);
        const float in0 = b * (1 - k2.continuity) * (1 + k2.bias);
        const float in1 = b * (1 + k2.continuity) * (1 - k2.bias);
        const POINT3D in = (k3.point - k2.point) * in1 + step * in0;

        // Two points and two tangents fix the cubic: at u = 1 the coefficients add up to k2.point,
        // and the derivative c1 + 2 c2 + 3 c3 comes to in.
        spline->segments.push_back({k1.point, out, step * 3 - out * 2 - in, step * -2 + out + in,
                                    k1.time, k2.time, k2.time - k1.time});
    }
    ComputeArcLength(spline.get());
    return spline.release();
}

void KB_PosTerminate(SplineInfo* spline) { delete spline; }

// --- At a time or a length

template<void (*Single)(float, const CubicPolynomial&, POINT3D&)>
static void At(const SplineInfo* spline, int i, float u, POINT3D& out)
{
    Single(u, spline->segments[i], out);
}

template<void (*Single)(float, const CubicPolynomial&, POINT3D&)>
static void AtTime(const SplineInfo* spline, float time, POINT3D& out)
{
    int i;
    float u;
    ComputeIAndU(spline, time, i, u);
    At<Single>(spline, i, u, out);
}

template<void (*Single)(float, const CubicPolynomial&, POINT3D&)>
static void AtLength(const SplineInfo* spline, float length, POINT3D& out)
{
    int i;
    float u;
    InvertIntegral(spline, length, i, u);
    At<Single>(spline, i, u, out);
}

void KB_PosInterpolate0(const SplineInfo* spline, float time, POINT3D& out)
{
    AtTime<InterpolateSingle0>(spline, time, out);
}

void KB_PosInterpolate1(const SplineInfo* spline, float time, POINT3D& out)
{
    AtTime<InterpolateSingle1>(spline, time, out);
}

void KB_PosInterpolate2(const SplineInfo* spline, float time, POINT3D& out)
{
    AtTime<InterpolateSingle2>(spline, time, out);
}

void KB_PosInterpolate0_AL(const SplineInfo* spline, float length, POINT3D& out)
{
    AtLength<InterpolateSingle0>(spline, length, out);
}

void KB_PosInterpolate1_AL(const SplineInfo* spline, float length, POINT3D& out)
{
    AtLength<InterpolateSingle1>(spline, length, out);
}

void KB_PosInterpolate2_AL(const SplineInfo* spline, float length, POINT3D& out)
{
    AtLength<InterpolateSingle2>(spline, length, out);
}

float KB_PosLength(const SplineInfo* spline, float time)
{
    int i;
    float u;
    ComputeIAndU(spline, time, i, u);
    // Adding lengths[i] would give the length from the curve's start, which is what the _AL
    // functions take.
    return Length(spline->segments[i], u);
}

float KB_PosTotalLength(const SplineInfo* spline) { return spline->totalLength; }

void InterpolateSingle0(float u, const CubicPolynomial& segment, POINT3D& out)
{
    out = segment.c0 + (segment.c1 + (segment.c2 + segment.c3 * u) * u) * u;
}

void InterpolateSingle1(float u, const CubicPolynomial& segment, POINT3D& out)
{
    out = segment.c1 + (segment.c2 * 2 + segment.c3 * (3 * u)) * u;
}

void InterpolateSingle2(float u, const CubicPolynomial& segment, POINT3D& out)
{
    out = segment.c2 * 2 + segment.c3 * (6 * u);
}

void ComputeIAndU(const SplineInfo* spline, float time, int& i, float& u)
{
    const std::vector<CubicPolynomial>& segments = spline->segments;
    i = 0;
    u = 0;
    if (!(time > segments.front().start))
        return;
    if (time >= segments.back().end) {
        i = static_cast<int>(segments.size()) - 1;
        u = 1;
        return;
    }
    // Finds the first segment that ends after time. A time on a border belongs to the later
    // segment, at u = 0, and segments of no duration are passed over, so range isn't zero below.
    // With segments 0 to 10 and 10 to 30, time 15 gives i = 1 and u = 0.25.
    const auto segment = std::partition_point(
        segments.begin(), segments.end(),
        [time](const CubicPolynomial& segment) { return time >= segment.end; });
    i = static_cast<int>(segment - segments.begin());
    u = (time - segment->start) / segment->range;
}

// --- Lengths

float Speed(const CubicPolynomial& segment, float u)
{
    POINT3D speed;
    InterpolateSingle1(u, segment, speed);
    return static_cast<float>(std::sqrt(double(Dot(speed, speed))));
}

// Gauss and Legendre's rule with five points, on 0 to 1.
float Length(const CubicPolynomial& segment, float u)
{
    // The nodes are scaled to lie between 0 and u, hence the factor u at the end. The weights add
    // up to 1, so a constant speed of 4 gives a length of 2 at u = 0.5.
    constexpr float modRoot[] = {0.0469100770f, 0.2307653449f, 0.5f, 0.7692346551f, 0.9530899230f};
    constexpr float modCoeff[] = {0.1184634425f, 0.2393143352f, 0.2844444444f, 0.2393143352f,
                                  0.1184634425f};
    float sum = 0;
    for (int k = 0; k < 5; ++k)
        sum += modCoeff[k] * Speed(segment, u * modRoot[k]);
    return u * sum;
}

void ComputeArcLength(SplineInfo* spline)
{
    spline->lengths.assign(1, 0);
    for (const CubicPolynomial& segment : spline->segments)
        spline->lengths.push_back(spline->lengths.back() + Length(segment, 1));
    spline->totalLength = spline->lengths.back();
}

void InvertIntegral(const SplineInfo* spline, float length, int& i, float& u)
{
    constexpr int MAXSTEPS = 32;
    const std::vector<float>& lengths = spline->lengths;
    i = 0;
    u = 0;
    if (!(length > 0))
        return;
    if (length >= spline->totalLength) {
        i = static_cast<int>(spline->segments.size()) - 1;
        u = 1;
        return;
    }
    // Takes the first segment whose end reaches length. With lengths 0, 2, 5 a length of 3 gives i
    // = 1, a rest of 1 and a first guess of u = 1/3. The entry at i is below length, so the
    // divisor isn't zero.
    i = static_cast<int>(std::lower_bound(lengths.begin() + 1, lengths.end(), length) -
                         lengths.begin()) -
        1;
    const CubicPolynomial& segment = spline->segments[i];
    const float rest = length - lengths[i];
    u = rest / (lengths[i + 1] - lengths[i]);
    // Newton's steps: speed is the slope of Length over u. The count is limited because at large
    // lengths a float may be too coarse to come within 1e-6, and a speed of 0 allows no step.
    for (int step = 0; step < MAXSTEPS; ++step) {
        const float difference = Length(segment, u) - rest, speed = Speed(segment, u);
        if (std::abs(double(difference)) <= 1e-6 || speed == 0)
            return;
        u -= difference / speed;
    }
}
