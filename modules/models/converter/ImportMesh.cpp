// Assimp's meshes have one material each, and one vertex for all that a corner has. Here a node's
// meshes become one, and equal points, normals and texture points become one each.
#include "Faces.h"
#include "Foundation/E3GCWorkers.h"
#include "Import.h"
#include "LinearColor.h"
#include "Matrix.h"
#include "Mesh/E3GCNumbering.h"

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

// The elements that differ; answers which one each vertex has.
template<class Element>
e3_LARGEARRAY<uint32_t> Weld(const e3_LARGEARRAY<Element>& all, MODELCHANNEL<Element>& channel)
{
    e3_NUMBERING numbering = e3Number(all.data(), uint32_t(all.size()));
    e3_LARGEARRAY<Element> kept(numbering.firsts.size());
    std::ranges::transform(numbering.firsts, kept.begin(), [&](uint32_t i) { return all[i]; });
    channel.elements = Keep(std::move(kept));
    return std::move(numbering.numbers);
}

template<class Element>
void SetCorners(MODELCHANNEL<Element>& channel, const e3_LARGEARRAY<uint32_t>& numbers,
                const e3_LARGEARRAY<uint32_t>& vertices)
{
    e3_LARGEARRAY<uint32_t> corners(vertices.size());
    e3Parallel(uint32_t(vertices.size()), E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i)
            corners[i] = numbers[vertices[i]];
    });
    channel.corners = Keep(std::move(corners));
}

// Without faces each point has a value of its own.
template<class Element>
std::span<const Element> TakeForPoints(const e3_LARGEARRAY<Element>& all,
                                       const e3_LARGEARRAY<uint32_t>& places, size_t count)
{
    e3_LARGEARRAY<Element> kept(count);
    for (size_t vertex = 0; vertex < places.size(); ++vertex)
        kept[places[vertex]] = all[vertex];
    return Keep(std::move(kept));
}

struct FACES {
    e3_LARGEARRAY<uint32_t> vertices; // of all corners
    e3_LARGEARRAY<uint32_t> sizes;
    e3_LARGEARRAY<uint32_t> materials;
    e3_LARGEARRAY<uint32_t> lines;
    e3_LARGEARRAY<uint32_t> lineMaterials;

    // Faces that lie in fewer places than their kind needs are left out, and so are single points:
    // these stay as points of the mesh.
    void Add(const PART& part, const e3_LARGEARRAY<uint32_t>& places)
    {
        for (const aiFace& face : std::span(part.mesh->mFaces, part.mesh->mNumFaces)) {
            const std::span corners(face.mIndices, face.mNumIndices);
            if (std::ranges::any_of(corners,
                                    [&](uint32_t i) { return i >= part.mesh->mNumVertices; }))
                continue;
            const auto place = [&](uint32_t corner) { return places[part.first + corner]; };
            const int count = CountPlaces(corners, place);
            if (corners.size() == 2 && count == 2) {
                lines.insert(lines.end(), {place(corners[0]), place(corners[1])});
                lineMaterials.push_back(part.mesh->mMaterialIndex);
            } else if (count == 3) {
                for (const uint32_t corner : corners)
                    vertices.push_back(part.first + corner);
                sizes.push_back(uint32_t(corners.size()));
                materials.push_back(part.mesh->mMaterialIndex);
            }
        }
    }
};

POINT3D Point(const aiVector3D& v) { return {v.x, v.y, v.z}; }

// What bones and shapes do with each vertex, as a number; empty when there are none.
std::vector<uint32_t> HashMoves(const PARTS& parts)
{
    std::vector<uint32_t> hashes;
    const auto mix = [&](uint32_t vertex, uint64_t what, const std::array<float, 3>& how) {
        hashes.resize(parts.back().first + parts.back().mesh->mNumVertices);
        struct {
            uint64_t what;
            std::array<float, 3> how;
            uint32_t before;
        } const next = {what, how, hashes[vertex]};
        hashes[vertex] = uint32_t(e3HashBits(next));
    };
    for (const auto& [mesh, first] : parts) {
        for (const aiBone* const bone : std::span(mesh->mBones, mesh->mNumBones)) {
            const size_t name =
                std::hash<std::string_view>()({bone->mName.data, bone->mName.length});
            for (const aiVertexWeight& weight : std::span(bone->mWeights, bone->mNumWeights))
                if (weight.mVertexId < mesh->mNumVertices && weight.mWeight > 0)
                    mix(first + weight.mVertexId, name, {std::round(weight.mWeight * 100)});
        }
        for (unsigned i = 0; i < mesh->mNumAnimMeshes; ++i) {
            const aiAnimMesh& shape = *mesh->mAnimMeshes[i];
            for (unsigned vertex = 0;
                 shape.mVertices && vertex < shape.mNumVertices && vertex < mesh->mNumVertices;
                 ++vertex)
                if (const aiVector3D& to = shape.mVertices[vertex]; to != mesh->mVertices[vertex])
                    mix(first + vertex, i, {to.x, to.y, to.z});
        }
    }
    return hashes;
}

// Vertices of one place become one point, unless they part when the mesh moves, as lips do.
e3_LARGEARRAY<uint32_t> WeldPoints(const PARTS& parts, MODELCHANNEL<POINT3D>& channel)
{
    const auto places = Gather<POINT3D>(parts, [](const aiMesh& mesh, uint32_t i) {
        return Point(mesh.mVertices[i]) + POINT3D(); // -0 becomes 0
    });
    const std::vector<uint32_t> moves = HashMoves(parts);
    if (moves.empty())
        return Weld(places, channel);

    struct POINT {
        POINT3D place;
        uint32_t moves;
    };
    e3_LARGEARRAY<POINT> points(places.size());
    for (size_t i = 0; i < places.size(); ++i)
        points[i] = {places[i], moves[i]};
    MODELCHANNEL<POINT> welded;
    e3_LARGEARRAY<uint32_t> numbers = Weld(points, welded);
    e3_LARGEARRAY<POINT3D> kept(welded.elements.size());
    std::ranges::transform(welded.elements, kept.begin(), &POINT::place);
    channel.elements = Keep(std::move(kept));
    return numbers;
}

// Those of all parts; one of a name counts once.
std::vector<MODELBONE> ImportBones(const PARTS& parts, const e3_LARGEARRAY<uint32_t>& places)
{
    std::vector<MODELBONE> bones;
    std::map<std::string_view, std::vector<MODELWEIGHT>> weights;
    for (const PART& part : parts)
        for (const aiBone* const from : std::span(part.mesh->mBones, part.mesh->mNumBones)) {
            const std::string_view name{from->mName.data, from->mName.length};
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
    bool hasNormals = type != "stl" && type != "3ds"; // there they only say how the triangles lie
    bool hasColors = false;
    for (const unsigned index : indices) {
        const aiMesh* const mesh = scene.mMeshes[index];
        parts.push_back({mesh, vertexCount});
        vertexCount += mesh->mNumVertices;
        faceCount += mesh->mNumFaces;
        hasNormals = hasNormals && mesh->HasNormals();
        hasColors = hasColors || mesh->HasVertexColors(0);
        channelCount = std::max(channelCount, mesh->GetNumUVChannels());
    }

    MODELMESH result;
    result.name = {parts[0].mesh->mName.data, parts[0].mesh->mName.length};
    const e3_LARGEARRAY<uint32_t> places = WeldPoints(parts, result.points);
    result.bones = ImportBones(parts, places);
    result.shapes = ImportShapes(parts, places, result.points.elements);
    FACES faces;
    faces.vertices.reserve(3 * size_t(faceCount));
    faces.sizes.reserve(faceCount);
    faces.materials.reserve(faceCount);
    for (const PART& part : parts)
        faces.Add(part, places);
    SetCorners(result.points, places, faces.vertices);
    result.sizes = KeepValues(std::move(faces.sizes));
    result.materials = KeepValues(std::move(faces.materials));
    result.lines = Keep(std::move(faces.lines));
    result.lineMaterials = KeepValues(std::move(faces.lineMaterials));

    const auto addChannel = [&]<class Element>(MODELCHANNEL<Element>& channel, const auto& get) {
        const e3_LARGEARRAY<Element> all = Gather<Element>(parts, get);
        if (result.sizes.empty())
            channel.elements = TakeForPoints(all, places, result.points.elements.size());
        else
            SetCorners(channel, Weld(all, channel), faces.vertices);
    };
    if (hasNormals && result.shapes.empty()) // or they would stay while the shape changes
        addChannel(result.normals,
                   [](const aiMesh& mesh, uint32_t i) { return Point(mesh.mNormals[i]); });
    const auto getColor = [isGltf = IsGltf(type)](const aiMesh& mesh, uint32_t i) {
        if (!mesh.HasVertexColors(0))
            return MODELCOLOR{{1, 1, 1}, 1};
        const aiColor4D& c = mesh.mColors[0][i];
        const POINT3D color{c.r, c.g, c.b};
        return MODELCOLOR{isGltf ? ToScreen(color) : color, c.a};
    };
    if (hasColors)
        addChannel(result.colors, getColor);
    result.textures.resize(channelCount);
    for (uint32_t n = 0; n < channelCount; ++n)
        addChannel(result.textures[n], [n](const aiMesh& mesh, uint32_t i) {
            const aiVector3D* const points = mesh.mTextureCoords[n];
            return points ? POINT2D{points[i].x, points[i].y} : POINT2D();
        });
    return result;
}
