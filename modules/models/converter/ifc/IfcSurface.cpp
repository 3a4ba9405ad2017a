#include "IfcSurface.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace
{

constexpr double TURN = 2 * std::numbers::pi;

// By so many whole turns that it is beside the other angle.
double GetNear(double angle, double other)
{
    return angle - TURN * std::round((angle - other) / TURN);
}

// Balls, rings and cylinders can be unrolled, as a map is of the globe: x is the angle round the
// axis, y another one or a height. There the face is flat, and what fills its outline is rolled up
// again.
class ROUNDSURFACE
{
public:
    ROUNDSURFACE(const IFCCURVES& curves, const STEPENTITY& surface)
        : isCylinder(surface.kind == "IFCCYLINDRICALSURFACE"),
          isBall(surface.kind == "IFCSPHERICALSURFACE")
    {
        const STEPVALUES values = surface.Split();
        const bool isRing = surface.kind == "IFCTOROIDALSURFACE";
        isKnown = isCylinder || isBall || isRing;
        place = curves.GetPlace(values[0]);
        ring = isRing ? GetStepNumber(values[1]) : 0;
        radius = GetStepNumber(values[isRing ? 2 : 1]);
    }

    VECTOR Roll(const VECTOR& flat) const
    {
        const double across = isCylinder ? radius : ring + radius * std::cos(flat.y);
        return place * VECTOR(across * std::cos(flat.x), across * std::sin(flat.x),
                              isCylinder ? flat.y : radius * std::sin(flat.y));
    }

    // A whole ball has no edges: it is opened from pole to pole and back.
    std::vector<PATH> GetSeam() const
    {
        PATH seam = MakeLine({0, -TURN / 4, 0}, {0, TURN / 4, 0});
        for (VECTOR& point : seam)
            point = Roll(point);
        return {seam, {seam.rbegin(), seam.rend()}};
    }

    // Each edge goes on where the last one ended. A pole is a point of the ball, but a whole line
    // of the map, which then joins both edges.
    std::vector<PATH> Unroll(const std::vector<PATH>& edges, bool isForward) const
    {
        std::vector<PATH> all;
        for (const PATH& edge : edges) {
            PATH flat = Unroll(edge);
            if (!all.empty()) {
                const VECTOR last = all.back().back(), first = flat[0];
                VECTOR start(GetNear(first.x, last.x),
                             isCylinder ? first.y : GetNear(first.y, last.y), 0);
                const bool isPole = IsPole(last);
                if (isPole) { // the face lies to the left of the way there and back
                    const double way = (last.y > 0) == isForward ? -1 : 1;
                    if ((start.x - last.x) * way < NOTHING)
                        start.x += way * TURN;
                }
                for (VECTOR& point : flat)
                    point += start - first;
                if (isPole)
                    all.push_back(MakeLine(last, start));
            }
            all.push_back(std::move(flat));
        }
        return all;
    }

    bool isKnown, isCylinder, isBall;

private:
    static constexpr double NOTHING = 1e-6;

    static PATH MakeLine(const VECTOR& from, const VECTOR& to)
    {
        const int count = CountPieces((to - from).Length());
        PATH line;
        for (int i = 0; i <= count; ++i)
            line.push_back(from + (to - from) * (double(i) / count));
        return line;
    }

    // Each angle is the right one there.
    bool IsPole(const VECTOR& flat) const { return isBall && std::cos(flat.y) < NOTHING; }

    PATH Unroll(const PATH& edge) const
    {
        const MATRIX back = MATRIX(place).Inverse();
        PATH path;
        for (const VECTOR& point : edge) {
            const VECTOR at = back * point;
            const double across = std::hypot(at.x, at.y) - ring;
            path.emplace_back(std::atan2(at.y, at.x), isCylinder ? at.z : std::atan2(at.z, across),
                              0);
        }
        if (IsPole(path[0]))
            path[0].x = path[1].x;
        for (size_t i = 1; i < path.size(); ++i) {
            path[i].x = IsPole(path[i]) ? path[i - 1].x : GetNear(path[i].x, path[i - 1].x);
            if (!isCylinder)
                path[i].y = GetNear(path[i].y, path[i - 1].y);
        }
        return path;
    }

    MATRIX place;
    double ring, radius; // of the middle of a ring, and of what goes round it
};

// Straight between the points of a path.
VECTOR GetAlong(const PATH& path, double part)
{
    const double at = part * double(path.size() - 1);
    const size_t i = std::min(size_t(at), path.size() - 2);
    return path[i] + (path[i + 1] - path[i]) * (at - double(i));
}

// Leaves four sides: edges become one where the way hardly turns.
void JoinEdges(std::vector<PATH>& edges)
{
    while (edges.size() > 4) {
        const auto getBend = [&](size_t i) { // between this edge and the next
            const PATH &from = edges[i], &to = edges[(i + 1) % edges.size()];
            return (from.back() - from[from.size() - 2]).NormalizeSafe() *
                   (to[1] - to[0]).NormalizeSafe();
        };
        size_t best = 0;
        for (size_t i = 1; i < edges.size(); ++i)
            if (getBend(i) > getBend(best))
                best = i;
        std::ranges::rotate(edges, edges.begin() + ptrdiff_t(best));
        edges[0].insert(edges[0].end(), edges[1].begin() + 1, edges[1].end());
        edges.erase(edges.begin() + 1);
    }
}

// A Coons patch: what straight lines between the first edge and the third make, and those between
// the second and the fourth, less what both have in common: the sheet between the four corners.
void AddPatch(SOLID& solid, std::vector<PATH> edges)
{
    JoinEdges(edges);
    const auto count = [&](size_t i) { return i < edges.size() ? edges[i].size() - 1 : 1; };
    while (edges.size() < 4) // some end in a point
        edges.push_back({edges.back().back(), edges[0][0]});
    const size_t columns = std::max(count(0), count(2)), rows = std::max(count(1), count(3));
    const auto get = [&](size_t column, size_t row) {
        const double u = double(column) / double(columns), v = double(row) / double(rows);
        const PATH &a = edges[0], &b = edges[1], &c = edges[2], &d = edges[3];
        return GetAlong(a, u) * (1 - v) + GetAlong(c, 1 - u) * v + GetAlong(d, 1 - v) * (1 - u) +
               GetAlong(b, v) * u - a[0] * ((1 - u) * (1 - v)) - b[0] * (u * (1 - v)) -
               c[0] * (u * v) - d[0] * ((1 - u) * v);
    };
    for (size_t row = 0; row < rows; ++row)
        for (size_t column = 0; column < columns; ++column)
            solid.Add(std::array{get(column, row), get(column + 1, row), get(column + 1, row + 1),
                                 get(column, row + 1)});
}

} // namespace

bool AddSurface(SOLID& solid, const std::vector<PATH>& edges, const IFCCURVES& curves,
                const STEPENTITY& surface, bool isForward)
{
    const ROUNDSURFACE round(curves, surface);
    if (edges.empty() && !round.isBall)
        return false;
    if (!round.isKnown) {
        AddPatch(solid, edges);
        return true;
    }
    const std::vector<PATH> flatEdges =
        round.Unroll(edges.empty() ? round.GetSeam() : edges, isForward);
    double area = 0;
    for (const PATH& edge : flatEdges)
        for (size_t i = 1; i < edge.size(); ++i)
            area += (edge[i - 1] ^ edge[i]).z;
    SOLID flat;
    flat.material = solid.material;
    AddPatch(flat, flatEdges);
    if ((area > 0) != isForward) // round a whole ring both ways are right
        flat.TurnOver();
    for (VECTOR& corner : flat.corners)
        corner = round.Roll(corner);
    solid.Add(flat, {});
    return true;
}
