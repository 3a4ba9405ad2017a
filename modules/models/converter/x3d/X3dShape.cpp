#include "X3dShape.h"

#include "Welding.h"

#include <algorithm>
#include <numeric>

namespace
{

using INDICES = std::vector<uint32_t>;

using enum X3DSHAPE::KIND;

constexpr struct SET {
    std::string_view name;
    X3DSHAPE::KIND kind;
    const char* indices; // of points, with -1 behind each run
    const char* counts;  // of vertices in each run; without both there is one run of all points
} SETS[] = {
    {"IndexedFaceSet", FACE, "coordIndex", ""},
    {"IndexedLineSet", LINE, "coordIndex", ""},
    {"IndexedQuadSet", QUADS, "index", ""},
    {"IndexedTriangleFanSet", FAN, "index", ""},
    {"IndexedTriangleSet", TRIANGLES, "index", ""},
    {"IndexedTriangleStripSet", STRIP, "index", ""},
    {"LineSet", LINE, "", "vertexCount"},
    {"PointSet", POINTS, "", ""},
    {"QuadSet", QUADS, "", ""},
    {"TriangleFanSet", FAN, "", "fanCount"},
    {"TriangleSet", TRIANGLES, "", ""},
    {"TriangleStripSet", STRIP, "", "stripCount"},
};

// The last run may lack its end.
void ReadRuns(X3DSHAPE& shape, const SET& set, const pugi::xml_node& from)
{
    INDICES& vertices = shape.points.indices;
    if (*set.indices) {
        uint32_t begin = 0;
        const auto end = [&] {
            if (vertices.size() > begin)
                shape.runs.push_back({begin, uint32_t(vertices.size())});
        };
        for (const int index : ReadNumbers<int>(from.attribute(set.indices))) {
            if (index < 0)
                end();
            vertices.push_back(uint32_t(std::max(index, 0))); // other lists have such gaps, too
            if (index < 0)
                begin = uint32_t(vertices.size());
        }
        end();
        return;
    }
    vertices.resize(shape.points.elements.size());
    std::iota(vertices.begin(), vertices.end(), 0);
    const auto all = uint32_t(vertices.size());
    if (!*set.counts)
        shape.runs = {{0, all}};
    uint32_t begin = 0;
    for (const uint32_t count : ReadNumbers<uint32_t>(from.attribute(set.counts))) {
        if (count > all - begin)
            return;
        shape.runs.push_back({begin, begin + count});
        begin += count;
    }
}

// Which element each vertex has: that of its own number in the index, that of its run, or else that
// of its point. The list is left out when it is too short.
template<class Element>
void Spread(X3DLIST<Element>& list, const X3DSHAPE& shape, const pugi::xml_attribute& index,
            bool isOfRuns)
{
    if (list.elements.empty())
        return;
    const std::vector<int> given = ReadNumbers<int>(index);
    const INDICES& vertices = shape.points.indices;
    list.indices.assign(vertices.size(), 0);
    for (size_t run = 0; run < shape.runs.size(); ++run)
        for (uint32_t i = shape.runs[run].begin; i < shape.runs[run].end; ++i) {
            const size_t place = isOfRuns ? run : i;
            size_t element = isOfRuns ? run : vertices[i];
            if (!given.empty())
                element = place < given.size() ? size_t(given[place]) : SIZE_MAX;
            if (element >= list.elements.size()) {
                list = {};
                return;
            }
            list.indices[i] = uint32_t(element);
        }
}

// Calls add with the vertices of each face or line.
void SplitRun(X3DSHAPE::KIND kind, const X3DSHAPE::RUN& run, const auto& add)
{
    const auto [begin, end] = run;
    INDICES face;
    switch (kind) {
    case FACE:
        face.resize(end - begin);
        std::iota(face.begin(), face.end(), begin);
        add(face);
        break;
    case TRIANGLES:
    case QUADS:
        for (uint32_t i = begin, size = kind == QUADS ? 4 : 3; i + size <= end; i += size)
            SplitRun(FACE, {i, i + size}, add);
        break;
    case STRIP:
        for (uint32_t i = begin; i + 3 <= end; ++i)
            add((i - begin) % 2 ? INDICES{i + 1, i, i + 2} : INDICES{i, i + 1, i + 2});
        break;
    case FAN:
        for (uint32_t i = begin + 1; i + 2 <= end; ++i)
            add(INDICES{begin, i, i + 1});
        break;
    case LINE:
        for (uint32_t i = begin; i + 2 <= end; ++i)
            add(INDICES{i, i + 1});
        break;
    case POINTS: // they stay as they are
        break;
    }
}

// An element for each vertex.
template<class Element> e3_LARGEARRAY<Element> Gather(const X3DLIST<Element>& list)
{
    e3_LARGEARRAY<Element> all(list.indices.size());
    std::ranges::transform(list.indices, all.begin(), [&](uint32_t i) { return list.elements[i]; });
    return all;
}

} // namespace

void X3DSHAPE::AddRun(const INDICES& corners)
{
    const auto begin = uint32_t(points.indices.size());
    points.indices.insert(points.indices.end(), corners.begin(), corners.end());
    runs.push_back({begin, uint32_t(points.indices.size())});
}

void X3DSHAPE::AddGrid(uint32_t columns, uint32_t rows,
                       const std::function<POINT3D(uint32_t column, uint32_t row)>& get)
{
    const auto first = uint32_t(ownPoints.size());
    for (uint32_t row = 0; row < rows; ++row)
        for (uint32_t column = 0; column < columns; ++column) {
            ownPoints.push_back(get(column, row));
            ownPlaces.emplace_back(float(column) / float(columns - 1),
                                   float(row) / float(rows - 1));
        }
    for (uint32_t row = 0; row + 1 < rows; ++row)
        for (uint32_t column = 0; column + 1 < columns; ++column) {
            const uint32_t corner = first + row * columns + column;
            AddRun({corner, corner + 1, corner + columns + 1, corner + columns});
        }
}

void X3DSHAPE::AddOutline(const std::vector<POINT3D>& outline, const std::vector<POINT2D>& picture)
{
    INDICES corners(outline.size());
    std::iota(corners.begin(), corners.end(), uint32_t(ownPoints.size()));
    ownPoints.insert(ownPoints.end(), outline.begin(), outline.end());
    ownPlaces.insert(ownPlaces.end(), picture.begin(), picture.end());
    AddRun(corners);
}

MODELMESH ReadX3dShape(const X3DFILE& file, const pugi::xml_node& from)
{
    file.ForgetLists();
    X3DSHAPE shape;
    const auto set = std::ranges::find(SETS, std::string_view(from.name()), &SET::name);
    if (set != std::end(SETS)) {
        shape.kind = set->kind;
        shape.points.elements = file.GetList<POINT3D>(from, "Coordinate", "point");
        ReadRuns(shape, *set, from);
    } else if (AddX3dSolid(shape, from) || AddX3dFlat(shape, from)) {
        shape.points.elements = shape.ownPoints;
        shape.places.elements = shape.ownPlaces;
    }
    const size_t count = shape.points.elements.size();
    if (!count || shape.runs.empty())
        return {};
    const INDICES given = shape.points.indices;
    const auto isMissing = [&](uint32_t vertex) { return given[vertex] >= count; };
    for (uint32_t& index : shape.points.indices)
        index = index < count ? index : 0;

    const auto isOfRuns = [&](const char* field) {
        return (shape.kind == FACE || shape.kind == LINE) && !from.attribute(field).as_bool(true);
    };
    shape.normals.elements = file.GetList<POINT3D>(from, "Normal", "vector");
    Spread(shape.normals, shape, from.attribute("normalIndex"), isOfRuns("normalPerVertex"));
    shape.colors.elements = file.GetColors(from);
    Spread(shape.colors, shape, from.attribute("colorIndex"), isOfRuns("colorPerVertex"));
    if (const auto places = file.GetList<POINT2D>(from, "TextureCoordinate", "point");
        !places.empty())
        shape.places.elements = places;
    Spread(shape.places, shape, from.attribute("texCoordIndex"), false);

    MODELMESH mesh;
    e3_LARGEARRAY<POINT3D> points = Gather(shape.points);
    std::ranges::transform(points, points.begin(), WithCleanZeros);
    WELDER welder(mesh, points, {});
    const bool isTurned = !from.attribute("ccw").as_bool(true);
    for (const X3DSHAPE::RUN& run : shape.runs)
        SplitRun(shape.kind, run, [&](INDICES corners) {
            if (std::ranges::any_of(corners, isMissing))
                return;
            if (isTurned)
                std::ranges::reverse(corners);
            welder.AddFace(corners, 0, 0);
        });
    welder.EndFaces();
    if (!shape.normals.indices.empty())
        welder.AddChannel(mesh.normals, Gather(shape.normals));
    if (!shape.colors.indices.empty())
        welder.AddColors(Gather(shape.colors));
    if (!shape.places.indices.empty())
        welder.AddChannel(mesh.textures.emplace_back(), Gather(shape.places));
    return mesh;
}
