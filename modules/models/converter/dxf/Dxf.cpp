// Drawings from CAD: their lines, curves and faces. Text and patterns are left out. Assimp knows no
// curves, and draws every other piece of an outline.
#include "Dxf.h"

#include "common/Meanwhile.h"
#include "DxfCurves.h"
#include "Files.h"
#include "Keep.h"
#include "Letters.h"
#include "Limits.h"
#include "Looks.h"
#include "Protocol.h"
#include "Solid.h"
#include "Welding.h"

#include <map>
#include <numbers>
#include <numeric>
#include <stdexcept>

namespace
{

constexpr int CLOSED = 1; // a flag of outlines
constexpr int FILLED = 1; // of areas, which have a pattern else

// A block may be "Door" where it is drawn, and "DOOR" where it stands.
struct BEFORE {
    bool operator()(std::string_view a, std::string_view b) const
    {
        const auto lower = [](char letter) {
            return letter >= 'A' && letter <= 'Z' ? char(letter + ('a' - 'A')) : letter;
        };
        return std::ranges::lexicographical_compare(a, b, {}, lower, lower);
    }
};

MATRIX Move(const VECTOR& way)
{
    MATRIX matrix;
    return MATRIX::Translation(way, matrix);
}

std::string_view GetSetting(const ENTITY& settings, std::string_view name)
{
    const auto place = std::ranges::find(settings.values, name, &DXFVALUE::text);
    return settings.values.end() - place > 1 ? place[1].text : std::string_view();
}

// In metres.
float GetUnit(const ENTITY& settings)
{
    constexpr float UNITS[] = {0,     0.0254f, 0.3048f,  1609.344f, 0.001f,  0.01f,
                               1,     1000,    2.54e-8f, 2.54e-5f,  0.9144f, 1e-10f,
                               1e-9f, 1e-6f,   0.1f,     10,        100,     1e9f};
    const auto unit = Saturate<uint32_t>(ToNumber<double>(GetSetting(settings, "$INSUNITS")));
    return unit < std::size(UNITS) ? UNITS[unit] : 0;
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

class READER
{
public:
    void Read(const DXFFILE& file)
    {
        std::span<const ENTITY> drawing;
        for (std::span<const ENTITY> rest = file.entities; !rest.empty();) {
            const ENTITY& entity = rest[0];
            rest = rest.subspan(1);
            const std::string_view name = entity.GetText(2);
            if (entity.kind == "SECTION" && name == "HEADER") {
                model.unit = GetUnit(entity);
                codePage = GetSetting(entity, "$DWGCODEPAGE");
            } else if (entity.kind == "SECTION" && name == "ENTITIES")
                drawing = rest;
            else if (entity.kind == "LAYER")
                AddLayer(name, entity);
            else if (entity.kind == "BLOCK")
                DefineBlock(name, entity, rest);
        }
        if (file.entities.empty() || file.entities.back().kind != "EOF")
            model.fault = MODEL_CUT;
        PEN pen;
        pen.layer = &layers["0"];
        Draw(drawing, pen);
        showsPaper = !isDrawn; // some programs draw all on it
        if (showsPaper)
            Draw(drawing, pen);
        if (!isDrawn && !model.fault.empty())
            throw std::runtime_error("it " + std::string(model.fault));
        if (!isDrawn)
            throw std::runtime_error(hasMore
                                         ? "it has only text or other things that can't be shown"
                                         : "the file holds no model");
        AddNodes();
    }

    MODEL model;

private:
    struct RUN {
        uint32_t size; // in points
        uint32_t material;
        bool isFace;
    };

    struct LAYER {
        uint32_t material = 0;
        bool isOff = false;
        bool isFrozen = false; // also blocks on it with all that they have on other layers
        e3_LARGEARRAY<VECTOR> points;
        std::vector<RUN> runs;            // of the points
        e3_LARGEARRAY<VECTOR> dots[2];    // without and with colours
        e3_LARGEARRAY<MODELCOLOR> colors; // of the latter
        size_t lastShape = 0;             // the number of the last filled one
    };

    // Where and how things are drawn.
    struct PEN {
        MATRIX matrix;
        LAYER* layer = nullptr;
        uint32_t material = 0;
        uint32_t level = 0; // of blocks in each other
        VECTOR rise;        // of lines that stand for walls
    };

    struct BLOCK {
        std::span<const ENTITY> entities; // and what is behind them
        VECTOR base;
        bool isOpen = false; // while it is drawn: it may hold itself
    };

    void AddLayer(std::string_view name, const ENTITY& entity)
    {
        constexpr int FROZEN = 1;
        LAYER& layer = layers[name];
        layer.material = GetMaterial(entity, 0, 0);
        layer.isOff = entity.Get(62) < 0;
        layer.isFrozen = entity.GetInt(70) & FROZEN;
    }

    void DefineBlock(std::string_view name, const ENTITY& entity, std::span<const ENTITY> rest)
    {
        constexpr int ATTACHED = 4, OVERLAID = 8; // another drawing
        blocks[name] = {rest, entity.GetPoint(10)};
        if (!(entity.GetInt(70) & (ATTACHED | OVERLAID)))
            return;
        const std::string_view path = GetShownName(entity.GetText(1)); // first: \U+0416 has a "\"
        model.missing.push_back(path.substr(path.find_last_of("/\\") + 1));
        hasMore = true;
    }

    // Older files have the letters of one code page, such as ANSI_1251, and all others as \U+0416.
    std::string_view GetShownName(std::string_view name) const
    {
        constexpr std::string_view MARK = "\\U+";
        constexpr size_t DIGITS = 4;
        std::optional<std::string> text = ToUtf8(name, "UTF-8");
        if (!text) {
            const size_t number = codePage.find_last_not_of("0123456789") + 1;
            text = ToUtf8(name, "CP" + std::string(codePage.substr(number)));
        }
        std::string shown = text.value_or(std::string(name));
        for (size_t at = 0; (at = shown.find(MARK, at)) != shown.npos; ++at) {
            const std::string digits = shown.substr(at + MARK.size(), DIGITS);
            uint16_t letter = '?';
            std::from_chars(digits.data(), digits.data() + digits.size(), letter, 16);
            const char bytes[] = {char(letter >> 8), char(letter)};
            shown.replace(at, MARK.size() + DIGITS, ToUtf8({bytes, 2}, "UTF-16BE").value_or("?"));
        }
        return Keep(std::move(shown));
    }

    // Without highlights, which would make filled shapes pale.
    uint32_t GetPaint(uint32_t color) { return looks.GetMaterial("", color << 8 | 0xFF, 0); }

    // 0 is that of things without a colour.
    uint32_t GetMaterial(const ENTITY& entity, uint32_t ofBlock, uint32_t ofLayer)
    {
        constexpr int OFBLOCK = 0, CONTRAST = 7, OFLAYER = 256;
        if (const std::string_view color = entity.GetText(420); !color.empty())
            return GetPaint(ToNumber<uint32_t>(color));
        const int number = Saturate<int>(std::abs(entity.Get(62, OFLAYER)));
        return number == OFBLOCK    ? ofBlock
               : number >= OFLAYER  ? ofLayer
               : number == CONTRAST ? 0
                                    : GetPaint(GetColor(number));
    }

    // Up to the end of the block or section.
    void Draw(std::span<const ENTITY> rest, const PEN& pen)
    {
        constexpr int HIDDEN = 60, ONPAPER = 67; // beside the drawing
        for (; !rest.empty() && rest[0].kind != "ENDBLK" && rest[0].kind != "ENDSEC";
             rest = rest.subspan(1))
            if (rest[0].Get(HIDDEN) == 0 && (showsPaper || rest[0].Get(ONPAPER) == 0))
                Draw(rest[0], rest.subspan(1), pen);
    }

    void Draw(const ENTITY& entity, std::span<const ENTITY> rest, PEN pen)
    {
        const std::string_view kind = entity.kind, layer = entity.GetText(8);
        if (!layer.empty() && layer != "0") // else it is that of the block
            pen.layer = &layers[layer];
        if (pen.layer->isFrozen || (pen.layer->isOff && kind != "INSERT"))
            return;
        pen.material = GetMaterial(entity, pen.material, pen.layer->material);
        pen.rise = entity.GetNormal() * entity.Get(39);
        PEN flat = pen;
        flat.matrix *= GetPlane(entity.GetNormal()) * Move({0, 0, entity.Get(38)});
        flat.rise = {0, 0, entity.Get(39)};
        if (kind == "LINE" || kind == "3DLINE") {
            Add({entity.GetPoint(10), entity.GetPoint(11)}, pen);
        } else if (kind == "POINT") {
            AddDot(entity, pen);
        } else if (kind == "CIRCLE" || kind == "ARC") {
            Add(GetArc(entity), flat);
        } else if (kind == "ELLIPSE") {
            Add(GetArc(entity), pen);
        } else if (kind == "SPLINE" || kind == "HELIX") {
            Add(GetSpline(entity), pen);
        } else if (kind == "LEADER") {
            Add(entity.GetPoints(10), pen);
        } else if (kind == "MLINE") {
            for (const PATH& path : GetParallels(entity))
                Add(path, pen);
        } else if (kind == "LWPOLYLINE") {
            Add(GetOutline(entity.Split(10), entity.GetInt(70) & CLOSED), flat);
        } else if (kind == "POLYLINE") {
            AddPolyline(entity, rest, pen, flat);
        } else if (kind == "3DFACE") {
            AddFace(entity, {10, 11, 12, 13}, pen);
        } else if (kind == "SOLID" || kind == "TRACE") {
            AddFace(entity, {10, 11, 13, 12}, GetBrush(flat));
        } else if (kind == "HATCH" && entity.GetInt(70) & FILLED) {
            AddArea(entity, GetBrush(flat));
        } else if (kind == "MESH") {
            AddMesh(entity, pen);
        } else if (kind == "INSERT") {
            AddBlocks(entity, flat);
        } else if (kind.ends_with("DIMENSION") || kind == "ACAD_TABLE") {
            const VECTOR place = entity.GetPoint(kind == "ACAD_TABLE" ? 10 : 12);
            pen.matrix *= Move(GetPlane(entity.GetNormal()) * place);
            AddBlock(entity, pen); // a drawing of it, not turned into its plane
        } else {
            hasMore = true;
        }
        if (kind == "3DSOLID" || kind == "BODY" || kind == "REGION" || kind.ends_with("SURFACE"))
            model.fault = "has solids that can't be read";
        if (kind == "ACAD_PROXY_ENTITY" || kind.starts_with("AEC")) // walls, roads and the like
            model.fault = "has things that only other programs know";
    }

    // Of the measured places, which only the program that writes sizes needs, too.
    void AddDot(const ENTITY& entity, const PEN& pen)
    {
        if (pen.layer == &layers["Defpoints"])
            return;
        isDrawn = true;
        pen.layer->dots[pen.material != 0].push_back(pen.matrix * entity.GetPoint(10));
        if (pen.material != 0)
            pen.layer->colors.push_back({model.materials[pen.material].values[0].value});
    }

    // Of filled shapes: without a colour they are as dark as lines.
    PEN GetBrush(PEN pen)
    {
        constexpr uint32_t BLACK = 0;
        if (pen.material == 0)
            pen.material = GetPaint(BLACK);
        pen.layer->lastShape = ++shapes;
        return pen;
    }

    void AddFace(const ENTITY& entity, std::initializer_list<int> codes, const PEN& pen)
    {
        PATH corners;
        for (const int code : codes)
            if (const VECTOR corner = entity.GetPoint(code);
                !entity.GetText(code).empty() && (corners.empty() || corners.back() != corner))
                corners.push_back(corner);
        Add(corners, pen, true);
    }

    void AddArea(const ENTITY& area, PEN pen)
    {
        pen.matrix *= Move({0, 0, area.Get(30)});
        SOLID solid;
        solid.AddWithHoles(GetContours(area));
        for (const SOLID::FACE& face : solid.faces) {
            const auto corners = solid.GetCorners(face);
            Add({corners.begin(), corners.end()}, pen, true);
        }
    }

    // Its corners are entities behind it. It may be a mesh.
    void AddPolyline(const ENTITY& entity, std::span<const ENTITY> rest, const PEN& pen,
                     const PEN& flat)
    {
        constexpr int INSPACE = 8, GRID = 16, FACES = 64;
        constexpr int CONTROL = 16, POINT = 64, FACE = 128; // of corners
        const int flags = entity.GetInt(70);
        std::vector<ENTITY> corners;
        for (; !rest.empty() && rest[0].kind == "VERTEX"; rest = rest.subspan(1)) {
            const int kind = rest[0].GetInt(70);
            if (flags & FACES && kind & FACE && !(kind & POINT)) {
                PATH face;
                for (const int code : {71, 72, 73, 74}) // below 0: its edge isn't seen
                    if (const auto corner = Saturate<uint32_t>(std::abs(rest[0].Get(code)));
                        corner > 0 && corner <= corners.size())
                        face.push_back(corners[corner - 1].GetPoint(10));
                Add(face, pen, true);
            } else if (!(kind & CONTROL)) {
                corners.push_back(rest[0]);
            }
        }
        if (flags & GRID) {
            AddGrid(entity, corners, pen);
        } else if (!(flags & FACES)) {
            PATH path = GetOutline(corners, flags & CLOSED);
            const double height = flags & INSPACE ? 0 : entity.Get(30);
            for (VECTOR& point : path)
                point.z = height != 0 ? height : point.z; // some programs have it only here
            Add(path, flags & INSPACE ? pen : flat);
        }
    }

    void AddGrid(const ENTITY& entity, std::span<const ENTITY> corners, const PEN& pen)
    {
        constexpr int SMOOTH = 4, CLOSEDACROSS = 32;
        const int flags = entity.GetInt(70), size = flags & SMOOTH ? 73 : 71;
        const auto rows = Saturate<uint32_t>(entity.Get(size)),
                   columns = Saturate<uint32_t>(entity.Get(size + 1));
        if (corners.empty() || size_t(rows) * columns != corners.size())
            return;
        const uint32_t lastRow = rows - (flags & CLOSED ? 0 : 1),
                       lastColumn = columns - (flags & CLOSEDACROSS ? 0 : 1);
        const auto get = [&](uint32_t row, uint32_t column) {
            return corners[row % rows * columns + column % columns].GetPoint(10);
        };
        for (uint32_t row = 0; row < lastRow; ++row)
            for (uint32_t column = 0; column < lastColumn; ++column)
                Add({get(row, column), get(row + 1, column), get(row + 1, column + 1),
                     get(row, column + 1)},
                    pen, true);
    }

    // In the list of its faces each has the count of its corners, then their numbers.
    void AddMesh(const ENTITY& entity, const PEN& pen)
    {
        constexpr int FACES = 93, NUMBER = 90;
        const PATH points = entity.GetPoints(10);
        for (const ENTITY& list : entity.Split(FACES)) {
            const std::vector<double> numbers = list.GetAll(NUMBER); // those of edges follow
            std::span<const double> rest = numbers;
            rest = rest.first(std::min(rest.size(), size_t(Saturate<uint32_t>(list.Get(FACES)))));
            while (!rest.empty()) {
                const size_t size = std::min(rest.size() - 1, size_t(Saturate<uint32_t>(rest[0])));
                PATH face;
                for (const double number : rest.subspan(1, size))
                    if (number >= 0 && number < double(points.size()))
                        face.push_back(points[size_t(number)]);
                Add(face, pen, true);
                rest = rest.subspan(1 + size);
            }
        }
    }

    // In rows and columns.
    void AddBlocks(const ENTITY& insert, PEN pen)
    {
        constexpr double DEGREE = std::numbers::pi / 180;
        MATRIX turn, scale;
        MATRIX::RotationZ(insert.Get(50) * DEGREE, turn);
        MATRIX::Scaling({insert.Get(41, 1), insert.Get(42, 1), insert.Get(43, 1)}, scale);
        const MATRIX first = pen.matrix * Move(insert.GetPoint(10)) * turn;
        for (int row = 0; row < std::max(insert.GetInt(71), 1); ++row)
            for (int column = 0; column < std::max(insert.GetInt(70), 1); ++column) {
                pen.matrix =
                    first * Move({column * insert.Get(44), row * insert.Get(45), 0}) * scale;
                AddBlock(insert, pen);
            }
    }

    void AddBlock(const ENTITY& entity, PEN pen)
    {
        CheckParts(++pen.level, ++inserted);
        const auto block = blocks.find(entity.GetText(2));
        if (block == blocks.end() || block->second.isOpen)
            return;
        const Meanwhile open(block->second.isOpen, true);
        pen.matrix *= Move(-block->second.base);
        Draw(block->second.entities, pen);
    }

    void Add(const PATH& path, const PEN& pen, bool isFace = false)
    {
        if (path.size() < 2)
            return;
        isDrawn = true;
        for (const VECTOR& point : path)
            pen.layer->points.push_back(pen.matrix * point);
        pen.layer->runs.push_back({uint32_t(path.size()), pen.material, isFace});
        for (size_t i = 1; i < path.size() && !isFace && pen.rise != VECTOR(); ++i)
            Add({path[i - 1], path[i], path[i] + pen.rise, path[i - 1] + pen.rise}, pen, true);
    }

    // Of shapes in one plane the first is seen, but drawings have the last one above. Dots are seen
    // only where they are alone in a mesh.
    void AddNodes()
    {
        std::vector<decltype(layers)::const_pointer> fromAbove;
        for (const auto& layer : layers)
            fromAbove.push_back(&layer);
        std::ranges::stable_sort(fromAbove, std::greater(),
                                 [](const auto* layer) { return layer->second.lastShape; });
        model.nodes.emplace_back();
        for (const auto* const layer : fromAbove) {
            AddNode(layer->first, layer->second.points, layer->second.runs);
            AddNode(layer->first, layer->second.dots[0], {});
            AddNode(layer->first, layer->second.dots[1], {}, layer->second.colors);
        }
        if (model.nodes.size() == 2) {
            model.nodes.erase(model.nodes.begin());
            model.nodes[0].parent = MODEL_NONE;
        }
    }

    void AddNode(std::string_view name, std::span<const VECTOR> from, std::span<const RUN> runs,
                 const e3_LARGEARRAY<MODELCOLOR>& colors = {})
    {
        if (from.empty())
            return;
        MODELNODE& node = model.nodes.emplace_back();
        node.name = GetShownName(name);
        node.parent = 0;
        node.mesh = uint32_t(model.meshes.size());
        MODELMESH& mesh = model.meshes.emplace_back();
        mesh.name = node.name;
        WELDER welder(mesh, BringNear(from, node.matrix), {});
        auto first = uint32_t(from.size());
        for (size_t run = runs.size(); run-- > 0;) { // from above, too
            const auto& [size, material, isFace] = runs[run];
            first -= size;
            std::vector<uint32_t> corners(isFace ? size : 2);
            std::iota(corners.begin(), corners.end(), 0);
            if (isFace)
                welder.AddFace(corners, first, material);
            for (uint32_t i = 1; i < size && !isFace; ++i)
                welder.AddFace(corners, first + i - 1, material);
        }
        welder.EndFaces();
        if (!colors.empty())
            welder.AddChannel(mesh.colors, colors);
    }

    std::map<std::string_view, BLOCK, BEFORE> blocks;
    std::map<std::string_view, LAYER, BEFORE> layers;
    std::string_view codePage; // of names
    size_t inserted = 0, shapes = 0;
    bool isDrawn = false; // anything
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
    reader.Read(DXFFILE(text));
    return std::move(reader.model);
}
