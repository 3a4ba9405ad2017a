#include "Curves.h"

#include <cmath>

PATH GetSpline(const PATH& points, const std::vector<double>& weights,
               const std::vector<double>& knots, size_t degree, int steps)
{
    PATH path;
    for (size_t last = degree; last < points.size(); ++last)
        for (int step = 0; step <= steps && knots[last] < knots[last + 1]; ++step) {
            const double time = std::lerp(knots[last], knots[last + 1], double(step) / steps);
            const size_t first = last - degree;
            PATH sums;
            std::vector<double> sumsOfWeights;
            for (size_t i = first; i <= last; ++i) {
                sums.push_back(points[i] * weights[i]);
                sumsOfWeights.push_back(weights[i]);
            }
            for (size_t round = 1; round <= degree; ++round)
                for (size_t i = degree; i >= round; --i) {
                    const double start = knots[first + i], end = knots[last + 1 + i - round];
                    const double part = (time - start) / (end - start);
                    sums[i] = sums[i - 1] * (1 - part) + sums[i] * part;
                    sumsOfWeights[i] = std::lerp(sumsOfWeights[i - 1], sumsOfWeights[i], part);
                }
            path.push_back(sums[degree] / sumsOfWeights[degree]);
        }
    return path;
}
