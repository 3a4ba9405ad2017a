#include "ThreeDs.h"

#include "Import.h"
#include "Matrix.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <map>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

namespace
{

// What Assimp has taken from the points of a part.
struct PLACE {
    aiMatrix4x4 axes;
    aiVector3D pivot;
    int meshes = 0, nodes = 0;
};

using PLACES = std::map<std::string_view, PLACE>; // by the names of parts

template<class Value> Value Take(std::string_view bytes)
{
    Value value = {};
    std::memcpy(&value, bytes.data(), std::min(sizeof value, bytes.size()));
    return value;
}

PLACES ReadPlaces(std::string_view file)
{
    enum { MAIN = 0x4D4D, EDITOR = 0x3D3D, OBJECT = 0x4000, MESH = 0x4100, AXES = 0x4160 };
    enum { KEYS = 0xB000, NODE = 0xB002, NAME = 0xB010, PIVOT = 0xB013 };
    constexpr size_t HEADER = 6;
    PLACES places;
    PLACE* place = nullptr;
    for (size_t length; file.size() >= HEADER; file.remove_prefix(std::min(length, file.size()))) {
        length = Take<uint32_t>(file.substr(2));
        if (length < HEADER)
            break;
        const std::string_view data = file.substr(HEADER, length - HEADER);
        const std::string_view name = data.substr(0, data.find('\0'));
        switch (Take<uint16_t>(file)) {
        case OBJECT:
            place = &places[name];
            length = HEADER + name.size() + 1;
            break;
        case MESH:
            if (place)
                ++place->meshes;
            [[fallthrough]];
        case MAIN:
        case EDITOR:
        case KEYS:
        case NODE:
            length = HEADER;
            break;
        case NAME:
            place = &places[name];
            ++place->nodes;
            break;
        case AXES:
            if (const auto m = Take<std::array<float, 12>>(data); place)
                place->axes = aiMatrix4x4(m[0], m[3], m[6], m[9], m[1], m[4], m[7], m[10], m[2],
                                          m[5], m[8], m[11], 0, 0, 0, 1);
            break;
        case PIVOT:
            if (const auto pivot = Take<std::array<float, 3>>(data); place)
                place->pivot = {pivot[0], pivot[1], pivot[2]};
            break;
        }
    }
    return places;
}

} // namespace

void KeepPlacesOf3ds(const aiScene& scene, std::span<const char> file)
{
    const PLACES places = ReadPlaces({file.data(), file.size()});
    std::set<std::string_view> moving;
    for (const aiAnimation* const clip : std::span(scene.mAnimations, scene.mNumAnimations))
        for (const aiNodeAnim* const channel : std::span(clip->mChannels, clip->mNumChannels))
            moving.insert(Text(channel->mNodeName));
    const aiMatrix4x4& top = scene.mRootNode->mTransformation;
    std::vector<std::pair<const aiNode*, aiMatrix4x4>> still = {{scene.mRootNode, top}};
    while (!still.empty()) {
        const auto [node, world] = still.back();
        still.pop_back();
        for (const aiNode* const child : std::span(node->mChildren, node->mNumChildren))
            if (!moving.contains(Text(child->mName)))
                still.emplace_back(child, world * child->mTransformation);
        const auto found = places.find(Text(node->mName));
        // Copies of one mesh have no points of their own.
        if (found == places.end() || found->second.meshes != 1 || found->second.nodes != 1 ||
            world.Determinant() == 0)
            continue;
        const PLACE& place = found->second;
        aiMatrix4x4 mirror, toPivot;
        mirror.a1 = place.axes.Determinant() < 0 ? -1 : 1;
        aiMatrix4x4::Translation(place.pivot, toPivot);
        const aiMatrix4x4 toNode = aiMatrix4x4(world).Inverse() * top;
        for (const unsigned mesh : std::span(node->mMeshes, node->mNumMeshes))
            MoveMesh(*scene.mMeshes[mesh], toNode * place.axes * mirror * toPivot);
    }
}
