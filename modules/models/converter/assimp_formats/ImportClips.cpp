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

MODELBLENDS ImportBlends(const aiMeshMorphAnim& from, uint32_t node, size_t shapes, double rate)
{
    std::vector<float> times, weights;
    for (const aiMeshMorphKey& key : std::span(from.mKeys, from.mNumKeys)) {
        const auto time = float(key.mTime / rate);
        if (!std::isfinite(time))
            continue;
        times.push_back(time);
        weights.resize(times.size() * shapes);
        for (unsigned i = 0; i < key.mNumValuesAndWeights; ++i)
            if (key.mValues[i] < shapes && std::isfinite(key.mWeights[i]))
                weights[(times.size() - 1) * shapes + key.mValues[i]] = float(key.mWeights[i]);
    }
    return {node, Keep(std::move(times)), Keep(std::move(weights))};
}

// Assimp joins the names that Collada files give an animation and its part, which are often equal.
std::string_view GetName(const aiAnimation& clip)
{
    const std::string_view name = Text(clip.mName);
    const std::string_view half = name.substr(0, name.size() / 2);
    return name == std::string(half) + '_' + std::string(half) ? half : name;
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
        clip.name = GetName(*from);
        clip.duration = float(from->mDuration / rate);
        for (const aiNodeAnim* const moves : std::span(from->mChannels, from->mNumChannels)) {
            const auto found = numbers.find(Text(moves->mNodeName));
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
        for (const aiMeshMorphAnim* const blend :
             std::span(from->mMorphMeshChannels, from->mNumMorphMeshChannels)) {
            const std::string_view name = Text(blend->mName);
            const auto found =
                numbers.find(name.substr(0, name.find('*'))); // and the mesh's number
            if (found != numbers.end() && model.nodes[found->second].mesh != MODEL_NONE)
                clip.blends.push_back(ImportBlends(
                    *blend, found->second,
                    model.meshes[model.nodes[found->second].mesh].shapes.size(), rate));
        }
        if (!clip.tracks.empty() || !clip.blends.empty())
            model.clips.push_back(std::move(clip));
    }
}
