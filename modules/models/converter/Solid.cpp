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

// The planes of a solid, each with what lies before and behind it: where nothing is left before
// one is outside, where nothing is left behind one inside.
class TREE
{
public:
    // Only of what lies near the box of another solid, and before and behind it where it reaches
    // farthest through this one: what has no faces there is outside for sure.
    TREE(const SOLID& solid, const BOX& ofSolid, BOX near, double nothing) : nothing(nothing)
    {
        const VECTOR size = ofSolid.max - ofSolid.min, its = near.max - near.min;
        int open = 0;
        for (int i = 0; i < 3; ++i) {
            open = its[i] * size[open] > its[open] * size[i] ? i : open;
            near.min[i] -= MARGIN * nothing;
            near.max[i] += MARGIN * nothing;
        }
        near.min[open] = -INFINITY;
        near.max[open] = INFINITY;
        std::vector<PATH> faces;
        size_t first = 0;
        for (size_t i = 0; i < solid.sizes.size(); first += solid.sizes[i++])
            if (const auto face = solid.GetFace(i, first); BOX(face).Meets(near, 0))
                for (PATH& part : CutIntoConvex(face)) {
                    CutOff(part, near);
                    if (HasArea(part))
                        faces.push_back(std::move(part));
                }
        isTooLarge = faces.size() > MOSTFACES;
        if (!isTooLarge)
            Build(std::move(faces));
    }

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

    const double nothing;
    std::vector<NODE> nodes;
};

} // namespace

void SOLID::Add(std::span<const VECTOR> outline)
{
    if (outline.size() < 3)
        return;
    corners.insert(corners.end(), outline.begin(), outline.end());
    sizes.push_back(uint32_t(outline.size()));
    materials.push_back(material);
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
    for (const VECTOR& corner : other.corners)
        corners.push_back(matrix * corner);
    sizes.insert(sizes.end(), other.sizes.begin(), other.sizes.end());
    materials.insert(materials.end(), other.materials.begin(), other.materials.end());
}

void SOLID::LookOutwards()
{
    double volume = 0;
    for (size_t i = 0, first = 0; i < sizes.size(); first += sizes[i++])
        volume += (corners[first] - corners[0]) * GetNormal(GetFace(i, first));
    if (volume < 0)
        TurnOver();
}

void SOLID::TurnOver()
{
    auto first = corners.begin();
    for (const uint32_t size : sizes) {
        std::reverse(first, first + size);
        first += size;
    }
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
    const auto cutFaces = [&](const SOLID& from, const TREE& tree, const BOX& box, bool keepsInside,
                              bool sameIsInside) {
        SOLID result;
        size_t start = 0;
        for (size_t i = 0; i < from.sizes.size(); start += from.sizes[i++]) {
            const auto face = from.GetFace(i, start);
            result.material = from.materials[i];
            std::vector<PATH> inside, outside;
            if (BOX(face).Meets(box, nothing))
                for (const PATH& part : CutIntoConvex(face))
                    tree.Cut(part, sameIsInside, inside, outside);
            else
                outside.emplace_back();
            if ((keepsInside ? outside : inside).empty())
                result.Add(face);
            else
                for (const PATH& part : keepsInside ? inside : outside)
                    result.Add(part);
        }
        return result;
    };
    if (cut == CUT::DIFFERENCE && !first.materials.empty()) // its inside is seen then
        std::ranges::fill(second.materials, first.materials[0]);
    SOLID walls = cutFaces(second, firstTree, ofFirst, cut != CUT::UNION, cut == CUT::UNION);
    if (cut == CUT::DIFFERENCE)
        walls.TurnOver();
    const uint32_t material = first.material;
    first = cutFaces(first, secondTree, ofSecond, cut == CUT::INTERSECTION, cut != CUT::UNION);
    first.material = material;
    first.Add(walls, {});
    return true;
}
