#include "Solid.h"

#include "modules/polygon_tesselator/GluPolygon.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <initializer_list>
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

bool IsFlatAndConvex(std::span<const VECTOR> face, double rounding)
{
    constexpr double NOTHING = 1e-9;
    const VECTOR normal = GetNormal(face);
    for (size_t i = 0; i < face.size(); ++i) {
        const VECTOR &a = face[i], &b = face[(i + 1) % face.size()],
                     &c = face[(i + 2) % face.size()];
        if (((b - a) ^ (c - b)) * normal < -NOTHING * normal.SquareLength() ||
            std::abs((a - face[0]) * normal) > rounding * normal.Length())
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

// A face of several corners can be bent, or bent inwards.
std::vector<PATH> CutIntoConvex(std::span<const VECTOR> face, double rounding)
{
    std::vector<PATH> parts{PATH(face.begin(), face.end())};
    return IsFlatAndConvex(face, rounding) ? parts : CutIntoTriangles(parts);
}

// How bodies cut each other: each face is cut by the planes of those faces of the other body that
// lie near it. A line through each piece then tells, by the faces that it meets, whether the piece
// lies inside.
//
// Lengths up to nothing don't count. Corners that nearly touch the other body are moved there
// beforehand. Faces that still are only nearly in one plane don't cut each other, and what lies on
// such a face is inside only by more than nothing, or thin films would stay. All others are cut
// exactly, so that both bodies are cut along the same lines and no gaps open.
class BODY
{
public:
    // Of the faces that matter to the other body, by its box. If that is known already, corners up
    // to nothing away from its planes are moved into them.
    BODY(SOLID& solid, const BOX& box, const BOX& otherBox, double nothing, const BODY* other)
        : box(box), nothing(nothing),
          rounding(ROUNDING * std::max({box.min.Length(), box.max.Length(), otherBox.min.Length(),
                                        otherBox.max.Length()}))
    {
        // Lines go where the body reaches least beyond the other one, so that they meet few faces.
        const VECTOR size = box.max - box.min, its = otherBox.max - otherBox.min;
        for (int i = 0; i < 3; ++i)
            line = its[i] * size[line] > its[line] * size[i] ? i : line;
        BOX column = otherBox;
        column.min[line] = -INFINITY;
        column.max[line] = INFINITY;
        for (const SOLID::FACE& face : solid.faces) {
            const auto corners = std::span(solid.corners).subspan(face.first, face.size);
            if (IsTooLarge() || !BOX(corners).Meets(column, nothing))
                continue;
            if (other)
                other->Attract(corners, {{nothing, nothing}});
            for (const PATH& part : CutIntoConvex(corners, rounding))
                parts.push_back({part, GetPlane(part), BOX(part)});
        }
        // The planes of large faces are the most exact ones.
        std::ranges::stable_sort(parts, std::ranges::greater(), [](const PART& part) {
            return GetNormal(part.corners).SquareLength();
        });
    }

    bool IsTooLarge() const { return parts.size() > MOSTPARTS; }

    // The faces of the other body that lie inside, or those outside. What lies in a face is
    // outside, or inside if both look the same way and that is asked for. Faces that aren't cut
    // stay whole.
    SOLID GetPart(const SOLID& other, bool isInside, bool sameIsInside) const
    {
        SOLID result;
        for (const SOLID::FACE& face : other.faces) {
            const auto corners = other.GetCorners(face);
            const bool isNear = BOX(corners).Meets(box, nothing);
            if (!isNear && isInside)
                continue;
            std::vector<PATH> pieces[2]; // outside and inside
            if (isNear)
                for (const PATH& part : CutIntoConvex(corners, rounding))
                    Cut(part, sameIsInside, pieces);
            result.material = face.material;
            if (pieces[!isInside].empty())
                result.Add(corners);
            else
                for (const PATH& piece : pieces[isInside])
                    result.Add(piece);
        }
        return result;
    }

    struct REACH {
        double outwards, inwards; // as seen from the middle of all points
    };

    // Moves points into planes within reach, beginning with the first reach. Each plane leaves
    // fewer ways to the next ones.
    void Attract(std::span<VECTOR> points, std::initializer_list<REACH> reaches) const
    {
        const BOX its(points);
        const VECTOR middle = (its.min + its.max) / 2.;
        std::vector<VECTOR> taken;
        for (VECTOR& point : points) {
            taken.clear();
            for (const REACH& reach : reaches)
                for (const PART& part : parts) {
                    const double height = part.plane.GetHeight(point);
                    const bool isInwards = height * (part.plane.normal * (point - middle)) > 0;
                    if (std::abs(height) > (isInwards ? reach.inwards : reach.outwards))
                        continue;
                    VECTOR way = part.plane.normal;
                    for (const VECTOR& other : taken)
                        way -= other * (way * other);
                    const double length = way.Length();
                    if (std::abs(height) + rounding > nothing * length) // too far this way
                        continue;
                    taken.push_back(way / length);
                    point -= taken.back() * (height / length);
                }
        }
    }

private:
    static constexpr size_t MOSTPARTS = 5000; // else it takes long
    static constexpr double ROUNDING = 1e-13; // of the farthest corner
    struct PART {
        PATH corners; // convex
        PLANE plane;
        BOX box;

        bool IsUnderOrOver(const VECTOR& point) const
        {
            for (size_t i = 0; i < corners.size(); ++i) {
                const VECTOR &a = corners[i], &b = corners[(i + 1) % corners.size()];
                if (((b - a) ^ (point - a)) * plane.normal < 0)
                    return false;
            }
            return true;
        }
    };

    void Cut(const PATH& whole, bool sameIsInside, std::vector<PATH> (&pieces)[2]) const
    {
        struct STEP {
            PATH face;
            std::vector<const PART*> near; // may cut it
        };
        const PART its{whole, GetPlane(whole), BOX(whole)};
        std::vector<STEP> steps{{whole, {}}};
        std::vector<const PART*> same;
        for (const PART& part : parts)
            if (part.box.Meets(its.box, nothing))
                (IsSame(its, part) ? same : steps[0].near).push_back(&part);
        while (!steps.empty()) {
            auto [face, near] = std::move(steps.back());
            steps.pop_back();
            STEP halves[2];
            for (; !near.empty(); near.pop_back()) {
                std::swap(near[near.size() / 2], near.back()); // leaves fewer pieces than the last
                if (Split(face, near.back()->plane, halves[0].face, halves[1].face))
                    break;
            }
            if (near.empty()) {
                const VECTOR middle = GetMiddle(face);
                const bool isTouched = std::ranges::any_of(
                    same, [&](const PART* part) { return part->IsUnderOrOver(middle); });
                // Else it's just enough for no line to go through cracks that rounding left.
                const VECTOR above = its.plane.normal * (isTouched ? nothing : nothing / 50);
                const bool isInside =
                    IsInside(middle - above) && (sameIsInside || IsInside(middle + above));
                pieces[isInside].push_back(std::move(face));
                continue;
            }
            const PLANE& plane = near.back()->plane;
            for (const double side : {1, -1}) {
                STEP& half = halves[side < 0];
                const auto isOnSide = [&](const VECTOR& corner) {
                    return plane.GetHeight(corner) * side > rounding;
                };
                for (const BOX its(half.face); const PART* const part : near)
                    if (part->box.Meets(its, nothing) &&
                        std::ranges::any_of(part->corners, isOnSide))
                        half.near.push_back(part);
                steps.push_back(std::move(half));
            }
        }
    }

    // Whether one lies nearly in the plane of the other. Both bodies find the same.
    bool IsSame(const PART& a, const PART& b) const
    {
        const auto isIn = [this](const PATH& corners, const PLANE& plane) {
            return std::ranges::all_of(corners, [&](const VECTOR& corner) {
                return std::abs(plane.GetHeight(corner)) <= 1.5 * nothing; // some were moved
            });
        };
        constexpr double LEAN = 3e-3; // more than rounding does; small faces lie near any plane
        return (a.plane.normal ^ b.plane.normal).Length() < LEAN &&
               (isIn(a.corners, b.plane) || isIn(b.corners, a.plane));
    }

    // False: the face lies on one side, or in the plane.
    bool Split(const PATH& face, const PLANE& plane, PATH& front, PATH& back) const
    {
        double highest = 0, lowest = 0;
        for (const VECTOR& corner : face) {
            highest = std::max(highest, plane.GetHeight(corner));
            lowest = std::min(lowest, plane.GetHeight(corner));
        }
        if (highest <= rounding || lowest >= -rounding)
            return false;
        for (size_t i = 0; i < face.size(); ++i) {
            const VECTOR &corner = face[i], &next = face[(i + 1) % face.size()];
            const double height = plane.GetHeight(corner), nextHeight = plane.GetHeight(next);
            if (height >= -rounding)
                front.push_back(corner);
            if (height <= rounding)
                back.push_back(corner);
            if ((height > rounding && nextHeight < -rounding) ||
                (height < -rounding && nextHeight > rounding)) {
                const VECTOR between = corner + (next - corner) * (height / (height - nextHeight));
                front.push_back(between);
                back.push_back(between);
            }
        }
        return true;
    }

    // A point inside of a convex face, but hardly above or below an edge of another one.
    static VECTOR GetMiddle(const PATH& face)
    {
        VECTOR sum;
        double weights = 0;
        for (size_t i = 0; i < face.size(); ++i) {
            const double weight = 1 / (i + 1.3);
            sum += face[i] * weight;
            weights += weight;
        }
        return sum / weights;
    }

    // Inside there are faces on both sides, which don't make up for each other. So a flat body has
    // no inside, and a face that goes round the wrong way does no harm.
    bool IsInside(const VECTOR& point) const
    {
        const int x = (line + 1) % 3, y = (line + 2) % 3;
        int before = 0, behind = 0;
        for (const auto& [corners, plane, its] : parts) {
            if (point[x] < its.min[x] || point[x] > its.max[x] || point[y] < its.min[y] ||
                point[y] > its.max[y])
                continue;
            int turns = 0; // of the face round the line
            for (size_t i = 0; i < corners.size(); ++i) {
                const VECTOR &a = corners[i], &b = corners[(i + 1) % corners.size()];
                if ((a[y] > point[y]) == (b[y] > point[y]))
                    continue;
                const double at = a[x] + (b[x] - a[x]) * ((point[y] - a[y]) / (b[y] - a[y]));
                if (at > point[x])
                    turns += b[y] > a[y] ? 1 : -1;
            }
            (plane.GetHeight(point) * plane.normal[line] < 0 ? before : behind) += turns;
        }
        return before != 0 && behind != 0;
    }

    const BOX box;
    const double nothing, rounding;
    int line = 0; // the axis along which lines go
    std::vector<PART> parts;
};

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

void Align(SOLID& solid, SOLID& other, double distance)
{
    const BOX box(solid.corners);
    distance = std::min(distance, (box.max - box.min).Length() / 1000); // else it is seen
    // What stands out is hardly moved back, or thin skins of the other would stay.
    BODY(other, BOX(other.corners), box, distance, nullptr)
        .Attract(solid.corners, {{distance / 10, distance / 10}, {distance, distance * 0.3}});
}

bool Combine(CUT cut, SOLID& first, SOLID second, double nothing)
{
    first.LookOutwards();
    second.LookOutwards();
    const BOX ofFirst(first.corners), ofSecond(second.corners);
    if (!first.faces.empty() && !std::isfinite((ofFirst.max - ofFirst.min).Length()))
        return false;
    const BODY firstBody(first, ofFirst, ofSecond, nothing, nullptr);
    const BODY secondBody(second, ofSecond, ofFirst, nothing, &firstBody);
    if (firstBody.IsTooLarge() || secondBody.IsTooLarge())
        return false;
    if (cut == CUT::DIFFERENCE && !first.faces.empty()) // its inside is seen then
        for (SOLID::FACE& face : second.faces)
            face.material = first.faces[0].material;
    // Where faces of both lie on each other and look the same way, at most the first one's stay.
    SOLID walls = firstBody.GetPart(second, cut != CUT::UNION, cut == CUT::UNION);
    if (cut == CUT::DIFFERENCE)
        walls.TurnOver();
    const uint32_t material = first.material;
    first = secondBody.GetPart(first, cut == CUT::INTERSECTION, cut != CUT::UNION);
    first.material = material;
    first.Add(walls, {});
    return true;
}
