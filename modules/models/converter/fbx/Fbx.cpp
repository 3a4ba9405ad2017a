#include "Fbx.h"

#include "FbxCurve.h"
#include "Keep.h"
#include "Matrix.h"

#include <algorithm>
#include <assimp/SceneCombiner.h>
#include <cmath>
#include <tuple>

namespace
{

constexpr std::string_view MOVE = "AnimationCurveNode"; // has the curves of a property

// Packed files have the name before its kind, text has it behind.
std::string_view GetName(const FBXNODE& node)
{
    const std::string_view name = node.GetText(1);
    const size_t end = name.find('\0'), kind = name.find("::");
    return end != name.npos || kind == name.npos ? name.substr(0, end) : name.substr(kind + 2);
}

// What bends the meshes of a part: shapes and bones.
std::vector<const FBXOBJECT*> GetDeformers(const FBXOBJECT& part)
{
    std::vector<const FBXOBJECT*> found;
    for (const FBXOBJECT* const mesh : part.GetAll("Geometry"))
        for (const FBXOBJECT* const all : mesh->GetAll("Deformer"))
            std::ranges::copy(all->GetAll("Deformer"), std::back_inserter(found));
    return found;
}

// --- Shapes

// One or more shapes of a mesh that follow each other: each is reached at its own percent.
struct CHANNEL {
    const FBXOBJECT* object;
    double percent;
    std::vector<double> full; // of each shape

    void AddWeights(std::vector<float>& weights) const
    {
        const size_t first = weights.size();
        weights.resize(first + full.size());
        size_t shape = 0;
        while (shape + 1 < full.size() && percent > full[shape])
            ++shape;
        const double before = shape ? full[shape - 1] : 0;
        if (shape >= full.size() || full[shape] == before)
            return;
        const auto weight = float((percent - before) / (full[shape] - before));
        weights[first + shape] = weight;
        if (shape)
            weights[first + shape - 1] = 1 - weight;
    }
};

std::vector<CHANNEL> GetChannels(const FBXOBJECT& part)
{
    std::vector<CHANNEL> channels;
    for (const FBXOBJECT* const from : GetDeformers(part))
        if (from->node->GetText(2) == "BlendShapeChannel") {
            const FBXNODE& node = *from->node;
            channels.push_back(
                {from, node["DeformPercent"].GetNumber(0), node["FullWeights"].GetList()});
            channels.back().full.resize(from->GetAll("Geometry").size(), 100);
        }
    return channels;
}

std::vector<float> GetWeights(std::span<const CHANNEL> channels)
{
    std::vector<float> weights;
    for (const CHANNEL& channel : channels)
        channel.AddWeights(weights);
    return weights;
}

// --- Meshes

void Blend(const aiMesh& mesh, std::span<const float> weights)
{
    const std::span shapes(mesh.mAnimMeshes, std::min<size_t>(mesh.mNumAnimMeshes, weights.size()));
    for (unsigned i = 0; i < mesh.mNumVertices; ++i) {
        aiVector3D way;
        for (size_t shape = 0; shape < shapes.size(); ++shape)
            way += (shapes[shape]->mVertices[i] - mesh.mVertices[i]) * weights[shape];
        mesh.mVertices[i] += way;
        for (const aiAnimMesh* const shape : shapes)
            shape->mVertices[i] += way;
    }
}

// Parts can share a mesh that lies beside each of them in another way.
class MESHES
{
public:
    explicit MESHES(aiScene& scene)
        : scene(scene), meshes(scene.mMeshes, scene.mMeshes + scene.mNumMeshes)
    {
    }

    void Use(unsigned& mesh, const FBXPART& part, std::span<const float> weights)
    {
        const aiMatrix4x4 beside = part.GetMeshPlace().GetMatrix();
        if (beside.IsIdentity() && std::ranges::count(weights, 0) == std::ssize(weights))
            return;
        const auto [made, isNew] =
            all.try_emplace({mesh, part.values[FBXPART::MESHTRANSLATION],
                             part.values[FBXPART::MESHROTATION], part.values[FBXPART::MESHSCALING]},
                            unsigned(meshes.size()));
        if (isNew) {
            aiMesh* copy = nullptr;
            Assimp::SceneCombiner::Copy(&copy, meshes[mesh]);
            Blend(*copy, weights);
            MoveMesh(*copy, beside);
            meshes.push_back(copy);
        }
        mesh = made->second;
    }

    void Finish()
    {
        scene.mNumMeshes = unsigned(meshes.size());
        scene.mMeshes = new aiMesh*[meshes.size()];
        std::ranges::copy(meshes, scene.mMeshes);
    }

private:
    using VECTOR = aiVector3t<double>;

    aiScene& scene;
    std::vector<aiMesh*> meshes;
    std::map<std::tuple<unsigned, VECTOR, VECTOR, VECTOR>, unsigned> all;
};

// --- Clips

// What a clip changes. Its layers add up, but most multiply scales, and some replace others.
struct MOTION {
    enum KIND : uint8_t { NUMBER, ANGLE, FACTOR };

    // What a layer says of a number. Without a curve it stands still.
    void Add(const FBXOBJECT& move, std::string_view name, double& value, KIND kind,
             const FBXLAYER& layer)
    {
        const bool isFirst = std::ranges::find(parts, &value, &PART::value) == parts.end();
        const bool replaces = isFirst || layer.replaces;
        if (kind == FACTOR && layer.addsScales)
            kind = NUMBER;
        const double still = move.node->GetProperty(name, replaces ? value : kind == FACTOR);
        const auto found = std::ranges::find_if(move.children, [&](const FBXOBJECT::CHILD& child) {
            return child.property == name && child.object->IsA("AnimationCurve");
        });
        const bool hasCurve = found != move.children.end();
        hasCurves |= hasCurve;
        curves.emplace_back(hasCurve ? *found->object->node : FBXNODE(), still, kind == ANGLE);
        const double weight = isFirst ? 1 : layer.weight;
        parts.push_back({&value, kind, replaces ? 1 - weight : 1, weight});
    }

    void SetTime(double time) const
    {
        for (size_t i = 0; i < curves.size(); ++i) {
            const auto& [value, kind, kept, weight] = parts[i];
            const double own = curves[i].At(time);
            *value = kept == 0        ? own
                     : kind == FACTOR ? std::copysign(std::pow(std::abs(*value), kept) *
                                                          std::pow(std::abs(own), weight),
                                                      kept < 1 ? own : *value * own)
                                      : *value * kept + own * weight;
        }
    }

    struct PART {
        double* value;
        KIND kind;
        double kept, weight; // how much earlier layers and this one count
    };
    std::vector<FBXCURVE> curves;
    std::vector<PART> parts; // of each curve
    bool hasCurves = false;
};

std::span<const MODELKEY> KeepKeys(std::vector<MODELKEY>& keys)
{
    const auto isBad = [](const MODELKEY& key) {
        return !std::isfinite(key.x + key.y + key.z + key.w);
    };
    const auto isFirst = [&](const MODELKEY& key) {
        return std::tie(key.x, key.y, key.z, key.w) ==
               std::tie(keys[0].x, keys[0].y, keys[0].z, keys[0].w);
    };
    std::erase_if(keys, isBad);
    if (std::ranges::all_of(keys, isFirst))
        keys.resize(std::min<size_t>(keys.size(), 1));
    return Keep(std::move(keys));
}

} // namespace

std::vector<const FBXOBJECT*> FBXOBJECT::GetAll(std::string_view kind) const
{
    std::vector<const FBXOBJECT*> found;
    for (const CHILD& child : children)
        if (child.object->IsA(kind))
            found.push_back(child.object);
    return found;
}

FBXREADER::FBXREADER(std::span<const char> bytes) : file(ReadFbx(bytes))
{
    for (const FBXNODE& type : file["Definitions"].children)
        if (type.GetText(0) == "Model")
            standard.Read(type["PropertyTemplate"]);
    for (const FBXNODE& node : file["Objects"].children)
        objects[node.GetText(0)].node = &node;
    for (const FBXNODE& link : file["Connections"].children) {
        FBXOBJECT& parent = objects[link.GetText(2)];
        parent.children.push_back({&objects[link.GetText(1)], link.GetText(3)});
        if (link.GetNumber(2) == 0)
            top = &parent;
    }
}

FBXPART FBXREADER::GetPart(const FBXOBJECT& object) const
{
    FBXPART part = standard;
    part.Read(*object.node);
    return part;
}

void FBXREADER::PlaceNodes(aiScene& scene)
{
    MESHES meshes(scene);
    std::vector<std::pair<aiNode*, const FBXOBJECT*>> steps = {{scene.mRootNode, top}};
    while (!steps.empty()) {
        const auto [node, object] = steps.back();
        const auto number = uint32_t(parts.size());
        steps.pop_back();
        parts.push_back(object == top ? nullptr : object);
        if (parts.back()) {
            const FBXPART part = GetPart(*object);
            node->mTransformation = part.GetPlace().GetMatrix();
            const std::vector<CHANNEL> channels = GetChannels(*object);
            const std::vector<float> weights = GetWeights(channels);
            for (unsigned& mesh : std::span(node->mMeshes, node->mNumMeshes))
                meshes.Use(mesh, part, weights);
            nodes.emplace(object, number);
            for (const FBXOBJECT* const move : object->GetAll(MOVE))
                nodes.emplace(move, number);
            for (const CHANNEL& channel : channels)
                for (const FBXOBJECT* const move : channel.object->GetAll(MOVE))
                    nodes.emplace(move, number);
        }
        const size_t first = steps.size();
        const std::vector<FBXOBJECT::CHILD> none, &below = object ? object->children : none;
        auto next = below.begin();
        for (aiNode* const child : std::span(node->mChildren, node->mNumChildren)) {
            next = std::find_if(next, below.end(), [&](const auto& other) {
                return other.object->IsA("Model") &&
                       GetName(*other.object->node) == child->mName.C_Str();
            });
            steps.emplace_back(child, next == below.end() ? nullptr : next++->object);
        }
        std::reverse(steps.begin() + first, steps.end()); // nodes are imported in their order
    }
    meshes.Finish();
}

void FBXREADER::FindBones(MODEL& model) const
{
    for (uint32_t node = 0; node < parts.size(); ++node) {
        if (!parts[node] || model.nodes[node].mesh == MODEL_NONE)
            continue;
        std::map<std::string_view, uint32_t> own;
        for (const FBXOBJECT* const deformer : GetDeformers(*parts[node]))
            for (const FBXOBJECT* const bone : deformer->GetAll("Model"))
                if (const auto found = nodes.find(bone); found != nodes.end())
                    own.emplace(GetName(*bone->node), found->second);
        for (MODELBONE& bone : model.meshes[model.nodes[node].mesh].bones)
            if (const auto found = own.find(bone.name); found != own.end())
                bone.node = found->second;
    }
}

FBXREADER::CLIP FBXREADER::GetClip(const FBXOBJECT& stack) const
{
    CLIP clip;
    clip.start = stack.node->GetProperty("LocalStart", 0) / FBXSECOND;
    clip.end = stack.node->GetProperty("LocalStop", 0) / FBXSECOND;
    std::vector<double> times;
    for (const FBXOBJECT* const layer : stack.GetAll("AnimationLayer")) {
        const FBXNODE& own = *layer->node;
        const bool isMuted = own.GetProperty("Mute", 0) != 0;
        const double weight = isMuted ? 0 : own.GetProperty("Weight", 100) / 100;
        if (weight == 0 && !clip.layers.empty()) // the first one counts all the same
            continue;
        const std::vector<const FBXOBJECT*> moves = layer->GetAll(MOVE);
        if (!moves.empty())
            clip.layers.push_back({{moves.begin(), moves.end()},
                                   own.GetProperty("BlendMode", 0) != 0,
                                   own.GetProperty("ScaleAccumulationMode", 0) != 0,
                                   weight});
        for (const FBXOBJECT* const move : moves)
            if (clip.start >= clip.end) // it lasts from the first key to the last one
                for (const FBXOBJECT* const curve : move->GetAll("AnimationCurve"))
                    std::ranges::copy((*curve->node)["KeyTime"].GetList(),
                                      std::back_inserter(times));
    }
    if (!times.empty()) {
        const auto [first, last] = std::ranges::minmax(times);
        clip.start = first / FBXSECOND;
        clip.end = last / FBXSECOND;
    }
    return clip;
}

void FBXREADER::ImportTracks(uint32_t node, const CLIP& clip, MODELCLIP& to) const
{
    constexpr std::string_view AXES[] = {"d|X", "d|Y", "d|Z"};
    FBXPART part = GetPart(*parts[node]);
    MOTION motion;
    for (const FBXLAYER& layer : clip.layers)
        for (const auto& [move, name] : parts[node]->children) {
            const FBXPART::PROPERTY property = FBXPART::Find(name);
            if (property == FBXPART::COUNT || !layer.moves.contains(move))
                continue;
            for (unsigned axis = 0; axis < 3; ++axis)
                motion.Add(*move, AXES[axis], part.values[property][axis],
                           property == FBXPART::ROTATION  ? MOTION::ANGLE
                           : property == FBXPART::SCALING ? MOTION::FACTOR
                                                          : MOTION::NUMBER,
                           layer);
        }
    if (motion.curves.empty())
        return;
    std::vector<MODELKEY> positions, rotations, scales;
    for (const double time : FBXCURVE::GetTimes(motion.curves, clip.start, clip.end)) {
        motion.SetTime(time);
        const auto [scale, turn, position] = part.GetPlace();
        const auto add = [&](std::vector<MODELKEY>& keys, double x, double y, double z, double w) {
            keys.push_back({float(time - clip.start), float(x), float(y), float(z), float(w)});
        };
        add(positions, position.x, position.y, position.z, 0);
        add(rotations, -turn.x, -turn.y, -turn.z, turn.w); // the engine turns the other way round
        add(scales, scale.x, scale.y, scale.z, 0);
    }
    to.tracks.push_back({node, KeepKeys(positions), KeepKeys(rotations), KeepKeys(scales)});
}

void FBXREADER::ImportBlends(uint32_t node, const CLIP& clip, size_t shapes, MODELCLIP& to) const
{
    std::vector<CHANNEL> channels = GetChannels(*parts[node]);
    const std::vector<float> still = GetWeights(channels);
    MOTION motion;
    for (const FBXLAYER& layer : clip.layers)
        for (CHANNEL& channel : channels)
            for (const auto& [move, property] : channel.object->children)
                if (layer.moves.contains(move))
                    motion.Add(*move, "d|DeformPercent", channel.percent, MOTION::NUMBER, layer);
    if (!motion.hasCurves || still.size() != shapes)
        return;
    std::vector<float> times, weights;
    for (const double time : FBXCURVE::GetTimes(motion.curves, clip.start, clip.end)) {
        motion.SetTime(time);
        times.push_back(float(time - clip.start));
        std::ranges::transform(GetWeights(channels), still, std::back_inserter(weights),
                               std::minus()); // the mesh has these
    }
    to.blends.push_back({node, Keep(std::move(times)), Keep(std::move(weights))});
}

void FBXREADER::ImportClips(MODEL& model) const
{
    for (const FBXNODE& stack : file["Objects"].children) {
        if (stack.name != "AnimationStack")
            continue;
        const CLIP from = GetClip(objects.at(stack.GetText(0)));
        if (from.start >= from.end)
            continue;
        MODELCLIP clip;
        clip.name = GetName(stack);
        clip.duration = float(from.end - from.start);
        std::set<uint32_t> moved;
        for (const FBXLAYER& layer : from.layers)
            for (const FBXOBJECT* const move : layer.moves)
                for (auto [its, end] = nodes.equal_range(move); its != end; ++its)
                    moved.insert(its->second);
        for (const uint32_t node : moved) {
            ImportTracks(node, from, clip);
            if (const uint32_t mesh = model.nodes[node].mesh; mesh != MODEL_NONE)
                ImportBlends(node, from, model.meshes[mesh].shapes.size(), clip);
        }
        if (!clip.tracks.empty() || !clip.blends.empty())
            model.clips.push_back(std::move(clip));
    }
}
