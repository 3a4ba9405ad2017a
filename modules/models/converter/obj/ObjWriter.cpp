#include "Faces.h"
#include "Matrix.h"
#include "Mesh/E3GCNumbering.h"
#include "Obj.h"
#include "Vertices.h"

#include <array>
#include <charconv>
#include <cmath>
#include <iterator>

namespace
{

// Lines of one kind, whose numbers faces refer to. Equal ones are written once.
template<class Number, size_t Size> class LINES
{
public:
    void Add(const std::array<Number, Size>& line) { lines.push_back(line); }
    size_t GetCount() const { return lines.size(); }

    void Write(std::string& text, const char* keyword, size_t size = Size);

    uint32_t GetNumber(size_t line) const { return numbers[line] + 1; }

private:
    e3_LARGEARRAY<std::array<Number, Size>> lines;
    e3_LARGEARRAY<uint32_t> numbers;
};

// A part of a node's mesh, and which lines are those of its first vertex.
struct GROUP {
    std::string_view name;
    PART part;
    size_t point, texture, normal;
    bool hasTexture, hasNormals;
};

void AddNumber(std::string& text, auto value, auto... format)
{
    char digits[32];
    text.append(digits, std::to_chars(digits, std::end(digits), value, format...).ptr);
}

template<class Number, size_t Size>
void LINES<Number, Size>::Write(std::string& text, const char* keyword, size_t size)
{
    constexpr int DIGITS = 11; // a tenth of a millimetre, anywhere on earth
    e3_NUMBERING numbering = e3Number(lines.data(), uint32_t(lines.size()));
    for (const uint32_t line : numbering.firsts) {
        text += keyword;
        for (size_t i = 0; i < size; ++i) {
            text += ' ';
            const Number number = std::isfinite(lines[line][i]) ? lines[line][i] : 0;
            if (const auto exact = float(number); exact == number)
                AddNumber(text, exact);
            else
                AddNumber(text, number, std::chars_format::general, DIGITS);
        }
        text += '\n';
    }
    numbers = std::move(numbering.numbers);
    lines = {};
}

class OBJWRITER
{
public:
    explicit OBJWRITER(const MODEL& model) : model(model)
    {
        for (const MODELNODE& node : model.nodes)
            if (node.mesh != MODEL_NONE)
                for (PART& part : SplitMesh(model.meshes[node.mesh]))
                    AddGroup(node, model.meshes[node.mesh], std::move(part));
    }

    std::string Write(std::string_view library)
    {
        constexpr size_t NUMBER = 12,
                         CORNER = 24; // letters, about: growing takes longer than the rest
        size_t length =
            NUMBER * (6 * points.GetCount() + 2 * textures.GetCount() + 3 * normals.GetCount());
        for (const GROUP& group : groups)
            length += CORNER * group.part.indices.size();
        std::string text;
        text.reserve(length);
        text += "mtllib " + std::string(library) + '\n';
        points.Write(text, "v", hasColors ? 6 : 3);
        textures.Write(text, "vt");
        normals.Write(text, "vn");
        std::string_view name;
        for (const GROUP& group : groups) {
            if (name != group.name) // Blender finds parts only by "o", and begins one with each
                text += "o " + std::string(name = group.name) + '\n';
            WriteGroup(text, group);
        }
        return text;
    }

private:
    void AddGroup(const MODELNODE& node, const MODELMESH& mesh, PART part);
    void WriteGroup(std::string& text, const GROUP& group) const;

    const MODEL& model;
    std::vector<GROUP> groups;
    LINES<double, 6> points; // with their colours
    LINES<float, 2> textures;
    LINES<float, 3> normals;
    bool hasColors = false;
};

void OBJWRITER::AddGroup(const MODELNODE& node, const MODELMESH& mesh, PART part)
{
    const bool isColored = !part.colors.empty();
    const bool hasTexture = part.IsSurface() && !mesh.textures.empty();
    const bool hasNormals = part.IsSurface() && !mesh.normals.elements.empty();
    hasColors |= isColored;
    groups.push_back({node.name,
                      {},
                      points.GetCount(),
                      textures.GetCount(),
                      normals.GetCount(),
                      hasTexture,
                      hasNormals});

    const double far = FAR * std::max(1000 * model.unit, 1.f); // units have become millimetres
    const aiMatrix4x4 matrix = ToColumns(node.matrix);
    const aiMatrix3x3 turn = GetNormalMatrix(matrix);
    for (const CORNER& vertex : part.vertices) {
        _point3d at =
            node.matrix.PointTransform(_point3d(mesh.points.elements[vertex[CORNER_POINT]]));
        const POINT3D rounded = WithCleanZeros(POINT3D(at));
        for (int i = 0; i < 3; ++i)
            if (std::abs(at[i]) < far)
                at[i] = rounded[i];
        const POINT3D color =
            isColored ? part.colors[vertex[CORNER_COLOR]].color : POINT3D(1, 1, 1);
        points.Add({at.x, at.y, at.z, color.x, color.y, color.z});
        if (hasNormals) {
            const POINT3D& own = mesh.normals.elements[vertex[CORNER_NORMAL]];
            const aiVector3D normal = (turn * aiVector3D(own.x, own.y, own.z)).NormalizeSafe();
            normals.Add({normal.x + 0, normal.y + 0, normal.z + 0}); // no -0
        }
    }
    if (hasTexture)
        for (const POINT2D& point : GetTexturePoints(model, mesh, part, 0))
            textures.Add({point.x, point.y});
    if (matrix.Determinant() < 0) // a mirror turns faces inside out
        for (size_t i = 0; i < part.indices.size(); i += part.size)
            std::swap(part.indices[i], part.indices[i + part.size - 1]);
    part.vertices = {};
    groups.back().part = std::move(part);
}

void OBJWRITER::WriteGroup(std::string& text, const GROUP& group) const
{
    text += "usemtl " + std::string(model.materials[group.part.material].name);
    for (size_t i = 0; i < group.part.indices.size(); ++i) {
        const uint32_t vertex = group.part.indices[i];
        if (i % group.part.size == 0)
            text += group.part.IsSurface() ? "\nf" : "\nl";
        text += ' ';
        AddNumber(text, points.GetNumber(group.point + vertex));
        if (group.hasTexture || group.hasNormals)
            text += '/';
        if (group.hasTexture)
            AddNumber(text, textures.GetNumber(group.texture + vertex));
        if (group.hasNormals) {
            text += '/';
            AddNumber(text, normals.GetNumber(group.normal + vertex));
        }
    }
    text += '\n';
}

} // namespace

std::string WriteObj(const MODEL& model, std::string_view library)
{
    return OBJWRITER(model).Write(library);
}
