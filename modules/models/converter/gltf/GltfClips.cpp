#include "Bend.h"
#include "GltfMesh.h"
#include "GltfReader.h"
#include "Keep.h"

#include <algorithm>
#include <cmath>

namespace
{

// Clips go straight from key to key.
struct CURVE {
    std::vector<float> times, values; // of each key so many as the curve is wide

    void Add(float time, size_t width, const auto& get)
    {
        if (!std::isfinite(time))
            return;
        times.push_back(time);
        for (size_t i = 0; i < width; ++i) {
            const float value = get(i);
            values.push_back(std::isfinite(value) ? value : 0);
        }
    }
};

CURVE ReadCurve(const GLTFFILE& file, const GLTFVALUE& sampler, size_t width, size_t elementWidth)
{
    constexpr int PIECES = 16; // of a bent way
    const std::string_view kind = sampler["interpolation"].GetText("LINEAR");
    const bool isBent = kind == "CUBICSPLINE"; // then keys also tell how the way comes and goes
    const auto times = file.ReadAll<float>(sampler["input"].GetIndex());
    const auto values = file.ReadAll<float>(sampler["output"].GetIndex(), elementWidth);
    const size_t step = isBent ? 3 * width : width;
    const size_t count = width ? std::min(times.size(), values.size() / step) : 0;
    CURVE curve;
    for (size_t key = 0; key < count; ++key) {
        const float* const own = &values[key * step + (isBent ? width : 0)];
        const float* const before = own - step;
        if (key && kind == "STEP")
            curve.Add(std::nextafter(times[key], -INFINITY), width,
                      [&](size_t i) { return before[i]; });
        for (int piece = 1; key && isBent && piece < PIECES; ++piece) {
            const float time = times[key] - times[key - 1];
            const float t = float(piece) / PIECES;
            curve.Add(times[key - 1] + t * time, width, [&](size_t i) {
                return Bend(t, before[i], (before + width)[i] * time, (own - width)[i] * time,
                            own[i]);
            });
        }
        curve.Add(times[key], width, [&](size_t i) { return own[i]; });
    }
    return curve;
}

// The tracks of a node, which stand still at first: without a key the engine would take the
// identity. The top node stands upright.
class TRACKS
{
public:
    TRACKS(uint32_t node, const GLTFPLACE& still) : isTop(node == 0)
    {
        tracks.node = node;
        Set("translation", {{0}, {still.position.x, still.position.y, still.position.z}});
        Set("rotation", {{0}, {still.turn.x, still.turn.y, still.turn.z, still.turn.w}});
        Set("scale", {{0}, {still.scale.x, still.scale.y, still.scale.z}});
    }

    void Set(std::string_view path, const CURVE& curve)
    {
        const bool isTurn = path == "rotation";
        std::vector<MODELKEY> keys;
        for (size_t i = 0; i < curve.times.size(); ++i) {
            const float* const v = &curve.values[i * (isTurn ? 4 : 3)];
            keys.push_back(isTurn                     ? MakeTurn({v[3], v[0], v[1], v[2]})
                           : isTop && path != "scale" ? MODELKEY{0, v[0], -v[2], v[1]}
                                                      : MODELKEY{0, v[0], v[1], v[2]});
            keys.back().time = curve.times[i];
        }
        if (!keys.empty())
            (isTurn            ? tracks.rotations
             : path == "scale" ? tracks.scales
                               : tracks.positions) = Keep(std::move(keys));
    }

    MODELTRACKS tracks;

private:
    // The engine turns the other way round.
    MODELKEY MakeTurn(aiQuaternion q) const
    {
        if (isTop)
            q = aiQuaternion(aiVector3D(1, 0, 0), float(AI_MATH_HALF_PI)) * q;
        q.Normalize();
        return {0, -q.x, -q.y, -q.z, q.w};
    }

    bool isTop;
};

} // namespace

void GLTFREADER::ReadClip(const GLTFVALUE& from)
{
    const std::vector<GLTFVALUE> samplers = from["samplers"].GetItems();
    MODELCLIP clip;
    clip.name = from["name"].GetText();
    std::map<uint32_t, TRACKS> tracks;
    for (const GLTFVALUE& channel : from["channels"].GetItems()) {
        const GLTFVALUE target = channel["target"];
        const std::string_view path = target["path"].GetText();
        const uint32_t index = target["node"].GetIndex(), sampler = channel["sampler"].GetIndex();
        if (index == MODEL_NONE) // an extension names something else
            continue;
        const GLTFVALUE& place = file.At("nodes", index);
        const uint32_t node = numbers[index];
        if (node == MODEL_NONE) // not in this scene
            continue;
        if (sampler >= samplers.size())
            throw std::runtime_error("a curve of it is missing");
        CURVE curve;
        if (path == "weights") {
            if (model.nodes[node].mesh == MODEL_NONE)
                continue;
            const std::vector<float> still = GetShapeWeights(file, place);
            curve = ReadCurve(file, samplers[sampler], still.size(), 1);
            for (size_t i = 0; i < curve.values.size(); ++i)
                curve.values[i] -= still[i % still.size()];
            clip.blends.push_back(
                {node, Keep(std::vector(curve.times)), Keep(std::move(curve.values))});
        } else {
            const size_t width = path == "rotation" ? 4 : 3;
            curve = ReadCurve(file, samplers[sampler], width, width);
            tracks.try_emplace(node, node, GetPlace(place)).first->second.Set(path, curve);
        }
        for (const float time : curve.times)
            clip.duration = std::max(clip.duration, time);
    }
    for (const auto& [node, its] : tracks)
        clip.tracks.push_back(its.tracks);
    if (!clip.tracks.empty() || !clip.blends.empty())
        model.clips.push_back(std::move(clip));
}

void GLTFREADER::ReadClips()
{
    for (const GLTFVALUE& clip : file.GetList("animations"))
        ReadClip(clip);
}
