#include "IfcShape.h"

#include "IfcSurface.h"
#include "Limits.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace
{

std::vector<PATH> Move(std::vector<PATH> contours, const MATRIX& matrix)
{
    for (PATH& contour : contours)
        for (VECTOR& point : contour)
            point = matrix * point;
    return contours;
}

} // namespace

void IFCSHAPES::Add(SOLID& solid, const STEPENTITY& item, uint32_t level)
{
    CheckParts(level, ++count);
    const auto found = materials.find(item.number);
    const uint32_t before = solid.material;
    if (found != materials.end())
        solid.material = found->second;
    AddSolid(solid, item, level);
    solid.material = before;
}

void IFCSHAPES::AddItems(SOLID& solid, const STEPENTITY& shape, uint32_t level)
{
    for (const STEPENTITY* const item : GetItems(shape))
        Add(solid, *item, level);
}

std::vector<SOLID> IFCSHAPES::GetBodies(const STEPENTITY& shape, uint32_t level)
{
    std::vector<SOLID> bodies;
    for (const STEPENTITY* const item : GetItems(shape)) {
        if (item->kind != "IFCMAPPEDITEM") {
            Add(bodies.emplace_back(), *item, level);
            continue;
        }
        CheckParts(level, ++count);
        const MAPPED mapped = GetMapped(*item);
        for (const SOLID& body : GetBodies(mapped.shape, level + 1))
            bodies.emplace_back().Add(body, mapped.place);
    }
    return bodies;
}

void IFCSHAPES::AddSolid(SOLID& solid, const STEPENTITY& item, uint32_t level)
{
    const std::string_view kind = item.kind;
    if (kind == "IFCTRIANGULATEDFACESET" || kind == "IFCPOLYGONALFACESET" ||
        kind == "IFCTRIANGULATEDIRREGULARNETWORK") {
        AddFaceList(solid, item);
    } else if (kind.ends_with("SHELL") || kind == "IFCCONNECTEDFACESET") {
        for (const STEPENTITY* const face : file.GetAll(item.text))
            AddFace(solid, *face);
    } else if (kind.ends_with("BREP") || kind.ends_with("BREPWITHVOIDS") ||
               kind == "IFCSHELLBASEDSURFACEMODEL" || kind == "IFCFACEBASEDSURFACEMODEL" ||
               kind == "IFCCSGSOLID") {
        for (const STEPENTITY* const part : file.GetAll(item.text))
            Add(solid, *part, level + 1);
    } else if (kind == "IFCBOOLEANRESULT" || kind == "IFCBOOLEANCLIPPINGRESULT") {
        AddBoolean(solid, item, level);
    } else if (kind == "IFCMAPPEDITEM") {
        const MAPPED mapped = GetMapped(item);
        SOLID part;
        part.material = solid.material;
        AddItems(part, mapped.shape, level + 1);
        const MATRIX& place = mapped.place;
        if (place.Determinant() < 0)
            part.TurnOver();
        solid.Add(part, place);
    } else if (!AddSweep(solid, item)) {
        constexpr std::string_view FLAT[] = {"SET", "CURVE", "LINE", "CIRCLE", "POINT", "BOX"};
        isPartial |= std::ranges::none_of(FLAT, [=](auto end) { return kind.ends_with(end); });
    }
}

IFCSHAPES::MAPPED IFCSHAPES::GetMapped(const STEPENTITY& item) const
{
    const STEPVALUES values = item.Split(), map = file.Get(values[0]).Split();
    return {file.Get(map[1]), curves.GetTransform(values[1]) * curves.GetPlace(map[0])};
}

bool IFCSHAPES::AddSweep(SOLID& solid, const STEPENTITY& item) const
{
    const STEPENTITY& profile = file.Get(item.Split()[0]);
    const bool isComposite = profile.kind == "IFCCOMPOSITEPROFILEDEF"; // layers of a wall
    const size_t before = solid.faces.size();
    for (const STEPENTITY* const part :
         isComposite ? file.GetAll(profile.Split()[2]) : std::vector{&profile}) {
        MATRIX place;
        SOLID swept;
        swept.material = solid.material;
        swept.AddSweep(GetRings(item, *part, place));
        swept.LookOutwards();
        solid.Add(swept, place);
    }
    return solid.faces.size() > before;
}

// How the contours of a profile go through a swept solid. None of what is no such solid.
IFCSHAPES::RINGS IFCSHAPES::GetRings(const STEPENTITY& item, const STEPENTITY& section,
                                     MATRIX& place) const
{
    const std::string_view kind = item.kind;
    const STEPVALUES values = item.Split();
    const auto getNumber = [&](size_t i) { return GetStepNumber(values[i]); };
    const auto move = [](const std::vector<PATH>& profile, const VECTOR& way) {
        MATRIX matrix;
        return Move(profile, MATRIX::Translation(way, matrix));
    };
    if (kind.starts_with("IFCSWEPTDISKSOLID")) {
        std::vector<PATH> disk{MakeCircle(getNumber(1))};
        if (getNumber(2) > 0) {
            disk.push_back(MakeCircle(getNumber(2)));
            std::ranges::reverse(disk[1]);
        }
        return GetPipe(disk, curves.GetCurve(file.Get(values[0])), {1, 0, 0});
    }
    if (kind == "IFCBLOCK" || kind == "IFCRIGHTCIRCULARCYLINDER") {
        place = curves.GetPlace(values[0]);
        const double x = getNumber(1), y = getNumber(2);
        if (kind != "IFCBLOCK")
            return {{MakeCircle(y)}, move({MakeCircle(y)}, {0, 0, x})};
        const PATH base{{}, {x, 0, 0}, {x, y, 0}, {0, y, 0}};
        return {{base}, move({base}, {0, 0, getNumber(3)})};
    }
    if (kind.find("AREASOLID") == kind.npos)
        return {};

    IFCCURVES contours = curves;
    if (kind.ends_with("TAPERED")) // arcs have as many points at both ends, whatever their radius
        contours.metre = 0;
    const std::vector<PATH> profile = contours.GetProfile(section);
    place = curves.GetPlace(values[1]);
    if (profile.empty())
        return {};
    if (kind.starts_with("IFCEXTRUDEDAREASOLID")) { // it may have another profile at its end
        const std::vector<PATH> end = contours.GetProfile(file.Get(values[4]));
        const bool fits = std::ranges::equal(end, profile, {}, &PATH::size, &PATH::size);
        const VECTOR way = curves.GetDirection(values[2], {0, 0, 1}) * getNumber(3);
        return {profile, move(fits ? end : profile, way)};
    }
    if (kind.starts_with("IFCREVOLVEDAREASOLID"))
        return GetTurned(profile, file.Get(values[2]), getNumber(3) * curves.degree);
    // Along a curve. What tells how the profile stands is a direction or a plane.
    const STEPENTITY& reference = file.Get(values[5]);
    const MATRIX plane = curves.GetPlace(reference.Split()[0]);
    return GetPipe(profile, curves.GetCurve(file.Get(values[2])),
                   reference.kind == "IFCDIRECTION" ? curves.GetDirection(values[5], {1, 0, 0})
                                                    : VECTOR(plane.a3, plane.b3, plane.c3));
}

IFCSHAPES::RINGS IFCSHAPES::GetTurned(const std::vector<PATH>& profile, const STEPENTITY& axis,
                                      double turn) const
{
    const STEPVALUES values = axis.Split();
    const VECTOR origin = curves.GetPoint(values[0]);
    const VECTOR direction = curves.GetDirection(values[1], {0, 0, 1});
    const double radius = (direction ^ (profile[0][0] - origin)).Length();
    const int count = CountPieces(turn, radius * curves.metre);
    RINGS rings;
    for (int i = 0; i <= count; ++i) {
        MATRIX there, rotation, back;
        MATRIX::Translation(origin, there);
        MATRIX::Translation(-origin, back);
        MATRIX::Rotation(turn * i / count, direction, rotation);
        rings.push_back(Move(profile, there * rotation * back));
    }
    return rings;
}

// At each bend the contours slide along the way onto the plane between both pieces.
IFCSHAPES::RINGS IFCSHAPES::GetPipe(const std::vector<PATH>& contours, const PATH& path,
                                    const VECTOR& x)
{
    constexpr double SHARP = 0.1;
    RINGS rings;
    VECTOR last;
    for (size_t i = 0; i < path.size(); ++i) {
        VECTOR next = i + 1 < path.size() ? path[i + 1] - path[i] : last;
        if (next.SquareLength() == 0)
            continue;
        next.Normalize();
        if (rings.empty()) {
            rings.push_back(Move(contours, MakePlace(path[i], next, x)));
        } else {
            VECTOR normal = (last + next).NormalizeSafe();
            if (normal * last < SHARP)
                normal = last;
            rings.push_back(rings.back());
            for (PATH& contour : rings.back())
                for (VECTOR& point : contour)
                    point += last * (((path[i] - point) * normal) / (last * normal));
        }
        last = next;
    }
    return rings;
}

// How its loop goes round: to the left, or to the right for holes.
std::vector<PATH> IFCSHAPES::GetEdges(const STEPENTITY& bound) const
{
    const STEPVALUES values = bound.Split(); // the loop, and whether it goes round as it is
    const STEPENTITY& loop = file.Get(values[0]);
    std::vector<PATH> edges;
    if (loop.kind != "IFCEDGELOOP") // a mere point
        return edges;
    for (const STEPENTITY* const oriented : file.GetAll(loop.text)) {
        const STEPVALUES edge = oriented->Split(), curve = file.Get(edge[2]).Split();
        const auto getEnd = [&](size_t i) {
            return curves.GetPoint(file.Get(curve[i]).Split()[0]);
        };
        PATH path = curves.GetCurve(file.Get(curve[2]), getEnd(0), getEnd(1), curve[3] != ".F.");
        if (path.size() < 2)
            continue;
        if (edge[3] == ".F.")
            std::ranges::reverse(path);
        edges.push_back(std::move(path));
    }
    if (values[1] == ".F.") {
        std::ranges::reverse(edges);
        for (PATH& edge : edges)
            std::ranges::reverse(edge);
    }
    return edges;
}

void IFCSHAPES::AddFace(SOLID& solid, const STEPENTITY& face)
{
    const STEPVALUES values = face.Split(); // bounds, the surface, whether it looks the same way
    const std::vector<const STEPENTITY*> bounds = file.GetAll(values[0]);
    const STEPENTITY& surface = file.Get(values[1]);
    if (!surface.kind.empty() && surface.kind != "IFCPLANE") {
        AddCurvedFace(solid, bounds, surface, values[2] != ".F.");
        return;
    }
    std::vector<PATH> contours;
    for (const STEPENTITY* const bound : bounds) {
        const STEPVALUES its = bound->Split();
        PATH contour;
        if (const STEPENTITY& loop = file.Get(its[0]); loop.kind == "IFCPOLYLOOP") {
            contour = curves.GetCurve(loop);
            if (its[1] == ".F.")
                std::ranges::reverse(contour);
        } else {
            for (const PATH& edge : GetEdges(*bound))
                contour.insert(contour.end(), edge.begin(), edge.end() - 1);
        }
        if (contour.size() > 2)
            contours.push_back(std::move(contour));
    }
    if (!contours.empty())
        solid.AddWithHoles(contours);
}

// Holes in curved faces, such as where pipes meet, stay closed.
void IFCSHAPES::AddCurvedFace(SOLID& solid, const std::vector<const STEPENTITY*>& bounds,
                              const STEPENTITY& surface, bool isForward)
{
    std::vector<std::vector<PATH>> all;
    for (const STEPENTITY* const bound : bounds)
        all.push_back(GetEdges(*bound));
    const auto getLength = [](const std::vector<PATH>& edges) {
        double length = 0;
        for (const PATH& edge : edges)
            for (size_t i = 1; i < edge.size(); ++i)
                length += (edge[i] - edge[i - 1]).Length();
        return length;
    };
    std::vector<PATH> outline;
    if (all.size() == 2 && all[0].size() == 1 && all[1].size() == 1) // rings of a pipe
        outline = {all[0][0], {all[0][0].back(), all[1][0][0]}, all[1][0]};
    else if (!all.empty())
        outline = *std::ranges::max_element(all, {}, getLength);
    isPartial |= outline.size() == 1 || !AddSurface(solid, outline, curves, surface, isForward);
}

// Faces count points from 1, in some files by way of another list.
void IFCSHAPES::AddFaceList(SOLID& solid, const STEPENTITY& list) const
{
    const STEPVALUES values = list.Split();
    const bool isTriangles = list.kind != "IFCPOLYGONALFACESET";
    const std::vector<double> numbers = GetStepNumbers<double>(file.Get(values[0]).Split()[0]);
    const auto way = GetStepNumbers<size_t>(values[isTriangles ? 4 : 3]);
    const bool hasWay = !way.empty() && list.kind != "IFCTRIANGULATEDIRREGULARNETWORK";
    const auto getFace = [&](std::span<const size_t> corners) {
        PATH face;
        for (size_t i : corners) {
            if (hasWay)
                i = i > 0 && i <= way.size() ? way[i - 1] : 0;
            if (i > 0 && i <= numbers.size() / 3)
                face.emplace_back(numbers[3 * i - 3], numbers[3 * i - 2], numbers[3 * i - 1]);
        }
        return face;
    };
    const auto found = colors.find(list.number);
    const auto setColor = [&](size_t face) {
        if (found == colors.end() || face >= found->second.faces.size())
            return;
        const auto& [itsMaterials, faces] = found->second;
        if (const size_t color = faces[face] - 1; color < itsMaterials.size())
            solid.material = itsMaterials[color];
    };
    if (isTriangles) {
        const auto corners = GetStepNumbers<size_t>(values[3]);
        for (size_t i = 0; i + 3 <= corners.size(); i += 3) {
            setColor(i / 3);
            solid.Add(getFace(std::span(corners).subspan(i, 3)));
        }
        return;
    }
    const std::vector<const STEPENTITY*> faces = file.GetAll(values[2]);
    for (size_t i = 0; i < faces.size(); ++i) {
        setColor(i);
        const STEPVALUES its = faces[i]->Split(); // the outline, and a list of holes
        std::vector<PATH> contours{getFace(GetStepNumbers<size_t>(its[0]))};
        for (const std::string_view hole : SplitStepList(its[1]))
            contours.push_back(getFace(GetStepNumbers<size_t>(hole)));
        solid.AddWithHoles(contours);
    }
}

void IFCSHAPES::AddBoolean(SOLID& solid, const STEPENTITY& item, uint32_t level)
{
    const STEPVALUES values = item.Split();
    SOLID first, second;
    first.material = second.material = solid.material;
    Add(first, file.Get(values[1]), level + 1);
    const STEPENTITY& other = file.Get(values[2]);
    if (other.kind.ends_with("HALFSPACE") || other.kind == "IFCHALFSPACESOLID")
        second = GetHalfSpace(other, first);
    else
        Add(second, other, level + 1);
    const CUT cut = values[0] == ".UNION."          ? CUT::UNION
                    : values[0] == ".INTERSECTION." ? CUT::INTERSECTION
                                                    : CUT::DIFFERENCE;
    isPartial |= !Combine(cut, first, std::move(second), curves.GetNothing());
    solid.Add(first, {});
}

// What matters of it beside the other solid: a block behind its plane, or in front of it.
SOLID IFCSHAPES::GetHalfSpace(const STEPENTITY& item, const SOLID& other)
{
    const STEPVALUES values = item.Split();
    const MATRIX plane = curves.GetPlace(file.Get(values[0]).Split()[0]);
    const MATRIX base = curves.GetPlace(values[2]); // of its outline, if it has one
    double size = 0;
    for (const VECTOR& corner : other.corners)
        for (const MATRIX& place : {plane, base})
            size = std::max(size, 2 * (corner - place * VECTOR()).Length());
    const double height = values[1] == ".F." ? size : -size;
    const auto sweep = [](PATH outline, const MATRIX& place, double from, double to) {
        std::vector<std::vector<PATH>> rings;
        for (const double z : {std::min(from, to), std::max(from, to)}) {
            MATRIX move;
            rings.push_back(Move({outline}, place * MATRIX::Translation({0, 0, z}, move)));
        }
        SOLID solid;
        solid.AddSweep(rings);
        return solid;
    };
    SOLID block = sweep({{-size, -size, 0}, {size, -size, 0}, {size, size, 0}, {-size, size, 0}},
                        plane, 0, height);
    PATH outline = curves.GetCurve(file.Get(values[3]));
    CloseContour(outline, true);
    if (outline.size() < 3) // only some have one
        return block;
    isPartial |= !Combine(CUT::INTERSECTION, block, sweep(std::move(outline), base, -size, size),
                          curves.GetNothing());
    return block;
}
