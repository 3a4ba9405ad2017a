#include "Import.h"

#include <cmath>
#include <map>
#include <string_view>
#include <vector>

namespace
{

constexpr double USUALRATE = 30; // of files that tell none

MODELKEY Key(const aiVector3D& v) { return {0, v.x, v.y, v.z}; }

// The engine turns the other way round.
MODELKEY Key(const aiQuaternion& q) { return {0, -q.x, -q.y, -q.z, q.w}; }

// Every track gets a key: without one the engine would take the identity.
template<class Key, class Value, class Change>
std::span<const MODELKEY> ImportKeys(const Key* keys, unsigned count, double rate,
                                     const Value& still, const Change& change)
{
    std::vector<MODELKEY> result;
    for (const Key& from : std::span(keys, count)) {
        MODELKEY key = ::Key(change(from.mValue));
        key.time = float(from.mTime / rate);
        if (std::isfinite(key.time + key.x + key.y + key.z + key.w))
            result.push_back(key);
    }
    if (result.empty())
        result.push_back(::Key(change(still)));
    return Keep(std::move(result));
}

} // namespace

void IMPORTER::ImportClips(MODEL& model) const
{
    std::map<std::string_view, uint32_t> numbers; // the first node of a name moves
    for (uint32_t i = 0; i < model.nodes.size(); ++i)
        numbers.emplace(model.nodes[i].name, i);

    for (const aiAnimation* const from : std::span(scene.mAnimations, scene.mNumAnimations)) {
        const double rate = from->mTicksPerSecond > 0 ? from->mTicksPerSecond : USUALRATE;
        MODELCLIP clip;
        clip.name = {from->mName.data, from->mName.length};
        clip.duration = float(from->mDuration / rate);
        for (const aiNodeAnim* const moves : std::span(from->mChannels, from->mNumChannels)) {
            const auto found = numbers.find({moves->mNodeName.data, moves->mNodeName.length});
            const aiNode* const node = scene.mRootNode->FindNode(moves->mNodeName);
            if (found == numbers.end() || !node)
                continue;
            aiVector3D scale, position;
            aiQuaternion rotation;
            node->mTransformation.Decompose(scale, rotation, position);

            const bool isTurned = found->second == 0 && IsYUp();
            const aiQuaternion upright(aiVector3D(1, 0, 0), float(AI_MATH_HALF_PI));
            const auto place = [&](const aiVector3D& v) {
                return isTurned ? aiVector3D(v.x, -v.z, v.y) : v;
            };
            const auto turn = [&](const aiQuaternion& q) { return isTurned ? upright * q : q; };
            const auto keep = [](const aiVector3D& v) { return v; };
            clip.tracks.push_back(
                {found->second,
                 ImportKeys(moves->mPositionKeys, moves->mNumPositionKeys, rate, position, place),
                 ImportKeys(moves->mRotationKeys, moves->mNumRotationKeys, rate, rotation, turn),
                 ImportKeys(moves->mScalingKeys, moves->mNumScalingKeys, rate, scale, keep)});
        }
        if (!clip.tracks.empty())
            model.clips.push_back(std::move(clip));
    }
}
