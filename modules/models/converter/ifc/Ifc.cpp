#include "Ifc.h"

#include "Keep.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <map>
#include <numbers>
#include <stdexcept>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

namespace
{

using VALUES = std::vector<std::string_view>;

struct ENTITY {
    std::string_view number, name, values; // such as "#12", "IFCWALL" and "'a',$,(1,2)"
};

// The kinds of things with a place that both editions know.
constexpr std::string_view PRODUCTS =
    " ANNOTATION BEAM BUILDING BUILDINGELEMENTPART BUILDINGELEMENTPROXY BUILDINGSTOREY COLUMN "
    "COVERING CURTAINWALL DISTRIBUTIONELEMENT DOOR ELEMENTASSEMBLY ENERGYCONVERSIONDEVICE "
    "FLOWCONTROLLER FLOWFITTING FLOWSEGMENT FLOWTERMINAL FOOTING FURNISHINGELEMENT GRID MEMBER "
    "OPENINGELEMENT PLATE PROJECTIONELEMENT RAILING RAMP RAMPFLIGHT ROOF SITE SLAB SPACE STAIR "
    "STAIRFLIGHT VIRTUALELEMENT WALL WALLSTANDARDCASE WINDOW ";

bool IsKnown(std::string_view name)
{
    constexpr std::string_view START = "IFC";
    return name.starts_with(START) &&
           PRODUCTS.find(' ' + std::string(name.substr(START.size())) + ' ') != PRODUCTS.npos;
}

// Kinds that IFC 4 may leave open.
struct KIND {
    std::string_view name;
    size_t value;
};
constexpr KIND KINDS[] = {{"IFCSITE", 8},           {"IFCBUILDING", 8}, {"IFCBUILDINGSTOREY", 8},
                          {"IFCSPACE", 8},          {"IFCSPACE", 9},    {"IFCROOF", 8},
                          {"IFCSTAIR", 8},          {"IFCRAMP", 8},     {"IFCFOOTING", 8},
                          {"IFCELEMENTASSEMBLY", 9}};

std::string_view Trim(std::string_view text)
{
    constexpr const char* BLANKS = " \t\r\n";
    const size_t start = std::min(text.find_first_not_of(BLANKS), text.size());
    return text.substr(start, text.find_last_not_of(BLANKS) + 1 - start);
}

// Where the letter stands outside of texts, comments and brackets, or the end.
size_t Find(std::string_view text, char letter, size_t start = 0)
{
    int depth = 0;
    bool isText = false;
    for (size_t i = start; i < text.size(); ++i) {
        if (text[i] == '\'')
            isText = !isText;
        else if (isText)
            continue;
        else if (text.compare(i, 2, "/*") == 0)
            i = std::min(text.find("*/", i), text.size());
        else if (text[i] == letter && depth == 0)
            return i;
        else if (text[i] == '(')
            ++depth;
        else if (text[i] == ')')
            --depth;
    }
    return text.size();
}

VALUES Split(std::string_view list)
{
    VALUES values;
    for (size_t start = 0, end; start <= list.size(); start = end + 1) {
        end = Find(list, ',', start);
        values.push_back(Trim(list.substr(start, end - start)));
    }
    return values;
}

// The innermost lists: of "((1,2),(3,4))" these are "1,2" and "3,4".
VALUES GetRows(std::string_view lists)
{
    VALUES rows;
    for (size_t start = 0, end; (end = lists.find(')', start)) != lists.npos; start = end + 1) {
        const std::string_view part = lists.substr(start, end - start);
        if (const size_t open = part.rfind('('); open != part.npos)
            rows.push_back(part.substr(open + 1));
    }
    return rows;
}

// The first of them, or nothing.
std::string_view GetRow(std::string_view lists)
{
    const VALUES rows = GetRows(lists.substr(0, lists.find(')') + 1));
    return rows.empty() ? "" : rows[0];
}

template<class Number> std::vector<Number> GetNumbers(std::string_view row)
{
    std::vector<Number> numbers;
    for (const std::string_view value : Split(row))
        std::from_chars(value.data(), value.data() + value.size(), numbers.emplace_back());
    return numbers;
}

// Statements of the header have no number.
ENTITY ReadEntity(std::string_view statement)
{
    statement = Trim(statement);
    while (statement.starts_with("/*"))
        statement = Trim(statement.substr(std::min(statement.find("*/") + 2, statement.size())));
    const size_t equals = statement.find('='), open = statement.find('(');
    if (!statement.starts_with('#') || equals > open || !statement.ends_with(')'))
        return {};
    return {Trim(statement.substr(0, equals)),
            Trim(statement.substr(equals + 1, open - equals - 1)),
            statement.substr(open + 1, statement.size() - open - 2)};
}

ENTITY FindEntity(std::string_view text, std::string_view number)
{
    if (!number.starts_with('#'))
        return {};
    for (size_t at = 0; (at = text.find(number, at)) != text.npos; at += number.size())
        if (Trim(text.substr(at + number.size())).starts_with('='))
            return ReadEntity(text.substr(at, Find(text, ';', at) - at));
    return {};
}

// Some between the ends of the arc that leads through the middle, each as a row.
std::vector<std::string> GetArc(std::string_view start, std::string_view middle,
                                std::string_view end)
{
    constexpr double TURN = 2 * std::numbers::pi, STEP = TURN / 36;
    const auto a = GetNumbers<double>(start), b = GetNumbers<double>(middle),
               c = GetNumbers<double>(end);
    if (a.size() != 2 || b.size() != 2 || c.size() != 2)
        return {std::string(middle)};
    const double bx = b[0] - a[0], by = b[1] - a[1], cx = c[0] - a[0], cy = c[1] - a[1];
    const double area = 2 * (bx * cy - by * cx), bb = bx * bx + by * by, cc = cx * cx + cy * cy;
    const double x = (cy * bb - by * cc) / area, y = (bx * cc - cx * bb) / area;
    const double from = std::atan2(-y, -x), to = std::atan2(cy - y, cx - x);
    const double turn = std::remainder(to - from, TURN); // the shorter way
    const double way = (turn < 0) == (area < 0) ? turn : turn + (area < 0 ? -TURN : TURN);
    const int count = std::isfinite(way) ? int(std::ceil(std::abs(way) / STEP)) : 1;
    std::vector<std::string> rows;
    for (int i = 1; i < count; ++i) {
        const double angle = from + way * i / count, radius = std::hypot(x, y);
        rows.push_back(std::to_string(a[0] + x + radius * std::cos(angle)) + ',' +
                       std::to_string(a[1] + y + radius * std::sin(angle)));
    }
    return rows;
}

class TRANSLATOR
{
public:
    explicit TRANSLATOR(std::string_view text) : text(text)
    {
        ForEach([this](std::string_view, const ENTITY& entity) {
            if (entity.number.empty())
                return;
            entities.emplace(entity.number, entity);
            uint64_t number = 0;
            std::from_chars(entity.number.begin() + 1, entity.number.end(), number);
            next = std::max(next, number + 1);
        });
    }

    std::string Translate()
    {
        std::string result;
        result.reserve(text.size() + text.size() / 4);
        ForEach([&](std::string_view statement, const ENTITY& entity) {
            const std::string other = entity.number.empty() ? "" : Translate(entity);
            if (Trim(statement) == "ENDSEC")
                result += std::exchange(more, {});
            if (other.empty())
                result.append(statement) += ';';
            else
                result.append("\n").append(entity.number).append("=").append(other) += ';';
        });
        return result;
    }

private:
    template<class Work> void ForEach(const Work& work) const
    {
        for (size_t start = 0, end; start < text.size(); start = end + 1) {
            end = Find(text, ';', start);
            const std::string_view statement = text.substr(start, end - start);
            work(statement, ReadEntity(statement));
        }
    }

    std::string Add(const std::string& entity)
    {
        const std::string number = '#' + std::to_string(next++);
        more += '\n' + number + '=' + entity + ';';
        return number;
    }

    // Empty when both editions say the same.
    std::string Translate(const ENTITY& entity)
    {
        const std::string_view name = entity.name;
        VALUES values = Split(entity.values);
        if (name == "IFCPOLYGONALFACESET" && values.size() > 2) {
            std::vector<VALUES> faces;
            for (const std::string_view face : Split(GetRow(values[2])))
                faces.push_back(GetRows(entities[face].values));
            return TellFaces(values[0], faces);
        }
        if (name == "IFCTRIANGULATEDFACESET" && values.size() > 3) {
            std::vector<VALUES> faces;
            for (const std::string_view face : GetRows(values[3]))
                faces.push_back({face});
            return TellFaces(values[0], faces);
        }
        if (name == "IFCINDEXEDPOLYCURVE" && values.size() > 1)
            return TellCurve(values[0], values[1]);
        return TellValues(name, std::move(values));
    }

    std::string TellValues(std::string_view name, VALUES values)
    {
        constexpr size_t ID = 24;                       // letters
        constexpr size_t PLACE = 5, SHAPE = 6, TAG = 7; // of all products
        const VALUES old = values;
        const std::string_view oldName = name;
        const bool isRoot = values.size() > 1 && values[0].size() == ID && values[0][0] == '\'';
        const bool isProduct = isRoot && values.size() > TAG && !name.starts_with("IFCREL") &&
                               (values[PLACE].starts_with('#') || values[SHAPE].starts_with('#'));
        if (name == "IFCCONVERSIONBASEDUNITWITHOFFSET") // of temperatures in Fahrenheit
            name = "IFCCONVERSIONBASEDUNIT";
        if (isRoot && values[1] == "$")
            values[1] = "*";
        if (isProduct && !IsKnown(name)) {
            if (name == "IFCSPATIALZONE") // isn't seen, as IFCSPACE
                values[SHAPE] = "$";
            const bool isOpening = name == "IFCOPENINGSTANDARDCASE" || name == "IFCVOIDINGFEATURE";
            name = isOpening ? "IFCOPENINGELEMENT" : "IFCBUILDINGELEMENTPROXY";
            values.resize(TAG + 1);
            values.push_back("$");
        }
        for (const KIND& kind : KINDS)
            if (kind.name == name && kind.value < values.size() && values[kind.value] == "$")
                values[kind.value] = ".NOTDEFINED.";
        std::string made;
        if (name.ends_with("AREASOLID") && values.size() > 1 && values[1] == "$")
            values[1] = made = GetOrigin("0.,0.,0.", "IFCAXIS2PLACEMENT3D(", ",$,$)");
        else if (name.ends_with("PROFILEDEF") && values.size() > 3 && values[2] == "$")
            values[2] = made = GetOrigin("0.,0.", "IFCAXIS2PLACEMENT2D(", ",$)");
        else if (name == "IFCSTYLEDITEM" && values.size() > 1)
            if (made = TellStyles(values[1]); !made.empty())
                values[1] = made;
        if (name == oldName && values == old)
            return {};
        std::string result(name);
        for (const std::string_view& value : values)
            result.append(1, &value == values.data() ? '(' : ',').append(value);
        return result + ')';
    }

    std::string GetOrigin(const std::string& zeros, const std::string& start, const char* end)
    {
        std::string& origin = origins[start];
        if (origin.empty())
            origin = Add(start + Add("IFCCARTESIANPOINT((" + zeros + "))") + end);
        return origin;
    }

    // These had to be in a list of their own.
    std::string TellStyles(std::string_view list)
    {
        for (const std::string_view style : Split(GetRow(list)))
            if (entities[style].name != "IFCSURFACESTYLE")
                return {};
        return '(' + Add("IFCPRESENTATIONSTYLEASSIGNMENT(" + std::string(list) + ')') + ')';
    }

    // --- Lists of points, to which faces and curves point from 1 on

    uint64_t AddPoints(std::string_view list)
    {
        const auto [place, isNew] = points.try_emplace(list, next);
        if (isNew)
            for (const std::string_view row : GetRows(entities[list].values))
                AddPoint(row);
        return place->second;
    }

    std::string AddPoint(std::string_view row)
    {
        return Add("IFCCARTESIANPOINT((" + std::string(row) + "))");
    }

    // Each face has an outline, then its holes.
    std::string TellFaces(std::string_view list, const std::vector<VALUES>& faces)
    {
        const uint64_t first = AddPoints(list);
        std::string all;
        for (const VALUES& face : faces) {
            std::string bounds;
            for (const std::string_view row : face) {
                std::string loop;
                for (const uint64_t corner : GetNumbers<uint64_t>(row))
                    loop += ",#" + std::to_string(first + corner - 1);
                loop = Add("IFCPOLYLOOP((" + loop.substr(1) + "))");
                bounds += ',' + Add((bounds.empty() ? "IFCFACEOUTERBOUND(" : "IFCFACEBOUND(") +
                                    loop + ",.T.)");
            }
            if (!bounds.empty())
                all += ',' + Add("IFCFACE((" + bounds.substr(1) + "))");
        }
        return all.empty()
                   ? all
                   : "IFCFACETEDBREP(" + Add("IFCCLOSEDSHELL((" + all.substr(1) + "))") + ')';
    }

    std::string TellCurve(std::string_view list, std::string_view pieces)
    {
        const uint64_t first = AddPoints(list);
        const VALUES rows = GetRows(entities[list].values);
        std::string way;
        size_t last = 0;
        const auto go = [&](size_t corner) {
            if (corner != std::exchange(last, corner))
                way += ",#" + std::to_string(first + corner - 1);
        };
        if (pieces == "$")
            for (size_t corner = 1; corner <= rows.size(); ++corner)
                go(corner);
        for (const std::string_view piece : pieces == "$" ? VALUES() : Split(pieces.substr(1))) {
            const auto corners = GetNumbers<size_t>(GetRow(piece));
            const bool isArc = piece.starts_with("IFCARCINDEX") && corners.size() == 3;
            for (const size_t corner : corners) {
                if (!isArc || corner != corners[1]) {
                    go(corner);
                    continue;
                }
                for (const std::string& row :
                     GetArc(rows.at(corners[0] - 1), rows.at(corner - 1), rows.at(corners[2] - 1)))
                    way += ',' + AddPoint(row);
            }
        }
        return way.empty() ? way : "IFCPOLYLINE((" + way.substr(1) + "))";
    }

    const std::string_view text;
    std::unordered_map<std::string_view, ENTITY> entities; // by their numbers
    std::map<std::string_view, uint64_t> points;           // the first of each list
    std::map<std::string, std::string> origins;
    std::string more; // entities that the file doesn't have
    uint64_t next = 1;
};

} // namespace

std::span<const char> ReadIfc(std::span<const char> text)
{
    const std::string_view all(text.data(), text.size());
    const std::string_view header = all.substr(0, all.find("ENDSEC"));
    const size_t schema = header.find("FILE_SCHEMA");
    if (schema == header.npos || header.find("IFC4", schema) == header.npos)
        return text;
    try {
        return Keep(TRANSLATOR(all).Translate());
    } catch (const std::out_of_range&) {
        return text; // it is damaged
    }
}

float GetIfcUnit(std::span<const char> text)
{
    constexpr std::string_view START = "IFCUNITASSIGNMENT(";
    const std::string_view all(text.data(), text.size());
    const size_t start = all.find(START);
    if (start == all.npos)
        return 1;
    for (const std::string_view number : Split(GetRow(all.substr(start + START.size())))) {
        const ENTITY unit = FindEntity(all, number);
        const VALUES values = Split(unit.values);
        if (unit.name != "IFCCONVERSIONBASEDUNIT" || values.size() < 4 ||
            values[1] != ".LENGTHUNIT.")
            continue;
        const VALUES measure = Split(FindEntity(all, values[3]).values); // so many of another unit
        const double size = GetNumbers<double>(GetRow(measure[0]))[0];
        const bool isMilli =
            measure.size() > 1 && FindEntity(all, measure[1]).values.find(".MILLI.") != all.npos;
        return size > 0 ? float(isMilli ? size / 1000 : size) : 1;
    }
    return 1;
}
