// Drawings from CAD: their lines, curves and faces. Text, hatches and sizes are left out. Assimp
// knows no curves, and draws every other piece of an outline.
#include "Dxf.h"

#include "common/Saturate.h"
#include "Files.h"
#include "Limits.h"
#include "printing/Looks.h"
#include "Protocol.h"
#include "Welding.h"

#include <assimp/types.h>
#include <charconv>
#include <cmath>
#include <map>
#include <numbers>
#include <stdexcept>
#include <string>
#include <string_view>

namespace
{

using VECTOR = aiVector3t<double>;
using MATRIX = aiMatrix4x4t<double>;
using PATH = std::vector<VECTOR>;

constexpr int CLOSED = 1; // a flag of outlines
constexpr double DEGREE = std::numbers::pi / 180, TURN = 360 * DEGREE;

std::string_view TakeLine(std::string_view& text)
{
    const size_t end = std::min(text.find_first_of("\r\n"), text.size());
    const std::string_view line = text.substr(0, end);
    text.remove_prefix(std::min(end + (text.substr(end).starts_with("\r\n") ? 2 : 1), text.size()));
    const size_t start = std::min(line.find_first_not_of(" \t"), line.size());
    return line.substr(start, line.find_last_not_of(" \t") + 1 - start);
}

template<class Number> Number ToNumber(std::string_view text)
{
    Number number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return std::isfinite(double(number)) ? number : 0;
}

struct CORNER {
    VECTOR at;
    double bulge = 0; // of the way to the next: the tangent of a quarter of the arc's angle
};

// What follows a line with 0: its kind, then values, each behind a line with the number of its
// meaning.
struct ENTITY {
    std::string_view kind; // empty at the end
    std::vector<std::pair<int, std::string_view>> values;

    explicit ENTITY(std::string_view& text)
    {
        while (!text.empty() && kind.empty())
            if (const std::string_view code = TakeLine(text), value = TakeLine(text); code == "0")
                kind = value;
        while (!text.empty()) {
            std::string_view rest = text;
            const int code = ToNumber<int>(TakeLine(rest));
            if (code == 0)
                return;
            values.emplace_back(code, TakeLine(rest));
            text = rest;
        }
    }

    std::string_view GetText(int code) const
    {
        for (const auto& [its, value] : values)
            if (its == code)
                return value;
        return {};
    }

    double Get(int code, double otherwise = 0) const
    {
        const std::string_view text = GetText(code);
        return text.empty() ? otherwise : ToNumber<double>(text);
    }
    int GetInt(int code) const { return Saturate<int>(Get(code)); }
    VECTOR GetPoint(int code) const { return {Get(code), Get(code + 10), Get(code + 20)}; }
    VECTOR GetNormal() const { return {Get(210), Get(220), Get(230, 1)}; }

    std::vector<double> GetAll(int code) const
    {
        std::vector<double> all;
        for (const auto& [its, value] : values)
            if (its == code)
                all.push_back(ToNumber<double>(value));
        return all;
    }

    std::vector<CORNER> GetCorners(int code) const
    {
        std::vector<CORNER> corners;
        for (const auto& [its, value] : values) {
            const double number = ToNumber<double>(value);
            if (its == code)
                corners.push_back({{number, 0, 0}});
            else if (corners.empty())
                continue;
            else if (its == code + 10)
                corners.back().at.y = number;
            else if (its == code + 20)
                corners.back().at.z = number;
            else if (its == 42)
                corners.back().bulge = number;
        }
        return corners;
    }
};

MATRIX Move(const VECTOR& way)
{
    MATRIX matrix;
    return MATRIX::Translation(way, matrix);
}

// Flat things lie in a plane of their own, of which the file has the normal alone.
MATRIX GetPlane(const ENTITY& entity)
{
    constexpr double STEEP = 1. / 64;
    const VECTOR z = entity.GetNormal().NormalizeSafe();
    const bool isSteep = std::abs(z.x) < STEEP && std::abs(z.y) < STEEP;
    const VECTOR x = ((isSteep ? VECTOR(0, 1, 0) : VECTOR(0, 0, 1)) ^ z).NormalizeSafe();
    const VECTOR y = z ^ x;
    return {x.x, y.x, z.x, 0, x.y, y.y, z.y, 0, x.z, y.z, z.z, 0, 0, 0, 0, 1};
}

// Of colours with a number. 7 is what stands out from the background.
uint32_t GetColor(int number)
{
    constexpr uint32_t FIRST[] = {0xFF0000, 0xFFFF00, 0x00FF00, 0x00FFFF, 0x0000FF,
                                  0xFF00FF, 0xFFFFFF, 0x808080, 0xC0C0C0};
    constexpr double SHADES[] = {255, 165, 127, 76, 38}; // each also in pale
    constexpr int GREY = 250;
    if (number < 10)
        return FIRST[number - 1];
    if (number >= GREY)
        return uint32_t(51 + 40.8 * (number - GREY)) * 0x010101;
    const double hue = (number / 10 - 1) / 4., most = SHADES[number % 10 / 2];
    const double least = number % 2 ? most / 2 : 0;
    uint32_t color = 0;
    for (const double peak : {0, 2, 4}) { // of red, green and blue
        const double part = std::clamp(2 - std::abs(std::remainder(hue - peak, 6)), 0., 1.);
        color = color << 8 | uint32_t(std::lerp(least, most, part));
    }
    return color;
}

// Of an ellipse, with both ends.
void AddArc(PATH& path, const VECTOR& center, const VECTOR& x, const VECTOR& y, double start,
            double turn)
{
    constexpr double STEP = TURN / 72;
    const int count = std::max(int(std::ceil(std::abs(turn) / STEP)), 1);
    for (int i = 0; i <= count; ++i) {
        const double angle = start + turn * i / count;
        path.push_back(center + x * std::cos(angle) + y * std::sin(angle));
    }
}

PATH GetArc(const ENTITY& entity)
{
    const bool isEllipse = entity.kind == "ELLIPSE";
    const VECTOR x = isEllipse ? entity.GetPoint(11) : VECTOR(entity.Get(40), 0, 0);
    const VECTOR y = isEllipse ? (entity.GetNormal() ^ x) * entity.Get(40) : VECTOR(0, x.x, 0);
    const double start = isEllipse ? entity.Get(41) : entity.Get(50) * DEGREE;
    const double end = isEllipse ? entity.Get(42) : entity.Get(51) * DEGREE;
    constexpr double NOTHING = 1e-5; // files round; the same ends are those of a whole one
    const double turn = std::fmod(end - start, TURN);
    PATH path;
    AddArc(path, entity.GetPoint(10), x, y, start, turn > NOTHING ? turn : turn + TURN);
    return path;
}

PATH GetOutline(std::vector<CORNER> corners, bool isClosed)
{
    if (isClosed && !corners.empty())
        corners.push_back(corners[0]);
    PATH path;
    for (size_t i = 0; i < corners.size(); ++i) {
        const auto& [at, bulge] = corners[i];
        if (bulge == 0 || i + 1 == corners.size()) {
            path.push_back(at);
            continue;
        }
        const VECTOR way = corners[i + 1].at - at, left(-way.y, way.x, 0);
        const VECTOR toCenter = way * 0.5 + left * ((1 / bulge - bulge) / 4);
        AddArc(path, at + toCenter, -toCenter, {toCenter.y, -toCenter.x, 0}, 0,
               4 * std::atan(bulge));
    }
    return path;
}

PATH GetSpline(const ENTITY& entity)
{
    constexpr int STEPS = 24; // between two knots
    constexpr double HIGHESTDEGREE = 25;
    const std::vector<CORNER> corners = entity.GetCorners(10);
    const std::vector<double> knots = entity.GetAll(40);
    std::vector<double> weights = entity.GetAll(41);
    weights.resize(corners.size(), 1);
    const auto degree = size_t(std::clamp(entity.Get(71), 1., HIGHESTDEGREE));
    if (corners.size() <= degree || knots.size() <= corners.size() + degree)
        return GetOutline(entity.GetCorners(11), false); // it leads through these
    PATH path;
    for (size_t last = degree; last < corners.size(); ++last)
        for (int step = 0; step <= STEPS && knots[last] < knots[last + 1]; ++step) {
            const double time = std::lerp(knots[last], knots[last + 1], double(step) / STEPS);
            const size_t first = last - degree;
            PATH sums;
            std::vector<double> sumsOfWeights;
            for (size_t i = first; i <= last; ++i) {
                sums.push_back(corners[i].at * weights[i]);
                sumsOfWeights.push_back(weights[i]);
            }
            for (size_t round = 1; round <= degree; ++round)
                for (size_t i = degree; i >= round; --i) {
                    const double start = knots[first + i], end = knots[last + 1 + i - round];
                    const double part = (time - start) / (end - start);
                    sums[i] = sums[i - 1] * (1 - part) + sums[i] * part;
                    sumsOfWeights[i] = std::lerp(sumsOfWeights[i - 1], sumsOfWeights[i], part);
                }
            path.push_back(sums[degree] / sumsOfWeights[degree]);
        }
    return path;
}

class READER
{
public:
    void Read(std::string_view text)
    {
        while (true) {
            const ENTITY entity(text);
            if (entity.kind == "SECTION" && entity.GetText(2) == "ENTITIES") {
                std::string_view again = text;
                Draw(text, {});
                showsPaper = layers.empty(); // some programs draw all on it
                if (showsPaper)
                    Draw(again, {});
            } else if (entity.kind == "LAYER")
                materials[entity.GetText(2)] = GetMaterial(entity, 0, 0);
            else if (entity.kind == "BLOCK")
                blocks[entity.GetText(2)] = {text, entity.GetPoint(10)};
            else if (entity.kind.empty())
                model.fault = MODEL_CUT;
            if (entity.kind.empty() || entity.kind == "EOF")
                break;
        }
        if (layers.empty())
            throw std::runtime_error(hasMore ? "it has only text, hatches or solids"
                                             : "the file holds no model");
        AddNodes();
    }

    MODEL model;

private:
    // Where and how things are drawn.
    struct PEN {
        MATRIX matrix;
        std::string_view layer = "0";
        uint32_t material = 0;
        uint32_t level = 0; // of blocks in each other
    };

    struct BLOCK {
        std::string_view text; // and what is behind it
        VECTOR base;
    };

    struct LAYER {
        struct RUN {
            uint32_t size;
            uint32_t material;
            bool isFace;
        };
        std::string_view name;
        e3_LARGEARRAY<POINT3D> points;
        std::vector<RUN> runs;
    };

    // 0 is that of things without a colour.
    uint32_t GetMaterial(const ENTITY& entity, uint32_t ofBlock, uint32_t ofLayer)
    {
        constexpr int OFBLOCK = 0, CONTRAST = 7, OFLAYER = 256;
        if (const std::string_view color = entity.GetText(420); !color.empty())
            return looks.GetMaterial("", ToNumber<uint32_t>(color) << 8 | 0xFF);
        // Below 0 the layer is off.
        const int number = Saturate<int>(std::abs(entity.Get(62, OFLAYER)));
        return number == OFBLOCK    ? ofBlock
               : number >= OFLAYER  ? ofLayer
               : number == CONTRAST ? 0
                                    : looks.GetMaterial("", GetColor(number) << 8 | 0xFF);
    }

    // Up to the end of the block or section.
    void Draw(std::string_view& text, const PEN& pen)
    {
        constexpr int HIDDEN = 60, ONPAPER = 67; // beside the drawing
        while (!text.empty()) {
            const ENTITY entity(text);
            if (entity.kind == "ENDBLK" || entity.kind == "ENDSEC")
                return;
            if (entity.Get(HIDDEN) == 0 && (showsPaper || entity.Get(ONPAPER) == 0))
                Draw(entity, text, pen);
        }
    }

    void Draw(const ENTITY& entity, std::string_view& text, PEN pen)
    {
        const std::string_view kind = entity.kind, layer = entity.GetText(8);
        if (!layer.empty() && layer != "0") // else it is that of the block
            pen.layer = layer;
        const auto ofLayer = materials.find(pen.layer);
        pen.material =
            GetMaterial(entity, pen.material, ofLayer == materials.end() ? 0 : ofLayer->second);
        PEN flat = pen;
        flat.matrix *= GetPlane(entity) * Move({0, 0, entity.Get(38)});
        if (kind == "LINE" || kind == "3DLINE")
            Add({entity.GetPoint(10), entity.GetPoint(11)}, pen);
        else if (kind == "CIRCLE" || kind == "ARC")
            Add(GetArc(entity), flat);
        else if (kind == "ELLIPSE")
            Add(GetArc(entity), pen);
        else if (kind == "SPLINE")
            Add(GetSpline(entity), pen);
        else if (kind == "3DFACE")
            AddFace(entity, pen);
        else if (kind == "POLYLINE")
            AddPolyline(entity, text, pen, flat);
        else if (kind == "LWPOLYLINE")
            Add(GetOutline(entity.GetCorners(10), entity.GetInt(70) & CLOSED), flat);
        else if (kind == "INSERT")
            AddBlock(entity, flat);
        else
            hasMore = true;
        if (kind == "3DSOLID" || kind == "BODY" || kind == "REGION" || kind == "MESH")
            model.fault = "has solids that can't be read";
    }

    void AddFace(const ENTITY& entity, const PEN& pen)
    {
        PATH corners;
        for (const int code : {10, 11, 12, 13})
            if (const VECTOR corner = entity.GetPoint(code);
                !entity.GetText(code).empty() && (corners.empty() || corners.back() != corner))
                corners.push_back(corner);
        Add(corners, pen, true);
    }

    // Its vertices are entities behind it. It may be a mesh.
    void AddPolyline(const ENTITY& entity, std::string_view& text, const PEN& pen, const PEN& flat)
    {
        constexpr int SMOOTH = 4, INSPACE = 8, GRID = 16, CLOSEDACROSS = 32, FACES = 64;
        constexpr int CONTROL = 16, POINT = 64, FACE = 128; // of vertices
        const int flags = entity.GetInt(70);
        std::vector<CORNER> corners;
        for (std::string_view rest = text; !text.empty(); text = rest) {
            const ENTITY vertex(rest);
            if (vertex.kind != "VERTEX")
                break;
            const int kind = vertex.GetInt(70);
            if (flags & FACES && kind & FACE && !(kind & POINT)) {
                PATH face;
                for (const int code : {71, 72, 73, 74}) // below 0: its edge isn't seen
                    if (const auto corner = Saturate<uint32_t>(std::abs(vertex.Get(code)));
                        corner > 0 && corner <= corners.size())
                        face.push_back(corners[corner - 1].at);
                Add(face, pen, true);
            } else if (!(kind & CONTROL)) {
                corners.push_back({vertex.GetPoint(10), vertex.Get(42)});
            }
        }
        if (flags & GRID) {
            const int size = flags & SMOOTH ? 73 : 71;
            const auto rows = Saturate<uint32_t>(entity.Get(size)),
                       columns = Saturate<uint32_t>(entity.Get(size + 1));
            if (corners.empty() || size_t(rows) * columns != corners.size())
                return;
            const uint32_t lastRow = rows - (flags & CLOSED ? 0 : 1),
                           lastColumn = columns - (flags & CLOSEDACROSS ? 0 : 1);
            const auto get = [&](uint32_t row, uint32_t column) {
                return corners[row % rows * columns + column % columns].at;
            };
            for (uint32_t row = 0; row < lastRow; ++row)
                for (uint32_t column = 0; column < lastColumn; ++column)
                    Add({get(row, column), get(row + 1, column), get(row + 1, column + 1),
                         get(row, column + 1)},
                        pen, true);
        } else if (!(flags & FACES)) {
            Add(GetOutline(std::move(corners), flags & CLOSED), flags & INSPACE ? pen : flat);
        }
    }

    void AddBlock(const ENTITY& insert, PEN pen)
    {
        const auto block = blocks.find(insert.GetText(2));
        if (block == blocks.end())
            return;
        CheckParts(++pen.level, ++inserted);
        MATRIX turn, scale;
        MATRIX::RotationZ(insert.Get(50) * DEGREE, turn);
        MATRIX::Scaling({insert.Get(41, 1), insert.Get(42, 1), insert.Get(43, 1)}, scale);
        pen.matrix *= Move(insert.GetPoint(10)) * turn * scale * Move(-block->second.base);
        std::string_view text = block->second.text;
        Draw(text, pen);
    }

    void Add(const PATH& path, const PEN& pen, bool isFace = false)
    {
        if (path.size() < 2)
            return;
        const auto [place, isNew] = numbers.try_emplace(pen.layer, layers.size());
        if (isNew)
            layers.emplace_back().name = pen.layer;
        LAYER& layer = layers[place->second];
        for (const VECTOR& point : path) {
            const VECTOR at = pen.matrix * point;
            layer.points.push_back(WithCleanZeros({float(at.x), float(at.y), float(at.z)}));
        }
        layer.runs.push_back({uint32_t(path.size()), pen.material, isFace});
    }

    void AddNodes()
    {
        model.nodes.emplace_back();
        for (const LAYER& layer : layers) {
            MODELMESH& mesh = model.meshes.emplace_back();
            mesh.name = layer.name;
            WELDER welder(mesh, layer.points, {});
            uint32_t first = 0;
            for (const auto& [size, material, isFace] : layer.runs) {
                constexpr uint32_t CORNERS[] = {0, 1, 2, 3};
                if (isFace)
                    welder.AddFace(std::span(CORNERS).first(size), first, material);
                for (uint32_t i = 1; i < size && !isFace; ++i)
                    welder.AddFace(std::span(CORNERS).first(2), first + i - 1, material);
                first += size;
            }
            welder.EndFaces();
            if (layers.size() > 1) {
                model.nodes.emplace_back().name = layer.name;
                model.nodes.back().parent = 0;
            }
            model.nodes.back().mesh = uint32_t(model.meshes.size() - 1);
        }
    }

    std::map<std::string_view, BLOCK> blocks;
    std::map<std::string_view, uint32_t> materials; // of layers
    std::map<std::string_view, size_t> numbers;     // of the layers
    std::vector<LAYER> layers;
    size_t inserted = 0;
    bool hasMore = false; // than can be drawn
    bool showsPaper = false;
    LOOKS looks{model};
};

} // namespace

MODEL ReadDxf(std::span<const char> bytes)
{
    const std::string_view text(bytes.data(), bytes.size());
    if (text.starts_with("AutoCAD Binary DXF"))
        throw std::runtime_error("it is a binary DXF file, and only those of text can be read");
    GiveMemory(CONVERTER_MEMORYPERPACKEDBYTE * bytes.size()); // a few numbers can be a circle
    READER reader;
    reader.Read(text);
    return std::move(reader.model);
}
