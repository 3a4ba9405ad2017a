// Files may say which meshes a bone deforms, but not how. Such a mesh gets a skin here, with
// weights from the mesh's own weight sets and from the distances to the bones.
#include "Animation/E3GCSkin.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Graph/E3GCBone.h"
#include "Graph/E3GCNode.h"
#include "Graph/E3GCPointer.h"
#include "Mesh/E3GCMesh.h"
#include "Scene/E3GCScene.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <vector>

namespace
{

using BONES = std::vector<e3_NODE*>;

// The bones that claim each mesh.
std::unordered_map<const e3_MESH*, BONES> FindClaims(const TSCENE3D& scene)
{
    std::unordered_map<const e3_MESH*, BONES> claims;
    for (e3_NODE* node : e3Each<e3_NODE>(scene.nodeList)) {
        auto* const bone = static_cast<TBONE3D*>(node->CastObject(e3_TYPE_BONE));
        if (!bone || !(bone->boneFlags & BONE_FLAG_SKINNING))
            continue;
        for (int i = 0; i < bone->GetAffectedObjectsCount(); ++i)
            if (const e3_MESH* const mesh = bone->GetAffectedObject(i))
                claims[mesh].push_back(node);
    }
    return claims;
}

TBONE3D* BoneOf(const e3_NODE* node) { return static_cast<TBONE3D*>(node->object.get()); }

float PointToLineSegmentSquared(const POINT3D* p, const POINT3D* a, const POINT3D* b)
{
    const POINT3D fromA = *p - *a, fromB = *p - *b;
    const POINT3D u = POINT3D(fromA).Normalize(), v = POINT3D(fromB).Normalize();
    const POINT3D along = (*b - *a).Normalize();
    const float distance = fromA.Length();
    if (Dot(along, u) < 0)
        return distance * distance;
    if (Dot(-along, v) < 0)
        return fromB.Length() * fromB.Length();
    const float foot = Dot(along, u) * distance;
    return distance * distance - foot * foot;
}

float GetWeight(const TBONE3D& bone, float distance2)
{
    constexpr float NEAREST2 = 1e-6f;
    if (bone.boneFlags & BONE_FLAG_RADII) {
        if (distance2 > bone.radius2 * bone.radius2)
            return 0;
        if (distance2 > bone.radius1 * bone.radius1)
            return bone.strength *
                   (1 - (std::sqrt(distance2) - bone.radius1) / (bone.radius2 - bone.radius1));
        return bone.strength;
    }
    const auto distance = static_cast<float>(std::sqrt(double(std::max(distance2, NEAREST2))));
    return bone.strength * static_cast<float>(std::pow(1.0 / (1.0 + distance), bone.falloff));
}

// From the items of the mesh that have the name of the bone's weight set.
void AddNamedWeights(e3_SKIN& skin, const e3_MESH& mesh, e3_NODE* bone)
{
    struct WEIGHT {
        uint32_t point;
        float weight;
    };
    constexpr uint16_t LAST = 1600;
    constexpr float LARGEST = 128;
    const e3_STRING& set = BoneOf(bone)->text;
    if (!set.Length())
        return;
    for (const MESHITEM& item : mesh.items) {
        if (item.id < e3_ITEM_WEIGHTS || item.id > LAST || item.name.CompareNoCase(set) ||
            !item.buffer || item.buffer->elemsize != sizeof(WEIGHT))
            continue;
        for (const WEIGHT& each : item.Elements<WEIGHT>())
            if (each.weight > 0 && each.point < mesh.pointcount)
                skin.AddVertexWeightEx(each.point, bone, std::min(each.weight, LARGEST),
                                       SKINWEIGHT_SCALABLE);
    }
}

void AddDistanceWeights(e3_SKIN& skin, const e3_MESH& mesh, const MATRIX3D& world,
                        const BONES& bones)
{
    constexpr float SMALLEST = 1e-8f;
    struct SEGMENT {
        e3_NODE* node;
        POINT3D head, tail;
        bool scalesAway; // also weights of 0 count: they scale those of the bone's weight set
    };
    std::vector<SEGMENT> segments;
    for (e3_NODE* node : bones) {
        const TBONE3D& bone = *BoneOf(node);
        if (!node->restMatrix) {
            e3ASSERT("a bone has no rest matrix");
            continue;
        }
        segments.push_back({node, node->restMatrix->PointTransform(bone.head),
                            node->restMatrix->PointTransform(bone.tail),
                            bone.text.Length() && !(bone.boneFlags & BONE_FLAG_UNSCALED)});
    }
    for (uint32_t i = 0; i < mesh.pointcount; ++i) {
        const POINT3D point = world.PointTransform(mesh.points[i]);
        for (const SEGMENT& segment : segments) {
            const float distance2 =
                std::abs(PointToLineSegmentSquared(&point, &segment.head, &segment.tail));
            const float weight = GetWeight(*BoneOf(segment.node), distance2);
            if (weight > SMALLEST || segment.scalesAway)
                skin.AddVertexWeight(i, segment.node, weight);
        }
    }
}

bool AddSkin(e3_NODE* node, const BONES& bones)
{
    const e3_PTR<e3_MESH> mesh = e3Share(static_cast<e3_MESH*>(node->object.get()));
    MATRIX3D world;
    node->GetWorldMatrix(&world, e3_WORLD_EXTRA);
    if (!node->AddModifier("e3_skin"))
        return false;
    node->flags |= e3_FLAG_RESTISWORLD;
    node->SetRestMatrix(&world);
    auto& skin = static_cast<e3_SKIN&>(*node->object);
    skin.SetSkinnedObjectRestMatrix(world);
    for (e3_NODE* bone : bones)
        AddNamedWeights(skin, *mesh, bone);
    AddDistanceWeights(skin, *mesh, world, bones);
    skin.Fix();
    skin.NormalizeWeights();
    return true;
}

} // namespace

bool FixBones(e3_NODE* meshNode)
{
    if (!meshNode->scene || !meshNode->CastObject(e3_TYPE_MESH))
        return false;
    const auto claims = FindClaims(*meshNode->scene);
    const auto bones = claims.find(static_cast<e3_MESH*>(meshNode->object.get()));
    return bones != claims.end() && AddSkin(meshNode, bones->second);
}

bool TSCENE3D::FixBones()
{
    const auto claims = FindClaims(*this);
    for (e3_NODE* node : e3Each<e3_NODE>(nodeList)) {
        const auto bones = claims.find(static_cast<e3_MESH*>(node->CastObject(e3_TYPE_MESH)));
        if (bones != claims.end())
            AddSkin(node, bones->second);
    }
    return true;
}
