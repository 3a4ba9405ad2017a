// Curved faces of buildings, which are known by the edges round them.
#pragma once

#include "IfcCurve.h"

// The edges go round to the left, as the face is seen from outside. It may look to the other side
// than its surface. False: they aren't enough to know it.
bool AddSurface(SOLID& solid, const std::vector<PATH>& edges, const IFCCURVES& curves,
                const STEPENTITY& surface, bool isForward);
