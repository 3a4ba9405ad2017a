// The host's glyph outlines as points and contours, for texts that are drawn as geometry.
#include "V4CTextOutlines.h"

#include "V4CTeruInstance.h"

#include <algorithm>
#include <cmath>

namespace
{

constexpr int OPCODE = 0x7F, FLAG = 0x80; // of the host's words
constexpr int FLAGGEDSTART = 0x8000;      // of a contour's first point
constexpr size_t MAXPOINTS = 0x8000;      // more can't be told apart from a flagged start

enum Operation { MOVE, LINE, CURVE, SKIP };

void CurveToCallbackPtr(void* record, double x, double y)
{
    std::vector<double>& coordinates = *static_cast<std::vector<double>*>(record);
    coordinates.push_back(x);
    coordinates.push_back(y);
}

// Whether the chord stands for the curve.
bool IsFlat(double x0, double y0, double x1, double y1, double x2, double y2, double x3, double y3,
            double tolerance)
{
    if (!(std::min(x1, x2) > std::min(x0, x3) - tolerance &&
          std::max(x1, x2) < std::max(x0, x3) + tolerance &&
          std::min(y1, y2) > std::min(y0, y3) - tolerance &&
          std::max(y1, y2) < std::max(y0, y3) + tolerance))
        return false;
    const double dx = x3 - x0, dy = y3 - y0;
    const double length = std::max(std::abs(dx), std::abs(dy));
    return length <= tolerance * 0.25 ||
           (std::abs(dy * (x1 - x0) - dx * (y1 - y0)) <= length * tolerance &&
            std::abs(dy * (x2 - x0) - dx * (y2 - y0)) <= length * tolerance);
}

} // namespace

bool performCurveTo(void (*emit)(void*, double, double), void* data, double x0, double y0,
                    double x1, double y1, double x2, double y2, double x3, double y3,
                    double tolerance, int depth)
{
    constexpr int MAXDEPTH = 15;
    if (depth > MAXDEPTH || IsFlat(x0, y0, x1, y1, x2, y2, x3, y3, tolerance)) {
        emit(data, x3, y3);
        return true;
    }
    const auto middle = [](double a, double b) { return (a + b) * 0.5; };
    const double x01 = middle(x0, x1), x12 = middle(x1, x2), x23 = middle(x2, x3);
    const double y01 = middle(y0, y1), y12 = middle(y1, y2), y23 = middle(y2, y3);
    const double x012 = middle(x01, x12), x123 = middle(x12, x23), x = middle(x012, x123);
    const double y012 = middle(y01, y12), y123 = middle(y12, y23), y = middle(y012, y123);
    return performCurveTo(emit, data, x0, y0, x01, y01, x012, y012, x, y, tolerance, depth + 1) &&
           performCurveTo(emit, data, x, y, x123, y123, x23, y23, x3, y3, tolerance, depth + 1);
}

unsigned V4CTeruInstance::GetTextOutlines(const short* text, const short* font, void*& points,
                                          void*& operations)
{
    return callbacks.onTextOutline ? Ask(callbacks.onTextOutline, text, font, points, operations)
                                   : 0;
}

bool V4CTeruInstance::GetTextVectors(const short* text, const short* font,
                                     std::vector<double>& coordinates,
                                     std::vector<short>& contourStarts)
{
    void* points = nullptr;
    void* operations = nullptr;
    const unsigned count = GetTextOutlines(text, font, points, operations);
    if (!count || !points || !operations)
        return false;

    const double* point = static_cast<const double*>(points);
    short* const words = static_cast<short*>(operations);
    const size_t first = coordinates.size();
    double x = 0, y = 0; // the current point
    for (unsigned i = 0; i < count; ++i) {
        const int operation = words[i] & OPCODE;
        const bool isFlagged = words[i] & FLAG;
        words[i] = static_cast<short>(operation);

        if (operation == MOVE) {
            const size_t index = (coordinates.size() - first) / 2;
            if (index >= MAXPOINTS)
                return false;
            contourStarts.push_back(static_cast<short>(index | (isFlagged ? FLAGGEDSTART : 0)));
        }
        if (operation == MOVE || operation == LINE) {
            x = point[0];
            y = point[1];
            CurveToCallbackPtr(&coordinates, x, y);
            point += 2;
        } else if (operation == CURVE) {
            if (count - i < 3)
                return false;
            performCurveTo(CurveToCallbackPtr, &coordinates, x, y, point[0], point[1], point[2],
                           point[3], point[4], point[5], 1.0, 0);
            x = point[4];
            y = point[5];
            point += 6;
            i += 2; // words that belong to the curve
        } else if (operation == SKIP) {
            point += 2;
        }
    }
    return true;
}
