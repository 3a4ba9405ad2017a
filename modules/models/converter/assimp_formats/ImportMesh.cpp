// Assimp's meshes have one material each, and one vertex for all that a corner has. Here a node's
// meshes become one, and equal points, normals and texture points become one each.
#include "Foundation/E3GCWorkers.h"
#include "Import.h"
#include "Matrix.h"
#include "Welding.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <string_view>
#include <vector>

namespace
{

struct PART {
    const aiMesh* mesh;
    uint32_t first; // of its vertices among those of all parts
};

using PARTS = std::vector<PART>;

// An element for each vertex of all parts.
template<class Element, class Get> e3_LARGEARRAY<Element> Gather(const PARTS& parts, const Get& get)
{
    e3_LARGEARRAY<Element> all(parts.back().first + parts.back().mesh->mNumVertices);
    for (const PART& part : parts)
        e3Parallel(part.mesh->mNumVertices, E3_PIECE, [&](uint32_t begin, uint32_t end) {
            for (uint32_t i = begin; i < end; ++i)
                all[part.first + i] = get(*part.mesh, i);
        });
    return all;
}

bool HasFaces(const aiMesh& mesh) // not only lines and points
{
    return mesh.mPrimitiveTypes & (aiPrimitiveType_TRIANGLE | aiPrimitiveType_POLYGON);
}

MOVES HashMoves(const PARTS& parts)
{
    MOVES moves{parts.back().first + parts.back().mesh->mNumVertices, {}};
    for (const auto& [mesh, first] : parts) {
        for (const aiBone* const bone : std::span(mesh->mBones, mesh->mNumBones)) {
            const size_t name = std::hash<std::string_view>()(Text(bone->mName));
            for (const aiVertexWeight& weight : std::span(bone->mWeights, bone->mNumWeights))
                if (weight.mVertexId < mesh->mNumVertices && weight.mWeight > 0)
                    moves.Mix(first + weight.mVertexId, name, {std::round(weight.mWeight * 100)});
        }
        for (unsigned i = 0; i < mesh->mNumAnimMeshes; ++i) {
            const aiAnimMesh& shape = *mesh->mAnimMeshes[i];
            for (unsigned vertex = 0;
                 shape.mVertices && vertex < shape.mNumVertices && vertex < mesh->mNumVertices;
                 ++vertex)
                if (const aiVector3D& to = shape.mVertices[vertex]; to != mesh->mVertices[vertex])
                    moves.Mix(first + vertex, i, {to.x, to.y, to.z});
        }
    }
    return moves;
}

// Those of all parts; one of a name counts once.
std::vector<MODELBONE> ImportBones(const PARTS& parts, const e3_LARGEARRAY<uint32_t>& places)
{
    std::vector<MODELBONE> bones;
    std::map<std::string_view, std::vector<MODELWEIGHT>> weights;
    for (const PART& part : parts)
        for (const aiBone* const from : std::span(part.mesh->mBones, part.mesh->mNumBones)) {
            const std::string_view name = Text(from->mName);
            const auto [list, isNew] = weights.try_emplace(name);
            if (isNew) {
                MODELBONE& bone = bones.emplace_back();
                bone.name = name;
                bone.toBone = ToRows(from->mOffsetMatrix);
            }
            for (const aiVertexWeight& weight : std::span(from->mWeights, from->mNumWeights))
                if (weight.mVertexId < part.mesh->mNumVertices && weight.mWeight > 0)
                    list->second.push_back({places[part.first + weight.mVertexId], weight.mWeight});
        }
    for (MODELBONE& bone : bones)
        bone.weights = Keep(std::move(weights[bone.name]));
    return bones;
}

// A part that has fewer shapes than others stays as it is in the rest.
std::vector<MODELSHAPE> ImportShapes(const PARTS& parts, const e3_LARGEARRAY<uint32_t>& places,
                                     std::span<const POINT3D> points)
{
    unsigned count = 0;
    for (const PART& part : parts)
        count = std::max(count, part.mesh->mNumAnimMeshes);
    std::vector<MODELSHAPE> shapes(count);
    for (unsigned i = 0; i < count; ++i) {
        std::vector<POINT3D> moved(points.begin(), points.end());
        for (const PART& part : parts) {
            const aiAnimMesh* const shape =
                i < part.mesh->mNumAnimMeshes ? part.mesh->mAnimMeshes[i] : nullptr;
            if (shape && shape->mVertices && shape->mNumVertices == part.mesh->mNumVertices)
                for (uint32_t vertex = 0; vertex < shape->mNumVertices; ++vertex)
                    moved[places[part.first + vertex]] = Point(shape->mVertices[vertex]);
        }
        shapes[i].points = Keep(std::move(moved));
    }
    return shapes;
}

} // namespace

MODELMESH IMPORTER::ImportMesh(std::span<const unsigned> indices) const
{
    PARTS parts;
    uint32_t vertexCount = 0, channelCount = 0, faceCount = 0;
    // Of stl and 3ds normals only say how the triangles lie, of blend they make flat faces round.
    bool isFlat = type == "stl" || type == "3ds" || type == "blend", hasNormals = false;
    bool hasColors = false;
    for (const unsigned index : indices) {
        const aiMesh* const mesh = scene.mMeshes[index];
        parts.push_back({mesh, vertexCount});
        vertexCount += mesh->mNumVertices;
        faceCount += mesh->mNumFaces;
        isFlat = isFlat || (HasFaces(*mesh) && !mesh->HasNormals());
        hasNormals = hasNormals || mesh->HasNormals();
        hasColors = hasColors || mesh->HasVertexColors(0);
        channelCount = std::max(channelCount, mesh->GetNumUVChannels());
    }

    MODELMESH result;
    result.name = Text(parts[0].mesh->mName);
    const auto getPlace = [](const aiMesh& mesh, uint32_t i) {
        return WithCleanZeros(Point(mesh.mVertices[i]));
    };
    WELDER welder(result, Gather<POINT3D>(parts, getPlace), HashMoves(parts));
    result.bones = ImportBones(parts, welder.places);
    result.shapes = ImportShapes(parts, welder.places, result.points.elements);
    welder.Reserve(faceCount);
    for (const auto& [mesh, first] : parts)
        for (const aiFace& face : std::span(mesh->mFaces, mesh->mNumFaces)) {
            const std::span corners(face.mIndices, face.mNumIndices);
            if (std::ranges::all_of(corners, [&](uint32_t i) { return i < mesh->mNumVertices; }))
                welder.AddFace(corners, first, mesh->mMaterialIndex);
        }
    welder.EndFaces();

    const auto addChannel = [&]<class Element>(MODELCHANNEL<Element>& channel, const auto& get) {
        welder.AddChannel(channel, Gather<Element>(parts, get));
    };
    if (hasNormals && !isFlat && result.shapes.empty()) // they don't follow shapes
        addChannel(result.normals, [](const aiMesh& mesh, uint32_t i) {
            return mesh.mNormals ? Point(mesh.mNormals[i]) : POINT3D();
        });
    const auto getColor = [](const aiMesh& mesh, uint32_t i) {
        if (!mesh.HasVertexColors(0))
            return MODELCOLOR{{1, 1, 1}, 1};
        const aiColor4D& c = mesh.mColors[0][i];
        return MODELCOLOR{{c.r, c.g, c.b}, c.a};
    };
    if (hasColors)
        welder.AddColors(Gather<MODELCOLOR>(parts, getColor));
    result.textures.resize(channelCount);
    for (uint32_t n = 0; n < channelCount; ++n)
        addChannel(result.textures[n], [n](const aiMesh& mesh, uint32_t i) {
            const aiVector3D* const points = mesh.mTextureCoords[n];
            return points ? POINT2D{points[i].x, points[i].y} : POINT2D();
        });
    return result;
}
