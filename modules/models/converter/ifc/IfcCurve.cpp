#include "IfcCurve.h"

#include "common/Saturate.h"
#include "Limits.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace
{

constexpr double TURN = 2 * std::numbers::pi;

// Flat ones have two numbers.
VECTOR ToPoint(const STEPENTITY& point)
{
    std::vector<double> numbers = GetStepNumbers<double>(point.text);
    numbers.resize(3);
    return {numbers[0], numbers[1], numbers[2]};
}

// Of an ellipse, with both ends.
PATH MakeArc(const MATRIX& place, double x, double y, double start, double turn, double metre = 0)
{
    const int count = CountPieces(turn, std::max(x, y) * metre);
    PATH path;
    for (int i = 0; i <= count; ++i) {
        const double angle = start + turn * i / count;
        path.push_back(place * VECTOR(x * std::cos(angle), y * std::sin(angle), 0));
    }
    return path;
}

void Append(PATH& path, const PATH& more)
{
    const bool isJoined =
        !path.empty() && !more.empty() && path.back().Equal(more[0], 1e-9 * more[0].Length());
    path.insert(path.end(), more.begin() + isJoined, more.end());
}

// By their sizes, about the middle of the box that they fill.
std::vector<PATH> GetShape(std::string_view kind, const std::vector<double>& sizes)
{
    const auto get = [&](size_t i) { return i < sizes.size() ? sizes[i] : 0; };
    const double a = get(0), b = get(1), c = get(2), d = get(3), x = a / 2, y = b / 2;
    const auto rectangle = [](double x, double y) {
        return PATH{{-x, -y, 0}, {x, -y, 0}, {x, y, 0}, {-x, y, 0}};
    };
    const auto ellipse = [](double x, double y) {
        PATH path = MakeArc({}, x, y, 0, TURN);
        path.pop_back();
        return path;
    };
    if (kind == "IFCRECTANGLEPROFILEDEF" || kind == "IFCROUNDEDRECTANGLEPROFILEDEF")
        return {rectangle(x, y)};
    if (kind == "IFCRECTANGLEHOLLOWPROFILEDEF")
        return {rectangle(x, y), rectangle(x - c, y - c)};
    if (kind == "IFCCIRCLEPROFILEDEF")
        return {ellipse(a, a)};
    if (kind == "IFCCIRCLEHOLLOWPROFILEDEF")
        return {ellipse(a, a), ellipse(a - b, a - b)};
    if (kind == "IFCELLIPSEPROFILEDEF")
        return {ellipse(a, b)};
    if (kind == "IFCTRAPEZIUMPROFILEDEF") {
        const double top = d - x, height = c / 2;
        return {{{-x, -height, 0}, {x, -height, 0}, {top + b, height, 0}, {top, height, 0}}};
    }
    // Steel is told by half of it. The other one is mirrored, or turned if both signs change.
    const auto complete = [](PATH half, double signX, double signY) -> std::vector<PATH> {
        PATH other;
        for (const VECTOR& point : half)
            other.emplace_back(signX * point.x, signY * point.y, 0);
        if (signX != signY)
            std::ranges::reverse(other);
        half.insert(half.end(), other.begin(), other.end());
        return {half};
    };
    if (kind == "IFCISHAPEPROFILEDEF" || kind == "IFCASYMMETRICISHAPEPROFILEDEF") {
        const bool isEven = kind == "IFCISHAPEPROFILEDEF";
        const double top = isEven ? x : get(5) / 2, web = c / 2;
        const double under = d - y, over = y - (isEven || get(6) == 0 ? d : get(6));
        const PATH right{{x, -y, 0},     {x, under, 0},  {web, under, 0},
                         {web, over, 0}, {top, over, 0}, {top, y, 0}};
        return complete(right, -1, 1);
    }
    // These tell their height first.
    const double h = a / 2, w = (b == 0 ? a : b) / 2, web = c / 2;
    if (kind == "IFCLSHAPEPROFILEDEF")
        return {
            {{-w, -h, 0}, {w, -h, 0}, {w, c - h, 0}, {c - w, c - h, 0}, {c - w, h, 0}, {-w, h, 0}}};
    if (kind == "IFCUSHAPEPROFILEDEF")
        return complete({{-w, -h, 0}, {w, -h, 0}, {w, d - h, 0}, {c - w, d - h, 0}}, 1, -1);
    if (kind == "IFCTSHAPEPROFILEDEF")
        return complete({{web, -h, 0}, {web, h - d, 0}, {w, h - d, 0}, {w, h, 0}}, -1, 1);
    if (kind == "IFCZSHAPEPROFILEDEF") {
        const double flange = 2 * w - web;
        return complete({{-web, -h, 0}, {flange, -h, 0}, {flange, d - h, 0}, {web, d - h, 0}}, -1,
                        -1);
    }
    if (kind == "IFCCSHAPEPROFILEDEF") {
        const double lip = d - h;
        const PATH lower{{-w, -h, 0},     {w, -h, 0},        {w, lip, 0},
                         {w - c, lip, 0}, {w - c, c - h, 0}, {c - w, c - h, 0}};
        return complete(lower, 1, -1);
    }
    return {};
}

} // namespace

void CloseContour(PATH& path, bool isOutline)
{
    if (path.size() > 1 && path.front().Equal(path.back(), 1e-9))
        path.pop_back();
    double area = 0;
    for (size_t i = 0; i < path.size(); ++i)
        area += (path[i] ^ path[(i + 1) % path.size()]).z;
    if ((area < 0) == isOutline)
        std::ranges::reverse(path);
}

int CountPieces(double turn, double radius)
{
    constexpr double LARGEST = TURN / 36, OFF = 0.005; // metres from the arc
    constexpr int MOST = 360;
    const double piece = radius > 0 ? std::min(LARGEST, std::sqrt(8 * OFF / radius)) : LARGEST;
    return std::clamp(Saturate<int>(std::ceil(std::abs(turn) / piece - 1e-6)), 1, MOST);
}

PATH MakeCircle(double radius) { return GetShape("IFCCIRCLEPROFILEDEF", {radius})[0]; }

MATRIX MakePlace(const VECTOR& origin, const VECTOR& z, const VECTOR& x)
{
    VECTOR y = z ^ x;
    if (y.Length() < 1e-9) // they are the same
        y = z ^ (std::abs(z.x) < 0.5 ? VECTOR(1, 0, 0) : VECTOR(0, 1, 0));
    y.NormalizeSafe();
    const VECTOR across = y ^ z;
    return {across.x, y.x, z.x, origin.x, across.y, y.y, z.y, origin.y,
            across.z, y.z, z.z, origin.z, 0,        0,   0,   1};
}

VECTOR IFCCURVES::GetPoint(std::string_view reference) const
{
    return ToPoint(file.Get(reference));
}

VECTOR IFCCURVES::GetDirection(std::string_view reference, const VECTOR& otherwise) const
{
    const VECTOR direction = GetPoint(reference).NormalizeSafe();
    return direction.SquareLength() > 0 ? direction : otherwise;
}

MATRIX IFCCURVES::GetPlace(std::string_view reference) const
{
    const STEPENTITY& place = file.Get(reference);
    const STEPVALUES values = place.Split();
    const bool isFlat = place.kind == "IFCAXIS2PLACEMENT2D";
    const VECTOR z = isFlat ? VECTOR(0, 0, 1) : GetDirection(values[1], {0, 0, 1});
    return MakePlace(GetPoint(values[0]), z, GetDirection(values[isFlat ? 1 : 2], {1, 0, 0}));
}

MATRIX IFCCURVES::GetTransform(std::string_view reference) const
{
    const STEPENTITY& transform = file.Get(reference);
    const STEPVALUES values = transform.Split(); // x, y, origin, scale, z, scales along y and z
    const bool isFlat = transform.kind.starts_with("IFCCARTESIANTRANSFORMATIONOPERATOR2D");
    const VECTOR z = isFlat ? VECTOR(0, 0, 1) : GetDirection(values[4], {0, 0, 1});
    const MATRIX place = MakePlace(GetPoint(values[2]), z, GetDirection(values[0], {1, 0, 0}));
    const VECTOR y(place.a2, place.b2, place.c2);
    const double scale = GetStepNumber(values[3], 1);
    const bool isMirror = GetDirection(values[1], y) * y < 0;
    const double scaleY = GetStepNumber(values[isFlat ? 4 : 5], scale);
    MATRIX scaling;
    MATRIX::Scaling({scale, isMirror ? -scaleY : scaleY, GetStepNumber(values[6], scale)}, scaling);
    return place * scaling;
}

PATH IFCCURVES::GetCurve(const STEPENTITY& curve, uint32_t level) const
{
    constexpr uint32_t MOSTLEVELS = 20;
    const STEPVALUES values = curve.Split();
    PATH path;
    if (level > MOSTLEVELS)
        return path;
    if (curve.kind == "IFCPOLYLINE" || curve.kind == "IFCPOLYLOOP") {
        for (const STEPENTITY* const point : file.GetAll(values[0]))
            path.push_back(ToPoint(*point));
    } else if (curve.kind.find("BSPLINE") != curve.kind.npos ||
               curve.kind.find("BEZIER") != curve.kind.npos) {
        return GetSplineCurve(values);
    } else if (curve.kind == "IFCINDEXEDPOLYCURVE") {
        return GetIndexedCurve(values);
    } else if (curve.kind == "IFCTRIMMEDCURVE") {
        return GetTrimmedCurve(values);
    } else if (curve.kind == "IFCCIRCLE" || curve.kind == "IFCELLIPSE") {
        return GetCurve(curve, {}, {}, true);
    } else if (curve.kind == "IFCCOMPOSITECURVE" || curve.kind == "IFC2DCOMPOSITECURVE") {
        for (const STEPENTITY* const segment : file.GetAll(values[0])) {
            const STEPVALUES its = segment->Split(); // how it goes on, its sense, the curve
            PATH more = GetCurve(file.Get(its[2]), level + 1);
            if (its[1] == ".F.")
                std::ranges::reverse(more);
            Append(path, more);
        }
    }
    return path;
}

PATH IFCCURVES::GetCurve(const STEPENTITY& curve, const VECTOR& start, const VECTOR& end,
                         bool isForward) const
{
    constexpr std::string_view ONFACES[] = {"IFCSURFACECURVE", "IFCSEAMCURVE",
                                            "IFCINTERSECTIONCURVE"};
    if (std::ranges::count(ONFACES, curve.kind)) // of the curve itself, and how faces see it
        if (const STEPENTITY& own = file.Get(curve.Split()[0]);
            !std::ranges::count(ONFACES, own.kind))
            return GetCurve(own, start, end, isForward);
    if (curve.kind == "IFCCIRCLE" || curve.kind == "IFCELLIPSE") {
        const STEPVALUES values = curve.Split();
        const MATRIX place = GetPlace(values[0]);
        const double x = GetStepNumber(values[1]), y = GetStepNumber(values[2], x);
        const auto getAngle = [&, back = MATRIX(place).Inverse()](const VECTOR& point) {
            const VECTOR at = back * point;
            return std::atan2(at.y / y, at.x / x);
        };
        if (start == end && start == VECTOR())
            return MakeArc(place, x, y, 0, TURN, metre);
        const double from = getAngle(start);
        double turn = std::fmod(getAngle(end) - from + 2 * TURN, TURN);
        if (turn < 1e-6 || turn > TURN - 1e-6)
            turn = TURN;
        else if (!isForward)
            turn -= TURN;
        return MakeArc(place, x, y, from, isForward ? turn : -std::abs(turn), metre);
    }
    if (curve.kind == "IFCLINE" || curve.kind.empty())
        return {start, end};
    PATH path = GetCurve(curve);
    if (!isForward)
        std::ranges::reverse(path);
    return path;
}

PATH IFCCURVES::GetTrimmedCurve(const STEPVALUES& values) const
{
    const STEPENTITY& curve = file.Get(values[0]);
    const STEPVALUES its = curve.Split();
    const auto getEnd = [&](std::string_view trims) {
        VECTOR end;
        for (const std::string_view trim : SplitStepList(trims)) {
            if (trim.starts_with('#'))
                return GetPoint(trim);
            const double at = GetStepNumber(trim);
            if (curve.kind == "IFCLINE") {
                const STEPVALUES way = file.Get(its[1]).Split();
                end = GetPoint(its[0]) +
                      GetDirection(way[0], {1, 0, 0}) * (at * GetStepNumber(way[1], 1));
            } else {
                const double x = GetStepNumber(its[1]);
                double angle = at * degree;
                if (std::abs(angle - TURN) < 1e-5) // degrees have few digits in some files
                    angle = TURN;
                end = GetPlace(its[0]) *
                      VECTOR(x * std::cos(angle), GetStepNumber(its[2], x) * std::sin(angle), 0);
            }
        }
        return end;
    };
    return GetCurve(curve, getEnd(values[1]), getEnd(values[2]), values[3] != ".F.");
}

// Its degree, points, form, whether it is closed or crosses itself, how often each knot counts, the
// knots, how these lie, and weights. Older files have knots at even distances, and weights sooner.
PATH IFCCURVES::GetSplineCurve(const STEPVALUES& values) const
{
    constexpr int STEPS = 6; // between two knots
    constexpr double HIGHESTDEGREE = 25;
    const auto degree = size_t(std::clamp(GetStepNumber(values[0]), 1., HIGHESTDEGREE));
    PATH points;
    for (const std::string_view point : SplitStepList(values[1]))
        points.push_back(GetPoint(point));
    const bool hasKnots = values.size() > 7;
    const auto counts = GetStepNumbers<size_t>(hasKnots ? values[5] : "");
    const auto places = GetStepNumbers<double>(values[6]);
    std::vector<double> knots, weights = GetStepNumbers<double>(values[hasKnots ? 8 : 5]);
    for (size_t i = 0; i < std::min(counts.size(), places.size()); ++i)
        knots.insert(knots.end(), std::min(counts[i], degree + 1), places[i]);
    if (!hasKnots) // pieces join at every degree-th point
        for (size_t i = 0; i <= points.size() + degree; ++i)
            knots.push_back(double((std::max<size_t>(i, 1) - 1) / degree));
    weights.resize(points.size(), 1);
    if (points.size() <= degree || knots.size() <= points.size() + degree)
        return points; // it is damaged
    return GetSpline(points, weights, knots, degree, STEPS);
}

// Pieces of lines and arcs over one list of points, which count from 1.
PATH IFCCURVES::GetIndexedCurve(const STEPVALUES& values) const
{
    const STEPENTITY& list = file.Get(values[0]);
    const size_t size = list.kind.ends_with("2D") ? 2 : 3;
    const std::vector<double> numbers = GetStepNumbers<double>(list.Split()[0]);
    PATH points;
    for (size_t i = 0; i + size <= numbers.size(); i += size)
        points.emplace_back(numbers[i], numbers[i + 1], size == 3 ? numbers[i + 2] : 0);
    if (!values[1].starts_with('('))
        return points;
    PATH path;
    for (const std::string_view piece : SplitStepList(values[1])) {
        PATH more;
        for (const size_t i : GetStepNumbers<size_t>(piece))
            if (i > 0 && i <= points.size())
                more.push_back(points[i - 1]);
        if (piece.starts_with("IFCARCINDEX") && more.size() == 3) {
            const VECTOR a = more[1] - more[0], b = more[2] - more[0], z = a ^ b;
            const VECTOR toCenter =
                ((z ^ a) * b.SquareLength() + (b ^ z) * a.SquareLength()) / (2 * z.SquareLength());
            if (std::isfinite(toCenter.SquareLength())) { // else it is straight
                const MATRIX place =
                    MakePlace(more[0] + toCenter, VECTOR(z).Normalize(), -toCenter);
                const VECTOR end = MATRIX(place).Inverse() * more[2];
                const double turn = std::atan2(end.y, end.x), radius = toCenter.Length();
                more = MakeArc(place, radius, radius, 0, turn > 0 ? turn : turn + TURN, metre);
            }
        }
        Append(path, more);
    }
    return path;
}

std::vector<PATH> IFCCURVES::GetProfile(const STEPENTITY& profile, uint32_t level) const
{
    const STEPVALUES values = profile.Split(); // its type and name come first
    std::vector<PATH> contours;
    MATRIX place;
    if (profile.kind.starts_with("IFCARBITRARY")) {
        contours.push_back(GetCurve(file.Get(values[2])));
        for (const STEPENTITY* const hole : file.GetAll(values[3]))
            contours.push_back(GetCurve(*hole));
    } else if (profile.kind == "IFCDERIVEDPROFILEDEF" || profile.kind == "IFCMIRROREDPROFILEDEF") {
        CheckLevel(level);
        contours = GetProfile(file.Get(values[2]), level + 1);
        place = GetTransform(values[3]);
        if (profile.kind == "IFCMIRROREDPROFILEDEF")
            MATRIX::Scaling({-1, 1, 1}, place);
    } else {
        std::vector<double> sizes;
        for (size_t i = 3; i < values.size(); ++i)
            sizes.push_back(GetStepNumber(values[i]));
        contours = GetShape(profile.kind, sizes);
        place = GetPlace(values[2]);
    }
    for (PATH& contour : contours) {
        for (VECTOR& point : contour)
            point = place * point;
        CloseContour(contour, &contour == contours.data());
    }
    std::erase_if(contours, [](const PATH& contour) { return contour.size() < 3; });
    return contours;
}
