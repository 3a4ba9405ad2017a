// Curves as short lines, in the precision of drawings.
#pragma once

#include <assimp/types.h>
#include <vector>

using VECTOR = aiVector3t<double>;
using MATRIX = aiMatrix4x4t<double>;
using PATH = std::vector<VECTOR>;

// A NURBS curve, with so many lines between two knots. It has more knots than points by its degree
// and one, and a weight for each point.
PATH GetSpline(const PATH& points, const std::vector<double>& weights,
               const std::vector<double>& knots, size_t degree, int steps);
