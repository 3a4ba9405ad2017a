// The curves of drawings, as short lines.
#pragma once

#include "DxfFile.h"

// Flat things lie in a plane of their own, of which the file has the normal alone.
MATRIX GetPlane(const VECTOR& normal);

// Between two corners can be an arc: its bulge is the tangent of a quarter of its angle.
PATH GetOutline(std::span<const ENTITY> corners, bool isClosed);

PATH GetArc(const ENTITY& entity); // also circles and ellipses
PATH GetSpline(const ENTITY& entity);
std::vector<PATH> GetParallels(const ENTITY& entity); // of walls and roads
std::vector<PATH> GetContours(const ENTITY& area);    // with those of its holes
