#include "Obj.h"

#include "assimp_formats/Assimp.h"
#include "assimp_formats/Import.h"
#include "Faces.h"
#include "Files.h"
#include "Mesh/E3GCNumbering.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <map>
#include <unordered_map>
#include <utility>

namespace
{

constexpr uint32_t NONE = 0xFFFFFFFF;

// Elements of the whole file. A mesh gets those that its corners name.
template<class Element> class POOL
{
public:
    // From here on equal elements are one.
    void Weld()
    {
        numbering = e3Number(elements.data(), uint32_t(elements.size()));
        places.assign(numbering.firsts.size(), NONE);
    }

    // Equal elements become two again where some are unlike the first one.
    template<class Test> void Part(const Test& isUnlike)
    {
        std::unordered_map<uint32_t, uint32_t> others; // by the number that they had
        for (uint32_t i = 0; i < elements.size(); ++i) {
            uint32_t& number = numbering.numbers[i];
            if (!isUnlike(numbering.firsts[number], i))
                continue;
            const auto [other, isNew] = others.try_emplace(number, numbering.firsts.size());
            if (isNew)
                numbering.firsts.push_back(i);
            number = other->second;
        }
        places.assign(numbering.firsts.size(), NONE);
    }

    uint32_t GetNumber(uint32_t element) const { return numbering.numbers[element]; }

    MODELCHANNEL<Element> Select(std::span<const uint32_t> corners)
    {
        e3_LARGEARRAY<uint32_t> indices(corners.size()), selected;
        for (size_t i = 0; i < corners.size(); ++i) {
            uint32_t& place = places[GetNumber(corners[i])];
            if (place == NONE) {
                place = uint32_t(selected.size());
                selected.push_back(GetNumber(corners[i]));
            }
            indices[i] = place;
        }
        e3_LARGEARRAY<Element> used(selected.size());
        for (size_t i = 0; i < selected.size(); ++i) {
            used[i] = elements[numbering.firsts[selected[i]]];
            places[selected[i]] = NONE;
        }
        return {Keep(std::move(used)), Keep(std::move(indices))};
    }

    e3_LARGEARRAY<Element> elements;

private:
    e3_NUMBERING numbering;
    e3_LARGEARRAY<uint32_t> places; // in the mesh that is being made
};

// The corners of faces in one kind of element; NONE where a corner has none.
using CORNERS = e3_LARGEARRAY<uint32_t>;

bool HasAll(std::span<const uint32_t> corners, size_t elements)
{
    return std::ranges::all_of(corners, [=](uint32_t corner) { return corner < elements; });
}

bool HasNone(std::span<const uint32_t> corners)
{
    return std::ranges::all_of(corners, [](uint32_t corner) { return corner == NONE; });
}

struct OBJFILE {
    MODEL model; // without materials
    std::vector<std::string_view> libraries;
    std::vector<std::string_view> materials; // by number; one without a name is the default one

    // A file that has one triangle in each material, and a node for each.
    std::string MakeSample() const;
};

// With points of floats, or of doubles for files from where maps lie.
template<class Point> class READER
{
public:
    explicit READER(std::span<const char> bytes) : at(bytes.data()), end(at + bytes.size()) {}

    std::optional<OBJFILE> Read()
    {
        while (at < end)
            if (!ReadLine())
                return {};
        if ((sizes.empty() && lineEnds.empty()) || !HasAll(pointCorners, points.elements.size()) ||
            !HasAll(lineEnds, points.elements.size()))
            return {};
        points.Weld();
        normals.Weld();
        textures.Weld();
        MODELNODE root;
        constexpr double FROMYUP[] = {1, 0, 0, 0, 0, 1, 0, -1, 0, 0, 0, 0};
        root.matrix = MATRIX3D(FROMYUP, 12);
        file.model.nodes.push_back(root);
        groups.push_back({{}, sizes.size(), pointCorners.size(), lineMaterials.size()});
        DropFlatFaces();
        if (hasSmoothing && normals.elements.empty())
            PartSheets();
        for (size_t i = 0; i + 1 < groups.size(); ++i)
            if (!AddMesh(groups[i], groups[i + 1]))
                return {};
        return std::move(file);
    }

    bool isFar = false; // for floats, and so not read

private:
    struct GROUP {
        std::string_view name;
        size_t face, corner, line; // the first ones
    };

    // --- Lines

    void SkipBlanks()
    {
        while (at < end && (*at == ' ' || *at == '\t'))
            ++at;
    }

    bool IsAtEnd()
    {
        SkipBlanks();
        return at == end || *at == '\n' || *at == '\r' || *at == '#';
    }

    std::string_view TakeWord()
    {
        SkipBlanks();
        const char* const first = at;
        while (at < end && !strchr(" \t\r\n", *at))
            ++at;
        return {first, size_t(at - first)};
    }

    std::string_view TakeRest()
    {
        SkipBlanks();
        const char* const first = at;
        while (at < end && *at != '\n' && *at != '\r')
            ++at;
        const char* last = at;
        while (last > first && (last[-1] == ' ' || last[-1] == '\t'))
            --last;
        return {first, size_t(last - first)};
    }

    template<class Number> bool TakeNumber(Number& number)
    {
        const auto [next, error] = std::from_chars(at, end, number);
        at = next;
        return error == std::errc();
    }

    template<class Number> bool TakeNumbers(std::initializer_list<Number*> numbers)
    {
        for (Number* const number : numbers) {
            SkipBlanks();
            if (!TakeNumber(*number))
                return false;
        }
        return true;
    }

    // False for what only Assimp reads.
    bool ReadLine()
    {
        const std::string_view word = TakeWord();
        bool isKnown = true;
        if (word == "v") {
            isKnown = ReadPoint();
        } else if (word == "vn") {
            POINT3D& n = normals.elements.emplace_back();
            isKnown = TakeNumbers({&n.x, &n.y, &n.z}) && IsAtEnd();
        } else if (word == "vt") {
            POINT2D& t = textures.elements.emplace_back();
            float depth = 0;
            isKnown =
                TakeNumbers({&t.x, &t.y}) && (IsAtEnd() || (TakeNumbers({&depth}) && IsAtEnd()));
        } else if (word == "f") {
            isKnown = ReadFace();
        } else if (word == "l") {
            isKnown = ReadPath();
        } else if (word == "o" || word == "g") {
            StartGroup(TakeRest());
        } else if (word == "s") {
            isKnown = ReadSmoothing();
        } else if (word == "usemtl") {
            material = GetMaterial(TakeRest());
        } else if (word == "mtllib") {
            const std::string_view name = TakeRest();
            if (file.libraries.empty() || file.libraries.back() != name) // some do so in each part
                file.libraries.push_back(name);
        } else {
            isKnown = word.empty() || word[0] == '#';
        }
        while (isKnown && at < end && *at != '\n')
            ++at; // a comment
        at += at < end;
        return isKnown;
    }

    bool ReadPoint()
    {
        Point& p = points.elements.emplace_back();
        if (!TakeNumbers({&p.x, &p.y, &p.z}) || !IsAtEnd())
            return false;
        if constexpr (std::is_same_v<Point, POINT3D>) {
            p = WithCleanZeros(p);
            isFar = std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)}) > FAR;
        }
        return !isFar;
    }

    bool ReadSmoothing()
    {
        uint32_t group = 0;
        if (const std::string_view word = TakeWord(); word != "off")
            if (std::from_chars(word.data(), word.data() + word.size(), group).ec != std::errc())
                return false;
        smoothing = group ? 1u << (group - 1) % 32 : 0;
        hasSmoothing = true;
        return true;
    }

    void StartGroup(std::string_view name)
    {
        if (groups.back().name != name)
            groups.push_back({name, sizes.size(), pointCorners.size(), lineMaterials.size()});
    }

    uint32_t GetMaterial(std::string_view name)
    {
        const auto [place, isNew] = numbers.try_emplace(name, uint32_t(file.materials.size()));
        if (isNew)
            file.materials.push_back(name);
        return place->second;
    }

    // --- Faces

    // Indices count from 1, negative ones from the end.
    bool TakeIndex(CORNERS& corners, size_t count)
    {
        int64_t index = 0;
        if (!TakeNumber(index) || !index)
            return false;
        index += index > 0 ? -1 : int64_t(count);
        corners.push_back(index >= 0 && index < NONE ? uint32_t(index) : NONE - 1);
        return true;
    }

    bool ReadFace()
    {
        uint32_t size = 0;
        for (; !IsAtEnd(); ++size) {
            if (!TakeIndex(pointCorners, points.elements.size()))
                return false;
            const auto takeNext = [&](CORNERS& corners, size_t count) {
                const bool isThere = at < end && *at == '/' && ++at < end;
                if (isThere && (*at == '-' || (*at >= '0' && *at <= '9')))
                    return TakeIndex(corners, count);
                corners.push_back(NONE);
                return true;
            };
            if (!takeNext(textureCorners, textures.elements.size()) ||
                !takeNext(normalCorners, normals.elements.size()))
                return false;
        }
        if (size < 3 || size > MOSTCORNERS)
            return false;
        if (material == NONE)
            material = GetMaterial({});
        sizes.push_back(size);
        materials.push_back(material);
        smoothings.push_back(smoothing);
        return true;
    }

    // Lines from point to point.
    bool ReadPath()
    {
        if (material == NONE)
            material = GetMaterial({});
        size_t size = 0;
        for (; !IsAtEnd(); ++size) {
            if (size > 1)
                lineEnds.push_back(lineEnds.back());
            if (!TakeIndex(lineEnds, points.elements.size()))
                return false;
            if (size > 0)
                lineMaterials.push_back(material);
        }
        return size > 1;
    }

    // Faces that lie in less than three places don't count.
    void DropFlatFaces()
    {
        size_t from = 0, to = 0, kept = 0;
        auto group = groups.begin();
        for (size_t face = 0;; ++face) {
            for (; group != groups.end() && group->face == face; ++group) {
                group->face = kept;
                group->corner = to;
            }
            if (face == sizes.size())
                return;
            const uint32_t size = sizes[face];
            const size_t first = std::exchange(from, from + size);
            const auto place = [&](uint32_t point) { return points.GetNumber(point); };
            if (CountPlaces({&pointCorners[first], size}, place) < 3)
                continue;
            if (to != first)
                for (CORNERS* const all : {&pointCorners, &textureCorners, &normalCorners})
                    std::copy_n(all->begin() + first, size, all->begin() + to);
            for (e3_LARGEARRAY<uint32_t>* const all : {&sizes, &materials, &smoothings})
                (*all)[kept] = (*all)[face];
            to += size;
            ++kept;
        }
    }

    // Where smooth sheets lie on each other, as a roof on its lining, the file has points for each
    // of them. In common ones their groups would smooth them into each other.
    void PartSheets()
    {
        std::vector<Point> sides(points.elements.size(), Point(0, 0, 0));
        size_t corner = 0;
        for (size_t face = 0; face < groups.back().face; ++face) {
            const std::span its(&pointCorners[corner], sizes[face]);
            corner += its.size();
            if (!smoothings[face])
                continue;
            const auto arm = [&](size_t i) {
                return points.elements[its[i]] - points.elements[its[0]];
            };
            Point side(0, 0, 0);
            for (size_t i = 2; i < its.size(); ++i)
                side = side + Cross(arm(i - 1), arm(i));
            for (const uint32_t point : its)
                sides[point] = sides[point] + side;
        }
        points.Part([&](uint32_t a, uint32_t b) {
            constexpr float OPPOSITE = -0.9f;
            const auto lengths = std::sqrt(Dot(sides[a], sides[a]) * Dot(sides[b], sides[b]));
            return Dot(sides[a], sides[b]) < OPPOSITE * lengths;
        });
    }

    // False when only some corners have a normal or a texture point. Faces may also count such
    // that the file doesn't have at all.
    bool AddMesh(const GROUP& group, const GROUP& next)
    {
        if (next.face == group.face && next.line == group.line)
            return true;
        const auto faces = [&](const e3_LARGEARRAY<uint32_t>& values) {
            return KeepValues({values.begin() + group.face, values.begin() + next.face});
        };
        const auto corners = [&](const CORNERS& all) {
            return std::span(all).subspan(group.corner, next.corner - group.corner);
        };
        MODELMESH mesh;
        mesh.name = group.name;
        mesh.sizes = faces(sizes);
        mesh.materials = faces(materials);
        MODELNODE node;
        AddPoints(mesh, node.matrix, corners(pointCorners), group.line, next.line);
        if (const auto its = corners(normalCorners); HasAll(its, normals.elements.size()))
            mesh.normals = normals.Select(its);
        else if (!HasNone(its) && !normals.elements.empty())
            return false;
        if (const auto its = corners(textureCorners); HasAll(its, textures.elements.size()))
            mesh.textures.push_back(textures.Select(its));
        else if (!HasNone(its) && !textures.elements.empty())
            return false;
        if (hasSmoothing && mesh.normals.elements.empty())
            mesh.smoothings = faces(smoothings);
        node.name = group.name;
        node.parent = 0;
        node.mesh = uint32_t(file.model.meshes.size());
        file.model.meshes.push_back(mesh);
        file.model.nodes.push_back(node);
        return true;
    }

    // Those of its faces and lines.
    void AddPoints(MODELMESH& mesh, MATRIX3D& place, std::span<const uint32_t> corners, size_t line,
                   size_t lastLine)
    {
        const size_t faces = corners.size();
        CORNERS all;
        e3_LARGEARRAY<uint32_t> lines;
        if (line < lastLine)
            all.assign(corners.begin(), corners.end());
        for (; line < lastLine; ++line) {
            const uint32_t a = lineEnds[2 * line], b = lineEnds[2 * line + 1];
            if (points.GetNumber(a) == points.GetNumber(b))
                continue;
            all.insert(all.end(), {a, b});
            lines.push_back(lineMaterials[line]);
        }
        const auto [elements, places] = points.Select(lines.empty() ? corners : all);
        if constexpr (std::is_same_v<Point, POINT3D>)
            mesh.points.elements = elements;
        else
            mesh.points.elements = Keep(BringNear(elements, place));
        mesh.points.corners = places.first(faces);
        mesh.lines = places.subspan(faces);
        mesh.lineMaterials = KeepValues(std::move(lines));
    }

    const char* at;
    const char* const end;
    OBJFILE file;
    POOL<Point> points;
    POOL<POINT3D> normals;
    POOL<POINT2D> textures;
    CORNERS pointCorners, textureCorners, normalCorners;
    e3_LARGEARRAY<uint32_t> sizes, materials, smoothings; // of faces
    CORNERS lineEnds;                                     // two points each
    e3_LARGEARRAY<uint32_t> lineMaterials;
    std::vector<GROUP> groups = {{}};
    std::map<std::string_view, uint32_t> numbers; // of materials
    uint32_t material = NONE;
    uint32_t smoothing = 0;
    bool hasSmoothing = false;
};

std::string OBJFILE::MakeSample() const
{
    std::string text;
    for (const std::string_view library : libraries)
        text.append("mtllib ").append(library) += '\n';
    text += "v 0 0 0\nv 1 0 0\nv 0 1 0\n";
    for (size_t i = 0; i < materials.size(); ++i) {
        text += "o " + std::to_string(i) + '\n';
        if (!materials[i].empty())
            text.append("usemtl ").append(materials[i]) += '\n';
        text += "f 1 2 3\n";
    }
    return text;
}

} // namespace

std::optional<MODEL> ReadObj(std::span<const char> file, const std::string& name,
                             const std::string& folder)
{
    READER<POINT3D> reader(file);
    std::optional<OBJFILE> obj = reader.Read();
    if (reader.isFar)
        obj = READER<_point3d>(file).Read();
    if (!obj)
        return {};
    const ModelFiles files(name, Keep(obj->MakeSample()), folder);
    const aiScene* const scene = LoadScene(*new Assimp::Importer, files, name);
    if (!scene || scene->mRootNode->mNumChildren != obj->materials.size())
        return {};
    MODEL sample;
    IMPORTER{*scene, files, "obj"}.ImportMaterials(sample);
    for (const std::string_view material : obj->materials) {
        const aiNode& node = *scene->mRootNode->mChildren[obj->model.materials.size()];
        if (node.mNumMeshes != 1)
            return {};
        // What has none beside others would get the last one. The first is that of nothing.
        const bool hasNone = material.empty() && obj->materials.size() > 1;
        obj->model.materials.push_back(
            sample.materials[hasNone ? 0 : scene->mMeshes[node.mMeshes[0]]->mMaterialIndex]);
    }
    obj->model.pictures = std::move(sample.pictures);
    obj->model.nodes[0].name = Keep(std::string(name));
    return std::move(obj->model);
}

void TurnMirroredFaces(MODELMESH& mesh)
{
    std::vector<std::pair<size_t, uint32_t>> mirrored; // the first corner and how many
    const auto get = [](const auto& channel, size_t i) {
        return channel.elements[channel.corners[i]];
    };
    bool isMirrored = false; // like the face before, if its normals don't tell
    size_t first = 0;
    for (size_t face = 0; first < mesh.normals.corners.size(); ++face) {
        const uint32_t size = mesh.sizes[mesh.sizes.size() == 1 ? 0 : face];
        POINT3D front(0, 0, 0), last(0, 0, 0);
        for (size_t i = first; i < first + size; ++i) {
            const POINT3D arm = get(mesh.points, i) - get(mesh.points, first);
            front += Cross(last, arm);
            last = arm;
        }
        uint32_t against = 0;
        for (size_t i = first; i < first + size; ++i)
            against += Dot(front, get(mesh.normals, i)) < 0;
        if (against == 0 || against == size) // beside a sharp fold, smooth normals disagree
            isMirrored = against != 0;
        if (isMirrored)
            mirrored.emplace_back(first, size);
        first += size;
    }
    if (mirrored.empty())
        return;
    const auto turn = [&](auto& channel) {
        e3_LARGEARRAY<uint32_t> corners(channel.corners.size());
        std::ranges::copy(channel.corners, corners.begin());
        if (!corners.empty())
            for (const auto& [corner, size] : mirrored)
                std::reverse(&corners[corner], &corners[corner] + size);
        channel.corners = Keep(std::move(corners));
    };
    turn(mesh.points);
    turn(mesh.normals);
    turn(mesh.colors);
    std::ranges::for_each(mesh.textures, turn);
}
