#include "Figures.h"

#include "Keep.h"
#include "Matrix.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace
{

std::span<const POINT3D> Move(std::span<const POINT3D> points, const auto& matrix, bool isUnit)
{
    std::vector<POINT3D> moved;
    for (const POINT3D& point : points) {
        aiVector3D at = matrix * aiVector3D(point.x, point.y, point.z);
        if (isUnit)
            at.NormalizeSafe();
        moved.emplace_back(at.x, at.y, at.z);
    }
    return Keep(std::move(moved));
}

// A matrix and its parts.
struct MOVE {
    explicit MOVE(const aiMatrix4x4& matrix) : matrix(matrix)
    {
        matrix.Decompose(scale, turn, position);
    }

    bool IsEven() const // whether all axes are scaled alike
    {
        constexpr float EQUAL = 1e-4f;
        return scale.Equal(aiVector3D(scale.x), EQUAL * std::abs(scale.x));
    }

    aiMatrix4x4 matrix;
    aiVector3D scale, position;
    aiQuaternion turn;
};

// Keys turn the other way round.
aiQuaternion GetTurn(const MODELKEY& key) { return {key.w, -key.x, -key.y, -key.z}; }

// Many programs write keys for parts that stand still, too.
bool IsMoving(const MODELNODE& node, const MODELTRACKS& tracks)
{
    constexpr float EQUAL = 1e-4f;
    const MOVE own(ToColumns(node.matrix));
    const float size = own.scale.Length(), distance = size + own.position.Length();
    const auto isElsewhere = [&](const MODELKEY& key) {
        return !own.position.Equal({key.x, key.y, key.z}, EQUAL * distance);
    };
    const auto isTurned = [&](const MODELKEY& key) {
        const aiQuaternion turn = GetTurn(key), &still = own.turn;
        return std::abs(turn.w * still.w + turn.x * still.x + turn.y * still.y + turn.z * still.z) <
               1 - EQUAL * EQUAL;
    };
    const auto isScaled = [&](const MODELKEY& key) {
        return !own.scale.Equal({key.x, key.y, key.z}, EQUAL * size);
    };
    return std::ranges::any_of(tracks.positions, isElsewhere) ||
           std::ranges::any_of(tracks.rotations, isTurned) ||
           std::ranges::any_of(tracks.scales, isScaled);
}

// What moves bones, and what stands between them, becomes a bone without points.
void CompleteBones(MODEL& model)
{
    std::vector<bool> moving(model.nodes.size());
    for (const MODELCLIP& clip : model.clips)
        for (const MODELTRACKS& tracks : clip.tracks)
            if (IsMoving(model.nodes[tracks.node], tracks))
                moving[tracks.node] = true;
    const std::vector<aiMatrix4x4> worlds = GetWorlds(model.nodes);
    for (MODELMESH& mesh : model.meshes) {
        if (mesh.bones.empty())
            continue;
        const MODELBONE& first = mesh.bones[0];
        const aiMatrix4x4 place = worlds[first.node] * ToColumns(first.toBone);
        std::vector<bool> bones(model.nodes.size());
        for (const MODELBONE& bone : mesh.bones)
            bones[bone.node] = true;
        std::vector<bool> held; // bones, what moves, and all below them
        for (uint32_t node = 0; node < model.nodes.size(); ++node) {
            const uint32_t parent = model.nodes[node].parent;
            held.push_back(bones[node] || moving[node] || (parent != MODEL_NONE && held[parent]));
        }
        for (size_t i = 0; i < mesh.bones.size(); ++i) { // also those that are added
            const uint32_t above = model.nodes[mesh.bones[i].node].parent;
            if (above == MODEL_NONE || bones[above] || !held[above])
                continue;
            bones[above] = true;
            MODELBONE& bone = mesh.bones.emplace_back();
            bone.node = above;
            bone.toBone = ToRows(aiMatrix4x4(worlds[above]).Inverse() * place);
        }
    }
}

// What a node hands on of its matrix. Bones stand where they are, but what hangs on them, such as a
// hammer, can't rely on their scale.
enum class HANDED : uint8_t { NOTHING, SCALE, ALL };

std::vector<HANDED> FindHanded(const MODEL& model)
{
    std::vector<HANDED> handed(model.nodes.size());
    for (const MODELMESH& mesh : model.meshes)
        for (const MODELBONE& bone : mesh.bones)
            for (uint32_t i = bone.node; i != MODEL_NONE && handed[i] != HANDED::ALL;
                 i = model.nodes[i].parent)
                handed[i] = HANDED::ALL;
    for (const MODELMESH& mesh : model.meshes)
        for (const MODELBONE& bone : mesh.bones)
            handed[bone.node] = HANDED::SCALE;
    for (size_t i = 0; i < handed.size(); ++i) {
        const MODELNODE& node = model.nodes[i];
        if (node.camera != MODEL_NONE || node.light != MODEL_NONE ||
            (node.mesh != MODEL_NONE && model.meshes[node.mesh].bones.empty()))
            handed[i] = HANDED::NOTHING;
    }
    return handed;
}

// The keys of a node that gets one matrix from above and hands another one on.
void ChangeKeys(MODELTRACKS& tracks, const MOVE& from, const MOVE& to)
{
    const auto change = [](std::span<const MODELKEY>& keys, const auto& getChanged) {
        std::vector<MODELKEY> changed(keys.size());
        std::ranges::transform(keys, changed.begin(), getChanged);
        keys = Keep(std::move(changed));
    };
    change(tracks.positions, [&](const MODELKEY& key) {
        const aiVector3D at = from.matrix * aiVector3D(key.x, key.y, key.z);
        return MODELKEY{key.time, at.x, at.y, at.z};
    });
    change(tracks.rotations, [&](const MODELKEY& key) {
        const aiQuaternion turn = from.turn * GetTurn(key);
        return MODELKEY{key.time, -turn.x, -turn.y, -turn.z, turn.w};
    });
    const float scale = from.scale.x / to.scale.x;
    change(tracks.scales, [&](const MODELKEY& key) {
        return MODELKEY{key.time, key.x * scale, key.y * scale, key.z * scale};
    });
}

} // namespace

void PlaceSkins(MODEL& model)
{
    const std::vector<aiMatrix4x4> worlds = GetWorlds(model.nodes);
    std::vector<uint32_t> owners(model.meshes.size()); // nodes
    for (uint32_t i = 0; i < model.nodes.size(); ++i)
        if (model.nodes[i].mesh != MODEL_NONE)
            owners[model.nodes[i].mesh] = i;
    for (size_t i = 0; i < model.meshes.size(); ++i) {
        MODELMESH& mesh = model.meshes[i];
        if (mesh.bones.empty())
            continue;
        const MODELBONE& first = mesh.bones[0];
        aiMatrix4x4 place = worlds[first.node] * ToColumns(first.toBone);
        if (std::ranges::count(mesh.bones, owners[i], &MODELBONE::node)) // it stands there
            place = aiMatrix4x4(worlds[owners[i]]).Inverse() * place;
        const aiMatrix4x4 back = aiMatrix4x4(place).Inverse();
        if (!std::isfinite(back.a1)) // the bone is flat
            continue;
        mesh.points.elements = Move(mesh.points.elements, place, false);
        mesh.normals.elements = Move(mesh.normals.elements, aiMatrix3x3(back).Transpose(), true);
        for (MODELSHAPE& shape : mesh.shapes)
            shape.points = Move(shape.points, place, false);
        for (MODELBONE& bone : mesh.bones)
            bone.toBone = ToRows(ToColumns(bone.toBone) * back);
    }
}

void HandMatricesToBones(MODEL& model)
{
    CompleteBones(model);
    const std::vector<HANDED> kinds = FindHanded(model);
    const MOVE none{aiMatrix4x4()};
    std::vector<MOVE> handed; // to the children of each node
    for (size_t i = 0; i < kinds.size(); ++i) {
        MODELNODE& node = model.nodes[i];
        const MOVE own((i ? handed[node.parent] : none).matrix * ToColumns(node.matrix));
        aiMatrix4x4 scale;
        aiMatrix4x4::Scaling(own.scale, scale);
        const bool hands = kinds[i] != HANDED::NOTHING && own.IsEven() && own.scale.x != 0;
        handed.push_back(!hands ? none : kinds[i] == HANDED::ALL ? own : MOVE(scale));
        node.matrix = ToRows(own.matrix * aiMatrix4x4(handed[i].matrix).Inverse());
    }
    for (MODELMESH& mesh : model.meshes)
        for (MODELBONE& bone : mesh.bones)
            bone.toBone = ToRows(handed[bone.node].matrix * ToColumns(bone.toBone));
    for (MODELCLIP& clip : model.clips) {
        std::erase_if(clip.tracks, [&](const MODELTRACKS& tracks) {
            return kinds[tracks.node] == HANDED::ALL; // it stands still
        });
        for (MODELTRACKS& tracks : clip.tracks)
            ChangeKeys(tracks, tracks.node ? handed[model.nodes[tracks.node].parent] : none,
                       handed[tracks.node]);
    }
}
