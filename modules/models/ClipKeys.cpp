#include "ClipKeys.h"

#include "Animation/E3GCKFtm.h"
#include "Animation/E3GCTrackControl.h"
#include "common/Saturate.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace
{

constexpr int MOSTFRAMES = 10000;

bool IsEven(TTrack& track)
{
    if (track.flags & (TRACKFLAG_REPEATBEFORE | TRACKFLAG_REPEATAFTER))
        return false;
    if (track.type == TTrack::ROTATION)
        return static_cast<TRotKey*>(track.Key(0))->type == ROTATIONKEY_QUATERNION;
    return track.type == TTrack::MORPH || !(track.flags & TRACKFLAG_SPLINE) || track.count < 3;
}

std::set<float> GetTimes(std::span<TTrack* const> tracks, const e3_MAINRANGE& clip)
{
    std::set<float> times;
    for (TTrack* const track : tracks)
        for (const e3_KEY* const key : e3Each<e3_KEY>(track))
            times.insert(key->time);
    times.insert(std::max(*times.rbegin(), clip.end)); // files know no other length
    if (std::ranges::all_of(tracks, [](TTrack* track) { return IsEven(*track); }))
        return times;
    const float start = std::min(*times.begin(), clip.start);
    const float length = std::max(*times.rbegin(), clip.end) - start;
    const int frames = std::clamp(Saturate<int>(length * clip.fps), 1, MOSTFRAMES);
    for (int frame = 0; frame <= frames && std::isfinite(length); ++frame)
        times.insert(start + length * float(frame) / float(frames));
    return times;
}

// In the file the node stands as it does now. A clip in which it doesn't move has it elsewhere.
NODEKEYS GetStillKeys(e3_NODE& node, e3_CONTROL& control, float time)
{
    constexpr double EQUAL = 1e-6;
    MATRIX3D now, still;
    node.GetMatrix(&now, false);
    POINT3D position, scale;
    if (!control.GetLocalMatrix(&still) || still.Equal(now, EQUAL) ||
        !still.Decompose(&position, nullptr, &scale, nullptr, nullptr))
        return {};
    QUAT turn;
    still.GetRotate(turn);
    return {{{time, position.x, position.y, position.z}},
            {{time, turn.x, turn.y, turn.z, turn.w}},
            {{time, scale.x, scale.y, scale.z}}};
}

double Dot(std::span<const POINT3D> a, std::span<const POINT3D> b)
{
    double sum = 0;
    for (size_t i = 0; i < a.size(); ++i)
        sum += double(a[i].x) * b[i].x + double(a[i].y) * b[i].y + double(a[i].z) * b[i].z;
    return sum;
}

} // namespace

NODEKEYS GetNodeKeys(e3_NODE& node, e3_MAINRANGE& clip)
{
    NODEKEYS keys;
    e3_BASECONTROL* const control = node.GetController(e3_PROP_TRANSFORM);
    const auto* const range =
        dynamic_cast<e3_TMRANGE*>(control ? control->GetRange(&clip) : nullptr);
    std::vector<TTrack*> tracks;
    for (int type = 0; range && type < 3; ++type)
        if (range->tracks[type] && range->tracks[type]->count)
            tracks.push_back(range->tracks[type]);
    if (tracks.empty()) {
        auto* const moves = dynamic_cast<e3_CONTROL*>(control);
        return moves ? GetStillKeys(node, *moves, clip.end) : keys;
    }
    for (const float time : GetTimes(tracks, clip)) {
        MODELKEY position{time}, rotation{time, 0, 0, 0, 1}, scale{time, 1, 1, 1};
        for (TTrack* const track : tracks) {
            MATRIX3D matrix;
            track->SetPos(nullptr, &matrix, nullptr, time);
            const auto& m = matrix.m;
            if (track->type == TTrack::POSITION) {
                position = {time, float(m[3][0]), float(m[3][1]), float(m[3][2])};
            } else if (track->type == TTrack::SCALE) {
                scale = {time, float(m[0][0]), float(m[1][1]), float(m[2][2])};
            } else {
                const QUAT turn(matrix);
                rotation = {time, turn.x, turn.y, turn.z, turn.w};
            }
        }
        keys.positions.push_back(position);
        keys.rotations.push_back(rotation);
        keys.scales.push_back(scale);
    }
    return keys;
}

// --- Shapes

POSES GetPoses(TOBJ3D& mesh, e3_MAINRANGE& clip)
{
    POSES poses;
    e3_BASECONTROL* const control = mesh.GetController(e3_PROP_MORPH);
    auto* const range = dynamic_cast<e3_TRACKRANGE*>(control ? control->GetRange(&clip) : nullptr);
    TTrack* const track = range ? range->track.get() : nullptr;
    const e3_PTR<TOBJ3D> copy(new TOBJ3D(nullptr));
    if (!track || !track->count || !copy->CreatePoints(mesh.pointcount, false))
        return poses;
    for (const float time : GetTimes({&track, 1}, clip)) {
        std::copy_n(mesh.points, mesh.pointcount, copy->points);
        track->SetPos(copy, nullptr, nullptr, time);
        poses.times.push_back(time);
        poses.points.emplace_back(copy->points, copy->points + copy->pointcount);
    }
    return poses;
}

// Each shape is the pose that the earlier ones reach least; what it explains of the others goes.
MIXTURES FindShapes(const POINTS& rest, std::vector<POINTS> poses)
{
    constexpr double ROUNDING = 1e-6;
    constexpr float LEAST = 1e-5f; // weight
    BOX3D box;
    box.Add(POINT3D()); // far from there, numbers are less exact
    for (const POINT3D& point : rest)
        box.Add(point);
    const double tolerance = ROUNDING * (box.max - box.min).Length();
    for (POINTS& ways : poses)
        for (size_t i = 0; i < rest.size(); ++i)
            ways[i] -= rest[i];

    MIXTURES result;
    result.weights.resize(poses.size());
    for (size_t step = 0; step < poses.size(); ++step) {
        const POINTS farthest = *std::ranges::max_element(
            poses, {}, [](const POINTS& ways) { return Dot(ways, ways); });
        const double square = Dot(farthest, farthest);
        if (!(square > tolerance * tolerance * double(rest.size())))
            break;
        std::vector<float> weights;
        for (POINTS& ways : poses) {
            const float weight = weights.emplace_back(float(Dot(ways, farthest) / square));
            for (size_t i = 0; i < rest.size(); ++i)
                ways[i] -= farthest[i] * weight;
        }
        // Many programs take weights below 0 for 0, so the way back is a shape of its own.
        for (const float way : {1.f, -1.f}) {
            if (std::ranges::none_of(weights, [=](float weight) { return weight * way > LEAST; }))
                continue;
            POINTS& shape = result.shapes.emplace_back(rest);
            for (size_t i = 0; i < rest.size(); ++i)
                shape[i] += farthest[i] * way;
            for (size_t pose = 0; pose < poses.size(); ++pose)
                result.weights[pose].push_back(std::max(weights[pose] * way, 0.f));
        }
    }
    return result;
}
