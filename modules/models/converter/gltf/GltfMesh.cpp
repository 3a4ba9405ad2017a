#include "GltfMesh.h"

#include "Foundation/E3GCWorkers.h"
#include "LinearColor.h"
#include "Welding.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <stdexcept>
#include <string>

namespace
{

enum MODE : uint64_t { POINTS, LINES, LINELOOP, LINESTRIP, TRIANGLES, TRIANGLESTRIP, TRIANGLEFAN };

// Calls add with the corners of each line or triangle.
void ForEachFace(uint64_t mode, size_t count, const auto& add)
{
    switch (mode) {
    case LINES:
        for (size_t i = 0; i + 1 < count; i += 2)
            add(i, i + 1);
        break;
    case LINELOOP:
    case LINESTRIP:
        for (size_t i = 0; i + 1 < count; ++i)
            add(i, i + 1);
        if (mode == LINELOOP && count > 2)
            add(count - 1, size_t(0));
        break;
    case TRIANGLES:
        for (size_t i = 0; i + 2 < count; i += 3)
            add(i, i + 1, i + 2);
        break;
    case TRIANGLESTRIP: // every second one lies the other way round
        for (size_t i = 0; i + 2 < count; ++i)
            add(i + i % 2, i + 1 - i % 2, i + 2);
        break;
    case TRIANGLEFAN:
        for (size_t i = 1; i + 1 < count; ++i)
            add(size_t(0), i, i + 1);
        break;
    }
}

template<class Element> void ChangeAll(e3_LARGEARRAY<Element>& elements, const auto& change)
{
    e3Parallel(uint32_t(elements.size()), E3_PIECE, [&](uint32_t begin, uint32_t end) {
        std::for_each(elements.begin() + begin, elements.begin() + end, change);
    });
}

// A part has one material, and a vertex for all that a corner has.
struct PART {
    GLTFVALUE from;
    std::vector<GLTFVALUE> shapes;
    uint32_t first = 0;                 // of its vertices among those of all parts
    e3_LARGEARRAY<uint32_t> corners{};  // MODEL_NONE where the file lacks the vertex
    e3_LARGEARRAY<uint32_t> vertices{}; // the file's number of each
    uint32_t material = 0;
    uint32_t coordinates = 0; // that its pictures lie by
    POINT3D tint{1, 1, 1};    // of single points, which have no material here

    uint32_t Find(const std::string& name) const { return from["attributes"][name].GetIndex(); }
    uint64_t GetMode() const { return from["mode"].GetSize(TRIANGLES); }
    bool IsFlat() const { return GetMode() >= TRIANGLES && Find("NORMAL") == MODEL_NONE; }

    // Pictures lie by the first ones of our meshes, so these change places with the used ones.
    uint32_t FindCoordinates(uint32_t channel) const
    {
        const uint32_t other = channel == 0 ? coordinates : channel == coordinates ? 0 : channel;
        return Find("TEXCOORD_" + std::to_string(other));
    }
};

auto By(const char* name)
{
    return [name](const PART& part) { return part.Find(name); };
}

struct WEIGHT {
    uint32_t vertex, bone;
    float weight;
};

class READER
{
public:
    READER(GLTFFILE& file, const GLTFVALUE& node, std::span<const uint32_t> coordinates,
           bool isInsideOut)
        : file(file), node(node), isInsideOut(isInsideOut)
    {
        const GLTFVALUE& from = file.At("meshes", node["mesh"].GetIndex());
        mesh.name = from["name"].GetText();
        for (const GLTFVALUE& part : from["primitives"].GetItems())
            AddPart(part, coordinates);
    }

    MODELMESH Read()
    {
        if (parts.empty())
            return mesh;
        auto places = Gather(By("POSITION"), POINT3D());
        std::ranges::transform(places, places.begin(), WithCleanZeros);
        std::vector<e3_LARGEARRAY<POINT3D>> ways = ReadShapes(places);
        std::vector<WEIGHT> weights;
        if (const uint32_t skin = node["skin"].GetIndex(); skin != MODEL_NONE) {
            weights = ReadWeights();
            AddBones(file.At("skins", skin));
            Shrink(places, ways);
        }

        WELDER welder(mesh, places, HashMoves(ways, weights));
        for (const e3_LARGEARRAY<POINT3D>& way : ways) {
            std::vector<POINT3D> moved(mesh.points.elements.size());
            for (size_t vertex = 0; vertex < count; ++vertex)
                moved[welder.places[vertex]] = places[vertex] + way[vertex];
            mesh.shapes.push_back({Keep(std::move(moved))});
        }
        AddWeights(weights, welder.places);
        for (PART& part : parts)
            AddFaces(welder, part);
        welder.EndFaces();
        AddLooks(welder);
        return mesh;
    }

private:
    void AddPart(const GLTFVALUE& from, std::span<const uint32_t> coordinates)
    {
        PART part{from, from["targets"].GetItems(), count};
        part.material = uint32_t(coordinates.size() - 1);
        if (from["material"]) {
            part.material = from["material"].GetIndex();
            const GLTFVALUE& material = file.At("materials", part.material);
            const auto [red, green, blue, alpha] =
                material["pbrMetallicRoughness"]["baseColorFactor"].GetNumbers<4>({1, 1, 1, 1});
            const bool isGrey = red == green && green == blue; // as scans without colours have it
            if (part.GetMode() == POINTS && part.Find("COLOR_0") == MODEL_NONE && !isGrey)
                part.tint = {red, green, blue};
        }
        part.coordinates = coordinates[part.material];
        file.Unpack(from);
        const uint32_t points = part.Find("POSITION"), corners = from["indices"].GetIndex();
        const uint32_t available = points == MODEL_NONE ? 0 : file.CountElements(points);
        if (corners != MODEL_NONE) {
            part.corners = file.ReadAll<uint32_t>(corners);
        } else {
            part.corners.resize(available);
            std::iota(part.corners.begin(), part.corners.end(), 0);
        }
        NumberVertices(part, available);
        const size_t own = part.vertices.size();
        if (available && !own && !part.corners.empty())
            throw std::runtime_error("the points of its faces are missing");
        if (own > INT32_MAX - count)
            throw std::runtime_error("it has too many elements");
        count += uint32_t(own);
        if (own)
            parts.push_back(std::move(part));
    }

    // Parts of the whole model may share one long list of vertices, of which each uses a piece.
    static void NumberVertices(PART& part, uint32_t available)
    {
        static std::vector<uint32_t> numbers; // of the file's vertices; none between two calls
        numbers.resize(std::max<size_t>(numbers.size(), available), MODEL_NONE);
        for (uint32_t& corner : part.corners) {
            if (corner >= available) {
                corner = MODEL_NONE;
                continue;
            }
            uint32_t& number = numbers[corner];
            if (number == MODEL_NONE) {
                number = uint32_t(part.vertices.size());
                part.vertices.push_back(corner);
            }
            corner = number;
        }
        for (const uint32_t vertex : part.vertices)
            numbers[vertex] = MODEL_NONE;
    }

    // An element for each vertex of all parts; where a part has none, it is the one given.
    template<class Element>
    e3_LARGEARRAY<Element> Gather(const auto& find, const Element& none) const
    {
        e3_LARGEARRAY<Element> all(count);
        for (const PART& part : parts) {
            const std::span its(&all[part.first], part.vertices.size());
            if (const uint32_t accessor = find(part); accessor != MODEL_NONE)
                file.ReadInto(its, accessor, part.vertices);
            else
                std::ranges::fill(its, none);
        }
        return all;
    }

    // --- What moves

    // The ways from each point to the shapes. The mesh itself may stand in a mixture of these.
    std::vector<e3_LARGEARRAY<POINT3D>> ReadShapes(e3_LARGEARRAY<POINT3D>& places) const
    {
        std::vector<e3_LARGEARRAY<POINT3D>> ways;
        for (const float weight : GetShapeWeights(file, node)) {
            const size_t shape = ways.size();
            const auto find = [shape](const PART& part) {
                return shape < part.shapes.size() ? part.shapes[shape]["POSITION"].GetIndex()
                                                  : MODEL_NONE;
            };
            const e3_LARGEARRAY<POINT3D>& way = ways.emplace_back(Gather(find, POINT3D()));
            for (size_t vertex = 0; weight != 0 && vertex < count; ++vertex)
                places[vertex] += way[vertex] * weight;
        }
        return ways;
    }

    static bool HasWeight(std::span<const float> weights)
    {
        return std::ranges::any_of(weights, [](float weight) { return weight > 0; });
    }

    // Vertices without weights, as Blender 2.8 writes them, follow their first bone.
    std::vector<WEIGHT> ReadWeights() const
    {
        constexpr size_t GROUP = 4;
        std::vector<WEIGHT> result;
        for (const PART& part : parts)
            for (int set = 0;; ++set) {
                const uint32_t bones = part.Find("JOINTS_" + std::to_string(set)),
                               weights = part.Find("WEIGHTS_" + std::to_string(set));
                if (bones == MODEL_NONE || weights == MODEL_NONE)
                    break;
                const auto which = file.ReadAll<uint32_t>(bones, GROUP, part.vertices);
                const auto much = file.ReadAll<float>(weights, GROUP, part.vertices);
                for (size_t i = 0; i < much.size(); ++i) {
                    const auto vertex = uint32_t(part.first + i / GROUP);
                    if (much[i] > 0)
                        result.push_back({vertex, which[i], much[i]});
                    else if (!set && i % GROUP == 0 && !HasWeight({&much[i], GROUP}))
                        result.push_back({vertex, which[i], 1});
                }
            }
        return result;
    }

    MOVES HashMoves(const std::vector<e3_LARGEARRAY<POINT3D>>& ways,
                    const std::vector<WEIGHT>& weights) const
    {
        MOVES moves{count, {}};
        for (const WEIGHT& weight : weights)
            moves.Mix(weight.vertex, weight.bone, {std::round(weight.weight * 100)});
        for (size_t shape = 0; shape < ways.size(); ++shape)
            for (uint32_t vertex = 0; vertex < count; ++vertex)
                if (const POINT3D& way = ways[shape][vertex]; way != POINT3D())
                    moves.Mix(vertex, shape, {way.x, way.y, way.z});
        return moves;
    }

    void AddBones(const GLTFVALUE& skin)
    {
        constexpr size_t SIZE = 16; // numbers of a matrix; they lie as ours
        const std::vector<GLTFVALUE> joints = skin["joints"].GetItems();
        e3_LARGEARRAY<float> toBones;
        if (const GLTFVALUE matrices = skin["inverseBindMatrices"])
            toBones = file.ReadAll<float>(matrices.GetIndex(), SIZE);
        for (size_t i = 0; i < joints.size(); ++i) {
            MODELBONE& bone = mesh.bones.emplace_back();
            bone.node = joints[i].GetIndex();
            file.At("nodes", bone.node);
            if ((i + 1) * SIZE <= toBones.size())
                bone.toBone = MATRIX3D(&toBones[i * SIZE], SIZE);
        }
    }

    // Packed figures can have points that are thousands of times as far apart as the bones put
    // them. Skins add up both places of a point, and a float hasn't the digits for that.
    void Shrink(e3_LARGEARRAY<POINT3D>& places, std::vector<e3_LARGEARRAY<POINT3D>>& ways)
    {
        constexpr float SMALL = 1.f / 1024;
        if (mesh.bones.empty())
            return;
        const auto& across = mesh.bones[0].toBone.m[0];
        const float size = std::hypot(across[0], across[1], across[2]);
        if (!(size > 0 && size < SMALL))
            return;
        const auto shrink = [size](POINT3D& point) { point *= size; };
        std::ranges::for_each(places, shrink);
        for (e3_LARGEARRAY<POINT3D>& way : ways)
            std::ranges::for_each(way, shrink);
        for (MODELBONE& bone : mesh.bones)
            for (int row = 0; row < 3; ++row)
                for (int column = 0; column < 3; ++column)
                    bone.toBone.m[row][column] /= size;
    }

    void AddWeights(const std::vector<WEIGHT>& weights, const e3_LARGEARRAY<uint32_t>& places)
    {
        std::vector<std::vector<MODELWEIGHT>> lists(mesh.bones.size());
        for (const WEIGHT& weight : weights)
            if (weight.bone < lists.size())
                lists[weight.bone].push_back({places[weight.vertex], weight.weight});
        for (size_t i = 0; i < lists.size(); ++i)
            mesh.bones[i].weights = Keep(std::move(lists[i]));
    }

    // --- What is seen

    // Faces with a corner that the file lacks are left out.
    void AddFaces(WELDER& welder, PART& part) const
    {
        const e3_LARGEARRAY<uint32_t> corners = std::move(part.corners);
        welder.Reserve(corners.size() / 3);
        ForEachFace(part.GetMode(), corners.size(), [&](auto... places) {
            uint32_t face[] = {corners[places]...};
            if (isInsideOut)
                std::ranges::reverse(face);
            if (std::ranges::find(face, MODEL_NONE) == std::end(face))
                welder.AddFace(face, part.first, part.material);
        });
    }

    void AddLooks(WELDER& welder)
    {
        const auto countMissing = [&](const auto& find) {
            return size_t(std::ranges::count(parts, MODEL_NONE, find));
        };
        // Normals don't follow shapes.
        if (std::ranges::any_of(parts, &PART::IsFlat))
            mesh.smoothings = Keep(std::vector<uint32_t>{0});
        else if (mesh.shapes.empty() && countMissing(By("NORMAL")) < parts.size())
            welder.AddChannel(mesh.normals, Gather(By("NORMAL"), POINT3D()));
        const auto isTinted = [](const PART& part) { return part.tint != POINT3D(1, 1, 1); };
        if (countMissing(By("COLOR_0")) < parts.size() || std::ranges::any_of(parts, isTinted)) {
            auto colors = Gather(By("COLOR_0"), MODELCOLOR{{1, 1, 1}, 1});
            for (const PART& part : parts)
                if (isTinted(part))
                    std::fill_n(&colors[part.first], part.vertices.size(), MODELCOLOR{part.tint});
            ChangeAll(colors, [](MODELCOLOR& color) { color.color = ToScreen(color.color); });
            welder.AddColors(colors);
        }
        for (uint32_t channel = 0;; ++channel) {
            const auto find = [=](const PART& part) { return part.FindCoordinates(channel); };
            if (countMissing(find) == parts.size())
                break;
            auto points = Gather(find, POINT2D(0, 1));
            ChangeAll(points, [](POINT2D& point) { point.y = 1 - point.y; }); // ours go up
            welder.AddChannel(mesh.textures.emplace_back(), points);
        }
    }

    GLTFFILE& file;
    const GLTFVALUE& node;
    const bool isInsideOut;
    MODELMESH mesh;
    std::vector<PART> parts;
    uint32_t count = 0; // of all vertices
};

} // namespace

std::vector<float> GetShapeWeights(const GLTFFILE& file, const GLTFVALUE& node)
{
    const GLTFVALUE& mesh = file.At("meshes", node["mesh"].GetIndex());
    size_t count = 0;
    for (const GLTFVALUE& part : mesh["primitives"].GetItems())
        count = std::max(count, part["targets"].GetItems().size());
    std::vector<float> weights(count);
    const std::vector<GLTFVALUE> given = (node["weights"] ? node : mesh)["weights"].GetItems();
    for (size_t i = 0; i < std::min(count, given.size()); ++i)
        weights[i] = float(given[i].GetNumber(0));
    return weights;
}

MODELMESH ReadGltfMesh(GLTFFILE& file, const GLTFVALUE& node, std::span<const uint32_t> coordinates,
                       bool isInsideOut)
{
    return READER(file, node, coordinates, isInsideOut).Read();
}
