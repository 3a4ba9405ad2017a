#include "Solid.h"

#include "modules/polygon_tesselator/GluPolygon.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <utility>

namespace
{

// The sum of all triangles to the first corner: its length is twice the area.
VECTOR GetNormal(std::span<const VECTOR> face)
{
    VECTOR normal;
    for (size_t i = 2; i < face.size(); ++i)
        normal += (face[i - 1] - face[0]) ^ (face[i] - face[0]);
    return normal;
}

struct PLANE {
    VECTOR normal;
    double distance = 0;

    double GetHeight(const VECTOR& point) const { return normal * point - distance; }
};

PLANE GetPlane(std::span<const VECTOR> face)
{
    const VECTOR normal = GetNormal(face).NormalizeSafe();
    return {normal, normal * face[0]};
}

struct BOX {
    VECTOR min{INFINITY}, max{-INFINITY};

    explicit BOX(std::span<const VECTOR> points)
    {
        for (const VECTOR& point : points)
            for (int i = 0; i < 3; ++i) {
                min[i] = std::min(min[i], point[i]);
                max[i] = std::max(max[i], point[i]);
            }
    }

    bool Meets(const BOX& other, double distance) const
    {
        for (int i = 0; i < 3; ++i)
            if (min[i] > other.max[i] + distance || other.min[i] > max[i] + distance)
                return false;
        return true;
    }
};

bool IsConvex(std::span<const VECTOR> face)
{
    constexpr double NOTHING = 1e-9;
    const VECTOR normal = GetNormal(face);
    for (size_t i = 0; i < face.size(); ++i) {
        const VECTOR &a = face[i], &b = face[(i + 1) % face.size()],
                     &c = face[(i + 2) % face.size()];
        if (((b - a) ^ (c - b)) * normal < -NOTHING * normal.SquareLength())
            return false;
    }
    return true;
}

std::vector<PATH> CutIntoTriangles(const std::vector<PATH>& contours)
{
    std::vector<GluPolygon::CORNER> corners;
    std::vector<uint32_t> sizes;
    PATH all;
    VECTOR normal;
    for (const PATH& contour : contours) {
        sizes.push_back(uint32_t(contour.size()));
        for (const VECTOR& corner : contour) {
            if (!std::isfinite(corner.SquareLength()))
                return {};
            all.push_back(corner);
            corners.push_back({corner.x - all[0].x, corner.y - all[0].y, corner.z - all[0].z});
        }
        if (const VECTOR its = GetNormal(contour); its.SquareLength() > normal.SquareLength())
            normal = its; // the outline is larger than its holes
    }
    std::vector<PATH> triangles;
    GluPolygon polygon;
    const std::span<const uint32_t> cut =
        polygon.Cut(corners, sizes, {normal.x, normal.y, normal.z});
    for (size_t i = 0; i + 2 < cut.size(); i += 3)
        triangles.push_back({all[cut[i]], all[cut[i + 1]], all[cut[i + 2]]});
    return triangles;
}

// A face of several corners can be bent inwards.
std::vector<PATH> CutIntoConvex(std::span<const VECTOR> face)
{
    std::vector<PATH> parts{PATH(face.begin(), face.end())};
    return IsConvex(face) ? parts : CutIntoTriangles(parts);
}

// A solid as a binary space partition: each node has the plane of a face, and divides what the
// nodes above leave to it into what lies before this plane and what lies behind it. A face that
// sinks through the tree is cut by these planes. Each piece ends where no node follows: before the
// last plane it is outside of the solid, behind it inside.
class TREE
{
public:
    // Of what matters to the other solid. Lengths up to nothing don't count.
    TREE(const SOLID& solid, const BOX& box, const BOX& other, double nothing)
        : box(box), nothing(nothing)
    {
        const BOX column = GetColumn(other);
        std::vector<PATH> parts;
        for (const SOLID::FACE& face : solid.faces)
            if (const auto corners = solid.GetCorners(face); BOX(corners).Meets(column, 0))
                for (PATH& part : CutIntoConvex(corners)) {
                    CutOff(part, column);
                    if (HasArea(part))
                        parts.push_back(std::move(part));
                }
        isTooLarge = parts.size() > MOSTFACES;
        if (!isTooLarge && !AreFlat(parts))
            Build(std::move(parts));
    }

    bool IsNear(std::span<const VECTOR> face) const { return BOX(face).Meets(box, nothing); }

    // Parts of a convex face. What lies in a face of the solid is outside, or inside if both look
    // the same way and that is asked for.
    void Cut(const PATH& face, bool sameIsInside, std::vector<PATH>& inside,
             std::vector<PATH>& outside) const
    {
        struct STEP {
            PATH face;
            int node;
        };
        std::vector<STEP> steps{{face, nodes.empty() ? OUTSIDE : 0}};
        while (!steps.empty()) {
            STEP step = std::move(steps.back());
            steps.pop_back();
            if (step.node < 0) {
                (step.node == INSIDE ? inside : outside).push_back(std::move(step.face));
                continue;
            }
            const NODE& node = nodes[step.node];
            PATH front, back;
            if (!Split(step.face, node.plane, front, back)) {
                const bool isSame = GetNormal(step.face) * node.plane.normal > 0;
                (isSame && sameIsInside ? back : front) = std::move(step.face);
            }
            if (HasArea(front))
                steps.push_back({std::move(front), node.front});
            if (HasArea(back))
                steps.push_back({std::move(back), node.back});
        }
    }

    bool isTooLarge = false;

private:
    static constexpr size_t MOSTFACES = 5000; // else it takes long
    static constexpr double MARGIN = 10;
    static constexpr int OUTSIDE = -1, INSIDE = -2;
    struct NODE {
        PLANE plane;
        int front = OUTSIDE, back = INSIDE;
    };

    bool HasArea(const PATH& face) const { return GetNormal(face).Length() > nothing * nothing; }

    // False: the face lies in the plane, and stays. Else it may go whole to one side.
    bool Split(PATH& face, const PLANE& plane, PATH& front, PATH& back) const
    {
        double highest = 0, lowest = 0;
        for (const VECTOR& corner : face) {
            highest = std::max(highest, plane.GetHeight(corner));
            lowest = std::min(lowest, plane.GetHeight(corner));
        }
        if (highest <= nothing && lowest >= -nothing)
            return false;
        if (highest <= nothing || lowest >= -nothing) {
            (highest <= nothing ? back : front) = std::move(face);
            return true;
        }
        for (size_t i = 0; i < face.size(); ++i) {
            const VECTOR &corner = face[i], &next = face[(i + 1) % face.size()];
            const double height = plane.GetHeight(corner), nextHeight = plane.GetHeight(next);
            if (height >= -nothing)
                front.push_back(corner);
            if (height <= nothing)
                back.push_back(corner);
            if ((height > nothing && nextHeight < -nothing) ||
                (height < -nothing && nextHeight > nothing)) {
                const VECTOR between = corner + (next - corner) * (height / (height - nextHeight));
                front.push_back(between);
                back.push_back(between);
            }
        }
        return true;
    }

    // Such a solid has no inside.
    bool AreFlat(const std::vector<PATH>& faces) const
    {
        const PLANE plane = faces.empty() ? PLANE() : GetPlane(faces[0]);
        return std::ranges::all_of(faces, [&](const PATH& face) {
            return std::ranges::all_of(face, [&](const VECTOR& corner) {
                return std::abs(plane.GetHeight(corner)) <= nothing;
            });
        });
    }

    // The other solid's box, but open at both ends: there it is outside for sure, and so is all of
    // it if no face crosses it. Of a closed box without faces nobody knows whether it lies inside.
    // It is open where the solid reaches least beyond it, so that few faces are in it.
    BOX GetColumn(BOX column) const
    {
        const VECTOR size = box.max - box.min, its = column.max - column.min;
        int open = 0;
        for (int i = 0; i < 3; ++i) {
            open = its[i] * size[open] > its[open] * size[i] ? i : open;
            column.min[i] -= MARGIN * nothing;
            column.max[i] += MARGIN * nothing;
        }
        column.min[open] = -INFINITY;
        column.max[open] = INFINITY;
        return column;
    }

    // Leaves what lies in the box.
    void CutOff(PATH& face, const BOX& box) const
    {
        for (int i = 0; i < 3; ++i) {
            VECTOR normal;
            normal[i] = 1;
            for (const PLANE& side : {PLANE{normal, box.max[i]}, PLANE{-normal, -box.min[i]}})
                if (PATH front, back; Split(face, side, front, back))
                    face = std::move(back);
        }
    }

    void Build(std::vector<PATH> all)
    {
        struct STEP {
            std::vector<PATH> faces;
            int above;
            int NODE::*side;
        };
        std::vector<STEP> steps;
        steps.push_back({std::move(all), -1, nullptr});
        while (!steps.empty()) {
            STEP step = std::move(steps.back());
            steps.pop_back();
            if (step.faces.empty())
                continue;
            const int number = int(nodes.size());
            if (step.side)
                nodes[step.above].*step.side = number;
            const PATH& chosen = step.faces[step.faces.size() / 2];
            const PLANE plane = GetPlane(chosen);
            nodes.push_back({plane});
            std::vector<PATH> before, behind;
            for (PATH& face : step.faces) {
                PATH front, back;
                if (&face != &chosen) // it may be bent
                    Split(face, plane, front, back);
                if (HasArea(front))
                    before.push_back(std::move(front));
                if (HasArea(back))
                    behind.push_back(std::move(back));
            }
            steps.push_back({std::move(before), number, &NODE::front});
            steps.push_back({std::move(behind), number, &NODE::back});
        }
    }

    const BOX box;
    const double nothing;
    std::vector<NODE> nodes;
};

// The faces that lie inside of the other solid, or those outside. What it doesn't cut stays whole.
SOLID GetPart(const SOLID& solid, const TREE& other, bool isInside, bool sameIsInside)
{
    SOLID result;
    for (const SOLID::FACE& face : solid.faces) {
        const auto corners = solid.GetCorners(face);
        const bool isNear = other.IsNear(corners);
        if (!isNear && isInside)
            continue;
        std::vector<PATH> inside, outside;
        if (isNear)
            for (const PATH& part : CutIntoConvex(corners))
                other.Cut(part, sameIsInside, inside, outside);
        result.material = face.material;
        if ((isInside ? outside : inside).empty())
            result.Add(corners);
        else
            for (const PATH& part : isInside ? inside : outside)
                result.Add(part);
    }
    return result;
}

} // namespace

void SOLID::Add(std::span<const VECTOR> outline)
{
    if (outline.size() < 3)
        return;
    faces.push_back({uint32_t(corners.size()), uint32_t(outline.size()), material});
    corners.insert(corners.end(), outline.begin(), outline.end());
}

void SOLID::AddWithHoles(const std::vector<PATH>& contours)
{
    if (contours.size() == 1)
        Add(contours[0]);
    else
        for (const PATH& triangle : CutIntoTriangles(contours))
            Add(triangle);
}

void SOLID::AddSweep(const std::vector<std::vector<PATH>>& rings)
{
    if (rings.size() < 2)
        return;
    for (size_t i = 1; i < rings.size(); ++i)
        for (size_t contour = 0; contour < rings[i].size(); ++contour) {
            const PATH &from = rings[i - 1][contour], &to = rings[i][contour];
            for (size_t a = 0; a < from.size(); ++a) {
                const size_t b = (a + 1) % from.size();
                Add(std::array{from[a], from[b], to[b], to[a]});
            }
        }
    constexpr double NOTHING = 1e-6;
    if (rings[0].empty() || rings[0][0][0].Equal(rings.back()[0][0], NOTHING)) // a whole turn
        return;
    AddWithHoles(rings.back());
    std::vector<PATH> first = rings[0];
    for (PATH& contour : first)
        std::ranges::reverse(contour);
    AddWithHoles(first);
}

void SOLID::Add(const SOLID& other, const MATRIX& matrix)
{
    for (const FACE& face : other.faces)
        faces.push_back({uint32_t(corners.size()) + face.first, face.size, face.material});
    for (const VECTOR& corner : other.corners)
        corners.push_back(matrix * corner);
}

void SOLID::LookOutwards()
{
    double volume = 0;
    for (const FACE& face : faces)
        volume += (corners[face.first] - corners[0]) * GetNormal(GetCorners(face));
    if (volume < 0)
        TurnOver();
}

void SOLID::TurnOver()
{
    for (const FACE& face : faces)
        std::ranges::reverse(std::span(corners).subspan(face.first, face.size));
}

bool Combine(CUT cut, SOLID& first, SOLID second)
{
    constexpr double NOTHING = 1e-6; // of the size
    first.LookOutwards();
    second.LookOutwards();
    const BOX ofFirst(first.corners), ofSecond(second.corners);
    const double nothing = NOTHING * (ofFirst.max - ofFirst.min).Length();
    if (!std::isfinite(nothing))
        return false;
    const TREE firstTree(first, ofFirst, ofSecond, nothing);
    const TREE secondTree(second, ofSecond, ofFirst, nothing);
    if (firstTree.isTooLarge || secondTree.isTooLarge)
        return false;
    if (cut == CUT::DIFFERENCE && !first.faces.empty()) // its inside is seen then
        for (SOLID::FACE& face : second.faces)
            face.material = first.faces[0].material;
    // Where faces of both lie on each other and look the same way, at most the first one's stay.
    SOLID walls = GetPart(second, firstTree, cut != CUT::UNION, cut == CUT::UNION);
    if (cut == CUT::DIFFERENCE)
        walls.TurnOver();
    const uint32_t material = first.material;
    first = GetPart(first, secondTree, cut == CUT::INTERSECTION, cut != CUT::UNION);
    first.material = material;
    first.Add(walls, {});
    return true;
}
