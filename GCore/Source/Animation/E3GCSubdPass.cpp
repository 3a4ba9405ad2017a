// One Catmull-Clark pass. The order in which edges are numbered and points are added up is a part
// of the result: it decides the last bits, and modifiers and materials refer to points by number.
#include "Animation/E3GCSubd.h"
#include "Foundation/E3GCWorkers.h"

#include <algorithm>

// Divides a mesh once into quadrilaterals and can later recompute just the points. PrepareData
// comes first and turns the mesh into tables of faces, edges and what lies around each point.
// MakeMesh builds the new faces and textures from them and gives up the mesh, after which only
// CalcPoints and GetPointCount can be used. The new points are numbered through three tables in a
// row, ends, edges and faces, and the code that makes or reads point numbers keeps to that order.
uint32_t sdDOBJ::GetPointCount() const
{
    return static_cast<uint32_t>(ends.size() + edges.size() + faces.size());
}

// --- Tables

bool sdDOBJ::PrepareData()
{
    if (!mesh->pointcount)
        return false;
    // Each step reads what the one before has made. The object must be fresh, since ReadFaces adds
    // to quadCount and undivided without emptying them.
    ReadFaces();
    FindAround(FindEdges());
    return true;
}

// A face that names points that aren't there isn't divided either, and lies at the first point.
void sdDOBJ::ReadFaces()
{
    faces.resize(mesh->facecount);
    for (uint32_t f = 0; f < mesh->facecount; ++f) {
        const uint32_t size = mesh->faces[f] ? mesh->GetFaceSize(f) : 0;
        const uint32_t* const corners = mesh->faces[f];
        const bool isSound = std::all_of(
            corners, corners + size, [this](uint32_t corner) { return corner < mesh->pointcount; });
        FACE& face = faces[f] = {{NONE, NONE, NONE, NONE}};
        if (isSound && (size == 3 || size == 4)) {
            std::copy_n(corners, size, face.corners);
        } else {
            // A pentagon that comes first gets the place 0 and the number 5, and an empty face
            // after it 5 and 1. At least one corner is always added, so GetFacePoint never divides
            // by 0.
            face.corners[0] = static_cast<uint32_t>(undivided.size());
            if (isSound && size)
                undivided.insert(undivided.end(), corners, corners + size);
            else
                undivided.push_back(0);
            face.corners[1] = static_cast<uint32_t>(undivided.size()) - face.corners[0];
        }
        quadCount += face.Size();
    }
}

// The sides of all faces are sorted by their lower points. Answers the oldest side of each edge.
e3_LARGEARRAY<uint32_t> sdDOBJ::FindEdges()
{
    const auto visitSides = [this](auto visit) {
        for (uint32_t f = 0; f < faces.size(); ++f) {
            const uint32_t size = faces[f].Size();
            for (uint32_t c = 0; c < size; ++c) {
                const auto [low, high] =
                    std::minmax(faces[f].corners[c], faces[f].corners[c + 1 == size ? 0 : c + 1]);
                visit(low, SIDE{high, 4 * f + c});
            }
        }
    };
    // A counting sort: the first visit counts the sides of each lower point, the sum turns counts
    // of 2, 0, 3 into the beginnings 0, 2, 2, and the second visit puts each side in its place and
    // moves the beginning on.
    std::vector<uint32_t> begins(mesh->pointcount + 1);
    visitSides([&](uint32_t low, SIDE) { ++begins[low]; });
    uint32_t sum = 0;
    for (uint32_t& begin : begins)
        sum += std::exchange(begin, sum);
    e3_LARGEARRAY<SIDE> sides(sum);
    visitSides([&](uint32_t low, SIDE side) { sides[begins[low]++] = side; });

    edges.reserve(sum / 2 + sum / 8);
    sideEdges.resize(4 * faces.size());
    e3_LARGEARRAY<uint32_t> oldest;
    oldest.reserve(edges.capacity());
    std::vector<std::span<SIDE>> groups;
    uint32_t begin = 0; // begins has moved on to the ends
    for (uint32_t low = 0; low < mesh->pointcount; begin = begins[low++]) {
        // A lone quadrilateral 0 1 2 3 gets the edges 0-3, 0-1, 1-2, 2-3 in this order: by lower
        // points, and at point 0 the side with the higher number first.
        GroupSides(std::span(sides).subspan(begin, begins[low] - begin), groups);
        for (const std::span<SIDE> group : groups) {
            // A group is sorted by number, so its ends have the lowest and the highest face. With
            // three faces at an edge the middle one is left out, and a group within a single face
            // counts as a border.
            const uint32_t first = group.front().number / 4, last = group.back().number / 4;
            for (const SIDE& side : group)
                sideEdges[side.number] = static_cast<uint32_t>(edges.size());
            edges.push_back({low, group.front().high, first, last == first ? NONE : last});
            oldest.push_back(group.front().number);
        }
    }
    return oldest;
}

// Sides between the same points are one edge, which is as old as the first of them. The newest edge
// comes first.
void sdDOBJ::GroupSides(std::span<SIDE> sides, std::vector<std::span<SIDE>>& groups)
{
    // No two numbers are equal, so the order is settled without a stable sort. Sides to 7, 5, 7
    // with the numbers 4, 9, 13 give the groups 5 (9) and 7 (4, 13); as 9 is above 4, the edge to
    // 5 comes first.
    std::sort(sides.begin(), sides.end(), [](const SIDE& a, const SIDE& b) {
        return a.high != b.high ? a.high < b.high : a.number < b.number;
    });
    groups.clear();
    for (size_t begin = 0, end = 0; begin < sides.size(); begin = end) {
        while (end < sides.size() && sides[end].high == sides[begin].high)
            ++end;
        groups.push_back(sides.subspan(begin, end - begin));
    }
    std::sort(groups.begin(), groups.end(), [](std::span<SIDE> a, std::span<SIDE> b) {
        return a.front().number > b.front().number;
    });
}

void sdDOBJ::FindAround(const e3_LARGEARRAY<uint32_t>& oldest)
{
    struct COUNTS {
        uint32_t faces, edges, borders;
    };
    std::vector<COUNTS> counts(mesh->pointcount);
    for (const FACE& face : faces)
        for (uint32_t c = 0; c < face.Size(); ++c)
            ++counts[face.corners[c]].faces;
    for (const EDGE& edge : edges)
        for (const uint32_t point : {edge.low, edge.high}) {
            ++counts[point].edges;
            counts[point].borders += edge.second == NONE;
        }

    ends.resize(mesh->pointcount);
    uint32_t sum = 0;
    for (uint32_t point = 0; point < mesh->pointcount; ++point) {
        const COUNTS& count = counts[point];
        // An ordinary inner point has as many edges as faces, a border point more. A corner of a
        // lone quadrilateral has 1 face and 2 edges and gets 2 places; a cube's corner has 3 of
        // each and gets 6.
        const bool isBorder = count.edges > count.faces;
        ends[point] = {sum, isBorder ? 0 : count.faces};
        sum += isBorder ? count.borders : count.faces + count.edges;
    }

    // Newest first; ends moves on from each point's beginning.
    around.resize(sum);
    // The faces must all be entered before the edges, since GetPoint takes the first faceCount
    // entries for faces. Border points have a faceCount of 0 and are passed over.
    for (uint32_t f = static_cast<uint32_t>(faces.size()); f-- > 0;)
        for (uint32_t c = 0; c < faces[f].Size(); ++c)
            if (POINTEND& place = ends[faces[f].corners[c]]; place.faceCount)
                around[place.end++] = f;
    for (uint32_t f = static_cast<uint32_t>(faces.size()); f-- > 0;)
        for (uint32_t c = faces[f].Size(); c-- > 0;) {
            const uint32_t number = sideEdges[4 * f + c];
            const EDGE& edge = edges[number];
            // An edge is met from each of its sides, but only the oldest enters it, so that it
            // counts once and comes in the order of age.
            if (oldest[number] != 4 * f + c)
                continue;
            for (const auto& [point, other] :
                 {std::pair(edge.low, edge.high), {edge.high, edge.low}})
                if (POINTEND& place = ends[point]; place.faceCount || edge.second == NONE)
                    around[place.end++] = other;
        }
}

// --- The result

bool sdDOBJ::MakeMesh(TOBJ3D* target)
{
    target->meshopts |= e3_MESHOPT_SUBDIVIDED;
    if (!target->CreatePoints(GetPointCount(), true) || !target->CreateFaces(quadCount, 4, true))
        return false;
    CalcPoints(mesh->points, target->points);
    const bool hasMaterials = mesh->facematerials && target->CreateFaceMaterials();
    const auto firstEdge = static_cast<uint32_t>(ends.size());
    const auto firstCenter = firstEdge + static_cast<uint32_t>(edges.size());
    uint32_t quad = 0;
    for (uint32_t f = 0; f < faces.size(); ++f) {
        const uint32_t size = faces[f].Size();
        const uint32_t* const sides = &sideEdges[4 * f];
        for (uint32_t c = 0; c < size; ++c, ++quad) {
            // The corner, the edge after it, the face's middle and the edge before it, which keeps
            // the direction of the face. For a lone quadrilateral the first is 0, 5, 8, 4: side
            // 0-1 is edge 1, side 3-0 is edge 0, and the edges' points begin at 4.
            const uint32_t corners[] = {faces[f].corners[c], firstEdge + sides[c], firstCenter + f,
                                        firstEdge + sides[c ? c - 1 : size - 1]};
            std::copy_n(corners, 4, target->faces[quad]);
            if (hasMaterials)
                target->facematerials[quad] = mesh->facematerials[f];
        }
    }
    if (mesh->texpoints && mesh->texfaces)
        DivideTexture(target);
    // CalcPoints needs neither of these, so the mesh may go while the pass is kept.
    sideEdges = {};
    mesh = nullptr;
    return true;
}

// Behind the old texture points come the middles of the faces, then those of their sides. Twice as
// many places as there are sides are made for them.
void sdDOBJ::DivideTexture(TOBJ3D* target) const
{
    uint64_t count = uint64_t(mesh->texcount) + faces.size();
    for (uint32_t f = 0; f < faces.size(); ++f)
        count += 2 * mesh->GetFaceSize(f);
    if (count >= NONE || !target->CreateTPoints(static_cast<uint32_t>(count), true) ||
        !target->CreateTFaces(false, true))
        return;
    POINT2D* const points = target->texpoints;
    std::copy_n(mesh->texpoints, mesh->texcount, points);
    // With 5 old points, a triangle and a quadrilateral, the faces' middles are 5 and 6 and those
    // of the sides 7 to 9 and 10 to 13. Faces don't share the middles of sides, so a seam in the
    // texture stays one.
    uint32_t center = mesh->texcount, next = center + static_cast<uint32_t>(faces.size());
    uint32_t quad = 0;
    for (uint32_t f = 0; f < faces.size(); ++f, ++center) {
        const uint32_t size = faces[f].Size();
        const uint32_t* const corners = mesh->texfaces[f];
        const bool isSound =
            corners && std::all_of(corners, corners + size,
                                   [this](uint32_t corner) { return corner < mesh->texcount; });
        if (!size || !isSound) {
            // The quadrilaterals of this face go without texture, but must be counted so that
            // later faces meet their own.
            quad += size;
            continue;
        }
        POINT2D sum;
        for (uint32_t c = 0; c < size; ++c) {
            const POINT2D &from = points[corners[c]],
                          &to = points[corners[c + 1 == size ? 0 : c + 1]];
            sum = sum + from;
            points[next + c] = {(from.x + to.x) / 2, (from.y + to.y) / 2};
        }
        points[center] = {sum.x / float(size), sum.y / float(size)};
        for (uint32_t c = 0; c < size; ++c, ++quad)
            if (e3_FACE* const face = target->CreateFace(quad, e3_ITEM_TEXFACES)) {
                const uint32_t made[] = {corners[c], next + c, center,
                                         next + (c ? c - 1 : size - 1)};
                std::copy_n(made, 4, *face);
            }
        next += size;
    }
}

// --- Points

void sdDOBJ::CalcPoints(const POINT3D* from, POINT3D* to) const
{
    const auto pointCount = static_cast<uint32_t>(ends.size());
    const auto edgeCount = static_cast<uint32_t>(edges.size());
    // The face points are written first, straight to their final place, because the second round
    // reads them. The two arrays must not overlap, as old points are read while new ones are
    // written, and the target needs room for GetPointCount points.
    POINT3D* const centers = to + pointCount + edgeCount;
    e3Parallel(static_cast<uint32_t>(faces.size()), E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t f = begin; f < end; ++f)
            centers[f] = GetFacePoint(faces[f], from);
    });
    e3Parallel(pointCount + edgeCount, E3_PIECE, [&](uint32_t begin, uint32_t end) {
        for (uint32_t i = begin; i < end; ++i)
            to[i] = i < pointCount ? GetPoint(i, from, centers)
                                   : GetEdgePoint(edges[i - pointCount], from, centers);
    });
}

POINT3D sdDOBJ::GetFacePoint(const FACE& face, const POINT3D* from) const
{
    const uint32_t* const c = face.corners;
    if (c[2] == NONE) {
        POINT3D sum;
        for (const uint32_t corner : std::span(undivided).subspan(c[0], c[1]))
            sum += from[corner];
        return sum / float(c[1]);
    }
    const POINT3D sum = from[c[0]] + from[c[1]] + from[c[2]];
    return c[3] == NONE ? sum / 3 : (sum + from[c[3]]) / 4;
}

POINT3D sdDOBJ::GetEdgePoint(const EDGE& edge, const POINT3D* from, const POINT3D* centers) const
{
    const POINT3D both = from[edge.low] + from[edge.high];
    // Ends at height 0 between two faces with middles at height 1 give 0.5.
    return edge.second == NONE ? both / 2 : (both + centers[edge.first] + centers[edge.second]) / 4;
}

// F / n + 2 R / n + (n - 3) P / n, with the mean F of the face points around the point P and the
// mean R of the middles of its n edges. At a border, the mean of P and the middles of the border's
// edges.
POINT3D sdDOBJ::GetPoint(uint32_t point, const POINT3D* from, const POINT3D* centers) const
{
    const POINT3D old = from[point];
    const uint32_t* at = around.data() + (point ? ends[point - 1].end : 0);
    const uint32_t* const end = around.data() + ends[point].end;
    const uint32_t* const neighbours = at + ends[point].faceCount;
    if (at == end)
        return old;
    const auto edgeCount = static_cast<float>(end - neighbours);
    POINT3D faceSum, middleSum;
    for (; at != neighbours; ++at)
        faceSum += centers[*at];
    for (; at != end; ++at)
        middleSum += (old + from[*at]) / 2;
    // The corner 0, 0 of a lone square with sides of 1 has the middles 0.5, 0 and 0, 0.5 beside it
    // and moves to 1/6, 1/6.
    if (!ends[point].faceCount)
        return (middleSum + old) / (edgeCount + 1);
    // At the corner 1, 1, 1 of a cube around 0, n is 3 and the old point drops out. In each
    // coordinate F is 1/3 and R is 2/3, which gives 1/9 + 4/9 = 5/9.
    const auto faceCount = static_cast<float>(ends[point].faceCount);
    return faceSum / faceCount / edgeCount + middleSum / edgeCount * 2 / edgeCount +
           old * (edgeCount - 3) / edgeCount;
}
