#include "DxfCurves.h"

#include <algorithm>
#include <numbers>

namespace
{

constexpr double DEGREE = std::numbers::pi / 180, TURN = 360 * DEGREE;
constexpr int STEPS = 24; // of a spline between two points or knots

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

// The same ends are those of a whole one, which files may round up. Bends of railways can be short.
PATH GetArc(const VECTOR& center, const VECTOR& x, const VECTOR& y, double start, double end)
{
    const double nothing = end - start > TURN ? 1e-5 : 1e-12;
    const double turn = 2 * std::fmod(end / 2 - start / 2, TURN / 2); // halves are never infinite
    PATH path;
    AddArc(path, center, x, y, start, turn > nothing ? turn : turn + TURN);
    return path;
}

// At each point it goes the way of the parabola through that one and its neighbours.
PATH LeadThrough(PATH points)
{
    points.erase(std::unique(points.begin(), points.end()), points.end());
    if (points.size() < 3)
        return points;
    const auto getSpeed = [&](size_t i) { // from this point to the next
        return (points[i + 1] - points[i]) / (points[i + 1] - points[i]).Length();
    };
    PATH speeds{VECTOR()};
    for (size_t i = 1; i + 1 < points.size(); ++i) {
        const double before = (points[i] - points[i - 1]).Length();
        const double part = before / (before + (points[i + 1] - points[i]).Length());
        speeds.push_back(getSpeed(i - 1) * (1 - part) + getSpeed(i) * part);
    }
    speeds[0] = getSpeed(0) * 2. - speeds[1];
    speeds.push_back(getSpeed(points.size() - 2) * 2. - speeds.back());

    PATH path;
    for (size_t i = 0; i + 1 < points.size(); ++i) {
        const VECTOR way = points[i + 1] - points[i];
        const VECTOR start = speeds[i] * way.Length(), end = speeds[i + 1] * way.Length();
        for (int step = 0; step <= STEPS; ++step) {
            const double t = double(step) / STEPS, rest = 1 - t;
            path.push_back(points[i] + way * (t * t * (3 - 2 * t)) + start * (t * rest * rest) -
                           end * (t * t * rest));
        }
    }
    return path;
}

PATH GetSpline(const ENTITY& entity, PATH points, std::vector<double> weights, double degree)
{
    constexpr double HIGHESTDEGREE = 25;
    const std::vector<double> knots = entity.GetAll(40);
    if (weights.size() < points.size())
        weights.assign(points.size(), 1);
    const auto size = size_t(std::clamp(degree, 1., HIGHESTDEGREE));
    if (points.size() <= size || knots.size() <= points.size() + size)
        return LeadThrough(entity.GetPoints(11));
    return GetSpline(points, weights, knots, size, STEPS);
}

// Of an outline of a filled area, where the codes of curves are others.
PATH GetPiece(const ENTITY& piece)
{
    constexpr int KIND = 72, LINE = 1, ELLIPSE = 3, SPLINE = 4, TOTHELEFT = 73;
    const int kind = piece.GetInt(KIND);
    if (kind == LINE)
        return {piece.GetPoint(10), piece.GetPoint(11)};
    if (kind == SPLINE)
        return GetSpline(piece, piece.GetPoints(10), piece.GetAll(42), piece.Get(94));
    const VECTOR x = kind == ELLIPSE ? piece.GetPoint(11) : VECTOR(piece.Get(40), 0, 0);
    const double flatness = kind == ELLIPSE ? piece.Get(40) : 1;
    const VECTOR y = VECTOR(-x.y, x.x, 0) * (piece.GetInt(TOTHELEFT) ? flatness : -flatness);
    const auto getAngle = [&](int code) { // as it is seen, not that of a circle before it is flat
        const double angle = piece.Get(code) * DEGREE, cos = std::cos(angle), sin = std::sin(angle);
        return angle + std::atan2(sin * cos * (1 - flatness), sin * sin + cos * cos * flatness);
    };
    return GetArc(piece.GetPoint(10), x, y, getAngle(50), getAngle(51));
}

} // namespace

MATRIX GetPlane(const VECTOR& z)
{
    constexpr double STEEP = 1. / 64;
    const bool isSteep = std::abs(z.x) < STEEP && std::abs(z.y) < STEEP;
    const VECTOR x = ((isSteep ? VECTOR(0, 1, 0) : VECTOR(0, 0, 1)) ^ z).NormalizeSafe();
    const VECTOR y = z ^ x;
    return {x.x, y.x, z.x, 0, x.y, y.y, z.y, 0, x.z, y.z, z.z, 0, 0, 0, 0, 1};
}

PATH GetOutline(std::span<const ENTITY> corners, bool isClosed)
{
    constexpr double STRAIGHT = 1e-8; // the center would be too far away for exact numbers
    PATH path;
    for (size_t i = 0; i < corners.size(); ++i) {
        const VECTOR at = corners[i].GetPoint(10);
        const double bulge = corners[i].Get(42);
        if (std::abs(bulge) < STRAIGHT || (i + 1 == corners.size() && !isClosed)) {
            path.push_back(at);
            continue;
        }
        const VECTOR way = corners[(i + 1) % corners.size()].GetPoint(10) - at;
        const VECTOR left(-way.y, way.x, 0);
        const VECTOR toCenter = way * 0.5 + left * ((1 / bulge - bulge) / 4);
        AddArc(path, at + toCenter, -toCenter, {toCenter.y, -toCenter.x, 0}, 0,
               4 * std::atan(bulge));
    }
    if (isClosed && !path.empty())
        path.push_back(path[0]);
    return path;
}

PATH GetArc(const ENTITY& entity)
{
    const bool isEllipse = entity.kind == "ELLIPSE";
    const VECTOR x = isEllipse ? entity.GetPoint(11) : VECTOR(entity.Get(40), 0, 0);
    const VECTOR y = isEllipse ? (entity.GetNormal() ^ x) * entity.Get(40) : VECTOR(0, x.x, 0);
    const double start = isEllipse ? entity.Get(41) : entity.Get(50) * DEGREE;
    const double end = isEllipse ? entity.Get(42) : entity.Get(51) * DEGREE;
    return GetArc(entity.GetPoint(10), x, y, start, end);
}

PATH GetSpline(const ENTITY& entity)
{
    PATH points = entity.GetPoints(10);
    if (entity.kind == "HELIX" && !points.empty())
        points.pop_back(); // of its axis
    return GetSpline(entity, points, entity.GetAll(41), entity.Get(71));
}

std::vector<PATH> GetParallels(const ENTITY& entity)
{
    constexpr int CLOSED = 2, COUNT = 74, DISTANCE = 41; // the first one behind each count
    std::vector<PATH> paths;
    for (const ENTITY& corner : entity.Split(11)) {
        const VECTOR at = corner.GetPoint(11), miter = corner.GetPoint(13);
        size_t line = 0;
        for (size_t i = 1; i < corner.values.size(); ++i)
            if (corner.values[i - 1].code == COUNT && corner.values[i].code == DISTANCE) {
                paths.resize(std::max(paths.size(), line + 1));
                paths[line++].push_back(at + miter * corner.values[i].GetNumber());
            }
    }
    for (PATH& path : paths)
        if (entity.GetInt(71) & CLOSED)
            path.push_back(path[0]);
    return paths;
}

std::vector<PATH> GetContours(const ENTITY& area)
{
    constexpr int KIND = 92, POLYLINE = 2, PIECE = 72, REST = 75; // which has points, too
    const ENTITY outlines = {
        area.kind, {area.values.begin(), std::ranges::find(area.values, REST, &DXFVALUE::code)}};
    std::vector<PATH> contours;
    for (const ENTITY& outline : outlines.Split(KIND)) {
        contours.emplace_back();
        if (outline.GetInt(KIND) & POLYLINE) {
            contours.back() = GetOutline(outline.Split(10), true);
            continue;
        }
        for (const ENTITY& piece : outline.Split(PIECE)) {
            const PATH path = GetPiece(piece);
            const PATH& last = contours.back(); // closed if its start is nearer than this piece
            if (!last.empty() && !path.empty() &&
                (last.back() - last[0]).Length() < (last.back() - path[0]).Length())
                contours.emplace_back();
            contours.back().insert(contours.back().end(), path.begin(), path.end());
        }
    }
    return contours;
}
