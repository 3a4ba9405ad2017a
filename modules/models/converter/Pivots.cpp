#include "Pivots.h"

#include <algorithm>
#include <assimp/scene.h>
#include <cmath>
#include <cstring>
#include <map>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace
{

constexpr double LARGESTTURN = AI_MATH_PI / 18; // between two keys: places go straight between them

using TRACKS = std::map<std::string_view, aiNodeAnim*>;
using CHAIN = std::vector<const aiNode*>; // pivots, each below the one before, and their node

constexpr char PIVOT[] = "_$AssimpFbx$_"; // between the name of the node and what the pivot does

bool IsPivot(const aiNode& node) { return strstr(node.mName.C_Str(), PIVOT); }

template<class Key, class Value>
Value ValueAt(const Key* keys, unsigned count, double time, Value value)
{
    const auto isBefore = [](double time, const Key& key) { return time < key.mTime; };
    const Key* const next = std::upper_bound(keys, keys + count, time, isBefore);
    if (next == keys || next == keys + count)
        return !count ? value : next == keys ? next->mValue : next[-1].mValue;
    const double part = (time - next[-1].mTime) / (next->mTime - next[-1].mTime);
    Assimp::Interpolator<Key>()(value, next[-1], *next, ai_real(part));
    return value;
}

struct PLACE {
    double time;
    aiVector3D scale, position;
    aiQuaternion rotation;

    PLACE(const CHAIN& chain, const TRACKS& tracks, double time) : time(time)
    {
        aiMatrix4x4 matrix;
        for (const aiNode* const node : chain) {
            const auto found = tracks.find(node->mName.C_Str());
            if (found == tracks.end()) {
                matrix *= node->mTransformation;
                continue;
            }
            const aiNodeAnim& track = *found->second;
            matrix *= aiMatrix4x4(
                ValueAt(track.mScalingKeys, track.mNumScalingKeys, time, aiVector3D(1)),
                ValueAt(track.mRotationKeys, track.mNumRotationKeys, time, aiQuaternion()),
                ValueAt(track.mPositionKeys, track.mNumPositionKeys, time, aiVector3D()));
        }
        matrix.Decompose(scale, rotation, position);
    }

    double TurnTo(const PLACE& to) const
    {
        const aiQuaternion &a = rotation, &b = to.rotation;
        return 2 * std::acos(std::min(
                       1.0, std::abs(double(a.w * b.w + a.x * b.x + a.y * b.y + a.z * b.z))));
    }
};

template<class Key> void AddTimes(std::set<double>& times, const Key* keys, unsigned count)
{
    for (const Key& key : std::span(keys, count > 1 ? count : 0)) // one key may have any time
        times.insert(key.mTime);
}

// What moves the pivots moves the node. Null if nothing does.
aiNodeAnim* MergeTracks(const CHAIN& chain, const TRACKS& tracks)
{
    std::set<double> times;
    bool isMoving = false;
    for (const aiNode* const node : chain)
        if (const auto found = tracks.find(node->mName.C_Str()); found != tracks.end()) {
            const aiNodeAnim& track = *found->second;
            AddTimes(times, track.mPositionKeys, track.mNumPositionKeys);
            AddTimes(times, track.mRotationKeys, track.mNumRotationKeys);
            AddTimes(times, track.mScalingKeys, track.mNumScalingKeys);
            isMoving = true;
        }
    if (!isMoving)
        return nullptr;
    if (chain.size() == 1)
        return tracks.at(chain[0]->mName.C_Str());
    if (times.empty())
        times.insert(0);
    std::vector<PLACE> places;
    for (const double time : times) {
        const PLACE next(chain, tracks, time);
        if (!places.empty()) {
            const PLACE last = places.back();
            const double steps = std::ceil(last.TurnTo(next) / LARGESTTURN);
            for (double step = 1; step < steps; ++step)
                places.emplace_back(chain, tracks, std::lerp(last.time, time, step / steps));
        }
        places.push_back(next);
    }
    auto* const merged = new aiNodeAnim;
    merged->mNodeName = chain.back()->mName;
    merged->mNumPositionKeys = merged->mNumRotationKeys = merged->mNumScalingKeys =
        unsigned(places.size());
    merged->mPositionKeys = new aiVectorKey[places.size()];
    merged->mRotationKeys = new aiQuatKey[places.size()];
    merged->mScalingKeys = new aiVectorKey[places.size()];
    for (size_t i = 0; i < places.size(); ++i) {
        merged->mPositionKeys[i] = {places[i].time, places[i].position};
        merged->mRotationKeys[i] = {places[i].time, places[i].rotation};
        merged->mScalingKeys[i] = {places[i].time, places[i].scale};
    }
    return merged;
}

// Where only some axes have keys, Assimp puts the others at 0, however the node stands.
void KeepStillAxes(const aiNode& node, const aiNodeAnim& track)
{
    const std::span places(track.mPositionKeys, track.mNumPositionKeys);
    const std::span turns(track.mRotationKeys, track.mNumRotationKeys);
    aiVector3D scale, angles, still;
    node.mTransformation.Decompose(scale, angles, still);
    const aiQuaternion turn{aiMatrix3x3(node.mTransformation)};
    const auto part = [](const aiQuaternion& q, int axis) {
        return aiVector3D(q.x, q.y, q.z)[axis];
    };
    for (int axis = 0; axis < 3; ++axis) {
        if (std::ranges::all_of(places, [=](const auto& key) { return key.mValue[axis] == 0; }))
            for (aiVectorKey& key : places)
                key.mValue[axis] = still[axis];

        const auto turnsAlone = [&](const aiQuaternion& q) {
            return std::hypot(part(q, (axis + 1) % 3), part(q, (axis + 2) % 3)) < 1e-6;
        };
        const auto isTurned = [&](const aiQuatKey& key) { return part(key.mValue, axis) != 0; };
        if (!turnsAlone(turn) && std::ranges::any_of(turns, isTurned) &&
            std::ranges::all_of(turns, turnsAlone, &aiQuatKey::mValue))
            for (aiQuatKey& key : turns) {
                angles[axis] = 2 * std::atan2(part(key.mValue, axis), key.mValue.w);
                aiMatrix4x4 matrix;
                key.mValue = aiQuaternion(aiMatrix3x3(matrix.FromEulerAnglesXYZ(angles)));
            }
    }
}

void MergeTracks(const aiNode& node, CHAIN chain, const TRACKS& tracks,
                 std::vector<aiNodeAnim*>& merged)
{
    chain.push_back(&node);
    if (IsPivot(node)) {
        if (const auto found = tracks.find(node.mName.C_Str()); found != tracks.end())
            KeepStillAxes(node, *found->second);
    } else {
        const std::string own = std::string(node.mName.C_Str()) + PIVOT;
        if (tracks.contains(node.mName.C_Str())) // which has all that its own pivots do
            std::erase_if(chain, [&](const aiNode* pivot) {
                return std::string_view(pivot->mName.C_Str()).starts_with(own);
            });
        merged.push_back(MergeTracks(chain, tracks));
        chain.clear();
    }
    for (const aiNode* const child : std::span(node.mChildren, node.mNumChildren))
        MergeTracks(*child, chain, tracks, merged);
}

void MergeNodes(aiNode& node)
{
    std::vector<aiNode*> children;
    for (aiNode* const child : std::span(node.mChildren, node.mNumChildren)) {
        MergeNodes(*child);
        if (!IsPivot(*child)) {
            children.push_back(child);
            continue;
        }
        for (aiNode* const below : std::span(child->mChildren, child->mNumChildren)) {
            below->mTransformation = child->mTransformation * below->mTransformation;
            below->mParent = &node;
            children.push_back(below);
        }
    }
    node.mNumChildren = unsigned(children.size());
    node.mChildren = new aiNode*[children.size()];
    std::ranges::copy(children, node.mChildren);
}

} // namespace

void MergePivots(const aiScene& scene)
{
    for (aiAnimation* const clip : std::span(scene.mAnimations, scene.mNumAnimations)) {
        TRACKS tracks;
        for (aiNodeAnim* const track : std::span(clip->mChannels, clip->mNumChannels))
            tracks.emplace(track->mNodeName.C_Str(), track);
        std::vector<aiNodeAnim*> merged;
        MergeTracks(*scene.mRootNode, {}, tracks, merged);
        std::erase(merged, nullptr);
        clip->mNumChannels = unsigned(merged.size());
        clip->mChannels = new aiNodeAnim*[merged.size()];
        std::ranges::copy(merged, clip->mChannels);
    }
    MergeNodes(*scene.mRootNode);
}
