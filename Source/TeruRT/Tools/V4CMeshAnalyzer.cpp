/*
 * Answers questions about a mesh from two tables that the constructor builds once: where each
 * face's corners start, and which corners lie at each point. Chains of edges grow from a seed of
 * three points: Grow walks on from one end, then from the other, and each step takes the neighbour
 * with the least misfit. The searches differ in the misfit they pass: equal lengths and turns,
 * distance from a circle, or straightness. Flat regions are flooded from face to face, and their
 * outer sides then joined to outlines. Only build_edge_loop keeps its result, in loops; the other
 * queries return theirs.
 */
#include "Tools/V4CMeshAnalyzer.h"

#include "Mesh/E3GCMesh.h"
#include "Tools/V4CMeasureGeometry.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <unordered_set>

namespace
{

constexpr double SHARPEST_TURN = 0.2; // as a cosine: 78 degrees
constexpr double FLAT = 0.9999;       // as a cosine: 0.8 degrees
constexpr double BENT = 0.7;          // as a cosine: 46 degrees
constexpr double NO_STEP = 1;         // the misfit of an edge that doesn't continue a chain

// Faces that refer to points that don't exist are left out.
e3_LARGEARRAY<uint32_t> FaceStarts(const e3_MESH& mesh)
{
    // Running sums with one entry more than there are faces, so a face's size is the difference of
    // two neighbours. Sizes 4, unsound and 3 give 0, 4, 4, 7: a face left out keeps its index but
    // has no corners.
    e3_LARGEARRAY<uint32_t> starts(size_t(mesh.facecount) + 1);
    starts[0] = 0;
    for (uint32_t face = 0; face < mesh.facecount; ++face) {
        const uint32_t size = mesh.faces[face] ? mesh.GetFaceSize(face) : 0;
        const bool isSound = std::all_of(mesh.faces[face], mesh.faces[face] + size,
                                         [&](uint32_t point) { return point < mesh.pointcount; });
        starts[face + 1] = starts[face] + (isSound ? size : 0);
    }
    return starts;
}

e3_LARGEARRAY<uint32_t> CornerPoints(const e3_MESH& mesh, const e3_LARGEARRAY<uint32_t>& starts)
{
    e3_LARGEARRAY<uint32_t> points(starts.back());
    for (uint32_t face = 0; face < mesh.facecount; ++face)
        std::copy_n(mesh.faces[face], starts[face + 1] - starts[face], &points[starts[face]]);
    return points;
}

bool Has(const auto& list, int value) { return std::ranges::find(list, value) != list.end(); }

// A circle that the ends of edges may leave by half of what a straight continuation would.
class CIRCLE
{
public:
    CIRCLE(const _point3d& a, const _point3d& b, const _point3d& c)
    {
        const _point3d u = b - a, v = c - a, normal = Cross(u, v);
        const double square = Dot(normal, normal);
        // The sides differ by the squared sine of the angle at a, so a sine up to 0.00001 counts
        // as a line. The negation also catches coinciding points, where both sides are 0, and NaN.
        if (!(square > 1e-10 * Dot(u, u) * Dot(v, v)))
            return;
        const _point3d toCenter =
            (Cross(normal, u) * Dot(v, v) + Cross(v, normal) * Dot(u, u)) * (0.5 / square);
        center = a + toCenter;
        radius = toCenter.Length();
    }

    double Misfit(const _point3d& from, const _point3d& to) const
    {
        const _point3d edge = to - from;
        // With radius 3 and an edge of 4, a tangent ends 5 from the centre, 2 outside. An end at
        // distance 4 is off by half of that, so its misfit is 1 and it is just refused.
        const double straight = std::hypot(radius, edge.Length()) - radius; // along the tangent
        return std::abs((to - center).Length() - radius) * 2 / straight;
    }

    _point3d center;
    double radius = 0; // of points on a line
};

} // namespace

// Members are initialised in the order of their declaration, so faceStarts must stay declared
// before corners, which is built from it. The mesh is held by reference and has to outlive the
// analyzer.
MeshAnalyzer::MeshAnalyzer(const e3_MESH& mesh, double rel_length_tol, double cos_tol)
    : mesh(mesh), rel_length_tol(rel_length_tol), cos_tol(cos_tol), faceStarts(FaceStarts(mesh)),
      corners(CornerPoints(mesh, faceStarts), mesh.pointcount)
{
}

const POINT3D& MeshAnalyzer::At(int vertex) const { return mesh.points[vertex]; }

POINT3D MeshAnalyzer::Direction(int from, int to) const { return (At(to) - At(from)).Normalize(); }

int MeshAnalyzer::FaceOf(uint32_t corner) const
{
    // The face before the first start beyond the corner owns it. With starts 0, 4, 4, 7, corner 4
    // finds the 7 at index 3 and gives face 2, so the empty face 1 is passed over.
    return int(std::ranges::upper_bound(faceStarts, corner) - faceStarts.begin()) - 1;
}

std::span<const uint32_t> MeshAnalyzer::FaceVertices(int face) const
{
    return {&corners.points[faceStarts[face]], faceStarts[face + 1] - faceStarts[face]};
}

std::vector<int> MeshAnalyzer::vertex_faces(int vertex) const
{
    std::vector<int> faces;
    for (const uint32_t corner : corners.At(vertex))
        faces.push_back(FaceOf(corner));
    return faces;
}

// Where hundreds of faces meet, such as in the middle of a fan, an edge would go on along very many
// others. So chains end there. A rim through it is followed up to it from both sides: all around.
std::vector<int> MeshAnalyzer::adjacent_vertices(int vertex) const
{
    constexpr size_t MOSTFACES = 256;
    std::vector<int> found;
    if (corners.At(vertex).size() > MOSTFACES)
        return found;
    for (const uint32_t corner : corners.At(vertex)) {
        const int face = FaceOf(corner);
        const uint32_t first = faceStarts[face], last = faceStarts[face + 1] - 1;
        for (const uint32_t beside :
             {corner == last ? first : corner + 1, corner == first ? last : corner - 1})
            if (!Has(found, corners.points[beside]))
                found.push_back(corners.points[beside]);
    }
    return found;
}

// The turn must be about the same axis, in the same sense. Of equally good ones the first neighbour
// wins, and it may be on the chain already.
template<class Misfit>
int MeshAnalyzer::get_next_step(int current, POINT3D& direction, const POINT3D& normal,
                                double leastCosine, const Misfit& misfit) const
{
    // A copy, because direction is overwritten whenever a better neighbour turns up, while the
    // remaining ones must still be compared with the edge that led here.
    const POINT3D previous = direction;
    double best = NO_STEP;
    int found = -1;
    for (const int next : adjacent_vertices(current)) {
        const POINT3D edge = Direction(current, next);
        const double turn = Dot(edge, previous);
        // Negated so that a NaN is refused too. The axis may tilt by about 3.6 degrees, where the
        // cosine is 0.998; a turn the other way gives about -1 and fails.
        if (!(turn > leastCosine) ||
            (leastCosine < FLAT && // a straight chain turns about no axis
             std::abs(Dot(Cross(edge, previous).Normalize(), normal) - 1.0) > 0.002))
            continue;
        if (const double off = misfit(current, next, turn); off < best) {
            best = off;
            found = next;
            direction = edge;
        }
    }
    return found;
}

// Goes on from the end of the chain until nothing fits or a point comes again.
template<class Misfit>
void MeshAnalyzer::Walk(CHAIN& chain, POINT3D direction, const POINT3D& normal, double leastCosine,
                        const Misfit& misfit) const
{
    // Holds the seed too, so coming back to a ends the walk. The repeated point is still appended:
    // a closed hexagon gives 7 entries.
    std::unordered_set<int> visited(chain.begin(), chain.end());
    for (bool isNew = true; isNew;) {
        const int next = get_next_step(chain.back(), direction, normal, leastCosine, misfit);
        if (next < 0)
            return;
        chain.push_back(next);
        isNew = visited.insert(next).second;
    }
}

template<class Misfit>
MeshAnalyzer::CHAIN MeshAnalyzer::Grow(int a, int b, int c, double leastCosine,
                                       const Misfit& misfit) const
{
    const POINT3D before = Direction(a, b), behind = Direction(b, c);
    const POINT3D normal = Cross(behind, before).Normalize();
    CHAIN chain{a, b, c};
    Walk(chain, behind, normal, leastCosine, misfit);
    // A chain that ends at a is closed and complete. Otherwise it is reversed to go on from a.
    // Seen backwards, the last edge is -before and the turns are about the opposite axis, so both
    // vectors change sign. The second reversal puts a before b again.
    if (chain.back() != a) {
        std::ranges::reverse(chain);
        Walk(chain, -before, -normal, leastCosine, misfit);
        std::ranges::reverse(chain);
    }
    return chain;
}

void MeshAnalyzer::build_edge_loop(int a, int b)
{
    loops.clear();
    const double length = (At(b) - At(a)).Length();
    // Compared with the first edge, not with the one before, so small differences can't add up
    // along the chain.
    const auto isAsLong = [&](int from, int to) {
        return std::abs(length - (At(to) - At(from)).Length()) <= rel_length_tol * length;
    };
    for (const int c : adjacent_vertices(b)) {
        // The turn that all later ones are measured against. A square's corners have cosine 0 and
        // are refused; a pentagon's, with 0.31, pass.
        const double turn = Dot(Direction(b, c), Direction(a, b));
        if (!isAsLong(b, c) || !(turn > SHARPEST_TURN))
            continue;
        const auto misfit = [&](int from, int to, double nextTurn) {
            const double off = std::abs(nextTurn - turn);
            return off <= cos_tol && isAsLong(from, to) ? off : NO_STEP;
        };
        CHAIN chain = Grow(a, b, c, SHARPEST_TURN, misfit);
        // Nothing continued the seed. Center relies on this test, as it divides by the size less
        // 3.
        if (chain.size() <= 3)
            continue;
        // Each edge spans as much of the arc as the chain turns at a point: the 7 entries of a
        // closed hexagon are 6 edges of 60 degrees, a full circle. Rounding can lift the cosine
        // above 1, where acos gives NaN.
        const double angle = std::acos(std::min(turn, 1.0)) * double(chain.size() - 1);
        const POINT3D center = Center(chain);
        loops.push_back({std::move(chain), angle, length, center});
    }
}

// The mean of the circles through all three successive points, but for the last three: those of a
// closed loop come twice.
POINT3D MeshAnalyzer::Center(const CHAIN& chain) const
{
    _point3d sum;
    for (size_t k = 0; k + 3 < chain.size(); ++k)
        sum += CIRCLE(At(chain[k]), At(chain[k + 1]), At(chain[k + 2])).center;
    return POINT3D(sum / double(chain.size() - 3));
}

std::vector<int> MeshAnalyzer::uneven_loop(int a, int b) const
{
    constexpr double GENTLE_TURN = 0.77; // a corner with a chamfer turns more: by 45 degrees
    CHAIN longest;
    for (const int c : adjacent_vertices(b)) {
        // Fixed by the first three points, so the whole chain is held to one circle and can't
        // drift off it. Points on a line leave the radius 0, and Misfit has no use for such a
        // circle.
        const CIRCLE circle(At(a), At(b), At(c));
        if (!(Dot(Direction(b, c), Direction(a, b)) > GENTLE_TURN) || !(circle.radius > 0))
            continue;
        CHAIN chain = Grow(a, b, c, GENTLE_TURN, [&](int from, int to, double) {
            return circle.Misfit(At(from), At(to));
        });
        // Of equally long chains the first stays. The repeated point of a closed loop counts as an
        // entry.
        if (chain.size() > std::max<size_t>(longest.size(), 5))
            longest = std::move(chain);
    }
    return longest;
}

std::vector<int> MeshAnalyzer::propagate_edge(int a, int b) const
{
    const auto grow = [&](int from, int to) -> CHAIN {
        for (const int next : adjacent_vertices(to))
            if (Dot(Direction(to, next), Direction(from, to)) > FLAT)
                return Grow(from, to, next, FLAT, [](int, int, double turn) { return 1 - turn; });
        return {};
    };
    if (CHAIN chain = grow(a, b); !chain.empty())
        return chain;
    // Nothing goes on beyond b, so the search runs from b through a instead, and the result is
    // reversed to have a before b.
    CHAIN chain = grow(b, a);
    if (chain.empty())
        return {a, b};
    std::ranges::reverse(chain);
    return chain;
}

POINT3D MeshAnalyzer::FaceNormal(int face) const
{
    std::vector<POINT3D> points;
    for (const uint32_t vertex : FaceVertices(face))
        points.push_back(At(vertex));
    return POINT3D(measure::polygon_normal(points).Normalize());
}

std::vector<int> MeshAnalyzer::FacesBeside(int a, int b) const
{
    if (corners.At(b).size() < corners.At(a).size())
        std::swap(a, b);
    std::vector<int> faces = vertex_faces(a);
    std::erase_if(faces, [&](int face) { return !Has(FaceVertices(face), b); });
    // Removes neighbouring repeats only, which is enough because vertex_faces lists them in rising
    // order. They arise where a face has two corners at the same point.
    faces.erase(std::unique(faces.begin(), faces.end()), faces.end());
    return faces;
}

std::vector<std::vector<int>> MeshAnalyzer::propagate_face(int face) const
{
    // Faces are compared with this first normal, not with their neighbour's, so a gently curved
    // surface can't lead the region out of its plane step by step.
    const POINT3D normal = FaceNormal(face);
    std::set<int> region;
    std::set<std::pair<int, int>> outline; // sides that no other face of the region has
    for (std::vector<int> open{face}; !open.empty();) {
        const int next = open.back();
        open.pop_back();
        // Several neighbours can push the same face; it is handled on its first visit.
        if (!region.insert(next).second)
            continue;
        const std::span<const uint32_t> vertices = FaceVertices(next);
        for (size_t k = 0; k < vertices.size(); ++k) {
            const int from = int(vertices[k]), to = int(vertices[(k + 1) % vertices.size()]);
            bool isOutside = true;
            for (const int other : FacesBeside(from, to))
                if (other != next && Dot(FaceNormal(other), normal) >= FLAT) {
                    isOutside = false;
                    open.push_back(other);
                }
            if (isOutside)
                outline.emplace(from, to);
        }
    }

    std::vector<CHAIN> chains;
    // Triangles 0 1 2 and 0 2 3 in one plane leave the sides 0 1, 1 2, 2 3 and 3 0, as side 2 0
    // has a face of the region on both sides. They join to 0, 1, 2, 3; unlike in a loop, the first
    // point isn't repeated.
    while (!outline.empty()) {
        CHAIN& chain = chains.emplace_back();
        auto side = outline.begin();
        for (int current = side->first; side != outline.end();) {
            const int previous = current;
            chain.push_back(previous);
            // Read before the side is erased, since the iterator is invalid afterwards. Sides are
            // followed in either direction.
            current = side->first == previous ? side->second : side->first;
            outline.erase(side);
            if (current == chain[0])
                break;
            side = std::ranges::find_if(outline, [&](const std::pair<int, int>& next) {
                return (next.first == current && next.second != previous) ||
                       (next.second == current && next.first != previous);
            });
        }
    }
    return chains;
}

POINT3D MeshAnalyzer::CornerNormal(int face, int vertex) const
{
    if (!mesh.normalfaces[face])
        return POINT3D();
    const std::span<const uint32_t> vertices = FaceVertices(face);
    // Normal indices run parallel to the face's points, so the position of the vertex finds its
    // normal. The face must contain the vertex, as those from FacesBeside do.
    const auto corner = std::ranges::find(vertices, uint32_t(vertex)) - vertices.begin();
    const uint32_t normal = mesh.normalfaces[face][corner];
    return normal < mesh.normalcount ? mesh.normalpoints[normal] : POINT3D();
}

bool MeshAnalyzer::is_featured_edge(int a, int b) const
{
    const std::vector<int> faces = FacesBeside(a, b);
    for (size_t k = 1; k < faces.size(); ++k) {
        if (Dot(FaceNormal(faces[0]), FaceNormal(faces[k])) < BENT)
            return true;
        // Two faces without normals both give the zero vector and so count as smooth. Between unit
        // normals, 0.01 is about 0.6 degrees.
        if (mesh.normalpoints && mesh.normalfaces)
            for (const int vertex : {a, b})
                if ((CornerNormal(faces[0], vertex) - CornerNormal(faces[k], vertex)).Length() >
                    0.01)
                    return true;
    }
    return faces.size() > 2;
}
