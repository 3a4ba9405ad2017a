// Curves of glyphs as straight segments.
#pragma once

// Calls emit for the end of each segment of a cubic Bezier curve; the start is not emitted. The
// tolerance is the distance from the curve in its own units; depth is 0 for the caller.
bool performCurveTo(void (*emit)(void* data, double x, double y), void* data, double x0, double y0,
                    double x1, double y1, double x2, double y2, double x3, double y3,
                    double tolerance, int depth);
